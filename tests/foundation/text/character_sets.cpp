#include "zqkrnl/strcnv.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using namespace std::string_literals;
using std::string;
using std::u16string;

// Returns the content of a block that a conversion has returned, and frees the block.
template <class Unit>
std::basic_string<Unit> Take(Unit* block, uint32_t size) {
  EXPECT_NE(block, nullptr);
  if (!block) return {};
  std::basic_string<Unit> text(block, size);
  MemFreeF(block);
  return text;
}

string ToUtf8(const u16string& text) {
  uint32_t size = 0;
  char* block = StrCnvUTF16ToUTF8Psz(text.data(), static_cast<uint32_t>(text.size()), &size);
  return Take(block, size);
}
u16string FromUtf8(const string& text) {
  uint32_t count = 0;
  char16_t* block = StrCnvUTF8ToUTF16Psz(text.data(), static_cast<uint32_t>(text.size()), &count);
  return Take(block, count);
}
// Returns the converted text without the zero byte that ends it.
string AnsiToUtf8(const string& text) {
  uint32_t size = 0;
  char* block = StrCnvAnsiToUTF8Psz(text.data(), static_cast<uint32_t>(text.size()), &size);
  return Take(block, size - 1);
}
string Utf8ToAnsi(const string& text) {
  uint32_t size = 0;
  char* block = StrCnvUTF8ToAnsiPsz(text.data(), static_cast<uint32_t>(text.size()), &size);
  return Take(block, size - 1);
}

using CharacterSets = WithInstance;

TEST_F(CharacterSets, AFrenchTextWithEuroAndEmojiComesBackFromUtf8) {
  const u16string text = u"Où est l’œuvre à 5 € ? 😀";
  EXPECT_EQ(FromUtf8(ToUtf8(text)), text);
  EXPECT_EQ(StrCnvUTF8ToUTF16U("\xF0\x9F\x98\x80", 4, nullptr), 2u) << "an emoji is two units";
}

TEST_F(CharacterSets, WithoutTheEmojiItComesBackFromAnsiToo) {
  const u16string text = u"Où est l’œuvre à 5 € ?";
  const auto length = static_cast<uint32_t>(text.size());
  string ansi(length, 0);
  EXPECT_EQ(StrCnvUnicodeToAnsiF(text.data(), length, ansi.data()), kSuccess);
  u16string back(length, 0);
  EXPECT_EQ(StrCnvAnsiToUnicodeV(ansi.data(), length, back.data()), length);
  EXPECT_EQ(back, text);
  EXPECT_EQ(AnsiToUtf8(ansi), ToUtf8(text));
  EXPECT_EQ(Utf8ToAnsi(ToUtf8(text)), ansi);
}

TEST_F(CharacterSets, WhatAnsiLacksBecomesQuestionMarks) {
  char ansi[] = "####";
  EXPECT_EQ(StrCnvUnicodeToAnsiF(u"aЖ😀", 4, ansi), kSuccess);
  EXPECT_STREQ(ansi, "a???");
  EXPECT_EQ(Utf8ToAnsi("a\xF0\x9F\x98\x80z"), "a??z");
}

TEST_F(CharacterSets, LengthToTerminatorIncludesIt) {
  EXPECT_EQ(StrGetUTF8CharCountU("é", 2), 1u);
  EXPECT_EQ(StrGetUTF8CharCountU("é", kToTerminator), 2u);
  EXPECT_EQ(StrGetUTF16ToUTF8SizeU(u"é", kToTerminator), 3u);
  EXPECT_EQ(StrCnvUTF8ToUTF16U("é", kToTerminator, nullptr), 2u);
  EXPECT_EQ(StrCnvUTF16ToUTF8U(u"é", kToTerminator, nullptr), 3u);
  EXPECT_EQ(StrCnvUTF8ToAnsiU("é", kToTerminator, nullptr), 2u);
  EXPECT_EQ(StrCnvAnsiToUTF8U("\xE9", kToTerminator, nullptr), 3u);
  char16_t wide[3] = {u'#', u'#', u'#'};
  EXPECT_EQ(StrCnvAnsiToUnicodeV("\xE9", kToTerminator, wide), 2u);
  EXPECT_EQ(u16string(wide, 3), u"é\0#"s);

  uint32_t size = 0;
  EXPECT_EQ(Take(StrCnvUTF8ToAnsiPsz("café", kToTerminator, &size), 6), "caf\xE9\0\0"s);
  EXPECT_EQ(size, 6u);
  EXPECT_EQ(Take(StrCnvAnsiToUTF8Psz("\x80", kToTerminator, &size), 4), "\xE2\x82\xAC\0"s)
      << "an ANSI text ends before its terminator here";
  EXPECT_EQ(size, 4u);
}

TEST_F(CharacterSets, EmptyTextsGiveNullOrASingleZero) {
  uint32_t size = 7;
  EXPECT_EQ(StrCnvUTF16ToUTF8Psz(u"x", 0, &size), nullptr);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(StrCnvUTF8ToUTF16Psz("x", 0, nullptr), nullptr);
  EXPECT_EQ(Take(StrCnvAnsiToUTF8Psz("x", 0, &size), 1), "\0"s);
  EXPECT_EQ(size, 1u);
  EXPECT_EQ(Take(StrCnvUTF8ToAnsiPsz("x", 0, &size), 1), "\0"s);
  EXPECT_EQ(size, 1u);
  char buffer = '#';
  EXPECT_EQ(StrCnvUnicodeToAnsiF(u"x", 0, &buffer), kSuccess);
  EXPECT_EQ(StrCnvUTF16ToUTF8U(u"x", 0, &buffer), 0u);
  EXPECT_EQ(StrCnvUTF8ToAnsiU("x", 0, &buffer), 0u);
  EXPECT_EQ(buffer, '#');
}

TEST_F(CharacterSets, AnsiAndUtf8ConvertInTheirOwnBuffer) {
  string ansi, utf8;
  for (int i = 0; i < 40'000; ++i) {
    ansi += i % 7 ? "a" : i % 2 ? "\x80" : "\xE9";
    utf8 += i % 7 ? "a" : i % 2 ? "€" : "é";
  }
  string text = ansi;
  text.resize(utf8.size());
  EXPECT_EQ(StrCnvAnsiToUTF8U(text.data(), 40'000, text.data()), utf8.size());
  EXPECT_EQ(text, utf8);
  EXPECT_EQ(StrCnvUTF8ToAnsiU(text.data(), static_cast<uint32_t>(text.size()), text.data()), 40'000u);
  text.resize(40'000);
  EXPECT_EQ(text, ansi);
}

TEST_F(CharacterSets, TellsAsciiFromTheRest) {
  EXPECT_TRUE(StrIsUTF8StrAnsiB(""));
  EXPECT_TRUE(StrIsUTF8StrAnsiB("plain \x7F"));
  EXPECT_FALSE(StrIsUTF8StrAnsiB("caf\xE9"));
}

TEST_F(CharacterSets, AnyBytesAreReadAndNothingIsWrittenBehindTheAnsweredSize) {
  std::mt19937 random(7);
  for (int round = 0; round < 3000; ++round) {
    // Bytes of all kinds, with many starts and continuations of characters among them.
    string bytes(random() % (round % 100 ? 60 : 50'000), 0);
    for (char& byte : bytes) byte = static_cast<char>(random() % 3 ? 0x80 + random() % 0x80 : random());
    const auto length = static_cast<uint32_t>(bytes.size());

    uint32_t units = StrCnvUTF8ToUTF16U(bytes.data(), length, nullptr);
    auto wide = std::make_unique<char16_t[]>(units);  // of the exact size, for the sanitizer
    EXPECT_EQ(StrCnvUTF8ToUTF16U(bytes.data(), length, wide.get()), units);
    auto narrow = std::make_unique<char[]>(units);
    EXPECT_EQ(StrCnvUTF8ToAnsiU(bytes.data(), length, narrow.get()), units);
    auto whole = std::make_unique<char[]>(units);
    StrCnvUnicodeToAnsiF(wide.get(), units, whole.get());
    EXPECT_EQ(string(narrow.get(), units), string(whole.get(), units)) << "pieces join without a seam";

    uint32_t size = StrCnvAnsiToUTF8U(bytes.data(), length, nullptr);
    auto utf8 = std::make_unique<char[]>(size);
    EXPECT_EQ(StrCnvAnsiToUTF8U(bytes.data(), length, utf8.get()), size);
    EXPECT_EQ(Utf8ToAnsi(string(utf8.get(), size)), bytes);
  }
}

}  // namespace
