// Boxes on stderr:
//
//   zqkrnl: Orders
//     Save the changes?
//     [Yes]
#include "platform/desktop/dialogs/unseen.h"

#include <cstdio>
#include <iterator>
#include <string_view>

namespace platform {
namespace {

class ErrorOutput {
 public:
  ErrorOutput() { flockfile(stderr); }
  ErrorOutput(const ErrorOutput&) = delete;
  ~ErrorOutput() {
    Flush();
    funlockfile(stderr);
  }

  void Add(std::string_view bytes) {
    for (char byte : bytes) AddByte(byte);
  }

  // Adds a text, and indents its further lines. Control characters, which a terminal would obey, become "?".
  void Add(std::u16string_view text) {
    text = text.substr(0, text.find_last_not_of(u"\r\n ") + 1);
    for (size_t i = 0; i < text.size(); ++i) {
      char32_t code = text[i];
      const char32_t next = i + 1 < text.size() ? text[i + 1] : 0;
      if (code == u'\r' && next == u'\n') continue;
      if (code >> 10 == kHighHalf && next >> 10 == kLowHalf) {
        code = 0x10000 + ((code & 0x3FF) << 10 | (next & 0x3FF));
        ++i;
      }
      AddCharacter(code);
    }
  }

 private:
  static constexpr char32_t kHighHalf = 0xD800 >> 10, kLowHalf = 0xDC00 >> 10;

  void AddCharacter(char32_t code) {
    if (code == u'\r' || code == u'\n') return Add("\n  ");
    const bool is_control = (code < u' ' && code != u'\t') || (code >= 0x7F && code < 0xA0);
    if (is_control || code >> 10 == kHighHalf || code >> 10 == kLowHalf) return AddByte('?');
    if (code < 0x80) return AddByte(code);
    const int followers = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    AddByte(0xFF80 >> followers | code >> 6 * followers);
    for (int left = followers - 1; left >= 0; --left) AddByte(0x80 | (code >> 6 * left & 0x3F));
  }

  void AddByte(uint32_t byte) {
    if (used_ == std::size(buffer_)) Flush();
    buffer_[used_++] = static_cast<char>(byte);
  }

  void Flush() {
    std::fwrite(buffer_, 1, used_, stderr);
    used_ = 0;
  }

  char buffer_[512];
  size_t used_ = 0;
};

}  // namespace

void TellUnseen(const char16_t* title, std::initializer_list<const char16_t*> texts, int32_t answer) {
  constexpr const char* kAnswers[] = {"OK", "Cancel", "Abort", "Retry", "Ignore", "Yes", "No"};
  ErrorOutput output;
  output.Add(title && *title ? "zqkrnl: " : "zqkrnl:");
  if (title) output.Add(title);
  for (const char16_t* text : texts) {
    if (!text || !*text) continue;
    output.Add("\n  ");
    output.Add(text);
  }
  if (answer >= 1 && answer <= std::ssize(kAnswers)) {
    output.Add("\n  [");
    output.Add(kAnswers[answer - 1]);
    output.Add("]");
  }
  output.Add("\n");
}

}  // namespace platform
