// Whether controls are shown, enabled and read-only, and which of them takes the focus.
#include "siblings/forms.h"
#include "ui/controls/control.h"
#include "zqkrnl/act.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

constexpr uint32_t kNoButton = Place(Module::CTLGRP, 20);

void Show(const _CtlInstS& instance, bool show) {
  if (((WindowStyle(instance.window) & WS_VISIBLE) != 0) != show)
    ShowWindow(instance.window, show ? SW_SHOWNA : SW_HIDE);
}

// Sets or clears one bit of a window's style. Returns whether the style has changed.
bool SwitchStyle(Handle window, uint32_t bit, bool on) {
  const uint32_t style = WindowStyle(window);
  if (Switched(style, bit, on) == style) return false;
  SetWindowLongW(window, GWL_STYLE, static_cast<int32_t>(style ^ bit));
  InvalidateRect(window, nullptr, true);
  return true;
}

// Hides or shows the text as the field wants it, which may lose or get its echo while its windows stand.
void FollowEcho(const _CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  const bool has_no_echo = control.field->Has(kAttrEchoOff);
  const Handle edit = EditOf(instance);
  const bool hides = has_no_echo || (control.Is(kEdit) && control.stored_style & ES_PASSWORD);
  if (edit && SwitchStyle(edit, ES_PASSWORD, hides))
    SendMessageW(edit, EM_SETPASSWORDCHAR, hides ? u'*' : 0, 0);
}

void FollowSelectability(_CtlInstS& instance, bool selectable) {
  _CtlS& control = *instance.control;
  const Handle window = instance.window;
  const bool outlives_its_field = control.style & WS_VISIBLE && !selectable && !FldIsVisibleB(control.field);
  if (control.Is(kEdit)) {  // an edit without input can still be scrolled
    control.style = Switched(control.style, ES_READONLY, !selectable);
    SendMessageW(window, EM_SETREADONLY, !selectable, 0);
  } else if (outlives_its_field) {
    EnableWindow(window, true);
  } else if (control.type == kCtlListBox) {
    SwitchStyle(window, LBS_NOSEL, !selectable);
  } else if (control.type != kCtlLabel) {
    EnableWindow(window, selectable && (!control.action || ActIsEnableB(control.action)));
  }
}

bool IsUsable(const _CtlInstS& instance) {
  return IsWindowEnabled(instance.window) && IsWindowVisible(instance.window);
}

bool IsUsableMember(const _CtlInstS& instance) {
  return IsUsable(instance) && instance.control->id < kCtlHiddenId && !instance.control->Is(kStatic);
}

bool IsButtonOrPicture(const _CtlS& control) {
  return control.type == kCtlButton || control.type == kCtlPicture;
}

_CtlInstS* SelectableFrom(_CtlInstS* instance, _CtlInstS* Links<_CtlInstS>::*direction) {
  for (; instance; instance = instance->in_set.*direction) {
    const _CtlS& control = *instance->control;
    if (IsButtonOrPicture(control) && control.stored_style & WS_TABSTOP && IsUsable(*instance)) break;
  }
  return instance;
}

// Returns the window that gets the focus when the user comes to the control, or null when the focus is among
// the members of its field already, and stays where it is.
Handle FocusTarget(_CtlInstS& instance) {
  if (!instance.control->Is(kChoiceMember)) return instance.window;
  if (_CtlInstS* focused = CtlFindCtlH(GetFocus()); focused && ChainOf(*focused).front().Get() == &instance)
    return nullptr;
  _CtlInstS* target = &instance;
  if (instance.control->type == kCtlRadioButtons) {
    while (target && !target->is_checked) target = NextOfField(*target);
    if (!target) target = &instance;
  }
  return (IsUsableMember(*target) ? *target : UsableNeighbour(*target, 1)).window;
}

constexpr uint32_t kTextEnd = 32767;

void SelectText(Handle edit, uint32_t start, uint32_t end) {
  SendMessageW(edit, EM_SETSEL, start, end);
  SendMessageW(edit, EM_SCROLLCARET, 0, 0);
}

}  // namespace

void controls::SelectForUser(const _CtlInstS& instance) {
  if (instance.control->Is(kEdit | kList))
    SelectText(EditOf(instance), instance.control->IsMultiLine() ? kTextEnd : 0, kTextEnd);
}

// ---- Shown and enabled

void controls::RefreshState(_CtlInstS& instance) {
  const Ref living(&instance);
  const _CtlS& control = *instance.control;
  const bool is_wanted = control.style & WS_VISIBLE && (!control.action || ActIsVisibleB(control.action));
  if (control.action) {
    const uint32_t look = ActIsCheckMarkB(control.action) ? kCtlLookMarked : kCtlLookOfWindow;
    if (look != instance.look) CtlSetOwnerDrawButtonStateF(&instance, look);
  }
  Show(instance, is_wanted || instance.set->mode != kCtlModeRun);
  if (living && control.action) EnableWindow(instance.window, ActIsEnableB(control.action));
  if (living && control.field) FollowEcho(instance);
  if (living && control.field) FollowSelectability(instance, FldIsSelectableB(control.field));
}

void CtlRefreshButtonStateV(_CtlS* button) {
  if (CtlGetCtlTypeE(button) != kCtlButton) return ReportMissing(kNoButton);
  ForEach(InstancesOf(*button), RefreshState);
}

ResultCode CtlSetFldCtlSelStateF(_FldS* field, _CtlS* control, bool selectable) {
  if (!IsField(field) || !CtlValidHndH(control)) return kBadHandle;
  Instances on_all_forms;
  for (_CtlS* member = field->first_control; member; member = member->next_of_field) {
    if (member->Is(kEdit)) member->style = Switched(member->style, ES_READONLY, !selectable);
    std::ranges::copy(InstancesOf(*member), std::back_inserter(on_all_forms));
  }
  return ForEach(on_all_forms, [&](_CtlInstS& instance) { FollowSelectability(instance, selectable); });
}

ResultCode CtlShowCtlF(_CtlS* control, bool show) {
  if (!CtlValidHndH(control)) return kBadHandle;
  if (control->replaces_field) return kBadParameter;
  control->is_hidden = !show;
  control->stored_style = Switched(control->stored_style, WS_VISIBLE, show);
  control->style = Switched(control->style, WS_VISIBLE, show);
  return ForEach(InstancesOf(*control), [&](const _CtlInstS& instance) { Show(instance, show); });
}

ResultCode CtlSetGrpCtlInstModeF(_GCtlInstS* set, uint32_t mode) {
  if (!CtlValidGrpHndH(set)) return kBadHandle;
  set->mode = mode;
  return ForEach(InstancesOf(*set), [&](const _CtlInstS& instance) {
    const _CtlS& control = *instance.control;
    Show(instance, mode != kCtlModeRun ||
                       (control.style & WS_VISIBLE && (!control.action || ActIsVisibleB(control.action))));
  });
}

ResultCode CtlEnableButtonF(void* form, uint32_t action_id, bool enable) {
  const _CtlInstS* button = form ? CtlGetFirstCtlInstH(CtlFindGrpInstH(form)) : nullptr;
  while (button && (button->control->type != kCtlButton || button->control->id != action_id))
    button = button->in_set.next;
  if (!button) return kNotFound;
  const Handle window = button->window;
  if (!enable && GetFocus() == window) FormNextFldF(static_cast<Form*>(form), kFormStepByArrow);
  EnableWindow(window, enable);
  InvalidateRect(window, nullptr, true);
  return kSuccess;
}

bool CtlIsVisibleB(_CtlInstS* instance) {
  return CtlValidInstHndH(instance) && IsWindowVisible(instance->window);
}

bool CtlInvalidateRectB(_CtlInstS* instance, const _RectS* area, bool erase) {
  if (!CtlValidInstHndH(instance)) return false;
  const Rect given = area ? Rect{area->left, area->top, area->right, area->bottom} : Rect();
  return InvalidateRect(instance->window, area ? &given : nullptr, erase);
}

bool CtlUpdateWindowB(_CtlInstS* instance) {
  return CtlValidInstHndH(instance) && UpdateWindow(instance->window);
}

// ---- Focus

_CtlInstS& controls::UsableNeighbour(_CtlInstS& instance, int direction) {
  Instances chain = ChainOf(instance);
  if (direction < 0) std::ranges::reverse(chain);
  std::ranges::rotate(chain, std::ranges::find(chain, &instance, &Ref<_CtlInstS>::Get));
  const auto found = std::find_if(chain.begin() + 1, chain.end(),
                                  [](const Ref<_CtlInstS>& member) { return IsUsableMember(*member.Get()); });
  return found == chain.end() ? instance : *found->Get();
}

ResultCode CtlSetFocusToCtlF(_CtlInstS* instance, bool select_all, uint32_t caret) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  const Ref living(instance);
  if (const Handle target = GetFocus() == instance->window ? nullptr : FocusTarget(*instance))
    SetFocus(target);
  if (living && select_all) SelectForUser(*instance);
  if (living && caret == kCtlCaretAtEnd && instance->control->Is(kEdit))
    SelectText(instance->window, kTextEnd, kTextEnd);
  return kSuccess;
}

ResultCode CtlKillFocusFromCtlF(_CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  return CtlValidInstHndH(instance) ? kSuccess : kBadHandle;
}

bool CtlIsSelectableB(_CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  if (!CtlValidInstHndH(instance) || instance->control->IsHosted()) return false;
  return (instance->control->replaces_field || IsButtonOrPicture(*instance->control)) &&
         IsWindowEnabled(instance->window);
}

bool CtlIsSelectableByTabB(_CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  return CtlIsSelectableB(instance) && instance->control->stored_style & WS_TABSTOP;
}

_CtlInstS* CtlGetFirstSelectableCtlH(void* form) {
  return SelectableFrom(CtlGetFirstCtlInstH(CtlFindGrpInstH(form)), &Links<_CtlInstS>::next);
}

_CtlInstS* CtlGetLastSelectableCtlH(void* form) {
  const _GCtlInstS* set = CtlFindGrpInstH(form);
  return set ? SelectableFrom(static_cast<_CtlInstS*>(set->instances.tail), &Links<_CtlInstS>::previous)
             : nullptr;
}

_CtlInstS* CtlGetNextSelectableCtlH(_CtlInstS* instance) {
  return SelectableFrom(CtlGetNextCtlInstH(instance), &Links<_CtlInstS>::next);
}

_CtlInstS* CtlGetPrevSelectableCtlH(_CtlInstS* instance) {
  if (!CtlValidInstHndH(instance)) return nullptr;
  return SelectableFrom(instance->in_set.previous, &Links<_CtlInstS>::previous);
}
