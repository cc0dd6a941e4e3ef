// Writes a section of a local file past its compression, as repository blobs and persistence items have it:
//
//   { u32 kRecordFollows, u16 tag, the fields of the record, its data blob } ..., u32 0
//
// A CheckedReader with kDirect reads it back.
#pragma once

#include <string>

#include "siblings/blobs.h"
#include "zqkrnl/file.h"

class DirectSectionWriter {
 public:
  explicit DirectSectionWriter(_BufFileS* valid_file) : file_(valid_file) {}

  explicit operator bool() const { return result_ == kSuccess; }

  void BeginRecord(uint16_t tag) {
    Number(kRecordFollows);
    Gather(&tag, sizeof tag);
  }
  void Number(uint32_t number) { Gather(&number, sizeof number); }
  // Writes a u32 count, and then the bytes or characters.
  template <class Unit>
  void Counted(std::basic_string_view<Unit> units) {
    Number(static_cast<uint32_t>(units.size()));
    Gather(units.data(), units.size() * sizeof(Unit));
  }
  void EndRecord(siblings::BlobHandle data) {
    Flush();
    if (result_ == kSuccess) result_ = data ? siblings::BlobToFileF(data, file_) : kBadHandle;
  }
  // Writes the end mark, and returns the first failure.
  ResultCode Finish() {
    Number(0);
    Flush();
    return result_;
  }

 private:
  static constexpr uint32_t kRecordFollows = 0xFFFFFFFF;

  void Gather(const void* bytes, size_t size) {
    gathered_ += std::string_view(static_cast<const char*>(bytes), size);
  }
  void Flush() {
    const ResultCode written =
        FileWriteNUncompressedByteF(file_, gathered_.data(), static_cast<uint32_t>(gathered_.size()));
    if (result_ == kSuccess && written != kSuccess) result_ = kDestinationFull;
    gathered_.clear();
  }

  _BufFileS* const file_;
  std::string gathered_;  // each direct write is a call of the system
  ResultCode result_ = kSuccess;
};
