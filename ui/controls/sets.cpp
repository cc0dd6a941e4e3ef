// The set of controls on a form, and finding sets and instances.
#include "siblings/forms.h"
#include "ui/controls/control.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prtdraw.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

// Keeps, for each form, a set holding the instances of its group's controls, and finds sets and
// instances by form, definition, field, name or position. The sets of a task form a linked list,
// and a group has at most one active set, the one whose instances its fields point at. Creating a
// set links it in, makes the instances and then selects it; selecting another set first releases
// the fields of the old one. Making and destroying windows can lead back into this code and even
// remove the set, so the longer operations hold a Ref and test it after such steps.
constexpr uint32_t kFormWithoutGroup = Place(Module::CTLGRP, 0);
constexpr uint32_t kTextNotCreated = 2169;

// Shared by all sets: it holds what is registered for each kind, while the objects made from it
// hang on the set's own wrappers.
_WrpClassS wrapper_class;

// Puts static controls below all others, then sorts by rising order key: an edit field with key 9
// ranks (false, 9) and comes before a static with key 1, (true, 1). Searches from the front of the
// list thus meet the upper control first.
bool LiesAbove(const void* first, const void* second) {
  const auto rank = [](const void* item) {
    const auto& instance = *static_cast<const _CtlInstS*>(item);
    return std::pair(instance.control->Is(kStatic), instance.order_key);
  };
  return rank(first) < rank(second);
}

// Takes the old set from the group, so it must run before another set is made the active one.
// Without it, fields would go on pointing at instances of a set that is no longer active.
void Deactivate(KXGrp& group) {
  const _GCtlInstS* active = CtlValidGrpHndH(group.GetActiveGrpCtlH());
  for (_CtlInstS* instance = active ? active->First() : nullptr; instance; instance = instance->in_set.next) {
    if (_FldS* field = instance->control->field) field->first_control_instance = nullptr;
  }
  group.SetActiveGrpCtlV(nullptr);
}

// Makes the controls of a form. One whose window cannot be made, for instance because its class is missing,
// is left out, and the user is told which. Returns false when the set is gone.
bool MakeInstances(_GCtlInstS& set) {
  // The definitions are copied out first, because making a window can change the task's collection
  // while it is being walked.
  std::vector<Ref<_CtlS>> definitions;
  const auto [first, end] = CurrentTask()->definitions.equal_range(set.group);
  for (auto definition = first; definition != end; ++definition) definitions.emplace_back(*definition);
  const Ref living(&set);
  ForEach(definitions, [&](_CtlS& control) {
    const Ref living_control(&control);
    if (!living || CtlCreateCtlInstH(&set, living_control.Get(), false)) return;
    // The failed attempt may itself have removed the set or the definition, and the message below
    // reads the definition's name.
    if (!living || !living_control) return;
    MboxDispVATxtWithInstResF(nullptr, kTextNotCreated, control.name[0] ? control.name : control.class_name);
  });
  return static_cast<bool>(living);
}

// The chain runs through the definitions of a field, which all sets share, so those without an
// instance in this set are skipped, as are hosted controls.
_CtlInstS* FirstFrom(const _GCtlInstS& set, const _CtlS* control) {
  for (; control; control = control->next_of_field) {
    _CtlInstS* instance = InstanceIn(set, *control);
    if (instance && !control->IsHosted()) return instance;
  }
  return nullptr;
}

template <class Fits>
_CtlInstS* FindOnForm(void* form, Fits fits) {
  _CtlInstS* instance = CtlGetFirstCtlInstH(CtlFindGrpInstH(form));
  while (instance && !fits(*instance)) instance = instance->in_set.next;
  return instance;
}

}  // namespace

// ---- Shared with the other sources

bool controls::ShowsControls(const _GCtlInstS& set) {
  const uint32_t kind = FormKindU(set.form);
  return kind == kRecordForm || kind == kStandardRecordForm;
}

// Returns a snapshot of references, so that the caller can go on through it while instances come
// and go.
Instances controls::InstancesOf(const _CtlS& control) {
  Instances all;
  for (_CtlInstS* one = control.first_instance; one; one = one->next_of_control) all.emplace_back(one);
  return all;
}

Instances controls::InstancesOf(const _GCtlInstS& set) {
  Instances all;
  all.reserve(set.instances.count);
  for (_CtlInstS* one = set.First(); one; one = one->in_set.next) all.emplace_back(one);
  return all;
}

_CtlInstS* controls::InstanceIn(const _GCtlInstS& set, const _CtlS& control) {
  _CtlInstS* instance = control.first_instance;
  while (instance && instance->set != &set) instance = instance->next_of_control;
  return instance;
}

_CtlInstS* controls::FirstOfField(const _GCtlInstS& set, const _FldS* field) {
  return field ? FirstFrom(set, field->first_control) : nullptr;
}

_CtlInstS* controls::NextOfField(const _CtlInstS& instance) {
  return FirstFrom(*instance.set, instance.control->next_of_field);
}

// Returns the whole chain from the field's first instance, not from the one given. A hosted
// control, or one without a field, forms a chain of its own.
Instances controls::ChainOf(_CtlInstS& instance) {
  _CtlInstS* first =
      instance.control->IsHosted() ? nullptr : FirstOfField(*instance.set, instance.control->field);
  if (!first) return {Ref(&instance)};
  Instances chain;
  for (_CtlInstS* member = first; member; member = NextOfField(*member)) chain.emplace_back(member);
  return chain;
}

void controls::PointFieldAt(const _GCtlInstS& set, _FldS* field) {
  // Fields belong to the group and not to the set, so an inactive set must leave the pointer
  // alone. It becomes null when the set has no instance left for the field.
  if (field && set.IsActive()) field->first_control_instance = FirstOfField(set, field);
}

// ---- Life

ResultCode CtlCreateGrpCtlInstF(void* handle, _GCtlInstS** made) {
  if (!made) return kBadParameter;
  *made = nullptr;
  Form* form = static_cast<Form*>(handle);
  KXGrp* group = FormGetGrpPo(form);
  Task* task = CurrentTask();
  if (!task || !KXGrp::IsGrpValidB(group)) return ReportMissing(kFormWithoutGroup, kUnknownError);
  _GCtlInstS* set = NewRecord<_GCtlInstS>();
  if (!set) return kOutOfMemory;
  set->form = form;
  set->form_window = FormWindowH(form);
  set->screen = FormScreenH(form);
  set->group = group;
  // Linked in before any instance is made, so that CtlFindGrpInstH can find the set while windows
  // are being created.
  set->next = std::exchange(task->first_set, set);
  // The offsets tell the list where its links lie within an instance. This has to be done before
  // the first instance is inserted.
  ListInitHeaderV(&set->instances, offsetof(_CtlInstS, in_set.next), offsetof(_CtlInstS, in_set.previous),
                  LiesAbove);
  Deactivate(*group);

  const Ref living(set);
  // A form of another kind gets an empty set, which is selected all the same.
  if (ShowsControls(*set) && !MakeInstances(*set)) {
    CtlDelGrpCtlInstF(living.Get());
    return kUnknownError;
  }
  *made = set;
  return CtlSelGrpCtlInstF(set);
}

ResultCode CtlSelGrpCtlInstF(_GCtlInstS* set) {
  if (!CtlValidGrpHndH(set)) return kBadHandle;
  if (!set->group || set->IsActive()) return kSuccess;
  // The order matters: Deactivate needs the old set still registered with the group, and
  // PointFieldAt does nothing until the new one is active.
  Deactivate(*set->group);
  set->group->SetActiveGrpCtlV(set);
  for (_CtlInstS* instance = set->First(); instance; instance = instance->in_set.next)
    PointFieldAt(*set, instance->control->field);
  return kSuccess;
}

ResultCode CtlDelGrpCtlInstF(_GCtlInstS* set) {
  if (!CtlValidGrpHndH(set) || !CurrentTask()) return kBadHandle;
  if (set->IsActive()) Deactivate(*set->group);
  // First is read anew in each round of the loop below, and the reference tested, because
  // destroying an instance can remove others or the set itself.
  const Ref living(set);
  while (living && set->First()) DestroyInstance(*set->First());
  if (living) WrpDetachFromWrapperV(&wrapper_class, set->wrappers);
  // The set was removed in the course of one of the calls above, so there is nothing left to
  // unlink or free.
  if (!living) return kSuccess;

  if (set->IsActive()) set->group->SetActiveGrpCtlV(nullptr);  // a focus that moved has selected it again
  // Walks the links rather than the sets, so that the first set of the task needs no case of its
  // own.
  _GCtlInstS** link = &CurrentTask()->first_set;
  while (*link && *link != set) link = &(*link)->next;
  if (*link) *link = set->next;
  FreeRecord(*set);
  return kSuccess;
}

ResultCode CtlDrawGrpCtlF(_GCtlInstS* set, void* context, int32_t x_offset, int32_t y_offset) {
  if (!CtlValidGrpHndH(set)) return kBadHandle;
  Instances from_bottom = InstancesOf(*set);
  // The list starts with the uppermost control; drawing it in reverse lets upper controls cover
  // lower ones.
  std::ranges::reverse(from_bottom);
  return ForEach(from_bottom, [&](_CtlInstS& instance) {
    PrtDrawAllGrpCtlV(set->form_window, instance.control, instance.window, context, x_offset, y_offset,
                      false);
  });
}

// ---- Finding sets

_GCtlInstS* CtlValidGrpHndH(void* set) { return LiveOrNull<_GCtlInstS>(set); }

// Prefers the set the form itself remembers and searches the task's list only without one. If that
// search is made with a null form, it yields the set created last, since new ones go in at the
// front.
_GCtlInstS* CtlFindGrpInstH(void* form) {
  const Task* task = CurrentTask();
  if (!task) return nullptr;
  if (_GCtlInstS* kept = CtlValidGrpHndH(FormGetCtlSetH(static_cast<Form*>(form)))) return kept;
  _GCtlInstS* set = task->first_set;
  while (set && form && set->form != form) set = set->next;
  return set;
}

_GCtlInstS* CtlFindActiveGrpCtlUsingCtlDefH(_CtlS* control) {
  return CtlValidHndH(control) ? control->group->GetActiveGrpCtlH() : nullptr;
}

void* CtlGetGrpCtlFormH(_GCtlInstS* set) { return CtlValidGrpHndH(set) ? set->form : nullptr; }
uint32_t CtlGetGrpCtlInstModeU(_GCtlInstS* set) { return CtlValidGrpHndH(set) ? set->mode : 0; }

void* CtlFindFormUsingCtlDefH(_CtlS* control) {
  // The outer call checks the handle it gets, so a definition without an active set ends in null.
  return CtlGetGrpCtlFormH(CtlFindActiveGrpCtlUsingCtlDefH(control));
}

void CtlGrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                            WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* CtlGrpGetWrapperObjP(_GCtlInstS* set, uint32_t kind) {
  return CtlValidGrpHndH(set) ? WrpGetWrapperObjP(set, &wrapper_class, kind, set->wrappers) : nullptr;
}

// ---- Finding instances

_CtlInstS* CtlValidInstHndH(void* instance) { return LiveOrNull<_CtlInstS>(instance); }

_CtlInstS* CtlGetFirstCtlInstH(_GCtlInstS* set) { return CtlValidGrpHndH(set) ? set->First() : nullptr; }
uint32_t CtlGetCtlInstCountU(_GCtlInstS* set) { return CtlValidGrpHndH(set) ? set->instances.count : 0; }

_CtlInstS* CtlGetNextCtlInstH(_CtlInstS* instance) {
  return CtlValidInstHndH(instance) ? instance->in_set.next : nullptr;
}

// Counts from 0: n = 2 gives the third instance, and an n past the end gives null.
_CtlInstS* CtlGetNCtlInstH(_GCtlInstS* set, uint32_t n) {
  _CtlInstS* instance = CtlGetFirstCtlInstH(set);
  for (; instance && n > 0; --n) instance = instance->in_set.next;
  return instance;
}

_CtlInstS* CtlGetCtlInstH(_GCtlInstS* set, _CtlS* control) {
  return CtlValidGrpHndH(set) && CtlValidHndH(control) ? InstanceIn(*set, *control) : nullptr;
}

// The name is looked up among the group's definitions, so a control that exists there but has no
// instance in this set gives null.
_CtlInstS* CtlFindCtlInstUsingNameH(_GCtlInstS* set, const char16_t* name) {
  return CtlValidGrpHndH(set) ? CtlGetCtlInstH(set, CtlFindCtlDefUsingNameH(set->group, name)) : nullptr;
}

_CtlInstS* CtlFindActiveCtlInstH(_CtlS* control) {
  return CtlGetCtlInstH(CtlFindActiveGrpCtlUsingCtlDefH(control), control);
}

uint32_t CtlIsCtlWndAChildOfThisFormF(void* form, WindowHandle window) {
  // The test of form is needed because a window that is no control yields a null form, which would
  // equal a null argument. A match is returned as all bits set, not as 1.
  return form && CtlGetFormH(CtlFindCtlH(window)) == form ? ~0u : 0;
}

uint32_t CtlGetWndModeU(WindowHandle window) {
  const _CtlInstS* instance = CtlFindCtlH(window);
  return instance ? instance->set->mode : 0;
}

_CtlS* CtlFindPosCtlByNameH(void* form, const char16_t* text) {
  return CtlGetCtlDefH(FindOnForm(form, [&](const _CtlInstS& instance) {
    // Compares the text of a position mark, not its name, and a null text matches none.
    return instance.control->type == kCtlPositionMark && text && EqualNoCase(instance.control->text, text);
  }));
}

uint32_t CtlFindButtonByAccKeyU(void* form, uint32_t key) {
  // Without this, key 0 would match the first usable control that has no accelerator. A result of
  // 0 also stands for nothing found.
  if (key == 0) return 0;
  const _CtlInstS* found = FindOnForm(form, [&](const _CtlInstS& instance) {
    return instance.control->accelerator == key && IsWindowEnabled(instance.window) &&
           IsWindowVisible(instance.window);
  });
  return found ? found->control->id : 0;
}

WindowHandle CtlGetPictCtlWndH(void* form, uint32_t id) {
  const _CtlInstS* found = FindOnForm(form, [&](const _CtlInstS& instance) {
    return instance.control->type == kCtlPicture && instance.control->id == id;
  });
  return found ? found->window : nullptr;
}

_CtlInstS* CtlFindOCXCtlInstFromPointH(void* form, _CtlPointS point) {
  return FindOnForm(form, [&](const _CtlInstS& instance) {
    Rect place;
    // GetWindowRect gives screen coordinates, which are mapped into the parent's client area, so
    // the point must be given in those.
    return instance.control->IsHosted() && GetWindowRect(instance.window, place) &&
           MapWindowPoints(nullptr, GetParent(instance.window), place) && place.Contains({point.x, point.y});
  });
}

// ---- What an instance belongs to

WindowHandle CtlGetCtlWndH(_CtlInstS* handle, uint32_t n) {
  const _CtlInstS* instance = CtlValidInstHndH(handle);
  // Counts from 1 along the controls of the same field: 0 and 1 both give the instance itself, and
  // 3 goes two steps on. A hosted control has no followers.
  for (; instance && n > 1; --n) instance = instance->control->IsHosted() ? nullptr : NextOfField(*instance);
  return instance ? instance->window : nullptr;
}

_CtlS* CtlGetCtlDefH(_CtlInstS* instance) { return CtlValidInstHndH(instance) ? instance->control : nullptr; }
_FldS* CtlGetCtlFieldH(_CtlInstS* instance) { return CtlGetFldH(CtlGetCtlDefH(instance)); }
uint32_t CtlGetCtlTypeInternalE(_CtlInstS* instance) { return CtlGetCtlTypeE(CtlGetCtlDefH(instance)); }
void* CtlGetFormH(_CtlInstS* instance) { return CtlValidInstHndH(instance) ? instance->set->form : nullptr; }
