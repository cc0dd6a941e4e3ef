// Pictures of controls on a device.
#include "platform/desktop/test_hooks.h"
#include "siblings/controls.h"
#include "tests/support/new_field.h"
#include "tests/ui/printing/with_printers.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/prtdraw.h"

namespace {

using namespace platform;
using testing::ElementsAre;
using testing::IsEmpty;

class ControlPictures : public WithPrinters {
 protected:
  ~ControlPictures() override {
    DeleteDC(context_);
    DeleteObject(bitmap_);
  }

  Handle Add(const char16_t* window_class, uint32_t style, const std::u16string& text = {},
             int32_t height = 40) {
    return CreateWindowExW(0, window_class, text.c_str(), WS_CHILD | WS_VISIBLE | style, kPlace.left,
                           kPlace.top, kPlace.Width(), height, window_, 1, nullptr, nullptr);
  }
  static Handle WithRows(Handle control, uint32_t add, uint32_t select) {
    for (const char16_t* row : {u"one", u"R&D", u"three"})
      SendMessageW(control, add, 0, reinterpret_cast<int64_t>(row));
    SendMessageW(control, select, 1, 0);
    return control;
  }

  Lines Texts(Handle control) {
    SelectObject(context_, bitmap_);
    RecordDrawing(true);
    PrtDrawThisControlV(context_, window_, control, true);
    Lines texts;
    for (const DrawingCall& call : DrawingCalls(bitmap_)) {
      if (call.kind != DrawingCall::kText) continue;
      texts.push_back(Utf8(call.text));
      EXPECT_TRUE(kPlace.Contains({call.place.left, call.place.top})) << texts.back();
    }
    return texts;
  }

  static constexpr Rect kPlace = {30, 50, 830, 150};
  Handle context_ = CreateCompatibleDC(nullptr), bitmap_ = CreateCompatibleBitmap(context_, 900, 200);
};

TEST_F(ControlPictures, ShowTheTextsOfEachKindAtItsPlace) {
  constexpr uint32_t kUnwrapped = 12;
  for (const uint32_t kind : {SS_RIGHT, kUnwrapped})
    EXPECT_THAT(Texts(Add(u"STATIC", kind, u"Label")), ElementsAre("Label")) << kind;
  EXPECT_THAT(Texts(Add(u"STATIC", SS_GRAYFRAME, u"Label")), IsEmpty());
  for (const uint32_t kind : {BS_DEFPUSHBUTTON, BS_AUTOCHECKBOX, BS_AUTORADIOBUTTON, BS_GROUPBOX})
    EXPECT_THAT(Texts(Add(u"BUTTON", kind, u"Go")), ElementsAre("Go")) << kind;
  EXPECT_THAT(Texts(Add(u"EDIT", ES_MULTILINE, u"a\r\n" + std::u16string(90, u'b') + u"\r\nbelow")),
              ElementsAre("a", std::string(90, 'b')));
  EXPECT_THAT(Texts(WithRows(Add(u"LISTBOX", 0), LB_ADDSTRING, LB_SETCURSEL)), ElementsAre("one", "R&D"));
  for (const char16_t* combo : {u"COMBOBOX", siblings::kCtlrComboBoxClass})
    for (const uint32_t kind : {CBS_DROPDOWN, CBS_DROPDOWNLIST})
      EXPECT_THAT(Texts(WithRows(Add(combo, kind, u"", 100), CB_ADDSTRING, CB_SETCURSEL)), ElementsAre("R&D"))
          << kind;
  EXPECT_THAT(Texts(WithRows(Add(u"COMBOBOX", CBS_SIMPLE, u"", 100), CB_ADDSTRING, CB_SETCURSEL)),
              testing::UnorderedElementsAre("R&D", "one", "R&D", "three"));
}

TEST_F(ControlPictures, NeverShowAPassword) {
  EXPECT_THAT(Texts(Add(u"EDIT", ES_PASSWORD, u"hush")), ElementsAre("****"));
  EXPECT_THAT(Texts(Add(kMaskedEditClass, 0, u"hush")), ElementsAre("hush"));
  EXPECT_THAT(Texts(Add(kMaskedEditClass, ES_PASSWORD, u"hush")), IsEmpty());
  for (const uint32_t secret : {0u, ES_PASSWORD}) {
    const Handle date = Add(kDateEditClass, kFmtWithDate | secret);
    SetWindowTextW(date, u"2020/12/25");
    EXPECT_EQ(Texts(date).empty(), secret != 0);
  }
}

TEST_F(ControlPictures, OfAFormReachEverySheetUnlessTheyAreHidden) {
  const auto define = [&](const char16_t* name) {
    return CtlAttachCtlToFldExH(ModuleNamed(), u"G", AddField({.name = name}), nullptr, kCtlLabel, 1, 0, 0, 0,
                                u"STATIC", u"", WS_CHILD, nullptr, nullptr, nullptr, 0, nullptr, nullptr, 0,
                                0, 10, 10);
  };
  _CtlS *shown = define(u"SHOWN"), *hidden = define(u"HIDDEN"), *taken_away = define(u"TAKEN_AWAY");
  ASSERT_EQ(FldChgPrgVisibleFlagF(CtlGetFldH(hidden), false), kSuccess);
  ASSERT_EQ(CtlShowCtlF(taken_away, false), kSuccess);
  const Handle label = Add(u"STATIC", 0, u"Label"), hidden_label = Add(u"STATIC", 0, u"Hidden");
  ShowWindow(hidden_label, SW_HIDE);
  wants_header_ = false;
  ASSERT_EQ(PrtDirectOpenF(u"Form", u"Courier New", 10), kSuccess);
  PrtSkipPageV();
  for (_CtlS* control : {shown, hidden, taken_away})
    PrtDrawAllGrpCtlV(window_, control, label, PrtGetDCH(), 5, 7, false);
  PrtDrawAllGrpCtlV(window_, shown, hidden_label, PrtGetDCH(), 5, 7, false);
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
  std::vector<DrawingCall> calls = PrintJobs().at(0).pages.at(1);
  std::erase_if(calls, [](const DrawingCall& call) { return call.kind != DrawingCall::kText; });
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_EQ((Point{calls[0].place.left, calls[0].place.top}), (Point{kPlace.left + 5, kPlace.top + 7}));
}

}  // namespace
