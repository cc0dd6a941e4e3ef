// Handle table and error numbers.
//
// A handle is   01 | 30 bits generation | 32 bits slot
//
// The leading bits make it an address that no process can have, so a handle taken for a pointer faults at
// once and a pointer taken for a handle is refused. A slot's generation grows each time it is given back.
#include "platform/handles.h"
#include "platform/test_hooks.h"

#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

namespace platform {
namespace {

// Maps opaque handle values to shared objects and translates between host errnos, the layer's
// error numbers and runtime errnos. AddHandle fills a slot, FindObject lends out its object, and
// RemoveHandle empties the slot and queues it for reuse. The slots share one mutex, which is
// released before an object's Close runs.
constexpr uint64_t kHandleMark = uint64_t{1} << 62;
// Keeps the count within bits 32 to 61, so that it can't spill into the mark above it.
constexpr uint32_t kGenerationMask = (1u << 30) - 1;

struct Slot {
  std::shared_ptr<Object> object;
  // Survives reuse of the slot, which is how an old handle to the same index is told from the new
  // one.
  uint32_t generation = 1;
};

struct HandleTable {
  std::mutex mutex;
  std::vector<Slot> slots;
  std::vector<uint32_t> free_slots;

  // The caller must hold the mutex and drop the pointer with it, as a growing vector moves its
  // slots. Comparing the whole value checks mark and generation at once.
  Slot* Find(Handle handle) {
    const auto value = reinterpret_cast<uint64_t>(handle);
    const auto index = static_cast<uint32_t>(value);
    if (index >= slots.size() || !slots[index].object) return nullptr;
    return value == Value(index) ? &slots[index] : nullptr;
  }
  // Slot 5 in generation 1 gives 0x4000000100000005.
  uint64_t Value(uint32_t index) const {
    return kHandleMark | uint64_t{slots[index].generation} << 32 | index;
  }
};

HandleTable& Table() {
  // Never destroyed, so handles still work in destructors that run at program exit.
  static HandleTable& table = *new HandleTable;
  return table;
}

thread_local uint32_t last_error = kErrorNone;

// The two errnos can differ: ENOTDIR becomes kErrorPathNotFound, which goes back as ENOENT.
struct ErrorRow {
  int host_errno;
  Error error;
  int runtime_errno;
};

// The first row with an errno gives its error number, and the first with an error number its errno.
constexpr ErrorRow kErrorRows[] = {
    {ENOENT, kErrorFileNotFound, ENOENT},     {ENOTDIR, kErrorPathNotFound, ENOENT},
    {ELOOP, kErrorPathNotFound, ENOENT},      {EMFILE, kErrorTooManyOpenFiles, EMFILE},
    {ENFILE, kErrorTooManyOpenFiles, EMFILE}, {EACCES, kErrorAccessDenied, EACCES},
    {EPERM, kErrorAccessDenied, EACCES},      {EROFS, kErrorAccessDenied, EACCES},
    {EISDIR, kErrorAccessDenied, EACCES},     {EBADF, kErrorInvalidHandle, EBADF},
    {ENOMEM, kErrorNotEnoughMemory, ENOMEM},  {ETXTBSY, kErrorSharingViolation, EACCES},
    {EBUSY, kErrorSharingViolation, EACCES},  {EEXIST, kErrorAlreadyExists, EEXIST},
    {EEXIST, kErrorFileExists, EEXIST},       {ENOSPC, kErrorDiskFull, ENOSPC},
    {EDQUOT, kErrorDiskFull, ENOSPC},         {ENOTEMPTY, kErrorDirectoryNotEmpty, ENOTEMPTY},
    {EINVAL, kErrorInvalidParameter, EINVAL}, {EINVAL, kErrorInsufficientBuffer, EINVAL},
    {EINVAL, kErrorInvalidName, EINVAL},      {ENAMETOOLONG, kErrorNameTooLong, EINVAL},
};

}  // namespace

uint32_t GetLastError() { return last_error; }
void SetLastError(uint32_t error) { last_error = error; }

uint32_t ErrorFromErrno(int host_errno) {
  for (const ErrorRow& row : kErrorRows)
    if (row.host_errno == host_errno) return row.error;
  return kErrorGeneralFailure;
}

int ErrnoFromError(uint32_t error) {
  for (const ErrorRow& row : kErrorRows)
    if (row.error == error) return row.runtime_errno;
  return EIO;
}

// The object must not be null, since an empty pointer is what marks a slot as free.
Handle AddHandle(std::shared_ptr<Object> object) {
  HandleTable& table = Table();
  std::lock_guard lock(table.mutex);
  uint32_t index;
  if (table.free_slots.empty()) {
    index = static_cast<uint32_t>(table.slots.size());
    table.slots.emplace_back();
  } else {
    index = table.free_slots.back();
    table.free_slots.pop_back();
  }
  table.slots[index].object = std::move(object);
  return reinterpret_cast<Handle>(table.Value(index));
}

// The returned pointer keeps the object alive even if another thread removes the handle meanwhile.
std::shared_ptr<Object> FindObject(Handle handle) {
  {
    HandleTable& table = Table();
    std::lock_guard lock(table.mutex);
    if (Slot* slot = table.Find(handle)) return slot->object;
  }
  return Fail(kErrorInvalidHandle, nullptr);
}

std::shared_ptr<Object> RemoveHandle(Handle handle) {
  HandleTable& table = Table();
  std::lock_guard lock(table.mutex);
  Slot* slot = table.Find(handle);
  if (!slot) return Fail(kErrorInvalidHandle, nullptr);
  // From here on the old handle value no longer matches, even once the slot is taken again.
  slot->generation = (slot->generation + 1) & kGenerationMask;
  table.free_slots.push_back(static_cast<uint32_t>(slot - table.slots.data()));
  // The move empties the slot while the lock is still held; the object itself ends with its last
  // owner.
  return std::move(slot->object);
}

bool CloseHandle(Handle handle) {
  const std::shared_ptr<Object> object = FindObject(handle);
  if (!object || !object->IsClosable()) return Fail(kErrorInvalidHandle);
  // When two threads close the same handle, only one gets the object from RemoveHandle, so Close
  // runs once.
  return RemoveHandle(handle) && object->Close();
}

// A null kind counts all live handles.
size_t CountHandles(const char* kind) {
  HandleTable& table = Table();
  std::lock_guard lock(table.mutex);
  size_t count = 0;
  for (const Slot& slot : table.slots)
    count += slot.object && (!kind || std::strcmp(slot.object->Kind(), kind) == 0);
  return count;
}

// Handles are collected first, because RemoveHandle takes the same mutex, which isn't recursive.
// IsClosable isn't asked here.
void CloseLeftOpen(const char* kind, std::vector<std::string>& left_open) {
  std::vector<Handle> handles;
  {
    HandleTable& table = Table();
    std::lock_guard lock(table.mutex);
    for (uint32_t i = 0; i < table.slots.size(); ++i)
      if (table.slots[i].object && std::strcmp(table.slots[i].object->Kind(), kind) == 0)
        handles.push_back(reinterpret_cast<Handle>(table.Value(i)));
  }
  for (Handle handle : handles) {
    if (const std::shared_ptr<Object> object = RemoveHandle(handle)) object->Close();
    left_open.push_back(kind);
  }
}

}  // namespace platform
