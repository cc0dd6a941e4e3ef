#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "foundation/text/text_sink.h"
#include "tests/support/instance.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using Text = std::u16string;

Text TextOf(const StringBuilder& builder) {
  EXPECT_EQ(builder.GetBuffer()[builder.GetLength()], 0);
  EXPECT_LE(builder.GetLength(), builder.GetCapacity());
  return {builder.GetBuffer(), builder.GetLength()};
}

// Returns the message of the exception that an operation throws.
template <class Operation>
Text Thrown(Operation operation) {
  try {
    operation();
  } catch (StringBuilderException* thrown) {
    return std::unique_ptr<StringBuilderException>(thrown)->message;
  }
  return u"";
}

using GrowingText = WithInstance;

TEST_F(GrowingText, CapacityHoldsTheTextAndAtLeastSixteen) {
  EXPECT_EQ(StringBuilder().GetCapacity(), 16u);
  EXPECT_EQ(StringBuilder(0).GetCapacity(), 16u);
  EXPECT_EQ(StringBuilder(100, u"ab").GetCapacity(), 100u);
  EXPECT_EQ(StringBuilder(0, u"12345678901234567890").GetCapacity(), 20u);
  EXPECT_EQ(TextOf(StringBuilder(0, u"abc", 2)), u"ab");
  EXPECT_EQ(TextOf(StringBuilder(0, nullptr)), u"");
}

TEST_F(GrowingText, GrowsToTheDoubleOrToWhatIsNeeded) {
  const Text full(16, u'x'), forty(40, u'y');
  StringBuilder doubled(0, full.c_str()), needed(0, full.c_str());
  doubled.Append(u"y", 1);
  EXPECT_EQ(doubled.GetCapacity(), 32u);
  needed += forty.c_str();
  EXPECT_EQ(needed.GetCapacity(), 56u);
  EXPECT_EQ(TextOf(needed), full + forty);
}

TEST_F(GrowingText, AppendsTextsLinesAndBuilders) {
  StringBuilder text, other(0, u"other");
  text.AppendLine(u"");
  text.AppendLine(u"line");
  text += other;
  text.Append(u"12345", 2);
  EXPECT_EQ(TextOf(text), u"\r\nline\r\nother12");
}

TEST_F(GrowingText, AppendsItsOwnTextAcrossAReallocation) {
  StringBuilder text(0, u"0123456789");
  text += text;
  EXPECT_EQ(TextOf(text), u"01234567890123456789");
  text.Append(text.GetBuffer() + 15, 5);
  text.Append(text.GetBuffer() + 15);
  EXPECT_EQ(TextOf(text), u"01234567890123456789567895678956789");
}

TEST_F(GrowingText, TrimsAndEmptiesWithoutGivingUpCapacity) {
  StringBuilder text(0, u"12345678901234567890");
  text.Trim(30);
  EXPECT_EQ(text.GetLength(), 20u);
  text.Trim(3);
  EXPECT_EQ(TextOf(text), u"123");
  text.Empty();
  EXPECT_EQ(TextOf(text), u"");
  EXPECT_EQ(text.GetCapacity(), 20u);
}

TEST_F(GrowingText, AssignmentTakesOverTextAndCapacity) {
  StringBuilder source(0, u"12345"), target(100, u"a longer text than the other one");
  target = source;
  EXPECT_EQ(target.GetCapacity(), 16u);
  target += u"6";
  EXPECT_EQ(TextOf(target), u"123456");
  EXPECT_EQ(TextOf(source), u"12345");
  StringBuilder copy(target);
  EXPECT_EQ(TextOf(copy), u"123456");
}

TEST_F(GrowingText, HandsItsTextOutAsABlock) {
  StringBuilder text(0, u"ab"), empty;
  char16_t buffer[] = u"####";
  text.FillBuf(buffer, false);
  EXPECT_EQ(buffer, Text(u"ab##"));
  text.FillBuf(buffer, true);
  EXPECT_EQ(buffer, Text(u"ab"));

  char16_t *terminated = text.AllocText(true), *bare = text.AllocText(false),
           *nothing = empty.AllocText(false);
  EXPECT_EQ(terminated, Text(u"ab"));
  EXPECT_EQ(Text(bare, 2), u"ab");
  EXPECT_EQ(nothing[0], 0);
  for (char16_t* block : {terminated, bare, nothing}) EXPECT_EQ(MemFreeF(block), kSuccess);
}

TEST_F(GrowingText, RefusesTextsBeyondItsLimitAndStaysAsItWas) {
  StringBuilder text(0, u"1234567890");
  EXPECT_EQ(Thrown([] { StringBuilder too_large(0x40000000); }), u"Capacity too large");
  for (uint32_t count : {0x40000000u, 0xFFFFFFFFu, 0xFFFFFFF6u})
    EXPECT_EQ(Thrown([&] { text.Append(u"", count); }), u"Capacity too large");
  EXPECT_EQ(TextOf(text), u"1234567890");
  EXPECT_EQ(text.GetCapacity(), 16u);
}

TEST_F(GrowingText, SinkCountsWhatTheOtherModesWrite) {
  char16_t buffer[] = u"#######";
  StringBuilder builder;
  TextSink count, bounded(buffer, 6), growing(builder);
  for (TextSink* sink : {&count, &bounded, &growing}) {
    EXPECT_TRUE(sink->Write(u"12345"));
    bool fits = sink != &bounded;
    EXPECT_EQ(sink->Write(u"67"), fits);
    EXPECT_TRUE(sink->Write(u'x'));
    EXPECT_EQ(sink->Write(u'y'), fits);
  }
  bounded.Terminate();
  EXPECT_EQ(buffer, Text(u"12345x"));
  EXPECT_EQ(TextOf(builder), u"1234567xy");
  EXPECT_EQ(count.length(), builder.GetLength());
}

}  // namespace
