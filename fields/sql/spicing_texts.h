// The six texts with which the spicing of a field group and that of a card group begin. A record is one
// kernel block: its member `texts` points to them, and they lie after it. In a local file:
//
//   6 x u32 length with the terminator, 0 for none | the texts with their terminators
#pragma once

#include <span>

#include "environment/files/checked_reader.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/spicing.h"

using SpicingTexts = std::span<const char16_t* const, kSpicingTexts>;

// Returns the index of the name, or the size of the table when the name is not in it.
inline size_t IndexOfName(std::span<const std::u16string_view> names, std::u16string_view name) {
  return std::ranges::find_if(names, [&](auto known) { return platform::EqualNoCase(known, name); }) -
         names.begin();
}

// Returns a record with room for so many characters after it. Like all functions here, it returns null
// without memory.
template <class Record>
Record* NewRecordWithRoom(uint64_t room) {
  return static_cast<Record*>(MemAllocP(sizeof(Record) + room * sizeof(char16_t)));
}

template <class Record>
char16_t* RoomOf(Record* record) {
  return reinterpret_cast<char16_t*>(record + 1);
}

enum class TrailingBlanks { kKeep, kDrop };

template <class Record>
Record* NewSpicing(SpicingTexts texts, TrailingBlanks blanks) {
  uint64_t size = 0;
  for (const char16_t* text : texts) size += TextOrEmpty(text).size() + 1;
  auto* spicing = NewRecordWithRoom<Record>(size);
  if (!spicing) return nullptr;
  char16_t* room = RoomOf(spicing);
  for (uint32_t i = 0; i < kSpicingTexts; ++i) {
    if (!texts[i]) continue;
    const std::u16string_view text = texts[i];
    spicing->texts[i] = room;
    room += CopyCut(room, text.size() + 1, blanks == TrailingBlanks::kDrop ? TrimRight(text) : text) + 1;
  }
  return spicing;
}

// Reads the six texts into a new record. Returns null without memory, and when the reader fails at the
// lengths.
template <class Record>
Record* ReadSpicing(CheckedReader& reader) {
  uint32_t lengths[kSpicingTexts];
  uint64_t size = 0;
  for (uint32_t& length : lengths) size += length = reader.Number<uint32_t>();
  auto* spicing = reader.MayHold(size * sizeof(char16_t)) ? NewRecordWithRoom<Record>(size) : nullptr;
  if (!spicing) return nullptr;
  char16_t* room = RoomOf(spicing);
  for (uint32_t i = 0; i < kSpicingTexts; room += lengths[i++]) {
    if (lengths[i] == 0) continue;
    reader.Characters(lengths[i], {room, lengths[i]});
    spicing->texts[i] = room;
  }
  return spicing;
}

// Writes the six texts. There is no result, since the file remembers a failure.
inline void WriteSpicingTexts(_BufFileS* file, SpicingTexts texts) {
  uint32_t lengths[kSpicingTexts];
  for (uint32_t i = 0; i < kSpicingTexts; ++i)
    lengths[i] = texts[i] ? static_cast<uint32_t>(TextOrEmpty(texts[i]).size() + 1) : 0;
  FileWriteNByteF(file, lengths, sizeof lengths);
  for (uint32_t i = 0; i < kSpicingTexts; ++i) {
    if (texts[i]) FileWriteNByteF(file, texts[i], static_cast<uint32_t>(lengths[i] * sizeof(char16_t)));
  }
}
