// Padding with blanks, which every value gets on its way into a buffer of a fixed width.
#pragma once

#include <algorithm>
#include <cstring>

namespace platform {

inline void PutBlanks(char16_t* text, size_t count) {
  constexpr char16_t kEight[] = u"        ";
  constexpr size_t kFilledByLoop = 256;
  if (count < 8) {
    if (count & 4) std::memcpy(text + (count & 3), kEight, 4 * sizeof *text);
    if (count & 2) std::memcpy(text + (count & 1), kEight, 2 * sizeof *text);
    if (count & 1) *text = u' ';
    return;
  }
  // Eight are written at a time; the last eight may overlap those before them.
  size_t filled = std::min(count, kFilledByLoop);
  for (size_t i = 0; i + 8 < filled; i += 8) std::memcpy(text + i, kEight, 8 * sizeof *text);
  std::memcpy(text + filled - 8, kEight, 8 * sizeof *text);
  // The start of a long field is copied behind itself: the C library copies faster than a loop fills.
  for (; filled < count; filled *= 2)
    std::memcpy(text + filled, text, std::min(filled, count - filled) * sizeof *text);
}

}  // namespace platform
