// Most texts are plain ASCII for long stretches. Each conversion therefore moves a stretch at once (loops of
// a constant length, which the compiler turns into vector code) and looks at single characters only between
// them.
//
// The conversions are written once for measuring and for writing: `kWrite` says which.
#include "platform/codepage.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <cstring>

#include "platform/text.h"

namespace platform {

namespace {

// ---- Windows-1252: the code of a byte is that of the character, except in this row.

constexpr uint8_t kFirstSpecial = 0x80, kAfterSpecial = 0xA0;
constexpr char16_t kSpecials[kAfterSpecial - kFirstSpecial] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

constexpr uint8_t SpecialHash(char16_t c) { return static_cast<uint8_t>(c ^ c >> 8); }

// The bytes of the special characters, each at the place of its hash.
constexpr auto kSpecialBytes = [] {
  std::array<uint8_t, 256> bytes{};
  for (int i = 0; i < kAfterSpecial - kFirstSpecial; ++i) {
    uint8_t& place = bytes[SpecialHash(kSpecials[i])];
    if (place != 0) throw "two characters share a place";
    place = static_cast<uint8_t>(kFirstSpecial + i);
  }
  return bytes;
}();

constexpr bool IsSpecial(uint32_t code) { return code >= kFirstSpecial && code < kAfterSpecial; }

// ---- What all conversions share

constexpr int64_t kNoRoom = -1, kBadText = -2;
constexpr char16_t kReplacement = 0xFFFD;

constexpr bool IsHighSurrogate(char16_t c) { return (c & 0xFC00) == 0xD800; }
constexpr bool IsLowSurrogate(char16_t c) { return (c & 0xFC00) == 0xDC00; }

// Copies the first units of `input`, in pieces, as long as all units of a piece are plain. Answers how many.
template <bool kWrite, class In, class Out, class IsPlain>
size_t CopyPlain(const In* input, size_t most, Out* output, IsPlain is_plain) {
  constexpr size_t kPiece = 16;
  size_t done = 0;
  for (; done + kPiece <= most; done += kPiece) {
    bool plain = true;
    for (size_t i = 0; i < kPiece; ++i) plain &= is_plain(input[done + i]);
    if (!plain) break;
    if constexpr (kWrite) {
      for (size_t i = 0; i < kPiece; ++i) output[done + i] = static_cast<Out>(input[done + i]);
    }
  }
  for (; done < most && is_plain(input[done]); ++done) {
    if constexpr (kWrite) output[done] = static_cast<Out>(input[done]);
  }
  return done;
}

// ---- UTF-8 to UTF-16

struct Decoded {
  char32_t character;
  uint32_t length;
  bool bad = false;
};

// Reads one character that is not plain. A bad sequence is as long as the longest start of it that could have
// been a character, so overlong forms and surrogates end at their first byte.
Decoded DecodeUtf8(const uint8_t* bytes, size_t length) {
  uint8_t lead = bytes[0];
  uint32_t following = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
  if (lead < 0xC2 || lead > 0xF4) return {kReplacement, 1, true};
  // Allowed values of the second byte; all later ones are 0x80 to 0xBF.
  uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  char32_t character = lead & (0x3F >> following);
  for (uint32_t i = 1; i <= following; ++i) {
    if (i >= length || bytes[i] < lowest || bytes[i] > highest) return {kReplacement, i, true};
    character = character << 6 | (bytes[i] & 0x3F);
    lowest = 0x80;
    highest = 0xBF;
  }
  return {character, following + 1};
}

template <bool kWrite>
int64_t Utf16FromUtf8(const uint8_t* bytes, size_t length, char16_t* output, size_t room, bool strict) {
  size_t written = 0;
  for (size_t at = 0;;) {
    size_t plain = CopyPlain<kWrite>(bytes + at, std::min(length - at, room - written), output + written,
                                     [](uint8_t byte) { return byte < 0x80; });
    at += plain;
    written += plain;
    if (at == length) return static_cast<int64_t>(written);

    Decoded next = bytes[at] < 0x80 ? Decoded{bytes[at], 1} : DecodeUtf8(bytes + at, length - at);
    if (next.bad && strict) return kBadText;
    size_t units = next.character > 0xFFFF ? 2 : 1;
    if (room - written < units) return kNoRoom;
    if constexpr (kWrite) {
      if (units == 2) {
        output[written] = static_cast<char16_t>(0xD7C0 + (next.character >> 10));
        output[written + 1] = static_cast<char16_t>(0xDC00 | (next.character & 0x3FF));
      } else {
        output[written] = static_cast<char16_t>(next.character);
      }
    }
    at += next.length;
    written += units;
  }
}

// ---- UTF-16 to UTF-8

template <bool kWrite>
int64_t Utf8FromUtf16(const char16_t* text, size_t length, char* output, size_t room) {
  size_t written = 0;
  for (size_t at = 0;;) {
    size_t plain = CopyPlain<kWrite>(text + at, std::min(length - at, room - written), output + written,
                                     [](char16_t c) { return c < 0x80; });
    at += plain;
    written += plain;
    if (at == length) return static_cast<int64_t>(written);

    char32_t character = text[at++];
    if (IsHighSurrogate(text[at - 1]) && at < length && IsLowSurrogate(text[at])) {
      character = 0x10000 + ((character & 0x3FF) << 10) + (text[at++] & 0x3FF);
    } else if ((character & 0xF800) == 0xD800) {
      character = kReplacement;
    }
    size_t size = character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    if (room - written < size) return kNoRoom;
    if constexpr (kWrite) {
      constexpr uint8_t kLeads[] = {0, 0, 0xC0, 0xE0, 0xF0};
      for (size_t i = size - 1; i > 0; --i, character >>= 6) {
        output[written + i] = static_cast<char>(0x80 | (character & 0x3F));
      }
      output[written] = static_cast<char>(kLeads[size] | character);
    }
    written += size;
  }
}

// ---- ANSI, always one byte per unit

void Utf16FromAnsi(const uint8_t* bytes, size_t length, char16_t* output) {
  for (size_t at = 0; at < length; ++at) {
    at +=
        CopyPlain<true>(bytes + at, length - at, output + at, [](uint8_t byte) { return !IsSpecial(byte); });
    if (at < length) output[at] = WideFromAnsi(bytes[at]);
  }
}

// Answers whether a character had no form.
template <bool kWrite>
bool AnsiFromUtf16(const char16_t* text, size_t length, char* output, char default_character) {
  bool default_used = false;
  for (size_t at = 0; at < length; ++at) {
    at += CopyPlain<kWrite>(text + at, length - at, output + at,
                            [](char16_t c) { return c <= 0xFF && !IsSpecial(c); });
    if (at == length) break;
    int byte = AnsiFromWide(text[at]);
    default_used |= byte < 0;
    if constexpr (kWrite) output[at] = byte < 0 ? default_character : static_cast<char>(byte);
  }
  return default_used;
}

// The answer of a conversion as the callers know it: 0 with an error number for every failure.
int Answer(int64_t result) {
  if (result == kNoRoom) SetLastError(kErrorInsufficientBuffer);
  if (result == kBadText || result > INT_MAX) SetLastError(kErrorInvalidParameter);
  return result < 0 || result > INT_MAX ? 0 : static_cast<int>(result);
}

}  // namespace

char16_t WideFromAnsi(uint8_t byte) { return IsSpecial(byte) ? kSpecials[byte - kFirstSpecial] : byte; }

int AnsiFromWide(char16_t c) {
  if (c <= 0xFF && !IsSpecial(c)) return c;
  uint8_t byte = kSpecialBytes[SpecialHash(c)];
  return byte != 0 && kSpecials[byte - kFirstSpecial] == c ? byte : -1;
}

int MultiByteToWideChar(uint32_t code_page, uint32_t flags, const char* bytes, int length, char16_t* buffer,
                        int room) {
  if (!bytes || length < -1 || length == 0 || room < 0 || (room > 0 && !buffer)) {
    return Fail(kErrorInvalidParameter);
  }
  size_t size = length == -1 ? std::strlen(bytes) + 1 : static_cast<size_t>(length);
  auto input = reinterpret_cast<const uint8_t*>(bytes);
  if (code_page == kUtf8) {
    bool strict = flags & MB_ERR_INVALID_CHARS;
    return Answer(room == 0 ? Utf16FromUtf8<false>(input, size, nullptr, SIZE_MAX, strict)
                            : Utf16FromUtf8<true>(input, size, buffer, room, strict));
  }
  if (code_page != kAnsi) return Fail(kErrorInvalidParameter);
  if (room > 0) {
    if (size > static_cast<size_t>(room)) return Answer(kNoRoom);
    Utf16FromAnsi(input, size, buffer);
  }
  return Answer(static_cast<int64_t>(size));
}

int WideCharToMultiByte(uint32_t code_page, uint32_t, const char16_t* text, int length, char* buffer,
                        int room, const char* default_character, bool* default_used) {
  if (default_used) *default_used = false;
  if (!text || length < -1 || length == 0 || room < 0 || (room > 0 && !buffer)) {
    return Fail(kErrorInvalidParameter);
  }
  size_t size = length == -1 ? wcslen(text) + 1 : static_cast<size_t>(length);
  if (code_page == kUtf8) {
    return Answer(room == 0 ? Utf8FromUtf16<false>(text, size, nullptr, SIZE_MAX)
                            : Utf8FromUtf16<true>(text, size, buffer, room));
  }
  if (code_page != kAnsi) return Fail(kErrorInvalidParameter);
  if (room > 0 && size > static_cast<size_t>(room)) return Answer(kNoRoom);
  char replacement = default_character ? *default_character : '?';
  bool without_form = room == 0 ? default_used && AnsiFromUtf16<false>(text, size, nullptr, replacement)
                                : AnsiFromUtf16<true>(text, size, buffer, replacement);
  if (default_used) *default_used = without_form;
  return Answer(static_cast<int64_t>(size));
}

std::u16string Utf16(std::string_view utf8) {
  auto bytes = reinterpret_cast<const uint8_t*>(utf8.data());
  std::u16string text(utf8.size(), 0);  // never more units than bytes
  text.resize(Utf16FromUtf8<true>(bytes, utf8.size(), text.data(), text.size(), false));
  return text;
}

std::string Utf8(std::u16string_view text) {
  std::string bytes(Utf8FromUtf16<false>(text.data(), text.size(), nullptr, SIZE_MAX), 0);
  Utf8FromUtf16<true>(text.data(), text.size(), bytes.data(), bytes.size());
  return bytes;
}

}  // namespace platform
