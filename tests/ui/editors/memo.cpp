// Editing memos, in their own window and in an editor window.
#include "fields/definitions/field.h"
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
  SetClipboardText(std::u16string(3998, u'x'));
  EXPECT_EQ(Edit({step::Key('V', {VK_CONTROL}), step::Type(u"Бyz"), save_}), std::string(3998, 'x') + "Бy");
}

TEST_F(MemoEditor, AsksOnceBeforeItThrowsTextAway) {
  for (const Step& close : {step::Close(), step::Key(VK_F4, {VK_CONTROL})}) {
    field_->Value().Clear();
    boxes_.Answer({IDNO, IDYES});
    EXPECT_EQ(Edit({close}), "");
    EXPECT_EQ(Edit({step::Type(u"a"), close}), "");
    EXPECT_EQ(Edit({step::Type(u"b"), close}), "b");
    EXPECT_EQ(boxes_.Take().size(), 2u);
  }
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
  field_->Value().Put(u"12345\r\rc\rd\re");
  MemoEditing& editing = FieldTask()->memo;
  editing = {.field = FieldRef(field_), .screen = VsCreateScrnH(5, 3, kVsOverflows)};
  ASSERT_EQ(VswCreateVsEdtF(window_, editing.screen, u"", true, 5, 3, FldFetchLinef, FldAskForTerminatef,
                            FldTerminateEditv, &editing.editor),
            kSuccess);
  PressKey(VK_DELETE);
  Pump();
  EXPECT_EQ(FldCloseMemoF(), kSuccess);
  EXPECT_EQ(Utf8(field_->Value().Text()), "2345\r\rc\rd\re");
  EXPECT_EQ(editing.editor, nullptr);
}

}  // namespace
