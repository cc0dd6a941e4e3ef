// The masked edit under keys, mouse and messages.
#include <random>

#include "platform/desktop/test_hooks.h"
#include "tests/ui/masked_edits/with_edit.h"

namespace {

using namespace platform;

constexpr const char16_t* kDate = u"##_/##_/####";

class MaskedEdit : public WithEdit {
 protected:
  void Open(const char16_t* mask, const char16_t* value = u"", uint32_t style = 0, int32_t width = 200) {
    WithEdit::Open(kMaskedEditClass, style, width);
    Send(edit, EM_LIMITTEXT, 20);
    Send(edit, kFmtSetMask, 0, mask);
    Send(edit, kFmtSetValue, 0, value);
    Changes();
  }
};

TEST_F(MaskedEdit, TypingOverwritesAndPassesOverLiterals) {
  const struct {
    const char16_t *mask, *before, *typed, *text, *value;
    int32_t caret;
  } kCases[] = {
      {kDate, u"", u"12", u"12/  /    ", u"12      ", 3},
      {kDate, u"31122024", u"0x1", u"01/12/2024", u"01122024", 3},
      {kDate, u"", u"123\b\b", u"1 /  /    ", u"1       ", 1},
      {kDate, u"", u"1\b\b", u"", u"        ", 0},
      {u">L#>L_ #>L#", u"", u"h2x1y4z", u"H2X 1Y4", u"H2X1Y4", 7},
      {u"_(#_).-#", u"", u"12\b\b3", u"(3)- ", u"3 ", 4},
      {u"", u"", u"a", u"", u"", 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(Utf8(c.typed));
    Open(c.mask, c.before);
    for (const char16_t* key = c.typed; *key; ++key) Send(edit, WM_CHAR, *key);
    EXPECT_EQ(Text(), c.text);
    EXPECT_EQ(Value(), c.value);
    EXPECT_EQ(Caret(), c.caret);
  }
}

TEST_F(MaskedEdit, TheParentHearsOfChangesAndRefusals) {
  Open(u"##");
  Send(edit, EM_SETMODIFY, 0);
  Type(u"1x23");
  EXPECT_EQ(Changes(), (Numbers{EN_CHANGE, EN_MAXTEXT, EN_CHANGE, EN_MAXTEXT}));
  EXPECT_TRUE(Send(edit, EM_GETMODIFY));
  EXPECT_EQ(Beeps(), 2u);
  Send(edit, WM_CHAR, VK_RETURN);
  Send(edit, EM_SETREADONLY, true);
  Key(VK_HOME);
  Key(VK_DELETE);
  Type(u"7");
  EXPECT_EQ(Changes(), (Numbers{EN_MAXTEXT, EN_MAXTEXT}));
  EXPECT_EQ(Beeps(), 2u);
  EXPECT_EQ(Text(), u"12");
}

TEST_F(MaskedEdit, MasksAndLengthsKeepTheValue) {
  WithEdit::Open(kMaskedEditClass, 0);
  EXPECT_EQ(Send(edit, WM_GETTEXTLENGTH), 256);
  Send(edit, WM_SETTEXT, 0, u"lost");
  Send(edit, kFmtSetMask, 0, u"##_/##");
  EXPECT_EQ(Text(), u"");
  Send(edit, WM_SETTEXT, 0, u"1");
  EXPECT_EQ(Text(), u"1 /  ");
  Send(edit, kFmtSetValue, 0, u"12345");
  Send(edit, kFmtSetMask, 0, u"#_-###");
  Send(edit, EM_LIMITTEXT, 7);
  Key(VK_END);
  Type(u"xyz");
  EXPECT_EQ(Text(), u"1-234xy");
  EXPECT_EQ(Send(edit, kFmtGetValueLength), 6);
  Send(edit, kFmtSetMask, 0, u"[bad");
  EXPECT_EQ(Value(), u"1-234xy");
}

TEST_F(MaskedEdit, SelectionsIncludeTheirLastPosition) {
  const struct {
    int32_t start, last, anchor, caret;
    const char16_t* after_clear;
  } kCases[] = {
      {2, 4, 2, 6, u"31/  /20  "},   {4, 1, 1, 6, u"3 /  /20  "},          {0, -1, 0, 10, u""},
      {-1, 0, -1, 0, u" 1/12/20  "}, {32767, 32767, -1, 8, u"31/12/20  "}, {7, 99, 7, 10, u"31/12/2   "}};
  for (const auto& c : kCases) {
    Open(kDate, u"311220");
    Send(edit, EM_SETSEL, c.start, c.last);
    EXPECT_EQ(Selection()[0], c.anchor) << c.start;
    EXPECT_EQ(Caret(), c.caret) << c.start;
    Send(edit, WM_CLEAR);
    EXPECT_EQ(Text(), c.after_clear) << c.start;
  }
  Open(kDate, u"31122024");
  Send(edit, EM_SETSEL, 2, 4);
  Send(edit, EM_REPLACESEL, 0, u"0999");
  EXPECT_EQ(Text(), u"31/09/2024");
}

TEST_F(MaskedEdit, KeysAndMouseSelect) {
  Open(nullptr, u"one two three");
  Key(VK_RIGHT, {VK_CONTROL});
  EXPECT_EQ(Caret(), 4);
  Key(VK_END);
  Key(VK_LEFT, {VK_CONTROL, VK_SHIFT});
  EXPECT_EQ(Selection(), (Numbers{13, 8}));
  driver::DoubleClick(edit, {44, 8});
  driver::Pump();
  EXPECT_EQ(Selection(), (Numbers{4, 8}));
  driver::MoveMouse(edit, {12, 8});
  driver::HoldButton();
  driver::MoveMouse(edit, {180, 8});
  driver::ReleaseButton();
  driver::Pump();
  EXPECT_EQ(Selection(), (Numbers{1, 13}));
  EXPECT_EQ(driver::PixelOf(edit, {3 + 8 * 3 + 4, 10}), GetSysColor(COLOR_HIGHLIGHT));
  Key(VK_HOME);
  EXPECT_NE(driver::PixelOf(edit, {3 + 8 * 3 + 4, 10}), GetSysColor(COLOR_HIGHLIGHT));
}

TEST_F(MaskedEdit, TheCaretStaysInView) {
  Open(nullptr, u"abcdefghijklmnopqrst", 0, 46);
  Key(VK_END);
  EXPECT_EQ(DrawnTexts(edit).at(0).first, u"pqrst");
  EXPECT_EQ(driver::Caret().place.left, 43);
  driver::MoveMouse(edit, {40, 8});
  driver::HoldButton();
  driver::MoveMouse(edit, {-5, 8});
  driver::Pump();
  driver::AdvanceClock(3000);
  driver::ReleaseButton();
  EXPECT_EQ(DrawnTexts(edit).at(0).first, u"abcde");
  EXPECT_EQ(Selection(), (Numbers{19, 0}));
}

TEST_F(MaskedEdit, TheClipboardHoldsNoLiterals) {
  Open(kDate, u"31122024");
  Send(edit, EM_SETSEL, 0, 4);
  Key(VK_DELETE, {VK_SHIFT});
  EXPECT_EQ(driver::ClipboardText(), u"3112");
  EXPECT_EQ(Text(), u"  /  /2024");
  driver::SetClipboardText(u"010x5x");
  Changes();
  Key(VK_INSERT, {VK_SHIFT});
  EXPECT_EQ(Text(), u"  /  /2024") << "all or nothing";
  EXPECT_EQ(Changes(), Numbers{EN_MAXTEXT});

  driver::QueueSteps({driver::step::ChoosePath({u"Select All"}), driver::step::ChoosePath({u"Delete"})});
  for (int i = 0; i < 2; ++i) {
    Send(edit, WM_CONTEXTMENU, 0, -1);
    driver::Pump();
  }
  EXPECT_EQ(Text(), u"");
}

TEST_F(MaskedEdit, APastedOrTypedTextMayHaveItsLiteralsOrOthers) {
  constexpr const char16_t* kPhone = u"_(###_)_ ###_-####";
  const struct {
    const char16_t *mask, *text, *shown;
  } kCases[] = {{kPhone, u"(555) 123-4567", u"(555) 123-4567"},
                {kPhone, u"5551234567", u"(555) 123-4567"},
                {kPhone, u" 555.123.4567\r\n", u"(555) 123-4567"},
                {u"_+_1_ ###", u"+1 234", u"+1 234"},
                {kPhone, u"(555) 123-45678", u""}};
  for (const auto& c : kCases) {
    Open(c.mask);
    driver::SetClipboardText(c.text);
    Key('V', {VK_CONTROL});
    EXPECT_EQ(Text(), c.shown) << Utf8(c.text);
  }
  Open(kPhone);
  Type(u"(555) 123-4567");
  EXPECT_EQ(Text(), u"(555) 123-4567");
}

TEST_F(MaskedEdit, APasswordIsNeitherDrawnNorCopied) {
  for (const auto& [mask, shown] : {std::pair{u"LL_-LL", u"**-**"}, {nullptr, u"***                 "}}) {
    Open(mask, u"abc", ES_PASSWORD);
    Send(edit, EM_SETSEL, 0, -1);
    const auto drawn = DrawnTexts(edit);
    ASSERT_EQ(drawn.size(), 2u);
    for (const auto& text : drawn) EXPECT_EQ(text.first, shown);
    Key(VK_INSERT, {VK_CONTROL});
    Send(edit, WM_CUT);
    EXPECT_EQ(driver::ClipboardText(), u"");
  }
}

TEST_F(MaskedEdit, TheParentMayDestroyItAtAnyTime) {
  for (const char16_t* window_class : {kMaskedEditClass, kDateEditClass}) {
    DestroyInsideEveryMessage([&] {
      WithEdit::Open(window_class, kFmtDayFirst);
      driver::SetClipboardText(u"1x");
      Type(u"351");
      Send(edit, WM_PASTE);
      Send(edit, WM_CUT);
      driver::Click(edit, {20, 8});
      driver::Pump();
      SetFocus(parent);
    });
  }
}

TEST_F(MaskedEdit, NoOrderOfMessagesLeadsOutOfTheText) {
  constexpr const char16_t* kMasks[] = {nullptr, u"", u"_a_b", kDate, u"_(#_)"};
  constexpr uint32_t kKeys[] = {VK_LEFT, VK_RIGHT, VK_HOME, VK_END, VK_DELETE, VK_INSERT, VK_BACK};
  constexpr uint32_t kPlain[] = {WM_LBUTTONDOWN, WM_LBUTTONUP, WM_MOUSEMOVE, WM_LBUTTONDBLCLK,    EM_SETSEL,
                                 EM_LIMITTEXT,   WM_CUT,       WM_PASTE,     kFmtSetDateSeparator};
  std::mt19937 random(1);
  for (const char16_t* window_class : {kMaskedEditClass, kDateEditClass}) {
    WithEdit::Open(window_class, 0, 50);
    for (int step = 0; step < 1500; ++step) {
      if (random() % 20 == 0) Send(edit, kFmtSetMask, 0, kMasks[random() % std::size(kMasks)]);
      Send(edit, WM_CHAR, u'0' + random() % 12);
      Key(kKeys[random() % std::size(kKeys)], {random() % 2 ? VK_SHIFT : VK_CONTROL});
      const auto wparam = static_cast<int32_t>(random() % 30);
      Send(edit, kPlain[random() % std::size(kPlain)], wparam, static_cast<int32_t>(random() % 70) - 5);
      const int64_t length = Send(edit, WM_GETTEXTLENGTH);
      ASSERT_TRUE(Caret() >= 0 && Caret() <= length && Selection()[0] <= length) << step;
    }
  }
}

}  // namespace
