#include "zqkrnl/strcode.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using Bytes = std::vector<uint8_t>;
using std::u16string;

using Hexadecimal = WithInstance;

TEST_F(Hexadecimal, ReadsBytesWithBlanksAndCommasBetween) {
  struct Case {
    const char16_t* text;
    int32_t answer;
    Bytes bytes;
  };
  const Case cases[] = {
      {u"0A FF,10", 0, {0x0A, 0xFF, 0x10}},
      {u" ,0aff, ", 0, {0x0A, 0xFF}},
      {u"", 0, {}},
      {u"0 A", -1, {}},
      {u"ABC", -1, {}},
      {u"0G", -1, {}},
      {u"\u0130\u0130", -1, {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)));
    uint8_t* block = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(StrCnvHexCompressedF(c.text, &block, &size), c.answer);
    EXPECT_EQ(block != nullptr, c.answer == 0);
    if (!block) continue;
    EXPECT_EQ(Bytes(block, block + size), c.bytes);
    EXPECT_EQ(MemFreeF(block), kSuccess);
  }
}

TEST_F(Hexadecimal, StaysWithinTheCallersBuffer) {
  uint8_t buffer[] = {7, 7, 7};
  uint8_t* bytes = buffer;
  uint32_t size = 2;
  EXPECT_EQ(StrCnvHexCompressedF(u"010203", &bytes, &size), -1);
  EXPECT_EQ(buffer[2], 7);
  EXPECT_EQ(StrCnvHexCompressedF(u"0102 ", &bytes, &size), 0);
  EXPECT_EQ(size, 2u);
}

TEST_F(Hexadecimal, WritesPairsWithBlanks) {
  const uint8_t bytes[] = {0x0A, 0xFF, 0x10};
  char16_t* block = nullptr;
  EXPECT_EQ(StrCnvHexExpandedF(bytes, 3, &block, 0), 0);
  EXPECT_EQ(u16string(block), u"0A FF 10");
  EXPECT_EQ(MemFreeF(block), kSuccess);

  char16_t buffer[] = u"#########";
  char16_t* text = buffer;
  EXPECT_EQ(StrCnvHexExpandedF(bytes, 3, &text, 8), -1);
  EXPECT_EQ(StrCnvHexExpandedF(bytes, 0, &text, 0), -1) << "no room for a terminator";
  EXPECT_EQ(buffer[0], u'#');
  EXPECT_EQ(StrCnvHexExpandedF(bytes, 3, &text, 9), 0);
  EXPECT_EQ(u16string(buffer), u"0A FF 10");
  EXPECT_EQ(StrCnvHexExpandedF(bytes, 0, &text, 1), 0);
  EXPECT_EQ(u16string(buffer), u"");
}

TEST_F(Hexadecimal, TheXmlFormTakesCapitalsOnly) {
  uint8_t bytes[] = {0, 0, 0};
  EXPECT_EQ(StrCnvXmlHexToBinF(u"0A9F", 4, bytes), kSuccess);
  EXPECT_EQ(bytes[0], 0x0A);
  EXPECT_EQ(bytes[1], 0x9F);
  EXPECT_EQ(StrCnvXmlHexToBinF(u"110a", 4, bytes), kBadParameter);
  EXPECT_EQ(bytes[0], 0x11);
  EXPECT_EQ(StrCnvXmlHexToBinF(u"0A1", 3, bytes), kBadParameter);

  char16_t text[7];
  const uint8_t source[] = {0x0A, 0xFF, 0x10};
  StrCnvBinToXmlHexV(source, 3, text);
  EXPECT_EQ(u16string(text), u"0AFF10");
}

TEST(Base32, CarriesFiveBitsACharacter) {
  struct Case {
    Bytes bytes;
    const char16_t* text;
  };
  const Case cases[] = {{{0, 0}, u"WW"}, {{0xFF, 0xFF}, u"VVV"}, {{1, 0}, u"XW"}, {{0x52, 0x06}, u"YY"}};
  for (const Case& c : cases) {
    char16_t text[4];
    StrCnvToBase32V(c.bytes.data(), text, static_cast<uint32_t>(u16string(c.text).size()));
    EXPECT_EQ(u16string(text), c.text);
  }
  uint8_t bytes[2] = {};
  EXPECT_EQ(StrCnvFromBase32F(u"yy", bytes, 2), 0);
  EXPECT_EQ(bytes[0] + bytes[1] * 256, 18 + 18 * 32);
  for (const char16_t* bad : {u"0W", u"1W", u"IW", u"oW", u"W[", u"W", u"W\u0141"}) {
    EXPECT_EQ(StrCnvFromBase32F(bad, bytes, 2), -1) << testing::PrintToString(u16string(bad));
  }
}

TEST(Base64, IsStrictAboutPaddingAndAllowsWhiteSpace) {
  struct Case {
    const char16_t* text;
    const char* bytes;  // null: not base64
  };
  const Case cases[] = {
      {u"YWJj", "abc"},    {u"YWI=", "ab"},       {u"YQ==", "a"},          {u"", ""},
      {u" \r\n", ""},      {u"YW Jj\r\n", "abc"}, {u"YQ =\t=\n", "a"},     {u"YWJjYQ==", "abca"},
      {u"YQ=", nullptr},   {u"Y=Q=", nullptr},    {u"YQ", nullptr},        {u"YQ===", nullptr},
      {u"=", nullptr},     {u"YWJj=", nullptr},   {u"====", nullptr},      {u"YQ==YQ==", nullptr},
      {u"YWI=x", nullptr}, {u"YW-j", nullptr},    {u"YW\u0141j", nullptr}, {u"YWI==", nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)));
    uint32_t size = StrCnvFromBase64U(c.text, nullptr);
    EXPECT_EQ(size, c.bytes ? std::strlen(c.bytes) : kNotBase64);
    if (!c.bytes) continue;
    std::string bytes(size + 1, '#');
    EXPECT_EQ(StrCnvFromBase64U(c.text, reinterpret_cast<uint8_t*>(bytes.data())), size);
    EXPECT_EQ(bytes, c.bytes + std::string("#"));
  }
}

TEST(Encodings, AnyBytesComeBack) {
  std::mt19937 random(3);
  for (uint32_t size = 0; size < 200; ++size) {
    Bytes bytes(size), back(size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());

    uint32_t length = StrCnvToBase64U(bytes.data(), size, nullptr);
    auto text = std::make_unique<char16_t[]>(length + 1);  // of the exact size, for the sanitizer
    EXPECT_EQ(StrCnvToBase64U(bytes.data(), size, text.get()), length);
    EXPECT_EQ(u16string(text.get()).size(), length);
    EXPECT_EQ(StrCnvFromBase64U(text.get(), back.data()), size);
    EXPECT_EQ(back, bytes);

    text = std::make_unique<char16_t[]>(2 * size + 1);
    StrCnvBinToXmlHexV(bytes.data(), size, text.get());
    back.assign(size, 0);
    EXPECT_EQ(StrCnvXmlHexToBinF(text.get(), 2 * size, back.data()), kSuccess);
    EXPECT_EQ(back, bytes);

    const uint32_t characters = size * 8 / 5;  // all whole groups of 5 bits
    const uint32_t used = (characters * 5 + 7) / 8;
    text = std::make_unique<char16_t[]>(characters + 1);
    StrCnvToBase32V(bytes.data(), text.get(), characters);
    auto part = std::make_unique<uint8_t[]>(used);
    EXPECT_EQ(StrCnvFromBase32F(text.get(), part.get(), characters), 0);
    auto again = std::make_unique<char16_t[]>(characters + 1);
    StrCnvToBase32V(part.get(), again.get(), characters);
    EXPECT_EQ(u16string(again.get()), text.get());
  }
}

TEST(Encodings, AnyTextIsReadWithinTheRoomItAskedFor) {
  std::mt19937 random(5);
  const u16string alphabet = u"AZaz09+/==  ,\nfF\u0141";
  for (int round = 0; round < 20'000; ++round) {
    u16string text(random() % 24, 0);
    for (char16_t& c : text) c = alphabet[random() % alphabet.size()];

    uint32_t size = StrCnvFromBase64U(text.c_str(), nullptr);
    if (size != kNotBase64) {
      auto bytes = std::make_unique<uint8_t[]>(size);
      EXPECT_EQ(StrCnvFromBase64U(text.c_str(), bytes.get()), size);
    }
    uint32_t room = random() % 8;
    auto buffer = std::make_unique<uint8_t[]>(room);
    uint8_t* bytes = buffer.get();
    uint32_t count = room;
    if (StrCnvHexCompressedF(text.c_str(), &bytes, &count) == 0) {
      EXPECT_LE(count, room);
    }
    auto exact = std::make_unique<uint8_t[]>(text.size() / 2);
    StrCnvXmlHexToBinF(text.c_str(), static_cast<uint32_t>(text.size()), exact.get());
    auto base32 = std::make_unique<uint8_t[]>((text.size() * 5 + 7) / 8);
    StrCnvFromBase32F(text.c_str(), base32.get(), static_cast<uint32_t>(text.size()));
  }
}

TEST(TextHash, IsTheSameForEveryCaseWhenAsked) {
  EXPECT_EQ(StrComputeStrHashU(u"", 0), 5381u);
  EXPECT_EQ(StrComputeStrHashU(u"", 1), 5381u);
  EXPECT_EQ(StrComputeStrHashU(u"a", 0), 177604u);
  EXPECT_EQ(StrComputeStrHashU(u"A", 0), 177636u);
  EXPECT_EQ(StrComputeStrHashU(u"a", 1), 177636u);
}

}  // namespace
