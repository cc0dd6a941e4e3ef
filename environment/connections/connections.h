// What connections by name and their dialogs share.
#pragma once

#include "zqkrnl/connection.h"

// Whether the entry has no password of its own, or this is it. Null is no password.
bool OpensEntry(const _CatEntryS& entry, const char16_t* password);
