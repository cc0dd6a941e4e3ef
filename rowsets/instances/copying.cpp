// Copying one instance into another. The lines of a list are copied at once, their children one by one; no
// child ever belongs to two lines.
#include "rowsets/instances/copying.h"

#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/saves.h"
#include "siblings/forms.h"
#include "zqkrnl/ginstfind.h"

using namespace rowsets;
using namespace siblings;

namespace {

constexpr uint32_t kFormNotAttached = Place(Module::GINST, 610), kRecordNotLoaded = Place(Module::GINST, 611);

bool AreAlike(const _GrpInstS& a, const _GrpInstS& b) {
  const bool is_own_ghost = a.ghost == &b || b.ghost == &a;
  const uint32_t ignored = kGinstLineEditEvents | (is_own_ghost ? kGinstMayHaveGhost : 0u);
  return &a != &b && a.group == b.group && a.type == b.type && !((a.options ^ b.options) & ~ignored);
}

_GrpInstS* NewChild(_GrpInstS& father, uint32_t line, uint32_t slot) {
  return GinstCreateChildGInstH(&father, father.card_instance, CardGrpFindChildByIdH(father.card_group, slot),
                                line);
}

// ---- The children of one line of the target. It is given by its bookmark, since handlers may move or delete
// it; a record has 0.

std::vector<InstanceRef> SlotsOf(_GrpInstS& instance, uint32_t line) {
  std::vector<InstanceRef> slots;
  for (uint32_t slot = 0; slot < instance.child_count; ++slot)
    slots.emplace_back(GinstGetChildSlotH(instance, line, slot));
  return slots;
}

ResultCode CopyChildren(const std::vector<InstanceRef>& originals, _GrpInstS& target, uint64_t bookmark,
                        CopyOptions options) {
  const InstanceRef living(target);
  for (uint32_t slot = 0; slot < originals.size(); ++slot) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&target, bookmark);
    if (line == 0) return kSuccess;
    _GrpInstS* child = GinstGetChildSlotH(target, line, slot);
    ResultCode result = kSuccess;
    if (!originals[slot]) {
      if (child) result = GinstDeleteTreeF(*child, true, options.redraw);
    } else if (!child && !(child = NewChild(target, line, slot))) {
      result = kOutOfMemory;
    } else if (_GrpInstS* original = originals[slot].Get()) {
      result = CopyInstance(*original, *child, options);
    }
    if (result || !living) return living ? result : kBadHandle;
  }
  return kSuccess;
}

// Makes empty children where there are none. Those that exist are emptied under a record, and stay as they
// are under a line.
ResultCode RenewChildren(_GrpInstS& target, uint64_t bookmark, bool redraw) {
  const InstanceRef living(target);
  if (target.IsVertical() && target.child_count > 0) GinstEmptyTreeV(target, false, redraw, false);
  for (uint32_t slot = 0; living && slot < target.child_count; ++slot) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&target, bookmark);
    if (line == 0) return kSuccess;
    if (!GinstGetChildSlotH(target, line, slot) && !NewChild(target, line, slot)) return kOutOfMemory;
  }
  return living.Check();
}

ResultCode GiveChildren(const std::vector<InstanceRef>& originals, _GrpInstS& target, uint64_t bookmark,
                        CopyOptions options) {
  return options.with_children ? CopyChildren(originals, target, bookmark, options)
                               : RenewChildren(target, bookmark, options.redraw);
}

// Copies what the source knows of the rows of its lines: new keys, read values and saves. The target has the
// same lines already.
void CopyWhatIsOwed(_GrpInstS& source, _GrpInstS& target) {
  const auto counterpart = [&](uint64_t bookmark) -> uint64_t {
    const int32_t line = VinstFindBookmarkI(*source.rowset, bookmark);
    return line > 0 ? VinstGetLineBookmarkU(*target.rowset, static_cast<uint32_t>(line)) : 0;
  };
  for (auto [line, row] : source.new_lines) {
    row.deleted_half = counterpart(row.deleted_half);
    if (const uint64_t bookmark = counterpart(line)) target.new_lines[bookmark] = row;
  }
  for (const auto& [line, values] : source.read_values)
    if (const uint64_t bookmark = counterpart(line)) target.read_values[bookmark] = values;
  CopySaves(source, target, counterpart);
}

// ---- Into a target that is active

ResultCode CopyRecord(_GrpInstS& source, _GrpInstS& target, CopyOptions options) {
  const InstanceRef from(source), to(target);
  LineHeader header;
  ResultCode result = VinstReadLineF(source.Storage(), source.vertical_row, header);
  if (!to) return kBadHandle;
  if (!result) result = VinstSaveGrpValF(target.Storage(), target.vertical_row, header);
  if (result) {
    if (to) Expect(LoadCurrentLine(target), kRecordNotLoaded);
    return result;
  }
  if (target.KeepsOldKey() && source.KeepsOldKey()) OldKeyOf(target) = OldKeyOf(source);
  target.lacks_row = options.same_rows && source.lacks_row;
  if (options.same_rows) {
    CopySaves(source, target, {});
    target.read_values = source.read_values;
  }
  target.ghost_bookmark = header.ghost_bookmark;
  ChangeLineState(target, target.IsDbBound() ? header.state : kLineUnchanged);
  options.ghost = Twin::kNone;  // its details are no snapshots of their own
  return from ? GiveChildren(SlotsOf(source, 0), target, 0, options) : kBadHandle;
}

ResultCode PairLines(_GrpInstS& list, _GrpInstS& ghost) {
  const ResultCode result = VinstLinkGhostF(*list.rowset, *ghost.rowset, nullptr, nullptr);
  list.ghost_bookmark = VinstGetGhostBookmarkU(*list.rowset, list.current_line);
  return result;
}

// Copies the lines into a list that was emptied; what handlers have put there since is replaced. Nobody is
// told yet.
ResultCode CopyLines(_GrpInstS& source, _GrpInstS& target, CopyOptions options) {
  DisownChildren(ChildrenOfAllLines(target));
  if (ResultCode result = VinstCopyF(*source.rowset, *target.rowset)) return result;
  for (uint32_t line = 1; target.child_count > 0 && line <= source.line_count; ++line)
    VinstSetExtraF(*target.rowset, line, nullptr);
  target.line_count = source.line_count;
  target.changed_since_reset = source.changed_since_reset;
  SetLineCounters(target, source.changed_lines, source.inserted_lines, source.deleted_lines);
  if (target.HasDeletedList()) {
    if (ResultCode result = DsetCopyF(DeletedLinesOf(source), DeletedLinesOf(target))) return result;
    target.deleted_wholes = source.deleted_wholes;
  }
  target.new_lines.clear();
  if (options.same_rows) CopyWhatIsOwed(source, target);
  if (options.ghost != Twin::kNone) {
    const bool is_snapshot = options.ghost == Twin::kTarget;
    return PairLines(is_snapshot ? source : target, is_snapshot ? target : source);
  }
  return kSuccess;
}

ResultCode CopyList(_GrpInstS& source, _GrpInstS& target, CopyOptions options) {
  const InstanceRef from(source), to(target);
  GinstEmptyTreeV(target, true, options.redraw, true);
  if (ResultCode result = from ? Reselect(to) : kBadHandle) return result;
  ResultCode result = CopyLines(source, target, options);
  std::vector<std::pair<std::vector<InstanceRef>, uint64_t>> details;
  for (uint32_t line = 1; !result && target.child_count > 0 && line <= target.line_count; ++line)
    details.emplace_back(SlotsOf(source, line), VinstGetLineBookmarkU(*target.rowset, line));
  if (!result) result = ReturnToLine(target, source.current_line);
  for (const auto& [originals, bookmark] : details) {
    if (result || !to) break;
    result = from ? GiveChildren(originals, target, bookmark, options) : kBadHandle;
  }
  if (!to) return kBadHandle;
  if (result) {
    GinstEmptyTreeV(target, true, options.redraw, true);
  } else if (target.line_count > 0) {
    GinstRaiseLineEventV(target, kEventLinesReset);
  }
  return result;
}

// The target's form shows the source until the end of the scope.
class LentForm {
 public:
  LentForm(_GrpInstS& source, _GrpInstS& target) : target_(target), form_(FormOfGInstH(&target)) {
    if (form_) failure_ = FormAttachGInstF(form_, &source, kAttachByKernel);
  }
  ~LentForm() {
    if (form_ && !failure_) Expect(FormAttachGInstF(form_, target_.Get(), kAttachByKernel), kFormNotAttached);
  }
  LentForm(const LentForm&) = delete;
  ResultCode failure() const { return failure_; }

 private:
  InstanceRef target_;
  Form* form_;
  ResultCode failure_ = kSuccess;
};

ResultCode CopyWithGhost(_GrpInstS& source, _GrpInstS& target, CopyOptions options) {
  const InstanceRef from(source), to(target);
  if (ResultCode result = CopyInstance(source, target, options)) return result;
  if (!from || !to) return kBadHandle;
  if (!source.ghost || !source.Has(kGinstMayHaveGhost) || !target.Has(kGinstMayHaveGhost)) return kSuccess;

  const KeptSelection kept(target.group);
  const InstanceRef model(source.ghost), ghost(OwnGhostOf(target));
  if (!ghost || !model) return kOutOfMemory;
  ResultCode result = CopyInstance(*model.Get(), *ghost.Get(), options);
  if (!result)
    result = GinstLinkGhostF(to.Get(), ghost.Get(), options.with_children, from.Get(), model.Get());
  if (result && ghost) GinstDeleteTreeF(*ghost.Get(), false, false);
  return result;
}

// Returns an empty instance of the same kind, without father, or null.
_GrpInstS* MakeTwin(_GrpInstS& instance) {
  const InstanceRef living(instance);
  _GrpInstS* twin = GinstCreateCoreH({.card_instance = instance.card_instance,
                                      .card_group = instance.card_group,
                                      .group = instance.group,
                                      .type = instance.type,
                                      .options = instance.options,
                                      .cache_size = instance.cache_size,
                                      .deleted_cache_size = instance.deleted_cache_size,
                                      .child_count = instance.child_count,
                                      .max_lines_to_read = instance.max_lines_to_read});
  if (!twin || living) return twin;
  GinstDeleteTreeF(*twin, false, false);
  return nullptr;
}

}  // namespace

ResultCode rowsets::CopyInstance(_GrpInstS& source, _GrpInstS& target, CopyOptions options) {
  const InstanceRef from(source), to(target);
  const auto check = [&](ResultCode result) { return from && to ? result : kBadHandle; };
  const FrozenLineEvents frozen(&target, kFreezeBoth);
  if (!options.same_rows) ForgetMovedRow(target, 0);
  options.distrusts_row_marks |= !options.same_rows || source.distrusts_row_marks;
  target.distrusts_row_marks = options.distrusts_row_marks;
  target.sent.reset();
  target.unsettled_saves.clear();
  if (ResultCode result = check(GinstSaveGrpActiveLineF(&source))) return result;
  ResultCode result;
  {
    const KeptSelection kept(target.group);
    const LentForm form(source, target);
    result = check(form.failure());
    if (!result) result = check(Reselect(to));
    if (!result) result = (target.IsVertical() ? CopyRecord : CopyList)(source, target, options);
  }
  if (!result && from && to && options.ghost != Twin::kNone)
    SetGhost(*(options.ghost == Twin::kTarget ? from : to).Get(),
             (options.ghost == Twin::kTarget ? to : from).Get());
  if (options.redraw && to) GinstRedrawValV(target);
  GinstCheckConsistencyV(from.Get(), CheckSource::kCopySource);
  GinstCheckConsistencyV(to.Get(), CheckSource::kCopyTarget);
  return to ? result : kBadHandle;
}

ResultCode rowsets::MakeChild(_GrpInstS& father, uint32_t line, uint32_t slot, _GrpInstS* original) {
  const InstanceRef from(original);
  _GrpInstS* child = NewChild(father, line, slot);
  if (!child) return kOutOfMemory;
  return from ? CopyWithGhost(*original, *child, {true, true}) : kSuccess;
}

_GrpInstS* rowsets::OwnGhostOf(_GrpInstS& instance) {
  if (instance.ghost && !instance.ghost->father) return instance.ghost;
  _GrpInstS* twin = MakeTwin(instance);
  if (twin) SetGhost(instance, twin);
  return twin;
}

rowsets::KeptTree::KeptTree(_GrpInstS& instance) : instance_(instance) {
  const KeptSelection kept_details(instance);
  const KeptSelection kept(instance.group);
  copy_ = InstanceRef(MakeTwin(instance));
  const CopyOptions options = {.with_children = true, .redraw = false, .same_rows = true};
  failure_ = copy_ ? CopyInstance(instance, *copy_.Get(), options) : kOutOfMemory;
}

rowsets::KeptTree::~KeptTree() {
  if (copy_) GinstDeleteTreeF(*copy_.Get(), false, false);
}

ResultCode rowsets::KeptTree::PutBack() const {
  if (!instance_ || !copy_) return kBadHandle;
  const KeptSelection kept(*instance_.Get());
  return CopyInstance(*copy_.Get(), *instance_.Get(),
                      {.with_children = true, .redraw = true, .same_rows = true});
}

// ---- For the edits of lines

ResultCode GinstCopyLineChildrenF(_GrpInstS* const* source_children, _GrpInstS& target, bool same_rows,
                                  bool redraw) {
  const std::vector<InstanceRef> originals(source_children, source_children + target.child_count);
  const KeptSelection kept(target);
  return CopyChildren(originals, target, CurrentBookmark(target), {true, redraw, same_rows});
}

ResultCode GinstRenewLineChildrenF(_GrpInstS& instance, bool redraw) {
  const KeptSelection kept(instance);
  return RenewChildren(instance, CurrentBookmark(instance), redraw);
}

// ---- Exported

ResultCode GinstExCopyGInstToGInstF(_GrpInstS* source, _GrpInstS* target, bool with_children, bool redraw) {
  if (!IsInstance(source) || !IsInstance(target)) return kBadHandle;
  if (!AreAlike(*source, *target) || (with_children && source->card_group != target->card_group))
    return kBadParameter;
  const InstanceRef from(source), to(target);
  const ResultCode result = with_children ? cards::ReadDetailsToCopy(*source) : kSuccess;
  if (result || !from || !to) return result ? result : kBadHandle;
  const KeptSelection kept(*target);
  return CopyWithGhost(*source, *target, {with_children, redraw});
}

ResultCode GinstCopyGInstToGInstF(_GrpInstS* source, _GrpInstS* target) {
  return GinstExCopyGInstToGInstF(source, target, false, true);
}
