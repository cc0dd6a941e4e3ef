// Wrappers: objects of other worlds (scripts, automation) that stand for kernel objects.
#pragma once

#include "zqkrnl/base.h"

struct WrapperCallbacks {
  void* (*create)(void* object);
  void (*detach)(void* wrapper);
  void (*add_reference)(void* wrapper);
  void (*release)(void* wrapper);
};

// One table per wrappable class, with room for three kinds of wrappers.
struct _WrpClassS {
  WrapperCallbacks kinds[3];
};

// The first registration of a kind wins.
ZQ_API void WrpRegisterWrapperV(_WrpClassS* table, uint32_t kind, void* (*create)(void*),
                                void (*detach)(void*), void (*add_reference)(void*), void (*release)(void*));
ZQ_API void* WrpGetWrapperObjP(void* object, _WrpClassS* table, uint32_t kind, void** wrappers);
ZQ_API void WrpDetachFromWrapperV(_WrpClassS* table, void** wrappers);
ZQ_API void* WrpFindFormByFldH(struct _FldS* field);  // a form of those worlds that shows it, or null
ZQ_API void WrpFireFldCtlEventV(uint32_t event, uint64_t argument);
