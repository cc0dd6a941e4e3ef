// Record forms with controls on the group "G", and a user who works in them.
#pragma once

#include <gmock/gmock.h>

#include "siblings/forms.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/instance.h"
#include "tests/support/new_control.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "ui/controls/lists.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/prgevent.h"

class WithControls : public virtual WithInstance {
 protected:
  using Form = siblings::Form;
  using Handle = platform::Handle;

  WithControls() {
    UseLanguage(2);
    platform::UseFixedMetrics(true);
    platform::driver::SetDialogBaseUnits(8, 16);
    MisFindCurMasterP()->main_window = main_window_;
    running_ = this;
    PrgRegisterEventHandlerP([](uint32_t event, void*, void* argument, uint64_t* answer) {
      if (event == kEventErrorMessage) *answer = kProgrammerRefused;  // only an application has the texts
      if (event == kEventFldAnswerChanged) running_->reasons_.push_back(reinterpret_cast<uint64_t>(argument));
      if (const auto handler = running_->on_event_) handler(event);
    });
  }
  void TearDown() override {
    on_event_ = nullptr;
    platform::DestroyWindow(main_window_);
    EXPECT_EQ(CtlFindGrpInstH(nullptr), nullptr);
    EXPECT_THAT(controls::CurrentTask()->windows, testing::IsEmpty());
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
    PrgRegisterEventHandlerP(nullptr);
    MisFindCurMasterP()->main_window = nullptr;
    EndWindowTest();
  }

  Form* Open() {
    Form* form = nullptr;
    EXPECT_EQ(siblings::FormCreateF({.parent = main_window_,
                                     .width = 600,
                                     .height = 400,
                                     .instance = GinstCreateGInstH(u"G", kVerticalInstance, false, 0, 0)},
                                    &form),
              kSuccess);
    FormSetFocusF(form);
    platform::driver::Pump();
    reasons_.clear();
    return form;
  }
  static Handle WindowOf(_CtlS* control, Form* form = nullptr) {
    return CtlGetCtlWndH(
        form ? CtlGetCtlInstH(FormGetCtlSetH(form), control) : CtlFindActiveCtlInstH(control), 0);
  }
  static std::u16string TextOf(_CtlS* control, Form* form = nullptr) {
    return controls::WindowText(WindowOf(control, form));
  }
  static std::u16string ValueOf(_FldS* field) { return std::u16string(field->Value().Text()); }

  static void Press(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    platform::driver::PressKey(key, with);
    platform::driver::Pump();
  }
  static void Type(std::u16string_view text) {
    platform::driver::TypeText(text);
    platform::driver::Pump();
  }
  static void Click(_CtlS* control, platform::Point place = {6, 6}) {
    platform::driver::Click(WindowOf(control), place);
    platform::driver::Pump();
  }

  // The reasons of changed answers, and the commands that the main window got.
  std::vector<uint64_t> reasons_, commands_;
  std::function<void(uint32_t event)> on_event_;
  ShownBoxes boxes_;
  Handle main_window_ = CreateTestWindow(
      {.place = {0, 0, 760, 540}}, [this](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        if (message == WM_COMMAND) commands_.push_back(wparam);
        return platform::DefWindowProcW(window, message, wparam, lparam);
      });

 private:
  static inline WithControls* running_;
};
