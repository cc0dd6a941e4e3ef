// The status bar of the main window.
#pragma once

#include "zqkrnl/fldtypes.h"

// Shows the application's text for a failed validation and beeps, unless event 1222 answers 17.
ZQ_API void SbarDispFldErrByNoF(ResultCode code, _FldS* field);
