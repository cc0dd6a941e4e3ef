// What a line's other columns hold when one of them is edited: directly, and after each kind of document was
// written and read.
#include "sample/values.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strpad.h"

namespace {

struct Column {
  NewField field;
  const char* type;
  std::vector<std::string> values;  // as SQL writes them
};

const std::vector<std::string> kCodes = {"'abc'", "' abc'", "'  12'", "'12345678'", "NULL"},
                               kAmounts = {"1.5", "-5.25", "1234.5", "0", "0.05"},
                               kMoments = {"'2024-02-29 13:45:31'", "'1950-12-25 00:00:00'", "NULL"},
                               kTimes = {"'1980-01-01 13:45:31'", "'1980-01-01 00:00:00'", "NULL"};
const std::vector<Column> kColumns = {
    {{.name = u"PLAIN", .size = 8}, "VARCHAR(20)", {"' a''b<&>'", "'x  y'", "'é😀'", "NULL"}},
    {{.name = u"LEFT_CODE", .size = 8, .display_flags = kJustifyLeft}, "VARCHAR(20)", kCodes},
    {{.name = u"RIGHT_CODE", .size = 8, .display_flags = kJustifyRight}, "VARCHAR(20)", kCodes},
    {{.name = u"UPPER_CODE", .type = kFldUpperAlphanumeric, .size = 8}, "VARCHAR(20)", {"'abc'", "'Abc d'"}},
    {{.name = u"PERSON", .size = 8, .display_flags = kDispNameCase | uint32_t{kJustifyLeft}},
     "VARCHAR(20)",
     {"'ABC de'", "' abc'", "'Abc De'"}},
    {{.name = u"HEX", .type = kFldHexadecimal, .size = 6}, "VARCHAR(9)", {"'0AF'", "'0af'", "NULL"}},
    {{.name = u"MEMO", .type = kFldMemo, .size = 20},
     "VARCHAR(20)",
     {"'a'||CHAR(13,10)||'b'", "CHAR(10)||'x'"}},
    {{.name = u"DATA", .type = kFldRaw, .size = 4}, "BLOB", {"x'00010203'", "x'0102'", "NULL"}},
    {{.name = u"UNITS", .type = kFldNumber, .size = 9}, "NUMERIC", {"-5", "123456789", "0", "NULL", "7.125"}},
    {{.name = u"NUMBERED", .type = kFldNumber, .size = 9}, "VARCHAR(9)", {"'007'", "'1.50'", "'7'"}},
    {{.name = u"NARROW", .type = kFldNumber, .size = 9, .display_mask = u"#,###"},
     "NUMERIC",
     {"1234", "123456"}},
    {{.name = u"PRICE", .type = kFldDecimal, .size = 9, .decimals = 2, .display_mask = u"#,###.##"},
     "NUMERIC",
     kAmounts},
    {{.name = u"AMOUNT", .type = kFldCurrency, .size = 9, .decimals = 2, .display_mask = u"$#,###.##"},
     "NUMERIC",
     kAmounts},
    {{.name = u"TIGHT", .type = kFldDecimal, .size = 4, .decimals = 2, .display_mask = u"###.##"},
     "NUMERIC",
     {"28.81", "-28.81", "12345", "0.30000000000000004", "28.8"}},
    {{.name = u"BARE", .type = kFldDecimal, .size = 4, .decimals = 2},
     "NUMERIC",
     {"28.81", "28.8", "12345", "0.30000000000000004", "-28.81"}},
    {{.name = u"SHARE", .type = kFldDecimalPercentage, .size = 6, .decimals = 2, .display_mask = u"##.##%"},
     "NUMERIC",
     {"1.25", "99.5", "12"}},
    {{.name = u"DAY", .type = kFldDate}, "TIMESTAMP", kMoments},
    {{.name = u"MOMENT", .type = kFldDateTime, .size = 19}, "TIMESTAMP", kMoments},
    {{.name = u"MINUTE", .type = kFldDateTime, .size = 16}, "TIMESTAMP", kMoments},
    {{.name = u"CLOCK", .type = kFldTime, .size = 8}, "TIMESTAMP", kTimes},
    {{.name = u"SHORT_CLOCK", .type = kFldTime, .size = 5}, "TIMESTAMP", kTimes},
    {{.name = u"STAGE", .type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent"},
     "NUMERIC",
     {"1", "2", "0", "9", "NULL"}},
    {{.name = u"KIND", .type = kFldAlphanumericChoice, .size = 3, .choices = u"ap=A:Apple,b=B:Bear"},
     "VARCHAR(9)",
     {"'ap'", "'A'", "'zz'", "'AP'"}},
    {{.name = u"PAID", .type = kFldLogical, .size = 1, .choices = u"1=Y,0=N"}, "NUMERIC", {"1", "0", "NULL"}},
    {{.name = u"KINDS", .type = kFldMultipleChoice, .size = 9, .choices = u"ap=A:Apple,b=B:Bear,c=C:Cat"},
     "VARCHAR(9)",
     {"'ap'", "'b,c'", "'c,ap'", "'ap,zz'", "NULL"}},
    {{.name = u"BITS", .type = kFldNumericMultipleChoice, .size = 4, .choices = u"A:Apple,B:Bear,C:Cat"},
     "NUMERIC",
     {"1", "6", "0", "NULL", "9"}},
    {{.name = u"ZIP", .type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"},
     "VARCHAR(9)",
     {"'H2X1Y4'", "'H2'", "'H2X 1Y'", "'h2x1y4'", "NULL"}},
};

class UntouchedValues : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    uint32_t position = 11;
    for (Column column : kColumns) {
      column.field.group = u"LINE", column.field.table = u"LINES", column.field.position = position++;
      AddField(column.field);
      const std::string name = platform::Utf8(column.field.name);
      ASSERT_EQ(siblings::DbRunScript(kPath, ("ALTER TABLE LINES ADD " + name + " " + column.type).c_str()),
                u"");
      select_ += ",QUOTE(" + name + ")";
    }
    select_ += " FROM LINES ORDER BY 1";
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  }
  void Store(size_t round) {
    std::string update = "UPDATE LINES SET ITEM='old'";
    for (const Column& column : kColumns)
      update += "," + platform::Utf8(column.field.name) + "=" + column.values[round % column.values.size()];
    ASSERT_EQ(siblings::DbRunScript(kPath, update.c_str()), u"");
  }
  _CardInstS* ThroughADocument(_CardInstS* order, bool xml) {
    constexpr uint32_t kAllStates = kDocInstanceState | kDocLineStates | kDocValueStates;
    void* block;
    uint32_t size;
    EXPECT_EQ(CardInstSaveToBufF(order, &block, false, false, true, xml, nullptr, kAllStates, nullptr,
                                 nullptr, nullptr, &size),
              kSuccess);
    // The document may be read where numbers and dates look otherwise.
    UseNumberLocale(u"$", u',', u'.');
    UseDateLocale(kDayMonthYear, u'.', u'h');
    _CardInstS* copy = CardInstCreateH(card_);
    EXPECT_EQ(
        CardInstReadFromBufF(copy, block, size, false, true, xml, kAllStates, nullptr, nullptr, nullptr),
        kSuccess);
    MemFreeF(block);
    return copy;
  }

  std::string select_ = "SELECT ORDNO,POS";
};

TEST_F(UntouchedValues, StayAsTheyAreStoredUnderEveryLocale) {
  for (uint32_t date_order : {kYearMonthDay, kDayMonthYear, kMonthDayYear, kDayNameYear}) {
    for (size_t round = 0; round < 5; ++round) {
      for (const char* way : {"directly", "binary", "XML"}) {
        SCOPED_TRACE(testing::Message() << "date order " << date_order << ", round " << round << ", " << way);
        const bool has_comma = date_order == kDayMonthYear;
        UseNumberLocale(u"$", has_comma ? u',' : u'.', has_comma ? u'.' : u',');
        UseDateLocale(date_order, u'/', u':');
        Store(round);
        const std::vector<std::string> stored = Rows(select_.c_str());
        _CardInstS *order = ReadOrder(u"1"), *copy = order;
        if (way[0] != 'd') copy = ThroughADocument(order, way[0] == 'X');
        Select(LinesOf(copy), 1);
        Type(u"LINE", u"ITEM", u"new");
        ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
        EXPECT_EQ(Rows(select_.c_str()), stored);
        EXPECT_THAT(Rows("SELECT COUNT(*) FROM LINES WHERE ITEM='new'"), testing::ElementsAre("1"));
        CardInstDelCardInstF(order);
        if (copy != order) CardInstDelCardInstF(copy);
      }
    }
  }
  boxes_.Take();  // about choices that their lists lack
}

TEST_F(UntouchedValues, OfARecordAreNotPutOverNewerOnes) {
  for (const bool xml : {false, true}) {
    _CardInstS* copy = ThroughADocument(ReadOrder(u"1"), xml);
    const std::string newer = xml ? "Zoe" : "Eve";
    ASSERT_EQ(siblings::DbRunScript(kPath, ("UPDATE ORDERS SET NAME='" + newer + "' WHERE ORDNO=1").c_str()),
              u"");
    ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
    EXPECT_THAT(Rows("SELECT NAME FROM ORDERS WHERE ORDNO=1"), testing::ElementsAre(newer));
  }
}

// A script puts another language into the list, which may lack the value.
TEST_F(UntouchedValues, StayAsTheyAreStoredBehindAnotherChoiceList) {
  for (const char16_t* list : {u"ap=X:Apfel,b=Y:Birne", u"b=Y:Birne"}) {
    for (const std::string_view documents : {"", "b", "x", "bx", "xb"}) {
      SCOPED_TRACE(platform::Utf8(list) + " " + std::string(documents));
      _FldS* kind = FldGrpFindFldH(u"LINE", u"KIND");
      Store(0);
      const std::vector<std::string> stored = Rows(select_.c_str());
      std::vector<_CardInstS*> orders = {ReadOrder(u"1")};
      Select(LinesOf(orders[0]), 1);
      ASSERT_EQ(FldChgChoiceListF(kind, list), kSuccess);
      EXPECT_EQ(Value(u"LINE", u"KIND"), list[0] == u'a' ? "X" : "A");
      char16_t other_line[4];
      ASSERT_EQ(GinstLoadFldValF(LinesOf(orders[0]), kind, 2, other_line), kSuccess);
      EXPECT_EQ(platform::Utf8(TrimRight(other_line)), list[0] == u'a' ? "X" : "A");
      for (char document : documents) orders.push_back(ThroughADocument(orders.back(), document == 'x'));
      Select(LinesOf(orders.back()), 1);
      Type(u"LINE", u"ITEM", u"new");
      ASSERT_EQ(CardInstUpdateCardToDbF(orders.back(), false), kSuccess);
      EXPECT_EQ(Rows(select_.c_str()), stored);
      for (_CardInstS* order : orders) CardInstDelCardInstF(order);
      ASSERT_EQ(FldChgChoiceListF(kind, u"ap=A:Apple,b=B:Bear"), kSuccess);
    }
  }
  boxes_.Take();
}

// A script adds up a column, from whatever line it has been called.
TEST_F(UntouchedValues, AreTheSameToAScriptOnEveryLine) {
  for (size_t round = 0; round < 5; ++round) {
    SCOPED_TRACE(round);
    Store(round);
    _CardInstS* order = ReadOrder(u"1");
    _GinstBulkCopyS* copy;
    ASSERT_EQ(GinstBulkStartCopyLinesToArrayF(LinesOf(order), &copy), kSuccess);
    std::vector<char16_t*> copied(copy->field_count);
    const auto values = [&] {
      EXPECT_EQ(GinstBulkCopyLineToArrayF(copy, 1, false, copied.data(), nullptr, nullptr, nullptr),
                kSuccess);
      std::vector<std::string> texts;
      for (const char16_t* text : copied) texts.push_back(platform::Utf8(text));
      for (const Column& column : kColumns) texts.push_back(GetValue(u"LINE", column.field.name, 1));
      return texts;
    };
    Select(LinesOf(order), 1);
    const std::vector<std::string> of_current_line = values();
    Select(LinesOf(order), 2);
    EXPECT_EQ(values(), of_current_line);
    GinstBulkEndCopyLinesToArrayF(copy);
    CardInstDelCardInstF(order);
  }
  boxes_.Take();
}

TEST_F(UntouchedValues, AreNeverShownAsOtherNumbers) {
  const struct {
    const char16_t* name;
    const char* stored;
    const char16_t* shown;
  } cases[] = {{u"TIGHT", "28.81", u"28.81"},
               {u"TIGHT", "-28.81", u"-28.81"},
               {u"TIGHT", "12345", u""},
               {u"BARE", "28.8", u"28.8"},
               {u"BARE", "28.81", u""},
               {u"BARE", "12345", u""},
               {u"BARE", "0.30000000000000004", u"0.3"}};
  for (const auto& c : cases) {
    for (const char* way : {"directly", "binary", "XML"}) {
      SCOPED_TRACE(platform::Utf8(c.name) + " " + c.stored + " " + way);
      UseNumberLocale(u"$", u'.', u',');
      const std::string update =
          "UPDATE LINES SET TIGHT=NULL,BARE=NULL;UPDATE LINES SET " + platform::Utf8(c.name) + "=" + c.stored;
      ASSERT_EQ(siblings::DbRunScript(kPath, update.c_str()), u"");
      _CardInstS *order = ReadOrder(u"1"), *copy = order;
      EXPECT_EQ(boxes_.Take().empty(), *c.shown != 0);
      if (way[0] != 'd') copy = ThroughADocument(order, way[0] == 'X');
      Select(LinesOf(copy), 1);
      _FldS* field = FldGrpFindFldH(u"LINE", c.name);
      std::u16string shown(TrimLeft(field->Value().Text()));
      std::ranges::replace(shown, u',', u'.');
      EXPECT_EQ(shown, c.shown);
      if (*c.shown) {
        FldSetValidFlagF(field, false);
        EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess);
      }
      boxes_.Take();
      CardInstDelCardInstF(order);
      if (copy != order) CardInstDelCardInstF(copy);
    }
  }
}

}  // namespace
