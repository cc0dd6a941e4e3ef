// The lines that have left a screen: two stacks in one temporary file.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/base.h"
#include "zqkrnl/vs.h"

namespace screens {

using Row = std::vector<_VsCellS>;
uint32_t LengthOf(std::span<const _VsCellS> line);  // without trailing blanks

enum Side { kAbove, kBelow };

// An operation that fails returns kTemporaryFileError and leaves both stacks as they were.
class OverflowFile {
 public:
  OverflowFile() = default;
  ~OverflowFile() { Close(); }
  OverflowFile(const OverflowFile&) = delete;

  ResultCode Open(uint32_t columns);
  void Close();  // removes the file

  // Taking a line is done in two steps, so that all that may fail comes before anything changes.
  struct TopLine {
    Row cells;
    uint32_t link = 0;
  };
  ResultCode Peek(Side side, TopLine& line) const;
  void Drop(Side side, const TopLine& line);
  ResultCode Push(Side side, std::span<const _VsCellS> line);

  uint32_t Count(Side side) const { return stacks_[side].count; }
  uint32_t Count() const { return Count(kAbove) + Count(kBelow); }
  uint64_t characters() const { return characters_; }  // of all lines, without trailing blanks

 private:
  struct Stack {
    uint32_t top = 0, count = 0;
  };
  bool Read(uint32_t record, void* data, uint32_t size) const;
  bool Write(uint32_t record, const void* data, uint32_t size);

  platform::Handle file_ = nullptr;
  uint32_t record_size_ = 0;
  int32_t first_free_ = -1;  // -k: no record is free, and the next new one is k
  Stack stacks_[2];
  uint64_t characters_ = 0;
};

}  // namespace screens
