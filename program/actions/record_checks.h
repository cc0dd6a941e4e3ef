// What is asked of the record shown before it is written.
#pragma once

#include "zqkrnl/base.h"

namespace actions {

// The record's fields of that class (fldvalid.h). kInvalidValue has been shown, and its field has the focus.
ResultCode ValidateRecordFields(uint32_t field_class);
// These, then its lines. Those of the list form fail with kAlreadyShown.
ResultCode ValidateRecord(uint32_t field_class);

// Whether the user has emptied a part of the key, which CardVChkKeyChgF does not count as a change.
bool IsKeyBlanked();
// Whether the table says that it has no row with the key that the form holds.
bool IsRecordGone();

}  // namespace actions
