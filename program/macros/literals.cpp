// Values as literals of SQL. Here typed texts become part of a statement, and validation cannot be relied on:
// a text is quoted, and anything else must hold only the characters of its kind.
#include "program/macros/literals.h"

#include "environment/settings.h"
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "program/macros/search.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/macro.h"

namespace {

using Literal = std::optional<std::u16string>;
using Text = std::u16string_view;

// The second operand names the place in this module that a report carries: kTooLong for a literal
// that does not fit, kNoField for a missing buffer or a bad field.
constexpr uint32_t kTooLong = Place(Module::MACSIMPL, 20), kNoField = Place(Module::MACSIMPL, 21);
// TO_DATE('2024/01/31','YYYY/MM/DD') has 34 characters, quotes inside included and terminator not.
// With a time of day the value and the format grow to 19 and 21 characters, which makes 54.
constexpr uint32_t kLongestDate = 34, kLongestTime = 55;
// Lengths of "2024/01/31", "2024/01/31 12:30" and "2024/01/31 12:30:45"; MomentInDialect tells by
// them how much of a time is there.
constexpr size_t kDateLength = 10, kUpToMinutes = 16, kUpToSeconds = 19;

// How a kind of database takes dates:  DATE('2024-01-31')   '2024/01/31'   TO_DATE('2024/01/31','YYYY/MM/DD')
enum class Dialect { kFunctions, kQuoted, kToDate };

// Asks the data connection anew on each call. A kind not listed here falls to TO_DATE.
Dialect DialectOfData() {
  const int32_t kind = DbConnKindI(DbDataConnH());
  if (kind == 1001) return Dialect::kFunctions;
  return kind == 1007 || kind == 1014 ? Dialect::kQuoted : Dialect::kToDate;
}

// Puts the value between quotes as it is, without doubling any inside, so callers must pass only
// text that they rebuilt or checked.
std::u16string InDialect(Dialect dialect, Text function, const std::u16string& value, Text format) {
  const std::u16string quoted = u"'" + value + u"'";
  if (dialect == Dialect::kQuoted) return quoted;
  if (dialect == Dialect::kFunctions) return std::u16string(function) + u"(" + quoted + u")";
  return u"TO_DATE(" + quoted + u",'" + std::u16string(format) + u"')";
}

// Overwrites characters and never inserts, so lengths stay the same. Positions past the end are
// skipped, which lets a moment without seconds pass through.
void PutSeparator(std::u16string& text, char16_t separator, std::initializer_list<size_t> positions) {
  for (size_t position : positions) {
    if (position < text.size()) text[position] = separator;
  }
}

// The format gives slashes, as in 2024/01/31; the DATE function gets 2024-01-31, hence positions 4
// and 7.
std::u16string YearFirst(int32_t day, Dialect dialect) {
  char16_t buffer[kDateLength + 1];
  DatCnvDaysToDateStrV(day, kYearMonthDay, buffer, kDateLength + 1);
  std::u16string date = buffer;
  if (dialect == Dialect::kFunctions) PutSeparator(date, u'-', {4, 7});
  return date;
}

// The typed date goes through a day number and comes back in a fixed form, so none of its own
// characters reach the statement. A nonzero result of the check means no date, and then there is
// no literal.
Literal YearFirst(Text screen_date, Dialect dialect) {
  const std::u16string given(screen_date);
  if (DatValidDateStrF(given.c_str(), EnvGetDefDateFormatU())) return {};
  return YearFirst(DatCnvDateStrToDaysL(given.c_str(), EnvGetDefDateFormatU()), dialect);
}

std::u16string DateInDialect(Dialect dialect, const std::u16string& date) {
  return InDialect(dialect, u"DATE", date, u"YYYY/MM/DD");
}

Literal DateLiteral(const _FldS& field) {
  const Dialect dialect = DialectOfData();
  const Literal date = YearFirst(field.Value().Text(), dialect);
  return date ? DateInDialect(dialect, *date) : Literal();
}

// Here too the text is rebuilt, from a count of seconds. 12:30:45 becomes TIME('12.30.45') or, for
// the other dialects, a moment on a fixed day.
Literal TimeLiteral(const _FldS& field) {
  const Dialect dialect = DialectOfData();
  char16_t buffer[9];
  DatCnvSecToTimeStrV(DatCnvTimeStrToSecL(std::u16string(field.Value().Text()).c_str()), buffer, 8);
  std::u16string time = buffer;
  PutSeparator(time, dialect == Dialect::kFunctions ? u'.' : u':', {2, 5});
  // The format below begins with a date, so the value needs one. It goes in after the separators,
  // whose positions count from the start of the time.
  if (dialect != Dialect::kFunctions) time.insert(0, u"1980/01/01 ");
  return InDialect(dialect, u"TIME", time, u"YYYY/MM/DD HH24:MI:SS");
}

// The user's own separator is accepted, except an apostrophe: that would end the quoted literal
// early.
bool MayStandInTime(char16_t c) {
  return platform::iswdigit(c) || Text(u" :.").find(c) != Text::npos ||
         (c == CurrentSettings().time_separator && c != u'\'');
}

// Expects the date in the dialect's form already. For TIMESTAMP, "2024-01-31 12:30:45" becomes
// "2024-01-31-12.30.45".
std::u16string MomentInDialect(Dialect dialect, std::u16string moment) {
  if (dialect == Dialect::kFunctions) {
    PutSeparator(moment, u'-', {10});
    PutSeparator(moment, u'.', {13, 16});
  }
  // The format must cover as much as the value has: 16 characters take HH24:MI, 19 or more take
  // the seconds too. Only TO_DATE uses it.
  const Text format = moment.size() >= kUpToSeconds   ? u"YYYY/MM/DD HH24:MI:SS"
                      : moment.size() >= kUpToMinutes ? u"YYYY/MM/DD HH24:MI"
                                                      : u"YYYY/MM/DD HH24";
  return InDialect(dialect, u"TIMESTAMP", moment, format);
}

Literal TimestampLiteral(const _FldS& field) {
  const Dialect dialect = DialectOfData();
  // The value may fill its whole buffer, so the search for the terminator stops at value_size.
  const Text screen(field.value, platform::wcsnlen(field.value, field.value_size));
  // The date ends at the first blank, after ten characters or with the text, whichever comes
  // first.
  const size_t end_of_date = std::min({screen.find(kBlank), kDateLength, screen.size()});
  const Text time = screen.substr(end_of_date);
  Literal moment = YearFirst(screen.substr(0, end_of_date), dialect);
  // Unlike the date, the time is copied as typed, so a single character outside the permitted ones
  // refuses the whole value.
  if (!moment || !std::ranges::all_of(time, MayStandInTime)) return {};
  moment->append(time.substr(0, screen.size() - std::min(screen.size(), kDateLength)));
  return MomentInDialect(dialect, *moment);
}

// After one optional sign, digits and points together must make up the whole length. "-12.5"
// passes with 3 + 1 = 4; "1-1", "1e5" and "." fail.
bool IsNumber(Text text) {
  if (text.starts_with(u'-') || text.starts_with(u'+')) text.remove_prefix(1);
  const auto digits = std::ranges::count_if(text, platform::iswdigit);
  const auto points = std::ranges::count(text, u'.');
  return digits > 0 && points <= 1 && digits + points == std::ssize(text);
}

// Doubles each apostrophe, so that O'Neil becomes 'O''Neil' and the text cannot end its own
// literal.
std::u16string Quoted(Text text) {
  std::u16string quoted = u"'";
  for (char16_t c : text) quoted.append(c == u'\'' ? 2 : 1, c);
  return quoted + u"'";
}

void Write(Literal (*build)(const _FldS&), _FldS* field, char16_t* buffer, uint32_t size) {
  if (!buffer || size == 0) return ReportMissing(kNoField);
  // Emptied before the field is checked, so a caller finds an empty text after a bad field, a
  // refused value or a literal that is too long.
  buffer[0] = 0;
  if (!IsField(field) || field->type == kFldRaw) return ReportAndBreak(kBadHandle, kNoField);
  const std::u16string literal = build(*field).value_or(u"");
  // The size counts the terminator: a literal of 34 characters needs 35. A longer one is reported
  // rather than cut, since half a literal would break the statement.
  if (literal.size() >= size) return ReportAndBreak(kBufferTooShort, kTooLong);
  CopyCut(buffer, size, literal);
}

}  // namespace

uint32_t macros::LiteralSize(const _FldS& field) {
  if (field.type == kFldDate) return kLongestDate;
  return field.type == kFldTime || field.type == kFldDateTime ? kLongestTime : field.db_size;
}

Literal macros::LiteralOf(const _FldS& field) {
  // This test precedes those by type, so whatever counts as a day is compared as a date, without a
  // time.
  if (search::IsDay(field)) return DateLiteral(field);
  if (field.type == kFldTime) return TimeLiteral(field);
  if (field.type == kFldDateTime) return TimestampLiteral(field);
  if (field.DbValue().content != Content::kText) return {};
  const Text value = field.DbValue().Text();
  // A server compares its booleans with no number, but every column with a quoted one.
  const bool is_yes_of_server = field.type == kFldLogical && DialectOfData() == Dialect::kToDate;
  if (!field.Type().Is(kKindDbNumber) || is_yes_of_server) return Quoted(value);
  // Numbers go in without quotes, so anything else is refused. Leading blanks are passed over only
  // for the check and stay in the literal.
  return IsNumber(TrimLeft(value)) ? Literal(value) : std::nullopt;
}

std::u16string macros::LiteralOfEnd(const _FldS& field) {
  const std::optional<_DatePacketS> end = search::EndOfSpan(field);
  if (!end) return {};
  const Dialect dialect = DialectOfData();
  const std::u16string date = YearFirst(DatCnvYMDToDaysL(end->year, end->month, end->day), dialect);
  if (search::IsDay(field)) return DateInDialect(dialect, date);
  char16_t time[9];
  // Seconds since midnight: 12:30:45 gives 43200 + 1800 + 45 = 45045.
  DatCnvSecToTimeStrV(end->hour * 3600 + end->minute * 60 + end->second, time, 8);
  return MomentInDialect(dialect, date + u' ' + time);
}

void MacroBuildDateLitV(_FldS* field, char16_t* literal, uint32_t size) {
  Write(DateLiteral, field, literal, size);
}

void MacroBuildTimeLitV(_FldS* field, char16_t* literal, uint32_t size) {
  Write(TimeLiteral, field, literal, size);
}

void MacroBuildTimestampLitV(_FldS* field, char16_t* literal, uint32_t size) {
  Write(TimestampLiteral, field, literal, size);
}
