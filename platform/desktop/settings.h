// Settings of the desktop: one text file in the user's configuration folder, zqkrnl/desktop.ini. It may be
// missing, and so may everything in it.
//
//   [Screen]
//   Viewer=1
//   Monitors=0,0,1600,900; 1600,0,1280,1024    x, y, width, height; the primary one first
//   BaseUnits=8,16
//   Scale=150                                  percent; else as the desktop shows its letters
//   Dark=1                                     0: light; else as the desktop is
//   [Windows]                                  written when a program's main window closes
//   sample=100 60 1024 768 0                   x, y, width, height, 1 when it is maximised
//   [Colors]
//   15=236,236,236                             number of the system colour = red, green, blue
//   [Buttons]
//   Yes=&Oui                                   of message boxes: OK, Cancel, Abort, Retry, Ignore, Yes, No
//   [Printing]
//   RawPrinter=/dev/usb/lp0
//   [Printer Archive]
//   Folder=/srv/archive
//   Paper=A4
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/desktop/geometry.h"

namespace platform {

#pragma GCC visibility push(hidden)

std::vector<std::u16string> DesktopSections();  // in their order, as the file is now
std::string DesktopSetting(std::u16string_view section, std::u16string_view key);  // empty: not set
// Returns the number within its limits, or `otherwise` for what is no number.
int DesktopNumber(std::u16string_view section, std::u16string_view key, int least, int most, int otherwise);
// Reads a list such as "8, 16", and returns nothing when there is anything else than numbers.
std::vector<int> DesktopNumbers(std::u16string_view section, std::u16string_view key);
std::vector<Rect> MonitorsFromSettings();
bool ChangeDesktopSetting(const std::u16string& section, const char16_t* key, std::string_view value);

// Returns the folder that a variable such as "XDG_DATA_HOME" names, else one like ".local/share" below the
// user's home. It is empty when the user has no home.
std::string UserFolder(const char* variable, std::string_view below_home);

#pragma GCC visibility pop

}  // namespace platform
