// What the set-up tool says to whoever runs it, and asks.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

inline std::string Utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }
inline std::u16string Utf16(const std::string& text) { return std::filesystem::path(text).u16string(); }

// Prints "SUBJECT REASON" as an error, and returns false.
bool Refuse(const std::string& subject, const std::string& reason);

// Reads a line of the standard input, which nobody sees while it is typed.
std::u16string AskForSecret(const std::string& what);
