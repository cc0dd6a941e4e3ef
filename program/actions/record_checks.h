// What is asked of the record shown before it is written.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;
namespace siblings {
struct Form;
}

namespace actions {

// Validates the record's fields of that class (fldvalid.h). On kInvalidValue the user has been told, and the
// field has the focus.
ResultCode ValidateRecordFields(uint32_t field_class);
// Validates the record's fields of that class, and then its lines. Returns kAlreadyShown for an invalid line
// of the list form.
ResultCode ValidateRecord(uint32_t field_class);

// What has become of the user's changes before a record is left.
enum class Outcome { kNothingChanged, kSaved, kDropped, kStays };
// Asks the user once about what he has changed; every way out of a record leads through this. What is dropped
// still stands in the form, and what was saved before may still be undone.
Outcome SettleChanges(bool is_search = false);
// Asks about unsaved changes before the record is left, as PrgChkBeforeCardChgF does. Before a search the
// question says so, and Yes is not its default. The text in `except`, which may be null, was typed to search
// by it, and is no change of the record. With `may_be_change` it is asked about, too.
ResultCode MayLeaveRecord(_FldS* except, bool is_search, bool may_be_change = false);
siblings::Form* FormOf(const _FldS& field);  // the list form, or else the record form
// Replaces a text that was typed to search by it with what the record has in that field. No event tells of a
// change.
void TakeOutOfRecord(_FldS& field);

// Notes that the user has typed into a field. If he may not save the record, he is told so once, before he
// has done more in vain.
void NoteTyping(_FldS* field);

// Returns the first part of the record's key that has no value, or null. CardVChkKeyChgF does not count that
// as a change.
_FldS* EmptyKeyPart();
// Returns whether inserting would copy the record shown, to which the database gives another number.
bool WouldCopyRecord();
// Returns whether the table says that it has no row with the key that the form holds, if that is whole.
bool IsRecordGone();

}  // namespace actions
