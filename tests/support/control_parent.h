// A parent window for controls, with fixed metrics (8 x 16 for a character). It notes the notifications that
// they send.
#pragma once

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

class ControlParent : public testing::Test {
 protected:
  static constexpr int32_t kId = 7;
  using Texts = std::vector<std::u16string>;
  using Numbers = std::vector<int32_t>;

  ControlParent() {
    platform::UseFixedMetrics(true);
    platform::SetClock({}, 0);
    MakeParent();
  }
  ~ControlParent() override {
    EXPECT_EQ(platform::driver::Complaints(), std::vector<std::string>{});
    EndWindowTest();
  }

  void MakeParent(uint32_t style = platform::WS_POPUP | WS_VISIBLE) {
    parent = CreateTestWindow({.style = style, .place = {0, 0, 400, 300}},
                              [this](platform::Handle window, uint32_t message, uint64_t wparam,
                                     int64_t lparam) { return Receive(window, message, wparam, lparam); });
  }

  platform::Handle Add(const char16_t* window_class, uint32_t style, platform::Rect place, int32_t id = kId) {
    using namespace platform;
    return CreateWindowExW(0, window_class, u"", WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                           place.Width(), place.Height(), parent, id, nullptr, nullptr);
  }

  static int64_t Send(platform::Handle window, uint32_t message, int64_t wparam = 0, int64_t lparam = 0) {
    return platform::SendMessageW(window, message, static_cast<uint64_t>(wparam), lparam);
  }
  template <class T>
  static int64_t Send(platform::Handle window, uint32_t message, int64_t wparam, T* lparam) {
    return Send(window, message, wparam, reinterpret_cast<int64_t>(lparam));
  }

  static std::u16string TextOf(platform::Handle window) {
    char16_t text[200];
    platform::GetWindowTextW(window, text, 200);
    return text;
  }

  // Dispatches all waiting messages and returns the notifications since the last call.
  Numbers Told() {
    platform::driver::Pump();
    return std::exchange(told, {});
  }

  // Returns the texts that a window draws when it is painted anew, each with its left edge.
  static std::vector<std::pair<std::u16string, int32_t>> DrawnTexts(platform::Handle window) {
    using namespace platform;
    driver::Pump();
    RecordDrawing(true);
    RedrawWindow(window, nullptr, nullptr, RDW_INVALIDATE | RDW_UPDATENOW);
    std::vector<std::pair<std::u16string, int32_t>> texts;
    for (const DrawingCall& call : DrawingCalls(window))
      if (call.kind == DrawingCall::kText) texts.emplace_back(call.text, call.place.left);
    return texts;
  }

  // Runs a session again and again, each time destroying the parent inside another of the messages that reach
  // it, and then only the control. The sanitizers do most of the checking.
  void DestroyInsideEveryMessage(const std::function<void()>& session) {
    for (const bool whole : {true, false}) {
      for (int32_t fatal = 0, seen = 1; fatal < seen; ++fatal) {
        platform::DestroyWindow(parent);
        MakeParent();
        seen = 0;
        on_message = [&](uint32_t, uint64_t, int64_t) -> int64_t {
          if (seen++ == fatal) platform::DestroyWindow(whole ? parent : platform::GetDlgItem(parent, kId));
          return 0;
        };
        session();
        platform::driver::Pump();
        on_message = nullptr;
        platform::DestroyWindow(parent);
        ASSERT_EQ(platform::driver::PrintTree(), "") << fatal;
        ASSERT_EQ(platform::driver::CaptureWindow(), nullptr) << fatal;
      }
    }
  }

  platform::Handle parent = nullptr;
  Numbers told;
  // Gets every message of the parent first. If it returns something other than 0, the parent returns that.
  std::function<int64_t(uint32_t message, uint64_t wparam, int64_t lparam)> on_message;

 private:
  int64_t Receive(platform::Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    using namespace platform;
    if (message == WM_COMMAND && LowWord(wparam) == kId)
      told.push_back(static_cast<int32_t>(HighWord(wparam)));
    if (const int64_t answer = on_message ? on_message(message, wparam, lparam) : 0) return answer;
    return DefWindowProcW(window, message, wparam, lparam);
  }
};
