// What the searches share: the direct one, simple selections and those written in SQL.
#pragma once

#include <string>
#include <string_view>

#include "zqkrnl/base.h"

struct _FldS;

namespace search {

// Whether conditions on the field would let users guess what they may not see.
bool IsSecret(const _FldS& field);
// Whether users can search by the field: no secret, no memo, at most 240 characters, and of the main table.
bool IsOffered(_FldS* field);

// As statements write it; empty when there is none.
std::u16string TableOf(_FldS* field);
std::u16string KeyTableOf(const char16_t* group);  // that of its first key field
// Behind its table: another one of the statement may have a column of that name.
std::u16string ColumnOf(_FldS* field);

// The selection with one more condition, behind " WHERE " or, when it has one, behind " AND ". A side that
// holds an OR gets parentheses.
std::u16string WithCondition(std::u16string_view selection, std::u16string_view condition);

// Whether the value is a day: in a date's field, and where the time was left out.
bool IsDay(const _FldS& field);
// Writes the latter as a date's field shows it. False for any other value, which its validation completes.
bool CompleteDay(_FldS& field);
// A day is sought with all its hours. Both days are literals or inputs.
// Any sign but >= <= <> asks for the day itself.
std::u16string ConditionOnDay(const std::u16string& column, std::u16string_view sign,
                              const std::u16string& day, const std::u16string& next_day);

// The order of a search by that field: the record form's, or what kEventDirectSearch answers. The handler may
// delete the field.
std::u16string AskForOrder(_FldS* field);

}  // namespace search
