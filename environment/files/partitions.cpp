// Partition files.
//
//   header (30 bytes) | raw length bytes of data | header | data ...
//
// Headers and the data of plain sections are written past the file's buffer, the data of compressed sections
// through it. A new section's header is written with lengths of 0, and again when the section is closed.
#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "environment/files/buffered_file.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "platform/code_page.h"
#include "zqkrnl/filepart.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strcnv.h"

namespace {

constexpr uint32_t kPointerAstray = Place(Module::FILEPART, 1);
constexpr uint32_t kCannotReturnToHeader = Place(Module::FILEPART, 2);
constexpr uint32_t kHeaderNotRewritten = Place(Module::FILEPART, 3);
constexpr uint32_t kHandleNotFreed = Place(Module::FILEPART, 4);
constexpr uint32_t kCopyBufferNotFreed = Place(Module::FILEPART, 6);

constexpr uint32_t kHeaderSize = 30;
constexpr uint32_t kOldHeaderSize = 32;
constexpr uint32_t kMostNameLength = 16;

enum Mode : uint32_t { kReading = 0, kRewriting = 1, kCreating = 2 };

}  // namespace

struct PartitionHeader {
  static constexpr uint32_t kTag = 0x72617071;  // "qpar"
  uint32_t tag = kTag;
  uint32_t raw_length = 0, content_length = 0;
  char name[kMostNameLength + 1] = {};
  uint8_t compressed = 0;
};
static_assert(offsetof(PartitionHeader, raw_length) == 4 && offsetof(PartitionHeader, name) == 12 &&
              offsetof(PartitionHeader, compressed) == kHeaderSize - 1 &&
              sizeof(PartitionHeader) == kOldHeaderSize);

struct _PartitionS : PartitionHeader {
  _BufFileS* file;
  uint32_t position;  // in the content
  uint32_t header_offset;
  Mode mode;
};

namespace {

// ---- Finding a section

PartitionHeader HeaderNamed(const char16_t* name) {
  const std::u16string upper = platform::UpperCase(TrimRight(TextOrEmpty(name)).substr(0, kMostNameLength));
  PartitionHeader header;
  StrCnvUnicodeToAnsiF(upper.c_str(), upper.size(), header.name);
  return header;
}

// Reads headers at rising offsets. After a short section more are likely to follow: they come with one call.
class HeaderReader {
 public:
  explicit HeaderReader(const _BufFileS* file) : file_(file), file_size_(SizeOnDisk(file)) {}
  uint32_t file_size() const { return file_size_; }

  // Reads the header at this offset, which must lie inside the file as a whole.
  bool Read(uint32_t offset, PartitionHeader& header) {
    const bool is_near = offset > 0 && offset - std::exchange(previous_, offset) <= sizeof bytes_ / 2;
    if (offset + kHeaderSize > end_) {
      const uint32_t size = is_near ? std::min<uint32_t>(sizeof bytes_, file_size_ - offset) : kHeaderSize;
      if (!ReadAt(file_, offset, bytes_, size)) return false;
      start_ = offset;
      end_ = offset + size;
    }
    std::memcpy(static_cast<void*>(&header), bytes_ + (offset - start_), kHeaderSize);
    return true;
  }

 private:
  const _BufFileS* file_;
  uint32_t file_size_;
  uint32_t previous_ = 0, start_ = 0, end_ = 0;
  uint8_t bytes_[4096];
};

// Finds the section that has the wanted header's name, and replaces that header with the section's. Returns
// kNotFound when there is none: the offset is then the end of the last section, after which a piece of a
// header may lie.
ResultCode FindSection(_BufFileS* file, PartitionHeader& wanted, uint32_t& offset) {
  if (ResultCode result = FileSetPosF(file, 0)) return result;
  HeaderReader headers(file);
  const uint32_t size = headers.file_size();
  for (offset = 0; size - offset >= kHeaderSize;) {
    PartitionHeader header;
    if (!headers.Read(offset, header)) return kInputOutputError;
    if (header.tag != PartitionHeader::kTag) return kBadParameter;
    if (std::strncmp(header.name, wanted.name, sizeof header.name) == 0) {
      wanted = header;
      return kSuccess;
    }
    const uint64_t next = uint64_t{offset} + kHeaderSize + header.raw_length;
    if (next > size) return kBadParameter;
    offset = next;
  }
  return kNotFound;
}

// ---- One section, with or without a handle

// Returns whether the section holds `size` more bytes. Whatever a damaged header says, a plain section never
// reaches into the next one.
bool Holds(const _PartitionS& section, uint32_t size) {
  const bool is_bounded = !section.compressed && section.mode != kCreating;
  const uint32_t length =
      is_bounded ? std::min(section.content_length, section.raw_length) : section.content_length;
  return uint64_t{section.position} + size <= length;
}

ResultCode ReadContent(_PartitionS& section, void* buffer, uint32_t size, uint32_t header_size) {
  if (!Holds(section, size)) return kNotFound;
  const uint64_t end = uint64_t{section.header_offset} + header_size + section.raw_length;
  const ResultCode result = section.compressed ? FileReadNByteInternalF(section.file, buffer, size,
                                                                        std::min<uint64_t>(end, UINT32_MAX))
                                               : FileReadNUncompressedByteF(section.file, buffer, size);
  section.position += size;
  return result;
}

ResultCode WriteContent(_PartitionS& section, const void* data, uint32_t size) {
  if (section.mode == kCreating) {
    if (size > UINT32_MAX - section.content_length) {
      FailWriting(section.file);
      return kDestinationFull;
    }
    section.content_length += size;
  }
  if (!Holds(section, size)) return kNotFound;
  section.position += size;
  return section.compressed ? FileWriteNByteF(section.file, data, size)
                            : FileWriteNUncompressedByteF(section.file, data, size);
}

ResultCode BeginSection(_PartitionS& section) {
  if (ResultCode result = FileSetPosF(section.file, section.header_offset)) return result;
  if (ResultCode result = FileWriteNUncompressedByteF(section.file, &section, kHeaderSize)) return result;
  FileAssertPosV(section.file, kPointerAstray);
  return kSuccess;
}

ResultCode CompleteSection(_PartitionS& section) {
  if (ResultCode result = FileFlushAndResetF(section.file)) return result;
  section.raw_length = FileGetFilePosL(section.file) - section.header_offset - kHeaderSize;
  const bool completed =
      Expect(FileSetPosF(section.file, section.header_offset), kCannotReturnToHeader) &&
      Expect(FileWriteNUncompressedByteF(section.file, &section, kHeaderSize), kHeaderNotRewritten);
  return completed ? kSuccess : kDestinationFull;
}

// ---- Handles

_PartitionS* NewHandle(const _PartitionS& section) {
  void* block = MemAllocP(sizeof section);
  return block ? new (block) _PartitionS(section) : nullptr;
}

void FreeHandle(_PartitionS* partition) {
  partition->tag = 0;
  Expect(MemFreeF(partition), kHandleNotFreed);
}

bool IsUsable(_PartitionS* partition) {
  return FileValidHandleFromPartitionH(partition) && FileValidHndH(partition->file);
}

// ---- Files with the old headers

constexpr uint32_t kCopyBufferSize = 65536;

ResultCode CopySection(_PartitionS& from, _PartitionS& to, void* buffer) {
  if (ResultCode result = BeginSection(to)) return result;
  while (uint32_t size = std::min(from.content_length - from.position, kCopyBufferSize)) {
    if (ResultCode result = ReadContent(from, buffer, size, kOldHeaderSize)) return result;
    if (ResultCode result = WriteContent(to, buffer, size)) return result;
  }
  // Compressed anew, the data may take another length than it had.
  return CompleteSection(to);
}

ResultCode CopySections(_BufFileS* source, _BufFileS* destination, void* buffer) {
  if (ResultCode result = FileSetPosF(source, 0)) return result;
  if (ResultCode result = FileSetPosF(destination, 0)) return result;
  const uint32_t size = SizeOnDisk(source);
  uint32_t read_offset = 0, write_offset = 0;
  while (size - read_offset >= kOldHeaderSize) {
    PartitionHeader header;
    if (!ReadAt(source, read_offset, &header, kHeaderSize)) return kInputOutputError;
    const uint64_t next = uint64_t{read_offset} + kOldHeaderSize + header.raw_length;
    if (header.tag != PartitionHeader::kTag || next > size) return kBadParameter;
    if (ResultCode result = FileSetPosF(source, read_offset + kOldHeaderSize)) return result;

    _PartitionS from{header, source, 0, read_offset, kReading},
        to{header, destination, 0, write_offset, kCreating};
    to.raw_length = to.content_length = 0;
    if (ResultCode result = CopySection(from, to, buffer)) return result;
    read_offset = next;
    write_offset += kHeaderSize + to.raw_length;
  }
  return kSuccess;
}

}  // namespace

_BufFileS* FileOpenPartitionFileH(const char16_t* path, uint8_t mode) {
  return FileOpenFileExH(path, mode, nullptr);
}

ResultCode FileClosePartitionFileF(_BufFileS* file) { return FileCloseFileF(file); }

ResultCode FileGetPartFileDateF(_BufFileS* file, _DatePacketS* date) { return FileGetFileDateF(file, date); }

ResultCode FileSetPartFileDateF(_BufFileS* file, const _DatePacketS* date) {
  return FileSetFileDateF(file, date);
}

const char16_t* FileGetPartFileNamePsz(_BufFileS* file) { return FileGetFileNamePsz(file); }

_PartitionS* FileCreatePartitionH(_BufFileS* file, const char16_t* name, bool compressed) {
  // In the header, a character that ANSI lacks is a question mark: other names would have the same header.
  const std::u16string_view counts = TrimRight(TextOrEmpty(name)).substr(0, kMostNameLength);
  if (std::ranges::any_of(counts, [](char16_t c) { return platform::AnsiFromWide(c) < 0; })) return nullptr;
  PartitionHeader header = HeaderNamed(name);
  header.compressed = compressed;
  uint32_t offset;
  if (FindSection(file, header, offset) != kNotFound) return nullptr;
  _PartitionS* partition = NewHandle({header, file, 0, offset, kCreating});
  if (!partition || BeginSection(*partition) == kSuccess) return partition;
  FreeHandle(partition);
  return nullptr;
}

_PartitionS* FileOpenPartitionH(_BufFileS* file, const char16_t* name, uint32_t mode) {
  PartitionHeader header = HeaderNamed(name);
  uint32_t offset;
  if (FindSection(file, header, offset) != kSuccess || (header.compressed && mode != kReading))
    return nullptr;
  if (FileSetPosF(file, offset + kHeaderSize) != kSuccess) return nullptr;
  return NewHandle({header, file, 0, offset, mode & 1 ? kRewriting : kReading});
}

ResultCode FileClosePartitionF(_PartitionS* partition) {
  if (!FileValidHandleFromPartitionH(partition)) return kBadHandle;
  const ResultCode result = partition->mode == kCreating    ? CompleteSection(*partition)
                            : partition->mode == kRewriting ? FileFlushAndResetF(partition->file)
                                                            : kSuccess;
  FreeHandle(partition);
  return result;
}

_PartitionS* FileValidHandleFromPartitionH(_PartitionS* partition) {
  return HasTag<_PartitionS, uint32_t>(partition, &_PartitionS::tag, _PartitionS::kTag) ? partition : nullptr;
}

ResultCode FileReadNByteFromPartitionF(_PartitionS* partition, void* buffer, uint32_t size) {
  if (!IsUsable(partition)) return kBadHandle;
  return partition->mode == kReading ? ReadContent(*partition, buffer, size, kHeaderSize) : kBadMode;
}

ResultCode FileWriteNByteFromPartitionF(_PartitionS* partition, const void* data, uint32_t size) {
  if (!IsUsable(partition)) return kBadHandle;
  return partition->mode != kReading ? WriteContent(*partition, data, size) : kBadMode;
}

void FileReadNByteFromPartitionV(_PartitionS* partition, void* buffer, uint32_t size, uint32_t place) {
  CallAndReport(place, FileReadNByteFromPartitionF, partition, buffer, size);
}

void FileWriteNByteFromPartitionV(_PartitionS* partition, const void* data, uint32_t size, uint32_t place) {
  _BufFileS* file = FileValidHandleFromPartitionH(partition) ? partition->file : nullptr;
  WriteAndReport(file, place, FileWriteNByteFromPartitionF, partition, data, size);
}

ResultCode FileGetPartitionInfoF(_PartitionS* partition, uint32_t* raw_length, uint32_t* content_length,
                                 uint32_t* header_offset) {
  if (!FileValidHandleFromPartitionH(partition)) return kBadHandle;
  if (raw_length) *raw_length = partition->raw_length;
  if (content_length) *content_length = partition->content_length;
  if (header_offset) *header_offset = partition->header_offset;
  return kSuccess;
}

ResultCode FileFixPartitionF(_BufFileS* source, _BufFileS* destination) {
  void* buffer = MemAllocP(kCopyBufferSize);
  if (!buffer) return kOutOfMemory;
  const ResultCode result = CopySections(source, destination, buffer);
  Expect(MemFreeF(buffer), kCopyBufferNotFreed);
  return result;
}
