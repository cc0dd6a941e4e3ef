// What every file of the platform layer shares: plain types, handles and error numbers.
//
// The layer stands in for the operating system's base services. Texts are UTF-16, paths have the form
// "X:\folder\name.ext" everywhere (paths.cpp alone knows host paths), and a call that fails leaves its number
// for GetLastError. State is made on first use and never destroyed, so that the last destructor of the
// process can still call anything here. Nothing here waits for a user, draws, or uses the kernel's memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

// An entry of the handle table (handles.h): pointer-sized, never null, never all bits set.
using Handle = void*;
inline const Handle kInvalidHandle = reinterpret_cast<Handle>(~uintptr_t{0});

using Function = void (*)();

enum Error : uint32_t {
  kErrorNone = 0,
  kErrorFileNotFound = 2,
  kErrorPathNotFound = 3,
  kErrorTooManyOpenFiles = 4,
  kErrorAccessDenied = 5,
  kErrorInvalidHandle = 6,
  kErrorNotEnoughMemory = 8,
  kErrorGeneralFailure = 31,
  kErrorSharingViolation = 32,
  kErrorFileExists = 80,
  kErrorInvalidParameter = 87,
  kErrorDiskFull = 112,
  kErrorInsufficientBuffer = 122,
  kErrorInvalidName = 123,
  kErrorModuleNotFound = 126,
  kErrorProcedureNotFound = 127,
  kErrorDirectoryNotEmpty = 145,
  kErrorAlreadyExists = 183,
  kErrorNameTooLong = 206,
};

// GetLastError returns the number of the calling thread's last failed call. A call that succeeds leaves the
// old number alone.
uint32_t GetLastError();
void SetLastError(uint32_t error);

// Returns the error number for a host errno, as far as that alone tells: ENOENT gives kErrorFileNotFound,
// though the folder may be missing, and EEXIST kErrorAlreadyExists. The file services know more.
uint32_t ErrorFromErrno(int host_errno);
// Returns the errno that run-time functions leave for an error number.
int ErrnoFromError(uint32_t error);

// Sets the last error and returns what stands for a failure, so that callers can write `return Fail(...)`.
template <class Answer = bool>
Answer Fail(uint32_t error, Answer answer = {}) {
  SetLastError(error);
  return answer;
}

}  // namespace platform
