// Values that a fetch had to cut (zqkrnl/fldcut.h).
#include "fields/values/value.h"
#include "siblings/database.h"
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

void KeepHiddenDbForm(_FldS& field) {
  if (field.whole || !field.db_seal || field.db_seal == _FldS::kJustFetched || !DependsOnSeal(field)) return;
  const std::string bytes = siblings::PackDbForm(field.type, field.db_value, field.db_size);
  if (!bytes.empty()) SetWhole(field, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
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

namespace {

// Whether a document says enough where no db form goes along. There numbers are rounded as they are shown.
bool IsToldByScreenForm(_FldS& field) {
  const FieldType& type = field.Type();
  const Slot value = field.Value(), db = field.DbValue();
  if (field.type == kFldRaw)
    return std::ranges::all_of(db.Bytes().subspan(value.width), [](uint8_t byte) { return byte == 0; });
  const bool is_plain = !type.kinds && field.type != kFldFormattedString && db.width <= value.width;
  const bool may_differ = type.Is(kKindMasked | kKindDate | kKindTime) || FormatOf(field).MovesPlaces();
  return is_plain || (may_differ && !value.IsBlank()) || !DependsOnSeal(field);
}

// Blanks at the end, or a day without a time, are no loss. Documents hold numbers as their fields do.
bool IsCut(const _FldS& field) {
  const WholeDbValue* whole = WholeOf(field);
  if (!whole || field.Type().Is(kKindMasked)) return false;
  if (whole->size == 0 || field.type == kFldRaw) return true;
  const std::string_view packed(reinterpret_cast<const char*>(whole->data()), whole->size);
  const std::string_view text = packed.substr(1, packed.find_last_not_of(' '));  // behind its kind
  return siblings::PackDbForm(field.type, field.db_value, field.db_size).find(text) == std::string::npos;
}

}  // namespace

uint32_t StateToStore(_FldS& field, bool with_states, bool with_db_form) {
  const uint32_t state = field.state;
  const bool is_cut = IsCut(field);
  if (is_cut || !(with_db_form || IsToldByScreenForm(field))) return state | kRestIsElsewhere;
  return with_states ? state : kNoState;
}

void TakeStoredState(_FldS& field, uint32_t state) {
  if (state == kNoState) return Apply(field, kEntered);
  Apply(field, {~0u, state & ~kRestIsElsewhere});
  if (!(state & kRestIsElsewhere)) return;
  if (!IsSealed(field)) ScreenToDb(FormatOf(field), field.Value(), field.DbValue());
  SetWhole(field, {});
  SealDbValue(field);
}
