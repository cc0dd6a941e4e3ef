// A data instance with a main window, on a desktop of one monitor whose clock stands still.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/zqkrnl.h"

// Gives a test a stopped clock, one monitor of 1000 by 800 whose work area ends at 760, and a
// fresh data instance with a main window. Teardown ends the instance first, then checks that no
// box text, driver complaint or planned step is left over. A test therefore has to take the texts
// it expects.
class WithDesktop : public testing::Test {
 protected:
  WithDesktop() {
    platform::SetClock(platform::ToFileTime({}), 0);
    platform::driver::SetMonitors({{{0, 0, 1000, 800}, {0, 0, 1000, 760}, true}});
    instance_.emplace();
    main_window_ = MisFindCurMasterP()->main_window = CreateTestWindow({.place = {100, 100, 500, 400}});
  }
  ~WithDesktop() override {
    instance_.reset();
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
    EXPECT_THAT(platform::driver::Complaints(), testing::IsEmpty());
    EXPECT_EQ(platform::driver::StepsLeft(), 0u);
    EndWindowTest();
  }

  static platform::Rect PlaceOf(WindowHandle window, WindowHandle in = nullptr) {
    platform::Rect place;
    platform::GetWindowRect(window, place);
    // With a null target the place stays in screen coordinates.
    platform::MapWindowPoints(nullptr, in, place);
    return place;
  }
  void ExpectInternalError() {
    EXPECT_THAT(boxes_.TakeTexts(), testing::ElementsAre(testing::HasSubstr("WNDUTIL")));
  }

  ShownBoxes boxes_;
  std::optional<DataInstance> instance_;
  WindowHandle main_window_;
};
