// One typed argument of the kernel's formatter. Inside the kernel a text and its arguments travel as a
// counted list, so a directive without a fitting argument writes nothing.
#pragma once

#include <initializer_list>
#include <iterator>
#include <type_traits>

#include "zqkrnl/base.h"

class FormatArgument {
 public:
  enum class Kind : uint8_t { kNumber, kText, kAnsiText, kAddress };

  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) constexpr FormatArgument(T value)
      : kind_(Kind::kNumber), value_(static_cast<uint64_t>(value)) {}
  FormatArgument(const char16_t* text) : kind_(Kind::kText), value_(reinterpret_cast<uint64_t>(text)) {}
  FormatArgument(const char* text) : kind_(Kind::kAnsiText), value_(reinterpret_cast<uint64_t>(text)) {}
  FormatArgument(const void* address) : kind_(Kind::kAddress), value_(reinterpret_cast<uint64_t>(address)) {}
  FormatArgument(Kind kind, uint64_t value) : kind_(kind), value_(value) {}

  Kind kind() const { return kind_; }
  uint64_t number() const { return value_; }
  const char16_t* text() const { return reinterpret_cast<const char16_t*>(value_); }
  const char* ansi_text() const { return reinterpret_cast<const char*>(value_); }
  const void* address() const { return reinterpret_cast<const void*>(value_); }

 private:
  Kind kind_;
  uint64_t value_;
};

// The counted list as functions take it, usually written in place: Show(text, {name, 12}). It only refers to
// the arguments: never keep one.
class FormatArguments {
 public:
  FormatArguments() = default;
  FormatArguments(std::initializer_list<FormatArgument> list)
      : first_(std::data(list)), count_(list.size()) {}
  FormatArguments(const FormatArgument* first, size_t count) : first_(first), count_(count) {}

  const FormatArgument* begin() const { return first_; }
  const FormatArgument* end() const { return first_ + count_; }
  size_t size() const { return count_; }

 private:
  const FormatArgument* first_ = nullptr;
  size_t count_ = 0;
};
