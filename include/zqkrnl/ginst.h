// Group instances: lists (horizontal) and records (vertical) of the values of a field group.
//
// A group has one set of fields. They hold the current line of its *active* instance; all other lines lie in
// the instances. So values are read and changed through the fields, after selecting the instance and the
// line. Unless a function says otherwise its instance need not be active: it is selected for the time of the
// call.
//
// Lines count from 1. A handle that is null, foreign or deleted returns kBadHandle, or 0, false or null; so
// does an operation whose instance is deleted meanwhile by a view sink or an event handler. An operation for
// lists returns kBadParameter for a record. Handles and texts that are returned stay the kernel's.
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

// Makes an instance, which becomes the active one; the fields are blank unless `keep_values`. The caller
// deletes it; else it is deleted with its group. Returns null for an unknown group or type, and without
// memory.
ZQ_API _GrpInstS* GinstExCreateGInstH(const char16_t* group, uint32_t type, uint32_t options,
                                      bool keep_values, uint32_t cache_size, uint32_t deleted_cache_size,
                                      uint32_t user_size);
// Does the same with the options kGinstDbBound, kGinstKeepsDbValues and kGinstLineEditEvents.
ZQ_API _GrpInstS* GinstCreateGInstH(const char16_t* group, uint32_t type, bool keep_values,
                                    uint32_t cache_size, uint32_t deleted_cache_size);
// Deletes an instance with its children and its snapshot. With `delete_lines` its lines go first, with their
// events.
ZQ_API ResultCode GinstDelGInstF(_GrpInstS* instance, uint32_t delete_lines);

// These are for the group's own constructor and destructor.
ZQ_API void GinstInitGrpInstListV(_ListHeaderS* list);
ZQ_API void GinstDelAllGInstOfGrpV(KXGrp* group);

// ---- The properties of an instance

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

// These copy the whole user area, out and in. They return kBadParameter when there is none.
ZQ_API ResultCode GinstGetUserDataF(_GrpInstS* instance, void* data);
ZQ_API ResultCode GinstSetUserDataF(_GrpInstS* instance, const void* data);

// Attaches an object of the caller's, or none for null. Another instance of the group that has the object
// loses it. Returns kBadParameter while a form is attached.
ZQ_API ResultCode GinstSetAttachedObjF(_GrpInstS* instance, void* object);
ZQ_API void* GinstGetAttachedObjP(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstFindGInstByAttachedObjH(KXGrp* group, void* object);
ZQ_API void* GinstFindGInstByAttachedObjExP(void* group, void* object);

// These find the field instances (fldinst.h) of a group instance. It has one for each field that the group
// had when it was made.
ZQ_API _FldInstS* GinstFindFldInstH(_GrpInstS* instance, _FldS* field);
ZQ_API _FldInstS* GinstGetNFldInstH(_GrpInstS* instance, uint32_t index);  // from 0
// Returns the number of the group's fields, or 0xFFFFFFFF for a bad handle.
ZQ_API uint32_t GinstGetFldInstCountU(_GrpInstS* instance);

// These serve the objects that stand for instances, and for the lines of a list, in scripts and automation
// (wrp.h). Line 0 is the current one. Setting the object of a line that does not exist returns kNotFound.
ZQ_API void GinstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                  WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* GinstGetWrapperObjP(_GrpInstS* instance, uint32_t kind);
ZQ_API void* GinstGetLineWrapperObjP(_GrpInstS* instance, uint32_t line, uint32_t kind);
ZQ_API ResultCode GinstSetLineWrapperObjF(_GrpInstS* instance, uint32_t line, uint32_t kind, void* object);

// ---- The active instance

// Makes an instance the active one: writes the line in the fields back to the former one, and loads the
// current line of the new one. `with_children` goes on with the details of that line, down the tree; groups
// without one are left blank and without an active instance. Returns kBadParameter for a bad handle; after a
// failure of the storage the former instance is still active.
ZQ_API ResultCode GinstExSelGInstF(_GrpInstS* instance, bool with_children, bool redraw);
ZQ_API ResultCode GinstSelGInstF(_GrpInstS* instance);
ZQ_API bool GinstIsCurrentB(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetActiveGInstOfGInstH(_GrpInstS* instance);  // that of its group
ZQ_API _GrpInstS* GinstGetActiveGInstH(const char16_t* group);
ZQ_API void* GinstExGetActiveGInstP(const char16_t* group);

// ---- The place of an instance in a card

// Returns the number of child card groups, 0 for a list without a current line, and 0xFFFFFFFF for a bad
// handle.
ZQ_API uint32_t GinstGetChildCountU(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetFatherGInstH(_GrpInstS* instance);
ZQ_API uint32_t GinstGetFatherGInstLineU(_GrpInstS* instance);  // that owns it; 0 under a record
ZQ_API bool GinstIsChildCurrentB(_GrpInstS* instance);          // all details of its current line are active
// Changes the child of a line (0: the current one) whose card group is read on demand. With `unread` the
// child is deleted, and will be read again; without it a missing one is made, empty. Returns kBadParameter
// for any other child or line.
ZQ_API ResultCode GinstSetChildUnreadStateF(_GrpInstS* instance, uint32_t child, uint32_t line, bool unread);

// ---- Lines

ZQ_API uint32_t GinstGetNbOfLineU(_GrpInstS* instance);       // 0 for a record
ZQ_API uint32_t GinstGetNbOfLineExU(_GrpInstS* instance);     // 1 for a record
ZQ_API uint32_t GinstGetNbOfUndelLineU(_GrpInstS* instance);  // the same, without those in kLineDeleted
ZQ_API uint32_t GinstGetCurLineU(_GrpInstS* instance);        // 1 for a record, 0 without lines
// Returns a line's bookmark, which stays with it wherever it moves, or 0 when there is no such line.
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
// Saves the current line and loads another. When the instance is not active, only the number is noted.
// Returns kNotFound for a line that does not exist; after any failure or refusal the old line is still
// current. Loading raises kEventFldAnswerChanged for each field: a handler of this event that selects lines
// calls itself without end.
ZQ_API ResultCode GinstExSelLineF(_GrpInstS* instance, uint32_t line, uint32_t options, uint32_t events);
ZQ_API ResultCode GinstSelLineF(_GrpInstS* instance, uint32_t line);  // kSelectReloading
// These keep the current line on a stack of 32, and select it again. They return kOverflow at the stack's
// ends, kNotFound when the line is gone.
ZQ_API ResultCode GinstSaveLinePosF(_GrpInstS* instance);
ZQ_API ResultCode GinstRestoreLinePosF(_GrpInstS* instance, bool with_children);

// These give padded screen forms of a line, which is not selected for that; for a record the number doesn't
// matter. The first gives what was last saved, and when `value` is the field's own buffer, the field's db
// form and state, too. The second gives the present values of the line that the fields hold. `states` may be
// null. They return kBadParameter for a line that does not exist or a field of another group.
ZQ_API ResultCode GinstLoadFldValF(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* value);
ZQ_API ResultCode GinstExLoadFldValF(_GrpInstS* instance, uint32_t line, uint32_t count, _FldS* const* fields,
                                     char16_t* const* values, uint32_t* states);

// ---- What the fields tell an instance

// A notice to view sinks (ginstview.h): a value is not valid. It names the field, and tells whether that was
// made visible.
inline constexpr uint32_t kViewAnswerValidated = 2;
// Calls the view sinks up to the first that returns anything but 0, and returns that.
ZQ_API ResultCode GinstNotifyViewSinksF(_GrpInstS* instance, uint32_t notice, void* object,
                                        uint64_t argument);
// Tells the instance that a value of its current line has changed. A null instance stands for the active one
// of the field's group.
ZQ_API void GinstTriggerLineChangedV(_GrpInstS* instance, _FldS* field);

// Between GinstFreezeLineEventI and GinstUnfreezeLineEventI, which nest, line events are held back; then they
// become one event for each instance. Both return the new count (that of its own events for kFreezeBoth), or
// -1 for a bad handle. For an unknown level the first returns -1 and the second -2, which it also returns
// when it is called once too often.
enum : uint32_t { kFreezeOwn = 0, kFreezeChildren = 1, kFreezeBoth = 2 };
ZQ_API int32_t GinstFreezeLineEventI(_GrpInstS* instance, uint32_t level);
ZQ_API int32_t GinstUnfreezeLineEventI(_GrpInstS* instance, uint32_t level, bool deliver);
ZQ_API bool GinstIsLineEventFrozenB(_GrpInstS* instance);  // true for a bad handle
