// The record of a repository blob, for the code that loads and stores blobs.
#pragma once

#include "modules/loading/module.h"
#include "siblings/blobs.h"
#include "zqkrnl/vltblob.h"

// A repository blob. Its kernel block also holds its two texts, after this record.
struct _VltBlobS {
  static constexpr uint16_t kTag = 298;
  uint16_t tag;
  const char16_t *name, *description;
  _ModuleS* module;
  siblings::BlobHandle data;  // the record is one of its owners
  uint32_t language, bank;
  _VltBlobS *next, *previous, *shadowed;
  _VltBlobS *next_in_module, *previous_in_module;
};

// Internal errors: 0 to 9 of blobs in memory, from 10 of their storage.
constexpr uint32_t VltBlobPlace(uint16_t number) { return Place(Module::VLTBLOB, number); }
