// Buffered files: the handle through which the kernel reads and writes its own files, with a buffer of 16384
// bytes and, when asked, compression of every block that passes it.
//
// Reads return kNotFound when the data ends first, writes kDestinationFull when they fail. A handle remembers
// its first failed write: from then on every write, every flush on demand and the close return
// kDestinationFull, so a file with a hole is never finished. Functions that end in V report a failure as an
// internal error at `place`, and failed writes only once. Buffered reads and writes take the handle as valid;
// the others return kBadHandle for a bad one.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;

enum : uint8_t {
  kFileRead = 0,        // others may read, too
  kFileUpdate = 1,      // an existing file, shared with nobody
  kFileCreate = 2,      // a new or emptied file, shared with nobody
  kFileCompressed = 4,  // added to one of the three
  kFileTemporary = 8,   // likewise: deleted when it is closed
};

// Opens a file, or returns null. `system_error` may be null; it is 0 unless the system refused the file.
ZQ_API _BufFileS* FileOpenFileExH(const char16_t* path, uint8_t mode, uint32_t* system_error);
ZQ_API _BufFileS* FileValidHndH(_BufFileS* file);   // null for a bad handle
ZQ_API ResultCode FileCloseFileF(_BufFileS* file);  // the handle is gone in any case

// ---- Through the buffer

// Reads bytes. The data ends at the recorded size (FileGetSizeUl); the bytes up to there are copied. A
// damaged block is reported once, and then reads return kNotFound until FileSetPosF.
ZQ_API ResultCode FileReadNByteF(_BufFileS* file, void* buffer, uint32_t size);
// Reads like FileReadNByteF, but the data ends at the offset `limit` in the file.
ZQ_API ResultCode FileReadNByteInternalF(_BufFileS* file, void* buffer, uint32_t size, uint32_t limit);
ZQ_API ResultCode FileReadNByteHugeF(_BufFileS* file, void* buffer, uint32_t size);
ZQ_API void FileReadNByteV(_BufFileS* file, void* buffer, uint32_t size, uint32_t place);
// Reads in pieces of 32767 bytes, each of which reports its own failure.
ZQ_API void FileReadNByteHugeV(_BufFileS* file, void* buffer, uint32_t size, uint32_t place);

// These write bytes. A write that follows a read goes on after the last byte that was handed out. Inside a
// compressed block that can't be done: it is an internal error and returns kDestinationFull.
ZQ_API ResultCode FileWriteNByteF(_BufFileS* file, const void* data, uint32_t size);
ZQ_API ResultCode FileWriteNByteHugeF(_BufFileS* file, const void* data, uint32_t size);
ZQ_API void FileWriteNByteV(_BufFileS* file, const void* data, uint32_t size, uint32_t place);
ZQ_API void FileWriteNByteHugeV(_BufFileS* file, const void* data, uint32_t size);  // reports nothing

// Writes a text as a u16 count and its characters. A longer one than 65535 is a failed write.
ZQ_API void FileWriteStrV(_BufFileS* file, const char16_t* text, uint32_t place);
// Reads a text of FileWriteStrV into the buffer, which has room for most + 1 characters (0: no limit), and
// returns the buffer. When it is null, the text comes in a new block that the caller frees, or null without
// memory. A longer text is reported and stays unread; one that is cut off reads as empty.
ZQ_API char16_t* FileReadStrPsz(_BufFileS* file, char16_t* buffer, uint32_t most, uint32_t place);

// Writes what waits in the buffer, or drops what is unread there.
ZQ_API ResultCode FileFlushAndResetF(_BufFileS* file);

// ---- Past the buffer and the compression. Each function empties the buffer first, and returns kBadHandle
// when that fails.

ZQ_API ResultCode FileReadNUncompressedByteF(_BufFileS* file, void* buffer, uint32_t size);
ZQ_API ResultCode FileWriteNUncompressedByteF(_BufFileS* file, const void* data, uint32_t size);
ZQ_API ResultCode FileSetPosF(_BufFileS* file, uint32_t offset);

// ---- Position, size, date, name

ZQ_API uint32_t FileGetFilePosL(_BufFileS* file);  // only with an empty buffer; 0 for a bad handle
// Reports an internal error when the system's file pointer is not at the handle's position.
ZQ_API void FileAssertPosV(_BufFileS* file, uint32_t place);
// Returns the size that the file had when it was opened, or got by FileChangeSizeF; writes do not count. For
// a bad handle all bits are set.
ZQ_API uint32_t FileGetSizeUl(_BufFileS* file);
// Cuts or lengthens the file. Returns kDestinationFull when it cannot be changed.
ZQ_API ResultCode FileChangeSizeF(_BufFileS* file, uint32_t size);
// Gives the local time of the last write, in steps of two seconds. Returns kBadHandle outside the years 1980
// to 2107.
ZQ_API ResultCode FileGetFileDateF(_BufFileS* file, _DatePacketS* date);
// Sets all three times of the file, as far as the packet is a date and the system allows.
ZQ_API ResultCode FileSetFileDateF(_BufFileS* file, const _DatePacketS* date);
ZQ_API const char16_t* FileGetFileNamePsz(_BufFileS* file);  // owned by the handle; null for a bad one
