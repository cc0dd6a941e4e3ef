// Window utilities: the themed look, callable procedures, code addresses, the product's version.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

// Above 0: the themed look, which changes edges, margins, the caret's place and the menu font.
int32_t WndUtilIsThemed();
// Whether the system's own brushes are used. Otherwise the kernel keeps brushes of its own.
bool WndUtilUseSystemBrushes();
// The brushes of the system colours are the kernel's to renew; the call is counted.
void WndUtilRebuildSystemBrushes();

// A callable form of a window, dialog or enumeration procedure, to be freed after its last use.
void WndUtilCountThunk(int32_t change);
template <class Procedure>
Procedure* WndUtilMakeThunk(Procedure* procedure, ModuleHandle) {
  WndUtilCountThunk(1);
  return procedure;
}
template <class Procedure>
void WndUtilFreeThunk(Procedure* thunk) {
  if (thunk) WndUtilCountThunk(-1);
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

// For tests.
void WndUtilSetLook(int32_t themed, bool system_brushes);
void WndUtilSetDescriber(bool (*describer)(const void* address, CodePlace& place));  // null: the module's own
int32_t WndUtilLiveThunks();
uint32_t WndUtilBrushRebuilds();

}  // namespace siblings
