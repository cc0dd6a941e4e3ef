// Messages to the user, as the kernel's own code sends them.
#pragma once

#include "zqkrnl/argument.h"
#include "zqkrnl/base.h"

inline constexpr uint32_t kMostMessageLength = 1024;

// Shows a numbered message of the kernel's table (the row's first letter is its class) and returns the button
// that was chosen.
int32_t ShowMessage(uint32_t number, FormatArguments arguments, uint32_t style = kIconExclamation);
// Writes a numbered message, without its class letter, into `size` units with the terminator; returns the
// length.
uint32_t FormatMessage(uint32_t number, char16_t* output, uint32_t size, FormatArguments arguments);
// Shows a text of the application by its name. A text that comes from data is never the format.
int32_t ShowAtomMessage(const char16_t* atom, FormatArguments arguments, uint32_t style);
// Shows a free text under a title, or under the program's name for null.
int32_t ShowText(const char16_t* format, const char16_t* title, uint32_t style, FormatArguments arguments);

// Formats a text. This is the formatter with the parameters that the trace module expects.
uint32_t FormatTraceText(const char16_t* format, char16_t* output, uint32_t size, FormatArguments arguments);

// A numbered message of a module's table (null: the kernel's) with the tags replaced.
struct NumberedMessage {
  char16_t text[kMostMessageLength + 1];  // class letter, then the format

  const char16_t* format() const { return text[0] ? text + 1 : text; }
};
// Returns false when there is no such message. This is reported, and `report_answer` is what the report
// returned.
bool LoadMessage(ModuleHandle module, uint32_t number, NumberedMessage& message, int32_t& report_answer);
int32_t ShowLoadedMessage(const NumberedMessage& message, uint32_t style, FormatArguments arguments);
// Returns the text of an application's message that is still to be shown. It is null when the application has
// shown the message itself, or has none of that name and the user was told so.
const char16_t* FindAtomMessage(const char16_t* atom);

// Texts that are built in code exist in French and in one other language.
struct TwoLanguages {
  const char16_t* french;
  const char16_t* other;
  const char16_t* Now() const;  // the text in the current language
};
