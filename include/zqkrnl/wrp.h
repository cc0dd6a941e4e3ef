// Wrappers: objects of other worlds (scripts, automation) that stand for kernel objects.
//
// There is room for three such worlds, the *kinds* 0 to 2; any other kind does nothing or returns null. A
// wrappable record keeps one pointer per kind, and its class one table of callbacks for the whole process.
// The record holds the reference that `create` gave, and its owner calls WrpDetachFromWrapperV before freeing
// it.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;
struct _WrpClassS;

inline constexpr uint32_t kWrapperKinds = 3;

using WrapperCreateFunc = void* (*)(void* object, _WrpClassS* table);
using WrapperFunc = void (*)(void* wrapper);

struct WrapperCallbacks {
  WrapperCreateFunc create;
  WrapperFunc detach;  // the kernel's object is going
  WrapperFunc add_reference;
  WrapperFunc release;
};

struct _WrpClassS {
  WrapperCallbacks kinds[kWrapperKinds];
};

// Registers callbacks. For each of them the first registration wins; a null one leaves its place free. Any
// thread may call.
ZQ_API void WrpRegisterWrapperV(_WrpClassS* table, uint32_t kind, WrapperCreateFunc create,
                                WrapperFunc detach, WrapperFunc add_reference, WrapperFunc release);

// ---- `wrappers` are the three pointers of a record

ZQ_API void WrpInitWrapperPtrV(void** wrappers);
// Returns the wrapper, which is made at the first call, or null. The caller gets a reference of its own.
ZQ_API void* WrpGetWrapperObjP(void* object, _WrpClassS* table, uint32_t kind, void** wrappers);
// Sets a record's wrapper: releases the old one and takes a reference to the new one, which may be null.
ZQ_API void WrpSetWrapperObjV(_WrpClassS* table, uint32_t kind, void** wrappers, void* wrapper);
ZQ_API void WrpDetachFromWrapperV(_WrpClassS* table, void** wrappers);  // detaches and releases them all

// ---- Worlds that show fields on forms of their own. Each is asked in turn, by kind.

struct _WrpClassFnsS {  // each may be null
  void* (*find_form)(_FldS* field);
  int32_t (*set_focus)(void* first, void* second);
  void (*event)(uint32_t event, uint64_t argument);
};

// Registers a world for the current data instance, in the place of what that kind had.
ZQ_API void WrpRegisterClassV(uint32_t kind, const _WrpClassFnsS* callbacks);
ZQ_API void* WrpFindFormByFldH(_FldS* field);                        // the first form that shows it, or null
ZQ_API bool WrpSetFocusToFldCtlB(void* first, void* second);         // whether one of them has done it
ZQ_API void WrpFireFldCtlEventV(uint32_t event, uint64_t argument);  // all are told
