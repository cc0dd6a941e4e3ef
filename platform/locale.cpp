/*
 * Answers questions about regional formats, such as the currency sign or the order of a date, from
 * four sources: a set of values that can be replaced at run time, the user's desktop settings, a
 * built-in table, and the C library for a country that the table lacks. HostLocale turns the
 * host's locale name into an identifier, which each thread then keeps in thread_locale.
 * GetLocaleInfoW passes an identifier to FindItem, which picks the source, and copies the text
 * out. The C library's items and the replaceable values are each made at first use and never
 * destroyed.
 */
#include "platform/locale.h"

#include <langinfo.h>
#include <locale.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <string>

#include "platform/code_page.h"
#include "platform/desktop/settings.h"
#include "platform/test_hooks.h"

namespace platform {
namespace {

// The items stand in the order of the LocaleItem values, which index them directly. The host name
// has exactly five characters, language and country, because HostLocale compares prefixes of five
// and two.
struct LocaleRow {
  uint32_t identifier;
  std::string_view host_name;
  std::u16string_view items[kLocaleItems];
};

// The first row of a language serves its other countries.
constexpr LocaleRow kLocales[] = {
    {0x0409, "en_US", {u"$", u"0", u"/", u":", u".", u","}},
    {0x0809, "en_GB", {u"£", u"1", u"/", u":", u".", u","}},
    {0x0C09, "en_AU", {u"$", u"1", u"/", u":", u".", u","}},
    {0x1009, "en_CA", {u"$", u"2", u"-", u":", u".", u","}},
    {0x1409, "en_NZ", {u"$", u"1", u"/", u":", u".", u","}},
    {0x1809, "en_IE", {u"€", u"1", u"/", u":", u".", u","}},
    {0x1C09, "en_ZA", {u"R", u"2", u"/", u":", u",", u"\u00A0"}},
    {0x3C09, "en_HK", {u"$", u"1", u"/", u":", u".", u","}},
    {0x4009, "en_IN", {u"₹", u"1", u"-", u":", u".", u","}},
    {0x4809, "en_SG", {u"$", u"1", u"/", u":", u".", u","}},
    {0x040C, "fr_FR", {u"€", u"1", u"/", u":", u",", u"\u00A0"}},
    {0x0C0C, "fr_CA", {u"$", u"2", u"-", u":", u",", u"\u00A0"}},
    {0x100C, "fr_CH", {u"CHF", u"1", u".", u":", u".", u"\u00A0"}},
    {0x0C0A, "es_ES", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x080A, "es_MX", {u"$", u"1", u"/", u":", u".", u","}},
    {0x240A, "es_CO", {u"$", u"1", u"/", u":", u",", u"."}},
    {0x280A, "es_PE", {u"S/", u"1", u"/", u":", u".", u","}},
    {0x2C0A, "es_AR", {u"$", u"1", u"/", u":", u",", u"."}},
    {0x340A, "es_CL", {u"$", u"1", u"-", u":", u",", u"."}},
    {0x540A, "es_US", {u"$", u"0", u"/", u":", u".", u","}},
    {0x0407, "de_DE", {u"€", u"1", u".", u":", u",", u"."}},
    {0x0807, "de_CH", {u"CHF", u"1", u".", u":", u".", u"’"}},
    {0x0C07, "de_AT", {u"€", u"1", u".", u":", u",", u"."}},
    {0x0410, "it_IT", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x0810, "it_CH", {u"CHF", u"1", u".", u":", u".", u"’"}},
    {0x0413, "nl_NL", {u"€", u"1", u"-", u":", u",", u"."}},
    {0x0813, "nl_BE", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x0816, "pt_PT", {u"€", u"1", u"/", u":", u",", u"\u00A0"}},
    {0x0416, "pt_BR", {u"R$", u"1", u"/", u":", u",", u"."}},
    {0x0402, "bg_BG", {u"€", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0403, "ca_ES", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x0405, "cs_CZ", {u"Kč", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0406, "da_DK", {u"kr", u"1", u"-", u":", u",", u"."}},
    {0x0408, "el_GR", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x0425, "et_EE", {u"€", u"1", u".", u":", u",", u"\u00A0"}},
    {0x040B, "fi_FI", {u"€", u"1", u".", u":", u",", u"\u00A0"}},
    {0x041A, "hr_HR", {u"€", u"1", u".", u":", u",", u"."}},
    {0x040E, "hu_HU", {u"Ft", u"2", u".", u":", u",", u"\u00A0"}},
    {0x0421, "id_ID", {u"Rp", u"1", u"/", u":", u",", u"."}},
    {0x040F, "is_IS", {u"kr", u"1", u".", u":", u",", u"."}},
    {0x0411, "ja_JP", {u"¥", u"2", u"/", u":", u".", u","}},
    {0x0412, "ko_KR", {u"₩", u"2", u"-", u":", u".", u","}},
    {0x0427, "lt_LT", {u"€", u"2", u"-", u":", u",", u"\u00A0"}},
    {0x0426, "lv_LV", {u"€", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0414, "nb_NO", {u"kr", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0814, "nn_NO", {u"kr", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0415, "pl_PL", {u"zł", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0418, "ro_RO", {u"lei", u"1", u".", u":", u",", u"."}},
    {0x0419, "ru_RU", {u"₽", u"1", u".", u":", u",", u"\u00A0"}},
    {0x041B, "sk_SK", {u"€", u"1", u".", u":", u",", u"\u00A0"}},
    {0x0424, "sl_SI", {u"€", u"1", u".", u":", u",", u"."}},
    {0x041D, "sv_SE", {u"kr", u"2", u"-", u":", u",", u"\u00A0"}},
    {0x041F, "tr_TR", {u"₺", u"1", u".", u":", u",", u"."}},
    {0x0422, "uk_UA", {u"₴", u"1", u".", u":", u",", u"\u00A0"}},
    {0x042A, "vi_VN", {u"₫", u"1", u"/", u":", u",", u"."}},
    {0x0804, "zh_CN", {u"¥", u"2", u"/", u":", u".", u","}},
    {0x0404, "zh_TW", {u"NT$", u"2", u"/", u":", u".", u","}},
};
// The identifier of the host's locale when only the C library knows it, not the table.
constexpr uint32_t kHostsOwn = 0x1000;

// The first source that isn't empty wins, so a variable that is set to an empty text is passed
// over.
std::string HostLocaleName() {
  if (std::string name = DesktopSetting(u"Locale", u"Name"); !name.empty()) return name;
  for (const char* variable : {"LC_ALL", "LC_MONETARY", "LANG"})
    if (const char* value = getenv(variable); value && *value) return value;
  return "";
}

// The items of the C library's locale, each empty where it has none.
using HostItems = std::array<std::u16string, kLocaleItems>;
std::optional<HostItems> ItemsOfCLibrary(const std::string& name) {
  // Encoding and modifier are replaced, so that "de_LU@euro" becomes "de_LU.UTF-8" and the texts
  // arrive in UTF-8.
  const std::string known = name.substr(0, name.find_first_of(".@")) + ".UTF-8";
  const locale_t locale = newlocale(LC_ALL_MASK, known.c_str(), nullptr);
  if (!locale) return std::nullopt;
  const auto text = [&](nl_item item) { return Utf16(nl_langinfo_l(item, locale)); };
  // Returns the character after a format's first letter: "/" of "%d/%m/%y".
  const auto separator = [](std::u16string_view format) {
    // Skips the percent sign and one letter. The position is cut to the length, since substr
    // throws beyond the end; a format without "%" thus gives an empty separator.
    const size_t first = format.find(u'%');
    return std::u16string(
        format.substr(std::min(format.size(), first == format.npos ? first : first + 2), 1));
  };
  std::u16string date = text(D_FMT), time = text(T_FMT);
  // These short forms stand for several fields. They are written out because the searches below
  // need the single letters and the separator between them.
  if (date == u"%F") date = u"%Y-%m-%d";
  if (date == u"%D") date = u"%m/%d/%y";
  if (time == u"%T" || time == u"%R") time = u"%H:%M";
  // A part that isn't found has the position npos, the largest value, and so counts as last.
  // "%d.%m.%Y" gives day 1, month 4, year 7 and therefore "1"; "%Y-%m-%d" gives year 1 before both
  // others and therefore "2".
  const size_t day = date.find_first_of(u"de"), month = date.find_first_of(u"mbB"),
               year = date.find_first_of(u"yY");
  const std::u16string currency = text(CRNCYSTR);  // begins with a sign for its place
  HostItems items{currency.substr(std::min<size_t>(currency.size(), 1)),
                  year < std::min(day, month) ? u"2"
                  : month < day               ? u"0"
                                              : u"1",
                  separator(date),
                  separator(time),
                  text(RADIXCHAR),
                  text(__MON_THOUSANDS_SEP)};
  // The C library's texts belong to the locale, so it is released only after all of them have been
  // converted into strings of their own.
  freelocale(locale);
  return items;
}
const std::optional<HostItems>& ItemsOfHost() {
  // The name is read at the first call only; a failed lookup is kept as well.
  static const auto& items = *new std::optional(ItemsOfCLibrary(HostLocaleName()));
  return items;
}

// Goes from exact to rough: "de_AT.UTF-8" matches its row by five characters. "de_LU" has no row
// and gives kHostsOwn if the C library knows it, else the first German row. "C" or an empty name
// ends at the table's first row. The result is never 0.
uint32_t HostLocale() {
  const std::string name = HostLocaleName();
  const auto find = [&](size_t compared) -> uint32_t {
    for (const LocaleRow& row : kLocales)
      if (name.substr(0, compared) == row.host_name.substr(0, compared)) return row.identifier;
    return 0;
  };
  if (const uint32_t country = find(5)) return country;
  // This comes before the search by language, which would give a country the formats of another
  // one.
  if (name.size() > 2 && name[2] == '_' && ItemsOfHost()) return kHostsOwn;
  if (const uint32_t language = find(2)) return language;
  return kLocales[0].identifier;
}

using FreeLocale = std::optional<std::u16string>[kLocaleItems];
FreeLocale& TheFreeLocale() {
  // FreeLocale is an array type, so a plain new would return a pointer to its first item; with [1]
  // it returns a pointer to the whole array.
  static auto* locale = new FreeLocale[1];
  return *locale;
}

// The keys of the items that users can set for their own locale, in the section [Locale] of the desktop's
// settings.
constexpr std::u16string_view kItemKeys[] = {u"Currency",      u"DateOrder",   u"DateSeparator",
                                             u"TimeSeparator", u"DecimalSign", u"ThousandsSeparator"};
// This checks only the number of keys; their order must follow LocaleItem by hand.
static_assert(std::size(kItemKeys) == kLocaleItems);

// Nothing means an unknown locale or item, while an empty text is a valid value.
std::optional<std::u16string> FindItem(uint32_t identifier, LocaleItem item) {
  if (item >= kLocaleItems) return std::nullopt;
  if (identifier == kFreeLocale) return TheFreeLocale()[item];
  // The user's own settings apply to the host's locale alone, and go before both the C library and
  // the table. Any other identifier gets the plain row.
  if (identifier == HostLocale())
    if (const std::string own = DesktopSetting(u"Locale", kItemKeys[item]); !own.empty()) return Utf16(own);
  if (identifier == kHostsOwn && ItemsOfHost()) return (*ItemsOfHost())[item];
  const auto row = std::ranges::find(kLocales, identifier, &LocaleRow::identifier);
  if (row == std::end(kLocales)) return std::nullopt;
  return std::u16string(row->items[item]);
}

}  // namespace

// The initial value 0 makes GetThreadLocale ask at a thread's first call.
constinit thread_local uint32_t thread_locale __attribute__((tls_model("initial-exec"))) = 0;

// As HostLocale never gives 0, a thread asks once and then keeps its answer, even if the settings
// change.
uint32_t AskHostLocale() { return thread_locale = HostLocale(); }

// Setting 0 makes the thread ask the host again at its next read.
void SetThreadLocale(uint32_t identifier) { thread_locale = identifier; }

int GetLocaleInfoW(uint32_t identifier, LocaleItem item, char16_t* buffer, int size) {
  auto value = FindItem(identifier, item);
  if (!value) return Fail(kErrorInvalidParameter);
  // The terminator counts: "CHF" needs 4, so a size of 3 fails before anything is written.
  int needed = static_cast<int>(value->size()) + 1;
  if (needed > size) return Fail(kErrorInsufficientBuffer);
  *std::ranges::copy(*value, buffer).out = 0;
  return needed;
}

// Null removes the item, and GetLocaleInfoW then fails for it; an empty text is kept as a value.
// The item is used as an index and must be below kLocaleItems.
void SetFreeLocaleItem(LocaleItem item, const char16_t* value) {
  if (value) {
    TheFreeLocale()[item] = value;
  } else {
    TheFreeLocale()[item].reset();
  }
}

}  // namespace platform
