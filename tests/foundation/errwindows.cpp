/*
 * Checks where database and script errors end up and how their texts are built. An error goes to a
 * message box callback if one is registered, else to the function set in Pending(), else to a
 * message box that platform::MessageBoxLog() records. The fixture empties the events and the box
 * log before a test and Pending() after it, because tests share them. Further tests cover the
 * one-line texts, the saved window placement and the mark at the error position, which needs a
 * statement that really failed.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/pending.h"
#include "platform/codepage.h"
#include "platform/desktop/desktop.h"
#include "tests/foundation/shown_boxes.h"
#include "tests/support/database.h"
#include "tests/support/settings.h"
#include "tests/support/window.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"

using testing::ElementsAre;
using testing::EndsWith;

namespace {

// The upper 16 bits hold the module and the lower 16 the code, which the window text shows as
// "Module MISMAIN. Code 7".
constexpr int32_t kPlace = 53 << 16 | 7;  // MISMAIN, place 7

std::vector<std::string> events;

int32_t Refuse(uint32_t, const char16_t* title, const char16_t* text, uint32_t, uint32_t*) {
  events.push_back("callback " + platform::Utf8(title) + ": " + platform::Utf8(text));
  return 0;
}

class ErrorWindows : public WithInstance {
 protected:
  ErrorWindows() {
    events.clear();
    platform::MessageBoxLog().clear();
  }
  // Functions that one test has set would otherwise still receive the errors of the next test.
  ~ErrorWindows() override { Pending() = {}; }

  void OpenDatabaseError() {
    // A writable array and not a literal, because ErrOpenDbErrDlgV replaces line feeds inside the
    // message it is given.
    char16_t message[] = u"no such column\nat all";
    ErrOpenDbErrDlgV(kPlace, 1, 8, message, u"SELECT NAMES FROM CUST", u"SELECT NAMES FROM CUST",
                     u"SQLite 3");
  }
};

}  // namespace

TEST_F(ErrorWindows, OpenWhenNobodyElseTakesTheError) {
  OpenDatabaseError();
  ASSERT_EQ(platform::MessageBoxLog().size(), 1u);
  EXPECT_EQ(platform::MessageBoxLog()[0].title, u"SQL Error");
  EXPECT_EQ(platform::Utf8(platform::MessageBoxLog()[0].text),
            "DB Engine: SQLite 3\rInternal Error Reference: Module MISMAIN. Code 7\rError Code: 1\r"
            "no such column\rat all\rSELECT NAMES FROM CUST");
  ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
  EXPECT_EQ(platform::MessageBoxLog()[1].text, u"Missing operand");
}

TEST_F(ErrorWindows, CallbacksComeFirstThenTheHostsFunctions) {
  Pending().database_error = [](void*, int32_t place, int32_t code, uint32_t position, const char16_t*,
                                const char16_t* statement, const char16_t*, const char16_t* engine) {
    EXPECT_EQ(place, kPlace);
    EXPECT_EQ(code, 1);
    EXPECT_EQ(position, 8u);
    events.push_back("host " + platform::Utf8(engine) + ": " + platform::Utf8(statement));
  };
  Pending().script_error = [](void*, const char16_t* title, const char16_t*, const char16_t*, int32_t start,
                              int32_t end) {
    events.push_back("host " + platform::Utf8(title) + " " + std::to_string(start) + "-" +
                     std::to_string(end));
  };
  OpenDatabaseError();
  ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
  // From here on the same two calls must reach Refuse and no longer the host's functions, although
  // these are still set.
  MboxAddCallBackV(1, Refuse);
  OpenDatabaseError();
  ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
  MboxRemoveCallBackF(1);
  // Message and statement are joined with \r\n, while the single \r comes from the line feed
  // inside the message.
  EXPECT_EQ(events,
            (std::vector<std::string>{"host SQLite 3: SELECT NAMES FROM CUST", "host Script 6-7",
                                      "callback SQL Error: no such column\rat all\r\nSELECT NAMES FROM CUST",
                                      "callback Script: Missing operand"}));
  EXPECT_TRUE(platform::MessageBoxLog().empty());
}

TEST_F(ErrorWindows, TurnEveryLoneLineFeedOfTheMessageIntoAReturn) {
  // The line feed after \r stays, since it is part of a pair. The one behind it follows a line
  // feed and not a return, so it counts as alone and becomes \r.
  char16_t message[] = u"\na\n\nb\r\n\nc";
  ErrOpenDbErrDlgV(-1, 0, 0, message, u"", u"", u"");
  EXPECT_EQ(platform::Utf8(message), "\ra\r\rb\r\n\rc");
}

TEST_F(ErrorWindows, OneLineTextsNameCodesAndStatementLiterally) {
  ShownBoxes boxes;
  // The %s must come out unchanged: a statement is data and must not be used as a format.
  ErrDispIntDbErrV(12, 56, u"DELETE FROM CUST WHERE NAME LIKE '%s'");
  ErrDispDbErrV(56, nullptr);
  // A statement of 2000 characters is cut, so that the whole text has 1023.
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
  // Nothing is stored yet, so the defaults are returned.
  ErrLoadWndPlacementV(u"DISPDBERROR", &x, &y, &width, &height, &maximized);
  EXPECT_EQ(std::tuple(x, y, width, height, maximized), std::tuple(10, 10, 500, 350, false));
  UseSetting(u"DISPDBERROR", u"PosX", u"-20");
  UseSetting(u"DISPDBERROR", u"Maximized", u"1");
  // Values that the caller does not want may be passed as null.
  ErrLoadWndPlacementV(u"DISPDBERROR", &x, nullptr, nullptr, nullptr, &maximized);
  EXPECT_EQ(std::tuple(x, maximized), std::tuple(-20, true));
}

TEST_F(ErrorWindows, PlacementOfAWindowComesBack) {
  // The place is given as left, top, right and bottom: 380 - (-20) is the width 400, and 230 - 30
  // the height 200.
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
  // ErrDispDbErrV is given no position, so the 8 in its texts stems from this failure.
  ASSERT_NE(Run(u"SELECT NAMES FROM CUST"), kSuccess);
  ShownBoxes boxes;
  // Position 8 counts from 1 and is the N of NAMES, which > replaces. The last statement has 7
  // characters, so nothing is marked, and its trailing blank is dropped.
  for (const char16_t* statement : {u"SELECT NAMES FROM CUST", u"SELECT N", u"SELECT "})
    ErrDispDbErrV(1, statement);
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(EndsWith(" : 8 - SELECT >AMES FROM CUST"),
                                             EndsWith(" : 8 - SELECT >"), EndsWith(" : 8 - SELECT")));
}
