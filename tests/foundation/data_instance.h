// Gives the calling thread a data instance for as long as the object lives.
#pragma once

#include "zqkrnl/mis.h"

struct DataInstance {
  DataInstance() { MisInitTaskH(nullptr, nullptr, nullptr); }
  ~DataInstance() { MisCleanUpTaskV(0); }
  DataInstance(const DataInstance&) = delete;
};
