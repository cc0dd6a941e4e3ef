/*
 * Checks tool formats that are kept in the database, one row in APPTOOLFORMAT and the state itself
 * in pieces in APPTOOLFORMATDATA. Store goes through memory: it empties it, adds one item and
 * saves that item's level and name. Load empties the memory again and fills it from the tables,
 * after which Chosen asks which item the current login gets. SQL sent past the tested functions
 * inspects the rows or puts them into states that saving does not produce.
 */
#include "tests/support/database_witness.h"
#include "tests/support/stored_items.h"

namespace {

class ToolFormats : public WithStoredItems {
 protected:
  static void Add(std::string_view tag, uint32_t level, const char16_t* name, std::string_view data,
                  uint32_t category = 0) {
    // ASSERT_EQ needs a function that returns void, and a failure leaves only this helper: the
    // calling test goes on.
    ASSERT_EQ(PersAddToolFormatF(category, 7, tag.data(), tag.size(), level, name, "v\0", 2, data.data(),
                                 data.size()),
              kSuccess);
  }
  static ResultCode Save(uint32_t level, const char16_t* name, uint32_t category = 0) {
    // System and application are given in mixed case with an accent and an apostrophe. The rows
    // hold them in capitals, as "SHOP" and "L'ÉTÉ".
    return PersSaveToolFormatToVltF(u"Shop", u"SALES", u"L'été", 2, category, level, name);
  }
  static ResultCode Delete(uint32_t level, const char16_t* name) {
    return PersDelToolFormatFromVltF(u"Shop", u"L'été", 2, 0, level, name);
  }
  static Texts Load(uint32_t category = kPersAllCategories, uint32_t level = kPersAllLevels,
                    const char16_t* name = nullptr) {
    Forget();
    // Finding nothing is a success too, so an empty result has to be judged by the returned texts.
    EXPECT_EQ(PersLoadToolFormatFromVltF(u"Shop", u"L'été", 2, category, level, name), kSuccess);
    return AllData();
  }
  static std::string Chosen(std::string_view tag = "GRID") {
    // Stays null if no item suits the login, and DataOf then answers "none".
    _PersItemS* item = nullptr;
    PersGetToolFormatF(7, tag.data(), tag.size(), &item);
    return DataOf(item);
  }
  static void Store(std::string_view tag, uint32_t level, const char16_t* name, std::string_view data,
                    uint32_t category = 0) {
    Forget();
    Add(tag, level, name, data, category);
    ASSERT_EQ(Save(level, name, category), kSuccess);
  }
};

TEST_F(ToolFormats, TheNearestLevelThatIsMeantForTheLoginIsChosen) {
  Store("GRID", kPersOption, u"WIDE", "option");
  Load();
  // A format of the option level is loaded but never offered by itself.
  EXPECT_EQ(Chosen(), "none");
  Store("GRID", kPersSystem, u"TILL", "everybody's");
  Store("GRID", kPersCompany, u"ACME", "the company's");
  LogIn(u"Łucja");
  Store("GRID", kPersUser, u"Łucja", "hers");
  Load();
  EXPECT_EQ(Chosen(), "hers");
  LogIn(u"BOB");
  // Nothing is loaded again here: the choice is made anew from the items in memory at each call,
  // so a changed login takes effect at once.
  EXPECT_EQ(Chosen(), "the company's");
  platform::CopyCut(CurrentSettings().login_company_code, u"acme");
  // The company code is compared with its case, so "acme" does not get the format of "ACME".
  EXPECT_EQ(Chosen(), "everybody's");
}

TEST_F(ToolFormats, TagsAndDataComeBackByteForByte) {
  std::string large(10000, 0);
  // The pattern repeats every 251 bytes, which does not divide the piece size of 4096. The second
  // piece therefore starts with 80 instead of 0, and swapped or repeated pieces would be noticed.
  for (size_t i = 0; i < large.size(); ++i) large[i] = static_cast<char>(i % 251);
  // The tags hold what is easily lost or misread on the way through SQL: a quote, a percent sign,
  // a zero byte, a trailing blank and the greatest length of 64.
  const std::pair<std::string, std::string> cases[] = {{"\xE9\x80'%", large},
                                                       {std::string("GRID\0", 5), "zero"},
                                                       {"LIST ", "blank"},
                                                       {std::string(64, 't'), ""}};
  for (const auto& [tag, data] : cases) Store(tag, kPersCompany, u"ACME", data);
  // The other connection sees only what has been committed.
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  _DbConnectS* other = Connect(u"OTHER");
  EXPECT_EQ(
      Ask(u"SELECT APPSYSTNAME||SECTFULLPATH||APPNAME||LANGUE||TOOLACCESS||TOOLRELNAME||TOOLCAT||TOOLTYPE||"
          u"hex(TOOLVALID) FROM APPTOOLFORMAT WHERE TOOLTAG='é€''%'",
          other),
      u"SHOPSALESL'ÉTÉ23ACME077600");
  // The 10000 bytes are split into 4096 + 4096 + 1808.
  EXPECT_EQ(Ask(u"SELECT group_concat(length(TOOLDATA)) FROM APPTOOLFORMATDATA WHERE TOOLTAG='é€''%'", other),
            u"4096,4096,1808");
  Load();
  for (const auto& [tag, data] : cases) EXPECT_EQ(Chosen(tag), data) << tag;
}

TEST_F(ToolFormats, LoadingAndDeletingTakeOnlyWhatIsAskedFor) {
  Store("A", kPersCompany, u"ACME", "a");
  Store("B", kPersCompany, u"ACME", "b", 2);
  Store("C", kPersCompany, u"OTHER", "c");
  Store("D", kPersSystem, u"TILL", "d");
  Store("E", kPersSystem, u"ANN", "local level");
  // Both tables carry the level in their keys, so they must change together or the state would
  // lose its row.
  Change(
      "UPDATE APPTOOLFORMAT SET TOOLACCESS=2 WHERE TOOLTAG='E';"
      "UPDATE APPTOOLFORMATDATA SET TOOLACCESS=2 WHERE TOOLTAG='E'");
  EXPECT_EQ(Load(), (Texts{"a", "b", "c", "d"}));
  EXPECT_EQ(Load(2), Texts{"b"});
  EXPECT_EQ(Load(kPersAllCategories, kPersCompany, u"ACME"), (Texts{"a", "b"}));
  EXPECT_EQ(Load(0, kPersCompany, u"ACME"), Texts{"a"});
  // Loads over "a", which is still in memory from the line before; this must not count as a
  // failure.
  EXPECT_EQ(PersLoadToolFormatFromVltF(u"Shop", u"L'été", 2, 0, kPersAllLevels, nullptr), kSuccess);
  EXPECT_EQ(Delete(kPersCompany, u"ACME"), kSuccess);
  // Delete asks for category 0 only, so "b" stays although it has the same level and name.
  EXPECT_EQ(Load(), (Texts{"b", "c", "d"}));
  EXPECT_EQ(Delete(kPersAllLevels, nullptr), kSuccess);
  EXPECT_EQ(Load(), Texts{"b"});
  // Only the piece of "b" is left, so the row of the local level, which Load does not show, was
  // deleted as well.
  EXPECT_EQ(Ask(u"SELECT count(*) FROM APPTOOLFORMATDATA"), u"1");
  Change("DELETE FROM APPTOOLFORMATDATA");
  EXPECT_EQ(Load(), Texts());
}

TEST_F(ToolFormats, AddingReplacesAnotherLevelAlsoWithItsOwnBytes) {
  Add("GRID", kPersUser, u"ANN", "state");
  _PersItemS* old = PersFindNextPersistenceH(nullptr);
  const void *tag, *data;
  uint32_t tag_size, size;
  PersGetTagF(old, &tag, &tag_size);
  PersGetPersistenceF(old, &data, &size);
  // The tag and data pointers lead into the item that this call replaces. Their bytes must be
  // copied before the old item goes.
  EXPECT_EQ(PersAddToolFormatF(0, 7, tag, tag_size, kPersSystem, u"TILL", nullptr, 0, data, size), kSuccess);
  EXPECT_FALSE(PersHasAccessLevelItemB(kPersUser));
  EXPECT_EQ(Chosen(), "state");
}

TEST_F(ToolFormats, NoFailedSaveOrDeleteAnswersSuccess) {
  EXPECT_EQ(Save(kPersSystem, u" "), kBadParameter);
  // Memory accepts both tags, but saving refuses them: a tag in the tables has 1 to 64 bytes.
  for (const std::string& tag : {std::string(), std::string(65, 't')}) {
    Forget();
    Add(tag, kPersSystem, u"TILL", "never found again");
    EXPECT_EQ(Save(kPersSystem, u"TILL"), kBadParameter);
  }
  Store("GRID", kPersSystem, u"TILL", "state");
  EXPECT_NE(Save(kPersSystem, u"TILL"), kSuccess) << "the row is there";
  DropTable("APPTOOLFORMATDATA");
  EXPECT_EQ(Save(kPersSystem, u"TILL"), kSqlParseError);
  // A missing data table does not stop the deletion of the format's own row.
  EXPECT_EQ(Delete(kPersSystem, u"TILL"), kSuccess);
  EXPECT_EQ(Ask(u"SELECT count(*) FROM APPTOOLFORMAT"), u"0");
  DropTable("APPTOOLFORMAT");
  EXPECT_EQ(Delete(kPersSystem, u"TILL"), kSqlParseError);
  boxes_.Take();
  // Drops the messages of the failures above, so that the last check sees those of Load alone.
  siblings::DbTest().shown.clear();
  EXPECT_EQ(Load(), Texts());
  EXPECT_TRUE(siblings::DbTest().shown.empty()) << "a program starts quietly without these tables";
}

}  // namespace
