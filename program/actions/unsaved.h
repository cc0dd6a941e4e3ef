// What the program does when a record action did not last.
#pragma once

#include "program/runtime/instance.h"

namespace actions {

// Makes up for a change that the database has taken back. The selection buffer becomes what it was, and a
// record that was saved counts as changed again, or as new, with all that the form holds.
void ReturnToUnsaved(RecordChange change);
// Makes up for a change whose record is stored, but whose lines in another database were taken back. Only
// these lines count as changed again.
void ReturnLinesToUnsaved(const RecordChange& change);

}  // namespace actions
