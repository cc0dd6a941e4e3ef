// Nobody's words are wiped out unseen. Two people who change different columns of a row keep each other's
// work. When they change the same column, the later save is refused once, with the value that it would
// replace:
//
//   a person types         the value counts as typed, until somebody else writes another one (StoredValue)
//   the line is tracked    what its row held is kept, since the line as it is stored still tells it
//   the kernel's UPDATE    asks the row for the typed columns first, and is refused when others have changed
//                          them. What they hold now counts as read
//
// What was not read, or was copied from elsewhere, nobody can compare.
//
// No text is cut unseen either. When a field shows only the beginning of a text, and a person has typed into
// it, the first save tells him so, and the next one writes what is shown.
//
// And when somebody else has given a deleted line to another master meanwhile, nothing below it is deleted.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "rowsets/instances/instance.h"
#include "rowsets/sql/errors.h"
#include "siblings/database.h"

namespace rowsets {

// Keeps what the row of the current line held. This is done when a person has typed into the line, before it
// is stored. The instance is active.
void KeepReadValues(_GrpInstS& instance);

// Returns what the row of the current line held in the field, or null.
const ReadValue* FindReadValue(const _FldS& field);
// Gives the field the db form that its row holds. The screen form stays as it is.
void PutBackDbForm(_FldS& field, const ReadValue& read);

struct TypedColumn {
  FieldRef field;
  ReadValue read;
};

// Asks a row for the columns that a person has typed into. Adds those to `changes`, with their values, that
// hold neither what was read nor what was typed. `open` opens a SELECT with that text, on the connection, and
// binds its inputs; `from` is what follows its columns. Fails, to be reported for `row`, where somebody else
// keeps the row locked: he may be changing it.
ResultCode FindOthersChanges(
    siblings::DbCursor& row, const siblings::ReadBeforeWrite& until_written,
    const std::vector<TypedColumn>& columns, const std::u16string& from,
    const std::function<ResultCode(siblings::DbCursor& row, const char16_t* select)>& open,
    std::vector<TypedColumn>& changes);
// Enters the changes in the error list, and tells the user if that is wanted. Returns the code of the
// refusal.
ResultCode TellOthersChanges(const ErrorSource& source, const std::vector<TypedColumn>& changes, bool show);

// Removes all columns but the texts of which the field shows only the beginning, where that has not been told
// yet.
void KeepCutTexts(std::vector<TypedColumn>& columns);
ResultCode TellCutTexts(const ErrorSource& source, const std::vector<TypedColumn>& texts,
                        bool show);  // as above

class Write;
// Returns whether the current line may be written, into its row or that of a copy. It is refused once when a
// person has typed into a text of which the field shows only the beginning.
bool MayCutTexts(Write& write);
// Returns whether an UPDATE of the kernel may set these fields in the current line. Where others have changed
// what a person has typed over, the write is refused. `until_written` has to live until the UPDATE has run.
bool MayReplace(Write& write, const std::vector<const _FldS*>& fields, const std::u16string& update,
                std::optional<siblings::ReadBeforeWrite>& until_written);

// Finds out whether the kernel's DELETE would find the row of the line in the fields. If so, nobody else can
// move the row as long as `until_deleted` lives. Returns false after a failure.
bool FindRowToDelete(Write& write, std::optional<siblings::ReadBeforeWrite>& until_deleted, bool& is_there);

}  // namespace rowsets
