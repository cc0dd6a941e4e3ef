// The editor: two window classes in which longer texts are read and written. Start, end and the registration
// of the classes: tasks.h.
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

inline constexpr uint32_t kEdwSetWrap = 1145;  // to both; wparam: wrap lines at the client width

// ---- A pane: its parent colours the text

inline constexpr char16_t kEdwPaneClass[] = u"EDCTLCLASS";

inline constexpr uint32_t kEdwSetTextColor = 1131, kEdwSetBackColor = 1132;  // attribute, colour
// Offset -> line as shown from bit 16 on, column in the low word; both from 0.
inline constexpr uint32_t kEdwGetPlace = 1147;
inline constexpr uint32_t kEdwRedraw = 1161;

// To the parent before a line is drawn: its number as shown, and an EdwLine, whose attributes it may change.
inline constexpr uint32_t kEdwDrawsLine = 0x1002;
struct EdwLine {
  uint8_t* attributes;  // one for each character, 0 at first
  uint32_t length;
  WindowHandle pane;
};

// ---- The edit window of a memo. Its creation data is the text to begin with, or null; it is copied.

inline constexpr char16_t kEdwWindowClass[] = u"EDWINCLASS";

// Key code (forms.h), command: from now on the key sends the parent that WM_COMMAND.
inline constexpr uint32_t kEdwBindKey = 1149;

// To the parent after a mode has changed, and all three when the window first gets the focus.
inline constexpr uint32_t kEdwInsertModeIs = 4102;      // in lparam
inline constexpr uint32_t kEdwBlockSelectionIs = 4112;  // in wparam
inline constexpr uint32_t kEdwWordWrapIs = 4116;        // in lparam

enum EdwCommand : uint32_t {  // of WM_COMMAND; others do nothing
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
  kEdwLowerCase = 129,  // these two: of the selection, else of the word at the caret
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

// The dialogs: their templates in the first language, and their controls beside IDOK and IDCANCEL.
inline constexpr uint32_t kEdwFindDialog = 1000, kEdwReplaceDialog = 1001, kEdwFontDialog = 1002;
inline constexpr int32_t kEdwSoughtId = 10, kEdwReplacementId = 11, kEdwMatchCaseId = 12, kEdwFacesId = 13,
                         kEdwPointsId = 14;

}  // namespace siblings
