// The platform converts; here are the forms that callers know. Between ANSI and UTF-8 the road leads through
// UTF-16, piece by piece, so that no text needs memory of its own.
#include "zqkrnl/strcnv.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "platform/codepage.h"
#include "zqkrnl/mem.h"

namespace {

using platform::kAnsi;
using platform::kUtf8;

constexpr size_t kPiece = 2048;
constexpr size_t kWideRoom = kPiece + 64;  // conversions are fastest with some room to spare

std::string_view BytesOf(const char* text, uint32_t length) {
  return length == kToTerminator ? std::string_view(text, std::strlen(text) + 1)
                                 : std::string_view(text, length);
}

bool IsAscii(std::string_view text) {
  char any = 0;
  for (char c : text) any |= c;
  return any >= 0;
}
static_assert(CHAR_MIN < 0);

// ---- ANSI to UTF-8

uint64_t Utf8Size(std::string_view ansi) {
  uint64_t size = ansi.size();
  for (char c : ansi) {
    if (c >= 0) continue;
    size += platform::WideFromAnsi(static_cast<uint8_t>(c)) < 0x800 ? 1 : 2;
  }
  return size;
}

// Writes the last piece first, so that a text can grow in its own buffer.
void WriteUtf8Before(char* end, std::string_view ansi) {
  while (!ansi.empty()) {
    std::string_view piece = ansi.substr(ansi.size() - std::min(ansi.size(), kPiece));
    ansi.remove_suffix(piece.size());
    char16_t wide[kWideRoom];
    char utf8[3 * kPiece];
    int length = platform::MultiByteToWideChar(kAnsi, 0, piece.data(), static_cast<int>(piece.size()), wide,
                                               kWideRoom);
    int size = platform::WideCharToMultiByte(kUtf8, 0, wide, length, utf8, sizeof utf8);
    end -= size;
    std::memcpy(end, utf8, size);
  }
}

// ---- UTF-8 to ANSI

bool ContinuesCharacter(char c) { return (c & 0xC0) == 0x80; }

// Takes a piece that ends between two characters.
std::string_view TakePiece(std::string_view& utf8) {
  size_t length = std::min(utf8.size(), kPiece);
  if (length < utf8.size()) {
    // More than three bytes in a row continue nothing: any place among them will do.
    for (size_t back = 0; back <= 3; ++back) {
      if (ContinuesCharacter(utf8[length - back])) continue;
      length -= back;
      break;
    }
  }
  std::string_view piece = utf8.substr(0, length);
  utf8.remove_prefix(length);
  return piece;
}

void WriteAnsi(char* ansi, std::string_view utf8) {
  while (!utf8.empty()) {
    std::string_view piece = TakePiece(utf8);
    char16_t wide[kWideRoom];
    int length = platform::MultiByteToWideChar(kUtf8, 0, piece.data(), static_cast<int>(piece.size()), wide,
                                               kWideRoom);
    ansi += platform::WideCharToMultiByte(kAnsi, 0, wide, length, ansi, length);
  }
}

// ---- The four conversions. Without a buffer they answer the size of the result, which is the size of the
// buffer in a second call.

template <class Input, class Output>
using Conversion = uint32_t (*)(const Input* text, uint32_t length, Output* buffer, uint32_t size);

// For the platform all bits set are -1, which means the same, and other lengths above 2 GB are refused.
uint32_t Answer(int converted) { return converted > 0 ? converted : kNotConverted; }

uint32_t Utf8ToUtf16(const char* utf8, uint32_t length, char16_t* buffer, uint32_t size) {
  return Answer(platform::MultiByteToWideChar(kUtf8, 0, utf8, static_cast<int>(length), buffer,
                                              static_cast<int>(size)));
}

uint32_t Utf16ToUtf8(const char16_t* text, uint32_t length, char* buffer, uint32_t size) {
  return Answer(platform::WideCharToMultiByte(kUtf8, 0, text, static_cast<int>(length), buffer,
                                              static_cast<int>(size)));
}

uint32_t AnsiToUtf8(const char* ansi, uint32_t length, char* buffer, uint32_t size) {
  std::string_view text = BytesOf(ansi, length);
  if (!buffer) return static_cast<uint32_t>(std::min<uint64_t>(Utf8Size(text), kNotConverted));
  if (size == text.size()) {
    std::memmove(buffer, text.data(), size);
  } else {
    WriteUtf8Before(buffer + size, text);
  }
  return size;
}

uint32_t Utf8ToAnsi(const char* utf8, uint32_t length, char* buffer, uint32_t size) {
  if (!buffer) return Utf8ToUtf16(utf8, length, nullptr, 0);  // a byte for each unit
  WriteAnsi(buffer, BytesOf(utf8, length));
  return size;
}

// ---- The forms of their results

template <class Input, class Output>
uint32_t ConvertToBuffer(Conversion<Input, Output> convert, const Input* text, uint32_t length,
                         Output* buffer) {
  if (length == 0) return 0;
  uint32_t size = convert(text, length, nullptr, 0);
  return buffer && size != kNotConverted ? convert(text, length, buffer, size) : size;
}

// The result is followed by `extra` zeros, which `size_out` counts.
template <class Input, class Output>
Output* ConvertToBlock(Conversion<Input, Output> convert, const Input* text, uint32_t length, uint32_t extra,
                       uint32_t* size_out) {
  uint32_t size = length == 0 ? 0 : convert(text, length, nullptr, 0);
  uint64_t units = size == kNotConverted ? 0 : uint64_t{size} + extra;
  if (size_out) *size_out = static_cast<uint32_t>(units);
  if (units == 0) return nullptr;
  auto block = static_cast<Output*>(MemAllocP(units * sizeof(Output)));
  if (block && size > 0) convert(text, length, block, size);
  return block;
}

}  // namespace

uint32_t StrGetUTF8CharCountU(const char* utf8, uint32_t length) {
  std::string_view bytes = BytesOf(utf8, length);
  return static_cast<uint32_t>(bytes.size() - std::count_if(bytes.begin(), bytes.end(), ContinuesCharacter));
}

uint32_t StrGetUTF16ToUTF8SizeU(const char16_t* text, uint32_t length) {
  return StrCnvUTF16ToUTF8U(text, length, nullptr);
}

bool StrIsUTF8StrAnsiB(const char* text) { return IsAscii(text); }

uint32_t StrCnvUTF8ToUTF16U(const char* utf8, uint32_t length, char16_t* buffer) {
  return ConvertToBuffer(Utf8ToUtf16, utf8, length, buffer);
}
uint32_t StrCnvUTF16ToUTF8U(const char16_t* text, uint32_t length, char* buffer) {
  return ConvertToBuffer(Utf16ToUtf8, text, length, buffer);
}
uint32_t StrCnvAnsiToUTF8U(const char* ansi, uint32_t length, char* buffer) {
  return ConvertToBuffer(AnsiToUtf8, ansi, length, buffer);
}
uint32_t StrCnvUTF8ToAnsiU(const char* utf8, uint32_t length, char* buffer) {
  return ConvertToBuffer(Utf8ToAnsi, utf8, length, buffer);
}

char16_t* StrCnvUTF8ToUTF16Psz(const char* utf8, uint32_t length, uint32_t* count) {
  return ConvertToBlock(Utf8ToUtf16, utf8, length, 0, count);
}
char* StrCnvUTF16ToUTF8Psz(const char16_t* text, uint32_t length, uint32_t* size) {
  return ConvertToBlock(Utf16ToUtf8, text, length, 0, size);
}
char* StrCnvAnsiToUTF8Psz(const char* ansi, uint32_t length, uint32_t* size) {
  if (length == kToTerminator) length = static_cast<uint32_t>(std::strlen(ansi));
  return ConvertToBlock(AnsiToUtf8, ansi, length, 1, size);
}
char* StrCnvUTF8ToAnsiPsz(const char* utf8, uint32_t length, uint32_t* size) {
  return ConvertToBlock(Utf8ToAnsi, utf8, length, 1, size);
}

// ANSI and UTF-16 need the same number of units, so the platform may be told of any room.

ResultCode StrCnvUnicodeToAnsiF(const char16_t* text, uint32_t length, char* buffer) {
  if (length == 0) return kSuccess;
  int size = platform::WideCharToMultiByte(kAnsi, 0, text, static_cast<int>(length), buffer, INT_MAX);
  return size > 0 ? kSuccess : kOverflow;
}

uint32_t StrCnvAnsiToUnicodeV(const char* ansi, uint32_t length, char16_t* buffer) {
  if (length == 0) return 0;
  return platform::MultiByteToWideChar(kAnsi, 0, ansi, static_cast<int>(length), buffer, INT_MAX);
}
