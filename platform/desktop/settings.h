// Settings of the desktop: one text file in the user's configuration folder, zqkrnl/desktop.ini. It may be
// missing, and so may everything in it.
//
//   [Printing]
//   RawPrinter=/dev/usb/lp0
//   [Printer Archive]
//   Folder=/srv/archive
//   Paper=A4
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

#pragma GCC visibility push(hidden)

std::vector<std::u16string> DesktopSections();  // in their order, as the file is now
std::string DesktopSetting(std::u16string_view section, std::u16string_view key);  // empty: not set
// `otherwise` for what is no number.
int DesktopNumber(std::u16string_view section, std::u16string_view key, int least, int most, int otherwise);

// "XDG_DATA_HOME" and ".local/share", for example. Empty when the user has no home.
std::string UserFolder(const char* variable, std::string_view below_home);

#pragma GCC visibility pop

}  // namespace platform
