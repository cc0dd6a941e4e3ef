/*
 * Drives the modal windows that report database and script errors, and the one-line texts and
 * saved placements that belong to them. A test queues steps first and then makes the opening call;
 * the steps run while that call is still busy with its window, and afterwards StepsLeft shows
 * whether all of them were used. Steps check the window from inside, through its drawing calls,
 * focus and tree of children, while checks after the call cover heap blocks, focus and the main
 * window. Callbacks and host functions write to one shared list of events. The last test uses a
 * real database, because the marked position comes from a statement that failed there.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "program/runtime/instance.h"
#include "tests/support/database.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/picture.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

using namespace platform;
namespace step = driver::step;
using testing::ElementsAre;
using testing::EndsWith;

namespace {

// The module id stands in the upper 16 bits and the place in the lower ones, so the value is 53 *
// 65536 + 7 = 3473415, which the window prints as "Module MISMAIN. Code 7".
constexpr int32_t kPlace = 53 << 16 | 7;  // MISMAIN, place 7

// The callbacks below capture nothing, so they note their calls here. The fixture empties the list
// before each of its tests.
std::vector<std::string> events;

// Returning 0 ends the handling of the message: neither a host function nor a window follows. The
// answer is left as it was preset.
int32_t Refuse(uint32_t, const char16_t* title, const char16_t* text, uint32_t, uint32_t*) {
  events.push_back("callback " + Utf8(title) + ": " + Utf8(text));
  return 0;
}

class ErrorWindows : public WithInstance {
 protected:
  ErrorWindows() {
    events.clear();
    // The tests compare exact coordinates and a number computed from the picture, so sizes must
    // not vary between machines.
    UseFixedMetrics(true);
  }
  ~ErrorWindows() override { driver::StartOver(); }

  // Stores the window as the current main window and returns it too. The error windows take it as
  // parent and disable it while they are open.
  static Handle CreateMainWindow() { return MisFindCurMasterP()->main_window = CreateTestWindow(); }
  // The width is captured by value because the step runs later, inside the modal call.
  static driver::Step Resize(int32_t width) {
    return [width](const driver::ModalInfo& info) { MoveWindow(info.window, 0, 0, width, 350, true); };
  }
  // Returns a step that checks what the panes draw in white, line by line.
  static driver::Step ExpectMarked(const char* expected) {
    // Only the pointer is captured, so the expected text must live until the step has run. String
    // literals and the tables of the tests do.
    return [expected](const driver::ModalInfo& info) {
      // Recording must start before the panes are redrawn. RDW_UPDATENOW paints them within the
      // call, so the text calls are complete when the loop below reads them.
      RecordDrawing(true);
      for (int32_t id : {1, 2, 3})
        RedrawWindow(GetDlgItem(info.window, id), nullptr, nullptr, RDW_INVALIDATE | RDW_UPDATENOW);
      // Marked text is what a pane, not the frame window, draws in white. Each drawing call
      // becomes one part, so a name broken over two lines reads "c.full_na/me".
      std::string marked;
      for (const DrawingCall& call : DrawingCalls(nullptr))
        if (call.kind == DrawingCall::kText && call.color == 0xFFFFFF && call.target != info.window)
          marked += (marked.empty() ? "" : "/") + Utf8(call.text);
      EXPECT_EQ(marked, expected);
    };
  }

  // The message is a local array and not a literal because the call turns its line feeds into
  // returns in place. Position 8 counts from 1 and is the N of NAMES.
  void OpenDatabaseError() {
    char16_t message[] = u"no such column\nat all";
    ErrOpenDbErrDlgV(kPlace, 1, 8, message, u"SELECT NAMES FROM CUST", u"SELECT NAMES FROM CUST",
                     u"SQLite 3");
  }
};

}  // namespace

TEST_F(ErrorWindows, OpenWhenNobodyElseTakesTheErrorAndEscapeClosesThem) {
  const Handle main = CreateMainWindow();
  // Captures main by reference, which holds because the steps run before OpenDatabaseError
  // returns.
  const auto look = [&](const driver::ModalInfo& info) {
    EXPECT_EQ(driver::PrintTree(info.window),
              "QRVLDISPERRCLASS 0 \"SQL Error\" 90CD0000 10,10 500x350 focus\n"
              "  EDCTLCLASS 1 \"DB Engine: SQLite 3\rInternal Error Reference: Module MISMAIN. Code 7\r"
              "Error Code: 1\rno such column\rat all\" 50000800 10,10 472x70\n"
              "  EDCTLCLASS 2 \"SELECT NAMES FROM CUST\" 50000800 10,85 472x109\n"
              "  EDCTLCLASS 3 \"SELECT NAMES FROM CUST\" 50000800 10,199 472x109\n");
    ExpectPicture(info.window, 1247135368);
    EXPECT_EQ(GetParent(info.window), main);
    EXPECT_FALSE(IsWindowEnabled(main));
  };
  const auto focus_is = [](int32_t id) {
    return [id](const driver::ModalInfo&) { EXPECT_EQ(GetDlgCtrlID(GetFocus()), id); };
  };
  // Shift+Tab from the frame reaches the last pane, 3, and two tabs go on through pane 1 to pane
  // 2. There the whole text is selected, and cut is tried before copy; the clipboard must hold the
  // full statement in the end.
  driver::QueueSteps({look, step::Key(VK_TAB, {VK_SHIFT}), focus_is(3), step::Type(u"\t\t"), focus_is(2),
                      step::Key('A', {VK_CONTROL}), step::Key('X', {VK_CONTROL}),
                      step::Key('C', {VK_CONTROL}), step::Key(VK_ESCAPE)});
  // Counted after the main window exists, so that a difference at the end can only come from the
  // error windows.
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  OpenDatabaseError();
  EXPECT_EQ(driver::StepsLeft() + driver::Unanswered().size(), 0u);
  EXPECT_EQ(driver::ClipboardText(), u"SELECT NAMES FROM CUST");
  EXPECT_EQ(GetFocus(), main);
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

// Positions count from 1, and a line end counts as two characters: in the second case b is
// character 18. A dotted name is marked as a whole up to the parenthesis, while a parenthesis is
// marked alone. Position 0, one past the end (9 of 8 characters), the largest number and a null
// statement mark nothing.
TEST_F(ErrorWindows, MarkTheNameAtThePositionAlsoWhenMadeNarrower) {
  const struct {
    const char16_t* statement;
    uint32_t position;
    const char *wide, *narrow;
  } cases[] = {
      {u"SELECT c.full_name(1) FROM c", 8, "c.full_name", "c.full_na/me"},
      {u"SELECT 1,\r\n 2,\r\n bad", 18, "bad", "bad"},
      {u"SELECT (1", 8, "(", "("},
      {u"SELECT 1", 0, "", ""},
      {u"SELECT 1", 9, "", ""},
      {u"SELECT 1", 0xFFFFFFFF, "", ""},
      {nullptr, 1, "", ""},
  };
  for (const auto& c : cases) {
    // The same mark is checked at both widths, since wrapping the text again must not lose or move
    // it.
    driver::QueueSteps(
        {Resize(500), ExpectMarked(c.wide), Resize(100), ExpectMarked(c.narrow), step::Close()});
    ErrOpenDbErrWndV(-1, 0, c.position, u"wrong", c.statement, c.statement, u"engine");
    EXPECT_EQ(driver::StepsLeft(), 0u);
  }
}

// Unlike the position in a statement, start counts from 0 and end is exclusive: 6 to 7 is the "+".
// An empty range still marks one character, an end behind the text is cut to it, and an end before
// the start marks one character but is also reported. In the last case 500 line feeds and "far "
// come first, so "down" is 504 to 508.
TEST_F(ErrorWindows, MarkThePartOfAScriptAndScrollToIt) {
  // Must outlive the table, which keeps a pointer to its characters.
  const std::u16string long_script = std::u16string(500, u'\n') + u"far down";
  const struct {
    const char16_t* script;
    int32_t start, end;
    const char* marked;
    size_t reports = 0;
  } cases[] = {
      {u"x = 1 +", 6, 7, "+"},
      {u"x = 1 +", 4, 4, "1"},
      {u"x = 1 +", 4, 2, "1", 1},
      {u"x = 1 +", 4, 99, "1 +"},
      {u"x = 1 +", -1, -1, ""},
      {u"ab\r\ncd\r\nef", 1, 9, "b/cd/e"},
      {long_script.c_str(), 504, 508, "down"},
  };
  ShownBoxes boxes;
  for (const auto& c : cases) {
    driver::QueueSteps({ExpectMarked(c.marked), step::Close()});
    ErrOpenSptErrWndV(u"Script", c.script, u"Missing operand", c.start, c.end);
    EXPECT_EQ(driver::StepsLeft(), 0u);
    EXPECT_EQ(boxes.Take().size(), c.reports);
  }
}

TEST_F(ErrorWindows, OpenWhereTheUserLeftThem) {
  // The first window is moved to 70,80 with size 300x200, then maximized and closed with Return.
  // The second must open maximized and still know the normal rectangle, whose right and bottom
  // edges are 70 + 300 = 370 and 80 + 200 = 280.
  driver::QueueSteps({[](const driver::ModalInfo& info) { MoveWindow(info.window, 70, 80, 300, 200, true); },
                      step::Post(WM_SYSCOMMAND, SC_MAXIMIZE), step::Key(VK_RETURN),
                      [](const driver::ModalInfo& info) {
                        WindowPlacement placement;
                        GetWindowPlacement(info.window, placement);
                        EXPECT_TRUE(placement.maximized);
                        EXPECT_EQ(placement.normal, (Rect{70, 80, 370, 280}));
                      }});
  OpenDatabaseError();
  OpenDatabaseError();
  EXPECT_EQ(driver::StepsLeft(), 0u);
}

TEST_F(ErrorWindows, LeaveNothingBehindHoweverTheyEnd) {
  const Handle main = CreateMainWindow();
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  // Each entry is the single step of one window. After it nothing closes the window explicitly,
  // yet the call has to return, enable the main window and give back its memory. In the nested
  // case the inner window finds no step left.
  const driver::Step ends[] = {
      [](const driver::ModalInfo&) {},  // nobody answers
      [](const driver::ModalInfo& info) { DestroyWindow(info.window); },
      [](const driver::ModalInfo& info) {
        // The layout then runs with a pane missing and with less room than the margin of 10 on
        // each side.
        DestroyWindow(GetDlgItem(info.window, 2));
        MoveWindow(info.window, 0, 0, 5, 5, true);
      },
      [&](const driver::ModalInfo&) { OpenDatabaseError(); },
      [](const driver::ModalInfo&) { PostQuitMessage(3); },
  };
  for (const driver::Step& end : ends) {
    driver::QueueSteps({end});
    OpenDatabaseError();
    EXPECT_EQ(driver::Find({.window_class = u"QRVLDISPERRCLASS"}), nullptr);
    EXPECT_TRUE(IsWindowEnabled(main));
    EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
  }
}

TEST_F(ErrorWindows, ThatCannotBeMadeAreInternalErrors) {
  ShownBoxes boxes;
  for (const char16_t* window_class : {u"QRVLDISPERRCLASS", u"EDCTLCLASS"}) {
    // Fails the first creation of a window of this class: the frame in the first round, a pane in
    // the second. Either way exactly one internal error is expected.
    PlanFailure({.operation = Operation::kCreateWindow, .name_part = window_class, .fail = 1});
    OpenDatabaseError();
    EXPECT_THAT(boxes.TakeTexts(), ElementsAre(testing::HasSubstr("ERRDISP")));
  }
}

TEST_F(ErrorWindows, CallbacksComeFirstThenTheHostsFunctions) {
  CurrentProgram()->redirection.database_error = [](void*, int32_t place, int32_t code, uint32_t position,
                                                    const char16_t*, const char16_t* statement,
                                                    const char16_t*, const char16_t* engine) {
    EXPECT_EQ(place, kPlace);
    EXPECT_EQ(code, 1);
    EXPECT_EQ(position, 8u);
    events.push_back("host " + Utf8(engine) + ": " + Utf8(statement));
  };
  CurrentProgram()->redirection.script_error = [](void*, const char16_t* title, const char16_t*,
                                                  const char16_t*, int32_t start, int32_t end) {
    events.push_back("host " + Utf8(title) + " " + std::to_string(start) + "-" + std::to_string(end));
  };
  OpenDatabaseError();
  ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
  // From here on the callback refuses, so the second pair of calls must not reach the host
  // functions. It gets the database message and the statement joined by a line end, but of the
  // script error only the message.
  MboxAddCallBackV(1, Refuse);
  OpenDatabaseError();
  ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
  MboxRemoveCallBackF(1);
  EXPECT_EQ(events,
            (std::vector<std::string>{"host SQLite 3: SELECT NAMES FROM CUST", "host Script 6-7",
                                      "callback SQL Error: no such column\rat all\r\nSELECT NAMES FROM CUST",
                                      "callback Script: Missing operand"}));
  EXPECT_TRUE(driver::Unanswered().empty());
}

TEST_F(ErrorWindows, TurnEveryLoneLineFeedOfTheMessageIntoAReturn) {
  char16_t message[] = u"\na\n\nb\r\n\nc";
  // Place -1 and code 0 leave out their lines, so the message directly follows the engine. In the
  // buffer a pair of return and line feed stays as it is, while the pane shows it as one return.
  driver::QueueSteps({[](const driver::ModalInfo& info) {
                        char16_t shown[100];
                        GetWindowTextW(GetDlgItem(info.window, 1), shown, std::size(shown));
                        EXPECT_EQ(Utf8(shown), "DB Engine: E\r\ra\r\rb\r\rc");
                      },
                      step::Close()});
  ErrOpenDbErrDlgV(-1, 0, 0, message, u"", u"", u"E");
  EXPECT_EQ(Utf8(message), "\ra\r\rb\r\n\rc");
}

TEST_F(ErrorWindows, OneLineTextsNameCodesAndStatementLiterally) {
  ShownBoxes boxes;
  // With no database the error text is empty and the position is 0. The "%s" must come out as
  // written, so the statement cannot have served as a format.
  ErrDispIntDbErrV(12, 56, u"DELETE FROM CUST WHERE NAME LIKE '%s'");
  ErrDispDbErrV(56, nullptr);
  ErrDispIntDbErrV(-1, -1, std::u16string(2000, u'x').c_str());
  auto texts = boxes.TakeTexts();
  ASSERT_EQ(texts.size(), 3u);
  EXPECT_EQ(texts[0], "Err Int 12: 56:  : 0 - DELETE FROM CUST WHERE NAME LIKE '%s'");
  EXPECT_EQ(texts[1], "Err Int 56:  : 0");
  EXPECT_EQ(texts[2].size(), 1023u);
}

TEST_F(ErrorWindows, PlacementHasDefaultsAndComesFromTheSettings) {
  int32_t x, y, width, height;
  bool maximized;
  ErrLoadWndPlacementV(u"DISPDBERROR", &x, &y, &width, &height, &maximized);
  EXPECT_EQ(std::tuple(x, y, width, height, maximized), std::tuple(10, 10, 500, 350, false));
  UseSetting(u"DISPDBERROR", u"PosX", u"-20");
  UseSetting(u"DISPDBERROR", u"Maximized", u"1");
  // Values that are not wanted may be passed as null. The position is read as a signed number.
  ErrLoadWndPlacementV(u"DISPDBERROR", &x, nullptr, nullptr, nullptr, &maximized);
  EXPECT_EQ(std::tuple(x, maximized), std::tuple(-20, true));
}

TEST_F(ErrorWindows, PlacementOfAWindowComesBack) {
  // The rectangle holds edges, not sizes: the width is 380 - (-20) = 400 and the height 230 - 30 =
  // 200.
  ErrSaveWndPlacementV(CreateTestWindow({.place = {-20, 30, 380, 230}}), u"DISPSPTERROR");
  EndWindowTest();
  int32_t x, y, width, height;
  bool maximized;
  ErrLoadWndPlacementV(u"DISPSPTERROR", &x, &y, &width, &height, &maximized);
  EXPECT_EQ(std::tuple(x, y, width, height, maximized), std::tuple(-20, 30, 400, 200, false));
}

using DatabaseErrorText = WithDatabase;

TEST_F(DatabaseErrorText, MarksThePositionOnlyInsideTheStatementShown) {
  Start("CREATE TABLE CUST (NAME TEXT);");
  // The failure leaves position 8 behind for the calls below. The mark replaces the character
  // there, so NAMES becomes ">AMES". "SELECT " has only 7 characters, so it gets no mark and just
  // loses its trailing space.
  ASSERT_NE(Run(u"SELECT NAMES FROM CUST"), kSuccess);
  ShownBoxes boxes;
  for (const char16_t* statement : {u"SELECT NAMES FROM CUST", u"SELECT N", u"SELECT "})
    ErrDispDbErrV(1, statement);
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(EndsWith(" : 8 - SELECT >AMES FROM CUST"),
                                             EndsWith(" : 8 - SELECT >"), EndsWith(" : 8 - SELECT")));
}
