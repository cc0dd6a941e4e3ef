// The record of an editor window, and what its files share. The position in the text, its number of lines and
// whether the source has more are the screen's business: the editor keeps no copy.
#pragma once

#include "siblings/forms.h"
#include "ui/screens/screen.h"
#include "zqkrnl/vsw.h"

struct _VsEdtS {
  WindowHandle window = nullptr;
  screens::HeldScreen screen;
  siblings::Form* extension = nullptr;
  VswCloseQueryFunc close_query = nullptr;
  VswDestroyFunc destroy = nullptr;  // set while there is something to release

  bool is_editable = false, is_changed = false, inserts = true, is_closing = false;
  uint32_t last_origin = 1;  // the highest column at which the viewport may begin

  screens::TextPlace anchor;       // the fixed end of a selection
  bool is_dragging = false;        // the mouse moves the other end
  bool selection_follows = false;  // the cursor takes it along when the scroll that a key has posted is done
  char16_t first_half = 0;         // of a typed character that takes two units
};

namespace editors {

// An editor's record stays while it is held: callbacks and accelerators may close its window. HoldEditor
// returns null for a bad handle.
using HeldEditor = std::shared_ptr<_VsEdtS>;
HeldEditor HoldEditor(const void* handle);

inline constexpr uint32_t kKeyClose = siblings::kWithControl | 4 * siblings::kKeyF1;

void Refresh(_VsEdtS& editor);     // updates scroll bar, changed cells and caret
void PlaceCaret(_VsEdtS& editor);  // scrolls sideways to bring it into view
void ProcessKey(_VsEdtS& editor, uint32_t code);

void SelectUpTo(_VsEdtS& editor, screens::TextPlace place);  // from the anchor on
void DropSelection(_VsEdtS& editor);
void DeleteSelection(_VsEdtS& editor);
// Returns whether the cell is the second of a character's two, where neither cursor nor selection may stop.
bool IsInsideCharacter(const _VsScrnS& screen, screens::Position cell);

}  // namespace editors
