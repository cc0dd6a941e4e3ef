/*
 * Turns a number as a user typed it, with currency, sign and digit groups, into plain digits with
 * "." as the point. ReadNumberAsWritten takes the marks off the ends, splits the rest at the first
 * decimal sign, and joins the groups before it; it returns an empty string when the text doesn't
 * fit. IsPlainNumber only tests a text. Nothing is kept between calls.
 */
#include "fields/masks/typed_number.h"

namespace {

using Text = std::u16string_view;

bool IsSpace(char16_t c) { return c == kBlank || c == u'\u00A0' || c == u'\u2009' || c == u'\u202F'; }

Text Trimmed(Text text) {
  while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
  return text;
}

// An empty mark counts as not found. Every text starts with it, so an empty currency would
// otherwise pass for the symbol, and "%" would never be tried.
bool TakeFromEnds(Text& text, Text mark) {
  if (mark.empty()) return false;
  if (text.starts_with(mark)) {
    text.remove_prefix(mark.size());
  } else if (text.ends_with(mark)) {
    text.remove_suffix(mark.size());
  } else {
    return false;
  }
  return true;
}

// Takes a sign and a currency or "%" off the ends, each once and in any order. Returns whether the number is
// negative.
bool TakeMarks(Text& text, const NumberLocale& locale) {
  bool has_symbol = false, has_sign = false, is_negative = false;
  // Each find leads to another pass, which trims again: "(5 %)" loses its parentheses, then "%",
  // then the blank.
  for (bool finds_more = true; finds_more;) {
    text = Trimmed(text);
    finds_more = false;
    if (!has_symbol)
      finds_more = has_symbol = TakeFromEnds(text, Trimmed(locale.currency)) || TakeFromEnds(text, u"%");
    if (has_sign || finds_more) continue;
    if (text.size() > 1 && text.front() == u'(' && text.back() == u')') {
      text = text.substr(1, text.size() - 2);
      finds_more = has_sign = is_negative = true;
    } else if (TakeFromEnds(text, u"-") || TakeFromEnds(text, u"\u2212")) {
      finds_more = has_sign = is_negative = true;
    } else {
      finds_more = has_sign = TakeFromEnds(text, u"+");
    }
  }
  return is_negative;
}

size_t LeadingDigits(Text text) { return std::ranges::find_if_not(text, platform::iswdigit) - text.begin(); }

}  // namespace

// Where the thousands separator is a blank or 0, both "." and "," count as decimal signs.
bool IsDecimalSign(char16_t c, const NumberLocale& locale) {
  return c == locale.decimal_separator || ((c == u'.' || c == u',') && c != locale.thousands_separator);
}

bool IsThousandsSign(char16_t c, const NumberLocale& locale) {
  return IsSpace(c) || (c != 0 && c == locale.thousands_separator);
}

// "12." and ".5" pass, but a lone sign or a blank at the end doesn't.
bool IsPlainNumber(Text text, char16_t decimal_sign) {
  text = TrimLeft(text);
  if (text.starts_with(u'-') || text.starts_with(u'+')) text.remove_prefix(1);
  size_t digits = 0, signs = 0;
  for (char16_t c : text) {
    digits += platform::iswdigit(c) ? 1 : 0;
    signs += c == decimal_sign;
  }
  return digits > 0 && signs <= 1 && digits + signs == text.size();
}

std::u16string ReadNumberAsWritten(Text text, const NumberLocale& locale) {
  const bool is_negative = TakeMarks(text, locale);
  const size_t point =
      std::ranges::find_if(text, [&](char16_t c) { return IsDecimalSign(c, locale); }) - text.begin();
  // Without a decimal sign, point is the text's size, and substr would throw for a start beyond
  // that.
  Text integer = text.substr(0, point), decimals = text.substr(std::min(point + 1, text.size()));
  const bool has_point = point < text.size(), has_decimals = !decimals.empty();
  if (LeadingDigits(decimals) != decimals.size()) return {};

  std::u16string number(is_negative ? u"-" : u"");
  const size_t start = number.size();
  while (!integer.empty()) {
    const size_t digits = LeadingDigits(integer);
    const bool is_group = number.size() > start;
    // The first group may have any length. Later ones need three digits unless decimals follow: "1
    // 23" is refused.
    if (digits == 0 || (is_group && digits != 3 && !has_decimals)) return {};
    number += integer.substr(0, digits);
    integer.remove_prefix(digits);
    if (integer.empty()) break;
    if (integer.size() == 1 || !IsThousandsSign(integer[0], locale)) return {};
    integer.remove_prefix(1);
  }
  if (number.size() == start && !has_decimals) return {};
  if (number.size() == start) number += u'0';
  if (has_decimals) decimals = decimals.substr(0, decimals.find_last_not_of(u'0') + 1);
  // "5.00" becomes "5", but "5." keeps its point.
  if (has_point && (!has_decimals || !decimals.empty())) (number += u'.') += decimals;
  return number;
}
