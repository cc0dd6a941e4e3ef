// Compression in the implode format: from memory to memory, between callbacks, as a stream of blocks, and of
// global-memory objects. The kernel writes coded literals with a dictionary of 4096 bytes, and reads every
// variant.
#pragma once

#include "zqkrnl/base.h"

inline constexpr uint32_t kZipBlockSize = 16384;
inline constexpr uint32_t kZipEngineAreaSize = 36312;

// ---- Work buffers of the data instance: they exist while a reference is held

ZQ_API ResultCode ZipAcquireBuffersF();  // kOutOfMemory without memory
ZQ_API void ZipReleaseBuffersV();
// Returns kZipBlockSize bytes, or null. Every compressed file and stream of the instance overwrites them.
ZQ_API void* ZipGetWorkAreaP();

// ---- From memory to memory. Equal sizes always mean that the data is stored as it is.

// Writes the compressed form when it is shorter than the capacity, else a copy of the source. When that does
// not fit either, it writes nothing, sets the size to 0 and returns kBufferTooShort. Returns kNotOpened
// without a reference.
ZQ_API ResultCode ZipCompressMemCoreF(const void* source, void* destination, uint32_t source_size,
                                      uint32_t capacity, uint32_t* compressed_size);
// Copies a source that is as long as the capacity, expands any other. Returns kAlreadyShown for damaged data,
// for more data than the capacity, and without a reference. The whole capacity may be written to.
ZQ_API ResultCode ZipUncompressMemCoreF(const void* source, void* destination, uint32_t source_size,
                                        uint32_t capacity, uint32_t* expanded_size);
// These do the same, and take a reference, which stays until the data instance ends.
ZQ_API ResultCode ZipZipMemF(const void* source, void* destination, uint32_t source_size, uint32_t capacity,
                             uint32_t* compressed_size);
ZQ_API ResultCode ZipUnZipMemF(const void* source, void* destination, uint32_t source_size, uint32_t capacity,
                               uint32_t* expanded_size);

// ---- Between callbacks

// Returns how many of at most `*size` bytes it has put into the buffer; 0 at the end.
using ZipReadFunc = uint32_t (*)(void* buffer, uint32_t* size, void* user);
using ZipWriteFunc = void (*)(void* data, uint32_t* size, void* user);

enum : uint32_t { kZipBinary = 0, kZipAscii = 1 };  // literals as eight bits, or coded
// What the encoder and the decoder return instead of 0.
enum : uint32_t { kZipBadDictionary = 1, kZipBadType = 2, kZipTooShort = 3, kZipDamaged = 4 };

// These run the encoder and the decoder. The engine area has kZipEngineAreaSize bytes, the dictionary 1024,
// 2048 or 4096. The decoder refuses what the encoder makes of an empty input.
ZQ_API uint32_t ZipImplodeF(ZipReadFunc read, ZipWriteFunc write, void* engine_area, void* user,
                            uint32_t type, uint32_t dictionary_size);
ZQ_API uint32_t ZipExplodeF(ZipReadFunc read, ZipWriteFunc write, void* engine_area, void* user);
// These do the same in the instance's engine area. They return kNotOpened without a reference.
ZQ_API ResultCode ZipStreamCompressF(ZipReadFunc read, ZipWriteFunc write, void* user);
ZQ_API ResultCode ZipStreamUncompressF(ZipReadFunc read, ZipWriteFunc write, void* user);

// Callbacks over memory; their user value is this record.
struct _ZipMemIoS {
  const void* source;
  void* destination;
  uint32_t source_size, capacity;
  uint32_t source_position, destination_position;
  uint32_t overflow;  // all bits set once something was not copied
};
ZQ_API uint32_t ZipGetu(void* buffer, uint32_t* size, void* memory_io);
// Takes what the encoder writes: copies what stays below the capacity, and counts everything.
ZQ_API void ZipPut1v(void* data, uint32_t* size, void* memory_io);
// Takes what the decoder writes. The first piece that passes the capacity is an internal error and ends
// copying and counting.
ZQ_API void ZipPut2v(void* data, uint32_t* size, void* memory_io);

// ---- Block streams
//
//   header | blocks: u16 (length, bit 15 = compressed), data | u16 0 and the trailer, when there is one
//
// In mode 0 the input stands as it is in the place of the blocks.

// kNotFound, or a count of 0, is the end of the data.
using ZipBlockReadFunc = ResultCode (*)(void* user, void* buffer, uint32_t capacity, uint32_t* count);
using ZipBlockWriteFunc = ResultCode (*)(void* user, const void* data, uint32_t size);

// Compresses what `read` gives, and hands it to `write`. No callback gets more than the staging size
// (kBadParameter for 0) at once. The first failure of a callback is returned. The totals, which may be null,
// count header and trailer on the compressed side.
ZQ_API ResultCode ZipBlockCompressF(uint32_t mode, uint32_t staging_size, ZipBlockReadFunc read,
                                    void* read_user, ZipBlockWriteFunc write, void* write_user,
                                    const void* header, uint32_t header_size, const void* trailer,
                                    uint32_t trailer_size, uint32_t* uncompressed_total,
                                    uint32_t* compressed_total);
// Expands such a stream. Returns kBadRecord for a damaged or cut one; a cut between two blocks is known by
// the missing trailer only. A header or trailer without a buffer is skipped.
ZQ_API ResultCode ZipBlockUncompressF(uint32_t mode, uint32_t staging_size, ZipBlockReadFunc read,
                                      void* read_user, ZipBlockWriteFunc write, void* write_user,
                                      void* header, uint32_t header_size, void* trailer,
                                      uint32_t trailer_size, uint32_t* uncompressed_total,
                                      uint32_t* compressed_total);

// Callbacks of the engines over those of a block stream; their user value is this record.
struct _ZipBlockIoS {
  uint8_t* input;
  uint8_t* output;
  uint32_t capacity;  // of each of the two
  uint32_t input_count, input_position, output_count;
  ResultCode error;
  uint32_t input_total, output_total;
  ZipBlockReadFunc read;
  void* read_user;
  ZipBlockWriteFunc write;
  void* write_user;
};
ZQ_API uint32_t ZipBlockGetu(void* buffer, uint32_t* size, void* block_io);
// Passes on full buffers only: the last `output_count` bytes are the caller's to write.
ZQ_API void ZipBlockPutv(void* data, uint32_t* size, void* block_io);

// ---- Global-memory objects
//
//   u32 size | for every 16384 bytes: u16 length, data (stored when it is as long as the piece)

// These return a new object that the caller frees, or null. `result` may be null: kOutOfMemory without
// memory, kMemoryNotLocked when an object cannot be locked, kBadRecord for a damaged one.
ZQ_API void* ZipZipObjH(void* object, ResultCode* result);
ZQ_API void* ZipUnZipObjH(void* object, ResultCode* result);
