// Reports of what should not happen, as the kernel's own code makes them.
#pragma once

#include "foundation/errors/places.h"
#include "zqkrnl/argument.h"
#include "zqkrnl/base.h"

// Reports a sub-call's unexpected result and breaks into the debugger when the user asks for it. A database
// that fails is no error of the program: that is told in the user's words. kAlreadyShown is not told again.
void ReportAndBreak(ResultCode result, uint32_t place, const char16_t* format, FormatArguments arguments);
inline void ReportAndBreak(ResultCode result, uint32_t place, const char16_t* format = u"%d") {
  ReportAndBreak(result, place, format, {result});
}
// Reports an internal error with a detail that tells more than a result code. The format is the kernel's
// text, never data.
void ReportAndBreak(uint32_t place, const char16_t* format, FormatArguments arguments);
// Reports that a caller has left out an argument.
inline void ReportMissing(uint32_t place) { ReportAndBreak(kBadParameter, place); }
// Reports the same, and returns `answer`, so that a function can report and return in one statement.
template <class Answer>
Answer ReportMissing(uint32_t place, Answer answer) {
  ReportMissing(place);
  return answer;
}

// Returns true when the result is kSuccess, and reports any other.
inline bool Expect(ResultCode result, uint32_t place) {
  if (result == kSuccess) [[likely]]
    return true;
  ReportAndBreak(result, place);
  return false;
}

// Shows a report, and returns true when the user asks for a debugger break. A null format gives no detail.
bool ReportInternalError(uint32_t place, const char16_t* format, FormatArguments arguments);

// Ends the data instance, and then the process with the program's exit code.
void EndProcess();
