// Editing the lines of a group instance, and their states. The rules at the top of ginst.h hold here.
//
// An edit changes the fields only. *Tracking* turns it into a state: an unchanged line becomes a changed one,
// and a line with another key a deleted one and an inserted one. It runs before saves, changes of state and
// questions about the state, so any of them may add a line.
#pragma once

#include "zqkrnl/ginst.h"

// ---- States. Without kGinstDbBound every line is kLineUnchanged.

// Sets the state of the current line. Returns kBadParameter without one, and for a state that it can't take:
// a record is unchanged or changed, and kLineDeleted needs kGinstKeepsDeletedLines. kLineUnchanged marks the
// fields unchanged. `key_events` raises kEventFldValueToDb for the key fields.
ZQ_API ResultCode GinstExSetLineStateF(_GrpInstS* instance, uint32_t state, bool key_events, bool track);
ZQ_API ResultCode GinstSetLineStateF(_GrpInstS* instance, uint32_t state);  // tracks
ZQ_API uint32_t GinstExGetLineStateU(_GrpInstS* instance, bool track);
ZQ_API uint32_t GinstGetLineStateU(_GrpInstS* instance);  // tracks
// Returns the state of a line (0: the current one), or kNoLineState when there is no such line.
ZQ_API uint32_t GinstGetThisLineStateU(_GrpInstS* instance, uint32_t line);
ZQ_API void GinstTrackActiveLineF(_GrpInstS* instance, bool key_events);  // nothing unless it is active
// Forgets that anything has changed since the last reset. Returns kInstanceNotSelected unless it is active.
ZQ_API ResultCode GinstResetChgStateF(_GrpInstS* instance);

// Returns whether the current line of a list is new and holds only blanks and default answers.
ZQ_API bool GinstIsLineEmptyB(_GrpInstS* instance);
ZQ_API ResultCode GinstSetLineEmptyF(_GrpInstS* instance, bool empty);  // kBadParameter: empty, but not new

// ---- Between the fields and the lines. The instance must be active. These return kBadHandle for a line that
// does not exist, or the failure of the storage.

// These load a line into the fields and make it current. What the fields held is not saved.
ZQ_API ResultCode GinstExReadLineF(_GrpInstS* instance, uint32_t line, bool field_events, bool notify);
ZQ_API ResultCode GinstReadLineF(_GrpInstS* instance, uint32_t line);
// These save what the fields hold, values and state, in that line, which usually is the current one. Only the
// first makes the db forms before. With `validate` it returns kInvalidValue for a value that is not valid,
// and tells the view sinks when the line is saved.
ZQ_API ResultCode GinstExSaveLineF(_GrpInstS* instance, uint32_t line, bool key_events, bool validate,
                                   bool track);
ZQ_API ResultCode GinstSaveLineF(_GrpInstS* instance, uint32_t line);
// Saves the current line, a record, or what was typed into an empty list. Does nothing unless the instance is
// active.
ZQ_API ResultCode GinstSaveActiveLineF(_GrpInstS* instance);
ZQ_API ResultCode GinstSaveGrpActiveLineF(_GrpInstS* instance);  // that of its group's active instance

// ---- Validation. The instance is active afterwards.

ZQ_API ResultCode GinstValidCurLineF(_GrpInstS* instance);  // kInvalidValue, after the message "$IAN"
// Validates the current line. The first failure goes to `field` and `code`, which may be null; it returns 0
// all the same.
ZQ_API ResultCode GinstValidActiveLineF(_GrpInstS* instance, bool with_children, bool stop_at_first,
                                        _FldS** field, ResultCode* code);
// Checks that no other line has the field's present value. Returns kAlreadyExists when a line other than
// `except` (or 0) holds exactly that. Deleted lines do not count. `except` is current afterwards.
ZQ_API ResultCode GinstIsFldValUniqueF(_GrpInstS* instance, _FldS* field, uint32_t except);

// ---- New lines. Each is current afterwards. These return kBadParameter for a state that the line can't
// take, kInvalidValue for a failed validation, and what a sink refuses with or the storage fails with.

// These insert a line with default answers before the current one. They return kNotFound without one.
ZQ_API ResultCode GinstExInsEmptyLineF(_GrpInstS* instance, uint32_t state, bool redraw, bool validate,
                                       int64_t for_sinks);
ZQ_API ResultCode GinstInsEmptyLineF(_GrpInstS* instance, uint32_t state);
// These append such a line at the end. It is kLineInserted, whatever `state` says.
ZQ_API ResultCode GinstExAppendEmptyLineF(_GrpInstS* instance, uint32_t state, bool redraw, bool validate,
                                          int64_t for_sinks, bool with_children);
ZQ_API ResultCode GinstAppendEmptyLineF(_GrpInstS* instance, uint32_t state);  // validates no line

enum : uint32_t {
  kAppendAndRedraw = 1,
  kAppendPacked = 2,  // without it the line stays blank until it is saved
  kAppendWithChildren = 4,
  kAppendAsUnchanged = 8,  // the fields are marked unchanged and valid
};
// These append what the fields hold as the last line. The line that they held before keeps what was last
// saved of it, so select the instance before filling them. No sink is called.
ZQ_API ResultCode GinstExAppendLineF(_GrpInstS* instance, uint32_t state, uint32_t flags);
ZQ_API ResultCode GinstAppendLineF(_GrpInstS* instance, uint32_t state);  // all flags but the first

// Duplicates the current line with its details. The copy takes its place, and the line moves down.
ZQ_API ResultCode GinstDuplicateLineF(_GrpInstS* instance, bool validate);

// Copies the current line of `source` into that of `destination`, another instance of the group. In a list
// that line counts as inserted then, and the row that it had stays in the database; a record keeps its row.
// `options` may be kCopyAsValid, kCopyAsUnchanged and kCopyMergingState (fldcnv.h). With `same_card_group`
// the details are copied, too: a save stores them below a list's line or a new record, but not below a record
// that keeps its row. Returns kNotFound when a list has no current line.
ZQ_API ResultCode GinstCopyLineF(_GrpInstS* source, _GrpInstS* destination, uint32_t options,
                                 bool same_card_group, bool redraw_children);

// ---- Moving. These return kBadParameter for a line that does not exist. The current line stays the same
// one.

ZQ_API ResultCode GinstSwapLineF(_GrpInstS* instance, uint32_t a, uint32_t b);
ZQ_API ResultCode GinstMoveLineF(_GrpInstS* instance, uint32_t from, uint32_t to);

// ---- Deleting. A line that the database knows is remembered, with the key that it has there.

// These delete the current line. They return kNotFound without one, kBadParameter when it is deleted already.
// `announced` is the line that the sinks are told; 0 stands for the one that will be current.
ZQ_API ResultCode GinstExDelLineF(_GrpInstS* instance, int64_t for_sinks, uint32_t announced);
ZQ_API ResultCode GinstDelLineF(_GrpInstS* instance);

enum : uint32_t {
  kDropLinesSilently = 0,
  kDropLines = 1,         // with the line-edit events that scripts handle
  kDeleteLinesForDb = 2,  // and above: as if they were deleted one by one
};
ZQ_API ResultCode GinstDelAllLineF(_GrpInstS* instance, uint32_t mode);
// Empties an instance. With `own_lines` it forgets its lines and deleted lines; a record's details are
// emptied in any case.
ZQ_API ResultCode GinstEmptyGInstF(_GrpInstS* instance, bool own_lines, bool redraw);

ZQ_API uint32_t GinstGetNbOfDelLineU(_GrpInstS* instance);
ZQ_API ResultCode GinstEmptyDelLineListF(_GrpInstS* instance);  // forgets them, wherever they are kept
// These work on the list of deleted lines, which count from 1. They return kBadParameter for an instance that
// has no such list. `line` is a whole line (fldline.h).
ZQ_API ResultCode GinstAddDelLineToListF(_GrpInstS* instance, const void* line);  // kOutOfMemory
ZQ_API ResultCode GinstRetrieveDelLineF(_GrpInstS* instance, uint32_t index, void* line);
// Reads a deleted line also into the fields, whatever they held; `line` may be null.
ZQ_API ResultCode GinstReadDelLineF(_GrpInstS* instance, uint32_t index, void* line);

// ---- Many lines from and to arrays, which have one element for each field. These return kOutOfBound when
// the group's fields are no longer those of the start.

struct _GinstBulkLoadS;

// Starts a load into an instance with kGinstKeepsDeletedLines, which becomes the active one; any other
// returns kBadParameter. The caller ends the load, once; the line that was current is current again then.
ZQ_API ResultCode GinstBulkStartLoadingF(_GrpInstS* instance, _GinstBulkLoadS** load);
ZQ_API ResultCode GinstBulkEndLoadingF(_GinstBulkLoadS* load);
// The first adds a last line, the second fills the current one. Values are in program form, or with `raw` in
// screen form; for a null one the line gets the value of the line before. They return the first failure of a
// value.
ZQ_API ResultCode GinstBulkAddLineF(_GinstBulkLoadS* load, bool raw, const char16_t* const* values,
                                    const uint32_t* value_states, uint32_t state);
ZQ_API ResultCode GinstBulkSetLineF(_GinstBulkLoadS* load, bool raw, const char16_t* const* values,
                                    const uint32_t* value_states, uint32_t state);

// What copying needs, in one block with all that it points to.
struct _GinstBulkCopyS {
  static constexpr uint32_t kTag = 6486;
  uint32_t tag;
  _GrpInstS* instance;
  uint32_t field_count;
  char16_t** values;  // screen forms of the last line, without trailing blanks
  uint32_t* widths;   // characters, without the terminator
  uint32_t* value_states;
};

// These start and end copying. The caller ends it, once.
ZQ_API ResultCode GinstBulkStartCopyLinesToArrayF(_GrpInstS* instance, _GinstBulkCopyS** copy);
ZQ_API ResultCode GinstBulkEndCopyLinesToArrayF(_GinstBulkCopyS* copy);
// Copies a line into the caller's arrays. Line 0 is the current one; one that does not exist returns
// kBadParameter. Each out argument may be null. The texts, in screen form or program form, belong to `copy`
// and last until its next call. `allowances` gets those for changing and deleting (ginstview.h).
ZQ_API ResultCode GinstBulkCopyLineToArrayF(_GinstBulkCopyS* copy, uint32_t line, bool screen_form,
                                            char16_t** values, uint32_t* value_states, uint32_t* state,
                                            uint8_t* allowances);
