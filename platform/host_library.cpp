/*
 * Turns the name of a library that the build knows into its file and loads that; any other name is
 * the file itself.
 */
#include "platform/host_library.h"

#include <string_view>

namespace platform {

std::string_view HostLibrary::FileOf(std::string_view name) {
  static constexpr std::string_view kBuiltWith[][2] = {ZQ_BUILT_WITH};  // names and files
  for (const auto& [known, file] : kBuiltWith)
    if (name == known) return file;
  return name;
}

HostLibrary::HostLibrary(const char* name)
    : file_(dlopen(FileOf(name).data(), RTLD_NOW | RTLD_LOCAL)), is_complete_(file_) {}

}  // namespace platform
