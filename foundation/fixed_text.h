// Texts of a fixed size: cut, trimmed or padded with blanks. Every "at most" of the kernel goes through
// CopyCut.
#pragma once

#include <string_view>

#include "platform/text.h"

inline constexpr char16_t kBlank = u' ';

// Length without trailing blanks of a field of exactly `length` characters, terminated or not.
inline uint32_t TrimmedLength(const char16_t* text, uint32_t length) {
  while (length > 0 && text[length - 1] == kBlank) --length;
  return length;
}
inline std::u16string_view TrimRight(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(kBlank) + 1);
}

// Copies at most size - 1 characters and terminates; answers the length written. Nothing is written for size
// 0.
inline uint32_t CopyCut(char16_t* target, size_t size, std::u16string_view source) {
  if (size == 0) return 0;
  size_t length = source.size() < size ? source.size() : size - 1;
  std::char_traits<char16_t>::move(target, source.data(), length);
  target[length] = 0;
  return static_cast<uint32_t>(length);
}
template <size_t N>
uint32_t CopyCut(char16_t (&target)[N], std::u16string_view source) {
  return CopyCut(target, N, source);
}

// A terminated text with room for N - 1 characters, for members of records. Names compare without regard to
// case.
template <size_t N>
struct FixedText {
  char16_t text[N] = {};

  FixedText() = default;
  FixedText(std::u16string_view source) { *this = source; }
  FixedText& operator=(std::u16string_view source) {
    CopyCut(text, N, source);
    return *this;
  }
  operator std::u16string_view() const { return text; }
  const char16_t* c_str() const { return text; }
  bool empty() const { return text[0] == 0; }
  bool SameName(std::u16string_view other) const { return platform::EqualNoCase(text, other); }
};
