// What the program does when a record action did not last.
#pragma once

#include "program/runtime/instance.h"

namespace actions {

// Makes up for a change that the database has taken back. The selection buffer becomes what it was, and a
// record that was saved counts as changed again, or as new, with all that the form holds.
void ReturnToUnsaved(RecordChange change);
// Does the same where the row of the record is stored, and only lines in another database were taken back.
// These alone count as changed again.
void ReturnLinesToUnsaved(const RecordChange& change);

}  // namespace actions
