// Messages that wait. Whoever has a transaction open would lock others out of the database while a user
// reads.
#pragma once

#include <functional>
#include <new>
#include <utility>
#include <vector>

// Until the end of the outermost one, however that comes, boxes with an OK button alone and database errors
// of this thread only gather. A question shows what came before it.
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

  // For who shows messages: false when nobody holds them, and when there is no memory for that. What is made
  // shows the message.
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
