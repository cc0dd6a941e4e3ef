// States, keys, and the adding, moving and deleting of lines.
#include "platform/failure_plan.h"
#include "siblings/dataset.h"
#include "tests/rowsets/with_lines.h"
#include "tests/support/live_data_sets.h"

namespace {

class LineEdits : public WithLines {
 protected:
  // Deleted lines stay in the list with a minus instead of leaving only their keys behind.
  static constexpr uint32_t kKeeping = kListOptions | kGinstKeepsDeletedLines;
};

TEST_F(LineEdits, EachEditLeavesItsLinesAndEvents) {
  // The events are listed as number and line, and a null means that they are not compared. The
  // listing and the deleted keys apply to lists that drop deleted lines, and the last text to
  // those that keep them.
  const struct {
    ResultCode (*edit)(_GrpInstS*);
    const char *events, *listing, *deleted_keys, *keeping;
  } cases[] = {
      {[](_GrpInstS* l) { return GinstInsEmptyLineF(l, kLineInserted); }, "1177:2 1172:2 1243:2 1240:2",
       "1 Ann,  +, 2 Bo*, 3 Cy", "", "1 Ann,  +, 2 Bo*, 3 Cy"},
      {[](_GrpInstS* l) { return GinstAppendEmptyLineF(l, kLineChanged); }, "1177:4 1172:4 1243:4 1240:4",
       "1 Ann, 2 Bo*, 3 Cy,  +", "", "1 Ann, 2 Bo*, 3 Cy,  +"},
      {[](_GrpInstS* l) { return GinstDuplicateLineF(l, false); }, "1177:2 1172:2 1243:2 1240:2",
       "1 Ann, 2 Bo+, 2 Bo*, 3 Cy", "", "1 Ann, 2 Bo+, 2 Bo*, 3 Cy"},
      {GinstDelLineF, "1171:2 1242:2 1240:2 1176:2", "1 Ann, 3 Cy", "2", "1 Ann, 2 Bo-, 3 Cy"},
      {[](_GrpInstS* l) { return GinstDelAllLineF(l, kDropLinesSilently); }, "1244:0 1240:0", "", "", ""},
      {[](_GrpInstS* l) { return GinstDelAllLineF(l, kDeleteLinesForDb); }, nullptr, "", "1 2 3",
       "1 Ann-, 2 Bo-, 3 Cy-"},
      {[](_GrpInstS* l) { return GinstSwapLineF(l, 2, 3); }, "1240:3", "1 Ann, 3 Cy, 2 Bo*", "",
       "1 Ann, 3 Cy, 2 Bo*"},
      {[](_GrpInstS* l) { return GinstMoveLineF(l, 1, 3); }, "1240:1", "2 Bo*, 3 Cy, 1 Ann", "",
       "2 Bo*, 3 Cy, 1 Ann"},
      {[](_GrpInstS* l) { return GinstExSaveLineF(l, 3, false, false, true); }, "", "1 Ann, 2 Bo*, 2 Bo*", "",
       "1 Ann, 2 Bo*, 2 Bo*"},
      {[](_GrpInstS* l) { return GinstSetLineStateF(l, kLineUnchanged); }, "", "1 Ann, 2 Bo, 3 Cy", "",
       "1 Ann, 2 Bo, 3 Cy"},
  };
  for (const auto& c : cases) {
    for (int variant = 0; variant < 4; ++variant) {
      SCOPED_TRACE(std::to_string(&c - cases) + "/" + std::to_string(variant));
      // Bit 0 chooses keeping and bit 1 an inactive list, so variant 3 is both.
      const bool keeps = variant & 1, is_inactive = variant & 2;
      // The place 8 is counted by hand and has to follow when a case is put before it.
      if (is_inactive && &c == &cases[8]) continue;  // that one saves the fields, whoever they belong to
      _GrpInstS* list = NewList({u"Ann", u"Bob", u"Cy"}, keeps ? kKeeping : kListOptions);
      GinstSelLineF(list, 2);
      Set(name_, u"Bo");
      _GrpInstS* other = is_inactive ? NewList({u"Xi"}) : nullptr;
      // Throws away the events of building the lists, so that only those of the edit are compared.
      TakeEvents();
      EXPECT_EQ(c.edit(list), kSuccess);
      EXPECT_TRUE(!c.events || TakeEvents() == c.events);
      EXPECT_EQ(Lines(list), keeps ? c.keeping : c.listing);
      EXPECT_TRUE(keeps || DeletedKeys(list) == c.deleted_keys);
      EXPECT_TRUE(!other || (GinstIsCurrentB(other) && Lines(other) == "1 Xi"));
    }
  }
}

TEST_F(LineEdits, AChangedKeyDeletesTheOldRowOnce) {
  _GrpInstS* list = NewList();
  Set(no_, u"9");
  EXPECT_EQ(GinstSelLineF(list, 2), kSuccess);
  EXPECT_EQ(TakeEvents(), "1242:1 1240:1 1243:1 1240:1 1240:2");
  EXPECT_EQ(Lines(list), "9 Ann+, 2 Bob, 3 Cy");
  Set(no_, u"8");
  EXPECT_EQ(GinstDelLineF(list), kSuccess);
  Set(no_, u"7");
  EXPECT_EQ(GinstDelAllLineF(list, kDeleteLinesForDb), kSuccess);
  EXPECT_EQ(DeletedKeys(list), "1 2 3");
  EXPECT_EQ(GinstEmptyGInstF(list, true, false), kSuccess);
  EXPECT_EQ(DeletedKeys(list), "");
}

TEST_F(LineEdits, WhereDeletedLinesStayAChangedKeyAddsALine) {
  _GrpInstS* list = NewList({u"Ann", u"Bob", u"Cy"}, kGinstKeepsDeletedLines);
  // An answer other than 0 before duplicating stops it, and GinstDuplicateLineF returns that
  // answer, 5, to its caller.
  GinstRegisterViewSinkF(list, 1, [](uint64_t, _GrpInstS*, uint32_t notice, int64_t, int64_t) -> uint32_t {
    return notice == kViewBeforeDuplicate ? 5 : 0;
  });
  Set(no_, u"9");
  EXPECT_EQ(GinstSelLineF(list, 2), kSuccess);
  EXPECT_EQ(TakeEvents(), "1242:1 1240:1 1243:1 1240:1 1240:3");
  EXPECT_EQ(Lines(list), "9 Ann+, 1 Ann-, 2 Bob, 3 Cy");
  EXPECT_EQ(GinstDuplicateLineF(list, false), 5u);
  EXPECT_EQ(GinstIsFldValUniqueF(list, name_, 3), kSuccess);
  GinstSelLineF(list, 1);
  EXPECT_EQ(GinstIsFldValUniqueF(list, name_, 1), kSuccess) << "the deleted one does not count";
  // The last argument is the line to leave out. With 0 none is, so the line meets its own value
  // and counts as a duplicate.
  EXPECT_EQ(GinstIsFldValUniqueF(list, name_, 0), kAlreadyExists);
  GinstSelLineF(list, 4);
  EXPECT_EQ(GinstEmptyDelLineListF(list), kSuccess);
  EXPECT_EQ(Lines(list), "9 Ann+, 2 Bob, 3 Cy");
  EXPECT_EQ(GinstGetCurLineU(list), 3u);
}

// The deleted line must show key 1, under which the database knows the row, and not the 7 typed
// just before. What is typed while standing on it is discarded.
TEST_F(LineEdits, ADeletedLineKeepsItsKeyAndTakesNoEdits) {
  _GrpInstS* list = NewList({u"Ann", u"Bob", u"Cy"}, kKeeping);
  Set(no_, u"7");
  EXPECT_EQ(GinstDelLineF(list), kSuccess);
  EXPECT_EQ(Lines(list), "1 Ann-, 2 Bob, 3 Cy");
  Set(no_, u"3");
  Set(name_, u"Di");
  EXPECT_EQ(Lines(list), "1 Ann-, 2 Bob, 3 Cy");

  // The old key of a line that was just edited is not forgotten with those that were deleted before.
  GinstSelLineF(list, 3);
  Set(no_, u"9");
  EXPECT_EQ(GinstEmptyDelLineListF(list), kSuccess);
  EXPECT_EQ(Lines(list), "2 Bob, 9 Cy+, 3 Cy-");
}

// Showing a deleted line overwrites the fields. The edit of Bob must be written before that, or
// selecting the next line would lose Bo or store Ann in his line.
TEST_F(LineEdits, ADeletedLineCanBeLookedAt) {
  _GrpInstS* list = NewList();
  EXPECT_EQ(GinstDelLineF(list), kSuccess);
  Set(name_, u"Bo");
  EXPECT_EQ(GinstReadDelLineF(list, 1, nullptr), kSuccess);
  EXPECT_EQ(Trimmed(name_->Value().Text()), "Ann");
  EXPECT_EQ(GinstSelLineF(list, 2), kSuccess);
  EXPECT_EQ(Lines(list), "2 Bo*, 3 Cy");
  EXPECT_EQ(DeletedKeys(list), "1");
}

// With two key fields, the change of the first must not be undone when the second one changes.
TEST_F(LineEdits, BothPartsOfAKeyKeepTheirEdits) {
  SetAttributes(*name_, kAttrKey);
  _GrpInstS* list = NewList();
  Set(no_, u"9");
  Set(name_, u"Zoe");
  EXPECT_EQ(Lines(list), "9 Zoe+, 2 Bob, 3 Cy");
}

// When a line cannot be written, the edit that needed it stops with an error, and the typed values
// stay. With key 1 the line is only changed. With key 9 it also becomes an inserted one, and the
// old key 1 must be recorded although the write failed.
TEST_F(LineEdits, AFailedWriteIsToldAndLosesNothing) {
  ResultCode (*const edits[])(_GrpInstS*) = {
      [](_GrpInstS* l) { return GinstSelLineF(l, 3); },
      [](_GrpInstS* l) { return GinstInsEmptyLineF(l, kLineInserted); },
      [](_GrpInstS* l) { return GinstAppendEmptyLineF(l, kLineInserted); },
      [](_GrpInstS* l) { return GinstDuplicateLineF(l, false); },
      [](_GrpInstS* l) { return GinstDelAllLineF(l, kDeleteLinesForDb); },
      GinstDelLineF,
  };
  for (auto edit : edits) {
    for (const char16_t* key : {u"1", u"9"}) {
      _GrpInstS* list = NewList();
      Set(no_, key);
      Set(name_, u"Al");
      // Planned only after the typing, so that it strikes the write made by the edit itself.
      FailNextElement();
      EXPECT_EQ(edit(list), kOutOfMemory);
      EXPECT_FALSE(boxes_.Take().empty());
      EXPECT_EQ(Lines(list), *key == u'1' ? "1 Al*, 2 Bob, 3 Cy" : "9 Al+, 2 Bob, 3 Cy");
      EXPECT_EQ(DeletedKeys(list), *key == u'1' ? "" : "1");
    }
  }
}

TEST_F(LineEdits, WhereDeletedLinesStayAFailedKeyChangeIsMadeUpLater) {
  _GrpInstS* list = NewList({u"Ann", u"Bob"}, kListOptions | kGinstKeepsDeletedLines);
  Set(no_, u"9");
  Set(name_, u"Al");
  FailNextElement();
  EXPECT_EQ(GinstSelLineF(list, 2), kOutOfMemory);
  EXPECT_FALSE(boxes_.Take().empty());
  EXPECT_EQ(GinstGetCurLineU(list), 1u);
  EXPECT_EQ(Lines(list), "9 Al+, 1 Al-, 2 Bob");
}

// Moves the failure through the allocations one by one. Even turns take malloc and odd ones the
// heap, and each pair lets one more pass: turn 7 is the heap with 3 passed. Whether or not the
// selection succeeds, the old key must be there afterwards.
TEST_F(LineEdits, WhicheverAllocationFailsAChangedKeyIsNotForgotten) {
  int failures = 0;
  for (const bool lines_stay : {false, true}) {
    for (uint32_t turn = 0; turn < 24; ++turn) {
      _GrpInstS* list = NewList({u"Ann", u"Bob"}, kListOptions | (lines_stay ? kGinstKeepsDeletedLines : 0u));
      Set(no_, u"9");
      Set(name_, u"Annabella");
      platform::PlanFailure(
          {.operation = turn % 2 ? platform::Operation::kHeap : platform::Operation::kMalloc,
           .pass = turn / 2,
           .fail = 1});
      failures += GinstSelLineF(list, 2) != kSuccess;
      // A plan that was not used up would otherwise strike in the checks below.
      platform::ClearFailurePlan();
      boxes_.Take();
      EXPECT_EQ(Lines(list), lines_stay ? "9 Annabella+, 1 Annabella-, 2 Bob" : "9 Annabella+, 2 Bob")
          << turn;
      EXPECT_TRUE(lines_stay || DeletedKeys(list) == "1") << turn;
    }
  }
  // Shows that at least one plan hit the selection. If none did, the checks above would prove
  // nothing about failures.
  EXPECT_GT(failures, 0);
}

// The failure is planned in the event before the line is added, so it strikes in the middle of
// appending. The half-made line must disappear again, which is why the next one is still number 4,
// and the active list must keep Xi.
TEST_F(LineEdits, ALineThatCannotBeWrittenIsTakenBack) {
  _GrpInstS *list = NewList(), *active = NewList({u"Xi"});
  on_event_ = [](uint32_t event, void*, void*) {
    if (event == kEventBeforeAddLine) FailNextElement();
    return 0;
  };
  Set(name_, u"New");
  EXPECT_EQ(GinstAppendLineF(list, kLineInserted), kOutOfMemory);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  // Otherwise the handler would make the next append fail too.
  on_event_ = nullptr;
  Append(list, 4, u"Di", kLineInserted);
  EXPECT_TRUE(GinstIsCurrentB(active));
  EXPECT_EQ(Lines(list) + "; " + Lines(active), "1 Ann, 2 Bob, 3 Cy, 4 Di+; 1 Xi");
}

// Saved positions belong to lines and not to numbers. There is room for 32 of them, and both a
// save beyond that and a restore with none saved give kOverflow.
TEST_F(LineEdits, PositionsFollowTheirLines) {
  _GrpInstS* list = NewList();
  EXPECT_EQ(GinstRestoreLinePosF(list, false), kOverflow);
  for (int i = 0; i < 32; ++i) ASSERT_EQ(GinstSaveLinePosF(list), kSuccess);
  EXPECT_EQ(GinstSaveLinePosF(list), kOverflow);
  GinstInsEmptyLineF(list, kLineInserted);
  EXPECT_TRUE(GinstIsLineEmptyB(list));
  EXPECT_EQ(GinstRestoreLinePosF(list, false), kSuccess);
  // The blank line went in before Ann, so her saved position is now 2.
  EXPECT_EQ(GinstGetCurLineU(list), 2u);
  GinstDelLineF(list);
  // Earlier saves still refer to Ann, who has just been deleted, and no other line may be chosen
  // instead of her.
  EXPECT_EQ(GinstRestoreLinePosF(list, false), kNotFound);
}

// The copy replaces the current line of the target, here Bob, and counts as inserted there
// although it was unchanged in its source. A list cannot be copied onto itself.
TEST_F(LineEdits, ACopiedLineIsAnInsertedOne) {
  _GrpInstS *source = NewList({u"Xi"}), *list = NewList();
  GinstSelLineF(list, 2);
  GinstSelGInstF(source);
  EXPECT_EQ(GinstCopyLineF(source, list, 0, false, false), kSuccess);
  EXPECT_EQ(GinstCopyLineF(list, list, 0, false, false), kBadParameter);
  EXPECT_EQ(Lines(list), "1 Ann, 1 Xi+, 3 Cy");
}

// Z is not among the choices of the field, so converting the shown value back could not produce
// it. It has to survive both an edit of another field and a duplication.
TEST_F(LineEdits, ALoadedValueKeepsWhatItsFieldCannotShow) {
  _FldS* kind = AddField(
      {.group = u"CUST", .name = u"KIND", .type = kFldAlphanumericChoice, .size = 4, .choices = u"A:One"});
  _GrpInstS* list = NewList({}, kGinstDbBound);
  Set(no_, u"1");
  // The value is put in as if it had been fetched, and then converted for display before the line
  // is appended.
  kind->DbValue().Put(u"Z");
  FldSetDbValFetchedV(kind);
  FldCnvDbValToValF(kind, true);
  GinstAppendLineF(list, kLineUnchanged);
  Set(name_, u"Al");
  GinstDuplicateLineF(list, false);
  for (uint32_t line : {2, 1}) {
    GinstSelLineF(list, line);
    FldGrpCnvAllValToDbValF(u"CUST");
    EXPECT_EQ(Trimmed(kind->DbValue().Text()), "Z");
  }
  boxes_.Take();
}

TEST_F(LineEdits, ArraysGoInAndOut) {
  _GrpInstS* list = NewList({u"Ann"}, kKeeping);
  _GinstBulkLoadS* load;
  ASSERT_EQ(GinstBulkStartLoadingF(list, &load), kSuccess);
  const uint32_t as_read = kValSet | kValValid | kValTypedOrLoaded, states[] = {as_read, as_read, as_read};
  const char16_t *bob[] = {u"2", u"Bob", u"2019/12/25"}, *namesake[] = {u"3", nullptr, nullptr};
  EXPECT_EQ(GinstBulkAddLineF(load, false, bob, states, kLineUnchanged), kSuccess);
  EXPECT_EQ(GinstBulkAddLineF(load, false, namesake, states, kLineDeleted), kSuccess);
  EXPECT_EQ(GinstBulkEndLoadingF(load), kSuccess);
  EXPECT_EQ(GinstBulkEndLoadingF(load), kBadHandle);
  EXPECT_EQ(Lines(list), "1 Ann, 2 Bob, 3 Bob-");
  // Loading lines must not move the current one.
  EXPECT_EQ(GinstGetCurLineU(list), 1u);

  const char16_t* bobby[] = {nullptr, u"Bobby", nullptr};
  ASSERT_EQ(GinstBulkStartLoadingF(list, &load), kSuccess);
  EXPECT_EQ(GinstSelLineF(list, 2), kSuccess);
  EXPECT_EQ(GinstBulkSetLineF(load, false, bobby, states, kLineChanged), kSuccess);
  EXPECT_EQ(GinstBulkEndLoadingF(load), kSuccess);
  EXPECT_EQ(Lines(list), "1 Ann, 2 Bobby*, 3 Bob-");

  _GinstBulkCopyS* copy;
  ASSERT_EQ(GinstBulkStartCopyLinesToArrayF(list, &copy), kSuccess);
  char16_t* values[3];
  uint32_t state;
  EXPECT_EQ(GinstBulkCopyLineToArrayF(copy, 3, false, values, nullptr, &state, nullptr), kSuccess);
  EXPECT_EQ(std::tuple(platform::Utf8(values[0]), platform::Utf8(values[2]), state),
            std::tuple("3", "2019/12/25", kLineDeleted));
  EXPECT_EQ(GinstBulkCopyLineToArrayF(copy, 0, true, values, nullptr, &state, nullptr), kSuccess);
  EXPECT_EQ(platform::Utf8(values[1]), "Ann");
  AddField({.group = u"CUST", .name = u"MORE"});
  // The copy was started with three fields, and the array has room for just as many. After a
  // fourth is added the call is refused, but the copy can still be ended.
  EXPECT_EQ(GinstBulkCopyLineToArrayF(copy, 1, true, values, nullptr, &state, nullptr), kOutOfBound);
  EXPECT_EQ(GinstBulkEndCopyLinesToArrayF(copy), kSuccess);
  EXPECT_EQ(GinstBulkEndCopyLinesToArrayF(copy), kBadHandle);
}

}  // namespace
