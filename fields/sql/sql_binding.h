// What the rest of fields/ knows of the fields that are bound to cursors.
#pragma once

#include <functional>

#include "fields/definitions/field.h"
#include "zqkrnl/fldsql.h"

// The field is about to go: no fetch marks it any more.
void ForgetBindingsOf(const _FldS& field);

// The query of FldSqlGetDefValF alone. When it has run, `take` gets its answer in db form: blank without a
// row, null after a failure.
using TakeDefault = std::function<void(const Slot* answer)>;
ResultCode QueryDefault(_DbConnectS* connection, const char16_t* sql, _FldS* field, const TakeDefault& take);
void PutDefault(const Slot* answer, _VsScrnS* screen, _FldS* field);  // what FldSqlGetDefValF does with it
