#include "platform/desktop/settings.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "platform/code_page.h"
#include "platform/ini_file.h"
#include "platform/paths.h"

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

// Returns the path of the settings, which is empty, and thus names no file, when the user has no home.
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

std::vector<int> DesktopNumbers(std::u16string_view section, std::u16string_view key) {
  std::string text = DesktopSetting(section, key);
  std::ranges::replace_if(
      text, [](char c) { return c == ',' || c == ';'; }, ' ');
  std::istringstream words(text);
  std::vector<int> numbers;
  for (int number; words >> number;) numbers.push_back(number);
  return words.eof() ? numbers : std::vector<int>();
}

std::vector<Rect> MonitorsFromSettings() {
  constexpr int kFarthestEdge = 16384;
  const std::vector<int> numbers = DesktopNumbers(u"Screen", u"Monitors");
  if (numbers.size() % 4 != 0) return {};
  std::vector<Rect> monitors;
  for (size_t i = 0; i < numbers.size(); i += 4) {
    const Rect place = Rect{0, 0, Bounded(numbers[i + 2]), Bounded(numbers[i + 3])}.MovedBy(
        Bounded(numbers[i]), Bounded(numbers[i + 1]));
    if (place.IsEmpty() || Intersection(place, Rect{}.Shrunk(-kFarthestEdge, -kFarthestEdge)) != place)
      return {};
    monitors.push_back(place);
  }
  return monitors;
}

bool ChangeDesktopSetting(const std::u16string& section, const char16_t* key, std::string_view value) {
  const std::filesystem::path file = SettingsFile();
  std::error_code error;
  std::filesystem::create_directories(file.parent_path(), error);
  return !error && WritePrivateProfileStringW(section.c_str(), key, Utf16(value).c_str(),
                                              ToDrivePath(file.native()).c_str());
}

}  // namespace platform
