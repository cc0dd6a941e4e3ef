// Conversions between UTF-16, Windows-1252 (the "ANSI" code page on every machine) and UTF-8.
#pragma once

#include "platform/base.h"

namespace platform {

enum : uint32_t { kAnsi = 0, kUtf8 = 65001 };
enum : uint32_t { MB_ERR_INVALID_CHARS = 8 };  // a bad UTF-8 sequence makes the call fail

// Both convert `length` units, or with -1 all up to the terminator, which is converted and counted, too. They
// return the number of units written, and with room 0 only the number needed. 0 is a failure:
// kErrorInsufficientBuffer when the room is too small, beyond which nothing is written.
int MultiByteToWideChar(uint32_t code_page, uint32_t flags, const char* bytes, int length, char16_t* buffer,
                        int room);
// A character that ANSI lacks becomes `default_character` ("?" for null) and sets `default_used`.
int WideCharToMultiByte(uint32_t code_page, uint32_t flags, const char16_t* text, int length, char* buffer,
                        int room, const char* default_character = nullptr, bool* default_used = nullptr);

char16_t WideFromAnsi(uint8_t byte);
// Returns the ANSI byte of a character, or -1 when it has none.
int AnsiFromWide(char16_t c);

// Returns the number of bytes of the UTF-8 character at the start of a text, or 0 when there is none.
size_t Utf8CharacterSize(std::string_view bytes);

std::u16string Utf16(std::string_view utf8);
std::string Utf8(std::u16string_view text);

}  // namespace platform
