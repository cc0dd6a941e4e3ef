// The persistence types and items of a data instance: two lists, the newest first.
#include <cstring>

#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "modules/persistence/item.h"
#include "platform/code_page.h"
#include "zqkrnl/list.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"

using namespace persistence;
using namespace siblings;

namespace {

// Keeps the persistence types and items of each data instance and offers the calls that create,
// find, check, apply, collect and delete them. An item is one kernel block that owns a blob, and
// its handle is the address of that block. New items pass through Allocate, which copies the head,
// and Enter, which lists the item and lets its type refuse it. Collecting asks the callbacks of a
// type for tags and data and stores them through ReplaceItem, while applying hands listed items
// back to their type. Nearly all of it relies on the registry of the current instance, which
// PersInitTaskF must have made.
constexpr uint32_t kDataNotFreed = MainPlace(0), kItemNotFreed = MainPlace(1), kAnswerNotFreed = MainPlace(2),
                   kDamagedItem = MainPlace(3);

// A function of the caller with the context that is handed back to it as its first argument.
template <class Function>
struct Callback {
  Function function;
  void* context;
};

// A type of items. It lies in a kernel block that stays until the instance ends.
struct Type {
  // The pair identifies a type. Items, however, are looked up by the type number alone.
  uint32_t category, type;
  Callback<PersEnumFunc> enumerate;
  Callback<PersGetDataFunc> get_data;
  Callback<PersApplyFunc> apply;
  Callback<PersCheckFunc> check;
  const Type* next;
};

struct Registry {
  Registry() { ListInitHeaderV(&items, offsetof(_PersItemS, next), offsetof(_PersItemS, previous), nullptr); }

  const Type* types = nullptr;
  _ListHeaderS items;
};

InstanceTable<Registry> registries;

// The caller must have made sure that there is a current registry, as this does not test for null.
const Type* FindType(uint32_t category, uint32_t number) {
  const Type* type = registries.Current()->types;
  while (type && (type->category != category || type->type != number)) type = type->next;
  return type;
}

// Begins with the given item itself, so the first match is the newest from there on. Empty user
// data matches items with any user data; the tag must be equal in full.
_PersItemS* FindFrom(_PersItemS* item, uint32_t type, Bytes tag, Bytes user_data) {
  for (; item; item = item->next) {
    const Head& head = item->head;
    if (head.type == type && head.tag == tag && (user_data.empty() || head.user_data == user_data)) break;
  }
  return item;
}

// Makes an item, which is in no list yet. Returns null without memory.
_PersItemS* Allocate(const Head& head, BlobHandle data) {
  // One block holds the record and the bytes of its head. With a tag of 62 bytes, valid bytes of 8
  // and user data of 12, 82 bytes follow the record: the tag at 0, the valid bytes at 62, the user
  // data at 70.
  auto* item = static_cast<_PersItemS*>(
      MemAllocP(sizeof(_PersItemS) + head.tag.size() + head.valid.size() + head.user_data.size()));
  if (!item) return nullptr;
  *item = {_PersItemS::kTag, head, data, nullptr, nullptr};
  auto* room = reinterpret_cast<char*>(item + 1);
  // The record still has the caller's views here. Each is copied into the block and then made to
  // point at its copy, so the item no longer depends on the caller's memory.
  for (Bytes* bytes : {&item->head.tag, &item->head.valid, &item->head.user_data}) {
    *bytes = {room, bytes->copy(room, bytes->size())};
    room += bytes->size();
  }
  return item;
}

// Puts an item into the list, and deletes it again when its type refuses it.
void Enter(_PersItemS* item) {
  // The item is listed before the check, since a refusal deletes it and deletion takes it out of
  // the list.
  ListInsItemV(&registries.Current()->items, item);
  if (PersCheckItemF(item, true) != kSuccess) PersDelPersistenceF(item);
}

ResultCode Create(const Head& head, BlobHandle data) {
  if (!registries.Current()) return kBadHandle;
  if (FindItem(head.type, head.tag, head.user_data)) return kAlreadyExists;
  _PersItemS* item = Allocate(head, data);
  // On this and the earlier failures the blob still belongs to the caller.
  if (!item) return kOutOfMemory;
  // A refusal by the type is not reported as a failure. The blob is then freed along with the
  // item, so after kSuccess the caller must not free it.
  Enter(item);
  return kSuccess;
}

// ---- Collecting

void FreeAnswer(void* block) {
  if (block) Expect(MemFreeF(block), kAnswerNotFreed);
}

ResultCode CollectTag(const Type& type, const void* tag, uint32_t tag_size, Bytes user_data) {
  void *data = nullptr, *valid = nullptr;
  uint32_t data_size = 0, valid_size = 0;
  ResultCode result =
      type.get_data.function(type.get_data.context, tag, tag_size, &data, &data_size, &valid, &valid_size);
  // The head points into the blocks that the callback has returned. ReplaceItem makes copies, so
  // they can be freed right after it, and they are freed after a failure too.
  const Head head = {type.category, type.type, BytesAt(tag, tag_size), BytesAt(valid, valid_size), user_data};
  if (!result) result = ReplaceItem(head, BytesAt(data, data_size));
  FreeAnswer(data);
  FreeAnswer(valid);
  return result;
}

ResultCode CollectType(const Type& type, Bytes user_data) {
  void** tags = nullptr;
  uint32_t *sizes = nullptr, count = 0;
  ResultCode result = type.enumerate.function(type.enumerate.context, &tags, &sizes, &count);
  if (result != kSuccess) return result;
  // The loop goes on after a failure, only to free the other tags. If the second of three fails,
  // the third is freed but not collected.
  for (uint32_t i = 0; tags && i < count; ++i) {
    if (!result && sizes && type.get_data.function) result = CollectTag(type, tags[i], sizes[i], user_data);
    FreeAnswer(tags[i]);
  }
  FreeAnswer(tags);
  FreeAnswer(sizes);
  return result;
}

// ---- Answers

template <class Value>
void Answer(Value* place, std::type_identity_t<Value> value) {
  // The type is deduced from the place alone, so that a const char* can be stored in a const
  // void*. A null place means that the caller does not want this value.
  if (place) *place = value;
}

ResultCode AnswerNumber(_PersItemS* item, uint32_t Head::*member, uint32_t* number) {
  if (!LiveItem(item)) return kBadHandle;
  Answer(number, item->head.*member);
  return kSuccess;
}

ResultCode AnswerBytes(_PersItemS* item, Bytes Head::*member, const void** bytes, uint32_t* size) {
  if (!LiveItem(item)) return kBadHandle;
  // The address lies in the item's own block and is good until the item is deleted.
  Answer(bytes, (item->head.*member).data());
  Answer(size, static_cast<uint32_t>((item->head.*member).size()));
  return kSuccess;
}

}  // namespace

namespace persistence {

_PersItemS* LiveItem(_PersItemS* handle) {
  return registries.Current() ? LiveOrNull<_PersItemS>(handle) : nullptr;
}

_PersItemS* FirstItem() {
  const Registry* registry = registries.Current();
  return registry ? static_cast<_PersItemS*>(registry->items.head) : nullptr;
}

_PersItemS* FindItem(uint32_t type, Bytes tag, Bytes user_data) {
  return FindFrom(FirstItem(), type, tag, user_data);
}

// The head must not point into the item that it replaces, for that one is deleted before Create
// copies the head. ReplaceItem is the one to use then.
ResultCode AdoptItem(const Head& head, BlobHandle data, Existing existing) {
  _PersItemS* known = FindItem(head.type, head.tag, head.user_data);
  const bool keeps_known = known && existing == Existing::kKept;
  // The old item has to go first because Create refuses a key that exists. Without an old item
  // this call gets null and does nothing.
  if (!keeps_known) PersDelPersistenceF(known);
  // When the known item is kept, kAlreadyExists serves only to have the new blob freed below; the
  // caller gets kSuccess.
  const ResultCode result = keeps_known ? kAlreadyExists : Create(head, data);
  if (result != kSuccess) Expect(BlobFreeF(data), kDataNotFreed);
  return keeps_known ? kSuccess : result;
}

ResultCode ReplaceItem(const Head& head, Bytes bytes, Replacing replacing) {
  if (!registries.Current()) return kBadHandle;
  ResultCode result = kSuccess;
  const BlobHandle data = BlobFromMemH(bytes.data(), static_cast<uint32_t>(bytes.size()), kBlobData, &result);
  if (!data) return result;
  // Blob and item are complete before anything is deleted, which is why a lack of memory leaves
  // the old item untouched.
  _PersItemS* item = Allocate(head, data);
  if (!item) {
    Expect(BlobFreeF(data), kDataNotFreed);
    return kOutOfMemory;
  }
  // From here on only the copy is used, since the caller's head may lie in an item that is deleted
  // next.
  const Head& copy = item->head;
  // Empty user data finds the newest item of this type and tag, whatever its user data. The new
  // item is not listed yet, so neither search can find it.
  if (replacing == Replacing::kAlsoNewestOfTag) PersDelPersistenceF(FindItem(copy.type, copy.tag, {}));
  PersDelPersistenceF(FindItem(copy.type, copy.tag, copy.user_data));
  Enter(item);
  return kSuccess;
}

std::string ToAnsi(std::u16string_view text) {
  std::string bytes;
  for (char16_t unit : text) {
    const int byte = platform::AnsiFromWide(unit);
    // A character that Windows-1252 lacks becomes a question mark, so different texts can give the
    // same bytes.
    bytes += byte < 0 ? '?' : static_cast<char>(byte);
  }
  return bytes;
}

std::u16string FromAnsi(Bytes bytes) {
  std::u16string text;
  // Without the cast, a byte such as 0xE4 would be negative where char is signed.
  for (char byte : bytes) text += platform::WideFromAnsi(static_cast<uint8_t>(byte));
  return text;
}

// The repository gives no blanks back at the end of a name, so a key has none. Characters that Windows-1252
// lacks are spelt out, so that no two names of a level share a key; names at the local levels have a file
// each.
FormatKey::FormatKey(uint32_t its_level, std::u16string_view related_name) : level(its_level) {
  std::string bytes;
  for (char16_t unit : TrimRight(related_name)) {
    bytes += ToAnsi({&unit, 1});
    if (platform::AnsiFromWide(unit) >= 0 || IsLocalLevel(level)) continue;
    // Six bits go into each character, after the question mark from ToAnsi. U+4E2D splits into 4,
    // 56 and 45, which gives "?Dxm".
    for (int shift : {12, 6, 0}) bytes += static_cast<char>('@' + (unit >> shift & 63));
  }
  // At most 131 bytes are copied, so the last one stays zero. The unused rest is zero as well,
  // which matters because keys are compared over all 136 bytes.
  bytes.copy(name, sizeof name - 1);
}

std::optional<FormatKey> FormatKey::Of(const Head& head) {
  if (head.user_data.size() != sizeof(FormatKey)) return std::nullopt;
  // The user data lies at any address within an item's block, so it is copied into an aligned key
  // and not read in place.
  FormatKey key(0, {});
  std::memcpy(&key, head.user_data.data(), sizeof key);
  return key;
}

// The search for the zero stops at the end of the array, as the bytes may come from user data that
// has none.
Bytes FormatKey::Name() const { return {name, strnlen(name, sizeof name)}; }

}  // namespace persistence

ResultCode PersInitTaskF(uint32_t instance) { return registries.Make(instance); }

// ---- Types

ResultCode PersAddPersistenceTypeF(uint32_t category, uint32_t type, PersEnumFunc enumerate,
                                   void* enumerate_context, PersGetDataFunc get_data, void* get_data_context,
                                   PersApplyFunc apply, void* apply_context, PersCheckFunc check,
                                   void* check_context) {
  Registry* registry = registries.Current();
  if (!registry) return kBadHandle;
  if (FindType(category, type)) return kAlreadyExists;
  auto* added = static_cast<Type*>(MemAllocP(sizeof(Type)));
  if (!added) return kOutOfMemory;
  *added = {.category = category,
            .type = type,
            .enumerate = {enumerate, enumerate_context},
            .get_data = {get_data, get_data_context},
            .apply = {apply, apply_context},
            .check = {check, check_context},
            .next = registry->types};
  // The newest type stands first, and PersCollectItemsF takes the types in that order.
  registry->types = added;
  return kSuccess;
}

ResultCode PersCheckItemF(_PersItemS* item, bool is_new) {
  if (!LiveItem(item)) return kBadHandle;
  const Type* type = FindType(item->head.category, item->head.type);
  // An item of an unknown type, or of one without a check function, is accepted.
  if (!type || !type->check.function) return kSuccess;
  // Whatever code the check function fails with, the caller sees kBadVersion.
  return type->check.function(type->check.context, item, is_new) == kSuccess ? kSuccess : kBadVersion;
}

ResultCode PersApplyItemsF(uint32_t category, const void* user_data, uint32_t user_data_size) {
  if (!registries.Current()) return kBadHandle;
  // The copy keeps the key usable if an apply function deletes the item that the user data was
  // taken from.
  const std::string key(BytesAt(user_data, user_data_size));
  // User data must be equal here: an empty one selects only items that have none, unlike in a
  // search.
  return ForEachItem([&](const Head& head) { return head.category == category && head.user_data == key; },
                     [&](_PersItemS* item) -> ResultCode {
                       const Type* type = FindType(category, item->head.type);
                       // An item whose type is not registered ends the walk, whereas a type
                       // without an apply function is passed over.
                       if (!type) return kNotFound;
                       if (!type->apply.function) return kSuccess;
                       return type->apply.function(type->apply.context, item);
                     });
}

ResultCode PersCollectItemsF(uint32_t category, const void* user_data, uint32_t user_data_size) {
  if (!registries.Current()) return kBadHandle;
  for (const Type* type = registries.Current()->types; type; type = type->next) {
    if (type->category != category || !type->enumerate.function) continue;
    // The first type that fails ends the collecting; what was stored before it stays.
    if (ResultCode result = CollectType(*type, BytesAt(user_data, user_data_size))) return result;
  }
  return kSuccess;
}

// ---- Items

ResultCode PersCreateItemF(uint32_t category, uint32_t type, const void* tag, uint32_t tag_size,
                           const void* valid, uint32_t valid_size, BlobHandle data, const void* user_data,
                           uint32_t user_data_size) {
  return Create({category, type, BytesAt(tag, tag_size), BytesAt(valid, valid_size),
                 BytesAt(user_data, user_data_size)},
                data);
}

_PersItemS* PersFindPersistenceH(_PersItemS* start, uint32_t type, const void* tag, uint32_t tag_size,
                                 const void* user_data, uint32_t user_data_size) {
  // The start item is examined too, so a caller that wants the next match must pass the item after
  // the last one found. A bad start handle finds nothing.
  return FindFrom(start ? LiveItem(start) : FirstItem(), type, BytesAt(tag, tag_size),
                  BytesAt(user_data, user_data_size));
}

// Null gives the newest item, so a walk can begin with null and end when null comes back.
_PersItemS* PersFindNextPersistenceH(_PersItemS* item) {
  if (!item) return FirstItem();
  return LiveItem(item) ? item->next : nullptr;
}

ResultCode PersDelPersistenceF(_PersItemS* item) {
  if (!LiveItem(item)) return kBadHandle;
  // The item must leave the list while its links can still be read.
  ListRemoveItemV(&registries.Current()->items, item);
  // The mark is set before the block is freed, so that the record no longer passes for a live one.
  item->tag = kDeadTag;
  Expect(BlobFreeF(item->data), kDataNotFreed);
  Expect(MemFreeF(item), kItemNotFreed);
  return kSuccess;
}

void PersDelAllPersistenceV(uint32_t category) {
  for (_PersItemS* next = FirstItem(); next;) {
    if (!LiveItem(next)) return ReportAndBreak(kBadHandle, kDamagedItem);
    // The successor is read first, since deleting the item frees the link to it.
    _PersItemS* item = std::exchange(next, next->next);
    if (item->head.category == category) PersDelPersistenceF(item);
  }
}

ResultCode PersGetCatF(_PersItemS* item, uint32_t* category) {
  return AnswerNumber(item, &Head::category, category);
}

ResultCode PersGetTypeF(_PersItemS* item, uint32_t* type) { return AnswerNumber(item, &Head::type, type); }

ResultCode PersGetTagF(_PersItemS* item, const void** tag, uint32_t* size) {
  return AnswerBytes(item, &Head::tag, tag, size);
}

ResultCode PersGetValidF(_PersItemS* item, const void** valid, uint32_t* size) {
  return AnswerBytes(item, &Head::valid, valid, size);
}

ResultCode PersGetUserDataF(_PersItemS* item, void* buffer, uint32_t* size) {
  if (ResultCode result = AnswerBytes(item, &Head::user_data, nullptr, size)) return result;
  // The size is only written, never read, so the buffer must have room for all of the user data. A
  // call with a null buffer returns the size to make room for.
  if (buffer) std::ranges::copy(item->head.user_data, static_cast<char*>(buffer));
  return kSuccess;
}

ResultCode PersGetBlobH(_PersItemS* item, BlobHandle* data) {
  if (!LiveItem(item)) return kBadHandle;
  // The item still owns the blob and frees it when it is deleted.
  Answer(data, item->data);
  return kSuccess;
}

ResultCode PersGetPersistenceF(_PersItemS* item, const void** data, uint32_t* size) {
  if (!LiveItem(item)) return kBadHandle;
  platform::Handle memory = nullptr;
  BlobPrepareV(item->data);
  if (ResultCode result = BlobGetMemF(item->data, &memory, size)) return result;
  Answer(data, platform::GlobalLock(memory));
  platform::GlobalUnlock(memory);  // a blob's bytes never move
  return kSuccess;
}
