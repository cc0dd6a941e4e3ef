/*
 * Checks how drive paths are completed, split and turned into host paths, and how host paths are
 * turned back. The fixture's folder serves as drive D, so a test creates files through the host
 * and looks them up by drive path. Drives, shares, current folders and the temporary folder are
 * state of the process that later calls build on, which is why the order of the calls within a
 * test matters. Several tests reset that state or change environment variables to see how it is
 * set up.
 */
#include "platform/paths.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/code_page.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

class Paths : public DriveTest {
 protected:
  void Make(const std::string& name) { Write(name, ""); }
  // Returns the host path below the folder, or the error number.
  std::string Find(std::u16string_view path, PathUse use = PathUse::kExisting) {
    const HostPath host = ToHostPath(path, use);
    // A found path is cut to the part below the folder and so begins with a slash, as in
    // "/Data/file". It can't be mistaken for an error, which is a bare number such as "2".
    return host ? host.path.substr(folder_.string().size()) : std::to_string(host.error);
  }
};

TEST_F(Paths, AFullPathIsWrittenInDriveForm) {
  fs::create_directories(folder_ / "app/bin");
  SetDrive(u'E', "/tmp");
  SetShare(u"\\\\server\\data", "/tmp");
  ASSERT_TRUE(SetCurrentDirectoryW(u"D:\\app\\bin"));
  // A path without a drive starts from the current folder, and "D:x" from the current folder of
  // that drive, which for E is still its root. Steps of ".." stop at the root of a drive or share.
  // A closing slash is kept, and a share gets the spelling it was set with. An unknown drive or
  // share and an empty path give an empty text.
  const struct {
    const char16_t *path, *full;
  } rows[] = {
      {u"x.ini", u"D:\\app\\bin\\x.ini"},
      {u".\\x.ini", u"D:\\app\\bin\\x.ini"},
      {u"..\\x.ini", u"D:\\app\\x.ini"},
      {u"..\\..\\..\\..\\x", u"D:\\x"},
      {u"\\x", u"D:\\x"},
      {u"d:x//y/./z", u"D:\\app\\bin\\x\\y\\z"},
      {u"D:", u"D:\\app\\bin"},
      {u"E:x", u"E:\\x"},
      {u"E:/a/b/", u"E:\\a\\b\\"},
      {u"E:\\a\\..", u"E:\\"},
      {u"\\\\server\\data\\a\\..\\..\\b", u"\\\\server\\data\\b"},
      {u"//SERVER/data/b", u"\\\\server\\data\\b"},
      {u"Z:\\x", u""},
      {u"\\\\server\\other\\x", u""},
      {u"", u""},
  };
  for (const auto& row : rows) EXPECT_EQ(Utf8(FullPath(row.path)), Utf8(row.full)) << Utf8(row.path);
}

TEST_F(Paths, AResultLongerThanItsRoomWritesNothing) {
  // "D:\12345" has 8 characters and needs a ninth place for the null, so it is refused and the
  // buffer keeps its text. "D:\1234" has 7 and just fits; the result doesn't count the null.
  char16_t buffer[8] = u"before";
  EXPECT_EQ(GetFullPathNameW(u"D:\\12345", 8, buffer), 0u);
  EXPECT_EQ(GetLastError(), kErrorInsufficientBuffer);
  EXPECT_EQ(std::u16string(buffer), u"before");
  EXPECT_EQ(GetFullPathNameW(u"D:\\1234", 8, buffer), 7u);
  EXPECT_EQ(std::u16string(buffer), u"D:\\1234");
}

TEST_F(Paths, NamesAreFoundWithoutRegardToCase) {
  Make("Bin/ZQWIN64/QRVL.INI");
  // Two names that differ only in case can stand side by side on the host, so the search needs a
  // fixed order among them.
  Make("two/Name");
  Make("two/NAME");
  Make("two/\u00C9t\u00E9");
  EXPECT_EQ(Find(u"D:\\BIN\\zqwin64\\qrvl.ini"), "/Bin/ZQWIN64/QRVL.INI");
  EXPECT_EQ(Find(u"two\\Name"), "/two/Name") << "the exact name comes first";
  EXPECT_EQ(Find(u"TWO\\Name"), "/two/Name") << "also in a folder that is written in another case";
  // Neither name matches exactly. After the common N, the capital A (0x41) sorts before the small
  // a (0x61), so NAME is chosen.
  EXPECT_EQ(Find(u"two\\name"), "/two/NAME") << "else the first by its characters";
  EXPECT_EQ(Find(u"two\\\u00E9T\u00C9"), "/two/\u00C9t\u00E9");
}

TEST_F(Paths, MissingNamesAndMissingFoldersAreToldApart) {
  Make("Data/file");
  // Error 2 means that the folder exists but the file doesn't. Error 3 means that the way to it is
  // already broken, which includes a file used as a folder, a link that leads nowhere, and an
  // unknown drive or share. Error 206 stands for a name that is too long.
  EXPECT_EQ(Find(u"data\\none"), "2");
  EXPECT_EQ(Find(u"none\\file"), "3");
  EXPECT_EQ(Find(u"data\\file\\below"), "3");
  fs::create_directory_symlink("gone", folder_ / "link");
  EXPECT_EQ(Find(u"link\\new", PathUse::kNew), "3");
  EXPECT_EQ(Find(u"Z:\\file"), "3");
  EXPECT_EQ(Find(u"\\\\server\\share\\file"), "3");
  EXPECT_EQ(Find(std::u16string(300, u'x')), "206");
}

TEST_F(Paths, ANewFileTakesItsNameAsWrittenUnlessItExists) {
  Make("Data/Old.txt");
  // Only the last name is taken as written; the folders before it are still matched without regard
  // to case. With kNew an existing file is found under its own spelling, whereas kAsWritten
  // ignores it.
  EXPECT_EQ(Find(u"data\\New.TXT", PathUse::kNew), "/Data/New.TXT");
  EXPECT_EQ(Find(u"data\\OLD.TXT", PathUse::kNew), "/Data/Old.txt");
  EXPECT_EQ(Find(u"data\\OLD.TXT", PathUse::kAsWritten), "/Data/OLD.TXT");
  EXPECT_EQ(Find(u"none\\x", PathUse::kNew), "3");
  // Error 123 refuses names that can't be given to a file: with a colon, a control character, half
  // of a surrogate pair or a null character.
  EXPECT_EQ(Find(u"data\\a:b", PathUse::kNew), "123");
  EXPECT_EQ(Find(u"data\\a\tb", PathUse::kNew), "123");
  EXPECT_EQ(Find(u"data\\a\xD800", PathUse::kNew), "123");
  // The length is given explicitly, since a view made from the literal alone would end at the null
  // and contain only "data\a".
  EXPECT_EQ(Find(std::u16string_view(u"data\\a\0b", 8), PathUse::kNew), "123");
}

TEST_F(Paths, AFileMadeOrRemovedByAnotherProgramIsSeenAtOnce) {
  EXPECT_EQ(Find(u"file"), "2");
  Make("FILE");
  // The same path was missing a moment ago, so an answer remembered from the first search would be
  // wrong here, and again after the file is removed.
  EXPECT_EQ(Find(u"file"), "/FILE");
  fs::remove(folder_ / "FILE");
  EXPECT_EQ(Find(u"file"), "2");
}

TEST_F(Paths, HostNamesComeBackUnchanged) {
  // The last three names aren't valid UTF-8: a lone byte, a character cut short and an encoded
  // surrogate. The host allows such names, so they must survive the way to a drive path and back.
  for (const std::string name :
       {"plain", "\u00E9\u20AC", "\U0001F600", "caf\xE9", "\xF0\x9F", "\xED\xA0\x80"}) {
    Make(name);
    const std::u16string path = ToDrivePath((folder_ / name).string());
    EXPECT_EQ(Find(path), "/" + name);
  }
  // A byte that fits no character becomes 0xDC00 plus its value, here 0xDC00 + 0xE9 = 0xDCE9.
  // Valid UTF-8 never yields a lone surrogate, so the way back is unambiguous.
  EXPECT_EQ(ToDrivePath((folder_ / "caf\xE9").string()), u"D:\\caf\xDCE9");
}

TEST_F(Paths, TheDriveWithTheLongestFolderHoldsAFile) {
  // The root holds every absolute host path, so C always matches and is used only where no longer
  // folder does.
  SetDrive(u'C', "/");
  fs::create_directories(folder_ / "deep");
  SetDrive(u'E', (folder_ / "deep").string());
  EXPECT_EQ(ToDrivePath("/usr/lib"), u"C:\\usr\\lib");
  EXPECT_EQ(ToDrivePath((folder_ / "deep/x").string()), u"E:\\x");
  // The name begins with the letters of E's folder but isn't below it. The comparison has to end
  // at a whole folder name, which leaves the file to D.
  EXPECT_EQ(ToDrivePath((folder_ / "deeper").string()), u"D:\\deeper");
  EXPECT_EQ(ToDrivePath("/"), u"C:\\");
  // An empty folder takes the drive away, after which no drive holds the path.
  SetDrive(u'C', "");
  EXPECT_EQ(ToDrivePath("/usr/lib"), u"");
}

TEST_F(Paths, SplittingGivesPiecesThatJoinToThePath) {
  // The drive keeps its colon, the folder its slashes and the extension its dot, so the pieces can
  // be joined without adding anything. Only the last dot of the last name counts: "c.d.e" gives
  // "c.d" and ".e", and the dot in the folder "a.b" is left alone.
  const struct {
    const char16_t *path, *drive, *folder, *name, *extension;
  } rows[] = {
      {u"C:\\a.b\\c.d.e", u"C:", u"\\a.b\\", u"c.d", u".e"},
      {u"C:\\a\\b\\", u"C:", u"\\a\\b\\", u"", u""},
      {u"a/b", u"", u"a/", u"b", u""},
      {u"\\\\server\\share\\x.y", u"", u"\\\\server\\share\\", u"x", u".y"},
      {u"C:x", u"C:", u"", u"x", u""},
      {u"", u"", u"", u"", u""},
  };
  for (const auto& row : rows) {
    PathPieces pieces;
    EXPECT_TRUE(_wsplitpath(row.path, pieces));
    EXPECT_EQ(std::u16string(pieces.drive), row.drive);
    EXPECT_EQ(std::u16string(pieces.folder), row.folder);
    EXPECT_EQ(std::u16string(pieces.name), row.name);
    EXPECT_EQ(std::u16string(pieces.extension), row.extension);
  }
  PathPieces pieces;
  // A name of 256 characters has no room in its piece. The call fails and leaves the drive empty,
  // although the drive alone would have fitted.
  EXPECT_FALSE(_wsplitpath((u"C:\\" + std::u16string(256, u'x')).c_str(), pieces));
  EXPECT_EQ(pieces.drive[0], 0);
}

TEST_F(Paths, EachDriveKeepsItsCurrentFolder) {
  fs::create_directories(folder_ / "one");
  fs::create_directories(folder_ / "two");
  Make("file");
  SetDrive(u'E', (folder_ / "two").string());
  const auto current = [] {
    char16_t buffer[260];
    return std::u16string(buffer, GetCurrentDirectoryW(260, buffer));
  };
  EXPECT_TRUE(SetCurrentDirectoryW(u"one"));
  EXPECT_EQ(current(), u"D:\\one");
  // Drives are numbered from 1 for A, so 5 is E and 4 is D. E starts in its root, and D comes back
  // with the folder it was left in.
  EXPECT_EQ(_wchdrive(5), 0);
  EXPECT_EQ(current(), u"E:\\");
  EXPECT_EQ(_wchdrive(4), 0);
  EXPECT_EQ(current(), u"D:\\one");
  EXPECT_EQ(_wchdrive(26), -1);
  // This gives 100 - 65 + 1 = 36, which is beyond the 26 letters.
  EXPECT_EQ(_wchdrive('d' - 'A' + 1), -1);
  // Neither a missing folder nor a file can become the current folder, and a refused change leaves
  // the old one in place.
  EXPECT_FALSE(SetCurrentDirectoryW(u"D:\\none"));
  EXPECT_FALSE(SetCurrentDirectoryW(u"D:\\file"));
  EXPECT_EQ(current(), u"D:\\one");
}

TEST_F(Paths, TheProcessStartsInTheHostsCurrentFolder) {
  // Drops the drive of the fixture, so that the state a process starts with can be seen.
  ResetAll();
  char16_t buffer[260];
  ASSERT_GT(GetCurrentDirectoryW(260, buffer), 0u);
  EXPECT_EQ(ToHostPath(buffer, PathUse::kExisting).path, fs::current_path().string());
}

TEST_F(Paths, DrivesComeFromTheEnvironment) {
  // The variable has to be set before the reset, which reads it: the drives still work after it is
  // unset. Small letters and a closing slash are accepted, and a drive that isn't listed, such as
  // C, doesn't exist.
  setenv("ZQ_DRIVES", ("f=" + folder_.string() + ";G=/tmp/").c_str(), 1);
  ResetAll();
  unsetenv("ZQ_DRIVES");
  EXPECT_EQ(ToHostPath(u"F:\\x", PathUse::kNew).path, (folder_ / "x").string());
  EXPECT_EQ(ToHostPath(u"G:\\x", PathUse::kNew).path, "/tmp/x");
  EXPECT_EQ(ToHostPath(u"C:\\x", PathUse::kNew).error, kErrorPathNotFound);
}

TEST_F(Paths, TheTemporaryFolderIsPrivateToTheUser) {
  const fs::path temporary = folder_ / "temporary";
  SetTemporaryFolder(temporary.string());
  char16_t buffer[260];
  // The folder doesn't exist before this call, which creates it with access for its owner alone.
  ASSERT_GT(GetTempPathW(260, buffer), 0u);
  EXPECT_EQ(std::u16string(buffer), u"D:\\temporary\\");
  EXPECT_EQ(fs::status(temporary).permissions(), fs::perms::owner_all);
  EXPECT_TRUE(IsBelowTemporaryFolder((temporary / "x").string()));
  EXPECT_FALSE(IsBelowTemporaryFolder(temporary.string() + "x"));

  // A link in the place of the temporary folder is not trusted, since anybody could have made it.
  fs::remove(temporary);
  fs::create_directory_symlink(folder_, temporary);
  EXPECT_EQ(GetTempPathW(260, buffer), 0u);
  fs::remove(temporary);
  fs::create_directory(temporary);
  // Only a privileged user can give a folder away, so this step is left out for others. A folder
  // that belongs to somebody else is refused.
  if (chown(temporary.c_str(), 12345, 12345) == 0) {
    EXPECT_EQ(GetTempPathW(260, buffer), 0u);
  }
}

TEST_F(Paths, ATemporaryNameIsNewAndLiesInTheFolderThatTmpNames) {
  fs::create_directories(folder_ / "tmp");
  // TMP holds a host path and goes before the folder passed to the call.
  setenv("TMP", (folder_ / "tmp").c_str(), 1);
  const std::u16string first = _wtempnam(u".\\", u"VSO");
  EXPECT_TRUE(first.starts_with(u"D:\\tmp\\VSO")) << Utf8(first);
  EXPECT_EQ(Find(first), "2");
  // No file was made under the first name, yet the second call must not give it again.
  EXPECT_NE(first, _wtempnam(u".\\", u"VSO"));

  SetTemporaryFolder((folder_ / "own").string());
  // If TMP names no folder, the passed folder is used, here the root of D. Without TMP the
  // temporary folder is used, and the passed folder again if that one can't be made.
  setenv("TMP", "/no/such/folder", 1);
  EXPECT_TRUE(_wtempnam(u".\\", u"VSO").starts_with(u"D:\\VSO"));
  unsetenv("TMP");
  EXPECT_TRUE(_wtempnam(u".\\", u"VSO").starts_with(u"D:\\own\\VSO"));
  SetTemporaryFolder("/dev/null/none");
  EXPECT_TRUE(_wtempnam(u".\\", u"VSO").starts_with(u"D:\\VSO"));
}

}  // namespace
}  // namespace platform
