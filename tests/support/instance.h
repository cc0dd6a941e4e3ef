// Data instances for tests whose functions allocate: one for a scope, and a fixture that has one.
#pragma once

#include <gtest/gtest.h>

#include "zqkrnl/mis.h"

struct DataInstance {
  DataInstance() { MisInitTaskH(nullptr, nullptr, nullptr); }
  ~DataInstance() { MisCleanUpTaskV(0); }
  DataInstance(const DataInstance&) = delete;
};

class WithInstance : public testing::Test {
  DataInstance instance_;
};
