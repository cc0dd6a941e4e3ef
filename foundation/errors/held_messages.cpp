#include "foundation/errors/held_messages.h"

#include <new>
#include <utility>

thread_local HeldMessages* HeldMessages::current_ = nullptr;

void HeldMessages::Show() {
  HeldMessages* const holder = std::exchange(current_, nullptr);
  for (const auto& show : std::exchange(waiting_, {})) show();
  current_ = holder;
}

bool HeldMessages::Hold(const std::function<std::function<void()>()>& make_message) {
  if (!current_) return false;
  try {
    current_->waiting_.push_back(make_message());
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void HeldMessages::ShowAllBefore() {
  if (current_) current_->Show();
}
