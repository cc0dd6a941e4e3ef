#include "platform/time_zone.h"

#include <cstdlib>
#include <filesystem>

// The host's zone is a file, and so may be the one that TZ names. The path of the file below the folder of
// all zones is the zone's name.
std::string platform::GetTimeZoneName() {
  const char* given = getenv("TZ");
  std::string name = given ? given : "/etc/localtime";
  if (name.starts_with(':')) name.erase(0, 1);
  if (name.empty()) return "UTC";
  if (!name.starts_with('/')) return name;
  constexpr std::string_view kFolder = "/zoneinfo/";
  std::error_code error;
  name = std::filesystem::canonical(name, error).string();
  const size_t folder = name.find(kFolder);
  return folder == name.npos ? "" : name.substr(folder + kFolder.size());
}
