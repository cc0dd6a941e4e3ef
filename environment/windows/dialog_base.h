// What the kernel's modal dialogs have in common: the template of the user's language, the middle of the
// monitor, the default icon, and a message when they cannot be made. Templates: resources/templates.h.
//
//   int64_t SaveProcedure(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
//     Saving* saving = DialogState<Saving>(dialog);
//     ...
//   }
//   int64_t answer = ShowDialog(310, owner, SaveProcedure, &saving);
#pragma once

#include "platform/desktop/desktop.h"
#include "zqkrnl/env.h"

// ShowDialog returns this when the dialog could not be made, which the user has been told, and when it was
// forced to end.
inline constexpr int64_t kDialogNotAnswered = -1;

// Returns the number of a template in a language. An unknown language stands for English.
uint32_t DialogNumber(uint32_t base_number, uint32_t language = EnvGetCurLangU());

// Shows a dialog and returns what its procedure gives to EndDialog. The procedure's first message is
// WM_INITDIALOG, with `state` as lparam.
int64_t ShowDialog(uint32_t base_number, WindowHandle owner, platform::DialogProcedure procedure,
                   void* state = nullptr, uint32_t language = EnvGetCurLangU());

// Returns the `state` that ShowDialog was given for this dialog; null for any other window.
void* StateOfDialog(WindowHandle dialog);
template <class State>
State* DialogState(WindowHandle dialog) {
  return static_cast<State*>(StateOfDialog(dialog));
}
