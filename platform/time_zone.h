#pragma once

#include <string>

namespace platform {

// That of the local time (clock.h), such as "Europe/Paris". Empty when the host does not tell.
std::string GetTimeZoneName();

}  // namespace platform
