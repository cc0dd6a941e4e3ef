// Values that their field could not give back as they were fetched: texts and decimals beyond its size, the
// time in a date's column, the day in a time's, an impossible date, blanks at the end, an empty text. The
// field keeps what was fetched beside its db form, and lines take it along. A statement that binds the field
// writes that back, until the field gets another value. Documents take it along, too.
//
// Lists and documents that keep screen forms only hold what these do not show in the same way.
#pragma once

#include "zqkrnl/fldtypes.h"

// Behind FldSetDbValFetchedV. The bytes are copied; what they mean is the database interface's business.
ZQ_API void FldKeepWholeDbValV(_FldS* field, const void* whole, uint32_t size);
// Null when the db form is all there is. Size 0: there is more, and nobody knows it any longer. The bytes are
// the field's.
ZQ_API const void* FldGetWholeDbValP(const _FldS* field, uint32_t* size);
