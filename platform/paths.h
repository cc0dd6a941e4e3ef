// Paths in drive form ("X:\folder\name.ext") and the only way from them to the host's files.
//
// Both "\" and "/" separate on the way in, every answer is written with "\". Names are found without regard
// to case: first the exact name, then the folder's first entry that fits.
//
// The environment variable ZQ_DRIVES ("C=folder;D=folder") sets drives at start; without it C: is the host's
// root folder.
#pragma once

#include <vector>

#include "platform/base.h"

namespace platform {

enum class PathUse {
  kExisting,   // the file or folder must exist
  kNew,        // a missing name is taken as written; one that exists under another case is that file
  kAsWritten,  // for the new name of a renamed file: a change of case alone counts
};

struct HostPath {
  std::string path = {};  // as the host wants it
  uint32_t error = 0;
  explicit operator bool() const { return error == 0; }
};

HostPath ToHostPath(std::u16string_view path, PathUse use);
// The drive whose folder is the longest prefix; empty when no drive holds the file.
std::u16string ToDrivePath(std::string_view host_path);

// Absolute form with "." and ".." resolved; the path need not exist. Empty, with an error number, for an
// unknown drive or share. A final "\" is kept.
std::u16string FullPath(std::u16string_view path);
// The length written, or 0: a longer result is a failure with nothing written.
uint32_t GetFullPathNameW(const char16_t* path, uint32_t size, char16_t* buffer);

struct PathPieces {
  char16_t drive[3], folder[256], name[256], extension[256];
};
// "C:", "\a\b\", "name", ".ext", each empty when absent. A share stands in the folder.
// False, with all pieces empty, when one is longer than its room.
bool _wsplitpath(const char16_t* path, PathPieces& pieces);

uint32_t GetCurrentDirectoryW(uint32_t size, char16_t* buffer);
bool SetCurrentDirectoryW(const char16_t* path);
int _wchdrive(int drive);  // 1 = A, 2 = B ...

// With its trailing "\"; private to the user; 0 when there is none that can be trusted.
uint32_t GetTempPathW(uint32_t size, char16_t* buffer);
// Takes the rights of all others from a folder of this user. False for a link, or for somebody else's.
bool KeepFolderPrivate(std::u16string_view folder);
// The folder that the environment variable TMP names; that of GetTempPathW when it is not set or lies on no
// drive. Without a trailing "\"; empty when the folder doesn't exist.
std::u16string TmpFolder();
// A name that does not exist yet, in TmpFolder or else in `folder`. Empty when there is none.
std::u16string _wtempnam(const char16_t* folder, const char16_t* prefix);

// The name "PRN" alone is the raw printer: opening it appends bytes to the host file that the settings of the
// desktop name. Empty: none, and the open fails.
bool IsRawPrinter(std::u16string_view path);
std::string RawPrinterDevice();

// ---- For the file services of the layer

// True when a host path lies below a folder for temporary files: new files there are private and never made
// through a link.
bool IsBelowTemporaryFolder(std::string_view host_path);

struct FolderEntry {
  std::u16string name;
  std::string host_path;
};
// Every entry, "." and ".." included. Answers an error number.
uint32_t ListFolder(const std::string& host_folder, std::vector<FolderEntry>& entries);
// True when an entry is a link to a folder which contains it, so that a walk through the tree would not end.
bool LeadsBackUp(const std::string& host_path);
// The file behind a link; the path itself when it is none.
std::string FollowLinks(const std::string& host_path);
// With its final "/".
std::string HostFolderOf(const std::string& host_path);
// Behind a file's path it names a new file, hard to guess, that takes the file's place when it is finished.
std::string NewFileSuffix();

}  // namespace platform
