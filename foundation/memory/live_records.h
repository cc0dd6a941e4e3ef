// Live records: which addresses are blocks in use. Every exported operation on a handle asks before it reads
// the record, so that a stale, foreign or wild handle is refused without touching released memory.
#pragma once

#include <type_traits>

#include "platform/memory.h"
#include "zqkrnl/base.h"

// The tag that a record gets when it is destroyed.
inline constexpr uint16_t kDeadTag = 0x2020;

// Returns whether `size` bytes at the address may be written: inside a live block or an object of an exported
// class, or in memory that the kernel's allocator never owned (the stack, a host's own records).
inline bool IsLive(const void* record, size_t size) { return !platform::IsBadWritePtr(record, size); }

// Returns whether a live record with this tag lies at the address, which may be any number. The tag may be
// read from a host's memory that holds no such record, or no longer, so sanitizers must not look at this.
template <class Record, class Tag>
__attribute__((no_sanitize("address", "thread", "vptr"))) bool HasTag(const void* address, Tag Record::*tag,
                                                                      std::type_identity_t<Tag> value) {
  return reinterpret_cast<uintptr_t>(address) % alignof(Record) == 0 && IsLive(address, sizeof(Record)) &&
         static_cast<const Record*>(address)->*tag == value;
}

// Returns the record of a handle, or null when it is not alive or its tag is another one. `Record` has a
// member `tag` and a constant `kTag`.
template <class Record>
Record* LiveOrNull(void* handle) {
  using Tag = std::remove_const_t<decltype(Record::kTag)>;
  return HasTag<Record, Tag>(handle, &Record::tag, Record::kTag) ? static_cast<Record*>(handle) : nullptr;
}

// A pointer to a record that may be deleted meanwhile: it knows when its record is gone, also when another
// one has taken the address. `Record` also needs a member `unique_id`.
template <class Record>
class Ref {
 public:
  Ref() = default;
  explicit Ref(Record* living_or_null)
      : record_(living_or_null), unique_id_(living_or_null ? living_or_null->unique_id : 0) {}
  explicit Ref(Record& living) : Ref(&living) {}
  Record* Get() const {
    Record* record = record_ ? LiveOrNull<Record>(record_) : nullptr;
    return record && record->unique_id == unique_id_ ? record : nullptr;
  }
  Record* Unchecked() const { return record_; }  // it may be gone
  explicit operator bool() const { return Get(); }
  ResultCode Check() const { return Get() ? kSuccess : kBadHandle; }
  bool Is(const Record& living) const { return record_ == &living && unique_id_ == living.unique_id; }

 private:
  Record* record_ = nullptr;
  uint64_t unique_id_ = 0;
};

// These serve the objects of the exported classes with memory, on a heap that knows which ones are alive. Any
// thread may make and delete them.
void* NewRecordMemory(size_t size);  // throws std::bad_alloc
void DeleteRecordMemory(void* memory) noexcept;
