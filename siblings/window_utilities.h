// Window utilities: the themed look, callable procedures, code addresses, the product's version, up-down
// controls.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

// Above 0: the themed look, which changes edges, margins, the caret's place and the menu font.
int32_t WndUtilIsThemed();
// Whether the system's own brushes are used. Otherwise the kernel keeps brushes of its own.
bool WndUtilUseSystemBrushes();
// Nothing to do here: the system's own brushes follow the colours, and the kernel renews its own.
inline void WndUtilRebuildSystemBrushes() {}

// A callable form of a window, dialog or enumeration procedure, to be freed after its last use.
void WndUtilCountThunkMade();
void WndUtilCountThunkFreed();
template <class Procedure>
Procedure* WndUtilMakeThunk(Procedure* procedure, ModuleHandle) {
  WndUtilCountThunkMade();
  return procedure;
}
template <class Procedure>
void WndUtilFreeThunk(Procedure* thunk) {
  if (thunk) WndUtilCountThunkFreed();
}

struct CodePlace {
  char16_t module[64];
  uint32_t section;  // number of the loaded segment, from 1
  uint32_t offset;   // in the section
};
// False when no module holds the address. Called from inside the kernel's allocator: uses no memory.
bool WndUtilDescribeAddress(const void* address, CodePlace& place);

// The version text of the kernel's file; empty when it has none.
void WndUtilGetProductVersion(char16_t* buffer, uint32_t size);

// Puts an up-down control at the right of an edit, as a child of the same parent: its arrows step the edit's
// number within the range. Answers the control, or null.
WindowHandle WndUtilAttachUpDown(WindowHandle edit, uint32_t id, int32_t lowest, int32_t highest);

// For tests.
void WndUtilSetLook(int32_t themed, bool system_brushes);
void WndUtilSetDescriber(bool (*describer)(const void* address, CodePlace& place));  // null: the module's own
int32_t WndUtilThunksMade();
int32_t WndUtilLiveThunks();

}  // namespace siblings
