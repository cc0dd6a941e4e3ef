// The program's modules with their version data: as a list, in a list view, in a dialog.
#pragma once

#include "zqkrnl/base.h"

// Reads the version data of a file. Returns false when it has none. Each output may be null; it starts empty
// and is cut to its size.
ZQ_API bool WutGetModuleVerInfoB(const char16_t* file, char16_t* company, uint32_t company_size,
                                 char16_t* description, uint32_t description_size, char16_t* version,
                                 uint32_t version_size);

// The texts have at most 255 characters and lie after the node.
struct _ModuleVerInfoS {
  const char16_t *name, *company, *description, *version;
  _ModuleVerInfoS* next;
  bool is_kernel_block;  // it then ends with its data instance at the latest
};
// Lists the modules loaded in the process, by their full paths; or the programs and libraries in and below
// the folder of the product's modules, by their paths from there. Returns null for none. It works without a
// data instance, too.
ZQ_API _ModuleVerInfoS* WutBuildModuleVerInfoPt(bool of_process);
ZQ_API void WutFreeModuleVerInfoV(_ModuleVerInfoS* list);

// Returns a list view with the columns name, company, version and description that fills its parent, or null.
ZQ_API WindowHandle WutCreateVerInfoListViewH(WindowHandle parent, int32_t id);
ZQ_API void WutInitVerInfoListViewV(WindowHandle list_view);  // gives it those columns
ZQ_API void WutFillVerInfoListViewV(WindowHandle list_view, const _ModuleVerInfoS* list);  // copies the texts

// Returns 1 when the user has closed the dialog, else -1.
ZQ_API int32_t WutShowVerInfoDlgBoxV(WindowHandle owner, bool of_process);
ZQ_API int64_t WutShowVerInfoDlgProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
