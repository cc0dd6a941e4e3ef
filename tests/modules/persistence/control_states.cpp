#include "tests/support/database_witness.h"
#include "tests/support/modules.h"
#include "tests/support/stored_items.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/kxgrp.h"

namespace {

constexpr const char16_t* kGroup = u"CustomerAddressesAbroad";

class ControlStates : public WithStoredItems {
 protected:
  static _PersItemS* Add(const char16_t* module, const char16_t* group, const char16_t* control,
                         std::string_view data) {
    char key[kCtlPersistenceKeySize] = {};
    CtlBuildPersistenceKeyV(group, control, key);
    return PersAddFormPersistenceH(module, kPersForms, 0, key, sizeof key, key, sizeof key, data.data(),
                                   data.size());
  }
  static std::string StateOf(const char16_t* group, const char16_t* control) {
    char key[kCtlPersistenceKeySize] = {};
    CtlBuildPersistenceKeyV(group, control, key);
    return DataOf(PersFindPersistenceH(nullptr, 0, key, sizeof key, u"Orders", 12));
  }
  static ResultCode Store(const char16_t* group, const char16_t* control, std::string_view data) {
    return PersSaveFormPersistenceToVltF(u"Shop", nullptr, u"Orders", group, 2,
                                         Add(u"Orders", group, control, data));
  }
  static Texts Load(const char16_t* group = nullptr, const char16_t* key_group = nullptr) {
    Forget();
    EXPECT_EQ(PersLoadFormPersistenceFromVltF(u"Shop", u"Orders ", group, 2, key_group), kSuccess);
    return AllData();
  }
};

TEST_F(ControlStates, AControlFindsItsStateUnderTheGroupsOwnSpelling) {
  KXGrp::AddGrpPo(ModuleOf(u"Shop", u"Orders"), kGroup);
  ASSERT_EQ(Store(kGroup, u"Carte é", "map"), kSuccess);
  ASSERT_EQ(Store(u"Gone", u"Chart", "chart"), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(Ask(u"SELECT MODNAME||GRPNAME||PERSTAG||length(PERSVALID) FROM FORMPERSIST ORDER BY GRPNAME",
                Connect(u"OTHER")),
            u"ORDERSCUSTOMERADDRESSESABROADCarte é62");
  Load();
  EXPECT_EQ(StateOf(kGroup, u"Carte é"), "map");
  EXPECT_EQ(StateOf(u"GONE", u"Chart"), "chart");
  EXPECT_EQ(Load(kGroup), Texts{"map"});
  EXPECT_EQ(StateOf(kGroup, u"Carte é"), "map");
  Load(kGroup, u"Copy");
  EXPECT_EQ(StateOf(u"Copy", u"Carte é"), "map");
}

TEST_F(ControlStates, AModulesSectionHoldsOnlyItsOwnLatestStates) {
  Add(u"Orders", u"G", u"C", "old");
  Add(u"Ordain", u"G", u"C", "another module's");
  EXPECT_EQ(DataOf(Add(u"Orders", u"G", u"C", "new")), "new");
  const std::string section =
      WriteSection([](_BufFileS* file) { return PersSaveCatToUVltF(file, kPersForms, u"Orders", 12); });
  Forget();
  EXPECT_EQ(ReadSection(section, [](_BufFileS* file) { return PersLoadCatFromUVltF(file, kPersForms); }),
            kSuccess);
  EXPECT_EQ(AllData(), Texts{"new"});
}

TEST_F(ControlStates, DeletingTakesAControlOrAGroupAndFailsWithoutTables) {
  Store(u"G", u"A", "a");
  Store(u"G", u"B", "b");
  Store(u"H", u"A", "h");
  EXPECT_EQ(PersDelFormPersistenceFromVltF(u"Shop", u"Orders", u"G", 2, Add(u"Orders", u"G", u"A", "")),
            kSuccess);
  EXPECT_EQ(Load(), (Texts{"b", "h"}));
  EXPECT_EQ(PersDelAllFormPersistenceFromVltF(u"Shop", u"Orders", u"g", 2), kSuccess);
  EXPECT_EQ(Load(), Texts{"h"});
  EXPECT_EQ(Ask(u"SELECT count(*) FROM FORMPERSISTDATA"), u"1");
  EXPECT_EQ(Store(u"G", u"", "never found again"), kBadParameter);

  // If chunks can't be deleted, the caller must know it: they would spoil the next state of that control.
  Store(u"G", u"A", "a");
  siblings::DbTest().failures.push_back(
      {siblings::DbOperation::kExecute, 0, {kSqlExecuteError, 1, u"refused"}});
  EXPECT_EQ(PersDelAllFormPersistenceFromVltF(u"Shop", u"Orders", u"G", 2), kSqlExecuteError);

  DropTable("FORMPERSISTDATA");
  DropTable("FORMPERSIST");
  EXPECT_EQ(Store(u"G", u"A", "a"), kSqlParseError);
  EXPECT_EQ(PersDelAllFormPersistenceFromVltF(u"Shop", u"Orders", u"G", 2), kSqlParseError);
  boxes_.Take();
  EXPECT_EQ(Load(), Texts());
}

}  // namespace
