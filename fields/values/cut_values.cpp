// Values that a fetch had to cut (zqkrnl/fldcut.h).
#include "fields/values/value.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/mem.h"

namespace {

WholeDbValue unknown = {0};

}  // namespace

void DropWhole(_FldS& field) {
  if (field.whole && field.whole != &unknown) MemFreeF(field.whole);
  field.whole = nullptr;
}

void SetWhole(_FldS& field, std::span<const uint8_t> bytes) {
  DropWhole(field);
  if (!bytes.empty())
    field.whole = static_cast<WholeDbValue*>(MemAllocP(sizeof(WholeDbValue) + bytes.size()));
  if (!field.whole) {
    field.whole = &unknown;  // without memory, too: nothing is cut unseen
    return;
  }
  field.whole->size = static_cast<uint32_t>(bytes.size());
  memcpy(field.whole + 1, bytes.data(), bytes.size());
}

void FldKeepWholeDbValV(_FldS* field, const void* whole, uint32_t size) {
  if (IsField(field)) SetWhole(*field, {static_cast<const uint8_t*>(whole), size});
}

const void* FldGetWholeDbValP(const _FldS* field, uint32_t* size) {
  const WholeDbValue* whole = IsField(field) ? WholeOf(*field) : nullptr;
  if (whole && size) *size = whole->size;
  return whole ? whole->data() : nullptr;
}

// ---- Documents

uint32_t StateToStore(const _FldS& field, bool with_states) {
  // Documents hold numbers as their fields do.
  if (WholeOf(field) && !field.Type().Is(kKindMasked)) return field.state | kRestIsElsewhere;
  return with_states ? field.state : kNoState;
}

void TakeStoredState(_FldS& field, uint32_t state) {
  if (state == kNoState) return Apply(field, kEntered);
  Apply(field, {~0u, state & ~kRestIsElsewhere});
  if (!(state & kRestIsElsewhere)) return;
  if (!IsSealed(field)) ScreenToDb(FormatOf(field), field.Value(), field.DbValue());
  SetWhole(field, {});
  SealDbValue(field);
}
