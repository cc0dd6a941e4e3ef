// The file behind a screen. Its records count from 1:
//
//     link (4 bytes) | the cells of one line
//
// The link leads to the next record of the same stack, or of the chain of free ones.
#include "ui/screens/overflow_file.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "environment/files/paths.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "zqkrnl/env.h"

namespace screens {

using namespace platform;

// Keeps two stacks of lines in one file, with freed records chained for use again. Open comes
// first, because it sets the record size that every offset depends on. Push takes a freed record
// if there is one, and a new one at the end otherwise. Taking a line means Peek, then Drop with
// what Peek returned, and no other change to that stack in between. Tops, counts and the sum of
// characters are held in memory only.
static_assert(sizeof(_VsCellS) == sizeof(uint32_t), "the link is moved as if it were one more cell");

uint32_t LengthOf(std::span<const _VsCellS> line) {
  auto length = static_cast<uint32_t>(line.size());
  while (length > 0 && line[length - 1].character == u' ') --length;
  return length;
}

ResultCode OverflowFile::Open(uint32_t columns) {
  constexpr int kAttempts = 3;  // somebody else may take the name first
  record_size_ = (columns + 1) * sizeof(_VsCellS);
  for (int attempt = 0; attempt < kAttempts && !file_; ++attempt) {
    char16_t path[kPathSize] = {};
    EnvBuildTmpFileNameV(u"VSO", path, kPathSize);
    // CREATE_NEW fails if the file exists, so a file of somebody else is never opened; the next
    // attempt asks for another name.
    const Handle file = CreateFileW(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                    CREATE_NEW, FILE_FLAG_DELETE_ON_CLOSE);
    if (file != kInvalidHandle) file_ = file;
  }
  return file_ ? kSuccess : kTemporaryFileError;
}

void OverflowFile::Close() {
  if (file_) CloseHandle(std::exchange(file_, nullptr));
}

bool OverflowFile::Read(uint32_t record, void* data, uint32_t size) const {
  return file_ && ReadFileAt(file_, (record - 1) * record_size_, data, size);
}

bool OverflowFile::Write(uint32_t record, const void* data, uint32_t size) {
  // Offsets stay below kNoFileValue, so that a valid position cannot be taken for the failure of
  // SetFilePointer.
  if (!file_ || uint64_t{record} * record_size_ >= kNoFileValue) return false;
  uint32_t written = 0;
  return SetFilePointer(file_, int64_t{record - 1} * record_size_, FILE_BEGIN) != kNoFileValue &&
         WriteFile(file_, data, size, &written) && written == size;
}

ResultCode OverflowFile::Push(Side side, std::span<const _VsCellS> line) {
  Stack& stack = stacks_[side];
  // At -5 record 5 is new and -6 comes next. At 3 record 3 is used again, and its link tells what
  // is free after it; the last link of that chain is the negative number.
  const auto record = static_cast<uint32_t>(std::abs(first_free_));
  int32_t next_free = first_free_ - 1;
  if (first_free_ > 0 && !Read(record, &next_free, sizeof next_free)) return kTemporaryFileError;

  Row content(line.size() + 1);
  content[0] = std::bit_cast<_VsCellS>(stack.top);
  std::ranges::copy(line, content.begin() + 1);
  // Writes a whole record, so the line must have as many cells as Open was given columns.
  if (!Write(record, content.data(), record_size_)) {
    // The record's link to the other free ones may be gone: it is given up.
    if (first_free_ > 0) first_free_ = next_free;
    return kTemporaryFileError;
  }
  first_free_ = next_free;
  stack = {record, stack.count + 1};
  characters_ += LengthOf(line);
  return kSuccess;
}

ResultCode OverflowFile::Peek(Side side, TopLine& line) const {
  if (Count(side) == 0) return kNotFound;
  line.cells.resize(record_size_ / sizeof(_VsCellS));
  if (!Read(stacks_[side].top, line.cells.data(), record_size_)) return kTemporaryFileError;
  line.link = std::bit_cast<uint32_t>(line.cells[0]);
  line.cells.erase(line.cells.begin());
  return kSuccess;
}

void OverflowFile::Drop(Side side, const TopLine& line) {
  Stack& stack = stacks_[side];
  // If the link cannot be written, the record is just not used again. The line still leaves the
  // stack, so Drop needs no result.
  if (Write(stack.top, &first_free_, sizeof first_free_)) first_free_ = static_cast<int32_t>(stack.top);
  stack = {line.link, stack.count - 1};
  characters_ -= LengthOf(line.cells);
}

}  // namespace screens
