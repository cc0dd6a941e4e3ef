// Texts in kernel blocks, as exported functions hand them out. Their caller frees them with MemFreeF.
#pragma once

#include <string_view>

#include "zqkrnl/mem.h"

// Returns an empty text with room for `length` characters and the terminator; null without memory.
inline char16_t* NewText(uint64_t length) {
  return static_cast<char16_t*>(MemAllocP((length + 1) * sizeof(char16_t)));
}

// Returns a terminated copy; null without memory.
inline char16_t* NewText(std::u16string_view text) {
  char16_t* copy = NewText(uint64_t{text.size()});
  if (copy) std::char_traits<char16_t>::copy(copy, text.data(), text.size());
  return copy;
}
