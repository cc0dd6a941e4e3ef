// Passing a module's change on to what depends on it.
#include <gmock/gmock.h>

#include "tests/support/database_witness.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgload.h"

namespace {

using ModuleDates = WithSmallShop;

TEST_F(ModuleDates, ReachWhatLoadsTheModule) {
  const struct {
    const char16_t *system, *section, *module;
    const char* dated;  // programs | modules | sections | 1 if the system has the new date, too
  } cases[] = {
      {u"shop", nullptr, u"products", "PRODUCTS|PRODUCTS|\\PURCHASING|1"},
      {u"SHOP", nullptr, u"PERIOD", "ORDERS|ORDERS,PERIOD|\\SALES|1"},
      {u"SHOP", nullptr, u"SALES", "CUSTOMERS,ORDERS|CUSTOMERS,ORDERS,SALES|\\SALES|1"},
      {u"$SYSTEM", nullptr, u"$ALL",
       "CUSTOMERS,ORDERS,PRODUCTS|$ALL,CUSTOMERS,ORDERS,PRODUCTS|\\PURCHASING,\\SALES|1"},
      {u"SHOP", u"\\SALES", nullptr, "-|-|\\SALES|1"},
      {u"SHOP", nullptr, nullptr, "-|-|-|1"},
  };
  _DatePacketS date = {2030, 5, 6, 7, 8, 9};
  for (const auto& c : cases) {
    ++date.year;
    EXPECT_EQ(ModChgLastModifDateF(nullptr, c.system, c.section, c.module, &date), kSuccess);
    DbConnCommitF(nullptr);
    const std::string is_new = "='" + std::to_string(date.year) + "-05-06 07:08:09'";
    const auto list = [&](std::string name, std::string table_and_date) {
      return "(SELECT IFNULL(GROUP_CONCAT(N),'-') FROM (SELECT " + name + " N FROM " + table_and_date +
             is_new + " ORDER BY 1)),";
    };
    const std::string query = "SELECT " + list("APPNAME", "SYSTAPP WHERE APPMODIF") +
                              list("MODNAME", "SYSTMODULE WHERE LASTMODIFDATE") +
                              list("SECTFULLPATH", "SYSTSECTION WHERE LASTMODIFDATE") + "SYSTMODIF" + is_new +
                              " FROM SYSTSYST WHERE APPSYSTNAME='SHOP'";
    EXPECT_THAT(siblings::DbLookFromOutside(kRepository, query.c_str()), testing::ElementsAre(c.dated));
  }
}

// The program ORDERS loads the module in each of these cases, however the sections are spelt.
TEST_F(ModuleDates, ReachTheProgramWhateverSectionsItsRowsName) {
  const struct {
    const char* change;
    const char16_t* module;
  } cases[] = {
      {"UPDATE SYSTMODULELST SET SECTFULLPATH=NULL", u"PERIOD"},
      {"UPDATE SYSTMODULELST SET SECTFULLPATH='\\'", u"PERIOD"},
      {"UPDATE SYSTAPP SET SECTFULLPATH='\\Sales\\North' WHERE APPNAME='ORDERS'", u"SALES"},
      {"UPDATE SYSTAPP SET SECTFULLPATH=NULL; UPDATE SYSTMODULE SET SECTFULLPATH=NULL", u"SALES"},
      {"", u"ORDERS"},
      {"INSERT INTO SYSTMODULELST VALUES('SHOP','','ORDERS','SHOP','','PRODUCTS',9)", u"PRODUCTS"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.change);
    ASSERT_EQ(
        siblings::DbRunScript(kRepository, std::string(c.change) + "; UPDATE SYSTAPP SET APPMODIF=NULL"),
        u"");
    EXPECT_EQ(ModChgLastModifDateF(nullptr, u"SHOP", nullptr, c.module, nullptr), kSuccess);
    DbConnCommitF(nullptr);
    EXPECT_THAT(siblings::DbLookFromOutside(
                    kRepository, "SELECT APPMODIF IS NOT NULL FROM SYSTAPP WHERE APPNAME='ORDERS'"),
                testing::ElementsAre("1"));
  }
}

TEST_F(ModuleDates, NamesThatSelectNothingChangeNothing) {
  ShownBoxes boxes;
  EXPECT_EQ(ModChgLastModifDateF(nullptr, nullptr, nullptr, u"SALES", nullptr), kBadParameter);
  EXPECT_EQ(ModChgSectionModifDateF(nullptr, u"SHOP", nullptr, true, nullptr), kBadParameter);
  EXPECT_EQ(ModChgLastModifDateF(nullptr, u"SHOP", nullptr, u"MISSING", nullptr), kNotFound);
  EXPECT_EQ(ModChgLastModifDateF(nullptr, u"MISSING", u"\\SALES", nullptr, nullptr), kNotFound);
  EXPECT_EQ(PrgChgPrgLastModifDateF(nullptr, u"SHOP", u"MISSING", nullptr), kNotFound);
  DbConnRollbackF(nullptr);
  EXPECT_FALSE(DbConnIsWorkB(nullptr));
}

}  // namespace
