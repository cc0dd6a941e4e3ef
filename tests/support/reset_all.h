// Brings the platform back to its defaults within a test.
#pragma once

#include <string>
#include <vector>

namespace platform {

// Returns what was left open, and closes it: files, events, global blocks, menus, channels.
std::vector<std::string> ResetAll();

}  // namespace platform
