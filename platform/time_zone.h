#pragma once

#include <string>

namespace platform {

// Returns the name of the local time's zone (clock.h), such as "Europe/Paris", or nothing when the host does
// not tell.
std::string GetTimeZoneName();

}  // namespace platform
