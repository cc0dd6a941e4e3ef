// A section that a sibling module keeps in one of the kernel's buffered files. Writer and reader
// remember their first failure and do nothing from then on; neither reports it to the user.
//
// A text is a u16 count and its characters, as FileWriteStrV writes it.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "zqkrnl/file.h"

namespace siblings {

class SectionWriter {
 public:
  explicit SectionWriter(_BufFileS* file)
      : file_(file), result_(FileValidHndH(file) ? kSuccess : kBadHandle) {}
  ResultCode result() const { return result_; }

  void Write(const void* bytes, size_t size) {
    if (!result_ && size > UINT32_MAX) result_ = kOverflow;
    if (!result_ && size > 0) result_ = FileWriteNByteHugeF(file_, bytes, static_cast<uint32_t>(size));
  }
  void Number(uint32_t number) { Write(&number, sizeof(number)); }
  void Text(std::u16string_view text) { Counted<uint16_t>(text); }
  void Bytes(const std::vector<uint8_t>& bytes) { Counted<uint32_t>(bytes); }

 private:
  template <class Count, class Items>
  void Counted(const Items& items) {
    const auto count = static_cast<Count>(items.size());
    if (!result_ && count != items.size()) result_ = kOverflow;
    Write(&count, sizeof(count));
    Write(items.data(), items.size() * sizeof(items[0]));
  }

  _BufFileS* const file_;
  ResultCode result_;
};

// Reads a section. One that ends early is damaged: the result is then kBadVersion.
class SectionReader {
 public:
  explicit SectionReader(_BufFileS* file)
      : file_(file), result_(FileValidHndH(file) ? kSuccess : kBadHandle) {}
  ResultCode result() const { return result_; }

  // Unless the condition holds, the section is damaged. Returns false from the first failure on.
  bool Expect(bool holds) {
    if (!result_ && !holds) result_ = kBadVersion;
    return !result_;
  }
  bool Read(void* bytes, size_t size) {
    return Expect(result_ || size == 0 ||
                  FileReadNByteHugeF(file_, bytes, static_cast<uint32_t>(size)) == kSuccess);
  }
  uint32_t Number() {
    uint32_t number = 0;
    return Read(&number, sizeof(number)) ? number : 0;
  }
  std::u16string Text() {
    uint16_t count = 0;
    std::u16string text(Read(&count, sizeof(count)) ? count : 0, 0);
    Read(text.data(), text.size() * sizeof(char16_t));
    return text;
  }
  // Reads a count and as many bytes. Memory is taken as they come, since the count may be wrong.
  std::vector<uint8_t> Bytes() {
    constexpr size_t kPiece = 1 << 16;
    std::vector<uint8_t> bytes;
    for (size_t rest = Number(); rest > 0 && !result_;) {
      const size_t piece = std::min(rest, kPiece);
      bytes.resize(bytes.size() + piece);
      Read(&bytes[bytes.size() - piece], piece);
      rest -= piece;
    }
    return bytes;
  }

 private:
  _BufFileS* const file_;
  ResultCode result_;
};

}  // namespace siblings
