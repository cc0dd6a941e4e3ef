// The link to the supervising process, whose window the host hands in when it starts a data instance. Small
// requests travel as a window message, larger ones as packets. Without a supervisor nothing is sent.
#pragma once

#include "zqkrnl/base.h"

inline constexpr uint32_t kSupervisorMessage = 0x468;  // wParam: the request; lParam: its argument

enum _GodRequestE : uint32_t {
  kRequestProgramInformation = 10,  // packet: a text
  kRequestChainText1 = 13,          // packets: texts at the close or the chaining of a program
  kRequestChainText2 = 14,
  kRequestProgramId = 15,  // at the end of the data instance, after the exit code
  kRequestChainFrom = 17,  // the program id
  kRequestLoginUser = 21,  // packets: texts with their terminator
  kRequestLoginCompanyCode = 23,
  kRequestLoginCompanyName = 25,
  kRequestEnvironment = 29,  // the main window, else the process id; answered by a packet with the block
  kRequestLanguage = 30,     // the new language
  kRequestStartValue = 33,   // the program keeps the answer
  kRequestChainTo = 34,      // identifies a program
  kRequestMainWindow = 37,
  kRequestExitCode = 58,
};

// Sends a request and waits for the supervisor. Returns its answer, or 0 without one.
ZQ_API uint64_t WutCallGodUl(uint32_t request, uint64_t argument);
// Sends a request and doesn't wait. The argument is the id of the channel, 0 before one is open.
ZQ_API void WutNotifyGodV(uint32_t request);

// Opens the channel for packets, which the end of the data instance closes. Returns kOutOfMemory when there
// is none to be had.
ZQ_API ResultCode WutInitLocalCommF();
ZQ_API void* WutGetLocalCommHndH();  // null until it is open

// Sends a packet. Returns the supervisor's reply, 0 for none. Lengths count bytes.
ZQ_API uint64_t WutSendPacketToGodUl(uint32_t request, uint32_t flags, const void* data, uint32_t length);
// Both fill the buffer with the packet that answers a packet or a message; kNotFound when there is none.
ZQ_API ResultCode WutXchgPacketWithGodF(uint32_t request, const void* data, uint32_t length, void* answer,
                                        uint32_t answer_length);
ZQ_API ResultCode WutReceivePacketFromGodF(uint32_t request, uint64_t argument, void* answer,
                                           uint32_t answer_length);

// These send and post plain window messages. Posting returns 0 when it fails.
ZQ_API int64_t WutSendInterProcessMessageL(WindowHandle window, uint32_t message, uint64_t wparam,
                                           int64_t lparam);
ZQ_API int64_t WutPostInterProcessMessageL(WindowHandle window, uint32_t message, uint64_t wparam,
                                           int64_t lparam);
ZQ_API void WutNullSendMessageSinkV();  // does nothing
