// The life of a security block, and the choice between its cache files and the repository.
#include "program/security/security_block.h"

#include <algorithm>

#include "fields/loading/whole_load.h"
#include "platform/files.h"
#include "program/runtime/instance.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/tasks.h"

namespace security {
namespace {

constexpr uint32_t kRepositoryOnly = 3;  // a mode in addition to those of _ProtLoadModeE

InstanceTable<Handles> handles;
_WrpClassS wrapper_class;

// The cache files of a connection: the one that the settings name, else one in each micro-repository folder.
class CacheFiles {
 public:
  explicit CacheFiles(_DbConnectS* connection) : connection_(connection) {
    IniReadPrivateProfileStrI(nullptr, u"TALVIK", u"", named_, kMostPathLength);
    const char16_t* folders = *named_ ? nullptr : EnvGetMicroVltDirPsz(connection);
    if (folders) folders_ = folders;
  }

  uint32_t Count() const { return *named_ ? 1 : FileGetNbOfPathInMPathU(folders_.c_str()); }
  std::u16string Path(uint32_t number, bool name_only = false) const {
    if (*named_) return named_;
    char16_t path[kPathSize] = {};
    FileExBuildMicroVltFileNameV(connection_, nullptr, nullptr, 0, kMVltSecurity, number, name_only, path);
    return path;
  }
  void Copy(uint32_t from, uint32_t direction) const {
    if (Count() < 2) return;
    for (uint32_t number = 0; number < Count(); ++number) Path(number);  // makes the sub-folders
    WholeLoad::CopyToOtherFolders(Path(from, true).c_str(), folders_.c_str(), from, direction);
  }
  void Delete() const {
    for (uint32_t number = 0; number < Count(); ++number) platform::DeleteFileW(Path(number).c_str());
  }

 private:
  _DbConnectS* const connection_;
  char16_t named_[kPathSize] = {};
  std::u16string folders_;
};

std::unique_ptr<Lists> ReadFirstSoundFile(const CacheFiles& files, const _DatePacketS* stamp,
                                          const HostMemory& memory) {
  for (uint32_t number = 0; number < files.Count(); ++number) {
    auto lists = std::make_unique<Lists>(memory);
    const std::u16string path = files.Path(number);
    if (path.empty() || !ReadCacheFile(path.c_str(), stamp, *lists)) continue;
    if (number > 0) files.Copy(number, kPropagateDown);
    lists->are_from_file = true;
    return lists;
  }
  return nullptr;
}

ResultCode ReadLists(_DbConnectS* connection, HostMemory memory, uint32_t mode,
                     std::unique_ptr<Lists>& lists) {
  const CacheFiles files(connection);
  if (mode != kSecurityCheckStamp && mode != kRepositoryOnly &&
      (lists = ReadFirstSoundFile(files, nullptr, memory)))
    return kSuccess;

  _DatePacketS stamp;
  bool has_stamp = ReadStamp(connection, stamp);
  if (mode == kSecurityCheckStamp && has_stamp && (lists = ReadFirstSoundFile(files, &stamp, memory)))
    return kSuccess;

  // Some tables from before a change and some from after it may grant what neither did: all are read again.
  ResultCode result;
  _DatePacketS before;
  do {
    before = stamp;
    lists = std::make_unique<Lists>(memory);
    if ((result = ReadFromRepository(connection, *lists))) return result;
    has_stamp = has_stamp && ReadStamp(connection, stamp);
  } while (has_stamp && DatCmpDatePacketF(&before, &stamp) != 0);

  // The rights hold whether or not a copy of them can be kept.
  if (has_stamp && files.Count() > 0 && WholeLoad::AllowsCopyOf(stamp) &&
      WriteCacheFile(files.Path(0).c_str(), stamp, *lists)) {
    files.Copy(0, kPropagateUp);
  } else {
    files.Delete();  // the next program of the session would trust an old one
  }
  return kSuccess;
}

bool StillLives(const _SecurityS* block, uint64_t serial) {
  return ProtIsSecurityHandleValidB(block) && block->serial == serial;
}

void Empty(_SecurityS& block) {
  ProtFreeAllProfileF(&block);
  block.lists.reset();
}

// Loads the block's lists. The host's code runs in the middle of this, and may free or refresh the block.
ResultCode Fill(_SecurityS* block, uint32_t mode) {
  const WholeLoad load;
  const uint64_t serial = block->serial;
  Empty(*block);
  std::unique_ptr<Lists> lists;
  try {
    _DbConnectS* connection = block->connection ? block->connection : DbVltConnH();
    if (ResultCode result = ReadLists(connection, block->memory, mode, lists)) return result;
  } catch (const std::bad_alloc&) {
    ErrDispOOMV();
    return kAlreadyShown;
  }
  if (!StillLives(block, serial)) return kAlreadyShown;
  Empty(*block);
  block->lists = std::move(lists);
  return kSuccess;
}

}  // namespace

Handles* CurrentHandles() { return handles.Current(); }

bool ReadInsteadOfCopy(_SecurityS* block) {
  return ProtIsSecurityHandleValidB(block) && block->lists && block->lists->are_from_file &&
         Fill(block, kRepositoryOnly) == kSuccess;
}

}  // namespace security

using namespace security;

ResultCode ProtInitTaskF(uint32_t instance) { return handles.Make(instance); }

void ProtCleanUpTaskV() {
  while (CurrentHandles() && !CurrentHandles()->blocks.empty())
    ProtFreeSecurityF(CurrentHandles()->blocks.back());
}

ResultCode ProtExLoadSecurityF(_DbConnectS* connection, ProtAllocFunc allocate, ProtFreeFunc release,
                               _SecurityS** loaded, uint32_t mode) {
  if (loaded) *loaded = nullptr;
  Handles* known = CurrentHandles();
  if (!loaded || !known) return kBadParameter;
  HostMemory memory(allocate, release);
  const uint64_t serial = ++known->blocks_made;
  _SecurityS* block;
  try {
    block = new (memory.allocate(sizeof(_SecurityS))) _SecurityS{memory, connection, serial, {}, {}, {}};
  } catch (const std::bad_alloc&) {
    ErrDispOOMV();
    return kAlreadyShown;
  }
  known->blocks.push_back(block);

  const ResultCode result = Fill(block, mode);
  if (result == kSuccess) {
    *loaded = block;
  } else if (StillLives(block, serial)) {
    ProtFreeSecurityF(block);
  }
  return result;
}

ResultCode ProtLoadSecurityF(ProtAllocFunc allocate, ProtFreeFunc release, _SecurityS** block,
                             uint32_t mode) {
  return ProtExLoadSecurityF(nullptr, allocate, release, block, mode);
}

ResultCode ProtRefreshSecurityF(_SecurityS* block) {
  return ProtIsSecurityHandleValidB(block) ? Fill(block, kSecurityCheckStamp) : kBadHandle;
}

ResultCode ProtFreeSecurityF(_SecurityS* block) {
  if (!ProtIsSecurityHandleValidB(block)) return kBadHandle;
  WrpDetachFromWrapperV(&wrapper_class, block->wrappers);
  Empty(*block);
  std::erase(CurrentHandles()->blocks, block);
  if (Program().security == block) CurrentProgram()->security = nullptr;
  Delete(block);
  return kSuccess;
}

bool ProtIsSecurityHandleValidB(const void* block) {
  const Handles* known = CurrentHandles();
  return known && std::ranges::find(known->blocks, block) != known->blocks.end();
}

void ProtRegisterSecWrapperV(uint32_t kind, decltype(WrapperCallbacks::create) create, void (*detach)(void*),
                             void (*add_reference)(void*), void (*release)(void*)) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* ProtGetSecWrapperObjP(_SecurityS* block, uint32_t kind) {
  return ProtIsSecurityHandleValidB(block) ? WrpGetWrapperObjP(block, &wrapper_class, kind, block->wrappers)
                                           : nullptr;
}
