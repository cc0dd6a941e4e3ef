// The ActiveX components of a module: a list of class ids, whose items are blocks of the kernel. No such
// control can be made here; a notice stands in its place on the form (ui/controls/hosted.cpp).
#pragma once

#include "siblings/scripts.h"
#include "zqkrnl/mod.h"

namespace siblings {

void OleModInitTypeInfoNameListV(_ListHeaderS* list);
ResultCode OleModLoadTypeInfoNameFromVltF(_ModuleS* module);  // 0: the repository holds none
// At the file's position, through its buffer. What is read is added to the list; after damage (kBadVersion)
// nothing is.
ResultCode OleModSaveTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file);
ResultCode OleModLoadTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file);

bool OleModIsTypeInfoNameExistB(_ModuleS* module, const ClassId* id);
ResultCode OleModAddTypeInfoNameF(_ModuleS* module, const ClassId* id);  // kAlreadyExists when it is listed
// kNotFound when it is not listed, kInUse when controls of the module still use it.
ResultCode OleModDelTypeInfoNameF(_ModuleS* module, const ClassId* id);

}  // namespace siblings
