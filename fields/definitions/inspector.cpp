// The properties of a field as rows of label and text, for property editors.
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "siblings/controls.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/wutwindow.h"

// The rows tell by offsetof where in a field their values lie.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace {

using Row = siblings::CtlrPropertyRow;

constexpr uint32_t kUnknownProperty = Place(Module::FLDDEF, 3);
constexpr uint32_t kTextBeforeTypeNames = 2121, kTextTrue = 2153, kTextFalse = 2154;
constexpr char16_t kUnknown[] = u"???", kRawData[] = u"*** RAW ***", kNoMoment[] = u"*** Null ***";

std::u16string InterfaceText(uint32_t number) {
  char16_t text[81];
  return WutGetTxtFromInstResF(nullptr, number, text, std::size(text) - 1) == kSuccess ? text : kUnknown;
}

std::u16string TrueOrFalse(bool answer) { return InterfaceText(answer ? kTextTrue : kTextFalse); }

// Describe asks this before it reads either form of the value. Fields of an unnamed kind or of the
// raw type get "*** RAW ***" instead of having their content treated as text.
bool CanBeShown(const _FldS& field) { return !field.Type().Is(kKindUnnamed) && field.type != kFldRaw; }

// Returns the db form as a text: the present one of a date or a time, and otherwise what the screen form
// would be stored as.
std::u16string DbValueText(const _FldS& field) {
  // Anything but a packet is converted afresh from the screen value into scratch memory, with the
  // field's own choices, mask and flags. The db form kept in the field is neither read nor
  // changed.
  if (field.Type().db_content != Content::kPacket) {
    WorkText db(field.db_size);
    FldCnvSourceToDbDestF(field.value, db.data(), db.length(), field.type, field.texts[kChoicesText],
                          field.texts[kInputMaskText], field.display_flags);
    return Discreetly(field, db.Text());
  }
  // The blank test has to come first, because a blank packet holds no moment that could be
  // formatted.
  if (field.DbValue().IsBlank()) return kNoMoment;
  _DatePacketS packet;
  memcpy(&packet, field.db_value, sizeof packet);
  char16_t text[20];
  DatCnvDatePacketToDateStrV(&packet, EnvGetDefDateFormatU(), field.type, text, std::size(text));
  return Discreetly(field, text);
}

// The yes and no rows go through the public questions rather than the bare attributes. A field
// that only the user has hidden therefore also shows as not visible.
std::u16string Describe(uint32_t property, _FldS& field) {
  switch (property) {
    case kFldPropFullName:
      return std::u16string(field.GroupName()) + u'.' + field.name;
    case kFldPropTypeName:
      // The names of the types are numbered by type, so type 1 takes text 2121 + 1 = 2122.
      // IsFieldType keeps a type outside the range from fetching an unrelated text.
      return IsFieldType(field.type) ? InterfaceText(kTextBeforeTypeNames + field.type) : kUnknown;
    case kFldPropValue:
      return CanBeShown(field) ? Discreetly(field, field.Value().Text()) : kRawData;
    case kFldPropDbValue:
      return CanBeShown(field) ? DbValueText(field) : kRawData;
    case kFldPropVisible:
      return TrueOrFalse(FldIsVisibleB(&field));
    case kFldPropSelectable:
      return TrueOrFalse(FldIsSelectableB(&field));
    case kFldPropKey:
      return TrueOrFalse(FldIsPartOfPrimKeyB(&field));
    case kFldPropRequired:
      return TrueOrFalse(FldIsValRequiredB(&field));
    case kFldPropChanged:
      return TrueOrFalse(FldIsValChgB(&field));
    default:
      ReportAndBreak(kUnknownProperty, u"%d", {property});
      return kUnknown;
  }
}

void Decode(uint32_t property, void* field, char16_t* buffer, uint32_t size) {
  FldDecodePropValV(property, static_cast<_FldS*>(field), buffer, size);
}

// In a decoded row the property number stands where other rows have their offset, and Decode later
// gets it back as its first argument.
constexpr Row Decoded(uint32_t label, _FldDecodedPropE property) {
  return {label, property, Row::kDecoded, 0, Decode};
}
// The offset is that of one pointer within the array of texts. With pointers of 8 bytes, a text at
// index 2 lies 16 bytes after the start of the array.
constexpr Row OwnedText(uint32_t label, FieldText which) {
  return {label, static_cast<uint32_t>(offsetof(_FldS, texts) + which * sizeof(char16_t*)),
          Row::kTextPointer};
}

// The place in this table is the row number that callers of FldGetPropInfoF use, so a row put in
// the middle renumbers those after it. The kind of a row must suit the type of the member at its
// offset.
constexpr Row kRows[] = {
    Decoded(2100, kFldPropFullName),
    OwnedText(2120, kPromptText),
    {2101, offsetof(_FldS, position), Row::kNumber},
    {2102, offsetof(_FldS, table), Row::kText},
    {2103, offsetof(_FldS, column), Row::kText},
    {2104, offsetof(_FldS, join_atom), Row::kText},
    {2105, offsetof(_FldS, choice_atom), Row::kText},
    Decoded(2106, kFldPropTypeName),
    {2107, offsetof(_FldS, least_size), Row::kNumber},
    {2108, offsetof(_FldS, value_size), Row::kNumber},
    {2109, offsetof(_FldS, display_size), Row::kNumber},
    {2110, offsetof(_FldS, decimals), Row::kNumber},
    OwnedText(2111, kInputMaskText),
    OwnedText(2112, kDisplayMaskText),
    OwnedText(2113, kCheckDigitText),
    {2114, offsetof(_FldS, minimum), Row::kDecimal},
    {2115, offsetof(_FldS, maximum), Row::kDecimal},
    Decoded(2116, kFldPropValue),
    Decoded(2117, kFldPropDbValue),
    OwnedText(2118, kTitle1Text),
    OwnedText(2119, kTitle2Text),
    OwnedText(2121, kChoicesText),
    Decoded(2170, kFldPropVisible),
    Decoded(2171, kFldPropSelectable),
    Decoded(2172, kFldPropKey),
    Decoded(2173, kFldPropRequired),
    Decoded(2174, kFldPropChanged),
};

}  // namespace

ResultCode FldGetPropInfoF(_FldS* field, uint32_t row, char16_t* name, uint32_t name_size, char16_t* value,
                           uint32_t value_size) {
  if (!IsField(field)) return kBadHandle;
  if (!name || !value) return kBadParameter;
  // Rows count from 0. The table has 27, so row 26 is the last and 27 gives kNotFound, by which a
  // caller can end its loop.
  if (row >= std::size(kRows)) return kNotFound;
  return siblings::CtlrGetPropInfoF(0, field, kRows[row], name, name_size, value, value_size);
}

void FldDecodePropValV(uint32_t property, _FldS* field, char16_t* buffer, uint32_t size) {
  // A bad handle gives an empty text instead of an error, since this function has no result to
  // report one with.
  if (buffer) CopyCut(buffer, size, IsField(field) ? Describe(property, *field) : u"");
}
