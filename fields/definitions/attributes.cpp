// Attribute lists. An attribute is one kernel block with its name after it; the value is a block of its own.
#include <string>

#include "environment/files/checked_reader.h"
#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/wrp.h"

// The tag marks a live handle and is what each check of a handle looks at. `name` points into the
// same block, right behind the struct, so it is never freed separately.
struct _AttrS {
  static constexpr uint16_t kTag = 29497;
  uint16_t tag;
  const char16_t* name;
  char16_t* value;  // null when there was no memory for it
  void* wrappers[3];
  _AttrS* next;
};

namespace {

// In characters, without the closing 0. Longer names and values are cut, not refused.
constexpr size_t kMostName = 80, kMostValue = 255;
constexpr uint32_t kNotFreed = Place(Module::attrdef, 0), kNotAnAttribute = Place(Module::attrdef, 1),
                   kNotRead = Place(Module::attrdef, 2), kNotWritten = Place(Module::attrdef, 3);

// One table for all attributes: what is registered here by kind is used both to get a wrapper and
// to detach it in Free.
_WrpClassS attribute_wrappers;

// Cuts first and trims second, so blanks that the cut leaves at the end go too. Returns null when
// there is no memory.
char16_t* NewValue(std::u16string_view value) {
  char16_t* block = NewText(TrimRight(value.substr(0, kMostValue)));
  if (!block) ErrDispOOMV();
  return block;
}

// Takes a void pointer because ListEmptyListF calls it for the items. It does not unlink the
// attribute; that is up to the caller.
ResultCode Free(void* handle) {
  _AttrS* attribute = LiveOrNull<_AttrS>(handle);
  if (!attribute) return kBadHandle;
  // Must come before the block is freed, since the array of wrappers lies in it.
  WrpDetachFromWrapperV(&attribute_wrappers, attribute->wrappers);
  if (attribute->value) Expect(MemFreeF(attribute->value), kNotFreed);
  // Set before the memory is given back, so that a stale handle does not pass for a live one while
  // the bytes remain.
  attribute->tag = kDeadTag;
  Expect(MemFreeF(attribute), kNotFreed);
  return kSuccess;
}

// Appends without looking for the same name, so a list can hold duplicates; Find then returns the
// first. The list is touched only once name and value both exist.
_AttrS* Add(_ListHeaderS* list, std::u16string_view name, std::u16string_view value) {
  name = TrimRight(name.substr(0, kMostName));
  auto* attribute = static_cast<_AttrS*>(MemAllocP(sizeof(_AttrS) + (name.size() + 1) * sizeof(char16_t)));
  if (!attribute) return nullptr;
  auto* own_name = reinterpret_cast<char16_t*>(attribute + 1);
  CopyCut(own_name, name.size() + 1, name);
  *attribute = {_AttrS::kTag, own_name, NewValue(value), {}, nullptr};
  // Free copes with the missing value, and the attribute is in no list yet.
  if (!attribute->value) {
    Free(attribute);
    return nullptr;
  }
  ListAppendItemV(list, attribute);
  return attribute;
}

_AttrS* First(const _ListHeaderS* list) { return list ? static_cast<_AttrS*>(list->head) : nullptr; }

// Ignores case. Returns null when no name matches, and also for a null list.
_AttrS* Find(const _ListHeaderS* list, std::u16string_view name) {
  _AttrS* attribute = First(list);
  while (attribute && !platform::EqualNoCase(attribute->name, name)) attribute = attribute->next;
  return attribute;
}

// Takes the text up to the next single ";" off the rest.
std::u16string TakePair(std::u16string_view& rest) {
  std::u16string pair;
  while (!rest.empty()) {
    // A doubled ";" stands for one in the text. "A=1;;2;B=3" gives "A=1;2" and leaves "B=3".
    const bool doubled = rest.starts_with(u";;");
    const char16_t c = rest.front();
    rest.remove_prefix(doubled ? 2 : 1);
    if (c == u';' && !doubled) break;
    pair += c;
  }
  return pair;
}

}  // namespace

// Tells the list code where the link lies in an attribute, so it has to run before anything is
// added.
void AttrInitListV(_ListHeaderS* list) {
  ListInitHeaderV(list, offsetof(_AttrS, next), kSinglyLinked, nullptr);
}

_AttrS* AttrAddAttrH(_ListHeaderS* list, const char16_t* name, const char16_t* value) {
  return list ? Add(list, TextOrEmpty(name), TextOrEmpty(value)) : nullptr;
}

// Reads "NAME=value;NAME=value". Names already in the list keep their value, so the first one
// wins. After an error the pairs added before it stay.
ResultCode AttrParseListF(_ListHeaderS* list, const char16_t* text) {
  if (!list) return kBadParameter;
  std::u16string_view rest = TextOrEmpty(text);
  // TakePair returns an empty pair once the rest is used up, which ends the loop.
  for (std::u16string pair = TakePair(rest); !pair.empty(); pair = TakePair(rest)) {
    const size_t equals = pair.find(u'=');
    if (equals == pair.npos) return kBadParameter;
    // The first "=" separates, so a value may contain others. Both views point into `pair`, which
    // is replaced in the next round; Add makes its own copies.
    const std::u16string_view whole = pair, name = whole.substr(0, equals);
    if (!Find(list, name) && !Add(list, name, whole.substr(equals + 1))) return kOutOfMemory;
  }
  return kSuccess;
}

// Appends to whatever the target already holds, and keeps what was copied when memory runs out.
ResultCode AttrCloneAttrListF(const _ListHeaderS* source, _ListHeaderS* target) {
  if (!source || !target) return kBadParameter;
  _AttrS* attribute = First(source);
  // The count is taken beforehand, so a list cloned into itself ends after its original items:
  // three become six instead of growing without end.
  for (uint32_t left = source->count; left > 0; --left, attribute = attribute->next) {
    if (!AttrAddAttrH(target, attribute->name, attribute->value)) return kOutOfMemory;
  }
  return kSuccess;
}

// Appends to the list in the order of the file. Attributes read before a failure remain in it.
ResultCode AttrLoadListFromUVltF(_BufFileS* file, _ListHeaderS* list) {
  if (!FileValidHndH(file)) return kBadHandle;
  if (!list) return kBadParameter;
  CheckedReader reader(file);
  for (uint32_t left = reader.Count(2 * sizeof(uint16_t)); left > 0 && reader; --left) {
    char16_t name_room[kMostName + 1], value_room[kMostValue + 1];
    const std::u16string_view name = reader.Name(name_room), value = reader.Name(value_room);
    // The reader is asked again because either text may have failed; a half-read attribute is not
    // added.
    if (reader && !Add(list, name, value)) return kOutOfMemory;
  }
  return reader.Finish(kNotRead);
}

// Writes the count, then name and value of each attribute in list order, which is the order the
// loader reads them in. Changing one side means changing the other.
ResultCode AttrSaveListToUVltF(_BufFileS* file, const _ListHeaderS* list) {
  if (!FileValidHndH(file)) return kBadHandle;
  if (!list) return kBadParameter;
  if (ResultCode result = FileWriteNByteF(file, &list->count, sizeof list->count)) return result;
  for (const _AttrS* attribute = First(list); attribute; attribute = attribute->next) {
    for (const char16_t* text : {attribute->name, static_cast<const char16_t*>(attribute->value)}) {
      FileWriteStrV(file, text, kNotWritten);
      // FileWriteStrV has no result used here, so the file is asked after each text.
      if (HasWritingFailed(file)) return kDestinationFull;
    }
  }
  return kSuccess;
}

// With a null list the attribute is only freed, so it must not be linked in any list then. It is
// freed even when the removal fails, and the handle is dead after either result.
ResultCode AttrDelAttrF(_ListHeaderS* list, _AttrS* attribute) {
  if (!AttrIsHndValidB(attribute)) return kBadHandle;
  // Unlinks first, as the link is part of the block that Free gives back.
  const ResultCode result = list ? ListRemoveItemF(list, attribute) : kSuccess;
  Free(attribute);
  return result;
}

void AttrDelAllAttrV(_ListHeaderS* list) {
  if (list) Expect(ListEmptyListF(list, Free), kNotAnAttribute);
}

_AttrS* AttrFindAttrH(const _ListHeaderS* list, const char16_t* name) {
  return Find(list, TextOrEmpty(name));
}

// Counts from 0: an `n` of 2 takes two steps and returns the third attribute. Past the end the
// result is null.
_AttrS* AttrGetNAttrH(const _ListHeaderS* list, uint32_t n) {
  _AttrS* attribute = First(list);
  while (attribute && n-- > 0) attribute = attribute->next;
  return attribute;
}

_AttrS* AttrGetNextH(_AttrS* attribute) { return AttrIsHndValidB(attribute) ? attribute->next : nullptr; }

bool AttrIsHndValidB(const void* attribute) { return HasTag(attribute, &_AttrS::tag, _AttrS::kTag); }

const char16_t* AttrGetNamePsz(_AttrS* attribute) {
  return AttrIsHndValidB(attribute) ? attribute->name : nullptr;
}

const char16_t* AttrGetValPsz(_AttrS* attribute) {
  if (!AttrIsHndValidB(attribute)) return nullptr;
  // A value lost for want of memory reads as empty text, so null always means a bad handle.
  return attribute->value ? attribute->value : u"";
}

// When memory runs out the old value is gone as well, and the attribute then reads as empty.
ResultCode AttrSetValF(_AttrS* attribute, const char16_t* value) {
  if (!AttrIsHndValidB(attribute)) return kBadHandle;
  // The new block is made before the old one is freed, so `value` may point into the attribute's
  // present value.
  char16_t* block = NewValue(TextOrEmpty(value));
  if (char16_t* old = std::exchange(attribute->value, block)) Expect(MemFreeF(old), kNotFreed);
  return block ? kSuccess : kOutOfMemory;
}

void AttrRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                          WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&attribute_wrappers, kind, create, detach, add_reference, release);
}

// The attribute keeps its wrappers in its own array, which Free hands back to be detached.
void* AttrGetWrapperObjP(_AttrS* attribute, uint32_t kind) {
  if (!AttrIsHndValidB(attribute)) return nullptr;
  return WrpGetWrapperObjP(attribute, &attribute_wrappers, kind, attribute->wrappers);
}
