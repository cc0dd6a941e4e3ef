// Controls, as far as fields know them.
#pragma once

#include "zqkrnl/fldtypes.h"

enum _CtlTypeE : uint32_t {
  kCtlListBox = 6,
  kCtlComboBox = 7,
  kCtlRadioButtons = 8,
  kCtlCheckBoxes = 9,
  kCtlEdit = 10,
  kCtlFormattedEdit = 15,
  kCtlDateEdit = 16,
  kCtlMultipleChoice = 19,
};

ZQ_API ResultCode CtlDelAllCtlOfFldF(_FldS* field);
ZQ_API _CtlInstS* CtlGetCtlInstH(_GCtlInstS* controls, _CtlS* control);
// These take the first control of a field and pass a change of the field on to all of them.
ZQ_API ResultCode CtlRefreshFldCtlF(_CtlS* control);
ZQ_API ResultCode CtlChgCtlMaskF(_CtlS* control, const char16_t* mask);
ZQ_API ResultCode CtlSetFldSelStateF(_FldS* field, _CtlS* control, bool selectable);

// ---- Drawing and editing a field's value

enum : uint32_t { kDrawWithNotice = 1, kDrawOnForm = 2 };  // event 1233; its form draws it again

// At its place in the virtual screen, or through its controls.
ZQ_API ResultCode FldDispValExF(_VsS* screen, _FldS* field, uint32_t flags);
ZQ_API ResultCode FldDispValF(_VsS* screen, _FldS* field);  // with both flags
// Hands a key to the current field of a form, which is a classic one.
ZQ_API void FldProcessCFldChrV(void* form, uint32_t key_code);
