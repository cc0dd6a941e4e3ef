// The ends of lines in a value: CR or, from other programs, LF or both. Every edit has its own.
#pragma once

#include <string>

// Returns the value with CR LF at the end of each line, as the edit control wants it.
std::u16string WithLineFeeds(std::u16string_view value);
// Returns an edited text, whatever ends its lines, with those of the former value: each line keeps the end
// that it had there, and a new one gets that of the first line, or CR.
std::u16string WithFormerLineEnds(std::u16string_view edited, std::u16string_view former_value);
