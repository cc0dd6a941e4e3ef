// Paths in drive form ("X:\folder\name.ext") and the only way from them to the host's files.
//
// Both "\" and "/" separate on the way in, every path that is returned is written with "\". Names are found
// without regard to case: first the exact name, then the folder's first entry that fits.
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
// Returns the path on the drive whose folder is the longest prefix, or nothing when no drive holds the file.
std::u16string ToDrivePath(std::string_view host_path);

// Returns the absolute form, with "." and ".." resolved; the path need not exist. The result is empty, with
// an error number, for an unknown drive or share. A final "\" is kept.
std::u16string FullPath(std::u16string_view path);
// Returns the length written, or 0 when the result doesn't fit, and then writes nothing.
uint32_t GetFullPathNameW(const char16_t* path, uint32_t size, char16_t* buffer);

struct PathPieces {
  char16_t drive[3], folder[256], name[256], extension[256];
};
// Splits a path into "C:", "\a\b\", "name" and ".ext", each empty when absent. A share stands in the folder.
// Returns false, with all pieces empty, when one is longer than its room.
bool _wsplitpath(const char16_t* path, PathPieces& pieces);

uint32_t GetCurrentDirectoryW(uint32_t size, char16_t* buffer);
bool SetCurrentDirectoryW(const char16_t* path);
int _wchdrive(int drive);  // 1 = A, 2 = B ...

// Copies the path of the folder for temporary files, which is private to the user, with its final "\".
// Returns the length, or 0 when there is no folder that can be trusted.
uint32_t GetTempPathW(uint32_t size, char16_t* buffer);
// Takes a folder of this user away from all others. Returns false for a link, or for somebody else's folder.
bool KeepFolderPrivate(std::u16string_view folder);
// Returns the folder that the environment variable TMP names, or that of GetTempPathW when it is not set or
// lies on no drive. It has no final "\", and is empty when the folder doesn't exist.
std::u16string TmpFolder();
// Returns the path of a file that does not exist yet, in TmpFolder or else in `folder`. It is empty when
// neither exists.
std::u16string _wtempnam(const char16_t* folder, const char16_t* prefix);

// The name "PRN" alone is the raw printer: opening it appends bytes to the host file that the settings of the
// desktop name. RawPrinterDevice returns that file, or nothing when there is none, and then the open fails.
bool IsRawPrinter(std::u16string_view path);
std::string RawPrinterDevice();

// ---- For the file services of the layer

// Returns true when a host path lies below a folder for temporary files: new files there are private and
// never made through a link.
bool IsBelowTemporaryFolder(std::string_view host_path);

struct FolderEntry {
  std::u16string name;
  std::string host_path;
};
// Lists every entry, "." and ".." included. Returns 0 or an error number.
uint32_t ListFolder(const std::string& host_folder, std::vector<FolderEntry>& entries);
// Returns true when an entry is a link to a folder which contains it, so that a walk through the tree would
// not end.
bool LeadsBackUp(const std::string& host_path);
// Returns the file to which a link leads, or the path itself when it is no link.
std::string FollowLinks(const std::string& host_path);
// Returns the folder of a path, with its final "/".
std::string HostFolderOf(const std::string& host_path);
// Returns a suffix, hard to guess, for the path of a new file that takes a file's place when it is finished.
std::string NewFileSuffix();

}  // namespace platform
