#include "tests/support/small_shop.h"
#include "zqkrnl/prgtables.h"

namespace {

using TableInformation = WithSmallShop;

TEST_F(TableInformation, ConvertsTheNamesThatTheRepositoryHolds) {
  ASSERT_EQ(Run(u"INSERT INTO SYSTTABLECOL(APPSYSTNAME,TABLENAME,COLNAME,COLPHYSNAME,COLPOS) VALUES"
                u"('S','T','City','ville ',1),('S','T','ZIP',NULL,2),"
                u"('S','year.\"Lesson\"','ROOM','\"roomNo\"',1)"),
            kSuccess);
  const char16_t* city = u"city ";
  EXPECT_EQ(PrgCnvColToPhysNamePsz(u"S", u"T", city), city) << "not read yet";
  _TblInfoS* table = PrgReadTblInfoFromVltH(u"s", u"t ", false, false);
  ASSERT_NE(table, nullptr);
  EXPECT_EQ(std::u16string(PrgCnvColToPhysNamePsz(u"S ", u"t", city)), u"ville");
  EXPECT_EQ(std::u16string(PrgTblInfoPhysToColNamePsz(table, u"Ville")), u"CITY");
  EXPECT_EQ(std::u16string(PrgTblInfoColToPhysNamePsz(table, u"zip")), u"zip");
  EXPECT_TRUE(PrgTblInfoHasColB(table, u"zip"));

  const char16_t* of_schema = u"year.\"Lesson\"";
  PrgReadTblInfoFromVltH(u"S", of_schema, false, false);
  EXPECT_EQ(std::u16string(PrgCnvColToPhysNamePsz(u"S", of_schema, u"ROOM")), u"\"roomNo\"");

  Run(u"DELETE FROM SYSTTABLECOL WHERE COLNAME='ZIP'");
  EXPECT_EQ(PrgReadTblInfoFromVltH(u"S", u"T", false, false), nullptr);
  EXPECT_TRUE(PrgTblInfoHasColB(table, u"zip"));
  EXPECT_EQ(PrgReadTblInfoFromVltH(u"S", u"T", true, false), table);
  EXPECT_FALSE(PrgTblInfoHasColB(table, u"zip"));
}

}  // namespace
