// What the rest of the room knows of the fields that are bound to cursors.
#pragma once

#include "fields/field.h"

// The field is about to go: no fetch marks it any more.
void ForgetBindingsOf(const _FldS& field);
