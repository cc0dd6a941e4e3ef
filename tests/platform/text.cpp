#include "platform/text.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <random>
#include <vector>

#include "platform/code_page.h"

namespace platform {
namespace {

using namespace std::literals;

TEST(Characters, AccentedLettersAreLettersAndHaveBothCases) {
  for (auto [lower, upper] : {std::pair{u'a', u'A'},
                              {u'é', u'É'},
                              {u'ç', u'Ç'},
                              {u'œ', u'Œ'},
                              {u'ÿ', u'Ÿ'},
                              {u'þ', u'Þ'},
                              {u'я', u'Я'},
                              {u'λ', u'Λ'},
                              {u'ᾳ', u'ᾼ'}}) {
    EXPECT_EQ(towupper(lower), upper);
    EXPECT_EQ(towlower(upper), lower);
    EXPECT_TRUE(iswalpha(lower) && iswalpha(upper) && iswlower(lower) && !iswlower(upper) && iswupper(upper));
  }
  for (char16_t c : u"0 _-÷×€\u00A0\u0301") EXPECT_FALSE(iswalpha(c)) << int{c};
}

TEST(Characters, NoCaseMappingLeadsIntoAsciiOrOutOfAnsi) {
  for (uint32_t code = 0; code <= 0xFFFF; ++code) {
    auto c = static_cast<char16_t>(code);
    for (char16_t mapped : {towupper(c), towlower(c)}) {
      bool stays_in_its_half = (c > 127) == (mapped > 127);
      bool keeps_its_ansi_form = AnsiFromWide(c) < 0 || AnsiFromWide(mapped) >= 0;
      bool surrogate = code >= 0xD800 && code <= 0xDFFF;
      ASSERT_TRUE(stays_in_its_half && keeps_its_ansi_form && (!surrogate || mapped == c)) << code;
    }
  }
}

TEST(Texts, CompareWithoutCaseByLowerCaseCodes) {
  EXPECT_EQ(_wcsicmp(u"QRVL.INI", u"qrvl.ini"), 0);
  EXPECT_EQ(_wcsicmp(u"ÉTÉ", u"été"), 0);
  EXPECT_LT(_wcsicmp(u"_", u"A"), 0);  // "_" lies between the capitals and the small letters
  EXPECT_LT(_wcsicmp(u"ab", u"ABC"), 0);
  EXPECT_GT(_wcsicmp(u"\uFFFD", u"\u0430"), 0);
  EXPECT_EQ(_wcsnicmp(u"abcX", u"ABCY", 3), 0);
  EXPECT_EQ(_wcsnicmp(u"ab", u"AB", 9), 0);
  EXPECT_TRUE(EqualNoCase(u"a\0B"sv, u"A\0b"sv));
  EXPECT_LT(CompareNoCase(u"ab", u"ABC"), 0);
}

TEST(Texts, AreSearchedAndUpperCasedInPlace) {
  const char16_t* path = u"C:\\BIN\\ZQWIN64";
  EXPECT_EQ(wcschr(path, u'\\'), path + 2);
  EXPECT_EQ(wcschr(path, 0), path + 14);
  EXPECT_EQ(wcschr(path, u'?'), nullptr);
  EXPECT_EQ(wcsstr(path, u"BIN"), path + 3);
  EXPECT_EQ(wcsstr(path, u"bin"), nullptr);
  EXPECT_EQ(wcsnlen(path, 5), 5u);
  EXPECT_GT(wcscmp(u"\uFF00", u"a"), 0);

  char16_t name[] = u"abcé";
  _wcsupr(name, 2);
  EXPECT_EQ(std::u16string_view(name), u"ABcé");
  _wcsupr(name, 100);
  EXPECT_EQ(std::u16string_view(name), u"ABCÉ");
}

TEST(Texts, AreMeasuredAtEveryPlaceUpToTheEndOfTheirMemory) {
  const auto page = static_cast<size_t>(getpagesize());
  void* memory = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  char16_t* end = static_cast<char16_t*>(memory) + page / 2;
  ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
  for (size_t room = 0; room < 50; ++room) {
    char16_t* text = end - room;  // zeros lie before it
    std::fill(text, end, u'\u0100');
    EXPECT_EQ(wcsnlen(text, room), room) << "without a terminator";
    for (size_t length = room; length-- > 0;) {
      text[length] = 0;
      EXPECT_EQ(wcslen(text), length);
      EXPECT_EQ(wcsnlen(text, length / 2), length / 2);
    }
  }
  munmap(memory, 2 * page);
}

TEST(Numbers, IntegersStopAtTheFirstOtherCharacterAndAreCutToTheirLimits) {
  struct {
    const char16_t* text;
    int32_t value;
    int64_t wide;
  } cases[] = {
      {u"", 0, 0},
      {u" \t\u00A0+42 apples", 42, 42},
      {u"-17,5", -17, -17},
      {u"- 1", 0, 0},
      {u"--1", 0, 0},
      {u"x1", 0, 0},
      {u"2147483648", INT32_MIN, 2147483648},  // an id that was printed unsigned keeps its bits
      {u"4294967295", -1, 4294967295},
      {u"4294967296", INT32_MAX, 4294967296},
      {u"-2147483649", INT32_MIN, -2147483649},
      {u"18446744073709551615", INT32_MAX, -1},
      {u"18446744073709551616", INT32_MAX, INT64_MAX},
      {u"99999999999999999999999999", INT32_MAX, INT64_MAX},
      {u"-99999999999999999999999999", INT32_MIN, INT64_MIN},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(_wtoi(row.text), row.value) << Utf8(row.text);
    EXPECT_EQ(_wtoi64(row.text), row.wide) << Utf8(row.text);
  }
}

TEST(Numbers, DoublesAreReadInPlainDecimalFormOnly) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  struct {
    std::u16string_view text;
    double value;
    size_t used;
  } cases[] = {
      {u"", 0, 0},
      {u"  -12.50kg", -12.5, 8},
      {u"+.5", 0.5, 3},
      {u"5.", 5, 2},
      {u"1,5", 1, 1},
      {u"1e3x", 1000, 3},
      {u"1e", 1, 1},
      {u"0x10", 0, 1},
      {u"inf", 0, 0},
      {u"nan", 0, 0},
      {u"+-5", 0, 0},
      {u".", 0, 0},
      {u"1e999", kInfinity, 5},
      {u"-1e999", -kInfinity, 6},
      {u"1e-999", 0, 6},
      {u"9007199254740993", 9007199254740992, 16},  // halfway between two doubles, so rounded to the even one
      {u"9007199254740993.00000000000000000000000001", 9007199254740994, 43},
      {u"2.2250738585072011e-308", 2.2250738585072011e-308, 23},
  };
  for (const auto& row : cases) {
    size_t used = 99;
    EXPECT_EQ(TextToDouble(row.text, &used), row.value) << Utf8(row.text);
    EXPECT_EQ(used, row.used) << Utf8(row.text);
  }
}

TEST(Numbers, DoublesAreWrittenFromTheirBinaryValue) {
  EXPECT_EQ(DoubleToText(0.1, 17), u"0.10000000000000001");
  EXPECT_EQ(DoubleToText(2.5, 0), u"2");
  EXPECT_EQ(DoubleToText(1.005, 2), u"1.00");  // the binary value lies below 1.005
  EXPECT_EQ(DoubleToText(-0.5, 3), u"-0.500");
  EXPECT_EQ(DoubleToText(std::numeric_limits<double>::max(), 14).size(), 309u + 15);
}

TEST(FormattedTexts, FollowTheirDirectives) {
  char16_t text[64];
  auto formatted = [&](auto... arguments) {
    int length = FormatText(text, std::size(text), arguments...);
    EXPECT_EQ(length, static_cast<int>(wcslen(text)));
    return std::u16string(text);
  };
  EXPECT_EQ(formatted(u"%s-%S-%c", u"ab", u"cd", u'é'), u"ab-cd-é");
  EXPECT_EQ(formatted(u"%d %i %u %ld %lu", -1, -2, -1, 4294967295u, -1), u"-1 -2 4294967295 -1 4294967295");
  EXPECT_EQ(formatted(u"%02d:%04d:%4d:%04d", 7, -7, 7, 12345), u"07:-007:   7:12345");
  EXPECT_EQ(formatted(u"%x %X %04x %08x", 0xAB, 0xAB, 0x1F, -1), u"ab AB 001f ffffffff");
  EXPECT_EQ(formatted(u"%016I64x %015I64x", 0x123456789ABCDEF0u, uint64_t{5}),
            u"123456789abcdef0 000000000000005");
  EXPECT_EQ(formatted(u"%16.14f|100%%", 1.5), u"1.50000000000000|100%");
  EXPECT_EQ(formatted(u"[%s][%d][%s]", 5, u"text", static_cast<const char16_t*>(nullptr)), u"[][][]");
  EXPECT_EQ(formatted(u"[%d][%d]", 1), u"[1][]");
  EXPECT_EQ(formatted(u"open %"), u"open ");
}

TEST(FormattedTexts, AreCutAndTerminatedInsideTheirRoom) {
  char16_t text[] = u"........";
  EXPECT_EQ(FormatText(text, 5, u"ab%s", u"cdef"), -1);
  EXPECT_EQ(std::u16string_view(text, 8), std::u16string_view(u"abcd\0...", 8));
  EXPECT_EQ(FormatText(text, 5, u"%d", 1234), 4);
  EXPECT_EQ(FormatText(text, 0, u"x"), -1);
  EXPECT_EQ(text[0], u'1');
}

struct Item {
  int key, order;
};
int CompareItems(const void* a, const void* b) {
  return static_cast<const Item*>(a)->key - static_cast<const Item*>(b)->key;
}

TEST(Sorting, KeepsTheOrderOfEqualItems) {
  std::mt19937 random(1);
  for (int count : {0, 1, 2, 3, 7, 1000}) {
    std::vector<Item> items;
    for (int i = 0; i < count; ++i) items.push_back({static_cast<int>(random() % 50), i});
    qsort(items.data(), items.size(), sizeof(Item), CompareItems);
    ASSERT_EQ(items.size(), static_cast<size_t>(count));
    for (int i = 1; i < count; ++i) {
      const Item &before = items[i - 1], &item = items[i];
      EXPECT_TRUE(before.key < item.key || (before.key == item.key && before.order < item.order));
    }
  }
}

TEST(Sorting, SurvivesACallbackThatContradictsItself) {
  std::mt19937 random(1);
  std::vector<int> items(500);
  for (int i = 0; i < 500; ++i) items[i] = i;
  auto any = [](void* context, const void*, const void*) {
    return static_cast<int>((*static_cast<std::mt19937*>(context))() % 3) - 1;
  };
  qsort_s(items.data(), items.size(), sizeof(int), any, &random);
  std::sort(items.begin(), items.end());
  for (int i = 0; i < 500; ++i) ASSERT_EQ(items[i], i);
}

TEST(Sorting, LeavesTheArrayAloneWhenTheCallbackThrows) {
  std::vector<int> items = {5, 4, 3, 2, 1};
  auto refuse_one = [](void*, const void* a, const void* b) {
    int left = *static_cast<const int*>(a), right = *static_cast<const int*>(b);
    if (left == 1 || right == 1) throw 1;
    return left - right;
  };
  EXPECT_THROW(qsort_s(items.data(), items.size(), sizeof(int), refuse_one, nullptr), int);
  EXPECT_EQ(items, (std::vector<int>{5, 4, 3, 2, 1}));
}

TEST(Searching, FindsTheSlotOfAnItem) {
  Item items[] = {{1, 0}, {3, 0}, {5, 0}, {7, 0}};
  for (int key = 0; key < 9; ++key) {
    Item wanted = {key, 0};
    void* found = bsearch(&wanted, items, std::size(items), sizeof(Item), CompareItems);
    EXPECT_EQ(found, key % 2 ? &items[key / 2] : nullptr) << key;
  }
}

}  // namespace
}  // namespace platform
