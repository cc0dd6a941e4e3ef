// Leaving lines and coming back to them.
#include "rowsets/lines/visiting.h"

#include "rowsets/cards/card.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/prg.h"

namespace rowsets {

void LeaveLine(_GrpInstS& list) {
  list.current_line = 0;
  list.state = kLineUnchanged;
  list.ghost_bookmark = 0;
  std::fill_n(list.children, list.child_count, nullptr);
}

ResultCode SaveAndLeaveLine(_GrpInstS& list) {
  const InstanceRef living(list);
  ResultCode result = Reselect(living);
  if (!result) result = GinstSaveActiveLineF(&list);
  if (!result) result = Reselect(living);
  if (!result) LeaveLine(list);
  return result;
}

ResultCode TakeFieldsAsLine(_GrpInstS& list, uint32_t line) {
  if (!list.HasLine(line)) return kNotFound;
  LineHeader header = {.children = list.children};
  if (ResultCode result = VinstReadHeaderF(*list.rowset, line, header)) return result;
  list.current_line = line;
  list.state = header.state;
  list.ghost_bookmark = header.ghost_bookmark;
  const HeldLine taken(list);
  ForgetMovedRow(list, taken.bookmark());
  RememberKey(list);
  return taken.Resume();
}

ResultCode ReturnToLine(_GrpInstS& list, uint32_t line) {
  const InstanceRef living(list);
  LeaveLine(list);
  line = std::min(std::max(line, 1u), list.line_count);
  if (line == 0) {
    SuppressedLineEvents quiet(list);
    GinstClearGrpValV(list, false);
    return living.Check();
  }

  if (ResultCode result = LoadLine(list, line, false)) return result;
  if (!ScriptEventMask(kRaiseFldAnswerChanged)) return kSuccess;
  const FieldsInUse loaded(list);
  AnnounceLoadedFields(*list.group);
  return loaded.Resume();
}

ResultCode StoreLoadedLine(_GrpInstS& list, bool edited) {
  const HeldLine line(list);
  PrgTriggerEventUl(kEventGrpBeforeValueToDb, list.GroupName(), nullptr);
  if (ResultCode result = line.Resume()) return result;
  if (edited || FldGrpIsAnyValChgB(list.GroupName())) FldGrpExCnvAllValToDbValF(list.GroupName(), 0, false);
  if (ResultCode result = line.Resume()) return result;
  PrgTriggerEventUl(kEventGrpAfterValueToDb, list.GroupName(), nullptr);
  const ResultCode result = line.Resume();
  return result ? result : StoreCurrentLine(list);
}

KeptSelection::KeptSelection(const KXGrp* group) { Remember(group); }
KeptSelection::KeptSelection(_CardGrpS* top) { Remember(top); }

KeptSelection::KeptSelection(_GrpInstS& master) {
  if (master.child_count == 0) return;
  master_ = InstanceRef(master);
  for (_CardGrpS& child : cards::ChildrenOf(*master.card_group)) Remember(&child);
}

void KeptSelection::Remember(const KXGrp* group) {
  if (_GrpInstS* active = group ? group->GetActiveGInstH() : nullptr) former_.emplace_back(active);
}

void KeptSelection::Remember(_CardGrpS* top) {
  for (const _CardGrpS& card_group : cards::TreeOf(top)) Remember(card_group.group);
}

KeptSelection::~KeptSelection() {
  for (const InstanceRef& former : former_) Reselect(former);
  if (_GrpInstS* master = master_.Get(); master && master->IsActive()) GinstSelChildrenV(*master);
}

}  // namespace rowsets
