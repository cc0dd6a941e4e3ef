// Formatted strings that a justification moves. Under the mask ####, "12" stands as "  12" then, and its
// characters no longer in their own places. Which places in front are empty is told by a kept db form alone.
#pragma once

#include "fields/values/value.h"

// Returns a shown text, moved back to the first places of its mask that take all characters. Empty places in
// front may be lost.
std::u16string TextUnderMask(const ValueFormat& format, std::u16string_view shown);
// Returns the field's value, moved back with its empty places in front.
std::u16string TextUnderMask(const _FldS& field);
// Returns a db form of the field as its mask shows it, without a justification.
std::u16string UnmovedText(const _FldS& field, const SlotView& db);

// Returns the place of its mask in which a text begins: how many blanks stand in front.
inline size_t FirstPlace(std::u16string_view text) { return text.size() - TrimLeft(text).size(); }
// Notes the place of its mask in which a new value begins. Where the screen form does not tell it, the field
// keeps a db form that does.
void KeepFirstPlace(_FldS& field, size_t place);

// Returns the screen form as an edit under the mask can take it: moved back only where it must be.
std::u16string EditableText(const _FldS& field);
// Keeps the empty places in front that only the db form tells, while the user changes the value: it is made
// before the change, and Finish is called after it. A masked edit shows the value as its EditableText.
class EditInPlace {
 public:
  EditInPlace(const _FldS& field, bool is_masked_edit);
  void Finish(_FldS& field) const;

 private:
  std::optional<size_t> shift_;  // from a character's position to its place, modulo 2^64
};
