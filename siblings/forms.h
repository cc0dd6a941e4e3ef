// Forms: the windows that show a group instance, as a record or as a list, with their current field and keys.
// They keep no values: fields, instances and control windows do. tasks.h declares their start, their end and
// the window classes.
//
// A null form gives kSuccess, 0, null or false, a stale one kBadHandle, 0, null or false. Whatever moves the
// user raises events, whose handlers may move again (the innermost move holds) or delete field, instance and
// form. Operations that select, change or store make the form's instance the active one of its group.
#pragma once

#include "zqkrnl/fldtypes.h"

namespace platform {
struct Message;
}

namespace siblings {

// ---- Keys
//
// The code of a key is its character in the low word or, for a key that makes none, a number in the high
// word; Shift and Ctrl are added to either.

inline constexpr uint32_t kKeyF1 = 0x10000;  // function key n, up to 16: n times this
inline constexpr uint32_t kKeyLeft = 0x110000, kKeyUp = 0x120000, kKeyRight = 0x130000, kKeyDown = 0x140000,
                          kKeyPageUp = 0x150000, kKeyPageDown = 0x160000, kKeyHome = 0x170000,
                          kKeyEnd = 0x180000, kKeyInsert = 0x210000, kKeyDelete = 0x220000;
inline constexpr uint32_t kKeyBackspace = 8, kKeyTab = 9, kKeyEnter = 13, kKeyEscape = 27;
inline constexpr uint32_t kWithShift = 0x400000, kWithControl = 0x800000;

// Returns the code that a key message stands for, or 0; `code` (may be null) gets it, too. Of the messages of
// one key stroke exactly one has a code, so callers pass both the key and its character. Tab is the only
// character that Shift is added to; one of the third level (Ctrl with Alt) comes without Ctrl.
uint32_t FormKeyCodeU(uint32_t message, uint64_t wparam, int64_t lparam, uint32_t* code);

// Returns the 16 bits in which menu items and buttons store a key: the code's high word in the high byte, its
// character in the low one. It returns 0 for a character above 255.
uint16_t FormShortKeyU(uint32_t code);

// ---- Messages

inline constexpr uint32_t kFormKeyMessage = 1043;  // to a form's window; wparam: the key's code
// This is sent to the window of an input form when the user leaves its fields by a key; lparam is not 0 for
// backwards.
inline constexpr uint32_t kFormFocusStepMessage = 1026;
inline constexpr uint32_t kFormFieldEnteredMessage = 1040;  // to the main window: another field is current
inline constexpr uint32_t kFormPageMessage = 1046;          // to a form's window; wparam: one of these
inline constexpr uint32_t kFormPageUp = 2, kFormPageDown = 3;

// ---- Life

struct Form;

// Only record forms show controls. Standard forms are visible children without caption; a grid starts hidden
// and, unless docked, has caption, close box and sizing border.
enum FormKind : uint32_t {
  kRecordForm = 1,
  kListGrid = 2,
  kFormExtension = 6,
  kStandardRecordForm = 129,
  kStandardListForm = 130,
};
inline constexpr uint32_t kFormKindBits = 0x7F;  // these say whether it is a record form or a list

// Styles of a form.
inline constexpr uint32_t kFormReadOnlyGrid = 0x4000, kFormNoEmptyNotice = 0x20000;
inline constexpr uint32_t kFormSelectionBufferStyle = 0x7A00;
// How a form is docked; all values but 0 dock it. Its parent is then a window of the record form, at whose
// bottom it stands.
inline constexpr uint32_t kFormFree = 0, kFormDockedGrid = 0xF10, kFormDockedList = 2640;

// This is called with (kFormClosing, form, 0) when the user closes a grid, which stays when the callback
// returns false with the answer kProgrammerRefused; and with (kFormDestroyed, form, 0) when the form ends.
using FormCallback = bool (*)(uint32_t event, uint64_t first, uint64_t second, uint32_t* answer);
inline constexpr uint32_t kFormClosing = 1154, kFormDestroyed = 1214;

struct FormCreation {
  WindowHandle parent = {};
  int32_t x = 0, y = 0, width = 0, height = 0;
  const char16_t* title = nullptr;
  uint32_t kind = kRecordForm;
  uint32_t style = 0;
  uint32_t docking = kFormFree;
  _GrpInstS* instance = nullptr;
  FormCallback callback = nullptr;
};
// Returns kBadParameter for a bad kind, parent or instance, kOutOfMemory without memory. The form ends with
// its frame window.
ResultCode FormCreateF(const FormCreation& creation, Form** form);
ResultCode FormFreeF(Form* form);

// Draws the form and gives its first selectable field the focus. Returns kNotFound when it has none, and for
// a null form.
ResultCode FormFirstDisplayF(Form* form);
ResultCode FormResetEditF(Form* form);  // ends selection and drag; the first selectable field becomes current
ResultCode FormMoveF(Form* form, int32_t x, int32_t y, int32_t width, int32_t height);
bool FormNeedsLayoutB(Form* form);
ResultCode FormLayoutF(Form* form);
ResultCode FormShowF(Form* form, bool show);
bool FormIsShownB(Form* form);
// Shows the form, and makes its instance and controls the active ones. Returns kNotFound when nothing in it
// takes the focus.
ResultCode FormSetFocusF(Form* form);
bool FormCanTakeFocusB(Form* form);
// Checks the field that the user leaves when the mouse leads him here from another form, as the keys do.
// Returns false when he has to stay there.
bool FormMayBeEnteredB(Form* form);
void FormAppActivateV(Form* form, bool active);  // the program has come to the front, or left it

// Has the form show another instance of its group, or none. With kAttachByKernel nothing is drawn.
ResultCode FormAttachGInstF(Form* form, _GrpInstS* instance, uint32_t flags);
inline constexpr uint32_t kAttachByKernel = 8;

// ---- Queries

Form* FormOfGInstH(_GrpInstS* instance);  // the first form that shows it
Form* FormOfWndH(WindowHandle window);    // of the window or its nearest ancestor that has one
Form* FormWithFocusH();                   // the form that took the focus last and is still shown
Form* FormUnderMouseH();  // the one in which a selection is dragged, else the last that got a mouse message

uint32_t FormKindU(Form* form);
inline bool FormIsListB(Form* form) { return (FormKindU(form) & kFormKindBits) == kListGrid; }
uint32_t FormGetStyleU(Form* form);

// Selectors of a form's windows and screens. An extension has one of each, whatever the selector.
enum : uint32_t {
  kFormGridWindow = 0,   // the rows of a list; of a record form the parent it was created with
  kFormInnerWindow = 1,  // holds screen and controls of a record form, heading and grid of a list
  kFormFrameWindow = 2,
  kFormPromptScreen = 0,  // the heading of a list; a record form has one screen for both
  kFormValueScreen = 1,
};
WindowHandle FormWindowH(Form* form, uint32_t selector = kFormInnerWindow);
_VsScrnS* FormScreenH(Form* form, uint32_t selector = kFormValueScreen);

_GrpInstS* FormGetGInstH(Form* form);
KXGrp* FormGetGrpPo(Form* form);  // stays when the instance is detached
const char16_t* FormGetGrpNamePsz(Form* form);
_GCtlInstS* FormGetCtlSetH(Form* form);

_FldS* FormCurFldH(Form* form);  // a button or picture that takes the focus does not change it
// Returns whether the user has left the current field for another form, and has come back only to a button or
// a picture.
bool FormIsFieldLeftB(Form* form);
// These tell of the control that has the focus on this form. They return 0 and null while a classic field has
// it.
uint32_t FormGetCurCtlKindU(Form* form);
WindowHandle FormGetCurCtlWndH(Form* form);
_CtlInstS* FormGetCurCtlInstH(Form* form);
WindowHandle FormGetCurFldWndH(Form* form);  // the current field's control, or the window with its screen

enum FormFieldPart : uint32_t { kFormPrompt = 0, kFormValue = 1 };
uint32_t FormGetFldWidthU(Form* form, _FldS* field, uint32_t part);  // in cells; in a list the column's
// Returns the width in which a field's values, and its title, are aligned right, by justification or by their
// mask. Returns 0 when they are aligned left.
uint32_t FormValueEdgeU(_FldS* field);
bool FormAcceptsMouseB(Form* form);  // false while it is disabled or checks the field that is left

// ---- The current field

enum FormCaret : uint32_t { kFormSelectAll = 0, kFormCaretAtPosition = 1, kFormCaretAtEnd = 2 };
inline constexpr uint32_t kFormCheckLeftField = 1, kFormKeepFocus = 2;
// Makes the field the current one, and raises the events of leaving and entering. Returns kProgrammerRefused
// when it is not selectable, kBadParameter when no form shows its group, else the code of the field that is
// left, which has been shown.
ResultCode FormMakeFldCurF(Form* form, _FldS* field, uint32_t position, uint32_t caret, uint32_t flags);

// FormSelFldF selects the field after or before the given one, as `mode` says, and FormSelFldInListF the
// given one. Neither checks the field that is left.
enum : uint32_t { kFormFieldAfter = 1, kFormFieldBefore = 2 };
ResultCode FormSelFldF(Form* form, _FldS* field, uint32_t mode, uint32_t caret);  // kNotFound without one
ResultCode FormSelFldInListF(Form* form, _FldS* field);                           // leaves the focus alone
void FormNoteInvalidFldV(Form* form, _FldS* field);  // the field has failed the validation of its group

ResultCode FormCtlGotFocusF(Form* form, _CtlInstS* control);
ResultCode FormRecoverFocusF(Form* form);  // to the current field, else the first object; or kNotFound

// Changes the value by FldChgValExF, on the screen of the form, which may be null, and returns its result.
// Every write of a script comes this way.
ResultCode FormSetFldValF(Form* form, _FldS* field, const char16_t* value, bool changed, uint32_t reason,
                          bool raw);
ResultCode FormDispFldF(Form* form, _FldS* field);  // shows its value again

enum FormFieldChange : uint32_t {
  kNoFormChange = 0,
  kPromptChanged = 1,
  kVisibilityChanged = 2,
  kChoicesChanged = 4,
  kSelectabilityChanged = 8,
  kControlPropertyChanged = 16,
};
ResultCode FormRefreshFldF(_FldS* field, FormFieldChange change);  // in all forms of its group

// Scrolls a rectangle, in client coordinates of the frame, into view.
ResultCode FormShowRectF(Form* form, int32_t left, int32_t top, int32_t width, int32_t height);

// ---- Moves of the user. They check the field that is left, and return what FormMakeFldCurF does.

enum FormStep : uint32_t { kFormStepByArrow = 0, kFormStepByTab = 1, kFormStepByEnter = 2 };
ResultCode FormNextFldF(Form* form, uint32_t step);
ResultCode FormPrevFldF(Form* form, uint32_t step);
ResultCode FormEdgeFldF(Form* form, _FldS* field, int32_t direction);  // leaves it: -1 left, 1 right
// These move up or down by a line. `reached` (may be null) gets the caret's position in the value afterwards.
ResultCode FormLineUpF(Form* form, _FldS* field, uint32_t position, uint32_t* reached);
ResultCode FormLineDownF(Form* form, _FldS* field, uint32_t position, uint32_t* reached);
void FormKeyStartV(Form* form);  // ends a drag, scrolls the current field and row into view

// Gets every message of every control. Returns 0, with the result, for a key that was a button's accelerator.
uint32_t FormCtlMsgHookF(Form* form, uint32_t, WindowHandle window, uint32_t message, uint64_t& wparam,
                         int64_t& lparam, int64_t* result);
bool FormDesignHookB(const platform::Message& message);  // false: there is no design tool

// ---- Caret and selection of the classic field, in cells of the value screen, from 1

bool FormIsInsertModeB();  // for all forms of the data instance; at first true
void FormSetInsertModeV(bool inserts);

inline constexpr uint32_t kFormKeepCoordinate = ~0u;
ResultCode FormGetCaretF(Form* form, uint32_t* column, uint32_t* line);
ResultCode FormSetCaretF(Form* form, uint32_t column, uint32_t line, uint32_t flag);  // scrolls to it
ResultCode FormShowCaretF(Form* form, bool show);

// The selection reaches from its anchor to its moving end, in either order. The cell at the right end is not
// selected.
ResultCode FormGetSelF(Form* form, uint32_t* start_column, uint32_t* start_line, uint32_t* end_column,
                       uint32_t* end_line);
ResultCode FormSetSelF(Form* form, _FldS* owner, uint32_t start_column, uint32_t start_line,
                       uint32_t end_column, uint32_t end_line);
_FldS* FormGetSelFldH(Form* form);
ResultCode FormClearSelF(Form* form);
uint32_t FormGetDragU(Form* form);  // not 0 while the mouse drags a selection
void FormSetDragV(Form* form, uint32_t state);

// ---- Lines of a list, numbered from 1 as its instance does. Deleted ones that it keeps are not drawn.

uint32_t FormGetLineCountU(Form* form);
uint32_t FormGetCurLineU(Form* form);  // 0: none, or one that is deleted and kept in its place
enum : uint32_t {
  kFormLinePending = 1,  // the current line is new and still empty
  kFormListReadOnly = 2,
};
uint32_t FormGetListStateU(Form* form);
bool FormCanChangeRowB(Form* form);  // whether the user may type into the current row; true outside lists

// Makes a line the current one. With `events`, the handlers of the record change are asked before and told
// after. Returns kNotFound, kProgrammerRefused, or the failure of the line that is left. The current line can
// be selected again.
ResultCode FormSelLineF(Form* form, uint32_t line, uint32_t events);
inline constexpr uint32_t kFormWithoutEvents = 0, kFormWithEvents = 1;
ResultCode FormReloadLineF(Form* form, uint32_t line);  // makes it current and drops what the fields hold

// These three return kProgrammerRefused when the allowances of an editable list forbid them.
ResultCode FormAppendLineF(Form* form);
ResultCode FormInsLineF(Form* form);
ResultCode FormDelCurLineF(Form* form);
ResultCode FormDelAllLinesF(Form* form, uint32_t mode);  // modes of GinstDelAllLineF

ResultCode FormStoreLineF(Form* form);  // validates the fields and saves them into the current line
// Validates the changed and new lines. The first that fails stays current, and its code has been shown.
ResultCode FormValidLinesF(Form* form);
ResultCode FormLinesSavedF(Form* form);  // all are unchanged from now on, the deleted ones forgotten

// These begin and end the filling of a list, during which nothing is drawn. The beginning forgets the deleted
// lines.
ResultCode FormBeginFillF(Form* form);
ResultCode FormEndFillF(Form* form);
ResultCode FormRefreshLinesF(Form* form);  // draws the rows again, with the current one in view
void FormLinesLoadedV(Form* form);         // draws them from the first
void FormListEmptyV(Form* form);

// Returns the number of the line that is shown on a line of the screen; count + 1 right below the last one,
// else 0.
uint32_t FormRowAtLineU(Form* form, uint32_t screen_line);
// These are the steps of a click on another row: they check the current field, move (count + 1: to a new
// row), and set the focus.
ResultCode FormBeforeRowChgF(Form* form, uint32_t row);
ResultCode FormMakeRowCurF(Form* form, uint32_t row);
void FormAfterClickV(Form* form);
// Begins a new row. Returns kProgrammerRefused, with a beep, after a new row that is still empty, or when
// none is allowed.
ResultCode FormNewRowF(Form* form);
ResultCode FormRowStartF(Form* form);  // without a current row, takes the first, else begins a new one

enum : uint32_t { kFormCopy = 457, kFormCut = 458, kFormPaste = 459 };
// Copies, cuts or pastes. Copying without a selection takes the current row. Returns kNotFound when there is
// nothing to do.
ResultCode FormClipboardF(Form* form, uint32_t action);

// ---- The form extension gives a plain window with a virtual screen its keys and, with a group instance, a
// caret and classic fields.

ResultCode FormExtAttachF(WindowHandle window, _VsScrnS* screen, bool editable, _GrpInstS* instance,
                          Form** extension);
ResultCode FormExtActivateF(Form* extension);  // its first selectable field becomes current; or kNotFound
// Gets every message of the window first. A key is sent to it again as kFormKeyMessage, and is thus handled.
bool FormExtPreTranslateB(Form* extension, uint32_t message, uint64_t wparam, int64_t lparam,
                          int64_t* result);
// Paints the ground of the selection, below the cells of a field that has no ground of its own.
void FormExtPaintSelV(Form* extension, void* context);
ResultCode FormExtDetachF(Form* extension);  // before the window or the instance goes

}  // namespace siblings
