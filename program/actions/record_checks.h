// What is asked of the record shown before it is written.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;
namespace siblings {
struct Form;
}

namespace actions {

// The record's fields of that class (fldvalid.h). kInvalidValue has been shown, and its field has the focus.
ResultCode ValidateRecordFields(uint32_t field_class);
// These, then its lines. Those of the list form fail with kAlreadyShown.
ResultCode ValidateRecord(uint32_t field_class);

// Every way out of a record leads through this: the user is asked once about what he has changed.
enum class Outcome { kNothingChanged, kSaved, kDropped, kStays };
// What is dropped still stands in the form, and what was saved before may still be undone.
Outcome SettleChanges(bool is_search = false);
// As PrgChkBeforeCardChgF. Before a search the question says so, and Yes is not its default.
ResultCode MayLeaveRecord(_FldS* except, bool is_search);
siblings::Form* FormOf(const _FldS& field);  // the list form, or else the record form
// A text that was typed to search by it gives way to what the record has in that field. Quietly.
void TakeOutOfRecord(_FldS& field);

// The user has typed into a field. Who may not save the record hears it once, before he has done more in
// vain.
void NoteTyping(_FldS* field);

// The first part of its key that has no value, or null. CardVChkKeyChgF does not count that as a change.
_FldS* EmptyKeyPart();
// Whether inserting would copy the record shown, to which the database gives another number.
bool WouldCopyRecord();
// Whether the table says that it has no row with the key that the form holds, if that is whole.
bool IsRecordGone();

}  // namespace actions
