/*
 * Checks how the lines of the record shown are read into the list form, changed there and written
 * back to LINES. A test first adds the columns, fields and joins it needs, then calls
 * StartAndFind, which shows order 1 with the lines pen, ink and one without an item. Type changes
 * the fields of the list's current line, so the line has to be chosen before.
 * CardHUpdateAllLineInDbF then writes what the list has gathered, and the test compares the table
 * with the list. Changes that others make come through DbRunScript.
 */
#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/prgaction.h"

namespace {

using namespace siblings;
using testing::ElementsAre;

class ListLines : public WithRecords {
 protected:
  // The new line becomes the current one, so the two values typed next belong to it.
  static void Append(const char16_t* position, const char16_t* item) {
    ASSERT_EQ(FormAppendLineF(List()), kSuccess);
    Type(u"H", u"POS", position);
    Type(u"H", u"ITEM", item);
  }
  // Changes line 1, deletes line 2 and uses its key again.
  static void EditLines() {
    Type(u"H", u"ITEM", u"quill");
    FormSelLineF(List(), 2, kFormWithoutEvents);
    FormDelCurLineF(List());
    Append(u"2", u"sand");
  }
};

TEST_F(ListLines, AReadLeavesUnchangedLinesWithTheirOwnJoinsAndTheFirstCurrent) {
  AddJoin(u"H", u"ITEM");
  StartAndFind();
  // Only "pen" finds a label; the other two lines must not show the label of the line before.
  EXPECT_THAT(Items(u"LABEL"), ElementsAre("Pen", "", ""));
  EXPECT_EQ(FormGetCurLineU(List()), 1u);
  EXPECT_FALSE(GinstIsGInstOrChildModifiedB(FormGetGInstH(List())));

  // The deletion leaves the list modified, so the read below has to clear that state even though
  // it finds no lines.
  FormDelCurLineF(List());
  Run(u"DELETE FROM LINES WHERE NO=1");
  EXPECT_EQ(CardHReadAllLineFromDbF(), 0u);
  EXPECT_EQ(FormGetLineCountU(List()), 0u);
  EXPECT_FALSE(GinstIsGInstOrChildModifiedB(FormGetGInstH(List())));
}

TEST_F(ListLines, HandlersDropRowsOrEndTheList) {
  StartAndFind();
  // kStopFetching at "ink" ends the list after "pen"; the answer 1 drops "ink" alone, and the line
  // without an item still follows.
  for (auto [refusal, items] : {std::pair<uint64_t, Texts>{kStopFetching, {"pen"}}, {1, {"pen", ""}}}) {
    on_event_ = [refusal = refusal](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventBeforeAddFetchedLine && Value(u"H", u"ITEM") == "ink") answer = refusal;
    };
    EXPECT_EQ(CardHReadAllLineFromDbF(), items.size());
    EXPECT_EQ(Items(), items);
  }
}

TEST_F(ListLines, ChangedDeletedAndNewLinesReachTheRecordShownInThatOrder) {
  StartAndFind();
  // Nothing has been changed yet, so the update must not even begin work on the connection.
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_FALSE(DbConnIsWorkB(connection_));

  EditLines();
  FormAppendLineF(List());  // this line stays empty
  // The number on the record form is blank from here on, yet the lines have to be saved under
  // order 1, the record that is shown.
  Type(u"V", u"NO", u"");
  std::vector<uint32_t> events;
  on_event_ = [&](uint32_t event, void*, uint64_t&) {
    if (event == kEventAfterRowUpdate || event == kEventAfterRowDelete || event == kEventAfterRowInsert)
      events.push_back(event);
  };
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  on_event_ = nullptr;
  EXPECT_THAT(events, ElementsAre(kEventAfterRowUpdate, kEventAfterRowDelete, kEventAfterRowInsert));
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "1|1|quill", "1|2|sand", "1|3|-", "2|1|cup"));
  // The line that stayed empty is not written, but it keeps its place in the list as the fourth
  // and current line.
  EXPECT_THAT(Items(), ElementsAre("quill", "", "sand", ""));
  EXPECT_EQ(FormGetCurLineU(List()), 4u);
}

TEST_F(ListLines, ALineWithAnotherKeyOverwritesNoOther) {
  StartAndFind();
  Type(u"H", u"POS", u"2");
  // POS 2 belongs to "ink", so the changed line is refused and doesn't replace it. The rollback
  // clears the failed work before the next try.
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kAlreadyExists);
  DbConnRollbackF(connection_);
  Type(u"H", u"POS", u"9");
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  // "pen" has moved from POS 1 to 9; no copy of it is left at 1.
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "1|2|ink", "1|3|-", "1|9|pen", "2|1|cup"));
}

TEST_F(ListLines, WhatNobodyHasEditedStaysAsOthersHaveLeftIt) {
  Run(u"ALTER TABLE LINES ADD NOTE VARCHAR(10)");
  Run(u"ALTER TABLE LINES ADD QTY INTEGER");
  AddField({.group = u"H", .name = u"QTY", .type = kFldNumber, .size = 6, .table = u"LINES"});
  StartAndFind();
  // Another user changes ITEM and NOTE after the list was read. ITEM has a field that still shows
  // the old text, NOTE has no field at all; both changes must outlive the update.
  ASSERT_EQ(DbRunScript(kPath, "UPDATE LINES SET NOTE='own',ITEM='new' WHERE NO=1"), u"");
  Type(u"H", u"QTY", u"7");
  FormSelLineF(List(), 2, kFormWithoutEvents);
  Type(u"H", u"POS", u"9");
  Type(u"H", u"QTY", u"8");
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT POS,ITEM,QTY,NOTE FROM LINES WHERE NO=1 AND POS<>3 ORDER BY POS"),
              ElementsAre("1|new|7|own", "9|new|8|own"));

  FormLinesSavedF(List());
  ASSERT_EQ(DbRunScript(kPath, "DELETE FROM LINES WHERE POS=9"), u"");
  FormSelLineF(List(), 2, kFormWithoutEvents);
  Type(u"H", u"QTY", u"6");
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kBadRecord);
}

TEST_F(ListLines, ATextThatIsNoNumberIsRefused) {
  Run(u"ALTER TABLE LINES ADD QTY INTEGER");
  Run(u"UPDATE LINES SET QTY=5");
  AddField({.group = u"H", .name = u"QTY", .type = kFldNumber, .size = 6, .table = u"LINES"});
  StartAndFind();
  ASSERT_EQ(FldChgRawValF(nullptr, Field(u"H", u"QTY"), u"12x", true, kReasonTyped), kSuccess);
  // kAlreadyShown tells the caller that the user has had the message, and the one box confirms
  // that it came once.
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kAlreadyShown);
  EXPECT_EQ(boxes_.Take().size(), 1u);
}

TEST_F(ListLines, DeletingTheLastLineLeavesNothingInTheFields) {
  StartAndFind();
  SboxSelLineF(1);
  FormDelCurLineF(List());
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_EQ(Value(u"H", u"ITEM"), "");
  EXPECT_THAT(Lines(), ElementsAre("1|1|pen", "1|2|ink", "1|3|-", "2|1|cup"));
}

TEST_F(ListLines, ARefusalEndsTheWorkAndLeavesTheLinesForAnotherTry) {
  constexpr ResultCode kOwn = 777;
  StartAndFind();
  EditLines();
  // Each case refuses one step, before or after its statement. The last one answers
  // kProgrammerRefused, although the handler gives kOwn there as well.
  const std::pair<uint32_t, ResultCode> cases[] = {
      {kEventBeforeRowUpdate, kOwn}, {kEventAfterRowUpdate, kOwn},
      {kEventBeforeRowDelete, kOwn}, {kEventAfterRowDelete, kOwn},
      {kEventBeforeRowInsert, kOwn}, {kEventAfterRowInsert, kProgrammerRefused}};
  for (auto [refused, result] : cases) {
    on_event_ = [refused = refused](uint32_t event, void*, uint64_t& answer) {
      if (event == refused) answer = kOwn;
    };
    EXPECT_EQ(CardHUpdateAllLineInDbF(), result) << refused;
    // The rollback takes back the rows written before the refusal. The list must still hold its
    // edits as unsaved, or the next case would have nothing to write and its event would not come.
    DbConnRollbackF(connection_);
    EXPECT_THAT(Items(), ElementsAre("quill", "", "sand"));
  }
  on_event_ = nullptr;
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "1|1|quill", "1|2|sand", "1|3|-", "2|1|cup"));
}

TEST_F(ListLines, ALineThatHasBeenEmptiedIsNotSavedWithoutItsKey) {
  StartAndFind();
  Type(u"H", u"ITEM", u"");
  Type(u"H", u"POS", u"");
  // Unlike an appended line that was never filled, this one stands for a stored row. The list must
  // go on counting it as work to do, and validation must refuse it for its missing key.
  EXPECT_TRUE(GinstGetGInstStateU(FormGetGInstH(List())) & kHasInsertedLines);
  EXPECT_NE(FormValidLinesF(List()), kSuccess);
}

TEST_F(ListLines, AFieldOnAColumnOfTheRecordsKeyCannotTakeALineAway) {
  AddField({.group = u"H", .name = u"NO", .type = kFldNumber, .size = 6, .table = u"LINES"});
  StartAndFind();
  // The list shows the record's own key column here. The 2 typed into it must not move the line to
  // order 2; it is saved under order 1.
  Type(u"H", u"NO", u"2");
  EditLines();
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "1|1|quill", "1|2|sand", "1|3|-", "2|1|cup"));
}

TEST_F(ListLines, ATextLongerThanItsFieldSurvivesAChangeOfAnotherColumn) {
  ASSERT_EQ(
      DbRunScript(kPath, "ALTER TABLE LINES ADD NOTE VARCHAR(40); UPDATE LINES SET NOTE='handle with care'"),
      u"");
  AddField({.group = u"H", .name = u"NOTE", .table = u"LINES"});
  StartAndFind();
  Type(u"H", u"ITEM", u"quill");
  FormSelLineF(List(), 2, kFormWithoutEvents);
  Type(u"H", u"NOTE", u"dry");
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM,NOTE FROM LINES WHERE NO=1 AND POS<3 ORDER BY POS"),
              ElementsAre("quill|handle with care", "ink|dry"));
}

TEST_F(ListLines, WrittenLinesAreStampedAndKeepTheirStamps) {
  Run(u"ALTER TABLE LINES ADD SEEN DATE");
  AddField({.group = u"H",
            .name = u"SEEN",
            .type = kFldDate,
            .attributes = kAttrStampOnUpdate | kAttrStampOnInsert,
            .table = u"LINES"});
  StartAndFind();
  EditLines();
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE SEEN IS NOT NULL ORDER BY 1"), ElementsAre("quill", "sand"));
  // The update stamps "quill" and the insertion stamps "sand". The line between them was not
  // touched and stays without a date.
  EXPECT_THAT(Items(u"SEEN"), ElementsAre(testing::Ne(""), "", testing::Ne("")));
}

TEST_F(ListLines, ANewLineTakesNoValueOfTheLineBeforeThatItsMaskCannotShow) {
  Run(u"ALTER TABLE LINES ADD QTY DECIMAL(8,1)");
  // 99999 has no room in the mask ##.#, so the field stays blank while the table keeps the number.
  Run(u"UPDATE LINES SET QTY=99999 WHERE NO=1 AND POS=1");
  AddField({.group = u"H",
            .name = u"QTY",
            .type = kFldDecimal,
            .decimals = 1,
            .table = u"LINES",
            .display_mask = u"##.#"});
  StartAndFind();
  // The new line starts from the line before it. The hidden 99999 must not come along, so POS 7 is
  // stored with a NULL in QTY.
  ASSERT_EQ(FormInsLineF(List()), kSuccess);
  Type(u"H", u"POS", u"7");
  ASSERT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT POS,IFNULL(QTY,'-') FROM LINES WHERE NO=1 AND POS IN(1,7) ORDER BY 1"),
              ElementsAre("1|99999", "7|-"));

  // Restoring doesn't leave a number behind the blank, either, in a stored line or in a new one.
  FormSetFocusF(List());
  for (bool is_new : {false, true}) {
    if (is_new) {
      ASSERT_EQ(FormInsLineF(List()), kSuccess);
    }
    Type(u"H", u"POS", is_new ? u"8" : u"7");
    Type(u"H", u"QTY", u"77777");
    // The conversion puts 77777 behind the field as its database value. Restoring has to clear
    // that as well as the text, or the update would write a number that nobody sees.
    FldCnvValToDbValF(Field(u"H", u"QTY"));
    FormMakeFldCurF(List(), Field(u"H", u"QTY"), 0, 0, 0);
    boxes_.Take();  // the mask has complained of the stored value
    PrgProcessActionL(kActRestoreField, 0);
    EXPECT_EQ(Value(u"H", u"QTY"), "");
    CardHUpdateAllLineInDbF();
  }
  EXPECT_THAT(Rows("SELECT POS,IFNULL(QTY,'-') FROM LINES WHERE NO=1 AND POS>6 ORDER BY 1"),
              ElementsAre("7|-", "8|-"));
}

TEST_F(ListLines, ALineIsNotEmptyWhenADefaultAnswerIsAskedForOverItsOnlyValue) {
  StartAndFind();
  FormSetFocusF(List());
  _FldS* position = Field(u"H", u"POS");
  // With the empty default the typed 7 stays; with the default 9 the action puts 9 in its place.
  // In both passes POS is the line's only value, and the line must still be saved.
  for (const char16_t* answer : {u"", u"9"}) {
    ASSERT_EQ(FormAppendLineF(List()), kSuccess);
    FldSetDefValF(position, answer);
    Type(u"H", u"POS", u"7");
    FormMakeFldCurF(List(), position, 0, 0, 0);
    PrgProcessActionL(kActDefaultField, 0);
  }
  ASSERT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT POS FROM LINES WHERE NO=1 AND POS>6 ORDER BY 1"), ElementsAre("7", "9"));
}

}  // namespace
