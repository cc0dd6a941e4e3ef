// Texts for the errors of field validation. Result codes have atoms ("$ANSID" for an invalid date) whose text
// the application words, once or for single fields.
#include <array>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "foundation/written_moments.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/safe.h"

namespace {

constexpr uint32_t kMostNameLength = 80;

constexpr struct {
  ResultCode code;
  const char16_t* atom;
} kAnswerAtoms[] = {
    {kNotFound, u"$ANSNF"},          {kInvalidCharacter, u"$ANSIC"},
    {kInvalidRange, u"$ANSNOR"},     {kInvalidFieldDate, u"$ANSID"},
    {kInvalidFieldTime, u"$ANSIT"},  {kValueTruncated, u"$ANST"},
    {kInvalidChoice, u"$ANSNCM"},    {kValueTooShort, u"$ANSTS"},
    {kValueRequired, u"$ANSRE"},     {kNotDirectlyEditable, u"$ANSPE"},
    {kInvalidCheckDigit, u"$ANSCD"}, {kFieldTooBig, u"$TOB"},
};

const char16_t* TextOfAtom(const char16_t* atom) {
  const char16_t* text = nullptr;
  return ErrGetTxtF(atom, &text) == kSuccess ? text : nullptr;
}

// Returns the application's text for "atom.group.field" or else "atom.field", or null when it has neither.
const char16_t* FindTextOfField(const char16_t* atom, _FldS* field) {
  const char16_t *group_name = nullptr, *field_name = nullptr;
  if (!Expect(FldGetGrpNameF(field, &group_name), Place(Module::ERRDISP, 0x20))) return nullptr;
  if (!Expect(FldGetNameF(field, &field_name), Place(Module::ERRDISP, 0x21))) return nullptr;

  char16_t name[2 * kMostNameLength];
  FormatInto(name, u"%S.%S.%S", {atom, group_name, field_name});
  SafeAssertStrSizeV(name, kMostNameLength, Place(Module::ERRDISP, 0x22));
  if (const char16_t* text = TextOfAtom(name)) return text;
  FormatInto(name, u"%S.%S", {atom, field_name});
  return TextOfAtom(name);
}

// Returns the message of the first error about an object in the program's list, or of any first error for
// null. It is null when there is none.
const char16_t* FindListedMessage(const void* object) {
  KXErrors* errors = PrgGetErrorListH();
  if (!errors) return nullptr;
  for (uint32_t i = 0; KXError* error = errors->GetErrorH(i); ++i) {
    if (!object || error->GetObjP() == object) return error->GetMsgPsz();
  }
  return nullptr;
}

// Tells how dates are typed, such as "DD/MM/YYYY". Returns an empty text where the month has a name.
std::u16string FormOfDates() {
  constexpr TwoLanguages kYear = {u"AAAA", u"YYYY"}, kDay = {u"JJ", u"DD"};
  const uint32_t order = EnvGetDefDateFormatU();
  if (order == kDayNameYear) return {};
  std::array<std::u16string_view, 3> parts = {u"MM", kDay.Now(), kYear.Now()};
  if (order == kDayMonthYear) parts = {kDay.Now(), u"MM", kYear.Now()};
  if (order == kYearMonthDay) parts = {kYear.Now(), u"MM", kDay.Now()};
  std::u16string form;
  for (const std::u16string_view part : parts) {
    if (!form.empty()) form += DateSeparator();
    form += part;
  }
  return form;
}

std::u16string FormOfTimes() {
  return std::u16string(u"HH") + TimeSeparator() + u"MM" + TimeSeparator() + u"SS";
}

// Tells how a refused date or time must be typed, such as " (DD/MM/YYYY)". Returns an empty text for other
// errors.
std::u16string WantedForm(ResultCode code, _FldS* field) {
  if (code != kInvalidFieldDate && code != kInvalidFieldTime) return {};
  const bool has_both = field && FldGetTypeU(field) == kFldDateTime;
  std::u16string form = has_both || code == kInvalidFieldDate ? FormOfDates() : u"";
  if (has_both && !form.empty()) form += kBlank;
  if (has_both || code == kInvalidFieldTime) form += FormOfTimes();
  return form.empty() ? form : u" (" + form + u")";
}

}  // namespace

ResultCode ErrGetAnsAtomNameF(ResultCode code, const char16_t** atom) {
  *atom = u"";
  for (const auto& row : kAnswerAtoms) {
    if (row.code != code) continue;
    *atom = row.atom;
    return kSuccess;
  }
  return kNotFound;
}

ResultCode ErrGetFldErrTxtPsz(ResultCode code, const char16_t** text) {
  const char16_t* atom;
  *text = nullptr;
  if (ErrGetAnsAtomNameF(code, &atom) != kSuccess) return kNotFound;
  return ErrGetTxtF(atom, text);
}

const char16_t* ErrFindFldAnsTxtPsz(ResultCode code, _FldS* field) {
  const char16_t* atom;
  if (ErrGetAnsAtomNameF(code, &atom) != kSuccess) return nullptr;
  const char16_t* text = field ? FindTextOfField(atom, field) : nullptr;
  return text ? text : TextOfAtom(atom);
}

void ErrBuildFldErrMsgV(ResultCode code, _FldS* field, char16_t* buffer, uint32_t size) {
  const char16_t* text = nullptr;
  if (field && code == kProgrammerRefused) text = FindListedMessage(field);
  if (!text) text = ErrFindFldAnsTxtPsz(code, field);
  if (!text) {
    CopyCut(buffer, size, u"");
    return;
  }
  constexpr TwoLanguages kPrefix = {u"Erreur -  ", u"Error - "};
  uint32_t length = CopyCut(buffer, size, kPrefix.Now());
  if (length + 1 >= size) return;
  // The last position before the terminator is kept for the full stop.
  length += CopyCut(buffer + length, size - length - 1, text + WantedForm(code, field));
  CopyCut(buffer + length, 2, u".");
}

void ErrAddFldErrToErrorListV(ResultCode code, _FldS* field) {
  const char16_t* text = ErrFindFldAnsTxtPsz(code, field);
  if (!text) return;
  PrgAddErrorH(1, static_cast<int32_t>(code), kLevelError, text, u"", kObjectField, field);
}

void ErrAddPrgErrToErrorListV(ModuleHandle module, uint32_t message, uint32_t tavrix, int32_t number,
                              uint32_t level, const char16_t* source, int32_t object_type, void* object,
                              ...) {
  char16_t text[kMostMessageLength + 1] = u"";
  va_list arguments;
  va_start(arguments, object);
  ErrDispPrgErrParamV(module, message, 0, text, kMostMessageLength, arguments);
  va_end(arguments);
  PrgAddErrorH(tavrix, number, level, text, source, object_type, object);
}
