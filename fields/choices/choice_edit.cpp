// Changes choice lists (zqkrnl/choice.h).
//
// Editing works on the text itself and leaves the other entries as they are written. Sorting and merging take
// the lists apart into an EntryArray and write all entries anew.
#include <span>

#include "fields/choices/choice_text.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"

namespace {

using std::u16string_view;

// Returns a new kernel block with what `write` writes, or null without memory. `write` is called twice: to
// measure, and to fill the block.
template <class Write>
char16_t* NewTextWrittenBy(Write write) {
  // Both runs must write the same text, because the second sink is not told how large the block
  // is.
  TextSink measure;
  write(measure);
  char16_t* text = NewText(uint64_t{measure.length()});
  if (!text) return nullptr;
  TextSink sink(text);
  write(sink);
  return text;
}

// ---- Editing

ChoiceEntry EntryOf(const char16_t* value, const char16_t* code, const char16_t* description) {
  return {TextOrEmpty(value), TextOrEmpty(code), TextOrEmpty(description)};
}

// Writes the entry after those that the reader has read.
void WriteBehind(const ChoiceReader& reader, TextSink& sink, const ChoiceEntry& entry, ChoiceRules rules) {
  // The reader knows whether a comma is still due, so none is doubled when the text read already
  // ends with one.
  if (reader.lacks_separator()) sink.Write(u',');
  WriteChoiceEntry(sink, entry, rules);
}

// ---- Array form

// An entry whose three parts follow each other in memory.
struct PackedEntry {
  // Value "1", code "ab" and description "Abel" are kept as "1abAbel" with the lengths 1, 2 and 4,
  // so the code starts at 1 and the description at 3. No part has a terminator.
  const char16_t* parts;
  uint8_t value_length, code_length, description_length;

  u16string_view code() const { return {parts + value_length, code_length}; }
  ChoiceEntry Unpacked() const {
    return {{parts, value_length}, code(), {parts + value_length + code_length, description_length}};
  }
};
// Longer parts would not fit the one-byte lengths.
static_assert(kChoicePartLength <= UINT8_MAX);

using Entries = std::span<PackedEntry>;

// The entries of a list in one kernel block: entries | spare entries | their parts.
class EntryArray {
 public:
  // `spare` is the number of entries that may be added later. If the memory is lacking, the array
  // is empty and tests as false.
  EntryArray(const char16_t* list, ChoiceRules rules, size_t spare = 0) {
    size_t count = ChoiceGetNbOfChoiceU(list), length = TextOrEmpty(list).size();
    first_ = static_cast<PackedEntry*>(
        MemAllocP((count + spare) * sizeof(PackedEntry) + (length + 1) * sizeof(char16_t)));
    if (!first_) return;
    // The entries come first because they need the stricter alignment; characters can follow them
    // directly.
    auto* parts = reinterpret_cast<char16_t*>(first_ + count + spare);
    auto keep = [&parts](u16string_view part) {
      parts = std::copy(part.begin(), part.end(), parts);
      return static_cast<uint8_t>(part.size());
    };
    // Braces evaluate from left to right: `parts` is taken as the entry's start before the first
    // `keep` moves it on. Parentheses would not guarantee that.
    for (ChoiceReader reader(list, rules); reader.Next();)
      Add({parts, keep(reader->value), keep(reader->code), keep(reader->description)});
  }
  ~EntryArray() {
    // The parts go with the block, so copies of its entries must not be used after this.
    if (first_) Expect(MemFreeF(first_), Place(Module::CHOICE, 5));
  }
  EntryArray(const EntryArray&) = delete;

  explicit operator bool() const { return first_; }  // false without memory
  Entries entries() const { return {first_, count_}; }
  // The room is not checked; the caller must have reserved it as spare.
  void Add(PackedEntry entry) { first_[count_++] = entry; }

 private:
  PackedEntry* first_;
  size_t count_ = 0;
};

void WriteEntries(TextSink& sink, Entries entries, ChoiceRules rules) {
  for (const PackedEntry& entry : entries) {
    if (&entry != entries.data()) sink.Write(u',');
    WriteChoiceEntry(sink, entry.Unpacked(), rules);
  }
}

// ---- Orders

int32_t Compare(u16string_view a, u16string_view b, uint32_t sort_order) {
  return StrLangCmpStrUsingSortOrderI(a.data(), static_cast<uint32_t>(a.size()), b.data(),
                                      static_cast<uint32_t>(b.size()), sort_order);
}

struct CodeOrder {
  bool operator()(const PackedEntry& a, const PackedEntry& b) const {
    return Compare(a.code(), b.code(), sort_order) < 0;
  }
  uint32_t sort_order;
};

// Entries with equal descriptions are ordered by code, so that the result does not depend on where
// they stood.
struct DescriptionOrder {
  bool operator()(const PackedEntry& a, const PackedEntry& b) const {
    int32_t order = Compare(a.Unpacked().DescriptionOrCode(), b.Unpacked().DescriptionOrCode(), sort_order);
    return order != 0 ? order < 0 : CodeOrder{sort_order}(a, b);
  }
  uint32_t sort_order;
};

// Entries that compare as equal keep their order in the list.
template <class Order>
void Sort(Entries entries, Order order) {
  std::stable_sort(entries.begin(), entries.end(), order);
}

uint32_t SortOrderOf(uint32_t merge_type) {
  uint32_t order = 0;
  if (merge_type & kMergeByCode) order |= kSortByCode;
  if (merge_type & kMergeByLanguage) order |= kSortByLanguage;
  if (merge_type & kMergeIgnoreCase) order |= kSortIgnoreCase;
  return order;
}

// Moves the entries whose codes `others` has, or lacks, to the front and returns them in their order.
// `others` gets sorted.
Entries Select(Entries entries, bool when_known, Entries others, CodeOrder order) {
  // The binary search works only if `others` is sorted by the very order it searches with.
  Sort(others, order);
  // Of B, A, C with A and C known, A, C remain if `when_known` is true and B if it is false. What
  // lies behind the returned span is no longer usable.
  auto end = std::remove_if(entries.begin(), entries.end(), [&](const PackedEntry& entry) {
    return std::binary_search(others.begin(), others.end(), entry, order) != when_known;
  });
  return {entries.begin(), end};
}

}  // namespace

// `length` excludes the terminator. The list stays as it is unless the entry is written.
ResultCode ChoiceAppendChoiceF(char16_t* list, uint32_t length, uint32_t, const char16_t* value,
                               const char16_t* code, const char16_t* description) {
  ChoiceEntry entry = EntryOf(value, code, description);
  if (!list || (entry.value.empty() && entry.code.empty())) return kBadParameter;
  ChoiceRules rules = ChoiceRules::Current();
  ChoiceReader reader(list, rules);
  // The code is cut first, so that it is compared in the form in which it would be stored.
  if (FindChoiceCode(reader, rules.Cut(entry.code))) return kAlreadyExists;

  auto kept = static_cast<size_t>(reader.rest() - list);
  TextSink measure;
  WriteBehind(reader, measure, entry, rules);
  // Adding "c" to "a,b" keeps 3 characters and writes 2 with the comma, so `length` must be at
  // least 5.
  if (kept + measure.length() > length) return kDestinationFull;
  TextSink sink(list + kept);
  WriteBehind(reader, sink, entry, rules);
  sink.Terminate();
  return kSuccess;
}

// Puts the entry before the one numbered `index`, or last if the reader is at the end by then: "x"
// at 1 in "a,b" gives "a,x,b". The given list is not changed; the result is a new block.
char16_t* ChoiceAddChoicePsz(const char16_t* list, uint32_t index, const char16_t* value,
                             const char16_t* code, const char16_t* description) {
  if (!list) list = u"";
  ChoiceRules rules = ChoiceRules::Current();
  ChoiceReader reader(list, rules);
  reader.Skip(index);
  return NewTextWrittenBy([&](TextSink& sink) {
    sink.Write({list, reader.rest()});
    WriteBehind(reader, sink, EntryOf(value, code, description), rules);
    if (reader.AtEnd()) return;
    sink.Write(u',');
    sink.Write(TextOrEmpty(reader.rest()));
  });
}

ResultCode ChoiceRemoveChoiceByIndexF(char16_t* list, uint32_t index) {
  ChoiceReader reader(list, ChoiceRules::Current());
  reader.Skip(index);
  // These belong to the text before the entry and must be taken before Next moves the reader past
  // it.
  const char16_t *previous_end = reader.entry_end(), *start = reader.rest();
  bool needs_comma = reader.lacks_separator();
  if (!reader.Next()) return kNotFound;
  if (reader.AtEnd()) {
    // Cutting at the end of the previous entry removes the comma as well: "a,b" without entry 1
    // becomes "a".
    list[previous_end - list] = 0;
    return kSuccess;
  }
  // The length must be known before writing starts, since the text moves forward within the same
  // buffer.
  u16string_view rest = TextOrEmpty(reader.rest());
  TextSink sink(list + (start - list));
  if (needs_comma) sink.Write(u',');
  sink.Write(rest);
  sink.Terminate();
  return kSuccess;
}

// The code decides if there is one; the value is looked at only without it.
ResultCode ChoiceRemoveChoiceFromListF(char16_t* list, uint32_t type, const char16_t* value,
                                       const char16_t* code) {
  bool has_code = code && *code;
  if (!has_code && !(value && *value)) return kBadParameter;
  return ChoiceRemoveChoiceByIndexF(
      list, has_code ? ChoiceCnvCodeToIndexU(list, type, code, nullptr, kCompareByCode)
                     : ChoiceCnvValToIndexU(list, type, value, nullptr, kCompareByCode));
}

ResultCode ChoiceSortChoiceListF(char16_t* list, uint32_t by_description, uint32_t sort_order) {
  if (!list) return kSuccess;
  ChoiceRules rules = ChoiceRules::Current();
  EntryArray array(list, rules);
  if (!array) return kOutOfMemory;

  TextSink measure;
  WriteEntries(measure, array.entries(), rules);
  // Writing anew can add characters, such as quotes, and the buffer is only known to hold the
  // present text. Order does not affect the length, so this can be checked before sorting, with
  // the list still untouched.
  if (measure.length() > platform::wcslen(list)) {
    ReportAndBreak(kDestinationFull, Place(Module::CHOICE, 4));
    return kAlreadyShown;
  }
  if (by_description) {
    Sort(array.entries(), DescriptionOrder{sort_order});
  } else {
    Sort(array.entries(), CodeOrder{sort_order});
  }
  // The list can be overwritten because the array holds copies of all parts.
  TextSink sink(list);
  WriteEntries(sink, array.entries(), rules);
  sink.Terminate();
  return kSuccess;
}

// Without a difference or intersection flag, the result is the first list followed by the entries
// of the second whose codes the first lacks. The caller gets a new block, or null on failure.
ResultCode ChoiceMergeChoiceListF(const char16_t* first, const char16_t* second, char16_t** merged,
                                  uint32_t merge_type) {
  if (!merged) return kBadParameter;
  *merged = nullptr;
  ChoiceRules rules = ChoiceRules::Current();
  const bool is_union = !(merge_type & (kMergeDifference | kMergeIntersection));
  EntryArray others(second, rules);
  EntryArray array(first, rules, is_union ? others.entries().size() : 0);
  if (!others || !array) return kOutOfMemory;

  CodeOrder order{SortOrderOf(merge_type)};
  Entries result;
  if (is_union) {
    // Select sorts what it searches, so it gets a copy of the entries and the first list keeps its
    // order.
    EntryArray index(nullptr, rules, array.entries().size());
    if (!index) return kOutOfMemory;
    for (PackedEntry entry : array.entries()) index.Add(entry);
    // The index does not grow along, so a code that occurs twice in the second list only is added
    // twice. The added entries still point into the block of `others`.
    for (PackedEntry entry : Select(others.entries(), false, index.entries(), order)) array.Add(entry);
    result = array.entries();
  } else {
    // If both flags are set, the intersection wins.
    result = Select(array.entries(), merge_type & kMergeIntersection, others.entries(), order);
  }
  // Ascending goes before descending if both are set; with neither, the entries keep the order of
  // their lists.
  if (merge_type & kMergeSortAscending) {
    Sort(result, order);
  } else if (merge_type & kMergeSortDescending) {
    Sort(result, CodeOrder{order.sort_order | kSortDescending});
  }
  *merged = NewTextWrittenBy([&](TextSink& sink) { WriteEntries(sink, result, rules); });
  return *merged ? kSuccess : kOutOfMemory;
}
