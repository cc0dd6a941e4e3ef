// A data instance with a window to show screens in, and their texts as UTF-8.
#pragma once

#include <gmock/gmock.h>

#include "tests/support/desktop_driver.h"
#include "tests/support/instance.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/vs.h"

class WithScreens : public virtual WithInstance {
 protected:
  WithScreens() { platform::UseFixedMetrics(true); }
  void TearDown() override {
    platform::DestroyWindow(window_);
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
    EndWindowTest();
  }

  static _VsScrnS* ScreenWith(uint32_t columns, uint32_t lines, uint32_t mode, const char16_t* text) {
    _VsScrnS* screen = VsCreateScrnH(columns, lines, mode);
    EXPECT_EQ(VsPrintStrF(screen, text), kSuccess);
    return screen;
  }

  // Returns the screen's text, with "|" at the end of each line.
  static std::string TextOf(_VsScrnS* screen) {
    std::u16string text(10000, 0);
    EXPECT_EQ(VsGetVsTxtF(screen, text.data(), 10000), kSuccess);
    std::ranges::replace(text, u'\r', u'|');
    return platform::Utf8(text.c_str());
  }

  static std::pair<uint32_t, uint32_t> CursorOf(_VsScrnS* screen) {
    std::pair<uint32_t, uint32_t> cursor;
    VsGetCursPosF(screen, &cursor.first, &cursor.second);
    return cursor;
  }

  // Expects that a window which was scrolled, inverted and repainted in parts looks as if it were painted
  // anew.
  static void ExpectNoStalePixels(platform::Handle window) {
    platform::UpdateWindow(window);
    const auto before = platform::driver::TakePicture(window).pixels;
    platform::InvalidateRect(window, nullptr, true);
    platform::UpdateWindow(window);
    EXPECT_TRUE(before == platform::driver::TakePicture(window).pixels);
  }

  ShownBoxes boxes_;
  platform::Handle window_ = CreateTestWindow({.place = {0, 0, 700, 500}});
};
