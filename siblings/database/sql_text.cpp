// The text is split once into tokens. Every change is an edit of the given text, a stretch and what stands
// there instead; the sent text is the given one with its edits, and an error's place is found by walking
// them.
#include "siblings/database/sql_text.h"

#include <algorithm>
#include <unordered_map>

#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/database.h"
#include "siblings/database/names.h"
#include "siblings/database/values.h"

namespace siblings {

namespace {

bool IsBlank(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r'); }
bool IsNameCharacter(char16_t c) {
  return platform::iswalnum(c) || c == u'_' || c == u'.' || c == u'$' || c == u'!';
}
bool IsWordCharacter(char16_t c) { return platform::iswalnum(c) || c == u'_' || c == u'$' || c >= 0x80; }

// Returns whether an input begins there as engines write them: ?, ?1, @NAME, $NAME. Callers can't bind such a
// one.
bool IsEnginesInput(std::u16string_view text, size_t start) {
  if (text[start] == u'?') return true;
  bool begins_name = text[start] == u'@' || text[start] == u'$';
  return begins_name && start + 1 < text.size() && IsWordCharacter(text[start + 1]);
}

size_t EndOfRun(std::u16string_view text, size_t from, bool (*belongs)(char16_t)) {
  return static_cast<size_t>(std::find_if_not(text.begin() + from, text.end(), belongs) - text.begin());
}

size_t EndOfName(std::u16string_view text, size_t from) {
  return std::min(EndOfRun(text, from, IsNameCharacter), text.find(u"!=", from));
}

// Returns the end of the quoted part that begins there. A doubled quote inside reads as two quoted parts side
// by side, which come to the same.
size_t EndOfQuotes(std::u16string_view text, size_t start) {
  char16_t quote = text[start];
  size_t end = start;
  do {
    end = text.find(quote, end + 1);
    if (end == text.npos) return text.size();
    ++end;
  } while (end < text.size() && text[end] == quote);
  return end;
}

// Returns the end of the [NAME] that begins there, or `start`. After an operand, brackets tell a place in an
// array.
size_t EndOfBrackets(std::u16string_view text, size_t start) {
  const char16_t before = start > 0 ? text[start - 1] : u' ';
  if (text[start] != u'[' || !(IsBlank(before) || std::u16string_view(u"(,.=<>").find(before) != text.npos))
    return start;
  const size_t end = EndOfRun(text, start + 1, [](char16_t c) { return IsWordCharacter(c) || IsBlank(c); });
  return end < text.size() && text[end] == u']' ? end + 1 : start;
}

// Returns the end of the comment that begins there, or `start`.
size_t EndOfComment(std::u16string_view text, size_t start) {
  std::u16string_view opening = text.substr(start, 2);
  if (opening != u"--" && opening != u"/*") return start;
  size_t end = opening == u"--" ? text.find(u'\n', start) : text.find(u"*/", start + 2);
  if (end == text.npos) return text.size();
  return end + (opening == u"--" ? 1 : 2);
}

constexpr size_t kDayLength = 10;

// Returns whether a text is Y/M/D with or without H, H:M or H:M:S, with any separators.
bool IsPlainDate(std::u16string_view text) {
  constexpr std::u16string_view kForm = u"0000/00/00 00/00/00";
  bool complete = text.size() == kDayLength || text.size() == 13 || text.size() == 16 || text.size() == 19;
  return complete && std::equal(text.begin(), text.end(), kForm.begin(), [](char16_t c, char16_t expected) {
           if (expected == u'0') return platform::iswdigit(c);
           return expected == u' ' ? c == u' ' : c != u' ' && !platform::iswalnum(c);
         });
}

// Returns the stored form, in quotes, of the date that the numbers of a text make; empty when they make none.
std::u16string StoredFormOf(std::u16string_view text, bool has_time, bool is_long) {
  std::string numbers;
  for (char16_t c : text) numbers += platform::iswdigit(c) ? static_cast<char>(c) : ' ';
  const std::string stored = StoredDateOfNumbers(numbers, has_time, is_long);
  return stored.empty() ? u"" : u"'" + std::u16string(stored.begin(), stored.end()) + u"'";
}

// Returns whether a stretch of blanks and comments holds a comment that a server may end elsewhere.
bool HasUnclearComment(std::u16string_view gap) {
  for (size_t start = 0; start < gap.size();) {
    const size_t end = std::max(EndOfComment(gap, start), start + 1);
    const std::u16string_view part = gap.substr(start, end - start);
    if (part.starts_with(u"/*") && part.find(u"/*", 2) != part.npos) return true;
    if (part.starts_with(u"--") && part.find_first_not_of(u"\r\n", part.find(u'\r')) != part.npos)
      return true;
    start = end;
  }
  return false;
}

}  // namespace

SqlText::SqlText(std::u16string_view given) : given_(given), tokens_(Split(given_)) {
  CutInto();
  NumberInputs();
}

std::vector<SqlText::Token> SqlText::Split(std::u16string_view text) {
  std::vector<Token> tokens;
  uint32_t depth = 0;
  size_t start = 0;
  auto add = [&](Kind kind, size_t end) {
    tokens.push_back({kind, depth, start, end});
    start = end;
  };
  while (start < text.size()) {
    char16_t c = text[start];
    if (IsBlank(c)) {
      ++start;
    } else if (size_t end = EndOfComment(text, start); end != start) {
      start = end;
    } else if (c == u'\'') {
      add(Kind::kQuotedText, EndOfQuotes(text, start));
    } else if (c == u'"' || c == u'`') {
      add(Kind::kQuotedName, EndOfQuotes(text, start));
    } else if (size_t end_of_brackets = EndOfBrackets(text, start); end_of_brackets != start) {
      add(Kind::kQuotedName, end_of_brackets);
    } else if (size_t end_of_name = c == u':' ? EndOfName(text, start + 1) : 0; end_of_name > start + 1) {
      add(Kind::kInput, end_of_name);
    } else if (IsEnginesInput(text, start)) {
      add(Kind::kInput, EndOfRun(text, start + 1, IsWordCharacter));
    } else if (platform::iswdigit(c)) {
      add(Kind::kNumber, EndOfRun(text, start, [](char16_t d) { return IsWordCharacter(d) || d == u'.'; }));
    } else if (IsWordCharacter(c)) {
      size_t end_of_word = EndOfRun(text, start, IsWordCharacter);
      bool is_bytes = end_of_word == start + 1 && (c | 0x20) == u'x' && end_of_word < text.size() &&
                      text[end_of_word] == u'\'';  // x'00FF'
      if (is_bytes) {
        add(Kind::kNumber, EndOfQuotes(text, end_of_word));
      } else {
        add(Kind::kWord, end_of_word);
      }
    } else {
      if (c == u')' && depth > 0) --depth;
      add(Kind::kSign, start + 1);
      if (c == u'(') ++depth;
    }
  }
  return tokens;
}

std::u16string_view SqlText::View(size_t token) const {
  const Token& found = tokens_[token];
  return std::u16string_view(given_).substr(found.start, found.end - found.start);
}

// Returns whether a token is that word, in any case, or that sign. It returns false after the last token.
bool SqlText::Is(size_t token, std::u16string_view word) const {
  if (token >= tokens_.size()) return false;
  Kind kind = tokens_[token].kind;
  return (kind == Kind::kWord || kind == Kind::kSign) && platform::EqualNoCase(View(token), word);
}

bool SqlText::IsAnyOf(size_t token, std::initializer_list<std::u16string_view> words) const {
  return std::any_of(words.begin(), words.end(), [&](auto word) { return Is(token, word); });
}

size_t SqlText::FindOuterWord(std::u16string_view word) const {
  for (size_t token = 0; token < tokens_.size(); ++token) {
    if (tokens_[token].depth == 0 && Is(token, word)) return tokens_[token].start;
  }
  return given_.npos;
}

// Returns the word SELECT of a text that is a SELECT, which may begin with WITH clauses; else the number of
// tokens.
size_t SqlText::FindSelect() const {
  if (!Is(0, u"WITH")) return Is(0, u"SELECT") ? 0 : tokens_.size();
  for (size_t i = 1; i < tokens_.size(); ++i) {
    if (tokens_[i].depth > 0) continue;
    if (Is(i, u"SELECT")) return i;
    if (IsAnyOf(i, {u"INSERT", u"REPLACE", u"UPDATE", u"DELETE"})) break;
  }
  return tokens_.size();
}

// Returns the token that begins the clause after the select list or its INTO.
size_t SqlText::FindEndOfList(size_t token) const {
  for (; token < tokens_.size(); ++token) {
    if (tokens_[token].depth > 0) continue;
    if (Is(token, u"FROM") && !Is(token - 1, u"DISTINCT")) break;  // A IS DISTINCT FROM B
    if (Is(token, u"FOR") && Is(token + 1, u"UPDATE")) break;
    if (IsAnyOf(token, {u"WHERE", u"GROUP", u"HAVING", u"ORDER", u"LIMIT", u"UNION", u"EXCEPT", u"INTERSECT",
                        u";"})) {
      break;
    }
  }
  return token;
}

std::vector<std::pair<size_t, size_t>> SqlText::SplitAtCommas(size_t first, size_t end) const {
  std::vector<std::pair<size_t, size_t>> parts;
  if (first >= end) return parts;
  for (size_t i = first; i < end; ++i) {
    if (tokens_[i].depth > 0 || !Is(i, u",")) continue;
    parts.emplace_back(first, i);
    first = i + 1;
  }
  parts.emplace_back(first, end);
  return parts;
}

void SqlText::CutInto() {
  size_t select = FindSelect();
  size_t list_end = FindEndOfList(select + 1);
  size_t into = select + 1;
  while (into < list_end && (tokens_[into].depth > 0 || !Is(into, u"INTO"))) ++into;
  if (into >= list_end) return;

  into_.emplace();
  for (auto [first, end] : SplitAtCommas(into + 1, list_end)) {
    if (first == end) {
      into_->emplace_back();
      continue;
    }
    size_t start = tokens_[first].start;
    if (given_[start] == u':') ++start;
    into_->push_back(given_.substr(start, tokens_[end - 1].end - start));
  }
  Replace(tokens_[into].start, tokens_[list_end - 1].end, u"");
  tokens_.erase(tokens_.begin() + into, tokens_.begin() + list_end);
}

void SqlText::NumberInputs() {
  std::unordered_map<std::u16string, size_t> numbers;
  for (const Token& token : tokens_) {
    if (token.kind != Kind::kInput) continue;
    std::u16string name;
    if (given_[token.start] == u':') name = given_.substr(token.start + 1, token.end - token.start - 1);
    auto [number, is_new] = numbers.try_emplace(platform::UpperCase(name), inputs_.size() + 1);
    if (is_new) inputs_.push_back(std::move(name));
    places_.push_back(static_cast<uint32_t>(number->second));
    std::string digits = std::to_string(number->second);
    std::u16string parameter(1, u'?');
    parameter.append(digits.begin(), digits.end());
    Replace(token.start, token.end, std::move(parameter));
  }
}

uint32_t SqlText::FindInput(std::u16string_view name) const {
  if (!name.empty() && name.front() == u':') name.remove_prefix(1);
  name = InputName(name);
  if (name.empty()) return 0;
  for (size_t i = 0; i < inputs_.size(); ++i) {
    if (platform::EqualNoCase(inputs_[i], name)) return static_cast<uint32_t>(i + 1);
  }
  return 0;
}

std::vector<size_t> SqlText::PlacesOfNamedInputs() const {
  std::vector<size_t> places;
  for (const Token& token : tokens_) {
    if (token.kind == Kind::kInput && given_[token.start] == u':') places.push_back(token.start);
  }
  return places;
}

std::u16string SqlOnOneLine(std::u16string_view text) {
  std::u16string line;
  for (size_t start = 0, end; start < text.size(); start = end) {
    if (text.substr(start, 2) == u"--") {
      end = text.find_first_not_of(u"\r\n", text.find_first_of(u"\r\n", start));
      line += u' ';
      continue;
    }
    const bool is_quote = text[start] == u'\'' || text[start] == u'"';
    end = is_quote ? EndOfQuotes(text, start) : std::max(EndOfComment(text, start), start + 1);
    line += text.substr(start, end - start);
  }
  std::ranges::replace_if(
      line, [](char16_t c) { return c == u'\r' || c == u'\n'; }, u' ');
  return line;
}

// ---- What the text does

SqlText::Purpose SqlText::FindPurpose() const {
  const auto changes_rows = [&](size_t token) {
    return IsAnyOf(token, {u"INSERT", u"UPDATE", u"DELETE", u"MERGE"}) ||
           (Is(token, u"REPLACE") && Is(token + 1, u"INTO"));
  };
  if (changes_rows(0)) return Purpose::kChangeRows;
  if (IsAnyOf(0, {u"BEGIN", u"START"})) return Purpose::kBegin;
  if (IsAnyOf(0, {u"COMMIT", u"END"})) return Purpose::kCommit;
  if (IsAnyOf(0, {u"ROLLBACK", u"ABORT"}))
    return Is(1, u"TO") || Is(2, u"TO") ? Purpose::kRollbackTo : Purpose::kRollback;
  if (Is(0, u"SAVEPOINT")) return Purpose::kSavepoint;
  if (Is(0, u"RELEASE")) return Purpose::kRelease;
  if (!IsAnyOf(0, {u"SELECT", u"WITH", u"VALUES", u"TABLE", u"SHOW", u"("})) return Purpose::kOther;
  // A WITH clause may change rows, and so may the statement after it.
  for (size_t i = 1; i < tokens_.size(); ++i) {
    if (changes_rows(i) && IsAnyOf(i - 1, {u"(", u")"})) return Purpose::kChangeRows;
  }
  return Purpose::kRead;
}

std::u16string SqlText::Savepoint() const {
  const size_t last = tokens_.size() - (Is(tokens_.size() - 1, u";") ? 2 : 1);
  const std::u16string_view name = View(last);
  return tokens_[last].kind == Kind::kQuotedName ? NameWithoutQuotes(name) : std::u16string(name);
}

bool SqlText::IsSchema() const {
  if (!IsAnyOf(0, {u"CREATE", u"ALTER"})) return false;
  const bool makes_table = Is(1, u"TABLE") || (IsAnyOf(1, {u"TEMP", u"TEMPORARY"}) && Is(2, u"TABLE"));
  return !makes_table || FindOuterWord(u"AS") == given_.npos;
}

bool SqlText::HasSecondStatement() const {
  for (size_t i = 0; i + 1 < tokens_.size(); ++i) {
    if (Is(i, u";")) return true;
  }
  return false;
}

bool SqlText::ReadsOneTable() const {
  const size_t from = FindEndOfList(FindSelect() + 1), end = FindEndOfList(from + 1);
  if (!Is(from, u"FROM") || FindOuterWord(u"UNION") != given_.npos) return false;
  for (size_t i = from + 1; i < end; ++i) {
    if (tokens_[i].depth > 0 || IsAnyOf(i, {u",", u"JOIN", u"("})) return false;
  }
  return true;
}

bool SqlText::TakesLimit() const {
  const size_t select = FindSelect();
  for (size_t i = select; i < tokens_.size(); ++i) {
    if (tokens_[i].depth == 0 && IsAnyOf(i, {u"LIMIT", u"OFFSET", u"FETCH", u"FOR"})) return false;
  }
  return select < tokens_.size();
}

bool SqlText::MayAnswerAnew() const {
  for (size_t i = 0; i < tokens_.size(); ++i) {
    if (IsAnyOf(i, {u"CURRENT_DATE", u"CURRENT_TIME", u"CURRENT_TIMESTAMP", u"LOCALTIME", u"LOCALTIMESTAMP",
                    u"SYSDATE", u"CURRVAL"}))
      return true;
  }
  return MayWrite();
}

bool SqlText::MayWrite() const {
  for (size_t i = 0; i < tokens_.size(); ++i) {
    if (IsAnyOf(i, {u"NEXTVAL", u"FOR"})) return true;
    const bool is_name = tokens_[i].kind == Kind::kWord || tokens_[i].kind == Kind::kQuotedName;
    if (!is_name || !Is(i + 1, u"(")) continue;
    const bool is_clause = IsAnyOf(
        i, {u"SELECT", u"DISTINCT", u"FROM", u"JOIN", u"ON", u"USING", u"WHERE", u"AND", u"OR", u"NOT", u"IN",
            u"EXISTS", u"BETWEEN", u"WHEN", u"THEN", u"ELSE", u"AS", u"UNION", u"ALL"});
    const bool is_known = IsAnyOf(i, {u"COUNT",   u"SUM",      u"AVG",       u"MIN",
                                      u"MAX",     u"TOTAL",    u"ABS",       u"ROUND",
                                      u"UPPER",   u"LOWER",    u"TRIM",      u"LTRIM",
                                      u"RTRIM",   u"SUBSTR",   u"SUBSTRING", u"LENGTH",
                                      u"REPLACE", u"COALESCE", u"IFNULL",    u"NULLIF",
                                      u"NVL",     u"CAST",     u"CHAR",      u"VARCHAR",
                                      u"DECIMAL", u"NUMERIC",  u"CURRVAL",   u"PG_GET_SERIAL_SEQUENCE"});
    if (!is_clause && !is_known) return true;
  }
  return false;
}

bool SqlText::HasUnknownQuoting() const {
  const std::u16string_view text = given_;
  size_t end_of_last = 0;
  for (const Token& token : Split(text)) {  // tokens_ lacks those of the INTO list
    const std::u16string_view view = text.substr(token.start, token.end - token.start);
    if (HasUnclearComment(text.substr(end_of_last, token.start - end_of_last))) return true;
    const bool is_no_name = view[0] == u'$' || token.kind == Kind::kNumber;
    if (is_no_name && view.find(u'$', 1) != view.npos) return true;
    if ((view == u"E" || view == u"e") && text.substr(token.end).starts_with(u'\'')) return true;
    end_of_last = token.end;
  }
  return HasUnclearComment(text.substr(end_of_last));
}

// ---- Edits

void SqlText::Replace(size_t start, size_t end, std::u16string text) {
  edits_.erase(edits_.lower_bound(start), edits_.lower_bound(end));
  edits_[start] = {end, std::move(text)};
}

std::u16string SqlText::Sent() const {
  std::u16string sent;
  sent.reserve(given_.size());
  size_t start = 0;
  for (const auto& [place, edit] : edits_) {
    sent.append(given_, start, place - start).append(edit.text);
    start = edit.end;
  }
  return sent.append(given_, start);
}

std::u16string SqlText::ForManySets(uint32_t count) const {
  std::u16string all;
  for (uint32_t set = 0; set < count; ++set) {
    const std::u16string number = platform::Utf16(std::to_string(set));
    SqlText one(given_.substr(0, End()));
    for (auto& [place, edit] : one.edits_) {
      if (edit.text.starts_with(u'?')) edit.text.replace(0, 1, u":Z" + number + u"_");
    }
    const size_t select = one.FindSelect();
    one.InsertBehind(one.Is(select + 1, u"DISTINCT") ? select + 1 : select, u" " + number + u",");
    all.append(set > 0 ? u" UNION ALL " : u"").append(one.Sent());
  }
  return all;
}

size_t SqlText::GivenPlace(size_t sent_place) const {
  size_t given = 0, sent = 0;
  for (const auto& [start, edit] : edits_) {
    size_t edit_place = sent + (start - given);
    if (sent_place < edit_place) break;
    if (sent_place < edit_place + edit.text.size()) return start;
    sent = edit_place + edit.text.size();
    given = edit.end;
  }
  return std::min(given + (sent_place - sent), given_.size());
}

void SqlText::DropForUpdate() {
  size_t select = FindSelect();
  for (size_t i = select + 1; i < tokens_.size(); ++i) {
    if (tokens_[i].depth > 0 || !Is(i, u"FOR") || !Is(i + 1, u"UPDATE")) continue;
    size_t end = i;
    while (end < tokens_.size() && !Is(end, u";")) ++end;
    Replace(tokens_[i].start, tokens_[end - 1].end, u"");
    return;
  }
}

void SqlText::NullForDefault() {
  bool in_values = false;
  for (size_t i = 0; i < tokens_.size(); ++i) {
    if (tokens_[i].depth == 0 && tokens_[i].kind == Kind::kWord) in_values = Is(i, u"VALUES");
    bool is_element = in_values && tokens_[i].depth == 1 && Is(i, u"DEFAULT") &&
                      IsAnyOf(i - 1, {u"(", u","}) && IsAnyOf(i + 1, {u")", u","});
    if (is_element) Replace(tokens_[i].start, tokens_[i].end, u"NULL");
  }
}

void SqlText::CompareKeysWithIs() {
  for (size_t i = 1; i < tokens_.size(); ++i) {
    const size_t parts = Is(i + 2, u".") ? 3 : 1;  // of the column's name
    if (!Is(i, u"(") || !IsAnyOf(i - 1, {u"WHERE", u"AND"}) || !Is(i + parts + 3, u"OR")) continue;
    const std::u16string input(View(i + parts + 2)), indicator = u":$" + input.substr(1);
    size_t next = i + parts + 1;
    const auto comes_next = [&](std::u16string_view word) {
      return next < tokens_.size() && platform::EqualNoCase(View(next++), word);
    };
    const auto come_next = [&](std::initializer_list<std::u16string_view> words) {
      return std::ranges::all_of(words, comes_next);
    };
    bool is_whole = come_next({u"=", input, u"OR", u"(", indicator, u"=", u"0", u"AND"});
    for (size_t part = 1; part <= parts; ++part) is_whole = is_whole && comes_next(View(i + part));
    if (!is_whole || !come_next({u"IS", u"NULL", u")", u")"})) continue;
    for (auto [offset, word] : {std::pair{parts + 1, u" IS "},
                                {parts + 3, u"AND"},
                                {parts + 8, u"OR"},
                                {2 * parts + 10, u"NOT NULL"}})
      Replace(tokens_[i + offset].start, tokens_[i + offset].end, word);
  }
}

void SqlText::StoreQuotedDates(bool are_long) {
  for (size_t i = 0; i < tokens_.size(); ++i) {
    const std::u16string_view quoted = View(i);
    if (tokens_[i].kind != Kind::kQuotedText || quoted.size() < 2 || quoted.back() != u'\'') continue;
    const std::u16string_view text = platform::TrimRight(quoted.substr(1, quoted.size() - 2));
    std::u16string stored = IsPlainDate(text) ? StoredFormOf(text, text.size() > kDayLength, are_long) : u"";
    if (!stored.empty()) Replace(tokens_[i].start, tokens_[i].end, std::move(stored));
  }
}

void SqlText::DropInputNumbers() {
  for (const Token& token : tokens_) {
    if (token.kind == Kind::kInput) Replace(token.start, token.end, u"?");
  }
}

void SqlText::StoreToDateCalls() {
  for (size_t i = 0; i + 5 < tokens_.size(); ++i) {
    if (!Is(i, u"TO_DATE") || !Is(i + 1, u"(")) continue;
    const size_t closing = SkipBrackets(i + 1) - 1;
    const std::u16string_view format = View(closing - 1);
    const bool is_literal = closing == i + 5 && tokens_[i + 2].kind == Kind::kQuotedText;
    const bool has_time = format.starts_with(u"'YYYY/MM/DD HH24");
    if (!has_time && format != u"'YYYY/MM/DD'") continue;
    std::u16string stored = is_literal ? StoredFormOf(View(i + 2), has_time, has_time) : u"";
    if (!stored.empty()) {
      Replace(tokens_[i].start, tokens_[closing].end, std::move(stored));
    } else if (has_time) {
      Replace(tokens_[i].start, tokens_[i].end, u"TO_TIMESTAMP");
    }
  }
}

void SqlText::ByteaForBlob() {
  if (!IsAnyOf(0, {u"CREATE", u"ALTER"})) return;
  for (size_t i = 1; i < tokens_.size(); ++i) {
    const bool follows_name =
        tokens_[i - 1].kind != Kind::kSign &&
        !IsAnyOf(i - 1, {u"TABLE", u"ADD", u"COLUMN", u"ON", u"REFERENCES", u"SELECT", u"FROM"});
    if (!follows_name || !Is(i, u"BLOB")) continue;
    const bool has_size = Is(i + 1, u"(") && Is(i + 3, u")") && tokens_[i + 2].kind == Kind::kNumber;
    Replace(tokens_[i].start, tokens_[has_size ? i + 3 : i].end, u"BYTEA");
  }
}

// Returns the token after the brackets that open there; the same token when none do.
size_t SqlText::SkipBrackets(size_t token) const {
  if (!Is(token, u"(")) return token;
  const uint32_t depth = tokens_[token++].depth;
  while (token < tokens_.size() && tokens_[token].depth > depth) ++token;
  return std::min(token + 1, tokens_.size());
}

// Returns the token after an operand of LIKE: values, names, calls, brackets and CASE expressions, and the
// signs that join them more closely than LIKE does.
size_t SqlText::SkipOperand(size_t token) const {
  const auto is_one_of = [&](std::u16string_view signs, size_t sign) {
    return sign < tokens_.size() && tokens_[sign].kind == Kind::kSign &&
           signs.find(given_[tokens_[sign].start]) != signs.npos;
  };
  while (token < tokens_.size()) {
    while (is_one_of(u"|.+-*/%&>~", token)) ++token;
    size_t open_cases = 0;
    do {
      if (Is(token, u"CASE")) ++open_cases;
      if (Is(token, u"END") && open_cases > 0) --open_cases;
      token = SkipBrackets(Is(token, u"(") ? token : token + 1);
    } while (open_cases > 0 && token < tokens_.size());
    if (!is_one_of(u"|.+-*/%&", token)) break;
  }
  return std::min(token, tokens_.size());
}

// Returns the number of arguments of a call whose brackets open there.
size_t SqlText::CountArguments(size_t bracket) const {
  const size_t end = SkipBrackets(bracket) - 1;
  if (bracket + 1 >= end) return 0;
  size_t count = 1;
  for (size_t i = bracket + 1; i < end; ++i) {
    if (tokens_[i].depth == tokens_[bracket].depth + 1 && Is(i, u",")) ++count;
  }
  return count;
}

void SqlText::InsertBehind(size_t token, std::u16string_view text) {
  const size_t place = tokens_[token].end;
  edits_.try_emplace(place, Edit{place, {}}).first->second.text.insert(0, text);
}

void SqlText::LimitRows(uint32_t most) {
  const size_t last = tokens_.size() - 1;
  InsertBehind(Is(last, u";") ? last - 1 : last, u" LIMIT " + platform::Utf16(std::to_string(most)));
}

void SqlText::EscapeNothingInLike() {
  for (size_t i = 1; i + 1 < tokens_.size(); ++i) {
    if (!IsAnyOf(i, {u"LIKE", u"ILIKE"})) continue;
    // A table that is made like another one, and lists of patterns, take no ESCAPE.
    if (IsAnyOf(i - 1, {u"(", u","}) || IsAnyOf(i + 1, {u"ANY", u"ALL", u"SOME"})) continue;
    const size_t behind = SkipOperand(i + 1);
    if (Is(behind, u"ESCAPE")) continue;
    InsertBehind(behind - 1, u" ESCAPE ''");
  }
}

std::vector<size_t> SqlText::NamesBeforeLike() const {
  std::vector<size_t> names;
  for (size_t i = 1; i < tokens_.size(); ++i) {
    if (!IsAnyOf(i, {u"LIKE", u"ILIKE"})) continue;
    size_t name = i - 1;
    if (name > 0 && Is(name, u"NOT")) --name;
    const bool is_name = tokens_[name].kind == Kind::kWord || tokens_[name].kind == Kind::kQuotedName;
    if (is_name && !Is(name - 1, u"COLLATE")) names.push_back(name);
  }
  return names;
}

void SqlText::CastToText(size_t name) { InsertBehind(name, u"::TEXT"); }

void SqlText::CallOwnFunctions() {
  for (size_t i = 0; i < tokens_.size(); ++i) {
    if (!IsAnyOf(i, {u"UPPER", u"LOWER"}) || !Is(i + 1, u"(")) continue;
    // A table may have such a name:  INSERT INTO LOWER(A)   WITH LOWER(A) AS (...)
    const bool names_table = (i > 0 && Is(i - 1, u"INTO")) ||
                             (Is(SkipBrackets(i + 1), u"AS") && Is(SkipBrackets(i + 1) + 1, u"("));
    if (!names_table && CountArguments(i + 1) == 1)
      Replace(tokens_[i].start, tokens_[i].end, u"ZQ_" + std::u16string(View(i)));
  }
}

void SqlText::AskForLocalTime() {
  for (size_t i = 0; i + 3 < tokens_.size(); ++i) {
    const bool asks = IsAnyOf(i, {u"DATE", u"TIME"}) && platform::EqualNoCase(View(i + 2), u"'now'");
    if (asks && CountArguments(i + 1) == 1) InsertBehind(SkipBrackets(i + 1) - 2, u",'localtime'");
  }
}

void SqlText::MarkNames() {
  for (size_t i = 0; i < tokens_.size(); ++i) {
    const std::u16string_view quoted = View(i);
    if (tokens_[i].kind != Kind::kQuotedName || quoted.size() < 2 || quoted.back() != u'"') continue;
    std::u16string name = u"`";
    for (char16_t c : NameWithoutQuotes(quoted)) name.append(c == u'`' ? 2 : 1, c);
    Replace(tokens_[i].start, tokens_[i].end, name + u'`');
  }
}

// Returns whether the token is the operator, not the function LIKE(pattern, text).
bool SqlText::IsLike(size_t token) const {
  if (!Is(token, u"LIKE")) return false;
  return !Is(token + 1, u"(") || Is(token + 2, u"SELECT") || CountArguments(token + 1) < 2;
}

// A pattern that is a plain text or an input is converted beforehand, since only then the engine uses an
// index. All others are converted by a function in the statement.
void SqlText::GlobForLike() {
  const auto is_alone = [&](size_t token) {
    return token > 0 && IsLike(token - 1) && SkipOperand(token) == token + 1 && !Is(token + 1, u"ESCAPE");
  };
  std::vector<size_t> likes;
  for (size_t i = 0; i < tokens_.size(); ++i) {
    if (IsLike(i)) likes.push_back(i);
  }
  if (likes.empty()) return;
  std::vector<bool> is_used_otherwise(inputs_.size() + 1);
  for (size_t i = 0, place = 0; i < tokens_.size(); ++i) {
    if (tokens_[i].kind == Kind::kInput && !is_alone(i)) is_used_otherwise[places_[place]] = true;
    if (tokens_[i].kind == Kind::kInput) ++place;
  }

  for (size_t like : likes) {
    const size_t pattern = like + 1;
    if (pattern == tokens_.size()) return;
    Replace(tokens_[like].start, tokens_[like].end, u"GLOB");
    const std::u16string_view view = View(pattern);
    const uint32_t input = tokens_[pattern].kind == Kind::kInput ? FindInput(view) : 0;
    if (is_alone(pattern) && tokens_[pattern].kind == Kind::kQuotedText) {
      Replace(tokens_[pattern].start, tokens_[pattern].end,
              platform::Utf16(GlobOfLike(platform::Utf8(view))));
    } else if (input && !is_used_otherwise[input]) {
      patterns_.push_back(input);
    } else {
      edits_[tokens_[like].start].text += u" ZQ_GLOB(";
      size_t last = SkipOperand(pattern) - 1;
      if (Is(last + 1, u"ESCAPE")) {
        Replace(tokens_[last + 1].start, tokens_[last + 1].end, u",");
        last = SkipOperand(last + 2) - 1;
      }
      InsertBehind(last, u")");
    }
  }
}

// ---- The select list

std::vector<SqlText::Column> SqlText::Columns() const {
  size_t first = FindSelect() + 1;
  if (IsAnyOf(first, {u"DISTINCT", u"ALL"})) ++first;
  std::vector<Column> columns;
  for (auto [start, end] : SplitAtCommas(first, FindEndOfList(first)))
    columns.push_back(ColumnOf(start, end));
  return columns;
}

// Returns whether an expression may end there, so that a name after it is an alias.
bool SqlText::EndsOperand(size_t token) const {
  if (tokens_[token].kind == Kind::kSign) return Is(token, u")");
  return !IsAnyOf(token, {u"AND", u"OR", u"NOT", u"IS", u"IN", u"LIKE", u"GLOB", u"MATCH", u"REGEXP",
                          u"BETWEEN", u"ESCAPE", u"COLLATE", u"CASE", u"WHEN", u"THEN", u"ELSE", u"FROM"});
}

SqlText::Column SqlText::ColumnOf(size_t first, size_t end) const {
  if (first == end) return {};
  Column column;
  size_t last = end - 1;
  bool is_name = tokens_[last].kind == Kind::kWord || tokens_[last].kind == Kind::kQuotedName ||
                 tokens_[last].kind == Kind::kQuotedText;
  if (last > first && is_name) {
    bool has_as = Is(last - 1, u"AS");
    bool is_alias =
        has_as || (EndsOperand(last - 1) && !IsAnyOf(last, {u"END", u"NULL", u"ISNULL", u"NOTNULL"}));
    if (is_alias) {
      column.alias =
          tokens_[last].kind == Kind::kWord ? std::u16string(View(last)) : NameWithoutQuotes(View(last));
      last -= has_as && last - 1 > first ? 2 : 1;
    }
  }
  column.all = Is(last, u"*") && (last == first || Is(last - 1, u"."));
  column.expression =
      std::u16string_view(given_).substr(tokens_[first].start, tokens_[last].end - tokens_[first].start);
  return column;
}

std::u16string SqlText::Column::Name() const {
  if (!alias.empty()) return alias;
  std::vector<Token> tokens = Split(expression);
  for (size_t i = 0; i < tokens.size(); ++i) {
    bool is_point = tokens[i].end == tokens[i].start + 1 && expression[tokens[i].start] == u'.';
    bool fits = i % 2 == 1 ? is_point : tokens[i].kind == Kind::kWord || tokens[i].kind == Kind::kQuotedName;
    if (!fits) return std::u16string(expression);
  }
  if (tokens.size() % 2 == 0) return std::u16string(expression);
  std::u16string_view name = expression.substr(tokens.back().start);
  return tokens.back().kind == Kind::kWord ? std::u16string(name) : NameWithoutQuotes(name);
}

bool SqlText::Column::IsNumber() const {
  SqlText sql(expression);
  bool calculates =
      sql.Is(1, u"(") && sql.IsAnyOf(0, {u"COUNT", u"SUM", u"AVG", u"TOTAL", u"LENGTH", u"ROUND", u"ABS"});
  for (size_t i = 0; i < sql.tokens_.size(); ++i) {
    if (sql.tokens_[i].depth > 0) continue;
    if (sql.Is(i, u"|")) return false;
    calculates |= sql.IsAnyOf(i, {u"+", u"-", u"*", u"/", u"%"});
  }
  return calculates;
}

std::string GlobOfLike(std::string_view pattern, std::string_view escape) {
  std::string glob;
  for (size_t i = 0; i < pattern.size(); ++i) {
    const bool is_escaped = !escape.empty() && pattern.substr(i).starts_with(escape);
    if (is_escaped) i += escape.size();
    if (i == pattern.size()) return "[";  // an escape without a character matches nothing
    const char c = pattern[i];
    if (!is_escaped && (c == '%' || c == '_')) {
      glob += c == '%' ? '*' : '?';
    } else if (c == '*' || c == '?' || c == '[') {
      glob.append("[").append(1, c).append("]");
    } else {
      glob += c;
    }
  }
  return glob;
}

std::u16string_view InputName(std::u16string_view text) { return text.substr(0, EndOfName(text, 0)); }

}  // namespace siblings

// ---- Questions about a text

namespace {

// Asks the data connection for the columns, since only the database knows those that a "*" stands for.
siblings::DbCursor OpenToDescribe(const char16_t* text) {
  siblings::DbCursor cursor;
  cursor.Open(DbDataConnH(), text, kReportNever, kDbDescribeOnly);
  return cursor;
}

bool HoldsAll(const std::vector<siblings::SqlText::Column>& columns) {
  return std::any_of(columns.begin(), columns.end(), [](const auto& column) { return column.all; });
}

}  // namespace

uint32_t DbSelCountU(const char16_t* text) {
  if (!text) return 0;
  siblings::SqlText sql(text);
  auto columns = sql.Columns();
  if (!HoldsAll(columns)) return static_cast<uint32_t>(columns.size());
  siblings::DbCursor cursor = OpenToDescribe(text);
  char16_t name[2];
  uint32_t count = 0, size, type;
  while (cursor && DbDescribeF(cursor, count + 1, name, 1, &size, &type) == kSuccess) ++count;
  return count;
}

void DbSelNameF(const char16_t* text, uint32_t column, char16_t* buffer, uint32_t width) {
  buffer[0] = 0;
  if (!text || column == 0) return;
  siblings::SqlText sql(text);
  auto columns = sql.Columns();
  if (HoldsAll(columns)) {
    siblings::DbCursor cursor = OpenToDescribe(text);
    uint32_t size, type;
    if (cursor) DbDescribeF(cursor, column, buffer, width, &size, &type);
    return;
  }
  if (column > columns.size()) return;
  platform::CopyCut(buffer, size_t{width} + 1, columns[column - 1].Name());
}

bool DbIsOwnNameB(const char16_t*) { return false; }
