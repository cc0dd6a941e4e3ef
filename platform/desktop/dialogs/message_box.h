// A message box for callers who know the user's language.
#pragma once

#include "platform/desktop/desktop.h"
#include "platform/desktop/resource.h"

namespace platform {

// Works like MessageBoxW. `language` is that of the buttons, unless the user's settings name them.
int32_t MessageBoxIn(Language language, Handle owner, const char16_t* text, const char16_t* title,
                     uint32_t style);

}  // namespace platform
