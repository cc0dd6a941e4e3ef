// A data instance for a scope: functions that allocate need one.
#pragma once

#include "zqkrnl/mis.h"

struct DataInstance {
  DataInstance() { MisInitTaskH(nullptr, nullptr, nullptr); }
  ~DataInstance() { MisCleanUpTaskV(0); }
  DataInstance(const DataInstance&) = delete;
};
