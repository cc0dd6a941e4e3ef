// A count and as many bytes, in a stream.
#pragma once

#include <algorithm>
#include <vector>

#include "zqkrnl/kxstream.h"

// Reads the bytes in pieces, so that a damaged count takes little more memory than the stream has bytes.
inline ResultCode ReadCountedBytes(KXStream& stream, std::vector<uint8_t>& bytes) {
  constexpr uint32_t kMostAtOnce = 0x10000;
  uint32_t count;
  ResultCode result = stream.ReadF(&count, sizeof count);
  for (bytes.clear(); !result && count > 0;) {
    const uint32_t size = std::min(count, kMostAtOnce);
    bytes.resize(bytes.size() + size);
    result = stream.ReadF(bytes.data() + bytes.size() - size, size);
    count -= size;
  }
  return result;
}
