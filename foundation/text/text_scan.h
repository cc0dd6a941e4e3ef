// Searches that know which parts of a text do not count: quoted ones, and those in parentheses.
#pragma once

#include <bitset>
#include <span>
#include <string_view>

#include "platform/text.h"
#include "zqkrnl/strquote.h"

// The characters that some words begin with, without regard to case. Nearly every position of a text is done
// with after one look here.
class Beginnings {
 public:
  void Add(std::u16string_view word) {
    if (!word.empty()) slots_.set(Slot(word[0]));
  }
  bool MayInclude(char16_t c) const { return slots_[Slot(c)]; }

 private:
  static size_t Slot(char16_t c) { return platform::towlower(c) % 256; }

  std::bitset<256> slots_;
};

// Follows a walk through a text, and tells whether it is outside quotes and parentheses. The flags are
// kSkipDoubleQuoted, kSkipSingleQuoted and kSkipParentheses; what they do not ask for is text like any other.
class Nesting {
 public:
  explicit Nesting(uint32_t flags, uint32_t depth = 0) : flags_(flags), depth_(depth) {}

  bool IsOutside() const { return quote_ == 0 && depth_ == 0; }
  uint32_t depth() const { return depth_; }

  void Pass(char16_t c) {
    if (c > u')') return;  // true of nearly all characters
    if (c == u'"' && (flags_ & kSkipDoubleQuoted)) PassQuote(c);
    if (c == u'\'' && (flags_ & kSkipSingleQuoted)) PassQuote(c);
    if (quote_ != 0 || !(flags_ & kSkipParentheses)) return;
    if (c == u'(') ++depth_;
    if (c == u')' && depth_ > 0) --depth_;
  }

 private:
  void PassQuote(char16_t c) {
    if (quote_ == 0) {
      quote_ = c;
    } else if (quote_ == c) {
      quote_ = 0;
    }
  }

  uint32_t flags_;
  uint32_t depth_;
  char16_t quote_ = 0;  // the quote that ends the part we are in, or 0
};

struct KeywordPlace {
  size_t position = std::u16string_view::npos;
  size_t number = 0;  // the index of the keyword that was found

  explicit operator bool() const { return position != std::u16string_view::npos; }
};

// Returns the first place where one of the keywords stands as the flags of StrFindKeywordPsz demand.
KeywordPlace FindKeyword(std::u16string_view text, std::span<const std::u16string_view> keywords,
                         uint32_t flags);
