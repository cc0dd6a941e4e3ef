// Conversions between UTF-16, Windows-1252 (the "ANSI" code page on every machine) and UTF-8.
#pragma once

#include "platform/base.h"

namespace platform {

enum : uint32_t { kAnsi = 0, kUtf8 = 65001 };
enum : uint32_t { MB_ERR_INVALID_CHARS = 8 };  // a bad UTF-8 sequence makes the call fail

// Length -1 goes through the terminator, which is converted and counted. Room 0 answers only the size.
// Answers the number written; 0 is a failure (122 when the room is too small, nothing is written beyond it).
int MultiByteToWideChar(uint32_t code_page, uint32_t flags, const char* bytes, int length, char16_t* buffer,
                        int room);
// A character without a form in ANSI becomes `default_character` ("?" for null) and sets `default_used`.
int WideCharToMultiByte(uint32_t code_page, uint32_t flags, const char16_t* text, int length, char* buffer,
                        int room, const char* default_character = nullptr, bool* default_used = nullptr);

char16_t WideFromAnsi(uint8_t byte);
// The ANSI byte of a character, or -1 when it has none.
int AnsiFromWide(char16_t c);

// Bytes of the UTF-8 character at the start of a text; 0 when there is none.
size_t Utf8CharacterSize(std::string_view bytes);

// For the layer itself and for tests.
std::u16string Utf16(std::string_view utf8);
std::string Utf8(std::u16string_view text);

}  // namespace platform
