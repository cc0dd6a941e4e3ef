// The fields whose choice list is still the name of an atom, "@NAME". They are tried after each module that
// is loaded, and are few among many.
#pragma once

#include "fields/definitions/field.h"

// Returns the first such field that was made after the one with this unique id, or null.
_FldS* NextFieldNamingAnAtom(uint32_t after_unique_id);
