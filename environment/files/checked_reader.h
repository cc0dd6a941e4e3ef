// Reads a section of a local file, which may be cut short or damaged. Nothing that the file says is taken on
// trust: texts are cut to their room, and counts are held against what is left.
//
// The first failure stays: from then on nothing is read, numbers are 0 and texts empty, so that loops end by
// themselves. Nobody is called before Finish.
#pragma once

#include <span>
#include <string_view>

#include "environment/files/buffered_file.h"

class CheckedReader {
 public:
  enum Access { kBuffered, kDirect };  // kDirect reads what was written past the compression

  explicit CheckedReader(_BufFileS* valid_file, Access access = kBuffered)
      : file_(valid_file), read_(access == kDirect ? FileReadNUncompressedByteF : FileReadNByteF) {}
  CheckedReader(const CheckedReader&) = delete;

  explicit operator bool() const { return result_ == kSuccess; }
  void Fail(ResultCode code) {
    if (result_ == kSuccess) result_ = code;
  }
  // Returns the first failure, which is kNotFound for a file that ends early. It, or else a name that had to
  // be cut, is reported as an internal error.
  ResultCode Finish(uint32_t place) const;

  // Returns whether so many bytes can still come; else the reader fails. Ask before allocating for them.
  bool MayHold(uint64_t bytes);
  bool Block(void* buffer, uint32_t size) {
    if (result_ == kSuccess && size > 0) result_ = read_(file_, buffer, size);
    return result_ == kSuccess;
  }
  void Skip(uint64_t bytes);

  template <class Integer>
  Integer Number() {
    Integer number;
    return Block(&number, sizeof number) ? number : 0;
  }
  // Reads a marker that tells whether a record follows.
  template <class Integer>
  bool Marker() {
    return Number<Integer>() != 0;
  }
  // Reads the number of things that take at least so many bytes each. It is 0 when the file cannot hold them.
  template <class Integer = uint32_t>
  uint32_t Count(uint32_t least_bytes) {
    const uint32_t count = Number<Integer>();
    return count == 0 || MayHold(uint64_t{count} * least_bytes) ? count : 0;
  }

  // These read a text and terminate it in its room; what does not fit is skipped.
  std::u16string_view Characters(uint32_t count, std::span<char16_t> room);
  std::u16string_view Text(std::span<char16_t> room) { return Characters(Number<uint32_t>(), room); }
  std::u16string_view Name(std::span<char16_t> room);  // reads what FileWriteStrV has written

  // Returns whether a text fits. Some sections end at one that is too long: the reader then fails with
  // `too_long`, and Finish reports the size.
  bool Fits(uint32_t size, uint32_t most, ResultCode too_long = kAlreadyShown);
  template <class Integer = uint32_t>
  std::u16string_view WholeText(std::span<char16_t> room, ResultCode too_long = kAlreadyShown) {
    const uint32_t count = Number<Integer>();
    return Characters(Fits(count, static_cast<uint32_t>(room.size() - 1), too_long) ? count : 0, room);
  }

 private:
  _BufFileS* const file_;
  ResultCode (*const read_)(_BufFileS*, void*, uint32_t);
  ResultCode result_ = kSuccess;
  bool met_too_long_ = false;
  uint32_t cut_name_size_ = 0, cut_name_most_ = 0;
};

// Returns what a writer has to return after a record.
inline ResultCode WritingResult(const _BufFileS* file) {
  return HasWritingFailed(file) ? kDestinationFull : kSuccess;
}
