// Choice lists (zqkrnl/choice.h).
//
// Reading, searching and converting: loops over ChoiceReader. Nothing here allocates.
#include "zqkrnl/choice.h"

#include <bit>
#include <optional>

#include "fields/choices/choice_text.h"
#include "foundation/errors/internal_error.h"
#include "zqkrnl/prg.h"

namespace {

using std::u16string_view;

// Walks a choice list entry by entry to count, fetch, search and check its entries, and to convert
// between database values and the codes on the screen. The public functions make a new
// ChoiceReader per search and keep nothing between calls. Searches by value and description go
// through FindPart; codes go through FindChoiceCode, or through FindTypedCode when a person may
// have typed them. An entry without a value of its own gets one from ValueOf, so both directions
// of a conversion depend on that rule. Views returned by the helpers may point into the caller's
// PartBuffer and last only as long as it keeps its content.
constexpr int32_t kFailed = -1;

using PartBuffer = char16_t[kChoicePartLength + 1];

// ---- Texts

u16string_view Searched(const char16_t* text) {
  // A null text becomes an empty one. The cut to kChoicePartLength comes first, so the result fits
  // a PartBuffer, which InCapitals relies on later.
  return text ? TrimRight({text, platform::wcsnlen(text, kChoicePartLength)}) : u"";
}

// The part must not be longer than a PartBuffer. No terminator is written, so only the returned
// view knows the length.
u16string_view InCapitals(u16string_view part, PartBuffer& buffer) {
  std::transform(part.begin(), part.end(), buffer, platform::towupper);
  return {buffer, part.size()};
}

// Writes the digits backwards from the end of the buffer and returns a view of them, without a
// terminator. For 42 it stores "2", then "4" before it, and the view covers the last two
// characters.
u16string_view InDecimal(uint32_t number, PartBuffer& buffer) {
  char16_t* const end = std::end(buffer);
  char16_t* start = end;
  // The body runs before the test, so that 0 gives "0" and not an empty text.
  do *--start = static_cast<char16_t>(u'0' + number % 10);
  while (number /= 10);
  return {start, end};
}

// Returns the 32 bits of a number, which a database may keep as a signed one, or nothing when it has more.
std::optional<uint32_t> BitsOf(const char16_t* number) {
  // A minus sign has to pass, because a set of choices that includes bit 31 may come back from a
  // signed column as a negative number.
  const auto is_digit = [](char16_t c) { return platform::iswdigit(c) || c == u'-'; };
  // Blanks are dropped at both ends only; one between digits makes the text fail. An empty text
  // passes and counts as 0, which means that nothing is chosen.
  if (!std::ranges::all_of(TrimLeft(TrimRight(TextOrEmpty(number))), is_digit)) return {};
  int64_t value = number ? platform::_wtoi64(number) : 0;
  // The range covers both readings of 32 bits: -2147483648 and 2147483648 are both accepted and
  // give the same result, bit 31 alone.
  if (value < INT32_MIN || value > UINT32_MAX) return {};
  return static_cast<uint32_t>(value);
}

// Compares from the end, since that is where the codes of one list differ.
bool EqualInCapitals(u16string_view a, u16string_view b) {
  // The sizes are compared first, as std::equal gets no end for the second text. Characters are
  // converted to capitals only where they differ.
  return a.size() == b.size() && std::equal(a.rbegin(), a.rend(), b.rbegin(), [](char16_t x, char16_t y) {
           return x == y || platform::towupper(x) == platform::towupper(y);
         });
}

// Fills the text up with blanks to exactly `length` characters. The buffer needs room for one
// more, and its text must already be terminated and no longer than `length`.
void Pad(char16_t* buffer, size_t length) {
  if (!buffer) return;
  FillWithBlanks(buffer + platform::wcslen(buffer), buffer + length);
  buffer[length] = 0;
}

void HandPadded(u16string_view part, char16_t* buffer, size_t length) {
  HandChoicePart(part, buffer, length);
  Pad(buffer, length);
}

// ---- Entries

void ReportType(uint32_t type, uint16_t number) {
  // The number tells the callers apart: 0 is the check of a code, 1 and 2 are the two conversions.
  ReportAndBreak(Place(Module::CHOICE, number), u"Type=%u", {type});
}

uint32_t KindOfEntry(bool was_found, const ChoiceReader& reader) {
  if (!was_found) return kChoiceListEnd;
  return reader.has_description() ? kChoiceWithDescription : kChoiceWithoutDescription;
}

// Returns the entry's own value, or the implied one, which for the types without numbers is `code`.
u16string_view ValueOf(const ChoiceReader& reader, uint32_t type, u16string_view code, PartBuffer& buffer) {
  // An entry's own value takes precedence for every type; the rules below apply only when it is
  // empty.
  if (!reader->value.empty()) return reader->value;
  // Implied numbers count from one: the third entry has index 2 and the value "3".
  if (type == kFldNumericChoice || type == kFldLogical) return InDecimal(reader.index() + 1, buffer);
  // Each entry stands for one bit: index 3 gives 1 << 3, so "8". The remainder is taken before the
  // shift and keeps it below 32, the width of the number.
  if (type == kFldNumericMultipleChoice) return InDecimal(1u << reader.index() % 32, buffer);
  return code;
}

// The mask removes flags such as kCompareIgnoreCase before the comparison. The default method is
// looked up in the program's settings, so the same argument can give different answers in
// different programs.
bool IsByLanguage(_CmpMethodWithDefE method) {
  uint32_t order = method & kCompareMethodMask;
  if (order == kCompareByDefault) order = PrgGetDefFindMethodE();
  return order == kCompareByLanguage;
}

// Steps to the first entry whose `part()` equals `wanted` by the rules of the method.
template <class Part>
bool FindPart(ChoiceReader& reader, u16string_view wanted, _CmpMethodWithDefE method, Part part) {
  if (IsByLanguage(method)) {
    // `part()` is called anew for each entry, since the reader has moved on and an implied value
    // overwrites the one before it in the shared buffer.
    return reader.Find([&] {
      u16string_view text = part();
      // Lengths are passed explicitly because the views need not be terminated.
      return StrLangIsStrEqvB(wanted.data(), static_cast<uint32_t>(wanted.size()), text.data(),
                              static_cast<uint32_t>(text.size()), method);
    });
  }
  if (method & kCompareIgnoreCase) return reader.Find([&] { return EqualInCapitals(part(), wanted); });
  return reader.Find([&] { return part() == wanted; });
}

bool FindValue(ChoiceReader& reader, uint32_t type, u16string_view value,
               _CmpMethodWithDefE method = kCompareByCode) {
  PartBuffer buffer;
  // Case is ignored whatever the method says. Whoever needs an exact match first has to use
  // FindOwnValue.
  return FindPart(reader, value, method | kCompareIgnoreCase,
                  [&] { return ValueOf(reader, type, reader->code, buffer); });
}

// Steps to the entry with exactly this value or, if there is none, to one whose value differs in case only.
bool FindOwnValue(ChoiceReader& reader, uint32_t type, u16string_view value) {
  PartBuffer buffer;
  if (reader.Find([&] { return ValueOf(reader, type, reader->code, buffer) == value; })) return true;
  // The failed first pass has used up the list, so the second one must start again. With the
  // values "a" and "A", a search for "A" thus finds the second entry, although the first one would
  // do without regard to case.
  reader.Restart();
  return FindValue(reader, type, value);
}

// Searches for an equal entry first, and then for an equivalent one: to a language "A-" is the same as "A+".
template <class Search>
uint32_t FindEqualFirst(_CmpMethodWithDefE method, Search search) {
  if (IsByLanguage(method)) {
    // Only the wish to ignore case is carried over from the method to this first try. `search`
    // runs twice when it finds nothing, so it has to begin with a new reader each time.
    const uint32_t equal = search(kCompareByCode | (method & kCompareIgnoreCase));
    if (equal != kNoChoice) return equal;
  }
  return search(method);
}

// Returns the value that a code stands for when its entry has no value of its own.
u16string_view ImpliedBy(u16string_view code, ChoiceRules rules, PartBuffer& buffer) {
  return rules.upper_case_codes ? InCapitals(code, buffer) : code;
}

// ---- Typed codes

// Gives a typed text the case of the code that was found for it.
void TakeCaseOf(u16string_view code, char16_t* typed) {
  while (*typed == kBlank) ++typed;
  // There is no test for the end of `typed`: the caller must have matched it with this code
  // before. For a typed "ab" in quotes and the code AB, the opening quote is skipped, A and B are
  // written over the letters, and the closing quote stays. The length never changes.
  for (char16_t c : TrimLeft(code)) {
    while (*typed == u'"' && c != u'"') ++typed;
    if (*typed != c) *typed = c;
    ++typed;
  }
}

bool AreAllCodesValid(const char16_t* list, ChoiceRules rules, const char16_t* screen_value) {
  ChoiceReader items(screen_value, rules, ChoiceReader::kItems);
  // Looks for an item without an entry and negates the outcome, so the check ends at the first bad
  // one. Every item gets its own reader, as the items need not be in the order of the list.
  return !items.Find([&] {
    ChoiceReader reader(list, rules);
    return !FindTypedCode(reader, items->code);
  });
}

bool HasItem(const char16_t* screen_value, ChoiceRules rules, u16string_view code) {
  ChoiceReader items(screen_value, rules, ChoiceReader::kItems);
  // An empty code is never an item, so an entry without a code does not count as chosen.
  return !code.empty() && FindChoiceCode(items, code);
}

// ---- Conversions. They return whether everything had an entry.

// Joins the items of a multiple-choice value. The first one that does not fit is left out, and so are all
// after it.
class JoinedItems {
 public:
  JoinedItems(char16_t* buffer, uint32_t length) : sink_(buffer, length) {}
  // The text is terminated only here, so the object must be gone before anyone reads the buffer.
  // FinishConversion does so after the conversion has returned.
  ~JoinedItems() { sink_.Terminate(); }
  void Add(u16string_view item) {
    // Once false, `has_room_` stays false; otherwise a short item could follow a longer one that
    // was left out.
    has_room_ = has_room_ && WriteChoiceItem(sink_, item, is_first_);
    is_first_ = false;
  }

 private:
  TextSink sink_;
  bool is_first_ = true, has_room_ = true;
};

bool ValuesToCodes(const char16_t* list, uint32_t type, const char16_t* db_value, char16_t* output,
                   uint32_t length) {
  ChoiceRules rules = ChoiceRules::Current();
  if (IsSingleChoice(type)) {
    ChoiceReader reader(list, rules);
    if (!FindOwnValue(reader, type, Searched(db_value))) return false;
    HandChoicePart(reader->code, output, length);
    return true;
  }
  JoinedItems codes(output, length);
  auto add_code_of = [&](u16string_view value) {
    ChoiceReader reader(list, rules);
    if (!FindOwnValue(reader, type, value)) return false;
    codes.Add(reader->code);
    return true;
  };
  if (type == kFldMultipleChoice) {
    ChoiceReader items(db_value, rules, ChoiceReader::kItems);
    // The search stops at the first value without an entry. Codes joined until then are still in
    // the output; FinishConversion clears them.
    return !items.Find([&] { return !add_code_of(items->code); });
  }
  std::optional<uint32_t> chosen = BitsOf(db_value);
  if (!chosen) return false;
  PartBuffer number;
  // Takes the set bits from the lowest up, clearing each with `bits & (bits - 1)`. For 5 it looks
  // up "1" and then "4". For 0 it adds nothing and succeeds with an empty output.
  for (uint32_t bits = *chosen; bits; bits &= bits - 1)
    if (!add_code_of(InDecimal(1u << std::countr_zero(bits), number))) return false;
  return true;
}

bool CodesToValues(const char16_t* list, uint32_t type, const char16_t* screen_value, char16_t* output,
                   uint32_t length) {
  const ChoiceRules rules = ChoiceRules::Current();
  // `buffer` is scratch space for capitals and digits. `value` holds the finished copy, which
  // stays usable after the entry's reader is gone.
  PartBuffer value, buffer;
  const auto take_value_of = [&](const ChoiceReader& entry) {
    HandChoicePart(ValueOf(entry, type, ImpliedBy(entry->code, rules, buffer), buffer), value);
  };
  const auto hand_out = [&](u16string_view whole) {
    HandChoicePart(whole, output, length);
    // For kFldNumericMultipleChoice, 16 handed to a buffer for one character would read as 1,
    // another choice. So a number that does not fit is a failure, while an alphanumeric value may
    // be cut.
    return whole.size() <= length || type == kFldAlphanumericChoice;  // a cut number would name other entries
  };
  if (IsSingleChoice(type)) {
    ChoiceReader entry(list, rules);
    if (!FindTypedCode(entry, TextOrEmpty(screen_value))) return false;
    take_value_of(entry);
    return hand_out(value);
  }
  ChoiceReader items(screen_value, rules, ChoiceReader::kItems);
  const auto find_value_of_item = [&] {
    ChoiceReader entry(list, rules);
    if (!FindChoiceCode(entry, items->code)) return false;
    take_value_of(entry);
    return true;
  };
  if (type == kFldMultipleChoice) {
    // The value is added in the loop's last clause, after the body has found it. If an item has no
    // entry, the function returns before adding anything for it.
    for (JoinedItems values(output, length); items.Next(); values.Add(value))
      if (!find_value_of_item()) return false;
    return true;
  }
  uint32_t bits = 0;
  while (items.Next()) {
    std::optional<uint32_t> of_item = find_value_of_item() ? BitsOf(value) : std::nullopt;
    if (!of_item) return false;
    // Joining with "or" makes a repeated item harmless: items with the values 1, 4 and 4 give 5.
    // No items at all give "0".
    bits |= *of_item;
  }
  return hand_out(InDecimal(bits, value));
}

int32_t FinishConversion(bool has_worked, char16_t* output, uint32_t length, bool pad) {
  if (!output) return kFailed;
  // Clearing comes before padding: a failed conversion with `pad` then leaves blanks only, and
  // none of the partial output.
  if (!has_worked) output[0] = 0;
  if (pad) Pad(output, length);
  return has_worked ? 0 : kFailed;
}

}  // namespace

bool FindChoiceCode(ChoiceReader& reader, u16string_view code, _CmpMethodWithDefE method) {
  if (IsByLanguage(method))
    return FindPart(reader, code, method | kCompareIgnoreCase, [&] { return reader->code; });
  // SkipOtherCodes only shortens the way; the full comparison decides. The search goes on from the
  // reader's current place, so a used reader has to be restarted first. Case is ignored here too.
  for (reader.SkipOtherCodes(code); reader.Next(); reader.SkipOtherCodes(code))
    if (EqualInCapitals(reader->code, code)) return true;
  return false;
}

bool FindTypedCode(ChoiceReader& reader, u16string_view typed) {
  typed = TrimRight(typed);
  // The text is tried as it stands first, so a code that really has leading blanks or quotes is
  // preferred to one that matches only without them.
  if (FindChoiceCode(reader, TrimRight(typed.substr(0, kChoicePartLength)))) return true;
  typed = TrimLeft(typed);
  if (typed.empty()) return false;
  PartBuffer buffer;
  TextSink sink(buffer, kChoicePartLength);
  for (char16_t c : typed)
    if (c != u'"') sink.Write(c);
  const u16string_view bare = TrimRight({buffer, sink.length()});
  reader.Restart();
  return reader.Find([&] {
    const u16string_view code = TrimLeft(reader->code);
    // Both forms are tried because quotes may belong to the code. If a blank and then "A" in
    // quotes is typed, the code A matches the bare form, and a code that includes the quotes
    // matches the other.
    return EqualInCapitals(code, bare) || EqualInCapitals(code, typed);
  });
}

// ---- Reading

uint32_t ChoiceGetNextChoiceF(const char16_t** cursor, char16_t* value, uint32_t value_length, char16_t* code,
                              uint32_t code_length, char16_t* description, uint32_t description_length) {
  ChoiceReader reader(cursor ? *cursor : nullptr, ChoiceRules::Current());
  bool was_found = reader.Next();
  HandChoicePart(reader->value, value, value_length);
  HandChoicePart(reader->code, code, code_length);
  HandChoicePart(reader->description, description, description_length);
  // The cursor moves only past an entry that was found, so at the end it stays put and further
  // calls give kChoiceListEnd again. A null cursor reads as an empty list and is not written to.
  if (was_found) *cursor = reader.rest();
  return KindOfEntry(was_found, reader);
}

uint32_t ChoiceGetNbOfChoiceU(const char16_t* list) {
  ChoiceReader reader(list, ChoiceRules{});  // parts of no length: only their ends matter
  // Skipping kNoChoice entries runs through the whole list, after which the reader's count is the
  // number of entries.
  reader.Skip(kNoChoice);
  return reader.count();
}

int32_t ChoiceFindNChoiceValF(const char16_t* list, uint32_t type, uint32_t index, char16_t* value,
                              uint32_t length) {
  ChoiceReader reader(list, ChoiceRules::Current());
  if (!reader.FindIndex(index)) {
    HandPadded({}, value, length);
    return kFailed;
  }
  PartBuffer buffer;
  // An implied logical value is handed out here as the index itself: the first entry gives "0" and
  // the second "1". ValueOf would count from one.
  bool counts_from_zero = type == kFldLogical && reader->value.empty();
  HandPadded(counts_from_zero ? InDecimal(index, buffer) : ValueOf(reader, type, reader->code, buffer), value,
             length);
  return 0;
}

int32_t ChoiceFindNChoiceCodeF(const char16_t* list, uint32_t index, char16_t* code, uint32_t length) {
  ChoiceReader reader(list, ChoiceRules::Current());
  bool was_found = reader.FindIndex(index);
  // The code is padded with blanks to `length`, so the buffer needs one character more for the
  // terminator.
  HandPadded(reader->code, code, length);
  return was_found ? 0 : kFailed;
}

uint32_t ChoiceFindNChoiceDescF(const char16_t* list, uint32_t index, char16_t* description,
                                uint32_t length) {
  ChoiceReader reader(list, ChoiceRules::Current());
  bool was_found = reader.FindIndex(index);
  HandPadded(reader->description, description, length);
  return KindOfEntry(was_found, reader);
}

// ---- Questions about screen values

bool ChoiceIsCodeValidB(const char16_t* list, char16_t* screen_value, uint32_t type) {
  u16string_view typed = TrimRight(TextOrEmpty(screen_value));
  // An empty answer is not valid, even when the list has an entry with an empty code.
  if (typed.empty()) return false;
  if (IsMultipleChoice(type)) return AreAllCodesValid(list, ChoiceRules::Current(), screen_value);
  if (!IsSingleChoice(type)) {
    ReportType(type, 0);
    // A type that is no choice type has no list to check against. It is reported, and the text
    // passes.
    return true;
  }
  ChoiceReader reader(list, ChoiceRules::Current());
  if (!FindTypedCode(reader, typed)) return false;
  // On success the caller's text is changed in place to the case of the entry. Multiple-choice
  // texts returned earlier and keep theirs.
  TakeCaseOf(reader->code, screen_value);
  return true;
}

bool ChoiceIsCodeInAnswerB(const char16_t* screen_value, const char16_t* code, uint32_t type) {
  if (IsMultipleChoice(type)) return HasItem(screen_value, ChoiceRules::Current(), Searched(code));
  PartBuffer copy;
  // For a single choice the answer takes the role of the list and the code that of the typed text.
  // The check may rewrite the typed text, hence the copy of the constant `code`.
  HandChoicePart(Searched(code), copy);
  return ChoiceIsCodeValidB(screen_value, copy, type);
}

bool ChoiceIsChoiceSelectedB(const char16_t* list, uint32_t type, const char16_t* screen_value,
                             uint32_t index) {
  ChoiceRules rules = ChoiceRules::Current();
  ChoiceReader reader(list, rules);
  if (IsMultipleChoice(type)) return reader.FindIndex(index) && HasItem(screen_value, rules, reader->code);
  // The search ends at the first entry with this code, so of two entries with equal codes only the
  // first can show as selected.
  return FindChoiceCode(reader, Searched(screen_value)) && reader.index() == index;
}

// ---- Searching

uint32_t ChoiceCnvValToIndexU(const char16_t* list, uint32_t type, const char16_t* value, char16_t* code,
                              _CmpMethodWithDefE method) {
  return FindEqualFirst(method, [&](_CmpMethodWithDefE tried) {
    ChoiceReader reader(list, ChoiceRules::Current());
    const bool was_found = FindValue(reader, type, Searched(value), tried);
    // Handed out in every try, so after two tries the second one determines what the caller gets.
    HandChoicePart(reader->code, code);
    return was_found ? reader.index() : kNoChoice;
  });
}

uint32_t ChoiceCnvCodeToIndexU(const char16_t* list, uint32_t type, const char16_t* code, char16_t* value,
                               _CmpMethodWithDefE method) {
  return FindEqualFirst(method, [&](_CmpMethodWithDefE tried) {
    const ChoiceRules rules = ChoiceRules::Current();
    ChoiceReader reader(list, rules);
    const bool was_found = FindChoiceCode(reader, Searched(code), tried);
    PartBuffer buffer;
    // An implied value comes from the code as searched for, not as stored in the entry: looking
    // for "a" can find A and still give "a", unless the rules ask for capitals.
    HandChoicePart(was_found ? ValueOf(reader, type, ImpliedBy(Searched(code), rules, buffer), buffer) : u"",
                   value);
    return was_found ? reader.index() : kNoChoice;
  });
}

uint32_t ChoiceCnvDescToIndexU(const char16_t* list, const char16_t* description, char16_t* code,
                               _CmpMethodWithDefE method) {
  return FindEqualFirst(method, [&](_CmpMethodWithDefE tried) {
    ChoiceReader reader(list, ChoiceRules::Current());
    const bool was_found =
        FindPart(reader, Searched(description), tried, [&] { return reader->DescriptionOrCode(); });
    HandChoicePart(reader->code, code);
    return was_found ? reader.index() : kNoChoice;
  });
}

// ---- Conversions

int32_t ChoiceCnvValToCodeF(const char16_t* list, uint32_t type, const char16_t* db_value,
                            char16_t* screen_value, uint32_t length, bool pad) {
  if (!IsChoiceType(type)) ReportType(type, 1);
  // The type is tested again because execution may continue after the report. A wrong type then
  // ends like a failed conversion, with an empty or blank output.
  bool has_worked = IsChoiceType(type) && ValuesToCodes(list, type, db_value, screen_value, length);
  return FinishConversion(has_worked, screen_value, length, pad);
}

int32_t ChoiceCnvCodeToValF(const char16_t* list, uint32_t type, const char16_t* screen_value,
                            char16_t* db_value, uint32_t length, bool pad) {
  if (!IsChoiceType(type)) ReportType(type, 2);
  bool has_worked = IsChoiceType(type) && CodesToValues(list, type, screen_value, db_value, length);
  return FinishConversion(has_worked, db_value, length, pad);
}
