/*
 * Checks the trace by comparing the lines that come out of it. In the fixture tests the trace
 * hands its lines to a vector of the fixture; a test sets a level by channel name, opens the
 * channel, writes and then takes the lines. The death tests go another way: a child process sets
 * environment variables before its first use of the trace, and the parent judges what the child
 * left on standard error or in a file.
 */
#include "siblings/trace.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "foundation/errors/messages.h"
#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "siblings/test_hooks.h"
#include "tests/support/reset_all.h"

namespace {

using namespace siblings;

class Trace : public testing::Test {
 protected:
  Trace() {
    TraceSetFormatters(FormatTraceText, FormatMessage);
    TraceCollectLines(&lines_);
  }
  // The body runs before the members are destroyed, so the vector whose address the trace was
  // given still exists during the reset.
  ~Trace() override { platform::ResetAll(); }

  static TraceChannel* Open(const char16_t* name) {
    TraceChannel* channel;
    EXPECT_EQ(TraceOpenChannelF(name, 1, 0, 1, &channel), kSuccess);
    return channel;
  }
  std::vector<std::string> TakeLines() {
    std::vector<std::string> texts;
    for (const TraceLine& line : lines_)
      texts.push_back(platform::Utf8(line.channel) + ": " + platform::Utf8(line.text));
    lines_.clear();
    return texts;
  }

  std::vector<TraceLine> lines_;
};

using Lines = std::vector<std::string>;

TEST_F(Trace, OpensOneChannelPerName) {
  TraceChannel* channel = Open(u"General\\StartUp");
  EXPECT_EQ(Open(u"General\\StartUp"), channel);
  EXPECT_EQ(Open(u"GENERAL\\Startup"), channel);
  EXPECT_NE(Open(u"General\\MicroVlt"), channel);
  EXPECT_FALSE(TraceIsEnabled(channel)) << "off by default";
}

TEST_F(Trace, LeavesTheChannelNullWhenOpeningFails) {
  // The plan names StartUp, so opening Memory\\Free still succeeds and gives the non-null pointer
  // that the failed open must overwrite.
  platform::PlanFailure({platform::Operation::kOpenTraceChannel, u"StartUp"});
  TraceChannel* channel = Open(u"Memory\\Free");
  EXPECT_NE(TraceOpenChannelF(u"General\\StartUp", 1, 0, 1, &channel), kSuccess);
  EXPECT_EQ(channel, nullptr);
  TraceWriteV(channel, 1, u"lost", {});
  TraceWriteMsgV(channel, 1, 0, 46, {});
  EXPECT_EQ(TakeLines(), Lines());
}

TEST_F(Trace, WritesLinesUpToTheLevelOfTheChannel) {
  // The level is set before the channel is opened and in other letter case, and must still apply
  // to it.
  TraceSetLevel(u"early", 1);
  TraceChannel *early = Open(u"Early"), *late = Open(u"Late");
  TraceWriteV(early, 1, u"[%d] - started. Status=%d\n", {3, 0});
  TraceWriteV(early, 2, u"detail", {});
  TraceWriteV(late, 1, u"off", {});
  // A channel that is off must drop even a line of level 0.
  TraceWriteV(late, 0, u"off", {});
  TraceSetLevel(u"Late", 2);
  TraceWriteV(late, 2, u"%s", {std::u16string(2048, u'x').c_str()});
  TraceSetLevel(u"Early", 0);
  TraceWriteV(early, 1, u"off again", {});
  EXPECT_EQ(TakeLines(), Lines({"Early: [3] - started. Status=0\n", "Late: " + std::string(2048, 'x')}));
}

TEST_F(Trace, WritesNumberedMessagesWithoutTheirClass) {
  TraceSetLevel(u"Memory\\Alloc", 1);
  TraceChannel* channel = Open(u"Memory\\Alloc");
  const void* caller = reinterpret_cast<const void*>(0xABC);
  TraceWriteMsgV(channel, 1, 0, 46, {24, caller, caller, reinterpret_cast<const void*>(0x1234)});
  Lines lines = TakeLines();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_TRUE(
      lines[0].starts_with("Memory\\Alloc: A block of 24 bytes is allocated. Caller = 00000ABC (Module="))
      << lines[0];
  EXPECT_TRUE(lines[0].ends_with("Block address = 00001234.\n")) << lines[0];
}

TEST_F(Trace, DropsMessagesThatArriveWhileOneIsWritten) {
  TraceSetLevel(u"Memory\\Alloc", 1);
  // The lambda below captures nothing, so it reaches the channel through static storage. The
  // assignment is separate because an initializer would run only once, even when the test is
  // repeated in one process.
  static TraceChannel* channel;
  channel = Open(u"Memory\\Alloc");
  // This formatter writes into the trace itself, as one does that allocates memory.
  TraceSetFormatters(FormatTraceText, [](uint32_t message, char16_t* output, uint32_t size, FormatArguments) {
    // Message 46 tries to write 47 from inside its own formatting, and 47 tries 48. Were these not
    // dropped, each would format the next without end.
    TraceWriteMsgV(channel, 1, 0, message + 1, {});
    return FormatTraceText(u"message %u", output, size, {message});
  });
  TraceWriteMsgV(channel, 1, 0, 46, {});
  TraceWriteMsgV(channel, 1, 0, 47, {});
  EXPECT_EQ(TakeLines(), Lines({"Memory\\Alloc: message 46", "Memory\\Alloc: message 47"}));
}

TEST_F(Trace, GoesOnAfterAnExceptionInsideAMessage) {
  TraceSetLevel(u"Memory\\Alloc", 1);
  TraceChannel* channel = Open(u"Memory\\Alloc");
  TraceSetFormatters(FormatTraceText, [](uint32_t message, char16_t* output, uint32_t size, FormatArguments) {
    if (message == 46) throw std::bad_alloc();
    return FormatTraceText(u"message %u", output, size, {message});
  });
  EXPECT_THROW(TraceWriteMsgV(channel, 1, 0, 46, {}), std::bad_alloc);
  // 47 appears only if the exception also ended the state of writing; otherwise it would be
  // dropped like a nested message.
  TraceWriteMsgV(channel, 1, 0, 47, {});
  EXPECT_EQ(TakeLines(), Lines({"Memory\\Alloc: message 47"}));
}

TEST_F(Trace, WritesEventsInAndOut) {
  TraceSetLevel(u"Event\\1151", 1);
  TraceChannel* channel = Open(u"Event\\1151");
  TraceEventEntryV(channel, 2, 1151, nullptr, nullptr);
  TraceEventExitV(channel, 2, 1151, 17);
  Lines lines = TakeLines();
  ASSERT_EQ(lines.size(), 2u);
  for (const std::string& line : lines) EXPECT_NE(line.find("1151"), line.npos) << line;
}

// The test runs in a process of its own, since the environment is read only once.
TEST(TraceDeathTest, IsSwitchedOnThroughTheEnvironment) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto write_lines = [] {
    // Only the entry with =1 switches its channel on; a bare name and an empty value leave theirs
    // off.
    setenv("ZQ_TRACE", "Other;General\\StartUp=1;Memory\\Alloc=", 1);
    TraceSetFormatters(FormatTraceText, FormatMessage);
    for (const char16_t* name : {u"Other", u"Memory\\Alloc", u"General\\StartUp"}) {
      TraceChannel* channel;
      TraceOpenChannelF(name, 1, 0, 1, &channel);
      TraceWriteV(channel, 1, u"%s été\n", {name});
    }
    _exit(0);
  };
  // The dot stands for the backslash, and the anchors rule out lines from the other channels.
  EXPECT_EXIT(write_lines(), testing::ExitedWithCode(0), "^General.StartUp été\n$");
}

TEST(TraceDeathTest, AppendsToTheNamedFileWithoutBuffering) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child runs this test from its start, and keeps the name that it inherits.
  setenv("TRACE_TEST_FILE", ("/tmp/zq-trace-" + std::to_string(getpid())).c_str(), 0);
  const std::string path = getenv("TRACE_TEST_FILE");
  // Parent and child both run this line and truncate the file, so it holds the word once when the
  // child appends.
  std::ofstream(path) << "earlier\n";
  auto write_line = [&] {
    setenv("ZQ_TRACEFILE", path.c_str(), 1);
    TraceSetFormatters(FormatTraceText, FormatMessage);
    TraceSetLevel(u"Any", 1);
    TraceChannel* channel;
    TraceOpenChannelF(u"Any", 1, 0, 1, &channel);
    TraceWriteV(channel, 1, u"été\n", {});
    // _exit flushes no stdio or stream buffers, so the line is in the file only if the write
    // itself put it there.
    _exit(0);
  };
  EXPECT_EXIT(write_line(), testing::ExitedWithCode(0), "^$");
  std::ifstream file(path);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "earlier\nété\n");
  std::filesystem::remove(path);
}

}  // namespace
