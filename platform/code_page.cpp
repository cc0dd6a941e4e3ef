// Most texts are ASCII with an accent here and there. Long texts therefore go through in blocks: one test
// tells which units of a block are odd, that is, differ between the encodings; the stretches between them are
// copied whole, and only the odd ones are looked at. What follows a stretch is copied along and overwritten
// by the next, so every block needs some room after it; the last units of a text go one by one.
//
// The conversions are written once for measuring and for writing: `kWrite` says which.
#include "platform/code_page.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <cstring>

#include "platform/text.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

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

// ---- Blocks

// Sixteen units in the vector registers, one lane each.
constexpr size_t kLanes = 16;
using Bytes [[gnu::vector_size(kLanes)]] = uint8_t;
using Units [[gnu::vector_size(kLanes * 2)]] = uint16_t;
template <class T>
using Lanes = std::conditional_t<sizeof(T) == 1, Bytes, Units>;

constexpr size_t kBlock = 4 * kLanes;
// The units that the text and the output must hold from the start of a block on. Its last character may reach
// three units into the next one, and a stretch is always copied as long as a block. One unit may become
// three, so the output needs that room; three may become one, so that much text must follow to overwrite what
// was copied too far.
constexpr size_t kMargin = 4 * kBlock + 3;

// Which units have another form on the other side.
enum class Odd { kAllButAscii, kAnsiSpecials };

template <Odd kOdd, class T>
Bytes OddLanes(const T& units) {
  auto low = __builtin_convertvector(units, Bytes);
  auto odd = kOdd == Odd::kAllButAscii ? low >= 0x80 : (low & 0xE0) == kFirstSpecial;
  if constexpr (sizeof(T) == sizeof(Units)) odd |= __builtin_convertvector(units >> 8, Bytes) != 0;
  return reinterpret_cast<Bytes>(odd);
}

// Returns one bit for each lane. A lane is all ones or all zeros.
uint64_t LaneBits(const Bytes& lanes) {
#ifdef __SSE2__
  return static_cast<uint64_t>(_mm_movemask_epi8(reinterpret_cast<const __m128i&>(lanes)));
#else
  uint64_t bits = 0;
  for (size_t i = 0; i < kLanes; ++i) bits |= uint64_t{lanes[i] & 1u} << i;
  return bits;
#endif
}

// Returns one bit for each unit of a block, which is set for the odd ones.
template <Odd kOdd, class In>
uint64_t OddUnits(const In* block) {
  Lanes<In> part, all{};
  for (size_t i = 0; i < kBlock; i += kLanes) {
    std::memcpy(&part, block + i, sizeof part);
    all |= part;
  }
  if (LaneBits(OddLanes<Odd::kAllButAscii>(all)) == 0) return 0;
  uint64_t odd = 0;
  for (size_t i = 0; i < kBlock; i += kLanes) {
    std::memcpy(&part, block + i, sizeof part);
    odd |= LaneBits(OddLanes<kOdd>(part)) << i;
  }
  return odd;
}

template <class In, class Out>
void CopyBlock(const In* block, Out* output) {
  for (size_t i = 0; i < kBlock; i += kLanes) {
    Lanes<In> part;
    std::memcpy(&part, block + i, sizeof part);
    auto copy = __builtin_convertvector(part, Lanes<Out>);
    std::memcpy(output + i, &copy, sizeof copy);
  }
}

// ---- Characters

struct Decoded {
  char32_t character;
  uint32_t length;
  bool bad = false;
};

// Reads a character of several bytes. A bad sequence is as long as the longest start of it that could have
// been a character, so overlong forms and surrogates end at their first byte.
[[gnu::noinline]] Decoded DecodeLong(const uint8_t* bytes, size_t length) {
  uint8_t lead = bytes[0];
  uint32_t following = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
  if (lead < 0xC2 || lead > 0xF4) return {kReplacement, 1, true};
  // These limit the second byte; all later ones are 0x80 to 0xBF.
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

[[gnu::always_inline]] inline Decoded Decode(const uint8_t* bytes, size_t length) {
  uint8_t lead = bytes[0];
  if (lead < 0x80) return {lead, 1};
  bool is_pair = lead >= 0xC2 && lead <= 0xDF && length > 1 && (bytes[1] & 0xC0) == 0x80;
  if (is_pair) return {char32_t{lead & 0x1Fu} << 6 | (bytes[1] & 0x3Fu), 2};
  return DecodeLong(bytes, length);
}

[[gnu::always_inline]] inline Decoded Decode(const char16_t* text, size_t length) {
  if ((text[0] & 0xF800) != 0xD800) return {text[0], 1};
  bool is_pair = text[0] < 0xDC00 && length > 1 && (text[1] & 0xFC00) == 0xDC00;
  if (is_pair) return {0x10000 + ((text[0] & 0x3FFu) << 10 | (text[1] & 0x3FFu)), 2};
  return {kReplacement, 1};
}

template <class Out>
constexpr size_t UnitsOf(char32_t character) {
  if (sizeof(Out) == sizeof(char16_t)) return character < 0x10000 ? 1 : 2;
  return character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
}

// Both write one character and return the number of its units.
size_t Encode(char32_t character, char16_t* output) {
  if (character < 0x10000) {
    output[0] = static_cast<char16_t>(character);
    return 1;
  }
  output[0] = static_cast<char16_t>(0xD7C0 + (character >> 10));
  output[1] = static_cast<char16_t>(0xDC00 | (character & 0x3FF));
  return 2;
}

size_t Encode(char32_t character, char* output) {
  auto following = [=](int shift) { return static_cast<char>(0x80 | (character >> shift & 0x3F)); };
  if (character < 0x80) {
    output[0] = static_cast<char>(character);
    return 1;
  }
  if (character < 0x800) {
    output[0] = static_cast<char>(0xC0 | character >> 6);
    output[1] = following(0);
    return 2;
  }
  if (character < 0x10000) {
    output[0] = static_cast<char>(0xE0 | character >> 12);
    output[1] = following(6);
    output[2] = following(0);
    return 3;
  }
  output[0] = static_cast<char>(0xF0 | character >> 18);
  output[1] = following(12);
  output[2] = following(6);
  output[3] = following(0);
  return 4;
}

// ---- UTF-8 and UTF-16, in both directions. Transcode returns the number of units written, or one of the
// failures above.

template <bool kWrite, class In, class Out>
int64_t Transcode(const In* text, size_t length, Out* output, size_t room, bool strict = false) {
  size_t read = 0, written = 0;
  while (read + kMargin <= length && written + kMargin <= room) {
    const In* block = text + read;
    uint64_t odd = OddUnits<Odd::kAllButAscii>(block);
    size_t done = 0;
    while (odd != 0) {
      size_t at = std::countr_zero(odd);
      if constexpr (kWrite) CopyBlock(block + done, output + written);
      written += at - done;
      Decoded next = Decode(block + at, length - read - at);
      if (next.bad && strict) return kBadText;
      if constexpr (kWrite) {
        written += Encode(next.character, output + written);
      } else {
        written += UnitsOf<Out>(next.character);
      }
      done = at + next.length;
      odd = done < kBlock ? odd >> done << done : 0;
    }
    size_t end = std::max(done, kBlock);
    if constexpr (kWrite) CopyBlock(block + done, output + written);
    written += end - done;
    read += end;
  }
  for (;;) {
    for (; read < length && written < room && text[read] < 0x80; ++read, ++written) {
      if constexpr (kWrite) output[written] = static_cast<Out>(text[read]);
    }
    if (read == length) return static_cast<int64_t>(written);
    Decoded next = Decode(text + read, length - read);
    if (next.bad && strict) return kBadText;
    size_t units = UnitsOf<Out>(next.character);
    if (room - written < units) return kNoRoom;
    if constexpr (kWrite) Encode(next.character, output + written);
    read += next.length;
    written += units;
  }
}

// ---- ANSI, always one byte per unit

template <class In, class Out, class Convert>
void CopyAnsi(const In* text, size_t length, Out* output, Convert convert) {
  size_t at = 0;
  for (; at + kBlock <= length; at += kBlock) {
    CopyBlock(text + at, output + at);
    for (uint64_t odd = OddUnits<Odd::kAnsiSpecials>(text + at); odd != 0; odd &= odd - 1) {
      size_t place = at + std::countr_zero(odd);
      output[place] = convert(text[place]);
    }
  }
  for (; at < length; ++at) output[at] = convert(text[at]);
}

// Turns the result of a conversion into what callers get: 0 with an error number for every failure.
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
  bool good = bytes && length >= -1 && length != 0 && room >= 0 && (buffer || room == 0) &&
              (code_page == kAnsi || code_page == kUtf8);
  if (!good) return Fail(kErrorInvalidParameter);
  size_t size = length == -1 ? std::strlen(bytes) + 1 : static_cast<size_t>(length);
  auto input = reinterpret_cast<const uint8_t*>(bytes);
  if (code_page == kUtf8) {
    bool strict = flags & MB_ERR_INVALID_CHARS;
    return Answer(room == 0 ? Transcode<false>(input, size, buffer, SIZE_MAX, strict)
                            : Transcode<true>(input, size, buffer, room, strict));
  }
  if (room > 0 && size > static_cast<size_t>(room)) return Answer(kNoRoom);
  if (room > 0) CopyAnsi(input, size, buffer, WideFromAnsi);
  return Answer(static_cast<int64_t>(size));
}

int WideCharToMultiByte(uint32_t code_page, uint32_t, const char16_t* text, int length, char* buffer,
                        int room, const char* default_character, bool* default_used) {
  if (default_used) *default_used = false;
  bool good = text && length >= -1 && length != 0 && room >= 0 && (buffer || room == 0) &&
              (code_page == kAnsi || code_page == kUtf8);
  if (!good) return Fail(kErrorInvalidParameter);
  size_t size = length == -1 ? wcslen(text) + 1 : static_cast<size_t>(length);
  if (code_page == kUtf8) {
    return Answer(room == 0 ? Transcode<false>(text, size, buffer, SIZE_MAX)
                            : Transcode<true>(text, size, buffer, room));
  }
  if (room > 0 && size > static_cast<size_t>(room)) return Answer(kNoRoom);
  bool without_form = false;
  char replacement = default_character ? *default_character : '?';
  if (room > 0) {
    CopyAnsi(text, size, buffer, [&](char16_t c) {
      int byte = AnsiFromWide(c);
      without_form |= byte < 0;
      return byte < 0 ? replacement : static_cast<char>(byte);
    });
  } else if (default_used) {
    without_form = std::any_of(text, text + size, [](char16_t c) { return AnsiFromWide(c) < 0; });
  }
  if (default_used) *default_used = without_form;
  return Answer(static_cast<int64_t>(size));
}

size_t Utf8CharacterSize(std::string_view bytes) {
  if (bytes.empty()) return 0;
  if (static_cast<uint8_t>(bytes[0]) < 0x80) return 1;
  const Decoded first = DecodeLong(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  return first.bad ? 0 : first.length;
}

std::u16string Utf16(std::string_view utf8) {
  std::u16string text(utf8.size(), 0);  // never more units than bytes
  auto bytes = reinterpret_cast<const uint8_t*>(utf8.data());
  text.resize(Transcode<true>(bytes, utf8.size(), text.data(), text.size()));
  return text;
}

std::string Utf8(std::u16string_view text) {
  std::string bytes(Transcode<false>(text.data(), text.size(), static_cast<char*>(nullptr), SIZE_MAX), 0);
  Transcode<true>(text.data(), text.size(), bytes.data(), bytes.size());
  return bytes;
}

}  // namespace platform
