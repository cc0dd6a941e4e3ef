// Gives every test program a temporary folder that goes when the tests end. The dumps of internal errors and
// of dying children stay out of the user's own folder; a test that crashes leaves its dump there to be read.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/paths.h"
#include "platform/test_hooks.h"

namespace {

class OwnTemporaryFolder : public testing::Environment {
  void SetUp() override {
    // Tells the folder to death tests, which start the program again.
    constexpr const char* kVariable = "ZQ_TEST_TEMPORARY";
    if (!getenv(kVariable)) {
      made_ = "/tmp/zq-test-" + std::to_string(getpid());
      TearDown();
      setenv(kVariable, made_.c_str(), 1);
    }
    platform::SetTemporaryFolder(getenv(kVariable));
  }
  void TearDown() override {
    std::error_code ignored;
    if (!made_.empty()) std::filesystem::remove_all(made_, ignored);
  }

  std::string made_;
};
[[maybe_unused]] const testing::Environment* registered =
    testing::AddGlobalTestEnvironment(new OwnTemporaryFolder);

}  // namespace
