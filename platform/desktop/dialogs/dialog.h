// Dialogs for those who bring their own template: message boxes, printer properties, the login.
#pragma once

#include <functional>

#include "platform/desktop/graphics.h"
#include "platform/desktop/resource.h"
#include "platform/desktop/witness.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct DialogRecipe {
  const DialogTemplate& layout;
  Language language = Language::kEnglish;
  Handle owner = nullptr;
  std::function<int64_t(Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam)> procedure = {};
  int64_t argument = 0;
  Handle module = nullptr;
  // What a test's script is told about the dialog.
  driver::ModalKind kind = driver::ModalKind::kDialog;
  uint32_t number = 0;
  std::u16string_view text = {};
};
int64_t RunDialog(const DialogRecipe& recipe);  // works like DialogBoxParamW

Handle CreateDialogFont();                                        // for the caller to delete
std::u16string ButtonCaption(Language language, int32_t answer);  // IDOK to IDNO
bool IsDialog(Handle window);
std::u16string WindowText(Handle window);

// ---- The keyboard among controls (dialog_keys.cpp)

// Returns the group of a control: the sibling windows from the nearest with WS_GROUP up to the next one.
std::vector<Handle> GroupOf(Handle control);
// Returns the control to which Tab leads from another one (null: from outside), or `from` when nothing else
// can take the focus.
Handle NextTabStop(Handle parent, Handle from, bool backwards = false);
void FocusControl(Handle control);  // and selects the text of an edit
// Returns the child that WM_GETDLGCODE tells to be a default button, else null.
Handle FindDefaultButton(Handle parent);
// Sends WM_COMMAND as the button with this id would, even when there is none. A disabled one only beeps.
void SendCommand(Handle parent, int32_t id);

#pragma GCC visibility pop

}  // namespace platform
