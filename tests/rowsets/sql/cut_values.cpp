#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/spt.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

// Each row has a text that is longer than its field, and times in the columns of a date and of a whole
// moment.
class CutValues : public WithTrees {
 protected:
  static constexpr const char* kWhole = "a pen, blue|2024-02-29 13:45:31|1999-12-31 23:59:59.25";

  void SetUp() override {
    StartOrders();
    const char16_t* const tables[][2] = {
        {u"ORD", u"ORDERS"}, {u"LINE", u"LINES"}, {u"SHIP", u"SHIPMENTS"}, {u"NOTE", u"NOTES"}};
    for (const auto& [group, table] : tables) {
      const std::u16string name = table;
      ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD WORDS VARCHAR(40)").c_str()), kSuccess);
      ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD DAY TIMESTAMP").c_str()), kSuccess);
      ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD SINCE TIMESTAMP").c_str()), kSuccess);
      ASSERT_EQ(Run((u"UPDATE " + name +
                     u" SET WORDS='a pen, blue',DAY='2024-02-29 13:45:31',SINCE='1999-12-31 23:59:59.25'")
                        .c_str()),
                kSuccess);
      AddField({.group = group, .name = u"WORDS", .size = 5, .position = 11, .table = table});
      AddField({.group = group, .name = u"DAY", .type = kFldDate, .position = 12, .table = table});
      AddField({.group = group, .name = u"SINCE", .type = kFldDateTime, .position = 13, .table = table});
    }
    ASSERT_EQ(Run(u"UPDATE LINES SET WORDS='a pen, red' WHERE POS=2"), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    UseDateLocale(1, u'/', u':');
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  }
  std::vector<std::string> WordsOf(const std::string& table) {
    return Rows(("SELECT WORDS,DAY,SINCE FROM " + table).c_str());
  }
  // A date's field writes no time, which a server's column then has.
  static testing::Matcher<std::string> WithNewDay(const std::string& words) {
    return testing::MatchesRegex(words + ".2025-03-04( 00:00:00)?.1999-12-31 23:59:59.25");
  }
  static _CardInstS* ThroughADocument(_CardInstS* order, bool with_states, bool xml = true) {
    const uint32_t options = with_states ? kDocInstanceState | kDocLineStates | kDocValueStates : 0u;
    void* block;
    uint32_t size;
    EXPECT_EQ(CardInstSaveToBufF(order, &block, false, false, true, xml, nullptr, options, nullptr, nullptr,
                                 nullptr, &size),
              0u);
    _CardInstS* copy = CardInstCreateH(CardInstGetCardDefH(order));
    EXPECT_EQ(CardInstReadFromBufF(copy, block, size, false, true, xml, options, nullptr, nullptr, nullptr),
              0u);
    MemFreeF(block);
    return copy;
  }
};

TEST_ON_BOTH(CutValues, StayWholeWhereverTheirRowsAreWritten) {
  _CardInstS* order = ReadOrder(u"1");
  EditEverywhere(order);
  Select(LinesOf(order), 2);
  Type(u"LINE", u"POS", u"7");
  ASSERT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
  EXPECT_THAT(WordsOf("ORDERS"), Each(kWhole));
  EXPECT_THAT(Rows("SELECT POS,ITEM,WORDS FROM LINES WHERE ORDNO=1 ORDER BY POS"),
              ElementsAre("1|quill|a pen, blue", "3|nib|", "7|ink|a pen, red"));
  EXPECT_THAT(WordsOf("SHIPMENTS WHERE POS=7"), ElementsAre(kWhole));
  EXPECT_THAT(WordsOf("NOTES WHERE POS=7"), ElementsAre(kWhole, kWhole));

  // This saves a copy of the record, with all its details.
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=3"), ElementsAre(kWhole));
  EXPECT_THAT(WordsOf("LINES WHERE ORDNO=3 AND POS=1"), ElementsAre(kWhole));
  EXPECT_THAT(WordsOf("NOTES WHERE ORDNO=3"), ElementsAre(kWhole, kWhole, kWhole));
}

TEST_ON_BOTH(CutValues, AreReplacedByWhatTheUserEnters) {
  _CardInstS* order = ReadOrder(u"1");
  Select(LinesOf(order), 1);
  Type(u"LINE", u"WORDS", u"a pen");  // what the field shows already
  Select(LinesOf(order), 2);
  Type(u"LINE", u"DAY", u"2025/03/04");
  ASSERT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
  EXPECT_THAT(WordsOf("LINES WHERE ORDNO=1 ORDER BY POS"),
              ElementsAre("a pen|2024-02-29 13:45:31|1999-12-31 23:59:59.25", WithNewDay("a pen, red")));
}

// A person who has seen only the beginning learns of the rest before it goes.
TEST_ON_BOTH(CutValues, AreReplacedByWhatAPersonTypesOnceHeKnows) {
  const auto type = [](const char16_t* group, const char16_t* field, const char16_t* text) {
    Type(group, field, text);
    Field(group, field)->stored.Type();
  };
  const auto end = [&](ResultCode result) {
    (result ? DbConnRollbackF : DbConnCommitF)(connection_);
    return result;
  };
  const auto save = [&](_CardInstS* order) { return end(CardInstUpdateCardToDbF(order, false)); };

  _CardInstS* order = ReadOrder(u"1");
  for (uint32_t line : {1, 2}) {
    Select(LinesOf(order), line);
    type(u"LINE", u"WORDS", u"a p");
  }
  type(u"LINE", u"WORDS", u"a pan");
  type(u"LINE", u"DAY", u"2025/03/04");
  Select(LinesOf(order), 1);
  EXPECT_EQ(save(order), kProgrammerRefused);
  EXPECT_THAT(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr()),
              testing::StartsWith("Only the beginning of \"WORDS\" is shown: "));
  EXPECT_THAT(WordsOf("LINES WHERE POS=2"), Each(HasSubstr("a pen, red|2024-02-29")));
  EXPECT_EQ(save(order), kSuccess);
  EXPECT_THAT(WordsOf("LINES WHERE POS=2 AND ORDNO=1"), ElementsAre(WithNewDay("a pan")));
  type(u"LINE", u"WORDS", u"other");
  EXPECT_EQ(save(order), kSuccess);

  // This saves a copy of the record.
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"3");
  type(u"ORD", u"WORDS", u"a pot");
  EXPECT_EQ(end(CardInstInsertCardToDbF(order, false)), kProgrammerRefused);
  EXPECT_EQ(end(CardInstInsertCardToDbF(order, false)), kSuccess);
  EXPECT_THAT(Rows("SELECT WORDS FROM ORDERS WHERE ORDNO=3"), ElementsAre("a pot"));

  // This saves a new record after that.
  ASSERT_EQ(ReadByKey(order, u"2"), kSuccess);
  ASSERT_EQ(CardInstEmptyCardF(order, true), kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"4");
  type(u"ORD", u"WORDS", u"a cup");
  EXPECT_EQ(end(CardInstInsertCardToDbF(order, false)), kSuccess);

  // These are new lines, and a record that was read again.
  ASSERT_EQ(ReadByKey(order, u"2"), kSuccess);
  Append(LinesOf(order), u"9", u"nib");
  type(u"LINE", u"WORDS", u"short");
  EXPECT_EQ(save(order), kSuccess);
  ASSERT_EQ(ReadByKey(order, u"2"), kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  type(u"ORD", u"WORDS", u"a pot");
  ASSERT_EQ(ReadByKey(order, u"2"), kSuccess);
  type(u"ORD", u"NAME", u"Eve");
  EXPECT_EQ(save(order), kSuccess);
  EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=2"), ElementsAre(kWhole));
}

TEST_ON_BOTH(CutValues, GoWithTheirLinesThroughCopiesSortsAndTheHostsOwnStatements) {
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  _GrpInstS* list = NewList({});
  ASSERT_EQ(GinstExReadLinesUsingSqlCmdF(nullptr, list, nullptr, u"SELECT * FROM LINES WHERE ORDNO=1", 0, 0,
                                         false, false, true),
            kSuccess);
  _GrpInstS* copy = NewList({});
  ASSERT_EQ(GinstCopyGInstToGInstF(list, copy), kSuccess);
  _FldS* item = Field(u"LINE", u"ITEM");
  const uint32_t ascending = 0;
  ASSERT_EQ(GinstSortGinstF(copy, 1, &item, &ascending, 0, kToLastLine), kSuccess);
  AddField({.group = u"LINE", .name = u"LATER", .position = 14, .table = u""});  // the lines are repacked
  Edit(copy, 1, u"oil");
  Edit(copy, 2, u"quill");
  ASSERT_EQ(GinstUpdateLinesUsingSqlCmdF(nullptr, copy, nullptr,
                                         u"UPDATE LINES SET ITEM=:LINE.ITEM,WORDS=:LINE.WORDS,DAY=:LINE.DAY "
                                         u"WHERE ORDNO=1 AND POS=:LINE.POS",
                                         nullptr, 0, 0, false),
            kSuccess);
  EXPECT_EQ(VarGetErrCodeU(), kSuccess);
  EXPECT_THAT(Rows("SELECT POS,ITEM,WORDS,DAY FROM LINES WHERE ORDNO=1 ORDER BY POS"),
              ElementsAre("1|quill|a pen, blue|2024-02-29 13:45:31", "2|oil|a pen, red|2024-02-29 13:45:31"));

  // A free list that keeps screen forms only.
  _GrpInstS* plain = NewList({}, 0);
  ASSERT_EQ(GinstExReadLinesUsingSqlCmdF(nullptr, plain, nullptr, u"SELECT * FROM LINES WHERE ORDNO=1", 0, 0,
                                         false, false, true),
            kSuccess);
  ASSERT_EQ(GinstInsertLinesUsingSqlCmdF(
                nullptr, plain,
                u"INSERT INTO LINES(ORDNO,POS,WORDS,DAY) VALUES(2,10+:LINE.POS,:LINE.WORDS,:LINE.DAY)", 0, 0,
                false),
            kSuccess);
  EXPECT_THAT(Rows("SELECT POS,WORDS,DAY FROM LINES WHERE ORDNO=2 AND POS>10 ORDER BY POS"),
              ElementsAre("11|a pen, blue|2024-02-29 13:45:31", "12|a pen, red|2024-02-29 13:45:31"));
  EXPECT_TRUE(lines);
}

// "short" is also all that the fields show of the keys of the other rows.
class CutKeys : public CutValues, public testing::WithParamInterface<uint32_t> {
 protected:
  void SetUp() override {
    CutValues::SetUp();
    ASSERT_EQ(Run(u"CREATE TABLE CODES(CODE VARCHAR(20), PART INTEGER, NAME VARCHAR(20))"), kSuccess);
    ASSERT_EQ(Run(u"INSERT INTO CODES VALUES('short',1,'a'),('short and long',1,'b'),('short or not',1,'c')"),
              kSuccess);
    AddField({.group = u"CODE", .name = u"CODE", .size = 5, .attributes = kAttrKey, .table = u"CODES"});
    AddField({.group = u"CODE",
              .name = u"PART",
              .type = kFldNumber,
              .size = 5,
              .attributes = kAttrKey,
              .table = u"CODES"});
    AddField({.group = u"CODE", .name = u"NAME", .table = u"CODES"});
  }
  static _GrpInstS* NewCodes() {
    return GinstExCreateGInstH(u"CODE", kHorizontalInstance, kBound | GetParam(), false, 0, 0, 0);
  }
  static _GrpInstS* ReadCodes() {
    _GrpInstS* list = NewCodes();
    EXPECT_EQ(GinstReadLinesUsingSqlCmdF(nullptr, list, nullptr, u"SELECT * FROM CODES ORDER BY NAME", 0, 0),
              kSuccess);
    return list;
  }
  static ResultCode Save(_GrpInstS* list) {
    return GinstUpdateLinesUsingSqlCmdF(
        nullptr, list, u"INSERT INTO CODES VALUES(:CODE.CODE,:CODE.PART,:CODE.NAME)",
        u"UPDATE CODES SET NAME=:CODE.NAME WHERE CODE=:CODE.CODE AND PART=:CODE.PART",
        u"DELETE FROM CODES WHERE CODE=:CODE.CODE AND PART=:CODE.PART", 0, 0, false);
  }
  std::vector<std::string> Codes() { return Rows("SELECT * FROM CODES ORDER BY NAME"); }
};
INSTANTIATE_TEST_SUITE_P(DeletedLines, CutKeys, testing::Values(0u, uint32_t{kGinstKeepsDeletedLines}));

TEST_P(CutKeys, LeadToTheirOwnRowsWhenLinesAreDeletedAndGetNewKeys) {
  _GrpInstS* list = ReadCodes();
  Edit(list, 2, u"bb");
  Type(u"CODE", u"CODE", u"short");  // what the field shows already, but now it is meant
  Type(u"CODE", u"PART", u"2");
  Select(list, 3);
  Type(u"CODE", u"PART", u"3");
  ASSERT_EQ(Save(list), kSuccess);
  EXPECT_THAT(Codes(), ElementsAre("short|1|a", "short|2|bb", "short or not|3|c"));

  ASSERT_EQ(GinstResetStateOfAllLineF(list), kSuccess);
  _GrpInstS* copy = NewCodes();
  Delete(list, 3);
  ASSERT_EQ(GinstCopyGInstToGInstF(list, copy), kSuccess);
  ASSERT_EQ(Save(copy), kSuccess);
  EXPECT_THAT(Codes(), ElementsAre("short|1|a", "short|2|bb"));
}

TEST_P(CutKeys, AreReplacedByTheVisiblePartWhenThatIsTyped) {
  _GrpInstS* list = ReadCodes();
  Delete(list, 1);
  ASSERT_EQ(Save(list), kSuccess);
  ASSERT_EQ(GinstResetStateOfAllLineF(list), kSuccess);
  Select(list, 1);
  Type(u"CODE", u"CODE", u"short");
  ASSERT_EQ(Save(list), kSuccess);
  EXPECT_THAT(Codes(), ElementsAre("short|1|b", "short or not|1|c"));
}

TEST_P(CutKeys, OfDeletedLinesComeWholeThroughADocument) {
  _GrpInstS* list = ReadCodes();
  Delete(list, 3);
  const uint32_t options = kDocInstanceState | kDocLineStates | kDocValueStates;
  for (bool xml : {false, true}) {
    void* block;
    uint32_t size;
    ASSERT_EQ(GinstSaveGInstToBufF(list, &block, false, false, false, true, xml, nullptr, options, nullptr,
                                   nullptr, &size),
              kSuccess);
    _GrpInstS* copy = NewCodes();
    EXPECT_EQ(GinstReadGInstFromBufF(copy, block, size, false, true, xml, options, nullptr, nullptr, nullptr),
              kSuccess);
    MemFreeF(block);
    EXPECT_EQ(Save(copy), kSuccess);
    EXPECT_THAT(Codes(), ElementsAre("short|1|a", "short and long|1|b"));
    ASSERT_EQ(Run(u"INSERT INTO CODES VALUES('short or not',1,'c')"), kSuccess);
  }
}

TEST_ON_BOTH(CutValues, GoWholeThroughDocuments) {
  uint32_t number = 10;
  for (bool xml : {true, false}) {
    for (bool with_states : {true, false}) {
      SCOPED_TRACE(xml * 2 + with_states);
      _CardInstS* copy = ThroughADocument(ReadOrder(u"1"), with_states, xml);
      ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(copy)), kSuccess);
      const std::string key = std::to_string(++number);
      Type(u"ORD", u"NO", platform::Utf16(key).c_str());
      ASSERT_EQ(CardInstInsertCardToDbF(copy, true), kSuccess);
      EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=" + key), ElementsAre(kWhole));
      EXPECT_THAT(WordsOf("NOTES WHERE ORDNO=" + key), Each(kWhole));
      EXPECT_THAT(Rows(("SELECT WORDS FROM LINES WHERE ORDNO=" + key + " ORDER BY POS").c_str()),
                  ElementsAre("a pen, blue", "a pen, red"));
    }
  }
}

TEST_ON_BOTH(CutValues, GiveWayToTheTextOfAnEditedDocumentButNotToNonsense) {
  const uint32_t options = kDocInstanceState | kDocLineStates;
  void* block;
  uint32_t size;
  ASSERT_EQ(CardInstSaveToBufF(ReadOrder(u"1"), &block, false, false, true, true, nullptr, options, nullptr,
                               nullptr, nullptr, &size),
            kSuccess);
  std::string document(static_cast<char*>(block), size);
  MemFreeF(block);
  const auto replace = [&](std::string_view begin, std::string_view end, std::string_view text) {
    const size_t at = document.find(begin);
    ASSERT_NE(at, document.npos);
    document.replace(at, document.find(end, at) + end.size() - at, text);
  };
  replace(">a pen<", "pen<", ">b pen<");
  replace("<DAY", "</DAY>", "<DAY>soon</DAY>");
  _CardInstS* order = CardInstCreateH(card_);
  ASSERT_EQ(CardInstReadFromBufF(order, document.data(), static_cast<uint32_t>(document.size()), false, true,
                                 true, options, nullptr, nullptr, nullptr),
            kSuccess);
  EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kValueTruncated);
  EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=1"), ElementsAre(kWhole));
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"DAY", u"2025/03/04");
  ASSERT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
  EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=1"), ElementsAre(WithNewDay("b pen")));
}

// The rows hold an unknown choice, a number that is too wide for its mask, and a text that is too long.
TEST_F(CutValues, WhatAFieldDoesNotShowStaysInItsRowBehindADocument) {
  for (const auto& [group, table] : {std::pair{u"ORD", u"ORDERS"}, {u"LINE", u"LINES"}}) {
    const std::string name = platform::Utf8(table);
    ASSERT_EQ(siblings::DbRunScript(
                  kPath, ("ALTER TABLE " + name + " ADD KIND VARCHAR(3); ALTER TABLE " + name +
                          " ADD WIDE NUMBER; ALTER TABLE " + name + " ADD PICTURE BLOB; UPDATE " + name +
                          " SET KIND='zz',WIDE=123456,PICTURE=CAST(printf('%.*c',32767,'a')||'end' AS BLOB)")
                             .c_str()),
              u"");
    AddField({.group = group,
              .name = u"KIND",
              .type = kFldAlphanumericChoice,
              .size = 3,
              .position = 14,
              .table = table,
              .choices = u"ap=A:Apple"});
    AddField({.group = group,
              .name = u"WIDE",
              .type = kFldNumber,
              .position = 15,
              .table = table,
              .display_mask = u"###"});
    AddField({.group = group,
              .name = u"PICTURE",
              .type = kFldRaw,
              .size = kMostValueSize + 3,
              .position = 16,
              .table = table});
  }
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* copy = ThroughADocument(ReadOrder(u"1"), true);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(copy)), kSuccess);
  Type(u"ORD", u"NAME", u"Eve");
  Select(LinesOf(copy), 1);
  Type(u"LINE", u"ITEM", u"quill");
  Select(LinesOf(copy), 2);
  Type(u"LINE", u"KIND", u"ap");
  ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
  const std::string columns = ",KIND,WIDE,LENGTH(PICTURE),CAST(SUBSTR(PICTURE,32766) AS TEXT) FROM ";
  EXPECT_THAT(Rows(("SELECT NAME" + columns + "ORDERS WHERE ORDNO=1").c_str()),
              ElementsAre("Eve|zz|123456|32770|aaend"));
  EXPECT_THAT(Rows(("SELECT ITEM" + columns + "LINES WHERE ORDNO=1 ORDER BY POS").c_str()),
              ElementsAre("quill|zz|123456|32770|aaend", "ink|ap|123456|32770|aaend"));

  // A free list that keeps screen forms only.
  _GrpInstS* list = NewList({}, 0);
  ASSERT_EQ(GinstExReadLinesUsingSqlCmdF(nullptr, list, nullptr, u"SELECT * FROM LINES WHERE ORDNO=2", 0, 0,
                                         false, false, true),
            kSuccess);
  ASSERT_EQ(GinstInsertLinesUsingSqlCmdF(
                nullptr, list, u"INSERT INTO LINES(ORDNO,POS,KIND,WIDE) VALUES(2,7,:LINE.KIND,:LINE.WIDE)", 0,
                0, false),
            kSuccess);
  EXPECT_THAT(Rows("SELECT KIND,WIDE FROM LINES WHERE ORDNO=2"), ElementsAre("zz|123456", "zz|123456"));
  boxes_.Take();  // about the unknown choice
}

// The document of a record holds no states: all columns are written.
TEST_F(CutValues, AreThoseThatFieldsShowInAnotherWayBehindADocument) {
  ASSERT_EQ(siblings::DbRunScript(kPath,
                                  "ALTER TABLE ORDERS ADD RATE NUMERIC; ALTER TABLE ORDERS ADD CODE "
                                  "VARCHAR(9); ALTER TABLE ORDERS ADD PART VARCHAR(9); UPDATE ORDERS "
                                  "SET RATE=-123.45678901,CODE='007',PART='RED'"),
            u"");
  AddField({.group = u"ORD",
            .name = u"RATE",
            .type = kFldDecimal,
            .size = 7,
            .decimals = 2,
            .position = 14,
            .table = u"ORDERS",
            .display_mask = u"####.#"});
  AddField(
      {.group = u"ORD", .name = u"CODE", .type = kFldDecimal, .size = 9, .position = 15, .table = u"ORDERS"});
  AddField({.group = u"ORD",
            .name = u"PART",
            .type = kFldFormattedString,
            .size = 9,
            .position = 16,
            .table = u"ORDERS",
            .display_flags = kDispNameCase,
            .input_mask = u"???_-###"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  for (bool xml : {true, false}) {
    _CardInstS* copy = ThroughADocument(ReadOrder(u"1"), true, xml);
    ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(copy)), kSuccess);
    EXPECT_EQ(Value(u"ORD", u"RATE"), "-123.5");
    Type(u"ORD", u"NAME", xml ? u"Eve" : u"Ada");
    ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
    EXPECT_THAT(Rows("SELECT NAME,RATE,CODE,PART FROM ORDERS WHERE ORDNO=1"),
                ElementsAre(std::string(xml ? "Eve" : "Ada") + "|-123.45678901|007|RED"));
  }
}

TEST_F(CutValues, AreAlsoThoseThatTheirFieldsWouldWriteInAnotherWay) {
  ASSERT_EQ(Run(u"CREATE TABLE ODD(NO INTEGER PRIMARY KEY, NAME VARCHAR(9), EMPTY VARCHAR(9) NOT NULL, CODE "
                u"VARCHAR(9), DAY DATE, RATE DOUBLE PRECISION, PRICE VARCHAR(9), COUNTED INTEGER)"),
            kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO ODD VALUES(1,'a','','two  ','2019-02-03',0.30000000000000004,'1.50',123456)"),
            kSuccess);
  const auto add = [](const char16_t* name, uint32_t type, uint32_t size, uint32_t attributes = 0) {
    AddField({.group = u"ODD",
              .name = name,
              .type = type,
              .size = size,
              .attributes = attributes,
              .table = u"ODD"});
  };
  add(u"NO", kFldNumber, 5, kAttrKey);
  add(u"NAME", kFldAlphanumeric, 9);
  add(u"EMPTY", kFldAlphanumeric, 9);
  add(u"CODE", kFldAlphanumeric, 9);
  add(u"DAY", kFldDate, 10);
  add(u"RATE", kFldDecimal, 9);
  add(u"PRICE", kFldDecimal, 9);
  add(u"COUNTED", kFldNumber, 4);
  for (uint32_t options : {kBound, 0u}) {  // without db forms, too
    _GrpInstS* list = GinstExCreateGInstH(u"ODD", kHorizontalInstance, options, false, 0, 0, 0);
    ASSERT_EQ(GinstExReadLinesUsingSqlCmdF(nullptr, list, nullptr, u"SELECT * FROM ODD WHERE NO=1", 0, 0,
                                           false, false, true),
              kSuccess);
    Select(list, 1);
    Type(u"ODD", u"NO", options ? u"2" : u"3");
    ASSERT_EQ(GinstInsertLinesUsingSqlCmdF(nullptr, list,
                                           u"INSERT INTO ODD VALUES(:ODD.NO,:ODD.NAME,:ODD.EMPTY,:ODD.CODE,"
                                           u":ODD.DAY,:ODD.RATE,:ODD.PRICE,:ODD.COUNTED)",
                                           0, 0, false),
              kSuccess);
  }
  EXPECT_THAT(
      Rows("SELECT COUNT(*) FROM ODD WHERE NAME='a' AND EMPTY='' AND CODE='two  ' AND DAY='2019-02-03' AND "
           "RATE=0.30000000000000004 AND PRICE='1.50' AND COUNTED=123456"),
      ElementsAre("3"));
  EXPECT_THAT(boxes_.TakeTexts(), testing::Each(testing::HasSubstr("'123456'")));  // no room to show it
}

TEST_ON_BOTH(CutValues, BecomeNoNullWhereTheUserHasTypedNonsense) {
  _CardInstS* order = ReadOrder(u"1");
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  _FldS* day = Field(u"ORD", u"DAY");
  ASSERT_EQ(FldChgRawValF(nullptr, day, u"2020/02/31", true, kReasonTyped), kSuccess);
  EXPECT_NE(CardInstUpdateCardToDbF(order, false), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), testing::Not(testing::IsEmpty()));
  EXPECT_THAT(WordsOf("ORDERS WHERE ORDNO=1"), ElementsAre(kWhole));
  ASSERT_EQ(FldChgRawValF(nullptr, day, u"2020/02/28", true, kReasonTyped), kSuccess);
  EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
}

TEST_ON_BOTH(CutValues, AreEmptyTextsWhereAColumnTakesNoNull) {
  ASSERT_EQ(Run(u"CREATE TABLE STRICT(NO INTEGER PRIMARY KEY, A VARCHAR(9), B VARCHAR(9) NOT NULL)"),
            kSuccess);
  AddField({.group = u"STRICT", .name = u"NO", .type = kFldNumber, .size = 5, .table = u"STRICT"});
  AddField({.group = u"STRICT", .name = u"A", .table = u"STRICT"});
  AddField({.group = u"STRICT", .name = u"B", .table = u"STRICT"});
  Type(u"STRICT", u"NO", u"1");
  siblings::DbCursor insert;
  ASSERT_EQ(insert.OpenOnGroup(nullptr, u"INSERT INTO STRICT VALUES(:NO,:A,:B)", KXGrp::FindGrpPo(u"STRICT")),
            kSuccess);
  EXPECT_EQ(DbExecF(insert), kSuccess);
  Type(u"STRICT", u"NO", u"2");
  EXPECT_EQ(DbExecF(insert), kSuccess);
  EXPECT_THAT(Rows("SELECT COUNT(*) FROM STRICT WHERE A IS NULL AND B=''"), ElementsAre("2"));

  // A type that takes no "" keeps its NULL, and does not hide what is wrong.
  ASSERT_EQ(Run(server::IsInUse() ? u"ALTER TABLE STRICT ALTER A TYPE UUID USING NULL" : u"SELECT 1"),
            kSuccess);
  siblings::DbCursor again;
  ASSERT_EQ(again.OpenOnGroup(nullptr, u"INSERT INTO STRICT(NO,A,B) VALUES(:NO,:A,:B)",
                              KXGrp::FindGrpPo(u"STRICT")),
            kSuccess);
  Type(u"STRICT", u"NO", u"3");
  EXPECT_EQ(DbExecF(again), kSuccess);
  EXPECT_THAT(Rows("SELECT COUNT(*) FROM STRICT WHERE A IS NULL AND B=''"), ElementsAre("3"));
}

}  // namespace
