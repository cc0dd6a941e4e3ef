// A fixture for tests whose functions allocate.
#pragma once

#include <gtest/gtest.h>

#include "tests/support/data_instance.h"

class WithInstance : public testing::Test {
  DataInstance instance_;
};
