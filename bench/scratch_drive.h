// A drive on an empty folder, which is removed when the object goes.
#pragma once

#include <filesystem>

#include "platform/paths.h"
#include "platform/test_hooks.h"

class ScratchDrive {
 public:
  explicit ScratchDrive(char16_t letter) {
    char name[] = "/tmp/zq-bench-XXXXXX";
    folder_ = std::filesystem::canonical(mkdtemp(name));
    platform::SetDrive(letter, folder_.string());
  }
  ~ScratchDrive() { std::filesystem::remove_all(folder_); }
  ScratchDrive(const ScratchDrive&) = delete;

  // Returns the host's path of a file in the drive's root.
  std::filesystem::path operator/(const std::string& name) const { return folder_ / name; }

 private:
  std::filesystem::path folder_;
};
