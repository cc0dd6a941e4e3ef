// What connections by name and their dialogs share.
#pragma once

#include "zqkrnl/connection.h"

// Returns whether the entry can be used with this password: it has none of its own, or this one. Null is no
// password.
bool OpensEntry(const _CatEntryS& entry, const char16_t* password);
