// Controls, as far as fields and hosted controls know them.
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

ZQ_API uint32_t CtlGetCtlTypeE(_CtlS* control);  // 0 for a bad handle
ZQ_API uint32_t CtlGetGrpCtlInstModeU(_GCtlInstS* controls);
ZQ_API uint32_t CtlGetActiveBankU();  // of blobs and atoms: 0 or 1
ZQ_API ResultCode CtlDelAllCtlOfFldF(_FldS* field);
// The mode of the set that a control's window belongs to: 0 in use, 1 in design. 0 for any other window.
ZQ_API uint32_t CtlGetWndModeU(WindowHandle window);
ZQ_API _CtlInstS* CtlGetCtlInstH(_GCtlInstS* controls, _CtlS* control);
// These take the first control of a field and pass a change of the field on to all of them.
ZQ_API ResultCode CtlRefreshFldCtlF(_CtlS* control);
ZQ_API ResultCode CtlChgCtlMaskF(_CtlS* control, const char16_t* mask);
ZQ_API ResultCode CtlSetFldSelStateF(_FldS* field, _CtlS* control, bool selectable);
// 12 for a control that is neither list box nor combo box. `selected` may be null.
ZQ_API ResultCode CtlSetCtlChoiceListF(_CtlS* control, bool fixed_font, const char16_t* list,
                                       const char16_t* selected);
// Draws it again when its form shows the active instance of its group.
ZQ_API ResultCode CtlRefreshCtlInstIfActiveF(_CtlInstS* control);

// ---- Editing a field's value

// Hands a key to the current field of a form, which is a classic one.
ZQ_API void FldProcessCFldChrV(void* form, uint32_t key_code);

// ---- Hosted controls

// Where the window of a control instance belongs now, in pixels of its form's client area: its definition's
// place, resized and scrolled. 44 for a bad handle.
struct _CtlPlaceS {
  WindowHandle form_window;
  int32_t x, y, width, height;
};
ZQ_API ResultCode CtlGetWantedPlaceF(_CtlInstS* instance, _CtlPlaceS* place);

// False refuses to take a component (by its class id of 16 bytes) out of a module whose controls use it. Only
// asks when `inserts` is 0 and `checks` is not. With a null system the three names are the module's.
struct _ModuleS;
ZQ_API bool CtlModOnInsertComponentB(uint32_t inserts, const void* class_id, uint32_t checks,
                                     _ModuleS* module, const char16_t* system, const char16_t* section,
                                     const char16_t* name);
