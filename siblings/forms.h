// Forms: what the kernel asks of the windows that show its groups.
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

// The code that a key message stands for, or 0; `code` (may be null) gets it, too. Of the messages of one key
// stroke exactly one has a code, so callers pass both the key and its character. Tab is the only character
// that Shift is added to; one of the third level (Ctrl with Alt) comes without Ctrl.
uint32_t FormKeyCodeU(uint32_t message, uint64_t wparam, int64_t lparam, uint32_t* code);

// The 16 bits in which menu items and buttons store a key: the code's high word in the high byte, its
// character in the low one. 0 for a character above 255.
uint16_t FormShortKeyU(uint32_t code);

// ---- Forms. None exists yet: look-ups answer null, refreshes 0.

struct Form;

Form* FormOfGInstH(_GrpInstS* instance);
Form* FormOfWndH(WindowHandle window);
Form* FormWithFocusH();
uint32_t FormKindU(Form* form);
inline bool FormIsListB(Form* form) { return FormKindU(form) == 2 || FormKindU(form) == 130; }
_VsScrnS* FormScreenH(Form* form);
WindowHandle FormWindowH(Form* form);

// Shows another instance of its group, or none.
ResultCode FormAttachGInstF(Form* form, _GrpInstS* instance, uint32_t code);
inline constexpr uint32_t kAttachByKernel = 8;
ResultCode FormFreeF(Form* form);
ResultCode FormDelAllLinesF(Form* form, uint32_t mode);  // modes of GinstDelAllLineF
ResultCode FormSelLineF(Form* form, uint32_t line, uint32_t option);
ResultCode FormRefreshLinesF(Form* form);  // after a sort or a merge
uint32_t FormGetStyleU(Form* form);
inline constexpr uint32_t kFormReadOnlyGrid = 0x4000;  // style of the selection buffer's grid
_GCtlInstS* FormGetCtlSetH(Form* form);
bool FormDesignHookB(const platform::Message& message);

_FldS* FormCurFldH(Form* form);
// With the focus, and the caret at that position of its value.
ResultCode FormMakeFldCurF(Form* form, _FldS* field, uint32_t position, uint32_t option, uint32_t flag);
ResultCode FormSelFldF(Form* form, _FldS* field, uint32_t mode, uint32_t option);  // modes of FldSptSelFldF
ResultCode FormSelFldInListF(Form* form, _FldS* field);                            // makes it the current one
void FormNoteInvalidFldV(Form* form, _FldS* field);  // it has failed the validation of its group

// FldChgValExF on the screen of the form, which may be null, with that answer. Every write of a script comes
// this way.
ResultCode FormSetFldValF(Form* form, _FldS* field, const char16_t* value, bool changed, uint32_t reason,
                          bool raw);

enum FormFieldChange : uint32_t {
  kNoFormChange = 0,
  kPromptChanged = 1,
  kVisibilityChanged = 2,
  kChoicesChanged = 4,
  kSelectabilityChanged = 8,
  kControlPropertyChanged = 16,
};
// Of a classic field, which no control shows.
ResultCode FormRefreshFldF(_FldS* field, FormFieldChange change);
ResultCode FormDispFldF(Form* form, _FldS* field);  // shows its value again

// ---- The form extension gives a plain window with a virtual screen its keys and, with a group instance, a
// caret and classic fields.

inline constexpr uint32_t kFormKeyMessage = 1043;  // to the window; wparam: the key's code
// To the window of an input form when the keys leave its fields; lparam: not 0 for backwards.
inline constexpr uint32_t kFormFocusStepMessage = 1026;

ResultCode FormExtAttachF(WindowHandle window, _VsScrnS* screen, bool editable, _GrpInstS* instance,
                          Form** extension);
ResultCode FormExtActivateF(Form* extension);  // its first selectable field becomes current; or kNotFound
// Gets every message of the window first. A key is sent to it again as kFormKeyMessage, and is thus handled.
bool FormExtPreTranslateB(Form* extension, uint32_t message, uint64_t wparam, int64_t lparam,
                          int64_t* result);
ResultCode FormExtDetachF(Form* extension);  // before the window or the instance goes

}  // namespace siblings
