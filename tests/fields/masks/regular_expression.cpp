#include "zqkrnl/regexp.h"

#include <dlfcn.h>
#include <malloc.h>

#include <clocale>
#include <csignal>
#include <string>
#include <thread>

#include "platform/code_page.h"
#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using RegularExpression = WithInstance;

TEST_F(RegularExpression, FindsTheEarliestMatchAndOfThoseTheLongest) {
  const struct {
    const char16_t *pattern, *text;
    int32_t start, end;
    bool ignore_case = false, multi_line = false;
  } cases[] = {
      {u"\\d+", u"a12b", 1, 3},
      {u"^\\d+$", u"a12b", -1, -1},
      {u"a|ab|abc", u"xabc", 1, 4},
      {u"(week|wee)(night|knights)", u"weeknights", 0, 10},
      {u"", u"", 0, 0},
      {u"[A-ZÉ]+", u"été", -1, -1},
      {u"[A-ZÉ]+", u"été", 0, 3, true},
      {u"i", u"İ", -1, -1, true},
      {u"x", u"\U0001F600x", 2, 3},
      {u"^b$", u"a\nb\nc", -1, -1},
      {u"^b$", u"a\nb\nc", 2, 3, false, true},
      {u"a.b[^x]c", u"a\nb\nc", 0, 5, false, true},
      // Back references. Left to itself, Tcl never returns from the first two.
      {u"^(x)|\\1$", u"a\nb", -1, -1, false, true},
      {u"(x)?\\1$|b", u"a\nbc", 2, 3, false, true},
      {u"(a+)\\1", u"baaaaac", 1, 5},
      {u"(a+?)\\1", u"baaaaac", 1, 3},
      {u"***:(?ixn) (a) \\1 # twice", u"bAa\nc", 1, 3},
      {u"(?b)\\(a\\)\\1", u"baac", 1, 3},
      {u"***=\\1", u"a\\1b", 1, 3},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(platform::Utf8(c.pattern));
    _RegExpS* expression = RegExpCompileExpH(c.pattern, c.ignore_case, c.multi_line);
    int32_t start = 7, end = 7;
    EXPECT_EQ(RegExpExecI(expression, c.text, kToTerminator, &start, &end), c.start >= 0);
    EXPECT_EQ(start, c.start);
    EXPECT_EQ(end, c.end);
    EXPECT_EQ(RegExpExecI(expression, c.text, kToTerminator, nullptr, nullptr), c.start >= 0);
    RegExpFreeV(expression);
  }
}

// Tcl's own cache holds 30 expressions.
TEST_F(RegularExpression, OutlivesManyOthersAndReadsOnlyTheLengthGiven) {
  _RegExpS* first = RegExpCompileExpH(u"^ab$", false, false);
  for (size_t i = 1; i < 100; ++i)
    RegExpFreeV(RegExpCompileExpH(std::u16string(i, u'x').c_str(), false, false));
  const char16_t text[] = {u'a', u'b', u'c'};
  EXPECT_EQ(RegExpExecI(first, text, 2, nullptr, nullptr), 1);
  EXPECT_EQ(RegExpExecI(first, text, 3, nullptr, nullptr), 0);
  RegExpFreeV(first);
}

TEST_F(RegularExpression, RefusesBadPatternsAndHandles) {
  uint32_t blocks = MemGetHeapInfoP()->blocks;
  EXPECT_EQ(RegExpCompileExpH(u"[a", false, false), nullptr);
  EXPECT_EQ(RegExpCompileExpH(nullptr, false, false), nullptr);
  _RegExpS* freed = RegExpCompileExpH(u"a", false, false);
  EXPECT_EQ(RegExpExecI(freed, nullptr, 1, nullptr, nullptr), -1);
  RegExpFreeV(freed);
  uint64_t foreign[8] = {};
  for (_RegExpS* bad : {freed, reinterpret_cast<_RegExpS*>(foreign), static_cast<_RegExpS*>(nullptr)}) {
    EXPECT_EQ(RegExpExecI(bad, u"a", 1, nullptr, nullptr), -1);
    RegExpFreeV(bad);
  }
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

TEST(RegularExpressionLibrary, KeepsNothingForThreadsThatHaveEnded) {
  const auto run_threads = [] {
    for (int thread = 0; thread < 10; ++thread) {
      std::thread([] {
        const DataInstance instance;
        for (size_t i = 1; i <= 30; ++i) {
          const std::u16string pattern = u"^[A-Z]{1,3}(a|b|c)*" + std::u16string(i, u'x');
          RegExpFreeV(RegExpCompileExpH(pattern.c_str(), false, false));
        }
      }).join();
    }
    return mallinfo2().uordblks;
  };
  const size_t before = run_threads();
  EXPECT_LT(run_threads(), before + 1'000'000);
}

TEST(RegularExpressionLibrary, IsLoadedLateAndLeavesTheHostsSettingsAlone) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto first_use = [] {
    DataInstance instance;
    if (dlopen("libtcl8.6.so", RTLD_NOW | RTLD_NOLOAD)) return 1;
    setenv("LC_ALL", "C.UTF-8", 1);
    std::signal(SIGPIPE, SIG_DFL);
    RegExpFreeV(RegExpCompileExpH(u"a", false, false));
    if (std::string(std::setlocale(LC_ALL, nullptr)) != "C") return 2;
    return std::signal(SIGPIPE, SIG_DFL) == SIG_DFL ? 0 : 3;
  };
  EXPECT_EXIT(_exit(first_use()), testing::ExitedWithCode(0), "");
}

}  // namespace
