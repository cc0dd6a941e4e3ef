// Blocks of up to 16384 bytes, imploded or stored, each with a 16-bit header in front. The four formats that
// are made of such blocks differ only in their framing.
#pragma once

#include <optional>

#include "environment/streams/implode.h"

inline constexpr uint32_t kBlockHeaderSize = 2;

struct Framing {
  uint16_t stored_bit, imploded_bit;  // in the header, beside the length
  bool may_grow;                      // a short block is imploded even when that makes it longer

  uint32_t LengthOf(uint16_t header) const { return header & ~(stored_bit | imploded_bit); }
  // Returns whether a block is stored and not imploded, where the header has a bit for that.
  bool IsStored(uint16_t header) const { return (header & (stored_bit | imploded_bit)) == stored_bit; }
};
inline constexpr Framing kFileFraming{0x8000, 0, true};
inline constexpr Framing kImageFraming{0x8000, 0, false};
inline constexpr Framing kBlockStreamFraming{0, 0x8000, true};
inline constexpr Framing kObjectFraming{0, 0, false};  // a block that is as long as its piece is stored

struct PackedBlock {
  uint16_t header;
  ByteView data;  // the given block itself, or what is in the work area
};
// Packs a block, which must not be empty. The work area has kZipBlockSize bytes, or the block's size where it
// may not grow.
PackedBlock PackBlock(const Framing& framing, ByteView block, uint8_t* work_area);
// Returns the size of the block, or nothing when the data is damaged or gives more than the room holds.
std::optional<uint32_t> UnpackBlock(bool stored, ByteView data, ByteRoom block);

// Returns the work area of the data instance, or null.
inline uint8_t* WorkArea() { return static_cast<uint8_t*>(ZipGetWorkAreaP()); }
