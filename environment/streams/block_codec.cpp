// What uses the implode coder: the work buffers, blocks, block streams and global-memory objects.
#include "environment/streams/block_codec.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/instances/instance_table.h"
#include "platform/memory.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"

namespace {

constexpr uint32_t kOutputPastCapacity = Place(Module::ZIPINTF, 0);
constexpr uint32_t kWorkAreaNotFreed = Place(Module::ZIPINTF, 1);
constexpr uint32_t kEngineAreaNotFreed = Place(Module::ZIPINTF, 2);
constexpr uint32_t kHeaderTooLong = Place(Module::ZIPINTF, 15);
constexpr uint32_t kTrailerTooLong = Place(Module::ZIPINTF, 16);
constexpr uint32_t kTrailerInStoredMode = Place(Module::ZIPINTF, 19);

// The memory in which a data instance compresses and expands. Both areas are freed with the instance's
// memory, if not before.
struct WorkBuffers {
  void* work_area = nullptr;
  void* engine_area = nullptr;
  uint32_t references = 0;
};
InstanceTable<WorkBuffers> work_buffers;

void* EngineArea() {
  WorkBuffers* buffers = work_buffers.Current();
  return buffers ? buffers->engine_area : nullptr;
}

ByteView ViewOfBytes(const void* data, uint32_t size) { return {static_cast<const uint8_t*>(data), size}; }

template <class Value>
void StoreIfWanted(Value* place, Value value) {
  if (place) *place = value;
}

}  // namespace

// ---- Work buffers

ResultCode ZipInitTaskF(uint32_t instance) { return work_buffers.Make(instance); }

ResultCode ZipAcquireBuffersF() {
  WorkBuffers* buffers = work_buffers.Current();
  if (!buffers) return kOutOfMemory;
  if (buffers->references == 0) {
    void* work_area = MemAllocP(kZipBlockSize);
    void* engine_area = work_area ? MemAllocP(kZipEngineAreaSize) : nullptr;
    if (!engine_area) {
      MemFreeF(work_area);
      return kOutOfMemory;
    }
    *buffers = {work_area, engine_area};
  }
  // References that are never given back must not wrap round.
  if (buffers->references < UINT32_MAX / 2) ++buffers->references;
  return kSuccess;
}

void ZipReleaseBuffersV() {
  WorkBuffers* buffers = work_buffers.Current();
  if (!buffers || buffers->references == 0 || --buffers->references > 0) return;
  const WorkBuffers released = std::exchange(*buffers, {});
  Expect(MemFreeF(released.work_area), kWorkAreaNotFreed);
  Expect(MemFreeF(released.engine_area), kEngineAreaNotFreed);
}

void* ZipGetWorkAreaP() {
  WorkBuffers* buffers = work_buffers.Current();
  return buffers ? buffers->work_area : nullptr;
}

// ---- Blocks

PackedBlock PackBlock(const Framing& framing, ByteView block, uint8_t* work_area) {
  const uint32_t size = Implode(block, work_area, framing.may_grow ? kZipBlockSize : block.size());
  if (size == 0 || size == block.size()) return {uint16_t(block.size() | framing.stored_bit), block};
  return {uint16_t(size | framing.imploded_bit), {work_area, size}};
}

std::optional<uint32_t> UnpackBlock(bool stored, ByteView data, ByteRoom block) {
  if (!stored) {
    const Expansion expansion = Explode(data, block);
    return expansion.outcome == Expansion::kWhole ? std::optional(expansion.size) : std::nullopt;
  }
  if (data.size() > block.size()) return std::nullopt;
  if (data.data() != block.data()) std::ranges::copy(data, block.begin());
  return data.size();
}

// ---- From memory to memory

ResultCode ZipCompressMemCoreF(const void* source, void* destination, uint32_t source_size, uint32_t capacity,
                               uint32_t* compressed_size) {
  StoreIfWanted(compressed_size, 0u);
  if (!EngineArea()) return kNotOpened;
  if (source_size == 0) return kSuccess;
  const ByteView bytes = ViewOfBytes(source, source_size);
  if (source_size > capacity && Implode(bytes, nullptr, capacity) == 0) return kBufferTooShort;

  uint32_t size = Implode(bytes, static_cast<uint8_t*>(destination), capacity);
  if (size == 0 || size == source_size) {
    std::memcpy(destination, source, source_size);
    size = source_size;
  }
  StoreIfWanted(compressed_size, size);
  return kSuccess;
}

ResultCode ZipUncompressMemCoreF(const void* source, void* destination, uint32_t source_size,
                                 uint32_t capacity, uint32_t* expanded_size) {
  const ByteView bytes = ViewOfBytes(source, source_size);
  const ByteRoom room(static_cast<uint8_t*>(destination), capacity);
  Expansion expansion{Expansion::kDamaged, 0};
  if (source_size == capacity) {
    expansion = {Expansion::kWhole, *UnpackBlock(true, bytes, room)};
  } else if (EngineArea()) {
    expansion = Explode(bytes, room);
  }
  StoreIfWanted(expanded_size, expansion.size);
  if (expansion.outcome == Expansion::kTooLong) ReportAndBreak(kOutputPastCapacity, u"%u", {capacity});
  return expansion.outcome == Expansion::kWhole ? kSuccess : kAlreadyShown;
}

ResultCode ZipZipMemF(const void* source, void* destination, uint32_t source_size, uint32_t capacity,
                      uint32_t* compressed_size) {
  if (ResultCode result = ZipAcquireBuffersF()) return result;
  return ZipCompressMemCoreF(source, destination, source_size, capacity, compressed_size);
}

ResultCode ZipUnZipMemF(const void* source, void* destination, uint32_t source_size, uint32_t capacity,
                        uint32_t* expanded_size) {
  if (ResultCode result = ZipAcquireBuffersF()) return result;
  return ZipUncompressMemCoreF(source, destination, source_size, capacity, expanded_size);
}

// ---- Between callbacks

ResultCode ZipStreamCompressF(ZipReadFunc read, ZipWriteFunc write, void* user) {
  void* area = EngineArea();
  return area ? ZipImplodeF(read, write, area, user, kZipAscii, 4096) : kNotOpened;
}

ResultCode ZipStreamUncompressF(ZipReadFunc read, ZipWriteFunc write, void* user) {
  void* area = EngineArea();
  return area ? ZipExplodeF(read, write, area, user) : kNotOpened;
}

uint32_t ZipGetu(void* buffer, uint32_t* size, void* memory_io) {
  auto& io = *static_cast<_ZipMemIoS*>(memory_io);
  if (io.source_position >= io.source_size) return 0;
  const uint32_t count = std::min(*size, io.source_size - io.source_position);
  std::memcpy(buffer, static_cast<const uint8_t*>(io.source) + io.source_position, count);
  io.source_position += count;
  return count;
}

void ZipPut1v(void* data, uint32_t* size, void* memory_io) {
  auto& io = *static_cast<_ZipMemIoS*>(memory_io);
  if (uint64_t{io.destination_position} + *size >= io.capacity) io.overflow = ~0u;
  if (!io.overflow) std::memcpy(static_cast<uint8_t*>(io.destination) + io.destination_position, data, *size);
  io.destination_position += *size;
}

void ZipPut2v(void* data, uint32_t* size, void* memory_io) {
  auto& io = *static_cast<_ZipMemIoS*>(memory_io);
  if (io.overflow || *size == 0) return;
  if (uint64_t{io.destination_position} + *size > io.capacity) {
    io.overflow = ~0u;
    return ReportAndBreak(kOutputPastCapacity, u"%u", {*size});
  }
  std::memcpy(static_cast<uint8_t*>(io.destination) + io.destination_position, data, *size);
  io.destination_position += *size;
}

// ---- Block streams

namespace {

// Returns the number of bytes read. Those that come together with the end of the data count, those of a
// failure do not.
uint32_t CallReader(_ZipBlockIoS& io, uint8_t* buffer, uint32_t most) {
  uint32_t count = 0;
  io.error = io.read(io.read_user, buffer, most, &count);
  return io.error == kSuccess || io.error == kNotFound ? std::min(count, most) : 0;
}

void PassOutput(_ZipBlockIoS& io) {
  if (io.error || io.output_count == 0) return;
  io.error = io.write(io.write_user, io.output, io.output_count);
  if (!io.error) io.output_count = 0;
}

// One run over a block stream. Each direction has a record of its own, so that the end of the input does not
// stop the output. The callbacks may use the instance's work area: blocks lie elsewhere.
class BlockStream {
 public:
  BlockStream(uint32_t staging_size, ZipBlockReadFunc read, void* read_user, ZipBlockWriteFunc write,
              void* write_user) {
    if (staging_size == 0 || !read || !write) {
      result_ = kBadParameter;
      return;
    }
    referenced_ = ZipAcquireBuffersF() == kSuccess;
    if (referenced_) block_ = static_cast<uint8_t*>(MemAllocP(2 * (uint64_t{kZipBlockSize} + staging_size)));
    if (!block_) {
      result_ = kOutOfMemory;
      return;
    }
    packed_ = block_ + kZipBlockSize;
    uint8_t* staging = packed_ + kZipBlockSize;
    in_ = out_ = {staging,   staging + staging_size, staging_size, 0, 0, 0, 0, 0, 0, read, read_user, write,
                  write_user};
  }
  ~BlockStream() {
    MemFreeF(block_);
    if (referenced_) ZipReleaseBuffersV();
  }
  BlockStream(const BlockStream&) = delete;

  void Compress(bool in_blocks, ByteView header, ByteView trailer) {
    if (result_) return;
    Put(header);
    while (!in_.error && !out_.error) {
      const ByteView block(block_, FillBlock());
      if (block.empty() || ReadFailed()) break;
      if (!in_blocks) {
        Put(block);
        continue;
      }
      const PackedBlock packed = PackBlock(kBlockStreamFraming, block, packed_);
      PutBlockHeader(packed.header);
      Put(packed.data);
    }
    if (trailer.empty() || ReadFailed()) return;
    PutBlockHeader(0);
    Put(trailer);
  }

  void Expand(bool in_blocks, void* header, uint32_t header_size, void* trailer, uint32_t trailer_size) {
    if (result_) return;
    if (!GetBorder(header, header_size, kHeaderTooLong)) {
      result_ = kBadRecord;
    } else if (in_blocks) {
      result_ = ExpandBlocks(trailer, trailer_size) ? kSuccess : kBadRecord;
    } else {
      while (uint32_t count = out_.error ? 0 : Get(block_, kZipBlockSize)) Put({block_, count});
    }
  }

  // Writes what is still staged, and returns the first failure.
  ResultCode Finish(uint32_t* read_total, uint32_t* written_total) {
    const ResultCode first = ReadFailed() ? in_.error : out_.error ? out_.error : result_;
    PassOutput(out_);
    StoreIfWanted(read_total, in_.input_total);
    StoreIfWanted(written_total, out_.output_total);
    return first ? first : out_.error;
  }

 private:
  bool ReadFailed() const { return in_.error != kSuccess && in_.error != kNotFound; }
  uint32_t Get(void* buffer, uint32_t size) { return ZipBlockGetu(buffer, &size, &in_); }
  void Put(ByteView data) {
    uint32_t size = data.size();
    ZipBlockPutv(const_cast<uint8_t*>(data.data()), &size, &out_);
  }
  void PutBlockHeader(uint16_t header) { Put(ViewOfBytes(&header, kBlockHeaderSize)); }

  uint32_t FillBlock() {
    uint32_t size = 0;
    while (size < kZipBlockSize && !in_.error) {
      const uint32_t count = CallReader(in_, block_ + size, std::min(in_.capacity, kZipBlockSize - size));
      if (count == 0) break;
      size += count;
    }
    in_.input_total += size;
    return size;
  }

  // Reads the header or the trailer of the stream, and skips it for a null buffer.
  bool GetBorder(void* buffer, uint32_t size, uint32_t too_long) {
    if (buffer) return Get(buffer, size) == size;
    if (size > kZipBlockSize) ReportAndBreak(too_long, u"%u", {size});
    while (uint32_t count = Get(block_, std::min(size, kZipBlockSize))) size -= count;
    return size == 0;
  }

  // Returns false for a damaged stream.
  bool ExpandBlocks(void* trailer, uint32_t trailer_size) {
    while (!out_.error) {
      uint16_t header = 0;
      const uint32_t count = Get(&header, kBlockHeaderSize);
      // A missing trailer is all that tells that whole blocks are missing.
      if (count < kBlockHeaderSize) return count == 0 && trailer_size == 0;
      if (header == 0) return GetBorder(trailer, trailer_size, kTrailerTooLong);
      const uint32_t length = kBlockStreamFraming.LengthOf(header);
      if (length > kZipBlockSize || Get(packed_, length) < length) return false;
      const auto size =
          UnpackBlock(kBlockStreamFraming.IsStored(header), {packed_, length}, {block_, kZipBlockSize});
      if (!size) return false;
      Put({block_, *size});
    }
    return true;
  }

  _ZipBlockIoS in_{}, out_{};
  uint8_t *block_ = nullptr, *packed_ = nullptr;
  bool referenced_ = false;
  ResultCode result_ = kSuccess;
};

}  // namespace

uint32_t ZipBlockGetu(void* buffer, uint32_t* size, void* block_io) {
  auto& io = *static_cast<_ZipBlockIoS*>(block_io);
  uint32_t done = 0;
  while (done < *size) {
    if (io.input_position >= io.input_count) {
      if (io.error) break;
      io.input_position = 0;
      io.input_count = CallReader(io, io.input, io.capacity);
      if (io.input_count == 0) {
        if (done == 0 && !io.error) io.error = kNotFound;
        break;
      }
    }
    const uint32_t count = std::min(*size - done, io.input_count - io.input_position);
    std::memcpy(static_cast<uint8_t*>(buffer) + done, io.input + io.input_position, count);
    io.input_position += count;
    done += count;
  }
  io.input_total += done;
  return done;
}

void ZipBlockPutv(void* data, uint32_t* size, void* block_io) {
  auto& io = *static_cast<_ZipBlockIoS*>(block_io);
  if (io.capacity == 0) io.error = kBadParameter;
  for (uint32_t done = 0; done < *size && !io.error;) {
    const uint32_t count = std::min(*size - done, io.capacity - io.output_count);
    std::memcpy(io.output + io.output_count, static_cast<const uint8_t*>(data) + done, count);
    io.output_count += count;
    io.output_total += count;
    done += count;
    if (io.output_count == io.capacity) PassOutput(io);
  }
}

ResultCode ZipBlockCompressF(uint32_t mode, uint32_t staging_size, ZipBlockReadFunc read, void* read_user,
                             ZipBlockWriteFunc write, void* write_user, const void* header,
                             uint32_t header_size, const void* trailer, uint32_t trailer_size,
                             uint32_t* uncompressed_total, uint32_t* compressed_total) {
  BlockStream stream(staging_size, read, read_user, write, write_user);
  stream.Compress(mode != 0, ViewOfBytes(header, header ? header_size : 0),
                  ViewOfBytes(trailer, trailer ? trailer_size : 0));
  return stream.Finish(uncompressed_total, compressed_total);
}

ResultCode ZipBlockUncompressF(uint32_t mode, uint32_t staging_size, ZipBlockReadFunc read, void* read_user,
                               ZipBlockWriteFunc write, void* write_user, void* header, uint32_t header_size,
                               void* trailer, uint32_t trailer_size, uint32_t* uncompressed_total,
                               uint32_t* compressed_total) {
  if (mode == 0 && trailer_size > 0) ReportAndBreak(kBadParameter, kTrailerInStoredMode);
  BlockStream stream(staging_size, read, read_user, write, write_user);
  stream.Expand(mode != 0, header, header_size, trailer, trailer_size);
  return stream.Finish(compressed_total, uncompressed_total);
}

// ---- Global-memory objects

namespace {

constexpr size_t kSizeFieldSize = sizeof(uint32_t);

class LockedObject {
 public:
  explicit LockedObject(platform::Handle object)
      : object_(object), data_(static_cast<uint8_t*>(platform::GlobalLock(object))) {}
  ~LockedObject() {
    if (data_) platform::GlobalUnlock(object_);
  }
  LockedObject(const LockedObject&) = delete;
  explicit operator bool() const { return data_; }
  ByteRoom bytes() const { return {data_, platform::GlobalSize(object_)}; }

 private:
  platform::Handle object_;
  uint8_t* data_;
};

void* Refuse(ResultCode reason, ResultCode* result) {
  StoreIfWanted(result, reason);
  return nullptr;
}

// Makes a new object. `fill` gets its bytes, and returns whether the source was sound.
template <class Fill>
void* MakeObject(size_t size, ResultCode* result, Fill fill) {
  platform::Handle object = platform::GlobalAlloc(platform::GMEM_MOVEABLE | platform::GMEM_ZEROINIT, size);
  if (!object) return Refuse(kOutOfMemory, result);
  ResultCode outcome = kMemoryNotLocked;
  if (LockedObject locked{object}) outcome = fill(locked.bytes()) ? kSuccess : kBadRecord;
  StoreIfWanted(result, outcome);
  if (outcome == kSuccess) return object;
  platform::GlobalFree(object);
  return nullptr;
}

// Packs the source piece by piece, and returns how many bytes of the object this takes.
size_t PackPieces(ByteView source, uint8_t* object) {
  StoreLittleEndian(object, uint32_t(source.size()));
  size_t used = kSizeFieldSize;
  while (!source.empty()) {
    const ByteView piece = source.first(std::min<size_t>(source.size(), kZipBlockSize));
    uint8_t* data = object + used + kBlockHeaderSize;
    const PackedBlock packed = PackBlock(kObjectFraming, piece, data);
    StoreLittleEndian(object + used, packed.header);
    std::memmove(data, packed.data.data(), packed.data.size());
    used += kBlockHeaderSize + packed.data.size();
    source = source.subspan(piece.size());
  }
  return used;
}

bool UnpackPieces(ByteView pieces, ByteRoom room) {
  while (!room.empty()) {
    const ByteRoom piece = room.first(std::min<size_t>(room.size(), kZipBlockSize));
    if (pieces.size() < kBlockHeaderSize) return false;
    const uint32_t length = LoadLittleEndian<uint16_t>(pieces.data());
    pieces = pieces.subspan(kBlockHeaderSize);
    if (length > kZipBlockSize || length > pieces.size()) return false;
    if (UnpackBlock(length == piece.size(), pieces.first(length), piece) != piece.size()) return false;
    pieces = pieces.subspan(length);
    room = room.subspan(piece.size());
  }
  return true;
}

}  // namespace

void* ZipZipObjH(void* object, ResultCode* result) {
  const LockedObject locked(object);
  if (!locked) return Refuse(kMemoryNotLocked, result);
  const ByteView source = locked.bytes();
  if (source.size() > UINT32_MAX) return Refuse(kOverflow, result);

  size_t used = 0;
  const size_t most = kSizeFieldSize + source.size() + kBlockHeaderSize * (source.size() / kZipBlockSize + 1);
  void* packed = MakeObject(most, result, [&](ByteRoom room) {
    used = PackPieces(source, room.data());
    return true;
  });
  void* shrunk = packed ? platform::GlobalReAlloc(packed, used, platform::GMEM_MOVEABLE) : nullptr;
  return shrunk ? shrunk : packed;
}

void* ZipUnZipObjH(void* object, ResultCode* result) {
  const LockedObject locked(object);
  if (!locked) return Refuse(kMemoryNotLocked, result);
  const ByteView source = locked.bytes();
  if (source.size() < kSizeFieldSize) return Refuse(kBadRecord, result);

  const size_t size = LoadLittleEndian<uint32_t>(source.data());
  const ByteView pieces = source.subspan(kSizeFieldSize);
  if (size > pieces.size() * kMostExpansion) return Refuse(kBadRecord, result);
  return MakeObject(size, result, [&](ByteRoom room) { return UnpackPieces(pieces, room); });
}
