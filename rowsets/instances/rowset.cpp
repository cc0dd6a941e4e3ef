// The lines of a rowset in their data set.
#include "rowsets/instances/rowset.h"

#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "siblings/scripts.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/tasks.h"

using namespace siblings;

namespace {

// Each number belongs to one failure, so a reported place leads to one spot in this module; give a
// new failure a new number.
constexpr uint32_t At(uint16_t number) { return Place(Module::VINST, number); }
constexpr uint32_t kSaveOutOfRange = At(1), kInsertOutOfRange = At(2), kLoadOutOfRange = At(3),
                   kNotAdded = At(4), kNotDeleted = At(5), kNotEmptied = At(6), kNotFreed = At(7);

// Element 0 does not pass, so this guards the calls that are for true lines only. With a count of
// 0 no line passes.
bool HasLine(const _GrpInsVS& rowset, uint32_t line) { return line >= 1 && line <= rowset.count; }

// Makes room for a line of that size. Values that the fetch had to cut make lines longer than the record
// size.
ResultCode MakeRoom(_GrpInsVS& rowset, uint32_t size) {
  // `room` stays 0 until a line is longer than a record, hence the larger of the two. With records
  // of 100 bytes, a line of 140 sets the record size to 140, notes 140 in `room` and goes back to
  // 100; a later line of 120 returns here at once.
  if (size <= std::max(rowset.room, rowset.RecordSize())) return kSuccess;
  if (ResultCode result = DsetSetRecordSizeF(rowset.set, size)) return result;
  rowset.room = size;
  // The larger size was wanted for one long line only. The set goes on with the regular record
  // size, which LoadElement also takes as the length of a blank line.
  return DsetSetRecordSizeF(rowset.set, rowset.RecordSize());
}

// Adds up an upper bound: the regular record plus, for each whole value, its bytes and its
// descriptor. The sum has 64 bits, so that it cannot wrap before it is checked against the 32 bits
// of a line's size.
ResultCode MakeRoomForFields(_GrpInsVS& rowset) {
  uint64_t extra = 0;
  for (const _FldS& field : FieldsOf(rowset.group)) {
    if (const WholeDbValue* whole = field.stored.whole()) extra += sizeof *whole + whole->size;
  }
  if (extra == 0) return kSuccess;
  const uint64_t size = rowset.RecordSize() + extra;
  return std::in_range<uint32_t>(size) ? MakeRoom(rowset, static_cast<uint32_t>(size)) : kOutOfMemory;
}

// Packs the fields into the work buffer of the data set.
ResultCode PackFields(_GrpInsVS& rowset, uint32_t& size) {
  // Lines without db values are packed in the screen form. What a fetch has left in its db form
  // must therefore be converted before the fields are packed. The walk also comes before
  // MakeRoomForFields, which has to measure the fields as they will be packed.
  if (!rowset.keeps_db_values) {
    WalkFields(*rowset.group, 0, [](_FldS& field) -> ResultCode {
      // A handler may select another line in the middle of a fetch, which goes on with the db forms
      // afterwards.
      const bool is_fetched = field.stored.mark() == RowMark::kFetched && field.stored.KeepsDbForm();
      if (is_fetched && !ShowsDbForm(field)) FldExCnvDbValToValF(&field, true, 0);
      KeepHiddenDbForm(field);
      return kSuccess;
    });
  }
  if (ResultCode result = MakeRoomForFields(rowset)) return result;
  // Fetched only now, because MakeRoomForFields may have changed the record size, and a pointer
  // from before that need not hold.
  void* work = DsetGetWorkBufP(rowset.set);
  return work ? rowset.group->SaveToBufF(work, true, rowset.keeps_db_values, &size) : kOutOfMemory;
}

// The result is the rowset's one header area, which the next load, header read or header change
// overwrites. Hand it to the data set at once.
const void* PackedHeader(_GrpInsVS& rowset, const LineHeader& header) {
  PackLineHeader(header, rowset.child_count, rowset.header.data());
  return rowset.header.data();
}

// Makes the elements fit for use. Element 0 is missing after a failure to write it again into an emptied set.
ResultCode PrepareElements(_GrpInsVS& rowset) {
  // Element 0 must exist before a line can follow it. The count is asked first, since a rowset
  // with lines has element 0, too. Otherwise a set without elements gets one of size 0, which
  // LoadElement reads as a blank line.
  if (ResultCode result = rowset.FollowLayout()) return result;
  if (rowset.count > 0 || DsetGetNbOfElemUl(rowset.set) > 0) return kSuccess;
  return DsetSaveElemF(rowset.set, 0, 0, 0, nullptr);
}

// The elements are prepared before the fields are packed, so that the new line and those already
// in the set have the same layout. Without `pack` the size stays 0, which stands for a blank line.
// The count is left to the caller.
ResultCode SaveElement(_GrpInsVS& rowset, uint32_t line, const LineHeader& header, bool pack) {
  if (ResultCode result = PrepareElements(rowset)) return result;
  uint32_t size = 0;
  if (ResultCode result = pack ? PackFields(rowset, size) : kSuccess) return result;
  return DsetSaveElemF(rowset.set, line, size, 0, PackedHeader(rowset, header));
}

// Loads a line into the work buffer, and its header into the header area.
ResultCode LoadElement(_GrpInsVS& rowset, uint32_t line, void*& data, uint32_t& size) {
  if (line > rowset.count) {
    ReportAndBreak(kLoadOutOfRange, u"VinstLoadGrpValf, %d > %d", {line, rowset.count});
    return kBadParameter;
  }
  if (ResultCode result = PrepareElements(rowset)) return result;
  if (ResultCode result = DsetFindElemF(rowset.set, line, 0, &data, rowset.header.data())) return result;
  size = DsetGetElemSizeU(rowset.set, line);
  if (size == 0) size = rowset.RecordSize();  // zeros, which are a blank line
  return kSuccess;
}

// Changes a part of a header. Null stands for zeros.
ResultCode PatchHeader(_GrpInsVS& rowset, uint32_t line, size_t offset, const void* bytes, size_t size) {
  uint8_t* header = rowset.header.data();
  // The whole header is read and written back, so the parts outside `offset` and `size` survive.
  // The two must stay within the header: with two slots of 8 bytes, 12 + 16 = 28 bytes are just
  // all of it. The values are not touched, so no layout has to be followed.
  if (ResultCode result = DsetReadHeaderF(rowset.set, line, header)) return result;
  if (bytes) {
    memcpy(header + offset, bytes, size);
  } else {
    memset(header + offset, 0, size);
  }
  return DsetWriteHeaderF(rowset.set, line, header);
}

ResultCode Changed(_GrpInsVS& rowset, ResultCode result) {
  // Element 0 is not counted: 6 elements are 5 lines. An emptied set has 0 elements, and without
  // the maximum the subtraction would wrap to 4294967295.
  rowset.count = std::max(DsetGetNbOfElemUl(rowset.set), 1u) - 1;
  ++rowset.changes;
  // The result is only passed through. Count and `changes` are brought up to date after a failure,
  // too.
  return result;
}

// Copies element by element, because headers with different numbers of slots differ in size.
// PrepareToExchangeLines must have run: it has made the layouts equal and the destination's work
// buffer large enough for the longest line.
ResultCode CopyWithEmptySlots(_GrpInsVS& source, _GrpInsVS& destination) {
  if (ResultCode result = DsetDelAllF(destination.set)) return result;
  for (uint32_t line = 0; line <= source.count; ++line) {
    void *data, *work = DsetGetWorkBufP(destination.set);
    uint32_t size;
    // The old lines are gone by now, so a failure goes through Changed, which sets the count to
    // what has arrived.
    if (ResultCode result = work ? LoadElement(source, line, data, size) : kOutOfMemory)
      return Changed(destination, result);
    memcpy(work, data, size);
    LineHeader header;
    // `children` stays null and the slot count is 0, so only state and ghost bookmark are taken
    // over. PackedHeader then fills the destination's slots with zeros.
    UnpackLineHeader(source.header.data(), 0, header);
    if (ResultCode result = DsetSaveElemF(destination.set, line, size, 0, PackedHeader(destination, header)))
      return Changed(destination, result);
  }
  return Changed(destination, kSuccess);
}

}  // namespace

ResultCode VinstInitTaskF(uint32_t) { return kSuccess; }  // every rowset has an owner, so none is listed

// The parts lie without padding: state at 0 to 3, bookmark at 4 to 11, slots from 12. Bookmark and
// slots are thus not aligned, which is why they are copied bytewise and not assigned through a
// pointer. `bytes` needs room for `child_count` slots even if `children` is null.
void PackLineHeader(const LineHeader& header, uint32_t child_count, void* bytes) {
  auto* at = static_cast<uint8_t*>(bytes);
  memcpy(at, &header.state, sizeof header.state);
  memcpy(at + kGhostBookmarkOffset, &header.ghost_bookmark, sizeof header.ghost_bookmark);
  if (header.children) {
    memcpy(at + kChildSlotsOffset, header.children, child_count * sizeof(_GrpInstS*));
  } else {
    memset(at + kChildSlotsOffset, 0, child_count * sizeof(_GrpInstS*));
  }
}

void UnpackLineHeader(const void* bytes, uint32_t child_count, LineHeader& header) {
  const auto* at = static_cast<const uint8_t*>(bytes);
  memcpy(&header.state, at, sizeof header.state);
  memcpy(&header.ghost_bookmark, at + kGhostBookmarkOffset, sizeof header.ghost_bookmark);
  if (header.children) memcpy(header.children, at + kChildSlotsOffset, child_count * sizeof(_GrpInstS*));
}

_GrpInsVS* VinstCreateH(KXGrp& group, uint32_t cache_size, bool keeps_db_values, uint32_t child_count) {
  auto rowset = std::make_unique<_GrpInsVS>();
  rowset->group = &group;
  rowset->keeps_db_values = keeps_db_values;
  rowset->child_count = child_count;
  rowset->header.resize(kChildSlotsOffset + child_count * sizeof(_GrpInstS*));
  // This must come before the set is made, since RecordSize asks the packing for its layout and
  // form.
  rowset->packing = {keeps_db_values ? LineForm::kBoth : LineForm::kScreen, PresentLayoutOf(group)};
  rowset->set = DsetCreateH(rowset->RecordSize(), cache_size, 1, cache_size ? 1 : 2, group.GetNamePsz(),
                            static_cast<uint32_t>(rowset->header.size()));
  if (!rowset->set) {
    ErrDispOOMV();
    return nullptr;
  }
  if (PrepareElements(*rowset) == kSuccess) return rowset.release();
  // The set is a bare handle that the destructor does not free, so the rowset leaves the smart
  // pointer and goes through VinstFreeF.
  VinstFreeF(rowset.release());
  ShowMessage(kMessageNoRoomForLine, {});
  ShowMessage(kMessageDiskFull, {});
  return nullptr;
}

// Null is allowed. Child instances that the slots name are not freed here.
void VinstFreeF(_GrpInsVS* rowset) {
  if (rowset) DsetFreeV(rowset->set, kNotFreed);
  delete rowset;
}

// ---- Between the fields and the lines

ResultCode VinstSaveGrpValF(_GrpInsVS& rowset, uint32_t line, const LineHeader& header, bool pack) {
  if (line > rowset.count + 1) {
    ReportAndBreak(kSaveOutOfRange, u"VinstSaveGrpValF, %d > %d + 1", {line, rowset.count});
    return kBadParameter;
  }
  if (ResultCode result = SaveElement(rowset, line, header, pack)) {
    ShowMessage(kMessageNoRoomForLine, {});
    return result;
  }
  return line > rowset.count ? Changed(rowset, kSuccess) : kSuccess;
}

ResultCode VinstInsGrpValF(_GrpInsVS& rowset, uint32_t before, const LineHeader& header, bool pack) {
  if (before == 0 || before > rowset.count + 1) {
    ReportAndBreak(kInsertOutOfRange, u"VinstInsGrpValF, %d > %d (or uLineNo = 0)", {before, rowset.count});
    return kBadParameter;
  }
  uint32_t size = 0;
  ResultCode result = PrepareElements(rowset);
  if (!result && pack) result = PackFields(rowset, size);
  if (!result) result = DsetAddElemF(rowset.set, size, before, 0, PackedHeader(rowset, header));
  return Expect(result, kNotAdded) ? Changed(rowset, kSuccess) : result;
}

ResultCode VinstExReadLineF(_GrpInsVS& rowset, uint32_t line, LineHeader& header, bool field_events) {
  void* data;
  uint32_t size;
  if (ResultCode result = LoadElement(rowset, line, data, size)) return result;
  // Header and values are taken out before any event is raised, because a handler may load another
  // line of this rowset and so overwrite the header area and the loaded data.
  UnpackLineHeader(rowset.header.data(), rowset.child_count, header);
  KXGrp& group = *rowset.group;
  group.ReadFromBufU(data, true, rowset.keeps_db_values, 0, nullptr, nullptr, nullptr, false, true, size);
  if (field_events) AnnounceLoadedFields(group);
  return kSuccess;
}

ResultCode VinstReadLineF(_GrpInsVS& rowset, uint32_t line, LineHeader& header) {
  return VinstExReadLineF(rowset, line, header, SptIsEventEnabledB(kEventFldAnswerChanged));
}

ResultCode VinstReadFieldF(_GrpInsVS& rowset, uint32_t line, _FldS& field) {
  void* data;
  uint32_t size;
  if (ResultCode result = LoadElement(rowset, line, data, size)) return result;
  _FldS* const fields[] = {&field};
  rowset.group->ReadFromBufU(data, true, rowset.keeps_db_values, 1, fields, nullptr, nullptr, false, true,
                             size);
  return kSuccess;
}

void AnnounceFields(KXGrp& group, uint32_t reason, uint32_t walk_flags) {
  WalkFields(group, walk_flags, [&](_FldS& field) {
    RaiseAnswerChanged(field, reason);
    return kSuccess;
  });
}

ResultCode VinstLoadFldValF(_GrpInsVS& rowset, uint32_t line, std::span<_FldS* const> fields,
                            char16_t* const* values, uint32_t* states, bool pad) {
  void* data;
  uint32_t size;
  if (ResultCode result = LoadElement(rowset, line, data, size)) return result;
  std::vector<char16_t*> no_values;  // without an array the values would go into the fields
  // One null for each field asked for, or for each of the group when none is given; the sum covers
  // both cases. The extra one keeps the vector from being empty, as data() may then be null and
  // would count as no array.
  if (!values) no_values.resize(fields.size() + rowset.group->GetNbOfFldU() + 1);
  rowset.group->ReadFromBufU(data, true, rowset.keeps_db_values, static_cast<uint32_t>(fields.size()),
                             fields.empty() ? nullptr : fields.data(), values ? values : no_values.data(),
                             states, false, pad, size);
  return kSuccess;
}

// ---- Headers, bookmarks and wrappers

ResultCode VinstReadHeaderF(_GrpInsVS& rowset, uint32_t line, LineHeader& header) {
  if (line > rowset.count) return kBadParameter;
  if (ResultCode result = DsetReadHeaderF(rowset.set, line, rowset.header.data())) return result;
  UnpackLineHeader(rowset.header.data(), rowset.child_count, header);
  return kSuccess;
}

ResultCode VinstSetStateF(_GrpInsVS& rowset, uint32_t line, uint32_t state) {
  // `changes` does not grow here, so a caller that alters the number of deleted lines this way has
  // to see to it.
  return line > rowset.count ? kBadParameter : PatchHeader(rowset, line, 0, &state, sizeof state);
}

uint32_t VinstGetStateU(_GrpInsVS& rowset, uint32_t line) {
  LineHeader header;
  return line != 0 && VinstReadHeaderF(rowset, line, header) == kSuccess ? header.state : kNoLineState;
}

uint64_t VinstGetGhostBookmarkU(_GrpInsVS& rowset, uint32_t line) {
  LineHeader header;
  return line != 0 && VinstReadHeaderF(rowset, line, header) == kSuccess ? header.ghost_bookmark : 0;
}

ResultCode VinstSetGhostBookmarkF(_GrpInsVS& rowset, uint32_t line, uint64_t bookmark) {
  if (!HasLine(rowset, line)) return kBadParameter;
  return PatchHeader(rowset, line, kGhostBookmarkOffset, &bookmark, sizeof bookmark);
}

ResultCode VinstGetExtraF(_GrpInsVS& rowset, uint32_t line, _GrpInstS** children) {
  LineHeader header = {.children = children};
  return line == 0 ? kBadParameter : VinstReadHeaderF(rowset, line, header);
}

ResultCode VinstSetExtraF(_GrpInsVS& rowset, uint32_t line, _GrpInstS* const* children) {
  if (!HasLine(rowset, line)) return kBadParameter;
  // Null reaches PatchHeader as such and empties the slots. The instances they named before are
  // not freed.
  return PatchHeader(rowset, line, kChildSlotsOffset, children, rowset.child_count * sizeof(_GrpInstS*));
}

uint64_t VinstGetLineBookmarkU(_GrpInsVS& rowset, uint32_t line) {
  return line == 0 ? 0 : DsetGetBookmarkU(rowset.set, line);
}

int32_t VinstFindBookmarkI(_GrpInsVS& rowset, uint64_t bookmark) {
  return DsetFindBookmarkI(rowset.set, bookmark);
}

void* VinstGetLineWrapperObjP(_GrpInsVS& rowset, uint32_t line, uint32_t kind) {
  return HasLine(rowset, line) ? DsetGetWrapperP(rowset.set, line, kind) : nullptr;
}

ResultCode VinstSetLineWrapperObjF(_GrpInsVS& rowset, uint32_t line, uint32_t kind, void* object) {
  return HasLine(rowset, line) ? DsetSetWrapperF(rowset.set, line, kind, object) : kNotFound;
}

ResultCode VinstGetLineWrappersF(_GrpInsVS& rowset, uint32_t line, void** wrappers) {
  return HasLine(rowset, line) ? DsetGetWrappersF(rowset.set, line, wrappers) : kNotFound;
}

ResultCode VinstSetLineWrappersF(_GrpInsVS& rowset, uint32_t line, void* const* wrappers) {
  return HasLine(rowset, line) ? DsetSetWrappersF(rowset.set, line, wrappers) : kNotFound;
}

// ---- Whole lines

ResultCode VinstCopyPackedF(_GrpInsVS& rowset, uint32_t line, std::vector<uint8_t>& data) {
  void* packed;
  uint32_t size;
  if (ResultCode result = LoadElement(rowset, line, packed, size)) return result;
  const auto* bytes = static_cast<const uint8_t*>(packed);
  // A true copy, since `packed` is only borrowed until the next load.
  data.assign(bytes, bytes + size);
  return kSuccess;
}

ResultCode VinstReturnLineF(_GrpInsVS& rowset, const std::vector<uint8_t>& data, const LineHeader& header,
                            uint64_t bookmark) {
  // This repacks the elements but not `data`, which must have the present layout already. Nor is
  // room made for it, so it must not be longer than the lines that this rowset has had room for.
  if (ResultCode result = PrepareElements(rowset)) return result;
  void* work = DsetGetWorkBufP(rowset.set);
  if (!work) return kOutOfMemory;
  std::ranges::copy(data, static_cast<uint8_t*>(work));
  return Changed(rowset, DsetReturnElemF(rowset.set, static_cast<uint32_t>(data.size()),
                                         PackedHeader(rowset, header), bookmark));
}

ResultCode VinstDelLineF(_GrpInsVS& rowset, uint32_t line) {
  if (!HasLine(rowset, line)) return kBadParameter;
  if (ResultCode result = rowset.FollowLayout()) return result;
  const ResultCode result = DsetDelElemF(rowset.set, line);
  return Expect(result, kNotDeleted) ? Changed(rowset, kSuccess) : result;
}

ResultCode VinstDelAllGrpValF(_GrpInsVS& rowset) {
  if (ResultCode result = DsetDelAllF(rowset.set); !Expect(result, kNotEmptied)) return result;
  // The count must be 0 before the save. PrepareElements would otherwise rely on the old count and
  // not put element 0 back into the emptied set.
  Changed(rowset, kSuccess);
  return VinstSaveGrpValF(rowset, 0, {});
}

ResultCode VinstSwapLineF(_GrpInsVS& rowset, uint32_t a, uint32_t b) {
  if (!HasLine(rowset, a) || !HasLine(rowset, b)) return kBadParameter;
  if (ResultCode result = rowset.FollowLayout()) return result;
  return Changed(rowset, DsetSwapF(rowset.set, a, b));
}

ResultCode VinstMoveLineF(_GrpInsVS& rowset, uint32_t from, uint32_t to) {
  if (!HasLine(rowset, from) || !HasLine(rowset, to)) return kBadParameter;
  if (ResultCode result = rowset.FollowLayout()) return result;
  return Changed(rowset, DsetMoveF(rowset.set, from, to));
}

ResultCode PrepareToExchangeLines(_GrpInsVS& a, _GrpInsVS& b) {
  // With the same group and the same form, both have the same layout and record size once their
  // elements are prepared.
  if (a.group != b.group || a.keeps_db_values != b.keeps_db_values) return kBadParameter;
  if (ResultCode result = PrepareElements(a)) return result;
  if (ResultCode result = PrepareElements(b)) return result;
  // Each gets the larger room of the two. With records of 100 bytes and rooms of 0 and 140, `a`
  // grows to 140 and the second call finds nothing to do; the other way round the first call does
  // nothing and `b` grows.
  if (ResultCode result = MakeRoom(a, b.room)) return result;
  return MakeRoom(b, a.room);
}

ResultCode VinstCopyF(_GrpInsVS& source, _GrpInsVS& destination) {
  if (ResultCode result = PrepareToExchangeLines(source, destination)) return result;
  // DsetCopyF takes the headers over as they are, which fits only if both have the same number of
  // slots.
  if (source.child_count != destination.child_count) return CopyWithEmptySlots(source, destination);
  return Changed(destination, DsetCopyF(source.set, destination.set));
}

ResultCode VinstLinkGhostF(_GrpInsVS& rowset, _GrpInsVS& ghost, _GrpInsVS* model, _GrpInsVS* model_ghost) {
  if (rowset.group != ghost.group) return kBadParameter;
  const bool has_model = model && model_ghost;
  // Lines beyond the shorter of the two rowsets keep their ghost bookmarks.
  for (uint32_t line = 1; line <= std::min(rowset.count, has_model ? model->count : ghost.count); ++line) {
    const int32_t partner =
        has_model ? VinstFindBookmarkI(*model_ghost, VinstGetGhostBookmarkU(*model, line)) : line;
    // No partner is found as -1, and the line then gets 0, which means no ghost, in place of an
    // outdated bookmark.
    const uint64_t bookmark = partner > 0 ? VinstGetLineBookmarkU(ghost, partner) : 0;
    if (ResultCode result = VinstSetGhostBookmarkF(rowset, line, bookmark)) return result;
  }
  return kSuccess;
}
