/*
 * Drives the XML reader and writer through their one interface, in memory and on a test drive.
 * Small helpers turn bytes into a reader that stands in the document element, and a writer into
 * its finished bytes, so several tests read back what they wrote. The calls report success as a
 * bool and move a cursor or add output, which makes their order matter: chained with && each must
 * succeed, and chained with || inside EXPECT_FALSE each is run and must fail.
 */
#include "siblings/xml.h"

#include <gtest/gtest.h>

#include <ctime>
#include <optional>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "tests/platform/drive.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"

namespace {

using Xml = XmlInterface;
using namespace std::string_literals;

const std::string kDeclaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

// Creating the reader already checks the whole document: a missing end tag fails here, before any
// element is selected.
ResultCode Parse(const std::string& bytes) {
  Xml::Owner reader;
  ResultCode result = Xml::CreateReaderFromMemF(bytes.data(), bytes.size(), false, &reader);
  EXPECT_EQ(result == kSuccess, reader != nullptr);
  return result;
}

// Returns a reader that stands in the document element.
Xml::Owner Reading(const std::string& bytes) {
  Xml::Owner reader;
  EXPECT_EQ(Xml::CreateReaderFromMemF(bytes.data(), bytes.size(), false, &reader), kSuccess);
  EXPECT_TRUE(reader->SelectElemB());
  return reader;
}

Xml::Owner Writing(bool indented = false, const char16_t* encoding = u"UTF-8") {
  Xml::Owner writer;
  EXPECT_EQ(Xml::CreateWriterToMemF(&writer, indented, false, encoding), kSuccess);
  return writer;
}

// TakeDocumentP hands over a block that the caller must free, with two zero bytes after the
// counted size. The bytes are copied before the block goes back.
std::string Document(Xml& writer) {
  uint32_t size = 1;
  auto* block = static_cast<char*>(writer.TakeDocumentP(&size));
  if (!block) return "(none)";
  EXPECT_EQ(std::string(block + size, 2), "\0\0"s);
  std::string bytes(block, size);
  EXPECT_EQ(MemFreeF(block), kSuccess);
  return bytes;
}

std::u16string Name(Xml& reader) {
  char16_t name[40];
  return reader.ReadNameB(name, 40) ? name : u"(none)";
}

std::string Repeated(const std::string& piece, size_t count) {
  std::string text;
  while (count--) text += piece;
  return text;
}

// The condition lowers count before the body uses it, so the numbers run downwards to 0 and none
// repeats: a count of 2 with "<a" and "/>" gives <a1/><a0/>.
std::string Numbered(const std::string& before, const std::string& after, size_t count) {
  std::string text;
  while (count--) text += before + std::to_string(count) + after;
  return text;
}

class XmlTest : public platform::DriveTest {
 protected:
  // The instance ends before the drive is torn down; left to the member's own destructor it would
  // end afterwards.
  void TearDown() override {
    instance_.reset();
    DriveTest::TearDown();
  }
  size_t FilesInFolder() { return std::distance(std::filesystem::directory_iterator(folder_), {}); }
  std::optional<DataInstance> instance_{std::in_place};
};

TEST_F(XmlTest, CursorLeavesOnlyWhatItHasRead) {
  auto reader = Reading("<r><a/><b><c/></b><d><e/></d><f><g/><h/></f></r>");
  EXPECT_TRUE(reader->PeekElemB());
  EXPECT_EQ(Name(*reader), u"a");
  EXPECT_TRUE(reader->SelectElemB() && reader->LeaveElemB());
  EXPECT_EQ(Name(*reader), u"r");
  EXPECT_TRUE(reader->SelectElemB());
  // b still holds the unread c, so the cursor stays in b.
  EXPECT_FALSE(reader->LeaveElemB());
  EXPECT_EQ(Name(*reader), u"b");
  EXPECT_TRUE(reader->SelectElemB());
  EXPECT_FALSE(reader->SelectElemB() || reader->PeekElemB() || reader->SkipElemB());
  EXPECT_EQ(Name(*reader), u"c");
  EXPECT_TRUE(reader->LeaveElemB() && reader->LeaveElemB());
  EXPECT_TRUE(reader->SkipElemB() && reader->SelectElemB());
  EXPECT_EQ(Name(*reader), u"f");
  EXPECT_TRUE(reader->SkipRestB() && reader->LeaveElemB());
  EXPECT_FALSE(reader->SelectElemB());
  EXPECT_TRUE(reader->LeaveElemB());
  EXPECT_FALSE(reader->LeaveElemB() || reader->SelectElemB());
  EXPECT_EQ(Name(*reader), u"(none)");
}

TEST_F(XmlTest, PeekingChangesTheNameButNotAttributesAndText) {
  auto reader = Reading("<r at='1'>x<n:C_Cust xmlns:n='urn:n' at='2'>y</n:C_Cust><![CDATA[<z>]]>&#xE9;</r>");
  char16_t text[6] = u"?";
  uint32_t number = 0;
  // From here the name calls refer to the peeked child, while attributes and text still belong to
  // r.
  ASSERT_TRUE(reader->PeekElemB());
  EXPECT_TRUE(reader->IsThisNameB(u"c_", u"CUST") && reader->IsThisNameB(nullptr, u"c_cust"));
  EXPECT_FALSE(reader->IsThisNameB(u"C_", u"CUS") || reader->IsThisNameB(u"C_CUSTOMER", u""));
  EXPECT_FALSE(reader->ExtractNameB(u"F_", text, 6) || reader->ExtractNameB(u"C_", text, 4));
  EXPECT_EQ(text[0], 0);
  EXPECT_TRUE(reader->ExtractNameB(u"C_", text, 5));
  EXPECT_EQ(text, u"Cust"s);
  EXPECT_TRUE(reader->ReadAttrB(u"AT", &number));
  EXPECT_EQ(number, 1u);
  EXPECT_FALSE(reader->ReadTextB(text, 5) || reader->ReadTextB(text, 1) || reader->ReadTextB(nullptr, 0));
  // The text is x, <z> and é, five characters and a terminator. The child's y between them is not
  // part of it.
  EXPECT_TRUE(reader->ReadTextB(text, 6));
  EXPECT_EQ(text, u"x<z>é"s);
}

TEST_F(XmlTest, ReadsAttributesByLocalNameAndNumbersOf32Bits) {
  // The prefix xsi is not declared here, and the document must be accepted all the same.
  auto reader = Reading("<r xsi:nil='a&amp;b' empty=''/>");
  char16_t text[4];
  EXPECT_TRUE(reader->ReadAttrB(u"nil", text, 4));
  EXPECT_EQ(text, u"a&b"s);
  EXPECT_FALSE(reader->ReadAttrB(u"nil", text, 3) || reader->ReadAttrB(u"other", text, 4));
  EXPECT_TRUE(reader->ReadAttrB(u"empty", text, 1));
  EXPECT_FALSE(reader->ReadTextB(text, 4));

  // 77 marks a refused value: the call returns false and leaves number alone. A minus sign is
  // allowed and wraps, so -1 gives 4294967295, while 4294967296 is one too many for 32 bits.
  constexpr uint32_t kKept = 77;
  for (auto [value, expected] : {std::pair{"0", 0u},
                                 {"4294967295", ~0u},
                                 {"-1", ~0u},
                                 {" 12 ", 12u},
                                 {"4294967296", kKept},
                                 {"", kKept},
                                 {"-", kKept},
                                 {"1x", kKept}}) {
    uint32_t number = kKept;
    EXPECT_EQ(Reading("<r n='"s + value + "'/>")->ReadAttrB(u"n", &number), expected != kKept) << value;
    EXPECT_EQ(number, expected) << value;
  }
}

TEST_F(XmlTest, RefusesDamagedAndHostileDocumentsQuicklyAndSilently) {
  // The file exists, so the document that names it as an entity cannot fail merely because nothing
  // is found there.
  Write("secret", "<a/>");
  // The short entries are malformed, carry a document type, nest too deeply or have too long a
  // name. The huge ones aim at running time as well: with half a million attributes, comparing
  // every pair would take over a hundred billion steps.
  const std::string documents[] = {
      "",
      "<r><a/>",
      "<r/><r/>",
      "<r>\xFF</r>",
      "<r>&unknown;</r>",
      "<r><?zqc 10000?></r>",
      "\xFF\xFE<\0r\0>\0\0\xD8<\0/\0r\0>\0"s,
      "<?xml version='1.0' encoding='none'?><r/>",
      "<!DOCTYPE r><r/>",
      "<!DOCTYPE r [<!ENTITY a 'aaaa'><!ENTITY b '&a;&a;&a;'>]><r>&b;</r>",
      "<!DOCTYPE r [<!ENTITY a SYSTEM '" + (folder_ / "secret").string() + "'>]><r>&a;</r>",
      Repeated("<a>", 257) + Repeated("</a>", 257),
      Repeated("<a>", 1000000),
      "<" + std::string(1025, 'n') + "/>",
      "<" + std::string(20000000, 'n') + "/>",
      "<r" + Numbered(" a", "=''", 500000) + "/>",
      "<r" + Numbered(" xmlns:a", "='u'", 500000) + "/>",
      "<r>" + Numbered("<a", "/>", 1000000) + "</r>",
      "<r>" + Repeated("&x;", 2000000) + "</r>",
  };
  testing::internal::CaptureStderr();
  for (const std::string& document : documents) {
    std::clock_t start = std::clock();
    EXPECT_EQ(Parse(document), kBadParameter) << document.substr(0, 60);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << document.substr(0, 60);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(XmlTest, ReadsWhatIsWrittenUpToEveryLimit) {
  auto writer = Writing();
  std::u16string name(Xml::kLongestName, u'n');
  EXPECT_FALSE(writer->StartElemB(nullptr, (name + u'n').c_str(), nullptr));
  for (uint32_t i = 0; i < Xml::kMostLevels; ++i)
    ASSERT_TRUE(writer->StartElemB(nullptr, name.c_str(), nullptr));
  EXPECT_FALSE(writer->StartElemB(nullptr, u"a", nullptr));
  // Attributes and namespaces have limits of their own; each call must succeed exactly while i is
  // below its limit, and the refusals must not spoil the document.
  for (uint32_t i = 0; i <= 1024; ++i) {
    name = platform::Utf16("a" + std::to_string(i));
    ASSERT_EQ(writer->WriteAttrB(name.c_str(), i), i < Xml::kMostAttributes);
    ASSERT_EQ(writer->DeclarePrefixB(name.c_str(), u"urn:a"), i < Xml::kMostNamespaces);
  }
  // The elements are still open here; taking the document closes them.
  EXPECT_EQ(Parse(Document(*writer)), kSuccess);
}

TEST_F(XmlTest, EveryCharacterComesBackInBothEncodings) {
  std::u16string text = u"  \r\n]]>\U0001F600";
  // The loop includes zero, so lengths count and not terminators. It also yields surrogates
  // without a partner; only 0xDBFF and 0xDC00, neighbours in the sequence, form a pair.
  for (uint32_t c = 0; c <= 0xFFFF; ++c) text += static_cast<char16_t>(c);
  for (const char16_t* encoding : {u"UTF-8", u"UTF-16"}) {
    // Indentation is on, so a line break or blank added around the text would show in the
    // comparison.
    auto writer = Writing(true, encoding);
    EXPECT_TRUE(writer->StartElemB(nullptr, u"é", nullptr));
    EXPECT_TRUE(writer->WriteAttrB(u"a", u" \"<&'\t\r\n\x01\xD800\U0001F600"));
    EXPECT_TRUE(writer->WriteTextB(text));
    std::string document = Document(*writer);
    EXPECT_EQ(document.starts_with("\xFF\xFE<\0?\0"s), encoding == u"UTF-16"s);

    auto reader = Reading(document);
    std::u16string read(text.size(), u'?');
    EXPECT_TRUE(reader->ReadTextB(read.data(), read.size() + 1));
    EXPECT_TRUE(read == text);
    EXPECT_TRUE(reader->ReadAttrB(u"a", read.data(), 20));
    // Unlike text, an attribute does not bring back every code unit: the control character and the
    // lone surrogate each return as U+FFFD.
    EXPECT_EQ(read.c_str(), u" \"<&'\t\r\n\uFFFD\uFFFD\U0001F600"s);
    EXPECT_EQ(Name(*reader), u"é");
  }
}

TEST_F(XmlTest, ReadsBothByteOrdersByMarkOrDeclarationWhereverItsBlocksEnd) {
  std::u16string written, text;
  // A round takes 12 bytes in UTF-8 and 18 in UTF-16, and 9000 rounds exceed 100,000 bytes, so the
  // end of a block can fall inside a surrogate pair, a line break or an entity. A carriage return
  // with its line feed is read back as the line feed alone.
  for (int i = 0; i < 9000; ++i) {
    written += u"\U0001F600\r\né&lt;";
    text += u"\U0001F600\né<";
  }
  const std::u16string element = u"<r>" + written + u"</r>";
  const auto bytes_of = [](const std::u16string& document, bool high_first) {
    std::string bytes;
    for (char16_t c : document) bytes += {char(c >> 8 * high_first), char(c >> 8 * !high_first)};
    return bytes;
  };
  std::vector<std::string> documents = {platform::Utf8(element), platform::Utf8(u"\uFEFF" + element)};
  for (bool high_first : {false, true}) {
    for (const char16_t* start : {u"\uFEFF", u"<?xml version='1.0' encoding='UTF-16'?>"})
      documents.push_back(bytes_of(start + element, high_first));
  }
  for (const std::string& document : documents) {
    Xml::Owner reader;
    ASSERT_EQ(Xml::CreateReaderFromMemF(document.data(), document.size(), false, &reader), kSuccess)
        << &document - documents.data();
    std::u16string read(text.size(), u'?');
    EXPECT_TRUE(reader->SelectElemB() && reader->ReadTextB(read.data(), read.size() + 1));
    EXPECT_TRUE(read == text) << &document - documents.data();
  }
}

TEST_F(XmlTest, DeclaresEachNamespaceOnceAndIndentsOnlyBetweenElements) {
  auto writer = Writing(true);
  EXPECT_TRUE(writer->StartElemB(u"xs", u"schema", u"urn:xs") && writer->WriteAttrB(u"xmlns", u"urn:own") &&
              writer->WriteAttrB(u"z", 4294967295u) && writer->WriteAttrB(u"a", 0u));
  // Both namespaces are in scope by now, urn:xs from the start tag and urn:own from the xmlns
  // attribute, so neither is declared again.
  EXPECT_TRUE(writer->StartElemB(u"xs", u"element", u"urn:xs") &&
              writer->StartElemB(u"", u"same", u"urn:own"));
  // xsi is not in scope, so the attribute brings its own declaration, which ends with this
  // element; the element other must declare it anew.
  EXPECT_TRUE(writer->WriteAttrB(u"xsi", u"nil", u"urn:xsi", u"1") && writer->EndElemB());
  EXPECT_TRUE(writer->StartElemB(nullptr, u"other", u"urn:other") &&
              writer->DeclarePrefixB(u"xsi", u"urn:xsi"));
  // Once other holds text, no blanks may be added inside it, so its child stays on the same line.
  EXPECT_TRUE(writer->WriteTextB(u"t") && writer->StartElemB(nullptr, u"inherits", u""));
  // The empty xmlns is accepted yet not written, as the expected text shows.
  EXPECT_TRUE(writer->WriteAttrB(u"xmlns", u"") && writer->WriteAttrB(u"xsi", u"nil", u"urn:xsi", u"1"));
  EXPECT_EQ(Document(*writer),
            kDeclaration + R"(<xs:schema xmlns:xs="urn:xs" xmlns="urn:own" z="4294967295" a="0">
  <xs:element>
    <same xmlns:xsi="urn:xsi" xsi:nil="1"/>
    <other xmlns="urn:other" xmlns:xsi="urn:xsi">t<inherits xsi:nil="1"/></other>
  </xs:element>
</xs:schema>
)");
  EXPECT_EQ(Document(*writer), "(none)");
}

TEST_F(XmlTest, RefusesWhatWouldSpoilTheDocumentAndGoesOn) {
  auto writer = Writing();
  EXPECT_FALSE(writer->WriteTextB(u"t") || writer->EndElemB() || writer->WriteAttrB(u"a", 1u));
  for (const char16_t* name : {u"", u"1a", u"a b", u"a>", u"a$b", u"a:b"})
    EXPECT_FALSE(writer->StartElemB(nullptr, name, nullptr));
  EXPECT_FALSE(writer->StartElemB(u"unknown", u"r", nullptr) || writer->StartElemB(u"a b", u"r", u"urn:a"));
  // ab comes before a to show that duplicates are found by the whole name, not by its beginning.
  EXPECT_TRUE(writer->StartElemB(nullptr, u"r", u"urn:a") && writer->WriteAttrB(u"ab", 1u));
  // The element already declared this default namespace, so repeating it succeeds and adds
  // nothing; another value is refused below.
  EXPECT_TRUE(writer->WriteAttrB(u"a", 1u) && writer->WriteAttrB(u"xmlns", u"urn:a"));
  EXPECT_FALSE(writer->WriteAttrB(u"a", 2u) || writer->WriteAttrB(u"xmlns", u"urn:b") ||
               writer->WriteAttrB(u"b=", 1u) || writer->WriteAttrB(u"p:b", 1u));
  EXPECT_TRUE(writer->WriteTextB(u"t"));
  EXPECT_FALSE(writer->WriteAttrB(u"late", 1u) || writer->FinishB() || writer->SelectElemB());
  EXPECT_TRUE(writer->EndElemB());
  EXPECT_FALSE(writer->StartElemB(nullptr, u"second", nullptr));
  EXPECT_EQ(Document(*writer), kDeclaration + "<r xmlns=\"urn:a\" ab=\"1\" a=\"1\">t</r>\n");

  EXPECT_EQ(Document(*Writing()), "(none)");
  EXPECT_EQ(Xml::CreateWriterToMemF(&writer, false, false, u"ANSI"), kBadParameter);
  platform::PlanFailure({platform::Operation::kMalloc});
  EXPECT_EQ(Xml::CreateWriterToMemF(&writer, false, false, u"UTF-8"), kOutOfMemory);
  EXPECT_EQ(Parse("<r/>"), kOutOfMemory);
}

TEST_F(XmlTest, SpecialEncodingCarriesNamesWithDollars) {
  auto writer = Writing();
  EXPECT_FALSE(writer->StartElemB(nullptr, u"a b", nullptr));
  writer = Writing();
  EXPECT_TRUE(writer->SetSpecialEncodingB(true));
  EXPECT_TRUE(writer->StartElemB(nullptr, u"F_$A$B", nullptr));
  auto reader = Reading(Document(*writer));
  // Without the special encoding the stored form shows: _.1 stands in front and each $ has become
  // a dot.
  EXPECT_EQ(Name(*reader), u"_.1F_.A.B");
  EXPECT_TRUE(reader->SetSpecialEncodingB(true));
  EXPECT_TRUE(reader->IsThisNameB(u"F_", u"$a$b"));
}

TEST_F(XmlTest, AFileIsReplacedOnlyByAWholeDocument) {
  Write("a.xml", "old");
  Xml::Owner xml;
  auto begin = [&] {
    ASSERT_EQ(Xml::CreateWriterToFileF(u"a.xml", &xml, false, false, u"UTF-16"), kSuccess);
    ASSERT_TRUE(xml->StartElemB(nullptr, u"r", nullptr) && xml->WriteTextB(std::u16string(100000, u'é')));
  };
  begin();
  // Dropping the writer without FinishB discards the new document.
  xml.reset();
  begin();
  platform::PlanFailure({.operation = platform::Operation::kWrite, .fail = 1, .short_count = 3});
  EXPECT_FALSE(xml->WriteTextB(std::u16string(100000, u'x')));
  // After a failed write FinishB must fail as well, or a document with a gap would replace the old
  // file.
  EXPECT_FALSE(xml->FinishB());
  xml.reset();
  EXPECT_EQ(Read("a.xml"), "old");
  EXPECT_EQ(FilesInFolder(), 1u);

  begin();
  // r was never ended, yet FinishB succeeds, and reading the file back shows a whole document.
  EXPECT_TRUE(xml->FinishB());
  ASSERT_EQ(Xml::CreateReaderFromFileF(u"D:\\A.XML", false, &xml), kSuccess);
  EXPECT_EQ(FilesInFolder(), 1u);
  std::u16string text(100000, 0);
  EXPECT_TRUE(xml->SelectElemB() && xml->ReadTextB(text.data(), 100001));
  EXPECT_TRUE(text == std::u16string(100000, u'é'));

  EXPECT_EQ(Xml::CreateReaderFromFileF(u"b.xml", false, &xml), kNotFound);
  EXPECT_EQ(Xml::CreateWriterToFileF(u"none\\b.xml", &xml, false, false, u"UTF-8"), kNotFound);
  platform::PlanFailure({.operation = platform::Operation::kRead, .pass = 2});
  EXPECT_EQ(Xml::CreateReaderFromFileF(u"a.xml", false, &xml), kInputOutputError);
}

TEST_F(XmlTest, AFileThatCannotBeReplacedIsRefusedBeforeAnythingIsWritten) {
  using namespace platform;
  Write("a.xml", "old");
  Xml::Owner writer;
  // The handle shares reading only, so the file cannot be replaced while it is held, and creating
  // the writer already reports this.
  Handle held = CreateFileW(u"a.xml", GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
  EXPECT_EQ(Xml::CreateWriterToFileF(u"a.xml", &writer, false, false, u"UTF-8"), kInUse);
  CloseHandle(held);
  ASSERT_TRUE(SetFileAttributesW(u"a.xml", FILE_ATTRIBUTE_READONLY));
  std::filesystem::create_directory(folder_ / "folder");
  for (const char16_t* path : {u"a.xml", u"folder"})
    EXPECT_EQ(Xml::CreateWriterToFileF(path, &writer, false, false, u"UTF-8"), kProtectionViolation);
  EXPECT_EQ(Read("a.xml"), "old");
  // The two entries are a.xml and the folder; no temporary file remains.
  EXPECT_EQ(FilesInFolder(), 2u);
}

}  // namespace
