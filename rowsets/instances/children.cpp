// Trees of instances: child slots, making and deleting children, ghosts, and the check of the counters.
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"

using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::GINST, number); }
constexpr uint32_t kNoSuchSlot = At(30), kSlotsNotRead = At(31), kSlotsNotWritten = At(32),
                   kChildNotDeleted = At(34), kGhostNotDeleted = At(35), kGhostDiffers = At(36),
                   kCountersDiffer = At(37);

using Slots = std::vector<_GrpInstS*>;

bool SlotsAreInRecord(const _GrpInstS& instance, uint32_t line) {
  return instance.IsVertical() || (instance.IsActive() && line == instance.current_line);
}

// Replaces line 0 by the current line. Reports it and returns false when there is no such slot.
bool FindSlot(const _GrpInstS& instance, uint32_t& line, uint32_t slot) {
  if (line == 0) line = instance.current_line;
  if (slot < instance.child_count && (instance.IsVertical() || instance.HasLine(line))) return true;
  ReportAndBreak(kBadParameter, kNoSuchSlot);
  return false;
}

Slots SlotsOf(_GrpInstS& instance, uint32_t line) {
  if (SlotsAreInRecord(instance, line)) return {instance.children, instance.children + instance.child_count};
  Slots slots(instance.child_count);
  Expect(VinstGetExtraF(*instance.rowset, line, slots.data()), kSlotsNotRead);
  return slots;
}

void AddChildrenOfLine(_GrpInstS& instance, uint32_t line, std::vector<InstanceRef>& children) {
  for (_GrpInstS* child : SlotsOf(instance, line)) {
    if (IsInstance(child)) children.emplace_back(child);
  }
}

ResultCode LinkGhostsOfLine(_GrpInstS& instance, uint32_t line, _GrpInstS& ghost, uint32_t ghost_line,
                            _GrpInstS& model, _GrpInstS& model_ghost) {
  const Slots children = SlotsOf(instance, line), ghosts = SlotsOf(ghost, ghost_line);
  const Slots models = SlotsOf(model, line), model_ghosts = SlotsOf(model_ghost, ghost_line);
  for (size_t slot = 0; slot < children.size(); ++slot) {
    if (!children[slot] || !ghosts[slot]) continue;                            // not read yet
    if (!models[slot] || models[slot]->ghost != model_ghosts[slot]) continue;  // no snapshot of its own
    if (ResultCode result =
            GinstLinkGhostF(children[slot], ghosts[slot], true, models[slot], model_ghosts[slot]))
      return result;
  }
  return kSuccess;
}

bool HaveOneShape(const _GrpInstS& a, const _GrpInstS& b) {
  if (a.line_count == b.line_count && a.child_count == b.child_count) return true;
  ReportAndBreak(kBadParameter, kGhostDiffers);
  return false;
}

uint32_t CountAndCheck(_GrpInstS& instance, CheckSource source, uint32_t depth, bool trace) {
  if (instance.child_count == 0) return 0;
  uint32_t total = 0;
  for (const InstanceRef& held : ChildrenOfAllLines(instance)) {
    if (_GrpInstS* child = held.Get())
      total += child->ModifiedLines() + CountAndCheck(*child, source, depth + 1, trace);
  }
  const auto number = static_cast<uint32_t>(source);
  const uint32_t counter = instance.modified_descendants;
  if (trace || total != counter) {
    const std::u16string prefix =
        depth ? std::u16string(std::min(depth, 64u), u'+') + u' ' : u"ChkChildModified: ";
    TraceWriteV(ChannelOf(InstanceChannel::kConsistency), 1,
                u"%sSrc=%d GInst = %h Group = %s Count = %d Child modified = %d\n",
                {prefix.c_str(), number, &instance, instance.GroupName(), total, counter});
  }
  if (total != counter) {
    ReportAndBreak(kCountersDiffer, u"(%d) Group = '%s' Count = %d, Child modified = %d",
                   {number, instance.GroupName(), total, counter});
  }
  return total;
}

}  // namespace

// ---- Slots

_GrpInstS* GinstGetChildSlotH(_GrpInstS& instance, uint32_t line, uint32_t slot) {
  if (!FindSlot(instance, line, slot)) return nullptr;
  return SlotsAreInRecord(instance, line) ? instance.children[slot] : SlotsOf(instance, line)[slot];
}

void GinstSetChildSlotV(_GrpInstS& instance, uint32_t line, uint32_t slot, _GrpInstS* child) {
  if (!FindSlot(instance, line, slot)) return;
  if (SlotsAreInRecord(instance, line)) instance.children[slot] = child;
  if (instance.IsVertical()) return;
  Slots slots = SlotsOf(instance, line);
  slots[slot] = child;
  Expect(VinstSetExtraF(*instance.rowset, line, slots.data()), kSlotsNotWritten);
  if (child) child->father_bookmark = VinstGetLineBookmarkU(*instance.rowset, line);
}

std::vector<InstanceRef> ChildrenOfLine(_GrpInstS& instance, uint32_t line) {
  if (line == 0) line = instance.current_line;
  std::vector<InstanceRef> children;
  if (instance.child_count > 0 && (instance.IsVertical() || instance.HasLine(line)))
    AddChildrenOfLine(instance, line, children);
  return children;
}

std::vector<InstanceRef> ChildrenOfAllLines(_GrpInstS& instance) {
  if (instance.IsVertical() || instance.child_count == 0) return ChildrenOfLine(instance, 0);
  std::vector<InstanceRef> children;
  for (uint32_t line = 1; line <= instance.line_count; ++line) AddChildrenOfLine(instance, line, children);
  return children;
}

void LeaveFather(_GrpInstS& instance) {
  _GrpInstS* father = instance.father;
  if (!father) return;
  GinstAddChildModifiedV(instance,
                         -static_cast<int32_t>(instance.ModifiedLines() + instance.modified_descendants));
  const uint32_t line = GinstGetLineIndexFromBookmarkU(father, instance.father_bookmark);
  instance.father = nullptr;
  instance.father_bookmark = 0;
  if (father->IsHorizontal() && !father->HasLine(line)) return;
  const Slots slots = SlotsOf(*father, line);
  for (uint32_t slot = 0; slot < slots.size(); ++slot) {
    if (slots[slot] == &instance) GinstSetChildSlotV(*father, line, slot, nullptr);
  }
}

bool GinstIsChildCurrentB(_GrpInstS* instance) {
  return IsInstance(instance) &&
         std::ranges::all_of(ChildrenOfLine(*instance, 0), [](const InstanceRef& child) {
           return child.Get()->IsActive() && GinstIsChildCurrentB(child.Get());
         });
}

// ---- Making

InstanceSettings SettingsOfCardGroup(_GrpInstS* father, _CardInstS* card_instance, _CardGrpS* card_group) {
  const CardGroupSettings& settings = card_group->settings;
  return {.father = father,
          .card_instance = card_instance,
          .card_group = card_group,
          .group = card_group->group,
          .type = settings.type,
          .options = settings.options,
          .keep_values = settings.keep_values != 0,
          .cache_size = settings.cache_size,
          .deleted_cache_size = settings.deleted_cache_size,
          .child_count = card_group->children.count,
          .max_lines_to_read = settings.most_lines};
}

_GrpInstS* GinstCreateChildGInstH(_GrpInstS* father, _CardInstS* card_instance, _CardGrpS* card_group,
                                  uint32_t line) {
  if (!LiveOrNull<_CardGrpS>(card_group) || (father && !FindSlot(*father, line, card_group->id)))
    return nullptr;
  if (card_instance && card_instance->is_being_deleted) return nullptr;
  InstanceSettings settings = SettingsOfCardGroup(father, card_instance, card_group);
  settings.father_line = line;
  const InstanceRef child(GinstCreateCoreH(settings));
  if (child && child.Get()->IsVertical()) GinstCreateLineChildrenF(*child.Get());
  GinstCheckConsistencyV(child.Get(), CheckSource::kCreateChild);
  return child.Get();
}

ResultCode GinstCreateLineChildrenF(_GrpInstS& instance) {
  if (!instance.card_instance || !instance.card_group || instance.child_count == 0) return kSuccess;
  if (instance.card_instance->is_being_deleted) return kSuccess;
  const InstanceRef alive(instance);
  const HeldLine held(instance);
  ResultCode result = kSuccess;
  // The tree of a card stays as it is while the card has instances.
  for (_CardGrpS& card_group : cards::ChildrenOf(*instance.card_group)) {
    const uint32_t line = held.Number();
    if (instance.IsHorizontal() && line == 0) return kNotFound;
    if (instance.card_instance->is_delaying && card_group.settings.delayed) continue;
    if (GinstGetChildSlotH(instance, line, card_group.id)) continue;
    const bool is_made = GinstCreateChildGInstH(&instance, instance.card_instance, &card_group, line);
    if (!alive) return kBadHandle;
    if (is_made || (instance.IsHorizontal() && held.Number() == 0)) continue;
    const bool is_bound = KXGrp::IsGrpValidB(card_group.group);
    ShowMessage(kMessageNoInstance, {is_bound ? card_group.group->GetNamePsz() : u""});
    if (!alive) return kBadHandle;
    if (is_bound && held.Number()) result = kOutOfMemory;
  }
  return result;
}

_GrpInstS* GinstCreateCardRootH(_CardInstS* card_instance, _GrpInstS* father, _CardGrpS* card_group) {
  if (!LiveOrNull<_CardInstS>(card_instance)) return nullptr;
  if (!card_group) card_group = card_instance->definition->root;
  if (!card_group || (father && GinstGetChildSlotH(*father, 0, card_group->id))) return nullptr;
  return GinstCreateChildGInstH(father, card_instance, card_group);
}

ResultCode GinstSetChildUnreadStateF(_GrpInstS* instance, uint32_t slot, uint32_t line, bool unread) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->card_group || !instance->card_instance || slot >= instance->child_count)
    return kBadParameter;
  if (line == 0 || instance->IsVertical()) line = instance->current_line;
  if (instance->IsHorizontal() && !instance->HasLine(line)) return kBadParameter;
  _CardGrpS* card_group = CardGrpFindChildByIdH(instance->card_group, slot);
  if (!card_group || !card_group->settings.delayed) return kBadParameter;

  _GrpInstS* child = GinstGetChildSlotH(*instance, line, slot);
  if (child) return unread ? GinstDelGInstF(child, true) : kSuccess;
  if (unread) return kSuccess;
  std::optional<rowsets::KeptSelection> kept;
  if (line != instance->current_line) kept.emplace(card_group);
  return GinstCreateChildGInstH(instance, instance->card_instance, card_group, line) ? kSuccess
                                                                                     : kOutOfMemory;
}

ResultCode ReadDelayedDetails(_GrpInstS& instance) {
  _CardInstS* card = instance.card_instance;
  if (!card || !card->definition->has_delayed_groups || instance.child_count == 0) return kSuccess;
  return cards::ReadDelayedParts(*card, instance, nullptr, false);
}

// ---- Deleting

void DeleteInstances(const std::vector<InstanceRef>& children, bool delete_lines, bool clear) {
  for (const InstanceRef& child : children) {
    if (!child) continue;
    const ResultCode result = GinstDeleteTreeF(*child.Get(), delete_lines, clear);
    if (!ExpectUnlessGone(result, kChildNotDeleted)) continue;
    if (child) GinstDeleteTreeF(*child.Get(), false, clear);
  }
}

void GinstDelChildSlotV(_GrpInstS& instance, uint32_t line, uint32_t slot, bool delete_lines) {
  DeleteInstances({InstanceRef(GinstValidHndH(GinstGetChildSlotH(instance, line, slot)))}, delete_lines,
                  true);
}

void GinstDelCurLineChildrenV(_GrpInstS& instance, bool delete_lines) {
  if (instance.child_count == 0) return;
  const InstanceRef alive(instance);
  DeleteInstances(ChildrenOfLine(instance, 0), delete_lines, true);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDeleteLineChildren);
}

void GinstDelAllLineChildrenV(_GrpInstS& instance, bool delete_lines, bool clear) {
  if (instance.child_count == 0) return;
  const InstanceRef alive(instance);
  DeleteInstances(ChildrenOfAllLines(instance), delete_lines, clear);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDeleteAllChildren);
}

// ---- Ghosts

void SetGhost(_GrpInstS& instance, _GrpInstS* ghost) {
  if (ghost) ghost->options &= ~kGinstMayHaveGhost;
  if (instance.ghost == ghost) return;
  if (ghost && ghost->ghost_owner) ghost->ghost_owner->ghost = nullptr;
  if (ghost) ghost->ghost_owner = &instance;
  _GrpInstS* former = std::exchange(instance.ghost, ghost);
  if (!former) return;
  former->ghost_owner = nullptr;
  if (!former->father) Expect(GinstDeleteTreeF(*former, false, false), kGhostNotDeleted);
}

ResultCode GinstLinkGhostF(_GrpInstS* instance, _GrpInstS* ghost, bool with_children, _GrpInstS* model,
                           _GrpInstS* model_ghost) {
  const auto all_live = [&] {
    return IsInstance(instance) && IsInstance(ghost) && IsInstance(model) && IsInstance(model_ghost);
  };
  if (all_live()) SetGhost(*instance, ghost);
  if (!all_live()) return kBadHandle;
  if (instance->IsVertical()) return kSuccess;
  if (!ghost->rowset || !model->rowset || !model_ghost->rowset) return kBadParameter;

  if (ResultCode result =
          VinstLinkGhostF(*instance->rowset, *ghost->rowset, model->rowset, model_ghost->rowset))
    return result;
  instance->ghost_bookmark = VinstGetGhostBookmarkU(*instance->rowset, instance->current_line);
  if (!with_children || instance->child_count == 0) return kSuccess;
  if (!HaveOneShape(*instance, *model) || !HaveOneShape(*ghost, *model_ghost)) return kSuccess;
  for (uint32_t line = 1; line <= instance->line_count; ++line) {
    const uint32_t ghost_line =
        GinstGetLineIndexFromBookmarkU(ghost, VinstGetGhostBookmarkU(*instance->rowset, line));
    if (ghost_line == 0) continue;
    if (ResultCode result = LinkGhostsOfLine(*instance, line, *ghost, ghost_line, *model, *model_ghost))
      return result;
    if (!all_live()) return kBadHandle;
  }
  return kSuccess;
}

// ---- The check

void GinstCheckConsistencyV(_GrpInstS* instance, CheckSource source, bool trace) {
  if (TraceIsEnabled(ChannelOf(InstanceChannel::kConsistency)) && IsInstance(instance) &&
      !FieldsInUse::Hold(*instance))
    CountAndCheck(*instance, source, 0, trace);
}
