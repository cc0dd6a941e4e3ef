// Hosted controls. There are no ActiveX controls here: classes of test controls stand in for them, and
// creating any other class fails, which the kernel bears. A test control is a child window that shows its
// text, a block of state, and the answers of its class.
//
// A null control answers 0, null or false, a stale one kBadHandle, null or false.
#pragma once

#include <functional>
#include <optional>

#include "platform/desktop/desktop.h"
#include "siblings/common/module.h"
#include "siblings/forms.h"
#include "siblings/ole/call_record.h"
#include "siblings/scripts.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/mod.h"

namespace siblings {

using OleControl = struct OleControlTag*;

// The running program in the table of running objects. Harmless in any order.
void OleRegisterInROTV();
void OleRemoveFromROTV();

bool OleTranslateAccB(const platform::Message& message);  // true: a control has taken the key
inline void OleIgnoreTypeLibErrorV() {}                   // no control here has a type library

// ---- The components of a module: a list of class ids, whose items are blocks of the kernel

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

// ---- Controls

// On the window of the instance's form, where the kernel wants it. Without a state it begins with that of its
// class. kNotFound for an unknown class.
ResultCode OleCreateControlF(const char16_t* class_id, uint32_t style, Form* form, _CtlInstS* instance,
                             uint32_t, const void* state, uint32_t size, OleControl* control);
ResultCode OleDeleteControlF(OleControl control);

WindowHandle OleGetOCXWndH(OleControl control);
ResultCode OleResetControlPosF(OleControl control);  // after scrolling or resizing
// In the client area of the form.
ResultCode OleGetRealPixPosF(OleControl control, int32_t* x, int32_t* y, int32_t* width, int32_t* height);
uint32_t OleQueryHitPointU(OleControl control, int32_t x, int32_t y, uint32_t);  // 0: not hit
bool OleSetWindowTextB(OleControl control, const char16_t* text);

ResultCode OleSetVisibleStateF(OleControl control, bool visible);
bool OleIsVisibleB(OleControl control);
bool OleIsSelectableB(OleControl control);
ResultCode OleInvalidateRectF(OleControl control, const platform::Rect* area, bool erase);
ResultCode OleUpdateWindowF(OleControl control);

ResultCode OleSetFocusToControlF(OleControl control, bool select_all, bool caret);
ResultCode OleKillFocusFromControlF(OleControl control, uint64_t, uint64_t, uint64_t);  // to the form

enum : int32_t { kAmbientUserMode = -709, kAmbientUiDead = -710, kAmbientShowGrabHandles = -711 };
ResultCode OleNotifyAmbPropertyChangedF(OleControl control, int32_t property);

// Requests of a host, which the class answers.
ResultCode OleShowPropertyPagesF(WindowHandle parent, OleControl control, uint64_t, uint64_t, uint64_t);
ResultCode OleGetVerbsF(OleControl control, uint64_t, uint64_t, uint64_t);
ResultCode OleDoVerbF(OleControl control, uint64_t, uint64_t, uint64_t);
void* OleGetAutoObjPo(OleControl control, uint64_t, uint64_t, uint64_t);
bool OleIsPersistenceDirtyB(OleControl control, uint64_t, uint64_t, uint64_t);
ResultCode OleValidateSizeF(OleControl control, uint64_t, int32_t* width, int32_t* height);

// A copy of the state in a block that the caller frees with MemFreeF; null and 0 for an empty one.
ResultCode OleSavePersistenceInMemF(OleControl control, void** data, uint32_t* size, uint32_t option);

// The library of the control that stands in for one that cannot be made. It is put into the kernel's folder
// when a data instance starts.
inline constexpr char16_t kErrorIndicatorLibrary[] = u"ZQERR";
void OleRegisterErrorIndicatorV();

// ---- Test controls

struct TestControl {
  std::vector<uint8_t> state = {};
  ResultCode property_pages = kNotFound, verbs = kNotFound, do_verb = kNotFound;
  void* automation_object = nullptr;
  bool is_dirty = false, is_selectable = true;
  ResultCode size_answer = kSuccess;
  std::optional<platform::Point> size = {};  // the only one that it accepts
  std::optional<uint32_t> hit = {};          // without it the rectangle decides
  std::vector<RecordedCall> calls = {};      // the latest ones
};

// For the whole process, until platform::ResetAll. Each control of the class begins as a copy of the model.
ResultCode OleRegisterTestClassF(const char16_t* class_id, TestControl model);
const void* OleFindTestClassH(const char16_t* class_id);  // null for an unknown one
TestControl* OleTestControlP(OleControl control);         // to look at and to change

void OlePlanCreationFailureV(uint32_t n, ResultCode code);  // the n-th creation from now, counted from 1
void OleSetAccHookV(std::function<bool(const platform::Message&)> hook);

}  // namespace siblings
