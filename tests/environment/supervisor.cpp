/*
 * Plays both ends of the talk between a program instance and its supervisor inside one process.
 * The fixture is itself the supervisor: calls on the instance side, such as MisInitTaskH and
 * WutXchgPacketWithGodF, come back into OnMessage and OnPacket, which answer from block_ or echo
 * the data. A test must arrange block_ before MisInitTaskH fetches it, and call WutInitLocalCommF
 * before packets can pass. The last test runs the same calls with no supervisor.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "platform/process.h"
#include "platform/test_hooks.h"
#include "siblings/local_communication.h"
#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Pair;

class Supervised : public testing::Test, protected siblings::Supervisor {
 protected:
  Supervised() { block_.language = 1; }
  // Cleaning up in the destructor body matters: requests sent meanwhile still reach this class's
  // OnMessage and a live messages_.
  ~Supervised() override {
    MisCleanUpTaskV(0);
    EndWindowTest();
  }

  uint64_t OnMessage(uint32_t request, uint64_t argument) override {
    messages_.emplace_back(request, argument);
    // A return of 0 stands for no answer. block_size_ must not exceed sizeof block_, because the
    // packet is taken straight from that object.
    if (request != kRequestEnvironment || block_size_ == 0) return 0;
    return siblings::CommPreparePacket({reinterpret_cast<uint8_t*>(&block_), block_size_});
  }
  // Returns a packet with the same bytes.
  uint64_t OnPacket(uint32_t request, std::span<const uint8_t> data) override {
    return request == kRequestLoginUser ? siblings::CommPreparePacket(data) : 0;
  }
  auto TakeMessages() { return std::exchange(messages_, {}); }

  _EnvBlockS block_ = {};
  size_t block_size_ = sizeof block_;
  std::vector<std::pair<uint32_t, uint64_t>> messages_;
};

TEST_F(Supervised, InstancesGetTheirBlockAndTellWhatChanges) {
  // The fill leaves no terminating zero in the field, yet the name must end after 16 characters.
  std::ranges::fill(block_.station, u'x');
  MisInitTaskH(window(), u"ignored.ini", nullptr);
  EXPECT_THAT(TakeMessages(), ElementsAre(Pair(29, platform::GetCurrentProcessId())));
  EXPECT_EQ(EnvGetCurLangU(), 1u);
  EXPECT_EQ(EnvGetConsoleNamePsz(), std::u16string(16, u'x'));

  // The block already gave language 1, so this call sends nothing, while 3 sends (30, 3). The
  // resync fetches block_ again, where the language is still 1, and so undoes the 3.
  EnvSetCurLangV(1);
  EnvSetCurLangV(3);
  // With a main window set, request 29 carries that window instead of the process id.
  WindowHandle main_window = MisFindCurMasterP()->main_window = CreateTestWindow();
  EXPECT_EQ(EnvResyncPrgEnvBlockF(), kSuccess);
  EXPECT_EQ(EnvGetCurLangU(), 1u);
  MisCleanUpTaskV(0);
  EXPECT_THAT(TakeMessages(), ElementsAre(Pair(30, 3), Pair(29, platform::AsNumber(main_window)),
                                          Pair(58, ~uint64_t{0}), Pair(15, 0)));
}

TEST_F(Supervised, AStartWithoutAWholeBlockEndsTheProcess) {
  struct Ended {};
  // Throwing takes control out of MisInitTaskH and back to the test.
  platform::SetTerminateHook([](int32_t) { throw Ended{}; });
  ShownBoxes boxes;
  // Size 0 makes OnMessage answer 0, while 8191 yields a packet that is too short.
  for (size_t size : {0, 8191}) {
    block_size_ = size;
    EXPECT_THROW(MisInitTaskH(window(), nullptr, nullptr), Ended);
    EXPECT_FALSE(MisIsInstInitializedB());
  }
  EXPECT_THAT(boxes.TakeTexts(), IsEmpty());
}

TEST_F(Supervised, PacketsTravelThroughTheChannelUntilTheEnd) {
  MisInitTaskH(window(), nullptr, nullptr);
  ShownBoxes boxes;
  EXPECT_EQ(WutSendPacketToGodUl(kRequestLoginUser, 0, "ANNA", 5), 0u);
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("WNDUTIL")));

  ASSERT_EQ(WutInitLocalCommF(), kSuccess);
  char answer[5] = {};
  EXPECT_EQ(WutXchgPacketWithGodF(kRequestLoginUser, "ANNA", 5, answer, 5), kSuccess);
  EXPECT_STREQ(answer, "ANNA");
  EXPECT_EQ(WutXchgPacketWithGodF(kRequestChainText1, "ANNA", 5, answer, 5), kNotFound);
  void* channel = WutGetLocalCommHndH();
  MisCleanUpTaskV(0);
  EXPECT_EQ(siblings::CommChannelId(channel), 0u);
}

TEST_F(Supervised, NoticesDoNotWait) {
  MisInitTaskH(window(), nullptr, nullptr);
  TakeMessages();
  // The first notice is sent before the channel exists and so carries 0; the second carries the
  // channel's id. Neither arrives until messages are pumped.
  WutNotifyGodV(1);
  WutInitLocalCommF();
  WutNotifyGodV(2);
  EXPECT_THAT(messages_, IsEmpty());
  platform::driver::Pump();
  EXPECT_THAT(messages_, ElementsAre(Pair(1, 0), Pair(2, siblings::CommChannelId(WutGetLocalCommHndH()))));
}

TEST(Unsupervised, InstancesSendNothing) {
  DataInstance instance;
  ShownBoxes boxes;
  char answer[] = "kept";
  EXPECT_EQ(WutCallGodUl(kRequestLanguage, 1), 0u);
  EXPECT_EQ(WutSendPacketToGodUl(kRequestLoginUser, 0, "A", 2), 0u);
  EXPECT_EQ(WutXchgPacketWithGodF(kRequestLoginUser, "A", 2, answer, 4), kNotFound);
  EXPECT_EQ(WutReceivePacketFromGodF(kRequestEnvironment, 0, answer, 4), kNotFound);
  EXPECT_STREQ(answer, "kept");
  EXPECT_THAT(boxes.Take(), IsEmpty());
}

}  // namespace
