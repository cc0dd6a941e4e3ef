// Values that a fetch had to cut (zqkrnl/fldcut.h). They are known by their content, so lines, copies and
// snapshots need no mark. A whole value that equals a cut one is left out as well, which does no harm: it is
// unchanged.
#include <unordered_map>
#include <unordered_set>

#include "fields/definitions/field.h"
#include "foundation/instances/instance_table.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/mis.h"

namespace {

// By the unique id of the field.
InstanceTable<std::unordered_map<uint32_t, std::unordered_set<size_t>>> cut_values;

size_t HashOfDbValue(const _FldS& field) {
  const Slot db = field.DbValue();
  if (db.content == Content::kText) return std::hash<std::u16string_view>()(db.Text());
  return std::hash<std::string_view>()({static_cast<const char*>(db.data), db.ByteSize()});
}

}  // namespace

void FldNoteDbValCutV(_FldS* field) {
  if (!IsField(field)) return;
  if (!cut_values.Current()) cut_values.Make(MisGetCurDataInstIdU());
  if (auto* all = cut_values.Current()) (*all)[field->unique_id].insert(HashOfDbValue(*field));
}

bool FldHoldsCutDbValB(_FldS* field) {
  auto* all = cut_values.Current();
  if (!all || !IsField(field) || !all->contains(field->unique_id) || FldIsValChgB(field)) return false;
  return FldExCnvValToDbValF(field, false, false) == kSuccess &&
         (*all)[field->unique_id].contains(HashOfDbValue(*field));
}
