// Making, selecting and deleting instances, and changes of the group under them.
#include "siblings/dataset.h"
#include "tests/rowsets/with_lines.h"
#include "tests/support/live_data_sets.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/mem.h"

namespace {

using Instances = WithLines;

// Instances of one group share its fields, so the values of each are put away when another is
// selected and brought back later. Rec is typed while the record is current and Typed while the
// list without lines is, and each text must return with its own instance.
TEST_F(Instances, ListsAndRecordsKeepTheirOwnValues) {
  _GrpInstS *first = NewList(), *record = NewRecord();
  EXPECT_TRUE(name_->Value().IsBlank());
  Set(name_, u"Rec");
  _GrpInstS* empty = NewList({});
  Set(name_, u"Typed");
  _GrpInstS* second = NewList({u"Xi"});
  // The first list comes twice: once when the fields still hold Xi, and again at the end, so that
  // it is the current one for the edit below.
  for (auto [instance, name] :
       {std::pair(first, "Ann"), {empty, "Typed"}, {record, "Rec"}, {second, "Xi"}, {first, "Ann"}}) {
    ASSERT_EQ(GinstSelGInstF(instance), kSuccess);
    EXPECT_EQ(Trimmed(name_->Value().Text()), name);
  }
  Set(name_, u"Al");
  // Selecting the instance that is already current must not load its stored values over Al, which
  // is typed but not yet written.
  EXPECT_EQ(GinstSelGInstF(first), kSuccess);
  // The second list is not current here. Choosing and dropping its lines must neither make it
  // current nor disturb the edit waiting in the first one.
  EXPECT_EQ(GinstSelLineF(second, 1), kSuccess);
  EXPECT_EQ(GinstDelAllLineF(second, kDropLines), kSuccess);
  EXPECT_EQ(Lines(record), " Rec*");
  EXPECT_EQ(Lines(first), "1 Al*, 2 Bob, 3 Cy");
  EXPECT_TRUE(GinstIsCurrentB(first));
}

// The new record may be given the storage of the deleted one, so its stored name is read directly
// and has to be blank, not One.
TEST_F(Instances, ARecordNeverInheritsTheRowOfADeletedOne) {
  _GrpInstS* first = NewRecord();
  Set(name_, u"One");
  _GrpInstS* second = NewRecord();
  Set(name_, u"Two");
  GinstDelGInstF(first, false);
  _GrpInstS* third = NewRecord();
  char16_t stored[11];
  EXPECT_EQ(GinstLoadFldValF(third, name_, 0, stored), kSuccess);
  EXPECT_EQ(Trimmed(stored), "");
  // A fourth record takes over the fields, so the two compared below are both instances that are
  // not current. The untouched one is listed as a single blank, which gives the blank at the end
  // of the expected text.
  NewRecord();
  EXPECT_EQ(Lines(second) + Lines(third), " Two* ");
}

// A saved selection that is only a pointer would match a later record at the same address. The
// test forces that case: it saves, deletes, creates at the same place, and then expects that
// restoring leaves the current record alone.
TEST_F(Instances, ARestoredSelectionNeverMeetsANewInstanceInThePlaceOfADeletedOne) {
  _GrpInstS* saved = NewRecord();
  KXGrp& group = *name_->group;
  ASSERT_EQ(group.SaveActiveGInstF(), kSuccess);
  GinstDelGInstF(saved, false);
  // Everything after this depends on the address being used again. With another address even a
  // plain comparison of pointers would pass.
  ASSERT_EQ(NewRecord(), saved) << "only then does this test tell anything";
  _GrpInstS* current = NewRecord();
  // A selection whose instance is gone counts as success, and nothing is selected in its place.
  EXPECT_EQ(group.RestoreActiveGInstF(false), kSuccess);
  EXPECT_TRUE(GinstIsCurrentB(current));
}

TEST_F(Instances, SettingsAndNeutralAnswers) {
  // An instance type of 3 and a group that does not exist both give a null handle.
  EXPECT_EQ(GinstCreateGInstH(u"CUST", 3, false, 0, 0), nullptr);
  EXPECT_EQ(GinstCreateGInstH(u"NONE", kVerticalInstance, false, 0, 0), nullptr);
  _GrpInstS* list = GinstExCreateGInstH(u"CUST", kHorizontalInstance, kGinstKeepsDeletedLines, false,
                                        kDefaultCacheSize, 5, 4);
  _GrpInstS* record = NewRecord();
  // kGinstDbBound comes back as well, although it was not among the options passed at creation.
  EXPECT_EQ(GinstGetOptionU(list), kGinstKeepsDeletedLines | kGinstDbBound);
  EXPECT_THAT((std::array{GinstGetCurLineU(list), GinstGetCurLineU(record), GinstGetNbOfLineU(record),
                          GinstGetNbOfLineExU(record)}),
              testing::ElementsAre(0, 1, 0, 1));
  uint32_t data = 77, back = 0;
  EXPECT_EQ(GinstSetUserDataF(list, &data), kSuccess);
  EXPECT_EQ(GinstGetUserDataF(list, &back), kSuccess);
  EXPECT_EQ(back, data);
  EXPECT_EQ(GinstGetUserDataF(record, &back), kBadParameter);
  GinstSetAttachedObjF(list, &data);
  GinstSetAttachedObjF(record, &data);
  // Both instances carry the same object, and the search answers with the record, which was
  // created after the list.
  EXPECT_EQ(GinstFindGInstByAttachedObjH(no_->group, &data), record);
  // The record is the current instance, so the list is refused here.
  EXPECT_EQ(GinstResetChgStateF(list), kInstanceNotSelected);
  const uint32_t no = 0;
  GinstSetAllowDeleteLineF(list, &no);
  // Only deleting was switched off, so inserting must still be allowed.
  EXPECT_TRUE(GinstAllowInsertLineB(list) && !GinstAllowDeleteLineB(list));
}

// Deleting a group takes its instances along. The count of data sets must return to what it was
// before them, and the old handles must be recognised as no longer valid.
TEST_F(Instances, GoWithTheirGroupAndLeaveNothing) {
  const LiveDataSets before = CountDataSets();
  _GrpInstS *list = NewList(), *record = NewRecord();
  KXGrp::DelGrpF(no_->group);
  EXPECT_EQ(CountDataSets(), before);
  EXPECT_FALSE(GinstValidHndH(list) || GinstValidHndH(record) || GinstGetGrpH(list));
  // Selecting answers kBadParameter for a dead handle, unlike the calls below, which answer
  // kBadHandle.
  EXPECT_EQ(GinstSelGInstF(list), kBadParameter);
  _GinstBulkLoadS* load;
  _GinstBulkCopyS* copy;
  EXPECT_THAT((std::array{GinstDelGInstF(list, 0),
                          GinstSelLineF(list, 1),
                          GinstReadLineF(list, 1),
                          GinstSaveLineF(list, 1),
                          GinstSaveActiveLineF(list),
                          GinstSetLineStateF(list, 0),
                          GinstInsEmptyLineF(list, 0),
                          GinstAppendEmptyLineF(list, 0),
                          GinstAppendLineF(list, 0),
                          GinstDuplicateLineF(list, false),
                          GinstDelLineF(list),
                          GinstDelAllLineF(list, 0),
                          GinstEmptyGInstF(list, true, true),
                          GinstEmptyDelLineListF(list),
                          GinstReadDelLineF(list, 1, nullptr),
                          GinstSwapLineF(list, 1, 1),
                          GinstCopyLineF(list, record, 0, false, false),
                          GinstSaveLinePosF(list),
                          GinstIsFldValUniqueF(list, no_, 0),
                          GinstBulkStartLoadingF(list, &load),
                          GinstBulkStartCopyLinesToArrayF(list, &copy),
                          GinstUnregisterViewSinkF(list, 1),
                          GinstValidActiveLineF(list, true, true, nullptr, nullptr)}),
              testing::Each(kBadHandle));
}

// Stored lines have to be converted when fields are added, deleted or given another mask. The test
// does all three with a record, a list that is current and a deleted line, whose key 1 must still
// be readable afterwards.
TEST_F(Instances, LinesFollowTheFieldsOfTheirGroup) {
  _GrpInstS* record = NewRecord();
  Set(name_, u"Rec");
  _GrpInstS* list = NewList();
  GinstDelLineF(list);
  _FldS* note = AddField({.group = u"CUST", .name = u"NOTE", .size = 900, .position = 15});
  FldDelFldF(due_);
  ASSERT_EQ(FldChgNumMaskF(no_, u"###,###,###", true), kSuccess);
  Set(note, std::u16string(900, u'x').c_str());
  ASSERT_EQ(GinstSelLineF(list, 2), kSuccess);
  EXPECT_TRUE(note->Value().IsBlank());
  EXPECT_EQ(ValueOf(list, 1, note).size(), 900u);
  EXPECT_EQ(Lines(list), "2 Bob*, 3 Cy");
  EXPECT_EQ(DeletedKeys(list), "1");
  EXPECT_EQ(Lines(record), " Rec*");

  ASSERT_EQ(GinstSelLineF(list, 1), kSuccess);
  ASSERT_EQ(FldChgNumMaskF(no_, u"###", true), kSuccess);
  EXPECT_EQ(Lines(list), "2 Bob*, 3 Cy");
}

// A value that the mask cannot show must still reach the database whole. 1234567.89 has seven
// digits before the point and the narrow mask has room for five, so the line shows nothing, yet
// the conversion at the end must give the typed number again.
TEST_F(Instances, NumbersOutliveANarrowerMask) {
  _FldS* price =
      AddField({.group = u"CUST", .name = u"PRICE", .type = kFldCurrency, .size = 12, .decimals = 2});
  _GrpInstS *record = NewRecord(), *list = NewList({u"Ann"});
  const struct {
    const char16_t* typed;
    const char* shown;
  } cases[] = {{u"1234.5", "1,234.50"}, {u"1234567.89", ""}, {u"", ""}};
  for (const auto& [typed, shown] : cases) {
    for (bool as_unchanged : {false, true}) {
      ASSERT_EQ(FldChgNumMaskF(price, u"#,###,###,###.##", true), kSuccess);
      ASSERT_EQ(GinstSelGInstF(list), kSuccess);
      // An older value is converted first. If 7.77 stayed behind as the database value, the last
      // check of the round would find it in place of the typed one.
      Set(price, u"7.77");
      FldCnvValToDbValF(price);
      Set(price, typed);
      if (as_unchanged) GinstSetLineStateF(list, kLineUnchanged);
      // Selecting the record puts the line of the list into storage, so the narrower mask meets a
      // stored value and not one in the fields.
      ASSERT_EQ(GinstSelGInstF(record), kSuccess);
      ASSERT_EQ(FldChgNumMaskF(price, u"##,###.##", true), kSuccess);
      EXPECT_EQ(ValueOf(list, 1, price), shown);
      ASSERT_EQ(GinstSelGInstF(list), kSuccess);
      FldCnvValToDbValF(price);
      EXPECT_EQ(price->DbValue().Text(), typed);
    }
  }
}

TEST_F(Instances, ScriptsReachOtherLinesWithoutMovingAnything) {
  _GrpInstS *list = NewList(), *active = NewList({u"Xi"});
  Set(name_, u"Unsaved");
  EXPECT_EQ(FldSptSetPrgValueF(list, name_, 3, u"Cyd", true, kReasonCaller, false), kSuccess);
  EXPECT_EQ(FldInstCopyValueF(GinstFindFldInstH(list, name_), 3, GinstFindFldInstH(list, name_), 2, 0),
            kSuccess);
  char16_t room[20], *text;
  bool must_free;
  EXPECT_EQ(FldInstGetValueF(GinstFindFldInstH(list, name_), 2, false, room, 20, &text, &must_free),
            kSuccess);
  EXPECT_EQ(Trimmed(text), "Cyd");
  EXPECT_TRUE(GinstIsCurrentB(active) && GinstGetCurLineU(list) == 1);
  EXPECT_EQ(Lines(list) + "; " + Lines(active), "1 Ann, 2 Cyd*, 3 Cyd*; 1 Unsaved*");
}

}  // namespace
