#include "fields/values/formatted_strings.h"

#include "zqkrnl/maskstr.h"
#include "zqkrnl/strpad.h"

namespace {

using Text = std::u16string_view;

// Returns whether the mask takes the characters from that place on. Any place but a literal's may be empty.
bool FitsUnderMask(Text characters, const char16_t* mask, size_t place) {
  return std::ranges::all_of(characters, [&](char16_t c) {
    const auto position = static_cast<uint32_t>(place++);
    const bool is_empty = c == kBlank && MaskIsLiteralF(mask, position) != 0;
    return is_empty || MaskValidFmtChrF(mask, position, &c) == 0;
  });
}

// Returns the first place from which the mask takes the characters. No literal stands in front of them, and
// they reach to the last one, unless that is impossible: then the user has left literals out.
std::optional<size_t> FindPlace(Text characters, const char16_t* mask) {
  const uint32_t places = MaskComputeMaskSizeU(mask);
  WorkText room(places);
  MaskExtractLiteralFromMaskF(mask, room.data(), places + 1, kBlank);
  const Text literals = room.Text();
  const size_t last = literals.empty() ? places : literals.size() - TrimLeft(literals).size();
  for (size_t first : {literals.size() - std::min(literals.size(), characters.size()), size_t{0}}) {
    for (size_t place = first; place <= last && place + characters.size() <= places; ++place) {
      if (FitsUnderMask(characters, mask, place)) return place;
    }
  }
  return {};
}

}  // namespace

std::u16string UnmovedText(const _FldS& field, const SlotView& db) {
  ValueFormat format = FormatOf(field);
  format.display_flags = 0;
  WorkText text(field.value_size);
  DbToScreen(format, db, text.AsSlot());
  return std::u16string(text.Text());
}

std::u16string TextUnderMask(const ValueFormat& format, Text shown) {
  const char16_t* mask = format.input_mask;
  // Literals alone are never moved. What begins with a blank has not been moved to the left yet.
  if (!format.MovesPlaces() || IsBlankUnderMask(shown, mask) ||
      ((format.display_flags & kDispJustification) == kJustifyLeft && shown[0] == kBlank))
    return std::u16string(shown);
  const Text characters = TrimLeft(shown);
  return std::u16string(FindPlace(characters, mask).value_or(0), kBlank).append(characters);
}

std::u16string EditableText(const _FldS& field) {
  std::u16string shown(field.Value().Text());
  if (!FormatOf(field).MovesPlaces()) return shown;
  const char16_t* mask = field.texts[kInputMaskText];
  std::u16string unmoved = TextUnderMask(field);
  return !FitsUnderMask(shown, mask, 0) && FitsUnderMask(unmoved, mask, 0) ? unmoved : shown;
}

std::u16string TextUnderMask(const _FldS& field) {
  const ValueFormat format = FormatOf(field);
  if (!format.MovesPlaces() || !field.stored.KeepsDbForm())
    return TextUnderMask(format, field.Value().Text());
  return UnmovedText(field, field.DbValue());
}

void KeepFirstPlace(_FldS& field, size_t place) {
  ValueFormat format = FormatOf(field);
  const std::u16string_view shown = field.Value().Text();
  if (IsBlankValue(field, field.Value()) || FirstPlace(TextUnderMask(format, shown)) == place) return;
  format.display_flags = 0;
  const std::u16string text = std::u16string(place, kBlank).append(TrimLeft(shown));
  ScreenToDb(format, SourceSlot(text.c_str()), field.DbValue());
  field.stored.KeepDbForm();
}

EditInPlace::EditInPlace(const _FldS& field, bool is_masked_edit) {
  if (!FormatOf(field).MovesPlaces() || IsBlankValue(field, field.Value())) return;
  shift_ = FirstPlace(TextUnderMask(field)) -
           FirstPlace(is_masked_edit ? EditableText(field) : field.Value().Text());
}

void EditInPlace::Finish(_FldS& field) const {
  const size_t place = shift_ ? FirstPlace(field.Value().Text()) + *shift_ : 0;
  if (shift_ && place < field.value_size) KeepFirstPlace(field, place);
}
