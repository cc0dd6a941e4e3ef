// Validation. The check of a whole value goes through these steps, and the first code ends it:
//
//   a number is read and rounded > each character > required > type, least size, expression (the last wins)
//     > display mask > name case, justification > check digit
//
// It works on a copy, since handlers run in the middle of it and may move the field's value or delete it.
#include "fields/choices/choice_text.h"
#include "fields/decimals/packed_digits.h"
#include "fields/definitions/group.h"
#include "fields/masks/typed_number.h"
#include "fields/values/formatted_strings.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/digits.h"
#include "foundation/text/text_block.h"
#include "foundation/written_moments.h"
#include "resources/messages.h"
#include "siblings/forms.h"
#include "zqkrnl/cdn.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/strnum.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/wutwindow.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kNoSeparator = Place(Module::FLDCFLD, 0), kNotDrawn = Place(Module::FLDCFLD, 3),
                   kNotShown = Place(Module::FLDCFLD, 97), kNoDefaultAnswer = Place(Module::FLDCFLD, 4);

ResultCode Ask(uint32_t event, _FldS& field, const void* argument) {
  const FieldRef living(&field);
  const auto answer = static_cast<ResultCode>(RaiseFieldEvent(event, field, argument));
  return living ? answer : kBadHandle;
}

void Report(ResultCode code, const FieldRef& field, WindowHandle window) {
  if (code != kProgrammerRefused) {
    if (field) ErrAddFldErrToErrorListV(code, field.Get());
    if (field) SbarDispFldErrByNoF(code, field.Get());
    FldTriggerErrV(field.Get(), code);
  }
  WutEmptyKbBufV(window);
}

// ---- Characters

bool IsDateSeparator(char16_t c) {
  return c == u'/' || c == u'.' ||
         platform::towupper(c) == platform::towupper(static_cast<char16_t>(EnvGetConfigInfoI(0)));
}
bool IsTimeSeparator(char16_t c) {
  return c == u':' || c == u'.' ||
         platform::towupper(c) == platform::towupper(static_cast<char16_t>(EnvGetConfigInfoI(1)));
}

ResultCode CheckByType(const _FldS& field, char16_t& c, uint32_t mask_position, char16_t decimal_separator) {
  if (c == kBlank && field.display_flags & kDispBlankAsUnderscore) c = u'_';
  if (c == kBlank && field.display_flags & kDispRefuseBlank) return kInvalidCharacter;

  const auto require = [](bool holds, ResultCode code = kInvalidCharacter) {
    return holds ? kSuccess : code;
  };
  const bool in_numbers = platform::iswdigit(c) || c == u'-', in_moments = in_numbers || c == u'@';
  const auto separates_thousands = [&] { return IsThousandsSign(c, NumberLocale::Current()); };
  switch (field.Type().typing) {
    case Typing::kAny:
      break;
    case Typing::kUpperCase:
      c = platform::towupper(c);
      break;
    case Typing::kHexadecimal:
      c = platform::towupper(c);
      return require(platform::iswdigit(c) || (c >= u'A' && c <= u'F'));
    case Typing::kInteger:
      return require(in_numbers || separates_thousands());
    case Typing::kDecimal:
      if (IsDecimalSign(c, NumberLocale::Current())) c = decimal_separator;
      return require(in_numbers || c == decimal_separator || separates_thousands());
    case Typing::kDate:
      return require(in_moments || IsDateSeparator(c), kInvalidFieldDate);
    case Typing::kTime:
      return require(in_moments || IsTimeSeparator(c), kInvalidFieldTime);
    case Typing::kDateTime:
      return require(in_moments || c == kBlank || IsDateSeparator(c) || IsTimeSeparator(c),
                     kInvalidFieldDate);
    case Typing::kByMask:
      return require(mask_position == kNoMaskPosition ||
                     MaskValidFmtChrF(field.texts[kInputMaskText], mask_position, &c) == 0);
  }
  return kSuccess;
}

ResultCode AskAboutCharacter(WindowHandle window, _FldS& field, char16_t character, uint32_t caller_word) {
  _FldChrCheckInfoS info = {_FldChrCheckInfoS::kTag, window, character, caller_word};
  const ResultCode answer = Ask(kEventFldCharacterCheck, field, &info);
  static_cast<volatile uint16_t&>(info.tag) = kDeadTag;
  return answer;
}

// ---- Numbers

constexpr uint32_t kLongestNumber = 78, kDigitsOfDouble = 15;
using NumberText = char16_t[128];

// Counts the digits from the first that is not 0, without the zeros that end the decimals.
size_t SignificantDigits(Text number) {
  if (number.find(u'.') != number.npos) number = number.substr(0, number.find_last_not_of(u'0') + 1);
  number.remove_prefix(std::min(number.find_first_not_of(u"-0."), number.size()));
  return std::ranges::count_if(number, platform::iswdigit);
}

// A decimal on the stack. Room that no number here can fill is left out.
class WorkDecimal {
 public:
  WorkDecimal(uint32_t integer_digits, uint32_t decimals)
      : scale_(std::min(decimals, kMostDecimalPlaces)),
        precision_(std::min(integer_digits, kLongestNumber + 1) + scale_) {}

  ResultCode Read(Text number) {
    bool truncated = false;
    return ReadDecimal(number, {bytes_, precision_, scale_}, truncated);
  }
  void Write(NumberText& text) const {
    BcdRawCnvBcdToStrF({bytes_, precision_, scale_}, text, std::size(text));
  }

  // Returns -1 below the bound and 1 above it, and something else when they are equal or there is no bound.
  int32_t OrderTo(const Bcd* bound) const {
    return bound ? CompareDigits({bytes_, precision_, scale_}, bound->digits()) : 0;
  }

 private:
  uint32_t scale_, precision_;
  uint8_t bytes_[PackedDigits::SizeFor(kLongestNumber + 1 + kMostDecimalPlaces)];
};

std::u16string Localized(std::u16string number, const NumberLocale& locale) {
  std::ranges::replace(number, u'.', locale.decimal_separator);
  return number;
}

size_t IntegerDigits(Text number) {
  number.remove_prefix(std::min(number.find_first_not_of(u"-0"), number.size()));
  return std::min(number.find(u'.'), number.size());
}

// Rounds a number. One that a double can hold is rounded as a double, since stored values were: 1.005 must
// still give 1. A longer one is rounded as a decimal, for a double would make up its last digits.
void Round(NumberText& number, uint32_t decimals) {
  const Text text = TrimRight(TextOrEmpty(number));
  if (std::max(SignificantDigits(text), IntegerDigits(text) + decimals) <= kDigitsOfDouble)
    return StrCnvDblToAsciiV(StrCnvAsciiToDblD(number), number, decimals, kLongestNumber, false);
  WorkDecimal exact(kLongestNumber + 1, std::min(decimals, DecimalPlacesOfNumberTexts()));
  exact.Read(text);
  exact.Write(number);
}

// Returns how many decimals a value keeps: those of the field, or of its mask if that has fewer. Rounded to
// the field's first, 1.47 would be 1.5, and then 2.
uint32_t StoredDecimals(const _FldS& field) {
  uint32_t display_size, decimals;
  const bool is_masked =
      MaskGetAllSizeInfoF(field.texts[kDisplayMaskText], &display_size, &decimals) == kSuccess;
  return is_masked ? std::min(decimals, field.decimals) : field.decimals;
}

ResultCode CheckRange(const _FldS& field, Text number, bool with_bounds) {
  if (field.value_size == 0 || field.decimals > field.value_size)
    return kSuccess;  // no decimal has such a shape
  // The 0 of 0.5 needs no room.
  const bool is_fraction = number.substr(number.starts_with(u'-')).starts_with(u'0');
  WorkDecimal value(std::max<uint32_t>(field.value_size - field.decimals, is_fraction), field.decimals);
  if (value.Read(number) != kSuccess) return kInvalidRange;
  const bool outside =
      with_bounds && (value.OrderTo(field.minimum) == -1 || value.OrderTo(field.maximum) == 1);
  return outside ? kInvalidRange : kSuccess;
}

// Checks a time. It refuses a lone digit for the minute or the second: "12:5" may mean 12:05 or 12:50, and
// the conversion to db form would read neither.
ResultCode CheckTime(const char16_t* text) {
  constexpr size_t kWithLoneMinute = 4, kWithLoneSecond = 7;
  const size_t size = TrimRight(Text(text)).size();
  return size == kWithLoneMinute || size == kWithLoneSecond ? kInvalidFieldTime : DatValidTimeStrF(text);
}

// ---- The whole value

class ValueCheck {
 public:
  // `text` must be padded and terminated, and nobody else may use it. A formatted string stands in the places
  // of its mask.
  ValueCheck(WindowHandle window, _FldS& field, const Slot& text, uint32_t options)
      : window_(window), field_(field), living_(&field), text_(text), options_(options) {}

  // Runs all checks, and returns the code of the first failure. The field may be gone afterwards.
  ResultCode Run() {
    if (IsBlankValue(field_, text_)) {
      const bool required = field_.Has(kAttrRequired) || options_ & kCheckRequiredNoLimits;
      if (required && !(options_ & kCheckTypeOnly) && field_.type != kFldNumericMultipleChoice)
        return kValueRequired;
      return kSuccess;
    }
    if (ResultCode result = ChooseWorkingText()) return result;
    if (ResultCode result = CheckCharacters()) return result;
    if (ResultCode result = CheckContent()) return result;
    if (ResultCode result = IsNumber() ? FormatNumber() : kSuccess) return result;
    Arrange();
    return VerifyCheckDigit();
  }

  bool is_reformatted() const { return is_reformatted_; }
  // Returns whether the checked text goes into the field. That of a choice does, too, since its code may have
  // got another case, but it doesn't count as reformatted.
  bool is_written() const { return is_reformatted_ || is_choice_; }

 private:
  bool IsNumber() const { return field_.Type().Is(kKindMasked); }
  bool HasLimits() const { return !(options_ & (kCheckTypeOnly | kCheckRequiredNoLimits)); }
  Text Working() const { return TrimRight(TextOrEmpty(working_)); }

  ResultCode ChooseWorkingText() {
    char16_t* shown = text_.Characters();
    if (!IsNumber()) {
      // The blanks that a justification has put in front are nobody's answer.
      const bool is_moved =
          (field_.display_flags & kDispJustification) > kJustifyLeft && field_.type != kFldFormattedString;
      working_ = is_moved ? shown + text_.Text().find_first_not_of(kBlank) : shown;
      return kSuccess;
    }
    working_ = number_;
    const ResultCode result = ReadTypedNumber(shown, field_.texts[kDisplayMaskText], number_, kLongestNumber);
    if (result != kSuccess) return result;
    const size_t point = Working().find(u'.');
    // Even a point without decimals is refused, since it may be meant to separate thousands.
    if (point != Text::npos && field_.Type().typing == Typing::kInteger) return kInvalidCharacter;
    is_rounded_ = point != Text::npos && Working().size() - point > field_.decimals + size_t{1};
    Round(number_, StoredDecimals(field_));
    return kSuccess;
  }

  ResultCode CheckCharacters() {
    const auto length = static_cast<uint32_t>(Working().size());
    for (uint32_t position = 0; position < length; ++position) {
      char16_t& character = working_[position];
      const char16_t given = character;
      if (!(options_ & kCheckNoCharacterEvent)) {
        if (ResultCode answer = AskAboutCharacter(window_, field_, given, 0)) return answer;
      }
      const ResultCode result = CheckByType(field_, character, position, u'.');
      is_reformatted_ |= character != given;
      if (result != kSuccess) return result;
    }
    return kSuccess;
  }

  ResultCode CheckContent() {
    const FieldType& type = field_.Type();
    const ResultCode result = IsNumber()                       ? CheckRange(field_, Working(), HasLimits())
                              : type.Is(kKindDate | kKindTime) ? CheckMoment(type)
                              : type.Is(kKindChoice)           ? CheckChoice()
                                                               : kSuccess;
    if (!HasLimits()) return result;
    if (field_.input_expression && !FldMatchInputMaskB(&field_, working_)) return kInvalidCharacter;
    return result == kSuccess && IsTooShort() ? kValueTooShort : result;
  }

  ResultCode CheckMoment(const FieldType& type) {
    if (working_[0] == u'@') {
      PutPresentMoment(field_.type, text_);
      working_ = text_.Characters();
      is_reformatted_ = true;
    }
    const ResultCode result = VerifyMoment(type, working_);
    if (result == kSuccess) return kSuccess;
    const std::u16string whole =
        CompleteMoment(Working(), EnvGetDefDateFormatU(), type.Is(kKindDate), type.Is(kKindTime));
    if (whole.empty()) return result;
    if (ResultCode of_whole = VerifyMoment(type, whole.c_str())) return of_whole;
    text_.Put(whole);
    working_ = text_.Characters();
    is_reformatted_ = true;
    return kSuccess;
  }

  // Checks a date, a time or both, of which every digit must stand in its place.
  static ResultCode VerifyMoment(const FieldType& type, const char16_t* text) {
    if (!type.Is(kKindDate)) return CheckTime(text);
    if (ResultCode result = DatValidDateStrF(text, EnvGetDefDateFormatU())) return result;
    if (!type.Is(kKindTime)) return kSuccess;
    const size_t blank = TrimRight(Text(text)).find(kBlank);
    return blank == Text::npos ? kInvalidFieldTime : CheckTime(text + blank + 1);
  }

  ResultCode CheckChoice() {
    const ResultCode result = FindChoice();
    const bool may_be_new = result == kInvalidChoice && MayHaveNewChoices(field_);
    return !living_ ? kBadHandle : may_be_new ? FindChoice() : result;
  }

  ResultCode FindChoice() {
    const char16_t* choices = field_.texts[kChoicesText];
    const bool is_known =
        choices && (field_.Type().Is(kKindMultiple) ? ChoiceIsCodeValidB(choices, working_, field_.type)
                                                    : TakeCodeOfChoice(choices));
    WorkText value(size_t{field_.db_size} + kRoomForOneMoreChoice);
    is_choice_ = is_known && ChoiceCnvCodeToValF(choices, field_.type, working_, value.data(), value.length(),
                                                 false) == 0;
    if (!is_choice_) return kInvalidChoice;
    return value.Text().size() <= field_.db_size ? kSuccess : kValueTruncated;
  }

  // Replaces a typed code by that of the list: without the blanks and quotes that were typed with it, and in
  // the list's case.
  bool TakeCodeOfChoice(const char16_t* choices) {
    ChoiceReader entry(choices, ChoiceRules::Current());
    if (!FindTypedCode(entry, Working())) return false;
    const Slot typed = {working_, static_cast<uint32_t>(platform::wcslen(working_)), Content::kText};
    if (entry->code.size() <= typed.width) typed.Put(entry->code);
    return true;
  }

  bool IsTooShort() const {
    if (field_.least_size <= 1) return false;
    if (field_.type != kFldFormattedString) return Working().size() < field_.least_size;
    WorkText internal(text_.width);
    MaskCnvFmtStrToIntF(working_, internal.data(), field_.texts[kInputMaskText], internal.length());
    return internal.Text().size() < field_.least_size;
  }

  ResultCode FormatNumber() {
    if (TrimRight(field_.Text(kDisplayMaskText)).empty()) {
      const NumberLocale locale = NumberLocale::Current();
      const Text typed = TrimLeft(text_.Text());
      // Where a comma stands before the decimals, 1,000 is one: a whole number is shown as it was understood.
      const bool is_whole = field_.Type().typing == Typing::kInteger;
      const auto may_mislead = [&](char16_t c) {
        return IsThousandsSign(c, locale) || (is_whole && (c == u'.' || c == locale.decimal_separator));
      };
      if (is_rounded_) {
        text_.Put(Localized(std::u16string(Working()), locale));
        is_reformatted_ = true;
      } else if (std::ranges::any_of(typed, may_mislead)) {
        text_.Put(Localized(ReadNumberAsWritten(typed, locale), locale));
        is_reformatted_ = true;
      }
      is_reformatted_ |= LocalizePoint(text_, locale.decimal_separator);
      return kSuccess;
    }
    WorkText shown(text_.width);
    const ResultCode result =
        MaskCnvNumToExtF(number_, shown.data(), field_.texts[kDisplayMaskText], shown.length());
    if (result == kValueTooShort) {
      ShowMessage(kMessageFieldTooSmall, {field_.name, field_.GroupName()});
      return living_ ? kSuccess : kBadHandle;
    }
    if (result != kSuccess) return result;
    const bool is_of_row = WholeOf(field_) && shown.Text() == field_.Value().Text();
    if (!is_of_row && Working().size() > field_.db_size && !HasRoomForShownNumber(field_, shown.data()))
      return kInvalidRange;
    is_reformatted_ |= shown.Text() != text_.Text();
    text_.Put(shown.data(), shown.length());
    return kSuccess;
  }

  void Arrange() {
    is_reformatted_ |= (field_.display_flags & (kDispNameCase | kDispJustification)) != 0;
    ApplyDisplayFlags(field_, text_);
  }

  ResultCode VerifyCheckDigit() const {
    const char16_t* formula = field_.texts[kCheckDigitText];
    const bool rejected = HasLimits() && formula &&
                          CdnExecCmdF(formula, text_.Characters(), text_.width, nullptr) == kCdnRejected;
    return rejected ? kInvalidCheckDigit : kSuccess;
  }

  const WindowHandle window_;
  _FldS& field_;
  const FieldRef living_;
  const Slot text_;
  const uint32_t options_;
  char16_t* working_ = nullptr;  // points into the text or, for a number, to its internal form
  NumberText number_;
  bool is_rounded_ = false, is_reformatted_ = false, is_choice_ = false;
};

// Checks a text, or the field's own value when the text is null.
ResultCode Check(_VsScrnS* screen, WindowHandle window, _FldS& field, char16_t* text, uint32_t options) {
  if (field.type == kFldRaw) return kSuccess;
  const FieldRef living(&field);
  const bool is_own = !text || text == field.value;
  const Slot given = is_own ? field.SameValue() : Slot{text, field.value_size, Content::kText};
  const ValueFormat format = FormatOf(field);
  const std::u16string kept_text =
      is_own && format.MovesPlaces() && field.stored.KeepsDbForm() ? TextUnderMask(field) : u"";
  WorkText copy(given.width);
  copy.AsSlot().Put(format.MovesPlaces() ? TextUnderMask(format, given.Text()) : given.Text());

  ValueCheck check(window, field, copy.AsSlot(), options);
  const ResultCode result = check.Run();
  if (!living) return kBadHandle;
  if (check.is_written()) {
    if (is_own) {
      Rewrite(field, [&](const Slot& value) { value.Put(copy.Text()); });
      if (!kept_text.empty() && !field.stored.KeepsDbForm()) KeepFirstPlace(field, FirstPlace(kept_text));
    } else {
      given.Put(copy.data(), copy.length());
      text[given.width] = 0;
    }
  }
  if (!check.is_reformatted() || options & kCheckQuietly) return result;

  Expect(FldDispValF(screen, &field), kNotDrawn);
  if (!living) return kBadHandle;
  field.state |= kBothChanged;
  AnnounceNewValue(field, kReasonChosen);
  return living ? result : kBadHandle;
}

// ---- Fields

ResultCode Validate(_VsScrnS* screen, WindowHandle window, _FldS& field, uint32_t options) {
  const FieldRef living(&field);
  if (!(field.state & kValSet)) {
    const ResultCode result = FldChgValToDefValF(screen, &field);
    if (living) Expect(result, kNoDefaultAnswer);
    if (!living) return kBadHandle;
  }
  if (field.state & kValValid) return kSuccess;
  if (ResultCode answer = Ask(kEventFldBeforeValid, field, window)) return answer;
  if (ResultCode result = Check(screen, window, field, nullptr, options)) return result;

  field.state |= kValSet | kValValid;
  ResultCode result = Ask(kEventFldValid, field, window);
  if (result == kSuccess && field.Has(kAttrJoin | kAttrJoinAfterValidation)) {
    const bool failed = FldExExecJoinF(FldGetGrpConnectionH(&field), screen, &field, true) != kSuccess;
    if (failed && living && field.Has(kAttrJoinRequired)) result = kNotFound;
  }
  if (!living) return kBadHandle;
  if (result != kSuccess) field.state &= ~kValValid;
  return result;
}

// ---- Groups

bool IsOfClass(const _FldS& field, uint32_t field_class) {
  const bool is_filled = field.Has(kAttrStampOnInsert | kAttrSqlBeforeInsert);
  return field_class == kClassAll || field_class == (is_filled ? kClassFilledOnInsert : kClassEntered);
}

// Shows a hidden field at the top left of its form, where the user can correct it.
void Reveal(_FldS& field) {
  const FieldRef living(&field);
  SetAttributes(field, field.attributes & ~(kAttrHidden | kAttrNotSelectable));
  field.user_settings &= ~kUserHidden;
  FldTriggerDispChgV(&field, kDisplayAttributes);
  FldTriggerPropChgV(living.Get(), kPropertyAttributes);
  if (!living) return;
  const std::u16string value = field.type == kFldRaw ? u"" : Discreetly(field, field.Value().Text());
  ShowMessage(kMessageUnreachable, {field.name, field.GroupName(), value.c_str()});
  if (!living) return;
  FldSetPromptPosInVsF(&field, 1, 1);
  FldSetValPosInVsF(&field, 1, 2);
  Expect(field.first_control ? CtlRefreshFldCtlF(field.first_control)
                             : siblings::FormRefreshFldF(&field, siblings::kVisibilityChanged),
         kNotShown);
}

}  // namespace

// ---- Characters

ResultCode FldCheckChrByTypeF(WindowHandle window, _FldS* field, char16_t* character, uint32_t caller_word,
                              uint32_t mask_position, bool point, bool report, bool with_event) {
  if (!IsField(field)) return kBadHandle;
  if (!character) return kBadParameter;
  const FieldRef living(field);
  const char16_t separator = point ? u'.' : DecimalSeparator(kNoSeparator);
  ResultCode result =
      with_event && living ? AskAboutCharacter(window, *field, *character, caller_word) : kSuccess;
  if (!living) return kBadHandle;
  if (result == kSuccess) result = CheckByType(*field, *character, mask_position, separator);
  if (result != kSuccess && report) Report(result, living, window);
  return result;
}

ResultCode FldValidChrF(WindowHandle window, _FldS* field, char16_t* character, uint32_t caller_word,
                        uint32_t mask_position) {
  if (!IsField(field)) return kBadHandle;
  PrgClearErrorListV();
  return FldCheckChrByTypeF(window, field, character, caller_word, mask_position, false, true, true);
}

std::optional<std::u16string> AsTyped(WindowHandle window, _FldS& field, Text pasted) {
  if (field.Type().Is(kKindDate | kKindTime)) pasted = TrimLeft(TrimRight(pasted));
  if (!field.Type().Is(kKindMasked)) return std::u16string(pasted);
  const NumberLocale locale = NumberLocale::Current();
  const std::u16string number = ReadNumberAsWritten(pasted, locale);
  if (number.empty()) {
    Report(kInvalidCharacter, FieldRef(&field), window);
    return {};
  }
  return Localized(number, locale);
}

// ---- Checking a value

ResultCode FldCheckValF(_VsScrnS* screen, WindowHandle window, _FldS* field, char16_t* text,
                        uint32_t options) {
  if (!IsField(field)) return kBadHandle;
  return text ? Check(screen, window, *field, text, options) : kBadParameter;
}

ResultCode FldCheckCurValF(_VsScrnS* screen, WindowHandle window, _FldS* field) {
  return IsField(field) ? Check(screen, window, *field, nullptr, 0) : kBadHandle;
}

ResultCode FldIsThisValValidF(_VsScrnS*, WindowHandle window, _FldS* field, uint32_t mode,
                              const char16_t* text, bool* truncated) {
  if (truncated) *truncated = false;
  if (!IsField(field)) return kBadHandle;
  if (!text) return kBadParameter;
  const FieldRef living(field);
  PrgClearErrorListV();
  if (field->type == kFldRaw) return kSuccess;

  const std::unique_ptr<void, ResultCode (*)(void*)> room(NewText(uint64_t{field->value_size}), MemFreeF);
  if (!room) return kOutOfMemory;
  const Slot copy = {room.get(), field->value_size, Content::kText};
  const bool fits = copy.Put(TextOrEmpty(text));
  if (truncated) *truncated = !fits;
  copy.Put(TextUnderMask(FormatOf(*field), copy.Text()));

  uint32_t options = kCheckNoCharacterEvent;
  if (mode & kModeTypeOnly) options |= kCheckTypeOnly;
  if (mode & kModeRequiredNoLimits) options |= kCheckRequiredNoLimits;
  const ResultCode result = ValueCheck(window, *field, copy, options).Run();
  if (result != kSuccess && living) ErrAddFldErrToErrorListV(result, field);
  return result;
}

// ---- Validating a field

ResultCode FldValidAndFormatValF(_VsScrnS* screen, WindowHandle window, _FldS* field, uint32_t options,
                                 char16_t* error_text, uint32_t size) {
  const bool wants_text = error_text && size > 0;
  if (wants_text) error_text[0] = 0;
  if (!IsField(field)) return kBadHandle;
  if (options & kFormatOnly)
    return field->state & kValValid ? kSuccess : Check(screen, window, *field, nullptr, options);

  const FieldRef living(field);
  const ResultCode result = Validate(screen, window, *field, options);
  if (result == kSuccess || !living) return result;
  Report(result, living, window);
  if (wants_text) ErrBuildFldErrMsgV(result, living.Get(), error_text, size);
  return result;
}

ResultCode FldExValidValF(_VsScrnS* screen, WindowHandle window, _FldS* field, char16_t* error_text,
                          uint32_t size) {
  if (IsField(field)) PrgClearErrorListV();
  return FldValidAndFormatValF(screen, window, field, 0, error_text, size);
}

ResultCode FldValidValF(_VsScrnS* screen, WindowHandle window, _FldS* field) {
  return FldExValidValF(screen, window, field, nullptr, 0);
}

ResultCode FldFormatValF(_VsScrnS* screen, WindowHandle window, _FldS* field) {
  return FldValidAndFormatValF(screen, window, field, kFormatOnly, nullptr, 0);
}

// ---- Validating a group

ResultCode FldGrpExValidAllValF(const char16_t* group_name, uint32_t field_class, bool stop,
                                bool clear_errors, _VsScrnS* screen, WindowHandle window,
                                _FldS** failed_field, uint32_t* made_visible) {
  if (clear_errors) PrgClearErrorListV();
  if (failed_field) *failed_field = nullptr;
  if (made_visible) *made_visible = 0;
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  if (!group) return kSuccess;

  ResultCode first_failure = kSuccess;
  FieldRef first_failed;
  WalkFields(*group, kSkipOutOfLine | kFreezeLineEvents, [&](_FldS& field) -> ResultCode {
    if (!IsOfClass(field, field_class)) return kSuccess;
    const FieldRef living(&field);
    const ResultCode result = FldValidAndFormatValF(screen, window, &field, 0, nullptr, 0);
    if (result == kSuccess) return kSuccess;
    if (first_failure == kSuccess) first_failure = result, first_failed = living;
    if (living && !FldIsSelectableB(&field) && !PrgIsTavrixModeB()) {
      if (made_visible) *made_visible = ~0u;
      Reveal(field);
    }
    return stop ? result : kSuccess;
  });
  if (failed_field) *failed_field = first_failed.Get();
  return first_failure;
}

ResultCode FldGrpValidAllValF(const char16_t* group, bool stop, bool clear_errors, _VsScrnS* screen,
                              WindowHandle window, _FldS** failed_field, uint32_t* made_visible) {
  return FldGrpExValidAllValF(group, kClassAll, stop, clear_errors, screen, window, failed_field,
                              made_visible);
}
