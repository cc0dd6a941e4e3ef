// The life of windows, their data and their places.
#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "platform/desktop/controls/control.h"
#include "platform/failure_plan.h"
#include "platform/threads.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;

// Each number is followed by a blank, also the last, so the expected strings end with one.
std::string Numbers(const std::vector<driver::NotedMessage>& messages) {
  std::string numbers;
  for (const auto& message : messages) numbers += std::to_string(message.message) + " ";
  return numbers;
}

class Windows : public testing::Test {
 public:
  // Fixed metrics keep the widths of borders and captions the same on every machine. Expected
  // sizes such as 98 by 179 depend on that.
  Windows() { UseFixedMetrics(true); }
  ~Windows() override { EndWindowTest(); }
};

TEST_F(Windows, TellTheirCreationInOrder) {
  driver::NoteMessages(true);
  const Handle main =
      CreateTestWindow({.style = WS_POPUP | WS_CAPTION | WS_VISIBLE, .place = {10, 20, 110, 220}});
  // In order: creation of the frame (129), size limits (36), creation (1), size (5), move (3),
  // showing (24), activation (6) and focus (7).
  EXPECT_EQ(Numbers(driver::NotedMessages(main)), "129 36 1 5 3 24 6 7 ");
  const auto size = driver::NotedMessages(main)[3];
  // The window is 100 by 200. The borders take 2 from the width, and borders and caption together
  // take 21 from the height.
  EXPECT_EQ(size.lparam, MakeLong(98, 179));  // without border and caption

  // Starts the notes afresh, so that those of the main window do not mix with those of the child.
  driver::NoteMessages(true);
  const Handle child =
      CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .place = {}, .parent = main, .id = 7});
  // Showing a child neither activates it nor gives it the focus, so 6 and 7 are missing.
  EXPECT_EQ(Numbers(driver::NotedMessages(child)), "129 1 5 3 24 ");
  EXPECT_EQ(GetDlgItem(main, 7), child);
  EXPECT_EQ(GetFocus(), main);
}

TEST_F(Windows, AreRefusedByTheirProcedures) {
  std::string seen;
  const auto refuse = [&](uint32_t refused, int64_t answer) {
    seen.clear();
    // The number and the answer are copied, because the returned procedure outlives this call. The
    // log is shared by reference and was emptied just before, so it holds one creation.
    return [&seen, refused, answer](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
      seen += std::to_string(message) + " ";
      return message == refused ? answer : DefWindowProcW(window, message, wparam, lparam);
    };
  };
  EXPECT_EQ(CreateTestWindow({}, refuse(WM_NCCREATE, 0)), nullptr);
  // A window refused at WM_NCCREATE hears nothing more, not even that it is destroyed.
  EXPECT_EQ(seen, "129 ");
  EXPECT_EQ(CreateTestWindow({}, refuse(WM_CREATE, -1)), nullptr);
  // One refused at WM_CREATE already exists, so it gets WM_DESTROY (2) and WM_NCDESTROY (130)
  // before the creation answers null.
  EXPECT_EQ(seen, "129 1 2 130 ");
}

TEST_F(Windows, AreNotMadeWithoutClassOrParent) {
  EXPECT_EQ(CreateWindowExW(0, u"NO SUCH CLASS", u"", WS_POPUP, 0, 0, 1, 1, nullptr, 0, nullptr, nullptr),
            nullptr);
  EXPECT_EQ(CreateTestWindow({.style = WS_CHILD}), nullptr);
  const Handle dead = CreateTestWindow();
  DestroyWindow(dead);
  EXPECT_EQ(CreateTestWindow({.style = WS_CHILD, .parent = dead}), nullptr);
  // One failure is planned for this class, so the next creation fails and the one after it works
  // again.
  PlanFailure({.operation = Operation::kCreateWindow, .name_part = u"TESTWINDOW", .fail = 1});
  EXPECT_EQ(CreateTestWindow(), nullptr);
  EXPECT_NE(CreateTestWindow(), nullptr);
}

TEST_F(Windows, AreDestroyedFromOutsideInAndFreedFromInsideOut) {
  std::string seen;
  const auto note = [&](const char* name) {
    return [&seen, name](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
      if (message == WM_DESTROY || message == WM_NCDESTROY) {
        // The handle must stay valid through both messages, so that a procedure can still reach
        // its data in the last one.
        EXPECT_TRUE(IsWindow(window));
        (seen += name) += message == WM_DESTROY ? "- " : "! ";
      }
      return DefWindowProcW(window, message, wparam, lparam);
    };
  };
  const Handle main = CreateTestWindow({}, note("main"));
  const Handle pane = CreateTestWindow({.style = WS_CHILD, .parent = main}, note("pane"));
  CreateTestWindow({.style = WS_CHILD, .parent = pane}, note("edit"));
  CreateTestWindow({.style = WS_CHILD, .parent = main}, note("button"));
  CreateTestWindow({.parent = pane}, note("popup"));
  EXPECT_TRUE(DestroyWindow(main));
  // A minus marks WM_DESTROY and an exclamation mark WM_NCDESTROY. The owned popup goes completely
  // before the rest. Then the first message runs from the main window down to the children, and
  // the second from the innermost window back up.
  EXPECT_EQ(seen, "popup- popup! main- pane- edit- button- edit! pane! button! main! ");
  EXPECT_FALSE(IsWindow(pane));
  EXPECT_FALSE(DestroyWindow(main));
}

// Whichever window is destroyed during whichever message, every window gets each of its last two messages
// once, and nothing touches released memory (the sanitizers watch).
TEST_F(Windows, MayBeDestroyedInsideEveryMessage) {
  enum Victim { kSelf, kParent, kMain, kSibling };
  // With four victims for each of the 22 messages, this makes 88 runs, each with windows of its
  // own.
  const uint32_t kMessages[] = {WM_NCCREATE,   WM_CREATE,    WM_SIZE,      WM_MOVE,        WM_SHOWWINDOW,
                                WM_SETFOCUS,   WM_ACTIVATE,  WM_KILLFOCUS, WM_DESTROY,     WM_ENABLE,
                                WM_NCDESTROY,  WM_NCHITTEST, WM_SETCURSOR, WM_LBUTTONDOWN, WM_PAINT,
                                WM_ERASEBKGND, WM_NCPAINT,   WM_KEYDOWN,   WM_CHAR,        WM_TIMER,
                                WM_CLOSE,      WM_SETTEXT};
  for (uint32_t trigger : kMessages) {
    for (Victim victim : {kSelf, kParent, kMain, kSibling}) {
      SCOPED_TRACE(std::to_string(trigger) + " destroys " + std::to_string(victim));
      Handle main = nullptr, pane = nullptr, sibling = nullptr;
      std::map<Handle, std::pair<int, int>> ends;
      // Stays off until the first three windows exist, so the trigger acts from the creation of
      // the edit window on.
      bool armed = false;
      const auto receive = [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        if (message == WM_DESTROY) ++ends[window].first;
        if (message == WM_NCDESTROY) ++ends[window].second;
        if (armed && message == trigger) {
          // Switched off before the call, because DestroyWindow sends messages itself. With
          // WM_DESTROY as the trigger it would otherwise call itself again.
          armed = false;
          DestroyWindow(victim == kSelf     ? window
                        : victim == kParent ? pane
                        : victim == kMain   ? main
                                            : sibling);
        }
        return DefWindowProcW(window, message, wparam, lparam);
      };
      main = CreateTestWindow({.style = WS_POPUP | WS_VISIBLE | WS_CAPTION}, receive);
      pane = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .place = {0, 0, 80, 80}, .parent = main},
                              receive);
      sibling = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = pane}, receive);
      armed = true;
      const Handle edit = CreateTestWindow(
          {.style = WS_CHILD | WS_VISIBLE, .place = {0, 0, 50, 50}, .parent = pane}, receive);
      SetFocus(edit);
      // Moving the focus back and forth provides WM_SETFOCUS and WM_KILLFOCUS. The steps below
      // provoke further triggers, and each may meet windows that are gone already.
      SetFocus(sibling);
      SetFocus(edit);
      SetWindowTextW(edit, u"text");
      SetTimer(edit, 1, 10);
      driver::Click(nullptr, {10, 30});
      driver::TypeText(u"a");
      driver::Pump();
      EnableWindow(edit, false);
      ShowWindow(pane, SW_HIDE);
      ShowWindow(pane, SW_SHOW);
      SendMessageW(edit, WM_CLOSE, 0, 0);
      // Removes what the trigger has left standing. If the main window is dead already, the call
      // merely fails.
      DestroyWindow(main);
      for (const auto& [window, count] : ends) {
        // The pair counts WM_DESTROY and WM_NCDESTROY. A message left out or sent twice shows as a
        // number other than 1.
        EXPECT_EQ(count, (std::pair{1, 1}));
        EXPECT_FALSE(IsWindow(window));
      }
      EXPECT_EQ(driver::PrintTree(), "");
    }
  }
}

TEST_F(Windows, KeepOwnAndSharedValues) {
  const Handle first = CreateTestWindow(), second = CreateTestWindow();
  // SetWindowLongPtrW answers the previous value, which is 0 in a new window and 5 in the next
  // call.
  EXPECT_EQ(SetWindowLongPtrW(first, 8, 5), 0);
  EXPECT_EQ(SetWindowLongPtrW(first, 8, 6), 5);
  EXPECT_EQ(GetWindowLongPtrW(first, 8), 6);
  EXPECT_EQ(GetWindowLongPtrW(second, 8), 0);
  // A value takes eight bytes, so the one at 8 ends at 16, while one at 9 would end at 17. Places
  // outside the window's own bytes read as 0 and answer 0 when set.
  for (int32_t outside : {9, 16, 1 << 30, -1}) {
    EXPECT_EQ(SetWindowLongPtrW(first, outside, -1), 0);
    EXPECT_EQ(GetWindowLongPtrW(first, outside), 0);
  }
  const Handle shared = LoadIconW(nullptr, IDI_HAND);
  WindowClass derived;
  // Class names are found whatever their case, here and again for DERIVED below.
  ASSERT_TRUE(GetClassInfoExW(nullptr, u"testwindow", derived));
  derived.name = u"Derived";
  derived.icon = shared;
  ASSERT_TRUE(RegisterClassExW(derived));
  EXPECT_FALSE(RegisterClassExW(derived));
  const auto create = [&] {
    // The copied class brings the procedure of the test windows along, so the creation hands over
    // a receiver as its last argument.
    auto kept = std::make_shared<Receiver>(DefWindowProcW);
    return CreateWindowExW(0, u"DERIVED", u"", WS_POPUP, 0, 0, 1, 1, nullptr, 0, nullptr, &kept);
  };
  const Handle third = create();
  EXPECT_EQ(AsHandle(GetClassLongPtrW(third, GCLP_HICON)), shared);
  char16_t name[5];
  // Five places hold four letters and the closing zero, so the name is cut to "Deri".
  EXPECT_EQ(GetClassNameW(third, name, 5), 4);
  EXPECT_STREQ(reinterpret_cast<const char*>(name), reinterpret_cast<const char*>(u"Deri"));
}

TEST_F(Windows, UnwindReplacedProceduresInOrder) {
  static std::string seen;
  // These are static because only a lambda without captures converts to a plain procedure pointer.
  static WindowProcedure first, second;
  // The static string outlives the test and would still hold the text of an earlier run if the
  // test is repeated.
  seen.clear();
  const Handle window = CreateTestWindow({}, [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_USER) seen += "own ";
    return DefWindowProcW(w, message, wparam, lparam);
  });
  // Installs a procedure and answers the one it replaces, which the new one needs to pass messages
  // on.
  const auto replace = [&](WindowProcedure procedure) {
    return reinterpret_cast<WindowProcedure>(
        SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<int64_t>(procedure)));
  };
  first = replace([](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_USER) seen += "first ";
    return CallWindowProcW(first, w, message, wparam, lparam);
  });
  second = replace([](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_USER) seen += "second ";
    return CallWindowProcW(second, w, message, wparam, lparam);
  });
  SendMessageW(window, WM_USER, 0, 0);
  // The variable holds what the second procedure replaced, which is the first one. Setting it
  // takes the second out of the chain, so the next message runs through "first own" only.
  replace(second);
  SendMessageW(window, WM_USER, 0, 0);
  EXPECT_EQ(seen, "second first own first own ");
}

TEST_F(Windows, KnowTheirRelatives) {
  const Handle main = CreateTestWindow();
  const Handle a = CreateTestWindow({.style = WS_CHILD, .parent = main, .id = 1});
  const Handle b = CreateTestWindow({.style = WS_CHILD, .parent = main, .id = 2});
  // The given parent is a child window, but an owner has to be top-level, so the main window above
  // it becomes the owner.
  const Handle popup = CreateTestWindow({.parent = a});
  EXPECT_EQ(GetParent(a), main);
  EXPECT_EQ(GetParent(popup), main);  // the owner is a top-level window
  EXPECT_EQ(GetParent(main), nullptr);
  EXPECT_EQ(GetWindow(main, GW_CHILD), a);
  EXPECT_EQ(GetWindow(a, GW_HWNDNEXT), b);
  EXPECT_EQ(GetWindow(b, GW_HWNDFIRST), a);
  EXPECT_EQ(GetWindow(main, GW_HWNDFIRST), popup);
  EXPECT_EQ(GetWindow(popup, GW_OWNER), main);
  EXPECT_EQ(GetDlgItem(main, 2), b);
  EXPECT_EQ(GetDlgItem(main, 3), nullptr);
  BringWindowToTop(main);
  EXPECT_EQ(GetWindow(main, GW_HWNDFIRST), popup);  // owned windows stand above their owner
  // A null place in the order means the top, so b comes before a. The next call puts it behind a
  // again.
  SetWindowPos(b, nullptr, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
  EXPECT_EQ(GetWindow(main, GW_CHILD), b);
  SetWindowPos(b, a, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
  EXPECT_EQ(GetWindow(main, GW_CHILD), a);
}

TEST_F(Windows, RefuseHandlesThatAreNone) {
  const Handle dead = CreateTestWindow();
  DestroyWindow(dead);
  Rect rectangle;
  Message message;
  // The kinds of wrong handle are null, one whose window is gone, the invalid value and a real
  // handle of another kind, a cursor.
  for (Handle none : {Handle{nullptr}, dead, kInvalidHandle, LoadCursorW(nullptr, IDC_ARROW)}) {
    EXPECT_FALSE(IsWindow(none));
    EXPECT_FALSE(GetClientRect(none, rectangle));
    EXPECT_FALSE(SetWindowPos(none, nullptr, 0, 0, 0, 0, 0));
    EXPECT_EQ(SendMessageW(none, WM_GETTEXTLENGTH, 0, 0), 0);
    EXPECT_FALSE(PostMessageW(none, WM_USER, 0, 0));
    EXPECT_FALSE(ShowWindow(none, SW_SHOW));
    EXPECT_FALSE(InvalidateRect(none, nullptr, true));
    EXPECT_FALSE(SetTimer(none, 1, 1));
    EXPECT_EQ(GetWindowThreadProcessId(none, nullptr), 0u);
    EXPECT_EQ(GetParent(none), nullptr);
    EXPECT_EQ(SetPropW(none, u"A", dead), false);
  }
  // None of the refused posts may end up in the queue of the thread, not even the one with the
  // null handle.
  EXPECT_FALSE(PeekMessageW(message, nullptr, WM_USER, WM_USER, PM_REMOVE));
}

TEST_F(Windows, TellOnlyRealMovesAndSizes) {
  const Handle main = CreateTestWindow({.place = {100, 100, 300, 300}});
  const Handle child =
      CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .place = {5, 5, 25, 25}, .parent = main});
  // The cases build on each other: each starts from the place that the one before has left. The
  // fifth moves the child to 7, 7 but ignores the new size, and the sixth makes it 20 by 20
  // without moving it.
  const struct {
    Rect place;
    uint32_t flags;
    const char* told;
  } kCases[] = {
      {{5, 5, 25, 25}, SWP_NOZORDER | SWP_NOACTIVATE, ""},
      {{9, 5, 29, 25}, SWP_NOZORDER | SWP_NOACTIVATE, "3 "},
      {{9, 5, 39, 25}, SWP_NOZORDER | SWP_NOACTIVATE, "5 "},
      {{0, 0, 10, 10}, SWP_NOZORDER | SWP_NOACTIVATE, "3 5 "},
      {{7, 7, 99, 99}, SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOSIZE, "3 "},
      {{1, 1, 21, 21}, SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOMOVE, "5 "},
      {{0, 0, 0, 0}, SWP_NOZORDER | SWP_NOMOVE | SWP_NOSIZE | SWP_FRAMECHANGED, ""},
  };
  for (const auto& test : kCases) {
    driver::NoteMessages(true);
    SetWindowPos(child, nullptr, test.place.left, test.place.top, test.place.Width(), test.place.Height(),
                 test.flags);
    // 3 is WM_MOVE and 5 is WM_SIZE. A call that changes neither place nor size sends neither,
    // even when it asks for a new frame.
    EXPECT_EQ(Numbers(driver::NotedMessages()), test.told);
  }
  Rect screen;
  GetWindowRect(child, screen);
  // The child stands at 7, 7 in a parent whose client area begins at 100, 100, and it is 20 wide
  // and high.
  EXPECT_EQ(screen, (Rect{107, 107, 127, 127}));
  Point point{1, 2};
  ClientToScreen(child, point);
  EXPECT_EQ(point, (Point{108, 109}));
  // Null stands for the screen, so the point 108, 109 loses the 100, 100 of the main window.
  MapWindowPoints(nullptr, main, &point, 1);
  EXPECT_EQ(point, (Point{8, 9}));
}

TEST_F(Windows, MoveTogetherWhenDeferred) {
  const Handle main = CreateTestWindow({.place = {100, 100, 300, 300}});
  const Handle first = BeginDeferWindowPos(2);
  const Handle second = DeferWindowPos(first, main, nullptr, 1, 2, 30, 40, SWP_NOZORDER | SWP_NOACTIVATE);
  EXPECT_NE(first, second);
  // Adding a move hands out a new handle and uses up the old one, so callers must go on with the
  // answer.
  EXPECT_EQ(DeferWindowPos(first, main, nullptr, 5, 5, 5, 5, 0), nullptr);
  Rect place;
  GetWindowRect(main, place);
  // Nothing moves until EndDeferWindowPos.
  EXPECT_EQ(place.left, 100);
  EXPECT_TRUE(EndDeferWindowPos(second));
  GetWindowRect(main, place);
  // The move was given as a corner and a size: 1 + 30 is 31 and 2 + 40 is 42.
  EXPECT_EQ(place, (Rect{1, 2, 31, 42}));
  EXPECT_FALSE(EndDeferWindowPos(second));
  PlanFailure({.operation = Operation::kDeferMoves});
  EXPECT_EQ(BeginDeferWindowPos(1), nullptr);
}

TEST_F(Windows, GetTheClientAreaThatTheyAskFor) {
  for (uint32_t style : {0u, WS_BORDER, WS_CAPTION, WS_CAPTION | WS_THICKFRAME, WS_VSCROLL,
                         WS_HSCROLL | WS_VSCROLL, WS_CAPTION | WS_SYSMENU | WS_VSCROLL}) {
    for (uint32_t extended : {0u, WS_EX_CLIENTEDGE, WS_EX_STATICEDGE}) {
      // Goes in as the wanted client area, 200 by 100 at 50, 50, and comes out as the window
      // around it. Creating that window must give the same client area back, for scroll bars and
      // edges as well.
      Rect place{50, 50, 250, 150};
      AdjustWindowRectEx(place, style, false, extended);
      const Handle window =
          CreateTestWindow({.style = WS_POPUP | style, .place = place, .extended_style = extended});
      Rect client;
      GetClientRect(window, client);
      EXPECT_EQ(client, (Rect{0, 0, 200, 100})) << std::hex << style << " " << extended;
      Point origin;
      ClientToScreen(window, origin);
      EXPECT_EQ(origin, (Point{50, 50}));
    }
  }
}

TEST_F(Windows, RememberTheirNormalPlaceWhileMaximised) {
  // The second rectangle is the work area, 30 lower than the monitor. A maximised window fills
  // that one and not the full 600.
  driver::SetMonitors({{{0, 0, 800, 600}, {0, 0, 800, 570}, true}});
  const Handle window = CreateTestWindow(
      {.style = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_MAXIMIZE, .place = {10, 10, 210, 110}});
  Rect place;
  GetWindowRect(window, place);
  EXPECT_EQ(place, (Rect{0, 0, 800, 570}));
  WindowPlacement placement;
  ASSERT_TRUE(GetWindowPlacement(window, placement));
  EXPECT_TRUE(placement.maximized);
  // The place given at creation is kept although the window started maximised, and ShowWindow
  // brings it back below.
  EXPECT_EQ(placement.normal, (Rect{10, 10, 210, 110}));
  ShowWindow(window, SW_SHOWNORMAL);
  GetWindowRect(window, place);
  EXPECT_EQ(place, (Rect{10, 10, 210, 110}));
  EXPECT_FALSE(IsZoomed(window));
}

TEST_F(Windows, FindTheNearestMonitor) {
  driver::SetMonitors(
      {{{-1000, 0, 0, 800}, {-1000, 0, 0, 800}, false}, {{0, 0, 1000, 800}, {0, 0, 1000, 760}, true}});
  // The second place has 300 of its width on the left monitor and 100 on the right, so the left
  // one wins. The third and fourth touch no monitor and get the nearest. The last is wider than an
  // int32_t can tell and covers both equally; the primary one is expected.
  const struct {
    Rect place;
    int32_t left;
  } kCases[] = {{{10, 10, 20, 20}, 0},
                {{-300, 10, 100, 20}, -1000},
                {{-5000, 0, -4000, 9}, -1000},
                {{3000, 3000, 3001, 3001}, 0},
                {{INT32_MIN, 0, INT32_MAX, 1}, 0}};
  for (const auto& test : kCases) {
    MonitorInfo info;
    ASSERT_TRUE(GetMonitorInfoW(MonitorFromRect(test.place, MONITOR_DEFAULTTONEAREST), info));
    EXPECT_EQ(info.full.left, test.left);
  }
  // The screen and the desktop window mean the primary monitor with its full height of 800, not
  // the work area and not both monitors together.
  EXPECT_EQ(GetSystemMetrics(SM_CXSCREEN), 1000);
  Rect desktop;
  GetClientRect(GetDesktopWindow(), desktop);
  EXPECT_EQ(desktop, (Rect{0, 0, 1000, 800}));
}

TEST_F(Windows, BearAnyNumbers) {
  // From INT32_MIN to -1 the width is 2147483647, the largest that fits.
  const Handle window = CreateTestWindow(
      {.style = WS_POPUP | WS_VISIBLE | WS_THICKFRAME | WS_CAPTION, .place = {INT32_MIN, INT32_MIN, -1, -1}});
  ASSERT_NE(window, nullptr);
  for (int32_t number : {INT32_MIN, -1, 0, INT32_MAX}) {
    SetWindowPos(window, nullptr, number, number, number, number, 0);
    const Rect area{number, INT32_MIN, INT32_MAX, number};
    InvalidateRect(window, &area, true);
    ScrollWindow(window, number, number, &area, &area);
    // Flipping the lowest bit gives a neighbour without overflow. For -1 it is -2, so the range is
    // also tried with its ends the wrong way round.
    SetScrollRange(window, SB_VERT, number, number ^ 1, true);
    SetScrollPos(window, SB_VERT, number, true);
    // The loop expects no values. It passes when the sums with these numbers, the painting
    // included, get through.
    driver::Pump();
  }
}

TEST_F(Windows, AreDestroyedWhenTheirThreadEnds) {
  Handle window = nullptr;
  int destroyed = 0;
  std::thread thread([&] {
    window = CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
      // Written by the other thread and read only after the join, so the counter needs no lock.
      destroyed += message == WM_DESTROY;
      return DefWindowProcW(w, message, wparam, lparam);
    });
    EXPECT_TRUE(IsWindow(window));
  });
  thread.join();
  EXPECT_EQ(destroyed, 1);
  EXPECT_FALSE(IsWindow(window));
}

TEST_F(Windows, HearNothingWhenTheProcessEnds) {
  const auto end_inside_a_loop = [] {
    const Handle window =
        CreateTestWindow({}, [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
          // The message is handled inside the modal loop below, so the process ends while the
          // window and the loop are still in use.
          if (message == WM_USER) exit(0);
          if (message == WM_DESTROY || message == WM_KILLFOCUS) fputs("called back", stderr);
          return DefWindowProcW(w, message, wparam, lparam);
        });
    PostMessageW(window, WM_USER, 0, 0);
    RunModalLoop([] { return false; });
  };
  // Runs in a process of its own, which must end with code 0. The pattern requires empty error
  // output, so a call of the procedure for WM_DESTROY or WM_KILLFOCUS would show.
  EXPECT_EXIT(end_inside_a_loop(), testing::ExitedWithCode(0), "^$");
}

TEST_F(Windows, TakeAlongWhatTheyMadeBeforeTheyRefusedToBe) {
  Handle child = nullptr, popup = nullptr;
  driver::NoteMessages(true);
  CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t, int64_t) {
    // The refusal follows at once, so the window itself may see no other message.
    EXPECT_EQ(message, WM_NCCREATE);
    child = CreateTestWindow({.style = WS_CHILD, .parent = window});
    popup = CreateTestWindow({.parent = window});
    return 0;
  });
  // The child was made completely, so it also gets a complete end with 2 and 130, although its
  // parent never came to be.
  EXPECT_EQ(Numbers(driver::NotedMessages(child)), "129 1 5 3 2 130 ");
  EXPECT_FALSE(IsWindow(child) || IsWindow(popup));
}

TEST_F(Windows, StayAboveAllTheirOwners) {
  const Handle main = CreateTestWindow(), dialog = CreateTestWindow({.parent = main});
  const Handle box = CreateTestWindow({.parent = dialog}), other = CreateTestWindow();
  // Puts the main window right behind the other one. The dialog and its box have to come along and
  // stand between the two.
  SetWindowPos(main, other, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
  std::vector<Handle> order;
  // Walks from the top window down, so the box is expected before the dialog that owns it.
  for (Handle at = GetWindow(main, GW_HWNDFIRST); at; at = GetWindow(at, GW_HWNDNEXT)) order.push_back(at);
  EXPECT_EQ(order, (std::vector{other, box, dialog, main}));
}

TEST_F(Windows, HaveTheirOwnerAsParentOnlyWhenTheyArePopups) {
  const Handle main = CreateTestWindow(), owned = CreateTestWindow({.style = WS_CAPTION, .parent = main});
  // The window has an owner but lacks WS_POPUP, so GetParent answers null, while GW_OWNER still
  // finds the owner.
  EXPECT_EQ(GetParent(owned), nullptr);
  EXPECT_EQ(GetWindow(owned, GW_OWNER), main);
}

TEST_F(Windows, TellTheirNormalPlaceOnTheScreen) {
  const Handle main = CreateTestWindow({.place = {100, 200, 300, 400}});
  const Handle child = CreateTestWindow({.style = WS_CHILD, .place = {1, 12, 3, 14}, .parent = main});
  // Scrolling moves the child up with the contents, from 12 to 2.
  ScrollWindow(main, 0, -10, nullptr, nullptr);
  WindowPlacement placement;
  ASSERT_TRUE(GetWindowPlacement(child, placement));
  // The place is told in screen coordinates also for a child: 100 + 1 and 200 + 2, with the size
  // of 2 by 2 kept.
  EXPECT_EQ(placement.normal, (Rect{101, 202, 103, 204}));
}

}  // namespace
