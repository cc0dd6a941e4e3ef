// What the library keeps for the whole process from its load on.
#pragma once

#include "zqkrnl/base.h"

// Whether the host can draw the themed look of windows.
bool ThemedLookIsThere();
