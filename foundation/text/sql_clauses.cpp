// Clauses of an SQL SELECT text, found without a parser (zqkrnl/strsql.h).
#include "zqkrnl/strsql.h"

#include <initializer_list>
#include <optional>
#include <span>

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "foundation/text/text_scan.h"
#include "zqkrnl/err.h"

namespace {

using Text = std::u16string_view;
using Keywords = std::span<const Text>;

// The keyword of a clause, and those that may follow and end it.
constexpr Text kSelectClause[] = {u"SELECT", u"INTO", u"FROM"};
constexpr Text kIntoClause[] = {u"INTO",   u"FROM",  u"WHERE",   u"GROUP",
                                u"HAVING", u"ORDER", u"CONNECT", u"FOR"};
constexpr Text kWhereClause[] = {u"WHERE", u"GROUP", u"HAVING", u"ORDER", u"CONNECT", u"FOR"};
constexpr Text kOrderByClause[] = {u"ORDER", u"FOR"};

// These flags find keywords that are whole words outside quotes. With kAtStartToo nothing need stand in front
// of the word, since SELECT normally begins the text.
constexpr uint32_t kAtStartToo =
    kKeywordIgnoreCase | kSkipDoubleQuoted | kSkipSingleQuoted | kBeforeWhiteSpace;
constexpr uint32_t kInParenthesesToo = kAtStartToo | kAfterWhiteSpace;
constexpr uint32_t kOutermost = kInParenthesesToo | kSkipParentheses;

struct Range {
  size_t begin, end;
};

// Returns the range from a clause's keyword at `begin` to the next clause, or to the end of the text.
Range ClauseAt(Text sql, size_t begin, Keywords clause, uint32_t flags) {
  size_t behind_keyword = begin + clause[0].size();
  KeywordPlace next = FindKeyword(sql.substr(behind_keyword), clause.subspan(1), flags);
  return {begin, next ? behind_keyword + next.position : sql.size()};
}

std::optional<Range> FindClause(Text sql, Keywords clause, uint32_t flags) {
  KeywordPlace found = FindKeyword(sql, clause.first(1), flags);
  if (!found) return std::nullopt;
  return ClauseAt(sql, found.position, clause, flags);
}

char16_t* Join(std::initializer_list<Text> pieces) {
  uint64_t length = 0;
  for (Text piece : pieces) length += piece.size();
  char16_t* joined = NewText(length);
  if (!joined) return nullptr;
  char16_t* next = joined;
  for (Text piece : pieces) next += piece.copy(next, piece.size());
  return joined;
}

char16_t* JoinOrTell(std::initializer_list<Text> pieces) {
  char16_t* joined = Join(pieces);
  if (!joined) ErrDispOOMV();
  return joined;
}

char16_t* CopyClause(Text sql, Keywords clause, uint32_t flags) {
  std::optional<Range> found = FindClause(sql, clause, flags);
  return found ? JoinOrTell({sql.substr(found->begin, found->end - found->begin)}) : nullptr;
}

// Returns the clause, or an empty text when it consists of blanks: no blank must then be written to separate
// it.
Text ClauseOrNothing(const char16_t* clause) {
  Text text = TextOrEmpty(clause);
  return TrimRight(text).empty() ? Text() : text;
}

char16_t* ReplaceRange(Text sql, Range range, const char16_t* clause) {
  Text text = ClauseOrNothing(clause);
  return JoinOrTell({sql.substr(0, range.begin), text, text.empty() ? u"" : u" ", sql.substr(range.end)});
}

// Replaces a clause of the outermost statement, or puts it where it belongs.
char16_t* SetClause(Text sql, Keywords keywords, const char16_t* clause) {
  KeywordPlace found = FindKeyword(sql, keywords, kOutermost);
  if (!found) {
    Text text = ClauseOrNothing(clause);
    return JoinOrTell({sql, text.empty() ? u"" : u" ", text});
  }
  bool has_clause = found.number == 0;
  Range range = has_clause ? ClauseAt(sql, found.position, keywords, kOutermost)
                           : Range{found.position, found.position};
  return ReplaceRange(sql, range, clause);
}

}  // namespace

char16_t* StrGetSelectClausePsz(const char16_t* sql) {
  Text text = sql;
  KeywordPlace select = FindKeyword(text, Keywords(kSelectClause).first(1), kAtStartToo);
  if (!select) return nullptr;
  text.remove_prefix(select.position);
  KeywordPlace next = FindKeyword(text, Keywords(kSelectClause).subspan(1), kInParenthesesToo);
  return next ? Join({text.substr(0, next.position)}) : nullptr;
}

char16_t* StrSetSelectClausePsz(const char16_t* sql, const char16_t* clause) {
  Text text = sql;
  KeywordPlace next = FindKeyword(text, Keywords(kSelectClause).subspan(1), kInParenthesesToo);
  return next ? Join({ClauseOrNothing(clause), u" ", text.substr(next.position)}) : nullptr;
}

char16_t* StrGetIntoClausePsz(const char16_t* sql) { return CopyClause(sql, kIntoClause, kInParenthesesToo); }

char16_t* StrSetIntoClausePsz(const char16_t* sql, const char16_t* clause) {
  std::optional<Range> old = FindClause(sql, kIntoClause, kInParenthesesToo);
  if (old) return ReplaceRange(sql, *old, clause);
  KeywordPlace from = FindKeyword(sql, Keywords(kIntoClause).subspan(1, 1), kInParenthesesToo);
  return from ? ReplaceRange(sql, {from.position, from.position}, clause) : nullptr;
}

char16_t* StrGetWhereClausePsz(const char16_t* sql) { return CopyClause(sql, kWhereClause, kOutermost); }
char16_t* StrSetWhereClausePsz(const char16_t* sql, const char16_t* clause) {
  return SetClause(sql, kWhereClause, clause);
}

char16_t* StrGetOrderByPsz(const char16_t* sql) { return CopyClause(sql, kOrderByClause, kOutermost); }
char16_t* StrSetOrderByPsz(const char16_t* sql, const char16_t* clause) {
  return SetClause(sql, kOrderByClause, clause);
}
