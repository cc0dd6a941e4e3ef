#include "siblings/common/module.h"

#include "platform/test_hooks.h"

namespace siblings {

namespace {
const platform::ResetStep reset{[](std::vector<std::string>&) { RecordCalls(nullptr); }};
}  // namespace

void KeepReachable(const void* block) {
  struct Kept {
    const void* block;
    const Kept* next;
  };
  static std::atomic<const Kept*> newest;
  if (auto* kept = new (std::nothrow) Kept{block, nullptr}) kept->next = newest.exchange(kept);
}

uint32_t NewHandleSerial() {
  static std::atomic<uint32_t> last;
  uint32_t serial = ++last;
  return serial ? serial : ++last;
}

std::atomic<std::vector<RecordedCall>*> recorded_calls;

void RecordCalls(std::vector<RecordedCall>* calls) { recorded_calls = calls; }

RecordedCall DescribeCall(const char* name, CallArguments arguments, uint64_t answer) {
  RecordedCall call{name, {}, answer};
  for (const CallArgument& argument : arguments) {
    if (argument.text) {
      call.arguments.emplace_back(std::u16string(argument.text));
    } else {
      call.arguments.emplace_back(argument.number);
    }
  }
  return call;
}

}  // namespace siblings
