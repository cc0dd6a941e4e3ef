#include "zqkrnl/cdn.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/code_page.h"

namespace {

using platform::Utf8;
using std::u16string;

TEST(CheckDigit, CatchesTwoExchangedDigits) {
  const char16_t* rule = u"@(1){2}*\\(2)+(3){2}*\\+(4)+{10}%";
  uint32_t index = 9;
  EXPECT_EQ(CdnExecCmdF(rule, u"1230", 4, &index), kSuccess);
  EXPECT_EQ(CdnExecCmdF(rule, u"1320", 4, &index), kCdnRejected);
  EXPECT_EQ(index, 0u);
}

TEST(CheckDigit, ComputesEachOperator) {
  const std::pair<u16string, u16string> cases[] = {
      {u"(1)", u"7"},
      {u"(2)", u"-1"},
      {u"[2]", u"233"},
      {u"(4)", u"-1"},
      {u"[4]", u"32"},
      {u" { - 1 2 } ", u"-12"},
      {u"{4294967297}", u"1"},
      {u"{9}{3}D*", u"9"},
      {u"{-123}\\", u"6"},
      {u"{-2147483648}\\", u"47"},
      {u"{5}~", u"-6"},
      {u"{2147483647}{1}+", u"-2147483648"},
      {u"{2}{5}-", u"-3"},
      {u"{-7}{2}/", u"-3"},
      {u"{-7}{2}%", u"-1"},
      {u"{7}{0}/", u"-1"},
      {u"{7}{0}%", u"-1"},
      {u"{-2147483648}{-1}/", u"-2147483648"},
      {u"{-2147483648}{-1}%", u"0"},
      {u"{6}{3}&", u"2"},
      {u"{6}{3}|", u"7"},
      {u"{6}{3}^", u"5"},
      {u"{-1}{1}<", u"1"},
      {u"{-1}{1}>", u"0"},
      {u"{4}{4}=", u"1"},
  };
  for (auto& [formula, value] : cases) {
    u16string both = u"@" + formula + u"{" + value + u"}";
    EXPECT_EQ(CdnExecCmdF((both + u"#").c_str(), u"7é", 4, nullptr), kSuccess) << Utf8(formula);
    EXPECT_EQ(CdnExecCmdF((both + u"=").c_str(), u"7é", 4, nullptr), kCdnRejected) << Utf8(formula);
  }
}

TEST(CheckDigit, PointsAtTheFaultOfAFormula) {
  u16string full = u"@";
  for (int i = 0; i < 64; ++i) full += u"{0}";
  const struct {
    u16string formula;
    ResultCode code;
    uint32_t index;
  } cases[] = {
      {u"", 60, 0},
      {u" @{0}", 60, 0},
      {u"@()", 61, 2},
      {u"@{ - }", 61, 2},
      {u"@[", 61, 2},
      {u"@{1}x", 62, 5},
      {u"@!", 62, 2},
      {u"@(1", 62, 3},
      {u"@(1]", 62, 3},
      {u"@(0)", 63, 2},
      {u"@[-1]", 63, 3},
      {u"@(5)", 63, 2},
      {full, 0, 0},
      {full + u"D", 64, 193},
      {full + u"{0}", 64, 195},
      {u"@", 65, 0},
      {u"@  ", 65, 2},
      {u"@D", 65, 1},
      {u"@(4294967297)", 63, 11},
      {u"@~", 65, 1},
      {u"@{1} +", 65, 5},
  };
  for (auto& c : cases) {
    uint32_t index = 999;
    EXPECT_EQ(CdnExecCmdF(c.formula.c_str(), u"1234", 4, &index), c.code) << Utf8(c.formula);
    EXPECT_EQ(index, c.index) << Utf8(c.formula);
  }
  EXPECT_EQ(CdnExecCmdF(nullptr, u"1", 1, nullptr), kCheckDigitMissingAt);
  EXPECT_EQ(CdnExecCmdF(u"@[1]{32}#", nullptr, 1, nullptr), kSuccess);
}

}  // namespace
