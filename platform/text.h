// Characters, numbers in text, formatting and sorting of the run-time library, on 16-bit texts.
// Nothing here depends on the process's locale.
#pragma once

#include <initializer_list>
#include <type_traits>

#include "platform/base.h"

namespace platform {

// ---- Characters: simple one-to-one mappings per 16-bit unit, generated from the Unicode data
// (scripts/make_character_table). No character outside ASCII maps into ASCII, so no name can pose as another
// one; none that has an ANSI form loses it. File names fold by the same table.

// The high byte of a character picks a row, the low byte a place in it.
#pragma GCC visibility push(hidden)
extern const uint8_t upper_rows[256], lower_rows[256], kind_rows[256];
extern const uint16_t case_steps[][256];  // what a character's code moves by, modulo 65536
extern const uint8_t character_kinds[][256];
#pragma GCC visibility pop
enum CharacterKind : uint8_t { kLetter = 1, kLower = 2, kUpper = 4, kDigit = 8, kSpace = 16 };

// Most characters lie in the first row: its place needs no look-up.
inline char16_t towupper(char16_t c) {
  if (c < 0x100) return static_cast<char16_t>(c + case_steps[upper_rows[0]][c]);
  return static_cast<char16_t>(c + case_steps[upper_rows[c >> 8]][c & 0xFF]);
}
inline char16_t towlower(char16_t c) {
  if (c < 0x100) return static_cast<char16_t>(c + case_steps[lower_rows[0]][c]);
  return static_cast<char16_t>(c + case_steps[lower_rows[c >> 8]][c & 0xFF]);
}
// Works like the run-time library's function for 8-bit characters, which changes a to z only.
inline char16_t toupper(char16_t c) { return c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - 0x20) : c; }
inline bool IsKind(char16_t c, int kinds) { return character_kinds[kind_rows[c >> 8]][c & 0xFF] & kinds; }
inline bool iswalpha(char16_t c) { return IsKind(c, kLetter); }
inline bool iswlower(char16_t c) { return IsKind(c, kLower); }
inline bool iswupper(char16_t c) { return IsKind(c, kUpper); }
inline bool iswdigit(char16_t c) { return c >= u'0' && c <= u'9'; }
inline bool iswalnum(char16_t c) { return IsKind(c, kLetter | kDigit); }
inline bool iswspace(char16_t c) { return IsKind(c, kSpace); }

// These compare `towlower` of each unit as unsigned numbers, and return <0, 0 or >0.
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
const char16_t* wcsstr(const char16_t* text, const char16_t* part);

// Copies a text with its terminator and returns its length. A text that does not fit leaves the buffer as it
// was, and gives 0 with kErrorInsufficientBuffer.
uint32_t CopyWhole(char16_t* buffer, size_t size, std::u16string_view text);

// A character beyond U+FFFF takes two places.
constexpr bool IsFirstHalf(char16_t c) { return (c & 0xFC00) == 0xD800; }
constexpr bool IsSecondHalf(char16_t c) { return (c & 0xFC00) == 0xDC00; }
constexpr bool IsPairAt(std::u16string_view text, size_t at) {
  return at + 1 < text.size() && IsFirstHalf(text[at]) && IsSecondHalf(text[at + 1]);
}
// SplitsCharacterAt tells whether a cut at that place would leave half a character. CutLength returns how
// much of a text stays when it is cut at `most` places, without such a half.
bool SplitsCharacterAt(std::u16string_view text, size_t at);
inline size_t CutLength(std::u16string_view text, size_t most) {
  return text.size() <= most ? text.size() : most - SplitsCharacterAt(text, most);
}

// Copies at most size - 1 places, terminates them and returns their number. Nothing is written for size 0.
// Both texts may overlap.
inline uint32_t CopyCut(char16_t* target, size_t size, std::u16string_view source) {
  if (size == 0) return 0;
  const size_t length = CutLength(source, size - 1);
  std::char_traits<char16_t>::move(target, source.data(), length);
  target[length] = 0;
  return static_cast<uint32_t>(length);
}
template <size_t N>
uint32_t CopyCut(char16_t (&target)[N], std::u16string_view source) {
  return CopyCut(target, N, source);
}

// ---- Missing texts and blanks

// Returns a view of a text that may be missing: null counts as empty.
inline std::u16string_view TextOrEmpty(const char16_t* text) {
  return text ? std::u16string_view(text, wcslen(text)) : std::u16string_view();
}

// Returns the length without trailing blanks of a field of exactly `length` characters, terminated or not.
// Nothing outside the field is read.
size_t TrimmedLength(const char16_t* field, size_t length);

inline std::u16string_view TrimRight(std::u16string_view text) {
  return {text.data(), TrimmedLength(text.data(), text.size())};
}
inline std::u16string_view TrimLeft(std::u16string_view text) {
  const size_t first = text.find_first_not_of(u' ');
  return text.substr(first == text.npos ? text.size() : first);
}

// ---- Numbers. White space is skipped, a sign may stand in front, reading stops at the first other
// character.

// Reads an integer. 2147483648 to 4294967295 keep their bits; larger ones are cut to the limits.
int32_t _wtoi(const char16_t* text);
int64_t _wtoi64(const char16_t* text);  // the same with 64 bits
// Reads a decimal number, correctly rounded: with "." only, and neither hexadecimal nor "inf" nor "nan".
// Returns 0.0 without digits.
double TextToDouble(std::u16string_view text, size_t* used = nullptr);
// Writes a fixed number of places, correctly rounded from the binary value, always with ".".
std::u16string DoubleToText(double value, int places);

// ---- Formatting with typed arguments

struct TextArgument {
  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) constexpr TextArgument(T value)
      : kind(kInteger), integer(static_cast<int64_t>(value)) {}
  constexpr TextArgument(double value) : kind(kDouble), real(value) {}
  constexpr TextArgument(const char16_t* value) : kind(kText), text(value) {}
  TextArgument(const std::u16string& value) : TextArgument(value.c_str()) {}

  enum { kInteger, kDouble, kText } kind;
  union {
    int64_t integer;
    double real;
    const char16_t* text;
  };
};

// Directives: %s %S (null prints nothing), %c, %d %i %u %ld %lu (32 bits), %x %X, widths with and without
// leading zeros, I64 for 64 bits, %16.14f, %%. Returns the length, or -1 when the text was cut; it is always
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

}  // namespace platform
