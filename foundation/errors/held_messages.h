// Messages that wait until a transaction has ended: while a user reads them, it would lock others out of the
// database.
#pragma once

#include <functional>
#include <new>
#include <utility>
#include <vector>

// As long as an object of this class lives, boxes with only an OK button and database errors of its thread
// are held back. They are shown when the outermost object ends, or before a question is asked.
class HeldMessages {
 public:
  HeldMessages() {
    if (!current_) current_ = this;
  }
  ~HeldMessages() {
    if (current_ != this) return;
    Show();
    current_ = nullptr;
  }
  HeldMessages(const HeldMessages&) = delete;

  // Holds a message back if somebody wants that. Whoever is about to show one calls this first. It returns
  // true when the message will be shown later, by the function that `make` returns; false when nobody holds
  // messages back, or there is no memory for it.
  template <class Make>
  static bool Hold(const Make& make) {
    if (!current_) return false;
    try {
      current_->waiting_.emplace_back(make());
      return true;
    } catch (const std::bad_alloc&) {
      return false;
    }
  }
  static void ShowAllBefore() {
    if (current_) current_->Show();
  }

 private:
  void Show();

  static thread_local HeldMessages* current_;
  std::vector<std::function<void()>> waiting_;
};
