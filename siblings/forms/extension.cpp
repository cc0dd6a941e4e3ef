// The form extension: the keys of a plain window that shows a virtual screen.
#include "platform/desktop/desktop.h"
#include "siblings/common/module.h"
#include "siblings/forms.h"
#include "siblings/tasks.h"

namespace siblings {
namespace {

using namespace platform;

struct Extension {
  WindowHandle window;
  _VsScrnS* screen;
};
struct Extensions : LiveObjects<Extension, Form*> {
  std::vector<Form*> focused;  // the latest last
};
InstanceBlocks<Extensions> blocks;

constexpr uint32_t kExtensionKind = 6;

const Extension* Find(Form* handle) { return blocks.Current() ? blocks.Current()->Find(handle) : nullptr; }

}  // namespace

ResultCode FormInitTaskF(uint32_t instance) { return blocks.Make(instance); }
void FormCleanUpTaskV(uint32_t) { blocks.Take(); }

ResultCode FormExtAttachF(WindowHandle window, _VsScrnS* screen, bool, _GrpInstS*, Form** extension) {
  if (!extension) return kBadParameter;
  *extension = nullptr;
  Extensions* extensions = blocks.Current();
  if (!extensions || !IsWindow(window)) return kBadParameter;
  return Attempt([&] {
    AskForMemory();
    *extension = extensions->Add(std::make_unique<Extension>(window, screen));
    if (GetFocus() == window) extensions->focused.push_back(*extension);
    return kSuccess;
  });
}

bool FormExtPreTranslateB(Form* handle, uint32_t message, uint64_t wparam, int64_t lparam, int64_t* result) {
  const Extension* extension = Find(handle);
  if (!extension) return false;
  if (message == WM_SETFOCUS) {
    std::erase(blocks.Current()->focused, handle);
    blocks.Current()->focused.push_back(handle);
  }
  const uint32_t code = FormKeyCodeU(message, wparam, lparam, nullptr);
  // With Alt, and F10, the keys belong to the menus and the system.
  if (code == 0 || message == WM_SYSKEYDOWN) return false;
  SendMessageW(extension->window, kFormKeyMessage, code, 0);
  if (result) *result = 0;
  return true;
}

ResultCode FormExtDetachF(Form* handle) {
  if (!handle) return kSuccess;
  if (!Find(handle)) return kBadHandle;
  std::erase(blocks.Current()->focused, handle);
  blocks.Current()->Remove(handle);
  return kSuccess;
}

Form* FormWithFocusH() {
  const Extensions* extensions = blocks.Current();
  return extensions && !extensions->focused.empty() ? extensions->focused.back() : nullptr;
}

uint32_t FormKindU(Form* form) { return Find(form) ? kExtensionKind : 0; }
_VsScrnS* FormScreenH(Form* form, uint32_t) { return Find(form) ? Find(form)->screen : nullptr; }
WindowHandle FormWindowH(Form* form, uint32_t) { return Find(form) ? Find(form)->window : nullptr; }

}  // namespace siblings
