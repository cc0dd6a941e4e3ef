#include "siblings/local_communication.h"

#include <cstring>
#include <deque>
#include <mutex>

#include "platform/desktop/windows/window.h"
#include "platform/handles.h"
#include "zqkrnl/wutsupervisor.h"

namespace siblings {
namespace {

using Bytes = std::vector<uint8_t>;

struct Packet final : platform::Object {
  explicit Packet(std::span<const uint8_t> bytes) : data(bytes.begin(), bytes.end()) {}
  const char* Kind() const override { return "packet"; }
  Bytes data;
};

struct Channel final : platform::Object {
  const char* Kind() const override { return "channel"; }
  std::mutex lock;
  std::deque<Bytes> waiting;
  std::deque<CommAnswer> answers;
};

class SupervisorWindow final : public platform::Control {
 public:
  using Control::Control;
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message != kSupervisorMessage) return platform::DefWindowProcW(window_, message, wparam, lparam);
    return static_cast<int64_t>(
        supervisor->OnMessage(static_cast<uint32_t>(wparam), static_cast<uint64_t>(lparam)));
  }
  Supervisor* supervisor = nullptr;
};

const platform::StandardClass supervisor_class{u"ZQSUPERVISOR", platform::ControlProcedure<SupervisorWindow>,
                                               0};

uint64_t ValueOf(platform::Handle handle) { return reinterpret_cast<uint64_t>(handle); }
platform::Handle HandleOf(uint64_t value) { return reinterpret_cast<platform::Handle>(value); }

// Takes the packet that a handle stands for.
bool TakePacket(uint64_t packet_or_channel, Bytes& data) {
  platform::Handle handle = HandleOf(packet_or_channel);
  auto object = platform::FindObject(handle);
  if (auto packet = std::dynamic_pointer_cast<Packet>(object)) {
    if (!platform::RemoveHandle(handle)) return false;  // another thread has just read it
    data = std::move(packet->data);
    return true;
  }
  auto channel = std::dynamic_pointer_cast<Channel>(object);
  if (!channel) return false;
  std::lock_guard guard(channel->lock);
  if (channel->waiting.empty()) return false;
  data = std::move(channel->waiting.front());
  channel->waiting.pop_front();
  return true;
}

}  // namespace

CommHandle CommOpenChannel(WindowHandle) { return platform::AddHandle(std::make_shared<Channel>()); }

ResultCode CommCloseChannel(CommHandle channel) {
  if (!platform::FindObject<Channel>(channel)) return kBadHandle;
  return platform::CloseHandle(channel) ? kSuccess : kBadHandle;
}

uint64_t CommChannelId(CommHandle channel) {
  return platform::FindObject<Channel>(channel) ? ValueOf(channel) : 0;
}

ResultCode CommSendPacket(CommHandle channel, uint32_t, WindowHandle, WindowHandle receiver, uint32_t code,
                          const void* data, uint32_t length, uint64_t* reply) {
  if (!platform::FindObject<Channel>(channel)) return kBadHandle;
  if (length > kCommMostBytes) return kBadParameter;
  const auto answer = static_cast<uint64_t>(platform::RunOnThreadOf(receiver, [=] {
    const SupervisorWindow* window = platform::FindControl<SupervisorWindow>(receiver);
    return window ? window->supervisor->OnPacket(code, {static_cast<const uint8_t*>(data), length}) : 0;
  }));
  if (answer && reply) *reply = answer;
  return kSuccess;
}

ResultCode CommReadPacket(uint64_t packet_or_channel, void* buffer, uint32_t length) {
  memset(buffer, 0, length);
  Bytes data;
  if (!TakePacket(packet_or_channel, data)) return kNotFound;
  if (data.size() < length) return kTruncated;
  memcpy(buffer, data.data(), length);
  return kSuccess;
}

ResultCode CommAnswerPacket(CommHandle handle, uint64_t request, const void* data, uint32_t length) {
  auto channel = platform::FindObject<Channel>(handle);
  if (!channel) return kBadHandle;
  if (length > kCommMostBytes) return kBadParameter;
  auto bytes = static_cast<const uint8_t*>(data);
  std::lock_guard guard(channel->lock);
  channel->answers.push_back({request, {bytes, bytes + length}});
  return kSuccess;
}

}  // namespace siblings

// ---- The supervisor's side

using namespace siblings;

Supervisor::Supervisor()
    : window_(platform::CreateWindowExW(0, supervisor_class.name, u"", 0, 0, 0, 0, 0, nullptr, 0, nullptr,
                                        nullptr)) {
  if (auto* window = platform::FindControl<SupervisorWindow>(window_)) window->supervisor = this;
}

Supervisor::~Supervisor() { platform::DestroyWindow(window_); }

bool CommTellOfPacket(WindowHandle main_window, uint64_t packet_or_channel) {
  return platform::PostMessageW(main_window, kCommMessage, kCommPacketWaits,
                                static_cast<int64_t>(packet_or_channel));
}

uint64_t CommPreparePacket(std::span<const uint8_t> data) {
  return data.size() <= kCommMostBytes ? ValueOf(platform::AddHandle(std::make_shared<Packet>(data))) : 0;
}

bool CommQueuePacket(uint64_t channel_id, std::span<const uint8_t> data) {
  auto channel = platform::FindObject<Channel>(HandleOf(channel_id));
  if (!channel || data.size() > kCommMostBytes) return false;
  std::lock_guard guard(channel->lock);
  channel->waiting.emplace_back(data.begin(), data.end());
  return true;
}

bool CommTakeAnswer(uint64_t channel_id, CommAnswer& answer) {
  auto channel = platform::FindObject<Channel>(HandleOf(channel_id));
  if (!channel) return false;
  std::lock_guard guard(channel->lock);
  if (channel->answers.empty()) return false;
  answer = std::move(channel->answers.front());
  channel->answers.pop_front();
  return true;
}
