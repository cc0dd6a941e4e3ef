/*
 * Tests the conversions between bytes and UTF-16 text for the ANSI and UTF-8 code pages. Two
 * helpers convert in two steps, first asking for the size and then filling a buffer, and check
 * each result in an exact and in a larger buffer. The tests go from tables of single characters
 * and broken sequences to long random texts, which are built from pieces known in both encodings,
 * so that the expected text doesn't come from the code under test. The last ones cover buffers
 * that are too small and inputs that end at a terminator. The random generators have fixed seeds,
 * so a failure can be repeated.
 */
#include "platform/code_page.h"

#include <gtest/gtest.h>

#include <random>
#include <span>
#include <tuple>

namespace platform {
namespace {

using namespace std::literals;

// Converts with exactly the room that the conversion asks for, and returns an empty text if it fails. Checks
// that with more room the rest of the buffer stays as it was.
std::u16string ToWide(uint32_t code_page, std::string_view bytes, uint32_t flags = 0) {
  int length = static_cast<int>(bytes.size());
  int size = MultiByteToWideChar(code_page, flags, bytes.data(), length, nullptr, 0);
  // The larger buffer is filled with '#', so any write after the result shows. For a result of 3
  // units it has 303, of which the last 300 must still be '#'.
  std::u16string text(size, 0), roomy(size + 300, u'#');
  // Size 0 stands for empty input as well as for a refused one. The calls below must be skipped
  // then, since a size of 0 would only ask for the length again.
  if (size == 0) return text;
  EXPECT_EQ(MultiByteToWideChar(code_page, flags, bytes.data(), length, text.data(), size), size);
  EXPECT_EQ(MultiByteToWideChar(code_page, flags, bytes.data(), length, roomy.data(), size + 300), size);
  EXPECT_EQ(roomy, text + std::u16string(300, u'#'));
  return text;
}

// The way back from ToWide, with the same checks. It passes no flags and no default character, so
// a character without a form in the code page is replaced and not reported.
std::string ToBytes(uint32_t code_page, std::u16string_view text) {
  int length = static_cast<int>(text.size());
  int size = WideCharToMultiByte(code_page, 0, text.data(), length, nullptr, 0);
  std::string bytes(size, 0), roomy(size + 300, '#');
  if (size == 0) return bytes;
  EXPECT_EQ(WideCharToMultiByte(code_page, 0, text.data(), length, bytes.data(), size), size);
  EXPECT_EQ(WideCharToMultiByte(code_page, 0, text.data(), length, roomy.data(), size + 300), size);
  EXPECT_EQ(roomy, bytes + std::string(300, '#'));
  return bytes;
}

TEST(Ansi, EveryByteIsOneCharacterAndComesBack) {
  std::string bytes;
  for (int i = 0; i < 256; ++i) bytes += static_cast<char>(i);
  std::u16string text = ToWide(kAnsi, bytes);
  ASSERT_EQ(text.size(), 256u);
  // Only the bytes 0x80 to 0x9F differ from the character of the same number. The five among them
  // that have no printable character become control characters of their own number, which is what
  // lets all 256 come back.
  EXPECT_EQ(text.substr(0x80, 0x20), u"€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008DŽ\u008F\u0090‘’“”•–—˜™š›œ\u009Dž\u0178");
  EXPECT_EQ(text[0xE9], u'é');
  EXPECT_EQ(ToBytes(kAnsi, text), bytes);
}

TEST(Ansi, ACharacterWithoutAFormIsOneDefaultCharacterPerUnit) {
  // The buffer is zeroed because a conversion with an explicit length writes no terminator, which
  // EXPECT_STREQ needs.
  char bytes[8] = {};
  bool default_used = false;
  // The emoji is a surrogate pair, so the text has 4 units: "a" stays, and the omega and both
  // halves give one '?' each.
  EXPECT_EQ(WideCharToMultiByte(kAnsi, 0, u"aΩ😀", 4, bytes, 8, nullptr, &default_used), 4);
  EXPECT_STREQ(bytes, "a???");
  EXPECT_TRUE(default_used);
  // Characters that look alike don't stand for each other.
  EXPECT_EQ(WideCharToMultiByte(kAnsi, 0, u"\u0080Ａ", 2, bytes, 8, "_", nullptr), 2);
  EXPECT_STREQ(bytes, "__??");
  // A question mark that is in the text itself is no replacement. The flag is still true from the
  // first call, so the conversion has to set it to false.
  EXPECT_EQ(WideCharToMultiByte(kAnsi, 0, u"é?", 2, bytes, 8, nullptr, &default_used), 2);
  EXPECT_FALSE(default_used);
}

// One replacement stands for the longest run of bytes that could still begin a valid character. In
// E0 9F BF the 9F can't follow E0, so each byte counts alone and gives three replacements, while
// F0 9F 98 is a good beginning and gives one.
TEST(Utf8, ABadSequenceIsOneReplacementPerLongestPossibleStart) {
  struct {
    std::string_view bytes;
    std::u16string_view text;
  } cases[] = {
      {"\x80", u"\uFFFD"},
      {"a\xC3", u"a\uFFFD"},
      {"\xC3(", u"\uFFFD("},
      {"\xC0\xAF", u"\uFFFD\uFFFD"},            // overlong "/"
      {"\xE0\x9F\xBF", u"\uFFFD\uFFFD\uFFFD"},  // overlong
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},  // a surrogate
      {"\xE2\x82x", u"\uFFFDx"},                // cut euro sign
      {"\xF0\x9F\x98", u"\uFFFD"},              // cut at the end
      {"\xF0\x9F\x98\xC3\xA9", u"\uFFFDé"},
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},  // above the last character
      {"\xF5\xFF", u"\uFFFD\uFFFD"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(ToWide(kUtf8, row.bytes), row.text) << testing::PrintToString(row.bytes);
    EXPECT_EQ(Utf16(row.bytes), row.text);
    // With this flag one bad sequence makes the whole conversion fail, which ToWide returns as an
    // empty text.
    EXPECT_EQ(ToWide(kUtf8, row.bytes, MB_ERR_INVALID_CHARS), u"") << testing::PrintToString(row.bytes);
  }
}

TEST(Utf8, UnpairedSurrogatesBecomeTheReplacementCharacter) {
  // A low half followed by a high half is no pair, so all three surrogates stand alone. The
  // literal is split because the "b" would otherwise be read as another digit of the escape.
  std::u16string text =
      u"a\xD83D"
      u"b\xDE00\xD83D";
  EXPECT_EQ(ToBytes(kUtf8, text),
            "a\xEF\xBF\xBD"
            "b\xEF\xBF\xBD\xEF\xBF\xBD");
}

// The same characters, or the same fault, in both encodings. The views own nothing, so they must
// refer to literals.
struct Piece {
  std::string_view bytes;
  std::u16string_view text;
};

// Returns a long text of random pieces, most of them plain, and what it must become in the other encoding.
std::pair<std::string, std::u16string> RandomText(std::mt19937& random, std::span<const Piece> pieces) {
  std::pair<std::string, std::u16string> result;
  // Drawn once per text, so that runs of plain characters differ in length: at 0 every piece is a
  // special one, at 59 about one in 60.
  size_t plain_share = random() % 60;
  // The length is a goal in bytes, which the last piece may pass. A goal of 0 gives an empty text.
  for (size_t length = random() % 1500; result.first.size() < length;) {
    Piece piece = {"a", u"a"};
    if (random() % 60 >= plain_share) piece = pieces[random() % pieces.size()];
    result.first += piece.bytes;
    result.second += piece.text;
  }
  return result;
}

TEST(Conversions, LongTextsAreThatOfTheirCharacters) {
  // Holds the first and last characters of the UTF-8 lengths, such as 7FF with two bytes and 800
  // with three, where a wrong limit would show.
  constexpr Piece kUtf8Pieces[] = {
      {"\0"sv, u"\0"sv},
      {"\x7F", u"\x7F"},
      {"\xC2\x80", u"\x80"},
      {"é", u"é"},
      {"\xDF\xBF", u"\x7FF"},
      {"\xE0\xA0\x80", u"\x800"},
      {"’", u"’"},
      {"\xEF\xBF\xBF", u"\xFFFF"},
      {"\xF0\x90\x80\x80", u"\xD800\xDC00"},
      {"😀", u"😀"},
      {"\xF4\x8F\xBF\xBF", u"\xDBFF\xDFFF"},
  };
  constexpr Piece kAnsiPieces[] = {
      {"\xE9", u"é"}, {"\x80", u"€"}, {"\x92", u"’"}, {"\x81", u"\x81"}, {"\xA0", u"\xA0"}, {"\xFF", u"ÿ"},
  };
  std::mt19937 random(3);
  for (int round = 0; round < 1000; ++round) {
    auto [utf8, text] = RandomText(random, kUtf8Pieces);
    ASSERT_EQ(Utf16(utf8), text);
    ASSERT_EQ(Utf8(text), utf8);
    ASSERT_EQ(ToWide(kUtf8, utf8, MB_ERR_INVALID_CHARS), text);
    ASSERT_EQ(ToBytes(kUtf8, text), utf8);
    // From here on utf8 holds ANSI bytes, in spite of its name.
    std::tie(utf8, text) = RandomText(random, kAnsiPieces);
    ASSERT_EQ(ToWide(kAnsi, utf8), text);
    ASSERT_EQ(ToBytes(kAnsi, text), utf8);
  }
}

TEST(Conversions, BadPlacesInLongTextsAreReplacedOneByOne) {
  // The bad pieces end in "z", so that the next piece can't complete them: C3 followed by the 80
  // of another piece would be a valid character.
  constexpr Piece kBadBytes[] = {{"\x80z", u"\uFFFDz"},
                                 {"\xC3z", u"\uFFFDz"},
                                 {"\xF0\x9F\x98z", u"\uFFFDz"},
                                 {"\xED\xA0z", u"\uFFFD\uFFFDz"},
                                 {"é", u"é"}};
  constexpr Piece kBadUnits[] = {{"\xEF\xBF\xBDz", u"\xD83Dz"}, {"\xEF\xBF\xBDz", u"\xDE00z"}, {"😀", u"😀"}};
  std::mt19937 random(4);
  for (int round = 0; round < 1000; ++round) {
    auto [bytes, text] = RandomText(random, kBadBytes);
    ASSERT_EQ(Utf16(bytes), text);
    // A text may by chance hold no bad piece, and then the strict conversion has to succeed.
    bool is_bad = text.find(u'\uFFFD') != text.npos;
    ASSERT_EQ(ToWide(kUtf8, bytes, MB_ERR_INVALID_CHARS), is_bad ? u"" : text);
    std::tie(bytes, text) = RandomText(random, kBadUnits);
    ASSERT_EQ(Utf8(text), bytes);
  }
}

// Whatever the text, a conversion with too little room fails with error 122 and writes nothing after its
// room.
TEST(Conversions, StayInsideTheirRoom) {
  std::mt19937 random(7);
  // The two surrogate halves are drawn separately, so most stand alone and some form a pair by
  // chance.
  constexpr std::u16string_view kAlphabet = u"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaé’€\xD83D\xDE00";
  for (int round = 0; round < 2000; ++round) {
    std::u16string text(1 + random() % 500, 0);
    for (char16_t& c : text) c = kAlphabet[random() % kAlphabet.size()];
    for (uint32_t code_page : {kAnsi, kUtf8}) {
      std::string bytes = ToBytes(code_page, text);
      int needed = static_cast<int>(ToWide(code_page, bytes).size());
      for (int missing : {1, 2, 3, 17, 200}) {
        std::u16string wide(needed + 40, u'#');
        std::string narrow(bytes.size() + 40, '#');
        int room = needed - missing;
        int length = static_cast<int>(bytes.size());
        // A room of 0 would ask for the length and not fail, so only positive rooms are tried.
        if (room > 0) {
          EXPECT_EQ(MultiByteToWideChar(code_page, 0, bytes.data(), length, wide.data(), room), 0);
          EXPECT_EQ(GetLastError(), kErrorInsufficientBuffer);
          // Only the units from room on must be untouched. What a failed conversion leaves before
          // that is not checked.
          EXPECT_EQ(wide.find_first_not_of(u'#', room), wide.npos);
        }
        room = length - missing;
        if (room > 0) {
          EXPECT_EQ(WideCharToMultiByte(code_page, 0, text.data(), static_cast<int>(text.size()),
                                        narrow.data(), room),
                    0);
          EXPECT_EQ(GetLastError(), kErrorInsufficientBuffer);
          EXPECT_EQ(narrow.find_first_not_of('#', room), narrow.npos);
        }
      }
    }
  }
}

TEST(Conversions, LengthMinusOneIncludesTheTerminator) {
  char16_t text[4];
  char bytes[8];
  for (uint32_t code_page : {kAnsi, kUtf8}) {
    // Length -1 reads up to the terminator and converts it too, so "abc" needs 4 units and fails
    // below with room for 3.
    EXPECT_EQ(MultiByteToWideChar(code_page, 0, "abc", -1, text, 4), 4);
    EXPECT_EQ(std::u16string_view(text), u"abc");
    EXPECT_EQ(MultiByteToWideChar(code_page, 0, "abc", -1, text, 3), 0);
    EXPECT_EQ(WideCharToMultiByte(code_page, 0, u"abc", -1, bytes, 8), 4);
    EXPECT_STREQ(bytes, "abc");
  }
  EXPECT_EQ(MultiByteToWideChar(850, 0, "abc", -1, text, 4), 0);
  EXPECT_EQ(GetLastError(), kErrorInvalidParameter);
}

}  // namespace
}  // namespace platform
