// Snapshots: an instance is copied into its ghost, and back.
#include "rowsets/instances/copying.h"
#include "rowsets/lines/visiting.h"
#include "zqkrnl/ginstfind.h"

using namespace rowsets;

namespace {

constexpr uint32_t kLineNotSelected = Place(Module::GINST, 620);

ResultCode CopyBack(_GrpInstS& instance, bool with_children) {
  const KeptSelection kept(instance);
  return CopyInstance(*instance.ghost, instance, {with_children, true, true, Twin::kSource});
}

}  // namespace

ResultCode GinstTakeSnapShotF(_GrpInstS* instance, bool with_children) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->Has(kGinstMayHaveGhost)) return kBadParameter;
  const InstanceRef living(instance);
  const KeptSelection kept_details(*instance);
  const KeptSelection kept(instance->group);
  const InstanceRef ghost(OwnGhostOf(*instance));
  if (!living || !ghost) return living ? kOutOfMemory : kBadHandle;
  const ResultCode result =
      CopyInstance(*instance, *ghost.Get(), {with_children, false, true, Twin::kTarget});
  if (result && ghost) GinstDeleteTreeF(*ghost.Get(), false, false);
  return result;
}

ResultCode GinstRevertF(_GrpInstS* instance, bool with_children) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->Has(kGinstMayHaveGhost) || !instance->ghost) return kBadParameter;
  const InstanceRef active(instance->group->GetActiveGInstH());
  const uint32_t line = active ? active.Get()->current_line : 0;
  ResultCode result;
  {
    const FrozenLineEvents frozen(instance, kFreezeBoth);
    result = CopyBack(*instance, with_children);
  }
  if (Reselect(active) == kSuccess && active.Get()->HasLine(line))
    ExpectUnlessGone(GinstExSelLineF(active.Get(), line, kSelectChildren, 0), kLineNotSelected);
  return result;
}
