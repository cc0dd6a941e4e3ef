// The date edit: its layouts, its clocks and its corrections.
#include "tests/ui/masked_edits/with_edit.h"

namespace {

using namespace platform;

constexpr uint32_t kEuropean = kFmtWithDate | kFmtDayFirst;
constexpr uint32_t kShortClock = kFmtWithTime | kFmtNoSeconds | kFmtTwelveHours;

class DateEdit : public WithEdit {
 protected:
  void Open(uint32_t style) {
    WithEdit::Open(kDateEditClass, style);
    if (style & kFmtTwelveHours) UseDesignators();
    Changes();
  }
  void UseDesignators(const char16_t* before_noon = u"AM", const char16_t* after_noon = u"PM") {
    Send(edit, kFmtSetTimeText, kFmtBeforeNoon, before_noon);
    Send(edit, kFmtSetTimeText, kFmtAfterNoon, after_noon);
  }
  void Set(const char16_t* value) { Send(edit, kFmtSetValue, 0, value); }
};

TEST_F(DateEdit, TheStyleLaysTheValueOut) {
  const struct {
    uint32_t style;
    const char16_t *set, *shown, *read = nullptr;
  } kCases[] = {
      {0, u"20241231130509", u"2024/12/31 13:05:09"},
      {kEuropean | kFmtMonthFirst, u"20241231130509", u"31/12/2024", u"20241231000000"},
      {kFmtWithDate | kFmtMonthFirst, u"20241231000000", u"12/31/2024"},
      {kFmtWithDate | kFmtShortYear, u"20241231000000", u"24/12/31"},
      {kFmtWithTime | kFmtNoSeconds, u"20241231130509", u"13:05", u"00000000130500"},
      {kShortClock, u"00000000000500", u"12:05 AM"},
      {kShortClock, u"00000000120500", u"12:05 PM"},
      {kShortClock, u"00000000    00", u""},
      {kShortClock | kEuropean, u"20241231130500", u"31/12/2024 01:05 PM"},
      {kEuropean, u"2024123113050", u"", u"        000000"},
  };
  for (const auto& c : kCases) {
    Open(c.style);
    Set(c.set);
    EXPECT_EQ(Text(), c.shown);
    EXPECT_EQ(Value(), c.read ? c.read : c.set);
  }
}

TEST_F(DateEdit, AZoneIsCorrectedWhenItIsLeft) {
  const struct {
    uint32_t style;
    const char16_t *typed, *shown;
    uint32_t beeps;
  } kCases[] = {
      {kEuropean, u"35000999", u"31/01/1701", 3}, {kEuropean, u"31022500", u"31/02/2499", 1},
      {kEuropean, u"017", u"01/07/    ", 0},      {kEuropean | kFmtShortYear, u"010100", u"01/01/00", 0},
      {kFmtWithTime, u"246099", u"23:59:59", 3},  {kShortClock, u"1300p", u"12:00 PM", 1},
      {kShortClock, u"0100a\b", u"01:00   ", 0},
  };
  for (const auto& c : kCases) {
    Open(c.style);
    const uint32_t before = Beeps();
    for (const char16_t* key = c.typed; *key; ++key) Send(edit, WM_CHAR, *key);
    SetFocus(parent);
    EXPECT_EQ(Text(), c.shown);
    EXPECT_EQ(Beeps() - before, c.beeps) << Utf8(c.typed);
  }
  Open(kEuropean);
  Type(u"35");
  EXPECT_EQ(Changes(), (Numbers{EN_CHANGE, EN_CHANGE, kFmtZoneCorrected}));
}

TEST_F(DateEdit, NothingIsCorrectedWhenReadOnlyOrSwitchedOff) {
  Open(kFmtWithDate | ES_READONLY);
  Set(u"16500101000000");
  SetFocus(parent);
  EXPECT_EQ(Text(), u"1650/01/01");
  UseSetting(nullptr, u"DateAutoCorrection", u"0");
  Open(kEuropean);
  Type(u"3513");
  EXPECT_EQ(Text(), u"35/13/    ");
}

TEST_F(DateEdit, AShortYearKeepsItsCenturyUntilItIsChanged) {
  Open(kFmtWithDate | kFmtShortYear);
  Set(u"20241231000000");
  Type(u"2411");
  EXPECT_EQ(Value(), u"20241131000000");
  Key(VK_HOME);
  Type(u"68");
  EXPECT_EQ(Value(), u"19681131000000");
}

TEST_F(DateEdit, TheValueOutlivesNewSeparatorsAndClocks) {
  WithEdit::Open(kDateEditClass, kShortClock | kEuropean);
  Set(u"20241231230500");
  Send(edit, kFmtSetDateSeparator, u'.');
  Send(edit, kFmtSetTimeText, kFmtTimeSuffix, u"hours and more");
  EXPECT_EQ(Text(), u"31.12.2024 23:05 hours an");
  UseDesignators();
  Send(edit, kFmtSetTimeSeparator, u'h');
  EXPECT_EQ(Text(), u"31.12.2024 11h05 PM");
  UseDesignators(u"de.", u"du.");
  EXPECT_EQ(Text(), u"31.12.2024 11h05 du.");
  EXPECT_EQ(Value(), u"20241231230500");
}

TEST_F(DateEdit, TheClipboardHoldsFourteenDigitsButNoPassword) {
  for (const uint32_t style : {ES_PASSWORD, 0u}) {
    Open(kEuropean | style);
    Set(u"20241231000000");
    Key(VK_INSERT, {VK_CONTROL});
    Key(VK_DELETE, {VK_SHIFT});
    EXPECT_EQ(Text(), u"");
    EXPECT_EQ(driver::ClipboardText(), style ? u"" : u"20241231000000");
  }
  Key(VK_INSERT, {VK_SHIFT});
  driver::SetClipboardText(u"199901010000000");
  Key(VK_INSERT, {VK_SHIFT});
  EXPECT_EQ(Text(), u"31/12/2024");
}

}  // namespace
