// The link to the supervising process. Its window takes the messages, local communication carries the
// packets.
#include "environment/error_places.h"
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/desktop.h"
#include "siblings/local_communication.h"
#include "zqkrnl/wutsupervisor.h"

namespace {

WindowHandle SupervisorWindow() {
  _MasterS* master = MisFindCurMasterP();
  return master ? master->supervisor_window : nullptr;
}

ResultCode ReadAnswer(uint64_t packet, void* answer, uint32_t length) {
  return packet && answer && siblings::CommReadPacket(packet, answer, length) == kSuccess ? kSuccess
                                                                                          : kNotFound;
}

}  // namespace

uint64_t WutCallGodUl(uint32_t request, uint64_t argument) {
  WindowHandle supervisor = SupervisorWindow();
  if (!supervisor) return 0;
  return static_cast<uint64_t>(
      platform::SendMessageW(supervisor, kSupervisorMessage, request, static_cast<int64_t>(argument)));
}

void WutNotifyGodV(uint32_t request) {
  WindowHandle supervisor = SupervisorWindow();
  if (!supervisor) return;
  uint64_t channel = siblings::CommChannelId(WutGetLocalCommHndH());
  platform::PostMessageW(supervisor, kSupervisorMessage, request, static_cast<int64_t>(channel));
}

ResultCode WutInitLocalCommF() {
  WindowServiceState* state = window_service_states.Current();
  if (state && !state->channel) state->channel = siblings::CommOpenChannel(MainWindow());
  return state && state->channel ? kSuccess : kOutOfMemory;
}

void* WutGetLocalCommHndH() {
  WindowServiceState* state = window_service_states.Current();
  return state ? state->channel : nullptr;
}

uint64_t WutSendPacketToGodUl(uint32_t request, uint32_t flags, const void* data, uint32_t length) {
  WindowHandle supervisor = SupervisorWindow();
  if (!supervisor) return 0;
  uint64_t reply = 0;
  Expect(siblings::CommSendPacket(WutGetLocalCommHndH(), flags, MainWindow(), supervisor, request, data,
                                  length, &reply),
         Place(WutError::kPacketNotSent));
  return reply;
}

ResultCode WutXchgPacketWithGodF(uint32_t request, const void* data, uint32_t length, void* answer,
                                 uint32_t answer_length) {
  return ReadAnswer(WutSendPacketToGodUl(request, 0, data, length), answer, answer_length);
}

ResultCode WutReceivePacketFromGodF(uint32_t request, uint64_t argument, void* answer,
                                    uint32_t answer_length) {
  return ReadAnswer(WutCallGodUl(request, argument), answer, answer_length);
}

int64_t WutSendInterProcessMessageL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return platform::SendMessageW(window, message, wparam, lparam);
}

int64_t WutPostInterProcessMessageL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return platform::PostMessageW(window, message, wparam, lparam);
}

void WutNullSendMessageSinkV() {}
