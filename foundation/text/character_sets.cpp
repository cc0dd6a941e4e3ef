// Conversions between UTF-16, UTF-8 and ANSI (zqkrnl/strcnv.h).
//
// The platform converts; here are the forms that callers know. Between ANSI and UTF-8 the path leads through
// UTF-16, piece by piece, so that no text needs memory of its own.
#include "zqkrnl/strcnv.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "platform/code_page.h"
#include "zqkrnl/mem.h"

namespace {

using platform::kAnsi;
using platform::kUtf8;

constexpr size_t kPiece = 16384;
constexpr size_t kWideRoom = kPiece + 300;  // conversions are fastest with some room to spare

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

// Copies a text of nothing but ASCII, which is the same in every 8-bit encoding, and returns its size.
uint32_t CopyAscii(std::string_view text, char* buffer) {
  if (buffer && buffer != text.data()) std::memcpy(buffer, text.data(), text.size());
  return static_cast<uint32_t>(text.size());
}

bool ContinuesCharacter(char c) { return (c & 0xC0) == 0x80; }

// Takes a piece of UTF-8 that ends between two characters.
std::string_view TakePiece(std::string_view& utf8) {
  size_t length = std::min(utf8.size(), kPiece);
  if (length < utf8.size()) {
    // A character has at most three bytes after its first one. More in a row are no text: any place among
    // them will do.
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

// Turns kToTerminator into -1, which means the same to the platform. It refuses other lengths above 2 GB.
int PlatformLength(size_t length) { return static_cast<int>(length); }
// Tells the platform how much room a buffer has: always enough for its text. Room 0 asks for the size only.
int PlatformRoom(const void* buffer) { return buffer ? INT_MAX : 0; }

// These two return the size of the result, and write it when there is a buffer.

uint64_t Utf8FromAnsi(std::string_view ansi, char* utf8) {
  uint64_t size = 0;
  while (!ansi.empty()) {
    std::string_view piece = ansi.substr(0, kPiece);
    ansi.remove_prefix(piece.size());
    char16_t wide[kPiece];
    int length =
        platform::MultiByteToWideChar(kAnsi, 0, piece.data(), PlatformLength(piece.size()), wide, kPiece);
    char* output = utf8 ? utf8 + size : nullptr;
    size += platform::WideCharToMultiByte(kUtf8, 0, wide, length, output, PlatformRoom(output));
  }
  return size;
}

uint64_t AnsiFromUtf8(std::string_view utf8, char* ansi) {
  uint64_t size = 0;
  while (!utf8.empty()) {
    std::string_view piece = TakePiece(utf8);
    char16_t wide[kWideRoom];
    int length =
        platform::MultiByteToWideChar(kUtf8, 0, piece.data(), PlatformLength(piece.size()), wide, kWideRoom);
    if (ansi) platform::WideCharToMultiByte(kAnsi, 0, wide, length, ansi + size, length);
    size += length;
  }
  return size;
}

uint32_t Answer(uint64_t size) {
  return size > 0 && size < kNotConverted ? static_cast<uint32_t>(size) : kNotConverted;
}

// Converts a text into a new block, where `extra` zeros follow it. `convert` is one of the exported
// conversions: it first measures the text, and then converts it.
template <class Input, class Output>
Output* ConvertToBlock(uint32_t (*convert)(const Input*, uint32_t, Output*), const Input* text,
                       uint32_t length, uint32_t extra, uint32_t* size_out) {
  uint32_t size = convert(text, length, nullptr);
  uint64_t units = size == kNotConverted ? 0 : uint64_t{size} + extra;
  if (size_out) *size_out = static_cast<uint32_t>(units);
  if (units == 0) return nullptr;
  auto block = static_cast<Output*>(MemAllocP(units * sizeof(Output)));
  if (block) convert(text, length, block);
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
  if (length == 0) return 0;
  return Answer(
      platform::MultiByteToWideChar(kUtf8, 0, utf8, PlatformLength(length), buffer, PlatformRoom(buffer)));
}

uint32_t StrCnvUTF16ToUTF8U(const char16_t* text, uint32_t length, char* buffer) {
  if (length == 0) return 0;
  return Answer(
      platform::WideCharToMultiByte(kUtf8, 0, text, PlatformLength(length), buffer, PlatformRoom(buffer)));
}

uint32_t StrCnvAnsiToUTF8U(const char* ansi, uint32_t length, char* buffer) {
  std::string_view text = BytesOf(ansi, length);
  if (text.empty()) return 0;
  if (IsAscii(text)) return CopyAscii(text, buffer);
  if (buffer == ansi) {
    // The text grows in its own buffer: it is moved to the end of that, and read from there.
    char* moved = buffer + Utf8FromAnsi(text, nullptr) - text.size();
    std::memmove(moved, text.data(), text.size());
    text = {moved, text.size()};
  }
  return Answer(Utf8FromAnsi(text, buffer));
}

uint32_t StrCnvUTF8ToAnsiU(const char* utf8, uint32_t length, char* buffer) {
  std::string_view text = BytesOf(utf8, length);
  if (text.empty()) return 0;
  return IsAscii(text) ? CopyAscii(text, buffer) : Answer(AnsiFromUtf8(text, buffer));
}

char16_t* StrCnvUTF8ToUTF16Psz(const char* utf8, uint32_t length, uint32_t* count) {
  return ConvertToBlock(StrCnvUTF8ToUTF16U, utf8, length, 0, count);
}

char* StrCnvUTF16ToUTF8Psz(const char16_t* text, uint32_t length, uint32_t* size) {
  return ConvertToBlock(StrCnvUTF16ToUTF8U, text, length, 0, size);
}

char* StrCnvAnsiToUTF8Psz(const char* ansi, uint32_t length, uint32_t* size) {
  if (length == kToTerminator) length = static_cast<uint32_t>(std::strlen(ansi));
  return ConvertToBlock(StrCnvAnsiToUTF8U, ansi, length, 1, size);
}

char* StrCnvUTF8ToAnsiPsz(const char* utf8, uint32_t length, uint32_t* size) {
  return ConvertToBlock(StrCnvUTF8ToAnsiU, utf8, length, 1, size);
}

ResultCode StrCnvUnicodeToAnsiF(const char16_t* text, uint32_t length, char* buffer) {
  if (length == 0) return kSuccess;
  int size = platform::WideCharToMultiByte(kAnsi, 0, text, PlatformLength(length), buffer, INT_MAX);
  return size > 0 ? kSuccess : kOverflow;
}

uint32_t StrCnvAnsiToUnicodeV(const char* ansi, uint32_t length, char16_t* buffer) {
  if (length == 0) return 0;
  return platform::MultiByteToWideChar(kAnsi, 0, ansi, PlatformLength(length), buffer, INT_MAX);
}
