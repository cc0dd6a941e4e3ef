// What the rest of fields/ knows of the fields that are bound to cursors.
#pragma once

#include <functional>

#include "fields/definitions/field.h"
#include "zqkrnl/fldsql.h"

// Call this before a field is deleted, so that no fetch touches it any more.
void ForgetBindingsOf(const _FldS& field);

using TakeDefault = std::function<void(const Slot* answer)>;
// Runs the query of FldSqlGetDefValF, and no more. Then `take` gets the answer in db form: a blank one
// without a row, and null after a failure.
ResultCode QueryDefault(_DbConnectS* connection, const char16_t* sql, _FldS* field, const TakeDefault& take);
// Gives the field the answer, as FldSqlGetDefValF does. Returns why the field can't show it.
ResultCode PutDefault(const Slot* answer, _VsScrnS* screen, _FldS* field);
