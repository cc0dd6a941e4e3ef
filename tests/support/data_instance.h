// Starts a data instance for a scope, since functions that allocate need one. The headers of what most tests
// see and change come with it.
#pragma once

#include <unistd.h>

#include <cstdio>
#include <string>

#include "platform/code_page.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "siblings/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/script_events.h"
#include "tests/support/settings.h"
#include "zqkrnl/mis.h"

// The data instance has a settings file of its own, which exists only once something is written to it, and
// the same locale on every machine.
class DataInstance {
 public:
  // `settings` are lines of the general section, such as "LANGUE=1\nCHKHEAP=0".
  explicit DataInstance(const std::string& settings) { Start(settings); }
  DataInstance() { Start({}); }
  ~DataInstance() {
    MisCleanUpTaskV(0);
    std::remove(host_path_.c_str());
  }
  DataInstance(const DataInstance&) = delete;

 private:
  void Start(const std::string& settings) {
    char16_t folder[261] = {};
    platform::GetTempPathW(261, folder);
    std::u16string path = folder + platform::Utf16("settings-" + std::to_string(gettid()) + ".ini");
    host_path_ = platform::ToHostPath(path, platform::PathUse::kAsWritten).path;
    std::remove(host_path_.c_str());  // a test that crashed may have left one
    if (std::FILE* file = settings.empty() ? nullptr : std::fopen(host_path_.c_str(), "w")) {
      std::fprintf(file, "[WEXHOLM]\n%s\n", settings.c_str());
      std::fclose(file);
    }
    MisInitTaskH(nullptr, path.c_str(), nullptr);
    UseDateLocale(1, u'/', u':');
    UseNumberLocale(u"$", u'.', u',');
  }

  std::string host_path_;
};
