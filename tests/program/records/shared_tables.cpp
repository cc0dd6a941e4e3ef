// Tables that another program has made and goes on using, with what the engine's schemas can say.
#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"

namespace {

using testing::ElementsAre;

struct SharedTable {
  const char* name;
  const char* columns;  // columns in addition to the usual four
  const char* options;
  const char* others;  // the tables that stand after it
  const char *query, *found;
};
// Prints the table's name beside that of its test, which would else show the addresses of these texts.
void PrintTo(const SharedTable& table, std::ostream* output) { *output << table.name; }

const SharedTable kTables[] = {
    {"AnIndexOnLower", "", "", "CREATE INDEX I ON ORDERS(lower(NAME))",
     "SELECT NO FROM ORDERS INDEXED BY I WHERE lower(NAME)='Élodie'", "1"},
    {"APartialIndex", "", "", "CREATE INDEX I ON ORDERS(NAME) WHERE NAME LIKE 'z%'",
     "SELECT NO FROM ORDERS INDEXED BY I WHERE NAME LIKE 'z%'", "9"},
    {"AGeneratedColumn", ",BIG AS (upper(NAME)) STORED UNIQUE", "", "",
     "SELECT NO FROM ORDERS WHERE BIG='ÉLODIE'", "1"},
    {"AnInsensitiveCheck", ",CHECK(SHOP LIKE 'a' AND SHOP=\"A\")", "", "", "SELECT COUNT(*) FROM ORDERS",
     "3"},
    {"PlainDays", ",DAY DEFAULT(date('2024-05-07 10:00')) CHECK(DAY IS date(DAY))", "",
     "CREATE INDEX I ON ORDERS(date(DAY))", "SELECT DAY FROM ORDERS WHERE date(DAY)='2024-05-07' AND NO=9",
     "2024-05-07"},
    {"ATriggerWithDoubleQuotes", "", "",
     "CREATE TABLE LOG(V);CREATE TRIGGER C AFTER UPDATE ON ORDERS BEGIN INSERT INTO LOG VALUES(\"new\"); END",
     "SELECT V FROM LOG", "new"},
    {"AFullTextIndex", "", "",
     "CREATE VIRTUAL TABLE WORDS USING fts5(NAME);CREATE TRIGGER W AFTER INSERT ON ORDERS BEGIN "
     "INSERT INTO WORDS VALUES(new.NAME); END",
     "SELECT NAME FROM WORDS WHERE WORDS MATCH 'zoe'", "Zoe"},
    {"NoRowIds", ",PRIMARY KEY(SHOP,NO)", "WITHOUT ROWID", "", "SELECT COUNT(*) FROM ORDERS", "3"},
    {"StrictColumns", ",PRIMARY KEY(SHOP,NO)", "STRICT, WITHOUT ROWID",
     "CREATE INDEX I ON ORDERS(lower(NAME) DESC,upper(SHOP))", "SELECT COUNT(*) FROM ORDERS", "3"},
    {"AColumnRowId", ",ROWID TEXT DEFAULT 'x'", "", "", "SELECT ROWID FROM ORDERS WHERE NO=9", "x"},
};

class SharedTables : public WithRecords, public testing::WithParamInterface<SharedTable> {
 protected:
  void Make(const std::string& definition) {
    const std::string script =
        "DROP TABLE ORDERS;" + definition +
        ";INSERT INTO ORDERS(SHOP,NO,NAME,PRICE) VALUES('A',0,'Nil',1),('A',1,'Ada',2),"
        "('A',2,'Tom',3)";
    ASSERT_EQ(platform::Utf8(siblings::DbRunScript(kPath, script)), "");
  }
};
INSTANTIATE_TEST_SUITE_P(OfOthers, SharedTables, testing::ValuesIn(kTables),
                         [](const auto& table) { return std::string(table.param.name); });

TEST_P(SharedTables, AreSoundForEverybodyAfterADaysWork) {
  const SharedTable& table = GetParam();
  Make(std::string("CREATE TABLE ORDERS(SHOP TEXT NOT NULL,NO INTEGER,NAME TEXT,PRICE REAL") + table.columns +
       ")" + table.options + ";" + table.others);
  StartAndFind();
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  Type(u"V", u"NAME", u"Élodie");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  EXPECT_EQ(CardVDelRowInDbF(), kSuccess);
  Type(u"V", u"NO", u"9");
  Type(u"V", u"NAME", u"Zoe");
  EXPECT_EQ(CardVInsertRowInDbF(), kSuccess);

  EXPECT_THAT(Rows("PRAGMA integrity_check"), ElementsAre("ok"));
  EXPECT_THAT(Rows("SELECT NO,NAME FROM ORDERS ORDER BY NO"), ElementsAre("0|Nil", "1|Élodie", "9|Zoe"));
  EXPECT_THAT(Rows(table.query), ElementsAre(table.found));
}

class SharedViews : public WithRecords {};

TEST_F(SharedViews, AreSearchedAndReadLikeTables) {
  ASSERT_EQ(siblings::DbRunScript(kPath,
                                  "ALTER TABLE ORDERS RENAME TO ALL_ORDERS;"
                                  "CREATE VIEW ORDERS AS SELECT * FROM ALL_ORDERS WHERE \"A\"=SHOP"),
            u"");
  StartAndFind();
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
}

}  // namespace
