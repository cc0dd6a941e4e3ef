// Buffered files. The one buffer serves whichever direction was used last:
//
//   writing   buffer[0, index) waits to be written at `position`
//   reading   buffer[index, count) is still unread; `position` lies after the block that it came from
//
// The system's file pointer always stands at `position`. A compressed handle writes each buffer as one block
// (block_codec.h), and a full buffer only when more comes, so block borders depend on the bytes alone.
#include "environment/files/buffered_file.h"

#include <algorithm>

#include "environment/streams/block_codec.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "zqkrnl/err.h"

// Puts one buffer between many small reads or writes and the system file. FileReadNByteInternalF
// and FileWriteNByteF finish within the buffer when they can; otherwise ReadAcrossBlocks and
// WriteAcrossBlocks change its direction, Fill it or Flush it. `writing` decides how the buffer's
// fields are to be understood, so it changes only once the old content is dealt with. Functions
// that go past the buffer empty it first. A failed write stays on record until the handle is
// closed, while a failed buffered read blocks further filling until FileSetPosF.
struct _BufFileS {
  static constexpr uint16_t kTag = 293;
  uint16_t tag;
  platform::Handle handle;
  uint32_t size;  // of the file, when it was opened or last changed
  // `position` counts bytes of the file itself, so for a compressed handle it includes headers and
  // packed data, not the content's length.
  uint32_t position, count, index;
  bool compressed, writable, writing;
  bool write_failed, failure_reported;
  bool lost_track;  // a block could not be read, so nobody knows where the next one starts
  // The header's room lies directly before the buffer so that a header and its data can go out in
  // a single write.
  alignas(16) uint8_t frame[16 + kZipBlockSize];  // room for a block's header, then the buffer
  char16_t name[kMostPathLength];

  uint8_t* buffer() { return frame + 16; }
};

namespace {

constexpr uint32_t kCannotCompress = Place(Module::FILEMAIN, 0);
constexpr uint32_t kBlockTooLong = Place(Module::FILEMAIN, 1);
constexpr uint32_t kCannotExpand = Place(Module::FILEMAIN, 2);
constexpr uint32_t kBufferNotEmpty = Place(Module::FILEMAIN, 3);
constexpr uint32_t kPointerAstray = Place(Module::FILEMAIN, 4);
constexpr uint32_t kHandleNotFreed = Place(Module::FILEMAIN, 5);
constexpr uint32_t kWriteInsideBlock = Place(Module::FILEMAIN, 100);

constexpr uint32_t kHugePiece = 32767;

// ---- At the file pointer

bool MoveTo(_BufFileS& file, uint32_t offset) {
  if (platform::SetFilePointer(file.handle, offset, platform::FILE_BEGIN) == platform::kNoFileValue)
    return false;
  // Changes only after the system's pointer has moved, so the two still agree when the move fails.
  file.position = offset;
  return true;
}

// The sum has 64 bits and cannot wrap. At position 4294967290, 5 more bytes still fit, but 6 pass
// the last offset.
bool PassesLastOffset(const _BufFileS& file, uint64_t size) { return file.position + size > UINT32_MAX; }

bool ReadRaw(_BufFileS& file, void* buffer, uint32_t size) {
  uint32_t moved = 0;
  const bool read = !PassesLastOffset(file, size) && platform::ReadFile(file.handle, buffer, size, &moved);
  // A transfer that falls short has moved the system's pointer too, so `position` follows before
  // the result is judged.
  file.position += moved;
  return read && moved == size;
}

// Marks the handle as failed for good. Bytes waiting to be written are dropped, so a later Flush
// finds nothing to do; unread bytes stay readable.
ResultCode Fail(_BufFileS& file) {
  file.write_failed = true;
  if (file.writing) file.index = 0;
  return kDestinationFull;
}

ResultCode WriteRaw(_BufFileS& file, const void* data, uint32_t size) {
  // After one failure nothing more is written, or later data would follow a gap.
  if (file.write_failed || PassesLastOffset(file, size)) return Fail(file);
  uint32_t moved = 0;
  const bool written = platform::WriteFile(file.handle, data, size, &moved);
  file.position += moved;
  return written && moved == size ? kSuccess : Fail(file);
}

// ---- Writing

ResultCode Flush(_BufFileS& file) {
  if (!file.writing || file.index == 0) return kSuccess;
  // The index is cleared before the write, so the buffer counts as empty whatever the outcome;
  // `block` keeps the old length.
  const ByteView block(file.buffer(), std::exchange(file.index, 0));
  if (!file.compressed) return WriteRaw(file, block.data(), block.size());

  uint8_t* work_area = WorkArea();
  if (!work_area) {
    ReportAndBreak(kNotOpened, kCannotCompress);
    return Fail(file);
  }
  const PackedBlock packed = PackBlock(kFileFraming, block, work_area);
  // Data that was packed elsewhere comes back into the buffer, because it has to follow the header
  // without a gap.
  if (packed.data.data() != file.buffer()) std::ranges::copy(packed.data, file.buffer());
  uint8_t* header = file.buffer() - kBlockHeaderSize;
  StoreLittleEndian(header, packed.header);
  return WriteRaw(file, header, kBlockHeaderSize + packed.data.size());
}

// For a handle that was reading, this discards the unread bytes and leaves `position` behind their
// block. Callers that need the reader's true place must work it out first.
ResultCode EmptyBuffer(_BufFileS& file) {
  const ResultCode result = Flush(file);
  file.count = file.index = 0;
  return result;
}

// Empties the buffer of a handle. Returns its file, or null when the handle is invalid or the buffer could
// not be written.
_BufFileS* EmptiedOrNull(_BufFileS* handle) {
  _BufFileS* file = FileValidHndH(handle);
  return file && EmptyBuffer(*file) == kSuccess ? file : nullptr;
}

// While writing, `index` counts waiting bytes and nothing is unread. The zero also sends the next
// read to ReadAcrossBlocks, which writes those bytes first.
uint32_t Unread(const _BufFileS& file) { return file.writing ? 0 : file.count - file.index; }

ResultCode TurnToWriting(_BufFileS& file) {
  // Unread content means that the reader stands inside a block, and a compressed file can be
  // continued only at a block's border.
  if (file.compressed && Unread(file) > 0) {
    ReportAndBreak(kDestinationFull, kWriteInsideBlock);
    return kDestinationFull;
  }
  // Steps back over what was read ahead. With position 1000, count 1000 and index 100, 900 bytes
  // are unread and writing starts at offset 100.
  if (Unread(file) > 0 && !MoveTo(file, file.position - Unread(file))) return Fail(file);
  file.count = file.index = 0;
  file.writing = true;
  return kSuccess;
}

[[gnu::noinline]] ResultCode WriteAcrossBlocks(_BufFileS& file, const uint8_t* data, uint32_t size) {
  if (file.write_failed) return kDestinationFull;
  if (ResultCode result = file.writing ? kSuccess : TurnToWriting(file)) return result;
  // Without compression the final offset is known beforehand, so a piece that cannot fit is
  // refused whole. The bytes already waiting are flushed first, since Fail would drop them. With
  // compression the size on disk is known only after packing, and WriteRaw checks each block.
  if (!file.compressed && PassesLastOffset(file, uint64_t{file.index} + size)) {
    Flush(file);
    return Fail(file);
  }
  while (size > 0) {
    if (file.index == kZipBlockSize && Flush(file) != kSuccess) return kDestinationFull;
    const uint32_t count = std::min(size, kZipBlockSize - file.index);
    std::memcpy(file.buffer() + file.index, data, count);
    file.index += count;
    data += count;
    size -= count;
  }
  return kSuccess;
}

// ---- Reading

// Reads the next block into the buffer. Returns the size of its content, or nothing when the block is cut off
// or damaged.
std::optional<uint32_t> ReadBlock(_BufFileS& file, uint32_t limit) {
  uint16_t header;
  // The subtraction cannot wrap, because Fill calls this only with `position` below `limit`.
  if (limit - file.position < kBlockHeaderSize || !ReadRaw(file, &header, kBlockHeaderSize))
    return std::nullopt;
  const uint32_t length = kFileFraming.LengthOf(header);
  // The length comes from the file, so it is checked before anything is read into a buffer of
  // kZipBlockSize bytes.
  if (length > kZipBlockSize) {
    ReportAndBreak(kBlockTooLong, u"Block Size=%u", {length});
    return std::nullopt;
  }
  const bool stored = kFileFraming.IsStored(header);
  // Stored content is read straight to its final place; packed content goes to the work area first
  // and is expanded from there.
  uint8_t* data = stored ? file.buffer() : WorkArea();
  if (!data || length > limit - file.position || !ReadRaw(file, data, length)) return std::nullopt;
  const auto size = UnpackBlock(stored, {data, length}, {file.buffer(), kZipBlockSize});
  if (!size) ReportAndBreak(kCannotExpand, u"%d", {kAlreadyShown});
  return size;
}

bool Fill(_BufFileS& file, uint32_t limit) {
  file.count = file.index = 0;
  // Reaching the limit is an ordinary end and does not set `lost_track`.
  if (file.lost_track || file.position >= limit) return false;
  std::optional<uint32_t> count;
  if (file.compressed) {
    count = ReadBlock(file, limit);
  } else if (uint32_t size = std::min(kZipBlockSize, limit - file.position);
             ReadRaw(file, file.buffer(), size)) {
    count = size;
  }
  file.count = count.value_or(0);
  // After a failed read `position` may lie anywhere inside a block, so reading on would take
  // content for a header.
  file.lost_track = !count;
  return count.has_value();
}

[[gnu::noinline]] ResultCode ReadAcrossBlocks(_BufFileS& file, uint8_t* buffer, uint32_t size,
                                              uint32_t limit) {
  if (file.writing) {
    const ResultCode result = EmptyBuffer(file);
    // Cleared even when the write failed; that failure stays in `write_failed`.
    file.writing = false;
    if (result != kSuccess) return result;
  }
  while (size > 0) {
    // A block without content leaves `index` equal to `count`, and the loop goes on to the next
    // block. When filling fails, the caller's buffer may already hold the first part of the data.
    if (file.index == file.count && !Fill(file, limit)) return kNotFound;
    const uint32_t count = std::min(size, file.count - file.index);
    std::memcpy(buffer, file.buffer() + file.index, count);
    file.index += count;
    buffer += count;
    size -= count;
  }
  return kSuccess;
}

platform::Handle OpenSystemFile(const char16_t* path, uint8_t mode) {
  using namespace platform;
  const bool writes = mode & (kFileUpdate | kFileCreate);
  // A handle that writes shares the file with nobody, while readers admit other readers.
  // kFileCreate empties a file that exists already.
  return CreateFileW(path ? path : u"", writes ? GENERIC_READ | GENERIC_WRITE : GENERIC_READ,
                     writes ? 0u : FILE_SHARE_READ, mode & kFileCreate ? CREATE_ALWAYS : OPEN_EXISTING,
                     mode & kFileTemporary ? FILE_FLAG_DELETE_ON_CLOSE : 0u);
}

}  // namespace

// ---- Opening and closing

_BufFileS* FileOpenFileExH(const char16_t* path, uint8_t mode, uint32_t* system_error) {
  // Stays 0 unless the system refuses to open the file, so a null result with 0 means a lack of
  // memory.
  if (system_error) *system_error = 0;
  const bool compressed = mode & kFileCompressed;
  if (compressed && ZipAcquireBuffersF() != kSuccess) {
    ErrDispOOMV();
    return nullptr;
  }
  // The record comes first: a lack of memory must not cost an existing file its content.
  auto* file = static_cast<_BufFileS*>(MemAllocP(sizeof(_BufFileS)));
  if (file) file->handle = OpenSystemFile(path, mode);
  if (!file || file->handle == platform::kInvalidHandle) {
    // Fetched before the cleanup, whose own system calls could replace the error.
    if (file && system_error) *system_error = platform::GetLastError();
    MemFreeF(file);
    if (compressed) ZipReleaseBuffersV();
    return nullptr;
  }
  file->tag = _BufFileS::kTag;
  file->size = platform::GetFileSize(file->handle);
  file->compressed = compressed;
  // A handle that may write starts in the writing direction, so its first small write needs no
  // turn.
  file->writable = file->writing = mode & (kFileUpdate | kFileCreate);
  CopyCut(file->name, std::size(file->name), TextOrEmpty(path));
  return file;
}

_BufFileS* FileValidHndH(_BufFileS* file) { return LiveOrNull<_BufFileS>(file); }

ResultCode FileCloseFileF(_BufFileS* file) {
  if (!FileValidHndH(file)) return kBadHandle;
  // The result can be ignored, because a failure is kept in `write_failed` and read below.
  Flush(*file);
  // Some file systems tell of a full disk only now.
  const bool closed = platform::CloseHandle(std::exchange(file->handle, platform::kInvalidHandle));
  // A failed close matters only for a handle that could write; a reader has lost nothing by it.
  const bool failed = file->write_failed || (!closed && file->writable);
  if (file->compressed) ZipReleaseBuffersV();
  file->tag = kDeadTag;
  Expect(MemFreeF(file), kHandleNotFreed);
  return failed ? kDestinationFull : kSuccess;
}

// ---- Through the buffer

ResultCode FileReadNByteInternalF(_BufFileS* file, void* buffer, uint32_t size, uint32_t limit) {
  // An empty read takes the long way too, so that it also writes out waiting bytes and turns the
  // handle to reading.
  if (size == 0 || size > Unread(*file)) [[unlikely]]
    return ReadAcrossBlocks(*file, static_cast<uint8_t*>(buffer), size, limit);
  CopyBytes(buffer, file->buffer() + std::exchange(file->index, file->index + size), size);
  return kSuccess;
}

ResultCode FileReadNByteF(_BufFileS* file, void* buffer, uint32_t size) {
  return FileReadNByteInternalF(file, buffer, size, file->size);
}

ResultCode FileReadNByteHugeF(_BufFileS* file, void* buffer, uint32_t size) {
  return FileReadNByteF(file, buffer, size);
}

void FileReadNByteV(_BufFileS* file, void* buffer, uint32_t size, uint32_t place) {
  CallAndReport(place, FileReadNByteF, file, buffer, size);
}

void FileReadNByteHugeV(_BufFileS* file, void* buffer, uint32_t size, uint32_t place) {
  // A size of 70000 is read as 32767, 32767 and 4466 bytes. The loop goes on after a failure, so
  // each piece that fails is reported. `done` has 64 bits, so it cannot wrap for sizes near the
  // 32-bit limit.
  for (uint64_t done = 0; done < size; done += kHugePiece)
    FileReadNByteV(file, static_cast<uint8_t*>(buffer) + done, std::min<uint64_t>(size - done, kHugePiece),
                   place);
}

ResultCode FileWriteNByteF(_BufFileS* file, const void* data, uint32_t size) {
  const uint64_t end = uint64_t{file->index} + size;
  // An end of exactly kZipBlockSize still fits here; the full buffer waits until another byte
  // comes. The offset check counts the waiting bytes as well, since they will be written first.
  if (!file->writing || file->write_failed || size == 0 || end > kZipBlockSize ||
      PassesLastOffset(*file, end)) [[unlikely]]
    return WriteAcrossBlocks(*file, static_cast<const uint8_t*>(data), size);
  CopyBytes(file->buffer() + std::exchange(file->index, end), data, size);
  return kSuccess;
}

ResultCode FileWriteNByteHugeF(_BufFileS* file, const void* data, uint32_t size) {
  return FileWriteNByteF(file, data, size);
}

void FileWriteNByteV(_BufFileS* file, const void* data, uint32_t size, uint32_t place) {
  WriteAndReport(file, place, FileWriteNByteF, file, data, size);
}

void FileWriteNByteHugeV(_BufFileS* file, const void* data, uint32_t size) {
  FileWriteNByteF(file, data, size);
}

// Stores a 16-bit count of characters and then the characters without a terminator: "ab" becomes
// the count 2 and 4 bytes. Null is stored like an empty text.
void FileWriteStrV(_BufFileS* file, const char16_t* text, uint32_t place) {
  WriteAndReport(file, place, [&]() -> ResultCode {
    const std::u16string_view characters = TextOrEmpty(text);
    if (characters.size() > UINT16_MAX) {
      // The text is left out, so the handle is marked as failed and closing it reports an
      // incomplete file.
      FailWriting(file);
      return kOverflow;
    }
    const uint16_t count = characters.size();
    if (ResultCode result = FileWriteNByteF(file, &count, sizeof count)) return result;
    return FileWriteNByteF(file, text, count * sizeof(char16_t));
  });
}

char16_t* FileReadStrPsz(_BufFileS* file, char16_t* buffer, uint32_t most, uint32_t place) {
  auto read_or_report = [&](void* target, uint32_t size) {
    ResultCode result;
    CallAndReport(place, [&] { return result = FileReadNByteF(file, target, size); });
    return result == kSuccess;
  };
  uint16_t count;
  // Without a count the text is taken as empty, so the caller gets a terminated string after the
  // report.
  if (!read_or_report(&count, sizeof count)) count = 0;
  // `most` leaves out the terminator, and 0 means no limit. A text that is too long is not read:
  // the buffer stays as it was, and the file stands before the characters.
  if (most != 0 && count > most) {
    ReportAndBreak(place, u"Size=%u   Max=%u", {count, most});
    return buffer;
  }
  if (!buffer) buffer = NewText(uint64_t{count});
  if (!buffer) return nullptr;
  // A count of 5 puts the terminator at index 5; if the characters cannot be read, it goes to
  // index 0 and hides a partial text.
  buffer[read_or_report(buffer, count * sizeof(char16_t)) ? count : 0] = 0;
  return buffer;
}

ResultCode FileFlushAndResetF(_BufFileS* file) {
  if (!FileValidHndH(file)) return kBadHandle;
  EmptyBuffer(*file);
  // Asks the handle instead of using the result above, so a write that failed earlier is reported
  // too.
  return file->write_failed ? kDestinationFull : kSuccess;
}

// ---- Past the buffer

ResultCode FileReadNUncompressedByteF(_BufFileS* file, void* buffer, uint32_t size) {
  // Reading starts at `position`, behind the last block that was buffered; its unread bytes are
  // skipped.
  if (!EmptiedOrNull(file)) return kBadHandle;
  return ReadRaw(*file, buffer, size) ? kSuccess : kNotFound;
}

ResultCode FileWriteNUncompressedByteF(_BufFileS* file, const void* data, uint32_t size) {
  return EmptiedOrNull(file) ? WriteRaw(*file, data, size) : kBadHandle;
}

// The offset counts bytes of the file itself. For a compressed handle it must be the start of a
// block, which is why `lost_track` can be cleared.
ResultCode FileSetPosF(_BufFileS* file, uint32_t offset) {
  if (!EmptiedOrNull(file) || !MoveTo(*file, offset)) return kBadHandle;
  file->lost_track = false;
  return kSuccess;
}

// ---- Position, size, date, name

uint32_t FileGetFilePosL(_BufFileS* file) {
  if (!FileValidHndH(file)) return 0;
  // With a buffer in use, `position` is not the place that the caller has reached, so this is
  // reported, though the value is still returned.
  if (file->index != 0) ReportAndBreak(file->index, kBufferNotEmpty);
  FileAssertPosV(file, kPointerAstray);
  return file->position;
}

void FileAssertPosV(_BufFileS* file, uint32_t place) {
  if (!FileValidHndH(file)) return ReportAndBreak(kBadHandle, place);
  // Moving by 0 from the current place only asks for the pointer.
  const uint32_t pointer = platform::SetFilePointer(file->handle, 0, platform::FILE_CURRENT);
  if (pointer != file->position) ReportAndBreak(place, u"Phys.Pos=%lu   Pos=%lu", {pointer, file->position});
}

uint32_t FileGetSizeUl(_BufFileS* file) { return FileValidHndH(file) ? file->size : UINT32_MAX; }

ResultCode FileChangeSizeF(_BufFileS* file, uint32_t size) {
  if (!FileValidHndH(file)) return kBadHandle;
  const ResultCode flushed = Flush(*file);
  // Taken after the flush, which moves it.
  uint32_t position = file->position;
  // The system cuts or extends the file at its pointer, so the pointer has to go there for a
  // moment.
  const bool changed = MoveTo(*file, size) && platform::SetEndOfFile(file->handle);
  if (changed) file->size = size;
  if (changed && position > size) {
    // The reader's true place is kept if it survives the cut. With position 1000, 300 bytes unread
    // and a new size of 800, reading goes on at 700 and the buffer is dropped. Inside a compressed
    // block there is no such place, so `position` becomes the new end.
    position = std::min(size, position - (file->compressed ? 0 : Unread(*file)));
    EmptyBuffer(*file);
  }
  // Runs after a failure too, to bring the pointer back.
  MoveTo(*file, position);
  return changed ? flushed : kDestinationFull;
}

ResultCode FileGetFileDateF(_BufFileS* file, _DatePacketS* date) {
  if (!FileValidHndH(file)) return kBadHandle;
  // Waiting bytes go out first, as writing them later would change the date again.
  const ResultCode flushed = Flush(*file);
  platform::FileTime written, local;
  // Packed as in DOS: 7 bits for the years since 1980, 4 for the month, 5 for the day; then 5 for
  // hours, 6 for minutes, 5 for half the seconds. A day of 23073 gives 45, 1 and 1, so 1 January
  // 2025. Seconds come out even.
  uint16_t day, time;
  if (!platform::GetFileTime(file->handle, nullptr, nullptr, &written) ||
      !platform::FileTimeToLocalFileTime(written, local) ||
      !platform::FileTimeToDosDateTime(local, day, time))
    return kBadHandle;
  *date = {uint16_t(1980 + (day >> 9)), uint16_t(day >> 5 & 15),  uint16_t(day & 31),
           uint16_t(time >> 11),        uint16_t(time >> 5 & 63), uint16_t((time & 31) * 2)};
  return flushed;
}

ResultCode FileSetFileDateF(_BufFileS* file, const _DatePacketS* date) {
  if (!FileValidHndH(file)) return kBadHandle;
  // A flush after the date was set would replace it with the time of that write.
  if (ResultCode result = Flush(*file)) return result;
  // The packet holds local time, which is converted to UTC below. The weekday may be 0, because
  // the conversion ignores it.
  const platform::SystemTime time{date->year,   date->month,  0, date->day, date->hour,
                                  date->minute, date->second, 0};
  platform::FileTime local, utc;
  if (platform::SystemTimeToFileTime(time, local) && platform::LocalFileTimeToFileTime(local, utc))
    platform::SetFileTime(file->handle, &utc, &utc, &utc);
  return kSuccess;
}

// Points into the record, so it is valid only until the handle is closed.
const char16_t* FileGetFileNamePsz(_BufFileS* file) { return FileValidHndH(file) ? file->name : nullptr; }

// ---- For the kernel's own code

uint64_t MostBytesLeft(const _BufFileS* file) {
  // The minimum keeps the difference from wrapping when `position` lies beyond the recorded size.
  // After `lost_track` only the buffered bytes can still be had.
  const uint64_t in_file = file->lost_track ? 0 : file->size - std::min(file->size, file->position);
  // With size 1000, position 400 and 50 bytes unread, an uncompressed handle has at most 650 bytes
  // left. For a compressed one the 600 in the file are multiplied by the highest expansion.
  return Unread(*file) + in_file * (file->compressed ? kMostExpansion : 1);
}

bool HasWritingFailed(const _BufFileS* file) { return file->write_failed; }

void FailWriting(_BufFileS* file) {
  // Comes before Fail, which would drop the bytes written ahead of the omission.
  Flush(*file);
  Fail(*file);
}

bool TakeDutyToReport(_BufFileS* file) {
  // The exchange stands last, so the duty is used up only when a valid handle has really failed.
  return !FileValidHndH(file) || !file->write_failed || !std::exchange(file->failure_reported, true);
}

uint32_t SizeOnDisk(const _BufFileS* file) { return platform::GetFileSize(file->handle); }

bool ReadAt(const _BufFileS* file, uint32_t offset, void* buffer, uint32_t size) {
  return platform::ReadFileAt(file->handle, offset, buffer, size);
}
