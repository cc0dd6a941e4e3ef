// Group instances: lists (horizontal) and records (vertical) of the values of a field group.
//
// A group has one set of fields. They hold the current line of its *active* instance; all other lines lie in
// the instances. So values are read and changed through the fields, after selecting the instance and the
// line. Unless a function says otherwise its instance need not be active: it is selected for the time of the
// call.
//
// Lines count from 1. A handle that is null, foreign or deleted answers kBadHandle, or 0, false or null; so
// does an operation whose instance is deleted meanwhile by a view sink or an event handler. An operation for
// lists answers kBadParameter for a record. Handles and texts that are answered stay the kernel's.
//
// Editing is in ginstline.h, watching in ginstview.h.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

struct _CardGrpS;
struct _CardInstS;
struct _GrpInsVS;

enum _GrpInstTypeE : uint32_t { kVerticalInstance = 1, kHorizontalInstance = 2 };

enum _GrpInstOptionE : uint32_t {
  kGinstDbBound = 1,  // keeps line states, old keys and deleted lines
  kGinstKeepsDbValues = 2,
  kGinstLineEditEvents = 4,     // raises the four _LineEditEventE
  kGinstKeepsDeletedLines = 8,  // in their places, not on a list of their own; brings kGinstDbBound along
  kGinstMayHaveGhost = 16,      // a twin that holds its snapshot
  kGinstSelectiveUpdate = 32,   // changes nothing any more: every UPDATE of the kernel is selective
};

enum _LineStateE : uint32_t { kLineUnchanged = 0, kLineChanged = 1, kLineInserted = 2, kLineDeleted = 3 };
inline constexpr uint32_t kNoLineState = 0xFFFFFFFF;

// ---- Making and deleting

inline constexpr uint32_t kDefaultCacheSize = 0xFFFFFFFF;  // as either size, it stands for both

// The new instance is the active one, and the fields are blank unless `keep_values`. It is the caller's to
// delete, and goes with its group at the latest. Null for an unknown group or type, and without memory.
ZQ_API _GrpInstS* GinstExCreateGInstH(const char16_t* group, uint32_t type, uint32_t options,
                                      bool keep_values, uint32_t cache_size, uint32_t deleted_cache_size,
                                      uint32_t user_size);
// With kGinstDbBound, kGinstKeepsDbValues and kGinstLineEditEvents.
ZQ_API _GrpInstS* GinstCreateGInstH(const char16_t* group, uint32_t type, bool keep_values,
                                    uint32_t cache_size, uint32_t deleted_cache_size);
// With its children and its snapshot. `delete_lines` drops the lines first, with their events.
ZQ_API ResultCode GinstDelGInstF(_GrpInstS* instance, uint32_t delete_lines);

// For the group's own constructor and destructor.
ZQ_API void GinstInitGrpInstListV(_ListHeaderS* list);
ZQ_API void GinstDelAllGInstOfGrpV(KXGrp* group);

// ---- What it is

ZQ_API _GrpInstS* GinstValidHndH(void* handle);  // the handle, or null
ZQ_API uint32_t GinstGetTypeU(_GrpInstS* instance);
ZQ_API uint32_t GinstGetOptionU(_GrpInstS* instance);
ZQ_API KXGrp* GinstGetGrpH(_GrpInstS* instance);
ZQ_API const char16_t* GinstGetGrpNamePsz(_GrpInstS* instance);
ZQ_API _CardInstS* GinstGetCardInstH(_GrpInstS* instance);  // both null outside a card
ZQ_API _CardGrpS* GinstGetCardGrpH(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetNextGInstH(_GrpInstS* instance);  // of its group, in the order of their making
ZQ_API _GrpInsVS* GinstGetVInstH(_GrpInstS* instance);      // the storage of its lines
ZQ_API _GrpInstS* GinstGetGhostGInstH(_GrpInstS* instance);

ZQ_API bool GinstIsSelectiveUpdateB(_GrpInstS* instance);
ZQ_API ResultCode GinstSetSelectiveUpdateF(_GrpInstS* instance, bool selective);
ZQ_API uint32_t GinstGetMaxLinesToReadU(_GrpInstS* instance);  // 0: all; 0xFFFFFFFF for a bad handle
ZQ_API ResultCode GinstSetMaxLinesToReadF(_GrpInstS* instance, uint32_t lines);
ZQ_API bool GinstIsAllLineReadB(_GrpInstS* instance);
ZQ_API ResultCode GinstSetAllLineReadF(_GrpInstS* instance, uint32_t all_read);

// Both copy the whole user area. kBadParameter when there is none.
ZQ_API ResultCode GinstGetUserDataF(_GrpInstS* instance, void* data);
ZQ_API ResultCode GinstSetUserDataF(_GrpInstS* instance, const void* data);

// An object of the caller's (or null), which the group's other instances let go. kBadParameter while a form
// is attached.
ZQ_API ResultCode GinstSetAttachedObjF(_GrpInstS* instance, void* object);
ZQ_API void* GinstGetAttachedObjP(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstFindGInstByAttachedObjH(KXGrp* group, void* object);
ZQ_API void* GinstFindGInstByAttachedObjExP(void* group, void* object);

// Its field instances (fldinst.h): those of the fields that the group had when it was made.
ZQ_API _FldInstS* GinstFindFldInstH(_GrpInstS* instance, _FldS* field);
ZQ_API _FldInstS* GinstGetNFldInstH(_GrpInstS* instance, uint32_t index);  // from 0
ZQ_API uint32_t
GinstGetFldInstCountU(_GrpInstS* instance);  // the group's fields; 0xFFFFFFFF for a bad handle

// The objects of a script or automation world that stand for instances (wrp.h), and for the lines of a list.
// Line 0 is the current one; kNotFound for a line that does not exist.
ZQ_API void GinstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                  WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* GinstGetWrapperObjP(_GrpInstS* instance, uint32_t kind);
ZQ_API void* GinstGetLineWrapperObjP(_GrpInstS* instance, uint32_t line, uint32_t kind);
ZQ_API ResultCode GinstSetLineWrapperObjF(_GrpInstS* instance, uint32_t line, uint32_t kind, void* object);

// ---- The active instance

// Writes the line in the fields back to the active instance and loads the current line of this one, which
// stays active. `with_children` goes on with the details of that line, down the tree; groups without one are
// left blank and without an active instance. kBadParameter for a bad handle; after a failure of the storage
// the former instance is still active.
ZQ_API ResultCode GinstExSelGInstF(_GrpInstS* instance, bool with_children, bool redraw);
ZQ_API ResultCode GinstSelGInstF(_GrpInstS* instance);
ZQ_API bool GinstIsCurrentB(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetActiveGInstOfGInstH(_GrpInstS* instance);  // that of its group
ZQ_API _GrpInstS* GinstGetActiveGInstH(const char16_t* group);
ZQ_API void* GinstExGetActiveGInstP(const char16_t* group);

// ---- Its place in a card

// Child card groups; 0 for a list without a current line, 0xFFFFFFFF for a bad handle.
ZQ_API uint32_t GinstGetChildCountU(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetFatherGInstH(_GrpInstS* instance);
ZQ_API uint32_t GinstGetFatherGInstLineU(_GrpInstS* instance);  // that owns it; 0 under a record
ZQ_API bool GinstIsChildCurrentB(_GrpInstS* instance);          // all details of its current line are active
// For a child card group that is read on demand: `unread` deletes the child of that line (0: the current
// one), otherwise a missing one is made, empty. kBadParameter for any other child or line.
ZQ_API ResultCode GinstSetChildUnreadStateF(_GrpInstS* instance, uint32_t child, uint32_t line, bool unread);

// ---- Lines

ZQ_API uint32_t GinstGetNbOfLineU(_GrpInstS* instance);       // 0 for a record
ZQ_API uint32_t GinstGetNbOfLineExU(_GrpInstS* instance);     // 1 for a record
ZQ_API uint32_t GinstGetNbOfUndelLineU(_GrpInstS* instance);  // the same, without those in kLineDeleted
ZQ_API uint32_t GinstGetCurLineU(_GrpInstS* instance);        // 1 for a record, 0 without lines
// A bookmark stays with its line wherever that moves. 0: none.
ZQ_API uint64_t GinstGetLineBookmarkP(_GrpInstS* instance, uint32_t line);
ZQ_API uint32_t GinstGetLineIndexFromBookmarkU(_GrpInstS* instance, uint64_t bookmark);  // 1 for a record

enum : uint32_t {
  kSelectChildren = 1,      // the details of the line become active
  kSelectQuietly = 2,       // the line that is left is converted without messages
  kSelectAndValidate = 4,   // the line that is left; the view sinks are told and may refuse
  kSelectFlagForSinks = 8,  // goes to kViewAfterSelect
  kSelectReloading = 16,    // also when it is the current line
  kSelectGivenEvents = 32,  // `events` (fldcnv.h) counts, and not what the scripts handle
};
// Saves the current line and loads another. Of an instance that is not active only the number is noted.
// kNotFound for a line that does not exist; after any failure or refusal the old line is still current.
// Loading raises kEventFldAnswerChanged for each field: a handler of that which selects lines calls itself
// without end.
ZQ_API ResultCode GinstExSelLineF(_GrpInstS* instance, uint32_t line, uint32_t options, uint32_t events);
ZQ_API ResultCode GinstSelLineF(_GrpInstS* instance, uint32_t line);  // kSelectReloading
// A stack of 32 current lines. Both answer kOverflow at its ends; kNotFound when the line is gone.
ZQ_API ResultCode GinstSaveLinePosF(_GrpInstS* instance);
ZQ_API ResultCode GinstRestoreLinePosF(_GrpInstS* instance, bool with_children);

// Padded screen forms of a line (any number in a record), which is not selected for that. The first gives
// what was last saved, and with it the db form and the state if `value` is the field's own; the second takes
// the line in the fields from there. `states` may be null.
// kBadParameter for a line that does not exist or a field of another group.
ZQ_API ResultCode GinstLoadFldValF(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* value);
ZQ_API ResultCode GinstExLoadFldValF(_GrpInstS* instance, uint32_t line, uint32_t count, _FldS* const* fields,
                                     char16_t* const* values, uint32_t* states);

// ---- What the fields tell it

// Calls the view sinks (ginstview.h) up to the first that answers anything but 0.
inline constexpr uint32_t kViewAnswerValidated = 2;  // the field that failed; whether it was made visible
ZQ_API ResultCode GinstNotifyViewSinksF(_GrpInstS* instance, uint32_t notice, void* object,
                                        uint64_t argument);
// A value of the current line has changed. Null instance: the active one of the field's group.
ZQ_API void GinstTriggerLineChangedV(_GrpInstS* instance, _FldS* field);

// Line events are held back between the two, which nest, and become one event for each instance. Both answer
// the new count (that of its own events for kFreezeBoth), or -1 for a bad handle. An unknown level is -1 for
// the first and -2 for the second, which is also the answer to one call too many.
enum : uint32_t { kFreezeOwn = 0, kFreezeChildren = 1, kFreezeBoth = 2 };
ZQ_API int32_t GinstFreezeLineEventI(_GrpInstS* instance, uint32_t level);
ZQ_API int32_t GinstUnfreezeLineEventI(_GrpInstS* instance, uint32_t level, bool deliver);
ZQ_API bool GinstIsLineEventFrozenB(_GrpInstS* instance);  // true for a bad handle
