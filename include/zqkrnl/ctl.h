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
