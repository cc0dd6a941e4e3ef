// Paths ("C:\folder\name.ext", at most kMostPathLength characters), folders and walks through them.
#pragma once

#include "zqkrnl/base.h"

// Makes a folder and every missing one above it. Returns 0, kAlreadyExists when it exists (or access is
// denied), else kBadParameter.
ZQ_API ResultCode WutMakeDirF(const char16_t* folder);

struct _FindDataS {
  uint32_t attributes;
  uint32_t creation[2], access[2], write[2];  // low half first; steps of 100 nanoseconds since 1601 (UTC)
  uint32_t size_high, size_low;
  uint32_t reserved[2];
  char16_t name[kMostPathLength];
  char16_t short_name[14];
};
// This is called for a file. It returns 0 to end the walk.
using WutFileFunc = int32_t (*)(void* context, const char16_t* path, const _FindDataS* found);

// Calls back for the files in the folder part of a path, so a folder is written with its last "\". With
// `extensions` ("exe,dll") only for files whose extension ends one of the list's; without, and when it
// recurses, also for each folder, after its content. Returns the callback's last answer; 1 when it was never
// called.
ZQ_API int32_t WutExecOnFileV(const char16_t* path, bool recurse, const char16_t* extensions,
                              WutFileFunc callback, void* context);

ZQ_API bool WutIsPathRelativeB(const char16_t* path);  // has no drive and does not begin at a root

// These tell where a file outside the base folder itself may lie.
enum : uint32_t {
  kRelativeInside = 1,
  kRelativeAbove = 2,
  kRelativeWithCommonFolder = 4,
  kRelativeAnywhere = 8,  // on the same drive
};
// Both return false, with an empty output, when there is no such path or it does not fit.
ZQ_API bool WutMakePathRelativeB(const char16_t* file, const char16_t* base_folder, uint32_t flags,
                                 char16_t* output, uint32_t size);
ZQ_API bool WutMakePathAbsoluteB(const char16_t* relative, const char16_t* base_folder, char16_t* output,
                                 uint32_t size);
