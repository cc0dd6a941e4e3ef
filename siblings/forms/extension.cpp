// The form extension: the keys of a plain window that shows a virtual screen, and its classic fields.
#include "siblings/forms/form.h"
#include "zqkrnl/ginst.h"

namespace siblings {

using namespace forms;
using namespace platform;

ResultCode FormExtAttachF(WindowHandle window, _VsScrnS* screen, bool, _GrpInstS* instance,
                          Form** extension) {
  if (!extension) return kBadParameter;
  *extension = nullptr;
  if (!CurrentForms() || !IsWindow(window) || (instance && !GinstValidHndH(instance))) return kBadParameter;
  return Attempt([&] {
    const HeldForm form = AddForm(kFormExtension, instance);
    form->frame = form->inner = form->surface = window;
    form->screen = screen;
    form->has_focus = GetFocus() == window;
    CurrentForms()->by_frame[window] = form->handle;
    if (form->has_focus) NoteFocus(*form);
    *extension = form->handle;
    return kSuccess;
  });
}

ResultCode FormExtActivateF(Form* extension) {
  return WithForm(extension, [](FormRecord& form) -> ResultCode {
    _FldS* first = FirstStop(form);
    return first ? MakeCurrent(form, first, 0, kFormSelectAll, 0) : kNotFound;
  });
}

bool FormExtPreTranslateB(Form* extension, uint32_t message, uint64_t wparam, int64_t lparam,
                          int64_t* result) {
  const HeldForm form = Hold(extension);
  if (!form) return false;
  if (message == WM_SETFOCUS) NoteFocus(*form);
  if (message == WM_SETFOCUS || message == WM_KILLFOCUS) form->has_focus = message == WM_SETFOCUS;
  if (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST) CurrentForms()->under_mouse = extension;
  if (message == WM_PAINT && form->instance) Follow(*form);  // its owner may have scrolled
  const uint32_t code = FormKeyCodeU(message, wparam, lparam, nullptr);
  // With Alt, and F10, the keys belong to the menus and the system.
  if (code == 0 || message == WM_SYSKEYDOWN) return false;
  SendMessageW(form->surface, kFormKeyMessage, code, 0);
  if (result) *result = 0;
  return true;
}

ResultCode FormExtDetachF(Form* extension) { return WithForm(extension, End); }

}  // namespace siblings
