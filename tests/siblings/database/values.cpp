#include "siblings/database/values.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <random>

#include "platform/code_page.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fld.h"

namespace siblings {
namespace {

std::string Narrow(std::u16string_view text) { return platform::Utf8(text); }

// Returns "int 5", "real 1.5", "text AB", "bytes AB" or "null".
std::string Describe(const DbValue& value) {
  switch (value.kind) {
    case DbValue::Kind::kNull:
      return "null";
    case DbValue::Kind::kInteger:
      return "int " + std::to_string(value.integer);
    case DbValue::Kind::kReal:
      return "real " + std::to_string(value.real);
    case DbValue::Kind::kText:
      return "text " + std::string(value.bytes);
    default:
      return "bytes " + std::string(value.bytes);
  }
}

std::string Read(uint32_t type, const void* buffer, uint32_t length = 0) {
  std::string storage;
  DbValue value;
  ResultCode code = ReadInput(type, buffer, length, storage, value);
  return code == kSuccess ? Describe(value) : "code " + std::to_string(code);
}

TEST(DbInput, TakesTextsWithoutTheirTrailingBlanks) {
  EXPECT_EQ(Read(kFldAlphanumeric, u"  Café  "), "text   Café");
  EXPECT_EQ(Read(kFldMemo, u"ABCDEF", 3), "text ABC");
  EXPECT_EQ(Read(kFldAlphanumeric, u"AB\0CD", 5), "text AB");
  EXPECT_EQ(Read(kFldAlphanumeric, u"     "), "null");
  EXPECT_EQ(Read(kFldAlphanumeric, u""), "null");
  EXPECT_EQ(Read(kFldAlphanumeric, u"\xD83D"), "text \xEF\xBF\xBD");
  EXPECT_EQ(Read(kFldUpperAlphanumeric, u"007"), "text 007");
}

TEST(DbInput, TakesNumbersAsNumbersWhereNothingIsLost) {
  struct Case {
    const char16_t* text;
    const char* value;
  };
  constexpr Case kCases[] = {
      {u"0", "int 0"},
      {u"-42   ", "int -42"},
      {u" 1 234", "int 1234"},
      {u"007", "int 7"},
      {u"9223372036854775807", "int 9223372036854775807"},
      {u"9223372036854775808", "text 9223372036854775808"},
      {u"12.50", "real 12.500000"},
      {u".5", "real 0.500000"},
      {u"3.00", "int 3"},
      {u"1234567890123.25", "real 1234567890123.250000"},
      {u"12345678901234.56", "text 12345678901234.56"},
      {u"1e5", "text 1e5"},
      {u"1,5", "text 1,5"},
      {u"-", "text -"},
      {u"A 1", "text A 1"},
      {u"   ", "null"},
  };
  for (const Case& test : kCases) EXPECT_EQ(Read(kFldDecimal, test.text), test.value);
}

TEST(DbInput, StoresDaysAndTimesWithoutWhatTheyDoNotHave) {
  _DatePacketS moment{2024, 2, 29, 7, 8, 9};
  EXPECT_EQ(Read(kFldDate, &moment), "text 2024-02-29");
  EXPECT_EQ(Read(kFldTime, &moment), "text 07:08:09");
  EXPECT_EQ(Read(kFldDateTime, &moment), "text 2024-02-29 07:08:09");

  _DatePacketS blank{0x2020, 0x2020, 0x2020, 0x2020, 0x2020, 0x2020};
  EXPECT_EQ(Read(kFldDate, &blank), "null");
  for (_DatePacketS wrong :
       {_DatePacketS{2023, 2, 29, 0, 0, 0}, {2024, 13, 1, 0, 0, 0}, {0, 0, 0, 0, 0, 0}}) {
    EXPECT_EQ(Read(kFldDate, &wrong), "code 14");
    EXPECT_EQ(Read(kFldTime, &wrong), "text 00:00:00") << "a time's day doesn't count";
  }
  _DatePacketS late{2024, 1, 1, 24, 0, 0};
  EXPECT_EQ(Read(kFldTime, &late), "code 14");
  EXPECT_EQ(Read(kFldDate, &late), "text 2024-01-01");
}

TEST(DbInput, TakesRawDataAsItIs) {
  EXPECT_EQ(Read(kFldRaw, "A\0 ", 3), std::string("bytes A\0 ", 9));
  EXPECT_EQ(Read(kFldRaw, "ABC", 0), "null");
}

// Writes the value into a buffer of `width` units with a guard after it, and returns the buffer with "_" for
// blanks.
std::string Written(const DbValue& value, uint32_t type, uint32_t width, uint32_t* length = nullptr) {
  std::u16string buffer(width + 1, u'#');
  uint32_t ignored;
  ResultCode code = WriteOutput(value, type, buffer.data(), width, length ? *length : ignored);
  EXPECT_EQ(buffer[width], u'#') << "nothing is written behind the buffer";
  if (code != kSuccess) return "code " + std::to_string(code);
  buffer.resize(width);
  std::replace(buffer.begin(), buffer.end(), u' ', u'_');
  return Narrow(buffer);
}

TEST(DbOutput, FillsTextsUpWithBlanks) {
  uint32_t length = 99;
  EXPECT_EQ(Written(DbValue::Text("Été "), kFldAlphanumeric, 6, &length), "Été___");
  EXPECT_EQ(length, 4u) << "stored blanks count";
  EXPECT_EQ(Written(DbValue::Text("ABCDEF"), kFldAlphanumeric, 4, &length), "ABCD");
  EXPECT_EQ(length, 4u);
  EXPECT_EQ(Written(DbValue::Null(), kFldAlphanumeric, 3, &length), "___");
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(Written(DbValue::Text("é"), kFldAlphanumeric, 0, &length), "");
}

TEST(DbOutput, CutsNoCharacterInTwo) {
  uint32_t length = 0;
  EXPECT_EQ(Written(DbValue::Text("AB😀"), kFldMemo, 3, &length), "AB_");
  EXPECT_EQ(length, 2u);
  EXPECT_EQ(Written(DbValue::Text("A😀é"), kFldMemo, 3, &length), "A😀");
  EXPECT_EQ(length, 3u);
  EXPECT_EQ(Written(DbValue::Text("éééé"), kFldMemo, 3, &length), "ééé");
}

TEST(DbOutput, WritesPlainDecimalNumbers) {
  struct Case {
    double value;
    const char* text;
  };
  constexpr Case kCases[] = {
      {0.1 + 0.2, "0.3"},
      {100.0, "100"},
      {-0.0, "0"},
      {-12.5, "-12.5"},
      {0.001, "0.001"},
      {1.0 / 3, "0.333333333333333"},
      {1e20, "100000000000000000000"},
      {123456789012345678.0, "123456789012346000"},
      {1.5e-7, "0.00000015"},
      {-1234567.891, "-1234567.891"},
      {99999999999999.95, "100000000000000"},
  };
  for (const Case& test : kCases) {
    std::string text = Written(DbValue::Real(test.value), kFldDecimal, 30);
    EXPECT_EQ(text.substr(0, text.find('_')), test.text);
  }
  EXPECT_EQ(Written(DbValue::Integer(std::numeric_limits<int64_t>::min()), kFldNumber, 20),
            "-9223372036854775808");
  EXPECT_EQ(Written(DbValue::Text("+12345678901234567890.1200 "), kFldCurrency, 24),
            "12345678901234567890.12_");
  EXPECT_EQ(Written(DbValue::Text("1.5E3"), kFldDecimal, 6), "1500__");
  EXPECT_EQ(Written(DbValue::Text("N/A"), kFldDecimal, 6), "N/A___");
}

TEST(DbOutput, RoundsFractionsButNeverCutsAnAmount) {
  struct Case {
    double value;
    uint32_t width;
    const char* text;
  };
  constexpr Case kCases[] = {
      {1234.567, 7, "1234.57"}, {1234.567, 6, "1234.6"}, {1234.567, 5, "1235_"}, {1234.567, 4, "1235"},
      {9999.5, 4, "code 27"},   {9999.96, 6, "10000_"},  {-0.004, 5, "0____"},   {-99.96, 5, "-100_"},
      {12345, 4, "code 27"},    {12345, 3, "123"},       {999.6, 3, "999"},      {12.5, 3, "13_"},
      {1e300, 50, "code 27"},
  };
  for (const Case& test : kCases)
    EXPECT_EQ(Written(DbValue::Real(test.value), kFldDecimal, test.width), test.text) << test.value;
  EXPECT_EQ(Written(DbValue::Integer(123456), kFldAlphanumeric, 5), "code 27") << "a text of a number, too";
  EXPECT_EQ(Written(DbValue::Real(std::numeric_limits<double>::infinity()), kFldDecimal, 20), "code 27");
}

std::vector<uint16_t> ReadBack(const DbValue& value, uint32_t type, uint32_t* length = nullptr) {
  std::vector<uint16_t> packet(6);
  uint32_t ignored;
  EXPECT_EQ(WriteOutput(value, type, packet.data(), 12, length ? *length : ignored), kSuccess);
  return packet;
}

TEST(DbOutput, ReadsDatesOfSeveralForms) {
  using Packet = std::vector<uint16_t>;
  struct Case {
    const char* stored;
    uint32_t type;
    Packet packet;
  };
  const Case kCases[] = {
      {"2024-02-29 07:08:09", kFldDateTime, {2024, 2, 29, 7, 8, 9}},
      {"2024-02-29 07:08:09", kFldDate, {2024, 2, 29, 0, 0, 0}},
      {"2024-02-29 07:08:09", kFldTime, {1980, 1, 1, 7, 8, 9}},
      {"2024/02/29T07:08", kFldDateTime, {2024, 2, 29, 7, 8, 0}},
      {"2024-02-29", kFldDate, {2024, 2, 29, 0, 0, 0}},
      {"07:08", kFldTime, {1980, 1, 1, 7, 8, 0}},
      {"07:08:09", kFldDateTime, {1980, 1, 1, 7, 8, 9}},
      {"2023-02-29", kFldDate, {2023, 2, 29, 0, 0, 0}},
      {"soon", kFldDate, {0, 0, 0, 0, 0, 0}},
      {"soon", kFldTime, {0, 0, 0, 0, 0, 0}},
      {"99999999999-1", kFldDate, {0xFFFF, 1, 0, 0, 0, 0}},
  };
  uint32_t length = 0;
  for (const Case& test : kCases) {
    EXPECT_EQ(ReadBack(DbValue::Text(test.stored), test.type, &length), test.packet) << test.stored;
    EXPECT_EQ(length, 12u);
  }
  EXPECT_EQ(ReadBack(DbValue::Null(), kFldDate, &length), Packet(6, 0x2020));
  EXPECT_EQ(length, 0u);
}

TEST(DbOutput, FillsRawDataUpWithZeros) {
  char buffer[] = "######";
  uint32_t length = 0;
  EXPECT_EQ(WriteOutput(DbValue::Bytes({"A\0B", 3}), kFldRaw, buffer, 5, length), kSuccess);
  EXPECT_EQ(std::string_view(buffer, 6), std::string_view("A\0B\0\0#", 6));
  EXPECT_EQ(length, 3u);
}

// Random values are written into buffers of random widths, which then serve as inputs.
TEST(DbOutput, BearsAnyValue) {
  constexpr std::string_view kPieces[] = {"-", "+", ".", "0", "9", "12",   "5", "e",
                                          " ", ":", "/", "é", "😀", "\xE2", "A"};
  std::mt19937 random(1);
  for (int round = 0; round < 100000; ++round) {
    std::string text;
    for (unsigned count = random() % 12; count > 0; --count) text += kPieces[random() % std::size(kPieces)];
    const DbValue kValues[] = {
        DbValue::Null(), DbValue::Integer(static_cast<int64_t>(random()) * random()),
        DbValue::Real(std::ldexp(static_cast<double>(random()), static_cast<int>(random() % 300) - 150)),
        DbValue::Text(text), DbValue::Bytes(text)};
    const DbValue& value = kValues[random() % std::size(kValues)];
    uint32_t type = 1 + random() % 21, length = 0;
    uint32_t width = DbTypeStoreU(type) == 2 ? 12 : random() % 24;
    // The width of raw data and dates counts bytes.
    size_t units = type == kFldRaw ? (width + 1) / 2 : DbTypeStoreU(type) == 2 ? 6 : width;
    auto buffer = std::make_unique<char16_t[]>(units);
    ResultCode result = WriteOutput(value, type, buffer.get(), width, length);
    ASSERT_LE(length, width);
    if (result != kSuccess || length == 0) continue;

    std::string storage;
    DbValue back;
    ReadInput(type, buffer.get(), length, storage, back);
  }
}

TEST(DbColumn, HasTheFieldTypeOfItsDeclaration) {
  struct Case {
    const char* declared;
    const char16_t* expression;
    uint32_t type, size;
  };
  constexpr Case kCases[] = {
      {"VARCHAR(30)", u"NAME", 9, 30},
      {"varchar(256)", u"NAME", 20, 256},
      {"TEXT", u"NOTE", 20, 32767},
      {"INTEGER", u"ID", 1, 12},
      {"BIGINT", u"ID", 1, 20},
      {"NUMBER(8)", u"N", 1, 9},
      {"DECIMAL(10,2)", u"N", 2, 12},
      {"NUMERIC", u"N", 2, 20},
      {"DOUBLE PRECISION", u"N", 2, 24},
      {"DATE", u"D", 6, 12},
      {"TIME", u"D", 7, 12},
      {"TIMESTAMP", u"D", 21, 12},
      {"DATETIME", u"D", 21, 12},
      {"BLOB(128)", u"B", 16, 128},
      {"BLOB", u"B", 16, 32767},
      {"INTEGER", u"T.ROWID", 9, 18},
      {"", u"COUNT(*)", 2, 20},
      {"", u"PRICE*(1+RATE)", 2, 20},
      {"", u"A||'-'||(B+1)", 9, 255},
      {"", u"UPPER(NAME)", 9, 255},
      {"", u"", 9, 255},
  };
  for (const Case& test : kCases) {
    ColumnShape shape = ShapeOfColumn(test.declared, test.expression);
    EXPECT_EQ(shape.type, test.type) << test.declared << Narrow(test.expression);
    EXPECT_EQ(shape.size, test.size) << test.declared << Narrow(test.expression);
  }
}

TEST(DbFieldType, HasAFormOfStorageAndAClass) {
  for (uint32_t type = 1; type <= 21; ++type) {
    bool is_date = type == kFldDate || type == kFldTime || type == kFldDateTime;
    EXPECT_EQ(DbTypeStoreU(type), is_date ? 2u : 1u);
  }
  EXPECT_EQ(DbTypeStoreU(0), 0u);
  EXPECT_EQ(DbTypeStoreU(22), 0u);
  EXPECT_EQ(DbTypeClassU(kFldLogical), 1u);
  EXPECT_EQ(DbTypeClassU(kFldTime), 2u);
  EXPECT_EQ(DbTypeClassU(kFldRaw), 3u);
}

}  // namespace
}  // namespace siblings
