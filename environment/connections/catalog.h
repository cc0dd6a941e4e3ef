// Catalog files, for the other sources of environment/.
#pragma once

#include <string>
#include <utility>

#include "environment/connections/catalog_record.h"

inline constexpr int32_t kNoDescriptor = -1;
inline constexpr std::string_view kOldCatalogMagic = "CAT20000";

// A file descriptor that closes itself.
class OwnedDescriptor {
 public:
  explicit OwnedDescriptor(int32_t descriptor = kNoDescriptor) : descriptor_(descriptor) {}
  ~OwnedDescriptor() { Reset(); }
  OwnedDescriptor(const OwnedDescriptor&) = delete;

  operator int32_t() const { return descriptor_; }
  bool is_open() const { return descriptor_ != kNoDescriptor; }
  // Closes the former descriptor, and returns false when that brings a late failure to light.
  bool Reset(int32_t descriptor = kNoDescriptor);
  int32_t Release() { return std::exchange(descriptor_, kNoDescriptor); }

 private:
  int32_t descriptor_;
};

// Returns kEndOfFile when the file ends before the bytes do, and kInputOutputError when it cannot be read.
ResultCode ReadAt(int32_t descriptor, uint64_t offset, void* buffer, size_t size);
// Returns false when the header cannot be read or is of no known kind.
bool ReadCatalogHeader(int32_t descriptor, _CatHeaderS& header);

const char16_t* CatalogPath(const char16_t* path);  // null stands for the path in the settings
const char16_t* NullWhenBlank(const char16_t* path);

struct CatalogOpening {
  bool read_only = false;
  bool takes_older_kinds = false;
  bool silent = false;  // the user is not told when a secret is missing
};
// Returns kBadParameter when a secret is missing, and kNotOpened for any other failure.
ResultCode OpenCatalog(const char16_t* path, CatalogOpening opening, OwnedDescriptor& file,
                       _CatHeaderS& header);

// Returns how many of the records that the header counts are whole in the file.
uint32_t CountWholeRecords(int32_t descriptor, const _CatHeaderS& header);

// Some records of a catalog in memory, scrambled as they are stored.
class CatalogImage {
 public:
  CatalogImage() = default;
  ~CatalogImage();
  CatalogImage(const CatalogImage&) = delete;

  // Returns kOutOfMemory without memory, and kEndOfFile when the file lacks some of the records.
  ResultCode Load(int32_t descriptor, const _CatHeaderS& header, uint32_t first, uint32_t count);
  uint32_t count() const { return count_; }
  ByteRoom bytes() const { return {bytes_, size_t{count_} * kind_->record_size}; }
  ByteView Record(uint32_t index) const {
    return bytes().subspan(size_t{index} * kind_->record_size, kind_->record_size);
  }
  ResultCode Decode(uint32_t index, _CatEntryS& entry) const {
    return DecodeRecord(*kind_, Record(index), entry);
  }

 private:
  const CatalogKind* kind_ = &kKindU;
  uint8_t* bytes_ = nullptr;  // a kernel block
  uint32_t count_ = 0;
};

// ---- Conversions. They fill a work file, which takes the catalog's place in one step when it is whole.

bool HasSecretsForOldCatalog(bool silent = false);

// Makes a file that only its user can read, in place of what an earlier conversion has left. Returns
// kNoDescriptor when that is in use.
int32_t CreateWorkFile(const char16_t* path);

// Writes a catalog into an empty file and reads each record back. Its functions return kEndOfFile when either
// fails.
class ConvertedCatalog {
 public:
  ConvertedCatalog(int32_t descriptor, const CatalogKind& kind);
  ResultCode Add(const _CatEntryS& entry);
  ResultCode AddRecord(const uint8_t* record);
  void Refuse(const _CatEntryS& entry);
  // Writes the header, which makes the catalog whole. If entries were refused, it shows them to the user
  // instead and returns kNotSupported.
  ResultCode Finish();

 private:
  const int32_t descriptor_;
  const CatalogKind& kind_;
  uint32_t count_ = 0;
  std::u16string refused_;  // a line with the name of each refused entry
};
