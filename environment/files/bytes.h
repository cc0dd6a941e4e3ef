// Bytes in memory, and the numbers that lie in them at any address.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

using ByteView = std::span<const uint8_t>;
using ByteRoom = std::span<uint8_t>;

static_assert(std::endian::native == std::endian::little);
template <class Number>
Number LoadLittleEndian(const uint8_t* place) {
  Number number;
  std::memcpy(&number, place, sizeof number);
  return number;
}
template <class Number>
void StoreLittleEndian(uint8_t* place, Number number) {
  std::memcpy(place, &number, sizeof number);
}

// Copies up to 16 bytes without a call, for paths on which most copies are single members of a record. Size 0
// touches nothing.
inline void CopyBytes(void* target, const void* source, size_t size) {
  auto* to = static_cast<uint8_t*>(target);
  const auto* from = static_cast<const uint8_t*>(source);
  auto copy_both_ends = [&]<class Word>(Word) {
    StoreLittleEndian(to, LoadLittleEndian<Word>(from));
    StoreLittleEndian(to + size - sizeof(Word), LoadLittleEndian<Word>(from + size - sizeof(Word)));
  };
  if (size > 16) {
    std::memcpy(to, from, size);
  } else if (size >= 8) {
    copy_both_ends(uint64_t{});
  } else if (size >= 4) {
    copy_both_ends(uint32_t{});
  } else if (size >= 2) {
    copy_both_ends(uint16_t{});
  } else if (size == 1) {
    *to = *from;
  }
}
