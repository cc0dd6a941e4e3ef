// Values that their field could not give back as they were fetched: texts and decimals beyond its size, the
// time in a date's column, the day in a time's, an impossible date, blanks at the end, an empty text. The
// field keeps what was fetched beside its db form, and lines take it along. A statement that binds the field
// writes that back, until the field gets another value. Documents take it along, too.
//
// Lists and documents that keep only screen forms keep in the same way what these do not show.
#pragma once

#include "zqkrnl/fldtypes.h"

// Keeps what was fetched. It is called after FldSetDbValFetchedV. The bytes are copied; only the database
// interface knows what they mean.
ZQ_API void FldKeepWholeDbValV(_FldS* field, const void* whole, uint32_t size);
// Returns the bytes that FldKeepWholeDbValV has kept, which stay the field's, or null when the db form is all
// there is. With the size 0 there was more, and nobody knows it any longer.
ZQ_API const void* FldGetWholeDbValP(const _FldS* field, uint32_t* size);
