// The standard library calls its new handler when an allocation has failed, and then tries again.
#include "platform/reserve.h"

#include <atomic>
#include <cstdlib>

namespace platform {

namespace {

constexpr size_t kReserveSize = 4 << 20;  // never written to: it costs only addresses

std::atomic<void*> reserve{nullptr};
std::new_handler handler_before = nullptr;

void UseReserve() {
  if (void* block = reserve.exchange(nullptr)) return std::free(block);
  KeepMemoryReserve();  // a request for more than the whole reserve has used it up in vain
  if (!handler_before) throw std::bad_alloc();
  handler_before();
}

}  // namespace

bool KeepMemoryReserve() {
  static const bool is_made = (handler_before = std::set_new_handler(UseReserve), true);
  if (is_made && reserve.load(std::memory_order_relaxed)) return true;
  void* expected = nullptr;
  void* const block = std::malloc(kReserveSize);
  // The new block goes when another thread has been faster.
  if (block && !reserve.compare_exchange_strong(expected, block)) std::free(block);
  return block;
}

std::new_handler NewHandlerOfHost() {
  const std::new_handler handler = std::get_new_handler();
  return handler == UseReserve ? handler_before : handler;
}

}  // namespace platform
