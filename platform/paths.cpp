// The only file that knows host paths.
//
//   "c:..\Data\x.TXT"  ->  root "C:", names {"app", "Data", "x.TXT"}  ->  /srv/app/data/X.txt
//          parse against the current folder                 look each name up in its folder
//
// A root is a drive or a share: its name, the host folder behind it and its current folder.
#include "platform/paths.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

#include "platform/code_page.h"
#include "platform/desktop/settings.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

using Names = std::vector<std::u16string>;

bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

// ---- Names. Bytes that are no valid UTF-8 are kept as single units U+DC80 to U+DCFF.

std::u16string NameFromHost(std::string_view bytes) {
  std::u16string name;
  while (!bytes.empty()) {
    const size_t size = Utf8CharacterSize(bytes);
    if (size == 0) {
      name += static_cast<char16_t>(0xDC00 + static_cast<uint8_t>(bytes[0]));
    } else if (size == 1) {
      name += static_cast<char16_t>(bytes[0]);
    } else {
      name += Utf16(bytes.substr(0, size));
    }
    bytes.remove_prefix(std::max<size_t>(size, 1));
  }
  return name;
}

// Returns nothing for a name that no host file can have.
std::optional<std::string> NameToHost(std::u16string_view name) {
  std::string bytes;
  for (size_t at = 0; at < name.size(); ++at) {
    const char16_t unit = name[at];
    if (unit == 0) return std::nullopt;
    if (unit < 0x80) {
      bytes += static_cast<char>(unit);
      continue;
    }
    const bool is_pair = IsPairAt(name, at);
    if ((unit & 0xF800) == 0xD800 && !is_pair) {
      if (unit < 0xDC80 || unit > 0xDCFF) return std::nullopt;
      bytes += static_cast<char>(unit - 0xDC00);
      continue;
    }
    bytes += Utf8(name.substr(at, is_pair ? 2 : 1));
    at += is_pair;
  }
  return bytes;
}

bool MayBeCreated(std::u16string_view name) {
  return std::none_of(name.begin(), name.end(), [](char16_t c) { return c == u':' || c < u' '; });
}

// ---- Roots

struct Root {
  std::u16string name;  // "C:" or "\\server\share"
  std::string folder;   // on the host, without a final "/"
  Names current;
};

// Links are followed once, so that the host's own answers (executable, current folder) lie below the folder.
std::string RealFolder(std::string_view host_folder) {
  std::string folder = FollowLinks(std::string(host_folder));
  while (folder.ends_with('/')) folder.pop_back();
  return folder;
}

struct Places {
  std::mutex mutex;
  std::vector<Root> roots;
  std::u16string current_root;
  std::string temporary_folder;  // set by a test
  std::string raw_printer;

  Places() { SetDefaults(); }
  void SetDefaults();

  Root* Find(std::u16string_view name) {
    for (Root& root : roots)
      if (EqualNoCase(root.name, name)) return &root;
    return nullptr;
  }
  void Set(std::u16string name, std::string_view host_folder) {
    std::erase_if(roots, [&](const Root& root) { return EqualNoCase(root.name, name); });
    if (host_folder.empty()) return;
    roots.push_back({std::move(name), RealFolder(host_folder), {}});
  }
};

Places& ThePlaces() {
  static Places& places = *new Places;
  return places;
}

bool IsBelow(std::string_view host_path, std::string_view folder) {
  return host_path.starts_with(folder) &&
         (host_path.size() == folder.size() || host_path[folder.size()] == '/');
}

Names SplitHostPath(std::string_view host_path) {
  Names names;
  while (!host_path.empty()) {
    const size_t end = std::min(host_path.find('/'), host_path.size());
    if (end > 0) names.push_back(NameFromHost(host_path.substr(0, end)));
    host_path.remove_prefix(std::min(end + 1, host_path.size()));
  }
  return names;
}

// Returns the drive that holds a host path; the rest of the path goes to `names`.
Root* FindHolder(Places& places, std::string_view host_path, Names& names) {
  Root* holder = nullptr;
  for (Root& root : places.roots)
    if (!root.name.starts_with(u'\\') && IsBelow(host_path, root.folder) &&
        (!holder || root.folder.size() > holder->folder.size()))
      holder = &root;
  if (holder) names = SplitHostPath(host_path.substr(holder->folder.size()));
  return holder;
}

void Places::SetDefaults() {
  roots.clear();
  temporary_folder.clear();
  raw_printer.clear();
  const char* drives = getenv("ZQ_DRIVES");
  std::string_view list = drives ? drives : "";
  while (!list.empty()) {
    const std::string_view entry = list.substr(0, list.find(';'));
    const char16_t letter = entry.empty() ? u' ' : towupper(static_cast<uint8_t>(entry[0]));
    if (entry.size() > 2 && entry[1] == '=' && letter >= u'A' && letter <= u'Z')
      Set({letter, u':'}, entry.substr(2));
    list.remove_prefix(std::min(entry.size() + 1, list.size()));
  }
  if (roots.empty()) Set(u"C:", "/");

  current_root = roots.front().name;
  const std::unique_ptr<char, decltype(&free)> host_current(getcwd(nullptr, 0), &free);
  Names names;
  Root* holder = host_current ? FindHolder(*this, host_current.get(), names) : nullptr;
  if (!holder) return;
  holder->current = std::move(names);
  current_root = holder->name;
}

// ---- From a text to a root and names

struct ParsedPath {
  uint32_t error = 0;
  std::u16string root = {};  // its name
  std::string folder = {};   // its host folder
  Names names = {};
  bool ends_with_separator = false;
};

// Returns the length of "C:" or "\\server\share" at the start of a path, or 0 without one.
size_t RootLength(std::u16string_view path) {
  if (path.size() >= 2 && path[1] == u':') return 2;
  if (path.size() < 2 || !IsSeparator(path[0]) || !IsSeparator(path[1])) return 0;
  const auto next_separator = [&](size_t from) {
    while (from < path.size() && !IsSeparator(path[from])) ++from;
    return from;
  };
  return next_separator(std::min(next_separator(2) + 1, path.size()));
}

ParsedPath Parse(std::u16string_view path) {
  if (path.empty()) return {.error = kErrorPathNotFound};
  const size_t root_length = RootLength(path);
  std::u16string root_name(path.substr(0, root_length));
  std::replace(root_name.begin(), root_name.end(), u'/', u'\\');
  std::u16string_view rest = path.substr(root_length);

  ParsedPath parsed;
  {
    Places& places = ThePlaces();
    std::lock_guard lock(places.mutex);
    const Root* root = places.Find(root_length ? root_name : places.current_root);
    if (!root) return {.error = kErrorPathNotFound};
    parsed.root = root->name;
    parsed.folder = root->folder;
    const bool is_relative = (rest.empty() || !IsSeparator(rest[0])) && !root_name.starts_with(u'\\');
    if (is_relative) parsed.names = root->current;
  }
  parsed.ends_with_separator = !rest.empty() && IsSeparator(rest.back());
  while (!rest.empty()) {
    const size_t end =
        static_cast<size_t>(std::find_if(rest.begin(), rest.end(), IsSeparator) - rest.begin());
    const std::u16string_view name = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    if (name == u"..") {
      if (!parsed.names.empty()) parsed.names.pop_back();
    } else if (!name.empty() && name != u".") {
      parsed.names.emplace_back(name);
    }
  }
  return parsed;
}

std::u16string JoinDrivePath(std::u16string_view root, const Names& names) {
  std::u16string path(root);
  for (const std::u16string& name : names) path.append(u"\\").append(name);
  if (names.empty()) path += u'\\';
  return path;
}

// ---- From names to a host path

std::string JoinHostPath(const std::string& folder, std::string_view name) {
  std::string path = folder;
  if (!path.ends_with('/')) path += '/';
  return path.append(name);
}

// Finds the entry of a folder that a name means when no entry has exactly this name. `host_path` stays empty
// when there is none. Returns 0 or an error number.
uint32_t FindWithoutCase(const std::string& host_folder, std::u16string_view name, std::string& host_path) {
  std::vector<FolderEntry> entries;
  const uint32_t error = ListFolder(host_folder, entries);
  if (error == kErrorAccessDenied) return 0;  // exact names still work there
  if (error) return error == kErrorFileNotFound ? uint32_t{kErrorPathNotFound} : error;
  const FolderEntry* found = nullptr;
  for (const FolderEntry& entry : entries)
    if (EqualNoCase(entry.name, name) && (!found || entry.name < found->name)) found = &entry;
  if (found) host_path = found->host_path;
  return 0;
}

// Returns the host path of names below a root. When only the last one is missing, the error is
// kErrorFileNotFound and the path is the one that a new file gets.
HostPath Locate(const std::string& root_folder, std::span<const std::string> host_names) {
  if (host_names.empty()) return {.path = root_folder.empty() ? "/" : root_folder};
  std::string exact = root_folder;
  for (const std::string& name : host_names) exact.append("/").append(name);
  struct stat status;
  if (lstat(exact.c_str(), &status) == 0) return {.path = std::move(exact)};
  if (errno != ENOENT && errno != ENOTDIR) return {.error = ErrorFromErrno(errno)};

  HostPath found = Locate(root_folder, host_names.first(host_names.size() - 1));
  if (found.error == kErrorFileNotFound) found.error = kErrorPathNotFound;
  if (!found) return found;
  // The folder may have been found under another case; the exact name still comes first in it.
  std::string as_written = JoinHostPath(found.path, host_names.back());
  if (as_written != exact && lstat(as_written.c_str(), &status) == 0) return {.path = std::move(as_written)};
  std::string entry;
  found.error = FindWithoutCase(found.path, NameFromHost(host_names.back()), entry);
  if (!found) return found;
  if (!entry.empty()) return {.path = std::move(entry)};
  return {.path = std::move(as_written), .error = kErrorFileNotFound};
}

std::string RandomDigits() {
  uint64_t bits = RandomBits();
  std::string digits;
  for (int i = 0; i < 16; ++i, bits >>= 4) digits += "0123456789abcdef"[bits & 15];
  return digits;
}

// Copies a path for a caller and returns its length. An empty path stands for a failure that has left its
// number.
uint32_t CopyPath(std::u16string_view path, uint32_t size, char16_t* buffer) {
  return path.empty() ? 0 : CopyWhole(buffer, buffer ? size : 0, path);
}

// Returns the folder for temporary files. It is one that survives a restart, since crash dumps wait there for
// the next run.
std::string TemporaryHostFolder() {
  std::lock_guard lock(ThePlaces().mutex);
  const std::string& folder = ThePlaces().temporary_folder;
  return folder.empty() ? "/var/tmp/zqkrnl-" + std::to_string(geteuid()) : folder;
}

// Returns the folder that the host's TMP names, with links followed, or nothing when there is no such folder.
std::string TmpHostFolder() {
  const char* tmp = getenv("TMP");
  struct stat status;
  if (!tmp || stat(tmp, &status) != 0 || !S_ISDIR(status.st_mode)) return {};
  return RealFolder(tmp);
}

template <size_t size>
bool CopyPiece(std::u16string_view text, char16_t (&room)[size]) {
  return CopyWhole(room, size, text) == text.size();
}

}  // namespace

void ResetPlaces() {
  std::lock_guard lock(ThePlaces().mutex);
  ThePlaces().SetDefaults();
}

HostPath ToHostPath(std::u16string_view path, PathUse use) {
  if (IsRawPrinter(path)) return {.error = kErrorFileNotFound};  // no file that could be deleted or moved
  const ParsedPath parsed = Parse(path);
  if (parsed.error) return {.error = parsed.error};
  std::vector<std::string> host_names;
  for (const std::u16string& name : parsed.names) {
    std::optional<std::string> host_name = NameToHost(name);
    if (!host_name) return {.error = kErrorInvalidName};
    host_names.push_back(std::move(*host_name));
  }
  HostPath found = Locate(parsed.folder, host_names);
  if (use == PathUse::kExisting || parsed.names.empty()) return found;
  if (found.error && found.error != kErrorFileNotFound) return found;
  if (found.error && !MayBeCreated(parsed.names.back())) return {.error = kErrorInvalidName};
  if (use == PathUse::kAsWritten) found.path = HostFolderOf(found.path) + host_names.back();
  found.error = 0;
  return found;
}

std::u16string ToDrivePath(std::string_view host_path) {
  Places& places = ThePlaces();
  std::lock_guard lock(places.mutex);
  Names names;
  const Root* holder = FindHolder(places, host_path, names);
  return holder ? JoinDrivePath(holder->name, names) : std::u16string();
}

std::u16string FullPath(std::u16string_view path) {
  const ParsedPath parsed = Parse(path);
  if (parsed.error) {
    SetLastError(parsed.error);
    return {};
  }
  std::u16string full = JoinDrivePath(parsed.root, parsed.names);
  if (parsed.ends_with_separator && !full.ends_with(u'\\')) full += u'\\';
  return full;
}

uint32_t GetFullPathNameW(const char16_t* path, uint32_t size, char16_t* buffer) {
  return CopyPath(FullPath(path), size, buffer);
}

bool _wsplitpath(const char16_t* path, PathPieces& pieces) {
  pieces = {};
  std::u16string_view rest(path);
  const size_t drive_length = rest.size() >= 2 && rest[1] == u':' ? 2 : 0;
  const std::u16string_view drive = rest.substr(0, drive_length);
  rest.remove_prefix(drive_length);
  size_t folder_length = rest.size();
  while (folder_length > 0 && !IsSeparator(rest[folder_length - 1])) --folder_length;
  const std::u16string_view folder = rest.substr(0, folder_length);
  rest.remove_prefix(folder_length);
  const size_t name_length = std::min(rest.rfind(u'.'), rest.size());
  if (CopyPiece(drive, pieces.drive) && CopyPiece(folder, pieces.folder) &&
      CopyPiece(rest.substr(0, name_length), pieces.name) &&
      CopyPiece(rest.substr(name_length), pieces.extension))
    return true;
  pieces = {};
  return false;
}

uint32_t GetCurrentDirectoryW(uint32_t size, char16_t* buffer) {
  std::u16string folder = FullPath(u".");
  if (folder.starts_with(u'\\') && folder.ends_with(u'\\')) folder.pop_back();
  return CopyPath(folder, size, buffer);
}

bool SetCurrentDirectoryW(const char16_t* path) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  if (!host) return Fail(host.error == kErrorFileNotFound ? uint32_t{kErrorPathNotFound} : host.error);
  struct stat status;
  if (stat(host.path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return Fail(kErrorPathNotFound);
  ParsedPath parsed = Parse(path);
  Places& places = ThePlaces();
  std::lock_guard lock(places.mutex);
  Root* root = places.Find(parsed.root);
  if (!root) return Fail(kErrorPathNotFound);
  root->current = std::move(parsed.names);
  places.current_root = root->name;
  return true;
}

int _wchdrive(int drive) {
  Places& places = ThePlaces();
  std::lock_guard lock(places.mutex);
  const Root* root = drive >= 1 && drive <= 26
                         ? places.Find(std::u16string{static_cast<char16_t>(u'A' + drive - 1), u':'})
                         : nullptr;
  if (!root) {
    errno = EACCES;
    return -1;
  }
  places.current_root = root->name;
  return 0;
}

static bool KeepHostFolderPrivate(const std::string& folder) {
  struct stat status;
  if (lstat(folder.c_str(), &status) != 0) return Fail(ErrorFromErrno(errno));
  const bool is_ours = S_ISDIR(status.st_mode) && status.st_uid == geteuid();
  return (is_ours && (!(status.st_mode & 077) || chmod(folder.c_str(), 0700) == 0)) ||
         Fail(kErrorAccessDenied);
}

bool KeepFolderPrivate(std::u16string_view folder) {
  HostPath host = ToHostPath(folder, PathUse::kExisting);
  if (!host) return Fail(host.error);
  if (host.path.ends_with('/')) host.path.pop_back();  // with a final "/", a link would be followed
  return KeepHostFolderPrivate(host.path);
}

uint32_t GetTempPathW(uint32_t size, char16_t* buffer) {
  const std::string folder = TemporaryHostFolder();
  mkdir(folder.c_str(), 0700);
  if (!KeepHostFolderPrivate(folder)) return 0;
  std::u16string path = ToDrivePath(folder);
  if (path.empty()) return Fail(kErrorPathNotFound);
  if (!path.ends_with(u'\\')) path += u'\\';
  return CopyPath(path, size, buffer);
}

std::u16string TmpFolder() {
  if (const char* tmp = getenv("TMP"); tmp && *tmp) {
    const std::string host_folder = TmpHostFolder();
    if (host_folder.empty()) return {};
    std::u16string folder = ToDrivePath(host_folder);
    if (!folder.empty()) return folder;
  }
  char16_t folder[260];
  const uint32_t length = GetTempPathW(std::size(folder), folder);
  return length ? std::u16string(folder, length - 1) : std::u16string();
}

std::u16string _wtempnam(const char16_t* folder, const char16_t* prefix) {
  std::u16string start = TmpFolder();
  if (start.empty()) start = FullPath(folder);
  if (start.empty()) return {};
  if (!start.ends_with(u'\\')) start += u'\\';
  start += prefix;
  for (;;) {
    std::u16string name = start + Utf16(RandomDigits());
    const HostPath host = ToHostPath(name, PathUse::kExisting);
    if (host.error == kErrorFileNotFound) return name;
    if (!host) return {};
  }
}

bool IsRawPrinter(std::u16string_view path) { return EqualNoCase(path, u"PRN"); }

std::string RawPrinterDevice() {
  {
    std::lock_guard lock(ThePlaces().mutex);
    if (!ThePlaces().raw_printer.empty()) return ThePlaces().raw_printer;
  }
  return DesktopSetting(u"Printing", u"RawPrinter");
}

void SetRawPrinterDevice(std::string host_path) {
  std::lock_guard lock(ThePlaces().mutex);
  ThePlaces().raw_printer = std::move(host_path);
}

bool IsBelowTemporaryFolder(std::string_view host_path) {
  if (IsBelow(host_path, TemporaryHostFolder())) return true;
  const std::string tmp = TmpHostFolder();
  return !tmp.empty() && IsBelow(host_path, tmp);
}

uint32_t ListFolder(const std::string& host_folder, std::vector<FolderEntry>& entries) {
  struct Closer {
    void operator()(DIR* open_folder) const { closedir(open_folder); }
  };
  const std::unique_ptr<DIR, Closer> folder(opendir(host_folder.c_str()));
  if (!folder) return ErrorFromErrno(errno);
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(folder.get());
    if (!entry) return errno ? ErrorFromErrno(errno) : 0;
    if (!std::strchr(entry->d_name, '\\'))  // no path could name it
      entries.push_back({NameFromHost(entry->d_name), JoinHostPath(host_folder, entry->d_name)});
  }
}

bool LeadsBackUp(const std::string& host_path) {
  struct stat target;
  if (stat(host_path.c_str(), &target) != 0) return false;
  const auto has_target_above = [&](std::string path) {
    while (!path.empty()) {
      path.resize(path.rfind('/'));
      struct stat status;
      if (stat(path.empty() ? "/" : path.c_str(), &status) == 0 && status.st_dev == target.st_dev &&
          status.st_ino == target.st_ino)
        return true;
    }
    return false;
  };
  // Two walks up are needed: one through the folders of the path, which ends a circle of several links, and
  // one through the real folders around the link.
  return has_target_above(host_path) || has_target_above(FollowLinks(HostFolderOf(host_path)) + "/");
}

std::string FollowLinks(const std::string& host_path) {
  const std::unique_ptr<char, decltype(&free)> real(realpath(host_path.c_str(), nullptr), &free);
  return real ? real.get() : host_path;
}

std::string HostFolderOf(const std::string& host_path) {
  return host_path.substr(0, host_path.rfind('/') + 1);
}

std::string NewFileSuffix() { return ".new-" + RandomDigits(); }

void SetDrive(char16_t letter, std::string_view host_folder) {
  std::lock_guard lock(ThePlaces().mutex);
  ThePlaces().Set({towupper(letter), u':'}, host_folder);
}

void SetShare(std::u16string_view share, std::string_view host_folder) {
  std::lock_guard lock(ThePlaces().mutex);
  ThePlaces().Set(std::u16string(share), host_folder);
}

void SetTemporaryFolder(std::string_view host_folder) {
  std::lock_guard lock(ThePlaces().mutex);
  ThePlaces().temporary_folder = host_folder;
}

}  // namespace platform
