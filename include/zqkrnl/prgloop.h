// The kernel's message loop, and the windows and idle functions that take part in it. The loop belongs to the
// first thread of the process that runs it; windows and idle functions register with their data instance.
#pragma once

#include "zqkrnl/base.h"

struct _MessageS;  // wutwindow.h

// Takes the thread's messages and dispatches them; without a main window it drops them. With `wait` it runs
// until WM_QUIT, without it until none is left; with `once` it returns after one message. Returns false once
// WM_QUIT has been seen, for the rest of the process. On any other thread it returns at once.
ZQ_API bool PrgMsgLoopB(uint32_t wait, uint32_t once);

// A hook sees the messages of its window and of that one's children first. It returns 0 for those that it has
// not handled.
using PrgLoopHook = int32_t (*)(WindowHandle window, _MessageS* message);
// Lets a window take part. `hook` and `accelerators` may be null. A dialog gets the keys that move among its
// controls. Returns kBadParameter for what is no window, kAlreadyExists for one that is registered.
ZQ_API ResultCode PrgMsgLoopRegisterUserF(WindowHandle window, PrgLoopHook hook, bool is_dialog,
                                          void* accelerators);
ZQ_API ResultCode PrgMsgLoopUnregisterUserF(WindowHandle window);  // kNotFound

// An idle function is called with 0, 1, 2 ... while no message waits. Once it returns 0 it sleeps until the
// next idle phase, as a new one does.
using PrgIdleFunc = int32_t (*)(int32_t count);
ZQ_API ResultCode PrgMsgLoopRegisterIdleF(PrgIdleFunc function);    // kAlreadyExists
ZQ_API ResultCode PrgMsgLoopUnregisterIdleF(PrgIdleFunc function);  // kNotFound

// ---- Steps for a host with a loop of its own

ZQ_API bool PrgMsgOnIdleB(int32_t count);                // true when a function wants more time; 0 wakes all
ZQ_API bool PrgMsgPreTranslateMsgB(_MessageS* message);  // true: handled, not to be dispatched
