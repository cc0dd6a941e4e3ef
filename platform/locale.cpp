#include "platform/locale.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "platform/test_hooks.h"

namespace platform {
namespace {

struct LocaleRow {
  uint32_t identifier;
  std::string_view host_name;
  std::u16string_view items[kLocaleItems];
};

// The first row of a language serves its other countries.
constexpr LocaleRow kLocales[] = {
    {0x0409, "en_US", {u"$", u"0", u"/", u":", u".", u","}},
    {0x0809, "en_GB", {u"£", u"1", u"/", u":", u".", u","}},
    {0x1009, "en_CA", {u"$", u"2", u"-", u":", u".", u","}},
    {0x040C, "fr_FR", {u"€", u"1", u"/", u":", u",", u"\u00A0"}},
    {0x0C0C, "fr_CA", {u"$", u"2", u"-", u":", u",", u"\u00A0"}},
    {0x0C0A, "es_ES", {u"€", u"1", u"/", u":", u",", u"."}},
    {0x0407, "de_DE", {u"€", u"1", u".", u":", u",", u"."}},
    {0x0410, "it_IT", {u"€", u"1", u"/", u":", u",", u"."}},
};

uint32_t HostLocale() {
  std::string_view name;
  for (const char* variable : {"LC_ALL", "LC_MONETARY", "LANG"}) {
    const char* value = getenv(variable);
    if (name.empty() && value) name = value;
  }
  for (size_t compared : {5, 2}) {  // language and country, then the language alone
    for (const LocaleRow& row : kLocales) {
      if (name.substr(0, compared) == row.host_name.substr(0, compared)) return row.identifier;
    }
  }
  return kLocales[0].identifier;
}

using FreeLocale = std::optional<std::u16string>[kLocaleItems];
FreeLocale& TheFreeLocale() {
  static auto* locale = new FreeLocale[1];
  return *locale;
}

std::optional<std::u16string_view> FindItem(uint32_t identifier, LocaleItem item) {
  if (item >= kLocaleItems) return std::nullopt;
  if (identifier == kFreeLocale) return TheFreeLocale()[item];
  auto row = std::ranges::find(kLocales, identifier, &LocaleRow::identifier);
  if (row == std::end(kLocales)) return std::nullopt;
  return row->items[item];
}

const ResetStep reset{[](std::vector<std::string>&) {
  thread_locale = 0;
  for (auto& value : TheFreeLocale()) value.reset();
}};

}  // namespace

constinit thread_local uint32_t thread_locale __attribute__((tls_model("initial-exec"))) = 0;

uint32_t AskHostLocale() { return thread_locale = HostLocale(); }

void SetThreadLocale(uint32_t identifier) { thread_locale = identifier; }

int GetLocaleInfoW(uint32_t identifier, LocaleItem item, char16_t* buffer, int size) {
  auto value = FindItem(identifier, item);
  if (!value) return Fail(kErrorInvalidParameter);
  int needed = static_cast<int>(value->size()) + 1;
  if (needed > size) return Fail(kErrorInsufficientBuffer);
  *std::ranges::copy(*value, buffer).out = 0;
  return needed;
}

void SetFreeLocaleItem(LocaleItem item, const char16_t* value) {
  if (value) {
    TheFreeLocale()[item] = value;
  } else {
    TheFreeLocale()[item].reset();
  }
}

}  // namespace platform
