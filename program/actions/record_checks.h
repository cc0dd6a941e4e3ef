// What is asked of the record shown before it is written.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;

namespace actions {

// The record's fields of that class (fldvalid.h). kInvalidValue has been shown, and its field has the focus.
ResultCode ValidateRecordFields(uint32_t field_class);
// These, then its lines. Those of the list form fail with kAlreadyShown.
ResultCode ValidateRecord(uint32_t field_class);

// The user has typed into a field. Who may not save the record hears it once, before he has done more in
// vain.
void NoteTyping(_FldS* field);

// As PrgChkBeforeCardChgF, but what was saved before may still be undone.
ResultCode SettleChanges(_FldS* except);

// The first part of its key that has no value, or null. CardVChkKeyChgF does not count that as a change.
_FldS* EmptyKeyPart();
// Whether inserting would copy the record shown, to which the database gives another number.
bool WouldCopyRecord();
// Whether the table says that it has no row with the key that the form holds, if that is whole.
bool IsRecordGone();

}  // namespace actions
