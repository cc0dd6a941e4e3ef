// Notes of other programs, as an edit shows and changes them.
#include "ui/line_ends.h"

#include <gtest/gtest.h>

#include "platform/code_page.h"

namespace {

TEST(LineEnds, AWindowShowsThemAllAlike) {
  EXPECT_EQ(WithLineFeeds(u"a\nb\rc\r\nd\r\r"), u"a\r\nb\r\nc\r\nd\r\n\r\n");
}

TEST(LineEnds, UntouchedLinesKeepTheirs) {
  const struct {
    const char16_t *former, *text, *value;
  } kCases[] = {
      {u"a\nb\rc\r\nd", u"a\r\nb\r\nc\r\nd", u"a\nb\rc\r\nd"},
      {u"a\nb\rc\r\nd", u"a\r\nbx\r\nc\r\nd", u"a\nbx\rc\r\nd"},
      {u"a\nb\rc\r\nd", u"a\r\nb\r\nd", u"a\nb\rd"},  // c is deleted
      {u"a\nb\rc\r\nd", u"a\r\nnew\r\nb\r\nc\r\nd", u"a\nnew\nb\rc\r\nd"},
      {u"a\nb\rc\r\nd", u"", u""},
      {u"", u"a\r\nb", u"a\rb"},
      {u"a", u"a\r\n", u"a\r"},
      {u"a\n", u"a\r\n\r\n", u"a\n\n"},
      {u"a\nb\r\nc", u"a\rbx\rc", u"a\nbx\r\nc"},  // a text as the memo window has it
  };
  for (const auto& c : kCases)
    EXPECT_EQ(WithFormerLineEnds(c.text, c.former), c.value) << platform::Utf8(c.text);
}

}  // namespace
