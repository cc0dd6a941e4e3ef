// Messages that wait. Whoever has a transaction open would lock others out of the database while a user
// reads.
#pragma once

#include <functional>
#include <new>
#include <utility>
#include <vector>

// Until Show, boxes with an OK button alone and database errors of this thread only gather. A question shows
// what came before it.
class HeldMessages {
 public:
  HeldMessages() : outer_(std::exchange(current_, this)) {}
  ~HeldMessages() { current_ = outer_; }
  HeldMessages(const HeldMessages&) = delete;

  void Show();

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
  static void ShowAllBefore();

 private:
  static thread_local HeldMessages* current_;
  HeldMessages* const outer_;
  std::vector<std::function<void()>> waiting_;
};
