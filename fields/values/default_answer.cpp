// Default answers. The method of a field is one kernel block:
//
//   _FldDefValS | constant, padded to the value size | step text
#include "fields/decimals/packed_digits.h"
#include "fields/definitions/group.h"
#include "fields/masks/number_locale.h"
#include "fields/sql/sql_binding.h"
#include "fields/values/formatted_strings.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strnum.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/vs.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kControlsNotRefreshed = Place(Module::FLDDEFLT, 0), kNoMethod = Place(Module::FLDDEFLT, 7),
                   kStepFailed = Place(Module::FLDDEFLT, 8), kNoSeparator = Place(Module::FLDDEFLT, 9),
                   kNotDrawn = Place(Module::FLDSTATE, 4), kNotPainted = Place(Module::FLDSTATE, 5);
constexpr uint32_t kLongestDefault = 80;

// ---- The method

// Gives the field another method. The texts may be those of its present one.
ResultCode GiveMethod(_FldS& field, uint32_t method, const char16_t* constant, const char16_t* source,
                      uint32_t step_operation, uint32_t step_unit, const char16_t* step_text,
                      uint32_t user_settings) {
  const Text step = TextOrEmpty(step_text ? step_text : u" ");
  const uint32_t width = constant ? field.value_size : 1;
  auto* record = static_cast<_FldDefValS*>(
      MemAllocP(sizeof(_FldDefValS) + (width + 1 + step.size() + 1) * sizeof(char16_t)));
  if (!record) return kOutOfMemory;
  char16_t *own_constant = reinterpret_cast<char16_t*>(record + 1), *own_step = own_constant + width + 1;
  *record = {method, u"", own_constant, step_operation, own_step, step_unit};
  CopyCut(record->source, NameOf(source));
  Slot{own_constant, width, Content::kText}.Put(TextOrEmpty(constant));
  CopyCut(own_step, step.size() + 1, step);

  DeleteDefaultAnswer(field);
  field.default_answer = record;
  field.user_settings = user_settings;
  if (field.first_control) Expect(CtlRefreshFldCtlF(field.first_control), kControlsNotRefreshed);
  return kSuccess;
}

// ---- Steps

using Decimal = std::unique_ptr<Bcd, ResultCode (*)(Bcd*)>;

// Returns the number as a decimal; null for a text that is no number or has no room there.
Decimal DecimalOf(const char16_t* number, uint32_t precision, uint32_t scale) {
  Decimal decimal(BcdCreateBcdH(nullptr, precision, scale), BcdDeleteBcdF);
  if (decimal && BcdCnvStrToBcdF(number, decimal.get()) != kSuccess) decimal.reset();
  return decimal;
}

ResultCode KeepWithin(Bcd* value, const Bcd* bound, int32_t order_beyond) {
  const bool is_beyond = bound && CompareDigits(value->digits(), bound->digits()) == order_beyond;
  return is_beyond ? BcdCnvBcdToBcdF(bound, value) : kSuccess;
}

// Adds the step to the number in `work`, which is written under `mask`. It stays as it is when it, or the
// step, is no number.
ResultCode StepNumber(const _FldS& field, const Slot& work, const char16_t* mask, char16_t separator) {
  const _FldDefValS& method = *field.default_answer;
  WorkText number(work.width), step_text(TextOrEmpty(method.step_text));
  if (ReadTypedNumber(work.Characters(), mask, number.data(), number.length()) != kSuccess) return kSuccess;
  StrReplaceAllChrU(step_text.data(), separator, u'.');
  const Decimal start = DecimalOf(number.data(), field.value_size, field.decimals),
                step = DecimalOf(step_text.data(), 32, 16);
  if (!start || !step) return kSuccess;

  Bcd* sum = step.get();
  const auto operation = method.step_operation == kStepAdd ? BcdAddBcdF : BcdSubBcdF;
  if (ResultCode result = operation(start.get(), step.get(), sum, nullptr)) return result;
  if (ResultCode result = KeepWithin(sum, field.minimum, -1)) return result;
  if (ResultCode result = KeepWithin(sum, field.maximum, 1)) return result;
  char16_t written[66];
  if (ResultCode result = BcdCnvBcdToStrF(sum, written, std::size(written))) return result;
  Text text = TextOrEmpty(written);
  // Decimals without room are lost. A counter without room begins anew.
  text = text.substr(0, std::max<size_t>(std::min(text.find(u'.'), text.size()), field.value_size));
  work.Put(text.substr(text.size() - std::min<size_t>(text.size(), field.value_size)));
  LocalizePoint(work, separator);
  return kSuccess;
}

void StepCounter(const _FldDefValS& method, char16_t* text) {
  static constexpr void (*kCounters[][2])(char16_t*) = {{StrIncDigitValV, StrDecAllDigitsV},
                                                        {StrIncLetterValV, StrDecAllLettersV},
                                                        {StrIncAlphaValV, StrDecAllLettersDigitsV}};
  if (method.step_unit >= kUnitDigits && method.step_unit <= kUnitLettersAndDigits)
    kCounters[method.step_unit - kUnitDigits][method.step_operation == kStepSubtract](text);
}

bool TakesStep(const _FldDefValS& method) {
  return (method.step_operation == kStepAdd || method.step_operation == kStepSubtract) &&
         !TrimRight(TextOrEmpty(method.step_text)).empty();
}

// ---- Finding the default. kNotFound means that the text stays as it is; the field may be gone afterwards.

const _FldS* SourceOf(const _FldS& field) {
  const _FldDefValS& method = *field.default_answer;
  if (method.method != kDefaultFromField || !method.source[0] || !field.group) return nullptr;
  const _FldS* source = FldGrpFindFldH(field.GroupName(), method.source);
  return source && source->type != kFldRaw && MayBeDefaultOf(*source, field) ? source : nullptr;
}

ResultCode FromMethod(const _FldS& field, const Slot& text, char16_t separator) {
  if (!field.default_answer) return kNotFound;
  const _FldDefValS& method = *field.default_answer;
  const _FldS* source = SourceOf(field);
  WorkText work(kLongestDefault);
  work.AsSlot().Clear();
  if (method.method == kDefaultConstant) {
    work.AsSlot().Put(TextOrEmpty(method.constant));
  } else if (source) {
    const std::u16string shown = IsBlankValue(*source, source->Value()) ? u"" : TextUnderMask(*source);
    if (TakesStep(method) || !AreBothNumbers(*source, field)) {
      work.AsSlot().Put(TextForOthers(*source, shown));
    } else if (!PutNumberOf(*source, shown, field,
                            {work.data(), std::min(text.width, kLongestDefault), Content::kText})) {
      return kNotFound;
    }
  } else if (!work.AsSlot().Put(text.Text())) {
    return kNotFound;  // the present value has no room for a step, and is not cut
  }

  const Stepping stepping = field.Type().stepping;
  ResultCode stepped = kSuccess;
  if (TakesStep(method) && !work.Text().empty()) {
    const char16_t* mask = (source ? *source : field).texts[kDisplayMaskText];
    if (stepping == Stepping::kDecimal) stepped = StepNumber(field, work.AsSlot(), mask, separator);
    if (stepping == Stepping::kCounter) StepCounter(method, work.data());
  }

  Text answer = work.Text();
  // A number from a wider field gives up its blanks before its digits.
  if (stepping == Stepping::kDecimal && answer.size() > text.width) answer = TrimLeft(answer);
  // The present value may have been justified, which is no difference.
  const bool is_moved = (field.display_flags & kDispJustification) > kJustifyLeft;
  const auto content = [&](Text shown) { return is_moved ? TrimLeft(shown) : shown; };
  const char16_t* mask = field.type == kFldFormattedString ? field.texts[kInputMaskText] : nullptr;
  const bool is_blank = TrimRight(answer).empty() && IsBlankUnderMask(text.Text(), mask);
  const bool is_new = !is_blank && content(TrimRight(answer.substr(0, text.width))) != content(text.Text());
  if (is_new) text.Put(answer);
  Expect(stepped, kStepFailed);
  return is_new ? kSuccess : kNotFound;
}

ResultCode FromTextOrMethod(const _FldS& field, const Slot& text, char16_t separator) {
  if (field.type == kFldRaw) return kNotFound;
  const Text own = TrimRight(field.Text(kDefaultText));
  if (own.empty()) return FromMethod(field, text, separator);
  // A date in program form is shown as this locale has it. Any other text is taken as it stands.
  const bool is_moment = field.Type().db_content == Content::kPacket;
  if (is_moment && ProgramToMoment(field, field.texts[kDefaultText], text) == kSuccess) return kSuccess;
  text.Put(own);
  if (field.Type().Is(kKindMasked)) LocalizePoint(text, separator);
  return kSuccess;
}

struct Command {
  const char16_t* sql = nullptr;  // null when there is none, which the user has been told
  _DbConnectS* connection;
};

Command CommandOf(_FldS& field) {
  const FieldRef living(&field);
  Command command = {nullptr, FldGetGrpConnectionH(&field)};
  WorkText atom(TextOrEmpty(field.join_atom));
  const ResultCode result = FldGetAtomSqlCmdF(atom.data(), &command.sql, &command.connection);
  if (result != kSuccess && result != kAlreadyShown && living)
    ShowMessage(kMessageNoCommand, {atom.data(), field.name, field.GroupName()});
  if (result != kSuccess || !living) command.sql = nullptr;
  return command;
}

// Puts the literals of a format mask into a default, which has none yet unless it is a value that was shown
// before.
void AddLiterals(const _FldS& field, const Slot& text) {
  const char16_t* mask = field.texts[kInputMaskText];
  if (field.type != kFldFormattedString || !mask) return;
  WorkText internal(text.Text()), shown(text.width);
  const auto put_literals = [&] {
    MaskCnvFmtStrToExtF(internal.data(), shown.data(), mask, shown.length(), true);
  };
  MaskCnvFmtStrToIntExF(internal.data(), internal.data(), mask, internal.length(), true);
  put_literals();
  if (!TextOrEmpty(shown.data()).starts_with(text.Text())) {
    internal.AsSlot().Put(text.Text());
    put_literals();
  }
  text.Put(shown.Text());
}

void OfferToHandler(_FldS& field) {
  const FieldRef living(&field);
  _FldDefAnsInfoS info = {_FldDefAnsInfoS::kTag, field.SameValue().Characters(), field.value_size};
  RaiseFieldEvent(kEventFldDefaultAnswer, field, &info);
  static_cast<volatile uint32_t&>(info.tag) = kDeadTag;
  if (living && field.type != kFldRaw) StrPadRightV(field.SameValue().Characters(), field.value_size);
}

// Terminates a caller's buffer for a text of `width` characters, and returns its slot.
Slot Terminated(char16_t* buffer, uint32_t width) {
  buffer[width] = 0;
  return {buffer, width, Content::kText};
}

}  // namespace

// ---- The method

ResultCode FldCreateDefValMethodF(_FldS* field, uint32_t method, const char16_t* constant,
                                  const char16_t* source_field, uint32_t step_operation, uint32_t step_unit,
                                  const char16_t* step_text, uint32_t user_settings) {
  if (!IsField(field)) return kBadHandle;
  if (field->default_answer) return kAlreadyExists;
  return GiveMethod(*field, method, constant, source_field, step_operation, step_unit, step_text,
                    user_settings);
}

ResultCode FldChgDefValMethodF(_FldS* field, uint32_t method, const char16_t* constant,
                               const char16_t* source_field, uint32_t step_operation, uint32_t step_unit,
                               const char16_t* step_text, uint32_t user_settings) {
  if (!IsField(field)) return kBadHandle;
  if (!field->default_answer) {
    ReportAndBreak(kNotFound, kNoMethod);
    return kNotFound;
  }
  return GiveMethod(*field, method, constant, source_field, step_operation, step_unit, step_text,
                    user_settings);
}

ResultCode FldDelDefValMethodF(_FldS* field) {
  return IsField(field) ? DeleteDefaultAnswer(*field) : kBadHandle;
}

ResultCode FldGetDefValMethodF(_FldS* field, uint32_t* method, const char16_t** constant,
                               const char16_t** source_field, uint32_t* step_operation, uint32_t* step_unit,
                               const char16_t** step_text, uint32_t* user_settings) {
  if (!IsField(field)) return kBadHandle;
  const _FldDefValS* record = field->default_answer;
  if (!record) return kNotFound;
  if (method) *method = record->method;
  if (constant) *constant = record->constant;
  if (source_field) *source_field = record->source;
  if (step_operation) *step_operation = record->step_operation;
  if (step_unit) *step_unit = record->step_unit;
  if (step_text) *step_text = record->step_text;
  if (user_settings) *user_settings = field->user_settings;
  return kSuccess;
}

ResultCode FldSetDefValF(_FldS* field, const char16_t* text) {
  return IsField(field) ? ReplaceOrDropText(*field, kDefaultText, text) : kBadHandle;
}

// ---- Into a buffer

ResultCode FldComputeDefValF(_FldS* field, char16_t* buffer, uint32_t size) {
  const char16_t separator = DecimalSeparator(kNoSeparator);
  if (!IsField(field)) return kBadHandle;
  if (!buffer || size == 0) return kBadParameter;
  if (field->type == kFldRaw) return kNotFound;
  StrPadRightV(buffer, size - 1);
  return FromMethod(*field, Terminated(buffer, size - 1), separator);
}

ResultCode FldGetDefValTxtF(_FldS* field, char16_t* buffer) {
  const char16_t separator = DecimalSeparator(kNoSeparator);
  if (!IsField(field)) return kBadHandle;
  if (!buffer) return kBadParameter;
  if (field->type == kFldRaw) return kNotFound;
  StrPadRightV(buffer, field->value_size);
  return FromTextOrMethod(*field, Terminated(buffer, field->value_size), separator);
}

ResultCode FldGetDefValF(_VsScrnS*, _FldS* field, char16_t* buffer) {
  const char16_t separator = DecimalSeparator(kNoSeparator);
  if (!IsField(field)) return kBadHandle;
  if (!buffer) return kBadParameter;
  if (field->type == kFldRaw) {
    memset(buffer, 0, size_t{field->value_size} + 1);
    return kSuccess;
  }
  const FieldRef living(field);
  const Slot text = Terminated(buffer, field->value_size);
  text.Clear();
  ResultCode result = kSuccess;
  if (field->Has(kAttrDefaultBySql)) {
    const auto take = [&](const Slot* answer) {
      if (answer) DbToScreen(FormatOf(*field), *answer, text);
    };
    const Command command = CommandOf(*field);
    if (command.sql) result = QueryDefault(command.connection, command.sql, field, take);
  } else if (!field->Has(kAttrNoDefault)) {
    FromTextOrMethod(*field, text, separator);
  }
  if (!living) return kBadHandle;
  AddLiterals(*field, text);
  return result == kNotFound ? kSuccess : result;
}

// ---- Into the field

// A new line takes a blank default answer, too. Elsewhere a blank one replaces no value.
enum class Blank { kIsAnAnswer, kIsNone };
static ResultCode ApplyDefault(_VsScrnS* screen, _FldS* field, bool notice, Blank blank) {
  const char16_t separator = DecimalSeparator(kNoSeparator);
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  // A default in the place of another value is no proposal, but what the user has asked for. A new line that
  // holds nothing else is then not empty.
  const bool is_proposal = !(field->state & kValSet) && !IsChangedByUser(*field);
  const bool is_wanted = field->state & kValSet && field->state & kValTypedOrLoaded;
  field->state &= ~kValTypedOrLoaded;
  bool is_applied = false;
  ResultCode result = kSuccess;
  const bool keeps_value = blank == Blank::kIsNone && !FldIsValNullB(field);
  if (field->Has(kAttrDefaultBySql)) {
    const Command command = CommandOf(*field);
    is_applied = command.sql;
    const auto put = [&](const Slot* answer) {
      if (keeps_value && answer && answer->IsBlank()) {
        is_applied = false;
      } else {
        PutDefault(answer, screen, field);
      }
    };
    if (is_applied) result = QueryDefault(command.connection, command.sql, field, put);
    if (result == kNotFound) result = kSuccess;
  } else if (!field->Has(kAttrNoDefault)) {
    const std::u16string former(field->type == kFldRaw ? u"" : field->Value().Text());
    Rewrite(*field, [&](const Slot& value) {
      is_applied = FromTextOrMethod(*field, value, separator) == kSuccess;
      if (!is_applied || !keeps_value || !value.Text().empty()) return;
      value.Put(former);
      is_applied = false;
    });
  }
  if (result == kSuccess && living) {
    Rewrite(*field, [&](const Slot& value) {
      if (field->type == kFldRaw) value.Clear();
      AddLiterals(*field, value);
      OfferToHandler(*field);
    });
  }
  if (!living) return kBadHandle;

  if (is_applied) field->stored.Write();
  Apply(*field, is_applied ? kDefaultPutIn : kNoDefaultFound);
  if (is_proposal) MarkProposed(*field);
  if (is_wanted) field->state |= kValTypedOrLoaded;
  if (is_applied) RaiseAnswerChanged(*field, kReasonDefault);
  if (living) Expect(FldDispValF(screen, field), kNotDrawn);
  if (screen) Expect(VsCommitChgF(screen), kNotPainted);
  if (is_applied && notice && living) GinstTriggerLineChangedV(nullptr, field);
  return living ? result : kBadHandle;
}

ResultCode FldApplyDefValF(_VsScrnS* screen, _FldS* field, bool notice) {
  return ApplyDefault(screen, field, notice, Blank::kIsAnAnswer);
}

ResultCode FldChgValToDefValF(_VsScrnS* screen, _FldS* field) {
  return ApplyDefault(screen, field, true, Blank::kIsNone);
}

template <class Answer>
static ResultCode ApplyToAll(const char16_t* group_name, Answer answer) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  return group ? WalkFields(*group, kSkipOutOfLine | kFreezeLineEvents, answer) : kNotFound;
}

ResultCode FldGrpApplyAllDefValF(const char16_t* group, _VsScrnS* screen, bool notice) {
  return ApplyToAll(group, [&](_FldS& field) { return FldApplyDefValF(screen, &field, notice); });
}

ResultCode FldGrpChgAllValToDefValF(const char16_t* group, _VsScrnS* screen) {
  return ApplyToAll(group, [&](_FldS& field) { return FldChgValToDefValF(screen, &field); });
}
