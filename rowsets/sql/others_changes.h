// Nobody's words are wiped out unseen. Two people who change different columns of a row keep each other's
// work. Of the same column, the later save is refused once, with the value that it would replace:
//
//   a person types         the value counts as typed, until somebody else writes another one (StoredValue)
//   the line is tracked    what its row held is kept, since the line as it is stored still tells it
//   the kernel's UPDATE    asks the row for the typed columns first, and is refused when others have changed
//                          them. What they hold now counts as read
//
// What was not read, or was copied from elsewhere, nobody can compare.
//
// Nor is a text cut unseen. Who has typed into one of which the field shows only the beginning is told at the
// first save, and the next one writes what is shown.
//
// Nor does anything go with a deleted line that somebody else has given to another master meanwhile.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "rowsets/instances/instance.h"
#include "rowsets/sql/errors.h"
#include "siblings/database.h"

namespace rowsets {

// Of an active instance, into whose current line a person has typed, before that is stored.
void KeepReadValues(_GrpInstS& instance);

// Of a field's current line; or null.
const ReadValue* FindReadValue(const _FldS& field);
// Gives the field the db form that its row holds. The screen form stays as it is.
void PutBackDbForm(_FldS& field, const ReadValue& read);

struct TypedColumn {
  FieldRef field;
  ReadValue read;
};

// `open` opens a SELECT with that text, on the connection, and binds its inputs. `from` is what follows its
// columns. Leaves in `changes` those that hold something else than what was read, and not what was typed
// either, with their values. Fails, to be reported of `row`, where somebody goes on keeping the row: he may
// be changing it.
ResultCode FindOthersChanges(
    siblings::DbCursor& row, const siblings::ReadBeforeWrite& until_written,
    const std::vector<TypedColumn>& columns, const std::u16string& from,
    const std::function<ResultCode(siblings::DbCursor& row, const char16_t* select)>& open,
    std::vector<TypedColumn>& changes);
// Into the error list, and to the user if that is wanted. Answers the code of the refusal.
ResultCode TellOthersChanges(const ErrorSource& source, const std::vector<TypedColumn>& changes, bool show);

// Leaves the texts of which the field shows only the beginning, and nobody has told that yet.
void KeepCutTexts(std::vector<TypedColumn>& columns);
ResultCode TellCutTexts(const ErrorSource& source, const std::vector<TypedColumn>& texts,
                        bool show);  // as above

class Write;
// Whether what a person has typed into the current line may be written, into its row or that of a copy.
bool MayCutTexts(Write& write);
// Whether that UPDATE of the kernel may set these fields in the current line. Where others have changed what
// a person has typed over, the write is refused. `until_written` has to live until the UPDATE has run.
bool MayReplace(Write& write, const std::vector<const _FldS*>& fields, const std::u16string& update,
                std::optional<siblings::ReadBeforeWrite>& until_written);

// Whether the kernel's DELETE would find the row of the line in the fields. Nobody moves that then, as long
// as `until_deleted` lives. False after a failure.
bool FindRowToDelete(Write& write, std::optional<siblings::ReadBeforeWrite>& until_deleted, bool& is_there);

}  // namespace rowsets
