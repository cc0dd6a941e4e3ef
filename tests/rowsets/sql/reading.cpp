#include "siblings/scripts.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "tests/support/script_events.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/spt.h"

namespace {

class ReadingLines : public WithTrees {
 protected:
  static constexpr const char16_t* kAll = u"SELECT ORDNO*10+POS,ITEM INTO :LINE.POS,:LINE.ITEM FROM LINES";

  void SetUp() override { StartOrders(); }
  static ResultCode Read(_GrpInstS* instance, const char16_t* text = kAll, bool append = false,
                         bool must_find = false) {
    return GinstExReadLinesUsingSqlCmdF(nullptr, instance, nullptr, text, 0, 0, append, false, must_find);
  }
};

TEST_F(ReadingLines, ACardComesUnchangedWithAllButItsDelayedDetails) {
  _CardInstS* order = ReadOrder(u"1");
  EXPECT_EQ(Describe(order), "Ada (10) (pen (5) (?) | ink (6 | 7) (?))");
  EXPECT_FALSE(CardInstIsModifiedB(order));
  EXPECT_EQ(Value(u"LINE", u"ITEM") + Value(u"SHIP", u"QTY"), "pen5");
  EditEverywhere(order);
  ASSERT_EQ(Run(u"DELETE FROM BILLS"), kSuccess);
  ASSERT_EQ(GinstReadCardF(CardInstGetRootGInstH(order), false, false), kSuccess);
  EXPECT_THAT(Describe(order), testing::StartsWith("Ada () (pen (5) ("));
  EXPECT_FALSE(CardInstIsModifiedB(order));
}

TEST_F(ReadingLines, ADetailOfAnotherLineIsReadUnderItsOwnMaster) {
  _CardInstS *order = ReadOrder(u"1"), *other = ReadOrder(u"2");
  _GrpInstS* shipments = Child(LinesOf(order), ship_, 2);
  ASSERT_EQ(GinstReadCardF(shipments, false, false), kSuccess);
  EXPECT_EQ(Describe(shipments), "6 | 7");
  EXPECT_TRUE(GinstIsCurrentB(LinesOf(other)));
  EXPECT_EQ(GinstGetCurLineU(LinesOf(order)), 1u);
}

TEST_F(ReadingLines, AppendingKeepsUnsavedEditsAndTheCurrentLine) {
  _GrpInstS* list = NewList({u"a", u"b", u"c"});
  Delete(list, 1);
  Edit(list, 2, u"typed");
  ASSERT_EQ(Read(list, kAll, true), kSuccess);
  EXPECT_EQ(Describe(list), "b | *typed | pen | ink | cup -1");
  EXPECT_EQ(GinstGetCurLineU(list), 2u);
  ASSERT_EQ(Read(list), kSuccess);
  EXPECT_EQ(Describe(list), "pen | ink | cup");
  ASSERT_EQ(Read(list, u""), kSuccess);
  EXPECT_EQ(Describe(list) + Value(u"LINE", u"ITEM"), "");
}

TEST_F(ReadingLines, TheLimitTellsWhetherRowsAreLeft) {
  _GrpInstS* list = NewList({});
  for (uint32_t limit : {2, 3, 4}) {
    GinstSetMaxLinesToReadF(list, limit);
    ASSERT_EQ(Read(list), kSuccess);
    EXPECT_EQ(GinstGetNbOfLineU(list), std::min(limit, 3u));
    EXPECT_EQ(GinstIsAllLineReadB(list), limit >= 3);
    EXPECT_EQ(Value(u"LINE", u"ITEM"), "pen");
  }
}

TEST_F(ReadingLines, ARecordWithoutARowTellsWhoAsks) {
  _GrpInstS* record = GinstCreateGInstH(u"ORD", kVerticalInstance, false, 0, 0);
  const char16_t* none = u"SELECT NAME FROM ORDERS WHERE ORDNO=9";
  EXPECT_EQ(Read(record, none), kSuccess);
  EXPECT_EQ(VarGetErrCodeU(), kNotFound);
  EXPECT_EQ(Read(record, none, false, true), kNotFound);
}

TEST_F(ReadingLines, AHostFetchesRowByRow) {
  _GrpInstS* list = NewList({});
  siblings::DbCursor cursor;
  ASSERT_EQ(cursor.OpenOnGroup(nullptr, kAll, GinstGetGrpH(list)), kSuccess);
  for (const char* item : {"pen", "ink", "cup"}) {
    ASSERT_EQ(GinstFetchLinesF(list, cursor, false, true), kSuccess);
    EXPECT_EQ(Value(u"LINE", u"ITEM"), item);
  }
  EXPECT_EQ(GinstFetchLinesF(list, cursor, false, true), kNotFound);
  EXPECT_EQ(Describe(list), "pen | ink | cup");
}

TEST_F(ReadingLines, ScriptsDropRowsStopTheFetchAndChangeValues) {
  siblings::SptEnableEventV(kEventBeforeAddFetchedLine, true);
  siblings::SptEnableEventV(kEventAfterAddFetchedLine, true);
  const struct {
    uint32_t event;
    std::string item;  // empty for each
    ResultCode answer, result;
    std::string lines, shown;
  } cases[] = {{kEventBeforeAddFetchedLine, "ink", kUserRefused, kSuccess, "pen | cup", "pen"},
               {kEventBeforeAddFetchedLine, "ink", kStopFetching, kSuccess, "pen", "pen"},
               {kEventBeforeAddFetchedLine, "", kUserRefused, kSuccess, "", ""},
               {kEventAfterAddFetchedLine, "ink", kUserRefused, kUserRefused, "pen | new", "pen"}};
  _GrpInstS *other = NewList({u"other"}), *list = NewList({});
  for (const auto& c : cases) {
    on_event_ = [&](uint32_t event, void*, void* line) -> uint64_t {
      if (event != c.event || !(c.item.empty() || Value(u"LINE", u"ITEM") == c.item)) return 0;
      EXPECT_EQ(line, AsArgument(c.item.empty() ? 1 : 2));
      Type(u"LINE", u"ITEM", u"new");
      GinstSelGInstF(other);  // this must not save the row over a line
      return c.answer;
    };
    EXPECT_EQ(Read(list), c.result);
    GinstSelGInstF(list);
    EXPECT_EQ(Describe(list), c.lines);
    EXPECT_EQ(Value(u"LINE", u"ITEM"), c.shown);
  }
  on_event_ = [&](uint32_t event, void*, void*) {
    return event == kEventAfterAddFetchedLine ? GinstDelGInstF(list, 0) : 0;
  };
  EXPECT_EQ(Read(list), kBadHandle);
}

TEST_F(ReadingLines, RowsComeWholeWhereverHandlersGoMeanwhile) {
  const uint32_t events[] = {kEventGrpBeforeDbToValue, kEventFldDbToValue, kEventFldAnswerChanged,
                             kEventGrpAfterDbToValue, kEventBeforeAddFetchedLine};
  for (uint32_t event : events) siblings::SptEnableEventV(event, true);
  for (uint32_t options : {kBound, 0u}) {
    _GrpInstS *other = NewList({u"other"}, options), *list = NewList({}, options);
    for (uint32_t event : events) {
      for (const bool comes_back : {true, false}) {
        SCOPED_TRACE(std::to_string(options) + "/" + std::to_string(event) + "/" +
                     std::to_string(comes_back));
        bool is_away = false;
        on_event_ = [&](uint32_t raised, void*, void*) -> uint64_t {
          if (raised != event || GinstGetNbOfLineU(list) == 0 || std::exchange(is_away, true)) return 0;
          GinstIsLineEmptyB(other);
          comes_back
              ? FldSptSetPrgValueF(list, Field(u"LINE", u"ITEM"), 1, u"new", true, kReasonCaller, false)
              : GinstSelLineF(list, 1);
          is_away = false;
          return 0;
        };
        EXPECT_EQ(Read(list), kSuccess);
        on_event_ = nullptr;
        const std::vector<std::string> items = Texts(list);
        EXPECT_THAT(items, testing::ElementsAre(comes_back ? "new" : "pen", "ink", "cup"));
        EXPECT_EQ(Texts(other), std::vector<std::string>{"other"});
      }
    }
  }
}

TEST_F(ReadingLines, FailuresAreAnsweredAndLeaveWhatIsThere) {
  _GrpInstS* list = NewList({u"old"});
  EXPECT_EQ(Read(list, u"SELECT ITEM FROM NOWHERE"), kSqlParseError);
  ASSERT_EQ(PrgGetErrorListH()->CountU(), 1u);
  EXPECT_THAT(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr()), testing::HasSubstr("NOWHERE"));
  EXPECT_NE(Read(list, u"SELECT 1 AS STRANGER"), kSuccess);
  EXPECT_EQ(Describe(list), "old");
  siblings::DbTest().failures.push_back({siblings::DbOperation::kFetch, 2, {kSqlFetchError, 1, u"lost"}});
  EXPECT_EQ(Read(list), kSqlFetchError);
  EXPECT_EQ(Describe(list), "pen | ink");
  EXPECT_EQ(Read(nullptr), kBadHandle);
}

TEST_F(ReadingLines, TheCardsEventsSkipOrFailTheRead) {
  _CardInstS* order = CardInstCreateH(card_);
  for (uint32_t refused : {kEventBeforeCardRead, kEventAfterCardRead}) {
    on_event_ = [&](uint32_t event, void*, void*) { return event == refused ? kUserRefused : kSuccess; };
    EXPECT_EQ(ReadByKey(order, u"2"), refused == kEventAfterCardRead ? kUserRefused : kSuccess);
    EXPECT_EQ(GinstGetNbOfLineU(LinesOf(order)), refused == kEventAfterCardRead ? 1u : 0u);
  }
}

}  // namespace
