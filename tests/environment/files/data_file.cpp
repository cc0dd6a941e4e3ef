/*
 * Checks files that begin with a signature and an optional date, the disk forms of typed values,
 * and the column lists made from a specification. The header tests use files on the test drive.
 * The value tests use a MemoryFile, where writes append and reads go on from a position of their
 * own, so one object serves both directions. Most values pass through plain callbacks as well as
 * through a serializer, as the two differ in how they write texts and data.
 */
#include <array>

#include "tests/environment/files/file_fixture.h"
#include "tests/environment/files/memory_file.h"
#include "zqkrnl/filedata.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class DataFiles : public FileFormatTest {};

// The odd second tells this date from a file time: it is kept as 12 bytes of content and comes
// back exactly.
constexpr _DatePacketS kDay = {2024, 2, 29, 13, 5, 59};

TEST_F(DataFiles, TheHeaderAnnouncesItsDateAndTheBodyFollows) {
  for (bool compressed : {false, true}) {
    _BufFileS* file = nullptr;
    ASSERT_EQ(FileExCreateOutFileF(u"f", "ABCDEFGH", &kBlankDatePacket, compressed, &file), kSuccess);
    EXPECT_EQ(FilePutStrF(reinterpret_cast<FileWriteFunc>(FileWriteNByteF), file, u"é𝄞", 3), kSuccess);
    // The header was created with a blank date. The stamp replaces it after the body has been
    // started, and must leave the body as it is.
    EXPECT_EQ(FileSetDateStampF(file, &kDay), kSuccess);
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
    // The top bit of the first signature byte says that a date follows: 'A' is 0x41 and becomes
    // 0xC1. These 8 + 12 bytes are the same in a compressed file, so they lie outside its blocks.
    // The literal is split because the escape would otherwise take in the hex digits BCDEF.
    EXPECT_EQ(Read("f").substr(0, 20),
              "\xC1"
              "BCDEFGH" +
                  BytesOf(kDay));
    GoOnInAnotherInstance();

    _DatePacketS date{};
    // A wrong signature gives no handle, but the date is still delivered.
    EXPECT_EQ(FileExOpenF(u"f", "ABCDEFGX", &date, compressed, &file), kBadVersion);
    EXPECT_EQ(file, nullptr);
    EXPECT_EQ(BytesOf(date), BytesOf(kDay));
    // Opened without asking for the date, the file must still be placed behind it, or the text
    // would begin with its bytes.
    ASSERT_EQ(FileOpenF(u"f", "ABCDEFGH", compressed, &file), kSuccess);
    char16_t text[4] = {};
    EXPECT_EQ(FileGetStrF(reinterpret_cast<FileReadFunc>(FileReadNByteF), file, text, 3), kSuccess);
    EXPECT_EQ(text, u"é𝄞"s);
    FileCloseFileF(file);
  }
}

TEST_F(DataFiles, AFailureLeavesNoHandleAndNoDate) {
  _BufFileS* file = nullptr;
  EXPECT_EQ(FileCreateOutFileF(u"none\\f", "ABCDEFGH", false, &file), kNotOpened);
  EXPECT_EQ(FileOpenF(u"missing", "ABCDEFGH", false, &file), kNotOpened);
  FailOneWrite(1);
  EXPECT_EQ(FileExCreateOutFileF(u"f", "ABCDEFGH", &kDay, false, &file), kDestinationFull);
  EXPECT_EQ(file, nullptr);

  // Seven bytes are too few for a signature. The second content announces a date but holds only 5
  // of its 12 bytes. The third has none, which is no error.
  const std::pair<std::string, ResultCode> cases[] = {{"ABCDEFG", kBadRecord},
                                                      {"\xC1"
                                                       "BCDEFGH12345",
                                                       kBadRecord},
                                                      {"ABCDEFGH", kSuccess}};
  for (const auto& [content, result] : cases) {
    Write("f", content);
    _DatePacketS date = kDay;
    EXPECT_EQ(FileExOpenF(u"f", "ABCDEFGH", &date, false, &file), result);
    // The date was set to kDay before the call, so the zeros show that it is cleared on failure as
    // well as when the file has none.
    EXPECT_EQ(BytesOf(date), std::string(12, 0));
    EXPECT_EQ(file != nullptr, result == kSuccess);
    if (file) FileCloseFileF(file);
  }
}

// A length of 0 stands for a value that is absent. `read_length` counts bytes for numbers of fixed
// size and dates, but units for texts.
struct ValueCase {
  uint32_t type;
  std::string value;
  uint32_t length;
  std::string by_callback, in_utf8;  // `in_utf8` is empty when it equals the first
  std::string read;                  // what is read with a maximum of 12
  uint32_t read_length;
};

// Twelve units and a terminator make 26 bytes, exactly the read buffer used below.
std::string Padded(std::u16string text) {
  text.resize(12, u' ');
  return Utf16Bytes(text + u'\0');
}

TEST_F(DataFiles, EveryTypeHasItsFormOnDiskAndComesBack) {
  // Values of fixed size follow a byte that is 1 if they are present and 0 if not; the others
  // follow a two-byte length. 456 is 0x1C8, so a stored byte keeps C8 and reads as 200. The text
  // with the clef has 4 UTF-16 units but 7 UTF-8 bytes. Data of length 3 takes 6 bytes through the
  // callback and 3 through this serializer.
  const ValueCase cases[] = {
      {kStoredByte, Padded(u"456"), 3, "\1\xC8", "", Padded(u"200"), 1},
      {kStoredByte, Padded(u"7"), 0, "\0"s, "", Padded(u""), 0},
      {kStoredWord, Padded(u"-2"), 2, "\1\xFE\xFF", "", Padded(u"-2"), 2},
      {kStoredLong, Padded(u"-2147483648"), 11, "\1\0\0\0\x80"s, "", Padded(u"-2147483648"), 4},
      {kStoredDateTime, BytesOf(kDay), 12, "\1" + BytesOf(kDay), "", BytesOf(kDay), 12},
      {kStoredDate, BytesOf(kDay), 0, "\0"s, "", BytesOf(kBlankDatePacket) + '\0', 0},
      {kStoredText, Padded(u"é,𝄞"), 4, "\4\0"s + Utf16Bytes(u"é,𝄞"), "\7\0é,𝄞"s, Padded(u"é,𝄞"), 4},
      {kStoredText, Padded(u"old"), 0, "\0\0"s, "", Padded(u""), 0},
      {kStoredNumber, Padded(u"12,50"), 5, "\5\0"s + Utf16Bytes(u"12,50"),
       "\5\0"
       "12,50"s,
       Padded(u"12.50"), 5},
      {kStoredData, "a\0cdef"s, 3, "\3\0a\0cdef"s, "\3\0a\0c"s, "a\0c"s, 3},
  };
  for (const ValueCase& given : cases) {
    for (bool serializes : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << given.type << ", serializer " << serializes);
      MemoryFile file;
      auto writer = file.Serializer(kSerializeUtf8);
      EXPECT_EQ(serializes
                    ? FilePutObjectExF(&writer, given.value.data(), given.type, given.length)
                    : FilePutObjectF(MemoryFile::Write, &file, given.value.data(), given.type, given.length),
                kSuccess);
      EXPECT_EQ(file.bytes, serializes && !given.in_utf8.empty() ? given.in_utf8 : given.by_callback);

      std::string buffer(26, '#');
      uint32_t length = 99;
      // Takes the file by value, so each call reads a copy from its start and `file` stays whole
      // for the next.
      auto get = [&](MemoryFile source) {
        auto reader = source.Serializer(kSerializeUtf8);
        return serializes ? FileGetObjectExF(&reader, buffer.data(), given.type, &length, 12)
                          : FileGetObjectF(MemoryFile::Read, &source, buffer.data(), given.type, &length, 12);
      };
      EXPECT_EQ(get(file), kSuccess);
      EXPECT_EQ(buffer.substr(0, given.read.size()), given.read);
      EXPECT_EQ(length, given.read_length);
      // Tries every shorter beginning of the bytes. MemoryFile answers kNotFound there, which must
      // reach the caller as the end-of-file code.
      for (size_t size = 0; size < file.bytes.size(); ++size)
        EXPECT_EQ(get({file.bytes.substr(0, size)}), kUnexpectedEndOfFile);
    }
  }
}

TEST_F(DataFiles, AValueAboveTheMaximumIsRefusedUnread) {
  for (uint32_t type : {kStoredText, kStoredNumber, kStoredData}) {
    std::vector<char16_t> buffer(5);
    uint32_t length = 0;
    MemoryFile file{"\5\0"s + std::string(10, 'x')}, again = file;
    EXPECT_EQ(FileGetObjectF(MemoryFile::Read, &file, buffer.data(), type, &length, 4), kOverflow);
    auto reader = again.Serializer(kSerializeUtf16);
    EXPECT_EQ(FileGetObjectExF(&reader, buffer.data(), type, &length, 4), kOverflow);
    // Only the two-byte length was consumed; the value behind it is untouched.
    EXPECT_EQ(file.position, 2u);
    EXPECT_EQ(again.position, 2u);
    EXPECT_EQ(FilePutObjectF(MemoryFile::Write, &file, buffer.data(), type, 65536), kOverflow);
  }
  char16_t digits[4];
  uint32_t length = 0;
  // E8 03 is 1000, whose four digits exceed the maximum of 3.
  MemoryFile thousand{"\1\xE8\3"};
  EXPECT_EQ(FileGetObjectF(MemoryFile::Read, &thousand, digits, kStoredWord, &length, 3), kOverflow);
}

TEST_F(DataFiles, ASerializerInErrorGoesOnFailing) {
  // Without room the writes fail, and without content the reads do. Both use one serializer, and
  // neither error takes the place of the other.
  MemoryFile file{.room = 0};
  auto serializer = file.Serializer(kSerializeDefault);
  char16_t buffer[13] = u"1";
  uint32_t length = 0;
  for (uint32_t type = kStoredByte; type <= kStoredData; ++type) {
    EXPECT_EQ(FilePutObjectExF(&serializer, buffer, type, 0), kDestinationFull);
    EXPECT_EQ(FileGetObjectExF(&serializer, buffer, type, &length, 12), kUnexpectedEndOfFile);
  }
}

TEST_F(DataFiles, AnUnknownTypeIsAnInternalError) {
  MemoryFile file;
  char16_t buffer[13] = {};
  uint32_t length = 0;
  // Both directions show a box, yet the write reports success while the read returns
  // kAlreadyShown.
  EXPECT_EQ(FilePutObjectF(MemoryFile::Write, &file, buffer, 10, 1), kSuccess);
  EXPECT_EQ(FileGetObjectF(MemoryFile::Read, &file, buffer, 0, &length, 12), kAlreadyShown);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Object type=10"), HasSubstr("Object type=0")));
}

TEST_F(DataFiles, AFixedTextCarriesNothingBehindItsEnd) {
  MemoryFile file;
  auto writer = file.Serializer(kSerializeAnsi), reader = file.Serializer(kSerializeAnsi);
  // The text ends at its first zero, and the other three of the 5 places are filled with zeros, so
  // "old" never reaches the file. On reading, a terminator goes to index 5 and the # at index 6
  // stays.
  char16_t text[] = u"ab\0old";
  EXPECT_EQ(FilePutStrExF(&writer, text, 5), kSuccess);
  EXPECT_EQ(file.bytes, "ab\0\0\0"s);
  char16_t buffer[] = u"#######";
  EXPECT_EQ(FileGetStrExF(&reader, buffer, 5), kSuccess);
  EXPECT_EQ(std::u16string(buffer, 7), u"ab\0\0\0\0#"s);
}

TEST_F(DataFiles, ASpecificationGivesItsColumnsOrNone) {
  using Columns = std::vector<std::array<uint32_t, 3>>;  // object type, database type, size
  // A capital letter gives a database type, a small one leaves it 0. 999 becomes 32767 for A and R
  // but stays 999 for N. One bad part, such as the ? behind a valid A030, leaves the whole list
  // empty.
  const std::pair<const char16_t*, Columns> cases[] = {
      {u"A030B", {{7, 9, 30}, {1, 1, 4}}},
      {u"a030b", {{7, 0, 30}, {1, 0, 4}}},
      {u"A999R999N999", {{7, 9, 32767}, {9, 16, 32767}, {8, 2, 999}}},
      {u"DLSTWX", {{4, 6, 12}, {3, 1, 12}, {6, 21, 12}, {5, 7, 12}, {2, 1, 6}, {8, 2, 64}}},
      {u"A030?", {}},
      {u"BA03", {}},
      {u"BN1x3", {}},
  };
  for (const auto& [specification, expected] : cases) {
    _ListHeaderS list;
    FileCnvSpecStrToListV(specification, &list);
    Columns found;
    for (auto* column = static_cast<_FileColS*>(list.head); column; column = column->next)
      found.push_back({column->object_type, column->database_type, column->size});
    EXPECT_EQ(found, expected) << platform::Utf8(specification);
    // The columns are heap blocks, which would be missed in the count when the instance ends.
    ListEmptyListF(&list, MemFreeF);
  }
}

}  // namespace
