/*
 * Checks the tool formats of the user and workstation levels, which are saved as files below the
 * folders a, b and c instead of in the database. Save and Load both empty the memory first, so
 * whatever Load returns has come from the files. The tests then look at the files directly,
 * through Files and CopyIn, or change their dates and contents between a save and a load. Paths on
 * drive D: in the code under test lead to folder_ on the host.
 */
#include "platform/failure_plan.h"
#include "tests/support/stored_items.h"

namespace {

namespace fs = std::filesystem;
using platform::Operation;

class LocalSettings : public WithStoredItems {
 protected:
  static ResultCode Save(uint32_t level, std::string_view data) {
    // Without this an item of an earlier Save would still be in memory and could be saved along
    // with the new one.
    Forget();
    PersAddToolFormatF(0, 7, "GRID", 4, level, u"ANN", nullptr, 0, data.data(), data.size());
    return PersSaveToolFormatToVltF(u"SHOP", u"", u"TILL", 2, 0, level, nullptr);
  }
  static Texts Load(uint32_t level) {
    Forget();
    EXPECT_EQ(PersLoadToolFormatFromVltF(u"SHOP", u"TILL", 2, 0, level, nullptr), kSuccess);
    return AllData();
  }
  // Returns the names of all files but the database.
  Texts Files() {
    Texts names;
    for (const auto& entry : fs::recursive_directory_iterator(folder_)) {
      const std::string name = entry.path().lexically_relative(folder_);
      // The prefix also leaves out companion files that a database may put beside itself under a
      // longer name.
      if (entry.is_regular_file() && !name.starts_with("test.db")) names.push_back(name);
    }
    // A directory iterator promises no order, so the names are sorted to be comparable with a
    // fixed list.
    std::ranges::sort(names);
    return names;
  }
  fs::path CopyIn(const char* folder) { return folder_ / folder / "ZQWIN64/SHOP/TILL_ANN.SFM"; }
};

TEST_F(LocalSettings, EachLevelHasItsFilesFromSavingToDeleting) {
  ASSERT_EQ(Save(kPersWorkstation, "desk"), kSuccess);
  EXPECT_FALSE(PersLocalUsrCfgFileExistsB(u"SHOP", u"TILL"));
  ASSERT_EQ(Save(kPersUser, "ann"), kSuccess);
  PersWriteLocalCfgFileV(u"SHOP", u"TILL");  // there is no item of the level that this call writes
  // The user level is written to all three folders, the workstation level only to the first and
  // with the station added to the name.
  EXPECT_EQ(Files(), (Texts{"a/ZQWIN64/SHOP/TILL_ANN.SFM", "a/ZQWIN64/SHOP/TILL_ANN_DESK.SFM",
                            "b/ZQWIN64/SHOP/TILL_ANN.SFM", "c/ZQWIN64/SHOP/TILL_ANN.SFM"}));
  EXPECT_EQ(Load(kPersUser), Texts{"ann"});
  EXPECT_EQ(Load(kPersAllLevels), (Texts{"ann", "desk"}));
  // The second round finds no files any more and must still succeed. The workstation's file is not
  // touched, as the next check shows.
  for (int twice = 0; twice < 2; ++twice)
    EXPECT_EQ(PersDelToolFormatFromVltF(u"SHOP", u"TILL", 2, 0, kPersUser, nullptr), kSuccess);
  EXPECT_TRUE(PersLocalCfgFileExistsB(u"SHOP", u"TILL"));
  PersDelLocalCfgFileV(u"SHOP", u"TILL");
  EXPECT_EQ(Files(), Texts());

  CurrentSettings().micro_repository_paths[0] = 0;
  EXPECT_EQ(Save(kPersUser, "nowhere"), kBadParameter);
}

TEST_F(LocalSettings, AFileHasTheDateOfItsHeader) {
  Save(kPersUser, "old");
  // Sets one copy back by an hour, so that the equal dates below can only come from the second
  // save.
  fs::last_write_time(CopyIn("c"), fs::last_write_time(CopyIn("c")) - std::chrono::hours(1));
  Save(kPersUser, "new");
  EXPECT_EQ(fs::last_write_time(CopyIn("a")), fs::last_write_time(CopyIn("c")));
  _BufFileS* file = FileOpenFileExH(u"D:\\c\\ZQWIN64\\SHOP\\TILL_ANN.SFM", kFileRead, nullptr);
  _DatePacketS of_file, of_header;
  FileGetFileDateF(file, &of_file);
  // The header keeps its date uncompressed at offset 24, in the same layout that FileGetFileDateF
  // fills in.
  FileSetPosF(file, 24);
  FileReadNUncompressedByteF(file, &of_header, sizeof of_header);
  FileCloseFileF(file);
  EXPECT_EQ(memcmp(&of_file, &of_header, sizeof of_file), 0);
}

TEST_F(LocalSettings, AFailedSaveLeavesTheOldFiles) {
  ASSERT_EQ(Save(kPersUser, "first"), kSuccess);
  const Texts files = Files();
  const platform::PlannedFailure failures[] = {
      {.operation = Operation::kFolder, .name_part = u"D:\\", .error = platform::kErrorDiskFull},
      {.operation = Operation::kWrite, .name_part = u".SFM", .pass = 2, .error = platform::kErrorDiskFull},
      {.operation = Operation::kRename, .name_part = u".SFM"},
  };
  // Each round breaks another step of the save. Afterwards the list of names must be the same, so
  // no temporary file stays behind, and the old contents must still load.
  for (const auto& failure : failures) {
    platform::PlanFailure(failure);
    EXPECT_NE(Save(kPersUser, "second"), kSuccess);
    // The plan has to be lifted before Load, which works on the same files.
    platform::ClearFailurePlan();
    EXPECT_FALSE(boxes_.Take().empty());
    EXPECT_EQ(Files(), files);
    EXPECT_EQ(Load(kPersUser), Texts{"first"});
  }
}

TEST_F(LocalSettings, TheFirstOfTheNewestCopiesIsReadAndHandedDown) {
  Save(kPersUser, "middle");
  // Puts the "middle" copy aside, because the next save overwrites b. Renaming it back leaves
  // "outer" in a and c and "middle" in b.
  fs::copy_file(CopyIn("b"), folder_ / "kept");
  Save(kPersUser, "outer");
  fs::rename(folder_ / "kept", CopyIn("b"));
  const auto later = fs::last_write_time(CopyIn("a")) + std::chrono::hours(1);
  fs::last_write_time(CopyIn("b"), later);
  fs::last_write_time(CopyIn("c"), later);
  // The copies in b and c share the newest date, and b comes first. Loading also brings a up to
  // date, so the second Load finds "middle" there with the same date.
  EXPECT_EQ(Load(kPersUser), Texts{"middle"});
  EXPECT_EQ(fs::last_write_time(CopyIn("a")), later);
  EXPECT_EQ(Load(kPersUser), Texts{"middle"});

  // The copy in c is now the newest but two bytes short, so it must be passed over in favour of an
  // older, complete one.
  fs::resize_file(CopyIn("c"), fs::file_size(CopyIn("c")) - 2);
  fs::last_write_time(CopyIn("c"), later + std::chrono::hours(1));
  EXPECT_EQ(Load(kPersUser), Texts{"middle"}) << "the copying of a newer one was interrupted";
}

TEST_F(LocalSettings, SystemsThatDifferInTheLastCharacterHaveTheirOwn) {
  // Both names have 16 characters and share the first 15, which are the name used for the shared
  // settings below.
  const char16_t *first = u"SIXTEEN_LETTERS1", *second = u"SIXTEEN_LETTERS2";
  const auto save = [](const char16_t* system, std::string_view data) {
    Forget();
    PersAddToolFormatF(0, 7, "GRID", 4, kPersUser, u"ANN", nullptr, 0, data.data(), data.size());
    EXPECT_EQ(PersSaveToolFormatToVltF(system, u"", u"TILL", 2, 0, kPersUser, nullptr), kSuccess);
  };
  const auto load = [](const char16_t* system) {
    Forget();
    PersReadLocalUsrCfgFileV(system, u"TILL");
    return AllData();
  };
  save(u"SIXTEEN_LETTERS", "shared");  // earlier releases saved the settings of both systems there
  EXPECT_EQ(load(first), Texts{"shared"});
  save(first, "one");
  // Saving for the first system leaves the shared settings in place for the second, which has none
  // of its own yet.
  EXPECT_EQ(load(second), Texts{"shared"});
  save(second, "two");
  EXPECT_EQ(load(first), Texts{"one"});
  EXPECT_EQ(load(second), Texts{"two"});
  PersDelLocalUsrCfgFilesV(first, u"TILL");
  // After deleting, the first system must not fall back to "shared" again.
  EXPECT_EQ(load(first), Texts());
  EXPECT_EQ(load(second), Texts{"two"});
}

TEST_F(LocalSettings, NoUserCodeLeadsOutOfTheFolder) {
  platform::CopyCut(CurrentSettings().station, u"..");
  // Characters that a file name cannot hold each become an underscore. Dots are replaced only if
  // the name has nothing else: "..." becomes "___", while the dots in "\..\..\X" stay.
  const std::pair<const char16_t*, std::string> cases[] = {{u"\\..\\..\\X", "_.._.._X"},
                                                           {u"a/b:*?\"<>|\t", "a_b________"},
                                                           {u"...", "___"},
                                                           {u"J.O'É %", "J.O'É %"}};
  for (const auto& [user, piece] : cases) {
    LogIn(user);
    EXPECT_EQ(Save(kPersWorkstation, piece), kSuccess);
    // The name follows the login, not the "ANN" that Save passes. The three underscores are the
    // separator and the station "..", replaced dot by dot.
    EXPECT_EQ(Files(), Texts{"a/ZQWIN64/SHOP/TILL_" + piece + "___.SFM"});
    EXPECT_EQ(Load(kPersWorkstation), Texts{piece});
    // Clears the way for the next case, since Files must find exactly one name.
    PersDelLocalCfgFileV(u"SHOP", u"TILL");
  }
}

}  // namespace
