/*
 * Checks what the process tells about itself, such as its computer name, paths, command line and
 * system version, and how it ends, breaks, multiplies with rounding and words its errors. Many of
 * the answers can be replaced through hooks, which are process-wide, so the fixture resets them
 * after each test. Calls that would end the process run as death tests in a child process, and
 * only the child's way of ending is examined.
 */
#include "platform/process.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>

#include "platform/modules.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "platform/text.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

class Process : public testing::Test {
 protected:
  ~Process() override { ResetAll(); }
};

TEST_F(Process, TheComputerNameHasAtMostFifteenCharacters) {
  // The room is for 15 characters and the closing null. A longer name is cut to 15, whereas a
  // buffer of 15 is refused even for a name already cut.
  char16_t name[16];
  ASSERT_TRUE(GetComputerNameW(name, 16));
  std::u16string_view host = name;
  EXPECT_TRUE(!host.empty() && host.size() <= 15 && host.find(u'.') == host.npos);
  EXPECT_EQ(UpperCase(host), host);

  SetComputerName(u"STATION-OF-THE-BACK-OFFICE");
  ASSERT_TRUE(GetComputerNameW(name, 16));
  EXPECT_EQ(std::u16string_view(name), u"STATION-OF-THE-");
  EXPECT_FALSE(GetComputerNameW(name, 15));
  EXPECT_EQ(GetLastError(), kErrorInsufficientBuffer);
}

TEST_F(Process, TheExecutableIsNamedInDriveForm) {
  char16_t path[1024];
  uint32_t length = GetModuleFileNameW(nullptr, path, std::size(path));
  std::u16string_view name(path, length);
  EXPECT_TRUE(name.ends_with(u"\\test_platform")) << testing::PrintToString(name);
  EXPECT_EQ(name.substr(1, 2), u":\\");
  HostPath host = ToHostPath(name, PathUse::kExisting);
  EXPECT_EQ(access(host.path.c_str(), X_OK), 0) << host.path;
  // The length doesn't count the null, so a buffer of exactly that length is one too small. The
  // result is 0 and not a shortened path.
  EXPECT_EQ(GetModuleFileNameW(nullptr, path, length), 0u);

  SetModuleFileName(KernelModule(), u"D:\\TALVIK\\BIN\\ZQWIN64\\KERNEL.DLL");
  EXPECT_GT(GetModuleFileNameW(KernelModule(), path, std::size(path)), 0u);
  EXPECT_EQ(std::u16string_view(path), u"D:\\TALVIK\\BIN\\ZQWIN64\\KERNEL.DLL");
}

TEST_F(Process, TheCommandLineIsOneTextWithQuotedArguments) {
  std::u16string_view host = GetCommandLineW();
  EXPECT_NE(host.find(u"test_platform"), host.npos);
  // The addresses are compared below and not the texts: a pointer to the original command line
  // must stay valid while another one is set.
  const char16_t* before = GetCommandLineW();
  SetCommandLine(u"app.exe /PRG:SHOP,ORDERS");
  EXPECT_EQ(std::u16string_view(GetCommandLineW()), u"app.exe /PRG:SHOP,ORDERS");
  ResetAll();
  EXPECT_EQ(GetCommandLineW(), before);
}

TEST_F(Process, TheSystemVersionCanFail) {
  SystemVersion version;
  ASSERT_TRUE(GetVersionExW(version));
  EXPECT_GT(version.major, 0u);
  SystemVersion other = {10, 0, 19045, 1, 2};
  SetSystemVersion(&other);
  ASSERT_TRUE(GetVersionExW(version));
  EXPECT_EQ(version.build, 19045u);
  // Null doesn't bring back the real version but makes the query fail.
  SetSystemVersion(nullptr);
  EXPECT_FALSE(GetVersionExW(version));
}

TEST_F(Process, EnvironmentTextsAreUtf8) {
  setenv("ZQ_TEST_TEXT", "caf\xC3\xA9", 1);
  std::u16string value = u"old";
  // A variable that doesn't exist leaves the caller's text untouched, so a default can be put
  // there beforehand.
  EXPECT_FALSE(GetEnvironmentText(u"ZQ_TEST_NONE", value));
  EXPECT_EQ(value, u"old");
  EXPECT_TRUE(GetEnvironmentText(u"ZQ_TEST_TEXT", value));
  EXPECT_EQ(value, u"café");
}

TEST_F(Process, TerminatingRunsNoExitHandlers) {
  auto terminate = [] {
    // If exit handlers ran, this one would end the process with 1, so the exit code tells whether
    // they did. The host keeps the low eight bits of a code, which makes 255 of -1.
    atexit([] { _exit(1); });
    TerminateProcess(-1);
  };
  EXPECT_EXIT(terminate(), testing::ExitedWithCode(255), "");
  EXPECT_EXIT(TerminateProcess(99), testing::ExitedWithCode(99), "");

  // The hook throws, so control comes back to the test and doesn't end the process.
  SetTerminateHook([](int32_t exit_code) { throw exit_code; });
  try {
    TerminateProcess(-1);
  } catch (int32_t exit_code) {
    EXPECT_EQ(exit_code, -1);  // the whole code, of which the host would keep eight bits
  }
}

TEST_F(Process, ABreakWithoutADebuggerGoesOn) {
  unsetenv("ZQ_BREAK");
  DebugBreak();
  EXPECT_EQ(DebugBreakCount(), 1u);
  auto break_when_asked = [] {
    // This runs in the child process of the death test, so the variable isn't set for the tests
    // that follow.
    setenv("ZQ_BREAK", "1", 1);
    DebugBreak();
  };
  EXPECT_EXIT(break_when_asked(), testing::KilledBySignal(SIGTRAP), "");
}

// The product needs 64 bits before it is divided. 777 * 16384 / 32767 is about 388.51 and gives
// 389, while 1 / 2 gives 1 and -1 / 2 gives -1. A zero divisor and a result beyond 32 bits give -1
// as well, so a caller can't tell these from a true -1.
TEST(MulDivs, RoundToTheNearestAndHalvesAwayFromZero) {
  struct {
    int32_t a, b, c, result;
  } cases[] = {
      {777, 16384, 32767, 389},
      {1, 1, 2, 1},
      {-1, 1, 2, -1},
      {1, -1, 2, -1},
      {1, 1, -2, -1},
      {-1, 1, -2, 1},
      {1, 1, 3, 0},
      {5, 0, 7, 0},
      {5, 7, 0, -1},
      {INT_MAX, INT_MAX, INT_MAX, INT_MAX},
      {INT_MIN, INT_MAX, INT_MIN, INT_MAX},
      {INT_MAX, 2, 1, -1},  // the result doesn't fit
  };
  for (const auto& row : cases) {
    EXPECT_EQ(MulDiv(row.a, row.b, row.c), row.result) << row.a << " * " << row.b << " / " << row.c;
  }
}

TEST(SystemMessages, AreKnownForErrorsAndComResults) {
  char16_t file_text[100], text[100];
  uint32_t length = FormatMessageW(5, file_text, 100);
  EXPECT_GT(length, 0u);
  // A COM result of the form 0x8007xxxx carries a system error in its low 16 bits, here 5, so both
  // forms must have the same text.
  EXPECT_EQ(FormatMessageW(0x80070005, text, 100), length);  // the same number as a COM result
  EXPECT_EQ(std::u16string_view(text), file_text);
  for (uint32_t code : {0x80004001u, 0x80004002u, 0x80004004u, 0x80004005u, 0x8000FFFFu, 0x80040154u,
                        0x8007000Eu, 0x80070057u}) {
    EXPECT_GT(FormatMessageW(code, text, 100), 0u) << std::hex << code;
  }
  EXPECT_EQ(FormatMessageW(0x12345678, text, 100), 0u);
  // The buffer lacks the place for the null, and the text isn't shortened to fit.
  EXPECT_EQ(FormatMessageW(5, text, length), 0u);
}

}  // namespace
}  // namespace platform
