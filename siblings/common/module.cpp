#include "siblings/common/module.h"

namespace siblings {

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

}  // namespace siblings
