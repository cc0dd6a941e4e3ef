// Characters, numbers in text, formatting and sorting of the run-time library, on 16-bit texts.
// Nothing here depends on the process's locale.
#pragma once

#include <initializer_list>
#include <type_traits>

#include "platform/base.h"

namespace platform {

// ---- Characters: one table generated from the Unicode data, simple one-to-one mappings per 16-bit unit.
// No character outside ASCII maps into ASCII, so no name can pose as another one. File names fold by it, too.

extern const uint16_t* const upper_pages[256];  // null: the page maps to itself
extern const uint16_t* const lower_pages[256];

inline char16_t towupper(char16_t c) {
  const uint16_t* page = upper_pages[c >> 8];
  return page ? static_cast<char16_t>(page[c & 0xFF]) : c;
}
inline char16_t towlower(char16_t c) {
  const uint16_t* page = lower_pages[c >> 8];
  return page ? static_cast<char16_t>(page[c & 0xFF]) : c;
}
bool iswalpha(char16_t c);
bool iswlower(char16_t c);
bool iswupper(char16_t c);
inline bool iswdigit(char16_t c) { return c >= u'0' && c <= u'9'; }
bool iswalnum(char16_t c);
bool iswspace(char16_t c);

// Compare `towlower` of each unit as unsigned numbers: <0, 0, >0.
int _wcsicmp(const char16_t* a, const char16_t* b);
int _wcsnicmp(const char16_t* a, const char16_t* b, size_t n);
int CompareNoCase(std::u16string_view a, std::u16string_view b);
inline bool EqualNoCase(std::u16string_view a, std::u16string_view b) {
  return a.size() == b.size() && CompareNoCase(a, b) == 0;
}
// Upper-cases a terminated text of at most `size` units in place.
void _wcsupr(char16_t* text, size_t size);
std::u16string UpperCase(std::u16string_view text);

// ---- Terminated texts

size_t wcslen(const char16_t* text);
size_t wcsnlen(const char16_t* text, size_t most);
int wcscmp(const char16_t* a, const char16_t* b);
int wcsncmp(const char16_t* a, const char16_t* b, size_t n);
const char16_t* wcschr(const char16_t* text, char16_t c);
const char16_t* wcsrchr(const char16_t* text, char16_t c);
const char16_t* wcsstr(const char16_t* text, const char16_t* part);

// ---- Numbers. White space is skipped, a sign may stand in front, reading stops at the first other
// character.

int32_t _wtoi(
    const char16_t* text);  // 2147483648 to 4294967295 keep their bits; larger ones are cut to the limits
int64_t _wtoi64(const char16_t* text);  // the same with 64 bits
// "." only, no hexadecimal form, no "inf", no "nan"; correctly rounded. 0.0 without digits.
double TextToDouble(std::u16string_view text, size_t* used = nullptr);
// Fixed number of places, correctly rounded from the binary value, "." always.
std::u16string DoubleToText(double value, int places);

// ---- Formatting with typed arguments

class TextArgument {
 public:
  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) constexpr TextArgument(T value)
      : kind_(kInteger), integer_(static_cast<int64_t>(value)) {}
  constexpr TextArgument(double value) : kind_(kDouble), double_(value) {}
  constexpr TextArgument(const char16_t* text) : kind_(kText), text_(text) {}
  TextArgument(const std::u16string& text) : kind_(kText), text_(text.c_str()) {}

 private:
  friend int FormatTextList(char16_t*, size_t, const char16_t*, std::initializer_list<TextArgument>);
  enum Kind { kInteger, kDouble, kText } kind_;
  union {
    int64_t integer_;
    double double_;
    const char16_t* text_;
  };
};

// Directives: %s %S (null prints nothing), %c, %d %i %u %ld %lu (32 bits), %x %X, widths with and without
// leading zeros, I64 for 64 bits, %16.14f, %%. Answers the length, or -1 when the text was cut. Always
// terminated. A missing or unfitting argument prints nothing.
int FormatTextList(char16_t* buffer, size_t size, const char16_t* format,
                   std::initializer_list<TextArgument> arguments);

template <class... Arguments>
int FormatText(char16_t* buffer, size_t size, const char16_t* format, const Arguments&... arguments) {
  return FormatTextList(buffer, size, format, {TextArgument(arguments)...});
}

// ---- Sorting and searching. Callbacks receive pointers to the array's slots. Equal items keep their order,
// and a callback that contradicts itself leads to some order, never outside the array.

void qsort(void* items, size_t count, size_t width, int (*compare)(const void*, const void*));
void qsort_s(void* items, size_t count, size_t width, int (*compare)(void*, const void*, const void*),
             void* context);
void* bsearch(const void* key, const void* items, size_t count, size_t width,
              int (*compare)(const void*, const void*));

// ---- Locale objects: made and freed for callers that pass one; all behave alike.

struct LocaleObject;
LocaleObject* _create_locale(int category, const char* name);
void _free_locale(LocaleObject* locale);
int _wcsicmp_l(const char16_t* a, const char16_t* b, const LocaleObject* locale);
int _wcsnicmp_l(const char16_t* a, const char16_t* b, size_t n, const LocaleObject* locale);

}  // namespace platform
