// Repository blobs in memory. Each stands in its module's list and in the data instance's index of its bank.
#include "modules/repository_blobs.h"

#include <unordered_map>

#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "modules/override_index.h"
#include "siblings/controls.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"

using namespace siblings;

namespace {

// Keeps blob records reachable in two ways: by name through the index of a bank, and one after
// another through the list of their module. VltBlobModAddBlobF joins a record to both, and
// VltBlobDelBlobF takes it out of both before its memory goes. Records may share their data, so
// Hold and LetGo count the records of each data handle. All of this is kept per data instance, and
// IndexOf makes the tables when they are first needed.
constexpr uint32_t kNotUnlinked = VltBlobPlace(0), kDataNotFreed = VltBlobPlace(1),
                   kNotFreed = VltBlobPlace(2);
constexpr uint32_t kTextName = 2143;

using BlobIndex = OverrideIndex<_VltBlobS, IndexOrder::kNewestFirst>;

struct Blobs {
  BlobIndex banks[kBankCount];
  std::unordered_map<BlobHandle, uint32_t> holders;  // counts records only: a control may own the data, too
};

InstanceTable<Blobs> all_blobs;

// Returns null without a data instance and for a bad bank. An instance that was started without kStartBlobs
// loads modules all the same, and gets its indexes here.
BlobIndex* IndexOf(uint32_t bank) {
  const uint32_t instance = MisGetCurDataInstIdU();
  if (!all_blobs.Current() && instance < kMostInstances) all_blobs.Make(instance);
  Blobs* blobs = all_blobs.Current();
  return blobs && bank < kBankCount ? &blobs->banks[bank] : nullptr;
}

void Hold(BlobHandle data) {
  ++all_blobs.Current()->holders[data];
  BlobSetFlagsV(data, BlobGetFlagsU(data) | kBlobOwnedByRecord);
}

// The owner flag goes only with the last record: of two records that share data, the first to
// leave brings the count from 2 to 1 and keeps the flag. Flags are changed before BlobFreeF, as
// the handle may be dead after it.
void LetGo(BlobHandle data) {
  auto& holders = all_blobs.Current()->holders;
  if (--holders[data] == 0) {
    holders.erase(data);
    BlobSetFlagsV(data, BlobGetFlagsU(data) & ~kBlobOwnedByRecord);
  }
  Expect(BlobFreeF(data), kDataNotFreed);
}

void Free(_VltBlobS& blob) {
  blob.tag = kDeadTag;
  Expect(MemFreeF(&blob), kNotFreed);
}

// Makes a record that has only its tag and texts. Returns null without memory.
_VltBlobS* Allocate(std::u16string_view name, std::u16string_view description) {
  // The 2 leaves room for both terminators: a name of 3 units and a description of 5 take 10, with
  // the description at unit 4. Neither terminator is written here, so the block has to come zeroed
  // from MemAllocP.
  const size_t units = name.size() + description.size() + 2;
  auto* blob = static_cast<_VltBlobS*>(MemAllocP(sizeof(_VltBlobS) + units * sizeof(char16_t)));
  if (!blob) return nullptr;
  auto* first = reinterpret_cast<char16_t*>(blob + 1);
  char16_t* second = std::ranges::copy(name, first).out + 1;
  std::ranges::copy(description, second);
  blob->tag = _VltBlobS::kTag;
  blob->name = first;
  blob->description = second;
  return blob;
}

}  // namespace

ResultCode VltBlobInitTaskF(uint32_t instance) { return all_blobs.Make(instance); }

// ---- The index of a bank

_VltBlobS* VltBlobFindH(uint32_t bank, const char16_t* name) {
  BlobIndex* index = IndexOf(bank);
  if (!index) return nullptr;
  if (!name) return index->First();
  char16_t cut[kMostVltBlobText + 1];
  // Records are stored under names that went through the same NameOf, so an overlong name still
  // finds its record.
  CopyCut(cut, NameOf(name, kMostVltBlobText));
  return index->Find(cut);
}

_VltBlobS* VltBlobFindFirstH(uint32_t bank) { return VltBlobFindH(bank, nullptr); }
_VltBlobS* VltBlobFindNextH(_VltBlobS* blob) { return VltBlobValidHndH(blob) ? blob->next : nullptr; }

uint32_t VltBlobGetCountU(uint32_t bank) {
  const BlobIndex* index = IndexOf(bank);
  return index ? index->Count() : 0;
}

// Asks for the first record anew each time, since deleting frees the one just used. An empty or
// bad bank gives null, whose kBadHandle ends the loop.
void VltBlobDelAllV(uint32_t bank) {
  while (VltBlobDelBlobF(VltBlobFindFirstH(bank)) == kSuccess) continue;
}

// ---- The list of a module

void VltBlobInitModListV(_ListHeaderS* list) {
  // A record has two pairs of links; the list must use this one, as next and previous belong to
  // the index.
  ListInitHeaderV(list, offsetof(_VltBlobS, next_in_module), offsetof(_VltBlobS, previous_in_module),
                  nullptr);
}

_VltBlobS* VltBlobModFindFirstH(_ModuleS* module, uint32_t bank) {
  const _ListHeaderS* list = ModGetVltBlobListPt(module, bank);
  return list ? static_cast<_VltBlobS*>(list->head) : nullptr;
}

_VltBlobS* VltBlobModFindNextH(_VltBlobS* blob) {
  return VltBlobValidHndH(blob) ? blob->next_in_module : nullptr;
}

_VltBlobS* VltBlobModFindH(_ModuleS* module, uint32_t bank, const char16_t* name) {
  _VltBlobS* blob = VltBlobModFindFirstH(module, bank);
  if (!name) return blob;
  // A new name, as while loading, needs no walk through the list.
  if (!VltBlobFindH(bank, name)) return nullptr;
  // The index covers the whole bank, so its hit may belong to another module; only the walk
  // decides.
  const std::u16string_view wanted = NameOf(name, kMostVltBlobText);
  while (blob && blob->name != wanted) blob = blob->next_in_module;
  return blob;
}

ResultCode VltBlobModAddBlobF(_ModuleS* module, uint32_t bank, const char16_t* name,
                              const char16_t* description, uint32_t language, BlobHandle data,
                              _VltBlobS** added) {
  if (added) *added = nullptr;
  _ListHeaderS* list = ModGetVltBlobListPt(module, bank);
  if (!list) return kSuccess;
  BlobIndex* index = IndexOf(bank);
  _VltBlobS* blob = Allocate(NameOf(name, kMostVltBlobText), NameOf(description, kMostVltBlobText));
  if (blob) {
    blob->module = module;
    blob->data = data;
    blob->language = language;
    blob->bank = bank;
  }
  // Linking to the index can fail, so it comes before the list and the count, which then never
  // have to be undone. On this failure the caller's share of the data is given up here, and the
  // caller must not free it again.
  if (!blob || !index || index->Link(blob).result != kSuccess) {
    if (blob) Free(*blob);
    Expect(BlobFreeF(data), kDataNotFreed);
    return kOutOfMemory;
  }
  ListInsItemV(list, blob);
  Hold(data);
  if (added) *added = blob;
  return kSuccess;
}

ResultCode VltBlobModCloneAllVltBlobF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                      uint32_t target_bank) {
  // Without a target list VltBlobModAddBlobF would succeed without taking the data, and the
  // reference added in each round would never be given back.
  if (!ModGetVltBlobListPt(target, target_bank)) return kSuccess;
  for (_VltBlobS* blob = VltBlobModFindFirstH(source, source_bank); blob; blob = blob->next_in_module) {
    BlobRetainH(blob->data);
    if (ResultCode result = VltBlobModAddBlobF(target, target_bank, blob->name, blob->description,
                                               blob->language, blob->data, nullptr))
      return result;
  }
  return kSuccess;
}

// ---- One blob

_VltBlobS* VltBlobValidHndH(_VltBlobS* blob) {
  return all_blobs.Current() ? LiveOrNull<_VltBlobS>(blob) : nullptr;
}

const char16_t* VltBlobGetNamePsz(_VltBlobS* blob) { return VltBlobValidHndH(blob) ? blob->name : nullptr; }

const char16_t* VltBlobGetDescPsz(_VltBlobS* blob) {
  return VltBlobValidHndH(blob) ? blob->description : nullptr;
}

BlobHandle VltBlobGetBlobH(_VltBlobS* blob) { return VltBlobValidHndH(blob) ? blob->data : nullptr; }

ResultCode VltBlobDelBlobF(_VltBlobS* blob) {
  if (!VltBlobValidHndH(blob)) return kBadHandle;
  // The links and the data handle are read from the record, so its memory goes last. The module
  // must still be alive, as its list is changed here.
  ListRemoveItemV(&blob->module->blobs[blob->bank], blob);
  Expect(IndexOf(blob->bank)->Unlink(blob).result, kNotUnlinked);
  LetGo(blob->data);
  Free(*blob);
  return kSuccess;
}

ResultCode VltBlobGetPropInfoF(_VltBlobS* blob, uint32_t row, char16_t* name, uint32_t name_size,
                               char16_t* value, uint32_t value_size) {
  // Row 0 is a fixed pair that needs no record, so it is answered even for a bad handle; row 1 is
  // the name.
  if (row > 1 || !name || !value) return kNotFound;
  if (row == 0) {
    CopyCut(name, name_size, u"dummy name");
    CopyCut(value, value_size, u"dummy value");
    return kSuccess;
  }
  if (!VltBlobValidHndH(blob)) return kBadHandle;
  constexpr CtlrPropertyRow kNameRow = {kTextName, offsetof(_VltBlobS, name), CtlrPropertyRow::kTextPointer};
  return CtlrGetPropInfoF(0, blob, kNameRow, name, name_size, value, value_size);
}
