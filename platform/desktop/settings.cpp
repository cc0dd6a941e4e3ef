#include "platform/desktop/settings.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "platform/codepage.h"
#include "platform/profile.h"

namespace platform {

std::string UserFolder(const char* variable, std::string_view below_home) {
  if (const char* folder = std::getenv(variable); folder && *folder == '/') return folder;
  std::string home;
  if (const char* folder = std::getenv("HOME"); folder && *folder == '/') {
    home = folder;
  } else {
    char buffer[4096];
    passwd entry, *found = nullptr;
    if (getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found) home = found->pw_dir;
  }
  return home.empty() ? home : home + "/" + std::string(below_home);
}

// Empty, and thus no file, when the user has no home.
static std::string SettingsFile() {
  const std::string folder = UserFolder("XDG_CONFIG_HOME", ".config");
  return folder.empty() ? folder : folder + "/zqkrnl/desktop.ini";
}

std::vector<std::u16string> DesktopSections() { return ListProfileSections(SettingsFile()); }

std::string DesktopSetting(std::u16string_view section, std::u16string_view key) {
  return Utf8(ReadProfile(SettingsFile(), section, key));
}

int DesktopNumber(std::u16string_view section, std::u16string_view key, int least, int most, int otherwise) {
  const std::string text = DesktopSetting(section, key);
  int number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool is_number = error == std::errc() && end == text.data() + text.size();
  return is_number ? std::clamp(number, least, most) : otherwise;
}

}  // namespace platform
