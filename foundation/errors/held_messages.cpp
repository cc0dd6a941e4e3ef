#include "foundation/errors/held_messages.h"

thread_local HeldMessages* HeldMessages::current_ = nullptr;

void HeldMessages::Show() {
  HeldMessages* const holder = std::exchange(current_, nullptr);
  for (const auto& show : std::exchange(waiting_, {})) show();
  current_ = holder;
}

void HeldMessages::ShowAllBefore() {
  if (current_) current_->Show();
}
