/*
 * Finds the first place in a text where one of several keywords stands. One walk keeps the quote
 * and parenthesis state, and compares keywords only where Beginnings admits the character. At the
 * same place the keyword listed first wins.
 */
#include "foundation/text/text_scan.h"

#include "foundation/text/fixed_text.h"

namespace {

bool KeywordStandsAt(std::u16string_view text, size_t position, std::u16string_view keyword, uint32_t flags) {
  size_t end = position + keyword.size();
  if ((flags & kAfterWhiteSpace) && (position == 0 || !IsWhiteSpace(text[position - 1]))) return false;
  // The end of the text is not white space, so a keyword that closes the text fails.
  if ((flags & kBeforeWhiteSpace) && (end >= text.size() || !IsWhiteSpace(text[end]))) return false;
  std::u16string_view part = text.substr(position, keyword.size());
  return flags & kKeywordIgnoreCase ? platform::EqualNoCase(part, keyword) : part == keyword;
}

}  // namespace

KeywordPlace FindKeyword(std::u16string_view text, std::span<const std::u16string_view> keywords,
                         uint32_t flags) {
  Beginnings beginnings;
  for (std::u16string_view keyword : keywords) beginnings.Add(keyword);
  Nesting nesting(flags);
  for (size_t at = 0; at < text.size(); nesting.Pass(text[at++])) {
    if (!nesting.IsOutside() || !beginnings.MayInclude(text[at])) continue;
    for (size_t number = 0; number < keywords.size(); ++number) {
      if (KeywordStandsAt(text, at, keywords[number], flags)) return {at, number};
    }
  }
  return {};
}
