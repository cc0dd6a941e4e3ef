// The current field and the focus, caret and selection, and values that change under the form.
//
//   check the field that is left > kEventFldLeft > the new one is current > focus, caret > kEventFldEntered
//
// Between two forms the field that is left is that of the other one. Whoever leads the user there has it
// checked (FormMayBeEnteredB).
#include "platform/text.h"
#include "siblings/forms/form.h"
#include "siblings/forms/typing.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/vs.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

constexpr uint32_t kControlCaretAtEnd = 255;

// Returns the field's control on this form: the first that Tab can reach, since a label may be bound to the
// field, too.
_CtlInstS* ControlOf(const FormRecord& form, _FldS* field) {
  if (!form.controls || !field || FldIsClassicFldB(field)) return nullptr;
  for (uint32_t n = 1; _CtlS* definition = CtlGetFldCtlByPosH(field, n); ++n) {
    _CtlInstS* control = CtlGetCtlInstH(form.controls, definition);
    if (CtlIsSelectableByTabB(control, 0, 0, 0)) return control;
  }
  return CtlGetCtlInstH(form.controls, FldFindFirstAttachedCtlH(field));
}

void RaiseForCurrentField(FormRecord& form, uint32_t event) {
  _FldS* field = form.current.Get();
  if (!field) return;
  _FldEventInfoS pair;
  FldInstFillStructV(&pair, form.instance, field, true);
  PrgTriggerEventUl(event, &pair, form.handle);
}

void AnnounceEntering(FormRecord& form) {
  RaiseForCurrentField(form, kEventFldEntered);
  const _MasterS* master = MisFindCurMasterP();
  if (master && !(PrgGetBatchModeF() & kBatchNoInterface))
    SendMessageW(master->main_window, kFormFieldEnteredMessage, 0, 0);
}

// Notes that the user is on this form now. Returns whether he has come from another one.
bool Arrive(FormRecord& form) {
  const HeldForm former = FormOfUser();
  NoteFocus(form);
  const bool is_new = !form.IsExtension() && former.get() != &form;
  if (is_new && former) RaiseForCurrentField(*former, kEventFldLeft);
  return is_new;
}

uint32_t CaretForUser(_FldS* field, uint32_t caret) {
  uint32_t settings = 0;
  FldGetDefValMethodF(field, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &settings);
  return caret == kFormSelectAll && settings & kUserCaretAtEnd ? kFormCaretAtEnd : caret;
}

void EnterCurrentField(FormRecord& form, uint32_t position, uint32_t caret, uint32_t flags) {
  const uint32_t moves = form.moves;
  _CtlInstS* control = ControlOf(form, form.current.Get());
  const bool moves_focus = !(flags & kFormKeepFocus);
  if (moves_focus || OwnMoveFlags(form)) form.control = control;
  if (!control) {
    if (moves_focus) SetFocus(form.surface);
    if (form.moves == moves) PlaceCaret(form, position, caret);
    return;
  }
  FormClearSelF(form.handle);
  caret = CaretForUser(form.current.Get(), caret);
  if (moves_focus)
    CtlSetFocusToCtlF(control, caret == kFormSelectAll, caret == kFormCaretAtEnd ? kControlCaretAtEnd : 0);
}

std::u16string_view TextOf(_FldS* field) {
  char16_t* value = nullptr;
  FldGetValF(field, &value);
  return TextOrEmpty(value);
}

// Returns whether the user has typed into the field since it was last checked.
bool IsBeingTyped(_FldS* field) {
  const auto& former = CurrentForms()->former_value;
  return former.is_typed_over && former.field.Get() == field &&
         (FldGetValStateU(field) & (kValValid | kValTypedOrLoaded | kValChanged)) ==
             (kValTypedOrLoaded | kValChanged);
}

void PassOnFromUnselectable(FormRecord& form) {
  _FldS* field = form.current.Get();
  if (!field || FldIsSelectableB(field)) return;
  _FldS* next = FldGrpGetNextFldH(field);
  while (next && !IsStop(form, next)) next = FldGrpGetNextFldH(next);
  if (!next) next = FirstStop(form);
  // A form whose instance is not the active one must not become so by a change of the field's definition.
  if (next && GinstIsCurrentB(form.instance)) {
    MakeCurrent(form, next, 0, kFormSelectAll, OwnMoveFlags(form));
  } else {
    form.current = next;
    PlaceCaret(form, 0, kFormCaretAtPosition);
  }
}

void Refresh(FormRecord& form, _FldS* field) {
  if (form.IsExtension()) {
    FldDispPromptF(form.screen, field);
    FldDispValExF(form.screen, field, 0);
  }
  const int32_t column = ValueSpanOf(form, form.current.Get()).column;
  Arrange(form);
  const Span moved = ValueSpanOf(form, form.current.Get());
  for (Point* mark : {&form.caret, &form.anchor, &form.selection_end}) {
    if (moved.column) *mark = {mark->x + moved.column - column, moved.line};
  }
  Follow(form);
  PassOnFromUnselectable(form);
}

}  // namespace

bool forms::IsStop(const FormRecord& form, _FldS* field) {
  if (!FldIsSelectableB(field)) return false;
  if (form.IsList() || FldIsClassicFldB(field)) return ValueSpanOf(form, field).column != 0;
  _CtlInstS* control = ControlOf(form, field);
  return control && CtlIsSelectableByTabB(control, 0, 0, 0);
}

_FldS* forms::FirstStop(const FormRecord& form) {
  _FldS* field = form.Group() ? form.group->GetFirstFldH() : nullptr;
  while (field && !IsStop(form, field)) field = FldGrpGetNextFldH(field);
  return field;
}

uint32_t forms::OwnMoveFlags(const FormRecord& form) {
  return FormOfWndH(GetFocus()) == form.handle ? 0 : kFormKeepFocus;
}

// Returns whether the field may be left empty now. The user may pass a required field that he has not filled
// in, for instance to search by another one. Saving asks for it.
static bool IsLeftForLater(const FormRecord& form, _FldS* field) {
  if (!FldIsValRequiredB(field)) return false;
  if (!FldIsValSetB(field)) FldChgValToDefValF(form.screen, field);
  return !FldIsValChgB(field) && FldIsValNullB(field);
}

ResultCode forms::CheckCurrentField(FormRecord& form, uint32_t flags) {
  if (form.is_checking) return kProgrammerRefused;
  if (const ResultCode result = Activate(form)) return result;
  _FldS* field = form.current.Get();
  if (!FldIsSelectableB(field) || form.IsReadOnlyGrid()) return kSuccess;
  if (form.IsList() && FormGetCurLineU(form.handle) == 0) return kSuccess;
  const uint32_t moves = form.moves;
  SbarCancelFldErrV();
  form.is_checking = true;
  const ResultCode result =
      IsLeftForLater(form, field) ? kSuccess : FldValidValF(form.screen, form.inner, field);
  form.is_checking = false;
  if (!form.handle) return kBadHandle;
  if (!form.current.Get()) return kSuccess;
  if (result != kSuccess && form.moves == moves) EnterCurrentField(form, 0, kFormSelectAll, flags);
  // The field is drawn again: a typed code has got the case of its choice by now, but its description is
  // missing yet.
  const bool may_show_more = !form.IsList() && form.current.Get() == field && FldIsChoiceTypeB(field);
  if (result == kSuccess && may_show_more) FldDispValExF(form.screen, field, 0);
  return result;
}

ResultCode forms::MakeCurrent(FormRecord& form, _FldS* field, uint32_t position, uint32_t caret,
                              uint32_t flags) {
  if (!FldIsSelectableB(field)) return kProgrammerRefused;
  if (form.is_ending) return kBadHandle;
  const KeptField wanted(field);
  const uint32_t moves = form.moves;
  const auto is_overtaken = [&] { return !form.handle || form.moves != moves || !wanted.Get(); };
  const bool has_arrived = !(flags & OwnMoveFlags(form) & kFormKeepFocus) && Arrive(form);
  const ResultCode activated = Activate(form);
  if (is_overtaken()) return kSuccess;
  if (activated != kSuccess) return activated;
  const bool changes = field != form.current.Get();
  if (changes && !has_arrived) {
    if (const ResultCode refusal = flags & kFormCheckLeftField ? CheckCurrentField(form, flags) : kSuccess)
      return refusal;
    if (!is_overtaken()) RaiseForCurrentField(form, kEventFldLeft);
    if (is_overtaken()) return kSuccess;
  }
  form.current = wanted;
  const uint32_t own_move = form.moves += changes;
  EnterCurrentField(form, position, caret, flags);
  if ((changes || has_arrived) && form.handle && form.moves == own_move) AnnounceEntering(form);
  return kSuccess;
}

void forms::PlaceCaret(FormRecord& form, uint32_t position, uint32_t caret) {
  _FldS* field = form.current.Get();
  const Span span = ValueSpanOf(form, field);
  char16_t* value = nullptr;
  FldGetValF(field, &value);
  const uint32_t width = FldGetTypeU(field) == kFldRaw ? 0 : FldGetMaxValSizeU(field);
  const uint32_t length = value ? StrPadFastGetSizeU(value, std::min(width, FldGetValDispSizeU(field))) : 0;
  caret = CaretForUser(field, caret);
  position = caret == kFormSelectAll ? 0 : caret == kFormCaretAtEnd ? length : std::min(position, length);
  const int32_t line = form.IsList() ? form.caret.y : span.line;
  form.caret = form.anchor = {span.column + Bounded(position), line};
  form.selection_end = {span.column + Bounded(length), line};
  form.selected = caret == kFormSelectAll && length > 0 ? field : nullptr;
  form.wants_caret = true;
  ScrollToCurrent(form);
}

// Returns the form that took the focus last. Extensions don't count: they come and go without the user's
// leaving his field.
HeldForm forms::FormOfUser() {
  const std::vector<Form*>& focused = CurrentForms()->focused;
  for (auto handle = focused.rbegin(); handle != focused.rend(); ++handle) {
    if (HeldForm form = Hold(*handle); !form->IsExtension()) return form;
  }
  return nullptr;
}

void forms::NoteFocus(FormRecord& form) {
  std::erase(CurrentForms()->focused, form.handle);
  CurrentForms()->focused.push_back(form.handle);
}

void forms::TakeFocus(FormRecord& form) {
  const uint32_t moves = form.moves;
  const bool has_arrived = Arrive(form);
  form.is_field_left = form.IsOutsideFields() && (has_arrived || form.is_field_left);
  if (Activate(form) != kSuccess || form.moves != moves) return;
  const bool needs_field = !form.current.Get() && !form.Control() && !form.IsReadOnlyGrid();
  if (needs_field) {
    form.current = FirstStop(form);
    form.control = ControlOf(form, form.current.Get());
  }
  if (has_arrived || (needs_field && form.current.Get())) AnnounceEntering(form);
}

void forms::EndDrag(FormRecord& form) {
  if (std::exchange(form.drag, 0)) ReleaseCapture();
}

// ---- The current field

_FldS* FormCurFldH(Form* handle) {
  return Ask(handle, [](const FormRecord& form) { return form.current.Get(); });
}

bool FormIsFieldLeftB(Form* form) { return Ask(form, &FormRecord::is_field_left); }

_CtlInstS* FormGetCurCtlInstH(Form* form) { return Ask(form, &FormRecord::Control); }

uint32_t FormGetCurCtlKindU(Form* form) {
  _CtlInstS* control = FormGetCurCtlInstH(form);
  return control ? CtlGetCtlTypeInternalE(control) : 0;
}

WindowHandle FormGetCurCtlWndH(Form* form) {
  _CtlInstS* control = FormGetCurCtlInstH(form);
  return control ? CtlGetCtlWndH(control, 0) : nullptr;
}

WindowHandle FormGetCurFldWndH(Form* handle) {
  return Ask(handle, [](const FormRecord& form) -> WindowHandle {
    _FldS* field = form.current.Get();
    _CtlInstS* control = ControlOf(form, field);
    if (!control) return field ? form.surface : nullptr;
    // Of several controls of the field, the one that has had the focus.
    if (form.Control() && CtlGetCtlFieldH(form.control) == field) control = form.control;
    return CtlGetCtlWndH(control, 0);
  });
}

ResultCode FormMakeFldCurF(Form* handle, _FldS* field, uint32_t position, uint32_t caret, uint32_t flags) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    const KXGrp* group = FldGetGrpH(field);
    if (group && group == form.group) return MakeCurrent(form, field, position, caret, flags);
    const HeldForm other = Hold(group ? FormOfGInstH(group->GetActiveGInstH()) : nullptr);
    return other ? MakeCurrent(*other, field, position, caret, flags) : kBadParameter;
  });
}

ResultCode FormSelFldInListF(Form* form, _FldS* field) {
  return FormMakeFldCurF(form, field, 0, kFormSelectAll, kFormKeepFocus);
}

void FormNoteInvalidFldV(Form* form, _FldS* field) { FormMakeFldCurF(form, field, 0, kFormSelectAll, 0); }

void FormNoteTypingV(Form* handle) {
  const HeldForm form = Hold(handle);
  _FldS* field = form ? form->current.Get() : nullptr;
  if (!field || IsBeingTyped(field) || FldGetTypeU(field) == kFldRaw) return;
  CurrentForms()->former_value = {field, std::u16string(TextOf(field)), FldIsValChgB(field),
                                  FldIsValValidB(field), false};
}

void FormNoteNewValueV(_FldS* field, bool is_of_user) {
  Forms* forms = CurrentForms();
  if (forms && field && forms->former_value.field.Get() == field)
    forms->former_value.is_typed_over = is_of_user;
}

bool FormTakeBackTypingB(Form* handle) {
  const HeldForm form = Hold(handle);
  const KeptField field = form && !form->IsOutsideFields() ? form->current : nullptr;
  if (!field.Get() || !IsBeingTyped(field.Get()) || FldGetTypeU(field.Get()) == kFldMemo) return false;
  const auto former = CurrentForms()->former_value;
  SbarCancelFldErrV();
  PrgProcessActionL(kActRestoreField, 0);
  // The action has put back the stored value. The user may have begun with a later one, which is given back
  // here and counts as checked: a second check would give the line the price of the product again.
  if (field.Get()) {
    const bool is_back = former.text == TextOf(field.Get());
    if (former.is_changed && !is_back) {
      FldChgRawValF(form->screen, field.Get(), former.text.c_str(), true, kReasonCaller);
      FldShowNamesV(form->screen, field.Get());
    }
    if (!former.is_changed && is_back) FldSetValChgStateF(field.Get(), false);
    FldSetValidFlagF(field.Get(), former.is_valid);
    const bool is_changed_line =
        form->IsList() && GinstExGetLineStateU(form->instance, false) == kLineChanged;
    if (is_changed_line && !FldGrpIsAnyValChgB(form->group_name.c_str()))
      GinstExSetLineStateF(form->instance, kLineUnchanged, false, false);
  }
  if (field.Get() && form->current.Get() == field.Get()) EnterCurrentField(*form, 0, kFormSelectAll, 0);
  return true;
}

ResultCode FormResetEditF(Form* handle) {
  return WithForm(handle, [](FormRecord& form) {
    EndDrag(form);
    FormClearSelF(form.handle);
    if (_FldS* first = FirstStop(form)) MakeCurrent(form, first, 0, kFormSelectAll, OwnMoveFlags(form));
  });
}

// ---- The focus

bool FormCanTakeFocusB(Form* handle) {
  return Ask(handle, [](const FormRecord& form) {
    return IsWindowEnabled(form.frame) &&
           (form.IsReadOnlyGrid() || FirstStop(form) || FirstControlStop(form));
  });
}

ResultCode FormSetFocusF(Form* handle) {
  return WithForm(handle, [&](FormRecord& form) {
    FormShowF(handle, true);
    Activate(form);
    return FormRecoverFocusF(form.handle);
  });
}

ResultCode FormRecoverFocusF(Form* handle) {
  return WithForm(handle, [](FormRecord& form) -> ResultCode {
    if (form.IsReadOnlyGrid()) {
      SetFocus(form.surface);
      return kSuccess;
    }
    _FldS* field = form.current.Get();
    if (!FldIsSelectableB(field) || !IsWindowEnabled(FormGetCurFldWndH(form.handle))) field = FirstStop(form);
    if (field) return MakeCurrent(form, field, 0, kFormSelectAll, 0);
    _CtlInstS* control = FirstControlStop(form);
    return control ? CtlSetFocusToCtlF(control, true, 0) : kNotFound;
  });
}

ResultCode FormCtlGotFocusF(Form* handle, _CtlInstS* control) {
  return WithForm(handle, [&](FormRecord& form) {
    if (form.is_ending) return;
    form.control = control;
    FormClearSelF(handle);
    TakeFocus(form);
  });
}

void FormAppActivateV(Form* handle, bool active) {
  WithForm(handle, [&](FormRecord& form) {
    if (active && OwnMoveFlags(form)) SetFocus(form.surface);  // the surface passes it on to the control
    FormShowCaretF(form.handle, active);
  });
}

// ---- Values and definitions that change

ResultCode FormSetFldValF(Form* handle, _FldS* field, const char16_t* value, bool changed, uint32_t reason,
                          bool raw) {
  const ResultCode result = FldChgValExF(FormScreenH(handle), field, value, changed, reason, raw);
  if (const HeldForm form = Hold(handle)) InvalidateRows(*form);
  return result;
}

ResultCode FormDispFldF(Form* handle, _FldS* field) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (!form.IsList()) return FldDispValF(form.screen, field);
    if (GinstGetCurLineU(form.instance) == form.shown_line) {
      InvalidateRow(form, form.shown_line);
    } else {
      InvalidateRows(form);
    }
    return kSuccess;
  });
}

ResultCode FormRefreshFldF(_FldS* field, FormFieldChange) {
  return Attempt([&] {
    const KeptField kept(field);
    for (const HeldForm& form : AllForms()) {
      if (form->group && !form->is_ending && form->group == FldGetGrpH(kept.Get())) Refresh(*form, field);
    }
    return kSuccess;
  });
}

// ---- Caret and selection

bool FormIsInsertModeB() { return !CurrentForms() || CurrentForms()->inserts; }

void FormSetInsertModeV(bool inserts) {
  if (CurrentForms()) CurrentForms()->inserts = inserts;
}

ResultCode FormGetCaretF(Form* handle, uint32_t* column, uint32_t* line) {
  return WithForm(handle, [&](FormRecord& form) {
    if (column) *column = form.caret.x;
    if (line) *line = form.caret.y;
  });
}

ResultCode FormSetCaretF(Form* handle, uint32_t column, uint32_t line, uint32_t) {
  return WithForm(handle, [&](FormRecord& form) {
    if (column != kFormKeepCoordinate) form.caret.x = Bounded(column);
    if (line != kFormKeepCoordinate && !form.IsList()) form.caret.y = Bounded(line);
    ScrollToShow(form, {form.caret.x, form.caret.y, 1});
    ShowMarks(form);
  });
}

ResultCode FormShowCaretF(Form* handle, bool show) {
  return WithForm(handle, [&](FormRecord& form) {
    form.wants_caret = show;
    ShowMarks(form);
  });
}

ResultCode FormGetSelF(Form* handle, uint32_t* start_column, uint32_t* start_line, uint32_t* end_column,
                       uint32_t* end_line) {
  return WithForm(handle, [&](FormRecord& form) {
    const std::pair<uint32_t*, int32_t> answers[] = {{start_column, form.anchor.x},
                                                     {start_line, form.anchor.y},
                                                     {end_column, form.selection_end.x},
                                                     {end_line, form.selection_end.y}};
    for (const auto& [place, value] : answers) {
      if (place) *place = form.selected.Get() ? value : 0;
    }
  });
}

ResultCode FormSetSelF(Form* handle, _FldS* owner, uint32_t start_column, uint32_t start_line,
                       uint32_t end_column, uint32_t end_line) {
  return WithForm(handle, [&](FormRecord& form) {
    form.selected = owner;
    form.anchor = {Bounded(start_column), Bounded(start_line)};
    form.selection_end = {Bounded(end_column), Bounded(end_line)};
    ShowMarks(form);
  });
}

_FldS* FormGetSelFldH(Form* handle) {
  return Ask(handle, [](const FormRecord& form) { return form.selected.Get(); });
}

ResultCode FormClearSelF(Form* form) { return FormSetSelF(form, nullptr, 0, 0, 0, 0); }
uint32_t FormGetDragU(Form* form) { return Ask(form, &FormRecord::drag); }

void FormSetDragV(Form* handle, uint32_t state) {
  if (const HeldForm form = Hold(handle)) form->drag = state;
}

}  // namespace siblings
