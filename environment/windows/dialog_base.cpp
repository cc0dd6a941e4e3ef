#include "environment/windows/dialog_base.h"

#include "zqkrnl/err.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kNumbersOfALanguage = 64, kLanguages = 5, kEnglish = 2;
constexpr char16_t kCallProperty[] = u"KernelDialog";

// What a dialog was opened with. It lives on the stack of ShowDialog, and so longer than its window.
struct Call {
  DialogProcedure procedure;
  void* state;
  bool has_opened = false;
};

Call* CallOf(Handle dialog) { return static_cast<Call*>(GetPropW(dialog, kCallProperty)); }

int64_t Open(Handle dialog, Call& call, uint64_t first_control) {
  call.has_opened = true;
  SetPropW(dialog, kCallProperty, &call);
  if (Handle icon = WutGetDefIconH())
    SendMessageW(dialog, WM_SETICON, ICON_BIG, static_cast<int64_t>(AsNumber(icon)));
  WutCenterWndV(nullptr, dialog);
  return call.procedure(dialog, WM_INITDIALOG, first_control, reinterpret_cast<int64_t>(call.state));
}

int64_t Forward(Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (Call* call = CallOf(dialog)) return call->procedure(dialog, message, wparam, lparam);
  return message == WM_INITDIALOG ? Open(dialog, *reinterpret_cast<Call*>(lparam), wparam) : 0;
}

}  // namespace

uint32_t DialogNumber(uint32_t base_number, uint32_t language) {
  if (language < 1 || language > kLanguages) language = kEnglish;
  return base_number + (language - 1) * kNumbersOfALanguage;
}

int64_t ShowDialog(uint32_t base_number, WindowHandle owner, DialogProcedure procedure, void* state,
                   uint32_t language) {
  Call call{procedure, state};
  int64_t answer = DialogBoxParamW(nullptr, DialogNumber(base_number, language), owner, Forward,
                                   reinterpret_cast<int64_t>(&call));
  if (!call.has_opened) ErrDispOOMV();
  WutResetCurCursV();
  return answer;
}

void* StateOfDialog(WindowHandle dialog) {
  Call* call = CallOf(dialog);
  return call ? call->state : nullptr;
}
