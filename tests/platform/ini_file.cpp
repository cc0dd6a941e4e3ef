/*
 * Tests reading and writing of INI files through GetPrivateProfileStringW and
 * WritePrivateProfileStringW, in a temporary folder that serves as drive D. The tests put raw
 * bytes into a file, go through Get and Set, and compare either the value or the whole file, since
 * a write may change nothing but its own line. Failed writes must leave the old file in place, and
 * the last test runs several writing processes against a reader.
 */
#include "platform/ini_file.h"

#include <sys/wait.h>
#include <unistd.h>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/files.h"
#include "platform/sharing.h"
#include "tests/platform/drive.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

// The dot keeps the pairs apart: writer 1 with key 11 gives "K1.11", writer 11 with key 1 gives
// "K11.1".
std::u16string KeyName(int writer, int number) {
  return Utf16(std::string("K").append(std::to_string(writer)).append(".").append(std::to_string(number)));
}

class SettingsFiles : public DriveTest {
 protected:
  static std::string Get(const char16_t* section, const char16_t* key,
                         const char16_t* default_text = u"(none)", const char16_t* file = u"D:\\QRVL.INI") {
    char16_t buffer[256];
    const uint32_t length = GetPrivateProfileStringW(section, key, default_text, buffer, 256, file);
    // The length returned leaves out the terminator, so it must match the text up to the first
    // zero.
    EXPECT_EQ(std::u16string(buffer).size(), length);
    return Utf8(buffer);
  }
  static bool Set(const char16_t* key, const char16_t* value, const char16_t* section = u"WEXHOLM") {
    return WritePrivateProfileStringW(section, key, value, u"D:\\QRVL.INI");
  }
};

TEST_F(SettingsFiles, ValuesAreReadWithoutTheirBlanksAndOnePairOfQuotes) {
  // The file packs many rules into one section: its name is matched without case or blanks, the
  // first of two equal keys wins, and a key without "=" reads as empty. Lines before any section
  // don't count, and neither does a second section of the same name, so "stray" and "LATE" give
  // the default.
  Write("qrvl.ini",
        "stray=0\r\n; comment\r\n[Other]\r\nDIR=other\r\n"
        "[ wexholm ]\r\n"
        "DIR = \t C:\\APP \r\n"
        "dir=second\r\n"
        ";OFF=1\r\n  ; OFF=1\r\n"
        "EMPTY=\r\nBARE\r\nBLANK=  \r\n"
        "DOUBLE=\" a b \" \r\nSINGLE=' a '\r\nNESTED=\"'a b' \"\r\nONE=\"\r\nUNEQUAL=\"a'\r\n"
        "EQUALS=a=b;c\r\nLANGUE=2\n[WEXHOLM]\nLATE=1");
  const struct {
    const char16_t* key;
    const char* value;
  } rows[] = {
      {u"Dir", "C:\\APP"},  {u"EMPTY", ""},       {u"BARE", ""},         {u"BLANK", ""},
      {u"DOUBLE", " a b "}, {u"SINGLE", " a "},   {u"NESTED", "'a b' "}, {u"ONE", "\""},
      {u"UNEQUAL", "\"a'"}, {u"EQUALS", "a=b;c"}, {u"LANGUE", "2"},      {u"OFF", "(none)"},
      {u"stray", "(none)"}, {u"LATE", "(none)"},
  };
  for (const auto& row : rows) EXPECT_EQ(Get(u"WEXHOLM", row.key), row.value) << Utf8(row.key);
  // A default loses the blanks at its end but keeps those in front.
  EXPECT_EQ(Get(u"none", u"DIR", u" default  "), " default");
  EXPECT_EQ(Get(u"WEXHOLM", u"DIR", u"d", u"D:\\none.ini"), "d");
  EXPECT_EQ(Get(u"WEXHOLM", u"DIR", u"d", u"Z:\\none.ini"), "d");
}

TEST_F(SettingsFiles, ALongValueIsCutAndTerminated) {
  Write("QRVL.INI", "[WEXHOLM]\nDIR=12345\n");
  char16_t buffer[6] = u"xxxxx";
  // A buffer of 4 holds three characters and the terminator. The "x" after them must survive,
  // which shows that nothing is written beyond the given size.
  EXPECT_EQ(GetPrivateProfileStringW(u"WEXHOLM", u"DIR", u"", buffer, 4, u"QRVL.INI"), 3u);
  EXPECT_EQ(std::u16string(buffer, 5), std::u16string(u"123\0x", 5));
  EXPECT_EQ(GetPrivateProfileStringW(u"WEXHOLM", u"NONE", u"default", buffer, 4, u"QRVL.INI"), 3u);
  EXPECT_EQ(std::u16string(buffer), u"def");
}

TEST_F(SettingsFiles, AChangedLineLeavesAllOthersAsTheyAre) {
  // Lines that could be mistaken for the target surround it: a commented DIR above and a DIR in
  // the next section.
  const std::string before =
      "; head\r\n\r\n[WEXHOLM]\r\n;DIR=0\r\nDir = old ; text\r\n\r\n  ; end\r\n\r\n\r\n[Next]\r\nDIR=x\r\n; "
      "tail";
  Write("QRVL.INI", before);
  fs::permissions(folder_ / "QRVL.INI", fs::perms::owner_read | fs::perms::owner_write);
  // The value ends at its first line break, so it can't add a line of its own. The "; text" after
  // the old value belongs to that value and goes with it.
  EXPECT_TRUE(Set(u"DIR", u"new\r\nINJECTED=1"));
  std::string expected = before;
  expected.replace(expected.find("old ; text"), 10, "new");
  EXPECT_EQ(Read("QRVL.INI"), expected);

  EXPECT_TRUE(Set(u"LANGUE", u"2"));
  // A new key goes after the last line of the section that isn't blank, here the 7 characters of "
  // ; end", so the blank lines before the next section stay where they are.
  expected.insert(expected.find("  ; end") + 7, "\r\nLANGUE=2");
  EXPECT_EQ(Read("QRVL.INI"), expected);

  EXPECT_TRUE(Set(u"KEY", u"v", u"New"));
  // The file doesn't end in a line break, so one is added before the new section.
  EXPECT_EQ(Read("QRVL.INI"), expected + "\r\n[New]\r\nKEY=v\r\n");
  EXPECT_EQ(fs::status(folder_ / "QRVL.INI").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1) << "nothing is left behind";
}

TEST_F(SettingsFiles, AMissingFileIsMadeButNotItsFolder) {
  // Clears the error first, so that a code set while looking for the missing file would show.
  SetLastError(0);
  EXPECT_TRUE(Set(u"DIR", u"x"));
  EXPECT_EQ(GetLastError(), 0u);
  EXPECT_EQ(Read("QRVL.INI"), "[WEXHOLM]\r\nDIR=x\r\n");
  EXPECT_FALSE(WritePrivateProfileStringW(u"S", u"K", u"v", u"D:\\none\\QRVL.INI"));
  // A line break in a key or section name makes the write fail, whereas a value is merely cut
  // there.
  EXPECT_FALSE(Set(u"A\nB", u"x"));
  EXPECT_FALSE(Set(u"A", u"x", u"S]\n[T"));
}

TEST_F(SettingsFiles, AFileThatCannotBeWrittenStays) {
  Write("QRVL.INI", "[WEXHOLM]\nDIR=old\n");
  ASSERT_TRUE(SetFileAttributesW(u"QRVL.INI", FILE_ATTRIBUTE_READONLY));
  EXPECT_FALSE(Set(u"DIR", u"new"));
  ASSERT_TRUE(SetFileAttributesW(u"QRVL.INI", FILE_ATTRIBUTE_NORMAL));
  // Makes each step of a write fail in turn. The old text must survive every one of them, and the
  // caller must see the step's own error.
  for (const Operation operation :
       {Operation::kOpen, Operation::kWrite, Operation::kClose, Operation::kRename}) {
    PlanFailure({.operation = operation, .error = kErrorDiskFull});
    EXPECT_FALSE(Set(u"DIR", u"new"));
    EXPECT_EQ(GetLastError(), kErrorDiskFull);
    ClearFailurePlan();
  }
  EXPECT_EQ(Read("QRVL.INI"), "[WEXHOLM]\nDIR=old\n");
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1) << "nothing is left behind";
}

TEST_F(SettingsFiles, TheEncodingIsFoundAndKept) {
  // The rows are 8-bit text, UTF-8 without and with a byte order mark, and UTF-16. In the first,
  // \xE9 before a line end isn't valid UTF-8, so the euro sign is written as \x80. The last row
  // has no final line break: a line end and "L=" with the sign add four units, 16 bytes becoming
  // 24.
  const struct {
    std::string before, after;
  } rows[] = {
      {"[S]\nK=\xE9\nL=1\n", "[S]\nK=\xE9\nL=\x80\n"},
      {"[S]\nK=\xC3\xA9\nL=1\n", "[S]\nK=\xC3\xA9\nL=\xE2\x82\xAC\n"},
      {"\xEF\xBB\xBF[S]\nK=\xC3\xA9\nL=1\n", "\xEF\xBB\xBF[S]\nK=\xC3\xA9\nL=\xE2\x82\xAC\n"},
      {std::string("\xFF\xFE[\0S\0]\0\n\0K\0=\0\xE9\0", 16),
       std::string("\xFF\xFE[\0S\0]\0\n\0K\0=\0\xE9\0\n\0L\0=\0\xAC\x20", 24)},
  };
  for (const auto& row : rows) {
    Write("QRVL.INI", row.before);
    EXPECT_EQ(Get(u"S", u"K"), "\u00E9");
    EXPECT_TRUE(Set(u"L", u"\u20AC", u"S"));
    EXPECT_EQ(Read("QRVL.INI"), row.after);
    EXPECT_EQ(Get(u"S", u"L"), "\u20AC");
  }
  Write("QRVL.INI", "[S]\nK=\xE9\nL=1\n");
  // This letter doesn't exist in the 8-bit encoding, so the whole file moves to UTF-8, and the
  // \xE9 of the other line becomes \xC3\xA9.
  EXPECT_TRUE(Set(u"L", u"\u0416", u"S"));
  EXPECT_EQ(Read("QRVL.INI"), "[S]\nK=\xC3\xA9\nL=\xD0\x96\n") << "no form in the old encoding";
  // The first value is the only one that isn't UTF-8, so the file counts as 8-bit text. When it is replaced,
  // the other value must not turn into another text.
  Write("QRVL.INI", "[S]\nK=\xE9\nL=\xC3\xA9\n");
  EXPECT_TRUE(Set(u"K", u"e", u"S"));
  // Without the \xE9, the bytes C3 A9 would pass for UTF-8 and read as one letter instead of two.
  EXPECT_EQ(Get(u"S", u"L"), "\u00C3\u00A9");
}

TEST_F(SettingsFiles, AChangeByAnotherProgramIsSeenAtTheNextRead) {
  // The values 100 to 399 all have three digits, so the file's size never gives a change away, and
  // the writes follow each other quickly.
  for (int i = 0; i < 300; ++i) {
    const std::string value = std::to_string(100 + i);
    Write("QRVL.INI", "[WEXHOLM]\nN=" + value + "\n");
    ASSERT_EQ(Get(u"WEXHOLM", u"N"), value);
  }
  usleep(150'000);  // only a file that has come to rest is kept
  EXPECT_EQ(Get(u"WEXHOLM", u"N"), "399");
  // With every read failing, the right value can only come from what was kept in memory.
  PlanFailure({.operation = Operation::kRead});
  EXPECT_EQ(Get(u"WEXHOLM", u"N"), "399") << "not read again";
  ClearFailurePlan();
  Write("QRVL.INI", "[WEXHOLM]\nN=400\n");
  EXPECT_EQ(Get(u"WEXHOLM", u"N"), "400");
  fs::remove(folder_ / "QRVL.INI");
  EXPECT_EQ(Get(u"WEXHOLM", u"N"), "(none)");
}

TEST_F(SettingsFiles, WritersLoseNothingAndReadersSeeWholeFiles) {
  constexpr int kWriters = 4, kKeys = 15;
  Write("QRVL.INI", "[WEXHOLM]\r\nFIRST=1\r\n[END]\r\nLAST=1\r\n");
  std::vector<pid_t> writers;
  for (int writer = 0; writer < kWriters; ++writer) {
    writers.push_back(fork());
    // The parent goes on to start the next writer; only the child, where fork returned 0, gets
    // further.
    if (writers.back() != 0) continue;
    bool written = true;
    for (int key = 0; key < kKeys; ++key) written &= Set(KeyName(writer, key).c_str(), u"x");
    // _exit skips the exit handlers and destructors that the child shares with the parent, among
    // them those of the fixture.
    _exit(written ? 0 : 1);
  }
  size_t ended = 0;
  while (ended < writers.size()) {
    // FIRST stands at the start and LAST in the final section, so a reader that met a half-written
    // file would miss at least one of them.
    EXPECT_EQ(Get(u"WEXHOLM", u"FIRST") + Get(u"END", u"LAST"), "11");
    int status = 0;
    // WNOHANG returns at once while the writers are busy, so the loop keeps reading until all of
    // them have ended.
    if (waitpid(-1, &status, WNOHANG) <= 0) continue;
    ++ended;
    EXPECT_EQ(status, 0);
  }
  // Each write replaces the file as a whole, so two writers working from the same old text would
  // lose one of the 60 keys.
  for (int writer = 0; writer < kWriters; ++writer)
    for (int key = 0; key < kKeys; ++key) EXPECT_EQ(Get(u"WEXHOLM", KeyName(writer, key).c_str()), "x");
}

}  // namespace
}  // namespace platform
