// Choice lists of fields and of objects, read by SQL or replaced.
#include "foundation/text/text_block.h"
#include "platform/failure_plan.h"
#include "siblings/database/joins.h"
#include "siblings/scripts.h"
#include "tests/fields/with_tables.h"
#include "tests/support/modules.h"
#include "tests/support/new_control.h"
#include "tests/support/script_events.h"
#include "tests/support/window.h"
#include "zqkrnl/prg.h"

namespace {

using std::string;
using std::u16string;
using testing::ElementsAre;
using testing::IsEmpty;

class FieldChoices : public WithTables {
 protected:
  FieldChoices() {
    SetAtom(u"C", u"SELECT CODE,NAME FROM COLOURS WHERE ID>=:CUST.NUMBER");
    Type(id_, u"2");
  }

  static _FldS* AddColour(const char16_t* name = u"COLOUR", uint32_t attributes = kAttrChoicesOnce,
                          uint32_t type = kFldAlphanumericChoice) {
    return AddField({.name = name, .type = type, .size = 2, .attributes = attributes, .choice_atom = u"C"});
  }
  static string ListOf(const _FldS* field) { return platform::Utf8(field->Text(kChoicesText)); }
  // Returns the list, or the code of a failure.
  string Build(const char16_t* sql) {
    char16_t* list;
    if (ResultCode result = ChoiceBuildChoiceListOldWayF(nullptr, sql, customers_, nullptr, 0, 0, &list))
      return std::to_string(result);
    string text = platform::Utf8(list);
    MemFreeF(list);
    return text;
  }
  static constexpr char kFromTwo[] = "WW:\"White, warm\",I";
};

TEST_F(FieldChoices, ColumnsBecomeTheirParts) {
  const struct {
    const char16_t* sql;
    const char *list, *box;
  } kCases[] = {
      {u"SELECT CODE FROM COLOURS", "R,WW,I", nullptr},
      {u"SELECT ID,CODE,NAME FROM COLOURS", "1=R:Red,2=WW:\"White, warm\",3=I", nullptr},
      {u"SELECT 1,'a:b  ','\"',1234567890123,5", "1=\"a:b\":\"\"\"\"", nullptr},
      {u"SELECT ' 7','Seven'", "\" 7\":Seven", nullptr},
      {u"SELECT 'd',9,'c','v' INTO $Description,:$state,$CODE1,$VALUE", "v=c:d", nullptr},
      {u"SELECT CODE FROM COLOURS WHERE 0", "", nullptr},
      {u"SELECT 1,2 INTO $VAL,$DESC", "254", "No '$CODE' destination"},
      {u"SELECT 1,2 INTO $CODE,$code", "254", "'$code' contained in the 'INTO' clause is already defined"},
      {u"SELECT 1,2 INTO $CODE,CUST.NAME", "254", "'CUST.NAME' contained in the 'INTO' clause is invalid"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Build(c.sql), c.list);
    ExpectBoxes(c.box ? std::vector<string>{c.box} : std::vector<string>());
  }
  EXPECT_EQ(Shown(name_) + Stored(name_) + Value(id_), "2") << "fields of the columns' names stay";

  for (const char16_t* sql : {u"SELECT", u"SELECT :NOBODY", u"DELETE FROM COLOURS",
                              u"SELECT ABS(-9223372036854775806-ID) FROM COLOURS"}) {
    EXPECT_EQ(Build(sql), "254");
    EXPECT_EQ(TakeDbErrors().size(), 1u);
  }
  EXPECT_EQ(Build(u"SELECT COUNT(*) FROM COLOURS"), "3");
}

TEST_F(FieldChoices, ALongListIsWholeUpToTheLimit) {
  CurrentSettings().most_choices = 300;
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  const string quotes = "\"" + string(480, '"') + "\"", entry = quotes + "=" + quotes + ":" + quotes;
  const char16_t* sql =
      u"WITH RECURSIVE N(Q) AS (SELECT PRINTF('%.250c','\"') UNION ALL SELECT Q FROM N) SELECT Q,Q,Q FROM N";
  const string list = Build(sql);
  EXPECT_EQ(list.size(), 300 * (entry.size() + 1) - 1);
  EXPECT_TRUE(list.ends_with("," + entry));
  ExpectBoxes({"The limit of 300 choices"});

  platform::PlanFailure({platform::Operation::kHeap});
  EXPECT_EQ(Build(sql), "254");
  platform::ClearFailurePlan();
  ExpectBoxes({"memory"});
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

TEST_F(FieldChoices, AListIsReadBetweenItsEvents) {
  _FldS* colour = AddColour();
  EXPECT_EQ(KXGrp::RefreshAllChoiceListF(), kSuccess);
  EXPECT_EQ(ListOf(colour), kFromTwo);
  EXPECT_THAT(TakeEvents(), ElementsAre("1236 COLOUR 0", "1237 COLOUR 0", "1233 COLOUR 2", "1245 COLOUR 1"));

  FldSetChoiceListSqlCmdF(colour, u"SELECT :COLOUR||'XY'");
  Type(colour, u"I");
  PrgSetTavrixDesignModeV(true);
  EXPECT_EQ(FldReadChoiceListF(colour), kSuccess);
  PrgSetTavrixDesignModeV(false);
  on_event_ = [](uint32_t, _FldS*, void*) { return 1; };
  EXPECT_EQ(FldReadChoiceListF(colour), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1236 COLOUR 0"));
  on_event_ = nullptr;
  EXPECT_EQ(FldRefreshChoiceListF(colour), kSuccess);
  EXPECT_EQ(ListOf(colour), "IXY");
  ExpectBoxes({"'G.COLOUR' is too small for its choice list.\nLongest code=3, Field size=2"});
}

// A colleague may have added the choice since.
TEST_F(FieldChoices, AListThatWasReadOnceIsReadAgainForAChoiceThatItLacks) {
  _FldS* colour = AddColour();
  FldSetChoiceListSqlCmdF(colour, u"SELECT ID,CODE INTO $VAL,$CODE FROM COLOURS");
  ASSERT_EQ(FldReadChoiceListF(colour), kSuccess);
  const auto load = [&](const char16_t* value) {
    colour->DbValue().Put(value);
    FldSetDbValFetchedV(colour);
    return FldCnvDbValToValF(colour, true);
  };
  ASSERT_EQ(Run(u"INSERT INTO COLOURS VALUES(4,'N',NULL)"), kSuccess);
  Type(colour, u"n");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, colour), kSuccess);
  EXPECT_EQ(Shown(colour), "N");
  ASSERT_EQ(Run(u"INSERT INTO COLOURS VALUES(5,'O',NULL)"), kSuccess);
  EXPECT_EQ(load(u"5"), kSuccess);
  EXPECT_EQ(Shown(colour), "O");
  ASSERT_EQ(Run(u"INSERT INTO COLOURS VALUES(6,'P',NULL)"), kSuccess);
  EXPECT_EQ(FldChgValF(nullptr, colour, u"6", true), kSuccess);
  EXPECT_EQ(Shown(colour), "P");
  Type(colour, u"X");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, colour), kInvalidChoice);

  // The choices are read again only once while a list is filled with some that are gone.
  TakeEvents();
  {
    const siblings::RememberedJoins filling;
    for (const char16_t* gone : {u"7", u"8", u"7"}) EXPECT_NE(load(gone), kSuccess);
  }
  EXPECT_EQ(std::ranges::count(TakeEvents(), "1236 COLOUR 0"), 1);
  EXPECT_EQ(boxes_.Take().size(), 3u);

  // When the list can't be read, the former one stays.
  const string list = ListOf(colour);
  ASSERT_EQ(Run(u"ALTER TABLE COLOURS RENAME TO AWAY"), kSuccess);
  EXPECT_NE(load(u"9"), kSuccess);
  EXPECT_EQ(ListOf(colour), list);
  TakeDbErrors(), boxes_.Take();
}

// The caller may have taken choices out of the list.
TEST_F(FieldChoices, AListThatACallerHasGivenStaysUntilHeAsksForAnother) {
  _FldS* colour = AddColour();
  ASSERT_EQ(FldReadChoiceListF(colour) | FldChgChoiceListF(colour, u"I"), kSuccess);
  Type(colour, u"WW");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, colour), kInvalidChoice);
  EXPECT_EQ(ListOf(colour), "I");
  ASSERT_EQ(FldReadChoiceListF(colour), kSuccess);
  EXPECT_EQ(ListOf(colour), kFromTwo);

  // A handler makes of each list that is read what he wants, and is asked again.
  on_event_ = [](uint32_t event, _FldS* field, void*) {
    return event == kEventFldAfterChoice
               ? FldChgChoiceListF(field, (u"Z," + u16string(field->Text(kChoicesText))).c_str())
               : kSuccess;
  };
  ASSERT_EQ(FldReadChoiceListF(colour) | Run(u"INSERT INTO COLOURS VALUES(4,'N','Navy')"), kSuccess);
  Type(colour, u"N");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, colour), kSuccess);
  EXPECT_EQ(ListOf(colour), string("Z,") + kFromTwo + ",N:Navy");

  // A handler that gives a list of his own in the place of the SQL is asked again, too.
  const char16_t* own = u"A";
  on_event_ = [&](uint32_t event, _FldS* field, void*) {
    if (event != kEventFldBeforeChoice) return kSuccess;
    FldChgChoiceListF(field, own);
    return kProgrammerRefused;
  };
  ASSERT_EQ(FldReadChoiceListF(colour), kSuccess);
  own = u"A,B";
  Type(colour, u"B");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, colour), kSuccess);
  EXPECT_EQ(ListOf(colour), "A,B");
}

TEST_F(FieldChoices, AFailureLeavesNoChoicesAndStopsTheGroup) {
  _FldS *first = AddColour(), *second = AddColour(u"SECOND");
  FldChgChoiceListExF(first, u"A", false);
  FldChgChoiceListAtomNameF(first, u"MISSING");
  EXPECT_EQ(FldReadChoiceListF(first), kSuccess);
  EXPECT_EQ(ListOf(first), "A");
  FldSetChoiceListSqlCmdF(first, u"SELECT :NOBODY");
  EXPECT_EQ(first->group->RefreshChoiceListF(), kAlreadyShown);
  EXPECT_EQ(ListOf(first) + ListOf(second), "");
  ExpectBoxes({"SQL command MISSING", "variable 'NOBODY'"});
  EXPECT_THAT(TakeEvents(), ElementsAre("1236 COLOUR 0", "1233 COLOUR 2", "1245 COLOUR 1", "1236 COLOUR 0",
                                        "1233 COLOUR 2", "1245 COLOUR 1"));
}

TEST_F(FieldChoices, HandlersMayDeleteTheFieldAtAnyStep) {
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  for (uint32_t fatal :
       {kEventFldBeforeChoice, kEventFldValueToDb, kEventFldAfterChoice, kEventFldDisplayChanged}) {
    _FldS* colour = AddColour();
    on_event_ = [&](uint32_t event, _FldS*, void*) { return event == fatal ? FldDelFldF(colour) : 0; };
    FldBuildAllInitialChoiceListV();
    EXPECT_EQ(FldReadChoiceListF(colour), kBadHandle) << fatal;
  }
}

TEST_F(FieldChoices, TheStartDropsSourcesThatTheControlCannotHave) {
  constexpr uint32_t kOnce = kAttrChoicesOnce, kEach = kAttrChoicesEachTime;
  const struct {
    uint32_t type, control, before, after;
    std::vector<string> boxes;
  } kCases[] = {
      {kFldAlphanumericChoice, 0, kEach, 0, {"0x8000"}},
      {kFldAlphanumericChoice, kCtlComboBox, kOnce, kOnce, {}},
      {kFldLogical, kCtlCheckBoxes, kOnce | kEach, 0, {"0x8000", "0x4000"}},
      {kFldAlphanumeric, kCtlComboBox, kOnce | kEach, kOnce, {"0x8000"}},
      {kFldAlphanumeric, kCtlRadioButtons, kOnce | kEach, kOnce | kEach, {}},
  };
  for (const auto& c : kCases) {
    for (bool silent : {false, true}) {
      _FldS* field = AddColour(u"COLOUR", c.before, c.type);
      if (c.control) AddControl({.type = c.control, .field = field});
      EXPECT_EQ(FldBuildInitialChoiceListF(field, silent), kSuccess);
      EXPECT_EQ(field->attributes, c.after);
      EXPECT_EQ(ListOf(field), c.after ? kFromTwo : "");
      ExpectBoxes(silent ? std::vector<string>() : c.boxes);
      FldDelFldF(field);
    }
  }
}

TEST_F(FieldChoices, TheMainWindowLearnsWhenChoicesComeOrGo) {
  int notices = 0;
  MisFindCurMasterP()->main_window = CreateTestWindow({}, [&](auto window, uint32_t message, auto w, auto l) {
    notices += message == PRGM_INFOCHANGED;
    return platform::DefWindowProcW(window, message, w, l);
  });
  EXPECT_EQ(FldChgChoiceListF(name_, u"A,B  "), kSuccess);
  EXPECT_EQ(FldChgChoiceListF(name_, name_->texts[kChoicesText] + 2), kSuccess);
  EXPECT_EQ(std::pair(ListOf(name_), notices), std::pair(string("B"), 1));
  EXPECT_THAT(TakeEvents(), ElementsAre("1233 NAME 2", "1245 NAME 1", "1233 NAME 2", "1245 NAME 1"));
  platform::PlanFailure({platform::Operation::kHeap});
  EXPECT_EQ(FldChgChoiceListF(name_, u"C"), kOutOfMemory);
  platform::ClearFailurePlan();
  EXPECT_EQ(std::pair(ListOf(name_), notices), std::pair(string(), 2));
  EndWindowTest();
}

TEST_F(FieldChoices, AValueKeepsItsCodeOrTakesThatOfTheNewList) {
  SetAtom(u"RENAMED", u"SELECT ID,NAME FROM COLOURS");
  _FldS* field = AddField({.type = kFldNumericChoice, .choices = u"1=R,2=WW", .choice_atom = u"RENAMED"});
  const std::pair<std::function<ResultCode()>, const char*> changes[] = {
      {[&] { return FldChgChoiceListF(field, u"1=Rouge"); }, "WW"},
      {[&] { return FldChgChoiceListF(field, nullptr); }, "WW"},
      {[&] { return FldChgChoiceListF(field, u"1=Rouge,2=Blanc"); }, "Blanc"},
      {[&] { return FldChgChoiceListF(field, u"1=WW,2=R"); }, "R"},  // WW stands for another value now
      {[&] { return FldChgChoiceListF(field, u"6=WW,2=WW"); }, "WW"},
      {[&] { return FldChgChoiceListF(field, u"6=R,2=R,7=WW"); }, "R"},
      {[&] { return FldReadChoiceListF(field); }, "2"}};
  for (const auto& [change, shown] : changes) {
    FldChgChoiceListF(field, u"1=R,2=WW");
    FldChgValF(nullptr, field, u"2", true);
    EXPECT_EQ(change(), kSuccess);
    EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
    EXPECT_EQ(Shown(field) + Stored(field), string(shown) + "2");
    char16_t buffer[9], *script_value;
    bool must_free;
    EXPECT_EQ(FldCnvTxtToPrgValF(field, field->value, buffer, 9, &script_value, &must_free), kSuccess);
    EXPECT_EQ(u16string(script_value), u"2");
  }
  FldChgChoiceListF(field, u"7=WW");
  FldChgValF(nullptr, field, u"7", true);
  FldChgChoiceListF(field, u"8=WW");
  FldCnvValToDbValF(field);
  EXPECT_EQ(Stored(field), "8") << "what is shown is what the present list says";
}

TEST_F(FieldChoices, AListMayNameAGlobalText) {
  SetAtom(u"YESNO", u"Y,N");
  _FldS *known = AddField({.name = u"A", .choices = u"@YESNO"}), *unknown = AddField({.choices = u"@NONE"});
  FldResolveAtChoiceListV();
  EXPECT_EQ(ListOf(known) + ListOf(unknown), "Y,N@NONE");
  EXPECT_THAT(TakeEvents(), IsEmpty());
}

TEST_F(FieldChoices, FlagsBelongToTheirTypes) {
  _FldS* several = AddColour(u"SEVERAL", kAttrRefreshChoices1 | kAttrRefreshChoices2, kFldMultipleChoice);
  EXPECT_EQ(FldGetAutoRefreshChoiceListModeE(several), 1u);
  EXPECT_EQ(FldSetAutoRefreshChoiceListModeF(several, 2), kSuccess);
  EXPECT_EQ(FldSetAutoRefreshChoiceListModeF(several, 3), kBadParameter);
  EXPECT_EQ(FldSetIsUnknownChoiceInvalidateValueF(several, true), kSuccess);
  EXPECT_EQ(FldSetIsIntValueCopiedIfUnknownChoiceF(several, true), kBadMode);
  EXPECT_EQ(FldSetIsUnknownChoiceInvalidateValueF(name_, true), kBadMode);
  EXPECT_EQ(several->attributes, kAttrRefreshChoices2 | kAttrRefuseUnknownChoice);
}

TEST_F(FieldChoices, AnObjectWorksOnItsFieldForAsLongAsThatLives) {
  const NewField definition = {.group = u"CUST", .type = kFldNumericMultipleChoice, .choices = u"A,B,C"};
  _FldS* field = AddField(definition);
  KXChoiceLst object;
  object.SetFldV(field);
  char16_t value[8];
  object.ConvertCodeToValueF(u"A,C", value, 8);
  EXPECT_EQ(u16string(value), u"5");
  EXPECT_EQ(object.AddChoiceU(nullptr, u"D", nullptr, 1), 1u);
  EXPECT_EQ(object.RemoveChoiceF(0), kSuccess);
  EXPECT_EQ(ListOf(field), "D,B,C");

  EXPECT_EQ(object.BuildFromDbF(nullptr, u"SELECT CODE FROM COLOURS WHERE ID=:ID", 0, 0), kSuccess);
  EXPECT_EQ(ListOf(field), "WW");
  Type(AddField({.group = u"OTHER", .name = u"ID"}), u"1");
  EXPECT_EQ(object.BuildFromDbF(connection_, u"SELECT :ID", 0, 0, KXGrp::FindGrpPo(u"OTHER"), nullptr),
            kSuccess);
  EXPECT_EQ(ListOf(field), "1");
  siblings::DbCursor statement;
  statement.Open(nullptr, u"SELECT CODE FROM COLOURS WHERE ID<=:NUMBER");
  EXPECT_EQ(object.BuildFromDbF(statement), kSuccess);
  EXPECT_EQ(ListOf(field), "R,WW");
  DbExecF(statement);
  EXPECT_EQ(DbFetchF(statement), kSuccess) << "and writes into nothing that is gone";

  FldDelFldF(field);
  _FldS* successor = AddField(definition);
  EXPECT_EQ(object.GetFldH(), nullptr);
  EXPECT_EQ(object.GetChoiceListPsz(), nullptr);
  EXPECT_EQ(object.BuildFromDbF(statement), kBadHandle);
  EXPECT_EQ(object.BuildFromDbF(nullptr, u"SELECT 1", 0, 0), kBadHandle);
  EXPECT_EQ(object.SortChoiceListF(false, 0), kBadHandle);
  char16_t* refused = NewText(std::u16string_view(u"X"));
  ASSERT_EQ(object.PutChoiceListF(refused), kBadHandle);
  object.SetChoiceV(refused);
  EXPECT_EQ(ListOf(successor), "A,B,C");
}

TEST_F(FieldChoices, ADeletedFieldIsRefused) {
  _FldS* gone = name_;
  FldDelFldF(gone);
  for (ResultCode result :
       {FldSqlGetDefValF(nullptr, u"SELECT 1", nullptr, gone), FldExecJoinF(nullptr, gone, 0),
        FldFVSqlExecJoinF(gone, u"SELECT 1", 0, nullptr, nullptr, 0), FldSetJoinSqlCmdF(gone, u""),
        FldSetChoiceListSqlCmdF(gone, u""), FldRefreshChoiceListF(gone),
        FldBuildInitialChoiceListF(gone, true), FldChgChoiceListF(gone, u""),
        FldTriggerChoiceListChgF(gone, true), FldCheckChoiceSizeF(gone),
        FldSetAutoRefreshChoiceListModeF(gone, 0), FldSetIsUnknownChoiceInvalidateValueF(gone, true)}) {
    EXPECT_EQ(result, kBadHandle);
  }
  EXPECT_FALSE(FldGetJoinSqlCmdPsz(gone) || FldGetChoiceListSqlCmdPsz(gone) || FldGetGrpConnectionH(gone));
  FldResolveFldAtChoiceListV(gone);
  DbConnAutoIncV(connection_, gone, true, u"S");
  EXPECT_FALSE(DbConnIsWorkB(connection_));
}

}  // namespace
