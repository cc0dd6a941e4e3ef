// The formatter of every text with directives (strfmt.h lists them). A text that comes from data is never the
// format: it is the argument of a %s.
#pragma once

#include <cstdarg>
#include <memory_resource>
#include <vector>

#include "zqkrnl/argument.h"

// Formats into at most `size` units with the terminator, and returns the length. A piece that does not fit is
// left out whole, only %s and %S are cut. A directive whose argument is missing or of another kind writes
// nothing. With `join_line_ends` each run of CR and LF in the format is written as one CR LF.
uint32_t FormatInto(char16_t* output, uint32_t size, const char16_t* format, FormatArguments arguments,
                    bool join_line_ends = false);
template <uint32_t N>
uint32_t FormatInto(char16_t (&output)[N], const char16_t* format, FormatArguments arguments) {
  return FormatInto(output, N, format, arguments);
}

inline constexpr uint32_t kHandleTextLength = 21;
// Writes "0x%08X:0x%08X" without a terminator.
void WriteHandleText(uint64_t handle, char16_t* output);

// The variable arguments of an exported function as a counted list: the format tells how many there are and
// of what kind. kOfData marks a format that the caller may not have written (an application's text): it can
// ask for more than was given, so a text that can't be read is taken as missing.
class VariableArguments {
 public:
  enum class Format { kOfCaller, kOfData };

  VariableArguments(const char16_t* format, va_list arguments, Format origin = Format::kOfCaller);

  operator FormatArguments() const { return FormatArguments(list_.data(), list_.size()); }

 private:
  std::byte space_[32 * sizeof(FormatArgument)];
  std::pmr::monotonic_buffer_resource memory_{space_, sizeof(space_)};
  std::pmr::vector<FormatArgument> list_ = std::pmr::vector<FormatArgument>(&memory_);
};
