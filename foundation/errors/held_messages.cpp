/*
 * Shows the held messages in order; holding is off meanwhile, so that they are not queued again.
 */
#include "foundation/errors/held_messages.h"

#include "foundation/memory/lack_of_memory.h"

thread_local HeldMessages* HeldMessages::current_ = nullptr;

void HeldMessages::Show() {
  HeldMessages* const holder = std::exchange(current_, nullptr);
  for (const auto& show : std::exchange(waiting_, {})) AsFarAsMemoryGoes(show);
  current_ = holder;
}
