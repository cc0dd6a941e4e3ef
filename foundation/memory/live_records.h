// Live records: which addresses are blocks in use. Every exported operation on a handle asks before it reads
// the record, so that a stale, foreign or wild handle is refused without touching released memory.
#pragma once

#include <type_traits>

#include "platform/memory.h"
#include "zqkrnl/base.h"

// The tag that a record gets when it is destroyed.
inline constexpr uint16_t kDeadTag = 0x2020;

// Whether `size` bytes at the address may be written: inside a live block or an object of an exported class,
// or in memory that the kernel's allocator never owned (the stack, a host's own records).
inline bool IsLive(const void* record, size_t size) { return !platform::IsBadWritePtr(record, size); }

// Whether a live record with this tag lies at the address, which may be any number. The tag may be read from
// a host's memory that is no such record, or no longer: not for a sanitizer's eyes.
template <class Record, class Tag>
__attribute__((no_sanitize("address", "thread", "vptr"))) bool HasTag(const void* address, Tag Record::*tag,
                                                                      std::type_identity_t<Tag> value) {
  return reinterpret_cast<uintptr_t>(address) % alignof(Record) == 0 && IsLive(address, sizeof(Record)) &&
         static_cast<const Record*>(address)->*tag == value;
}

// The record of a handle, or null when it is not alive or its tag is another one. `Record` has a member `tag`
// and a constant `kTag`.
template <class Record>
Record* LiveOrNull(void* handle) {
  return HasTag<Record>(handle, &Record::tag, Record::kTag) ? static_cast<Record*>(handle) : nullptr;
}

// Memory for the objects of the exported classes, on a heap that knows which ones are alive. Any thread may
// make and delete them.
void* NewRecordMemory(size_t size);  // throws std::bad_alloc
void DeleteRecordMemory(void* memory) noexcept;
