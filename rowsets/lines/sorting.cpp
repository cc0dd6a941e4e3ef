// Sorting the lines of a list, and merging those of another one into it.
#include "rowsets/cards/card.h"
#include "rowsets/instances/copying.h"
#include "rowsets/lines/visiting.h"
#include "siblings/forms.h"
#include "zqkrnl/ginstfind.h"

using namespace rowsets;
using namespace siblings;

namespace {

static_assert(+kMergeAll == kDsetMergeAll && +kMergeMissing == kDsetMergeMissing &&
              +kMergeReplacing == kDsetMergeReplacing);

constexpr uint32_t kChildNotDeleted = Place(Module::GINST, 640);

// Saves the current line of an active list, which is active afterwards. This may add a line.
ResultCode SaveCurrentLine(_GrpInstS& list) {
  if (list.current_line == 0) return kSuccess;
  const InstanceRef living(list);
  const ResultCode result =
      FieldsOf(list.group, kSkipOutOfLine).empty()
          ? GinstSaveLineF(&list, list.current_line)
          : GinstExSaveLineF(&list, list.current_line, ScriptsWantKeyEvents(), false, true);
  return result ? result : Reselect(living);
}

ResultCode Sort(_GrpInstS& list, const SortKeys& keys, uint32_t first, uint32_t last, bool to_the_end) {
  const TemporarySelection selected(list);
  const NamedLine from(list, first);
  const HeldLine to(list, VinstGetLineBookmarkU(*list.rowset, last));
  if (ResultCode result = selected.failure() ? selected.failure() : SaveCurrentLine(list)) return result;
  first = from.In(list);
  last = to_the_end ? list.line_count : to.Number();
  if (first == 0 || last == 0) return kNotFound;  // a handler has deleted them
  const bool ends_with_empty_line = last == list.line_count && last == list.current_line &&
                                    !FieldsOf(list.group, kSkipOutOfLine).empty() && GinstIsLineEmptyB(&list);
  if (ends_with_empty_line) --last;
  return first > last ? kSuccess : VinstSortF(*list.rowset, first, last, list.current_line, keys);
}

// Merges the lines of one list into another. While the rowset does that, nobody may look at its lines, so no
// handler is called: new lines only borrow the children of the source's lines, until they get their own.
class Merge {
 public:
  Merge(_GrpInstS& target, _GrpInstS& source) : target_(target), source_(source), living_(target) {}

  ResultCode Run(const SortKeys& keys, uint32_t mode, bool with_children) {
    const ResultCode merged = MergeLines(keys, mode);
    for (const InstanceRef& orphan : orphans_) {
      if (orphan) ExpectUnlessGone(GinstDeleteTreeF(*orphan.Get(), false, true), kChildNotDeleted);
    }
    if (merged) return merged;
    for (const Borrowed& child : borrowed_) {
      const uint32_t line = living_ ? GinstGetLineIndexFromBookmarkU(&target_, child.line) : 0;
      if (line == 0) continue;  // a handler has deleted it
      _GrpInstS* original = with_children ? child.original.Get() : nullptr;
      if (ResultCode result = MakeChild(target_, line, child.slot, original)) return result;
    }
    return living_.Check();
  }

 private:
  struct Borrowed {
    uint64_t line;  // its bookmark
    uint32_t slot;
    InstanceRef original;
  };

  ResultCode MergeLines(const SortKeys& keys, uint32_t mode) {
    uint32_t current = target_.current_line;
    const bool is_active = target_.IsActive();
    if (is_active) LeaveLine(target_);
    const ResultCode result = VinstMergeF(*target_.rowset, *source_.rowset, current, keys, mode,
                                          std::bind_front(&Merge::NoteLine, this));
    if (!living_) return kBadHandle;
    target_.line_count = target_.rowset->count;
    GiveBackChildren();
    for (const InstanceRef& orphan : orphans_) LeaveFather(*orphan.Get());
    current = std::min(std::max(current, 1u), target_.line_count);
    if (!is_active) target_.current_line = current;
    const ResultCode loaded = is_active && current ? ReturnToLine(target_, current) : kSuccess;
    return result ? result : loaded;
  }

  ResultCode NoteLine(uint32_t state, _GrpInstS** children, _GrpInstS* const* incoming) {
    CountLines(target_, state, incoming ? 1 : -1);
    for (uint32_t slot = 0; slot < target_.child_count; ++slot) {
      if (incoming) {
        children[slot] = incoming[slot];
      } else if (children[slot]) {
        orphans_.emplace_back(children[slot]);
      }
    }
    return kSuccess;
  }

  void GiveBackChildren() {
    std::vector<_GrpInstS*> slots(target_.child_count);
    for (uint32_t line = 1; !slots.empty() && line <= target_.line_count; ++line) {
      VinstGetExtraF(*target_.rowset, line, slots.data());
      const size_t before = borrowed_.size();
      for (uint32_t slot = 0; slot < slots.size(); ++slot) {
        if (slots[slot] && slots[slot]->father != &target_)
          borrowed_.push_back({VinstGetLineBookmarkU(*target_.rowset, line), slot, InstanceRef(slots[slot])});
      }
      if (borrowed_.size() > before) VinstSetExtraF(*target_.rowset, line, nullptr);
    }
  }

  _GrpInstS &target_, &source_;
  const InstanceRef living_;
  std::vector<InstanceRef> orphans_;  // the children of lines that were removed
  std::vector<Borrowed> borrowed_;
};

}  // namespace

ResultCode GinstSortGinstF(_GrpInstS* instance, uint32_t count, _FldS* const* fields, const uint32_t* orders,
                           uint32_t first, uint32_t last) {
  if (!IsInstance(instance)) return kBadHandle;
  first = std::max(first, 1u);
  if (last == kToLastLine) last = instance->line_count;
  if (instance->IsVertical() || count == 0 || first > last || last > instance->line_count)
    return kBadParameter;

  const InstanceRef living(instance);
  if (ResultCode result = Sort(*instance, {count, fields, orders}, first, last, last == instance->line_count))
    return result;
  RefreshForm(living);
  if (living) NotifySinks(*instance, kViewAfterSelect, instance->current_line, 1);
  GinstCheckConsistencyV(living.Get(), CheckSource::kSort);
  return living.Check();
}

ResultCode GinstMergeGinstExF(_GrpInstS* target, _GrpInstS* source, uint32_t count, _FldS* const* fields,
                              const uint32_t* orders, uint32_t mode, bool with_children) {
  if (!IsInstance(target) || !IsInstance(source)) return kBadHandle;
  if (target == source || target->IsVertical() || source->IsVertical() || count == 0 ||
      mode > kMergeReplacing || target->group != source->group || target->options != source->options ||
      (with_children && target->card_group != source->card_group)) {
    return kBadParameter;
  }
  const InstanceRef to(target), from(source);
  if (ResultCode result = with_children ? cards::ReadDetailsToCopy(*source) : kSuccess) return result;
  if (!to || !from) return kBadHandle;
  if (target->IsActive() || source->IsActive()) {
    if (ResultCode result = SaveCurrentLine(target->IsActive() ? *target : *source)) return result;
    if (!to || !from) return kBadHandle;
  }
  ResultCode result;
  {
    const FrozenLineEvents frozen(target);
    const KeptSelection kept(*target);
    result = Merge(*target, *source).Run({count, fields, orders}, mode, with_children);
    RefreshForm(to);
  }
  GinstCheckConsistencyV(to.Get(), CheckSource::kMergeTarget);
  GinstCheckConsistencyV(from.Get(), CheckSource::kMergeSource);
  return result;
}

ResultCode GinstMergeGinstF(_GrpInstS* target, _GrpInstS* source, uint32_t count, _FldS* const* fields,
                            const uint32_t* orders, uint32_t mode) {
  return GinstMergeGinstExF(target, source, count, fields, orders, mode, false);
}
