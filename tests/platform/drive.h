// Gives tests that work with files a drive D: of their own. The process's current folder is its root.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {

class DriveTest : public testing::Test {
 protected:
  void SetUp() override {
    char name[] = "/tmp/drive-XXXXXX";
    // mkdtemp writes the final name into the array, and canonical resolves links in it.
    folder_ = std::filesystem::canonical(mkdtemp(name));
    SetDrive(u'D', folder_.string());
    ASSERT_TRUE(SetCurrentDirectoryW(u"D:\\"));
  }
  void TearDown() override {
    // The list must be empty: whatever a test leaves for ResetAll to report makes that test fail
    // here.
    EXPECT_EQ(ResetAll(), std::vector<std::string>());
    std::filesystem::remove_all(folder_);
  }
  void Write(const std::string& name, const std::string& content) {
    std::filesystem::create_directories((folder_ / name).parent_path());
    std::ofstream(folder_ / name, std::ios::binary) << content;
  }
  std::string Read(const std::string& name) {
    std::ifstream file(folder_ / name, std::ios::binary);
    // This text tells a missing file from an empty one, which reads as "".
    if (!file) return "(missing)";
    return std::string(std::istreambuf_iterator<char>(file), {});
  }
  bool Exists(const std::string& name) {
    // symlink_status does not follow a link, so a link whose target is gone still counts as
    // existing.
    return std::filesystem::exists(std::filesystem::symlink_status(folder_ / name));
  }

  std::filesystem::path folder_;
};

}  // namespace platform
