// What was modified in a group instance and in the tree below it, whether that was allowed, and forgetting it
// after a save.
//
// The instance need not be active. A bad handle returns kBadHandle, 0 or false. Line 0 is the current one.
// Functions that tell what is modified first take note of what was typed into the fields, which splits a line
// whose key changed.
//
// An *empty new line* is an inserted current line that holds nothing but blanks and default answers.
#pragma once

#include "zqkrnl/base.h"

struct _GrpInstS;

enum : uint32_t { kHasChangedLines = 1, kHasInsertedLines = 2, kHasDeletedLines = 4 };
// Returns which of these the instance itself has; a lone empty new line does not count. Returns 0 for an
// instance that is not database-bound.
ZQ_API uint32_t GinstGetGInstStateU(_GrpInstS* instance);

// Returns whether anything below the instance is modified. With `without_empty_lines` the empty new lines
// below its current line do not count.
ZQ_API bool GinstIsChildModifiedB(_GrpInstS* instance, bool without_empty_lines);
ZQ_API bool GinstIsLineChildModifiedB(_GrpInstS* instance, uint32_t line);  // anywhere below that line
ZQ_API bool GinstIsLineOrChildModifiedB(_GrpInstS* instance, uint32_t line);
ZQ_API bool GinstIsModifiedB(_GrpInstS* instance);  // the current line, or anything below it
ZQ_API bool GinstIsGInstOrChildModifiedB(_GrpInstS* instance);
// Returns whether lines or their states have changed since GinstResetStateOfAllLineF.
ZQ_API bool GinstIsGInstChgSinceResetB(_GrpInstS* instance);

// Checks whether all modifications in the tree are allowed. Returns kProtectionViolation for one that its
// instance, else its card group, else the card refuses. What lies below inserted and deleted lines is not
// looked at.
ZQ_API ResultCode GinstCheckRestrictionF(_GrpInstS* instance);

// Marks all lines of the tree as unchanged and forgets the deleted ones. An empty new line stays new.
ZQ_API ResultCode GinstResetStateOfAllLineF(_GrpInstS* instance);
// Does the same for the current line, which is removed when it is marked as deleted.
ZQ_API ResultCode GinstResetStateOfALineF(_GrpInstS* instance, bool with_children);
