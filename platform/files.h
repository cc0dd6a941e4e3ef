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

// What functions that answer a size, a position or attributes give for a failure.
inline constexpr uint32_t kNoFileValue = ~uint32_t{0};

// ---- By handle

// kInvalidHandle for a failure. A folder cannot be opened (5). CREATE_ALWAYS empties an existing file, after
// every refusal.
Handle CreateFileW(const char16_t* path, uint32_t access, uint32_t share, uint32_t disposition,
                   uint32_t flags = 0);

// At the file pointer, which moves by `moved`. Reading at the end succeeds with fewer bytes or none.
bool ReadFile(Handle file, void* buffer, uint32_t size, uint32_t* moved);
bool WriteFile(Handle file, const void* data, uint32_t size, uint32_t* moved);
// All of these bytes, or false. The file pointer stays.
bool ReadFileAt(Handle file, uint32_t offset, void* buffer, uint32_t size);
// The new position, which may lie beyond the end.
uint32_t SetFilePointer(Handle file, int64_t offset, uint32_t origin);
bool SetEndOfFile(Handle file);     // cuts or extends at the file pointer
uint32_t GetFileSize(Handle file);  // fails for 4 GB and more
// Each time may be null.
bool GetFileTime(Handle file, FileTime* creation, FileTime* access, FileTime* write);
bool SetFileTime(Handle file, const FileTime* creation, const FileTime* access, const FileTime* write);

// ---- By name

// 0 or an errno. Mode 0: a file, a folder or a library registered under the path exists; 4: it can be read.
int _waccess_s(const char16_t* path, int mode);
uint32_t GetFileAttributesW(const char16_t* path);
bool SetFileAttributesW(const char16_t* path, uint32_t attributes);

bool DeleteFileW(const char16_t* path);  // 32 while it is open anywhere
// Fails (183) when the new name exists. A folder cannot move to another drive.
bool MoveFileW(const char16_t* old_path, const char16_t* new_path);
// Keeps the last-write time and the attributes. A file cannot be copied onto itself (32). A copy that fails
// half way leaves no destination; one into another user's file, whose date cannot be set, fails but is whole.
bool CopyFileW(const char16_t* source, const char16_t* destination, bool fail_if_exists);
// Puts a finished new file in the target's place in one step, flushed to the disk. The target may be missing;
// otherwise the caller must be allowed to write it, and its rights and attributes stay, as do its owner
// and group as far as the host allows.
bool ReplaceFileW(const char16_t* target, const char16_t* new_file);
// The same for a target that this process has open, and a new file that it has open, too: the descriptor goes
// on with the new file. Who else has the old one open keeps it. After a failure both are as they were;
// access is denied (5) also where the target is a link to another file system.
bool ReplaceOpenFile(int descriptor, int new_descriptor);

bool CreateDirectoryW(const char16_t* path);  // one level
bool RemoveDirectoryW(const char16_t* path);  // only an empty folder

// Handed to callbacks of host programs as it stands.
struct FindData {
  uint32_t attributes;
  FileTime creation, access, write;
  uint32_t size_high, size_low;
  uint32_t reserved[2];
  char16_t name[260];
  char16_t short_name[14];  // always empty
};
static_assert(sizeof(FindData) == 592);
// Of one file or folder, without its name.
bool DescribeFile(const char16_t* path, FindData& data);

// "*" and "?" stand in the last part only; "*.*" fits names without a point, too. "." and ".." are listed.
// kInvalidHandle when the folder cannot be listed or nothing fits.
Handle FindFirstFileW(const char16_t* pattern, FindData& data);
bool FindNextFileW(Handle search, FindData& data);
bool FindClose(Handle search);

}  // namespace platform
