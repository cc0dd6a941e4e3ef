// What the edit window asks its user. The owner may be gone when a call returns.
#pragma once

#include <optional>
#include <string>

#include "platform/desktop/graphics.h"

namespace siblings::editor {

struct Search {
  std::u16string sought, replacement;
  bool matches_case = false;
};

// Each proposes what it is given, and returns nothing when the user cancels.
std::optional<Search> AskForSearch(platform::Handle owner, Search search, bool with_replacement);
std::optional<platform::LogFont> AskForFont(platform::Handle owner, platform::LogFont font);

}  // namespace siblings::editor
