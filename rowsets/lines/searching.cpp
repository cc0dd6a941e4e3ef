// Finding lines by their values, and by their numbers among those that are not deleted.
#include <string>

#include "fields/values/value.h"
#include "rowsets/lines/visiting.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/strlang.h"

using namespace rowsets;

namespace {

using Text = std::u16string_view;

constexpr uint32_t kFoundNotSelected = Place(Module::GINST, 630);

struct Search {
  uint32_t start;
  std::span<_FldS* const> fields;
  const uint32_t* methods;
  const char16_t* const* values;
  bool screen_form, with_children, redraw, skips_deleted;
};

// Compares the lines of a list with the values that are looked for. Nobody is called meanwhile.
class Matcher {
 public:
  ResultCode Prepare(const _GrpInstS& list, const Search& search) {
    if (search.fields.empty() || !search.values) return kBadParameter;
    for (size_t i = 0; i < search.fields.size(); ++i) {
      _FldS* field = search.fields[i];
      if (!IsField(field) || field->group != list.group || field->type == kFldRaw || !search.values[i])
        return kBadParameter;
      const auto column = static_cast<size_t>(std::ranges::find(fields_, field) - fields_.begin());
      if (column == fields_.size()) {
        fields_.push_back(field);
        rooms_.emplace_back(field->value_size + 1, u'\0');
      }
      const Text given = TrimRight(search.values[i]);
      std::u16string value =
          search.screen_form ? std::u16string(given) : ScreenFormOf(*field, search.values[i]);
      if (field->Type().Is(kKindMasked) && !value.empty()) value = AsLinesShowIt(*field, value);
      keys_.push_back({column, search.methods ? search.methods[i] : kCompareByDefault, value});
      if (keys_.back().value.empty() && !given.empty()) is_impossible_ = true;
    }
    for (std::u16string& room : rooms_) buffers_.push_back(room.data());
    return kSuccess;
  }

  // Returns kNotFound for a line with other values.
  ResultCode Try(_GrpInstS& list, uint32_t line) {
    if (is_impossible_) return kNotFound;
    const bool is_in_fields = line == list.current_line && list.IsActive();
    if (!is_in_fields) {
      if (ResultCode result = VinstLoadFldValF(*list.rowset, line, fields_, buffers_.data(), nullptr, false))
        return result;
    }
    for (const Key& key : keys_) {
      const _FldS& field = *fields_[key.column];
      const Text value = is_in_fields ? field.Value().Text() : Text(buffers_[key.column]);
      if (!StrLangIsStrEqvB(value.data(), static_cast<uint32_t>(value.size()), key.value.data(),
                            static_cast<uint32_t>(key.value.size()), key.method)) {
        return kNotFound;
      }
      if (field.Type().Is(kKindMasked) && !AreEqualNumbers(field, value, key.value)) return kNotFound;
    }
    return kSuccess;
  }

 private:
  struct Key {
    size_t column;
    uint32_t method;
    std::u16string value;
  };

  // Compares what two numbers stand for. By the rules of a language "-5" equals "5", and "1.5" equals "15".
  static bool AreEqualNumbers(const _FldS& field, Text a, Text b) {
    if (a == b) return true;
    WorkText shown_a(a), shown_b(b), number_a(a.size() + 2), number_b(b.size() + 2);
    ReadShownNumber(shown_a.data(), field.texts[kDisplayMaskText], number_a);
    ReadShownNumber(shown_b.data(), field.texts[kDisplayMaskText], number_b);
    return number_a.Text() == number_b.Text();
  }

  // Returns a number as lines show it, however the one that is looked for is written.
  static std::u16string AsLinesShowIt(const _FldS& field, const std::u16string& number) {
    const ValueFormat format = FormatOf(field);
    WorkText db(field.db_size), shown(field.value_size);
    if (ScreenToDb(format, SourceSlot(number.c_str()), db.AsSlot()) != kSuccess ||
        DbToScreen(format, db.AsSlot(), shown.AsSlot()) != kSuccess ||
        !AreEqualNumbers(field, number, shown.Text()))
      return number;
    return std::u16string(shown.Text());
  }

  // Returns the screen form of a value that is looked for. One that is too long for the field is not cut: it
  // would find a line that only begins like it.
  static std::u16string ScreenFormOf(_FldS& field, const char16_t* value) {
    const bool is_formatted = field.Type().kinds != 0 || field.type == kFldFormattedString;
    const size_t length = TextOrEmpty(value).size();
    WorkText shown(field.Type().Is(kKindMasked) ? std::max<size_t>(field.value_size, length)
                   : is_formatted               ? field.value_size
                                                : length);
    FldCnvValFromProgToExtWithFldF(value, shown.data(), shown.length() + 1, &field);
    return std::u16string(shown.Text());
  }

  std::vector<Key> keys_;
  std::vector<_FldS*> fields_;  // each once
  std::vector<std::u16string> rooms_;
  std::vector<char16_t*> buffers_;
  bool is_impossible_ = false;  // a value has no screen form, which does not make it a blank one
};

void ShowFound(_GrpInstS& list, uint32_t line, const Search& search) {
  const InstanceRef living(list);
  ResultCode result = Reselect(living);
  if (!result)
    result = GinstExSelLineF(&list, line, kSelectQuietly | (search.with_children ? kSelectChildren : 0u), 0);
  if (living && Expect(result, kFoundNotSelected) && search.redraw)
    GinstRefreshDispV(list, search.with_children);
}

ResultCode Find(_GrpInstS* list, const Search& search, uint32_t* found) {
  if (found) *found = 0;
  if (!IsInstance(list)) return kBadHandle;
  const InstanceRef living(list);
  if (ResultCode result = SettleLines(*list)) return result;
  Matcher matcher;
  if (ResultCode result = matcher.Prepare(*list, search)) return result;
  if (!living) return kBadHandle;
  for (uint32_t line = std::max(search.start, 1u); line <= list->line_count; ++line) {
    if (search.skips_deleted && StateOfLine(*list, line) == kLineDeleted) continue;
    const ResultCode result = matcher.Try(*list, line);
    if (result == kNotFound) continue;
    if (result) return result;
    if (found) {
      *found = line;
    } else {
      ShowFound(*list, line, search);
    }
    return living.Check();
  }
  return kNotFound;
}

ResultCode FindByKey(_GrpInstS* list, Search search, uint32_t* found) {
  std::vector<_FldS*> fields;
  for (_FldS& field : FieldsOf(GinstGetGrpH(list), kOnlyKeys)) fields.push_back(&field);
  const std::vector<uint32_t> methods(fields.size(), kCompareByCode);
  search.fields = fields;
  search.methods = methods.data();
  return Find(list, search, found);
}

std::span<_FldS* const> SpanOf(_FldS* const* fields, uint32_t count) { return {fields, fields ? count : 0}; }

// ---- Undeleted numbers. Grids ask for them row by row, so each answer is counted on from the last one.

// Returns whether deleted lines stand among the others, so that the numbers of the undeleted ones have to be
// counted. The instance may be gone afterwards.
bool HasGaps(_GrpInstS& instance) {
  if (instance.IsVertical() || !instance.Has(kGinstKeepsDeletedLines)) return false;
  if (SettleLines(instance) == kBadHandle || instance.deleted_lines == 0) return false;
  if (instance.last_undeleted.changes != instance.rowset->changes)
    instance.last_undeleted = {instance.rowset->changes, 0, 0};
  return true;
}

bool IsUndeleted(_GrpInstS& list, uint32_t line) { return StateOfLine(list, line) != kLineDeleted; }

// These two move `last_undeleted` on or back by one line. Its `number` says how many of the lines up to
// `line` are not deleted.
void CountForward(_GrpInstS& list) {
  auto& last = list.last_undeleted;
  last.number += IsUndeleted(list, ++last.line);
}
void CountBack(_GrpInstS& list) {
  auto& last = list.last_undeleted;
  last.number -= IsUndeleted(list, last.line--);
}

}  // namespace

ResultCode GinstFindItemF(_GrpInstS* instance, uint32_t start, uint32_t count, _FldS* const* fields,
                          const uint32_t* methods, const char16_t* const* values, bool screen_form,
                          bool with_children, bool redraw, uint32_t* line) {
  return Find(instance,
              {start, SpanOf(fields, count), methods, values, screen_form, with_children, redraw, false},
              line);
}

ResultCode GinstFindUndelItemF(_GrpInstS* instance, uint32_t start, uint32_t count, _FldS* const* fields,
                               const uint32_t* methods, const char16_t* const* values, bool screen_form,
                               bool with_children, bool redraw, uint32_t* line) {
  uint32_t first = GinstCnvUndelLineToLineU(instance, start);
  if (first == 0 && start != 0) first = kToLastLine;  // after all lines
  return Find(instance,
              {first, SpanOf(fields, count), methods, values, screen_form, with_children, redraw, true},
              line);
}

ResultCode GinstFindItemUsingPKF(_GrpInstS* instance, uint32_t start, const char16_t* const* values,
                                 bool screen_form, bool with_children, bool redraw, uint32_t* line) {
  return FindByKey(instance, {start, {}, nullptr, values, screen_form, with_children, redraw, false}, line);
}

ResultCode GinstFindItemUsingPKInUndelLineF(_GrpInstS* instance, uint32_t start,
                                            const char16_t* const* values, bool screen_form,
                                            bool with_children, bool redraw, uint32_t* line) {
  return FindByKey(instance, {start, {}, nullptr, values, screen_form, with_children, redraw, true}, line);
}

uint32_t GinstCnvUndelLineToLineU(_GrpInstS* instance, uint32_t undeleted_line) {
  if (!IsInstance(instance)) return 0;
  if (!HasGaps(*instance)) return undeleted_line;
  if (undeleted_line == 0 || undeleted_line > instance->line_count - instance->deleted_lines) return 0;
  const auto& last = instance->last_undeleted;
  while (last.number >= undeleted_line) CountBack(*instance);
  while (last.number < undeleted_line && last.line < instance->line_count) CountForward(*instance);
  return last.line;
}

uint32_t GinstCnvLineToUndelLineU(_GrpInstS* instance, uint32_t line) {
  if (!IsInstance(instance)) return 0;
  if (!HasGaps(*instance)) return line;
  if (!instance->HasLine(line) || !IsUndeleted(*instance, line)) return 0;
  const auto& last = instance->last_undeleted;
  while (last.line > line) CountBack(*instance);
  while (last.line < line) CountForward(*instance);
  return last.number;
}

uint32_t GinstGetCurUndelLineU(_GrpInstS* instance) {
  return GinstCnvLineToUndelLineU(instance, GinstGetCurLineU(instance));
}

ResultCode GinstSelUndelLineF(_GrpInstS* instance, uint32_t undeleted_line, uint32_t options,
                              uint32_t events) {
  if (!IsInstance(instance)) return kBadHandle;
  const uint32_t line = GinstCnvUndelLineToLineU(instance, undeleted_line);
  return line ? GinstExSelLineF(instance, line, options, events) : kNotFound;
}
