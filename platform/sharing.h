// Opening the host's files under sharing rules, and the bytes that go through them.
//
// Every open says what it does (reads, writes) and what it lets others do meanwhile. It is refused
// (kErrorSharingViolation) when it does something that an open before it forbids, or forbids something that
// an open before it does, in this process or in another one. Handles (files.h) and run-time descriptors
// (runtime_files.h) both start here.
#pragma once

#include <chrono>
#include <utility>

#include "platform/base.h"
#include "platform/failure_plan.h"

namespace platform {

enum : uint32_t { kReading = 1, kWriting = 2 };  // bits of `access` and `lets_others`

enum class Making { kNever, kWhenMissing, kAlwaysNew };

struct FileOpening {
  std::u16string_view path;
  uint32_t access = kReading;
  uint32_t lets_others = 0;
  Making making = Making::kNever;
  bool empties = false;           // done last, so a refused open changes nothing
  uint32_t new_file_mode = 0666;  // less what the process's mask takes away

  bool changes() const { return (access & kWriting) || empties; }
};

// Returns a host descriptor above 2, or -1 with an error number.
int OpenShared(const FileOpening& opening);

// Both work at the file pointer, which moves by `moved`. Less than asked is read only at the end. They return
// false with an error number.
bool ReadDescriptor(int descriptor, void* buffer, size_t size, size_t& moved);
bool WriteDescriptor(int descriptor, const void* data, size_t size, size_t& moved);
// Reads at an offset and leaves the file pointer alone.
bool ReadDescriptorAt(int descriptor, int64_t offset, void* buffer, size_t size, size_t& moved);
// Copies from file pointer to file pointer as much as the host can without a buffer of ours, perhaps nothing.
// It tells of no failure: the caller goes on by reading and writing, and meets it again.
void CopyWhatTheHostCan(int from, int to);
bool ResizeDescriptor(int descriptor, int64_t size);
// Returns the path by which this process has opened a file, which is empty for a descriptor of the host
// program.
std::u16string PathOfOpenFile(int descriptor);
// Has a descriptor go on with the file, and the sharing rules, of another one, which is closed.
void TakeOverFile(int descriptor, int other);
// Asks the failure plan about an operation on an open file, which the plan knows by its path.
Verdict PlannedFor(Operation operation, int descriptor);
// Closes the descriptor in every case. Returns false when the host reports a late failure.
bool CloseDescriptor(int descriptor);

// A host descriptor that closes itself, for the layer's own work on files.
struct Descriptor {
  int value;
  explicit Descriptor(int descriptor = -1) : value(descriptor) {}
  Descriptor(Descriptor&& other) noexcept : value(other.Release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(value, other.value);
    return *this;
  }
  ~Descriptor();
  int Release() { return std::exchange(value, -1); }
};

// Holds the host's advisory lock on an open file or folder until the descriptor is closed. Returns false when
// others have kept it for the whole time; a file system that knows no such lock doesn't hold anybody up.
bool LockOutOthers(int descriptor, std::chrono::milliseconds most);

// A claim on a file that is being deleted, moved or replaced: while it lives nobody opens the file. It has an
// error number instead when the file is missing or open anywhere. Anything but a plain file needs no claim
// and gives none.
class FileClaim {
 public:
  explicit FileClaim(const std::string& host_path);
  uint32_t error() const { return error_; }
  int descriptor() const { return descriptor_.value; }  // can be read; -1 without a claim

 private:
  Descriptor descriptor_;
  uint32_t error_ = 0;
};

}  // namespace platform
