#include "environment/files/paths.h"

#include <bit>
#include <vector>

#include "foundation/text/fixed_text.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "zqkrnl/wutpath.h"

using Text = std::u16string_view;

namespace {

constexpr Text kSeparators = u"\\/";
constexpr size_t kMostNewFolderLength = 255;

size_t DriveLength(Text path) { return path.size() >= 2 && path[1] == u':' ? 2 : 0; }

Text WithoutLastSeparator(Text folder) {
  if (!folder.empty() && IsPathSeparator(folder.back())) folder.remove_suffix(1);
  return folder;
}

// Returns the drive ("C:") or the share ("\\server\share") that a full path begins with.
Text RootOf(Text path) {
  if (!path.starts_with(u"\\\\")) return path.substr(0, DriveLength(path));
  size_t server_end = path.find_first_of(kSeparators, 2);
  return server_end == path.npos ? path : path.substr(0, path.find_first_of(kSeparators, server_end + 1));
}

// Returns the names of a full path's folders, from its root down.
std::vector<Text> FolderNames(Text folder) {
  std::vector<Text> names;
  for (Text rest = folder.substr(RootOf(folder).size()); !rest.empty();) {
    Text name = rest.substr(0, rest.find(u'\\'));
    if (!name.empty()) names.push_back(name);
    rest.remove_prefix(std::min(name.size() + 1, rest.size()));
  }
  return names;
}

// Returns the path that leads from the base folder to the file, or an empty one when the flags allow no such
// way. Both paths must be full.
std::u16string RelativePath(Text file, Text base, uint32_t flags) {
  if (!platform::EqualNoCase(RootOf(file), RootOf(base))) return {};
  std::vector<Text> to = FolderNames(FolderOf(file)), from = FolderNames(base);
  size_t common = std::ranges::mismatch(to, from, platform::EqualNoCase).in1 - to.begin();
  bool goes_up = common < from.size(), goes_down = common < to.size();
  uint32_t allowing = kRelativeAnywhere;
  if (!goes_up) allowing |= kRelativeInside;
  if (!goes_down) allowing |= kRelativeAbove;
  if (common > 0) allowing |= kRelativeWithCommonFolder;
  if ((goes_up || goes_down) && !(flags & allowing)) return {};

  std::u16string path;
  for (size_t i = common; i < from.size(); ++i) path += u"..\\";
  for (size_t i = common; i < to.size(); ++i) path.append(to[i]).append(u"\\");
  return path.append(FileNameOf(file));
}

// Takes "." or ".." with its separator off the start of a path.
bool SkipFolder(Text& path, Text name) {
  if (!path.starts_with(name) || path.size() == name.size() || !IsPathSeparator(path[name.size()]))
    return false;
  path.remove_prefix(name.size() + 1);
  return true;
}

std::u16string AbsolutePath(Text path, Text base) {
  base = WithoutLastSeparator(base);
  for (;;) {
    if (SkipFolder(path, u".")) continue;
    if (!SkipFolder(path, u"..")) break;
    size_t last = base.find_last_of(kSeparators);
    if (last == base.npos) return {};
    base = base.substr(0, last);
  }
  // When nothing is left of the base, it began at the root of the current drive.
  return JoinPath(base.empty() ? u"\\" : base, path);
}

ResultCode MakeOneFolder(Text folder) {
  if (platform::CreateDirectoryW(std::u16string(folder).c_str())) return kSuccess;
  uint32_t error = platform::GetLastError();
  bool is_there = error == platform::kErrorAlreadyExists || error == platform::kErrorAccessDenied;
  return is_there ? kAlreadyExists : kBadParameter;
}

// ---- Walks

// Returns all entries of a folder. They are read before the first callback, which may make and delete files,
// or never return.
std::vector<platform::FindData> EntriesOf(const std::u16string& folder) {
  std::vector<platform::FindData> entries;
  platform::FindData entry;
  platform::Handle search = platform::FindFirstFileW((folder + u"*.*").c_str(), entry);
  if (search == platform::kInvalidHandle) return entries;
  do {
    if (Text(entry.name) != u"." && Text(entry.name) != u"..") entries.push_back(entry);
  } while (platform::FindNextFileW(search, entry));
  platform::FindClose(search);
  return entries;
}

struct FolderWalk {
  bool recurse;
  std::u16string extensions;  // "EXE,DLL,"; empty: all files, and the folders
  WutFileFunc callback;
  void* context;
  int32_t last_answer = 1;

  bool Takes(Text name) const {
    if (extensions.empty()) return true;
    Text extension = ExtensionOf(name);
    return !extension.empty() &&
           extensions.find(platform::UpperCase(extension.substr(1)) + u',') != Text::npos;
  }

  void Visit(const std::u16string& folder) {
    for (const platform::FindData& entry : EntriesOf(folder)) {
      std::u16string path = folder + entry.name;
      if (path.size() > kMostPathLength) continue;
      bool is_folder = entry.attributes & platform::FILE_ATTRIBUTE_DIRECTORY;
      if (is_folder && recurse) Visit(path + u'\\');
      if (last_answer != 0 && (is_folder ? recurse && extensions.empty() : Takes(entry.name))) {
        auto found = std::bit_cast<_FindDataS>(entry);
        last_answer = callback(context, path.c_str(), &found);
      }
      if (last_answer == 0) return;
    }
  }
};

}  // namespace

Text FolderOf(Text path) {
  size_t last = path.find_last_of(kSeparators);
  return path.substr(0, last == path.npos ? DriveLength(path) : last + 1);
}

Text FileNameOf(Text path) { return path.substr(FolderOf(path).size()); }

Text ExtensionOf(Text path) {
  Text name = FileNameOf(path);
  return name.substr(std::min(name.rfind(u'.'), name.size()));
}

std::u16string JoinPath(Text folder, Text name) {
  std::u16string path(folder.substr(0, folder.find_last_not_of(kSeparators) + 1));
  if (!folder.empty()) path += u'\\';
  path += name;
  if (path.size() > kMostPathLength) path.clear();
  return path;
}

bool CopyPath(char16_t* output, size_t size, Text path) {
  bool fits = path.size() < std::min(size, kPathSize);
  return CopyCut(output, size, fits ? path : u"") > 0;
}

ResultCode WutMakeDirF(const char16_t* path) {
  Text given = TrimRight(TextOrEmpty(path));
  if (given.empty() || given.size() > kMostNewFolderLength) return kBadParameter;
  Text folder = WithoutLastSeparator(given);
  size_t root = RootOf(folder).size();
  if (folder.size() == root) {
    return platform::_waccess_s(std::u16string(given).c_str(), 0) == 0 ? kAlreadyExists : kBadParameter;
  }
  for (size_t end = root + 1; end < folder.size(); ++end) {
    if (IsPathSeparator(folder[end]) && MakeOneFolder(folder.substr(0, end)) == kBadParameter) break;
  }
  return MakeOneFolder(folder);
}

int32_t WutExecOnFileV(const char16_t* path, bool recurse, const char16_t* extensions, WutFileFunc callback,
                       void* context) {
  FolderWalk walk{recurse, extensions ? platform::UpperCase(extensions) + u',' : u"", callback, context};
  if (path && callback) walk.Visit(std::u16string(FolderOf(path)));
  return walk.last_answer;
}

bool WutIsPathRelativeB(const char16_t* path) {
  platform::PathPieces pieces;
  return path && platform::_wsplitpath(path, pieces) && !pieces.drive[0] &&
         !IsPathSeparator(pieces.folder[0]);
}

bool WutMakePathRelativeB(const char16_t* file, const char16_t* base_folder, uint32_t flags, char16_t* output,
                          uint32_t size) {
  if (!output) return false;
  char16_t full_file[kPathSize], full_base[kPathSize];
  bool are_full = file && base_folder && *base_folder &&
                  platform::GetFullPathNameW(file, kPathSize, full_file) &&
                  platform::GetFullPathNameW(base_folder, kPathSize, full_base);
  return CopyPath(output, size, are_full ? RelativePath(full_file, full_base, flags) : u"");
}

bool WutMakePathAbsoluteB(const char16_t* relative, const char16_t* base_folder, char16_t* output,
                          uint32_t size) {
  if (!output) return false;
  Text base = TrimRight(TextOrEmpty(base_folder));
  bool can_join = !base.empty() && base.size() <= kMostPathLength && WutIsPathRelativeB(relative);
  return CopyPath(output, size, can_join ? AbsolutePath(relative, base) : u"");
}
