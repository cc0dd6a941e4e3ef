// Messages to the user, as the kernel's own code sends them.
#pragma once

#include "zqkrnl/argument.h"
#include "zqkrnl/base.h"

// Shows a numbered message of the kernel's table (the row's first letter is its class) and answers the
// button.
int32_t ShowMessage(uint32_t number, FormatArguments arguments, uint32_t style = kIconExclamation);
// Writes a numbered message, without its class letter, into `size` units with the terminator; answers the
// length.
uint32_t FormatMessage(uint32_t number, char16_t* output, uint32_t size, FormatArguments arguments);
// Shows a text of the application by its name. A text that comes from data is never the format.
int32_t ShowAtomMessage(const char16_t* atom, FormatArguments arguments, uint32_t style);

// Texts that are built in code exist in French and in one other language.
struct TwoLanguages {
  const char16_t* french;
  const char16_t* other;
  const char16_t* Now() const;  // by the current language
};
