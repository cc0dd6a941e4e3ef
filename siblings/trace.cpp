/*
 * Sends lines on named channels to a file descriptor, or to a vector while one is set. A single
 * Trace, made at first use from the environment, holds the channels, the levels asked for by name
 * and the output. A level may come before its channel and waits by name until that is opened. A
 * line is formatted on the writer's stack before Put takes the lock, and is dropped while no
 * formatter is set.
 */
#include "siblings/trace.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <mutex>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/text.h"
#include "siblings/test_hooks.h"

namespace siblings {

namespace {

constexpr uint16_t kChannelTag = 0x5443;
constexpr uint32_t kLineSize = 4096;

struct NamedLevel {
  std::u16string name;
  uint16_t level;
};

struct Channel : TraceChannel {
  std::u16string name;
};

// The trace of the process, which lives as long as that. Its lock is never held while a line is formatted.
struct Trace {
  std::mutex lock;
  std::deque<Channel> channels;    // never moves a record
  std::vector<NamedLevel> levels;  // what was asked for, by name
  std::vector<TraceLine>* collected = nullptr;
  int output = STDERR_FILENO;

  uint16_t LevelOf(std::u16string_view name) const {
    for (const NamedLevel& known : levels) {
      if (platform::EqualNoCase(known.name, name)) return known.level;
    }
    return 0;
  }
  Channel* Find(std::u16string_view name) {
    auto found = std::ranges::find_if(
        channels, [name](const Channel& channel) { return platform::EqualNoCase(channel.name, name); });
    return found == channels.end() ? nullptr : &*found;
  }
  // Replaces the older entry for the name, so that LevelOf finds one at most, and changes an open
  // channel at once.
  void SetLevel(std::u16string_view name, uint16_t level) {
    std::erase_if(levels,
                  [name](const NamedLevel& known) { return platform::EqualNoCase(known.name, name); });
    levels.push_back({std::u16string(name), level});
    if (Channel* channel = Find(name)) channel->level = level;
  }
  // Takes a list such as "General\StartUp=1;Memory\Alloc=2".
  void SetLevels(std::u16string_view list) {
    while (!list.empty()) {
      std::u16string_view entry = list.substr(0, list.find(u';'));
      // In the list above, the first entry has 17 characters and 18 go, with the separator. The
      // last has 14 and no separator, so min keeps the count within the list.
      list.remove_prefix(std::min(entry.size() + 1, list.size()));
      size_t equals = entry.find(u'=');
      if (equals == entry.npos) continue;
      // The copy ends the number with a terminator for _wtoi; the view would run on into the next
      // entry.
      std::u16string level(entry.substr(equals + 1));
      SetLevel(entry.substr(0, equals), static_cast<uint16_t>(platform::_wtoi(level.c_str())));
    }
  }
  void ReadLevels() {
    std::u16string value;
    if (platform::GetEnvironmentText(u"ZQ_TRACE", value)) SetLevels(value);
  }
  void OpenFile() {
    std::u16string value;
    if (!platform::GetEnvironmentText(u"ZQ_TRACEFILE", value)) return;
    platform::HostPath file = platform::ToHostPath(value, platform::PathUse::kNew);
    // O_APPEND keeps the older content and lets several processes add to one file. When it cannot
    // be opened, the lines stay on the error output.
    int opened = file ? open(file.path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666) : -1;
    if (opened >= 0) output = opened;
  }
};

Trace& TheTrace() {
  // Never deleted, so that destructors of static objects can still trace. Levels and file are read
  // without the lock, since no other thread gets the object before its initialization is done.
  static Trace* trace = [] {
    auto made = new Trace;
    made->ReadLevels();
    made->OpenFile();
    return made;
  }();
  return *trace;
}

TraceFormatter format_text = nullptr;
TraceMessageFormatter format_message = nullptr;

// Writes a text to a file of the host at once, since the process may end with the next instruction.
void WriteOut(int output, std::u16string_view text) {
  // A UTF-16 unit needs at most three bytes in UTF-8 (a surrogate pair takes four for two units),
  // so 12288 bytes hold a full line of 4096.
  char bytes[3 * kLineSize];
  int count = platform::WideCharToMultiByte(platform::kUtf8, 0, text.data(), static_cast<int>(text.size()),
                                            bytes, sizeof(bytes));
  for (char* next = bytes; count > 0;) {
    ssize_t written = write(output, next, static_cast<size_t>(count));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;
    next += written;
    count -= static_cast<int>(written);
  }
}

void Put(const TraceChannel* channel, std::u16string_view text) {
  Trace& trace = TheTrace();
  std::lock_guard guard(trace.lock);
  if (trace.collected) {
    // The cast holds only for a channel that came from TraceOpenChannelF, as each of those is a
    // Channel.
    trace.collected->push_back({static_cast<const Channel*>(channel)->name, std::u16string(text)});
  } else if (!text.empty()) {
    WriteOut(trace.output, text);
  }
}

}  // namespace

void ResetTrace() {
  Trace& trace = TheTrace();
  std::lock_guard guard(trace.lock);
  trace.collected = nullptr;
  trace.levels.clear();
  // The records stay, since callers still hold pointers to them. ReadLevels then switches on again
  // what the environment asks for; the output file is kept.
  for (Channel& channel : trace.channels) channel.level = 0;
  trace.ReadLevels();
}

ResultCode TraceInitTaskF(uint32_t) { return kSuccess; }

void TraceCleanUpTaskV(uint32_t) {}

ResultCode TraceOpenChannelF(const char16_t* name, uint32_t, uint32_t, uint32_t registration_level,
                             TraceChannel** channel) {
  *channel = nullptr;
  if (platform::Planned(platform::Operation::kOpenTraceChannel, name).fails) return kInputOutputError;
  Trace& trace = TheTrace();
  std::lock_guard guard(trace.lock);
  Channel* found = trace.Find(name);
  if (!found) {
    found = &trace.channels.emplace_back();
    found->tag = kChannelTag;
    found->registration_level = static_cast<uint16_t>(registration_level);
    found->level = trace.LevelOf(name);
    found->name = name;
  }
  *channel = found;
  return kSuccess;
}

void TraceWriteLineV(const TraceChannel* channel, const char16_t* format, FormatArguments arguments) {
  if (!format_text) return;
  char16_t line[kLineSize];
  Put(channel, {line, format_text(format, line, kLineSize, arguments)});
}

void TraceWriteMsgV(const TraceChannel* channel, uint32_t, uint32_t, uint32_t message,
                    FormatArguments arguments) {
  // Set while this thread is in here. A nested call, say from an allocation in push_back, would
  // otherwise wait forever for the lock that its own thread holds. The test comes before Mark, so
  // a dropped call does not clear the outer one's flag.
  static thread_local bool writing = false;
  if (!TraceIsEnabled(channel) || !format_message || writing) return;
  struct Mark {  // also taken back when an exception passes
    Mark() { writing = true; }
    ~Mark() { writing = false; }
  } mark;
  char16_t line[kLineSize];
  Put(channel, {line, format_message(message, line, kLineSize, arguments)});
}

void TraceEventEntryV(const TraceChannel* channel, uint32_t nesting, uint32_t event, const void* object,
                      const void* argument) {
  TraceWriteV(channel, 1, u"> [%u] Event %u, object %h, argument %h\n", {nesting, event, object, argument});
}

void TraceEventExitV(const TraceChannel* channel, uint32_t nesting, uint32_t event, uint64_t answer) {
  TraceWriteV(channel, 1, u"< [%u] Event %u, answer %h\n", {nesting, event, answer});
}

void TraceSetFormatters(TraceFormatter formatter, TraceMessageFormatter message_formatter) {
  format_text = formatter;
  format_message = message_formatter;
}

void TraceSetLevel(std::u16string_view name, uint16_t level) {
  Trace& trace = TheTrace();
  std::lock_guard guard(trace.lock);
  trace.SetLevel(name, level);
}

void TraceCollectLines(std::vector<TraceLine>* lines) {
  Trace& trace = TheTrace();
  std::lock_guard guard(trace.lock);
  trace.collected = lines;
}

}  // namespace siblings
