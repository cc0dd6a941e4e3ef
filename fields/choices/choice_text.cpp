#include "fields/choices/choice_text.h"

#include "zqkrnl/env.h"

namespace {

constexpr char16_t kQuote = u'"';

// These three tell which characters need quotes around their part. A carriage return ends a part without
// quotes, as a comma does.
bool IsSeparator(char16_t c) { return c == u',' || c == u'\r'; }
bool DescriptionNeedsQuotes(char16_t c) { return IsSeparator(c) || c == kQuote; }
bool CodeNeedsQuotes(char16_t c) { return DescriptionNeedsQuotes(c) || c == u':' || c == u'='; }

void WritePart(TextSink& sink, std::u16string_view part, bool in_quotes) {
  if (part.empty()) return;
  if (!in_quotes) {
    sink.Write(part);
    return;
  }
  sink.Write(kQuote);
  for (char16_t c : part) {
    if (c == kQuote) sink.Write(kQuote);
    sink.Write(c);
  }
  sink.Write(kQuote);
}

// Writes a part, in quotes if it needs them. An entry that starts with a blank needs them, too, since readers
// skip it.
template <bool NeedsQuotes(char16_t)>
void WritePart(TextSink& sink, std::u16string_view part, bool starts_entry = false) {
  WritePart(sink, part,
            (starts_entry && part.starts_with(kBlank)) ||
                std::any_of(part.begin(), part.end(), [](char16_t c) { return NeedsQuotes(c); }));
}

}  // namespace

ChoiceRules ChoiceRules::Current() {
  constexpr uint32_t kUpperCaseCodes = 1 << 2, kShortParts = 1 << 3;
  uint32_t bits = 0;
  if (EnvGetEntryValF(nullptr, kEnvCompatibility, &bits) != kSuccess) bits = 0;
  return {bits & kShortParts ? 80 : kChoicePartLength, (bits & kUpperCaseCodes) != 0};
}

// Reads a part in quotes. A quote that is never closed runs to the end of the text.
const char16_t* ChoiceReader::ReadQuoted(const char16_t* at, char16_t* spare,
                                         std::u16string_view& part) const {
  size_t length = 0;
  for (++at; *at; ++at) {
    if (*at == kQuote && *++at != kQuote) break;
    if (length < part_length_) spare[length++] = *at;
  }
  part = TrimRight({spare, length});
  return at;
}

// Only the last two characters are compared: they tell nearly all other codes from this one.
void ChoiceReader::SkipOtherCodes(std::u16string_view code) {
  if (code.empty() || mode_ != kEntries) return;
  const size_t last = code.size() - 1, before_last = last - (last > 0);
  const auto ending = [=](const char16_t* text) {
    return uint32_t{platform::towupper(text[before_last])} << 16 | platform::towupper(text[last]);
  };
  const uint32_t wanted = ending(code.data());
  for (const char16_t* start; *(start = SkipBlanks(next_)) != kQuote; ++count_) {
    const char16_t* at = EndOfPart(start, kEndsCode);
    if (*at == u'=') {
      start = at + 1;
      if (*start == kQuote || *start == u':') return;
      at = EndOfPart(start, kEndsCode);
    }
    if (at - start >= std::ssize(code) && ending(start) == wanted) return;
    if (*at == u':') {
      if (*++at == kQuote) return;
      at = EndOfPart(at, kEndsItem);
    }
    if (at[0] != u',' || at[1] == u'\n') return;
    entry_end_ = at;
    next_ = at + 1;
  }
}

void WriteChoiceEntry(TextSink& sink, const ChoiceEntry& entry, ChoiceRules rules) {
  const std::u16string_view value = rules.Cut(entry.value);
  if (!value.empty()) {
    WritePart<CodeNeedsQuotes>(sink, value, true);
    sink.Write(u'=');
    // Without a code, "=" and the description's ":" would read as the marker.
    if (rules.Cut(entry.code).empty() && !rules.Cut(entry.description).empty()) sink.Write(kBlank);
  }
  WritePart<CodeNeedsQuotes>(sink, rules.Cut(entry.code), value.empty());
  if (std::u16string_view description = rules.Cut(entry.description); !description.empty()) {
    sink.Write(u':');
    WritePart<DescriptionNeedsQuotes>(sink, description);
  }
}

bool WriteChoiceItem(TextSink& sink, std::u16string_view item, bool is_first) {
  const bool in_quotes = item.starts_with(kQuote) || item.starts_with(kBlank) ||
                         std::any_of(item.begin(), item.end(), IsSeparator);
  TextSink measure;
  WritePart(measure, item, in_quotes);
  if (!sink.HasRoomFor(measure.length() + !is_first)) return false;
  if (!is_first) sink.Write(u',');
  WritePart(sink, item, in_quotes);
  return true;
}
