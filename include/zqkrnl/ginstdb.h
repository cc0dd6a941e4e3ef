// Group instances and the database: reading their lines, and writing what has changed.
//
// All of these functions empty the program's error list first and leave their failures in it; with
// `show_errors` the user is told, too. A handle that is null, foreign or deleted, also by a handler on the
// way, returns kBadHandle. A null connection is the current one of the data; the options are those of
// DbOpenGrpF. The instance need not be active, nor be a detail of its master's current line.
//
// Nothing is committed or rolled back here, and no write changes the state of a line: the host resets it
// after the save (ginstmod.h). When it has not, the next save does so first.
#pragma once

#include "zqkrnl/fldtypes.h"

struct _DbConnectS;
struct _FVSqlS;

// The object of these events is the form of the instance, else the instance. A handler that returns anything
// but 0 refuses. During the events of a row the fields hold its line.
enum _GrpInstDbEventE : uint32_t {
  kEventAfterCardDelete = 1130,
  kEventAfterCardInsert = 1131,
  kEventAfterRowInsert = 1132,  // argument: the line, as for the other events of inserted and updated rows
  kEventAfterCardUpdate = 1133,
  kEventBeforeCardDelete = 1134,
  kEventBeforeCardInsert = 1135,
  kEventBeforeRowInsert = 1136,
  kEventBeforeCardUpdate = 1137,
  kEventAfterCardRead = 1155,
  kEventBeforeRowDelete = 1158,  // argument: null, or the whole line (fldline.h) of the deleted-line list
  kEventAfterRowDelete = 1159,
  kEventBeforeRowUpdate = 1160,
  kEventAfterRowUpdate = 1161,
  kEventBeforeCardRead = 1229,  // when it is refused, nothing is read, and that is no failure
};

// ---- Reading. Lines come unchanged and with their details, but for the delayed ones; without `append` they
// take the place of all lines and deleted lines. After a success the instance is active, with its details.
// The two events of a fetched line (ginstview.h) are raised only when a script listens: refusing the first
// drops the row, and kStopFetching all the rest; refusing the second is a failure. Lines that were read
// before a failure stay. Returns kBadParameter for a group whose fields are all out of line.

// Reads with the SELECT of the instance's card group. Returns kBadParameter without one, kNotFound when a
// record finds no row.
ZQ_API ResultCode GinstReadCardF(_GrpInstS* instance, bool append, bool show_errors);
// Reads with the caller's SELECT. `form` (null: the instance's) gets the events. A record without a row
// returns kNotFound only with `must_find`; the scripts' error code (VarGetErrCodeU) always tells.
ZQ_API ResultCode GinstExReadLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, void* form,
                                               const char16_t* select, uint32_t option,
                                               uint32_t second_option, bool append, bool show_errors,
                                               bool must_find);
// Does the same with `show_errors`, and without `append` and `must_find`.
ZQ_API ResultCode GinstReadLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, void* form,
                                             const char16_t* select, uint32_t option, uint32_t second_option);
// Fetches one row or all of the caller's cursor, which stays open. Returns kNotFound when no line came of it.
ZQ_API ResultCode GinstFetchLinesF(_GrpInstS* instance, _FVSqlS* cursor, bool all, bool append);
// Reads the details of the current line anew.
ZQ_API ResultCode GinstReadChildrenF(_GrpInstS* instance);

// ---- Writing, with all details: UPDATEs, DELETEs (details first), INSERTs (masters first).
//
// A write stops at the first failure or refusal, which is its *status*. Its *result* is the same, but 0 for a
// refused event and for the codes that the application words itself: kInvalidValue, kProgrammerRefused,
// kAlreadyExists, kReferentialIntegrity. So look at both. Changed or deleted lines of a list without a key
// are kMissingArgument, unless the application's own statement names one of its fields after WHERE.

// These write with the statements of the instance's card group, and return kBadParameter without one.
// `status` may be null. A line whose row is gone, or is not found because a part of its key is empty, returns
// kBadRecord. While a line is inserted or deleted, a handler can't write it once more, neither alone nor with
// its whole list or a master, nor what is still to be inserted below it: that returns kInUse. What he writes
// below a line whose row comes, or gets its new key, later in the save returns 0 and is stored then.
ZQ_API ResultCode GinstInsertCardF(_GrpInstS* instance, ResultCode* status, bool show_errors);  // all lines
ZQ_API ResultCode GinstUpdateCardF(_GrpInstS* instance, ResultCode* status, bool show_errors);
// Writes only the current line. Returns kBadParameter unless the instance is a list that keeps its deleted
// lines in place.
ZQ_API ResultCode GinstUpdateCardLineF(_GrpInstS* instance, ResultCode* status, bool show_errors);
// Deletes the record, or all lines of a list; with kDeleteByStatement (card.h) only the current one.
ZQ_API ResultCode GinstDeleteCardF(_GrpInstS* instance, ResultCode* status, bool show_errors);

// These write with the caller's texts, of which an empty one runs nothing. They return the result: THE STATUS
// IS IN THE SCRIPTS' ERROR CODE (VarGetErrCodeU).
ZQ_API ResultCode GinstUpdateLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance,
                                               const char16_t* insert, const char16_t* update,
                                               const char16_t* remove, uint32_t option,
                                               uint32_t second_option, bool show_errors);
ZQ_API ResultCode GinstInsertLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance,
                                               const char16_t* insert, uint32_t option,
                                               uint32_t second_option, bool show_errors);
// Runs the DELETE once, without the conditions at its end whose inputs are fields of its last `levels`
// groups. The first condition always stays.
ZQ_API ResultCode GinstDeleteLinesUsingSqlCmdF(_DbConnectS* connection, const char16_t* remove,
                                               uint32_t levels, uint32_t option, bool show_errors);
