// A data instance for the length of a test: use it as the fixture of tests whose functions allocate.
#pragma once

#include <gtest/gtest.h>

#include "zqkrnl/mis.h"

class WithInstance : public testing::Test {
 protected:
  WithInstance() { MisInitTaskH(nullptr, nullptr, nullptr); }
  ~WithInstance() override { MisCleanUpTaskV(0); }
};
