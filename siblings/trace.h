// Trace module: lines on named channels. The channels are off by default, and a line then costs one
// comparison.
//
// Whoever runs the program switches channels on through its environment:
//   ZQ_TRACE      "General\StartUp=1;Memory\Alloc=1"
//   ZQ_TRACEFILE  where the lines go; the error output by default
#pragma once

#include <atomic>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "zqkrnl/argument.h"
#include "zqkrnl/base.h"

namespace siblings {

// Channel records stay valid until the process ends, so late uses are harmless.
struct TraceChannel {
  uint16_t tag;
  uint16_t registration_level;  // the highest level that the channel knows
  std::atomic<uint16_t> level;  // 0 off, 1 brief, 2 detailed
};
static_assert(offsetof(TraceChannel, level) == 4, "callers read the level as the third 16-bit word");

inline bool TraceIsEnabled(const TraceChannel* channel, uint32_t level = 1) {
  return channel && channel->level.load(std::memory_order_relaxed) >= (level ? level : 1);
}

ResultCode TraceInitTaskF(uint32_t instance);
void TraceCleanUpTaskV(uint32_t flag);

// Opens a channel. A name that is already open gives the same channel and 0. After a failure `channel` gets
// null.
ResultCode TraceOpenChannelF(const char16_t* name, uint32_t, uint32_t, uint32_t registration_level,
                             TraceChannel** channel);

void TraceWriteLineV(const TraceChannel* channel, const char16_t* format, FormatArguments arguments);
// Writes one line if the channel's level is at least that level. The channel may be null.
inline void TraceWriteV(const TraceChannel* channel, uint32_t level, const char16_t* format,
                        FormatArguments arguments) {
  if (TraceIsEnabled(channel, level)) TraceWriteLineV(channel, format, arguments);
}
// Writes a numbered kernel message without its class letter. It is called from inside the allocator: it uses
// no kernel memory, and drops what comes in while it writes on the same thread.
void TraceWriteMsgV(const TraceChannel* channel, uint32_t, uint32_t, uint32_t message,
                    FormatArguments arguments);

// These write events of the program, on channels that the script module hands out.
void TraceEventEntryV(const TraceChannel* channel, uint32_t nesting, uint32_t event, const void* object,
                      const void* argument);
void TraceEventExitV(const TraceChannel* channel, uint32_t nesting, uint32_t event, uint64_t answer);

// The kernel gives its formatters once, at process attach. Both write at most `size` units with the
// terminator and return the length.
using TraceFormatter = uint32_t (*)(const char16_t* format, char16_t* output, uint32_t size,
                                    FormatArguments arguments);
using TraceMessageFormatter = uint32_t (*)(uint32_t message, char16_t* output, uint32_t size,
                                           FormatArguments arguments);
void TraceSetFormatters(TraceFormatter formatter, TraceMessageFormatter message_formatter);

}  // namespace siblings
