// The records behind zqkrnl/prgtables.h. Case and quotes do not matter when one is sought by a name. Each
// keeps its address.
#pragma once

#include <deque>
#include <string>

#include "zqkrnl/prgtables.h"

struct _TblInfoColS {
  std::u16string name;      // in upper case, without quotes
  std::u16string physical;  // as the database calls it
};

struct _TblInfoS {
  static constexpr uint32_t kMostSystem = 16, kMostName = 30, kMostPhysicalName = 240;

  std::u16string system, table;
  std::deque<_TblInfoColS> columns;  // by position
};

// Returns the known tables in the order of their making, or null without a data instance.
std::deque<_TblInfoS>* KnownTables();
