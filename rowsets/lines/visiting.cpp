// Leaving lines and coming back to them.
#include "rowsets/lines/visiting.h"

#include "rowsets/cards/card.h"

namespace rowsets {

namespace {

constexpr uint32_t kNotSelectedAgain = Place(Module::GINST, 600);

}  // namespace

ResultCode Reactivate(const InstanceRef& instance) {
  _GrpInstS* living = instance.Get();
  if (!living) return kBadHandle;
  if (living->IsActive()) return kSuccess;
  const ResultCode result = GinstSelGInstF(living);
  return instance ? result : kBadHandle;
}

void LeaveLine(_GrpInstS& list) {
  list.current_line = 0;
  list.state = kLineUnchanged;
  list.ghost_bookmark = 0;
  std::fill_n(list.children, list.child_count, nullptr);
}

ResultCode ReturnToLine(_GrpInstS& list, uint32_t line) {
  const InstanceRef living(list);
  LeaveLine(list);
  if (line == 0) {
    SuppressedLineEvents quiet(list);
    GinstClearGrpValV(list, false);
    return living.Check();
  }
  list.current_line = line;
  const ResultCode result = LoadCurrentLine(list);
  return living ? result : kBadHandle;
}

uint32_t LinePosition::Line() const {
  _GrpInstS* instance = instance_.Get();
  if (!instance || !bookmark_) return 0;
  return static_cast<uint32_t>(std::max(VinstFindBookmarkI(*instance->rowset, bookmark_), 0));
}

ResultCode LinePosition::Restore() const {
  if (ResultCode result = Reactivate(instance_)) return result;
  if (!bookmark_) return kSuccess;
  _GrpInstS* instance = instance_.Get();
  const uint32_t line = Line();
  if (line == 0) return kNotFound;
  if (line == instance->current_line) return kSuccess;
  const ResultCode result = GinstExSelLineF(instance, line, 0, 0);
  return instance_ ? result : kBadHandle;
}

KeptTreeSelection::KeptTreeSelection(_CardGrpS* top) { Remember(top); }

KeptTreeSelection::KeptTreeSelection(_GrpInstS& master) {
  if (master.child_count == 0) return;
  master_ = InstanceRef(master);
  for (_CardGrpS& child : cards::ChildrenOf(*master.card_group)) Remember(&child);
}

void KeptTreeSelection::Remember(_CardGrpS* top) {
  for (const _CardGrpS& card_group : cards::TreeOf(top)) {
    if (card_group.group) former_.emplace_back(card_group.group->GetActiveGInstH());
  }
}

KeptTreeSelection::~KeptTreeSelection() {
  for (const InstanceRef& former : former_) {
    if (former) Expect(Reactivate(former), kNotSelectedAgain);
  }
  if (_GrpInstS* master = master_.Get(); master && master->IsActive()) GinstSelChildrenV(*master);
}

}  // namespace rowsets
