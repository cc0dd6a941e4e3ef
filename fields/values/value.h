// What the sources of fields/ share about values. Nothing here raises an event or changes a state, unless it
// says so.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "fields/definitions/field.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"

// Room for `length` characters and a terminator, on the stack unless it is long.
class WorkText {
 public:
  explicit WorkText(size_t length) : length_(static_cast<uint32_t>(length)) {
    if (length >= std::size(short_)) long_ = std::make_unique_for_overwrite<char16_t[]>(length + 1);
    data()[0] = data()[length] = 0;
  }
  explicit WorkText(std::u16string_view text) : WorkText(text.size()) { text.copy(data(), text.size()); }

  char16_t* data() { return long_ ? long_.get() : short_; }
  uint32_t length() const { return length_; }
  Slot AsSlot() { return {data(), length_, Content::kText}; }
  std::u16string_view Text() { return AsSlot().Text(); }

 private:
  uint32_t length_;
  std::unique_ptr<char16_t[]> long_;
  char16_t short_[128];
};

// ---- Conversions. A slot of text is followed by a terminator, or by room for one; the two do not overlap.

// Conversions of choices leave out what does not fit. With so much more room they give a text that is too
// long: even an item of nothing but quotes fits, with its own quotes and the comma.
inline constexpr size_t kRoomForOneMoreChoice = 2 * kChoicePartLength + 3;

// All that a conversion needs to know. The texts are borrowed and may be null.
struct ValueFormat {
  // Returns whether the value is a formatted string that a justification moves, literals and all, out of the
  // places of its mask.
  bool MovesPlaces() const { return type == kFldFormattedString && display_flags & kDispJustification; }

  uint32_t type;
  const char16_t *choices, *input_mask, *display_mask;
  uint32_t display_flags;
  bool required;
};

inline ValueFormat FormatOf(const _FldS& field) {
  return {field.type,
          field.texts[kChoicesText],
          field.texts[kInputMaskText],
          field.texts[kDisplayMaskText],
          field.display_flags,
          field.Has(kAttrRequired)};
}

// Returns a view of a caller's value, to be read only: a terminated text, or `bytes` of a packet or of raw
// data.
inline SlotView SourceSlot(const void* value, Content content = Content::kText, uint32_t bytes = 0) {
  const size_t width =
      content == Content::kText ? platform::wcslen(static_cast<const char16_t*>(value)) : bytes;
  return {value, static_cast<uint32_t>(width), content};
}

// These two convert as FldCnvExtToDbF and FldCnvDbToExtF do.
ResultCode ScreenToDb(const ValueFormat& format, const SlotView& screen, const Slot& db);
ResultCode DbToScreen(const ValueFormat& format, const SlotView& db, const Slot& screen);
void Justify(uint32_t display_flags, const Slot& screen);  // as the display flags want it

// ---- Numbers

// Reads the number that a terminated screen form shows: without the literals of its display mask (or null),
// as in 555-1234, where the mask has written it; else as MaskCnvNumToIntExF reads it.
ResultCode ReadShownNumber(const char16_t* shown, const char16_t* mask, WorkText& number);
// Reads a number that the user may have typed: what the mask has written as above, all else as
// ReadNumberAsWritten does. Returns kInvalidCharacter for what is no number.
ResultCode ReadTypedNumber(const char16_t* typed, const char16_t* mask, char16_t* number, uint32_t length);
// Returns whether the db form has room for the number that a screen form shows: its mask may have more, where
// sign and point count too.
bool HasRoomForShownNumber(const _FldS& field, const char16_t* shown);
// Returns whether a refused character goes into the text all the same. In a number it does: the user sees it
// there, and the validation refuses the whole, while what is left without it might be another number.
inline bool KeepsRefusedCharacter(const _FldS& field, ResultCode refusal) {
  return refusal == kInvalidCharacter && field.Type().Is(kKindMasked);
}
// Returns a pasted text as the user would have typed it: a number without its currency and separators. In a
// field of numbers, any other text is reported, and nothing of it may be put in.
std::optional<std::u16string> AsTyped(WindowHandle window, _FldS& field, std::u16string_view pasted);
// Returns whether the values of one field go into the other as numbers.
inline bool AreBothNumbers(const _FldS& a, const _FldS& b) {
  return a.Type().Is(kKindMasked) && b.Type().Is(kKindMasked);
}
// Turns a screen form of one number field into one of another. Returns false when its integer part has no
// room: `screen` then stays as it is.
bool PutNumberOf(const _FldS& source, std::u16string_view shown, const _FldS& destination,
                 const Slot& screen);

// ---- Dates and times

// Returns what DatCnvDateStrToDatePacketU finds in a text of the type.
inline uint32_t PartsOfMoment(const FieldType& type) {
  return (type.Is(kKindDate) ? kDateFound : 0u) | (type.Is(kKindTime) ? kTimeFound : 0u);
}
// Converts a date, a time or both from program form to screen form. Returns kInvalidValue for any other text,
// and leaves the screen form as it was.
ResultCode ProgramToMoment(const _FldS& field, const char16_t* text, const Slot& screen);
// Writes the present moment in the screen form of a date, a time or both, cut and padded.
void PutPresentMoment(uint32_t type, const Slot& screen);

// ---- The value of a field

// Clears a value of the field, its own or another line's: it gets blanks and the literals of a format mask,
// or zeros.
void PutClearedValue(const _FldS& field, const Slot& screen);
// Gives a value of the field, its own or another line's, its name case and its justification, unless it is
// blank.
void ApplyDisplayFlags(const _FldS& field, const Slot& screen);
// Runs `write`, which may write the value another way, and may delete the field. If the text stays the same,
// so does the value, and what was typed stays typed.
template <class Write>
void Rewrite(_FldS& field, Write write) {
  const FieldRef living(&field);
  const auto bytes = field.Value().Bytes();
  const std::u16string former(field.value, (bytes.size() + 1) / sizeof(char16_t));
  write(field.SameValue());
  if (!living || memcmp(former.data(), field.value, field.Value().ByteSize()) == 0) return;
  const bool is_typed = field.stored.IsTyped();
  field.stored.Write();
  if (is_typed) field.stored.Type();
}
// Copies a value of the source, its own or another line's, as FldCopyFldToFldF does, with its states and
// events.
ResultCode CopyToField(_VsScrnS* screen, const _FldS& source, const SlotView& value, uint32_t state,
                       _FldS& destination, uint32_t options);
// Puts the field's own value aside: until the end of the scope it may hold that of another line, with its db
// form.
class OwnValueAside {
 public:
  explicit OwnValueAside(_FldS& field);
  ~OwnValueAside();
  OwnValueAside(const OwnValueAside&) = delete;

 private:
  const FieldRef field_;
  const std::vector<uint8_t> value_, db_value_;
  const uint32_t state_;
  StoredValue stored_;
};
// Returns what a value of the field shows as other fields take it: without the blanks that a display mask or
// a justification has put in front.
std::u16string_view TextForOthers(const _FldS& field, std::u16string_view shown);
// Raises kEventFldAnswerChanged and tells the group's active instance that its line has changed.
void AnnounceNewValue(_FldS& field, uint32_t reason);

// ---- The db form that a field keeps (field.h)

// Makes the field keep the db form of what its text means now. Call this before a mask, the list or the flags
// of the field change: the text may then mean something else, or nothing. Returns false when the field is
// gone.
bool KeepMeaning(_FldS& field);
// Converts the field's db form as DbToScreen does. A number is shown as the row holds it, also where the db
// form has less room than the display mask. Returns kInvalidValue where only another number could be shown.
ResultCode ShowDbForm(const _FldS& field, const Slot& screen);
// Returns the number that the row holds: the db form, or what a fetch has rounded or left out there.
std::u16string NumberOfRow(const _FldS& field);
// Returns the code that the present list has for a db form, or nothing if the list lacks the value.
std::optional<std::u16string> CodeInList(const _FldS& field, const SlotView& db);
// Reads a list anew that is otherwise read only once, for what somebody else has added since, and returns
// whether it has changed. Call this for a value or a code that the list lacks, and before the list is
// offered. A list that a caller has given stays. The field may be gone afterwards.
bool MayHaveNewChoices(_FldS& field);
// Returns whether the screen form alone would give the db form that the field keeps.
bool SaysAll(const _FldS& field);
// Keeps the db form as the whole value (KeepWhole), where it would not be written as it is otherwise.
void KeepAsWhole(_FldS& field);
// Returns whether the value is just what loading the db form gives.
bool ShowsDbForm(const _FldS& field);
// Notes that the text shows its db form, though perhaps under a former mask or former flags, so that
// IsOverwritten does not take it for another value.
void NoteLook(_FldS& field);
// Returns whether a host has written another value into the buffer of the screen form, which the db form
// doesn't know.
bool IsOverwritten(const _FldS& field);
// Checks a screen form that may come from another locale, beside its db form, and makes it anew where it
// means something else here.
void ShowAsUnderThisLocale(_FldS& field);

// Returns whether a field may take its default from the source. A password goes only to a field that hides
// it, too.
inline bool MayBeDefaultOf(const _FldS& source, const _FldS& field) {
  return !source.Has(kAttrEchoOff) || field.Has(kAttrEchoOff);
}
// Returns a value of the field as a message or the inspector may show it: for a password, one "*" per
// character.
inline std::u16string Discreetly(const _FldS& field, std::u16string_view value) {
  return field.Has(kAttrEchoOff) ? std::u16string(value.size(), u'*') : std::u16string(value);
}
