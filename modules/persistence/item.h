// The record of a persistence item, and what the sources of persistence share.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "foundation/errors/internal_error.h"
#include "siblings/blobs.h"
#include "zqkrnl/pers.h"

namespace persistence {

using Bytes = std::string_view;

inline Bytes BytesAt(const void* bytes, size_t size) {
  return bytes ? Bytes(static_cast<const char*>(bytes), size) : Bytes();
}

// All of an item but its data.
struct Head {
  uint32_t category, type;
  Bytes tag, valid, user_data;
};

}  // namespace persistence

// An item. Its kernel block also holds the bytes of its head, after this record.
struct _PersItemS {
  static constexpr uint16_t kTag = 344;
  uint16_t tag;
  persistence::Head head;
  siblings::BlobHandle data;
  _PersItemS *next, *previous;
};

namespace persistence {

// Internal errors: those of items from 0, of sections from 10, of local files from 20.
constexpr uint32_t MainPlace(uint16_t number) { return Place(Module::PERSMAIN, number); }

// ---- Items

_PersItemS* LiveItem(_PersItemS* handle);  // null for a bad handle
_PersItemS* FirstItem();
// Finds the newest item that PersFindPersistenceH finds.
_PersItemS* FindItem(uint32_t type, Bytes tag, Bytes user_data);

// What becomes of an item in memory that has the key of one that is loaded.
enum class Existing { kReplaced, kKept };
// Makes an item, which owns the data from now on. The data is taken even when this fails.
ResultCode AdoptItem(const Head& head, siblings::BlobHandle data, Existing existing = Existing::kReplaced);

enum class Replacing { kSameKey, kAlsoNewestOfTag };
// Makes an item of copies, since head and data may lie in the item that it replaces. After a failure the old
// one is still there.
ResultCode ReplaceItem(const Head& head, Bytes data, Replacing replacing = Replacing::kSameKey);

// Calls `handle` for the items that are `wanted`, the newest first, until it returns a code. It may add and
// delete any item.
template <class Wanted, class Handle>
ResultCode ForEachItem(Wanted wanted, Handle handle) {
  std::vector<_PersItemS*> found;
  for (_PersItemS* item = FirstItem(); item; item = item->next) {
    if (wanted(item->head)) found.push_back(item);
  }
  for (_PersItemS* item : found) {
    if (!LiveItem(item) || !wanted(item->head)) continue;
    if (ResultCode result = handle(item)) return result;
  }
  return kSuccess;
}

// ---- Texts of tags and keys: Windows-1252, a byte for each character

std::string ToAnsi(std::u16string_view text);
std::u16string FromAnsi(Bytes bytes);

// The user data of a tool format.
struct FormatKey {
  FormatKey(uint32_t its_level, std::u16string_view related_name);
  // Returns nothing for user data of another size.
  static std::optional<FormatKey> Of(const Head& head);

  Bytes AsBytes() const { return BytesAt(this, sizeof *this); }
  Bytes Name() const;

  uint32_t level;
  char name[132] = {};
};
static_assert(sizeof(FormatKey) == 136);

// ---- Local settings files

constexpr bool IsLocalLevel(uint32_t level) { return level == kPersWorkstation || level == kPersUser; }

// Both report a failure and go on to the other folders. They return the first failure.
ResultCode WriteLocalFiles(const char16_t* system, const char16_t* program, uint32_t level);
ResultCode DeleteLocalFiles(const char16_t* system, const char16_t* program, uint32_t level);
void ReadLocalFile(const char16_t* system, const char16_t* program, uint32_t level, Existing existing);

// These do what PersReadItemsF and PersLoadToolFormatFromVltF do, but can keep the items that are in memory.
ResultCode ReadItems(_BufFileS* file, Existing existing);
ResultCode LoadToolFormats(const char16_t* system, const char16_t* program, uint32_t language,
                           uint32_t category, uint32_t level, const char16_t* related_name,
                           Existing existing);

}  // namespace persistence
