// Format masks (zqkrnl/maskstr.h).
//
// A format mask is a row of positions:
//
//   position   ["<" | ">"] (class code | "_" literal | "." literal | "[" item {"," item} "]")
//   item       character ["-" character]
//
// MaskWalker alone reads this grammar and knows where a mask ends; every function is a loop over it.
#include "zqkrnl/maskstr.h"

#include <array>

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_sink.h"

namespace {

constexpr int32_t kBadMask = -1;

enum class Class : uint8_t {
  kUnknown,
  kLetterOrDigit,
  kEnglishLetter,
  kLetter,
  kDigit,
  kAny,
  kNonBlank,
  kShownLiteral,
  kStoredLiteral,
  kPunctuation,
  kSet,
};

// Characters without an entry stay kUnknown, the enumerator of value 0, and make a mask bad. So
// does the terminating zero, on which MaskWalker::Next relies.
constexpr std::array<Class, 128> kClassOfCode = [] {
  std::array<Class, 128> table{};
  table['A'] = Class::kLetterOrDigit;
  table['E'] = Class::kEnglishLetter;
  table['L'] = Class::kLetter;
  table['#'] = Class::kDigit;
  table['?'] = table[' '] = Class::kAny;
  table['N'] = Class::kNonBlank;
  table['_'] = Class::kShownLiteral;
  table['.'] = Class::kStoredLiteral;
  table['P'] = Class::kPunctuation;
  table['['] = Class::kSet;
  return table;
}();

constexpr std::u16string_view kPunctuationMarks = u".,:;/\\-(){}[]<>\"'";

// ---- Sets

bool ClosesSet(const char16_t* at) {
  // A bracket followed by a comma, a hyphen or another bracket is an item of the set: in "[a,]]"
  // the first closing bracket is a member and the second ends the set. This stays unambiguous
  // because no position starts with one of those three characters.
  return at[0] == u']' && at[1] != u',' && at[1] != u'-' && at[1] != u']';
}

// Calls `visit` with the two ends of each item. Returns where the mask goes on after the set, or null when
// the set is bad.
template <class Visit>
const char16_t* ReadSet(const char16_t* at, Visit visit) {
  // A set without items is bad.
  if (ClosesSet(at)) return nullptr;
  while (!ClosesSet(at)) {
    if (*at == 0) return nullptr;
    char16_t first = *at++, last = first;
    if (*at == u'-') {
      last = *++at;
      // Refuses "z-a" and a range without its upper end. If the mask stops after the hyphen,
      // `last` is 0 and so below `first`, which keeps the step after this from running past the
      // end.
      if (last < first || ClosesSet(at)) return nullptr;
      ++at;
    } else if (*at != u',' && !ClosesSet(at)) {
      return nullptr;
    }
    visit(first, last);
    if (*at == u',') ++at;
  }
  return at + 1;
}

bool SetHolds(const char16_t* set, char16_t c) {
  bool holds = false;
  // Characters above 255 belong to no set. The result of ReadSet is not needed, since
  // MaskWalker::Next has already refused a bad set.
  if (c <= 255) ReadSet(set, [&](char16_t first, char16_t last) { holds |= first <= c && c <= last; });
  return holds;
}

// Returns whether the set holds the character. A letter may change its case for that.
bool FitIntoSet(const char16_t* set, char16_t& c) {
  // The character as typed comes first, so its case changes only when it must: [A-Z] turns "b"
  // into "B", while [A-Z,a-z] leaves it alone.
  for (char16_t form : {c, platform::towupper(c), platform::towlower(c)}) {
    if (!SetHolds(set, form)) continue;
    c = form;
    return true;
  }
  return false;
}

// ---- Positions

struct Position {
  // The defaults describe a position that accepts everything. The walker falls back on them at the
  // end of the mask and at a bad position.
  char16_t prefix = 0;
  Class kind = Class::kAny;
  char16_t literal = 0;
  const char16_t* set = nullptr;  // its first item, in the mask

  bool IsLiteral() const { return kind == Class::kShownLiteral || kind == Class::kStoredLiteral; }
  // Tells which literals are left out of the internal text: shown ones in any case, stored ones
  // just with `both_literals`. For "12-34" the mask "##_-##" gives "1234", and "##.-##" keeps
  // "12-34".
  bool IsShownOnly(bool both_literals) const {
    return both_literals ? IsLiteral() : kind == Class::kShownLiteral;
  }

  // Checks a character, which may change its case. Returns 0 or a _MaskErrorE.
  [[gnu::always_inline]] int32_t Check(char16_t& c) const {
    // The case is changed before the check and stays changed if the check fails. A set has the
    // last word: under ">[a-z]" a "q" becomes "Q" and then "q" again, because only that form is a
    // member.
    if (prefix) c = prefix == u'>' ? platform::towupper(c) : platform::towlower(c);
    switch (kind) {
      case Class::kLetterOrDigit:
        return platform::iswalpha(c) || platform::iswdigit(c) ? 0 : kMaskWantsLetterOrDigit;
      case Class::kEnglishLetter:
        return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') ? 0 : kMaskWantsLetter;
      case Class::kLetter:
        return platform::iswalpha(c) ? 0 : kMaskWantsLetter;
      case Class::kDigit:
        return platform::iswdigit(c) ? 0 : kMaskWantsDigit;
      case Class::kNonBlank:
        return c != kBlank ? 0 : kMaskWantsNonBlank;
      case Class::kShownLiteral:
      case Class::kStoredLiteral:
        return c == literal ? 0 : kMaskWantsLiteral;
      case Class::kPunctuation:
        return kPunctuationMarks.find(c) != kPunctuationMarks.npos ? 0 : kMaskWantsPunctuation;
      case Class::kSet:
        return FitIntoSet(set, c) ? 0 : kMaskWantsSetMember;
      case Class::kAny:
      case Class::kUnknown:
        break;
    }
    return 0;
  }
};

class MaskWalker {
 public:
  // A null mask acts as an empty one, which has no positions and accepts everything.
  explicit MaskWalker(const char16_t* mask) : next_(mask ? mask : u"") {}

  // Reads the next position. Returns false at the end of the mask and at a bad position. The walker then
  // stays where it is, on a position that accepts everything.
  [[gnu::always_inline]] bool Next() {
    position_ = {};
    const char16_t* at = next_;
    if (*at == 0) return false;
    if (*at == u'<' || *at == u'>') position_.prefix = *at++;
    // A mask that ends right after "<" or ">" meets its terminating zero here and is bad, so the
    // step below cannot pass the end.
    position_.kind = *at < kClassOfCode.size() ? kClassOfCode[*at] : Class::kUnknown;
    if (position_.kind == Class::kUnknown) return Fail();
    ++at;
    if (position_.IsLiteral()) {
      position_.literal = *at ? *at++ : kBlank;  // a stored mask has lost its trailing blanks
    } else if (position_.kind == Class::kSet) {
      position_.set = at;
      // This call just finds the end of the set. FitIntoSet reads the items again for each
      // character it checks.
      at = ReadSet(at, [](char16_t, char16_t) {});
      if (!at) return Fail();
    }
    // Moved only once the position is complete, so that after a failure rest() points to the start
    // of the bad position, its prefix included.
    next_ = at;
    return true;
  }
  void Skip(uint64_t count) {
    while (count > 0 && Next()) --count;
  }

  const Position* operator->() const { return &position_; }
  bool is_bad() const { return is_bad_; }
  ResultCode result() const { return is_bad_ ? kBadParameter : kSuccess; }
  const char16_t* rest() const { return next_; }

 private:
  bool Fail() {
    position_ = {};
    is_bad_ = true;
    return false;
  }

  const char16_t* next_;
  Position position_;
  bool is_bad_ = false;
};

MaskWalker WalkTo(const char16_t* mask, uint32_t position) {
  MaskWalker walker(mask);
  // Added in 64 bits, or the highest position would wrap to 0 and nothing would be read. A
  // position behind the mask ends on one that accepts everything.
  walker.Skip(uint64_t{position} + 1);
  return walker;
}

// Copies at most `count` characters, and leaves out the literals.
ResultCode DropLiterals(const char16_t* displayed, size_t count, MaskWalker walker, bool both_literals,
                        TextSink internal) {
  // Displayed characters and mask positions go in step, one to one. Characters behind the end of
  // the mask are kept, because Next then leaves a position that is no literal.
  for (size_t i = 0; i < count && displayed[i] && !walker.is_bad(); ++i) {
    walker.Next();
    if (!walker->IsShownOnly(both_literals)) internal.Write(displayed[i]);
  }
  internal.Terminate();
  return walker.result();
}

}  // namespace

// ---- Checks

ResultCode MaskValidFmtMaskF(const char16_t* mask, uint32_t* bad_index) {
  if (!mask) return kBadParameter;
  MaskWalker walker(mask);
  // The count stands for no limit: the walk ends with the mask or at its first bad position.
  walker.Skip(UINT64_MAX);
  if (walker.is_bad() && bad_index) *bad_index = static_cast<uint32_t>(walker.rest() - mask);
  return walker.result();
}

int32_t MaskValidFmtChrF(const char16_t* mask, uint32_t position, char16_t* character) {
  MaskWalker walker = WalkTo(mask, position);
  // 0 accepts the character, -1 means a bad mask, and other values are a _MaskErrorE. The
  // character may come back in another case.
  return walker.is_bad() || !character ? kBadMask : walker->Check(*character);
}

uint32_t MaskValidFmtStrF(const char16_t* mask, char16_t* text, uint32_t* bad_index) {
  if (!text) return kBadParameter;
  MaskWalker walker(mask);
  for (uint32_t i = 0; text[i]; ++i) {
    // At the end of a good mask result() is kSuccess, so further text is accepted. A text shorter
    // than the mask passes too, as the positions left over are not looked at.
    uint32_t error = walker.Next() ? static_cast<uint32_t>(walker->Check(text[i])) : walker.result();
    if (error == 0) continue;
    if (bad_index) *bad_index = i;
    return error;
  }
  return kSuccess;
}

// ---- Conversions

ResultCode MaskCnvFmtStrToExtF(const char16_t* internal, char16_t* displayed, const char16_t* mask,
                               uint32_t length, bool both_literals) {
  if (!internal || !displayed) return kBadParameter;
  TextSink output(displayed, length);
  MaskWalker walker(mask);
  while (walker.Next()) {
    if (walker->IsShownOnly(both_literals)) {
      output.Write(walker->literal);
    } else {
      // When the internal text runs out, blanks fill the remaining positions, so that literals
      // keep their places: "12" under "##_-##" becomes "12-" and two blanks. Text left over after
      // the mask is appended as it is.
      output.Write(*internal ? *internal++ : kBlank);
    }
  }
  while (*internal && output.Write(*internal) && !walker.is_bad()) ++internal;
  output.Terminate();
  return walker.result();
}

ResultCode MaskCnvFmtStrToIntExF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                                 uint32_t length, bool both_literals) {
  if (!displayed || !internal) return kBadParameter;
  return DropLiterals(displayed, SIZE_MAX, MaskWalker(mask), both_literals, TextSink(internal, length));
}

ResultCode MaskCnvFmtStrToIntF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                               uint32_t length) {
  return MaskCnvFmtStrToIntExF(displayed, internal, mask, length, false);
}

ResultCode MaskCnvFmtSubStrToIntF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                                  uint32_t start, uint32_t count) {
  if (!displayed || !internal) return kBadParameter;
  MaskWalker walker(mask);
  walker.Skip(start);
  // The start is held to the length of the text, so one behind its end gives an empty result. The
  // walker has skipped as many positions, which keeps mask and text in step.
  return DropLiterals(displayed + platform::wcsnlen(displayed, start), count, walker, false,
                      TextSink(internal, count));
}

ResultCode MaskCnvFmtStrToPasswordF(char16_t* output, const char16_t* mask, uint32_t length,
                                    bool both_literals, char16_t password) {
  if (!output) return kBadParameter;
  TextSink sink(output, length);
  MaskWalker walker(mask);
  while (walker.Next()) sink.Write(walker->IsShownOnly(both_literals) ? walker->literal : password);
  // One more mark follows the last position: "##_-#" with "*" gives "**-**", and an empty mask
  // gives a single mark.
  sink.Write(password);
  sink.Terminate();
  return walker.result();
}

ResultCode MaskExtractLiteralFromMaskF(const char16_t* mask, char16_t* output, uint32_t size, char16_t fill) {
  if (!output) return kBadParameter;
  // The size counts the terminating zero. A size of 0 has to be refused before the subtraction
  // below, which would wrap.
  if (size == 0) return kDestinationFull;
  TextSink sink(output, size - 1);
  bool fits = true;
  for (MaskWalker walker(mask); fits && walker.Next();)
    fits = sink.Write(walker->IsLiteral() ? walker->literal : fill);
  sink.Terminate();
  return fits ? kSuccess : kDestinationFull;
}

// ---- For editors

void MaskDelSubStrV(const char16_t* mask, char16_t* displayed, uint32_t start, uint32_t count) {
  if (!displayed) return;
  MaskWalker walker(mask);
  // Deleted characters become blanks, so nothing shifts against the mask, and literals stay. Under
  // "##_-##", deleting 3 from position 1 turns "12-34" into "1 - 4". The walk starts at 0 because
  // positions can only be found from the front.
  for (uint64_t i = 0; i < uint64_t{start} + count && displayed[i]; ++i) {
    walker.Next();
    if (i >= start && !walker->IsLiteral()) displayed[i] = kBlank;
  }
}

int32_t MaskIsLiteralF(const char16_t* mask, uint32_t position) {
  MaskWalker walker = WalkTo(mask, position);
  // Gives 0 for a literal, 1 for another position and -1 for a bad mask. A position behind the
  // mask counts as no literal.
  return walker.is_bad() ? kBadMask : !walker->IsLiteral();
}

uint32_t MaskComputeFmtLitSizeU(const char16_t* mask) {
  uint32_t count = 0;
  // Counts the positions that MaskCnvFmtStrToIntF leaves out, thus by how much a fully displayed
  // text is longer than its internal form.
  for (MaskWalker walker(mask); walker.Next();) count += walker->IsShownOnly(false);
  return count;
}

uint32_t MaskComputeMaskSizeU(const char16_t* mask) {
  uint32_t count = 0;
  // Positions are counted, not characters of the mask: "##_-[a-z]" has 9 characters but 4
  // positions.
  for (MaskWalker walker(mask); walker.Next();) ++count;
  return count;
}

int32_t MaskGetFirstValidPosI(const char16_t* mask) { return MaskFindNextValidPosI(mask, 0, 0); }

int32_t MaskGetLastValidPosI(const char16_t* mask, uint32_t length) {
  MaskWalker walker(mask);
  // Stays -1 when the mask has no position to type in, the same value as for a bad mask.
  int32_t last = -1;
  for (uint32_t i = 0; i < length && walker.Next(); ++i)
    if (!walker->IsLiteral()) last = static_cast<int32_t>(i);
  return walker.is_bad() ? kBadMask : last;
}

int32_t MaskFindNextValidPosI(const char16_t* mask, uint32_t position, uint32_t length) {
  MaskWalker walker(mask);
  uint32_t i = 0;
  while (walker.Next() && (i < position || walker->IsLiteral())) ++i;
  if (walker.is_bad()) return kBadMask;
  // Normally this is the first position from `position` on that is no literal: 3 for position 2 of
  // "##_-##". With literals up to the end it is the size of the mask. If the mask ends before
  // `position`, the answer is position + 1 while `position` is below `length`, and the size of the
  // mask otherwise.
  return static_cast<int32_t>(i >= position || position >= length ? i : position + 1);
}

int32_t MaskFindLastNonBlankPosI(const char16_t* mask, const char16_t* displayed, uint32_t length) {
  if (!displayed) return -1;
  MaskWalker walker(mask);
  int32_t last = -1;
  for (uint32_t i = 0; i < length && displayed[i]; ++i) {
    walker.Next();
    // Characters behind the mask count as typed, literals do not: "12-" followed by blanks under
    // "##_-##" gives 1.
    if (!walker->IsLiteral() && displayed[i] != kBlank) last = static_cast<int32_t>(i);
  }
  return walker.is_bad() ? kBadMask : last;
}
