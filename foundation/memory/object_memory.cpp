// Memory for the objects of the sibling modules.
#include <atomic>
#include <new>

#include "foundation/errors/internal_error.h"
#include "platform/reserve.h"
#include "zqkrnl/mem.h"

namespace {

// The mode applies to the whole process, and atomic access lets one thread change it while others
// allocate.
std::atomic<uint32_t> new_handler_mode{kNewHandlerCall};

void CallNewHandler() {
  if (std::new_handler handler = platform::NewHandlerOfHost()) handler();
}

}  // namespace

// Zero bytes are asked for as one. After a failure the mode decides what happens. The allocation
// is not tried again when the handler returns, so callers must expect null unless the mode is
// kNewHandlerThrow.
void* ZqMemNewP(uint32_t size) {
  if (void* object = MemAllocNewP(size ? size : 1)) return object;
  switch (new_handler_mode) {
    case kNewHandlerCall:
      CallNewHandler();
      break;
    case kNewHandlerReport:
      ReportAndBreak(kOutOfMemory, Place(Module::ZqMemory, 1));
      break;
    case kNewHandlerThrow:
      throw std::bad_alloc();
  }
  return nullptr;
}

void ZqMemDeleteV(void* object) {
  if (object) Expect(MemFreeF(object), Place(Module::ZqMemory, 2));
}

uint32_t ZqMemQueryNewHandlerV() { return new_handler_mode; }

// Returns the mode that was replaced, so a caller can put it back.
uint32_t ZqMemSetNewHandlerV(uint32_t mode) { return new_handler_mode.exchange(mode); }
