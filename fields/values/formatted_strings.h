// Formatted strings that a justification moves. Under the mask ####, "12" stands as "  12" then, and its
// characters no longer in their own places. Which places in front are empty is told by a kept db form alone.
#pragma once

#include "fields/values/value.h"

// What is shown, moved back to the first places of its mask that take all characters. Empty places in front
// may be lost.
std::u16string TextUnderMask(const ValueFormat& format, std::u16string_view shown);
// The field's value, with them.
std::u16string TextUnderMask(const _FldS& field);
// A db form of the field as its mask shows it.
std::u16string UnmovedText(const _FldS& field, const SlotView& db);

// Of a text under its mask: how many blanks stand in front.
inline size_t FirstPlace(std::u16string_view text) { return text.size() - TrimLeft(text).size(); }
// For a new value that begins in that place of its mask. Where the screen form does not tell this, the field
// keeps a db form that does.
void KeepFirstPlace(_FldS& field, size_t place);

// The screen form as an edit under the mask can take it: moved back only where it must be.
std::u16string EditableText(const _FldS& field);
// Stands around a change that the user makes in the value, which a masked edit shows as its EditableText.
// Empty places in front stay where only the db form tells them.
class EditInPlace {
 public:
  EditInPlace(const _FldS& field, bool is_masked_edit);
  void Finish(_FldS& field) const;

 private:
  std::optional<size_t> shift_;  // from a character's position to its place, modulo 2^64
};
