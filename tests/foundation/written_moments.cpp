// Dates and times as people write them.
#include "foundation/written_moments.h"

#include <gtest/gtest.h>

#include "platform/code_page.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/dat.h"

namespace {

TEST(WrittenMoments, AreCompletedOrNotUnderstood) {
  const DataInstance instance;
  UseDateLocale(kDayMonthYear, u'/', u':');
  const struct {
    const char16_t *text, *whole;
    uint32_t order = kDayMonthYear;
    bool has_date = true, has_time = false;
  } kCases[] = {
      {u"5/12/24", u"05/12/2024"},
      {u"05.1.1999", u"05/01/1999"},
      {u" 5. 1. 80 ", u"05/01/1980"},
      {u"2024-12-5", u"05/12/2024"},
      {u"12/5/79", u"12/05/2079", kMonthDayYear},
      {u"24-5-12", u"2024/05/12", kYearMonthDay},
      {u"35/13/2024", u"35/13/2024"},
      {u"5/12", u""},
      {u"5/12/202", u""},
      {u"051224", u"05/12/2024"},
      {u"05121999", u"05/12/1999"},
      {u"19991205", u"1999/12/05", kYearMonthDay},
      {u"0512241", u""},
      {u"5/12/24x", u""},
      {u"5/12/24 9:30", u"05/12/2024 09:30", kDayMonthYear, true, true},
      {u"5/12/24", u"05/12/2024", kDayMonthYear, true, true},
      {u"9:30:05", u"09:30:05", kDayMonthYear, false, true},
      {u"9.05", u"09:05", kDayMonthYear, false, true},
      {u"5.12.24 9.05", u"05/12/2024 09:05", kDayMonthYear, true, true},
      {u"1530", u"15:30", kDayMonthYear, false, true},
      {u"153045", u"15:30:45", kDayMonthYear, false, true},
      {u"9", u"09", kDayMonthYear, false, true},
      {u"5/12/24 0930", u"05/12/2024 09:30", kDayMonthYear, true, true},
      {u"12:5", u"", kDayMonthYear, false, true},
      {u"930", u"", kDayMonthYear, false, true},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(CompleteMoment(c.text, c.order, c.has_date, c.has_time), c.whole) << platform::Utf8(c.text);
}

}  // namespace
