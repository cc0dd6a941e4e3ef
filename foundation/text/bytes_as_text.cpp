// Bytes as hexadecimal, base32 and base64 text, and the hash of a text (zqkrnl/strcode.h).
#include "zqkrnl/strcode.h"

#include <algorithm>

#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "zqkrnl/mem.h"

namespace {

// ---- Alphabets

constexpr char16_t kBase32Digits[] = u"WX23456789ABCDEFGHYJKLMNZPQRSTUV";
constexpr char16_t kBase64Digits[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr DigitValues kXmlHexValues(kHexCapitals);
constexpr DigitValues kBase32Values(kBase32Digits, true);
constexpr DigitValues kBase64Values(kBase64Digits);

// ---- Hexadecimal

char16_t* WriteHexByte(uint8_t byte, char16_t* text) { return WriteDigits<16>(byte, 2, text, kHexCapitals); }

// Reads two hexadecimal digits. Returns false when they are none.
bool ReadHexByte(const DigitValues& values, const char16_t* text, uint8_t& byte) {
  // The second unit is read only after the first proved to be a digit, so a text that breaks off
  // within a pair is not read past its terminator. "A7" gives 10 << 4 | 7 = 0xA7.
  uint8_t high = values[text[0]];
  if (high == kNoDigit) return false;
  uint8_t low = values[text[1]];
  if (low == kNoDigit) return false;
  byte = static_cast<uint8_t>(high << 4 | low);
  return true;
}

// Passed as `room`, the same value sets no practical limit, which the measuring pass uses.
constexpr uint32_t kBadHex = 0xFFFFFFFF;

// Reads hexadecimal text and returns the number of its bytes, which it only counts for null `bytes`. Returns
// kBadHex for bad text or more than `room` bytes.
uint32_t ReadHex(const char16_t* text, uint8_t* bytes, uint32_t room) {
  uint32_t count = 0;
  for (;;) {
    while (*text == u' ' || *text == u',') ++text;
    // The end is tested before the room, so a text that exactly fills the buffer is accepted.
    // Blanks and commas may stand between pairs but not within one: "A1,B2" gives two bytes, "A 1"
    // is refused.
    if (*text == 0) return count;
    uint8_t byte;
    if (count == room || !ReadHexByte(kHexValues, text, byte)) return kBadHex;
    if (bytes) bytes[count] = byte;
    ++count;
    text += 2;
  }
}

// ---- Base64

// Writes the first `count` of the bytes that a group of four digits stands for.
void WriteGroup(uint32_t bits, uint32_t count, uint8_t* bytes) {
  for (uint32_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(bits >> (16 - 8 * i));
}

}  // namespace

// With a null `*bytes` the text is read twice, first to measure and then to fill a new block that
// passes to the caller. Otherwise `*size` gives the room of the caller's buffer, which may be
// partly written when the text turns out bad. Answers -1 for bad text or too little room, 1 when
// memory runs out.
int32_t StrCnvHexCompressedF(const char16_t* text, uint8_t** bytes, uint32_t* size) {
  bool is_own_block = !*bytes;
  uint32_t room = *size;
  if (is_own_block) {
    room = ReadHex(text, nullptr, kBadHex);
    if (room == kBadHex) return -1;
    *bytes = static_cast<uint8_t*>(MemAllocP(room));
    if (!*bytes) return 1;
  }
  uint32_t count = ReadHex(text, *bytes, room);
  if (count == kBadHex) return -1;
  *size = count;
  return 0;
}

int32_t StrCnvHexExpandedF(const uint8_t* bytes, uint32_t count, char16_t** text, uint32_t size) {
  // Each byte takes two digits and a blank, and the last blank counts for the terminator: two
  // bytes need 6 units, as in "0A FF". No bytes still need 1. The product is 64 bits wide so that
  // a large count cannot wrap.
  uint64_t needed = std::max(uint64_t{count} * 3, uint64_t{1});
  if (*text) {
    if (needed > size) return -1;
  } else {
    *text = NewText(needed - 1);
    if (!*text) return 1;
  }
  char16_t* next = *text;
  for (uint32_t i = 0; i < count; ++i) {
    next = WriteHexByte(bytes[i], next);
    *next++ = u' ';
  }
  // The last blank gives its place to the terminator.
  (*text)[needed - 1] = 0;
  return 0;
}

// `length` counts units, two for each byte, and no separators are allowed. Bytes before a bad pair
// have already been written.
ResultCode StrCnvXmlHexToBinF(const char16_t* text, uint32_t length, uint8_t* bytes) {
  if (length % 2 != 0) return kBadParameter;
  for (const char16_t* end = text + length; text != end; text += 2) {
    if (!ReadHexByte(kXmlHexValues, text, *bytes++)) return kBadParameter;
  }
  return kSuccess;
}

void StrCnvBinToXmlHexV(const uint8_t* bytes, uint32_t count, char16_t* text) {
  for (uint32_t i = 0; i < count; ++i) text = WriteHexByte(bytes[i], text);
  *text = 0;
}

// The bytes are one stream of bits, the lowest bit of the first byte first.

void StrCnvToBase32V(const uint8_t* bytes, char16_t* text, uint32_t characters) {
  // The low `count` bits of `bits` wait for output. A new byte goes above them, and only when
  // fewer than five are left, so eight characters read exactly five bytes. 0xFF, 0x01 begin with
  // digit 31, "V"; the remaining 7 | 1 << 3 = 15 gives "F".
  uint32_t bits = 0, count = 0;
  for (uint32_t i = 0; i < characters; ++i) {
    if (count < 5) {
      bits |= uint32_t{*bytes++} << count;
      count += 8;
    }
    *text++ = kBase32Digits[bits % 32];
    bits /= 32;
    count -= 5;
  }
  *text = 0;
}

int32_t StrCnvFromBase32F(const char16_t* text, uint8_t* bytes, uint32_t characters) {
  uint32_t bits = 0, count = 0;
  for (uint32_t i = 0; i < characters; ++i) {
    uint32_t value = kBase32Values[text[i]];
    if (value == kNoDigit) return -1;
    bits |= value << count;
    count += 5;
    if (count >= 8) {
      *bytes++ = static_cast<uint8_t>(bits);
      bits >>= 8;
      count -= 8;
    }
  }
  // Leftover bits still make a byte, so `bytes` needs room for characters * 5 / 8, rounded up.
  // "VF" gives 0xFF and then 0x01 from the last two bits.
  if (count > 0) *bytes = static_cast<uint8_t>(bits);
  return 0;
}

uint32_t StrCnvToBase64U(const uint8_t* bytes, uint32_t count, char16_t* text) {
  // Every started group of three bytes takes four characters: 4 bytes give 8. The terminator is
  // not counted, so the buffer needs one unit more.
  uint64_t length = (uint64_t{count} + 2) / 3 * 4;
  if (length > UINT32_MAX) return 0;
  if (!text) return static_cast<uint32_t>(length);
  for (; count >= 3; count -= 3, bytes += 3) {
    uint32_t bits = bytes[0] << 16 | bytes[1] << 8 | bytes[2];
    for (int shift = 18; shift >= 0; shift -= 6) *text++ = kBase64Digits[bits >> shift & 63];
  }
  if (count > 0) {
    // Missing bytes count as zero bits, and "=" replaces the digits that would hold nothing else.
    // The single byte 0x4D gives digits 19 and 16, hence "TQ==".
    uint32_t bits = bytes[0] << 16 | (count == 2 ? bytes[1] << 8 : 0);
    *text++ = kBase64Digits[bits >> 18];
    *text++ = kBase64Digits[bits >> 12 & 63];
    *text++ = count == 2 ? kBase64Digits[bits >> 6 & 63] : u'=';
    *text++ = u'=';
  }
  *text = 0;
  return static_cast<uint32_t>(length);
}

// Null `bytes` only measures, with the same checks. When bad text is refused, earlier groups may
// already be written.
uint32_t StrCnvFromBase64U(const char16_t* text, uint8_t* bytes) {
  uint32_t size = 0;
  uint32_t bits = 0, digits = 0, padding = 0;  // of the current group
  for (; *text; ++text) {
    if (IsWhiteSpace(*text)) continue;
    if (*text == u'=') {
      // Padding needs at least two digits before it, since one digit holds only six bits, and may
      // not take the group beyond four characters.
      if (digits < 2 || digits + ++padding > 4) return kNotBase64;
      continue;
    }
    uint32_t value = kBase64Values[*text];
    if (value == kNoDigit || padding > 0) return kNotBase64;
    bits = bits << 6 | value;
    if (++digits < 4) continue;
    if (bytes) WriteGroup(bits, 3, bytes + size);
    size += 3;
    bits = digits = 0;
  }
  if ((digits + padding) % 4 != 0) return kNotBase64;
  if (digits == 0) return size;
  // The shift puts the digits where a full group would have them. For "TQ==" the 12 bits 0x4D0
  // become 0x4D0000, and digits - 1 = 1 byte is written, 0x4D.
  if (bytes) WriteGroup(bits << 6 * padding, digits - 1, bytes + size);
  return size + digits - 1;
}

uint32_t StrComputeStrHashU(const char16_t* text, uint32_t ignore_case) {
  // 0xDF clears the bit in which "a" (0x61) and "A" (0x41) differ. It also drops the upper byte
  // and makes pairs such as "[" and "{" equal, so equal hashes do not prove equal texts.
  const uint32_t mask = ignore_case ? 0xDF : 0xFFFF;
  uint32_t hash = 5381;
  for (; *text; ++text) hash = (hash * 33) ^ (*text & mask);
  return hash;
}
