// Writes a section of a module's file as atoms, actions and menu items have it. A CheckedReader reads it
// back.
#pragma once

#include <string_view>
#include <type_traits>

#include "environment/files/checked_reader.h"
#include "zqkrnl/file.h"

namespace actions {

class SectionWriter {
 public:
  explicit SectionWriter(_BufFileS* valid_file) : file_(valid_file) {}

  explicit operator bool() const { return result_ == kSuccess; }

  template <class Head>
  void Record(const Head& head) {
    static_assert(std::has_unique_object_representations_v<Head>, "padding would reach the file");
    Number(kRecordFollows);
    Block(&head, sizeof head);
  }
  void Text(std::u16string_view text) {
    Number(static_cast<uint32_t>(text.size()));
    Block(text.data(), text.size() * sizeof(char16_t));
  }
  // Writes the end mark, and returns the first failure.
  ResultCode Finish() {
    Number(0);
    return result_;
  }

 private:
  static constexpr uint32_t kRecordFollows = 0xFFFFFFFF;

  void Number(uint32_t number) { Block(&number, sizeof number); }
  void Block(const void* data, size_t size) {
    if (result_ == kSuccess && size > 0) result_ = FileWriteNByteF(file_, data, static_cast<uint32_t>(size));
  }

  _BufFileS* const file_;
  ResultCode result_ = kSuccess;
};

}  // namespace actions
