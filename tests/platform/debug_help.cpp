/*
 * Tests memory dumps, call stacks and the names of code addresses. The dump tests write into a
 * temporary folder, read the file back as text and look for its sections, one of them after a real
 * crash in a child process. The call stack tests capture a frame, walk from it to the callers and
 * ask the debug help for names and lines, which works only while the functions concerned are not
 * inlined. Tests that replace the debug help or hide a library put it back with ResetAll.
 */
#include "platform/debug_help.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

// Writes a dump and returns its text, in which this function's name must appear.
[[gnu::noinline]] std::string DumpFromHere(uint32_t type, bool with_fault) {
  // mkdtemp writes the real name over the X's, so the array names the folder to remove at the end.
  char folder[] = "/tmp/zq-dump-XXXXXX";
  std::filesystem::path path = std::filesystem::path(mkdtemp(folder)) / "a.dmp";
  Handle file = CreateFileW(ToDrivePath(path.string()).c_str(), GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW);
  bool is_written = false;
  if (with_fault) {
    WithFaultInformation([&](const ExceptionInformation& information) {
      is_written = MiniDumpWriteDump(GetCurrentProcessId(), file, type, &information);
    });
  } else {
    is_written = MiniDumpWriteDump(GetCurrentProcessId(), file, type, nullptr);
  }
  EXPECT_TRUE(is_written);
  EXPECT_TRUE(CloseHandle(file));
  std::ifstream stream(path);
  std::string text{std::istreambuf_iterator<char>(stream), {}};
  std::filesystem::remove_all(folder);
  return text;
}

TEST(Dumps, TypeZeroTellsWhatHappenedAndHoldsNoMemory) {
  std::string text = DumpFromHere(0, true);
  // The "2" is the first digit of the year, and "rip" is a register of x86-64, so the test is
  // bound to that processor.
  for (auto part : {"Time: 2", "test_platform", "(SEGV)", "rip", "libc.so", "Calls:"})
    EXPECT_NE(text.find(part), text.npos) << part << " in\n" << text;
  EXPECT_EQ(text.find("Stack:"), text.npos);
}

TEST(Dumps, OtherTypesAddAtMost64KilobytesOfTheStack) {
  std::string text = DumpFromHere(1, true);
  size_t stack = text.find("\nStack:\n"), calls = text.find("\nCalls:\n");
  ASSERT_LT(stack, calls);
  ASSERT_NE(calls, text.npos);
  auto lines =
      std::count(text.begin() + static_cast<long>(stack), text.begin() + static_cast<long>(calls), '\n');
  EXPECT_GT(lines, 10);
  // At 32 bytes a line, 64 kilobytes make 2048 lines. The 3 leaves room for the lines around them.
  EXPECT_LE(lines, 64 * 1024 / 32 + 3);
}

TEST(Dumps, TheStackEndsBeforeTheEnvironmentAndBeforeForeignMemory) {
  auto last_address = [] {
    std::string text = DumpFromHere(1, true);
    // Finds the line break before the last line of the stack and reads that line's address. stoull
    // skips the line break and stops at the first character that is no hexadecimal digit.
    return std::stoull(text.substr(text.rfind('\n', text.find("\n\nCalls:") - 1), 20), nullptr, 16);
  };
  // This name is the program's first argument, which lies on the main stack above all frames. A
  // line that starts below it comes before the arguments and the environment.
  EXPECT_LT(last_address(), reinterpret_cast<uint64_t>(program_invocation_name))
      << "the environment follows it";
  // In glibc pthread_self is the address of the thread's descriptor, which lies at the upper end
  // of the thread's stack.
  std::thread([&] { EXPECT_LT(last_address(), pthread_self()); }).join();
}

TEST(Dumps, ADumpWithoutAFaultIsWrittenAndAForeignProcessRefused) {
  // Sets the count of dumps back, so that the numbers below are those of this test alone.
  ResetAll();
  EXPECT_NE(DumpFromHere(0, false).find("Calls:"), std::string::npos);
  EXPECT_EQ(DumpsWritten(), 1u);
  EXPECT_FALSE(MiniDumpWriteDump(GetCurrentProcessId() + 1, nullptr, 0, nullptr));
  EXPECT_FALSE(MiniDumpWriteDump(GetCurrentProcessId(), nullptr, 0, nullptr)) << "no file";
  EXPECT_EQ(DumpsWritten(), 1u);
}

TEST(Dumps, ACrashLeavesADumpWhoseCallsBeginAtTheFailingFunction) {
  char folder[] = "/tmp/zq-dump-XXXXXX";
  // The path and the file are static because the filter can't capture them. The file is opened
  // before the child starts, so the child writes through the handle and the parent reads the
  // result.
  static std::filesystem::path path;
  path = std::filesystem::path(mkdtemp(folder)) / "a.dmp";
  static Handle file;
  file = CreateFileW(ToDrivePath(path.string()).c_str(), GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW);
  EXPECT_EXIT(
      {
        signal(SIGSEGV, SIG_DFL);
        SetUnhandledExceptionFilter([](const ExceptionInformation& information) {
          MiniDumpWriteDump(GetCurrentProcessId(), file, 0, &information);
          return 0;
        });
        volatile uintptr_t nowhere = 16;
        *reinterpret_cast<volatile int*>(nowhere) = 1;
      },
      testing::KilledBySignal(SIGSEGV), "");
  CloseHandle(file);
  std::ifstream stream(path);
  std::string text{std::istreambuf_iterator<char>(stream), {}};
  std::filesystem::remove_all(folder);
  size_t instruction = text.find("rip "), calls = text.find("Calls:\n  ");
  ASSERT_NE(instruction, text.npos);
  ASSERT_NE(calls, text.npos);
  // Both texts are addresses of 16 digits, the first after "rip " (4 characters), the second after
  // "Calls:" with its line break and indent (9). They are equal only if the call list starts at
  // the failing instruction and not in the filter or the signal handler.
  EXPECT_EQ(text.substr(instruction + 4, 16), text.substr(calls + 9, 16)) << text;
}

// Returns the names of the functions on the call stack, beginning with the caller.
extern "C" [[gnu::noinline, gnu::visibility("default")]] std::vector<CodeSymbol> NamesFromHere() {
  // The loop records the captured frame before it takes the first step, so this function itself
  // comes first. A frame without a name still gets an entry, and the limit of 100 ends a walk that
  // finds no end.
  std::vector<CodeSymbol> names;
  StackFrame frame;
  RtlCaptureContext(frame);
  do {
    CodeSymbol symbol;
    TheDebugHelp().SymbolAt(frame.instruction, symbol);
    names.push_back(symbol);
  } while (StackWalk64(frame) && frame.instruction && names.size() < 100);
  return names;
}

// A member function with parameters, so that its full name has a scope to keep and arguments to
// leave out.
struct Outer {
  [[gnu::noinline]] static std::vector<CodeSymbol> Call(int, const char*) {
    std::vector<CodeSymbol> names = NamesFromHere();
    names.emplace_back();  // keeps the call above from becoming a tail call
    return names;
  }
};

TEST(CallStacks, BeginWithTheAskingFunctionAndNameItsCallersWithoutArguments) {
  std::vector<CodeSymbol> names = Outer::Call(1, "");
  ASSERT_GT(names.size(), 4u);
  EXPECT_LT(names.size(), 100u);
  EXPECT_EQ(names[0].name, u"NamesFromHere");
  EXPECT_GT(names[0].displacement, 0u);
  EXPECT_EQ(names[1].name, u"platform::(anonymous namespace)::Outer::Call");
}

// This function's name would become "int*" if it were taken for a decorated one.
extern "C" [[gnu::noinline]] double Pi() { return 3.14; }

TEST(CallStacks, APlainNameStaysAsItIs) {
  CodeSymbol symbol;
  // An address one byte into the function, since a name must be found for any place inside it and
  // not only for its start.
  ASSERT_TRUE(TheDebugHelp().SymbolAt(reinterpret_cast<uint64_t>(&Pi) + 1, symbol));
  EXPECT_EQ(symbol.name, u"Pi");
}

#if !defined(NDEBUG) && __has_include(<backtrace.h>)
TEST(CallStacks, AFunctionWithDebugInformationIsKnownByItsLine) {
  StackFrame frame;
  // The next line takes its own number minus one as the number of this call, so nothing may come
  // between the two.
  RtlCaptureContext(frame);
  const uint32_t line_of_call = __LINE__ - 1;
  CodeLine line;
  ASSERT_TRUE(TheDebugHelp().LineAt(frame.instruction, line));
  EXPECT_EQ(line.file, u"debug_help.cpp");
  EXPECT_EQ(line.number, line_of_call);
}
#endif

TEST(CallStacks, AddressesOutsideCodeHaveNoNamesAndNoModule) {
  CodeSymbol symbol;
  CodeLine line;
  // Address 4096 is far below any loaded code.
  EXPECT_EQ(TheDebugHelp().SymbolKind(4096), kNoModule);
  EXPECT_FALSE(TheDebugHelp().SymbolAt(4096, symbol));
  EXPECT_FALSE(TheDebugHelp().LineAt(4096, line));
  EXPECT_EQ(TheDebugHelp().SymbolKind(reinterpret_cast<uint64_t>(&NamesFromHere)), kExportedSymbols);
}

TEST(CallStacks, ATestCanGiveTheFrames) {
  // Starts at instruction 100 and goes down by 50 with each step: the first step reaches 50 and
  // succeeds, the second reaches 0 and ends the walk.
  struct Script : DebugHelp {
    void Capture(StackFrame& context) override { context = {100, 1}; }
    bool Walk(StackFrame& frame) override { return (frame.instruction -= 50) != 0; }
  } script;
  SetDebugHelp(&script);
  StackFrame frame;
  RtlCaptureContext(frame);
  EXPECT_EQ(frame.instruction, 100u);
  EXPECT_TRUE(StackWalk64(frame));
  EXPECT_FALSE(StackWalk64(frame));
  // Must come before the end of the test, because the debug help in use is a local object until
  // then.
  ResetAll();
  RtlCaptureContext(frame);
  EXPECT_GT(frame.instruction, 100u);
}

TEST(DebugHelpLibraries, AreFoundByNameAndCanBeMadeMissing) {
  Handle library = LoadLibraryW(u"dbghelp.dll");
  EXPECT_EQ(GetProcAddress(library, "MiniDumpWriteDump"), reinterpret_cast<Function>(MiniDumpWriteDump));
  EXPECT_EQ(GetProcAddress(GetModuleHandleW(u"KERNEL32"), "RtlCaptureContext"),
            reinterpret_cast<Function>(RtlCaptureContext));
  // Hides the library from the next load, until ResetAll makes it known again.
  UnregisterLibrary(u"dbghelp.dll");
  EXPECT_EQ(LoadLibraryW(u"dbghelp.dll"), nullptr);
  ResetAll();
  EXPECT_NE(LoadLibraryW(u"dbghelp.dll"), nullptr);
}

}  // namespace
}  // namespace platform
