// Functions and the collation that the SQLite driver adds.
//
// Those that the engine has under other meanings have names of their own: what a schema says must mean the
// same to every program that opens the file.
#include "siblings/database/sqlite_functions.h"

#include <algorithm>
#include <array>
#include <new>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/database/sql_text.h"
#include "siblings/database/values.h"

namespace siblings {
namespace {

using Function = void (*)(sqlite3_context* context, int count, sqlite3_value** values);

std::string_view TextOf(sqlite3_value* value) {
  auto text = reinterpret_cast<const char*>(sqlite3_value_text(value));
  return text ? std::string_view(text, static_cast<size_t>(sqlite3_value_bytes(value))) : std::string_view();
}

bool IsNull(sqlite3_value* value) { return sqlite3_value_type(value) == SQLITE_NULL; }

void Answer(sqlite3_context* context, std::string_view text) {
  sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// ---- Texts

// ZQ_LOCATE(text, part): the place of the part, counted from 1; 0 when it isn't there. An empty part stands
// at the beginning of every text, also of NULL.
void Locate(sqlite3_context* context, int, sqlite3_value** values) {
  std::string_view text = TextOf(values[0]), part = TextOf(values[1]);
  size_t place = part.empty() ? 0 : text.find(part);
  sqlite3_result_int64(context, place == text.npos ? 0 : int64_t(Utf16Length(text.substr(0, place)) + 1));
}

void FirstNotNull(sqlite3_context* context, int, sqlite3_value** values) {
  sqlite3_result_value(context, values[IsNull(values[0]) ? 1 : 0]);
}

// ZQ_GLOB(pattern [, escape]): the pattern of GLOB that matches what the pattern of LIKE does.
void Glob(sqlite3_context* context, int count, sqlite3_value** values) {
  if (IsNull(values[0]) || IsNull(values[count - 1])) return;
  const std::string_view escape = count > 1 ? TextOf(values[1]) : "";
  if (count > 1 && platform::Utf8CharacterSize(escape) != escape.size())
    return sqlite3_result_error(context, "ESCAPE expression must be a single character", -1);
  Answer(context, GlobOfLike(TextOf(values[0]), escape));
}

template <char16_t (*convert)(char16_t)>
void ConvertCase(sqlite3_context* context, int, sqlite3_value** values) {
  if (IsNull(values[0])) return;
  std::u16string text = platform::Utf16(TextOf(values[0]));
  std::ranges::transform(text, text.begin(), convert);
  Answer(context, platform::Utf8(text));
}

// ---- Dates

void AnswerDate(sqlite3_context* context, const std::string& stored) {
  if (stored.empty()) return sqlite3_result_error(context, "not a date or time", -1);
  Answer(context, stored);
}

// TO_DATE(text, format). Whatever separators the format shows, the text may have those of the user's locale.
void ToDate(sqlite3_context* context, int, sqlite3_value** values) {
  if (IsNull(values[0])) return;
  constexpr std::array<std::string_view, 4> kFormats{"YYYY/MM/DD", "YYYY/MM/DD HH24", "YYYY/MM/DD HH24:MI",
                                                     "YYYY/MM/DD HH24:MI:SS"};
  const auto format = std::ranges::find(kFormats, TextOf(values[1]));
  if (format == kFormats.end()) return sqlite3_result_error(context, "TO_DATE: unknown format", -1);
  const bool is_long = sqlite3_user_data(context);
  AnswerDate(context, StoredDateOfNumbers(TextOf(values[0]), format != kFormats.begin(), is_long));
}

// TIMESTAMP(text): the stored form of a "Y-M-D-H.M.S", of a stored date, or of "now".
void Timestamp(sqlite3_context* context, int, sqlite3_value** values) {
  if (IsNull(values[0])) return;
  std::string text(TextOf(values[0]));
  if (text == "now") {
    const platform::SystemTime now = platform::GetLocalTime();
    text.clear();
    for (uint16_t part : {now.year, now.month, now.day, now.hour, now.minute, now.second})
      text.append(std::to_string(part)).append(" ");
  }
  AnswerDate(context, StoredDateOfNumbers(text, true, true));
}

// ---- Collation of decimal texts

// Returns a decimal text without what doesn't count: blanks around it, zeros in front, the sign of 0. The
// engine stores a small real number as "5.0e-05"; its digits are written out into `storage`.
Decimal DecimalOf(std::string_view text, RealText& storage) {
  if (text.find('e') != text.npos) text = WithoutExponent(text, storage);
  text = WithoutBlanksBehind(text);
  Decimal decimal(text.substr(std::min(text.find_first_not_of(' '), text.size())));
  decimal.whole.remove_prefix(std::min(decimal.whole.find_first_not_of('0'), decimal.whole.size()));
  if (decimal.SignificantDigits() == 0) decimal.negative = false;
  return decimal;
}

int CompareSize(const Decimal& a, const Decimal& b) {
  if (a.whole.size() != b.whole.size()) return a.whole.size() < b.whole.size() ? -1 : 1;
  int order = a.whole.compare(b.whole);
  return order != 0 ? order : a.fraction.compare(b.fraction);
}

// Compares numbers by value. Texts that are no numbers come after all numbers, byte by byte.
int CompareDecimals(void*, int size_a, const void* a, int size_b, const void* b) {
  std::string_view text_a(static_cast<const char*>(a), static_cast<size_t>(size_a));
  std::string_view text_b(static_cast<const char*>(b), static_cast<size_t>(size_b));
  RealText storage_a, storage_b;  // so no memory is needed: a collation can't tell of a failure
  Decimal left = DecimalOf(text_a, storage_a), right = DecimalOf(text_b, storage_b);
  if (left.valid != right.valid) return left.valid ? -1 : 1;
  if (!left.valid) return text_a.compare(text_b);
  if (left.negative != right.negative) return left.negative ? -1 : 1;
  return left.negative ? CompareSize(right, left) : CompareSize(left, right);
}

// Runs a function so that no exception passes through the engine.
template <Function function>
void Guarded(sqlite3_context* context, int count, sqlite3_value** values) {
  try {
    function(context, count, values);
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  }
}

struct NamedFunction {
  const char* name;
  int arguments;
  Function function;
};
constexpr NamedFunction kFunctions[] = {
    {"ZQ_LOCATE", 2, Guarded<Locate>},
    {"NVL", 2, Guarded<FirstNotNull>},
    {"TO_DATE", 2, Guarded<ToDate>},
    {"TIMESTAMP", 1, Guarded<Timestamp>},
    {"ZQ_UPPER", 1, Guarded<ConvertCase<platform::towupper>>},
    {"ZQ_LOWER", 1, Guarded<ConvertCase<platform::towlower>>},
    {"ZQ_GLOB", 1, Guarded<Glob>},
    {"ZQ_GLOB", 2, Guarded<Glob>},
};

}  // namespace

int RegisterSqliteFunctions(sqlite3* database, bool has_long_days) {
  // "now" moves between two runs of a statement, not within one: calls with constants are computed once.
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  for (const NamedFunction& known : kFunctions) {
    int result = sqlite3_create_function_v2(database, known.name, known.arguments, kFlags,
                                            has_long_days ? database : nullptr, known.function, nullptr,
                                            nullptr, nullptr);
    if (result != SQLITE_OK) return result;
  }
  return sqlite3_create_collation_v2(database, "ZQDEC", SQLITE_UTF8, nullptr, CompareDecimals, nullptr);
}

}  // namespace siblings
