// The editor: two window classes in which longer texts are read and written. tasks.h declares its start, its
// end and the registration of the classes.
//
// Lines end with CR; CR LF and a lone LF that come in are taken as one CR, and offsets count in the text as
// it is then. Both classes answer the edit control's messages about text, selection, limit, modification,
// font and clipboard, and have the scroll bars of their style. Keys that they have no use for go to the
// parent.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

// Makes the classes known where the start of the data instance has not done so. May be repeated.
void EdwInitV(ModuleHandle module);

inline constexpr uint32_t kEdwSetWrap = 1145;  // to both classes; wparam: whether lines wrap

// ---- A pane: its parent colours the text

inline constexpr char16_t kEdwPaneClass[] = u"EDCTLCLASS";

inline constexpr uint32_t kEdwSetTextColor = 1131, kEdwSetBackColor = 1132;  // attribute, colour
// Takes an offset in the text. Returns its line as shown from bit 16 on, its column in the low word; both
// from 0.
inline constexpr uint32_t kEdwGetPlace = 1147;
inline constexpr uint32_t kEdwRedraw = 1161;

// The pane sends this to its parent before it draws a line, with the line's number as shown and an EdwLine,
// whose attributes the parent may change.
inline constexpr uint32_t kEdwDrawsLine = 0x1002;
struct EdwLine {
  uint8_t* attributes;  // one for each character, 0 at first
  uint32_t length;
  WindowHandle pane;
};

// ---- The edit window of a memo. Its creation data is the text to begin with, or null; it is copied.

inline constexpr char16_t kEdwWindowClass[] = u"EDWINCLASS";

// Takes a key code (forms.h) and a command: from now on the key sends the parent WM_COMMAND with that
// command.
inline constexpr uint32_t kEdwBindKey = 1149;

// The window sends its parent one of these after a mode has changed, and all three when it first gets the
// focus.
inline constexpr uint32_t kEdwInsertModeIs = 4102;      // lparam: whether it is on
inline constexpr uint32_t kEdwBlockSelectionIs = 4112;  // wparam: whether it is on
inline constexpr uint32_t kEdwWordWrapIs = 4116;        // lparam: whether it is on

enum EdwCommand : uint32_t {  // what WM_COMMAND can ask of the window; others do nothing
  kEdwInsertMode = 110,
  kEdwBlockSelection = 111,
  kEdwWordWrap = 112,
  kEdwDeleteLine = 115,
  kEdwDeleteToLineEnd = 116,
  kEdwJoinLines = 117,
  kEdwDuplicateLine = 119,
  kEdwCopy = 124,
  kEdwCut = 125,
  kEdwPaste = 126,
  kEdwLowerCase = 129,  // these two change the selection, else the word at the caret
  kEdwUpperCase = 130,
  kEdwTextBegin = 148,
  kEdwTextEnd = 149,
  kEdwNextWord = 150,
  kEdwPreviousWord = 151,
  kEdwNextMark = 152,
  kEdwPreviousMark = 153,
  kEdwFont = 170,
  kEdwCenterLine = 172,  // scrolls the caret's line to the middle of the window
  kEdwToggleMark = 175,
  kEdwUnmarkAll = 176,
  kEdwFind = 180,  // from the caret on and round the end; a beep when there is nothing
  kEdwFindAgain = 181,
  kEdwReplace = 184,  // everywhere, as one step to undo
};

// The numbers of the dialogs' templates in the first language, and of their controls beside IDOK and
// IDCANCEL.
inline constexpr uint32_t kEdwFindDialog = 1000, kEdwReplaceDialog = 1001, kEdwFontDialog = 1002;
inline constexpr int32_t kEdwSoughtId = 10, kEdwReplacementId = 11, kEdwMatchCaseId = 12, kEdwFacesId = 13,
                         kEdwPointsId = 14;

}  // namespace siblings
