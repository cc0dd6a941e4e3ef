// Values that a fetch had to cut: a text longer than its field, the time in a date's column, the day in a
// time's. Writing them back would cut what the table holds, so an UPDATE of the kernel's own leaves them out.
#pragma once

#include "zqkrnl/fldtypes.h"

// The field's db form is only a part of what was fetched. That is remembered until the data instance ends.
ZQ_API void FldNoteDbValCutV(_FldS* field);
// Whether the field is unchanged and holds such a value. Its db form is brought up to date for the answer.
ZQ_API bool FldHoldsCutDbValB(_FldS* field);
