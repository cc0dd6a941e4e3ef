// Trace module: lines on named channels. Off by default; a line costs one comparison while its channel is
// off.
#pragma once

#include <span>

#include "zqkrnl/argument.h"
#include "zqkrnl/base.h"

namespace siblings {

// Channel records stay valid until the process ends, so late uses are harmless.
struct TraceChannel {
  uint16_t tag;
  uint16_t registration_level;  // the highest level that the channel knows
  uint16_t level;               // 0 off, 1 brief, 2 detailed
};
inline bool TraceIsEnabled(const TraceChannel* channel) { return channel && channel->level > 0; }

ResultCode TraceInitTaskF(uint32_t instance);
void TraceCleanUpTaskV(uint32_t flag);

// A name that is already open gives the same channel and 0. A failure leaves the out value null.
ResultCode TraceOpenChannelF(const char16_t* name, uint32_t, uint32_t, uint32_t registration_level,
                             TraceChannel** channel);
// One line, when the channel's level is at least that level. Null channel: nothing.
void TraceWriteV(const TraceChannel* channel, uint32_t level, const char16_t* format,
                 FormatArguments arguments);
// A numbered kernel message without its class letter. Called from inside the allocator: uses no kernel
// memory.
void TraceWriteMsgV(const TraceChannel* channel, uint32_t, uint32_t, uint32_t message,
                    FormatArguments arguments);

// Events of the program, on channels that the script module hands out.
void TraceEventEntryV(const TraceChannel* channel, uint32_t nesting, uint32_t event, const void* object,
                      const void* argument);
void TraceEventExitV(const TraceChannel* channel, uint32_t nesting, uint32_t event, uint64_t answer);

// The kernel gives its formatters once, at process attach. Both write at most `size` units with the
// terminator and answer the length.
using TraceFormatter = uint32_t (*)(const char16_t* format, char16_t* output, uint32_t size,
                                    FormatArguments arguments);
using TraceMessageFormatter = uint32_t (*)(uint32_t message, char16_t* output, uint32_t size,
                                           FormatArguments arguments);
void TraceSetFormatters(TraceFormatter formatter, TraceMessageFormatter message_formatter);

}  // namespace siblings
