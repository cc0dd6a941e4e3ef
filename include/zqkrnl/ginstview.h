// Watching a group instance: events, view sinks and what its user is allowed to do. The rules at the top of
// ginst.h hold here. Handlers and sinks may call any operation.
#pragma once

#include "zqkrnl/ginst.h"

// ---- Events, raised through PrgTriggerEventUl

// Instances with kGinstLineEditEvents raise these. The object is the attached form, else the instance; the
// argument is the line. What a handler returns is not used.
enum _LineEditEventE : uint32_t {
  kEventBeforeDeleteLine = 1171,
  kEventAfterAddLine = 1172,
  kEventAfterDeleteLine = 1176,
  kEventBeforeAddLine = 1177,
};

// All instances raise these. Unless it says otherwise the object is the instance, and the argument the line,
// 0 in a record. The last three are followed by kEventLineSelected.
enum _LineEventE : uint32_t {
  kEventLineSelected = 1240,
  kEventLineChanged = 1241,  // object: the field instance, when one field has changed
  kEventLineDeleted = 1242,  // argument: a _LineDeletedInfoS, which lives during the event
  kEventLineInserted = 1243,
  kEventLinesReset = 1244,  // argument 0
};

struct _LineDeletedInfoS {
  uint32_t line;
  uint64_t bookmark;
  uint32_t removed;  // 0: the line, or its place, is still there
};

enum : uint32_t {
  // GinstValidActiveLineF raises these. The object is the instance. When a handler returns anything but 0,
  // that is the code of a failure.
  kEventBeforeValidLine = 1234,
  kEventAfterValidLine = 1235,
  // Reading lines from the database raises these (ginstdb.h).
  kEventBeforeAddFetchedLine = 1170,
  kEventAfterAddFetchedLine = 1175,
};

// ---- View sinks

// What a sink is told. When it returns anything but 0 to a notice "before", that cancels the operation and is
// its result. The comments tell the two arguments. 2 is kViewAnswerValidated.
enum _ViewNoticeE : uint32_t {
  kViewBeforeDeleteAll = 1,
  kViewLineSaved = 3,  // what a sink returns is the result of the save
  kViewLineRead = 4,
  kViewBeforeSelect = 5,  // the new line
  // The current line; kSelectFlagForSinks, or 1 after a sort. What a sink returns is the result of the
  // selection.
  kViewAfterSelect = 6,
  kViewBeforeDelete = 7,  // the caller's argument; the line that is announced
  kViewAfterDelete = 8,   // that line; also after a refusal
  kViewBeforeInsert = 9,  // the caller's argument
  kViewAfterInsert = 10,
  kViewBeforeAppend = 11,  // the caller's argument
  kViewAfterAppend = 12,
  kViewBeforeDuplicate = 13,  // whether it validates
  kViewAfterDuplicate = 14,
  kViewReleased = 15,  // the last call
  kViewAfterDeleteAll = 16,
};

using GinstViewSinkFunc = uint32_t (*)(uint64_t key, _GrpInstS* instance, uint32_t notice, int64_t first,
                                       int64_t second);
// Sinks are called in the order of their registration. A key that is registered already returns
// kAlreadyExists, an unknown one kNotFound.
ZQ_API ResultCode GinstRegisterViewSinkF(_GrpInstS* instance, uint64_t key, GinstViewSinkFunc sink);
ZQ_API ResultCode GinstUnregisterViewSinkF(_GrpInstS* instance, uint64_t key);

// ---- Allowances. With neither bit of a pair the card group decides, then the card; outside a card all is
// allowed.

enum _AllowanceE : uint8_t {
  kChangeAllowed = 1,
  kChangeRefused = 2,
  kDeleteAllowed = 4,
  kDeleteRefused = 8,
  kInsertAllowed = 16,
  kInsertRefused = 32,
};

ZQ_API bool GinstAllowChangeLineB(_GrpInstS* instance);
ZQ_API bool GinstAllowDeleteLineB(_GrpInstS* instance);
ZQ_API bool GinstAllowInsertLineB(_GrpInstS* instance);
// These set an allowance. With null the instance inherits it.
ZQ_API ResultCode GinstSetAllowChangeLineF(_GrpInstS* instance, const uint32_t* allowed);
ZQ_API ResultCode GinstSetAllowDeleteLineF(_GrpInstS* instance, const uint32_t* allowed);
ZQ_API ResultCode GinstSetAllowInsertLineF(_GrpInstS* instance, const uint32_t* allowed);
// These do the same and return nothing.
ZQ_API void GinstPutAllowChangeLineV(_GrpInstS* instance, const uint32_t* allowed);
ZQ_API void GinstPutAllowDeleteLineV(_GrpInstS* instance, const uint32_t* allowed);
ZQ_API void GinstPutAllowInsertLineV(_GrpInstS* instance, const uint32_t* allowed);
ZQ_API uint8_t GinstGetRestrictionE(_GrpInstS* instance);  // its own _AllowanceE
ZQ_API ResultCode GinstSetRestrictionF(_GrpInstS* instance, uint8_t allowances);
