// What the searches share: the direct one, simple selections and those written in SQL.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "zqkrnl/base.h"

struct _FldS;

namespace search {

// Returns whether conditions on the field would let users guess what they may not see.
bool IsSecret(const _FldS& field);
// Returns whether users can search by the field: no secret, no memo, at most 240 characters, and of the main
// table.
bool IsOffered(_FldS* field);

// Returns the field's table as statements write it; empty when there is none.
std::u16string TableOf(_FldS* field);
std::u16string KeyTableOf(const char16_t* group);  // the table of the group's first key field
// Returns the field's column with the table in front: another table of the statement may have a column of
// that name.
std::u16string ColumnOf(_FldS* field);

// Returns the selection with one more condition, after " WHERE " or, when it has one already, after " AND ".
// A side that holds an OR gets parentheses.
std::u16string WithCondition(std::u16string_view selection, std::u16string_view condition);

// Returns whether the value is a day: in a date's field, and where the time was left out.
bool IsDay(const _FldS& field);
// Writes a day without a time as a date's field shows it. Returns false for any other value, which its
// validation completes.
bool CompleteDay(_FldS& field);

// Returns whether the value stands for more than one moment: a day for all its hours, and another moment for
// its whole second, unless its row has told all of it.
bool IsSpan(const _FldS& field);
// Returns the beginning of the next day, or of the next second, by the value's db form. There is none after
// the last of all days.
std::optional<_DatePacketS> EndOfSpan(const _FldS& field);
// Returns the condition for a comparison with a span. `begins` says that a column's value is not before the
// span, `ends` that it is not after it. Any sign but >= <= <> asks for the span itself.
std::u16string ConditionOnSpan(std::u16string_view sign, const std::u16string& begins,
                               const std::u16string& ends);

// Returns the order of a search by that field: the record form's, or what kEventDirectSearch returns. The
// handler may delete the field.
std::u16string AskForOrder(_FldS* field);

}  // namespace search
