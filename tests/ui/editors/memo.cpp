// Editing memos, in their own window and in an editor window.
#include "fields/definitions/field.h"
#include "platform/desktop/test_hooks.h"
#include "tests/support/new_field.h"
#include "tests/ui/screens/with_screens.h"
#include "zqkrnl/fldmemo.h"

namespace {

using namespace platform;
using namespace platform::driver;

class MemoEditor : public WithScreens {
 protected:
  std::string Edit(std::vector<Step> steps) {
    QueueSteps(std::move(steps));
    EXPECT_EQ(FldOpenMemoEdtF(window_, nullptr, field_), kSuccess);
    EXPECT_EQ(StepsLeft(), 0u);
    EXPECT_TRUE(IsWindowEnabled(window_));
    EXPECT_EQ(Find({.window_class = u"QRVLMEMOCLASS"}), nullptr);
    return Utf8(field_->Value().Text());
  }
  const Step save_ = step::Post(WM_COMMAND, 102);
  _FldS* field_ = AddField({.type = kFldMemo, .size = 4000, .prompt = u"Notes"});
};

TEST_F(MemoEditor, TakesAsMuchTextAsTheFieldHolds) {
  field_ = AddField({.name = u"NARROW", .type = kFldMemo, .size = 4000, .display_size = 20});
  SetClipboardText(std::u16string(3998, u'x'));
  EXPECT_EQ(Edit({step::Key('V', {VK_CONTROL}), step::Type(u"Бyz"), save_}), std::string(3998, 'x') + "Бy");
}

TEST_F(MemoEditor, AsksOnceBeforeItThrowsTextAway) {
  for (const Step& close : {step::Close(), step::Key(VK_F4, {VK_CONTROL})}) {
    field_->NewValue().Clear();
    boxes_.Answer({IDNO, IDYES});
    EXPECT_EQ(Edit({close}), "");
    EXPECT_EQ(Edit({step::Type(u"a"), close}), "");
    EXPECT_EQ(Edit({step::Type(u"b"), close}), "b");
    EXPECT_EQ(boxes_.Take().size(), 2u);
  }
}

TEST_F(MemoEditor, AsksBeforeTheSessionEnds) {
  for (const auto& [answer, text] : {std::pair(IDNO, ""), {IDYES, "a"}}) {
    boxes_.Answer({answer});
    const Step log_off = [&](const ModalInfo&) {
      EXPECT_TRUE(LogOff());
      EXPECT_EQ(Utf8(field_->Value().Text()), text) << "the main window asks about the record then";
    };
    EXPECT_EQ(Edit({step::Type(u"a"), log_off}), text);
    EXPECT_EQ(boxes_.Take().size(), 1u);
  }
}

TEST_F(MemoEditor, TakesANumberAsTheUserWritesIt) {
  UseNumberLocale(u"€", u',', u' ');
  field_ = AddField({.name = u"PRICE", .type = kFldCurrency, .size = 12, .display_mask = u"########,.##"});
  field_->NewValue().Put(u"3,52");
  EXPECT_EQ(Edit({step::Key(VK_END, {VK_CONTROL}), step::Key(VK_BACK), step::Type(u"5"), save_}), "3,55");
}

TEST_F(MemoEditor, LeavesNoReturnBehindATextOfOneLine) {
  field_ = AddField({.name = u"NAME", .size = 12});
  EXPECT_EQ(Edit({step::Key(VK_TAB), save_}), "");
  EXPECT_EQ(Edit({step::Type(u"Ann"), step::Key(VK_RETURN), save_}), "Ann");
}

TEST_F(MemoEditor, WhatAHandlerHasPutBackIsNotTyped) {
  field_->NewValue().Put(u"old");
  MisFindCurMasterP()->main_window = window_;
  PrgRegisterEventHandlerP([](uint32_t event, void* of, void*, uint64_t*) {
    if (event == kEventFldAnswerChanged) static_cast<_FldEventInfoS*>(of)->field->NewValue().Put(u"old");
  });
  EXPECT_EQ(Edit({step::Type(u"new"), save_}), "old");
  PrgRegisterEventHandlerP(nullptr);
  EXPECT_FALSE(field_->stored.IsTyped());
  EXPECT_EQ(Edit({step::Type(u"new "), save_}), "new old");
  EXPECT_TRUE(field_->stored.IsTyped());
  MisFindCurMasterP()->main_window = nullptr;
}

TEST_F(MemoEditor, LosesNoWordToTheLongLineEndsOfOtherPrograms) {
  field_ = AddField({.name = u"SHORT", .type = kFldMemo, .size = 8});
  field_->NewValue().Put(u"a\r\nb");
  const std::string text = Edit({step::Key(VK_END, {VK_CONTROL}), step::Type(u"\rc\rde"), save_});
  EXPECT_EQ(std::ranges::count(text, 'e'), 1) << text;
}

TEST_F(MemoEditor, OpensWhereItWasLeft) {
  Edit({[](const ModalInfo& memo) {
          MoveWindow(memo.window, -20, 40, 420, 260, true);
          ShowWindow(memo.window, SW_SHOWMAXIMIZED);
        },
        save_});
  Edit({[](const ModalInfo& memo) {
          WindowPlacement placement;
          GetWindowPlacement(memo.window, placement);
          EXPECT_TRUE(placement.maximized);
          EXPECT_EQ(placement.normal, (Rect{-20, 40, 400, 300}));
        },
        save_});
}

TEST_F(MemoEditor, PassesOnTheEndOfTheProgram) {
  EXPECT_EQ(Edit({step::Type(u"a"), [](const ModalInfo&) { PostQuitMessage(7); }}), "");
  Message message;
  ASSERT_TRUE(PeekMessageW(message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  EXPECT_EQ(message.wparam, 7u);
}

TEST_F(MemoEditor, InAnEditorWindowTheUnreadRestIsKept) {
  field_->NewValue().Put(u"12345\r\rc\rd\re");
  _VsEdtS* editor = nullptr;
  ASSERT_EQ(FldOpenMemoInVsF(window_, nullptr, field_, 5, 3, &editor), kSuccess);
  PressKey(VK_DELETE);
  Pump();
  _VsScrnS* screen = VswGetVsEdtVsH(editor);
  EXPECT_EQ(FldCloseMemoF(), kSuccess);
  EXPECT_EQ(Utf8(field_->Value().Text()), "2345\r\rc\rd\re");
  EXPECT_EQ(VswValidVsEdtHndH(editor), nullptr);
  EXPECT_EQ(VsValidVsHndH(screen), nullptr);
}

TEST_F(MemoEditor, AnEditorWindowKeepsWhatNobodyHasTouched) {
  field_->NewValue().Put(u"a\tb\nlong words here\r\n\tend  \n\n");
  ASSERT_EQ(FldOpenMemoInVsF(window_, nullptr, field_, 12, 9, nullptr), kSuccess);
  // The caret goes to the words that had no room in the line above.
  for (const uint32_t key : {VK_DOWN, VK_DOWN}) PressKey(key);
  TypeText(u"im, th");
  Pump();
  EXPECT_EQ(FldCloseMemoF(), kSuccess);
  EXPECT_EQ(Utf8(field_->Value().Text()), "a\tb\nlong words him, there\r\n\tend  \n\n");
}

TEST_F(MemoEditor, AnEditorWindowNeitherShowsNorKeepsAPassword) {
  _FldS* secret = AddField({.name = u"PIN", .type = kFldMemo, .size = 40, .attributes = kAttrEchoOff});
  secret->NewValue().Put(u"old");
  _VsEdtS* editor = nullptr;
  ASSERT_EQ(FldOpenMemoInVsF(window_, nullptr, secret, 10, 3, &editor), kSuccess);
  EXPECT_EQ(TextOf(VswGetVsEdtVsH(editor)), "");
  TypeText(u"new");
  Pump();
  // Opening another memo closes this one.
  EXPECT_EQ(FldOpenMemoInVsF(window_, nullptr, field_, 10, 3, nullptr), kSuccess);
  EXPECT_EQ(Utf8(secret->Value().Text()), "new\r");
  EXPECT_EQ(FldCloseMemoF(), kSuccess);
}

}  // namespace
