// Fields and SQL: statements that are bound to fields, joins, and choice lists.
#pragma once

#include "zqkrnl/fldtypes.h"

struct _FVSqlS;

// The field keeps a copy; null removes its list.
ZQ_API ResultCode FldChgChoiceListF(_FldS* field, const char16_t* list);
// Binds the statement's input variables to fields of the named groups; answers the number of failures.
ZQ_API uint32_t FldBindFVSqlVarOldWayU(_FVSqlS* statement, const char16_t* groups, uint32_t search_mode,
                                       uint32_t show_messages);
