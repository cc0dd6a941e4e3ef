/*
 * Turns a loosely typed date or time into strings of digits, one for each part, and joins these
 * into one text with full digits and the locale's separators. CompleteMoment builds on
 * ReadWrittenMoment, which has TakeDate and then TakeTime consume the front of one shared view;
 * anything left unread refuses the whole text. A helper that fails may already have consumed text
 * and filled parts, so its caller must drop both.
 */
#include "foundation/written_moments.h"

#include "foundation/text/fixed_text.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"

namespace {

using Text = std::u16string_view;

// The search gives npos when all that is left are digits, or nothing; the minimum turns that into
// the length.
size_t CountDigits(Text text) { return std::min(text.find_first_not_of(u"0123456789"), text.size()); }

std::u16string TakeDigits(Text& text, size_t most = Text::npos) {
  const size_t count = std::min(CountDigits(text), most);
  const std::u16string digits(text.substr(0, count));
  text.remove_prefix(count);
  return digits;
}

bool TakeSeparator(Text& text, Text usual, char16_t of_locale) {
  if (text.empty() || (usual.find(text[0]) == usual.npos && text[0] != of_locale)) return false;
  text = TrimLeft(text.substr(1));
  return true;
}

std::array<MomentPart, 3> PartsInOrder(uint32_t order) {
  if (order == kYearMonthDay) return {kYearPart, kMonthPart, kDayPart};
  if (order == kDayMonthYear) return {kDayPart, kMonthPart, kYearPart};
  return {kMonthPart, kDayPart, kYearPart};
}

bool PadToTwo(std::u16string& digits) {
  if (digits.size() == 1) digits.insert(0, 1, u'0');
  return digits.size() == 2;
}

bool TakeDate(Text& text, uint32_t order, WrittenMoment& moment) {
  if (order == kDayNameYear) return false;
  const size_t digits = CountDigits(text);
  // Four leading digits are a year whatever order the caller asks for. So 1205 alone is no date:
  // it lacks the separator after its year.
  if (digits == 4) order = kYearMonthDay;
  const bool has_no_separators = digits == 6 || digits == 8;
  for (const MomentPart part : PartsInOrder(order)) {
    const bool is_first = part == PartsInOrder(order).front();
    if (!is_first && !has_no_separators && !TakeSeparator(text, u"/-.", DateSeparator())) return false;
    // Without separators, month and day take two digits each and the year the rest: 6 - 4 = 2 in
    // 051224, 8 - 4 = 4 in 05122024. With them, a part takes its whole run of digits, and the
    // checks at the end refuse a wrong length.
    moment[part] = TakeDigits(text, !has_no_separators ? text.size() : part == kYearPart ? digits - 4 : 2);
  }
  moment[kYearPart] = WholeYear(moment[kYearPart]);
  return moment[kYearPart].size() == 4 && PadToTwo(moment[kMonthPart]) && PadToTwo(moment[kDayPart]);
}

// Reads a time. Its minutes and seconds need two digits: a lone one could be the first or the second of them.
bool TakeTime(Text& text, WrittenMoment& moment) {
  const size_t digits = CountDigits(text);
  const bool has_no_separators = digits == 4 || digits == 6;
  moment[kHourPart] = TakeDigits(text, has_no_separators ? 2 : digits);
  if (!PadToTwo(moment[kHourPart])) return false;
  for (const MomentPart part : {kMinutePart, kSecondPart}) {
    // A time may end after its hour or minutes, and the parts not reached stay empty.
    if (text.empty()) return true;
    if (!has_no_separators && !TakeSeparator(text, u":.", TimeSeparator())) return false;
    moment[part] = TakeDigits(text, has_no_separators ? 2 : text.size());
    if (moment[part].size() != 2) return false;
  }
  return true;
}

}  // namespace

char16_t DateSeparator() { return static_cast<char16_t>(EnvGetConfigInfoI(0)); }
char16_t TimeSeparator() { return static_cast<char16_t>(EnvGetConfigInfoI(1)); }

std::u16string WholeYear(Text digits) {
  if (digits.size() != 2) return std::u16string(digits);
  // Both texts have two digits, so they compare as numbers do: 80 gives 1980, 79 gives 2079.
  return (digits >= u"80" ? u"19" : u"20") + std::u16string(digits);
}

std::optional<WrittenMoment> ReadWrittenMoment(Text text, uint32_t order, bool has_date, bool has_time) {
  text = TrimLeft(TrimRight(text));
  WrittenMoment moment;
  if (has_date && !TakeDate(text, order, moment)) return {};
  if (has_date && has_time && text.starts_with(kBlank)) text = TrimLeft(text);
  // The time may be missing even where it is allowed; its parts are then empty.
  if (has_time && !text.empty() && !TakeTime(text, moment)) return {};
  return text.empty() ? std::optional(moment) : std::nullopt;
}

std::u16string CompleteMoment(Text text, uint32_t order, bool has_date, bool has_time) {
  const std::optional<WrittenMoment> moment = ReadWrittenMoment(text, order, has_date, has_time);
  if (!moment) return {};
  std::u16string whole;
  const auto add = [&](MomentPart part, char16_t separator) {
    if ((*moment)[part].empty()) return;
    if (!whole.empty() && !whole.ends_with(kBlank)) whole += separator;
    whole += (*moment)[part];
  };
  // The caller's order holds even for a text that began with its year, since TakeDate changes only
  // its own copy: 2024-12-05 in the order day, month, year is written with 05 first.
  for (const MomentPart part : PartsInOrder(order)) add(part, DateSeparator());
  if (!whole.empty() && !(*moment)[kHourPart].empty()) whole += kBlank;
  for (const MomentPart part : {kHourPart, kMinutePart, kSecondPart}) add(part, TimeSeparator());
  return whole;
}
