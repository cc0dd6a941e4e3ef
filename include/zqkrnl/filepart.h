// Partition files: named sections, one after the other, in a buffered file (file.h). The file's handle is
// the caller's and outlives those of its sections, of which one at a time is in use.
//
// A name counts with its first 16 characters, without trailing blanks and without regard to case. ANSI
// (Windows-1252) must have those of a new section. A bad handle returns kBadHandle, an operation that the
// section's mode does not allow kBadMode.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _PartitionS;

// These do what FileOpenFileExH, FileCloseFileF, FileGetFileDateF, FileSetFileDateF and FileGetFileNamePsz do
// for any file.
ZQ_API _BufFileS* FileOpenPartitionFileH(const char16_t* path, uint8_t mode);
ZQ_API ResultCode FileClosePartitionFileF(_BufFileS* file);
ZQ_API ResultCode FileGetPartFileDateF(_BufFileS* file, _DatePacketS* date);
ZQ_API ResultCode FileSetPartFileDateF(_BufFileS* file, const _DatePacketS* date);
ZQ_API const char16_t* FileGetPartFileNamePsz(_BufFileS* file);

// Begins a new section at the end of the file, for writing. Returns null when the name is taken, or the file
// is damaged or cannot be written. Compression needs a file that was opened with it, now and for reading.
ZQ_API _PartitionS* FileCreatePartitionH(_BufFileS* file, const char16_t* name, bool compressed);
// Opens a section: with mode 0 to read it, with mode 1 to write over what it holds, if it is not compressed.
// Returns null when there is no such section.
ZQ_API _PartitionS* FileOpenPartitionH(_BufFileS* file, const char16_t* name, uint32_t mode);
// Closes a section, and completes one that was written. Returns kDestinationFull when a write has failed. The
// handle is gone in any case.
ZQ_API ResultCode FileClosePartitionF(_PartitionS* partition);
ZQ_API _PartitionS* FileValidHandleFromPartitionH(_PartitionS* partition);  // null for a bad handle

// These read and write at the section's position. What would reach beyond its content returns kNotFound, and
// nothing is read or written; only a new section grows.
ZQ_API ResultCode FileReadNByteFromPartitionF(_PartitionS* partition, void* buffer, uint32_t size);
ZQ_API ResultCode FileWriteNByteFromPartitionF(_PartitionS* partition, const void* data, uint32_t size);
// These do the same, and report a failure as an internal error at `place`.
ZQ_API void FileReadNByteFromPartitionV(_PartitionS* partition, void* buffer, uint32_t size, uint32_t place);
ZQ_API void FileWriteNByteFromPartitionV(_PartitionS* partition, const void* data, uint32_t size,
                                         uint32_t place);

// Gives the number of bytes that the section's data takes in the file, their number before compression, and
// the offset of the section's header. Each place may be null.
ZQ_API ResultCode FileGetPartitionInfoF(_PartitionS* partition, uint32_t* raw_length,
                                        uint32_t* content_length, uint32_t* header_offset);

// Copies a file whose headers take 32 bytes into one of the present form. Returns kBadParameter for a damaged
// header, kOutOfMemory without memory.
ZQ_API ResultCode FileFixPartitionF(_BufFileS* source, _BufFileS* destination);
