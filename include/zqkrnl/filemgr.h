// Files and folders by name, and whole text files.
//
// The functions that end in F answer 0, kOutOfMemory without memory, or kBadParameter for a missing argument
// and for whatever the system refuses. A text that is handed out is a kernel block, which the caller frees
// with MemFreeF.
#pragma once

#include "zqkrnl/base.h"

// 1 read-only, 2 hidden, 4 system, 16 folder, 32 archive, 128 none of these. A failure leaves all bits set.
ZQ_API ResultCode GetFileAttrF(const char16_t* path, uint32_t* attributes);
ZQ_API ResultCode SetFileAttrF(const char16_t* path, uint32_t attributes);
ZQ_API ResultCode FileSizeF(const char16_t* path, uint32_t* size);  // fails for 4 GB and more

enum : uint32_t { kTimeOfAccess = 1, kTimeOfChange = 2, kTimeOfCreation = 3 };
// Local time as "2019/12/25 08:30:15". A time that has no local form gives kBadParameter and an empty text to
// be freed.
ZQ_API ResultCode FileDateTimeF(const char16_t* path, char16_t** text, uint32_t kind);

ZQ_API ResultCode DelFileF(const char16_t* path);
ZQ_API ResultCode FileRenameF(const char16_t* old_path, const char16_t* new_path);  // neither replaces a file
ZQ_API ResultCode FileMoveF(const char16_t* old_path, const char16_t* new_path);
ZQ_API ResultCode FileCopyF(const char16_t* source, const char16_t* destination, bool fail_if_exists);

ZQ_API ResultCode MkDirF(const char16_t* path);  // one level
ZQ_API ResultCode RmDirF(const char16_t* path);  // an empty folder
ZQ_API ResultCode CurDirF(char16_t** folder);
ZQ_API ResultCode ChgDirF(const char16_t* path);
// The letter alone. A folder that lies on no drive gives kBadParameter and an empty text to be freed.
ZQ_API ResultCode CurDriveF(char16_t** letter);
ZQ_API ResultCode ChgDriveF(char16_t* drive);  // "C:" or a path; the text is cut at its ":"

// One value for the process, kept for hosts.
ZQ_API void FileMgrSetErrorModeV(uint16_t mode);
ZQ_API uint16_t FileMgrGetErrorModeUn();

// ---- Text files: UTF-16 or UTF-8 by the mark at their start; without one UTF-8 if all fits, else ANSI

// The whole text without its mark, or null. The status (may be null): 0, kNotFound when the file cannot be
// opened, kBadParameter when it cannot be read or is invalid UTF-8, kOutOfMemory without memory and from 2 GB
// on.
ZQ_API char16_t* FileReadAllTextPsz(const char16_t* path, ResultCode* status);
// The same of a file's content in memory.
ZQ_API char16_t* FileGetTextFromFileContentPsz(const void* bytes, uint32_t size, uint64_t unused_1,
                                               uint64_t unused_2);
