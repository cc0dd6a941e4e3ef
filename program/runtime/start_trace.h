// Lines on the trace channel "General\StartUp". Each begins with the number of the data instance.
#pragma once

#include "siblings/trace.h"
#include "zqkrnl/mis.h"

inline void TraceStartLine(const char16_t* format, FormatArguments arguments) {
  siblings::TraceChannel* channel = nullptr;
  siblings::TraceOpenChannelF(u"General\\StartUp", 1, 0, 1, &channel);
  siblings::TraceWriteV(channel, 1, format, arguments);
}

// Writes the step with its status, which it returns.
inline ResultCode TraceStartStep(const char16_t* step, ResultCode status = kSuccess) {
  TraceStartLine(u"[%d] - %s. Status=%d\n", {MisGetCurDataInstIdU(), step, status});
  return status;
}
