#include "environment/files/byte_medium.h"
#include "tests/environment/files/file_fixture.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

std::string Header(std::string name, uint32_t raw_length, uint32_t content_length, bool compressed = false) {
  name.resize(17);
  return "qpar" + BytesOf(raw_length) + BytesOf(content_length) + name + BytesOf(compressed);
}

class Partitions : public FileFormatTest {
 protected:
  void TearDown() override {
    Close();
    FileFormatTest::TearDown();
  }
  ResultCode Close() { return FileClosePartitionFileF(std::exchange(file_, nullptr)); }
  void Open(uint8_t mode) {
    Close();
    file_ = FileOpenPartitionFileH(u"D:\\parts", mode | kFileCompressed);
  }
  void OpenWith(const std::string& bytes) {
    Close();
    Write("parts", bytes);
    Open(kFileUpdate);
  }
  ResultCode Add(const char16_t* name, const std::string& content, bool compressed = false) {
    _PartitionS* section = FileCreatePartitionH(file_, name, compressed);
    if (!section) return kNotOpened;
    FileWriteNByteFromPartitionV(section, content.data(), content.size(), kCallersPlace);
    return FileClosePartitionF(section);
  }
  std::string Content(const char16_t* name) {
    _PartitionS* section = FileOpenPartitionH(file_, name, 0);
    if (!section) return "(none)";
    uint32_t length = 0;
    FileGetPartitionInfoF(section, nullptr, &length, nullptr);
    std::string content;
    for (char byte; PartitionMedium(section).ReadValue(byte) == kSuccess;) content += byte;
    EXPECT_EQ(FileClosePartitionF(section), kSuccess);
    return content.size() == length ? content : "(cut) " + content;
  }

  _BufFileS* file_ = nullptr;
};

TEST_F(Partitions, SectionsAreFoundByNameInAnotherInstance) {
  const std::string prose = Prose(40000) + Utf16Bytes(u"é\U0001F600");
  Open(kFileCreate);
  EXPECT_EQ(Add(u"Orders  ", "plain"), kSuccess);
  EXPECT_EQ(Add(u"été", prose, true), kSuccess);
  EXPECT_EQ(Add(u"run", kRun, true), kSuccess);
  EXPECT_EQ(Add(u"empty", "", true), kSuccess);
  EXPECT_EQ(Add(u"a name of twenty units", "last"), kSuccess);
  EXPECT_EQ(Add(u"oRDERS", "again"), kNotOpened);
  EXPECT_TRUE(Content(u"ÉTÉ") == prose);
  Close();
  EXPECT_THAT(Read("parts"), testing::StartsWith(Header("ORDERS", 5, 5) + "plain"));
  EXPECT_THAT(Read("parts"),
              testing::EndsWith(Header("RUN", 9, 20, true) + "\x07\0"s + kImplodedRun +
                                Header("EMPTY", 0, 0, true) + Header("A NAME OF TWENTY", 4, 4) + "last"));
  EXPECT_LT(Read("parts").size(), 20000u);
  GoOnInAnotherInstance();

  Open(kFileRead);
  EXPECT_EQ(Content(u"A name of twenty-one"), "last");
  EXPECT_TRUE(Content(u"Été") == prose);
  EXPECT_EQ(Content(u"empty"), "");
  EXPECT_EQ(Content(u"order"), "(none)");
}

TEST_F(Partitions, ANameThatAnsiLacksOnlyFindsWhatAnEarlierVersionHasMade) {
  Open(kFileCreate);
  EXPECT_EQ(Add(u"???", "so it has named them"), kSuccess);
  EXPECT_EQ(Content(u"Ωσω"), "so it has named them");
  EXPECT_EQ(Add(u"Ł", ""), kNotOpened);
}

TEST_F(Partitions, ShortAndLongSectionsMayFollowEachOther) {
  auto name = [](uint32_t i) { return platform::Utf16(std::to_string(i)); };
  auto content = [](uint32_t i) { return Noise(i % 50 == 49 ? 5000 : i, i); };
  Open(kFileCreate);
  for (uint32_t i = 0; i < 200; ++i) ASSERT_EQ(Add(name(i).c_str(), content(i)), kSuccess);
  for (uint32_t i = 0; i < 200; ++i) ASSERT_TRUE(Content(name(i).c_str()) == content(i)) << i;
}

TEST_F(Partitions, TheModeDecidesWhatMayBeDone) {
  char bytes[4];
  Open(kFileCreate);
  Add(u"plain", "12345");
  _PartitionS* section = FileCreatePartitionH(file_, u"packed", true);
  EXPECT_EQ(FileReadNByteFromPartitionF(section, bytes, 0), kBadMode);
  FileClosePartitionF(section);
  EXPECT_EQ(FileClosePartitionF(section), kBadHandle);
  EXPECT_EQ(FileOpenPartitionH(file_, u"packed", 1), nullptr);

  section = FileOpenPartitionH(file_, u"plain", 1);
  EXPECT_EQ(FileWriteNByteFromPartitionF(section, "abc", 3), kSuccess);
  EXPECT_EQ(FileWriteNByteFromPartitionF(section, "def", 3), kNotFound);
  EXPECT_EQ(FileClosePartitionF(section), kSuccess);
  EXPECT_EQ(Content(u"plain"), "abc45");

  section = FileOpenPartitionH(file_, u"plain", 0);
  EXPECT_EQ(FileWriteNByteFromPartitionF(section, "a", 1), kBadMode);
  EXPECT_EQ(FileReadNByteFromPartitionF(section, bytes, 1), kSuccess);
  FileReadNByteFromPartitionV(section, bytes, UINT32_MAX, kCallersPlace);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Code=30")));
  Close();
  EXPECT_EQ(FileReadNByteFromPartitionF(section, bytes, 1), kBadHandle);
  FileClosePartitionF(section);
}

TEST_F(Partitions, ANewSectionNeverLandsOnAnotherOne) {
  const std::string first = Header("A", 1, 1) + "a";
  OpenWith(first + "qpar, cut off");
  EXPECT_EQ(Add(u"B", "b"), kSuccess);
  platform::PlanFailure({.operation = platform::Operation::kRead, .pass = 1, .fail = 1});
  EXPECT_EQ(Add(u"C", "c"), kNotOpened);
  Close();
  EXPECT_EQ(Read("parts"), first + Header("B", 1, 1) + "b");

  for (uint32_t raw_length : {2u, 0u - 30, 0u - 61}) {
    OpenWith(first + Header("B", raw_length, 1) + "b");
    EXPECT_EQ(Add(u"C", "c"), kNotOpened);
    EXPECT_EQ(Content(u"A"), "a");
  }
  OpenWith(Header("A", 1, 5) + "a" + first);
  EXPECT_EQ(Content(u"A"), "(cut) a");
}

TEST_F(Partitions, AFailedWriteIsTheAnswerOfTheClose) {
  for (bool compressed : {false, true}) {
    Open(kFileCreate);
    FailOneWrite(1);
    EXPECT_EQ(Add(u"A", Noise(40000), compressed), kDestinationFull);
    EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Code=55")));
    EXPECT_EQ(Add(u"B", "b"), kNotOpened);
    EXPECT_EQ(Close(), kDestinationFull);
  }
}

TEST_F(Partitions, OldHeadersAreConvertedWhateverCompressedTheirData) {
  const std::string noise = Noise(70000), run(1000, 'r');
  const std::string old = Header("STORED", 1002, 1000, true) + "##" + "\xE8\x83" + run +
                          Header("PLAIN", 70000, 70000) + "##" + noise;
  auto convert = [&](const std::string& bytes) {
    Write("old", bytes);
    _BufFileS* source = FileOpenPartitionFileH(u"D:\\old", kFileCompressed);
    Open(kFileCreate);
    const ResultCode result = FileFixPartitionF(source, file_);
    FileClosePartitionFileF(source);
    return result;
  };
  EXPECT_EQ(convert(old), kSuccess);
  EXPECT_EQ(Content(u"stored"), run);
  EXPECT_TRUE(Content(u"plain") == noise);
  EXPECT_EQ(convert(Header("A", 22, 20, true) + "##\x14\x80" + kRun + Header("B", 1, 1) + "##b"), kSuccess);
  EXPECT_EQ(Read("parts"), Header("A", 9, 20, true) + "\x07\0"s + kImplodedRun + Header("B", 1, 1) + "b");
  EXPECT_EQ(convert(old + std::string(32, 'x')), kBadParameter);
  EXPECT_EQ(convert(Header("LOOP", 0u - 32, 0) + "##"), kBadParameter);
}

TEST_F(Partitions, DamagedFilesAreReadToAnEnd) {
  Open(kFileCreate);
  Add(u"A", "plain");
  Add(u"B", Prose(200), true);
  Add(u"C", "last");
  Close();
  ForEachDamage(Read("parts"), [&](const std::string& bytes) {
    OpenWith(bytes);
    for (const char16_t* name : {u"A", u"B", u"C"}) EXPECT_LT(Content(name).size(), 1000u);
    _BufFileS* converted = FileOpenPartitionFileH(u"D:\\converted", kFileCreate | kFileCompressed);
    FileFixPartitionF(file_, converted);
    FileClosePartitionFileF(converted);
    Shown();
  });
}

}  // namespace
