/*
 * Checks the calls that work on paths rather than handles: copying, moving and deleting,
 * attributes and times, the current folder and drive, and the decoding of whole text files. The
 * fixture keeps one data instance per test and compares the number of heap blocks at the end, so
 * each text a call returns has to pass through Take, which copies and frees it. Decode sends the
 * same bytes through a file and through memory and expects one result.
 */
#include <gtest/gtest.h>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/runtime_files.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/filemgr.h"
#include "zqkrnl/mem.h"

namespace {

using namespace std::string_literals;
using Text = std::u16string;

class FileManager : public platform::DriveTest {
 protected:
  void TearDown() override {
    EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks_);
    instance_.reset();
    DriveTest::TearDown();
  }

  // A null pointer becomes "(null)", which keeps it apart from an allocated empty text.
  static Text Take(char16_t* text) {
    if (!text) return u"(null)";
    Text copy = text;
    EXPECT_EQ(MemFreeF(text), kSuccess);
    return copy;
  }
  // Decodes the text from a file and from memory, which must give the same.
  Text Decode(const std::string& content, ResultCode expected = kSuccess) {
    Write("text", content);
    // Starts with a code that no test expects, so a call that leaves the status alone is noticed.
    ResultCode status = kUnknownError;
    Text text = Take(FileReadAllTextPsz(u"text", &status));
    EXPECT_EQ(status, expected);
    EXPECT_TRUE(Take(FileGetTextFromFileContentPsz(content.data(), static_cast<uint32_t>(content.size()), 0,
                                                   0)) == text);
    return text;
  }

  // Members are initialized in the order of declaration, so the instance must stand before
  // `blocks_`: the count is taken once it exists, and compared before it is reset.
  std::optional<DataInstance> instance_{std::in_place};
  uint32_t blocks_ = MemGetHeapInfoP()->blocks;
};

TEST_F(FileManager, CopiesMovesAndDeletesWithoutReplacingUnasked) {
  Write("a", "first");
  Write("b", "2nd");
  // With true as the last argument an existing target is refused; with false, as below, it is
  // replaced.
  EXPECT_EQ(FileCopyF(u"a", u"b", true), kBadParameter);
  EXPECT_EQ(FileRenameF(u"a", u"b"), kBadParameter);
  EXPECT_EQ(FileMoveF(u"a", u"b"), kBadParameter);
  EXPECT_EQ(Read("b"), "2nd");
  EXPECT_EQ(FileCopyF(u"a", u"b", false), kSuccess);
  // Only the last folder of a path is created, so a missing parent is an error.
  EXPECT_EQ(MkDirF(u"x\\y"), kBadParameter);
  EXPECT_EQ(MkDirF(u"x"), kSuccess);
  EXPECT_EQ(FileMoveF(u"b", u"x\\c"), kSuccess);
  EXPECT_EQ(FileRenameF(u"x\\c", u"x\\d"), kSuccess);
  EXPECT_EQ(Read("x/d"), "first");
  EXPECT_EQ(RmDirF(u"x"), kBadParameter);
  EXPECT_EQ(DelFileF(u"x\\d"), kSuccess);
  EXPECT_EQ(RmDirF(u"x"), kSuccess);
  EXPECT_FALSE(Exists("x"));
  for (auto call : {DelFileF, MkDirF, RmDirF, ChgDirF}) EXPECT_EQ(call(nullptr), kBadParameter);
}

TEST_F(FileManager, TellsAttributesSizesAndTimes) {
  Write("a", "12345");
  uint32_t value = 0;
  EXPECT_EQ(GetFileAttrF(u"none", &value), kBadParameter);
  EXPECT_EQ(value, ~0u);
  EXPECT_EQ(FileSizeF(u"a", &value), kSuccess);
  EXPECT_EQ(value, 5u);
  // 2^32 is one more than the result can hold, so the size is refused rather than cut to 0.
  std::filesystem::resize_file(folder_ / "a", uint64_t{1} << 32);
  EXPECT_EQ(FileSizeF(u"a", &value), kBadParameter);

  platform::SetTimeZone("+02:00");
  // The change lies 4 days and 3723 seconds after the start of 1970, which is January 5, 01:02:03
  // UTC and 03:02:03 in this zone. The access time lies before 1970 and cannot be told.
  platform::_wutime(u"a", {-99999, 0}, {4 * 86400 + 3723, 0});
  char16_t* text;
  EXPECT_EQ(FileDateTimeF(u"a", &text, kTimeOfChange), kSuccess);
  EXPECT_EQ(Take(text), u"1970/01/05 03:02:03");
  EXPECT_EQ(FileDateTimeF(u"a", &text, kTimeOfAccess), kBadParameter);
  // A time that cannot be told gives an empty text that must be freed, but an unknown kind of
  // time, as below, gives a null pointer.
  EXPECT_EQ(Take(text), u"");
  EXPECT_EQ(FileDateTimeF(u"a", &text, 4), kBadParameter);
  EXPECT_EQ(text, nullptr);

  EXPECT_EQ(SetFileAttrF(u"a", 3), kSuccess);
  EXPECT_EQ(GetFileAttrF(u"a", &value), kSuccess);
  EXPECT_EQ(value, 3u);
}

TEST_F(FileManager, ChangesFolderAndDrive) {
  Write("x/a", "");
  // These are arrays because ChgDriveF writes to its argument: "c:\DATA" is cut to "c". A letter
  // without its colon is refused.
  char16_t *text, path[] = u"c:\\DATA", no_drive[] = u"D", unknown[] = u"Q:";
  EXPECT_EQ(ChgDirF(u"x"), kSuccess);
  EXPECT_EQ(CurDirF(&text), kSuccess);
  EXPECT_EQ(Take(text), u"D:\\x");
  EXPECT_EQ(ChgDriveF(path), kSuccess);
  EXPECT_EQ(Text(path), u"c");
  EXPECT_EQ(ChgDriveF(no_drive), kBadParameter);
  EXPECT_EQ(ChgDriveF(unknown), kBadParameter);
  EXPECT_EQ(CurDriveF(&text), kSuccess);
  EXPECT_EQ(Take(text), u"C");

  platform::SetShare(u"\\\\server\\share", folder_.string());
  ASSERT_EQ(ChgDirF(u"\\\\server\\share\\x"), kSuccess);
  // A folder on a share has no drive letter. The call fails, but its empty text still has to be
  // freed.
  EXPECT_EQ(CurDriveF(&text), kBadParameter);
  EXPECT_EQ(Take(text), u"");
}

TEST_F(FileManager, TextsAreDecodedByTheirMark) {
  // Without a mark the bytes are UTF-8 if all of them are valid, and otherwise the code page
  // decodes the whole text: one stray E9 turns the sound "é" before it into "Ã©". Half a mark is
  // plain text. In UTF-16 an odd last byte is dropped.
  const std::pair<std::string, Text> rows[] = {
      {"", u""},
      {"A\xE9\x80", u"Aé€"},
      {"\xEF\xBB", u"ï»"},
      {"café €", u"café €"},
      {"café, caf\xE9", u"cafÃ©, café"},
      {"\xEF\xBB\xBF", u""},
      {"\xEF\xBB\xBFé😀", u"é😀"},
      {"\xFE\xFF\0A\x20\xAC"s, u"A€"},
      {"\xFF\xFE\xAC\x20", u"€"},
      {"\xFF\xFE\xAC\x20X", u"€"},
      {"\xFE\xFFX", u""},
  };
  for (const auto& [content, text] : rows) EXPECT_EQ(Decode(content), text);
  // Behind a UTF-8 mark there is no second choice: a broken, a cut and a surrogate sequence each
  // refuse the whole text.
  for (const char* bad : {"\xC3(", "ab\xE2\x82", "\xED\xA0\x80"})
    EXPECT_EQ(Decode("\xEF\xBB\xBF"s + bad, kBadParameter), u"(null)");
}

TEST_F(FileManager, LongTextsComeWholeWhereverTheirCharactersLie) {
  Text text;
  while (text.size() < 70000) text += u"😀é€";
  // One group is 4 + 2 + 3 = 9 bytes of UTF-8. Nine shifts by one byte therefore put each of its
  // bytes at any border that a reader working in pieces may have.
  for (int shift = 0; shift < 9; ++shift, text.insert(0, u"x")) {
    for (auto encoding : {platform::TextEncoding::kUtf8, platform::TextEncoding::kPlainUtf8,
                          platform::TextEncoding::kUtf16Big}) {
      std::string content(platform::MarkOf(encoding));
      platform::EncodeText(text, encoding, content);
      EXPECT_TRUE(Decode(content) == text) << shift;
    }
  }
  Decode("\xEF\xBB\xBF" + std::string(200000, '\x80'), kBadParameter);
  // The only invalid byte comes last, so the choice of the code page must still hold for the
  // 100000 characters before it.
  EXPECT_TRUE(Decode(std::string(100000, 'x') + "\xE9") == Text(100000, u'x') + u"é");
}

TEST_F(FileManager, ATextThatCannotBeReadHasAStatus) {
  auto status_of = [](const char16_t* path) {
    ResultCode status = kSuccess;
    EXPECT_EQ(FileReadAllTextPsz(path, &status), nullptr);
    return status;
  };
  EXPECT_EQ(status_of(u"none"), kNotFound);
  Write("text", std::string(100000, 'x'));
  // The first read passes and the second breaks off, which must give no text at all rather than a
  // part of it.
  platform::PlanFailure({.operation = platform::Operation::kRead, .pass = 1, .fail = 1, .short_count = 5});
  EXPECT_EQ(status_of(u"text"), kBadParameter);
  // The first size is 2^31 - 4. The second would be 0 in 32 bits and must not pass for an empty
  // file.
  for (uint64_t size : {uint64_t{2147483644}, uint64_t{1} << 32}) {
    std::filesystem::resize_file(folder_ / "text", size);
    EXPECT_EQ(status_of(u"text"), kOutOfMemory);
  }
}

}  // namespace
