// Files and folders.
//
// What the host cannot keep for a file (hidden, system and archive bits, the creation time) stands in one
// extended attribute, or in memory where the file system has none. "Read-only" is the missing write bit of
// the owner.
#include "platform/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <compare>
#include <cstdio>
#include <map>
#include <mutex>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/modules.h"
#include "platform/paths.h"
#include "platform/sharing.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

// ---- Times

FileTime FromHostTime(const statx_timestamp& time) { return ToFileTime({time.tv_sec, time.tv_nsec}); }

// A null time becomes UTIME_OMIT, with which futimens leaves that time alone. So SetFileTime can
// set one time without reading the other.
timespec ToHostTime(const FileTime* time) {
  if (!time) return {0, UTIME_OMIT};
  const Moment moment = ToMoment(*time);
  return {moment.seconds, moment.nanoseconds};
}

// ---- One file of the host, by path or by descriptor

class HostFile {
 public:
  // Leaves the path empty; with AT_EMPTY_PATH, statx then looks at the descriptor itself. The
  // descriptor still belongs to the caller, and nothing here closes it.
  explicit HostFile(int descriptor) : descriptor_(descriptor) {}
  explicit HostFile(std::string path) : path_(std::move(path)) {}

  bool Stat(struct statx& status) const {
    return statx(by_path() ? AT_FDCWD : descriptor_, path_.c_str(), AT_EMPTY_PATH,
                 STATX_BASIC_STATS | STATX_BTIME, &status) == 0;
  }
  bool SetMode(mode_t mode) const {
    // The mask takes off the bits for the type of file, so callers can hand in a whole stx_mode.
    return (by_path() ? chmod(path_.c_str(), mode & 07777) : fchmod(descriptor_, mode & 07777)) == 0;
  }
  ssize_t GetNote(char* text, size_t size) const {
    // ENOTSUP is what ReadNotes and WriteNotes take as the sign to use the memory, so the
    // pretended file system goes the same way as a real one without attributes.
    if (pretend_simple_file_system) {
      errno = ENOTSUP;
      return -1;
    }
    return by_path() ? getxattr(path_.c_str(), kNote, text, size) : fgetxattr(descriptor_, kNote, text, size);
  }
  bool SetNote(const char* text, size_t size) const {
    if (pretend_simple_file_system) {
      errno = ENOTSUP;
      return false;
    }
    return (by_path() ? setxattr(path_.c_str(), kNote, text, size, 0)
                      : fsetxattr(descriptor_, kNote, text, size, 0)) == 0;
  }

 private:
  // Linux lets ordinary users set attributes that begin with "user." only on files they may write.
  // That is why SetNotesAndMode makes a read-only file writable for a moment.
  static constexpr const char* kNote = "user.zqkrnl";
  bool by_path() const { return descriptor_ < 0; }

  int descriptor_ = -1;
  std::string path_;
};

// ---- What the host doesn't keep

constexpr uint32_t kNotedAttributes = FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_ARCHIVE;

// Stored as two decimal numbers, attributes first. The -1 tells "never set" from 0, which means
// that all three bits were cleared on purpose. A creation time of 0 can't be told from one that
// was never set.
struct Notes {
  int64_t attributes = -1;  // -1: never set
  uint64_t creation = 0;    // 0: never set
  bool operator==(const Notes&) const = default;
};

// The host gives the numbers of deleted files away again, but never with the same birth time.
using FileKey = std::tuple<uint32_t, uint32_t, uint64_t, int64_t, uint32_t>;

// The mutex guards the map. Its entries last as long as the process, and no one takes them out
// when a file is deleted.
struct NotesInMemory {
  std::mutex mutex;
  std::map<FileKey, Notes> by_file;
};

NotesInMemory& Memory() {
  static NotesInMemory& memory = *new NotesInMemory;
  return memory;
}

// No path is part of the key, so notes in memory stay with a file when it is renamed, and all its
// hard links share them.
FileKey KeyOf(const struct statx& status) {
  return {status.stx_dev_major, status.stx_dev_minor, status.stx_ino, status.stx_btime.tv_sec,
          status.stx_btime.tv_nsec};
}

// Reports no failure: where notes are missing or can't be read, the defaults come back and
// AttributesOf and Describe fall back on what the host knows.
Notes ReadNotes(const HostFile& file, const struct statx& status) {
  char text[64] = {};
  // One byte is held back, so the zeroed buffer still ends in a zero for sscanf when the attribute
  // fills it.
  const ssize_t length = file.GetNote(text, sizeof text - 1);
  Notes notes;
  if (length >= 0) {
    if (std::sscanf(text, "%" SCNd64 " %" SCNu64, &notes.attributes, &notes.creation) == 2) return notes;
    // sscanf may have stored the first number before it stopped at the second. Fresh notes keep
    // such a half-read value out.
    return {};
  }
  // Only a file system without attributes leads to the memory. A file that merely has no note yet
  // gives ENODATA and gets the defaults.
  if (errno != ENOTSUP) return {};
  std::lock_guard lock(Memory().mutex);
  const auto found = Memory().by_file.find(KeyOf(status));
  return found == Memory().by_file.end() ? notes : found->second;
}

bool WriteNotes(const HostFile& file, const struct statx& status, const Notes& notes) {
  char text[64];
  // Two 64-bit numbers take at most 20 characters each, 41 with the space, so the text fits.
  const int length =
      std::snprintf(text, sizeof text, "%" PRId64 " %" PRIu64, notes.attributes, notes.creation);
  if (file.SetNote(text, static_cast<size_t>(length))) return true;
  // Other failures, such as missing rights or a full disk, go back to the caller in errno instead
  // of being hidden by a note in memory.
  if (errno != ENOTSUP) return false;
  std::lock_guard lock(Memory().mutex);
  Memory().by_file[KeyOf(status)] = notes;
  return true;
}

// Brings notes and mode of a file up to date, even of a read-only one.
bool SetNotesAndMode(const HostFile& file, const struct statx& status, const Notes& notes, mode_t mode) {
  // Equal notes are not written again, which spares a read-only file the detour through a writable
  // mode.
  if (ReadNotes(file, status) != notes) {
    const bool is_writable = status.stx_mode & S_IWUSR;
    // For a file with mode 0444 the mode goes to 0644, the note is written, and the last line sets
    // the mode asked for.
    if (!is_writable && !file.SetMode(status.stx_mode | S_IWUSR)) return false;
    if (!WriteNotes(file, status, notes)) {
      // Putting the old mode back can change errno, but the caller wants to know why the note
      // could not be written.
      const int error = errno;
      file.SetMode(status.stx_mode);
      errno = error;
      return false;
    }
  }
  return file.SetMode(mode);
}

uint32_t AttributesOf(const struct statx& status, const Notes& notes) {
  const bool is_folder = S_ISDIR(status.stx_mode);
  // Without a note a file counts as changed since the last backup and a folder as plain. A note of
  // 0 on a writable file leaves no bit at all, and the last line then gives FILE_ATTRIBUTE_NORMAL,
  // which stands only alone.
  uint32_t attributes = notes.attributes >= 0 ? static_cast<uint32_t>(notes.attributes) & kNotedAttributes
                        : is_folder           ? 0
                                              : uint32_t{FILE_ATTRIBUTE_ARCHIVE};
  if (is_folder) attributes |= FILE_ATTRIBUTE_DIRECTORY;
  if (!(status.stx_mode & S_IWUSR)) attributes |= FILE_ATTRIBUTE_READONLY;
  return attributes ? attributes : uint32_t{FILE_ATTRIBUTE_NORMAL};
}

bool Describe(const HostFile& file, FindData& data) {
  struct statx status;
  if (!file.Stat(status)) return Fail(ErrorFromErrno(errno));
  const Notes notes = ReadNotes(file, status);
  // Clears the sizes, which stay 0 for a folder, and the name. FillNext relies on the zeros behind
  // the name it copies in.
  data = {};
  data.attributes = AttributesOf(status, notes);
  data.access = FromHostTime(status.stx_atime);
  data.write = FromHostTime(status.stx_mtime);
  // A creation time set by SetFileTime goes before the birth time of the host. Where the host
  // knows no birth time, the last write has to do.
  data.creation = notes.creation                         ? FileTime::From(notes.creation)
                  : (status.stx_mask & STATX_BTIME) != 0 ? FromHostTime(status.stx_btime)
                                                         : data.write;
  if (S_ISDIR(status.stx_mode)) return true;
  // A size of 5 GiB is split into 1 above and 1073741824 below.
  data.size_high = static_cast<uint32_t>(status.stx_size >> 32);
  data.size_low = static_cast<uint32_t>(status.stx_size);
  return true;
}

// ---- Handles

struct File : Object {
  // Takes over the descriptor and closes it at the latest in the destructor. CopyFileW uses such
  // objects on the stack, without a handle.
  File(int opened, uint32_t allowed, std::string host_path)
      : descriptor(opened), access(allowed), delete_on_close(std::move(host_path)) {}
  ~File() override {
    if (descriptor >= 0) Close();
  }
  bool Close() override {
    // The name goes while the file is still open; the host frees the content when the last
    // descriptor to it is closed.
    if (!delete_on_close.empty()) unlink(delete_on_close.c_str());
    // The -1 left behind keeps the destructor from closing the number again, which may by then
    // belong to another file.
    return CloseDescriptor(std::exchange(descriptor, -1));
  }
  const char* Kind() const override { return "file"; }

  int descriptor;
  uint32_t access;
  std::string delete_on_close;  // host path, or empty
};

// Returns the file of a handle that was opened with these bits of `access`, else null with an error number.
std::shared_ptr<File> Use(Handle handle, uint32_t access) {
  std::shared_ptr<File> file = FindObject<File>(handle);
  // All the bits asked for must be there. With access 0 any open file will do, as for its size or
  // times.
  if (!file || (file->access & access) == access) return file;
  return Fail(kErrorAccessDenied, nullptr);
}

// Holds what FindFirstFileW listed, already filtered and sorted. `next` is the first entry not yet
// looked at and only grows.
struct Search : Object {
  const char* Kind() const override { return "search"; }

  std::vector<FolderEntry> entries;
  size_t next = 0;
};

// ---- Copying and replacing

struct stat StatusOf(int descriptor) {
  // When fstat fails, the status stays all zero. Callers then see a file without write permission,
  // with size 0 and no regular type.
  struct stat status = {};
  fstat(descriptor, &status);
  return status;
}

bool CopyBytes(int from, int to) {
  std::vector<char> buffer(256 * 1024);
  for (;;) {
    size_t read_count, written;
    if (!ReadDescriptor(from, buffer.data(), buffer.size(), read_count)) return false;
    if (read_count == 0) return true;
    if (!WriteDescriptor(to, buffer.data(), read_count, written)) return false;
    // A write can succeed and still move fewer bytes than asked. The copy takes this for a full
    // disk instead of trying the rest again.
    if (written < read_count) return Fail(kErrorDiskFull);
  }
}

// Gives a copy the attributes and the last-write time of its source.
bool CopyAttributes(int from, int to) {
  const HostFile source(from), copy(to);
  struct statx source_status, copy_status;
  if (!source.Stat(source_status) || !copy.Stat(copy_status)) return Fail(ErrorFromErrno(errno));
  // Starts from the notes of the copy and changes only the attributes in them, so the copy keeps
  // its own creation time.
  Notes notes = ReadNotes(copy, copy_status);
  notes.attributes = ReadNotes(source, source_status).attributes;
  // Only the owner's write bit comes from the source. A source with 0444 and a copy with 0664 give
  // 0464.
  const mode_t mode = (copy_status.stx_mode & ~S_IWUSR) | (source_status.stx_mode & S_IWUSR);
  // Set after the bytes are written, since each write moves the last-write time. The access time
  // is left out.
  const timespec times[2] = {{0, UTIME_OMIT},
                             {source_status.stx_mtime.tv_sec, source_status.stx_mtime.tv_nsec}};
  return (SetNotesAndMode(copy, copy_status, notes, mode) && futimens(to, times) == 0) ||
         Fail(ErrorFromErrno(errno));
}

bool IsFolder(const std::string& host_path) {
  // stat follows links, so a link to a folder counts as a folder. What can't be looked at counts
  // as none.
  struct stat status;
  return stat(host_path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Returns the drive of a path ("C:"), or the start of a share.
std::u16string DriveOf(const char16_t* path) { return FullPath(path).substr(0, 2); }

// Renames a file that nobody has open. Returns 0 or an errno.
int RenameUnused(const std::string& from, const std::string& to, bool may_exist) {
  const FileClaim claim(from);
  if (claim.error() == kErrorSharingViolation) return EBUSY;
  if (claim.error()) return ErrnoFromError(claim.error());
  // With RENAME_NOREPLACE the host checks and renames in one step, so a file that appears at the
  // target after the caller's look is not overwritten.
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), may_exist ? 0 : RENAME_NOREPLACE) == 0)
    return 0;
  // Not every file system knows the flag; the name was free a moment ago.
  if (errno == EINVAL && rename(from.c_str(), to.c_str()) == 0) return 0;
  return errno;
}

void FlushFolderOf(const std::string& host_path) {
  // Syncing a file secures its bytes but not its name, which stands in the folder. The result is
  // not passed on: by now the rename or copy itself is done.
  fsync(Descriptor(open(HostFolderOf(host_path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).value);
}

// Ends a move to another file system: the source goes only when its copy is on the disk, else the copy goes.
bool KeepOnlyCopy(const std::string& source, const std::string& copy) {
  const Descriptor copied(open(copy.c_str(), O_RDONLY | O_CLOEXEC));
  // The source may go only after this, else a power cut could leave neither file whole.
  if (copied.value >= 0 && fsync(copied.value) == 0) {
    FlushFolderOf(copy);
    if (unlink(source.c_str()) == 0) return true;
  }
  // Holds the number of whichever step failed, open, fsync or unlink, before the next unlink can
  // change it.
  const uint32_t error = ErrorFromErrno(errno);
  unlink(copy.c_str());
  return Fail(error);
}

// Copies a file that lies on another file system into the target's folder. Returns the copy's path, which is
// empty, with an error number, when that fails.
std::string CopyBeside(int from, const std::string& target) {
  // Lies in the folder of the target, so the rename that follows stays within one file system and
  // swaps the files in one step.
  const std::string copy = target + NewFileSuffix();
  const mode_t mode = StatusOf(from).st_mode & 0777;
  // O_EXCL refuses a name that is already taken, so no foreign file is written over or deleted
  // below.
  const Descriptor to(open(copy.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (to.value < 0) {
    SetLastError(ErrorFromErrno(errno));
    return {};
  }
  // The bytes must be on the disk before ReplaceFileW gives them the target's name, else a crash
  // could leave that name on an empty file.
  if (CopyBytes(from, to.value) && (fsync(to.value) == 0 || Fail(ErrorFromErrno(errno)))) return copy;
  unlink(copy.c_str());
  return {};
}

// Tells chown to leave the owner as it is.
constexpr auto kSameOwner = static_cast<uid_t>(-1);

// Returns whether this user may write the file itself. The host would let everybody who may write a folder
// replace the files in it.
bool MayBeWritten(const FileClaim& claim, const std::string& host_path) {
  // The mode is asked first because the super user passes the second test even for a read-only
  // file. AT_EACCESS asks for the effective user, as opening the file would.
  return (StatusOf(claim.descriptor()).st_mode & S_IWUSR) &&
         faccessat(AT_FDCWD, host_path.c_str(), W_OK, AT_EACCESS) == 0;
}

// Gives a file that replaces an old one the old one's owner, rights, attributes and creation time.
bool TakeOverIdentity(const std::string& old_file, const std::string& new_file) {
  const HostFile from(old_file), to(new_file);
  struct statx old_status, new_status;
  // A false from here leaves the reason in errno, which both callers turn into an error number.
  if (!from.Stat(old_status) || !to.Stat(new_status)) return false;
  if (old_status.stx_uid != new_status.stx_uid || old_status.stx_gid != new_status.stx_gid) {
    // Only the super user may give files away. For others the file becomes theirs, but it stays in the group
    // through which they share it.
    if (chown(new_file.c_str(), old_status.stx_uid, old_status.stx_gid) != 0 &&
        chown(new_file.c_str(), kSameOwner, old_status.stx_gid) != 0 && errno != EPERM)
      return false;
  }
  // Comes after chown, which can clear the set-user and set-group bits. The whole old mode is then
  // put in place.
  return SetNotesAndMode(to, new_status, ReadNotes(from, old_status), old_status.stx_mode);
}

// ---- Searches

bool FitsPattern(std::u16string_view name, std::u16string_view pattern) {
  // Walks name and pattern side by side and, on a mismatch, goes back to the last "*" and lets it
  // take one more character. With "a*b" and "abcb" the first "b" fits, but the pattern ends at
  // "c"; the star then takes "b" and "c", and the last "b" fits.
  size_t at = 0, in_pattern = 0;
  size_t star = pattern.npos, star_end = 0;  // the last "*" and where its run ends in the name
  while (at < name.size()) {
    // Past its end the pattern gives 0, which fits no character and so leads to the star, or to a
    // refusal.
    const char16_t wanted = in_pattern < pattern.size() ? pattern[in_pattern] : u'\0';
    if (wanted == u'*') {
      star = in_pattern++;
      star_end = at;
    } else if (wanted == u'?' || (wanted && towlower(wanted) == towlower(name[at]))) {
      ++at;
      ++in_pattern;
    } else if (star != pattern.npos) {
      // Going back to the last star is enough: what stands before it has been matched as early as
      // possible, so a longer run for an earlier star gains nothing.
      at = ++star_end;
      in_pattern = star + 1;
    } else {
      return false;
    }
  }
  // The name is used up; what is left of the pattern may only be stars. "ab" fits "ab**" but not
  // "ab?".
  return pattern.find_first_not_of(u'*', in_pattern) == pattern.npos;
}

// Returns whether a name fits a pattern. A final ".*" also fits a name without a point.
bool FitsFilePattern(std::u16string_view name, std::u16string_view pattern) {
  if (FitsPattern(name, pattern)) return true;
  // "README" doesn't fit "*.*" as written, since it has no point, but it fits the "*" that is left
  // without the ending.
  return pattern.ends_with(u".*") && name.find(u'.') == name.npos &&
         FitsPattern(name, pattern.substr(0, pattern.size() - 2));
}

// Orders entries by their upper-cased names.
bool ComesBefore(const FolderEntry& a, const FolderEntry& b) {
  // Upper case matters for the characters between "Z" and "a": "ab" comes before "a_", which lower
  // case would turn round.
  const auto order = std::lexicographical_compare_three_way(
      a.name.begin(), a.name.end(), b.name.begin(), b.name.end(),
      [](char16_t c, char16_t d) { return towupper(c) <=> towupper(d); });
  // Names that differ only in case can stand side by side on the host. Comparing them as written
  // gives these a fixed order, "A.txt" before "a.txt".
  return order == 0 ? a.name < b.name : order < 0;
}

bool IsLink(const std::string& host_path) {
  struct stat status;
  // lstat looks at the link itself, where Describe has followed it to its target.
  return lstat(host_path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

// Fills in the next entry that is still there.
bool FillNext(Search& search, FindData& data) {
  while (search.next < search.entries.size()) {
    // Moves on before any test, so an entry that is skipped isn't tried again by the next call.
    const FolderEntry& entry = search.entries[search.next++];
    // Leaves out a name that has no room for its closing zero, and a file that was deleted since
    // the folder was listed.
    if (entry.name.size() >= std::size(data.name) || !Describe(HostFile(entry.host_path), data)) continue;
    std::copy(entry.name.begin(), entry.name.end(), data.name);
    // A link to a folder above itself is shown as a plain file; a caller that walks down into each
    // folder would otherwise go round in circles.
    if ((data.attributes & FILE_ATTRIBUTE_DIRECTORY) && IsLink(entry.host_path) &&
        LeadsBackUp(entry.host_path))
      data.attributes = FILE_ATTRIBUTE_NORMAL;
    return true;
  }
  // The end of the list, and the same answer at each further call.
  return Fail(kErrorFileNotFound);
}

}  // namespace

// ---- By handle

Handle CreateFileW(const char16_t* path, uint32_t access, uint32_t share, uint32_t disposition,
                   uint32_t flags) {
  // Dispositions other than the two named create a missing file and open an existing one.
  // CREATE_ALWAYS differs from the rest only by `empties` below.
  const Making making = disposition == CREATE_NEW      ? Making::kAlwaysNew
                        : disposition == OPEN_EXISTING ? Making::kNever
                                                       : Making::kWhenMissing;
  const int descriptor = OpenShared({.path = path,
                                     .access = access,
                                     .lets_others = share,
                                     .making = making,
                                     .empties = disposition == CREATE_ALWAYS});
  if (descriptor < 0) return kInvalidHandle;
  std::string delete_on_close;
  // Looked up only after the opening, when even a file that was just created can be found as an
  // existing one.
  if (flags & FILE_FLAG_DELETE_ON_CLOSE) delete_on_close = ToHostPath(path, PathUse::kExisting).path;
  return AddHandle(std::make_shared<File>(descriptor, access, std::move(delete_on_close)));
}

bool ReadFile(Handle handle, void* buffer, uint32_t size, uint32_t* moved) {
  *moved = 0;
  const auto file = Use(handle, GENERIC_READ);
  if (!file) return false;
  size_t count;
  // The count is handed on even when the read fails.
  const bool succeeded = ReadDescriptor(file->descriptor, buffer, size, count);
  *moved = static_cast<uint32_t>(count);
  return succeeded;
}

bool ReadFileAt(Handle handle, uint32_t offset, void* buffer, uint32_t size) {
  const auto file = Use(handle, GENERIC_READ);
  size_t count;
  // Unlike ReadFile this takes a short read as a failure, so a range that reaches past the end of
  // the file gives false.
  return file && ReadDescriptorAt(file->descriptor, offset, buffer, size, count) && count == size;
}

bool WriteFile(Handle handle, const void* data, uint32_t size, uint32_t* moved) {
  *moved = 0;
  const auto file = Use(handle, GENERIC_WRITE);
  if (!file) return false;
  size_t count;
  const bool succeeded = WriteDescriptor(file->descriptor, data, size, count);
  *moved = static_cast<uint32_t>(count);
  return succeeded;
}

uint32_t SetFilePointer(Handle handle, int64_t offset, uint32_t origin) {
  const auto file = Use(handle, 0);
  if (!file) return kNoFileValue;
  // Any origin but the first two counts from the end. In a file of 100 bytes an offset of -10 then
  // leads to 90, and -101 is refused.
  const int64_t start = origin == FILE_BEGIN     ? 0
                        : origin == FILE_CURRENT ? lseek(file->descriptor, 0, SEEK_CUR)
                                                 : StatusOf(file->descriptor).st_size;
  int64_t position;
  // kNoFileValue reports failure, so a position must stay below it. A position past the end of the
  // file is allowed and doesn't make the file longer by itself.
  if (__builtin_add_overflow(start, offset, &position) || position < 0 || position >= kNoFileValue ||
      lseek(file->descriptor, position, SEEK_SET) < 0)
    return Fail(kErrorInvalidParameter, kNoFileValue);
  return static_cast<uint32_t>(position);
}

bool SetEndOfFile(Handle handle) {
  const auto file = Use(handle, GENERIC_WRITE);
  // The end is put at the current position, so SetFilePointer has to come first.
  return file && ResizeDescriptor(file->descriptor, lseek(file->descriptor, 0, SEEK_CUR));
}

uint32_t GetFileSize(Handle handle) {
  const auto file = Use(handle, 0);
  if (!file) return kNoFileValue;
  const int64_t size = StatusOf(file->descriptor).st_size;
  // A larger size is refused rather than cut to 32 bits, which would look like a small file.
  if (size < kNoFileValue) return static_cast<uint32_t>(size);
  return Fail(kErrorGeneralFailure, kNoFileValue);
}

bool GetFileTime(Handle handle, FileTime* creation, FileTime* access, FileTime* write) {
  const auto file = Use(handle, 0);
  FindData data;
  if (!file || !Describe(HostFile(file->descriptor), data)) return false;
  if (creation) *creation = data.creation;
  if (access) *access = data.access;
  if (write) *write = data.write;
  return true;
}

bool SetFileTime(Handle handle, const FileTime* creation, const FileTime* access, const FileTime* write) {
  const auto file = Use(handle, GENERIC_WRITE);
  if (!file || PlannedFor(Operation::kSetTimes, file->descriptor).fails) return false;
  const HostFile host(file->descriptor);
  struct statx status;
  if (!host.Stat(status)) return Fail(ErrorFromErrno(errno));
  if (creation) {
    // Read first, so that the attributes in the same note are kept.
    Notes notes = ReadNotes(host, status);
    // The host has no call to change a birth time, so this one goes into the notes, where Describe
    // looks first.
    notes.creation = creation->value();
    if (!WriteNotes(host, status, notes)) return Fail(ErrorFromErrno(errno));
  }
  const timespec times[2] = {ToHostTime(access), ToHostTime(write)};
  return futimens(file->descriptor, times) == 0 || Fail(ErrorFromErrno(errno));
}

// ---- By name

int _waccess_s(const char16_t* path, int mode) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  // A library can be registered without a file on the host, and then counts as there.
  if (!host) return IsLibraryRegistered(path) ? 0 : ErrnoFromError(host.error);
  if (mode != 0) {
    const Verdict verdict = Planned(Operation::kOpen, FullPath(path));
    if (verdict.fails) return ErrnoFromError(verdict.error);
  }
  return access(host.path.c_str(), mode ? R_OK : F_OK) == 0 ? 0 : ErrnoFromError(ErrorFromErrno(errno));
}

uint32_t GetFileAttributesW(const char16_t* path) {
  FindData data;
  if (DescribeFile(path, data)) return data.attributes;
  // The same libraries without a file get the attribute of an ordinary one, in step with
  // _waccess_s.
  return IsLibraryRegistered(path) ? uint32_t{FILE_ATTRIBUTE_ARCHIVE} : kNoFileValue;
}

bool DescribeFile(const char16_t* path, FindData& data) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  return host ? Describe(HostFile(host.path), data) : Fail(host.error);
}

bool SetFileAttributesW(const char16_t* path, uint32_t attributes) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  if (!host) return Fail(host.error);
  const HostFile file(host.path);
  struct statx status;
  if (!file.Stat(status)) return Fail(ErrorFromErrno(errno));
  Notes notes = ReadNotes(file, status);
  // Bits other than the noted three are dropped, and read-only goes into the mode instead. Storing
  // 0 keeps the archive bit cleared, where -1 would bring it back.
  notes.attributes = attributes & kNotedAttributes;
  const mode_t writable = attributes & FILE_ATTRIBUTE_READONLY ? 0 : S_IWUSR;
  return SetNotesAndMode(file, status, notes, (status.stx_mode & ~S_IWUSR) | writable) ||
         Fail(ErrorFromErrno(errno));
}

bool DeleteFileW(const char16_t* path) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  if (!host) return Fail(host.error);
  if (Planned(Operation::kDelete, FullPath(path)).fails) return false;
  const FileClaim claim(host.path);
  if (claim.error()) return Fail(claim.error());
  // To delete a file the host asks only for rights on its folder, so a read-only file has to be
  // refused here.
  if (claim.descriptor() >= 0 && !(StatusOf(claim.descriptor()).st_mode & S_IWUSR))
    return Fail(kErrorAccessDenied);
  return unlink(host.path.c_str()) == 0 || Fail(ErrorFromErrno(errno));
}

bool MoveFileW(const char16_t* old_path, const char16_t* new_path) {
  const HostPath from = ToHostPath(old_path, PathUse::kExisting);
  if (!from) return Fail(from.error);
  const HostPath to = ToHostPath(new_path, PathUse::kAsWritten);
  if (!to) return Fail(to.error);
  // The target is asked about with kFolder because entries for a folder don't answer kRename; a
  // folder planned as full thus stops a move into it.
  if (Planned(Operation::kRename, FullPath(old_path)).fails ||
      Planned(Operation::kFolder, FullPath(new_path)).fails)
    return false;
  const HostPath existing = ToHostPath(new_path, PathUse::kExisting);
  // For a move from "a.txt" to "A.txt" the file found at the target is the source itself. That is
  // no collision, and the rename may then go over an existing name.
  const bool changes_only_case = existing && existing.path == from.path;
  if (existing && !changes_only_case) return Fail(kErrorAlreadyExists);
  // The way out for another file system copies a single file, so a folder can't change drives.
  if (IsFolder(from.path) && DriveOf(old_path) != DriveOf(new_path)) return Fail(kErrorAccessDenied);
  const int error = RenameUnused(from.path, to.path, changes_only_case);
  if (error == 0) return true;
  // EXDEV means that the two names lie on different file systems, where no rename is possible.
  // Only this error leads to copying.
  if (error != EXDEV) return Fail(ErrorFromErrno(error));
  // The copy must not overwrite anything, and the source is deleted only by KeepOnlyCopy, after a
  // whole copy.
  return CopyFileW(old_path, new_path, true) && KeepOnlyCopy(from.path, to.path);
}

bool CopyFileW(const char16_t* source, const char16_t* destination, bool fail_if_exists) {
  File from(OpenShared({.path = source, .lets_others = kReading}), kReading, {});
  if (from.descriptor < 0) return false;
  // The owner's write bit is added so that the copy of a read-only file can take its notes;
  // CopyAttributes takes the bit away again if the source lacks it.
  File to(OpenShared({.path = destination,
                      .access = kReading | kWriting,
                      .making = fail_if_exists ? Making::kAlwaysNew : Making::kWhenMissing,
                      .empties = true,
                      .new_file_mode = (StatusOf(from.descriptor).st_mode & 0777) | S_IWUSR}),
          kWriting, {});
  if (to.descriptor < 0) return false;
  const bool is_whole = CopyBytes(from.descriptor, to.descriptor);
  // A printer or another device has no attributes to take over and must not be deleted after a
  // failure. Close stands first so that it runs even when the copy isn't whole.
  if (IsRawPrinter(destination) || !S_ISREG(StatusOf(to.descriptor).st_mode)) return to.Close() && is_whole;
  // Needs the descriptor, so it comes before Close.
  const bool has_attributes = is_whole && CopyAttributes(from.descriptor, to.descriptor);
  // Only its owner can set the date of a file. That is no reason to delete one that was there before.
  if (to.Close() && is_whole && (has_attributes || !fail_if_exists)) return has_attributes;
  // Half a copy must not be taken for a whole one.
  const uint32_t error = GetLastError();
  // The file is closed by now, as Close was the first thing asked above. Deleting may set an error
  // number of its own, so the one that tells of the copy is put back after it.
  DeleteFileW(destination);
  return Fail(error);
}

bool ReplaceFileW(const char16_t* target, const char16_t* new_file) {
  const HostPath from = ToHostPath(new_file, PathUse::kExisting);
  if (!from) return Fail(from.error);
  // kNew, since the target need not exist; a missing one is simply filled by the rename.
  HostPath to = ToHostPath(target, PathUse::kNew);
  if (!to) return Fail(to.error);
  if (Planned(Operation::kRename, FullPath(new_file)).fails ||
      Planned(Operation::kFolder, FullPath(target)).fails)
    return false;
  // Otherwise the rename would replace the link and leave the file it leads to as it was.
  to.path = FollowLinks(to.path);

  const FileClaim new_claim(from.path);
  if (new_claim.error()) return Fail(new_claim.error());
  if (new_claim.descriptor() < 0 || IsFolder(to.path)) return Fail(kErrorAccessDenied);
  // This comes before the target is claimed, since others wait for a claim only a short time.
  if (fsync(new_claim.descriptor()) != 0) return Fail(ErrorFromErrno(errno));
  const FileClaim old_claim(to.path);
  const bool is_missing = old_claim.error() == kErrorFileNotFound;
  if (old_claim.error() && !is_missing) return Fail(old_claim.error());
  // The rename itself would pass with rights on the folder alone.
  if (!is_missing && !MayBeWritten(old_claim, to.path)) return Fail(kErrorAccessDenied);

  // The file that gets the target's name in the end: the new file itself, or a copy beside the
  // target when they lie on different devices.
  std::string staged = from.path;
  struct stat folder;
  if (stat(HostFolderOf(to.path).c_str(), &folder) == 0 &&
      folder.st_dev != StatusOf(new_claim.descriptor()).st_dev)
    staged = CopyBeside(new_claim.descriptor(), to.path);
  if (staged.empty()) return false;
  // Owner, rights and notes are in place before the rename, so nobody sees the new content under
  // the target's name with the wrong rights.
  if ((!is_missing && !TakeOverIdentity(to.path, staged)) || rename(staged.c_str(), to.path.c_str()) != 0) {
    // Taken before unlink can change errno.
    const uint32_t error = ErrorFromErrno(errno);
    // Only the copy made here goes; the caller's new file stays after a failure.
    if (staged != from.path) unlink(staged.c_str());
    return Fail(error);
  }
  // After a rename the new file's old name is gone by itself; after a copy it has to be deleted,
  // and only now that the target is in place.
  if (staged != from.path) unlink(from.path.c_str());
  FlushFolderOf(to.path);
  return true;
}

// Does for two open files what ReplaceFileW does for two names, but without copying: on different
// file systems it is refused.
bool ReplaceOpenFile(int descriptor, int new_descriptor) {
  const std::u16string target = PathOfOpenFile(descriptor), new_file = PathOfOpenFile(new_descriptor);
  const HostPath from = ToHostPath(new_file, PathUse::kExisting);
  if (!from) return Fail(from.error);
  HostPath to = ToHostPath(target, PathUse::kExisting);
  if (!to) return Fail(to.error);
  if (Planned(Operation::kRename, new_file).fails || Planned(Operation::kFolder, target).fails) return false;
  to.path = FollowLinks(to.path);

  // Being open for reading only gives no right to replace the content.
  const bool is_read_only = (fcntl(descriptor, F_GETFL) & O_ACCMODE) == O_RDONLY;
  if (is_read_only) return Fail(kErrorAccessDenied);
  const struct stat old_status = StatusOf(descriptor);
  struct stat status;
  if (stat(to.path.c_str(), &status) != 0) return Fail(ErrorFromErrno(errno));
  // Device and inode tell whether the name still leads to the file that is open. If another file
  // has taken its place, replacing it would destroy someone else's work.
  const bool is_other = status.st_dev != old_status.st_dev || status.st_ino != old_status.st_ino;
  if (is_other) return Fail(kErrorSharingViolation);
  // The steps keep this order so that the content is on the disk and the rights are set before the
  // name changes over.
  if (fsync(new_descriptor) != 0 || !TakeOverIdentity(to.path, from.path) ||
      rename(from.path.c_str(), to.path.c_str()) != 0)
    return Fail(errno == EXDEV ? uint32_t{kErrorAccessDenied} : ErrorFromErrno(errno));
  FlushFolderOf(to.path);
  // Stands last, so that a failure in any step above leaves the caller's descriptors as they were.
  TakeOverFile(descriptor, new_descriptor);
  return true;
}

bool CreateDirectoryW(const char16_t* path) {
  const HostPath host = ToHostPath(path, PathUse::kNew);
  if (!host) return Fail(host.error);
  if (Planned(Operation::kMakeFolder, FullPath(path)).fails) return false;
  // Folders for temporary files are closed to other users. Elsewhere the umask of the process
  // decides.
  return mkdir(host.path.c_str(), IsBelowTemporaryFolder(host.path) ? 0700 : 0777) == 0 ||
         Fail(ErrorFromErrno(errno));
}

bool RemoveDirectoryW(const char16_t* path) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  if (!host) return Fail(host.error);
  if (Planned(Operation::kDelete, FullPath(path)).fails) return false;
  // rmdir takes away only an empty folder; one with content gives an error.
  return rmdir(host.path.c_str()) == 0 || Fail(ErrorFromErrno(errno));
}

// ---- Searches

Handle FindFirstFileW(const char16_t* path, FindData& data) {
  std::u16string_view folder(path);
  // Splits "C:\\docs\\*.txt" into the folder up to the last separator and the pattern "*.txt". A
  // bare pattern leaves the folder empty, and the current one is searched.
  folder = folder.substr(0, folder.find_last_of(u"\\/:") + 1);  // npos + 1 is 0
  const std::u16string_view pattern = std::u16string_view(path).substr(folder.size());
  const HostPath host = ToHostPath(folder.empty() ? u"." : folder, PathUse::kExisting);
  std::vector<FolderEntry> entries;
  uint32_t error = host.error ? host.error : ListFolder(host.path, entries);
  // A missing folder gets its own number, so that kErrorFileNotFound is left for a folder in which
  // nothing fits.
  if (error == kErrorFileNotFound) error = kErrorPathNotFound;
  if (error) return Fail(error, kInvalidHandle);
  // The folder is read in one go. Files created later don't turn up in this search, and those
  // deleted later are passed over by FillNext.
  std::erase_if(entries, [&](const FolderEntry& entry) { return !FitsFilePattern(entry.name, pattern); });
  std::sort(entries.begin(), entries.end(), ComesBefore);
  auto search = std::make_shared<Search>();
  search->entries = std::move(entries);
  // Without a first entry no handle is made, so the caller has none to close.
  return FillNext(*search, data) ? AddHandle(std::move(search)) : kInvalidHandle;
}

bool FindNextFileW(Handle handle, FindData& data) {
  const auto search = FindObject<Search>(handle);
  return search && FillNext(*search, data);
}

// The kind is checked first, so the handle of an open file is not closed by mistake.
bool FindClose(Handle handle) { return FindObject<Search>(handle) && CloseHandle(handle); }

}  // namespace platform
