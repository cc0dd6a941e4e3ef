// The catalog file. Its count comes from outside: nothing is allocated or written on its word alone.
#include "environment/connections/catalog.h"

#include <algorithm>
#include <cstdio>

#include "environment/settings.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/desktop.h"
#include "platform/files.h"
#include "platform/runtime_files.h"
#include "platform/sharing.h"
#include "zqkrnl/mem.h"

using namespace platform;

namespace {

// ---- Bytes and records

uint64_t OffsetOf(const CatalogKind& kind, uint32_t index) {
  return sizeof(_CatHeaderS) + uint64_t{index} * kind.record_size;
}

uint64_t SizeOf(int32_t descriptor) { return std::max<int64_t>(_lseek(descriptor, 0, SEEK_END), 0); }

ResultCode WriteAt(int32_t descriptor, uint64_t offset, const void* data, size_t size) {
  size_t written;
  const bool is_done = _lseek(descriptor, static_cast<int64_t>(offset), SEEK_SET) >= 0 &&
                       WriteDescriptor(descriptor, data, size, written) && written == size;
  return is_done ? kSuccess : kEndOfFile;
}

// Writes the header of a catalog with `count` records. `mirror` gets it, too, but only after the file.
ResultCode WriteHeader(int32_t descriptor, const CatalogKind& kind, uint32_t count,
                       _CatHeaderS* mirror = nullptr) {
  _CatHeaderS header{{}, count};
  kind.magic.copy(header.magic, sizeof header.magic);
  if (ResultCode result = WriteAt(descriptor, 0, &header, sizeof header)) return result;
  if (mirror) *mirror = header;
  return kSuccess;
}

ResultCode ReadRecord(int32_t descriptor, const CatalogKind& kind, uint32_t index, void* record) {
  return ReadAt(descriptor, OffsetOf(kind, index), record, kind.record_size) ? kEndOfFile : kSuccess;
}

// Writes the record at its index, but refuses one that would leave a gap after the last.
ResultCode WriteRecord(int32_t descriptor, const CatalogKind& kind, uint32_t index, const void* record) {
  if (index > 0 && OffsetOf(kind, index) > SizeOf(descriptor)) return kEndOfFile;
  return WriteAt(descriptor, OffsetOf(kind, index), record, kind.record_size);
}

ResultCode ReadEntry(int32_t descriptor, const CatalogKind& kind, uint32_t index, _CatEntryS& entry) {
  RecordRoom record;
  if (ResultCode result = ReadRecord(descriptor, kind, index, record.bytes)) return result;
  return DecodeRecord(kind, {record.bytes, kind.record_size}, entry);
}

// Returns whether a record is damaged. Searches stop there, so no connection after it is ever found. Under a
// wrong key all records seem damaged.
bool HasDamagedRecord(int32_t descriptor, const _CatHeaderS& header) {
  const uint32_t count = CountWholeRecords(descriptor, header);
  for (uint32_t index = 0; index < count; ++index) {
    Wiped<_CatEntryS> entry;
    if (ReadEntry(descriptor, *KindOf(header), index, entry) == kBadRecord) return true;
  }
  return false;
}

// Cuts the catalog to `count` records. The header is written first: bytes after the last record do no harm,
// missing ones would.
ResultCode CutTo(int32_t descriptor, const CatalogKind& kind, uint32_t count, _CatHeaderS* mirror = nullptr) {
  if (ResultCode result = WriteHeader(descriptor, kind, count, mirror)) return result;
  return _chsize(descriptor, static_cast<int64_t>(OffsetOf(kind, count))) == 0 ? kSuccess : kEndOfFile;
}

ResultCode WriteAllRecords(int32_t descriptor, const CatalogKind& kind, ByteView records) {
  if (ResultCode result = WriteAt(descriptor, sizeof(_CatHeaderS), records.data(), records.size()))
    return result;
  return CutTo(descriptor, kind, static_cast<uint32_t>(records.size() / kind.record_size));
}

// Replaces all records. A crash leaves the whole old catalog or the whole new one; only where the folder lets
// no file be replaced are the records written over the old ones.
ResultCode ReplaceRecords(int32_t descriptor, const CatalogKind& kind, ByteView records) {
  const std::u16string path = PathOfOpenFile(descriptor), work_path = path + u".WRK";
  OwnedDescriptor work(path.empty() ? kNoDescriptor : CreateWorkFile(work_path.c_str()));
  if (!work.is_open()) return WriteAllRecords(descriptor, kind, records);
  const bool is_written = WriteAllRecords(work, kind, records) == kSuccess;
  if (is_written && ReplaceOpenFile(descriptor, work)) {
    work.Release();
    return kSuccess;
  }
  const bool is_forbidden = is_written && GetLastError() == kErrorAccessDenied;
  work.Reset();
  DeleteFileW(work_path.c_str());
  return is_forbidden ? WriteAllRecords(descriptor, kind, records) : kEndOfFile;
}

// Stores a record over an older one, or after the last one, where half a record would do no harm.
ResultCode StoreRecord(int32_t descriptor, const CatalogKind& kind, uint32_t index, const uint8_t* record) {
  _CatHeaderS header;
  const bool is_whole = ReadCatalogHeader(descriptor, header) && KindOf(header) == &kind &&
                        CountWholeRecords(descriptor, header) == header.count;
  if (!is_whole || index >= header.count) return WriteRecord(descriptor, kind, index, record);
  CatalogImage image;
  if (ResultCode result = image.Load(descriptor, header, 0, header.count)) return result;
  std::copy_n(record, kind.record_size, image.bytes().begin() + size_t{index} * kind.record_size);
  return ReplaceRecords(descriptor, kind, image.bytes());
}

// Returns the index of the first record that has the name or is damaged, or the number of records when there
// is none.
uint32_t SkipToName(int32_t descriptor, const _CatHeaderS& header, const ConnectionName& name) {
  const CatalogKind& kind = *KindOf(header);
  const uint32_t count = CountWholeRecords(descriptor, header);
  uint8_t records[kMostRecordsAtOnce * kKindU.record_size];
  for (uint32_t first = 0; first < count; first += kMostRecordsAtOnce) {
    const uint32_t some = std::min(count - first, kMostRecordsAtOnce);
    const size_t size = some * kind.record_size;
    if (ReadAt(descriptor, OffsetOf(kind, first), records, size)) break;
    const uint32_t skipped = SkipOtherConnections(kind, {records, size}, name);
    if (skipped < some) return first + skipped;
  }
  return count;
}

// ---- Opening

int32_t OpenFile(const char16_t* path, bool read_only, int making = 0) {
  return read_only ? _wsopen(path, _O_RDONLY, _SH_DENYNO) : _wsopen(path, _O_RDWR | making, _SH_DENYWR);
}

// Makes a new catalog only from a file that is missing or too short to hold a connection, never from one that
// is in use or unreadable.
ResultCode OpenOrCreate(const char16_t* path, CatalogOpening opening, OwnedDescriptor& file,
                        _CatHeaderS& header) {
  file.Reset(OpenFile(path, opening.read_only));
  if (file.is_open() && ReadAt(file, 0, &header, sizeof header) == kSuccess) return kSuccess;
  if (opening.read_only) return kNotOpened;
  if (!HasSecret(kKindU.secret(), opening.silent)) return kBadParameter;
  if (!file.is_open()) file.Reset(OpenFile(path, false, _O_CREAT));
  if (!file.is_open()) return kNotOpened;
  const int64_t size = _lseek(file, 0, SEEK_END);
  const bool is_blank = size >= 0 && size < static_cast<int64_t>(sizeof header);
  const ResultCode result =
      is_blank ? WriteHeader(file, kKindU, 0, &header) : ReadAt(file, 0, &header, sizeof header);
  return result == kSuccess ? kSuccess : kNotOpened;
}

ResultCode OpenKnownKind(const char16_t* path, CatalogOpening opening, OwnedDescriptor& file,
                         _CatHeaderS& header) {
  if (ResultCode result = OpenOrCreate(path, opening, file, header)) return result;
  if (KindOf(header)) return kSuccess;
  file.Reset();
  const bool is_old = std::string_view(header.magic, sizeof header.magic) == kOldCatalogMagic;
  if (is_old && !HasSecretsForOldCatalog(opening.silent)) return kBadParameter;
  if (CnvCatConvertFileF(path) != kSuccess) return kNotOpened;
  file.Reset(OpenFile(path, opening.read_only));
  return ReadCatalogHeader(file, header) ? kSuccess : kNotOpened;
}

// Returns `answer` when there is a catalog of the current kind, and otherwise why there is none.
ResultCode AnswerIfCurrent(const char16_t* path, bool read_only, ResultCode answer) {
  OwnedDescriptor file;
  _CatHeaderS header;
  const ResultCode result = OpenCatalog(path, {.read_only = read_only}, file, header);
  if (result == kSuccess) return answer;
  return result == kNotOpened ? kNotFound : result;
}

// ---- Converting kinds C and D

ResultCode CopyRecords(int32_t descriptor, const _CatHeaderS& header, int32_t work,
                       const CatalogKind& new_kind) {
  CatalogImage image;
  if (ResultCode result = image.Load(descriptor, header, 0, header.count)) return result;
  ConvertedCatalog converted(work, new_kind);
  for (uint32_t i = 0; i < image.count(); ++i) {
    Wiped<_CatEntryS> entry;
    RecordRoom record;
    ResultCode result = image.Decode(i, entry);
    if (&new_kind == &kKindD) {
      result = RescrambleCAsD(image.Record(i), record.bytes);
      if (result == kSuccess) result = converted.AddRecord(record.bytes);
    } else if (result == kSuccess) {
      result = converted.Add(entry);
    }
    if (result == kBadRecord) {
      converted.Refuse(entry);
    } else if (result != kSuccess) {
      return result;
    }
  }
  return converted.Finish();
}

// Converts a catalog to another kind. On success the file and the header are those of the new catalog.
ResultCode Convert(const char16_t* path, const CatalogKind& new_kind, OwnedDescriptor& file,
                   _CatHeaderS& header) {
  if (!HasSecret(new_kind.secret())) return kBadParameter;
  const std::u16string work_path = std::u16string(path) + u".WRK";
  OwnedDescriptor work(CreateWorkFile(work_path.c_str()));
  if (!work.is_open()) return kEndOfFile;
  ResultCode result = CopyRecords(file, header, work, new_kind);
  if (!work.Reset() && result == kSuccess) result = kEndOfFile;
  file.Reset();  // an open file cannot be replaced
  if (result == kSuccess && !ReplaceFileW(path, work_path.c_str())) result = kEndOfFile;
  if (result != kSuccess) {
    DeleteFileW(work_path.c_str());
    return result;
  }
  file.Reset(OpenFile(path, false));
  return ReadCatalogHeader(file, header) ? kSuccess : kEndOfFile;
}

}  // namespace

bool OwnedDescriptor::Reset(int32_t descriptor) {
  const int32_t former = std::exchange(descriptor_, descriptor);
  return former == kNoDescriptor || _close(former) == 0;
}

ResultCode ReadAt(int32_t descriptor, uint64_t offset, void* buffer, size_t size) {
  size_t read;
  if (!ReadDescriptorAt(descriptor, static_cast<int64_t>(offset), buffer, size, read))
    return kInputOutputError;
  return read == size ? kSuccess : kEndOfFile;
}

bool ReadCatalogHeader(int32_t descriptor, _CatHeaderS& header) {
  return ReadAt(descriptor, 0, &header, sizeof header) == kSuccess && KindOf(header);
}

const char16_t* CatalogPath(const char16_t* path) { return path ? path : CurrentSettings().catalog_path; }

const char16_t* NullWhenBlank(const char16_t* path) {
  return TrimRight(TextOrEmpty(path)).empty() ? nullptr : path;
}

ResultCode OpenCatalog(const char16_t* path, CatalogOpening opening, OwnedDescriptor& file,
                       _CatHeaderS& header) {
  ResultCode result = OpenKnownKind(CatalogPath(path), opening, file, header);
  if (result == kSuccess && KindOf(header) != &kKindU && !opening.takes_older_kinds) result = kNotOpened;
  if (result == kSuccess && !HasSecret(KindOf(header)->secret(), opening.silent)) result = kBadParameter;
  if (result != kSuccess) file.Reset();
  return result;
}

uint32_t CountWholeRecords(int32_t descriptor, const _CatHeaderS& header) {
  const uint64_t bytes = std::max<uint64_t>(SizeOf(descriptor), sizeof header) - sizeof header;
  return static_cast<uint32_t>(std::min<uint64_t>(header.count, bytes / KindOf(header)->record_size));
}

CatalogImage::~CatalogImage() {
  if (!bytes_) return;
  explicit_bzero(bytes_, bytes().size());
  MemFreeF(bytes_);
}

ResultCode CatalogImage::Load(int32_t descriptor, const _CatHeaderS& header, uint32_t first, uint32_t count) {
  kind_ = KindOf(header);
  if (count == 0) return kSuccess;
  if (uint64_t{first} + count > CountWholeRecords(descriptor, header)) return kEndOfFile;
  bytes_ = static_cast<uint8_t*>(MemAllocP(uint64_t{count} * kind_->record_size));
  if (!bytes_) return kOutOfMemory;
  count_ = count;
  return ReadAt(descriptor, OffsetOf(*kind_, first), bytes_, bytes().size()) ? kEndOfFile : kSuccess;
}

bool HasSecretsForOldCatalog(bool silent) {
  return HasSecret(kKindC.secret(), silent) && HasSecret(kKindU.secret(), silent);
}

int32_t CreateWorkFile(const char16_t* path) {
  DeleteFileW(path);
  return OpenShared({.path = path,
                     .access = kReading | kWriting,
                     .lets_others = kReading,
                     .making = Making::kAlwaysNew,
                     .new_file_mode = 0600});
}

ConvertedCatalog::ConvertedCatalog(int32_t descriptor, const CatalogKind& kind)
    : descriptor_(descriptor), kind_(kind) {}

ResultCode ConvertedCatalog::Add(const _CatEntryS& entry) {
  RecordRoom record;
  if (ResultCode result = EncodeRecord(kind_, entry, record.bytes)) return result;
  if (ResultCode result = AddRecord(record.bytes)) return result;
  Wiped<_CatEntryS> stored;
  return ReadEntry(descriptor_, kind_, count_ - 1, stored) == kSuccess ? kSuccess : kEndOfFile;
}

ResultCode ConvertedCatalog::AddRecord(const uint8_t* record) {
  RecordRoom stored;
  if (WriteRecord(descriptor_, kind_, count_, record) ||
      ReadRecord(descriptor_, kind_, count_, stored.bytes) ||
      std::memcmp(record, stored.bytes, kind_.record_size) != 0)
    return kEndOfFile;
  ++count_;
  return kSuccess;
}

void ConvertedCatalog::Refuse(const _CatEntryS& entry) {
  refused_.append(u"\n").append(entry.connection_name);
}

ResultCode ConvertedCatalog::Finish() {
  if (refused_.empty()) return WriteHeader(descriptor_, kind_, count_);
  MessageBoxW(nullptr, (u"The following entry cannot be converted" + refused_).c_str(), u"...", kButtonsOk);
  return kNotSupported;
}

// ---- Opening

int32_t EnvOpenCatI(const char16_t* path, _CatHeaderS* header, bool read_only) {
  OwnedDescriptor file;
  if (header) OpenCatalog(path, {.read_only = read_only}, file, *header);
  return file.Release();
}

ResultCode EnvOpenCatExF(const char16_t* path, _CatHeaderS* header, uint32_t mode, int32_t* descriptor) {
  if (descriptor) *descriptor = kNoDescriptor;
  if (!header || !descriptor) return kBadParameter;
  OwnedDescriptor file;
  ResultCode result =
      OpenCatalog(path, {.read_only = mode == kCatalogRead, .takes_older_kinds = true}, file, *header);
  if (result != kSuccess) return result == kNotOpened ? kNotFound : result;

  if (mode == kCatalogConvert && KindOf(*header) != &kKindU) {
    result = Convert(CatalogPath(path), kKindU, file, *header);
  } else if (mode != kCatalogRead && KindOf(*header) == &kKindC) {
    result = Convert(CatalogPath(path), kKindD, file, *header);
  }
  if (result != kSuccess) return result;
  if (KindOf(*header) == &kKindD) return kBadRecord;
  *descriptor = file.Release();
  return kSuccess;
}

void EnvCloseCatalogV(int32_t descriptor) {
  if (descriptor != kNoDescriptor) _close(descriptor);
}

ResultCode EnvGetCatalogInfoF(int32_t descriptor, uint32_t* unicode, uint32_t* aes) {
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return kNotFound;
  if (unicode) *unicode = KindOf(header)->is_unicode;
  if (aes) *aes = KindOf(header)->uses_aes;
  return kSuccess;
}

ResultCode EnvCnvCatToUnicodeF(const char16_t* path) { return AnswerIfCurrent(path, true, kBadMode); }

ResultCode EnvCnvCatToAESF(const char16_t* path) { return AnswerIfCurrent(path, false, kAlreadyExists); }

// ---- Entries

ResultCode EnvReadCatEntryF(int32_t descriptor, const _CatHeaderS* header, _CatEntryS* entry,
                            uint32_t index) {
  if (!header || !KindOf(*header) || !entry) return kBadParameter;
  const ResultCode result = ReadEntry(descriptor, *KindOf(*header), index, *entry);
  if (result != kSuccess) *entry = {};
  return result;
}

ResultCode EnvLocateCatEntryF(int32_t descriptor, const char16_t* name, const _CatHeaderS* header,
                              _CatEntryS* entry, uint32_t* index) {
  if (!header || !KindOf(*header)) return kNotFound;
  if (!HasSecret(KindOf(*header)->secret())) return kBadParameter;
  const ConnectionName wanted(name);
  const uint32_t place = SkipToName(descriptor, *header, wanted);
  Wiped<_CatEntryS> found;
  if (place == header->count || ReadEntry(descriptor, *KindOf(*header), place, found) ||
      !wanted.Is(found.connection_name))
    return kNotFound;
  if (entry) *entry = found;
  if (index) *index = place;
  return kSuccess;
}

ResultCode EnvReadAllCatInfoF(int32_t descriptor, _CatEntryS** entries, uint32_t* count) {
  if (!entries || !count) return kBadParameter;
  *entries = nullptr;
  *count = 0;
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return kSuccess;
  const uint32_t whole = CountWholeRecords(descriptor, header);
  for (; *count < whole; ++*count) {
    Wiped<_CatEntryS> entry;
    if (ResultCode result = ReadEntry(descriptor, *KindOf(header), *count, entry)) return result;
    if (!*entries) *entries = static_cast<_CatEntryS*>(MemAllocP(uint64_t{whole} * sizeof(_CatEntryS)));
    if (!*entries) return kOutOfMemory;
    std::ranges::fill(entry.password, 0);
    std::ranges::fill(entry.parameters, 0);
    (*entries)[*count] = entry;
  }
  return whole == header.count ? kSuccess : kEndOfFile;
}

ResultCode EnvUpdateCatEntryF(int32_t descriptor, const _CatHeaderS* header, const _CatEntryS* entry,
                              uint32_t index) {
  if (!header || !KindOf(*header) || !entry) return kBadParameter;
  RecordRoom record;
  if (ResultCode result = EncodeRecord(*KindOf(*header), *entry, record.bytes)) return result;
  return StoreRecord(descriptor, *KindOf(*header), index, record.bytes);
}

ResultCode EnvAppendCatEntryF(int32_t descriptor, _CatHeaderS* header, const _CatEntryS* entry) {
  if (!header) return kBadParameter;
  // The header is read anew. Operations that take no header may have changed the count since the caller read
  // his, and the entry would then overwrite a connection.
  if (_CatHeaderS stored; ReadCatalogHeader(descriptor, stored)) *header = stored;
  if (KindOf(*header) == &kKindU && HasDamagedRecord(descriptor, *header)) return kBadRecord;
  if (ResultCode result = EnvUpdateCatEntryF(descriptor, header, entry, header->count)) return result;
  return WriteHeader(descriptor, *KindOf(*header), header->count + 1, header);
}

ResultCode EnvMoveCatEntryF(int32_t descriptor, uint32_t from, uint32_t to) {
  if (from == to) return kSuccess;
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return kEndOfFile;
  const auto [first, last] = std::minmax(from, to);
  if (last >= header.count) return kBadParameter;
  CatalogImage image;
  if (ResultCode result = image.Load(descriptor, header, 0, header.count)) return result;
  const size_t size = KindOf(header)->record_size;
  const ByteRoom moved = image.bytes().subspan(first * size, (last - first + 1) * size);
  std::ranges::rotate(moved, from < to ? moved.begin() + size : moved.end() - size);
  return ReplaceRecords(descriptor, *KindOf(header), image.bytes());
}

ResultCode EnvRemoveAllCatEntryF(int32_t descriptor, _CatHeaderS* header) {
  if (!header || !KindOf(*header)) return kBadParameter;
  return CutTo(descriptor, *KindOf(*header), 0, header);
}

ResultCode EnvDeleteCatEntryIntF(int32_t descriptor, const char16_t* name) {
  if (TextOrEmpty(name).size() > kMostNameLength) return kBadParameter;
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return kEndOfFile;
  uint32_t index;
  if (ResultCode result = EnvLocateCatEntryF(descriptor, name, &header, nullptr, &index)) return result;
  const CatalogKind& kind = *KindOf(header);
  if (index == header.count - 1) return CutTo(descriptor, kind, index);
  CatalogImage image;
  if (ResultCode result = image.Load(descriptor, header, 0, header.count)) return result;
  const ByteRoom bytes = image.bytes();
  std::ranges::copy(bytes.subspan((index + 1) * size_t{kind.record_size}),
                    bytes.begin() + index * size_t{kind.record_size});
  return ReplaceRecords(descriptor, kind, bytes.first(bytes.size() - kind.record_size));
}

ResultCode EnvDeleteCatEntryF(const char16_t* path, const char16_t* name) {
  OwnedDescriptor file;
  _CatHeaderS header;
  if (ResultCode result = OpenCatalog(NullWhenBlank(path), {}, file, header)) return result;
  return EnvDeleteCatEntryIntF(file, name);
}

// ---- Records as they are stored

uint32_t EnvReadRawCatEntryU(int32_t descriptor, uint32_t index, void* record) {
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return 0;
  const CatalogKind& kind = *KindOf(header);
  if (record && (index >= header.count || ReadRecord(descriptor, kind, index, record))) return 0;
  return kind.record_size;
}

ResultCode EnvSaveRawCatEntryF(int32_t descriptor, uint32_t index, const void* record, uint32_t size) {
  _CatHeaderS header;
  if (!ReadCatalogHeader(descriptor, header)) return kEndOfFile;
  const CatalogKind& kind = *KindOf(header);
  if (!record || size != kind.record_size || index > header.count) return kBadParameter;
  if (ResultCode result = StoreRecord(descriptor, kind, index, static_cast<const uint8_t*>(record)))
    return result;
  return index == header.count ? WriteHeader(descriptor, kind, index + 1) : kSuccess;
}
