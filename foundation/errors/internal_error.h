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
// The same with a detail of its own. The format is the kernel's text, never data.
void ReportAndBreak(uint32_t place, const char16_t* format, FormatArguments arguments);
// A caller left out an argument.
inline void ReportMissing(uint32_t place) { ReportAndBreak(kBadParameter, place); }
// The same; hands back what the function answers then.
template <class Answer>
Answer ReportMissing(uint32_t place, Answer answer) {
  ReportMissing(place);
  return answer;
}

// True when the result is 0; anything else is reported.
inline bool Expect(ResultCode result, uint32_t place) {
  if (result == kSuccess) [[likely]]
    return true;
  ReportAndBreak(result, place);
  return false;
}

// The report itself: true when the user asks for a debugger break. A null format gives no detail.
bool ReportInternalError(uint32_t place, const char16_t* format, FormatArguments arguments);

// Ends the process with the program's exit code, the data instance first.
void EndProcess();
