// The ActiveX components that a module lists. No repository holds any: such a control cannot be made here,
// and a notice stands in its place on the form (ui/controls/hosted.cpp).
#pragma once

#include "siblings/scripts.h"
#include "zqkrnl/mod.h"

namespace siblings {

void OleModInitTypeInfoNameListV(_ListHeaderS* list);
ResultCode OleModLoadTypeInfoNameFromVltF(_ModuleS* module);
// These write and read a section at the file's position, through its buffer. Reading returns kBadVersion for
// a section that isn't empty.
ResultCode OleModSaveTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file);
ResultCode OleModLoadTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file);

bool OleModIsTypeInfoNameExistB(_ModuleS* module, const ClassId* id);

}  // namespace siblings
