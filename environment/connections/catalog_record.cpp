// Before it is scrambled, a record is the entry's fields in the serializer's aligned form, then zeros:
//
//             '~'  name  password  DBMS  driver  its type  user  type  language  paths  company  block  '*'
//   kind U    0    2     36        118   152     172       176   210   211       212    724      758    1276
//   C and D   0    1     18        59    76      88        92    109   110       111    367      384    644
#include "environment/connections/catalog_record.h"

#include <algorithm>
#include <array>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/db.h"
#include "zqkrnl/kxfileserializer.h"
#include "zqkrnl/kxstream.h"
#include "zqkrnl/strcrypt.h"

namespace {

constexpr uint32_t kUnscramble = 0, kScramble = 1;
constexpr uint32_t kScratchSize = 2048, kOldParametersSize = 256, kAnsiSentinelOffset = 644;

template <class Entry, class Visit>
void VisitFields(const CatalogKind& kind, Entry& entry, Visit visit) {
  visit(entry.tag);
  visit(entry.connection_name);
  visit(entry.password);
  visit(entry.dbms_name);
  visit(entry.driver_id);
  visit(entry.password_type);
  visit(entry.user_code);
  visit(entry.connection_type);
  visit(entry.language);
  visit(entry.micro_repository_paths);
  visit(entry.company_code);
  visit(ByteRoom(entry.parameters, kind.is_unicode ? sizeof entry.parameters : kOldParametersSize));
  visit(entry.reserved);
  visit(entry.sentinel);
}

struct FieldReader {
  template <uint32_t Size>
  void operator()(char16_t (&text)[Size]) {
    serializer.ReadF(text, Size, kStringFixed);
    text[Size - 1] = 0;
  }
  void operator()(std::integral auto& number) { serializer.ReadF(&number); }
  void operator()(ByteRoom bytes) { serializer.ReadF(bytes.data(), static_cast<uint32_t>(bytes.size())); }
  KXFileSerializer& serializer;
};

struct FieldWriter {
  template <uint32_t Size>
  void operator()(const char16_t (&text)[Size]) {
    serializer.WriteF(text, Size, kStringFixed);
  }
  void operator()(std::integral auto number) { serializer.WriteF(number); }
  void operator()(ByteRoom bytes) { serializer.WriteF(bytes.data(), static_cast<uint32_t>(bytes.size())); }
  KXFileSerializer& serializer;
};

ResultCode Unscramble(const CatalogKind& kind, ByteView record, RecordRoom& plain) {
  if (record.size() != kind.record_size) return kBadParameter;
  std::ranges::copy(record, plain.bytes);
  return StrExtScrambleF(plain.bytes, kind.record_size, kind.uses_aes, kUnscramble);
}

std::u16string_view NameIn(const char16_t* field) {
  return field ? TrimRight({field, platform::wcsnlen(field, kMostNameLength)}) : u"";
}

// Each 16 bytes of a record of kind U are enciphered on their own. These four blocks of its eighty tell
// whether it is sound and whose it is.
struct RecordEnds {
  uint8_t tag, gap;
  char16_t name_and_more[23];
  uint8_t last_block[16];

  static constexpr size_t kFrontSize = 48, kLastBlockOffset = sizeof(_CatEntryS) - sizeof last_block;
  bool IsSound() const {
    return tag == kRecordTag &&
           last_block[offsetof(_CatEntryS, sentinel) - kLastBlockOffset] == kRecordSentinel;
  }
};
static_assert(offsetof(RecordEnds, last_block) == RecordEnds::kFrontSize && sizeof(RecordEnds) == 64);

uint32_t SkipByTheirEnds(const uint8_t* records, uint32_t count, const ConnectionName& name) {
  Wiped<std::array<RecordEnds, kMostRecordsAtOnce>> ends;  // the password begins after the name
  for (uint32_t i = 0; i < count; ++i, records += kKindU.record_size) {
    std::memcpy(&ends[i], records, RecordEnds::kFrontSize);
    std::memcpy(ends[i].last_block, records + RecordEnds::kLastBlockOffset, sizeof ends[i].last_block);
  }
  if (StrExtScrambleF(&ends[0].tag, count * sizeof(RecordEnds), kKindU.uses_aes, kUnscramble)) return 0;
  uint32_t place = 0;
  while (place < count && ends[place].IsSound() && !name.Is(ends[place].name_and_more)) ++place;
  return place;
}

}  // namespace

const CatalogKind* KindOf(const _CatHeaderS& header) {
  for (const CatalogKind* kind : {&kKindU, &kKindD, &kKindC}) {
    if (kind->magic == std::string_view(header.magic, sizeof header.magic)) return kind;
  }
  return nullptr;
}

const CatalogKind* KindOf(bool is_unicode, bool uses_aes) {
  if (is_unicode) return uses_aes ? &kKindU : nullptr;
  return uses_aes ? &kKindD : &kKindC;
}

bool HasSecret(Secret secret, bool silent) {
  SecretBytes<32> value;
  if (ReadSecret(secret, value.bytes)) return true;
  if (!silent) ShowMissingSecret(secret);
  return false;
}

ConnectionName::ConnectionName(const char16_t* name) : length(CopyCut(text, NameIn(name))) {
  platform::_wcsupr(text, std::size(text));
}

bool ConnectionName::Is(const char16_t* stored) const {
  return std::ranges::equal(NameIn(stored), std::u16string_view(text, length), {}, platform::towupper);
}

void ConnectionName::PutInto(_CatEntryS& entry) const { std::ranges::copy(text, entry.connection_name); }

ResultCode DecodeRecord(const CatalogKind& kind, ByteView record, _CatEntryS& entry) {
  entry = {};
  RecordRoom plain;
  if (ResultCode result = Unscramble(kind, record, plain)) return result;
  KXFileSerializerMem serializer(plain.bytes, kind.record_size,
                                 kind.is_unicode ? kSerializeAlignedUtf16 : kSerializeAlignedAnsi,
                                 kScratchSize);
  VisitFields(kind, entry, FieldReader{serializer});
  std::fill(entry.connection_name + NameIn(entry.connection_name).size(), std::end(entry.connection_name), 0);
  if (serializer.IsInErrorB() || entry.tag != kRecordTag || entry.sentinel != kRecordSentinel)
    return kBadRecord;
  return kind.is_unicode ? kSuccess : ConvertOldParameters(entry);
}

ResultCode EncodeRecord(const CatalogKind& kind, const _CatEntryS& entry, uint8_t* record) {
  if (&kind != &kKindU) return kNotSupported;
  Wiped<_CatEntryS> marked(entry);
  marked.tag = kRecordTag;
  marked.sentinel = kRecordSentinel;
  RecordRoom room;
  KXStreamMem stream(room.bytes, kind.record_size, true, false);
  KXFileSerializerMem serializer(&stream, kSerializeAlignedUtf16, kScratchSize);
  VisitFields(kind, marked, FieldWriter{serializer});
  if (!Expect(serializer.IsInErrorB(), Place(Module::ENVMAIN, 40))) return kAlreadyShown;
  if (ResultCode result = StrExtScrambleF(room.bytes, kind.record_size, kind.uses_aes, kScramble))
    return result;
  std::ranges::copy(room.bytes, record);
  return kSuccess;
}

ResultCode RescrambleCAsD(ByteView record, uint8_t* result) {
  RecordRoom room;
  if (ResultCode failure = Unscramble(kKindC, record, room)) return failure;
  // With another installation's table the record becomes noise, which must not be stored for good.
  if (room.bytes[0] != kRecordTag || room.bytes[kAnsiSentinelOffset] != kRecordSentinel) return kBadRecord;
  if (ResultCode failure = StrExtScrambleF(room.bytes, kKindD.record_size, kKindD.uses_aes, kScramble))
    return failure;
  std::copy_n(room.bytes, kKindD.record_size, result);
  return kSuccess;
}

ResultCode ConvertOldParameters(_CatEntryS& entry) {
  SecretBytes<kOldParametersSize> old;
  std::copy_n(entry.parameters, kOldParametersSize, old.bytes);
  std::ranges::fill(entry.parameters, 0);
  return DbParCnvOldF(entry.driver_id, old.bytes, entry.parameters, 1) == kSuccess ? kSuccess : kBadRecord;
}

uint32_t SkipOtherConnections(const CatalogKind& kind, ByteView records, const ConnectionName& name) {
  const auto count = static_cast<uint32_t>(records.size() / kind.record_size);
  if (&kind == &kKindU) return SkipByTheirEnds(records.data(), count, name);
  Wiped<_CatEntryS> entry;
  uint32_t place = 0;
  while (place < count &&
         DecodeRecord(kind, records.subspan(place * kind.record_size, kind.record_size), entry) == kSuccess &&
         !name.Is(entry.connection_name))
    ++place;
  return place;
}
