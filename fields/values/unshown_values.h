// Values of the database that their fields can't show: a text in a column of numbers, a choice that is on no
// list, a date that is none. They stay in the table until somebody types others.
#pragma once

#include <cstdint>
#include <string>

// Whoever reads several rows makes one of these, so that the user is told once, when the outermost one ends.
class UnshownValues {
 public:
  UnshownValues() {
    if (!current_) current_ = this;
  }
  ~UnshownValues();
  UnshownValues(const UnshownValues&) = delete;

  // Returns whether the next value is described to the user. Of all but the first, only the number is told.
  static bool IsNextTold() { return !current_ || current_->count_ == 0; }
  static void Tell(std::u16string message);

 private:
  static thread_local UnshownValues* current_;
  std::u16string first_;
  uint32_t count_ = 0;
};
