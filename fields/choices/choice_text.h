// The one reader and the one writer of choice lists.
//
//   entry   blanks [value "="] code ["=:" [0-3]] [":" description] ["," | CR] [LF]
//   part    text up to the next delimiter | '"' text, with '""' for a quote '"'
//
// The "=:" marker means nothing and is never written. The values of multiple-choice fields are lists of
// *items*: entries of one part, in which "=" and ":" are ordinary characters.
#pragma once

#include <bit>
#include <string_view>

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_sink.h"
#include "zqkrnl/choice.h"

// The rules for lists that the setting COMPATIBILITYMODE asks for now. Read them once per exported call.
struct ChoiceRules {
  static ChoiceRules Current();

  // Returns a part as a list keeps it.
  std::u16string_view Cut(std::u16string_view part) const { return TrimRight(part.substr(0, part_length)); }

  size_t part_length;
  bool upper_case_codes;
};

// The parts of an entry. A missing one is empty.
struct ChoiceEntry {
  std::u16string_view value, code, description;

  std::u16string_view DescriptionOrCode() const { return description.empty() ? code : description; }
};

// Reads the entries of a list: for (ChoiceReader reader(list, rules); reader.Next();) Use(reader->code);
//
// Parts point into the list, or into the reader when they stood in quotes: they hold until the next step.
class ChoiceReader {
 public:
  enum Mode { kEntries, kItems };

  ChoiceReader(const char16_t* list, ChoiceRules rules, Mode mode = kEntries)
      : list_(list ? list : u""),
        next_(list_),
        entry_end_(list_),
        part_length_(rules.part_length),
        mode_(mode) {}
  ChoiceReader(const ChoiceReader&) = delete;

  void Restart() {
    next_ = entry_end_ = list_;
    count_ = 0;
  }

  // Reads the next entry. Returns false, with empty parts, when there is none.
  bool Next();
  // Steps on to the first entry that `fits`.
  template <class Fits>
  bool Find(Fits fits) {
    while (Next())
      if (fits()) return true;
    return false;
  }
  bool FindIndex(uint32_t wanted) {
    return Find([&] { return index() == wanted; });
  }
  void Skip(uint32_t entries) {
    while (entries > 0 && Next()) --entries;
  }

  // Passes over entries whose code plainly is another one, whatever its case. It stops at the first that may
  // have this code or is written in any unusual way, and leaves that one to Next.
  void SkipOtherCodes(std::u16string_view code);

  const ChoiceEntry& operator*() const { return entry_; }
  const ChoiceEntry* operator->() const { return &entry_; }
  bool has_description() const { return has_description_; }  // even an empty one
  uint32_t index() const { return count_ - 1; }
  uint32_t count() const { return count_; }  // how many entries have been read

  // These two return where the last entry read ends, and where the next begins, after the separator.
  const char16_t* entry_end() const { return entry_end_; }
  const char16_t* rest() const { return next_; }
  bool lacks_separator() const { return count_ > 0 && entry_end_ == next_; }
  bool AtEnd() const { return *SkipBlanks(next_) == 0; }

 private:
  // Sets of characters below 64, with a bit for each.
  static constexpr uint64_t kEndsItem = 1 | uint64_t{1} << u',' | uint64_t{1} << u'\r';
  static constexpr uint64_t kEndsCode = kEndsItem | uint64_t{1} << u'=' | uint64_t{1} << u':';

  static const char16_t* SkipBlanks(const char16_t* at) {
    while (*at == kBlank) ++at;
    return at;
  }
  [[gnu::always_inline]] static const char16_t* EndOfPart(const char16_t* at, uint64_t delimiters) {
    for (const int above_all = std::bit_width(delimiters);; at += 4) {
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i)
        if (at[i] < above_all && delimiters >> at[i] & 1) [[unlikely]]
          return at + i;
    }
  }
  std::u16string_view ReadPart(const char16_t*& at, uint64_t delimiters, char16_t* spare) const;
  // Reads a part in quotes, and returns where the list goes on after it.
  const char16_t* ReadQuoted(const char16_t* at, char16_t* spare, std::u16string_view& part) const;

  const char16_t* list_;
  const char16_t* next_;
  const char16_t* entry_end_;
  size_t part_length_;
  Mode mode_;
  uint32_t count_ = 0;
  ChoiceEntry entry_;
  bool has_description_ = false;
  char16_t spare_[3][kChoicePartLength];
};

[[gnu::always_inline]] inline std::u16string_view ChoiceReader::ReadPart(const char16_t*& at,
                                                                         uint64_t delimiters,
                                                                         char16_t* spare) const {
  const char16_t* start = at;
  if (*at == u'"') [[unlikely]] {
    std::u16string_view part;
    at = ReadQuoted(at, spare, part);
    return part;
  }
  at = EndOfPart(at, delimiters);
  size_t length = std::min<size_t>(at - start, part_length_);
  while (length > 0 && start[length - 1] == kBlank) --length;
  return {start, length};
}

inline bool ChoiceReader::Next() {
  entry_ = {};
  has_description_ = false;
  const char16_t* at = SkipBlanks(next_);
  if (*at == 0) return false;
  if (mode_ == kItems) {
    entry_.code = ReadPart(at, kEndsItem, spare_[0]);
  } else {
    entry_.code = ReadPart(at, kEndsCode, spare_[0]);
    if (at[0] == u'=' && at[1] != u':') {
      entry_.value = entry_.code;
      entry_.code = ReadPart(++at, kEndsCode, spare_[1]);
    }
    if (at[0] == u'=' && at[1] == u':') at += at[2] >= u'0' && at[2] <= u'3' ? 3 : 2;
    has_description_ = *at == u':';
    if (has_description_) entry_.description = ReadPart(++at, kEndsItem, spare_[2]);
  }
  entry_end_ = at;
  if (*at == u',' || *at == u'\r') ++at;
  if (*at == u'\n') ++at;
  next_ = at;
  ++count_;
  return true;
}

// Steps on to the first entry with this code, whatever its case.
bool FindChoiceCode(ChoiceReader& reader, std::u16string_view code,
                    _CmpMethodWithDefE method = kCompareByCode);
// Steps on to the first entry with the code that a user has typed. When no code is exactly that, blanks in
// front and quotes do not count.
bool FindTypedCode(ChoiceReader& reader, std::u16string_view typed);

// Copies at most `length` characters, without trailing blanks, and the terminator. The buffer may be null.
inline void HandChoicePart(std::u16string_view part, char16_t* buffer, size_t length = kChoicePartLength) {
  if (buffer) CopyCut(buffer, length + 1, part.empty() ? u"" : TrimRight(part.substr(0, length)));
}

// Writes one entry without a separator. The sink must have room: measure with one that only counts.
void WriteChoiceEntry(TextSink& sink, const ChoiceEntry& entry, ChoiceRules rules);

// Writes one item of a multiple-choice value, with a comma in front unless it is the first. Returns false,
// and writes nothing, when it does not fit.
bool WriteChoiceItem(TextSink& sink, std::u16string_view item, bool is_first);

inline bool IsSingleChoice(uint32_t type) {
  return type == kFldNumericChoice || type == kFldAlphanumericChoice || type == kFldLogical;
}
inline bool IsMultipleChoice(uint32_t type) {
  return type == kFldMultipleChoice || type == kFldNumericMultipleChoice;
}
inline bool IsChoiceType(uint32_t type) { return IsSingleChoice(type) || IsMultipleChoice(type); }
