// The formatter core behind every text with directives (%s, %S, %d, %X, %h ...).
#pragma once

#include <string>
#include <string_view>

#include "zqkrnl/argument.h"

// Formats into at most `size` units with the terminator; answers the length. A piece that does not fit is
// left out whole, only %s and %S are cut. A directive whose argument is missing or of another kind writes
// nothing. With `join_line_ends` each run of CR and LF in the format is written as one CR LF.
uint32_t FormatInto(char16_t* output, uint32_t size, const char16_t* format, const FormatArgument* arguments,
                    size_t count, bool join_line_ends = false);

inline uint32_t FormatInto(char16_t* output, uint32_t size, const char16_t* format,
                           FormatArguments arguments) {
  return FormatInto(output, size, format, arguments.begin(), arguments.size());
}
template <uint32_t N>
uint32_t FormatInto(char16_t (&output)[N], const char16_t* format, FormatArguments arguments) {
  return FormatInto(output, N, format, arguments);
}
