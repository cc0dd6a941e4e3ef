// Local communication: packets between a data instance and the supervising process.
//
//   instance -> supervisor   a request packet, sent and answered in one call. The answer is a value, or the
//                            handle of a packet to read.
//   supervisor -> instance   packets that wait in the instance's channel. A message tells the host of them.
//                            Each is read, and answered through the channel.
//
// Both live in one process for now. What passes here is what a transport between processes would carry; it
// would have to check that its peer runs under the same user.
#pragma once

#include <span>
#include <vector>

#include "platform/base.h"
#include "zqkrnl/base.h"

namespace siblings {

using CommHandle = platform::Handle;

// The message that the host forwards to the kernel: wParam kCommPacketWaits, lParam the id of the channel or
// the handle of the packet.
inline constexpr uint32_t kCommMessage = 1049;
inline constexpr uint64_t kCommPacketWaits = 200;
inline constexpr uint32_t kCommMostBytes = 8192;

// ---- The data instance's side

// A channel also without a supervisor and without a main window.
CommHandle CommOpenChannel(WindowHandle window);
ResultCode CommCloseChannel(CommHandle channel);  // waiting packets are dropped
uint64_t CommChannelId(CommHandle channel);       // by which the supervisor finds it

// Waits for the receiver. `reply` stays as it was when there is none, or no receiver.
ResultCode CommSendPacket(CommHandle channel, uint32_t flags, WindowHandle sender, WindowHandle receiver,
                          uint32_t code, const void* data, uint32_t length, uint64_t* reply);
// A packet by its handle, or the oldest that waits in a channel; it is then gone. A packet shorter than the
// buffer is a failure and leaves the buffer zeroed.
ResultCode CommReadPacket(uint64_t packet_or_channel, void* buffer, uint32_t length);
// `request` is what the packet was read by.
ResultCode CommAnswerPacket(CommHandle channel, uint64_t request, const void* data, uint32_t length);

// ---- The supervisor's side

// Has a hidden window, by which data instances know it. They are answered on the thread that made it,
// whenever that takes messages; on that thread it must end, too.
class Supervisor {
 public:
  Supervisor();
  Supervisor(const Supervisor&) = delete;
  virtual ~Supervisor();
  WindowHandle window() const { return window_; }

  // kSupervisorMessage: a request code with an argument.
  virtual uint64_t OnMessage(uint32_t code, uint64_t argument) = 0;
  // A packet; the answer is the reply, 0 for none.
  virtual uint64_t OnPacket(uint32_t code, std::span<const uint8_t> data) = 0;

 private:
  const WindowHandle window_;
};

// A packet that can be read once by its handle; 0 when it is too long.
uint64_t CommPreparePacket(std::span<const uint8_t> data);
// Puts a packet into a channel.
bool CommQueuePacket(uint64_t channel, std::span<const uint8_t> data);
// Posts kCommMessage to the main window of a host.
bool CommTellOfPacket(WindowHandle main_window, uint64_t packet_or_channel);
// The oldest answer that was given through a channel.
struct CommAnswer {
  uint64_t request;
  std::vector<uint8_t> data;
};
bool CommTakeAnswer(uint64_t channel, CommAnswer& answer);

}  // namespace siblings
