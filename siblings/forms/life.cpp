// The table of forms, their beginning and end, their tie to a group instance, and the plain queries.
#include "siblings/forms/form.h"
#include "siblings/tasks.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/vs.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

InstanceBlocks<Forms> blocks;

uint32_t OnNotice(uint64_t key, _GrpInstS*, uint32_t notice, int64_t, int64_t) {
  const HeldForm form = Hold(reinterpret_cast<Form*>(key));
  if (!form) return 0;
  if (notice == kViewReleased) FormAttachGInstF(form->handle, nullptr, kAttachByKernel);
  // These notices concern the row of the current line only. When another line is selected, FollowRows draws
  // the rows of both.
  const bool is_of_one_row = notice >= kViewAnswerValidated && notice <= kViewBeforeSelect;
  if (is_of_one_row) {
    InvalidateRow(*form, form->shown_line);
  } else {
    InvalidateRows(*form);
  }
  return 0;
}

void Detach(Forms& forms, FormRecord& form) {
  _GrpInstS* instance = std::exchange(form.instance, nullptr);
  if (!instance) return;
  GinstUnregisterViewSinkF(instance, AsNumber(form.handle));
  std::erase(forms.by_instance[instance], form.handle);
  if (forms.by_instance[instance].empty()) forms.by_instance.erase(instance);
}

ResultCode Attach(Forms& forms, FormRecord& form, _GrpInstS* instance) {
  if (instance == form.instance) return kSuccess;
  Detach(forms, form);
  if (!instance) return kSuccess;
  if (const ResultCode result = GinstRegisterViewSinkF(instance, AsNumber(form.handle), OnNotice))
    return result;
  form.instance = instance;
  form.group = GinstGetGrpH(instance);
  form.group_name = form.group->GetNamePsz();
  forms.by_instance[instance].push_back(form.handle);
  return kSuccess;
}

void DeleteScreens(FormRecord& form) {
  if (form.IsExtension()) return;
  for (_VsScrnS** screen : {&form.screen, &form.heading}) {
    if (*screen) VsDelScrnF(std::exchange(*screen, nullptr));
  }
}

void Empty(FormRecord& form) {
  form = FormRecord();
  form.is_ending = true;
}

bool IsGoodCreation(const FormCreation& creation) {
  const bool is_list = creation.kind == kListGrid || creation.kind == kStandardListForm;
  if (!is_list && creation.kind != kRecordForm && creation.kind != kStandardRecordForm) return false;
  return CurrentForms() && IsWindow(creation.parent) && GinstValidHndH(creation.instance);
}

// Shows the values on a record form, in its controls as well, and raises the events of that.
void DisplayValues(FormRecord& form) {
  if (!form.IsList() && GinstIsCurrentB(form.instance))
    FldGrpDispAllValF(form.group_name.c_str(), form.screen);
}

bool Build(FormRecord& form, const FormCreation& creation) {
  form.style = creation.style;
  form.parent = creation.parent;
  form.docked_height = creation.height;
  if (creation.docking != kFormFree && form.IsList()) form.host = FormOfWndH(creation.parent);
  if (!CreateWindows(form, creation) || !Arrange(form)) return false;
  if (!form.IsList() && CtlCreateGrpCtlInstF(form.handle, &form.controls) != kSuccess)
    form.controls = nullptr;
  form.callback = creation.callback;
  DisplayValues(form);
  LayOut(form);
  if (form.kind != kListGrid) FormShowF(form.handle, true);
  return form.handle;
}

}  // namespace

// ---- The table

KXGrp* FormRecord::Group() const { return KXGrp::IsGrpValidB(group) ? group : nullptr; }
_CtlInstS* FormRecord::Control() const { return control && CtlValidInstHndH(control) ? control : nullptr; }
bool FormRecord::IsOutsideFields() const { return Control() && !CtlGetCtlFieldH(control); }

Forms* forms::CurrentForms() { return blocks.Current(); }

HeldForm forms::Hold(Form* handle) {
  const Forms* forms = handle ? CurrentForms() : nullptr;
  const HeldForm* found = forms ? forms->all.Find(handle) : nullptr;
  return found ? *found : nullptr;
}

std::vector<HeldForm> forms::AllForms() {
  std::vector<HeldForm> all;
  if (const Forms* forms = CurrentForms()) {
    for (Form* handle : forms->all.Handles()) all.push_back(Hold(handle));
  }
  return all;
}

HeldForm forms::AddForm(uint32_t kind, _GrpInstS* instance) {
  AskForMemory();
  const HeldForm form = std::make_shared<FormRecord>();
  form->kind = kind;
  form->handle = CurrentForms()->all.Add(std::make_unique<HeldForm>(form));
  if (Attach(*CurrentForms(), *form, instance) == kSuccess) return form;
  End(*form);
  throw std::bad_alloc();
}

void forms::End(FormRecord& form) {
  if (std::exchange(form.is_ending, true)) return;
  EndDrag(form);
  if (form.owns_caret) DestroyCaret();
  if (form.IsExtension() && form.selected.Get()) VsResetSelectAreaF(form.screen);
  if (form.controls) CtlDelGrpCtlInstF(form.controls);
  form.controls = nullptr;
  if (CurrentForms()) Detach(*CurrentForms(), form);
  DeleteScreens(form);
  uint32_t answer = 0;
  if (form.callback) form.callback(kFormDestroyed, AsNumber(form.handle), 0, &answer);
  if (Forms* forms = CurrentForms()) {
    forms->by_frame.erase(form.frame);
    std::erase(forms->focused, form.handle);
    forms->all.Remove(form.handle);
  }
  const HeldForm host = Hold(form.host);
  Empty(form);
  if (host) LayOut(*host);
}

ResultCode forms::Activate(FormRecord& form) {
  if (form.instance && !GinstIsCurrentB(form.instance)) {
    if (const ResultCode result = GinstExSelGInstF(form.instance, true, false)) return result;
    if (form.IsList()) Follow(form);  // the fields' positions may be those of another list
  }
  if (form.controls) CtlSelGrpCtlInstF(form.controls);
  return form.handle ? kSuccess : kBadHandle;
}

ResultCode FormInitTaskF(uint32_t instance) { return blocks.Make(instance); }

void FormCleanUpTaskV(uint32_t flag) {
  std::unique_ptr<Forms> forms = blocks.Take();
  if (!forms) return;
  if (flag != 0) return Abandon(std::move(forms));
  for (Form* handle : forms->all.Handles()) {
    FormRecord& form = **forms->all.Find(handle);
    Detach(*forms, form);
    DeleteScreens(form);
    if (!form.IsExtension()) DestroyWindow(form.frame);
    Empty(form);
  }
}

// ---- Life

ResultCode FormCreateF(const FormCreation& creation, Form** created) {
  if (created) *created = nullptr;
  if (!created || !IsGoodCreation(creation)) return kBadParameter;
  HeldForm form;
  const ResultCode result = Attempt([&] {
    form = AddForm(creation.kind, creation.instance);
    return Build(*form, creation) ? kSuccess : kOutOfMemory;
  });
  if (result == kSuccess) *created = form->handle;
  if (result != kSuccess && form) FormFreeF(form->handle);
  return result;
}

ResultCode FormFreeF(Form* handle) {
  return WithForm(handle, [](FormRecord& form) {
    Detach(*CurrentForms(), form);
    if (!form.IsExtension() && !form.is_ending) DestroyWindow(form.frame);
    End(form);
  });
}

ResultCode FormAttachGInstF(Form* handle, _GrpInstS* instance, uint32_t flags) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (instance && !GinstValidHndH(instance)) return kBadParameter;
    if (const ResultCode result = Attach(*CurrentForms(), form, instance)) return result;
    InvalidateRows(form);
    if (flags & kAttachByKernel || form.IsExtension()) return kSuccess;
    if (!Arrange(form)) return kOutOfMemory;
    LayOut(form);
    return kSuccess;
  });
}

ResultCode FormFirstDisplayF(Form* handle) {
  if (!handle) return kNotFound;
  return WithForm(handle, [](FormRecord& form) -> ResultCode {
    if (const ResultCode result = Activate(form)) return result;
    if (!Arrange(form)) return kOutOfMemory;
    DisplayValues(form);
    LayOut(form);
    if (_FldS* first = FirstStop(form)) return MakeCurrent(form, first, 0, kFormSelectAll, 0);
    return FormRecoverFocusF(form.handle);
  });
}

ResultCode FormMoveF(Form* handle, int32_t x, int32_t y, int32_t width, int32_t height) {
  return WithForm(handle, [&](FormRecord& form) {
    if (form.host || form.IsExtension()) return;
    MoveWindow(form.frame, x, y, width, height, true);
    KeepGridsInFront();
  });
}

ResultCode FormShowF(Form* handle, bool show) {
  return WithForm(handle, [&](FormRecord& form) {
    if (show == FormIsShownB(handle)) return;
    const bool had_focus = FormOfWndH(GetFocus()) == handle;
    ShowWindow(form.frame, show ? SW_SHOWNA : SW_HIDE);
    if (const HeldForm host = Hold(form.host)) LayOut(*host);
    KeepGridsInFront();
    if (!show && had_focus) FormRecoverFocusF(FormWithFocusH());
  });
}

bool FormIsShownB(Form* handle) {
  return GetWindowLongW(Ask(handle, &FormRecord::frame), GWL_STYLE) & WS_VISIBLE;
}

// ---- Queries

Form* FormOfGInstH(_GrpInstS* instance) {
  const Forms* forms = CurrentForms();
  if (!forms || forms->by_instance.empty()) return nullptr;
  const auto found = forms->by_instance.find(instance);
  return found == forms->by_instance.end() ? nullptr : found->second.front();
}

Form* FormOfWndH(WindowHandle window) {
  const Forms* forms = CurrentForms();
  for (; forms && window; window = GetParent(window)) {
    if (const auto found = forms->by_frame.find(window); found != forms->by_frame.end()) return found->second;
    if (!(GetWindowLongW(window, GWL_STYLE) & WS_CHILD)) break;
  }
  return nullptr;
}

Form* FormWithFocusH() {
  const Forms* forms = CurrentForms();
  if (!forms) return nullptr;
  const auto found = std::find_if(forms->focused.rbegin(), forms->focused.rend(), FormIsShownB);
  return found == forms->focused.rend() ? nullptr : *found;
}

// Returns the form that got the last message of the mouse. A form in which a selection is dragged has
// captured the mouse, so it is that one.
Form* FormUnderMouseH() {
  return CurrentForms() ? Ask(CurrentForms()->under_mouse, &FormRecord::handle) : nullptr;
}

uint32_t FormKindU(Form* form) { return Ask(form, &FormRecord::kind); }
uint32_t FormGetStyleU(Form* form) { return Ask(form, &FormRecord::style); }
_GrpInstS* FormGetGInstH(Form* form) { return Ask(form, &FormRecord::instance); }
KXGrp* FormGetGrpPo(Form* form) { return Ask(form, &FormRecord::Group); }
_GCtlInstS* FormGetCtlSetH(Form* form) { return Ask(form, &FormRecord::controls); }

const char16_t* FormGetGrpNamePsz(Form* handle) {
  return Ask(handle, [](const FormRecord& form) { return form.group ? form.group_name.c_str() : nullptr; });
}

WindowHandle FormWindowH(Form* handle, uint32_t selector) {
  return Ask(handle, [&](const FormRecord& form) -> WindowHandle {
    if (selector == kFormGridWindow) return form.IsList() || form.IsExtension() ? form.surface : form.parent;
    if (selector == kFormInnerWindow) return form.inner;
    return selector == kFormFrameWindow || form.IsExtension() ? form.frame : nullptr;
  });
}

_VsScrnS* FormScreenH(Form* handle, uint32_t selector) {
  return Ask(handle, [&](const FormRecord& form) -> _VsScrnS* {
    if (selector == kFormPromptScreen && form.IsList()) return form.heading;
    return selector <= kFormValueScreen || form.IsExtension() ? form.screen : nullptr;
  });
}

uint32_t FormGetFldWidthU(Form* handle, _FldS* field, uint32_t part) {
  return Ask(handle, [&](const FormRecord& form) -> uint32_t {
    if (form.IsList()) return ValueSpanOf(form, field).width;
    if (part == kFormValue) return FldGetValDispSizeU(field);
    const char16_t* prompt = nullptr;
    FldGetPromptTxtF(field, &prompt);
    return prompt ? static_cast<uint32_t>(std::u16string_view(prompt).size()) : 0;
  });
}

bool FormAcceptsMouseB(Form* handle) {
  return Ask(handle, [](const FormRecord& form) { return IsWindowEnabled(form.frame) && !form.is_checking; });
}

bool FormDesignHookB(const Message&) { return false; }

}  // namespace siblings
