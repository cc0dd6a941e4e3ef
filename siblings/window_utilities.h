// Window utilities: code addresses, the product's version, up-down controls.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

struct CodePlace {
  char16_t module[64];
  uint32_t section;  // number of the loaded segment, from 1
  uint32_t offset;   // in the section
};
// Finds the module and section that hold an address. Returns false when none does. It is called from inside
// the kernel's allocator, and so uses no memory.
bool WndUtilDescribeAddress(const void* address, CodePlace& place);

// Writes the version text of the kernel's file, or an empty text when it has none.
void WndUtilGetProductVersion(char16_t* buffer, uint32_t size);

// Puts an up-down control at the right of an edit, as a child of the same parent: its arrows step the edit's
// number within the range. Returns the control, or null.
WindowHandle WndUtilAttachUpDown(WindowHandle edit, uint32_t id, int32_t lowest, int32_t highest);

}  // namespace siblings
