// Files and folders by name, and whole text files.
//
// The functions that end in F return 0, kOutOfMemory without memory, or kBadParameter for a missing argument
// and for whatever the system refuses. A text that is handed out is a kernel block, which the caller frees
// with MemFreeF.
#pragma once

#include "zqkrnl/base.h"

// Attributes are the sum of 1 read-only, 2 hidden, 4 system, 16 folder and 32 archive, or 128 for none of
// these. After a failure all bits are set.
ZQ_API ResultCode GetFileAttrF(const char16_t* path, uint32_t* attributes);
ZQ_API ResultCode SetFileAttrF(const char16_t* path, uint32_t attributes);
ZQ_API ResultCode FileSizeF(const char16_t* path, uint32_t* size);  // fails for 4 GB and more

enum : uint32_t { kTimeOfAccess = 1, kTimeOfChange = 2, kTimeOfCreation = 3 };
// Gives one of a file's times as local time, in a text like "2019/12/25 08:30:15". A time that has no local
// form gives kBadParameter and an empty text to be freed.
ZQ_API ResultCode FileDateTimeF(const char16_t* path, char16_t** text, uint32_t kind);

ZQ_API ResultCode DelFileF(const char16_t* path);
// Neither FileRenameF nor FileMoveF replaces a file that exists.
ZQ_API ResultCode FileRenameF(const char16_t* old_path, const char16_t* new_path);
ZQ_API ResultCode FileMoveF(const char16_t* old_path, const char16_t* new_path);
ZQ_API ResultCode FileCopyF(const char16_t* source, const char16_t* destination, bool fail_if_exists);

ZQ_API ResultCode MkDirF(const char16_t* path);  // one level
ZQ_API ResultCode RmDirF(const char16_t* path);  // an empty folder
ZQ_API ResultCode CurDirF(char16_t** folder);
ZQ_API ResultCode ChgDirF(const char16_t* path);
// Gives the letter of the current drive, without ":". A folder that lies on no drive gives kBadParameter and
// an empty text to be freed.
ZQ_API ResultCode CurDriveF(char16_t** letter);
ZQ_API ResultCode ChgDriveF(char16_t* drive);  // "C:" or a path; the text is cut at its ":"

// These set and return a value that the process keeps for hosts. It has no effect.
ZQ_API void FileMgrSetErrorModeV(uint16_t mode);
ZQ_API uint16_t FileMgrGetErrorModeUn();

// ---- Text files: UTF-16 or UTF-8 by the mark at their start; without one UTF-8 if all fits, else ANSI

// Returns the whole text without its mark, or null. The status, which may be null, gets 0, kNotFound when the
// file cannot be opened, kBadParameter when it cannot be read or is invalid UTF-8, kOutOfMemory without
// memory and from 2 GB on.
ZQ_API char16_t* FileReadAllTextPsz(const char16_t* path, ResultCode* status);
// Returns the text of a file whose content is in memory, or null.
ZQ_API char16_t* FileGetTextFromFileContentPsz(const void* bytes, uint32_t size, uint64_t unused_1,
                                               uint64_t unused_2);
