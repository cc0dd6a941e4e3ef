// Record forms with controls beside classic fields.
#include "tests/siblings/forms/with_forms.h"
#include "tests/support/desktop_driver.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/ctlinst.h"

namespace {

using namespace platform;
using namespace siblings;

// The field NO is shown without a control, NAME and DUE are edits, and a button follows them.
class FormsWithControls : public WithForms {
 protected:
  FormsWithControls() {
    PrgSetBatchModeV(0);  // without an interface controls have no size
    PrgSetGlobWndV(window_);
    FldSetPromptPosInVsF(no_, 1, 1);
    FldSetValPosInVsF(no_, 10, 1);
    Add(name_, u"CNAME", kCtlEdit, 101, u"EDIT", 20);
    Add(due_, u"CDUE", kCtlEdit, 102, u"EDIT", 40);
    Add(nullptr, u"GO", kCtlButton, 103, u"BUTTON", 200);
  }
  static void Add(_FldS* field, const char16_t* name, uint32_t type, uint32_t id,
                  const char16_t* window_class, int32_t y) {
    const uint32_t style = WS_CHILD | WS_VISIBLE | WS_TABSTOP | (field ? WS_BORDER : 0);
    EXPECT_TRUE(CtlAttachCtlToFldH(ModuleNamed(), u"CUST", field, name, type, id, kCtlNextUniqueIndex, id,
                                   field != nullptr, window_class, u"", style, nullptr, nullptr, nullptr, 0,
                                   nullptr, nullptr, 30, y, 80, 12));
  }
  static int32_t FocusedId() { return GetDlgCtrlID(GetFocus()); }
};

TEST_F(FormsWithControls, TabLeadsThroughFieldsAndButtonsAndScrollsToThem) {
  Form* form = RecordForm();
  driver::NoteMessages(true);
  Type(u"7\tAnn\t");
  EXPECT_EQ(std::ranges::count(driver::NotedMessages(window_), kFormFieldEnteredMessage,
                               &driver::NotedMessage::message),
            2);
  EXPECT_EQ(FocusedId(), 102);
  EXPECT_EQ(Value(name_), "Ann");
  EXPECT_EQ(FormGetCurCtlKindU(form), kCtlEdit);
  Press(VK_TAB);
  EXPECT_EQ(FormGetCurCtlKindU(form), kCtlButton);
  EXPECT_EQ(FormCurFldH(form), due_);
  EXPECT_GT(driver::ScrollPosition(SurfaceOf(form), SB_VERT), 0);
  ExpectNoStalePixels(form);
  Press(VK_TAB);
  EXPECT_EQ(TakeMoves(), "-NO +NAME -NAME +DUE -DUE +NO");
  EXPECT_EQ(GetFocus(), SurfaceOf(form));
  EXPECT_EQ(driver::ScrollPosition(SurfaceOf(form), SB_VERT), 0);
  EXPECT_TRUE(driver::Caret().is_shown);
  ExpectNoStalePixels(form);
}

TEST_F(FormsWithControls, EnterPressesTheButtonThatHasTheFocus) {
  RecordForm();
  Type(u"\t\t\t");
  ASSERT_EQ(FocusedId(), 103);
  driver::NoteMessages(true);
  Press(VK_RETURN);
  const std::vector<driver::NotedMessage> noted = driver::NotedMessages(window_);
  EXPECT_EQ(std::ranges::count_if(
                noted, [](const auto& one) { return one.message == WM_COMMAND && one.wparam == 103; }),
            1);
  EXPECT_EQ(FocusedId(), 103);
}

TEST_F(FormsWithControls, AnInvalidFieldGetsTheFocusBackWithOneExplanation) {
  Form* form = RecordForm();
  Type(u"\t\t99");
  TakeMoves();
  const std::function<void()> ways[] = {[] { Press(VK_TAB); }, [&] { Click(form, no_); },
                                        [&] {
                                          driver::Click(GetDlgItem(SurfaceOf(form), 101), {5, 5});
                                        }};
  for (const auto& leave : ways) {
    SCOPED_TRACE(&leave - ways);
    leave();
    driver::Pump();
    EXPECT_EQ(TakeMoves(), "!DUE");
    EXPECT_EQ(FocusedId(), 102);
    EXPECT_EQ(Value(due_), "99");
  }
}

TEST_F(FormsWithControls, TheFormThatGetsTheFocusHasTheActiveInstanceAndControls) {
  Form* first = RecordForm();
  Type(u"\tAnn");
  Form* second = Focused({.y = 200, .instance = NewRecord()});
  Type(u"\tBob");
  TakeMoves();
  driver::Click(GetDlgItem(SurfaceOf(first), 101), {100, 5});
  Type(u"e");
  EXPECT_EQ(TakeMoves(), "-NAME +NAME");
  EXPECT_EQ(name_->group->GetActiveGrpCtlH(), FormGetCtlSetH(first));
  EXPECT_EQ(ValueOf(FormGetGInstH(first), 1, name_), "Anne");
  EXPECT_EQ(ValueOf(FormGetGInstH(second), 1, name_), "Bob");
}

}  // namespace
