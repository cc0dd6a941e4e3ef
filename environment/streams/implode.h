// The implode coder from memory to memory. It keeps no state and reports nothing.
#pragma once

#include "environment/files/bytes.h"
#include "zqkrnl/zip.h"

// A stream expands to at most this many times its size: the longest copy, 518 bytes, takes 22 bits.
inline constexpr uint32_t kMostExpansion = 189;

// Compresses a source that is not empty. Returns the compressed size, or 0 when it would reach the capacity.
// A null destination only measures.
uint32_t Implode(ByteView source, uint8_t* destination, uint32_t capacity);

struct Expansion {
  enum Outcome { kWhole, kDamaged, kTooLong } outcome;
  uint32_t size;  // of what was expanded
};
Expansion Explode(ByteView source, ByteRoom destination);
