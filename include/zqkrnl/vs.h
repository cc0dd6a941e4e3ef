// Virtual screens: grids of characters on which classic fields are drawn. Null is the default one.
#pragma once

#include "zqkrnl/fldtypes.h"

ZQ_API ResultCode VsCommitChgF(_VsS* screen);  // repaints what has changed
// The place of a cell in pixels. Column 1 and line 1 give the size of one.
ZQ_API ResultCode VsCnvChrPosToPixF(_VsS* screen, int32_t column, int32_t line, int32_t* x, int32_t* y);
