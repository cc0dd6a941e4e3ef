// Bringing the platform back to its defaults within a test.
#pragma once

#include <string>
#include <vector>

namespace platform {

// Answers what was left open, and is closed now: files, events, global blocks, menus, channels.
std::vector<std::string> ResetAll();

}  // namespace platform
