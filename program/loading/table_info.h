// The records behind zqkrnl/prgtables.h. Names are trimmed and in upper case; nothing moves once it is made.
#pragma once

#include <deque>
#include <string>

#include "zqkrnl/prgtables.h"

struct _TblInfoColS {
  std::u16string name, physical;
};

struct _TblInfoS {
  static constexpr uint32_t kMostSystem = 16, kMostName = 30, kMostPhysicalName = 240;

  std::u16string system, table;
  std::deque<_TblInfoColS> columns;  // by position
};

// In the order of their making; null without a data instance.
std::deque<_TblInfoS>* KnownTables();
