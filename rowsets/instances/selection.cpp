// The active instance of a group. Selecting another one is a swap: the line in the fields goes back to its
// instance, and the current line of the other one takes its place.
#include "rowsets/cards/card.h"
#include "rowsets/instances/instance.h"
#include "siblings/forms.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldval.h"

using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::GINST, number); }
constexpr uint32_t kNotSelected = At(20), kFormerNotSelected = At(21), kChildNotSelected = At(22),
                   kNotDeactivated = At(23), kNotRedrawn = At(24);

ResultCode Activate(_GrpInstS& instance, bool field_events) {
  const InstanceRef alive(instance);
  const ResultCode saved = SaveFieldsOfGroup(*instance.group);
  if (!alive) return kBadHandle;
  if (saved || instance.IsActive()) return saved;
  if (ResultCode result = LoadCurrentLine(instance, false)) return result;
  instance.group->SetActiveGInstV(&instance);
  if (field_events) AnnounceLoadedFields(*instance.group);
  return alive.Check();
}

}  // namespace

ResultCode ExpectUnlessGone(ResultCode result, uint32_t place) {
  if (result != kBadHandle && result != kNotFound) Expect(result, place);
  return result;
}

ResultCode SaveFieldsOfGroup(KXGrp& group) {
  // A handler may select another instance during the save, and edit that. One that does so for ever is
  // refused.
  constexpr int kMostSaves = 8;
  for (int saves = 0; saves < kMostSaves; ++saves) {
    _GrpInstS* active = group.GetActiveGInstH();
    if (!active) return kSuccess;
    const ResultCode result = GinstSaveActiveLineF(active);
    if (!KXGrp::IsGrpValidB(&group)) return kBadHandle;
    if (group.GetActiveGInstH() == active) return result;
  }
  return kInUse;
}

void TraceSelection(const _GrpInstS& instance, bool with_children, ResultCode result) {
  TraceWriteV(
      ChannelOf(InstanceChannel::kSelection), 1, u"GroupInst selection:\t%h\t%s\t%s\tfRetVal=%d\n",
      {&instance, instance.GroupName(), with_children ? u"Select Child   " : u"No Select Child", result});
}

ResultCode GinstExSelGInstF(_GrpInstS* instance, bool with_children, bool redraw) {
  if (!IsInstance(instance)) return kBadParameter;
  const InstanceRef alive(instance);
  if (!instance->IsActive()) {
    const ResultCode result = Activate(*instance, ScriptEventMask(kRaiseFldAnswerChanged));
    if (alive) TraceSelection(*instance, with_children, result);
    if (result) return result;
  }
  if (with_children) GinstSelChildrenV(*instance);
  if (redraw && alive) GinstRefreshDispV(*instance, with_children);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kSelectInstance);
  return alive.Check();
}

ResultCode GinstSelGInstF(_GrpInstS* instance) { return GinstExSelGInstF(instance, false, false); }

void GinstSelChildrenV(_GrpInstS& instance) {
  const InstanceRef alive(instance);
  for (uint32_t slot = 0; alive && slot < instance.child_count; ++slot) {
    if (_GrpInstS* child = instance.HasCurrentLine() ? GinstGetChildSlotH(instance, 0, slot) : nullptr) {
      ExpectUnlessGone(GinstExSelGInstF(child, true, false), kChildNotSelected);
    } else {
      ExpectUnlessGone(GinstDeactivateCardGrpTreeF(CardGrpFindChildByIdH(instance.card_group, slot)),
                       kNotDeactivated);
    }
  }
}

ResultCode GinstDeactivateCardGrpTreeF(_CardGrpS* card_group) {
  if (!LiveOrNull<_CardGrpS>(card_group)) return kBadHandle;
  KXGrp* group = card_group->group;
  // A handler of the first pass may ask about an instance, which is active then. So there is a second one.
  for (const bool with_events : {true, false}) {
    if (!KXGrp::IsGrpValidB(group) || !group->GetActiveGInstH()) break;
    if (ResultCode result = SaveFieldsOfGroup(*group)) return result;
    group->SetActiveGInstV(nullptr);
    BlankFields(group->GetNamePsz(), with_events);
  }
  for (uint32_t id = 0; LiveOrNull<_CardGrpS>(card_group) && id < card_group->children.count; ++id)
    ExpectUnlessGone(GinstDeactivateCardGrpTreeF(CardGrpFindChildByIdH(card_group, id)), kNotDeactivated);
  return kSuccess;
}

// ---- Guards

ResultCode Reselect(const InstanceRef& held) {
  _GrpInstS* instance = held.Get();
  if (!instance) return kBadHandle;
  if (instance->IsActive()) return kSuccess;
  // No events are raised, or the handler that has left the instance would do so again.
  const ResultCode result = ExpectUnlessGone(Activate(*instance, false), kNotSelected);
  if (held) TraceSelection(*instance, false, result);
  return result;
}

TemporarySelection::TemporarySelection(_GrpInstS& instance, bool with_children)
    : instance_(instance), with_children_(with_children), failure_(kSuccess) {
  if (instance.IsActive()) return;
  former_ = InstanceRef(instance.group->GetActiveGInstH());
  failure_ = ExpectUnlessGone(GinstExSelGInstF(&instance, with_children, false), kNotSelected);
  if (!failure_) failure_ = Resume();
}

ResultCode TemporarySelection::Resume() { return Reselect(instance_); }

void TemporarySelection::End() {
  _GrpInstS* former = std::exchange(former_, {}).Get();
  if (former && !former->IsActive())
    ExpectUnlessGone(GinstExSelGInstF(former, with_children_, false), kFormerNotSelected);
}

uint32_t HeldLine::Number() const {
  _GrpInstS* instance = instance_.Get();
  if (!instance || !bookmark_) return 0;
  if (VinstGetLineBookmarkU(*instance->rowset, instance->current_line) == bookmark_)
    return instance->current_line;
  return GinstGetLineIndexFromBookmarkU(instance, bookmark_);
}

ResultCode HeldLine::Resume() const {
  if (ResultCode result = Reselect(instance_)) return result;
  _GrpInstS* instance = instance_.Get();
  const uint32_t line = Number();
  if (line == 0 && bookmark_) return kNotFound;
  if (line == instance->current_line) return kSuccess;
  // Line events are suppressed, or the handler that has left the line would do so again.
  const SuppressedLineEvents suppressed(*instance);
  const uint32_t events = ScriptEventMask(kRaiseGrpBeforeValueToDb | kRaiseGrpAfterValueToDb);
  if (ResultCode result = line ? GinstExSelLineF(instance, line, kSelectQuietly | kSelectGivenEvents, events)
                               : SelectLineZero(*instance))
    return result;
  return instance->IsActive() && Number() == instance->current_line ? kSuccess : kInUse;
}

// ---- Showing and clearing

void GinstRedrawValV(_GrpInstS& instance) {
  Form* form = FormOfGInstH(&instance);
  Expect(FldGrpDispAllValF(instance.GroupName(), form ? FormScreenH(form) : nullptr), kNotRedrawn);
}

void RefreshForm(const InstanceRef& list) {
  if (Form* form = list ? FormOfGInstH(list.Get()) : nullptr) FormRefreshLinesF(form);
}

void GinstRefreshDispV(_GrpInstS& instance, bool whole_card_group) {
  if (!whole_card_group || !instance.card_group) return GinstRedrawValV(instance);
  Expect(CardGrpRefreshFldF(instance.card_group, true), kNotRedrawn);
}

void BlankFields(const std::u16string& name, bool with_events) {
  FldGrpExClearAllValF(name.c_str(), false, false);
  FldGrpSetAllValChgStateF(name.c_str(), false);
  if (KXGrp* group = with_events ? KXGrp::FindGrpPo(name.c_str()) : nullptr)
    AnnounceFields(*group, kReasonCleared, kSkipOutOfLine);
}

void GinstClearGrpValV(_GrpInstS& instance, bool redraw) {
  TemporarySelection selection(instance);
  if (selection.failure()) return;
  const FrozenLineEvents frozen(&instance);
  BlankFields(instance.GroupName());
  if (redraw && selection.Resume() == kSuccess) GinstRedrawValV(instance);
}
