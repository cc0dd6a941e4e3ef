// One record of a connection catalog, in each of its kinds (zqkrnl/catalog.h).
#pragma once

#include <string_view>

#include "environment/files/bytes.h"
#include "foundation/ciphers/secrets.h"
#include "platform/text.h"
#include "zqkrnl/catalog.h"

struct CatalogKind {
  std::string_view magic;
  uint32_t record_size;
  bool is_unicode = false, uses_aes = false;

  Secret secret() const { return uses_aes ? Secret::kCatalogKey : Secret::kScramblerTable; }
};
inline constexpr CatalogKind kKindC{.magic = "CAT30000", .record_size = 648};
inline constexpr CatalogKind kKindD{.magic = "DAT30000", .record_size = 656, .uses_aes = true};
inline constexpr CatalogKind kKindU{
    .magic = "UAT30000", .record_size = 1280, .is_unicode = true, .uses_aes = true};

// These return one of the three kinds above, or null.
const CatalogKind* KindOf(const _CatHeaderS& header);
const CatalogKind* KindOf(bool is_unicode, bool uses_aes);

inline constexpr uint8_t kRecordTag = '~', kRecordSentinel = '*';
inline constexpr size_t kMostNameLength = std::size(_CatEntryS{}.connection_name) - 1;

using RecordRoom = SecretBytes<kKindU.record_size>;

// Returns the text in a field of a record, which may lack its terminator when it comes from outside.
template <size_t Size>
std::u16string_view TextIn(const char16_t (&field)[Size]) {
  return {field, platform::wcsnlen(field, Size)};
}

// Returns whether the installation has the secret. The user is told when it is missing, unless `silent`.
bool HasSecret(Secret secret, bool silent = false);

// A connection's name as it is kept and looked for: cut to its size, without trailing blanks, upper case.
struct ConnectionName {
  explicit ConnectionName(const char16_t* name);  // null stands for no name; 16 characters need no terminator
  // Returns whether this is the name in an entry's field, in any case of letters.
  bool Is(const char16_t* stored) const;
  void PutInto(_CatEntryS& entry) const;

  char16_t text[kMostNameLength + 1] = {};
  size_t length;
};

// Returns kBadRecord for a record that is damaged or whose parameters the database interface refuses: the
// entry then holds what was read. Returns kBadParameter for a record of another size, or without the secret.
ResultCode DecodeRecord(const CatalogKind& kind, ByteView record, _CatEntryS& entry);
// Returns kNotSupported for any kind but U: the others have no room for the parameters. A failure leaves the
// record as it was.
ResultCode EncodeRecord(const CatalogKind& kind, const _CatEntryS& entry, uint8_t* record);
// Makes a record of kind D from one of kind C. Their layouts agree, so the parameters stay as they are.
// Returns kBadRecord for a damaged record.
ResultCode RescrambleCAsD(ByteView record, uint8_t* result);
// Replaces parameters of the older form, in the first half of the entry's block. Returns kBadRecord when they
// are refused.
ResultCode ConvertOldParameters(_CatEntryS& entry);

inline constexpr uint32_t kMostRecordsAtOnce = 32;
// Returns the index of the first record that has the name or is damaged, or the number of records when there
// is none.
uint32_t SkipOtherConnections(const CatalogKind& kind, ByteView records, const ConnectionName& name);
