// Writing, lines, the overflow file and the clipboard of virtual screens.
#include "platform/failure_plan.h"
#include "tests/support/desktop_driver.h"
#include "tests/ui/screens/with_screens.h"

namespace {

using namespace platform;
using testing::Pair;

using VirtualScreen = WithScreens;

TEST_F(VirtualScreen, RefusesSizesWithoutCellsOrWithTooMany) {
  _VsScrnS* largest = VsCreateScrnH(400, 300, kVsWraps);
  EXPECT_EQ(VsDelScrnF(largest), kSuccess);
  EXPECT_EQ(VsClsF(largest), kBadHandle);
  for (auto [columns, lines] : {std::pair{401u, 300u}, {0, 5}, {65536, 65536}})
    EXPECT_EQ(VsCreateScrnH(columns, lines, kVsWraps), nullptr);
  boxes_.Take();
  MessageBoxLog().clear();
}

TEST_F(VirtualScreen, PrintsTabsAndLineEnds) {
  const struct {
    uint32_t mode;
    const char16_t* printed;
    const char* text;
  } cases[] = {
      {kVsWraps, u"ab\tc", "ab      c|"},
      {kVsWraps, u"0123456789\rx", "0123456789|x|"},
      {kVsWraps, u"0123456789\r\nx", "0123456789||x|"},
      {kVsWraps, u"a\rb\rc\rd", "d|b|c|"},
      {kVsScrolls, u"a\rb\rc\rd", "b|c|d|"},
      {kVsOverflows, u"a\r\rc\rd\re", "a||c|d|e|"},
  };
  for (const auto& one : cases) EXPECT_EQ(TextOf(ScreenWith(10, 3, one.mode, one.printed)), one.text);
}

TEST_F(VirtualScreen, BreaksBeforeWordsThatFitALine) {
  _VsScrnS* screen = VsCreateScrnH(30, 6, kVsWraps);
  EXPECT_EQ(VsPrintStrWordWrapU(screen, u"one two three extraordinary x", 7), 3u);
  EXPECT_EQ(TextOf(screen), "one two|three extraordinary|x|");
  EXPECT_EQ(VsPrintStrWordWrapU(nullptr, u"", 7), 1u);
}

TEST_F(VirtualScreen, CountsTheLeadingInPixelPositions) {
  SetFontCell(u"", 0, {.width = 7, .height = 13, .ascent = 10, .external_leading = 1});
  Point pixel, cell;
  ASSERT_EQ(VsCnvChrPosToPixF(nullptr, 3, 2, &pixel.x, &pixel.y), kSuccess);
  EXPECT_EQ(pixel, (Point{21, 31}));
  VsCnvPixToChrPosF(nullptr, 20, 30, &cell.x, &cell.y);
  EXPECT_EQ(cell, (Point{2, 1}));
}

TEST_F(VirtualScreen, SplitsAndJoinsAtItsEdges) {
  for (uint32_t lines : {1, 2}) {
    _VsScrnS* screen = ScreenWith(5, lines, kVsOverflows, u"x\rabcd");
    VsSetCursPosF(screen, 3, lines);
    EXPECT_EQ(VsSplitLineF(screen), kSuccess);
    EXPECT_EQ(TextOf(screen), "x|ab|cd|");
    EXPECT_EQ(VsJoinLineWithNextF(screen), kSuccess);
    EXPECT_EQ(CursorOf(screen).first, 3u);
    EXPECT_EQ(TextOf(screen), "x|abcd|");
  }
  _VsScrnS* small = ScreenWith(5, 2, kVsWraps, u"abc\rdefg");
  EXPECT_EQ(VsSplitLineF(small), kBadParameter);
  VsJoinLineWithNextF(small);
  EXPECT_EQ(TextOf(small), "abcde|");
  EXPECT_THAT(CursorOf(small), Pair(4, 1));
}

TEST_F(VirtualScreen, LosesNoLineWhenTheOverflowFileFails) {
  _VsScrnS* screen = ScreenWith(5, 2, kVsOverflows, u"a\rb\rc\rd");
  char16_t line[6];
  for (Operation operation : {Operation::kWrite, Operation::kRead}) {
    VsGetLineTxtF(screen, 2, line);
    PlanFailure({.operation = operation, .short_count = 2});
    if (operation == Operation::kWrite) {
      EXPECT_EQ(VsInsLineF(screen), kTemporaryFileError);
    }
    EXPECT_EQ(VsGetLineTxtF(screen, 1, line), kTemporaryFileError);
    ClearFailurePlan();
    EXPECT_EQ(TextOf(screen), "a|b|c|d|");
  }
}

TEST_F(VirtualScreen, GivesItsTextOnlyAsFarAsThereIsRoom) {
  _VsScrnS* screen = ScreenWith(5, 4, kVsWraps, u"ab\r\rc");
  uint32_t length = 0;
  VsComputeTxtSizeF(screen, 2, &length);
  EXPECT_EQ(length, 7u);
  char16_t text[6];
  EXPECT_EQ(VsGetVsTxtF(screen, text, 6), kBufferTooShort);
  EXPECT_EQ(Utf8(text), "ab\r\rc");
  _VsCellS cells[2] = {};
  EXPECT_EQ(VsCopyVsToBufF(screen, 4, 1, cells, sizeof cells), kBadParameter);
  EXPECT_EQ(VsCopyVsToBufF(screen, 3, 1, cells, sizeof cells), kSuccess);
}

TEST_F(VirtualScreen, CopiesAndCutsExactlyWhatIsSelected) {
  const struct {
    uint32_t from_column, from_line, to_column, to_line;
    const char16_t* copied;
    const char* left;
  } cases[] = {
      {2, 1, 5, 1, u"b c", "ade|fgh|ijklmno|"},
      {4, 1, 5, 3, u"cde\r\nfgh\r\nijkl", "ab mno|"},
      {6, 1, 1, 3, u"e\r\nfgh\r\n", "ab cd|ijklmno|"},
  };
  for (const auto& one : cases) {
    _VsScrnS* screen = ScreenWith(8, 3, kVsOverflows, u"ab cde\rfgh\rijklmno");
    VsSetSelectAreaF(screen, true, 0, one.to_column, one.to_line, 0, one.from_column, one.from_line);
    EXPECT_EQ(VsCopyToClipboardF(screen), kSuccess);
    EXPECT_EQ(Utf8(driver::ClipboardText()), Utf8(one.copied));
    EXPECT_EQ(VsCutF(screen), kSuccess);
    EXPECT_EQ(TextOf(screen), one.left);
  }
}

TEST_F(VirtualScreen, PastesWithoutLosingText) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"ab\r\ncd", "Xab|cdY|next|"},         {u"a ", "Xa Y|next|"},       {u"12345678", "X12345678|Y|next|"},
      {u"0123456789", "X01234567|89Y|next|"}, {u"\tz", "X      zY|next|"},
  };
  for (const auto& [pasted, text] : cases) {
    for (bool inserts : {true, false}) {
      _VsScrnS* screen = ScreenWith(9, 2, kVsOverflows, u"XY\rnext");
      VsSetCursPosF(screen, 2, 1);
      driver::SetClipboardText(pasted);
      EXPECT_EQ(VsPasteFromClipboardF(screen, inserts), kSuccess);
      EXPECT_EQ(TextOf(screen), text);
    }
  }
  driver::HoldClipboard(true);
  EXPECT_EQ(VsPasteFromClipboardF(VsCreateScrnH(5, 5, kVsWraps), true), kInUse);
}

}  // namespace
