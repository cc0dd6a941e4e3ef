// The date edit: its layouts, its clocks and its corrections.
#include "platform/desktop/test_hooks.h"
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

TEST_F(DateEdit, AZoneIsCompletedWhenItIsLeftAndNeverBecomesAnotherNumber) {
  const struct {
    uint32_t style;
    const char16_t *typed, *shown;
  } kCases[] = {
      {kEuropean, u"5/12/2024", u"05/12/2024"},
      {kEuropean, u"5.1.24", u"05/01/2024"},
      {kEuropean, u"051299", u"05/12/1999"},
      {kEuropean, u"05/12/2024", u"05/12/2024"},
      {kEuropean, u"35130999", u"35/13/0999"},
      {kEuropean, u"017", u"01/07/    "},
      {kEuropean, u"010120\b\b5", u"01/01/5   "},
      {kEuropean | kFmtShortYear, u"010100", u"01/01/00"},
      {kFmtWithDate, u"24-1-5", u"2024/01/05"},
      {kFmtWithTime, u"9", u"09:00:00"},
      {kFmtWithTime, u"9:30", u"09:30:00"},
      {kFmtWithTime, u"246099", u"24:60:99"},

      {kShortClock, u"1000p", u"10:00 PM"},
      {kShortClock, u"0100a\b", u"01:00   "},
      {kEuropean | kFmtWithTime, u"5/1/24 9:05", u"05/01/2024 09:05:00"},
  };
  for (const auto& c : kCases) {
    Open(c.style);
    for (const char16_t* key = c.typed; *key; ++key) Send(edit, WM_CHAR, *key);
    SetFocus(parent);
    EXPECT_EQ(Text(), c.shown) << Utf8(c.typed);
  }
  EXPECT_EQ(Beeps(), 0u);
  Open(kEuropean);
  Type(u"5/");
  EXPECT_EQ(Changes(), (Numbers{EN_CHANGE, EN_CHANGE, kFmtZoneCorrected}));
}

TEST_F(DateEdit, ADateThatIsTypedOverAnotherTakesItsPlaceWhereverTheCaretWas) {
  const struct {
    uint32_t style;
    std::vector<const char16_t*> typed;
    const char16_t *before, *after;
  } kCases[] = {
      {kEuropean, {u"1/5/27", u"01.05.2027", u"1-5-2027"}, u"11/03/2025", u"01/05/2027"},
      {kFmtWithDate | kFmtMonthFirst, {u"5/1/27", u"05/01/2027"}, u"11/03/2025", u"05/01/2027"},
      {kFmtWithDate, {u"27-5-1", u"2027/05/01"}, u"2025/11/03", u"2027/05/01"},
      {kEuropean | kFmtShortYear, {u"1/5/27"}, u"11/03/25", u"01/05/27"},
      {kEuropean | kFmtWithTime, {u"1/5/27", u"01/05/2027"}, u"11/03/2025 13:05:09", u"01/05/2027 13:05:09"},
  };
  for (const auto& c : kCases) {
    for (const char16_t* typed : c.typed) {
      const int64_t end = platform::TextOrEmpty(c.after).find(u' ') == std::u16string_view::npos
                              ? std::ssize(platform::TextOrEmpty(c.after))
                              : 9;
      for (int64_t place = 0; place <= end; ++place) {
        Open(c.style);
        SetWindowTextW(edit, c.before);
        Key(VK_HOME);
        while (Caret() < place) Key(VK_RIGHT);
        ASSERT_EQ(Text(), c.before);
        Type(typed);
        SetFocus(parent);
        EXPECT_EQ(Text(), c.after) << Utf8(typed) << " at " << place;
      }
    }
  }
}

TEST_F(DateEdit, WhatIsCorrectedInADateStaysAndASeparatorBehindItIsHarmless) {
  const struct {
    int64_t place;
    const char16_t *typed, *shown;
  } kCases[] = {{10, u"/", u"11/03/2025"},   {0, u"12/04/2026/", u"12/04/2026"}, {6, u"2024/", u"11/03/2024"},
                {6, u"26/", u"11/03/2026"},  {9, u"6/", u"11/03/2026"},          {3, u"4/26", u"11/04/2026"},
                {1, u"2/04", u"12/04/2025"}, {0, u"1/", u"01/03/2025"},          {7, u"1/", u"11/03/    "}};
  for (const auto& c : kCases) {
    Open(kEuropean);
    Set(u"20250311000000");
    Key(VK_HOME);
    while (Caret() < c.place) Key(VK_RIGHT);
    Type(c.typed);
    SetFocus(parent);
    EXPECT_EQ(Text(), c.shown) << c.place << " " << Utf8(c.typed);
  }
}

TEST_F(DateEdit, NothingIsCompletedWhenReadOnlyOrSwitchedOff) {
  Open(kFmtWithDate | ES_READONLY);
  Set(u"24  0101000000");
  SetFocus(parent);
  EXPECT_EQ(Text(), u"24  /01/01");
  UseSetting(nullptr, u"DateAutoCorrection", u"0");
  Open(kEuropean);
  Type(u"5/1");
  EXPECT_EQ(Text(), u"5 /1 /    ");
}

TEST_F(DateEdit, AShortYearKeepsItsCenturyUntilItIsChanged) {
  Open(kFmtWithDate | kFmtShortYear);
  Set(u"20241231000000");
  Type(u"2411");
  EXPECT_EQ(Value(), u"20241131000000");
  Key(VK_HOME);
  Type(u"68");
  EXPECT_EQ(Value(), u"20681131000000");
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

TEST_F(DateEdit, TheClipboardHoldsTheTextButNoPassword) {
  for (const uint32_t style : {ES_PASSWORD, 0u}) {
    Open(kEuropean | style);
    Set(u"20241231000000");
    Key(VK_INSERT, {VK_CONTROL});
    Key(VK_DELETE, {VK_SHIFT});
    EXPECT_EQ(Text(), u"");
    EXPECT_EQ(driver::ClipboardText(), style ? u"" : u"31/12/2024");
  }
  for (const char16_t* text : {u"31/12/2024", u"31.12.24", u"2024-12-31", u"20241231000000"}) {
    Open(kEuropean);
    driver::SetClipboardText(text);
    Key('V', {VK_CONTROL});
    EXPECT_EQ(Text(), u"31/12/2024") << Utf8(text);
  }
  driver::SetClipboardText(u"199901010000000");
  Changes();
  Key(VK_INSERT, {VK_SHIFT});
  EXPECT_EQ(Text(), u"31/12/2024");
  EXPECT_EQ(Changes(), Numbers{EN_MAXTEXT});
}

}  // namespace
