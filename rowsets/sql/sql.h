// What the cards use of the SQL of group instances, beside zqkrnl/cardsql.h and zqkrnl/ginstdb.h.
#pragma once

#include <string>
#include <vector>

#include "zqkrnl/cardsql.h"
#include "zqkrnl/ginstdb.h"

namespace rowsets {

// Reads a new child for the delayed read: as GinstReadCardF with errors shown, but without the events of a
// card and without emptying the error list. A record without a row is no failure. The masters' keys are taken
// from the fields as they are.
ResultCode ReadDelayedChild(_GrpInstS* child);

using FieldSet = std::vector<const _FldS*>;
// Builds the kernel's own UPDATE for some fields only. It is empty when the kernel never sets any of them.
ResultCode BuildUpdate(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors,
                       const FieldSet& fields, char16_t** update);

// Returns whether the kernel's UPDATE, or the given one, would write a value that has not been sent.
bool HoldsUnsentValues(const _GrpInstS& instance);

// Returns whether the definitions name values that the database gives (given_values.cpp).
bool HasGivenValues(const KXGrp& group);
// Reads the values that the database gives to the rows of a tree, after its save and reset.
void ReadGivenValues(_GrpInstS& top);

// Builds the UPDATE that is needed when a row of `moved` gets another key, in the table of that group or of
// one below it: :O0, :O1 ... are the old values of its key fields, :N0, :N1 ... the new ones. It is empty
// when the table does not hold that key.
ResultCode BuildKeyUpdate(_CardGrpS& card_group, const KXGrp& moved, std::u16string& text);

}  // namespace rowsets
