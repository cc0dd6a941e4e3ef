// Keyboard, mouse, focus, activation, cursor and caret.
#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;

class Input : public testing::Test {
 public:
  Input() {
    SetClock({}, 1000);
    UseFixedMetrics(true);
  }
  ~Input() override { EndWindowTest(); }
};

// Returns the messages noted since the last call, except those of `left_out`.
std::string Noted(std::initializer_list<uint32_t> left_out = {WM_ERASEBKGND, WM_NCPAINT, WM_PAINT}) {
  std::string noted;
  for (const auto& message : driver::NotedMessages()) {
    if (std::find(left_out.begin(), left_out.end(), message.message) != left_out.end()) continue;
    noted += std::to_string(message.message) + " ";
  }
  driver::NoteMessages(true);
  return noted;
}

const auto kChild = WS_CHILD | WS_VISIBLE;

TEST_F(Input, KeysGiveCharactersBetweenPressAndRelease) {
  const Handle window = CreateTestWindow();
  const struct {
    uint32_t key;
    std::initializer_list<uint32_t> with;
    // The messages of `key`. They come between those of the keys in `with`, which are held meanwhile.
    std::vector<std::pair<uint32_t, uint64_t>> messages;
  } kCases[] = {
      {'A', {}, {{256, 65}, {258, 'a'}, {257, 65}}},
      {'A', {VK_SHIFT}, {{256, 65}, {258, 'A'}, {257, 65}}},
      {'1', {VK_SHIFT}, {{256, '1'}, {258, '!'}, {257, '1'}}},
      {'C', {VK_CONTROL}, {{256, 67}, {258, 3}, {257, 67}}},
      {'M', {VK_MENU}, {{260, 77}, {262, 'm'}, {261, 77}}},
      {VK_F4, {VK_SHIFT}, {{256, VK_F4}, {257, VK_F4}}},
      {VK_RETURN, {}, {{256, 13}, {258, 13}, {257, 13}}},
      {VK_DECIMAL, {}, {{256, 110}, {258, '.'}, {257, 110}}},
      {VK_LEFT, {}, {{256, 37}, {257, 37}}},
  };
  driver::Pump();
  for (const auto& test : kCases) {
    driver::NoteMessages(true);
    driver::PressKey(test.key, test.with);
    driver::Pump();
    std::vector<std::pair<uint32_t, uint64_t>> messages;
    for (const auto& message : driver::NotedMessages(window)) {
      const bool is_modifier = message.wparam >= VK_SHIFT && message.wparam <= VK_MENU;
      if (message.message >= WM_KEYFIRST && message.message <= WM_KEYLAST && !is_modifier)
        messages.emplace_back(message.message, message.wparam);
    }
    EXPECT_EQ(messages, test.messages) << test.key;
  }
}

TEST_F(Input, KeyStatesAreThoseOfTheMessageBeingHandled) {
  std::string seen;
  CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message >= WM_KEYDOWN && message <= WM_CHAR)
      seen += GetKeyState(VK_DECIMAL) & 0x8000 ? "down " : "up ";
    return DefWindowProcW(w, message, wparam, lparam);
  });
  driver::Pump();
  driver::PressKey(VK_DECIMAL);
  EXPECT_FALSE(GetAsyncKeyState(VK_DECIMAL) & 0x8000);
  driver::Pump();
  EXPECT_EQ(seen, "down down up ");
}

TEST_F(Input, TypedTextArrivesWhole) {
  std::u16string text;
  CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_CHAR) text += static_cast<char16_t>(wparam);
    return DefWindowProcW(w, message, wparam, lparam);
  });
  const std::u16string typed = u"Été 1999: a_B {x} \\ \"q\"; 中\U0001F600\t.";
  driver::TypeText(typed);
  driver::Pump();
  EXPECT_EQ(text, typed);
}

TEST_F(Input, GoesToTheWindowThatHasTheFocusWhenItIsTaken) {
  const Handle main = CreateTestWindow();
  std::string seen;
  Handle second = nullptr;
  const auto note = [&](const char* name) {
    return [&seen, &second, name](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
      if (message == WM_KEYDOWN && wparam == VK_TAB) SetFocus(second);
      if (message == WM_CHAR && wparam != VK_TAB) (seen += name) += static_cast<char>(wparam);
      return DefWindowProcW(w, message, wparam, lparam);
    };
  };
  SetFocus(CreateTestWindow({.style = kChild, .parent = main}, note("first:")));
  second = CreateTestWindow({.style = kChild, .parent = main}, note("second:"));
  driver::TypeText(u"a\tb");
  driver::Pump();
  EXPECT_EQ(seen, "first:asecond:b");
}

TEST_F(Input, APressMovesTheFocusInsideItsMessage) {
  const auto edit = [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_LBUTTONDOWN) SetFocus(w);
    return DefWindowProcW(w, message, wparam, lparam);
  };
  const Handle main = CreateTestWindow();
  const Handle first = CreateTestWindow({.style = kChild, .place = {0, 0, 50, 50}, .parent = main}, edit);
  const Handle second = CreateTestWindow({.style = kChild, .place = {50, 0, 100, 50}, .parent = main}, edit);
  SetFocus(first);
  driver::Pump();
  driver::NoteMessages(true);
  driver::Click(second, {5, 6});
  driver::Pump();
  std::string order;
  for (const auto& message : driver::NotedMessages()) {
    if (message.window == main || message.message == WM_MOUSEMOVE) continue;
    order += (message.window == first ? "first:" : "second:") + std::to_string(message.message) + " ";
  }
  EXPECT_EQ(order,
            "second:132 second:32 "
            "second:132 second:32 second:513 first:8 second:7 "
            "second:132 second:32 second:514 ");
  EXPECT_EQ(driver::NotedMessages(first)[0].wparam, AsNumber(second));
  EXPECT_EQ(GetFocus(), second);
}

TEST_F(Input, MovingTheFocusAgainInsideItsMessagesWins) {
  Handle thief = nullptr;
  const Handle main = CreateTestWindow();
  const auto child = [&](Receiver receiver) {
    return CreateTestWindow({.style = kChild, .parent = main}, receiver);
  };
  const Handle first = child([&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_KILLFOCUS && thief) SetFocus(thief);
    return DefWindowProcW(w, message, wparam, lparam);
  });
  const Handle second = child(DefWindowProcW), third = child(DefWindowProcW);
  EXPECT_EQ(SetFocus(first), main);
  thief = third;
  driver::NoteMessages(true);
  EXPECT_EQ(SetFocus(second), first);
  EXPECT_EQ(GetFocus(), third);
  for (const auto& message : driver::NotedMessages(second)) EXPECT_NE(message.message, WM_SETFOCUS);
  EXPECT_EQ(SetFocus(third), third);  // it has the focus already, so nobody gets a message
}

TEST_F(Input, TheFocusLeavesWindowsThatCannotHoldIt) {
  const Handle main = CreateTestWindow();
  const Handle pane = CreateTestWindow({.style = kChild, .parent = main});
  const Handle edit = CreateTestWindow({.style = kChild, .parent = pane});
  SetFocus(edit);
  ShowWindow(edit, SW_HIDE);
  EXPECT_EQ(GetFocus(), pane);
  EXPECT_EQ(SetFocus(edit), pane);  // hidden windows may have the focus
  EnableWindow(pane, false);
  EXPECT_EQ(GetFocus(), main);
  EXPECT_EQ(SetFocus(edit), nullptr);
  EXPECT_EQ(GetFocus(), main);
  EnableWindow(pane, true);
  SetFocus(edit);
  DestroyWindow(pane);
  EXPECT_EQ(GetFocus(), main);

  const Handle hidden = CreateTestWindow({.style = WS_CHILD, .parent = main});
  SetFocus(hidden);
  DestroyWindow(hidden);
  EXPECT_EQ(GetFocus(), main);

  const Handle other = CreateTestWindow({.style = kChild, .parent = main});
  SetFocus(other);
  EnableWindow(main, false);
  EXPECT_EQ(GetFocus(), nullptr);
  EnableWindow(main, true);
  EXPECT_EQ(GetFocus(), other);
}

TEST_F(Input, AnEndingWindowActivatesItsOwnerAndTheFocusReturns) {
  const Handle main = CreateTestWindow(), other = CreateTestWindow();
  const Handle edit = CreateTestWindow({.style = kChild, .parent = main});
  SetFocus(edit);
  EXPECT_EQ(driver::ActiveWindow(), main);
  const Handle popup = CreateTestWindow({.parent = main});
  EXPECT_EQ(driver::ActiveWindow(), popup);
  EXPECT_EQ(GetFocus(), popup);
  DestroyWindow(popup);
  EXPECT_EQ(driver::ActiveWindow(), main);
  EXPECT_EQ(GetFocus(), edit);
  ShowWindow(main, SW_HIDE);
  EXPECT_EQ(driver::ActiveWindow(), other);
  DestroyWindow(other);
  EXPECT_EQ(driver::ActiveWindow(), nullptr);
  EXPECT_EQ(GetFocus(), nullptr);
}

TEST_F(Input, TheMouseFindsTheWindowThatWantsIt) {
  const Handle main = CreateTestWindow({.place = {10, 10, 110, 110}});
  const Handle below = CreateTestWindow({.style = kChild, .place = {0, 0, 60, 60}, .parent = main});
  const auto transparent = [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    return message == WM_NCHITTEST ? HTTRANSPARENT : DefWindowProcW(w, message, wparam, lparam);
  };
  const Handle frame =
      CreateTestWindow({.style = kChild, .place = {0, 0, 60, 60}, .parent = main}, transparent);
  const Handle disabled =
      CreateTestWindow({.style = kChild | WS_DISABLED, .place = {50, 50, 90, 90}, .parent = main});
  for (Handle top : {below, frame, disabled})
    SetWindowPos(top, nullptr, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
  const struct {
    Point place;
    Handle target;
  } kCases[] = {{{5, 5}, below}, {{55, 55}, main}, {{80, 80}, main}, {{95, 5}, main}};
  driver::Pump();
  for (const auto& test : kCases) {
    driver::NoteMessages(true);
    driver::MoveMouse(main, test.place);
    driver::Pump();
    const auto last = driver::NotedMessages().back();
    EXPECT_EQ(last.message, WM_MOUSEMOVE);
    EXPECT_EQ(last.window, test.target) << test.place.x;
  }
}

TEST_F(Input, CapturedMouseGoesToOneWindowWithoutQuestions) {
  const Handle main = CreateTestWindow({.place = {50, 50, 100, 100}});
  CreateTestWindow({.place = {0, 0, 40, 40}});
  EXPECT_EQ(SetCapture(main), nullptr);
  driver::Pump();
  driver::NoteMessages(true);
  driver::MoveMouse(nullptr, {10, 20});
  driver::Pump();
  ASSERT_EQ(driver::NotedMessages().size(), 1u);
  const auto move = driver::NotedMessages()[0];
  EXPECT_EQ(move.window, main);
  EXPECT_EQ(SignedLowWord(static_cast<uint64_t>(move.lparam)), -40);
  EXPECT_EQ(SignedHighWord(static_cast<uint64_t>(move.lparam)), -30);
  EXPECT_EQ(SetCapture(nullptr), main);
  EXPECT_EQ(driver::CaptureWindow(), nullptr);
}

TEST_F(Input, TellsDoubleClicksToThoseWhoAsk) {
  WindowClass plain;
  const Handle window = CreateTestWindow();
  GetClassInfoExW(nullptr, u"TESTWINDOW", plain);
  plain.style = 0;
  plain.name = u"PLAIN";
  RegisterClassExW(plain);
  auto kept = std::make_shared<Receiver>(DefWindowProcW);
  const Handle other = CreateWindowExW(0, u"PLAIN", u"", kChild, 50, 0, 50, 50, window, 0, nullptr, &kept);
  driver::Pump();
  const std::initializer_list<uint32_t> left_out = {WM_NCHITTEST, WM_SETCURSOR,  WM_MOUSEMOVE,
                                                    WM_PAINT,     WM_ERASEBKGND, WM_NCPAINT};
  const struct {
    Handle window;
    uint32_t pause;
    int32_t distance;
    const char* messages;
  } kCases[] = {{window, 500, 4, "513 514 515 514 513 514 "},
                {window, 501, 0, "513 514 513 514 515 514 "},
                {window, 0, 5, "513 514 513 514 515 514 "},
                {other, 0, 0, "513 514 513 514 513 514 "}};
  for (const auto& test : kCases) {
    MoveClock(1000);
    driver::NoteMessages(true);
    driver::Click(test.window, {10, 10});
    MoveClock(test.pause);
    driver::Click(test.window, {10 + test.distance, 10});
    driver::HoldButton();
    driver::ReleaseButton();
    driver::Pump();
    EXPECT_EQ(Noted(left_out), test.messages);
  }
}

TEST_F(Input, APressActivatesAndADisabledWindowBeeps) {
  const Handle main = CreateTestWindow({.place = {0, 0, 50, 50}});
  const Handle other = CreateTestWindow({.place = {60, 0, 99, 50}});
  driver::Click(main, {5, 5});
  driver::Pump();
  EXPECT_EQ(driver::ActiveWindow(), main);
  EXPECT_EQ(GetWindow(main, GW_HWNDFIRST), main);
  EnableWindow(other, false);
  driver::NoteMessages(true);
  driver::Click(other, {5, 5});
  driver::Pump();
  EXPECT_EQ(driver::NotedMessages(other).size(), 0u);
  EXPECT_EQ(driver::Beeps(0), 1u);
  EXPECT_EQ(driver::ActiveWindow(), main);
}

TEST_F(Input, AsksForContextMenusByMouseAndKey) {
  std::vector<int64_t> asked;
  const Handle main = CreateTestWindow({.place = {10, 10, 90, 90}},
                                       [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
                                         if (message == WM_CONTEXTMENU) asked.push_back(lparam);
                                         return DefWindowProcW(w, message, wparam, lparam);
                                       });
  // Leaves the cursor to its parent.
  const Handle child = CreateTestWindow({.style = kChild, .parent = main});
  driver::Click(child, {5, 6}, VK_RBUTTON);
  driver::PressKey(VK_APPS);
  driver::Pump();
  ASSERT_EQ(asked.size(), 2u);
  EXPECT_EQ(asked[0], MakeLong(15, 16));
  EXPECT_EQ(LowWord(static_cast<uint64_t>(asked[1])), 65535u);
  EXPECT_EQ(HighWord(static_cast<uint64_t>(asked[1])), 65535u);
}

TEST_F(Input, CursorsFollowTheWindowUnderThePointer) {
  const Handle main = CreateTestWindow({}, [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message != WM_SETCURSOR || AsHandle(wparam) != w) return DefWindowProcW(w, message, wparam, lparam);
    SetCursor(LoadCursorW(nullptr, IDC_WAIT));
    return int64_t{1};
  });
  const Handle child = CreateTestWindow({.style = kChild, .place = {50, 50, 90, 90}, .parent = main});
  driver::MoveMouse(main, {5, 5});
  driver::Pump();
  EXPECT_EQ(driver::CursorShape(), IDC_WAIT);
  driver::MoveMouse(child, {5, 5});
  driver::Pump();
  EXPECT_EQ(driver::CursorShape(), IDC_ARROW);
  EXPECT_EQ(driver::CursorChanges(), 2u);
  EXPECT_EQ(SetCursor(nullptr), LoadCursorW(nullptr, IDC_ARROW));
  EXPECT_EQ(driver::CursorShape(), 0u);
}

TEST_F(Input, ANewCaretIsHiddenUntilItIsShown) {
  const Handle window = CreateTestWindow();
  EXPECT_FALSE(ShowCaret(window));
  EXPECT_TRUE(CreateCaret(window, nullptr, 2, 16));
  EXPECT_FALSE(driver::Caret().is_shown);
  ShowCaret(nullptr);
  SetCaretPos(7, 8);
  EXPECT_TRUE(driver::Caret().is_shown);
  EXPECT_EQ(driver::Caret().place, (Rect{7, 8, 9, 24}));
  DestroyWindow(window);
  EXPECT_EQ(driver::Caret().window, nullptr);
}

// ---- Frames

const auto kFramed = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | WS_MAXIMIZEBOX | WS_THICKFRAME;

TEST_F(Input, TheCloseBoxClosesInOrder) {
  const Handle main = CreateTestWindow({.style = kFramed, .place = {0, 0, 200, 100}});
  CreateTestWindow({.style = kChild, .parent = main});
  driver::Pump();
  driver::NoteMessages(true);
  driver::Click(nullptr, {200 - 4 - 8, 10});
  driver::Pump();
  std::string order;
  for (const auto& message : driver::NotedMessages())
    for (uint32_t wanted : {WM_NCLBUTTONDOWN, WM_SYSCOMMAND, WM_CLOSE, WM_DESTROY, WM_NCDESTROY})
      if (message.message == wanted) order += std::to_string(wanted) + " ";
  EXPECT_EQ(order, "161 274 16 2 2 130 130 ");
  EXPECT_FALSE(IsWindow(main));
}

TEST_F(Input, DraggingTheFrameMovesAndSizes) {
  const Handle window = CreateTestWindow({.style = kFramed, .place = {100, 100, 300, 200}},
                                         [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
                                           if (message == WM_GETMINMAXINFO)
                                             reinterpret_cast<MinMaxInfo*>(lparam)->least_size = {150, 90};
                                           return DefWindowProcW(w, message, wparam, lparam);
                                         });
  driver::Pump();
  const auto drag = [&](Point from, Point to, bool escape = false) {
    driver::MoveMouse(nullptr, from);
    driver::HoldButton();
    driver::MoveMouse(nullptr, to);
    if (escape) driver::PressKey(VK_ESCAPE);
    driver::ReleaseButton();
    driver::Pump();
    Rect place;
    GetWindowRect(window, place);
    return place;
  };
  EXPECT_EQ(drag({150, 110}, {170, 100}), (Rect{120, 90, 320, 190}));
  EXPECT_EQ(drag({319, 189}, {329, 199}), (Rect{120, 90, 330, 200}));
  // The window keeps the least width that the program sets.
  EXPECT_EQ(drag({121, 140}, {900, 140}), (Rect{180, 90, 330, 200}));
  EXPECT_EQ(drag({230, 100}, {0, 0}, true), (Rect{180, 90, 330, 200}));
  driver::DoubleClick(nullptr, {230, 100});
  driver::Pump();
  EXPECT_TRUE(IsZoomed(window));
}

TEST_F(Input, ScrollBarsTellWhatTheUserWants) {
  std::string told;
  const Handle window = CreateTestWindow(
      {.style = WS_POPUP | WS_VISIBLE | WS_VSCROLL, .place = {0, 0, 100, 100}},
      [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
        if (message == WM_VSCROLL) {
          told += std::to_string(LowWord(wparam)) + ":" + std::to_string(HighWord(wparam)) + " ";
        }
        return DefWindowProcW(w, message, wparam, lparam);
      });
  driver::Pump();
  const auto press = [&](int32_t y, int32_t to) {
    told.clear();
    driver::MoveMouse(nullptr, {90, y});
    driver::HoldButton();
    if (to != y) driver::MoveMouse(nullptr, {90, to});
    driver::ReleaseButton();
    driver::Pump();
    return told;
  };
  EXPECT_EQ(press(5, 5), "");  // nothing to scroll
  SetScrollRange(window, SB_VERT, 1, 1000, true);
  EXPECT_EQ(SetScrollPos(window, SB_VERT, 1, true), 1);
  EXPECT_EQ(press(95, 95), "1:0 8:0 ");
  EXPECT_EQ(press(5, 5), "0:0 8:0 ");
  EXPECT_EQ(press(70, 70), "3:0 8:0 ");
  EXPECT_EQ(press(20, 999), "5:1000 4:1000 8:0 ");
  ScrollInfo info;
  GetScrollInfo(window, SB_VERT, info);
  EXPECT_EQ(info.track_position, 1000);
  EXPECT_EQ(info.position, 1);  // moving the thumb for good is up to the program
  ShowScrollBar(window, SB_VERT, false);
  Rect client;
  GetClientRect(window, client);
  EXPECT_EQ(client.right, 100);
}

TEST_F(Input, RefusesToLogOffWhenOneWindowDoes) {
  CreateTestWindow();
  EXPECT_TRUE(driver::LogOff());
  CreateTestWindow({}, [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    return message == WM_QUERYENDSESSION ? 0 : DefWindowProcW(w, message, wparam, lparam);
  });
  EXPECT_FALSE(driver::LogOff());
}

TEST_F(Input, KeysDoNotReachADisabledWindow) {
  const Handle window = CreateTestWindow({.style = kFramed});
  EnableWindow(window, false);
  driver::NoteMessages(true);
  driver::PressKey(VK_F4, {VK_MENU});
  driver::Pump();
  EXPECT_EQ(Noted(), "");
  EXPECT_TRUE(IsWindow(window));
  EXPECT_EQ(GetKeyState(VK_MENU) & 0x8000, 0);
}

TEST_F(Input, ADeadKeyTellsItsAccentBeforeTheLetter) {
  CreateTestWindow();
  driver::NoteMessages(true);
  driver::PressDeadKey(u'^');
  driver::TypeText(u"ê");
  driver::Pump();
  EXPECT_EQ(driver::NotedMessages()[1].wparam, u'^');
  EXPECT_EQ(Noted(), "256 259 257 256 258 257 ");
}

TEST_F(Input, TheRecordOfMessagesKeepsNoKeyOfAPassword) {
  const Handle form = CreateTestWindow();
  SetFocus(CreateWindowExW(0, u"EDIT", u"", kChild | ES_PASSWORD, 0, 0, 90, 20, form, 1, nullptr, nullptr));
  driver::NoteMessages(true);
  driver::TypeText(u"q");
  for (Message message; PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);) IsDialogMessageW(form, message);
  EXPECT_EQ(GetWindowTextLengthW(GetFocus()), 1);
  for (const auto& noted : driver::NotedMessages())
    EXPECT_TRUE(noted.wparam != 'q' && noted.wparam != 'Q') << noted.message;
}

TEST_F(Input, MovingAndSizingAreSystemCommands) {
  bool is_fixed = true;
  const Handle window =
      CreateTestWindow({.style = kFramed, .place = {100, 100, 300, 200}},
                       [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
                         const bool moves = message == WM_SYSCOMMAND && (wparam & 0xFFF0) == SC_MOVE;
                         return moves && is_fixed ? 0 : DefWindowProcW(w, message, wparam, lparam);
                       });
  const auto place = [&] {
    driver::Pump();
    Rect now;
    GetWindowRect(window, now);
    return now;
  };
  driver::MoveMouse(nullptr, {150, 110});
  driver::HoldButton();
  driver::MoveMouse(nullptr, {160, 150});
  driver::ReleaseButton();
  EXPECT_EQ(place(), (Rect{100, 100, 300, 200}));

  // When moved or sized from the system menu, the window follows the mouse up to the next click.
  is_fixed = false;
  PostMessageW(window, WM_SYSCOMMAND, SC_MOVE, 0);
  driver::Click(nullptr, {170, 170});
  EXPECT_EQ(place(), (Rect{110, 120, 310, 220}));
  PostMessageW(window, WM_SYSCOMMAND, SC_SIZE, 0);
  driver::Click(nullptr, {200, 210});
  EXPECT_EQ(place(), (Rect{110, 120, 340, 260}));

  SendMessageW(window, WM_SYSCOMMAND, SC_MOVE, 0);  // nobody is there to click
  EXPECT_TRUE(driver::Complaints().empty());
}

}  // namespace
