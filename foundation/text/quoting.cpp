// Texts with structure: arguments, keywords outside quotes, patterns (zqkrnl/strquote.h).
#include "zqkrnl/strquote.h"

#include <algorithm>
#include <cstdarg>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_scan.h"
#include "foundation/text/text_sink.h"
#include "zqkrnl/mem.h"

namespace {

constexpr size_t kNone = std::u16string_view::npos;
constexpr uint32_t At(uint16_t number) { return Place(Module::STRCNV, number); }

// ---- Arguments

// Returns the place of the first separator outside double quotes, or kNone. An empty separator is never
// found.
size_t FindSeparator(std::u16string_view text, std::u16string_view separator) {
  // Callers step on by the separator's length, so an empty one would keep StrDquoteGetNbOfSubStrU
  // looping for ever.
  if (separator.empty()) return kNone;
  Nesting nesting(kSkipDoubleQuoted);
  // A character is passed only after its own position was tested, so the state covers just what
  // stands before it. In a,"b,c",d the comma at 1 is found, the one at 4 is quoted, and the one at
  // 7 counts again.
  for (size_t at = 0; at < text.size(); nesting.Pass(text[at++])) {
    if (nesting.IsOutside() && text.substr(at).starts_with(separator)) return at;
  }
  return kNone;
}

// ---- Words

bool IsBetweenWords(char16_t c) { return std::u16string_view(u" \t\r,.").find(c) != kNone; }

bool IsWholeWord(std::u16string_view text, size_t begin, size_t end) {
  return (begin == 0 || IsBetweenWords(text[begin - 1])) && (end == text.size() || IsBetweenWords(text[end]));
}

// ---- Lists

// Calls `visit` with every character that counts, and whether it is a separator that splits.
template <class Visit>
void VisitParts(const char16_t* text, char16_t separator, bool doubled_is_literal, Visit visit) {
  // A doubled literal separator is visited once: a;;;b gives a, a literal ;, a splitting ; and b.
  // Reading text[1] stays within the text, since text[0] is not its terminator.
  for (; *text; ++text) {
    bool is_literal = doubled_is_literal && text[0] == separator && text[1] == separator;
    if (is_literal) ++text;
    visit(*text, *text == separator && !is_literal);
  }
}

// ---- Lines

// Takes the next line of a text that is broken at `width`. A blank at the break belongs to no line; neither
// do a CR and an LF after it.
std::u16string_view TakeLine(std::u16string_view& text, size_t width) {
  // One character more than the width, so that a CR or a blank right behind a full line is still
  // seen. With width 2, "ab cd" gives "ab" and leaves "cd".
  std::u16string_view reach = text.substr(0, width + 1);
  size_t length = std::min(reach.find(u'\r'), reach.size());
  size_t next = length;
  if (length > width) {
    size_t blank = text.rfind(kBlank, width);
    // A blank at the very start would make an empty line, so the text is then cut at the width.
    bool at_blank = blank != kNone && blank > 0;
    length = at_blank ? blank : width;
    next = at_blank ? blank + 1 : width;
  }
  std::u16string_view line = text.substr(0, length);
  text.remove_prefix(next);
  if (text.starts_with(u'\r')) text.remove_prefix(text.starts_with(u"\r\n") ? 2 : 1);
  return line;
}

// Breaks a text into lines, and returns how many of them the output has taken.
uint32_t WriteLines(std::u16string_view text, uint32_t width, TextSink& output) {
  uint32_t count = 0;
  while (!text.empty()) {
    const char16_t* end = text.data() + text.size();
    // With width 0 TakeLine could take nothing, and the loop would not end.
    std::u16string_view line = TakeLine(text, std::max(width, 1u));
    // The end was taken before the call. A line with a dropped break behind it is not the last, so
    // "ab\r" keeps its CR.
    bool is_last = line.data() + line.size() == end;
    if (!output.Write(line) || (!is_last && !output.Write(u'\r'))) break;
    ++count;
  }
  return count;
}

}  // namespace

const char16_t* StrDquoteFindChrPsz(const char16_t* text, char16_t character) {
  if (!text) return ReportMissing(At(7), nullptr);
  Nesting nesting(kSkipDoubleQuoted);
  for (; *text; ++text) {
    // Passed before the test, unlike in FindSeparator: an opening quote counts as inside and a
    // closing one as outside, so a search for a double quote finds the closing one.
    nesting.Pass(*text);
    if (nesting.IsOutside() && *text == character) return text;
  }
  return nullptr;
}

int32_t StrDquoteFindSubStrPosI(const char16_t* text, const char16_t* separator) {
  if (!text || !separator) return ReportMissing(At(37), -1);
  return static_cast<int32_t>(FindSeparator(text, separator));
}

uint32_t StrDquoteGetNbOfSubStrU(const char16_t* text, const char16_t* separator) {
  if (!text || !separator) return ReportMissing(At(38), 0u);
  std::u16string_view rest = text, mark = separator;
  uint32_t count = 0;
  for (size_t found; (found = FindSeparator(rest, mark)) != kNone; ++count) {
    rest.remove_prefix(found + mark.size());
  }
  return count;
}

int32_t StrDquoteExtractNArgF(const char16_t* text, const char16_t* separator, uint32_t number,
                              char16_t* buffer, uint32_t length) {
  if (!text || !separator || !buffer) return ReportMissing(At(39), -1);
  std::u16string_view rest = text, mark = separator;
  // Arguments are numbered from 0. Number 1 of a,"b,c",d skips a and its comma, then takes "b,c"
  // with its quotes. A number past the last argument gives -1 and leaves the buffer alone.
  for (; number > 0; --number) {
    size_t found = FindSeparator(rest, mark);
    if (found == kNone) return -1;
    rest.remove_prefix(found + mark.size());
  }
  CopyCut(buffer, size_t{length} + 1, rest.substr(0, FindSeparator(rest, mark)));
  return 0;
}

uint32_t StrSQuoteFindMatchCloseParPosU(const char16_t* text, uint32_t position) {
  if (!text) return ReportMissing(At(40), 0u);
  std::u16string_view all = text;
  // The depth starts at 1 because the search begins behind the opening parenthesis. In f(a(b))c
  // position 2 returns 7, right behind the match at 6; without a match the result is the length of
  // the text.
  Nesting nesting(kSkipSingleQuoted | kSkipParentheses, 1);
  size_t at = position;
  while (at < all.size() && nesting.depth() > 0) nesting.Pass(all[at++]);
  return static_cast<uint32_t>(std::min(at, all.size()));
}

const char16_t* StrFindKeywordPsz(const char16_t* text, uint32_t want_end, const char16_t* keyword,
                                  uint32_t flags) {
  std::u16string_view word = keyword;
  KeywordPlace found = FindKeyword(text, {&word, 1}, flags);
  if (!found) return nullptr;
  return text + found.position + (want_end ? word.size() : 0);
}

const char16_t* StrFindFirstOfMultiKeywordPsz(const char16_t* text, uint32_t want_end, uint32_t count,
                                              uint32_t* index, ...) {
  const char16_t* first = nullptr;
  // Also what the index receives when nothing is found, so only the null result tells that case.
  uint32_t number = count - 1;
  va_list keywords;
  va_start(keywords, index);
  for (uint32_t i = 0; i < count; ++i) {
    // Read in two statements, since the order in which call arguments are evaluated is not fixed
    // and the keyword comes before its flags.
    auto keyword = va_arg(keywords, const char16_t*);
    auto flags = va_arg(keywords, uint32_t);
    const char16_t* found = StrFindKeywordPsz(text, want_end, keyword, flags);
    if (!found || (first && found >= first)) continue;
    first = found;
    number = i;
  }
  va_end(keywords);
  if (index) *index = number;
  return first;
}

int32_t StrFindStringI(const char16_t* text, uint32_t from, uint32_t to, const char16_t* pattern,
                       uint32_t forward, uint32_t case_sensitive, uint32_t whole_word) {
  if (!text || !pattern || from >= to) return -1;
  std::u16string_view all = text, sought = pattern;
  if (from > all.size()) return -1;
  size_t step = forward ? 1 : kNone;  // one back: unsigned positions wrap below 0
  // If the range already holds the pattern, the search starts one further so as not to return it
  // again. In "abcabc" with 3 to 6 and "abc", going back starts at 2 and finds 0. The search
  // itself is not limited by `to`.
  size_t start = platform::EqualNoCase(all.substr(from, to - from), sought) ? from + step : from;
  if (!forward && start == all.size()) start += step;  // the end holds no character
  for (size_t at = start; at < all.size(); at += step) {
    std::u16string_view part = all.substr(at, sought.size());
    bool found = case_sensitive ? part == sought : platform::EqualNoCase(part, sought);
    if (found && (!whole_word || IsWholeWord(all, at, at + sought.size()))) return static_cast<int32_t>(at);
  }
  return -1;
}

bool StrFindWildCharStringB(const char16_t* text, const char16_t* pattern) {
  std::u16string_view rest = text, pieces = pattern;
  size_t star = pieces.find(u'*');
  if (star == kNone) return rest == pieces;
  if (!rest.starts_with(pieces.substr(0, star))) return false;
  rest.remove_prefix(star);
  pieces.remove_prefix(star + 1);
  while ((star = pieces.find(u'*')) != kNone) {
    // The leftmost place leaves the most text for later pieces, so no other needs trying.
    size_t found = rest.find(pieces.substr(0, star));
    if (found == kNone) return false;
    rest.remove_prefix(found + star);
    pieces.remove_prefix(star + 1);
  }
  // The rest begins behind the pieces already matched, so they cannot overlap: ab*ba does not
  // match "aba".
  return rest.ends_with(pieces);
}

char16_t** StrSplitWithChrPpsz(const char16_t* text, char16_t separator, uint32_t doubled_is_literal,
                               uint32_t* count) {
  // One block: the array, then its texts.
  uint64_t parts = 1, characters = 1;
  // A splitting separator counts as a character too, since the terminator of its part takes its
  // place. For a;b that makes 2 parts and 4 characters.
  VisitParts(text, separator, doubled_is_literal, [&](char16_t, bool splits) {
    ++characters;
    parts += splits;
  });
  *count = static_cast<uint32_t>(parts);
  auto list = static_cast<char16_t**>(MemAllocP(parts * sizeof(char16_t*) + characters * sizeof(char16_t)));
  if (!list) return nullptr;

  char16_t** part = list;
  auto next = reinterpret_cast<char16_t*>(list + parts);
  *part = next;
  // No terminator is written behind the last text; this relies on MemAllocP giving zeroed memory.
  VisitParts(text, separator, doubled_is_literal, [&](char16_t c, bool splits) {
    *next++ = splits ? 0 : c;
    if (splits) *++part = next;
  });
  return list;
}

uint32_t StrGetTxtRectHeightU(const char16_t* text, uint32_t width, uint32_t* size) {
  if (!text || !size) return ReportMissing(At(43), 0u);
  TextSink counter;
  // The same WriteLines serves StrFormatTxtRectV, so both agree for the same width. "ab cd" at
  // width 3 becomes ab, CR, cd: 2 lines, and a size of 6 with the terminator.
  uint32_t lines = WriteLines(text, width, counter);
  *size = lines == 0 ? 0 : static_cast<uint32_t>(counter.length() + 1);
  return lines;
}

void StrFormatTxtRectV(const char16_t* text, char16_t* destination, uint32_t width, uint32_t size) {
  if (!text || !destination) return ReportMissing(At(44));
  // Without this, size - 1 would wrap to a huge room.
  if (size == 0) return;
  TextSink output(destination, size - 1);
  // A line that does not fit is left out whole, and writing stops there.
  WriteLines(text, width, output);
  output.Terminate();
}
