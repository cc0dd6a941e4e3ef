// Rowsets: the storage of lines. A list has its own; all records of a group share one, with a row each.
//
//   element 0           what the fields held while a list had no line; also the first row of the records
//   elements 1..count   the lines
//   each                header: u32 state, u64 ghost bookmark, child slots
//                       data: as KXGrp::SaveToBufF packs it
//
// A rowset knows nothing of current lines, counters or line events. A line out of range is kBadParameter.
// After a failure nothing has changed. When the group's fields have changed, the lines are repacked at their
// next use.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "rowsets/instances/layout.h"
#include "siblings/dataset.h"
#include "zqkrnl/ginst.h"

struct _GrpInsVS {
  static constexpr uint16_t kTag = 295;

  uint16_t tag = kTag;
  bool keeps_db_values = false;
  uint32_t child_count = 0;  // slots in each header
  uint32_t count = 0;        // without element 0
  KXGrp* group = nullptr;
  siblings::DsetHandle set = nullptr;
  Packing packing;
  std::vector<uint8_t> header;  // room for one
  uint32_t room = 0;            // of the longest line that was packed, if that is beyond the record size
  // Grows whenever lines come, go or move, and when the number of deleted ones changes.
  uint64_t changes = 0;
  std::vector<uint32_t> free_rows;  // of the shared rowset: a heap with the smallest on top

  uint32_t RecordSize() const { return packing.layout->RecordSize(packing.form); }
  ResultCode FollowLayout() { return ::FollowLayout(set, packing, *group); }
};

// All of a line but its values. `children` has a slot for each child card group and is borrowed. Null means
// empty slots when a header is written, and that they are not wanted when it is read.
struct LineHeader {
  uint32_t state = kLineUnchanged;
  uint64_t ghost_bookmark = 0;
  _GrpInstS** children = nullptr;
};

inline constexpr size_t kGhostBookmarkOffset = 4, kChildSlotsOffset = 12;
void PackLineHeader(const LineHeader& header, uint32_t child_count, void* bytes);
void UnpackLineHeader(const void* bytes, uint32_t child_count, LineHeader& header);

// Makes a rowset, whose element 0 is blank. Returns null after a message.
_GrpInsVS* VinstCreateH(KXGrp& group, uint32_t cache_size, bool keeps_db_values, uint32_t child_count);
void VinstFreeF(_GrpInsVS* rowset);

// ---- Between the fields and the lines

// Saves the fields as line 0 to count + 1; count + 1 appends a line. Without `pack` the line is blank. The
// user is told of a failure of the storage.
ResultCode VinstSaveGrpValF(_GrpInsVS& rowset, uint32_t line, const LineHeader& header, bool pack = true);
// Inserts the fields as a new line before line 1 to count + 1.
ResultCode VinstInsGrpValF(_GrpInsVS& rowset, uint32_t before, const LineHeader& header, bool pack = true);
// Reads line 0 to count into the fields, padded. The events come last, when the whole line is there.
ResultCode VinstExReadLineF(_GrpInsVS& rowset, uint32_t line, LineHeader& header, bool field_events);
ResultCode VinstReadLineF(_GrpInsVS& rowset, uint32_t line,
                          LineHeader& header);  // events if scripts want them
// Raises kEventFldAnswerChanged for each field.
void AnnounceFields(KXGrp& group, uint32_t reason, uint32_t walk_flags = 0);
inline void AnnounceLoadedFields(KXGrp& group) { AnnounceFields(group, kReasonFromBuffer); }
ResultCode VinstReadFieldF(_GrpInsVS& rowset, uint32_t line, _FldS& field);  // into that field alone
// Reads the screen forms and states of these fields, or of all when none is given, into the arrays, which may
// be null. The fields themselves stay as they are.
ResultCode VinstLoadFldValF(_GrpInsVS& rowset, uint32_t line, std::span<_FldS* const> fields,
                            char16_t* const* values, uint32_t* states, bool pad);

// ---- Headers alone, of lines 0 to count

ResultCode VinstReadHeaderF(_GrpInsVS& rowset, uint32_t line, LineHeader& header);
ResultCode VinstSetStateF(_GrpInsVS& rowset, uint32_t line, uint32_t state);

// ---- Parts of headers, bookmarks and wrappers, of lines 1 to count

uint32_t VinstGetStateU(_GrpInsVS& rowset, uint32_t line);  // or kNoLineState
uint64_t VinstGetGhostBookmarkU(_GrpInsVS& rowset, uint32_t line);
ResultCode VinstSetGhostBookmarkF(_GrpInsVS& rowset, uint32_t line, uint64_t bookmark);
ResultCode VinstGetExtraF(_GrpInsVS& rowset, uint32_t line, _GrpInstS** children);
ResultCode VinstSetExtraF(_GrpInsVS& rowset, uint32_t line, _GrpInstS* const* children);  // null: empty slots
uint64_t VinstGetLineBookmarkU(_GrpInsVS& rowset, uint32_t line);
int32_t VinstFindBookmarkI(_GrpInsVS& rowset, uint64_t bookmark);  // -1: none
// These return kNotFound, or null, for a line out of range.
void* VinstGetLineWrapperObjP(_GrpInsVS& rowset, uint32_t line, uint32_t kind);
ResultCode VinstSetLineWrapperObjF(_GrpInsVS& rowset, uint32_t line, uint32_t kind, void* object);
ResultCode VinstGetLineWrappersF(_GrpInsVS& rowset, uint32_t line, void** wrappers);  // all three
ResultCode VinstSetLineWrappersF(_GrpInsVS& rowset, uint32_t line, void* const* wrappers);

// ---- Whole lines

// Copies the values of a line as they are packed. The copy is good until the group gets other fields
// (`packing.layout`).
ResultCode VinstCopyPackedF(_GrpInsVS& rowset, uint32_t line, std::vector<uint8_t>& data);
// Appends a line that was deleted, with such a copy of its values and the bookmark that it had.
ResultCode VinstReturnLineF(_GrpInsVS& rowset, const std::vector<uint8_t>& data, const LineHeader& header,
                            uint64_t bookmark);

ResultCode VinstDelLineF(_GrpInsVS& rowset, uint32_t line);
ResultCode VinstDelAllGrpValF(_GrpInsVS& rowset);  // element 0 gets the fields; the lines go in any case
ResultCode VinstSwapLineF(_GrpInsVS& rowset, uint32_t a, uint32_t b);
ResultCode VinstMoveLineF(_GrpInsVS& rowset, uint32_t from, uint32_t to);
// Makes sure that the lines of both are packed alike. Returns kBadParameter when they have another group or
// other forms.
ResultCode PrepareToExchangeLines(_GrpInsVS& a, _GrpInsVS& b);
// Copies all elements with their headers, so the slots name the source's children. They are empty when the
// two differ in their number of slots. Returns kBadParameter for another group or other forms.
ResultCode VinstCopyF(_GrpInsVS& source, _GrpInsVS& destination);
// Gives the lines of `rowset` those of `ghost` as their ghost bookmarks: line by line, or paired as the lines
// of `model` are with those of `model_ghost`.
ResultCode VinstLinkGhostF(_GrpInsVS& rowset, _GrpInsVS& ghost, _GrpInsVS* model, _GrpInsVS* model_ghost);

// ---- Sorting and merging. An order word for each field: 1 descending, 2 ignore case, 4 code order, 8
// language order. kBadParameter without keys and for a field that is not the group's.

struct SortKeys {
  uint32_t count;
  _FldS* const* fields;
  const uint32_t* orders;
};
// Sorts the lines from `first` to `last`. `current` follows its line.
ResultCode VinstSortF(_GrpInsVS& rowset, uint32_t first, uint32_t last, uint32_t& current,
                      const SortKeys& keys);

// A merge calls this for each line that it takes over, with the new line's empty slots, to be filled, and
// those of the source's line. For a line that it removes, it hands over that line's slots and null. Where
// there are no slots the pointers are not null either.
using MergeLineHook =
    std::function<ResultCode(uint32_t state, _GrpInstS** children, _GrpInstS* const* incoming)>;
// Merges the lines of `source` into the target. The modes are those of DsetMergeF. `current` and the target's
// count are right also when the hook has failed.
ResultCode VinstMergeF(_GrpInsVS& target, _GrpInsVS& source, uint32_t& current, const SortKeys& keys,
                       uint32_t mode, const MergeLineHook& hook);
