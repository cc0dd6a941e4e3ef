// Makes the standard forms (zqkrnl/prgforms.h). The program's record keeps them.
#pragma once

#include "zqkrnl/base.h"

ResultCode CreateRecordForm(int32_t share);
ResultCode CreateListForm(int32_t share, WindowHandle docking_parent);
