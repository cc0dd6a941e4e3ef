// Validating the current line, alone or with its details, and asking whether a value is unique.
#include "fields/values/value.h"
#include "foundation/errors/messages.h"
#include "rowsets/cards/card.h"
#include "rowsets/instances/instance.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/prg.h"

namespace {

constexpr uint32_t kBadInstance = Place(Module::GINST, 60);
constexpr char16_t kAtomInvalidAnswer[] = u"$IAN";

// Returns whether a save leaves the record out. Its required fields get their defaults first, which may be
// the answers that it lacks.
bool IsLeftOutWithDefaults(_GrpInstS& instance) {
  if (!cards::IsLeftOut(instance)) return false;
  const InstanceRef alive(instance);
  WalkFields(*instance.group, kSkipOutOfLine, [](_FldS& field) -> ResultCode {
    if (FldIsValRequiredB(&field) && !(field.state & kValSet)) FldChgValToDefValF(nullptr, &field);
    return kSuccess;
  });
  return Reselect(alive) || cards::IsLeftOut(instance);
}

// Returns whether there is a line to validate. A record without a row, into which nobody has put anything, is
// left alone, and gets no defaults either.
bool HasLineToValidate(_GrpInstS& instance) {
  return instance.HasCurrentLine() && instance.state != kLineDeleted &&
         !(instance.lacks_row && !cards::IsRecordChanged(instance)) && !IsLeftOutWithDefaults(instance);
}

ResultCode ValidateAnswers(_GrpInstS& instance, bool stop_at_first, _FldS*& field) {
  ResultCode code = kSuccess;
  uint32_t made_visible;
  const ResultCode result =
      FldSptGrpValidAnsF(instance.group, stop_at_first, false, &field, &code, &made_visible);
  return result ? result : code;
}

ResultCode AnswerTo(uint32_t event, _GrpInstS& instance) {
  return static_cast<ResultCode>(PrgTriggerEventUl(event, &instance, nullptr));
}

ResultCode ValidateLine(_GrpInstS& instance, bool stop_at_first, bool events, _FldS*& field) {
  const InstanceRef alive(instance);
  if (ResultCode answer = events ? AnswerTo(kEventBeforeValidLine, instance) : kSuccess) return answer;
  if (ResultCode result = Reselect(alive)) return result;
  if (ResultCode code = ValidateAnswers(instance, stop_at_first, field)) return code;
  return events && alive ? AnswerTo(kEventAfterValidLine, instance) : kSuccess;
}

bool AreEqual(const SlotView& a, const SlotView& b) {
  return a.content == Content::kText ? a.Text() == b.Text() : std::ranges::equal(a.Bytes(), b.Bytes());
}

ResultCode FindValue(_GrpInstS& instance, _FldS* field, uint32_t except) {
  WorkText room(field->value_size);
  char16_t* text = room.data();
  const Slot stored = {text, field->value_size, field->Type().ValueContent()};
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    if (line == except) continue;
    if (ResultCode result = VinstLoadFldValF(*instance.rowset, line, {&field, 1}, &text, nullptr, false))
      return result;
    if (AreEqual(stored, field->Value()) && VinstGetStateU(*instance.rowset, line) != kLineDeleted)
      return kAlreadyExists;
  }
  return kSuccess;
}

}  // namespace

ResultCode GinstValidCurLineF(_GrpInstS* instance) {
  PrgClearErrorListV();
  if (!IsInstance(instance)) {
    ReportAndBreak(kBadHandle, kBadInstance);
    return kBadHandle;
  }
  const InstanceRef alive(instance);
  if (ResultCode result = Reselect(alive)) return result;
  _FldS* field;
  if (!HasLineToValidate(*instance) || ValidateAnswers(*instance, true, field) == kSuccess)
    return alive.Check();
  ShowAtomMessage(kAtomInvalidAnswer, {}, kIconExclamation);
  return kInvalidValue;
}

ResultCode GinstExValidActiveLineF(_GrpInstS& instance, bool with_children, bool stop_at_first, bool events,
                                   _FldS*& field, ResultCode& code) {
  const InstanceRef alive(instance);
  if (ResultCode result = Reselect(alive); result || !HasLineToValidate(instance)) return result;
  _FldS* failed_field = nullptr;
  if (ResultCode failure = ValidateLine(instance, stop_at_first, events, failed_field); failure && !code) {
    code = failure;
    field = failed_field;
  }
  if (!alive || !with_children) return alive.Check();
  for (const InstanceRef& child : ChildrenOfLine(instance, 0)) {
    if (stop_at_first && code) break;
    if (!child) continue;
    if (ResultCode result = GinstExValidActiveLineF(*child.Get(), true, stop_at_first, events, field, code);
        result && child)
      return result;
  }
  return alive.Check();
}

ResultCode GinstValidActiveLineF(_GrpInstS* instance, bool with_children, bool stop_at_first, _FldS** field,
                                 ResultCode* code) {
  PrgClearErrorListV();
  _FldS* failed_field = nullptr;
  ResultCode failure = kSuccess, result = kBadHandle;
  if (IsInstance(instance))
    result = GinstExValidActiveLineF(*instance, with_children, stop_at_first, true, failed_field, failure);
  if (field) *field = failed_field;
  if (code) *code = failure;
  return result;
}

ResultCode GinstIsFldValUniqueF(_GrpInstS* instance, _FldS* field, uint32_t except) {
  if (!IsInstance(instance) || !IsField(field)) return kBadHandle;
  if (field->group != instance->group) return kBadParameter;
  const FieldRef living(field);
  const bool is_current = except == instance->current_line;
  const uint64_t bookmark = GinstGetLineBookmarkP(instance, except);
  if (ResultCode result = GinstSaveGrpActiveLineF(instance)) return result;
  if (!living) return kBadHandle;
  if (instance->IsVertical()) return kSuccess;

  except = is_current ? instance->current_line : GinstGetLineIndexFromBookmarkU(instance, bookmark);
  const ResultCode answer = FindValue(*instance, field, except);
  if (except == 0) return answer;
  const ResultCode result =
      instance->IsActive() ? GinstReadLineF(instance, except) : GinstExSelLineF(instance, except, 0, 0);
  return result ? result : answer;
}
