#include "platform/desktop/settings.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <fstream>

namespace platform {
namespace {

std::string_view Trim(std::string_view text) {
  constexpr const char* kBlanks = " \t\r";
  const size_t start = text.find_first_not_of(kBlanks);
  return start == text.npos ? std::string_view()
                            : text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

}  // namespace

std::string_view SettingsSection::Text(std::string_view key, std::string_view otherwise) const {
  const auto found = values.find(key);
  return found == values.end() ? otherwise : found->second;
}

int SettingsSection::Number(std::string_view key, int least, int most, int otherwise) const {
  const std::string_view text = Text(key);
  int number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool is_number = error == std::errc() && end == text.data() + text.size();
  return is_number ? std::clamp(number, least, most) : otherwise;
}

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

std::vector<SettingsSection> ReadDesktopSettings() {
  std::vector<SettingsSection> sections;
  const std::string folder = UserFolder("XDG_CONFIG_HOME", ".config");
  if (folder.empty()) return sections;
  std::ifstream file(folder + "/zqkrnl/desktop.ini");
  for (std::string text; std::getline(file, text);) {
    const std::string_view line = Trim(text);
    const size_t equals = line.find('=');
    if (line.starts_with('[') && line.ends_with(']'))
      sections.push_back({std::string(Trim(line.substr(1, line.size() - 2)))});
    else if (!line.starts_with(';') && equals != line.npos && !sections.empty())
      sections.back().values.emplace(Trim(line.substr(0, equals)), Trim(line.substr(equals + 1)));
  }
  return sections;
}

std::string DesktopSetting(std::string_view section, std::string_view key) {
  for (const SettingsSection& found : ReadDesktopSettings())
    if (found.name == section && found.values.contains(key)) return found.values.find(key)->second;
  return {};
}

}  // namespace platform
