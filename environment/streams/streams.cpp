// The three kinds of streams. Their layouts stand with the classes in zqkrnl/kxstream.h.
#include <algorithm>
#include <memory>
#include <new>

#include "environment/files/buffered_file.h"
#include "environment/streams/block_codec.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/err.h"
#include "zqkrnl/kxstream.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kBufferNotFreed = Place(Module::KXStream, 4);
constexpr uint32_t kImageNotFreed = Place(Module::KXStream, 5);
constexpr uint32_t kFileNotWritten = Place(Module::KXStream, 100);

constexpr uint8_t kImageMark = 0xFE;
// The mark is followed by the size of the uncompressed content in 32 bits, so the blocks start at
// byte 5.
constexpr uint32_t kImageHeaderSize = 1 + sizeof(uint32_t);

// ---- The memory under both kinds of memory streams

KXStreamMemory TakeMemory(void* buffer, uint32_t size, bool writes, bool owned) {
  if (!buffer && writes && owned) buffer = MemAllocP(size);
  // A null buffer always gets size 0. For a writer that does not own its memory this means
  // measuring: the position advances and nothing is stored. For one that does, it means that the
  // allocation failed.
  return {static_cast<uint8_t*>(buffer), buffer ? size : 0, 0, owned, writes};
}

void ReleaseMemory(KXStreamMemory& memory, uint32_t place) {
  if (memory.owned && memory.bytes) Expect(MemFreeF(memory.bytes), place);
}

uint32_t BytesLeft(const KXStreamMemory& memory) {
  // A position behind the end gives 0 here, where a plain subtraction would wrap to a huge number.
  return memory.size - std::min(memory.size, memory.position);
}

ResultCode EnsureRoom(KXStreamMemory& memory, uint32_t more) {
  // Added in 64 bits, as the sum of two 32-bit numbers can wrap.
  const uint64_t needed = uint64_t{memory.position} + more;
  // Memory of the caller never grows. Without a buffer the only limit is what a 32-bit position
  // can count.
  if (!memory.owned) return needed <= (memory.bytes ? memory.size : UINT32_MAX) ? kSuccess : kDestinationFull;
  if (!memory.bytes) return kOutOfMemory;
  // Owned memory doubles until the data fits: from 32768 bytes with 100000 needed, it goes over
  // 65536 to 131072.
  uint64_t capacity = memory.size;
  while (capacity < needed) capacity = std::max<uint64_t>(2 * capacity, 1);
  void* larger = capacity == memory.size ? memory.bytes : MemReallocP(memory.bytes, capacity);
  // The old bytes stay in place after a failure, so the stream keeps its content and still has
  // them to free.
  if (!larger) return kOutOfMemory;
  // The bytes may have moved, which ends the use of pointers that GetMemP gave before.
  memory.bytes = static_cast<uint8_t*>(larger);
  memory.size = capacity;
  return kSuccess;
}

// Appends data to memory that has room for it.
void Append(KXStreamMemory& memory, const void* data, uint32_t size) {
  // The position moves even without bytes; that is how measuring counts.
  const uint32_t position = std::exchange(memory.position, memory.position + size);
  if (memory.bytes) CopyBytes(memory.bytes + position, data, size);
}

// The slow path of writing. A stream made for reading ends here, too, and gets kBadParameter.
[[gnu::noinline]] ResultCode MakeRoomAndAppend(KXStreamMemory& memory, const void* data, uint32_t size) {
  const ResultCode result = memory.writes ? EnsureRoom(memory, size) : kBadParameter;
  if (result == kSuccess) Append(memory, data, size);
  return result;
}

// ---- For all kinds

ResultCode ReadAndDiscard(KXStream& stream, uint32_t size) {
  uint8_t piece[256];
  // 600 bytes go as 256, 256 and 88. When a piece fails, those before it stay consumed.
  for (uint32_t count; (count = std::min<uint32_t>(size, sizeof piece)) > 0; size -= count) {
    if (ResultCode result = stream.ReadF(piece, count)) return result;
  }
  return kSuccess;
}

ByteView BytesOfSignature(const char16_t* signature) {
  // The terminator is not part of the signature in the data: "AB" takes 4 bytes. The view points
  // into the caller's text.
  return {reinterpret_cast<const uint8_t*>(signature), TextOrEmpty(signature).size() * sizeof(char16_t)};
}

// Reads a signature by read(buffer, size). Returns kBadVersion when it is another one.
template <class Read>
ResultCode ReadSignature(const char16_t* signature, Read read) {
  const std::u16string_view expected = TextOrEmpty(signature);
  // Without an expected signature nothing is read, and one that is there would come out as
  // content.
  if (expected.empty()) return kSuccess;
  std::u16string found(expected.size(), 0);
  if (ResultCode result = read(found.data(), found.size() * sizeof(char16_t))) return result;
  return found == expected ? kSuccess : kBadVersion;
}

// Returns the stream, or null when its making has failed. `result` gets the outcome.
template <class Stream>
Stream* Deliver(std::unique_ptr<Stream> stream, ResultCode outcome, ResultCode* result) {
  if (result) *result = outcome;
  // On failure the stream is destroyed on return, and its destructor frees or closes what it owns.
  return outcome == kSuccess ? stream.release() : nullptr;
}

bool CanAllocate(const void* buffer, uint32_t size, bool write) { return write && !buffer && size > 0; }

}  // namespace

KXStream::~KXStream() = default;

uint8_t* KXStream::GetMemP() { return nullptr; }

uint32_t KXStream::GetContentSizeUl() { return GetSizeUl(); }

uint8_t* KXStream::AllocMemP(uint32_t* size) {
  // GetMemP has to come before GetSizeUl. In a compressed stream it stores the open block, which
  // may move the image; GetSizeUl then finds nothing left to store and the pointer holds.
  const uint8_t* bytes = GetMemP();
  if (!bytes) return nullptr;
  const uint32_t length = GetSizeUl();
  // The copy has two bytes more than the size tells, room for a UTF-16 terminator. The caller has
  // to free it.
  auto* copy = static_cast<uint8_t*>(MemAllocP(length + sizeof(char16_t)));
  if (!copy) return nullptr;
  std::memcpy(copy, bytes, length);
  if (size) *size = length;
  return copy;
}

// ---- Memory

KXStreamMem::KXStreamMem(void* buffer, uint32_t size, bool write, bool owned)
    : memory_(TakeMemory(buffer, size, write, owned)) {}

KXStreamMem::~KXStreamMem() { ReleaseMemory(memory_, kBufferNotFreed); }

ResultCode KXStreamMem::WriteF(const void* data, uint32_t size) {
  // Without a buffer the size is 0, so measuring always takes the slow path and the fast one has
  // bytes to write to. A write that ends exactly at the end goes there as well, but needs no
  // growth.
  if (!memory_.writes || uint64_t{memory_.position} + size >= memory_.size) [[unlikely]]
    return MakeRoomAndAppend(memory_, data, size);
  Append(memory_, data, size);
  return kSuccess;
}

ResultCode KXStreamMem::ReadF(void* buffer, uint32_t size) {
  // SkipF checks the bounds and moves the position, so the bytes wanted lie just before it
  // afterwards. A read that fails moves nothing.
  const ResultCode result = KXStreamMem::SkipF(size);
  if (result == kSuccess) CopyBytes(buffer, memory_.bytes + memory_.position - size, size);
  return result;
}

ResultCode KXStreamMem::SkipF(uint32_t size) {
  if (memory_.writes) return kBadParameter;
  if (size > BytesLeft(memory_)) return kNotFound;
  memory_.position += size;
  return kSuccess;
}

// A writer gives what was written so far, a reader the whole memory, however far it has read. Both
// include the signature.
uint32_t KXStreamMem::GetSizeUl() { return memory_.writes ? memory_.position : memory_.size; }

uint8_t* KXStreamMem::GetMemP() { return memory_.bytes; }

KXStreamMem* StreamCreateMemStreamP(void* buffer, uint32_t size, const char16_t* signature, bool write,
                                    bool allocate, ResultCode* result) {
  if (allocate && !CanAllocate(buffer, size, write)) return Deliver<KXStreamMem>({}, kBadParameter, result);
  std::unique_ptr<KXStreamMem> stream(new (std::nothrow) KXStreamMem(buffer, size, write, allocate));
  // The constructor cannot return a failed allocation; it shows as null bytes.
  if (!stream || (allocate && !stream->GetMemP())) return Deliver<KXStreamMem>({}, kOutOfMemory, result);
  const ByteView bytes = BytesOfSignature(signature);
  const ResultCode outcome = write ? stream->WriteF(bytes.data(), bytes.size())
                                   : ReadSignature(signature, [&](void* found, uint32_t count) {
                                       return stream->ReadF(found, count);
                                     });
  // Every failure with the signature becomes kBadParameter, be it another signature or too little
  // room.
  return Deliver(std::move(stream), outcome == kSuccess ? kSuccess : kBadParameter, result);
}

KXStreamMem* StreamCreateAutoMemStreamP() {
  // The size is only the start, as owned memory grows. A failure shows just as null, without a
  // code.
  return StreamCreateMemStreamP(nullptr, 32768, nullptr, true, true, nullptr);
}

// ---- File

KXStreamFile::KXStreamFile(_BufFileS* file, const char16_t* signature, bool owns_file, bool size_field,
                           bool write)
    : file_(file), signature_(signature), owns_file_(owns_file), size_field_(size_field), write_(write) {}

KXStreamFile::~KXStreamFile() {
  ResultCode result = kSuccess;
  if (write_) {
    // The buffered content must be out before the position goes back to the start. Only now is the
    // content size final, so the header is written a second time over the first, which has the
    // same length.
    result = FileFlushAndResetF(file_);
    if (result == kSuccess) result = FileSetPosF(file_, 0);
    if (result == kSuccess) result = WriteHeaderF();
  }
  // Asked before closing, since the file may not be used after that. A failure of the closing
  // itself is reported only when nothing failed before it.
  const bool is_news = result == kSuccess || TakeDutyToReport(file_);
  const ResultCode closed = owns_file_ ? FileCloseFileF(file_) : kSuccess;
  if (write_ && is_news) CallAndReport(kFileNotWritten, [&] { return result ? result : closed; });
}

ResultCode KXStreamFile::WriteHeaderF() {
  const ByteView signature = BytesOfSignature(signature_);
  const ResultCode result = FileWriteNUncompressedByteF(file_, signature.data(), signature.size());
  if (result != kSuccess || !size_field_) return result;
  return FileWriteNUncompressedByteF(file_, &content_size_, sizeof content_size_);
}

ResultCode KXStreamFile::ReadHeaderF() {
  auto read = [&](void* buffer, uint32_t size) { return FileReadNUncompressedByteF(file_, buffer, size); };
  const ResultCode result = ReadSignature(signature_, read);
  if (result == kSuccess && size_field_) return read(&content_size_, sizeof content_size_);
  // Without a size field, the size is that of the file less the signature: 1000 bytes with 4
  // characters leave 992. It is set after a wrong signature, too.
  if (result == kSuccess || result == kBadVersion)
    content_size_ = FileGetSizeUl(file_) - BytesOfSignature(signature_).size();
  return result;
}

ResultCode KXStreamFile::WriteF(const void* data, uint32_t size) {
  if (size == 0) return kSuccess;
  // On overflow content_size_ already holds the wrapped sum, so the file is failed before the
  // write.
  if (__builtin_add_overflow(content_size_, size, &content_size_)) FailWriting(file_);
  return FileWriteNByteF(file_, data, size);
}

ResultCode KXStreamFile::ReadF(void* buffer, uint32_t size) {
  return size == 0 ? kSuccess : FileReadNByteF(file_, buffer, size);
}

ResultCode KXStreamFile::SkipF(uint32_t size) { return ReadAndDiscard(*this, size); }

uint32_t KXStreamFile::GetSizeUl() { return content_size_; }

KXStreamFile* StreamCreateFileStreamP(const char16_t* path, const char16_t* signature, uint32_t mode,
                                      ResultCode* result) {
  uint32_t system_error;
  _BufFileS* file = FileOpenFileExH(path, mode, &system_error);
  if (!file) return Deliver<KXStreamFile>({}, system_error ? system_error : kOutOfMemory, result);
  const bool write = mode & kFileCreate;
  // The length of a compressed file does not tell the size of its content, so just these files get
  // the size field. From here on the stream closes the file.
  std::unique_ptr<KXStreamFile> stream(
      new (std::nothrow) KXStreamFile(file, signature, true, mode & kFileCompressed, write));
  // No stream exists yet to close the file, so it is done by hand.
  if (!stream) {
    FileCloseFileF(file);
    return Deliver<KXStreamFile>({}, kOutOfMemory, result);
  }
  const ResultCode outcome = write ? stream->WriteHeaderF() : stream->ReadHeaderF();
  // This must stand before Deliver, which destroys the stream on failure: the destructor asks for
  // the same duty before it reports.
  if (outcome != kSuccess) TakeDutyToReport(file);  // the caller gets the code
  return Deliver(std::move(stream), outcome, result);
}

// ---- Compressed memory

KXStreamZipMem::KXStreamZipMem(void* image, uint32_t size, bool write, bool owned)
    : image_(TakeMemory(image, size, write, owned)), has_work_buffers_(ZipAcquireBuffersF() == kSuccess) {
  static_assert(sizeof block_ == kZipBlockSize);
  if (write) {
    // The four bytes after the mark are 0 until FlushBlock stores the content size there.
    const uint8_t header[kImageHeaderSize] = {kImageMark};
    failure_ = MakeRoomAndAppend(image_, header, sizeof header);
  } else if (image_.size >= kImageHeaderSize) {
    content_size_ = LoadLittleEndian<uint32_t>(image_.bytes + 1);
    image_.position = kImageHeaderSize;
  }
  // The failure is kept in the stream, where StreamCreateZipMemStreamP looks for it after the
  // construction.
  if (has_work_buffers_) return;
  failure_ = kOutOfMemory;
  ErrDispOOMV();
}

KXStreamZipMem::~KXStreamZipMem() {
  // Only an image in the caller's memory outlives the stream, so only there is the last block
  // worth storing. It must happen before the work buffers go. The result is dropped here;
  // GetSizeUl or GetMemP give it earlier.
  if (!image_.owned) FlushBlock();
  ReleaseMemory(image_, kImageNotFreed);
  if (has_work_buffers_) ZipReleaseBuffersV();
}

ResultCode KXStreamZipMem::FlushBlock() {
  if (failure_ || !image_.writes || index_ == 0) return failure_;
  uint8_t* work_area = WorkArea();
  if (!work_area) return kNotOpened;
  const PackedBlock packed = PackBlock(kImageFraming, {block_, index_}, work_area);
  // Room for header and data is made in one step, so the image never ends with a header alone. On
  // failure index_ stays and the block is still there.
  if (ResultCode result = EnsureRoom(image_, kBlockHeaderSize + packed.data.size())) return result;
  Append(image_, &packed.header, kBlockHeaderSize);
  Append(image_, packed.data.data(), packed.data.size());
  if (image_.bytes) StoreLittleEndian(image_.bytes + 1, content_size_);
  // The next write starts a new block, even if this one was not full. Asking for the size or the
  // bytes often therefore makes more and smaller blocks.
  index_ = 0;
  return kSuccess;
}

ResultCode KXStreamZipMem::WriteF(const void* data, uint32_t size) {
  if (!image_.writes) return kBadParameter;
  if (__builtin_add_overflow(content_size_, size, &content_size_)) failure_ = kDestinationFull;
  for (uint32_t done = 0; done < size;) {
    // A full block is packed only when more data comes or the image is asked for. A failure is
    // kept, and later writes return it.
    if (index_ == kZipBlockSize) failure_ = FlushBlock();
    if (failure_) break;
    const uint32_t count = std::min(size - done, kZipBlockSize - index_);
    std::memcpy(block_ + index_, static_cast<const uint8_t*>(data) + done, count);
    index_ += count;
    done += count;
  }
  return failure_;
}

// Reads the next block. The position stays in front of one that cannot be read.
ResultCode KXStreamZipMem::LoadBlock() {
  if (failure_) return failure_;
  const uint32_t left = BytesLeft(image_);
  // A block needs its header and at least one byte after it. Less than that counts as the end of
  // the image.
  if (image_.size < kImageHeaderSize || left <= kBlockHeaderSize) return kNotFound;
  const uint8_t* start = image_.bytes + image_.position;
  const auto header = LoadLittleEndian<uint16_t>(start);
  const uint32_t length = kImageFraming.LengthOf(header);
  // The length comes from the image, so it is held against both the size of a block and the bytes
  // that are left.
  if (length > kZipBlockSize || length > left - kBlockHeaderSize) return kNotFound;
  const auto size =
      UnpackBlock(length == 0 || kImageFraming.IsStored(header), {start + kBlockHeaderSize, length}, block_);
  if (!size) return kAlreadyShown;
  image_.position += kBlockHeaderSize + length;
  index_ = 0;
  count_ = *size;
  return kSuccess;
}

ResultCode KXStreamZipMem::ReadF(void* buffer, uint32_t size) {
  if (image_.writes) return kBadParameter;
  for (uint32_t done = 0; done < size;) {
    // A block that unpacks to nothing leaves index_ equal to count_: the turn copies 0 bytes and
    // the next one loads the block after it. Bytes copied before a failure stay consumed, unlike
    // in KXStreamMem.
    if (ResultCode result = index_ == count_ ? LoadBlock() : kSuccess) return result;
    const uint32_t count = std::min(size - done, count_ - index_);
    std::memcpy(static_cast<uint8_t*>(buffer) + done, block_ + index_, count);
    index_ += count;
    done += count;
  }
  return kSuccess;
}

// How many bytes a block holds is known only after unpacking it, so skipping takes the same work
// as reading.
ResultCode KXStreamZipMem::SkipF(uint32_t size) { return ReadAndDiscard(*this, size); }

uint32_t KXStreamZipMem::GetSizeUl() {
  // A failure is kept, so that GetMemP fails, too: it must not give an image with a last block that this size
  // does not count.
  failure_ = FlushBlock();
  return image_.writes ? image_.position : image_.size;
}

// Null also comes back when the stream only measures. In a reader there is nothing to store, and
// the image is returned as it was given.
uint8_t* KXStreamZipMem::GetMemP() { return FlushBlock() == kSuccess ? image_.bytes : nullptr; }

uint32_t KXStreamZipMem::GetContentSizeUl() { return content_size_; }

KXStreamZipMem* StreamCreateZipMemStreamP(void* image, uint32_t size, bool write, bool allocate,
                                          ResultCode* result) {
  const bool has_header_room = image && size >= kImageHeaderSize;
  // Allocating is for writers without a buffer. A writer without allocation may pass null to
  // measure, or a buffer that holds at least the 5 bytes of the header. A reader needs these 5
  // bytes with the mark in front.
  const bool is_usable = allocate ? CanAllocate(image, size, write)
                         : write  ? !image || has_header_room
                                  : has_header_room && *static_cast<uint8_t*>(image) == kImageMark;
  if (!is_usable) return Deliver<KXStreamZipMem>({}, kBadParameter, result);
  std::unique_ptr<KXStreamZipMem> stream(new (std::nothrow) KXStreamZipMem(image, size, write, allocate));
  const ResultCode outcome = stream ? stream->failure() : kOutOfMemory;
  return Deliver(std::move(stream), outcome, result);
}
