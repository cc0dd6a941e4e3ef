// Undo buffer: records lie one after the other in a ring, in one block whose layout is also that of its
// backup.
//
//   UndoBuffer | ring: oldest record ... newest record, free space, wrapping around at its end | 4 zero bytes
//
// A record is a header and its data. Each starts where the one before it ends, so free space is what lies
// between the end of the newest record and the start of the oldest. Headers wrap around like data.
#include <algorithm>
#include <cstring>
#include <optional>

#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/ub.h"

struct UndoBuffer {
  static constexpr uint16_t kTag = 817;
  uint16_t tag;
  uint16_t zero;
  uint32_t ring_size;
  uint32_t count;
  uint32_t current;  // number of the current record, counted from 1; 0: none
  uint32_t first;    // where the oldest record starts in the ring
  uint32_t last;     // where the newest record starts
};
static_assert(sizeof(UndoBuffer) == 24 && offsetof(UndoBuffer, last) == 20);

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;  // stands for "no record" in place of an offset

// Before its data, each record has their length and the offset of the next record.
constexpr uint32_t kHeaderSize = 8;

struct Record {
  uint32_t offset;
  uint32_t length;  // of the data
  uint32_t next;    // where the next record starts
};

constexpr uint32_t kBytesAroundRing = sizeof(UndoBuffer) + 4;

uint64_t BlockSize(const UndoBuffer& buffer) { return uint64_t{buffer.ring_size} + kBytesAroundRing; }

UndoBuffer* BufferOrNull(UndoBuffer* handle) {
  auto* buffer = LiveOrNull<UndoBuffer>(handle);
  return buffer && IsLive(buffer, BlockSize(*buffer)) ? buffer : nullptr;
}

// Returns the ring offset that lies `bytes` further on, which is at most once round the ring.
uint32_t Advance(const UndoBuffer& buffer, uint32_t offset, uint32_t bytes) {
  uint32_t before_end = buffer.ring_size - offset;
  return bytes < before_end ? offset + bytes : bytes - before_end;
}
// Returns how many bytes lead from one ring offset forward to another.
uint32_t Distance(const UndoBuffer& buffer, uint32_t from, uint32_t to) {
  return to >= from ? to - from : buffer.ring_size - from + to;
}

std::byte* Ring(UndoBuffer& buffer) { return reinterpret_cast<std::byte*>(&buffer + 1); }
const std::byte* Ring(const UndoBuffer& buffer) { return reinterpret_cast<const std::byte*>(&buffer + 1); }

// Calls `copy` for a range of the ring, and a second time when that goes on at the ring's start. `copy` gets
// a place in the ring, how many bytes were copied before, and how many to copy.
template <class Copy>
void ForEachPiece(uint32_t ring_size, uint32_t offset, uint32_t length, Copy copy) {
  uint32_t before_end = ring_size - offset;
  if (length <= before_end) [[likely]]
    return copy(offset, 0, length);
  copy(offset, 0, before_end);
  copy(0, before_end, length - before_end);
}
void ReadRing(const UndoBuffer& buffer, uint32_t offset, uint32_t length, void* destination) {
  ForEachPiece(buffer.ring_size, offset, length, [&](uint32_t place, uint32_t done, uint32_t bytes) {
    std::copy_n(Ring(buffer) + place, bytes, static_cast<std::byte*>(destination) + done);
  });
}
void WriteRing(UndoBuffer& buffer, uint32_t offset, uint32_t length, const void* source) {
  ForEachPiece(buffer.ring_size, offset, length, [&](uint32_t place, uint32_t done, uint32_t bytes) {
    std::copy_n(static_cast<const std::byte*>(source) + done, bytes, Ring(buffer) + place);
  });
}
// Writes the header as one number of 64 bits: it is read again soon, and the processor waits when it was
// written in halves.
void WriteHeader(UndoBuffer& buffer, uint32_t offset, uint32_t length, uint32_t next) {
  uint64_t header = uint64_t{next} << 32 | length;
  WriteRing(buffer, offset, kHeaderSize, &header);
}
void ClearHeader(UndoBuffer& buffer, uint32_t offset) { WriteHeader(buffer, offset, 0, kNone); }

// Reads the header at a ring offset. Returns nothing when no record can lie there.
std::optional<Record> RecordAt(const UndoBuffer& buffer, uint32_t offset) {
  if (offset >= buffer.ring_size) return {};
  uint64_t header;
  ReadRing(buffer, offset, kHeaderSize, &header);
  auto length = static_cast<uint32_t>(header);
  if (length > buffer.ring_size - kHeaderSize) return {};
  return Record{offset, length, static_cast<uint32_t>(header >> 32)};
}
uint32_t End(const UndoBuffer& buffer, const Record& record) {
  return Advance(buffer, record.offset, kHeaderSize + record.length);
}

void ReportDamage(uint16_t place) { ReportAndBreak(kBadRecord, Place(Module::UNDOBUF, place)); }

// Returns nothing without a current record, and when the ring is damaged, which is reported.
std::optional<Record> CurrentRecord(const UndoBuffer& buffer, uint16_t place) {
  if (buffer.current == 0) return {};
  bool is_newest = buffer.current == buffer.count;
  std::optional<Record> record = RecordAt(buffer, is_newest ? buffer.last : buffer.first);
  for (uint32_t i = 1; !is_newest && record && i < buffer.current; ++i) {
    record = RecordAt(buffer, record->next);
  }
  if (!record) ReportDamage(place);
  return record;
}

// Returns how many bytes the records from the oldest through the given one take. They have no gaps between
// them, so this is a distance, of which 0 stands for the full ring.
uint32_t SpaceThrough(const UndoBuffer& buffer, const std::optional<Record>& record) {
  if (!record) return 0;
  uint32_t distance = Distance(buffer, buffer.first, End(buffer, *record));
  return distance > 0 ? distance : buffer.ring_size;
}

void Empty(UndoBuffer& buffer) {
  buffer.count = buffer.current = 0;
  buffer.first = buffer.last = kNone;
  ClearHeader(buffer, 0);
}

// Makes the current record the newest.
void DropRedoRecords(UndoBuffer& buffer, const Record& current) {
  uint32_t offset = current.next;
  for (uint32_t i = buffer.current; i < buffer.count; ++i) {
    std::optional<Record> record = RecordAt(buffer, offset);
    if (!record) {
      ReportDamage(7);
      break;
    }
    ClearHeader(buffer, offset);
    offset = record->next;
  }
  buffer.count = buffer.current;
  buffer.last = current.offset;
}

void DropOldestRecord(UndoBuffer& buffer) {
  if (buffer.count == 1) {
    ClearHeader(buffer, buffer.last);
    return Empty(buffer);
  }
  std::optional<Record> oldest = RecordAt(buffer, buffer.first);
  if (!oldest || oldest->next >= buffer.ring_size) {
    ReportDamage(8);
    buffer.first = buffer.last;  // the newest is the only one that can still be found
    buffer.count = buffer.current = 1;
    return;
  }
  ClearHeader(buffer, buffer.first);
  buffer.first = oldest->next;
  --buffer.count;
  --buffer.current;
}

// Drops the oldest records until `length` bytes are free from `end`, where the newest and current one ends.
void MakeRoom(UndoBuffer& buffer, uint32_t end, uint32_t length) {
  while (buffer.count > 0 && Distance(buffer, end, buffer.first) < length) DropOldestRecord(buffer);
}

// Returns whether a record with `length` bytes of data leaves at least one byte of the ring free.
bool CanFit(const UndoBuffer& buffer, uint64_t length) { return length + kHeaderSize < buffer.ring_size; }

// Finds where a part of the current record's data starts in the ring. `memory` is the caller's end of the
// copy that is to follow.
ResultCode FindCurrentData(const UndoBuffer& buffer, uint32_t offset, uint32_t length, const void* memory,
                           uint32_t& start) {
  std::optional<Record> record = CurrentRecord(buffer, 0xE);
  if (!record) return kNotFound;
  if (uint64_t{offset} + length > record->length || (!memory && length > 0)) return kBadParameter;
  start = Advance(buffer, record->offset, kHeaderSize + offset);
  return kSuccess;
}

// Checks a backup, which comes from outside: every offset and length that is followed later must hold.
bool IsSound(const UndoBuffer& buffer, uint32_t ring_size) {
  if (buffer.tag != UndoBuffer::kTag || buffer.ring_size != ring_size || buffer.current > buffer.count)
    return false;
  if (buffer.count == 0) return buffer.first == kNone && buffer.last == kNone;

  uint64_t used = 0;
  uint32_t offset = buffer.first;
  for (uint32_t i = 1;; ++i) {
    std::optional<Record> record = RecordAt(buffer, offset);
    if (!record) return false;
    used += uint64_t{kHeaderSize} + record->length;
    if (used > ring_size) return false;
    if (i == buffer.count) return offset == buffer.last && record->next == kNone;
    if (record->next != End(buffer, *record)) return false;
    offset = record->next;
  }
}

void Hand(uint32_t* result, uint32_t value) {
  if (result) *result = value;
}

}  // namespace

UndoBuffer* UbCreateBufH(uint32_t ring_size) {
  if (ring_size < kHeaderSize) return nullptr;
  auto* buffer = static_cast<UndoBuffer*>(MemAllocP(uint64_t{ring_size} + kBytesAroundRing));
  if (!buffer) return nullptr;
  buffer->tag = UndoBuffer::kTag;
  buffer->ring_size = ring_size;
  Empty(*buffer);
  return buffer;
}

ResultCode UbFreeBufF(UndoBuffer** handle) {
  UndoBuffer* buffer = handle ? BufferOrNull(*handle) : nullptr;
  if (!buffer) return kBadHandle;
  std::memset(static_cast<void*>(buffer), 0, BlockSize(*buffer));
  Expect(MemFreeF(buffer), Place(Module::UNDOBUF, 0x13));
  *handle = nullptr;
  return kSuccess;
}

ResultCode UbResetF(UndoBuffer* handle) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  Empty(*buffer);
  return kSuccess;
}

uint32_t UbGetNbOfTransU(UndoBuffer* handle) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (buffer) return buffer->count;
  ReportAndBreak(kBadHandle, Place(Module::UNDOBUF, 2));
  return 0;
}

uint32_t UbGetCurTransNdxU(UndoBuffer* handle) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (buffer) return buffer->current;
  ReportAndBreak(kBadHandle, Place(Module::UNDOBUF, 3));
  return 0;
}

ResultCode UbSetCurTransNdxF(UndoBuffer* handle, uint32_t index) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  if (index > buffer->count) return kNotFound;
  buffer->current = index;
  return kSuccess;
}

ResultCode UbAddNewTransF(UndoBuffer* handle, uint32_t length, const void* data) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  if (!CanFit(*buffer, length)) return kOutOfMemory;
  if (!data && length > 0) return kBadParameter;

  uint32_t start = 0;
  std::optional<Record> previous = CurrentRecord(*buffer, 4);
  if (previous) {
    DropRedoRecords(*buffer, *previous);
    start = End(*buffer, *previous);
    MakeRoom(*buffer, start, kHeaderSize + length);
  }
  if (previous && buffer->count > 0) {
    WriteHeader(*buffer, previous->offset, previous->length, start);
  } else {
    Empty(*buffer);
    buffer->first = start = 0;
  }
  WriteHeader(*buffer, start, length, kNone);
  WriteRing(*buffer, Advance(*buffer, start, kHeaderSize), length, data);
  buffer->last = start;
  buffer->current = ++buffer->count;
  return kSuccess;
}

ResultCode UbAppendToCurTransF(UndoBuffer* handle, uint32_t length, const void* data) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  std::optional<Record> record = CurrentRecord(*buffer, 0xB);
  if (!record) return kNotFound;
  if (buffer->current != buffer->count || (!data && length > 0)) return kBadParameter;
  if (!CanFit(*buffer, uint64_t{record->length} + length)) return kOutOfMemory;

  uint32_t end = End(*buffer, *record);
  MakeRoom(*buffer, end, length);
  WriteRing(*buffer, end, length, data);
  WriteHeader(*buffer, record->offset, record->length + length, kNone);
  return kSuccess;
}

ResultCode UbGetCurTransDataSizeF(UndoBuffer* handle, uint32_t* size) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  std::optional<Record> record = CurrentRecord(*buffer, 0xD);
  if (!record) return kNotFound;
  if (!size) return kBadParameter;
  *size = record->length;
  return kSuccess;
}

ResultCode UbReadCurTransDataF(UndoBuffer* handle, uint32_t offset, uint32_t length, void* destination) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  uint32_t start;
  if (ResultCode result = FindCurrentData(*buffer, offset, length, destination, start)) return result;
  ReadRing(*buffer, start, length, destination);
  return kSuccess;
}

ResultCode UbWriteOverCurTransDataF(UndoBuffer* handle, uint32_t offset, uint32_t length,
                                    const void* source) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  uint32_t start;
  if (ResultCode result = FindCurrentData(*buffer, offset, length, source, start)) return result;
  WriteRing(*buffer, start, length, source);
  return kSuccess;
}

ResultCode UbGetStatsF(UndoBuffer* handle, uint32_t* ring_size, uint32_t* usable_size, uint32_t* count,
                       uint32_t* undo_bytes, uint32_t* redo_bytes, uint32_t* wrapped) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;

  uint32_t undo = SpaceThrough(*buffer, CurrentRecord(*buffer, 0xF));
  uint32_t all = SpaceThrough(*buffer, RecordAt(*buffer, buffer->last));
  Hand(ring_size, buffer->ring_size);
  Hand(usable_size, buffer->ring_size - kHeaderSize);
  Hand(count, buffer->count);
  Hand(undo_bytes, undo);
  Hand(redo_bytes, all - undo);
  Hand(wrapped, buffer->first != 0);
  return kSuccess;
}

ResultCode UbGetBackupSizeF(UndoBuffer* handle, uint32_t* size) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  if (!size) return ReportMissing(Place(Module::UNDOBUF, 0x14), kBadParameter);
  *size = static_cast<uint32_t>(BlockSize(*buffer));
  return kSuccess;
}

ResultCode UbBackupBufF(UndoBuffer* handle, uint32_t size, void* destination) {
  UndoBuffer* buffer = BufferOrNull(handle);
  if (!buffer) return kBadHandle;
  if (size != BlockSize(*buffer)) return kBadParameter;
  if (destination) std::memcpy(destination, buffer, size);
  return kSuccess;
}

ResultCode UbRestoreBufF(UndoBuffer** handle, uint32_t size, const void* source) {
  if (!handle || !source || size < kBytesAroundRing + kHeaderSize) return kBadParameter;
  uint32_t ring_size = size - kBytesAroundRing;
  UndoBuffer* buffer = *handle = UbCreateBufH(ring_size);
  if (!buffer) {
    ErrDispOOMV();
    return kAlreadyShown;
  }
  std::memcpy(static_cast<void*>(buffer), source, size);
  if (IsSound(*buffer, ring_size)) return kSuccess;
  buffer->tag = 0;
  return kBadHandle;
}
