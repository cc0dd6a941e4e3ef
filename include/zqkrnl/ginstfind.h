// All lines of a group instance at once: searching, sorting, merging, copying, snapshots, and the numbers of
// the lines that are not deleted.
//
// A handle that is null, foreign or deleted returns kBadHandle, or 0. No instance need be active.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Searching a list, from line `start` (0: the first), for the first line with these values
//
// Values are in program form, or in `screen_form`. With `line` nothing is selected, and it gets the number or
// 0. Without it the line is selected, perhaps `with_children` and a `redraw`, and its instance stays active.
// Returns kNotFound without such a line; kBadParameter without keys, for raw data and for a field of another
// group.

// Finds a line by any fields. `methods` tells for each how to compare, as StrLangIsStrEqvB takes it; null
// stands for the program's default. Numbers must also be equal as such.
ZQ_API ResultCode GinstFindItemF(_GrpInstS* instance, uint32_t start, uint32_t count, _FldS* const* fields,
                                 const uint32_t* methods, const char16_t* const* values, bool screen_form,
                                 bool with_children, bool redraw, uint32_t* line);
// Does the same, but passes over deleted lines, and `start` does not count them.
ZQ_API ResultCode GinstFindUndelItemF(_GrpInstS* instance, uint32_t start, uint32_t count,
                                      _FldS* const* fields, const uint32_t* methods,
                                      const char16_t* const* values, bool screen_form, bool with_children,
                                      bool redraw, uint32_t* line);
// Finds a line by a value for each key field. Texts are compared by the codes of their characters.
ZQ_API ResultCode GinstFindItemUsingPKF(_GrpInstS* instance, uint32_t start, const char16_t* const* values,
                                        bool screen_form, bool with_children, bool redraw, uint32_t* line);
// Does the same, but passes over deleted lines; `start` counts them.
ZQ_API ResultCode GinstFindItemUsingPKInUndelLineF(_GrpInstS* instance, uint32_t start,
                                                   const char16_t* const* values, bool screen_form,
                                                   bool with_children, bool redraw, uint32_t* line);

// ---- Sorting and merging lists. `orders` holds a _SortOrderE (strlang.h) for each key. Equal lines keep
// their order, and the current line stays current. Returns kBadParameter for a record and without keys.

inline constexpr uint32_t kToLastLine = 0xFFFFFFFF;
// Sorts the lines from `first` to `last`. An empty new line that is the current and the last one stays last.
ZQ_API ResultCode GinstSortGinstF(_GrpInstS* instance, uint32_t count, _FldS* const* fields,
                                  const uint32_t* orders, uint32_t first, uint32_t last);

enum _MergeModeE : uint32_t {
  kMergeAll = 0,
  kMergeMissing = 1,    // only lines whose keys the target lacks
  kMergeReplacing = 2,  // all, and the target's lines with such keys are deleted
};
// Adds lines of the source, with their states, and leaves the target in the order of the keys. Both have one
// group and the same options. `with_children` needs one card group; without it new lines get empty details.
ZQ_API ResultCode GinstMergeGinstExF(_GrpInstS* target, _GrpInstS* source, uint32_t count,
                                     _FldS* const* fields, const uint32_t* orders, uint32_t mode,
                                     bool with_children);
ZQ_API ResultCode GinstMergeGinstF(_GrpInstS* target, _GrpInstS* source, uint32_t count, _FldS* const* fields,
                                   const uint32_t* orders, uint32_t mode);

// ---- Copies and snapshots. `with_children` means the same as for merging.

// These give the target the source's record or lines, their states, the deleted lines and the snapshot. They
// return kBadParameter unless both are instances of one group, with the same type and options (but for
// line-edit events). A list is empty after any other failure.
ZQ_API ResultCode GinstExCopyGInstToGInstF(_GrpInstS* source, _GrpInstS* target, bool with_children,
                                           bool redraw);
ZQ_API ResultCode GinstCopyGInstToGInstF(_GrpInstS* source, _GrpInstS* target);  // with `redraw` only

// Keeps a snapshot in the instance's ghost. It replaces an earlier one; after a failure there is none.
// Returns kBadParameter for an instance that may not have a ghost.
ZQ_API ResultCode GinstTakeSnapShotF(_GrpInstS* instance, bool with_children);
// Goes back to the snapshot, which stays. Returns kBadParameter without one.
ZQ_API ResultCode GinstRevertF(_GrpInstS* instance, bool with_children);

// ---- Lines as the user counts them, where deleted ones stay in place. These return 0 for a line that is
// deleted or, where any line is deleted, absent. In a list without deleted lines each number comes back as it
// was given.

ZQ_API uint32_t GinstCnvUndelLineToLineU(_GrpInstS* instance, uint32_t undeleted_line);
ZQ_API uint32_t GinstCnvLineToUndelLineU(_GrpInstS* instance, uint32_t line);
ZQ_API uint32_t GinstGetCurUndelLineU(_GrpInstS* instance);
// Selects as GinstExSelLineF does. Returns kNotFound without such a line.
ZQ_API ResultCode GinstSelUndelLineF(_GrpInstS* instance, uint32_t undeleted_line, uint32_t options,
                                     uint32_t events);
