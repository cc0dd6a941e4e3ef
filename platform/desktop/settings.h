// Settings of the desktop: one text file in the user's configuration folder, zqkrnl/desktop.ini. It may be
// missing, and so may everything in it.
//
//   [Printing]
//   RawPrinter=/dev/usb/lp0
//   [Printer Archive]
//   Folder=/srv/archive
//   Paper=A4
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

#pragma GCC visibility push(hidden)

struct SettingsSection {
  std::string name;
  std::map<std::string, std::string, std::less<>> values = {};

  std::string_view Text(std::string_view key, std::string_view otherwise = {}) const;
  int Number(std::string_view key, int least, int most, int otherwise) const;
};
// In their order, as the file is now.
std::vector<SettingsSection> ReadDesktopSettings();
std::string DesktopSetting(std::string_view section, std::string_view key);  // empty: not set

// "XDG_DATA_HOME" and ".local/share", for example. Empty when the user has no home.
std::string UserFolder(const char* variable, std::string_view below_home);

#pragma GCC visibility pop

}  // namespace platform
