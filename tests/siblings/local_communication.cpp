#include "siblings/local_communication.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "platform/threads.h"
#include "tests/siblings/scripted_supervisor.h"
#include "tests/support/reset_all.h"
#include "tests/support/window.h"
#include "zqkrnl/wutsupervisor.h"

namespace siblings {
namespace {

uint64_t Request(WindowHandle supervisor, uint32_t code, int64_t argument) {
  return static_cast<uint64_t>(platform::SendMessageW(supervisor, kSupervisorMessage, code, argument));
}

class LocalCommunication : public testing::Test {
 protected:
  ~LocalCommunication() override { EXPECT_EQ(platform::ResetAll(), std::vector<std::string>()); }
};

std::vector<uint8_t> Bytes(std::string_view text) { return {text.begin(), text.end()}; }

std::string Read(uint64_t packet_or_channel, uint32_t length, ResultCode expected = kSuccess) {
  std::string buffer(length, 'x');
  EXPECT_EQ(CommReadPacket(packet_or_channel, buffer.data(), length), expected);
  return buffer;
}

TEST_F(LocalCommunication, WithoutASupervisorAChannelOpensAndRequestsHaveNoReply) {
  CommHandle channel = CommOpenChannel(nullptr);
  ASSERT_NE(channel, nullptr);
  const WindowHandle dead = ScriptedSupervisor().window();
  uint64_t reply = 77;
  EXPECT_EQ(CommSendPacket(channel, 0, nullptr, dead, 10, "a", 1, &reply), kSuccess);
  EXPECT_EQ(reply, 77u);
  EXPECT_EQ(Request(dead, 29, 0), 0u);
  EXPECT_EQ(CommCloseChannel(channel), kSuccess);
  EXPECT_EQ(CommCloseChannel(channel), kBadHandle);
  EXPECT_EQ(CommSendPacket(channel, 0, nullptr, dead, 10, "a", 1, &reply), kBadHandle);
}

TEST_F(LocalCommunication, TheSupervisorSeesRequestsInOrderAndAnswersByValueOrPacket) {
  ScriptedSupervisor supervisor;
  supervisor.answers[37] = 2;
  supervisor.packets[13] = Bytes("answer");
  CommHandle channel = CommOpenChannel(nullptr);
  uint64_t reply = 0;
  EXPECT_EQ(Request(supervisor.window(), 37, 5), 2u);
  EXPECT_EQ(CommSendPacket(channel, 0, nullptr, supervisor.window(), 13, "abc", 3, &reply), kSuccess);
  EXPECT_EQ(Read(reply, 6), "answer");
  Read(reply, 6, kNotFound);  // the packet is gone after the first read
  EXPECT_EQ(CommSendPacket(channel, 0, nullptr, supervisor.window(), 10, "", 0, nullptr), kSuccess);
  EXPECT_EQ(supervisor.requests, (std::vector<ScriptedSupervisor::Request>{
                                     {'M', 37, 5, {}}, {'P', 13, 0, Bytes("abc")}, {'P', 10, 0, {}}}));
  CommCloseChannel(channel);
}

TEST_F(LocalCommunication, AnInstanceOnAnotherThreadIsAnsweredAndToldOfPackets) {
  using namespace platform;
  class Teller : public Supervisor {
    uint64_t OnMessage(uint32_t, uint64_t argument) override {
      main_window_ = AsHandle(argument);
      return 1;
    }
    uint64_t OnPacket(uint32_t, std::span<const uint8_t> data) override {
      CommTellOfPacket(main_window_, CommPreparePacket(data));
      PostQuitMessage(0);
      return GetCurrentThreadId();
    }
    WindowHandle main_window_ = nullptr;
  } supervisor;
  uint64_t reply = 0;
  std::thread instance([&] {
    const WindowHandle main_window = CreateTestWindow();
    CommHandle channel = CommOpenChannel(main_window);
    EXPECT_EQ(Request(supervisor.window(), 29, static_cast<int64_t>(AsNumber(main_window))), 1u);
    CommSendPacket(channel, 0, main_window, supervisor.window(), 10, "abc", 3, &reply);
    Message told;
    EXPECT_TRUE(GetMessageW(told, main_window, 1049, 1049));
    EXPECT_EQ(told.wparam, 200u);
    EXPECT_EQ(Read(static_cast<uint64_t>(told.lparam), 3), "abc");
    CommCloseChannel(channel);
  });
  for (Message message; GetMessageW(message, nullptr, 0, 0);) DispatchMessageW(message);
  instance.join();
  EXPECT_EQ(reply, GetCurrentThreadId());
}

TEST_F(LocalCommunication, PacketsWaitInTheirChannelInOrderAndAreAnsweredThroughIt) {
  CommHandle channel = CommOpenChannel(nullptr), other = CommOpenChannel(nullptr);
  uint64_t id = CommChannelId(channel);
  EXPECT_TRUE(CommQueuePacket(id, Bytes("first")));
  EXPECT_TRUE(CommQueuePacket(id, Bytes("second")));
  Read(CommChannelId(other), 1, kNotFound);
  EXPECT_EQ(Read(id, 5), "first");
  EXPECT_EQ(CommAnswerPacket(channel, id, "done", 4), kSuccess);
  CommAnswer answer;
  ASSERT_TRUE(CommTakeAnswer(id, answer));
  EXPECT_EQ(answer.request, id);
  EXPECT_EQ(answer.data, Bytes("done"));
  EXPECT_FALSE(CommTakeAnswer(id, answer));
  CommCloseChannel(channel);
  Read(id, 6, kNotFound);
  EXPECT_FALSE(CommQueuePacket(id, Bytes("late")));
  EXPECT_EQ(CommAnswerPacket(channel, id, "done", 4), kBadHandle);
  CommCloseChannel(other);
}

TEST_F(LocalCommunication, AShortPacketIsAFailureAndLeavesZeros) {
  EXPECT_EQ(Read(CommPreparePacket(Bytes("abc")), 4, kTruncated), std::string(4, '\0'));
  EXPECT_EQ(Read(CommPreparePacket(Bytes("abc")), 2), "ab");
  for (uint64_t handle : {uint64_t{0}, uint64_t{12345}, ~uint64_t{0}})
    EXPECT_EQ(Read(handle, 2, kNotFound), std::string(2, '\0'));
}

TEST_F(LocalCommunication, PacketsHoldAtMost8192Bytes) {
  std::vector<uint8_t> most(8192, 7), more(8193);
  CommHandle channel = CommOpenChannel(nullptr);
  EXPECT_EQ(Read(CommPreparePacket(most), 8192), std::string(8192, 7));
  EXPECT_EQ(CommPreparePacket(more), 0u);
  EXPECT_FALSE(CommQueuePacket(CommChannelId(channel), more));
  EXPECT_EQ(CommSendPacket(channel, 0, nullptr, nullptr, 10, more.data(), 8193, nullptr), kBadParameter);
  CommCloseChannel(channel);
}

TEST(LocalCommunicationReset, NamesWhatWasLeftOpen) {
  CommOpenChannel(nullptr);
  CommPreparePacket(Bytes("x"));
  EXPECT_EQ(platform::ResetAll(), (std::vector<std::string>{"channel", "packet"}));
}

}  // namespace
}  // namespace siblings
