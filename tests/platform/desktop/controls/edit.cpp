// The edit control, and the text behind it. Characters are 8 x 16 pixels, margins 2.
#include <gtest/gtest.h>

#include <random>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/controls/edit_text.h"
#include "platform/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/picture.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using Codes = std::vector<uint32_t>;
using Lines = std::vector<std::string>;

// Holds one parent and one edit at a time. The parent collects notification codes in told_, and
// on_message_ lets a test act inside a message.
class Edits : public testing::Test {
 public:
  Edits() {
    UseFixedMetrics(true);
    main_ = CreateTestWindow(
        {.place = {0, 0, 400, 300}},
        [this](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
          if (message == WM_COMMAND) told_.push_back(HighWord(wparam));
          // Only an answer other than 0 replaces the default handling, so a handler that merely
          // watches returns 0.
          if (const int64_t answer = on_message_ ? on_message_(window, message, wparam, lparam) : 0)
            return answer;
          return DefWindowProcW(window, message, wparam, lparam);
        });
  }
  ~Edits() override {
    // Complaints are read first, while the windows of the test still exist.
    EXPECT_EQ(driver::Complaints(), Lines());
    EndWindowTest();
  }

 protected:
  // Makes an edit with room for ten characters in a row.
  Handle Create(uint32_t style, const char16_t* text = u"", int32_t height = 16,
                const char16_t* name = u"EDIT") {
    DestroyWindow(edit_);
    // The width of 84 is ten characters of 8 pixels plus a margin of 2 on both sides.
    edit_ = CreateWindowExW(0, name, text, WS_CHILD | WS_VISIBLE | style, 0, 0, 84, height, main_, 7, nullptr,
                            nullptr);
    SetFocus(edit_);
    driver::Pump();
    // Creating and focusing the edit notifies as well; a test should see only what it caused
    // itself.
    told_.clear();
    return edit_;
  }
  int64_t Send(uint32_t message, int64_t wparam = 0, int64_t lparam = 0) {
    return SendMessageW(edit_, message, static_cast<uint64_t>(wparam), lparam);
  }
  // Returns the text with "|" for the caret, or with the selection in brackets.
  std::string State() {
    driver::Pump();
    char16_t buffer[200];
    std::u16string text(buffer, static_cast<size_t>(GetWindowTextW(edit_, buffer, 200)));
    uint32_t start, end;
    Send(EM_GETSEL, reinterpret_cast<int64_t>(&start), reinterpret_cast<int64_t>(&end));
    // The closing bracket goes in first, because inserting at start would shift end. Positions
    // count UTF-16 units, so the marks are set before the text becomes UTF-8.
    return Utf8(start == end ? text.insert(start, u"|") : text.insert(end, u"]").insert(start, u"["));
  }
  Lines AllLines() {
    Lines lines;
    for (int64_t line = 0; line < Send(EM_GETLINECOUNT); ++line) {
      // EM_GETLINE reads the room in the buffer from its first element, then overwrites it with
      // text and adds no terminator, hence the length from the answer.
      char16_t buffer[80] = {80};
      lines.push_back(
          Utf8({buffer, static_cast<size_t>(Send(EM_GETLINE, line, reinterpret_cast<int64_t>(buffer)))}));
    }
    return lines;
  }
  Rect FormattingRectangle() {
    Rect area;
    Send(EM_GETRECT, 0, reinterpret_cast<int64_t>(&area));
    return area;
  }
  // Returns each drawn run of text as "x,y text", a selected one in brackets.
  Lines Drawn() {
    RecordDrawing(true);
    // Paints the whole edit before the call returns, so the recorded calls are complete when they
    // are read.
    RedrawWindow(edit_, nullptr, nullptr, RDW_INVALIDATE | RDW_UPDATENOW);
    Lines runs;
    for (const DrawingCall& call : DrawingCalls(edit_)) {
      if (call.kind != DrawingCall::kText) continue;
      // A selected run is known only by its text color, so the highlight color must differ from
      // the normal one.
      const bool is_selected = call.color == GetSysColor(COLOR_HIGHLIGHTTEXT);
      runs.push_back(std::to_string(call.place.left) + "," + std::to_string(call.place.top) + " " +
                     (is_selected ? "[" + Utf8(call.text) + "]" : Utf8(call.text)));
    }
    return runs;
  }

  Handle main_, edit_ = nullptr;
  Codes told_;
  Receiver on_message_;
};

TEST_F(Edits, TypingNotifiesInsideTheCharacterMessage) {
  Create(0);
  driver::NoteMessages(true);
  driver::TypeText(u"a");
  driver::PressKey(VK_DECIMAL);
  std::vector<bool> decimal_down;
  // The keys above still wait in the queue, so a handler set only now sees the changes made by
  // both.
  on_message_ = [&](Handle, uint32_t message, uint64_t wparam, int64_t) {
    // The key state is that of the message being handled. Decimal is not yet down during the
    // change by "a", but is still down during its own, as its WM_KEYUP comes later.
    if (message == WM_COMMAND && HighWord(wparam) == EN_CHANGE)
      decimal_down.push_back(GetKeyState(VK_DECIMAL) < 0);
    return 0;
  };
  driver::Pump();
  std::vector<std::pair<uint32_t, uint64_t>> seen;
  for (const driver::NotedMessage& noted : driver::NotedMessages())
    if (noted.message >= WM_KEYDOWN && noted.message <= WM_COMMAND)
      seen.emplace_back(noted.message, noted.wparam);
  const std::pair<uint32_t, uint64_t> update{WM_COMMAND, MakeLong(7, EN_UPDATE)},
      change{WM_COMMAND, MakeLong(7, EN_CHANGE)};
  EXPECT_EQ(seen, (decltype(seen){{WM_KEYDOWN, 65},
                                  {WM_CHAR, 97},
                                  update,
                                  change,
                                  {WM_KEYUP, 65},
                                  {WM_KEYDOWN, 110},
                                  {WM_CHAR, 46},
                                  update,
                                  change,
                                  {WM_KEYUP, 110}}));
  EXPECT_EQ(decimal_down, (std::vector{false, true}));
  EXPECT_EQ(State(), "a.|");
}

TEST_F(Edits, APressIntoAnotherEditMovesTheFocusInsideIt) {
  const Handle first = Create(0);
  const Handle second =
      CreateWindowExW(0, u"EDIT", u"abc", WS_CHILD | WS_VISIBLE, 0, 40, 84, 16, main_, 8, nullptr, nullptr);
  // The point is 17 pixels past the margin, nearest to the boundary after two characters. The
  // caret thus stands at 2 + 2 * 8 = 18.
  driver::MoveMouse(second, {19, 5});
  driver::Pump();
  driver::NoteMessages(true);
  driver::HoldButton();
  driver::PumpUntil([&] { return GetFocus() == second; });
  std::vector<std::pair<Handle, uint32_t>> seen;
  // Leaves out what the parent gets besides notifications, so that the list shows only the order
  // between the two edits.
  for (const driver::NotedMessage& noted : driver::NotedMessages())
    if (noted.window != main_ || noted.message == WM_COMMAND) seen.emplace_back(noted.window, noted.message);
  // The old edit loses the focus and tells of it before the new one gets it, all while
  // WM_LBUTTONDOWN is being handled.
  EXPECT_EQ(seen, (decltype(seen){{second, WM_NCHITTEST},
                                  {second, WM_SETCURSOR},
                                  {second, WM_LBUTTONDOWN},
                                  {first, WM_KILLFOCUS},
                                  {main_, WM_COMMAND},
                                  {second, WM_SETFOCUS},
                                  {main_, WM_COMMAND}}));
  EXPECT_EQ(told_, (Codes{EN_KILLFOCUS, EN_SETFOCUS}));
  EXPECT_EQ(driver::Caret().window, second);
  EXPECT_EQ(driver::Caret().place, (Rect{18, 0, 19, 16}));
}

TEST_F(Edits, KeysMoveSelectAndRemove) {
  // Positions are in UTF-16 units: the line end takes 7 and 8, the emoji 9 and 10, and the text
  // ends at 13. One key steps over either pair as a whole. With a selection, a plain arrow goes to
  // its edge: Left from 1 to 5 gives 1, Right gives 5.
  const struct {
    int64_t from, to;
    uint32_t key;
    std::initializer_list<uint32_t> with;
    const char* state;
  } cases[] = {
      {4, 4, VK_LEFT, {}, "one| two\r\n😀 x"},
      {1, 5, VK_LEFT, {}, "o|ne two\r\n😀 x"},
      {1, 5, VK_RIGHT, {}, "one t|wo\r\n😀 x"},
      {7, 7, VK_RIGHT, {VK_SHIFT}, "one two[\r\n]😀 x"},
      {9, 9, VK_RIGHT, {}, "one two\r\n😀| x"},
      {1, 1, VK_RIGHT, {VK_CONTROL}, "one |two\r\n😀 x"},
      {9, 9, VK_LEFT, {VK_CONTROL, VK_SHIFT}, "one [two\r\n]😀 x"},
      {2, 2, VK_END, {VK_SHIFT}, "on[e two]\r\n😀 x"},
      {12, 12, VK_HOME, {}, "one two\r\n|😀 x"},
      {12, 12, VK_HOME, {VK_CONTROL}, "|one two\r\n😀 x"},
      {1, 1, VK_DOWN, {}, "one two\r\n😀| x"},
      {13, 13, VK_UP, {}, "one |two\r\n😀 x"},
      {9, 9, VK_BACK, {}, "one two|😀 x"},
      {9, 9, VK_DELETE, {}, "one two\r\n| x"},
      {7, 7, VK_BACK, {VK_CONTROL}, "one |\r\n😀 x"},
      {0, 0, VK_BACK, {}, "|one two\r\n😀 x"},
      {2, 5, VK_RETURN, {}, "on\r\n|wo\r\n😀 x"},
      {3, 3, 'A', {VK_CONTROL}, "[one two\r\n😀 x]"},
      {3, 3, VK_ESCAPE, {}, "one| two\r\n😀 x"},
  };
  for (const auto& c : cases) {
    // The keys change the text, so every case starts with a new edit. The emoji is two columns
    // wide, which is why Up from the end of the second row lands in column 4, before "two".
    Create(ES_MULTILINE, u"one two\r\n😀 x", 64);
    Send(EM_SETSEL, c.from, c.to);
    driver::PressKey(c.key, c.with);
    EXPECT_EQ(State(), c.state) << "key " << c.key;
  }
}

TEST_F(Edits, SelectionsAreCutToTheText) {
  // The order matters for the last case: a start of -1 only drops the selection and leaves the
  // caret where the case before put it, at 1. An end of -1 means the end of the text.
  const std::tuple<int64_t, int64_t, const char*> cases[] = {
      {0, 32767, "[abcd]"}, {32767, 32767, "abcd|"}, {1, -1, "a[bcd]"}, {3, 1, "a[bc]d"}, {-1, 0, "a|bcd"}};
  Create(0, u"abcd");
  for (const auto& [start, end, state] : cases) {
    Send(EM_SETSEL, start, end);
    EXPECT_EQ(State(), state);
  }
  EXPECT_EQ(told_, Codes());
}

TEST_F(Edits, TheLimitHoldsForTypingAndPastingOnly) {
  Create(ES_MULTILINE);
  Send(EM_LIMITTEXT, 3);
  // A program may exceed the limit. Its text counts as unmodified, though the change is still
  // notified.
  SetWindowTextW(edit_, u"abcde");
  EXPECT_EQ(told_, (Codes{EN_UPDATE, EN_CHANGE}));
  EXPECT_FALSE(Send(EM_GETMODIFY));
  told_.clear();
  driver::TypeText(u"x");
  EXPECT_EQ(State(), "|abcde");
  EXPECT_EQ(told_, Codes{EN_MAXTEXT});
  // What is cut never leaves half a pair. After "12" there is room for one unit, but a line end or
  // an emoji needs two, so neither goes in. A lone "\n" becomes "\r\n", so "1\n2" is full after
  // three units.
  const std::pair<const char16_t*, const char*> pastes[] = {
      {u"12345", "123|"}, {u"12\r\n3", "12|"}, {u"12😀", "12|"}, {u"1\n2", "1\r\n|"}};
  for (const auto& [text, state] : pastes) {
    driver::SetClipboardText(text);
    // The selected text is going to be replaced and doesn't count, so the paste has the whole
    // limit of 3 to fill.
    Send(EM_SETSEL, 0, -1);
    told_.clear();
    Send(WM_PASTE);
    EXPECT_EQ(State(), state);
    EXPECT_EQ(told_, (Codes{EN_UPDATE, EN_CHANGE, EN_MAXTEXT}));
  }
  // Zero lifts the limit instead of forbidding all text.
  Send(EM_LIMITTEXT, 0);
  driver::TypeText(u"😀é");
  EXPECT_EQ(State(), "1\r\n😀é|");
  EXPECT_TRUE(Send(EM_GETMODIFY));
}

TEST_F(Edits, UseTheClipboardAndUndoOneStep) {
  Create(0, u"abcd");
  // The steps share one edit, and each starts from the state of the one before. The second Ctrl+Z
  // undoes the first: it puts "ab" back and selects it.
  const struct {
    uint32_t key, with;
    const char* state;
    const char16_t* clipboard;
  } steps[] = {
      {VK_RIGHT, VK_SHIFT, "[a]bcd", u""},      {'C', VK_CONTROL, "[a]bcd", u"a"},
      {VK_RIGHT, VK_SHIFT, "[ab]cd", u"a"},     {'X', VK_CONTROL, "|cd", u"ab"},
      {'V', VK_CONTROL, "ab|cd", u"ab"},        {VK_INSERT, VK_SHIFT, "abab|cd", u"ab"},
      {'Z', VK_CONTROL, "ab|cd", u"ab"},        {'Z', VK_CONTROL, "ab[ab]cd", u"ab"},
      {VK_RIGHT, VK_SHIFT, "ab[abc]d", u"ab"},  {VK_INSERT, VK_CONTROL, "ab[abc]d", u"abc"},
      {VK_RIGHT, VK_SHIFT, "ab[abcd]", u"abc"}, {VK_DELETE, VK_SHIFT, "ab|", u"abcd"},
  };
  for (const auto& step : steps) {
    driver::PressKey(step.key, {step.with});
    EXPECT_EQ(State(), step.state);
    EXPECT_EQ(driver::ClipboardText(), step.clipboard);
  }
  // Characters typed in a row make up one step, so a single undo removes all five.
  driver::TypeText(u"typed");
  driver::PressKey('Z', {VK_CONTROL});
  EXPECT_EQ(State(), "ab|");

  SetFocus(main_);
  // An edit of one line takes a paste only up to the first line end.
  driver::SetClipboardText(u"first\r\nsecond");
  Send(WM_PASTE);
  EXPECT_EQ(State(), "abfirst|");
  Send(EM_SETSEL, 0, 2);
  // While the clipboard is held, the copy inside the cut fails.
  driver::HoldClipboard(true);
  Send(WM_CUT);
  EXPECT_EQ(State(), "[ab]first");  // what cannot be copied is not cut
}

TEST_F(Edits, StylesDecideWhatComesIn) {
  // The case styles also change the text given at creation, while ES_NUMBER filters only what is
  // typed and leaves "Set" as it is. Tab and Return never come into a single line.
  const std::pair<uint32_t, const char*> cases[] = {{0, "é1B|Set"},
                                                    {ES_UPPERCASE, "É1B|SET"},
                                                    {ES_LOWERCASE, "é1b|set"},
                                                    {ES_NUMBER, "1|Set"},
                                                    {ES_READONLY, "|Set"}};
  for (const auto& [style, state] : cases) {
    Create(style, u"Set");
    driver::TypeText(u"é1\t\rB");
    EXPECT_EQ(State(), state);
  }
  // Goes on with the read-only edit of the last case. Changes are refused and the clipboard keeps
  // "x", but copying still works.
  Send(EM_SETSEL, 0, 2);
  driver::SetClipboardText(u"x");
  for (uint32_t message : {WM_CUT, WM_PASTE, WM_CLEAR}) Send(message);
  driver::PressKey(VK_DELETE);
  EXPECT_EQ(State(), "[Se]t");
  EXPECT_EQ(driver::ClipboardText(), u"x");
  Send(WM_COPY);
  EXPECT_EQ(driver::ClipboardText(), u"Se");
  Send(EM_SETREADONLY, 0);
  EXPECT_FALSE(GetWindowLongW(edit_, GWL_STYLE) & ES_READONLY);
  Send(WM_CLEAR);
  EXPECT_EQ(State(), "|t");
}

TEST_F(Edits, KeepPasswordsToThemselves) {
  Create(ES_PASSWORD, u"my 😀");
  // The selection runs to the end and doesn't stop after "my ", since a stop would give away where
  // the words are.
  driver::PressKey(VK_RIGHT, {VK_CONTROL, VK_SHIFT});
  driver::PressKey('C', {VK_CONTROL});
  driver::PressKey('X', {VK_CONTROL});
  EXPECT_EQ(State(), "[my 😀]");
  // One star stands for one character and not for one UTF-16 unit: the emoji has two units, yet
  // there are four stars and not five.
  EXPECT_EQ(Drawn(), Lines{"2,0 [****]"});
  EXPECT_EQ(driver::PrintTree().find("my"), std::string::npos);
  Send(EM_SETPASSWORDCHAR, '#');
  EXPECT_EQ(Drawn(), Lines{"2,0 [####]"});
  Send(EM_SETPASSWORDCHAR, 0);
  EXPECT_EQ(Drawn(), Lines{"2,0 [my 😀]"});
  // Copying stays refused even while the text is drawn openly.
  Send(WM_COPY);
  EXPECT_FALSE(IsClipboardFormatAvailable(CF_TEXT));
}

TEST_F(Edits, RichEditsTellChangesOnlyWhenAsked) {
  Create(0, u"", 16, u"RICHEDIT");
  SetWindowTextW(edit_, u"a");
  // Until this mask is set the edit sends EN_UPDATE but no EN_CHANGE, which accounts for the
  // single code of the first text.
  Send(EM_SETEVENTMASK, 0, 0xFFFFFFFF);
  SetWindowTextW(edit_, u"b");
  EXPECT_EQ(told_, (Codes{EN_UPDATE, EN_UPDATE, EN_CHANGE}));
}

TEST_F(Edits, LinesBreakAtCrLfAndWrapAtTheWidth) {
  // A row has ten columns. "one two " uses eight, so "three" moves down. Spaces at the end of a
  // row may hang over, as in "exactly 10   " with thirteen characters, and a word longer than a
  // row is cut at ten. A lone "\r" or "\n" breaks nothing, and a final line end opens an empty
  // row.
  const struct {
    uint32_t style;
    const char16_t* text;
    Lines lines;
  } cases[] = {
      {ES_MULTILINE, u"", {""}},
      {ES_MULTILINE, u"a\rb\nc\r\n", {"a\rb\nc", ""}},
      {ES_MULTILINE, u"one two three   four", {"one two ", "three   ", "four"}},
      {ES_MULTILINE, u"exactly 10   next", {"exactly 10   ", "next"}},
      {ES_MULTILINE, u"a 0123456789abc", {"a ", "0123456789", "abc"}},
      {ES_MULTILINE, u"a\tbcd", {"a\t", "bcd"}},
      {ES_MULTILINE | ES_AUTOHSCROLL, u"one two three\r\nx", {"one two three", "x"}},
      {0, u"one two three\r\nx", {"one two three\r\nx"}},
  };
  for (const auto& c : cases) {
    Create(c.style, c.text);
    EXPECT_EQ(AllLines(), c.lines);
  }
  Create(ES_MULTILINE, u"one two three");
  // There is room for two characters; the third element must keep its "x", which shows that
  // nothing was written past the end.
  char16_t buffer[] = {2, 'x', 'x'};
  EXPECT_EQ(Send(EM_GETLINE, 1, reinterpret_cast<int64_t>(buffer)), 2);
  EXPECT_EQ(std::u16string(buffer, 3), u"thx");
  EXPECT_EQ(Send(EM_GETLINE, 2, reinterpret_cast<int64_t>(buffer)), 0);
  EXPECT_EQ(Send(EM_LINEINDEX, 1), 8);
  driver::PressKey(VK_END);
  EXPECT_EQ(State(), "one two |three");
  // Position 8 is both the end of the first row and the start of the second. After End the caret
  // belongs to the first, at 2 + 8 * 8.
  EXPECT_EQ(driver::Caret().place.left, 66);  // still in the first row
  // The rows follow the width: 196 pixels between the margins hold all thirteen characters.
  MoveWindow(edit_, 0, 0, 200, 16, true);
  EXPECT_EQ(AllLines(), Lines{"one two three"});
}

TEST_F(Edits, TheFormattingRectangleHoldsWholeLinesBetweenTheMargins) {
  Create(0, u"", 13);
  // Only the margin named by the flag is taken, so the 9 for the left one is ignored and the right
  // edge becomes 84 - 5 = 79.
  Send(EM_SETMARGINS, EC_RIGHTMARGIN, MakeLong(9, 5));
  EXPECT_EQ(Send(EM_GETMARGINS), MakeLong(2, 5));
  EXPECT_EQ(FormattingRectangle(), (Rect{2, 0, 79, 13}));
  Create(ES_MULTILINE, u"12", 13);
  // No whole row of 16 pixels fits into 13, and several lines allow no partial one, unlike the
  // single line above.
  EXPECT_TRUE(FormattingRectangle().IsEmpty());
  MoveWindow(edit_, 0, 0, 84, 38, true);
  // Two whole rows take 32 of the 38 pixels, so a rectangle that starts at 2 ends at 34.
  EXPECT_EQ(FormattingRectangle(), (Rect{2, 2, 82, 34}));
}

TEST_F(Edits, ScrollToTheCaretAndByABarGivenLater) {
  Create(0, u"0123456789abcdef");
  driver::PressKey(VK_END);
  driver::Pump();
  // Sixteen characters don't fit into ten columns, so six leave on the left and the caret stands
  // at the right edge, 2 + 10 * 8.
  EXPECT_EQ(Drawn(), Lines{"2,0 6789abcdef"});
  EXPECT_EQ(driver::Caret().place.left, 82);

  Create(ES_MULTILINE, u"0\r\n1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n7\r\n8\r\n9", 48);
  ShowScrollBar(edit_, SB_VERT, true);
  // Hits the lower arrow of the bar and scrolls by one row. The caret stays in row 0, which is now
  // out of sight, so it is hidden.
  driver::Click(edit_, {75, 44});
  driver::Pump();
  EXPECT_EQ(Drawn(), (Lines{"2,0 1", "2,16 2", "2,32 3"}));
  EXPECT_FALSE(driver::Caret().is_shown);
  driver::TurnWheel(-1);
  driver::Pump();
  // One notch of the wheel moves three rows, from 1 to 4.
  EXPECT_EQ(Send(EM_GETFIRSTVISIBLELINE), 4);
  Send(WM_VSCROLL, SB_BOTTOM);
  // With ten rows and three in view, the last possible first row is 7.
  EXPECT_EQ(driver::ScrollPosition(edit_, SB_VERT), 7);
  // Scrolls back to the caret in row 0. Page Down then moves caret and view by the three visible
  // rows.
  Send(EM_SCROLLCARET);
  driver::PressKey(VK_NEXT);
  driver::Pump();
  EXPECT_EQ(Send(EM_GETFIRSTVISIBLELINE), 3);
  EXPECT_EQ(Send(EM_LINEFROMCHAR, -1), 3);
}

TEST_F(Edits, TheMouseSelectsAndScrollsOnOutside) {
  SetClock({}, 0);
  Create(ES_MULTILINE, u"one two\r\n1\r\n2\r\n3\r\n4", 32);
  // A double click takes the word without the space behind it.
  driver::DoubleClick(edit_, {24, 5});
  EXPECT_EQ(State(), "[one] two\r\n1\r\n2\r\n3\r\n4");
  driver::Click(edit_, {24, 5});
  EXPECT_EQ(State(), "[one two]\r\n1\r\n2\r\n3\r\n4") << "the third press takes the line";
  // This is 41 pixels past the margin, nearest to position 5, between "t" and "w".
  driver::MoveMouse(edit_, {43, 5});
  driver::HoldButton();
  driver::MoveMouse(edit_, {70, 40});
  // The mouse is below the edit, and the selection reaches the end of the row that would lie
  // there.
  EXPECT_EQ(State(), "one t[wo\r\n1\r\n2]\r\n3\r\n4");
  // The mouse doesn't move here: time alone has to scroll and extend the selection as long as the
  // button is held.
  driver::AdvanceClock(500);
  driver::ReleaseButton();
  // The button is up, so this move must not change the selection any more.
  driver::MoveMouse(edit_, {0, 0});
  EXPECT_EQ(State(), "one t[wo\r\n1\r\n2\r\n3\r\n4]");
  EXPECT_EQ(driver::CaptureWindow(), nullptr);
}

TEST_F(Edits, ShowAlignmentSelectionAndTheParentsColors) {
  Create(ES_CENTER, u"abcd", 20);
  Send(EM_SETSEL, 1, 3);
  // Four characters take 32 of 80 pixels, which leaves 24 before them: 2 + 24 = 26. The 4 spare
  // pixels of height put the row at 2.
  EXPECT_EQ(Drawn(), (Lines{"26,2 a", "34,2 [bc]", "50,2 d"}));
  SetFocus(main_);
  // Without the focus the selection is not shown, and the text is drawn in one run.
  EXPECT_EQ(Drawn(), Lines{"26,2 abcd"});

  const Handle yellow = CreateSolidBrush(RGB(255, 255, 0));
  on_message_ = [&](Handle, uint32_t message, uint64_t wparam, int64_t) -> int64_t {
    if (message != WM_CTLCOLOREDIT) return 0;
    SetTextColor(AsHandle(wparam), RGB(255, 0, 0));
    // The brush returned paints the background, while the text color comes from the device context
    // in wparam.
    return AsNumber(yellow);
  };
  const auto colors = [&] {
    Drawn();
    return Codes{driver::PixelOf(edit_, {1, 1}), DrawingCalls(edit_).back().color};
  };
  EXPECT_EQ(colors(), (Codes{RGB(255, 255, 0), RGB(255, 0, 0)}));
  // A read-only or disabled edit doesn't ask with WM_CTLCOLOREDIT, so the parent's colors no
  // longer apply to it.
  Send(EM_SETREADONLY, 1);
  EXPECT_EQ(colors(), (Codes{GetSysColor(COLOR_BTNFACE), GetSysColor(COLOR_WINDOWTEXT)}));
  EnableWindow(edit_, false);
  EXPECT_EQ(colors(), (Codes{GetSysColor(COLOR_BTNFACE), GetSysColor(COLOR_GRAYTEXT)}));
}

TEST_F(Edits, LookRightInEveryState) {
  int32_t y = 0;
  for (uint32_t style : {ES_LEFT, ES_NOHIDESEL, ES_READONLY, WS_DISABLED, ES_PASSWORD,
                         ES_RIGHT | ES_MULTILINE, ES_MULTILINE | WS_VSCROLL}) {
    // The edits stay side by side for one picture, each 30 pixels below the last. edit_ keeps only
    // the latest, which then gets the focus.
    edit_ = CreateWindowExW(WS_EX_CLIENTEDGE, u"EDIT", u"Some text", WS_CHILD | WS_VISIBLE | style, 8,
                            y += 30, style & WS_VSCROLL ? 70 : 120, style & WS_VSCROLL ? 60 : 24, main_, 7,
                            nullptr, nullptr);
    Send(EM_SETSEL, 2, 6);
  }
  SetFocus(edit_);
  driver::Pump();
  ExpectPicture(main_, 771154209);
}

TEST_F(Edits, BearBeingDestroyedOrRewrittenInEveryCallback) {
  for (bool destroys : {true, false}) {
    // Plays the same steps again and strikes in the first callback, then in the second and so on.
    // It stops after a round with fewer callbacks than fatal, when there is none left to strike
    // in.
    for (int calls = 0, fatal = 1; calls >= fatal - 1; ++fatal) {
      on_message_ = nullptr;
      Create(ES_MULTILINE, u"one two three four", 48);
      SetFocus(main_);
      Send(EM_LIMITTEXT, 20);
      driver::SetClipboardText(u"pasted");
      // The callbacks of the setup are not counted, so the numbering starts with the double click.
      calls = 0;
      on_message_ = [&](Handle, uint32_t, uint64_t, int64_t) {
        // Rewriting the text notifies again from inside the callback. Comparing for equality lets
        // it happen once per round, where "at least" would go on without end.
        if (++calls == fatal) destroys ? DestroyWindow(edit_) : SetWindowTextW(edit_, u"");
        return 0;
      };
      driver::DoubleClick(edit_, {20, 20});
      driver::Pump();
      driver::TypeText(u"ab\r");
      for (uint32_t key : {'V', 'Z', 'A', 'X'}) driver::PressKey(key, {VK_CONTROL});
      driver::Pump();
      SetFocus(main_);
      // However the round went, neither the mouse capture nor the caret may remain with an edit
      // that is gone or has lost the focus.
      EXPECT_EQ(driver::CaptureWindow(), nullptr);
      EXPECT_EQ(driver::Caret().window, nullptr);
      // The handler refers to variables of this loop, so it must be gone before they are.
      on_message_ = nullptr;
    }
  }
}

TEST_F(Edits, RowsAfterAnyChangeAreThoseOfAFreshLayout) {
  // A fixed seed makes every run take the same steps, so the step number in a failure can be found
  // again.
  std::mt19937 random(1);
  // The single "\r" and "\n" and the two halves of an emoji can be joined or parted by later
  // steps, which changes rows that the new piece itself doesn't touch.
  const std::u16string_view pieces[] = {u"",     u"a",  u" ",      u"\r",     u"\n",
                                        u"\r\n", u"\t", u"\xD83D", u"\xDE00", u"long word"};
  for (const char16_t* line_end : {u"", u"\r", u"\r\n"}) {
    const EditText::Format format{FindSizedFont({.height = 16}, {}), line_end, 72};
    EditText text(50), fresh(1);
    text.SetFormat(format);
    fresh.SetFormat(format);
    for (int step = 0; step < 3000; ++step) {
      const std::u16string before = text.Text();
      const size_t anchor = random() % (before.size() + 1);
      text.selects_block = random() % 4 == 0;
      // The caret may lie up to five units past the end of the text, which Select has to bear.
      const size_t caret = anchor + random() % 6;
      text.Select(anchor, caret, random() % 2);
      text.ReplaceSelection(pieces[random() % std::size(pieces)]);
      if (random() % 4 == 0) {
        text.Undo();
        // Undo has to restore the text exactly, and the rows are compared after it as well.
        ASSERT_EQ(text.Text(), before);
      }
      fresh.SetText(text.Text());
      // text has changed its rows step by step, while fresh gets the result as a whole; a row that
      // was wrongly kept shows up as a difference in start, end or width.
      ASSERT_TRUE(std::ranges::equal(text.Rows(), fresh.Rows(),
                                     [](const auto& a, const auto& b) {
                                       return a.start == b.start && a.end == b.end && a.width == b.width;
                                     }))
          << "step " << step;
    }
  }
}

}  // namespace
