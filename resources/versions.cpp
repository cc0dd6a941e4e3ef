// The data resources that every master record takes over: eight 16-bit values each, low byte first. Both
// begin with the generation of the kernel, the 8.0 in the name of its library.
#include "platform/modules.h"

namespace {

constexpr uint8_t kVersions[16] = {8, 0, 0, 0};

[[gnu::constructor]] void RegisterVersions() {
  platform::RegisterDataResource(nullptr, u"#2000", kVersions);
  platform::RegisterDataResource(nullptr, u"#2001", kVersions);
}

}  // namespace
