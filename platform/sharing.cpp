// The host has no sharing modes, so an open file carries up to four marks:
//
//   bit       0      1       2               3
//   mark    reads  writes  denies reading  denies writing
//
// Marks are read locks on the last bytes that a file could have. They belong to the open itself
// (F_OFD_SETLK): a second open in the same process sees them like one in another process, and they vanish
// with the last descriptor, also after a crash. "Reads" and "denies reading" exclude each other, and so do
// the other two.
#include "platform/sharing.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/paths.h"
#include "platform/test_hooks.h"

namespace platform {
namespace {

constexpr uint32_t kAllMarks = 15;
// Another program may replace or remove a file between two steps of ours, which then begin again.
constexpr int kTries = 100;

uint32_t MarksOf(const FileOpening& opening) {
  return opening.access | (~opening.lets_others & (kReading | kWriting)) << 2;
}
uint32_t Opponents(uint32_t marks) { return (marks >> 2 | marks << 2) & kAllMarks; }

// The files that this process has open. Where the file system knows no locks, this table alone decides.
struct OpenFileTable {
  std::mutex mutex;
  std::vector<OpenFile> files;

  bool AnyHolds(const struct stat& status, uint32_t marks) const {
    for (const OpenFile& file : files)
      if (file.device == status.st_dev && file.inode == status.st_ino &&
          (MarksOf({.path = {}, .access = file.access, .lets_others = file.lets_others}) & marks))
        return true;
    return false;
  }
  bool Remove(int descriptor) {
    return std::erase_if(files, [&](const OpenFile& file) { return file.descriptor == descriptor; }) > 0;
  }
};

OpenFileTable& Table() {
  static OpenFileTable& table = *new OpenFileTable;
  return table;
}

// How long an open waits for the lock that keeps others from testing and marking the file at the same moment.
// A file that a foreign program has locked for longer is used without it.
constexpr std::chrono::seconds kMarkingWait{1};

constexpr int64_t kFirstMark = INT64_MAX - 4;

struct flock LockOf(short type, int64_t start, int64_t length) {
  struct flock lock = {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = start;
  lock.l_len = length;
  return lock;
}

bool OthersHold(int descriptor, const struct stat& status, uint32_t marks) {
  for (int mark = 0; mark < 4; ++mark) {
    if (!(marks >> mark & 1)) continue;
    struct flock lock = LockOf(F_WRLCK, kFirstMark + mark, 1);
    if (pretend_simple_file_system || fcntl(descriptor, F_OFD_GETLK, &lock) != 0)
      return Table().AnyHolds(status, marks);
    if (lock.l_type != F_UNLCK) return true;
  }
  return false;
}

void SetMarks(int descriptor, uint32_t marks) {
  for (int mark = 0; mark < 4; ++mark) {
    struct flock lock = LockOf(F_RDLCK, kFirstMark + mark, 1);
    if (!pretend_simple_file_system && (marks >> mark & 1)) fcntl(descriptor, F_OFD_SETLK, &lock);
  }
}

// ---- Closing. When any descriptor of a file closes, the host drops every record lock that this process has
// on the file: those of the database library, too. While a file has such locks its descriptors are kept
// aside, without marks, and closed later.

struct KeptAside {
  std::mutex mutex;
  std::vector<int> descriptors;
};

KeptAside& Aside() {
  static KeptAside& aside = *new KeptAside;
  return aside;
}

bool HasRecordLocks(int descriptor) {
  struct flock lock = LockOf(F_WRLCK, 0, kFirstMark);
  return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int CloseOrKeepAside(int descriptor) {
  std::lock_guard guard(Aside().mutex);
  std::erase_if(Aside().descriptors, [](int kept) {
    if (HasRecordLocks(kept)) return false;
    close(kept);  // the number is free again also when this fails
    return true;
  });
  if (!HasRecordLocks(descriptor)) return close(descriptor);
  struct flock marks = LockOf(F_UNLCK, kFirstMark, 4);
  fcntl(descriptor, F_OFD_SETLK, &marks);
  flock(descriptor, LOCK_UN);
  Aside().descriptors.push_back(descriptor);
  return 0;
}

bool IsStillAt(const std::string& host_path, const struct stat& status) {
  struct stat now;
  return stat(host_path.c_str(), &now) == 0 && now.st_dev == status.st_dev && now.st_ino == status.st_ino;
}

// Returns whether the failure plan forbids an open. A folder that it calls full refuses new files only; one
// without rights refuses all writing.
bool FolderRefuses(std::u16string_view path, bool is_new) {
  const Verdict verdict = Planned(Operation::kFolder, path);
  return verdict.fails && (is_new || verdict.error == kErrorAccessDenied);
}

// Opens an existing file or makes one. The descriptor is -1, with an error number, when that fails.
Descriptor OpenOrMake(const std::string& host_path, std::u16string_view path, const FileOpening& opening,
                      bool& is_new) {
  // Locks for reading need a descriptor that reads. Devices and pipes must not block.
  const int flags = (opening.changes() ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  const bool is_private = opening.making != Making::kNever && IsBelowTemporaryFolder(host_path);
  is_new = false;
  if (opening.making != Making::kAlwaysNew) {
    Descriptor existing(open(host_path.c_str(), flags | (is_private ? O_NOFOLLOW : 0)));
    if (existing.value >= 0) return existing;
    if (errno != ENOENT || opening.making == Making::kNever)
      return Descriptor(Fail(ErrorFromErrno(errno), -1));
  }
  if (FolderRefuses(path, true)) return Descriptor(-1);
  is_new = true;
  const bool must_be_first = is_private || opening.making == Making::kAlwaysNew;
  const mode_t mode = is_private ? opening.new_file_mode & 0600 : opening.new_file_mode;
  Descriptor made(open(host_path.c_str(), flags | O_CREAT | (must_be_first ? O_EXCL : 0), mode));
  if (made.value >= 0) return made;
  if (errno != EEXIST) return Descriptor(Fail(ErrorFromErrno(errno), -1));
  // Somebody else was first.
  if (opening.making == Making::kAlwaysNew) return Descriptor(Fail(kErrorFileExists, -1));
  return OpenOrMake(host_path, path, opening, is_new);
}

// Gives a file a descriptor above 2: callers take 0 for "no file", and 1 and 2 are the process's own outputs.
bool MoveAboveStandardOnes(Descriptor& descriptor) {
  if (descriptor.value > 2) return true;
  const int moved = fcntl(descriptor.value, F_DUPFD_CLOEXEC, 3);
  if (moved < 0) return Fail(ErrorFromErrno(errno));
  CloseOrKeepAside(std::exchange(descriptor.value, moved));
  return true;
}

void Register(int descriptor, const std::u16string& path, const FileOpening& opening,
              const struct stat& status) {
  Table().Remove(descriptor);  // a descriptor that the host closed without telling
  Table().files.push_back(
      {descriptor, path, opening.access, opening.lets_others, status.st_dev, status.st_ino});
}

enum class Marked { kDone, kRefused, kFileHasGone };

// Tests the marks of others, and sets those of this open.
Marked Mark(int descriptor, const std::string& host_path, const std::u16string& path,
            const FileOpening& opening, const struct stat& status) {
  if (!IsStillAt(host_path, status)) return Marked::kFileHasGone;
  const uint32_t marks = MarksOf(opening);
  std::lock_guard lock(Table().mutex);
  if (S_ISREG(status.st_mode)) {
    if (OthersHold(descriptor, status, Opponents(marks))) return Marked::kRefused;
    SetMarks(descriptor, marks);
  }
  Register(descriptor, path, opening, status);
  return Marked::kDone;
}

// Empties a file. Its size counts only once the marks are set: until then others may have written.
bool Empty(int descriptor) {
  struct stat status;
  return fstat(descriptor, &status) == 0 && (status.st_size == 0 || ftruncate(descriptor, 0) == 0);
}

int OpenRawPrinter(const FileOpening& opening) {
  const int flags = O_WRONLY | O_APPEND | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  Descriptor descriptor(open(RawPrinterDevice().c_str(), flags));
  struct stat status;
  if (descriptor.value < 0 || fstat(descriptor.value, &status) != 0) return Fail(ErrorFromErrno(errno), -1);
  if (!MoveAboveStandardOnes(descriptor)) return -1;
  fcntl(descriptor.value, F_SETFL, O_APPEND);  // a slow printer makes the writer wait
  std::lock_guard lock(Table().mutex);
  Register(descriptor.value, std::u16string(opening.path), opening, status);
  return descriptor.Release();
}

// Calls the host until everything has moved, the end is reached or it fails.
template <class Call>
bool MoveBytes(Operation operation, int descriptor, size_t size, size_t& moved, Call call) {
  moved = 0;
  const Verdict verdict = PlannedFor(operation, descriptor);
  if (verdict.fails) return false;
  if (verdict.short_count >= 0) size = std::min(size, static_cast<size_t>(verdict.short_count));
  while (moved < size) {
    const ssize_t count = call(moved, size - moved);
    if (count == 0) break;
    if (count > 0) moved += static_cast<size_t>(count);
    if (count < 0 && errno != EINTR) return Fail(ErrorFromErrno(errno));
  }
  return true;
}

}  // namespace

int OpenShared(const FileOpening& opening) {
  if (IsRawPrinter(opening.path))
    return Planned(Operation::kOpen, opening.path).fails ? -1 : OpenRawPrinter(opening);
  const HostPath host =
      ToHostPath(opening.path, opening.making == Making::kNever ? PathUse::kExisting : PathUse::kNew);
  if (!host) return Fail(host.error, -1);
  const std::u16string path = FullPath(opening.path);
  if (Planned(Operation::kOpen, path).fails) return -1;

  for (int tries = 0; tries < kTries; ++tries) {
    bool is_new;
    Descriptor descriptor = OpenOrMake(host.path, path, opening, is_new);
    if (descriptor.value < 0 || !MoveAboveStandardOnes(descriptor)) return -1;
    struct stat status;
    if (fstat(descriptor.value, &status) != 0) return Fail(ErrorFromErrno(errno), -1);
    if (S_ISDIR(status.st_mode)) return Fail(kErrorAccessDenied, -1);
    // The super user may write read-only files; this layer doesn't.
    if (!is_new && opening.changes() && (!(status.st_mode & S_IWUSR) || FolderRefuses(path, false)))
      return Fail(kErrorAccessDenied, -1);
    LockOutOthers(descriptor.value, kMarkingWait);
    const Marked marked = Mark(descriptor.value, host.path, path, opening, status);
    if (marked == Marked::kFileHasGone) continue;
    if (marked == Marked::kRefused) return Fail(kErrorSharingViolation, -1);
    if (opening.empties && !Empty(descriptor.value)) {
      const uint32_t error = ErrorFromErrno(errno);
      CloseDescriptor(descriptor.Release());
      return Fail(error, -1);
    }
    flock(descriptor.value, LOCK_UN);
    return descriptor.Release();
  }
  return Fail(kErrorSharingViolation, -1);
}

// Asks the failure plan about an open file. The plan names files by their path, which is looked up only when
// there is a plan.
Verdict PlannedFor(Operation operation, int descriptor) {
  if (!failure_plan_active.load(std::memory_order_relaxed)) [[likely]]
    return {};
  return Planned(operation, PathOfOpenFile(descriptor));
}

std::u16string PathOfOpenFile(int descriptor) {
  std::lock_guard lock(Table().mutex);
  for (const OpenFile& file : Table().files)
    if (file.descriptor == descriptor) return file.path;
  return {};
}

void TakeOverFile(int descriptor, int other) {
  std::lock_guard lock(Table().mutex);
  while (dup3(other, descriptor, O_CLOEXEC) < 0 && (errno == EINTR || errno == EBUSY)) continue;
  std::u16string path;
  for (const OpenFile& file : Table().files)
    if (file.descriptor == descriptor) path = file.path;
  Table().Remove(descriptor);
  for (OpenFile& file : Table().files) {
    if (file.descriptor != other) continue;
    file.descriptor = descriptor;
    file.path = path;
  }
  close(other);
}

bool ReadDescriptor(int descriptor, void* buffer, size_t size, size_t& moved) {
  return MoveBytes(Operation::kRead, descriptor, size, moved, [&](size_t at, size_t count) {
    return read(descriptor, static_cast<char*>(buffer) + at, count);
  });
}

bool ReadDescriptorAt(int descriptor, int64_t offset, void* buffer, size_t size, size_t& moved) {
  return MoveBytes(Operation::kRead, descriptor, size, moved, [&](size_t at, size_t count) {
    return pread(descriptor, static_cast<char*>(buffer) + at, count, offset + at);
  });
}

bool WriteDescriptor(int descriptor, const void* data, size_t size, size_t& moved) {
  return MoveBytes(Operation::kWrite, descriptor, size, moved, [&](size_t at, size_t count) {
    return write(descriptor, static_cast<const char*>(data) + at, count);
  });
}

void CopyWhatTheHostCan(int from, int to) {
  if (failure_plan_active.load(std::memory_order_relaxed)) return;
  while (copy_file_range(from, nullptr, to, nullptr, size_t{1} << 30, 0) > 0) continue;
}

bool ResizeDescriptor(int descriptor, int64_t size) {
  if (PlannedFor(Operation::kWrite, descriptor).fails) return false;
  return ftruncate(descriptor, size) == 0 || Fail(ErrorFromErrno(errno));
}

bool CloseDescriptor(int descriptor) {
  const Verdict verdict = PlannedFor(Operation::kClose, descriptor);
  bool is_ours;
  {
    std::lock_guard lock(Table().mutex);
    is_ours = Table().Remove(descriptor);
  }
  // A descriptor of the host program is closed at once, since the host may mean its record locks to go with
  // it.
  const int answer = is_ours ? CloseOrKeepAside(descriptor) : close(descriptor);
  if (answer != 0 && errno != EINTR) return Fail(ErrorFromErrno(errno));
  return !verdict.fails;
}

bool LockOutOthers(int descriptor, std::chrono::milliseconds most) {
  const auto end = std::chrono::steady_clock::now() + most;
  while (flock(descriptor, LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR) return true;
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  return true;
}

FileClaim::FileClaim(const std::string& host_path) {
  for (int tries = 0; tries < kTries; ++tries) {
    struct stat status;
    if (lstat(host_path.c_str(), &status) != 0) {
      error_ = ErrorFromErrno(errno);
      return;
    }
    if (!S_ISREG(status.st_mode)) return;
    Descriptor descriptor(open(host_path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
    if (descriptor.value < 0) {
      error_ = ErrorFromErrno(errno);
      return;
    }
    LockOutOthers(descriptor.value, kMarkingWait);
    if (!IsStillAt(host_path, status)) continue;
    std::lock_guard lock(Table().mutex);
    if (OthersHold(descriptor.value, status, kAllMarks)) break;
    descriptor_ = std::move(descriptor);
    return;
  }
  error_ = kErrorSharingViolation;
}

Descriptor::~Descriptor() {
  if (value >= 0) CloseOrKeepAside(value);
}

std::vector<OpenFile> OpenFiles() {
  std::lock_guard lock(Table().mutex);
  return Table().files;
}

}  // namespace platform
