// Files and folders by handle and by name. A call that fails leaves its number for GetLastError; sharing
// rules: sharing.h.
#pragma once

#include "platform/base.h"
#include "platform/clock.h"

namespace platform {

enum : uint32_t { GENERIC_READ = 1, GENERIC_WRITE = 2 };
enum : uint32_t { FILE_SHARE_READ = 1, FILE_SHARE_WRITE = 2 };  // 0: no sharing
enum : uint32_t { CREATE_NEW = 1, CREATE_ALWAYS = 2, OPEN_EXISTING = 3, OPEN_ALWAYS = 4 };
enum : uint32_t { FILE_FLAG_DELETE_ON_CLOSE = 0x04000000 };
enum : uint32_t { FILE_BEGIN = 0, FILE_CURRENT = 1, FILE_END = 2 };

enum : uint32_t {
  FILE_ATTRIBUTE_READONLY = 1,
  FILE_ATTRIBUTE_HIDDEN = 2,
  FILE_ATTRIBUTE_SYSTEM = 4,
  FILE_ATTRIBUTE_DIRECTORY = 16,
  FILE_ATTRIBUTE_ARCHIVE = 32,
  FILE_ATTRIBUTE_NORMAL = 128,  // only alone
};

// What functions that return a size, a position or attributes give for a failure.
inline constexpr uint32_t kNoFileValue = ~uint32_t{0};

// ---- By handle

// Returns kInvalidHandle for a failure. A folder cannot be opened (kErrorAccessDenied). CREATE_ALWAYS empties
// an existing file only when nothing refuses the open.
Handle CreateFileW(const char16_t* path, uint32_t access, uint32_t share, uint32_t disposition,
                   uint32_t flags = 0);

// Both work at the file pointer, which moves by `moved`. Reading at the end succeeds with fewer bytes or
// none.
bool ReadFile(Handle file, void* buffer, uint32_t size, uint32_t* moved);
bool WriteFile(Handle file, const void* data, uint32_t size, uint32_t* moved);
// Reads all of these bytes, or returns false. The file pointer stays where it is.
bool ReadFileAt(Handle file, uint32_t offset, void* buffer, uint32_t size);
// Returns the new position, which may lie beyond the end.
uint32_t SetFilePointer(Handle file, int64_t offset, uint32_t origin);
bool SetEndOfFile(Handle file);     // cuts or extends at the file pointer
uint32_t GetFileSize(Handle file);  // fails for 4 GB and more
// Each time may be null.
bool GetFileTime(Handle file, FileTime* creation, FileTime* access, FileTime* write);
bool SetFileTime(Handle file, const FileTime* creation, const FileTime* access, const FileTime* write);

// ---- By name

// Returns 0 or an errno. Mode 0 asks whether a file, a folder or a library registered under the path exists,
// mode 4 whether it can be read.
int _waccess_s(const char16_t* path, int mode);
uint32_t GetFileAttributesW(const char16_t* path);
bool SetFileAttributesW(const char16_t* path, uint32_t attributes);

bool DeleteFileW(const char16_t* path);  // fails with kErrorSharingViolation while it is open
// Fails with kErrorAlreadyExists when the new name exists. A folder cannot move to another drive.
bool MoveFileW(const char16_t* old_path, const char16_t* new_path);
// The copy keeps the last-write time and the attributes. A file cannot be copied onto itself
// (kErrorSharingViolation). A copy that fails half way leaves no destination; one into another user's file,
// whose date cannot be set, fails but is whole.
bool CopyFileW(const char16_t* source, const char16_t* destination, bool fail_if_exists);
// Puts a finished new file in the target's place in one step, flushed to the disk. The target may be missing;
// otherwise the caller must be allowed to write it, and its rights and attributes stay, as do its owner
// and group as far as the host allows.
bool ReplaceFileW(const char16_t* target, const char16_t* new_file);
// Replaces a target that this process has open by a new file that it has open, too: the target's descriptor
// goes on with the new file. Who else has the old one open keeps it. After a failure both are as they were;
// access is also denied when the target is a link to another file system.
bool ReplaceOpenFile(int descriptor, int new_descriptor);

bool CreateDirectoryW(const char16_t* path);  // one level
bool RemoveDirectoryW(const char16_t* path);  // only an empty folder

// Callbacks of host programs get this record as it stands.
struct FindData {
  uint32_t attributes;
  FileTime creation, access, write;
  uint32_t size_high, size_low;
  uint32_t reserved[2];
  char16_t name[260];
  char16_t short_name[14];  // always empty
};
static_assert(sizeof(FindData) == 592);
// Fills in the data of one file or folder, except for its name.
bool DescribeFile(const char16_t* path, FindData& data);

// Begins a search. "*" and "?" stand in the pattern's last part only; "*.*" fits names without a point, too.
// "." and ".." are listed. Returns kInvalidHandle when the folder cannot be listed or nothing fits.
Handle FindFirstFileW(const char16_t* pattern, FindData& data);
bool FindNextFileW(Handle search, FindData& data);
bool FindClose(Handle search);

}  // namespace platform
