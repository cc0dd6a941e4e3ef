// Comparing texts in the order of a language, and replacing words (zqkrnl/strlang.h).
//
// The French order of CSA Z243.4.1 weighs texts on four levels; a level counts only when all before it tell
// no difference:
//
//   1 letters and digits   "cote" = "côté"; "œ" counts as "o", "e"; everything else is a special character
//                          and skipped
//   2 accents              from the end of the word: "cote" < "côte" < "coté" < "côté"
//   3 case                 small letters first
//   4 special characters   an earlier one first, then by code; a text with fewer of them first
#include "zqkrnl/strlang.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_scan.h"
#include "foundation/text/text_sink.h"
#include "zqkrnl/prg.h"

namespace {

int32_t Sign(int64_t difference) { return difference < 0 ? -1 : difference > 0; }

// ---- Language order

struct Weights {
  uint8_t letter = 0;         // 0: a special character
  uint8_t second_letter = 0;  // of a character that counts as two
  uint8_t accent = 0;
  uint8_t letter_case = 0;
};

enum : uint8_t { kSmall = 8, kCapital = 9 };
enum : uint8_t {
  kPlain = 16,
  kAcute,
  kGrave,
  kCircumflex,
  kDiaeresis,
  kCedilla,
  kLigature,
  kTilde,
  kRing,
  kStroke,
};

constexpr std::array<Weights, 256> MakeWeights() {
  std::array<Weights, 256> table{};
  for (uint8_t c = '0'; c <= '9'; ++c) table[c] = {c, 0, kPlain, kSmall};
  for (uint8_t c = 'a'; c <= 'z'; ++c) {
    table[c] = {c, 0, kPlain, kSmall};
    table[c - 'a' + 'A'] = {c, 0, kPlain, kCapital};
  }
  table[0xA0] = {' ', 0, kPlain, kSmall};  // no-break space

  // Capitals from 0xC0 on; their small letters stand 0x20 higher.
  constexpr char kBases[] = "aaaaaaaceeeeiiiidnooooo?ouuuuyt";
  constexpr uint8_t kMarks[] = {
      kGrave,  kAcute, kCircumflex, kTilde,      kDiaeresis,  kRing,  kLigature,   kCedilla,    // À to Ç
      kGrave,  kAcute, kCircumflex, kDiaeresis,  kGrave,      kAcute, kCircumflex, kDiaeresis,  // È to Ï
      kTilde,  kTilde, kGrave,      kAcute,      kCircumflex, kTilde, kDiaeresis,  0,           // Ð to ×
      kStroke, kGrave, kAcute,      kCircumflex, kDiaeresis,  kAcute, kLigature,                // Ø to Þ
  };
  static_assert(sizeof kBases - 1 == sizeof kMarks);
  for (size_t i = 0; i < sizeof kMarks; ++i) {
    if (kMarks[i] == 0) continue;
    auto base = static_cast<uint8_t>(kBases[i]);
    table[0xC0 + i] = {base, 0, kMarks[i], kCapital};
    table[0xE0 + i] = {base, 0, kMarks[i], kSmall};
  }
  table[u'Æ'].second_letter = table[u'æ'].second_letter = 'e';
  table[u'Þ'].second_letter = table[u'þ'].second_letter = 'h';
  table[u'ß'] = {'s', 's', kLigature, kSmall};
  table[u'ÿ'] = {'y', 0, kDiaeresis, kSmall};
  return table;
}

constexpr std::array<Weights, 256> kWeights = MakeWeights();

// Returns the weights of a French letter beyond the first 256 characters.
constexpr Weights WeightsBeyond(char16_t c) {
  switch (c) {
    case u'Œ':
      return {'o', 'e', kLigature, kCapital};
    case u'œ':
      return {'o', 'e', kLigature, kSmall};
    case u'Ÿ':
      return {'y', 0, kDiaeresis, kCapital};
    default:
      return {};
  }
}

Weights WeightsOf(char16_t c) { return c < kWeights.size() ? kWeights[c] : WeightsBeyond(c); }
bool IsSpecial(char16_t c) { return WeightsOf(c).letter == 0; }

// Walks a text letter by letter.
class Letters {
 public:
  explicit Letters(std::u16string_view text) : next_(text.data()), end_(text.data() + text.size()) {}

  // Returns the weights of the next letter. At the end of the text they have letter 0.
  Weights Next() {
    if (current_.second_letter != 0) {
      current_.letter = current_.second_letter;
      current_.second_letter = 0;
      return current_;
    }
    current_ = {};
    while (current_.letter == 0 && next_ != end_) current_ = WeightsOf(*next_++);
    return current_;
  }

 private:
  const char16_t* next_;
  const char16_t* end_;
  Weights current_;
};

int32_t CompareAsStored(std::u16string_view a, std::u16string_view b) {
  int difference = std::memcmp(a.data(), b.data(), std::min(a.size(), b.size()) * sizeof(char16_t));
  return difference != 0 ? Sign(difference) : Sign(static_cast<int64_t>(a.size() - b.size()));
}

int32_t CompareSpecialCharacters(std::u16string_view a, std::u16string_view b) {
  for (size_t i = 0, j = 0;; ++i, ++j) {
    while (i < a.size() && !IsSpecial(a[i])) ++i;
    while (j < b.size() && !IsSpecial(b[j])) ++j;
    if (i == a.size() || j == b.size()) return int{i < a.size()} - int{j < b.size()};
    if (i != j) return i < j ? -1 : 1;
    if (a[i] != b[j]) return CompareAsStored(a.substr(i, 1), b.substr(j, 1));
  }
}

// Returns whether the table lacks this letter, a Greek one for instance. Such letters sort as special
// characters, but texts that differ in them are not equivalent.
bool IsForeignLetter(char16_t c) { return IsSpecial(c) && c >= kWeights.size() && platform::iswalpha(c); }

int32_t CompareForeignLetters(std::u16string_view a, std::u16string_view b) {
  for (size_t i = 0, j = 0;; ++i, ++j) {
    while (i < a.size() && !IsForeignLetter(a[i])) ++i;
    while (j < b.size() && !IsForeignLetter(b[j])) ++j;
    if (i == a.size() || j == b.size()) return int{i < a.size()} - int{j < b.size()};
    if (int difference = platform::towlower(a[i]) - platform::towlower(b[j])) return Sign(difference);
  }
}

int32_t CompareByLanguage(std::u16string_view a, std::u16string_view b, bool equivalence) {
  // What both begin with makes no difference on any level.
  size_t common = std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin();
  a.remove_prefix(common);
  b.remove_prefix(common);

  int32_t accents = 0, letter_case = 0;
  Letters a_letters(a), b_letters(b);
  for (;;) {
    Weights x = a_letters.Next(), y = b_letters.Next();
    if (x.letter != y.letter) return Sign(x.letter - y.letter);
    if (x.letter == 0) break;
    if (x.accent != y.accent) accents = Sign(x.accent - y.accent);  // the last difference decides
    if (letter_case == 0) letter_case = Sign(x.letter_case - y.letter_case);
  }
  if (equivalence) return CompareForeignLetters(a, b);
  if (accents != 0) return accents;
  return letter_case != 0 ? letter_case : CompareSpecialCharacters(a, b);
}

// ---- Choice of the order

int32_t CompareByCode(std::u16string_view a, std::u16string_view b, bool ignore_case) {
  if (!ignore_case) return CompareAsStored(a, b);
  size_t shorter = std::min(a.size(), b.size());
  int difference = platform::CompareNoCase(a.substr(0, shorter), b.substr(0, shorter));
  return difference != 0 ? Sign(difference) : Sign(static_cast<int64_t>(a.size() - b.size()));
}

// Returns whether a method means the French order in this program.
bool IsFrenchOrder(uint32_t method, uint32_t place) {
  enum : uint32_t { kCodeOrder = 1, kFrenchOrder = 2 };
  if (method != kCompareByLanguage) return false;
  uint32_t order = PrgGetDefLangOrderE();
  if (order != kCodeOrder && order != kFrenchOrder) ReportAndBreak(kBadParameter, place);
  return order == kFrenchOrder;
}

// ---- Replacing words

bool FirstLetterIsCapital(std::u16string_view text) {
  auto letter = std::find_if(text.begin(), text.end(), platform::iswalpha);
  return letter != text.end() && platform::iswupper(*letter);
}

// Writes a word whole or, when it does not fit, not at all. Returns whether it was written.
bool WriteWord(TextSink& output, std::u16string_view word, bool capital) {
  if (!capital || word.empty() || !platform::iswalpha(word[0])) return output.Write(word);
  return output.HasRoomFor(word.size()) && output.Write(platform::towupper(word[0])) &&
         output.Write(word.substr(1));
}

ResultCode ReplaceWords(std::u16string_view source, const char16_t* const* from, const char16_t* const* to,
                        uint32_t count, TextSink& output) {
  Beginnings beginnings;
  for (uint32_t i = 0; i < count; ++i) {
    if (*from[i] == 0) return kBadParameter;
    beginnings.Add(from[i]);
  }
  auto stands_here = [&source](std::u16string_view word) {
    return platform::EqualNoCase(source.substr(0, word.size()), word);
  };
  const auto none = from + count;
  while (!source.empty()) {
    auto word = beginnings.MayInclude(source[0]) ? std::find_if(from, none, stands_here) : none;
    if (word == none) {
      if (!output.Write(source[0])) return kDestinationFull;
      source.remove_prefix(1);
      continue;
    }
    std::u16string_view replaced = source.substr(0, std::u16string_view(*word).size());
    if (!WriteWord(output, to[word - from], FirstLetterIsCapital(replaced))) return kDestinationFull;
    source.remove_prefix(replaced.size());
  }
  return kSuccess;
}

}  // namespace

int32_t StrLangAsciiCompareStrI(const char16_t* a, uint32_t a_length, const char16_t* b, uint32_t b_length,
                                uint32_t ignore_case) {
  return CompareByCode(ViewOf(a, a_length), ViewOf(b, b_length), ignore_case != 0);
}

int32_t StrLangCSAz243_4_1_CompareStrI(const char16_t* a, uint32_t a_length, const char16_t* b,
                                       uint32_t b_length, uint32_t equivalence) {
  return CompareByLanguage(ViewOf(a, a_length), ViewOf(b, b_length), equivalence != 0);
}

int32_t StrLangCmpStrI(const char16_t* a, uint32_t a_length, const char16_t* b, uint32_t b_length,
                       uint32_t flags) {
  uint32_t method = flags & kCompareMethodMask;
  if (method == kCompareByDefault) method = PrgGetDefSortMethodE();
  if (IsFrenchOrder(method, Place(Module::STRCNV, 67)))
    return CompareByLanguage(ViewOf(a, a_length), ViewOf(b, b_length), false);
  return CompareByCode(ViewOf(a, a_length), ViewOf(b, b_length), flags & kCompareIgnoreCase);
}

int32_t StrLangCmpStrUsingSortOrderI(const char16_t* a, uint32_t a_length, const char16_t* b,
                                     uint32_t b_length, uint32_t sort_order) {
  uint32_t flags = kCompareByDefault;
  if (sort_order & kSortByCode) {
    flags = kCompareByCode;
  } else if (sort_order & kSortByLanguage) {
    flags = kCompareByLanguage;
  }
  if (sort_order & kSortIgnoreCase) flags |= kCompareIgnoreCase;
  int32_t order = StrLangCmpStrI(a, a_length, b, b_length, flags);
  return sort_order & kSortDescending ? -order : order;
}

bool StrLangIsStrEqvB(const char16_t* a, uint32_t a_length, const char16_t* b, uint32_t b_length,
                      uint32_t flags) {
  uint32_t method = flags & kCompareMethodMask;
  if (method == kCompareByDefault) method = PrgGetDefFindMethodE();
  if (IsFrenchOrder(method, Place(Module::STRCNV, 68)))
    return CompareByLanguage(ViewOf(a, a_length), ViewOf(b, b_length), true) == 0;
  return CompareByCode(ViewOf(a, a_length), ViewOf(b, b_length), flags & kCompareIgnoreCase) == 0;
}

ResultCode StrReplaceFromListF(const char16_t* source, char16_t* destination, uint32_t size,
                               const char16_t* const* from, const char16_t* const* to, uint32_t count) {
  if (size == 0) return kDestinationFull;
  TextSink output(destination, size - 1);
  ResultCode result = ReplaceWords(source, from, to, count, output);
  output.Terminate();
  return result;
}

char16_t* StrReplaceFromListPsz(const char16_t* source, const char16_t* const* from,
                                const char16_t* const* to, uint32_t count) {
  StringBuilder text(2048);
  TextSink output(text);
  return ReplaceWords(source, from, to, count, output) == kSuccess ? text.AllocText(true) : nullptr;
}
