// The implode coder from memory to memory. It keeps no state and reports nothing.
#pragma once

#include <bit>
#include <cstring>
#include <span>

#include "zqkrnl/zip.h"

using ByteView = std::span<const uint8_t>;
using ByteRoom = std::span<uint8_t>;

// Numbers in files and images lie at any address.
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

// No stream grows more than this: the longest copy, 518 bytes, takes 22 bits.
inline constexpr uint32_t kMostExpansion = 189;

// The size of the compressed form of a source that is not empty, or 0 when it would reach the capacity. A
// null destination only measures.
uint32_t Implode(ByteView source, uint8_t* destination, uint32_t capacity);

struct Expansion {
  enum Outcome { kWhole, kDamaged, kTooLong } outcome;
  uint32_t size;  // of what was expanded
};
Expansion Explode(ByteView source, ByteRoom destination);
