/*
 * Drives the buffered file calls over one path, D:\file, in plain and compressed mode, and
 * compares the returned codes, the raw bytes on disk and the boxes shown. Put and Get write and
 * read through the buffer, while the fixture opens files and hands out the raw bytes of a
 * compressed one. Shown() takes the boxes away, so a check sees only those since the last one.
 * Boxes not taken and heap blocks not freed when an instance ends fail the test, so handles and
 * allocated texts must be released before.
 */
#include "environment/files/buffered_file.h"

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/environment/files/file_fixture.h"
#include "zqkrnl/zip.h"

namespace {

using namespace std::string_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char16_t kPath[] = u"D:\\file";

ResultCode Put(_BufFileS* file, const std::string& bytes) {
  return FileWriteNByteF(file, bytes.data(), bytes.size());
}
// Fills the result with '?' first, so bytes that a short read did not deliver stay visible.
std::string Get(_BufFileS* file, uint32_t size, ResultCode expected = kSuccess) {
  std::string bytes(size, '?');
  EXPECT_EQ(FileReadNByteF(file, bytes.data(), size), expected);
  return bytes;
}

class BufferedFile : public FileFormatTest {
 protected:
  static _BufFileS* Open(uint8_t mode) { return FileOpenFileExH(kPath, mode, nullptr); }
  std::string Compressed(const std::string& content) {
    _BufFileS* file = Open(kFileCreate | kFileCompressed);
    EXPECT_EQ(Put(file, content), kSuccess);
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
    return Read("file");
  }
};

TEST_F(BufferedFile, ReadsBackInAnotherInstanceWhateverThePieces) {
  // 98304 bytes are six blocks of 16384, so the pieces below fill a block exactly, cross its edge
  // by one byte, or bring all six in one call.
  const std::string content = Prose(50000) + Noise(40000) + Prose(8304, 2);
  const std::u16string text = u"Crème \U0001F600";
  for (uint8_t compression : {uint8_t{0}, uint8_t{kFileCompressed}}) {
    for (size_t piece : {1, 7, 16384, 16385, 98304}) {
      _BufFileS* file = Open(kFileCreate | compression);
      for (size_t at = 0; at < content.size(); at += piece)
        ASSERT_EQ(Put(file, content.substr(at, piece)), kSuccess);
      FileWriteStrV(file, text.c_str(), kCallersPlace);
      // Still 0 after 98322 bytes went through this handle, so the size is no count of what was
      // written.
      EXPECT_EQ(FileGetSizeUl(file), 0u);
      EXPECT_EQ(FileCloseFileF(file), kSuccess);
      GoOnInAnotherInstance();

      file = Open(kFileRead | compression);
      // The number is an upper bound, hence GE. The 18 bytes are the text: a two-byte length and 8
      // UTF-16 units, as the emoji takes two.
      EXPECT_GE(MostBytesLeft(file), content.size() + 18);
      std::string read;
      while (read.size() < content.size()) read += Get(file, std::min(piece, content.size() - read.size()));
      EXPECT_TRUE(read == content);
      EXPECT_GE(MostBytesLeft(file), 18u);
      EXPECT_EQ(Get(file, 20, kNotFound), "\x08\0"s + Utf16Bytes(text) + "??");
      EXPECT_EQ(MostBytesLeft(file), 0u);
      EXPECT_EQ(FileCloseFileF(file), kSuccess);
    }
  }
}

// A block starts with a little-endian word: its size, with the top bit set when the bytes are
// stored as they are. A full block of noise begins with 00 C0, which is 0x8000 + 16384, and the
// second block follows at 2 + 16384 = 16386.
TEST_F(BufferedFile, BlocksAreStoredOnlyWhenTheyMustBe) {
  const std::string noise = Noise(16384);
  EXPECT_TRUE(Compressed(noise) == "\x00\xC0"s + noise);
  // The last block is imploded even though that makes it longer.
  EXPECT_EQ(Compressed(noise + "e").substr(16386, 4), "\x05\x00\x01\x06"s);
  // A text that is exactly as long as its imploded form is stored as it is.
  EXPECT_EQ(Compressed("eeeeeee"), "\x07\x80"s + "eeeeeee");
  EXPECT_EQ(Compressed(kRun), "\x07\0"s + kImplodedRun);
  EXPECT_EQ(Compressed(""), "");
}

TEST_F(BufferedFile, ModesDecideOnSharingAndLife) {
  uint32_t error = 9;
  EXPECT_EQ(FileOpenFileExH(kPath, kFileUpdate | kFileCompressed, &error), nullptr);
  EXPECT_EQ(error, 2u);
  EXPECT_EQ(ZipGetWorkAreaP(), nullptr);

  Write("file", "kept");
  _BufFileS *first = FileOpenFileExH(kPath, kFileRead, &error), *second = Open(kFileRead);
  EXPECT_EQ(error, 0u);
  EXPECT_EQ(std::u16string(FileGetFileNamePsz(second)), kPath);
  // Two readers share the file, but a create is refused with Windows error 32 while they are open.
  EXPECT_EQ(FileOpenFileExH(kPath, kFileCreate, &error), nullptr);
  EXPECT_EQ(error, 32u);
  FileCloseFileF(first);
  FileCloseFileF(second);
  // With the readers closed, the one failing heap request is the only obstacle. The content must
  // survive it, so the memory has to be obtained before the file is emptied.
  platform::PlanFailure({.operation = platform::Operation::kHeap, .fail = 1});
  EXPECT_EQ(Open(kFileCreate), nullptr);
  EXPECT_EQ(Read("file"), "kept");

  _BufFileS* closed = Open(kFileCreate | kFileTemporary);
  FileCloseFileF(closed);
  EXPECT_FALSE(Exists("file"));
  EXPECT_EQ(FileCloseFileF(closed), kBadHandle);
  EXPECT_EQ(FileSetPosF(closed, 0), kBadHandle);
  EXPECT_EQ(FileGetSizeUl(closed), UINT32_MAX);
  EXPECT_EQ(FileGetFileNamePsz(nullptr), nullptr);
}

TEST_F(BufferedFile, AFailedWriteIsRememberedAndReportedOnce) {
  const std::string block = Noise(16384);
  for (uint8_t compression : {uint8_t{0}, uint8_t{kFileCompressed}}) {
    _BufFileS* file = Open(kFileCreate | compression);
    // One write passes and one fails, after which the disk has room again. The sizes checked at
    // the end show that the third block is not written all the same: the failure stays with the
    // handle.
    FailOneWrite(1);
    for (int i = 0; i < 3; ++i) FileWriteNByteHugeV(file, block.data(), block.size());
    EXPECT_TRUE(HasWritingFailed(file));
    EXPECT_THAT(Shown(), ElementsAre());
    // The huge writes showed nothing. The first call that names a caller's place shows the box,
    // and the next one stays silent.
    FileWriteNByteV(file, "x", 1, kCallersPlace);
    FileWriteStrV(file, u"y", kCallersPlace);
    EXPECT_THAT(Shown(), ElementsAre(AllOf(HasSubstr("MODDEF"), HasSubstr("Code=55"))));
    EXPECT_EQ(FileWriteNUncompressedByteF(file, "z", 1), kDestinationFull);
    EXPECT_EQ(FileFlushAndResetF(file), kDestinationFull);

    char first;
    // What is on disk remains readable. A direct read does not decode, so in the compressed file
    // offset 2 skips the size word and meets the stored noise.
    EXPECT_EQ(FileSetPosF(file, compression ? 2 : 0), kSuccess);
    EXPECT_EQ(FileReadNUncompressedByteF(file, &first, 1), kSuccess);
    EXPECT_EQ(first, block[0]);
    EXPECT_EQ(FileCloseFileF(file), kDestinationFull);
    EXPECT_EQ(Read("file").size(), compression ? 16386u : 16384u);
  }
}

TEST_F(BufferedFile, NothingIsWrittenPastTheLastOffset) {
  _BufFileS* file = Open(kFileCreate);
  // Four bytes from 4294967292 would end at 2^32, which 32 bits cannot hold. Moving there does not
  // lengthen the file.
  ASSERT_EQ(FileSetPosF(file, UINT32_MAX - 3), kSuccess);
  EXPECT_EQ(Put(file, "four"), kDestinationFull);
  EXPECT_EQ(FileCloseFileF(file), kDestinationFull);
  EXPECT_EQ(std::filesystem::file_size(folder_ / "file"), 0u);
}

TEST_F(BufferedFile, AWriteGoesOnBehindTheLastByteRead) {
  Write("file", "0123456789");
  _BufFileS* file = Open(kFileUpdate);
  EXPECT_EQ(Get(file, 3), "012");
  EXPECT_EQ(Put(file, "ab"), kSuccess);
  EXPECT_EQ(Get(file, 2), "56");
  // A change of size leaves the position at 7. Cut to 9 bytes the file is 012ab5678, "c" makes it
  // 012ab56c8, growing to 10 adds a zero byte, and "d" lands at offset 8.
  EXPECT_EQ(FileChangeSizeF(file, 9), kSuccess);
  EXPECT_EQ(Put(file, "c"), kSuccess);
  EXPECT_EQ(FileChangeSizeF(file, 10), kSuccess);
  EXPECT_EQ(Put(file, "d"), kSuccess);
  EXPECT_EQ(FileCloseFileF(file), kSuccess);
  EXPECT_EQ(Read("file"), "012ab56cd\0"s);

  const std::string before = Compressed("0123456789");
  file = Open(kFileUpdate | kFileCompressed);
  Get(file, 3);
  // With 3 of the block's 10 bytes read, a write is refused. This error is not remembered: once
  // the block is read to its end, the same write succeeds and goes behind it.
  EXPECT_EQ(Put(file, "ab"), kDestinationFull);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("FILEMAIN")));
  Get(file, 7);
  EXPECT_EQ(Put(file, "ab"), kSuccess);
  FileCloseFileF(file);
  EXPECT_THAT(Read("file"), testing::StartsWith(before));
}

TEST_F(BufferedFile, ADamagedBlockEndsTheReadingUntilAPositionIsNamed) {
  const std::string sound = Compressed("sound");
  // 01 40 is the size 0x4001 = 16385, one above the limit. 05 00 announces five imploded bytes,
  // which "wrong" does not hold.
  for (const auto& [damaged, detail] :
       {std::pair{"\x01\x40"s, "Block Size=16385"}, {"\x05\x00wrong"s, "254"}}) {
    Write("file", damaged + sound);
    _BufFileS* file = Open(kFileRead | kFileCompressed);
    EXPECT_EQ(Get(file, 5, kNotFound), "?????");
    EXPECT_EQ(Get(file, 5, kNotFound), "?????");
    EXPECT_THAT(Shown(), ElementsAre(HasSubstr(detail)));
    // The sound block begins right behind the damaged one, at 2 or at 7. Naming that position ends
    // the error, which the second read above met without another box.
    FileSetPosF(file, damaged.size());
    EXPECT_EQ(Get(file, 5), "sound");
    FileCloseFileF(file);
  }
}

TEST_F(BufferedFile, NoDamageGivesMoreThanWasAnnounced) {
  ForEachDamage(Compressed(std::string(16384, 0) + Prose(400)), [&](const std::string& damaged) {
    Write("file", damaged);
    _BufFileS* file = Open(kFileRead | kFileCompressed);
    Get(file, MostBytesLeft(file) + 1, kNotFound);
    FileCloseFileF(file);
    EXPECT_LE(Shown().size(), 1u);
  });
}

TEST_F(BufferedFile, TextsKeepToTheirLimits) {
  const std::u16string longest(65535, u'x');
  _BufFileS* file = Open(kFileCreate);
  for (const char16_t* text : {u"abc", u"", longest.c_str(), u"abcd"})
    FileWriteStrV(file, text, kCallersPlace);
  // 65535 units are the most that a two-byte length can count. One more is refused and remembered
  // until the close, but the four texts before it are on disk.
  FileWriteStrV(file, (longest + u"x").c_str(), kCallersPlace);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("MODDEF")));
  EXPECT_EQ(FileCloseFileF(file), kDestinationFull);

  file = Open(kFileRead);
  char16_t buffer[4];
  EXPECT_EQ(std::u16string(FileReadStrPsz(file, buffer, 3, kCallersPlace)), u"abc");
  for (const std::u16string& expected : {u""s, longest}) {
    // Without a buffer the text is allocated, even an empty one, and the caller has to free it.
    char16_t* text = FileReadStrPsz(file, nullptr, 0, kCallersPlace);
    EXPECT_TRUE(text == expected);
    MemFreeF(text);
  }
  // The text is cut to the maximum of 3, and the position stays right behind its length, so the 8
  // bytes of "abcd" can still be read.
  EXPECT_EQ(std::u16string(FileReadStrPsz(file, buffer, 3, kCallersPlace)), u"abc");
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Size=4   Max=3")));
  EXPECT_EQ(Get(file, 8), Utf16Bytes(u"abcd"));
  EXPECT_EQ(std::u16string(FileReadStrPsz(file, buffer, 3, kCallersPlace)), u"");
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Code=30")));
  FileCloseFileF(file);
}

TEST_F(BufferedFile, AShortDirectReadMovesOnlyByWhatItGot) {
  Write("file", "abc");
  _BufFileS* file = Open(kFileUpdate);
  char bytes[10];
  EXPECT_EQ(FileReadNUncompressedByteF(file, bytes, 10), kNotFound);
  EXPECT_EQ(FileGetFilePosL(file), 3u);
  Put(file, "d");
  FileGetFilePosL(file);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("FILEMAIN")));
  FileCloseFileF(file);
}

TEST_F(BufferedFile, DatesAreLocalAndComeBackWithEvenSeconds) {
  platform::SetTimeZone("+02:00");
  _BufFileS* file = Open(kFileCreate);
  Put(file, "still in the buffer");
  _DatePacketS date{2021, 12, 31, 23, 59, 59};
  // The bytes are still waiting in the buffer here. Writing them at the close must not replace the
  // date. It is kept in steps of two seconds, so 59 comes back as 58.
  EXPECT_EQ(FileSetFileDateF(file, &date), kSuccess);
  FileCloseFileF(file);
  file = Open(kFileRead);
  EXPECT_EQ(FileGetFileDateF(file, &date), kSuccess);
  EXPECT_EQ(BytesOf(date), BytesOf(_DatePacketS{2021, 12, 31, 23, 59, 58}));
  FileCloseFileF(file);
}

}  // namespace
