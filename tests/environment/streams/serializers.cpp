/*
 * Checks which bytes the serializers put out for numbers and texts, and what they read back from
 * whole, cut-off and damaged bytes. Writer collects the output of the write callback in a string,
 * and Reader takes that string or a handmade one as input, normally with the same mode number.
 * That number modulo 16 chooses the encoding of texts, and 16 added to it turns on alignment. An
 * error stays in a serializer until it is reset, so each failing case gets new objects. The later
 * tests replace the string with a file descriptor, a stream and a byte medium.
 */
#include "environment/files/byte_medium.h"
#include "platform/runtime_files.h"
#include "tests/environment/files/file_fixture.h"
#include "zqkrnl/kxstream.h"

namespace {

using namespace std::string_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// Lets the tables give a mode as a sum, such as 18 for UTF-8 (2) with alignment (16).
constexpr FileSerializerModeE Mode(uint32_t number) { return static_cast<FileSerializerModeE>(number); }

// The base is constructed before bytes and gets only its address, so nothing may be written until
// the constructor has ended. A copied Writer would still append to the string of the first one,
// which is why the tests pass it by reference.
struct Writer : KXFileSerializerGen {
  explicit Writer(uint32_t mode) : KXFileSerializerGen(nullptr, Append, &bytes, Mode(mode), 4) {}
  // Accepts whatever it is given, so an error seen in a Writer comes from the serializer and not
  // from its output.
  static ResultCode Append(void* user, const void* data, uint32_t size) {
    static_cast<std::string*>(user)->append(static_cast<const char*>(data), size);
    return kSuccess;
  }
  std::string bytes;
};
// Passes the alignment 4 only from mode 16 on, while Writer passes it in each mode. Mode 0 must
// therefore ignore the 4 for both to agree on packed bytes.
struct Reader : KXFileSerializerMem {
  Reader(const std::string& bytes, uint32_t mode)
      : KXFileSerializerMem(bytes.data(), bytes.size(), Mode(mode), mode < 16 ? 0 : 4) {}
};

using Serializers = FileFormatTest;

// In mode 16 the values start at offsets 0, 4, 8, 16, 24 and 28, which makes 32 bytes; packed they
// take 20. A long takes four bytes in either mode.
TEST_F(Serializers, NumbersAreAlignedFromTheStartWhenTheModeSaysSo) {
  const std::pair<uint32_t, std::string> cases[] = {
      {0, "\x01\xFE\xFF\xFF\xFF\x03\0\x04\0\0\0\0\0\0\0\x05\0\0\x80\x3F"s},
      {16, "\x01\0\0\0\xFE\xFF\xFF\xFF\x03\0\0\0\0\0\0\0\x04\0\0\0\0\0\0\0\x05\0\0\0\0\0\x80\x3F"s}};
  for (const auto& [mode, bytes] : cases) {
    Writer writer(mode);
    writer.WriteF(uint8_t{1});
    writer.WriteF(-2L);
    writer.WriteF(short{3});
    writer.WriteF(4ULL);
    writer.WriteF(uint8_t{5});
    writer.WriteF(1.0f);
    EXPECT_EQ(writer.bytes, bytes);
    EXPECT_EQ(writer.GetModeE(), mode);
    // Mode 16 is filled up from 32 to 64 bytes, whereas a packed mode has to ignore the call and
    // stay at 20.
    writer.AlignF(64, false);
    EXPECT_EQ(writer.bytes.size(), mode ? 64 : bytes.size());

    Reader reader(bytes, mode);
    std::tuple<uint8_t, long, short, unsigned long long, uint8_t, float> values;
    // The comma fold runs from left to right, so the values are read in the order in which they
    // were written.
    std::apply([&](auto&... value) { (reader.ReadV(&value, kCallersPlace), ...); }, values);
    EXPECT_EQ(values, std::tuple(1, -2, 3, 4u, 5, 1.0f));
  }
}

TEST_F(Serializers, EveryTypeHasItsWidthAndItsAlignment) {
  // The single byte in front puts the value at offset 1, so in mode 16 the padding is the width
  // less one: seven zeros before a double, one before a uint16_t.
  auto check = [](auto value, const std::string& bytes) {
    for (uint32_t mode : {0, 16}) {
      Writer writer(mode);
      writer.WriteF(uint8_t{'>'});
      writer.WriteF(value);
      EXPECT_EQ(writer.bytes, ">" + std::string(mode ? bytes.size() - 1 : 0, 0) + bytes);
      uint8_t first;
      decltype(value) read{};
      Reader reader(writer.bytes, mode);
      reader.ReadF(&first);
      EXPECT_EQ(reader.ReadF(&read), kSuccess);
      EXPECT_EQ(read, value);
    }
  };
  // The s suffix is needed here because a plain literal would end at its first zero byte.
  check(-2.5, "\0\0\0\0\0\0\x04\xC0"s);
  check(-2LL, "\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF");
  check(0xF1020304UL, "\x04\x03\x02\xF1");
  check(0xF1020304U, "\x04\x03\x02\xF1");
  check(-2, "\xFE\xFF\xFF\xFF");
  check(uint16_t{0xF102}, "\x02\xF1");
}

// The text has four UTF-16 units, since the last character is a surrogate pair. The length in
// front counts units in UTF-16 but bytes in UTF-8 (2 + 3 + 4 = 9), and in mode 1 each half of the
// pair becomes a question mark.
TEST_F(Serializers, TextsInEveryEncodingAndForm) {
  const std::u16string text = u"é€\U0001F600";
  const std::string utf8 = "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
  const struct {
    uint32_t mode;
    FileStringOptE form;
    std::string bytes;  // what follows the first byte
  } cases[] = {
      {0, kStringLength32, "\x04\0\0\0"s + Utf16Bytes(text)},
      {3, kStringLength16, "\x04\0"s + Utf16Bytes(text)},
      {19, kStringFixed, "\0"s + Utf16Bytes(text)},
      {17, kStringLength16, "\0\x04\0\xE9\x80??"s},
      {1, kStringFixed, "\xE9\x80??"},
      {18, kStringLength32, "\0\0\0\x09\0\0\0"s + utf8},
      {2, kStringLength16, "\x09\0"s + utf8},
      {2, kStringFixed, utf8},
  };
  for (const auto& [mode, form, bytes] : cases) {
    SCOPED_TRACE(testing::Message() << "mode " << mode << " form " << form);
    Writer writer(mode);
    writer.WriteF(uint8_t{'>'});
    EXPECT_EQ(writer.WriteF(text.c_str(), 4, form), kSuccess);
    // This empty text follows the one under test, which is why the next check compares only the
    // start of the bytes.
    EXPECT_EQ(writer.WriteF(u""), kSuccess);
    EXPECT_THAT(writer.bytes, testing::StartsWith(">" + bytes));

    const std::u16string expected = mode % 16 == 1 ? u"é€??" : text;
    uint8_t first;
    char16_t buffer[6] = u"#####";
    Reader reader(writer.bytes, mode);
    reader.ReadF(&first);
    // The fixed form fills exactly four units and adds no terminator, so the fifth '#' survives.
    // The other forms need a fifth place for the terminator.
    EXPECT_EQ(reader.ReadF(buffer, form == kStringFixed ? 4 : 5, form), kSuccess);
    EXPECT_EQ(buffer, form == kStringFixed ? expected + u"#" : expected);
    EXPECT_EQ(reader.ReadF(buffer, 1), kSuccess);
    EXPECT_EQ(buffer, u""s);

    char16_t* block = buffer;
    Reader again(writer.bytes, mode);
    again.ReadF(&first);
    // Given the address of a pointer, ReadF supplies the block itself, and the caller has to free
    // it. The terminated form reads the same four units as the fixed one and counts the terminator
    // in its maximum of 5.
    EXPECT_EQ(again.ReadF(&block, 5, form == kStringFixed ? kStringFixedTerminated : form), kSuccess);
    EXPECT_EQ(block, expected);
    EXPECT_EQ(MemFreeF(block), kSuccess);
  }
}

// Forms 0 and 1 start with a length of 32 or 16 bits, 2 and 3 have none, and 4 is no form at all.
// In the first case two characters plus the terminator need three places, but the maximum is 2.
// Broken UTF-8 also answers kOverflow.
TEST_F(Serializers, TextsThatCannotBeReadLeaveNothing) {
  const struct {
    uint32_t mode, form, maximum;
    std::string bytes;
    ResultCode result;
  } cases[] = {
      {0, 0, 2, "\x02\0\0\0a\0b\0"s, kOverflow},
      {0, 0, 3, "\x02\0\0\0a\0b"s, kNotFound},
      {1, 1, 3, "\x02\0a"s, kNotFound},
      {2, 0, 3, "\x07\0\0\0"s, kOverflow},              // more bytes than two characters take
      {2, 1, 2, "\x04\0\xF0\x9F\x98\x80"s, kOverflow},  // two units
      {2, 2, 2, "a\xF0\x9F\x98\x80", kOverflow},        // the pair would pass the end
      {2, 3, 3, "a\xF0\x9F\x98\x80", kOverflow},
      {2, 2, 2, "\x80z", kOverflow},
      {2, 2, 2, "\xC3z", kOverflow},
      {0, 4, 2, "abcd", kBadParameter},
      {0, 3, 0, "abcd", kBadParameter},
      {2, 0, 0, "\0\0\0\0"s, kOverflow},
  };
  for (const auto& [mode, form, maximum, bytes, result] : cases) {
    // The extra element lies past the maximum and must keep its '#'. With a maximum of 0 it is
    // also the front, so even the terminator may not be written.
    std::u16string buffer(maximum + 1, u'#');
    Reader reader(bytes, mode), again(bytes, mode);
    EXPECT_EQ(reader.ReadF(buffer.data(), maximum, FileStringOptE{form}), result) << bytes;
    EXPECT_TRUE(reader.IsInErrorB());
    EXPECT_EQ(buffer.front(), maximum ? 0 : u'#');
    EXPECT_EQ(buffer.back(), u'#');
    char16_t* block = buffer.data();
    EXPECT_EQ(again.ReadF(&block, maximum, FileStringOptE{form}), result);
    EXPECT_EQ(block, nullptr);
  }
}

// A 16-bit length ends at 65535: 65536 units are too many, and 40000 accents fit as units but make
// 80000 bytes of UTF-8. A long is wider here than its four stored bytes, so 1L << 31 doesn't fit
// either.
TEST_F(Serializers, AfterAFailureNothingHappensUntilTheReset) {
  const std::u16string accents(40000, u'é'), too_long(65536, u'x');
  const std::pair<ResultCode, std::function<ResultCode(Writer&)>> cases[] = {
      {kOverflow, [&](Writer& w) { return w.WriteF(too_long.c_str(), kToTerminator, kStringLength16); }},
      {kOverflow, [&](Writer& w) { return w.WriteF(accents.c_str(), kToTerminator, kStringLength16); }},
      {kOverflow, [](Writer& w) { return w.WriteF(1L << 31); }},
      {kOverflow, [](Writer& w) { return w.WriteF(1UL << 32); }},
      {kBadParameter, [](Writer& w) { return w.WriteF(u"a", kToTerminator, kStringFixed); }},
      {kBadParameter, [](Writer& w) { return w.WriteF(u"a", 1, kStringFixedTerminated); }},
  };
  for (const auto& [result, fail] : cases) {
    Writer writer(2);
    EXPECT_EQ(fail(writer), result);
    // While the error stands, a call does nothing and answers kSuccess, so a caller must look at
    // the first result or ask IsInErrorB.
    EXPECT_EQ(fail(writer), kSuccess);
    EXPECT_EQ(writer.WriteF(7), kSuccess);
    EXPECT_EQ(SerializerMedium(writer).WriteValue(7), kDestinationFull);
    writer.ResetErrorV();
    writer.WriteF(uint8_t{'!'});
    // Only the byte written after the reset is there, so a failed write leaves no part behind, not
    // even its length.
    EXPECT_EQ(writer.bytes, "!");
  }

  const std::string bytes = "ab";
  Reader reader(bytes, 0);
  long number = 7;
  char16_t buffer[2] = u"#", *text = buffer;
  reader.ReadV(&number, kCallersPlace);
  reader.ReadV(&number, kCallersPlace);
  // The first ReadV lacks two of its four bytes and shows the one message. The later calls do
  // nothing, so text keeps its pointer, though a read that itself fails would set it to null.
  reader.ReadV(&text, 9, kCallersPlace);
  EXPECT_THAT(Shown(), ElementsAre(AllOf(HasSubstr("MODDEF"), HasSubstr("30"))));
  EXPECT_EQ(number, 7);
  EXPECT_EQ(text, buffer);
}

TEST_F(Serializers, EachMediumKnowsItsDirections) {
  int descriptor =
      platform::_wsopen(u"D:\\record", platform::_O_RDWR | platform::_O_CREAT, platform::_SH_DENYRW);
  EXPECT_EQ(KXFileSerializerStdFile(descriptor, kSerializeUtf8, 0).WriteF(u"é\U0001F600"), kSuccess);
  // Only seven of the eight bytes of 1.5 reach the file, which leaves the cut-off number that is
  // read below.
  platform::PlanFailure({.operation = platform::Operation::kWrite, .fail = 1, .short_count = 7});
  EXPECT_EQ(KXFileSerializerStdFile(descriptor, kSerializeUtf8, 0).WriteF(1.5), kDestinationFull);
  GoOnInAnotherInstance();
  // The serializers go on at the position of the descriptor, which stands at the end after the
  // writes. They also leave it open, so the test closes it.
  platform::_lseek(descriptor, 0, SEEK_SET);
  KXFileSerializerStdFile file(descriptor, kSerializeUtf8, 0);
  char16_t text[4];
  double number = 7;
  EXPECT_EQ(file.ReadF(text, 4), kSuccess);
  EXPECT_EQ(text, u"é\U0001F600"s);
  EXPECT_EQ(file.ReadF(&number), kNotFound);
  EXPECT_EQ(number, 7);  // a number that is cut off changes nothing
  platform::_close(descriptor);

  // The four char16_t of text are now used as eight bytes of memory. The 2.5 written here is what
  // over_medium reads below, so the refused write in between must not touch them.
  KXStreamMem stream(text, 8, true, false);
  KXFileSerializerMem over_stream(&stream, kSerializeDefault, 0);
  EXPECT_EQ(over_stream.WriteF(2.5), kSuccess);
  EXPECT_EQ(over_stream.ReadF(&number), kNotSupported);
  EXPECT_EQ(KXFileSerializerMem(text, 8, kSerializeDefault, 0).WriteF(1), kNotSupported);
  EXPECT_EQ(Writer(0).ReadF(&number), kNotSupported);

  MemoryMedium memory(text, 8);
  // The pointer travels as void*, which loses its type, so it is converted to the base class
  // first.
  KXFileSerializerGen over_medium(ByteMedium::ReadCallback, nullptr, static_cast<ByteMedium*>(&memory),
                                  kSerializeDefault, 0);
  EXPECT_EQ(over_medium.ReadF(&number), kSuccess);
  EXPECT_EQ(number, 2.5);
  EXPECT_EQ(over_medium.ReadF(&number), kNotFound);
  EXPECT_EQ(memory.WriteValue('x'), kDestinationFull);
}

// The results of the reads are ignored, because a damaged record may still be readable. What
// counts is that the last '#' survives. The fourth text is written in the fixed form and read in
// the terminated one, which can't be written.
TEST_F(Serializers, DamagedRecordsStayInsideTheirBuffers) {
  for (uint32_t mode : {0, 1, 2, 18, 19}) {
    Writer writer(mode);
    for (uint32_t form : {0, 1, 2, 2}) writer.WriteF(u"aé€\U0001F600", 5, FileStringOptE{form});
    ForEachDamage(writer.bytes, [&](const std::string& bytes) {
      Reader reader(bytes, mode);
      for (uint32_t form : {0, 1, 2, 3}) {
        const uint32_t maximum = form == kStringFixed ? 5 : 6;
        std::u16string buffer(maximum + 1, u'#');
        reader.ReadF(buffer.data(), maximum, FileStringOptE{form});
        EXPECT_EQ(buffer.back(), u'#');
      }
    });
  }
}

}  // namespace
