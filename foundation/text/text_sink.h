// Where a text is written to: nowhere (its length is only counted), into a buffer, or into a builder that
// grows. One writer so serves the call that asks for the size and the call that fetches the text.
#pragma once

#include <string_view>

#include "zqkrnl/stringbuilder.h"

class TextSink {
 public:
  // A sink without a destination only counts.
  TextSink() = default;
  // Writes at most `room` characters and no terminator. A null buffer only counts.
  explicit TextSink(char16_t* buffer, size_t room = SIZE_MAX)
      : buffer_(buffer), room_(buffer ? room : SIZE_MAX) {}
  explicit TextSink(StringBuilder& builder) : builder_(&builder) {}

  bool HasRoomFor(size_t length) const { return length <= room_ - length_; }

  // Returns false when the piece does not fit, and then writes nothing of it. The piece may lie in the buffer
  // itself, at the end of what is written or after that.
  bool Write(std::u16string_view piece) {
    if (!HasRoomFor(piece.size())) return false;
    if (buffer_) std::char_traits<char16_t>::move(buffer_ + length_, piece.data(), piece.size());
    if (builder_) builder_->Append(piece.data(), static_cast<unsigned int>(piece.size()));
    length_ += piece.size();
    return true;
  }
  bool Write(char16_t character) {
    if (length_ == room_) return false;
    if (buffer_) buffer_[length_] = character;
    if (builder_) builder_->Append(&character, 1);
    ++length_;
    return true;
  }
  // Writes the terminator into a buffer, for which the room must leave space.
  void Terminate() const {
    if (buffer_) buffer_[length_] = 0;
  }

  size_t length() const { return length_; }

 private:
  char16_t* buffer_ = nullptr;
  StringBuilder* builder_ = nullptr;
  size_t room_ = SIZE_MAX;
  size_t length_ = 0;
};
