// Paths in drive form ("X:\folder\name.ext") and the only way from them to the host's files.
#pragma once

#include "platform/base.h"

namespace platform {

enum class PathUse { kExisting, kNew };

struct HostPath {
  std::string path;  // UTF-8, as the host wants it
  uint32_t error = 0;
  explicit operator bool() const { return error == 0; }
};

// Names are found without regard to case; a new name is taken as written.
HostPath ToHostPath(std::u16string_view path, PathUse use);
// The drive whose folder is the longest prefix; empty when no drive holds the file.
std::u16string ToDrivePath(std::string_view host_path);

// Absolute form with "." and ".." resolved; the path need not exist. Empty for a bad drive.
std::u16string FullPath(std::u16string_view path);
// The length written, or 0: a longer result is a failure with nothing written.
uint32_t GetFullPathNameW(const char16_t* path, uint32_t size, char16_t* buffer);
char16_t* _wfullpath(char16_t* buffer, const char16_t* path, size_t size);

struct PathPieces {
  char16_t drive[3], folder[256], name[256], extension[256];
};
// False when a piece is longer than its room.
bool _wsplitpath(const char16_t* path, PathPieces& pieces);

uint32_t GetCurrentDirectoryW(uint32_t size, char16_t* buffer);
bool SetCurrentDirectoryW(const char16_t* path);
int _wchdrive(int drive);  // 1 = A, 2 = B ...
// With its trailing "\"; private to the user; 0 when there is none that can be trusted.
uint32_t GetTempPathW(uint32_t size, char16_t* buffer);
// A name that does not exist yet, in TMP or else in `folder`. Empty when there is none.
std::u16string _wtempnam(const char16_t* folder, const char16_t* prefix);
// True when a host path lies below the temporary folder: new files there are private and never made through a
// link.
bool IsBelowTemporaryFolder(std::string_view host_path);

}  // namespace platform
