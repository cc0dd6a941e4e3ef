// The room of one value: in a field, in a line, in a caller's buffer. Every copy of a value goes through it,
// so that nobody takes bytes for characters or reads past a shorter source.
#pragma once

#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>

#include "fields/definitions/field_types.h"
#include "foundation/text/fixed_text.h"

// A slot borrows its memory, and touches nothing beyond its width: a terminator is the owner's business.
template <class Memory>
struct BasicSlot {
  static constexpr bool kIsWritable = !std::is_const_v<Memory>;
  using Character = std::conditional_t<kIsWritable, char16_t, const char16_t>;
  using Byte = std::conditional_t<kIsWritable, uint8_t, const uint8_t>;

  Memory* data;
  uint32_t width;  // units
  Content content;

  operator BasicSlot<const void>() const { return {data, width, content}; }

  uint32_t UnitSize() const { return content == Content::kText ? sizeof(char16_t) : 1; }
  size_t ByteSize() const { return size_t{width} * UnitSize(); }
  Character* Characters() const { return static_cast<Character*>(data); }
  std::span<Byte> Bytes() const { return {static_cast<Byte*>(data), ByteSize()}; }

  // Returns a text up to a terminator inside the width, without trailing blanks.
  std::u16string_view Text() const {
    return TrimRight({Characters(), platform::wcsnlen(Characters(), width)});
  }

  // Fills the slot with blanks, the blank packet, or zeros.
  void Clear(uint32_t from = 0) const requires kIsWritable {
    if (from >= width) return;
    if (content == Content::kText) return FillWithBlanks(Characters() + from, Characters() + width);
    memset(Bytes().data() + from, content == Content::kPacket ? ' ' : 0, width - from);
  }

  bool IsBlank() const {
    if (content == Content::kText) return Text().empty();
    if (content == Content::kPacket) return Bytes()[1] == ' ';  // no year is that high
    return std::ranges::all_of(Bytes(), [](uint8_t byte) { return byte == 0; });
  }

  // Copies `count` units, which may lie in the slot or be unaligned, and clears the rest. Returns false when
  // they were cut.
  bool Put(const void* units, size_t count) const requires kIsWritable {
    const auto kept = static_cast<uint32_t>(std::min<size_t>(count, width));
    if (kept > 0) memmove(data, units, size_t{kept} * UnitSize());
    Clear(kept);
    return kept == count;
  }
  // Copies a text, and clears the rest. A slot of bytes gets the bytes of the text; in a slot of characters,
  // none is cut in half.
  bool Put(std::u16string_view text) const requires kIsWritable {
    if (content != Content::kText) return Put(text.data(), text.size() * sizeof(char16_t));
    return Put(text.data(), platform::CutLength(text, width)) && text.size() <= width;
  }
};
using Slot = BasicSlot<void>;
using SlotView = BasicSlot<const void>;
