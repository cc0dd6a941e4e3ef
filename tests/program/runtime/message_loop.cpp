#include <gmock/gmock.h>

#include <thread>

#include "platform/desktop/desktop.h"
#include "tests/support/instance.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/wutwindow.h"

namespace {

using namespace platform;
using testing::ElementsAre;

constexpr uint32_t kOwnMessage = 3000;
std::vector<int64_t> seen;

class MessageLoop : public WithInstance {
 protected:
  MessageLoop() { PrgSetGlobWndV(main_); }
  static Handle NewWindow(uint32_t style, Handle parent) {
    return CreateWindowExW(0, u"STATIC", u"", style, 0, 0, 50, 50, parent, 0, nullptr, nullptr);
  }
  static int32_t Take(WindowHandle, _MessageS* message) {
    if (message->message == kOwnMessage) seen.push_back(message->lparam);
    return message->message == kOwnMessage;
  }
  Handle main_ = NewWindow(0, nullptr);
};

TEST_F(MessageLoop, OffersMessagesToRegisteredAncestorsUpToAPopUpThatDoesNotFloat) {
  ASSERT_EQ(PrgMsgLoopRegisterUserF(main_, Take, false, nullptr), kSuccess);
  EXPECT_EQ(PrgMsgLoopRegisterUserF(main_, Take, false, nullptr), kAlreadyExists);
  EXPECT_EQ(PrgMsgLoopRegisterUserF(nullptr, Take, false, nullptr), kBadParameter);
  Handle floating = NewWindow(WS_POPUP, main_);
  SetPropW(floating, u"PROP_ZQFLOAT", reinterpret_cast<Handle>(1));
  int64_t number = 0;
  for (Handle window : {NewWindow(WS_CHILD, main_), NewWindow(WS_POPUP, main_), floating})
    PostMessageW(window, kOwnMessage, 0, ++number);
  EXPECT_TRUE(PrgMsgLoopB(0, 0));
  EXPECT_THAT(seen, ElementsAre(1, 3));

  PostMessageW(main_, kOwnMessage, 0, 4);
  std::thread([] { EXPECT_TRUE(PrgMsgLoopB(1, 0)); }).join();
  EXPECT_EQ(PrgMsgLoopUnregisterUserF(main_), kSuccess);
  EXPECT_TRUE(PrgMsgLoopB(0, 0));
  EXPECT_THAT(seen, ElementsAre(1, 3));
}

int32_t IdleOnce(int32_t count) {
  seen.push_back(100 + count);
  return PrgMsgLoopUnregisterIdleF(IdleOnce) == kSuccess;
}

TEST_F(MessageLoop, RunsIdleFunctionsUntilTheyRestAndNeverForgetsTheQuit) {
  PrgMsgLoopRegisterIdleF([](int32_t count) -> int32_t {
    seen.push_back(count);
    if (count == 2) PostQuitMessage(0);
    return count < 2;
  });
  PrgMsgLoopRegisterIdleF(IdleOnce);
  EXPECT_FALSE(PrgMsgLoopB(1, 0));
  EXPECT_THAT(seen, ElementsAre(100, 0, 1, 2));
  EXPECT_FALSE(PrgMsgLoopB(1, 0)) << "and does not wait for a second one";
}

}  // namespace
