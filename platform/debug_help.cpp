// Dumps are written by a process that is about to end, perhaps with a damaged heap: what a dump needs lies on
// the stack, and what may fail again (the walk through the stack) comes last.
#include "platform/debug_help.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <link.h>
#include <pthread.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#if __has_include(<backtrace.h>)
#include <backtrace.h>
#endif

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "platform/test_hooks.h"

extern "C" void* __libc_stack_end;

namespace platform {
namespace {

std::atomic<uint32_t> dumps_written = 0;
std::atomic<uint32_t> symbol_starts = 0;
std::atomic<DebugHelp*> replaced_help = nullptr;

// The calls of this thread, the newest first.
struct Trace {
  StackFrame frames[256];
  size_t count = 0;
};

[[gnu::noinline]] void TakeTrace(Trace& trace) {
  auto add = [](_Unwind_Context* context, void* argument) {
    auto& taken = *static_cast<Trace*>(argument);
    taken.frames[taken.count++] = {_Unwind_GetIP(context), _Unwind_GetCFA(context)};
    return taken.count < std::size(taken.frames) ? _URC_NO_REASON : _URC_END_OF_STACK;
  };
  _Unwind_Backtrace(add, &trace);
}

// ---- Dumps

class DumpFile {
 public:
  explicit DumpFile(Handle file) : file_(file) {}

  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) {
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    int length = vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    auto size = static_cast<uint32_t>(std::clamp<int>(length, 0, sizeof line - 1));
    uint32_t written = 0;
    is_good_ = is_good_ && WriteFile(file_, line, size, &written) && written == size;
  }
  bool is_good() const { return is_good_; }

 private:
  Handle file_;
  bool is_good_ = true;
};

void PrintHead(DumpFile& dump, const ExceptionInformation* information) {
  SystemTime time{};
  FileTimeToSystemTime(GetSystemTimeAsFileTime(), time);
  dump.Print("Time: %04d-%02d-%02d %02d:%02d:%02d UTC\nExecutable: %s\n", time.year, time.month, time.day,
             time.hour, time.minute, time.second, program_invocation_name);
  if (!information) return;
  const char* signal_name = sigabbrev_np(static_cast<int>(information->code));
  dump.Print("Fault: %u (%s) at address %p, thread %u\n", information->code, signal_name ? signal_name : "?",
             information->address, information->thread);
}

void PrintRegisters(DumpFile& dump, const ucontext_t& context) {
  constexpr const char* kNames[] = {"r8",  "r9",  "r10", "r11", "r12", "r13", "r14", "r15", "rdi",
                                    "rsi", "rbp", "rbx", "rdx", "rax", "rcx", "rsp", "rip"};
  static_assert(REG_R8 == 0 && REG_RIP == std::size(kNames) - 1);
  dump.Print("\nRegisters:\n");
  for (size_t i = 0; i < std::size(kNames); ++i)
    dump.Print("  %-3s %016llx\n", kNames[i], context.uc_mcontext.gregs[i]);
}

void PrintModules(DumpFile& dump) {
  dump.Print("\nModules:\n");
  dl_iterate_phdr(
      [](dl_phdr_info* module, size_t, void* file) {
        const char* name = module->dlpi_name[0] ? module->dlpi_name : program_invocation_name;
        static_cast<DumpFile*>(file)->Print("  %016lx %s\n", module->dlpi_addr, name);
        return 0;
      },
      &dump);
}

// Returns where the dump of a stack ends. What lies above the stack is left out: above the first thread's are
// the command line and the environment with its secrets, above any other's the thread's record and then
// foreign memory.
uint64_t EndOfStackPart(uint64_t address) {
  constexpr uint64_t kMost = 64 * 1024;
  uint64_t end = address + kMost;
  for (uint64_t top : {reinterpret_cast<uint64_t>(__libc_stack_end), uint64_t{pthread_self()}}) {
    if (top > address) end = std::min(end, top);
  }
  return end;
}

// Reads the stack through the host's file of this process, so that a wild stack pointer causes no second
// fault.
void PrintStackMemory(DumpFile& dump, uint64_t address) {
  int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
  if (memory < 0) return;
  dump.Print("\nStack:\n");
  uint64_t words[4];
  for (uint64_t end = EndOfStackPart(address); address + sizeof words <= end; address += sizeof words) {
    if (pread(memory, words, sizeof words, static_cast<off_t>(address)) != sizeof words) break;
    dump.Print("  %016lx: %016lx %016lx %016lx %016lx\n", address, words[0], words[1], words[2], words[3]);
  }
  close(memory);
}

void PrintCalls(DumpFile& dump, const ucontext_t* context) {
  Trace trace;
  TakeTrace(trace);
  std::span<const StackFrame> frames(trace.frames, trace.count);
  if (context) {  // what lies above the failing function is this handling of its fault
    auto failing = std::ranges::find(frames, static_cast<uint64_t>(context->uc_mcontext.gregs[REG_RIP]),
                                     &StackFrame::instruction);
    if (failing != frames.end()) frames = {failing, frames.end()};
  }
  dump.Print("\nCalls:\n");
  for (const StackFrame& frame : frames) {
    Dl_info symbol{};
    dladdr(reinterpret_cast<void*>(frame.instruction), &symbol);
    dump.Print("  %016lx %s\n", frame.instruction, symbol.dli_sname ? symbol.dli_sname : "");
  }
}

// ---- Names

// Cuts a demangled name before the "(...)" of its arguments.
std::string WithoutArguments(std::string name) {
  size_t close = name.rfind(')');
  if (close == name.npos) return name;
  size_t open = close;
  for (int depth = 1; depth > 0 && open > 0;) {
    --open;
    depth += name[open] == ')' ? 1 : name[open] == '(' ? -1 : 0;
  }
  name.resize(open);
  return name;
}

std::string Demangled(const char* symbol) {
  if (!std::string_view(symbol).starts_with("_Z")) return symbol;  // a C function "f" is not the type float
  int status;
  std::unique_ptr<char, void (*)(void*)> plain(abi::__cxa_demangle(symbol, nullptr, nullptr, &status), free);
  return plain ? WithoutArguments(plain.get()) : symbol;
}

struct FoundSymbol {
  std::string name;
  uint64_t start = 0;
};

#if __has_include(<backtrace.h>)

void IgnoreError(void*, const char*, int) {}

backtrace_state* Symbols() {
  static backtrace_state* state = backtrace_create_state(nullptr, 1, IgnoreError, nullptr);
  return state;
}

FoundSymbol FindSymbol(uint64_t address) {
  FoundSymbol found;
  auto keep = [](void* result, uintptr_t, const char* name, uintptr_t start, uintptr_t) {
    if (name) *static_cast<FoundSymbol*>(result) = {name, start};
  };
  if (Symbols()) backtrace_syminfo(Symbols(), address, keep, IgnoreError, &found);
  return found;
}

CodeLine FindLine(uint64_t address) {
  CodeLine found;
  auto keep = [](void* result, uintptr_t, const char* file, int number, const char*) {
    if (!file) return 0;
    const char* slash = strrchr(file, '/');
    *static_cast<CodeLine*>(result) = {static_cast<uint32_t>(number), Utf16(slash ? slash + 1 : file)};
    return 1;
  };
  if (Symbols()) backtrace_pcinfo(Symbols(), address, keep, IgnoreError, &found);
  return found;
}

#else  // a compiler without a reader for debug information

FoundSymbol FindSymbol(uint64_t) { return {}; }
CodeLine FindLine(uint64_t) { return {}; }

#endif

}  // namespace

bool MiniDumpWriteDump(uint32_t process_id, Handle file, uint32_t type,
                       const ExceptionInformation* information) {
  if (process_id != GetCurrentProcessId()) return Fail(kErrorInvalidParameter);
  auto context = information ? static_cast<const ucontext_t*>(information->context) : nullptr;
  DumpFile dump(file);
  PrintHead(dump, information);
  if (context) PrintRegisters(dump, *context);
  PrintModules(dump);
  if (type != 0 && context)
    PrintStackMemory(dump, static_cast<uint64_t>(context->uc_mcontext.gregs[REG_RSP]));
  PrintCalls(dump, context);
  if (dump.is_good()) ++dumps_written;
  return dump.is_good();
}

[[gnu::noinline]] void RtlCaptureContext(StackFrame& context) {
  context = {reinterpret_cast<uint64_t>(ZQ_RETURN_ADDRESS()),
             reinterpret_cast<uint64_t>(__builtin_dwarf_cfa())};
  TheDebugHelp().Capture(context);
}

bool StackWalk64(StackFrame& frame) { return TheDebugHelp().Walk(frame); }

void SymSetOptions(uint32_t) {}

bool SymInitialize() {
  ++symbol_starts;
  return true;
}

void DebugHelp::Capture(StackFrame&) {}

// Moves to the frame's caller. The frame is looked for by its place on the stack, since the function that
// asks has gone on meanwhile.
bool DebugHelp::Walk(StackFrame& frame) {
  Trace trace;
  TakeTrace(trace);
  std::span<const StackFrame> frames(trace.frames, trace.count);
  auto current = std::ranges::find(frames, frame.stack, &StackFrame::stack);
  if (current == frames.end() || ++current == frames.end()) return false;
  frame = *current;
  return true;
}

int32_t DebugHelp::SymbolKind(uint64_t address) {
  Dl_info module;
  return dladdr(reinterpret_cast<void*>(address), &module) ? kExportedSymbols : kNoModule;
}

// Finds the function of a frame by the address at which it goes on after its call. The byte before that still
// belongs to the calling function and line.
bool DebugHelp::SymbolAt(uint64_t address, CodeSymbol& symbol) {
  FoundSymbol found = FindSymbol(address - 1);
  Dl_info exported;
  if (found.name.empty() && dladdr(reinterpret_cast<void*>(address - 1), &exported) && exported.dli_sname)
    found = {exported.dli_sname, reinterpret_cast<uint64_t>(exported.dli_saddr)};
  if (found.name.empty()) return false;
  symbol = {Utf16(Demangled(found.name.c_str())), address - found.start};
  return true;
}

bool DebugHelp::LineAt(uint64_t address, CodeLine& line) {
  line = FindLine(address - 1);
  return !line.file.empty();
}

void DebugHelp::EnumSymbols(const StackFrame&, const std::function<bool(const FrameSymbol&)>&) {}

bool DebugHelp::TypeOf(uint32_t, SymbolType&) { return false; }

DebugHelp& TheDebugHelp() {
  static DebugHelp& host = *new DebugHelp;
  DebugHelp* replaced = replaced_help;
  return replaced ? *replaced : host;
}

std::vector<RegisteredLibrary> DebugHelpLibraries() {
  auto entry = [](const char* name, auto* function) {
    return std::pair(std::string(name), reinterpret_cast<Function>(function));
  };
  return {{u"dbghelp.dll",
           {entry("MiniDumpWriteDump", MiniDumpWriteDump), entry("StackWalk64", StackWalk64),
            entry("SymSetOptions", SymSetOptions), entry("SymInitialize", SymInitialize)},
           {}},
          {u"KERNEL32", {entry("RtlCaptureContext", RtlCaptureContext)}, {}}};
}

void SetDebugHelp(DebugHelp* help) { replaced_help = help; }
uint32_t DumpsWritten() { return dumps_written; }
uint32_t SymbolStarts() { return symbol_starts; }

}  // namespace platform
