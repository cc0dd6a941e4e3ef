// Group instances as scripts use them. The instance need not be active, and the active one stays so.
//
// A handle that is null, foreign or deleted returns kBadHandle, a record where only a list will do kBadMode.
// Places to fill may be null.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- The current line

ZQ_API ResultCode GinstSptGetLineStateF(_GrpInstS* instance, uint32_t* state);
ZQ_API ResultCode GinstSptSetLineStateF(_GrpInstS* instance, uint32_t state);  // kBadParameter for "deleted"

enum : int32_t { kScriptFalse = 0, kScriptTrue = -1, kScriptNoLine = -2 };
// Tells whether the current line is a new one that holds nothing but default answers.
ZQ_API ResultCode GinstSptGetLineEmptyStateF(_GrpInstS* instance, int32_t* is_empty);

// Adds a blank line before the current one, or with `append` after the last. What the adding returns goes to
// `answer`.
ZQ_API ResultCode GinstSptAddBlankLineF(_GrpInstS* instance, bool append, bool validate, ResultCode* answer);
ZQ_API ResultCode GinstSptDuplicateLineF(_GrpInstS* instance);  // as GinstDuplicateLineF
ZQ_API ResultCode GinstSptDelLineF(_GrpInstS* instance);        // kBadMode when it is deleted already

// ---- Selecting. With `display` the instance's form does it where there is one, and its code goes to
// `answer`.

// Selects a line by its number. Returns kBadParameter when there is no such line.
ZQ_API ResultCode GinstSptSelectLineF(_GrpInstS* instance, uint32_t line, bool with_children, bool display,
                                      ResultCode* answer);
// These three return kNotFound when there is no such line.
ZQ_API ResultCode GinstSptSelectUndelLineF(_GrpInstS* instance, uint32_t undeleted_line, bool with_children,
                                           bool display, ResultCode* answer);
ZQ_API ResultCode GinstSptNextLineF(_GrpInstS* instance, bool with_children, bool display,
                                    ResultCode* answer);
ZQ_API ResultCode GinstSptPrevLineF(_GrpInstS* instance, bool with_children, bool display,
                                    ResultCode* answer);

// ---- The whole instance. `mode` is that of GinstDelAllLineF; kBadParameter above 3.

ZQ_API ResultCode GinstSptResetAllLineStateF(_GrpInstS* instance);
ZQ_API ResultCode GinstSptEmptyGInstF(_GrpInstS* instance, uint32_t mode);
// Deletes the instance with its form. Returns kBadParameter for an instance of a card.
ZQ_API ResultCode GinstSptDelGInstF(_GrpInstS* instance, uint32_t mode);
