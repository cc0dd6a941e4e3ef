// Lines and keys in the buffers of callers. After raw data of an odd size nothing is aligned, so all that
// lies in such a buffer is reached through memcpy.
#include <utility>

#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"

namespace {

constexpr uint32_t kKeyNotConverted = Place(Module::FLDATTR, 2);
constexpr char16_t kBlanks[8] = {kBlank, kBlank, kBlank, kBlank, kBlank, kBlank, kBlank, kBlank};

const uint8_t* BytesAt(const void* buffer) { return static_cast<const uint8_t*>(buffer); }
uint8_t* BytesAt(void* buffer) { return static_cast<uint8_t*>(buffer); }

size_t SizeOfSlots(const KXGrp* group, uint32_t flags) {
  size_t size = 0;
  for (const _FldS& field : FieldsOf(group, flags)) size += field.DbValue().ByteSize();
  return size;
}

ResultCode CopySlots(const KXGrp* group, uint32_t flags, void* buffer) {
  if (FieldsOf(group, flags).empty()) return kNotFound;
  if (!buffer) return kBadParameter;
  uint8_t* at = BytesAt(buffer);
  for (const _FldS& field : FieldsOf(group, flags)) at = std::ranges::copy(field.DbValue().Bytes(), at).out;
  return kSuccess;
}

// Calls `visit` with each key field and the place of its slot in the key. It may raise events. Even if these
// change the fields, the walk stays within the size that the key had when the caller made room for it.
template <class Byte, class Visit>
ResultCode WalkKey(KXGrp* group, Byte* key, Visit visit) {
  if (FieldsOf(group, kOnlyKeys).empty()) return kNotFound;
  if (!key) return kBadParameter;
  std::span<Byte> rest(key, SizeOfSlots(group, kOnlyKeys));
  return WalkFields(*group, kOnlyKeys, [&](_FldS& field) -> ResultCode {
    const size_t size = field.DbValue().ByteSize();
    if (size > rest.size()) return kBufferTooShort;
    return visit(field, std::exchange(rest, rest.subspan(size)).first(size));
  });
}

// Converts the field's value to db form. Returns false when the field is gone.
bool BringToDbForm(_FldS& field, bool with_event) {
  const FieldRef living(&field);
  Expect(FldExCnvValToDbValF(&field, with_event, true), kKeyNotConverted);
  return bool(living);
}

// Returns the size of a text without its trailing blanks. Both sizes count bytes.
size_t SizeWithoutBlanks(const uint8_t* text, size_t size) {
  while (size >= sizeof kBlanks && memcmp(text + size - sizeof kBlanks, kBlanks, sizeof kBlanks) == 0)
    size -= sizeof kBlanks;
  while (size > 0 && memcmp(text + size - sizeof kBlank, kBlanks, sizeof kBlank) == 0) size -= sizeof kBlank;
  return size;
}

void PutBlanks(uint8_t* text, size_t size) {
  for (; size >= sizeof kBlanks; size -= sizeof kBlanks)
    memcpy(text + size - sizeof kBlanks, kBlanks, sizeof kBlanks);
  for (; size > 0; size -= sizeof kBlank) memcpy(text + size - sizeof kBlank, kBlanks, sizeof kBlank);
}

}  // namespace

// ---- Whole lines

uint32_t FldComputeAllGrpFldValSizeU(const char16_t* group) {
  return static_cast<uint32_t>(SizeOfSlots(KXGrp::FindGrpPo(group), 0));
}

ResultCode FldCopyAllGrpFldToBufF(const char16_t* group, void* line) {
  return CopySlots(KXGrp::FindGrpPo(group), 0, line);
}

uint32_t FldGrpPackLineBufU(const char16_t* group, const void* line, void* compact) {
  if (!line || !compact) return 0;
  const uint8_t* from = BytesAt(line);
  uint8_t* to = BytesAt(compact);
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group))) {
    const Slot slot = field.DbValue();
    const bool is_text = slot.content == Content::kText;
    const size_t size = is_text ? SizeWithoutBlanks(from, slot.ByteSize()) : slot.width;
    const auto count = static_cast<uint32_t>(is_text ? size / sizeof(char16_t) : size);
    memcpy(to, &count, sizeof count);
    memcpy(to + sizeof count, from, size);
    to += sizeof count + size;
    from += slot.ByteSize();
  }
  return static_cast<uint32_t>(to - BytesAt(compact));
}

void FldGrpUnpackLineBufV(const char16_t* group, const void* compact, void* line) {
  if (!compact || !line) return;
  const uint8_t* from = BytesAt(compact);
  uint8_t* to = BytesAt(line);
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group))) {
    const Slot slot = field.DbValue();
    uint32_t count;
    memcpy(&count, from, sizeof count);
    const size_t size = size_t{count} * slot.UnitSize(), kept = std::min(size, slot.ByteSize());
    memcpy(to, from + sizeof count, kept);
    if (slot.content == Content::kText) PutBlanks(to + kept, slot.ByteSize() - kept);
    from += sizeof count + size;
    to += slot.ByteSize();
  }
}

// ---- Keys

uint32_t FldGrpGetPrimKeyValSizeU(const char16_t* group) {
  return static_cast<uint32_t>(SizeOfSlots(KXGrp::FindGrpPo(group), kOnlyKeys));
}

ResultCode FldGrpCopyPrimKeyValToBufF(const char16_t* group, void* key) {
  return CopySlots(KXGrp::FindGrpPo(group), kOnlyKeys, key);
}

ResultCode FldGrpExCopyPrimKeyValToBufF(const char16_t* group, void* key, bool convert, bool with_event) {
  if (!convert) return FldGrpCopyPrimKeyValToBufF(group, key);
  return WalkKey(KXGrp::FindGrpPo(group), BytesAt(key), [&](_FldS& field, std::span<uint8_t> slot) {
    if (BringToDbForm(field, with_event)) memcpy(slot.data(), field.db_value, slot.size());
    return kSuccess;
  });
}

ResultCode FldGrpSetPrimKeyValFromBufF(const char16_t* group_name, const void* key, bool unchanged) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  const ResultCode result = WalkKey(group, BytesAt(key), [&](_FldS& field, std::span<const uint8_t> slot) {
    const FieldRef living(&field);
    memmove(field.db_value, slot.data(), slot.size());
    field.state |= kValDbValid;
    FldExCnvDbValToValF(&field, unchanged, 0);
    if (!unchanged && living) Apply(field, kEntered);
    return kSuccess;
  });
  if (result || !KXGrp::IsGrpValidB(group)) return result;
  return WalkFields(*group, kOnlyKeys, [](_FldS& field) {  // the whole key is set before the first event
    const FieldRef living(&field);
    RaiseFieldEvent(kEventFldDbToValue, field);
    if (living) RaiseAnswerChanged(field, kReasonFromDb);
    return kSuccess;
  });
}

ResultCode FldGrpCopyPrimKeyBufToLineBufF(const char16_t* group, const void* key, void* line) {
  const FieldsOf fields(KXGrp::FindGrpPo(group));
  if (fields.empty()) return kNotFound;
  if (!key || !line) return kBadParameter;
  const uint8_t* from = BytesAt(key);
  uint8_t* to = BytesAt(line);
  for (const _FldS& field : fields) {
    const size_t size = field.DbValue().ByteSize();
    if (field.Has(kAttrKey)) memmove(to, std::exchange(from, from + size), size);
    to += size;
  }
  return kSuccess;
}

int32_t FldCmpPrimKeyF(const char16_t* group, const void* key, bool with_event) {
  const ResultCode result =
      WalkKey(KXGrp::FindGrpPo(group), BytesAt(key), [&](_FldS& field, std::span<const uint8_t> slot) {
        const bool equal =
            BringToDbForm(field, with_event) && std::ranges::equal(slot, field.DbValue().Bytes());
        return equal ? kSuccess : kPrimaryKeyChanged;
      });
  return result == kSuccess || result == kNotFound ? 0 : -1;
}
