// What the cards use of the SQL of group instances, beside zqkrnl/cardsql.h and zqkrnl/ginstdb.h.
#pragma once

#include <string>

#include "zqkrnl/cardsql.h"
#include "zqkrnl/ginstdb.h"

namespace rowsets {

// The masters whose keys the statements of a card group name, as the builders take them: from the nearest
// card group with a broken key, or from the root, down to its father. Empty for null.
std::u16string AncestorList(_CardGrpS* card_group);

// Reads a new child for the delayed read: as GinstReadCardF with errors shown, but without the events of a
// card and without emptying the error list. A record without a row is no failure. The masters' keys are taken
// from the fields as they are.
ResultCode ReadDelayedChild(_GrpInstS* child);

}  // namespace rowsets
