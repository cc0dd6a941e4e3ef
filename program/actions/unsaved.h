// A record action whose work did not last.
#pragma once

#include "program/runtime/instance.h"

namespace actions {

// The database has taken it back. The selection buffer becomes what it was, and a record that was saved
// counts as changed again, or as new, with all that the form holds.
void ReturnToUnsaved(RecordChange change);
// Its own row is saved: only what was taken back counts as changed again.
void ReturnLinesToUnsaved(const RecordChange& change);

}  // namespace actions
