// Local communication between a data instance and its supervisor: the data instance's side. The other one is
// in zqkrnl/supervisor.h.
//
// Both live in one process for now. What passes here is what a transport between processes would carry; it
// would have to check that its peer runs under the same user.
#pragma once

#include "platform/base.h"
#include "zqkrnl/supervisor.h"

namespace siblings {

using CommHandle = platform::Handle;

using ::CommAnswer, ::CommPreparePacket, ::CommQueuePacket, ::CommTakeAnswer, ::CommTellOfPacket,
    ::kCommMessage, ::kCommMostBytes, ::kCommPacketWaits, ::Supervisor;

// Opens a channel, also without a supervisor and without a main window.
CommHandle CommOpenChannel(WindowHandle window);
ResultCode CommCloseChannel(CommHandle channel);  // waiting packets are dropped
uint64_t CommChannelId(CommHandle channel);       // by which the supervisor finds it

// Sends a packet and waits for the receiver's reply. `reply` stays as it was when there is none, or no
// receiver.
ResultCode CommSendPacket(CommHandle channel, uint32_t flags, WindowHandle sender, WindowHandle receiver,
                          uint32_t code, const void* data, uint32_t length, uint64_t* reply);
// Takes a packet by its handle, or the oldest that waits in a channel. A packet shorter than the buffer is a
// failure and leaves the buffer zeroed.
ResultCode CommReadPacket(uint64_t packet_or_channel, void* buffer, uint32_t length);
// `request` is the handle by which the packet was read.
ResultCode CommAnswerPacket(CommHandle channel, uint64_t request, const void* data, uint32_t length);

}  // namespace siblings
