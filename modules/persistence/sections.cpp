// Persistence items as a section of a local file. The fields of a record:
//
//   u32 category | u32 type | u32 size, tag | u32 size, valid | u32 size, user data
#include "environment/files/checked_reader.h"
#include "modules/direct_section.h"
#include "modules/persistence/item.h"
#include "zqkrnl/prg.h"

using namespace persistence;

namespace {

constexpr uint32_t kNotRead = MainPlace(10), kOtherTag = MainPlace(11), kTooLarge = MainPlace(12);

// Returns whether an item belongs into the file of a level. The local levels have files of their own, and all
// other formats go together into any other file.
bool BelongsToLevel(const Head& head, uint32_t level) {
  const std::optional<FormatKey> key = FormatKey::Of(head);
  if (IsLocalLevel(level)) return key && key->level == level;
  return !key || !IsLocalLevel(key->level);
}

// Returns whether a reader will take the item. One that is refused would cost the whole file at every start.
bool CanBeReadBack(const Head& head) {
  if (head.tag.size() <= kPersMostTag && head.valid.size() <= kPersMostValid &&
      head.user_data.size() <= kPersMostUserData)
    return true;
  ReportAndBreak(kBufferTooShort, kTooLarge);
  return false;
}

template <uint32_t kMost>
Bytes ReadCounted(CheckedReader& reader, char (&room)[kMost]) {
  const auto size = reader.Number<uint32_t>();
  return reader.Fits(size, kMost) && reader.Block(room, size) ? Bytes(room, size) : Bytes();
}

}  // namespace

ResultCode PersWriteItemsF(_BufFileS* file, uint32_t category, const void* user_data, uint32_t user_data_size,
                           uint32_t level) {
  if (!FileValidHndH(file)) return kBadHandle;
  const Bytes key = BytesAt(user_data, user_data_size);
  DirectSectionWriter writer(file);
  const auto is_wanted = [&](const Head& head) {
    return head.category == category && (key.empty() || head.user_data == key) &&
           (category != kPersToolFormats || BelongsToLevel(head, level));
  };
  ForEachItem(is_wanted, [&](const _PersItemS* item) {
    if (!writer || !CanBeReadBack(item->head)) return kSuccess;
    writer.BeginRecord(_PersItemS::kTag);
    writer.Number(category);
    writer.Number(item->head.type);
    for (Bytes bytes : {item->head.tag, item->head.valid, item->head.user_data}) writer.Counted(bytes);
    writer.EndRecord(item->data);
    return kSuccess;
  });
  return writer.Finish();
}

ResultCode persistence::ReadItems(_BufFileS* file, Existing existing) {
  if (!FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file, CheckedReader::kDirect);
  while (reader.Marker<uint32_t>()) {
    if (reader.Number<uint16_t>() != _PersItemS::kTag && reader) ReportAndBreak(kBadRecord, kOtherTag);
    char tag[kPersMostTag], valid[kPersMostValid], user_data[kPersMostUserData];
    const Head head = {.category = reader.Number<uint32_t>(),
                       .type = reader.Number<uint32_t>(),
                       .tag = ReadCounted(reader, tag),
                       .valid = ReadCounted(reader, valid),
                       .user_data = ReadCounted(reader, user_data)};
    if (!reader) break;
    ResultCode result = kSuccess;
    const siblings::BlobHandle data = siblings::BlobFromFileH(file, &result);
    if (!result) result = AdoptItem(head, data, existing);
    if (result != kSuccess) return result;
  }
  return reader.Finish(kNotRead) == kSuccess ? kSuccess : kAlreadyShown;
}

ResultCode PersReadItemsF(_BufFileS* file) { return ReadItems(file, Existing::kReplaced); }

ResultCode PersSaveCatToUVltF(_BufFileS* file, uint32_t category, const void* user_data,
                              uint32_t user_data_size) {
  if (category == kPersToolFormats) {
    for (uint32_t level : {kPersWorkstation, kPersUser})
      WriteLocalFiles(PrgGetSysNamePsz(), PrgGetNamePsz(), level);
  }
  return PersWriteItemsF(file, category, user_data, user_data_size, kPersAllLevels);
}

ResultCode PersLoadCatFromUVltF(_BufFileS* file, uint32_t category) {
  if (category == kPersToolFormats) {
    for (uint32_t level : {kPersWorkstation, kPersUser})
      ReadLocalFile(PrgGetSysNamePsz(), PrgGetNamePsz(), level, Existing::kReplaced);
  }
  return PersReadItemsF(file);
}

void PersToolFormatHookV() {}
