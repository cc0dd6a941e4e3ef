// Invalid areas, the messages made of them, and the pixels that painting may touch.
#include <gtest/gtest.h>

#include <random>

#include "platform/desktop/graphics.h"
#include "platform/desktop/windows/window.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;

// Drives the window layer through its Windows-like calls and checks which areas get painted, in
// what order, and which pixels result. Receivers made by Note append each paint to one shared
// string, and Painted runs the message loop, then hands over that string and empties it. A test
// therefore calls Painted once after its setup to drop the first paints, or expects them in its
// first comparison. Pixel tests instead draw directly with Fill and read back single pixels or
// whole pictures. The parameterised fixture at the end applies random operations and compares a
// refreshed picture with a freshly composed one.
class Painting : public testing::Test {
 public:
  Painting() { UseFixedMetrics(true); }
  ~Painting() override { EndWindowTest(); }

 protected:
  // Returns a receiver that notes "name:area" at each paint.
  Receiver Note(const char* name) {
    // The lambda keeps the bare pointers this and name, so name must outlive the window; string
    // literals do.
    return [this, name](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
      // Claiming that the background is erased leaves the old pixels in place, which the scrolling
      // test needs when it reads them after a paint.
      if (message == WM_ERASEBKGND) return int64_t{1};
      if (message != WM_PAINT) return DefWindowProcW(window, message, wparam, lparam);
      // BeginPaint is what makes the area valid again. Without it the same WM_PAINT would keep
      // coming back while the loop is pumped.
      PaintRecord paint;
      BeginPaint(window, paint);
      const Rect& area = paint.area;
      painted_ += std::string(name) + ":" + std::to_string(area.left) + "," + std::to_string(area.top) + "," +
                  std::to_string(area.right) + "," + std::to_string(area.bottom) + " ";
      EndPaint(window, paint);
      return int64_t{0};
    };
  }
  std::string Painted() {
    driver::Pump();
    // The exchange empties the record, so the next call reports just the paints since this one,
    // and an empty string means that nothing was painted.
    return std::exchange(painted_, "");
  }
  // Draws at once, outside any paint message. The area is in client coordinates and may reach
  // beyond the window, since clipping is part of what the tests check.
  static void Fill(Handle window, const Rect& area, uint32_t color) {
    const Handle context = GetDC(window), brush = CreateSolidBrush(color);
    FillRect(context, area, brush);
    EXPECT_TRUE(ReleaseDC(window, context));
    DeleteObject(brush);
  }

 private:
  std::string painted_;
};

constexpr uint32_t kChild = WS_CHILD | WS_VISIBLE;

TEST_F(Painting, AChildThatReachesBeyondTheClientAreaLeavesTheScrollBarAlone) {
  const Handle parent = CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_VSCROLL});
  // The child spans 50 to 200 and so reaches across the parent's scroll bar at the right edge, but
  // it can cover the parent only within the client area.
  CreateTestWindow({.style = kChild, .place = {50, 0, 200, 100}, .parent = parent});
  driver::Pump();
  const Handle context = GetWindowDC(parent), brush = CreateSolidBrush(0xFF);
  FillRect(context, {0, 0, 100, 100}, brush);
  ReleaseDC(parent, context);
  DeleteObject(brush);
  // Column 95 lies in the scroll bar and takes the parent's colour, while column 60 belongs to the
  // child and must not.
  EXPECT_EQ(driver::PixelOf(parent, {95, 50}), 0xFFu);
  EXPECT_NE(driver::PixelOf(parent, {60, 50}), 0xFFu);
}

TEST_F(Painting, InvalidAreasAddUpUntilThePaint) {
  const Handle main = CreateTestWindow({}, Note("main"));
  const Handle child =
      CreateTestWindow({.style = kChild, .place = {50, 50, 90, 90}, .parent = main}, Note("child"));
  EXPECT_EQ(Painted(), "main:0,0,100,100 child:0,0,40,40 ");
  // The bounds of the first two are left 10, top 5, right 200 and bottom 20, and the client area
  // cuts the right edge to 100. The third has no width, so the child gets no paint.
  const Rect first{10, 10, 20, 20}, second{30, 5, 200, 8}, nothing{5, 5, 5, 9};
  InvalidateRect(main, &first, false);
  InvalidateRect(main, &second, false);
  InvalidateRect(child, &nothing, false);
  EXPECT_EQ(Painted(), "main:10,5,100,20 ");
  EXPECT_EQ(Painted(), "");
}

TEST_F(Painting, WhatIsUncoveredIsPaintedAgain) {
  const Handle main = CreateTestWindow({}, Note("main"));
  const Handle below =
      CreateTestWindow({.style = kChild, .place = {0, 0, 40, 40}, .parent = main}, Note("below"));
  const Handle above =
      CreateTestWindow({.style = kChild, .place = {20, 20, 60, 60}, .parent = main}, Note("above"));
  // A later child starts below its older brothers, so the order has to be set explicitly for the
  // two to overlap as named.
  BringWindowToTop(above);
  Painted();
  ShowWindow(above, SW_HIDE);
  // Both windows report in their own client coordinates. The child below lies at the origin of
  // main, so its uncovered corner 20 to 40 reads the same in both.
  EXPECT_EQ(Painted(), "main:20,20,60,60 below:20,20,40,40 ");
  ShowWindow(above, SW_SHOW);
  EXPECT_EQ(Painted(), "above:0,0,40,40 ");
  MoveWindow(above, 60, 60, 40, 40, true);
  // The move from 20,20 to 60,60 bares the old place in main and in the child below, and the moved
  // child is painted whole. Brothers are painted from the top down, hence this order.
  EXPECT_EQ(Painted(), "main:20,20,60,60 above:0,0,40,40 below:20,20,40,40 ");
  DestroyWindow(below);
  EXPECT_EQ(Painted(), "main:0,0,40,40 ");
  MoveWindow(main, 5, 5, 100, 100, true);  // the window keeps its picture, so nothing is painted
  EXPECT_EQ(Painted(), "");
}

TEST_F(Painting, HappensAtOnceWhenAsked) {
  const Handle main = CreateTestWindow({}, Note("main"));
  CreateTestWindow({.style = kChild, .place = {0, 0, 9, 9}, .parent = main}, Note("child"));
  UpdateWindow(main);
  // Noting starts after UpdateWindow, so zero noted messages prove that main and its child were
  // painted inside that call and not by the pump in Painted.
  driver::NoteMessages(true);
  EXPECT_EQ(Painted(), "main:0,0,100,100 child:0,0,9,9 ");
  EXPECT_EQ(driver::NotedMessages().size(), 0u);
  SendMessageW(main, WM_SETREDRAW, 0, 0);
  InvalidateRect(main, nullptr, true);
  UpdateWindow(main);
  EXPECT_EQ(Painted(), "");
  // Switching redraw on is enough to bring the paint of the whole window and its child; no further
  // InvalidateRect is needed.
  SendMessageW(main, WM_SETREDRAW, 1, 0);
  EXPECT_EQ(Painted(), "main:0,0,100,100 child:0,0,9,9 ");
}

TEST_F(Painting, AsksForFrameAndBackgroundFirst) {
  Handle brush = CreateSolidBrush(RGB(1, 2, 3));
  const Handle window = CreateTestWindow(
      {.style = WS_POPUP | WS_VISIBLE | WS_BORDER, .window_class = u"COLOURED", .background = brush});
  driver::NoteMessages(true);
  UpdateWindow(window);
  std::string order;
  for (const auto& message : driver::NotedMessages(window)) order += std::to_string(message.message) + " ";
  // These are WM_PAINT (15), WM_NCPAINT (133) and WM_ERASEBKGND (20). The last two are sent while
  // the first is being handled, so they are noted after it.
  EXPECT_EQ(order, "15 133 20 ");
  const Handle context = GetDC(window);
  EXPECT_EQ(driver::PixelOf(window, {50, 50}), RGB(1, 2, 3));
  ReleaseDC(window, context);
}

TEST_F(Painting, NeverTouchesChildrenNorBrothersAbove) {
  // The one pixel border leaves a client area of 100 by 100 out of 102, so 99,99 is its last
  // pixel.
  const Handle main =
      CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_BORDER, .place = {7, 7, 109, 109}});
  const Handle below = CreateTestWindow({.style = kChild, .place = {10, 10, 50, 50}, .parent = main});
  const Handle above = CreateTestWindow({.style = kChild, .place = {30, 30, 70, 70}, .parent = main});
  const Handle inner = CreateTestWindow({.style = kChild, .place = {0, 0, 10, 10}, .parent = below});
  BringWindowToTop(above);
  driver::Pump();
  const Rect all{-100, -100, 500, 500};
  // Filling goes from the topmost window down to main. In the opposite order a fill that spilled
  // over would be hidden by the next one, and the test would prove nothing.
  Fill(above, all, 4);
  Fill(inner, all, 3);
  Fill(below, all, 2);
  Fill(main, all, 1);
  const struct {
    Point place;  // in the client area of the main window
    uint32_t color;
  } kCases[] = {{{0, 0}, 1},   {{9, 9}, 1},   {{10, 10}, 3}, {{19, 19}, 3}, {{20, 20}, 2}, {{29, 29}, 2},
                {{30, 30}, 4}, {{49, 49}, 4}, {{69, 69}, 4}, {{70, 70}, 1}, {{99, 99}, 1}};
  for (const auto& test : kCases) EXPECT_EQ(driver::PixelOf(main, test.place), test.color) << test.place.x;
}

TEST_F(Painting, ScrollingMovesPixelsAndUncoversStrips) {
  const Handle main = CreateTestWindow({}, Note("main"));
  const Handle child =
      CreateTestWindow({.style = kChild, .place = {60, 0, 100, 20}, .parent = main}, Note("child"));
  Painted();
  Fill(main, {0, 0, 100, 50}, 1);
  Fill(main, {0, 50, 100, 100}, 2);
  const Rect text{0, 10, 50, 90};
  ScrollWindow(main, 0, -20, &text, &text);  // lines 30 to 90 move to 10 to 70
  EXPECT_EQ(Painted(), "main:0,70,50,90 ");
  const struct {
    Point place;
    uint32_t color;
  } kCases[] = {{{49, 29}, 1}, {{49, 30}, 2}, {{49, 69}, 2}, {{50, 30}, 1}, {{0, 9}, 1}, {{0, 90}, 2}};
  for (const auto& test : kCases) EXPECT_EQ(driver::PixelOf(main, test.place), test.color) << test.place.y;

  // What waits to be painted moves along, and what was under the child must be painted anew.
  const Rect dirty{0, 40, 10, 50}, all{0, 0, 100, 100};
  InvalidateRect(main, &dirty, false);
  ScrollWindow(main, 0, 10, &all, nullptr);
  EXPECT_EQ(Painted(), "main:0,0,100,60 ");
  ScrollWindow(main, 5, 6, nullptr, nullptr);
  Rect place;
  GetWindowRect(child, place);
  // Without a rectangle the children move too, here by 5 and 6 from 60,0. The earlier scroll by 10
  // named a rectangle and left the child where it was.
  EXPECT_EQ(place, (Rect{65, 6, 105, 26}));
}

TEST_F(Painting, ShowsWhichWindowIsActive) {
  const auto framed = WS_POPUP | WS_VISIBLE | WS_CAPTION;
  const Handle first = CreateTestWindow({.style = framed, .place = {0, 0, 100, 50}});
  const Handle second = CreateTestWindow({.style = framed, .place = {0, 50, 100, 100}});
  const auto captions = [&] {
    driver::Pump();
    // A negative line counts upwards from the client area and so lands in the caption.
    return std::pair{driver::PixelOf(first, {90, -5}), driver::PixelOf(second, {90, -5})};
  };
  const uint32_t active = GetSysColor(COLOR_ACTIVECAPTION), inactive = GetSysColor(COLOR_INACTIVECAPTION);
  EXPECT_EQ(captions(), (std::pair{inactive, active}));
  SetFocus(first);
  EXPECT_EQ(captions(), (std::pair{active, inactive}));
}

TEST_F(Painting, AFrameIsDrawnWhereTheRegionAllowsIt) {
  const Handle window =
      CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_CAPTION, .place = {20, 30, 120, 80}});
  driver::Pump();
  const uint32_t former = GetSysColor(COLOR_ACTIVECAPTION);
  // No pump may follow before the pixels are read: a pump repaints captions in the new colour, and
  // the check against the former colour would fail.
  SetSysColor(COLOR_ACTIVECAPTION, RGB(1, 2, 3));
  const Handle left = CreateRectRgn(20, 30, 70, 80);  // on the screen
  SendMessageW(window, WM_NCPAINT, AsNumber(left), 0);
  DeleteObject(left);
  // The window starts at 20 and has a border of one pixel, so client column 48 is screen column
  // 69, the last inside the region, and 49 is column 70, the first outside.
  EXPECT_EQ(driver::PixelOf(window, {48, -5}), RGB(1, 2, 3));
  EXPECT_EQ(driver::PixelOf(window, {49, -5}), former);
  // A wparam of 1 stands for the whole frame instead of a region handle.
  SendMessageW(window, WM_NCPAINT, 1, 0);
  EXPECT_EQ(driver::PixelOf(window, {49, -5}), RGB(1, 2, 3));
}

TEST_F(Painting, ComposesWindowsAndTheCaretInTheirOrder) {
  driver::SetMonitors({{{-50, 0, 200, 150}, {-50, 0, 200, 150}, true}});
  const Handle below = CreateTestWindow({.place = {-60, 0, 40, 100}});
  const Handle above = CreateTestWindow({.place = {0, 50, 80, 120}});
  driver::Pump();
  Fill(above, {0, 0, 80, 70}, RGB(9, 8, 7));
  CreateCaret(above, nullptr, 2, 10);
  SetCaretPos(10, 10);
  ShowCaret(above);
  const uint32_t white = RGB(255, 255, 255), background = GetSysColor(COLOR_BACKGROUND);
  const struct {
    Point place;  // from the top left corner of the leftmost monitor
    uint32_t color;
  } kCases[] = {{{0, 0}, white},          {{50, 49}, white},       {{50, 50}, RGB(9, 8, 7)},
                {{89, 99}, RGB(9, 8, 7)}, {{130, 99}, background}, {{60, 60}, RGB(246, 247, 248)},
                {{62, 60}, RGB(9, 8, 7)}, {{249, 149}, background}};
  for (const auto& test : kCases)
    EXPECT_EQ(driver::PixelOf(nullptr, test.place), test.color) << test.place.x << "," << test.place.y;
  // This corner is at screen column -60, off the monitor, yet the window's own picture still holds
  // it.
  EXPECT_EQ(driver::PixelOf(below, {0, 0}), white);
}

TEST_F(Painting, AKeptPictureFollowsTheMonitors) {
  CreateTestWindow({.place = {0, 0, 50, 50}});
  Picture kept;
  // Both screens measure 100 by 100, so size alone does not tell that the picture is stale; the
  // window has shifted 20 columns to the right in it.
  for (int32_t left : {0, -20}) {
    const Rect screen{left, 0, left + 100, 100};
    driver::SetMonitors({{screen, screen, true}});
    RefreshDesktop(kept);
    EXPECT_EQ(kept.pixels, driver::TakePicture().pixels) << left;
  }
}

// A picture that is kept and refreshed never differs from one that is composed anew.
class Refreshing : public Painting, public testing::WithParamInterface<uint32_t> {};

TEST_P(Refreshing, BringsAKeptPictureUpToDate) {
  driver::SetMonitors({{{0, 0, 300, 200}, {0, 0, 300, 200}, true}});
  std::mt19937 random(GetParam());
  const auto number = [&](int32_t end) {
    return static_cast<int32_t>(random() % static_cast<uint32_t>(end));
  };
  const auto place = [&] {
    const int32_t x = number(250) - 20, y = number(180) - 20;
    // Width and height may be zero and the place may lie partly or wholly off the 300 by 200
    // screen, so empty and clipped areas are covered as well.
    return Rect{x, y, x + number(150), y + number(100)};
  };
  std::vector<Handle> windows;
  Picture kept;
  for (int step = 0; step < 3000; ++step) {
    // Destroying a window takes its children along, so handles other than the one passed to
    // DestroyWindow can die too.
    std::erase_if(windows, [](Handle window) { return !IsWindow(window); });
    const Handle window = windows.empty()
                              ? nullptr
                              : windows[static_cast<size_t>(number(static_cast<int32_t>(windows.size())))];
    const Rect area = place();
    // With no window left, creating one is the sole choice; the cases below may therefore rely on
    // a window that exists.
    switch (window ? number(12) : 0) {
      case 0:
        if (windows.size() < 8)
          windows.push_back(CreateTestWindow({.place = area, .parent = number(2) ? window : nullptr}));
        break;
      case 1:
        if (windows.size() < 8)
          windows.push_back(CreateTestWindow({.style = kChild | WS_BORDER, .place = area, .parent = window}));
        break;
      case 2:
        MoveWindow(window, area.left, area.top, area.Width(), area.Height(), true);
        break;
      case 3:
        ShowWindow(window, number(2) ? SW_HIDE : SW_SHOW);
        break;
      case 4:
        BringWindowToTop(window);
        break;
      case 5:
        CreateCaret(window, nullptr, 3, 9);
        break;
      case 6:
        SetCaretPos(number(60), number(60));
        break;
      case 7:
        number(2) ? ShowCaret(nullptr) : DestroyCaret();
        break;
      case 8:
        ScrollWindow(window, number(9) - 4, number(9) - 4, number(2) ? &area : nullptr, nullptr);
        break;
      case 9:
        SetWindowPos(window, windows[0], 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        break;
      case 10:
        // Destroying just one time in four lets the windows pile up towards the limit of eight, so
        // that they overlap.
        if (number(4) == 0) DestroyWindow(window);
        break;
      default:
        Fill(window, area, random() & 0xFFFFFF);
    }
    // Pumping and comparing are drawn separately, so pictures are also compared while paints are
    // still waiting.
    if (number(3) == 0) driver::Pump();
    if (number(3) == 0) {
      RefreshDesktop(kept);
      ASSERT_EQ(kept.pixels, driver::TakePicture().pixels) << step;
    }
  }
  RefreshDesktop(kept);
  // The refresh before has taken in all changes, so a second one must report an empty region.
  EXPECT_TRUE(RefreshDesktop(kept).IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Seeds, Refreshing, testing::Values(3, 27, 124, 186));

TEST_F(Painting, AKeptPictureBearsAScreenThatWasLargerMeanwhile) {
  const MonitorInfo small{{0, 0, 50, 50}, {0, 0, 50, 50}, true};
  driver::SetMonitors({small});
  Picture kept;
  RefreshDesktop(kept);
  driver::SetMonitors({{{0, 0, 90, 90}, {0, 0, 90, 90}, true}});
  // No refresh happens while the screen is large, so what changed out to 90 must not show up in a
  // region for a screen of 50.
  driver::SetMonitors({small});
  EXPECT_EQ(RefreshDesktop(kept).Bounds(), small.full);
}

TEST_F(Painting, TakesARegionInPlaceOfTheRectangle) {
  const Handle window = CreateTestWindow({}, Note("main"));
  Painted();
  const Handle region = CreateRectRgn(1, 2, 3, 4);
  EXPECT_TRUE(RedrawWindow(window, nullptr, region, RDW_INVALIDATE));
  EXPECT_EQ(Painted(), "main:1,2,3,4 ");
  DeleteObject(region);
  // A deleted region makes the call fail; it is not treated like a null one.
  EXPECT_FALSE(RedrawWindow(window, nullptr, region, RDW_INVALIDATE));
}

TEST_F(Painting, RestsInsideAWindowThatIsNotRedrawn) {
  const Handle window = CreateTestWindow();
  CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = window}, Note("child"));
  SendMessageW(window, WM_SETREDRAW, 0, 0);
  UpdateWindow(window);
  // The child's own redraw state was never touched, so it is the parent's that holds its paint
  // back.
  EXPECT_EQ(Painted(), "");
}

TEST_F(Painting, FollowsAChangeOfColours) {
  const Handle window = CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_CAPTION});
  driver::Pump();
  SetSysColor(COLOR_ACTIVECAPTION, RGB(1, 2, 3));
  driver::Pump();
  EXPECT_EQ(driver::PixelOf(window, {50, -5}), RGB(1, 2, 3));
}

TEST_F(Painting, BearsALoopInsideAPaint) {
  CreateTestWindow({}, [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    const int64_t answer = DefWindowProcW(window, message, wparam, lparam);
    // The default procedure has already validated the area, so the inner loop meets the posted
    // message and not the same paint again, which would recurse.
    if (message == WM_PAINT && PostMessageW(window, WM_USER, 0, 0)) driver::Pump();
    return answer;
  });
  driver::Pump();
  EXPECT_TRUE(driver::Complaints().empty());
}

TEST_F(Painting, ShowsTheCaretOnlyWhereItsWindowIsSeen) {
  const Handle window = CreateTestWindow();
  CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .place = {0, 0, 50, 10}, .parent = window});
  const Handle below = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = window});
  driver::Pump();
  CreateCaret(below, nullptr, 1, 20);
  ShowCaret(below);
  EXPECT_EQ(driver::PixelOf(nullptr, {0, 9}), RGB(255, 255, 255));
  EXPECT_EQ(driver::PixelOf(nullptr, {0, 10}), RGB(0, 0, 0));
}

TEST_F(Painting, PutsTheCursorOnTopOfTheDesktop) {
  const Handle window = CreateTestWindow();
  driver::MoveMouse(nullptr, {50, 50});
  driver::Pump();
  EXPECT_EQ(driver::PixelOf(nullptr, {50, 55}), RGB(0, 0, 0));
  // The cursor belongs to the composed desktop and leaves the window's own picture white.
  EXPECT_EQ(driver::PixelOf(window, {50, 55}), RGB(255, 255, 255));
  driver::MoveMouse(nullptr, {1279, 1023});
  EXPECT_EQ(driver::PixelOf(nullptr, {1279, 1023}), RGB(0, 0, 0));
}

TEST_F(Painting, FitsALargeIconIntoTheCaption) {
  const Handle window = CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU});
  const Handle icon = CreateIconFromPicture({32, 32, std::vector<uint32_t>(32 * 32, 0xFFFF0000)});
  SendMessageW(window, WM_SETICON, ICON_BIG, AsNumber(icon));
  driver::Pump();
  // The 1024 pixels of the icon have one colour, so counting 256 of them shows that it was drawn
  // at 16 by 16.
  EXPECT_EQ(std::ranges::count(driver::TakePicture(window).pixels, 0xFFFF0000), 16 * 16);
}

}  // namespace
