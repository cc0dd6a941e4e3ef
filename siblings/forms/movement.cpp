// Where the keys lead: along the tab order, to the fields beside, above and below, and from row to row.
#include "siblings/forms/form.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/wutwindow.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

// Carries out the moves between fields, controls, rows and forms. StopAfter walks the tab order
// for the next stop; Step chooses between that order, the buttons, the list below and a fresh
// start at the other end, while a list goes through its row and then into the neighbouring one.
// Then joins the check of what is being left to the move itself, so that a refused check, or a
// handler that has moved the user, stops the second half. The functions that take a Form handle
// reach its record through WithForm.
constexpr int32_t kForwards = 1, kBackwards = -1;

// Returns the member's control, if it has no field and the keys lead to it; else null.
_CtlInstS* ControlStop(const FormRecord& form, const KXGrpObj& member) {
  _CtlInstS* control = form.controls && member.GetCtlH() ? member.GetCtlInstH(form.controls) : nullptr;
  // A control that belongs to a field is no stop of its own here, since IsStop judges that field.
  return control && !CtlGetCtlFieldH(control) && CtlIsSelectableByTabB(control, 0, 0, 0) ? control : nullptr;
}

// Returns the next member in tab order that the keys lead to; without `from` the first. At the end it returns
// null.
const KXGrpObj* StopAfter(const FormRecord& form, const KXGrpObj* from, int32_t direction,
                          bool with_controls) {
  const KXGrp* group = form.Group();
  if (!group) return nullptr;
  // A null member enters the order at its first or last end, so the same step both starts the walk
  // and continues it.
  const auto step = [&](const KXGrpObj* member) {
    if (!member) return direction == kForwards ? group->GetFirstObjH() : group->GetLastObjH();
    return direction == kForwards ? group->GetNextObjH(member) : group->GetPrevObjH(member);
  };
  const KXGrpObj* member = step(from);
  while (member && !IsStop(form, member->GetFldH()) && !(with_controls && ControlStop(form, *member)))
    member = step(member);
  return member;
}

_FldS* FieldAfter(const FormRecord& form, _FldS* field, int32_t direction) {
  const KXGrpObj* from = field && form.Group() ? form.group->FindObjH(field) : nullptr;
  const KXGrpObj* member = StopAfter(form, from, direction, false);
  return member ? member->GetFldH() : nullptr;
}

const KXGrpObj* MemberWithFocus(const FormRecord& form) {
  if (!form.Group()) return nullptr;
  if (form.IsOutsideFields()) return form.group->FindObjH(CtlGetCtlDefH(form.control));
  return form.current.Get() ? form.group->FindObjH(form.current.Get()) : nullptr;
}

ResultCode Beep() {
  WutBeepV();
  return kNotFound;
}

// Runs the move, and then the rest unless it has failed or a handler has led the user elsewhere.
template <class Move, class Rest>
ResultCode Then(FormRecord& form, Move move, Rest rest) {
  // If the count is 7 here and 8 after `move`, the rest is dropped, yet the result is success.
  // Callers cannot tell from it that the second half has run.
  const uint32_t moves = form.moves;
  if (const ResultCode result = move()) return result;
  return form.handle && form.moves == moves ? rest() : kSuccess;
}

ResultCode MoveToField(FormRecord& form, _FldS* field, uint32_t position = 0,
                       uint32_t caret = kFormSelectAll) {
  // The check in between can run handlers, so the field is read from `wanted` again only after it.
  const KeptField wanted(field);
  // The field is checked even when the way leads back to it.
  return Then(
      form, [&] { return CheckCurrentField(form); },
      [&] { return MakeCurrent(form, wanted.Get(), position, caret, 0); });
}

ResultCode MoveToControl(FormRecord& form, _CtlInstS* control) {
  return Then(
      form, [&] { return form.IsOutsideFields() ? kSuccess : CheckCurrentField(form); },
      [&] { return CtlSetFocusToCtlF(control, true, 0); });
}

// Moves to the next or previous row, and from the last one to a new row.
ResultCode MoveToNeighbouringRow(FormRecord& form, int32_t direction) {
  if (const uint32_t line = LineFrom(form, GinstGetCurLineU(form.instance), direction))
    return MoveToRow(form, line);
  return direction == kForwards ? FormNewRowF(form.handle) : Beep();
}

// With the stops A, B and C in a row, a step forwards from C leads to A of the next row, and a
// step backwards from A to C of the previous one.
ResultCode StepInList(FormRecord& form, int32_t direction) {
  if (_FldS* next = FieldAfter(form, form.current.Get(), direction)) return MoveToField(form, next);
  return Then(
      form, [&] { return MoveToNeighbouringRow(form, direction); },
      [&] {
        return MakeCurrent(form, FieldAfter(form, nullptr, direction), 0, kFormSelectAll, OwnMoveFlags(form));
      });
}

// Leaves the fields of an input form for its buttons. The keys come back to the first field.
ResultCode StepOutOfExtension(FormRecord& form, int32_t direction) {
  return Then(
      form, [&] { return CheckCurrentField(form); },
      [&] {
        // The first stop becomes current before the focus goes, and kFormKeepFocus is passed so
        // that this alone does not move it.
        MakeCurrent(form, FirstStop(form), 0, kFormSelectAll, kFormKeepFocus);
        SendMessageW(form.surface, kFormFocusStepMessage, 0, direction == kBackwards);
        return kSuccess;
      });
}

_CtlInstS* ButtonAfter(const FormRecord& form, int32_t direction) {
  _CtlInstS* from = form.Control();
  if (!from) return nullptr;
  _CtlInstS* next = direction == kForwards ? CtlGetNextSelectableCtlH(from) : CtlGetPrevSelectableCtlH(from);
  if (!next)
    next = direction == kForwards ? CtlGetFirstSelectableCtlH(form.handle)
                                  : CtlGetLastSelectableCtlH(form.handle);
  // With a single selectable button the way round ends at that button again. Null then lets Step
  // go on along the tab order.
  return next == from ? nullptr : next;
}

// Returns the forms that the user can go to, in the order in which they stand.
std::vector<HeldForm> StandardForms() {
  std::vector<HeldForm> forms = AllForms();
  std::erase_if(forms, [](const HeldForm& form) {
    if (!FormIsShownB(form->handle) || !FormCanTakeFocusB(form->handle)) return true;
    if (form->IsReadOnlyGrid()) return GinstGetNbOfLineU(form->instance) == 0;
    return form->kind != kStandardRecordForm && form->kind != kStandardListForm;
  });
  // The two answers are added: a form that is neither counts 0, one that is either counts 1, one
  // that is both counts 2. Equal forms keep the order of AllForms.
  std::ranges::stable_sort(forms, {},
                           [](const HeldForm& form) { return form->IsList() + form->IsReadOnlyGrid(); });
  return forms;
}

ResultCode CheckBeforeLeavingForm(FormRecord& form) {
  return form.IsList() ? FormBeforeRowChgF(form.handle, 0) : CheckCurrentField(form);
}

ResultCode MoveToForm(FormRecord& form, const HeldForm& next) {
  return Then(
      form, [&] { return CheckBeforeLeavingForm(form); },
      [&] {
        const ResultCode result = FormSetFocusF(next->handle);
        if (result == kSuccess && next->kind == kStandardListForm) FormRowStartF(next->handle);
        return result;
      });
}

HeldForm ListBelow(const FormRecord& form) {
  if (form.kind != kStandardRecordForm) return nullptr;
  const std::vector<HeldForm> forms = StandardForms();
  const auto list = std::ranges::find(forms, kStandardListForm, &FormRecord::kind);
  return list == forms.end() ? nullptr : *list;
}

// The order of the cases matters: the end of an extension leads out of it, and the end of a record
// form leads to a list, before the search starts over.
ResultCode Step(FormRecord& form, uint32_t step, int32_t direction) {
  if (form.IsList()) return StepInList(form, direction);
  if (_CtlInstS* button = step == kFormStepByArrow ? ButtonAfter(form, direction) : nullptr)
    return MoveToControl(form, button);
  const KXGrpObj* next = StopAfter(form, MemberWithFocus(form), direction, true);
  if (!next && form.IsExtension()) return StepOutOfExtension(form, direction);
  // The condition covers `next || direction == kBackwards` as a whole, so the list is looked for
  // only at the forward end of the tab order.
  if (const HeldForm list = next || direction == kBackwards ? nullptr : ListBelow(form))
    return MoveToForm(form, list);
  if (!next) next = StopAfter(form, nullptr, direction, true);
  if (!next) return kNotFound;
  // A member without a field was accepted only because ControlStop found its control, so asking
  // again gives that control.
  return next->GetFldH() ? MoveToField(form, next->GetFldH()) : MoveToControl(form, ControlStop(form, *next));
}

ResultCode MoveByLine(Form* handle, _FldS* field, uint32_t position, uint32_t* reached, int32_t direction) {
  return WithForm(handle, [&](FormRecord& form) {
    _FldS* next = nullptr;
    if (!form.IsList()) (direction == kForwards ? FldGrpFindBelowFldF : FldGrpFindAboveFldF)(field, &next);
    const ResultCode result = form.IsList() ? MoveToNeighbouringRow(form, direction)
                                            : MoveToField(form, next, position, kFormCaretAtPosition);
    // Counts the caret's columns from the start of the value: caret 14 and value column 10 give 4.
    // The lower bound of 0 keeps a negative difference from becoming a huge unsigned number.
    if (reached) *reached = std::max(form.caret.x - ValueSpanOf(form, form.current.Get()).column, 0);
    return result;
  });
}

}  // namespace

_CtlInstS* forms::FirstControlStop(const FormRecord& form) {
  const KXGrpObj* member = form.Group() ? form.group->GetFirstObjH() : nullptr;
  while (member && !ControlStop(form, *member)) member = form.group->GetNextObjH(member);
  return member ? ControlStop(form, *member) : nullptr;
}

bool forms::MoveToNeighbouringForm(FormRecord& form, int32_t direction) {
  const std::vector<HeldForm> forms = StandardForms();
  const auto own = std::ranges::find(forms, &form, &HeldForm::get);
  if (own == forms.end() || forms.size() < 2) return false;
  // Adding the size keeps the dividend from going below zero: of three forms, the first going
  // backwards gives (0 + 3 - 1) % 3 = 2, the last. The answer is true even if the check refuses
  // the move, so the key counts as used.
  MoveToForm(form, forms[(own - forms.begin() + std::ssize(forms) + direction) % std::ssize(forms)]);
  return true;
}

bool FormMayBeEnteredB(Form* handle) {
  const HeldForm left = FormOfUser();
  const bool is_standard = left && (left->kind == kStandardRecordForm || left->kind == kStandardListForm);
  if (!is_standard || left->handle == handle) return true;
  // The form to be entered is looked up after the check, because a handler may have ended it
  // meanwhile.
  return CheckBeforeLeavingForm(*left) == kSuccess && Hold(handle);
}

void forms::MoveByPage(FormRecord& form, int32_t direction) {
  // One line of the old page stays in view: 10 visible lines give a step of 9, and 1 or 0 still
  // give 1.
  const int32_t lines = direction * std::max(form.view.y - 1, 1);
  if (!form.IsList()) return ScrollTo(form, form.origin.x, form.origin.y + lines);
  if (const uint32_t line = LineFrom(form, GinstGetCurLineU(form.instance), lines)) MoveToRow(form, line);
}

ResultCode FormNextFldF(Form* handle, uint32_t step) {
  return WithForm(handle, [&](FormRecord& form) { return Step(form, step, kForwards); });
}

ResultCode FormPrevFldF(Form* handle, uint32_t step) {
  return WithForm(handle, [&](FormRecord& form) { return Step(form, step, kBackwards); });
}

ResultCode FormSelFldF(Form* handle, _FldS* field, uint32_t mode, uint32_t caret) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (!form.group || FldGetGrpH(field) != form.group) return kBadParameter;
    const int32_t direction = mode == kFormFieldBefore ? kBackwards : kForwards;
    // The search starts behind `field`, so that field itself comes up only after a full round.
    // Unlike MoveToField, this makes the next field current without checking the one being left.
    _FldS* next = FieldAfter(form, field, direction);
    if (!next) next = FieldAfter(form, nullptr, direction);
    return next ? MakeCurrent(form, next, 0, caret, 0) : kNotFound;
  });
}

ResultCode FormEdgeFldF(Form* handle, _FldS* field, int32_t direction) {
  return WithForm(handle, [&](FormRecord& form) {
    // In a list the neighbours are those of the tab order, and there is no way round: the end of
    // the row beeps.
    _FldS* next = form.IsList() ? FieldAfter(form, field, direction < 0 ? kBackwards : kForwards) : nullptr;
    if (!form.IsList()) (direction < 0 ? FldGrpFindLeftFldF : FldGrpFindRightFldF)(field, &next);
    return next ? MoveToField(form, next, 0, direction < 0 ? kFormCaretAtEnd : kFormCaretAtPosition) : Beep();
  });
}

ResultCode FormLineUpF(Form* form, _FldS* field, uint32_t position, uint32_t* reached) {
  return MoveByLine(form, field, position, reached, kBackwards);
}

ResultCode FormLineDownF(Form* form, _FldS* field, uint32_t position, uint32_t* reached) {
  return MoveByLine(form, field, position, reached, kForwards);
}

void FormKeyStartV(Form* handle) {
  WithForm(handle, [](FormRecord& form) {
    SbarCancelFldErrV();  // what the last key has done wrong may be mended by this one
    EndDrag(form);
    if (Activate(form) == kSuccess) ScrollToCurrent(form);
  });
}

}  // namespace siblings
