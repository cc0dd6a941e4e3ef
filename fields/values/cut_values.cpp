// Values that a fetch had to cut (zqkrnl/fldcut.h).
#include "fields/values/value.h"
#include "siblings/database.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/mem.h"

namespace {

WholeDbValue no_memory = {0, 0};  // unknown: nothing is cut unseen

uint32_t SumOfDbForm(const _FldS& field) {
  const auto bytes = field.DbValue().Bytes();
  return static_cast<uint32_t>(
      std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

}  // namespace

void DropWhole(_FldS& field) {
  WholeDbValue* whole = std::exchange(field.whole, nullptr);
  if (whole && whole != &no_memory) MemFreeF(whole);
}

void KeepWhole(_FldS& field, std::span<const uint8_t> bytes) {
  DropWhole(field);
  KeepDbForm(field);
  field.whole = static_cast<WholeDbValue*>(MemAllocP(sizeof(WholeDbValue) + bytes.size()));
  if (!field.whole) {
    field.whole = &no_memory;
    return;
  }
  *field.whole = {static_cast<uint32_t>(bytes.size()), SumOfDbForm(field)};
  if (!bytes.empty()) memcpy(field.whole + 1, bytes.data(), bytes.size());
}

const WholeDbValue* WholeOf(const _FldS& field) {
  if (!field.whole || field.whole == &no_memory) return field.whole;
  return field.whole->db_form == SumOfDbForm(field) ? field.whole : nullptr;
}

void FldKeepWholeDbValV(_FldS* field, const void* whole, uint32_t size) {
  if (IsField(field)) KeepWhole(*field, {static_cast<const uint8_t*>(whole), size});
}

const void* FldGetWholeDbValP(const _FldS* field, uint32_t* size) {
  const WholeDbValue* whole = IsField(field) ? WholeOf(*field) : nullptr;
  if (whole && size) *size = whole->size;
  return whole ? whole->data() : nullptr;
}

void KeepHiddenDbForm(_FldS& field) {
  if (!field.keeps_db_form || field.whole || SaysAll(field)) return;
  const std::string bytes = siblings::PackDbForm(field.type, field.db_value, field.db_size);
  if (!bytes.empty()) KeepWhole(field, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

// ---- Documents

namespace {

// Whether a document says enough where no db form goes along. There numbers are rounded as they are shown.
bool IsToldByScreenForm(_FldS& field) {
  const FieldType& type = field.Type();
  const SlotView value = field.Value(), db = field.DbValue();
  if (field.type == kFldRaw)
    return std::ranges::all_of(db.Bytes().subspan(value.width), [](uint8_t byte) { return byte == 0; });
  const bool may_differ = type.Is(kKindMasked | kKindDate | kKindTime) || FormatOf(field).MovesPlaces();
  return (may_differ && !value.IsBlank()) || !field.keeps_db_form || SaysAll(field);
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

// An unchanged number that the document rounds. An UPDATE leaves its column alone, an INSERT takes it as it
// is.
bool IsRounded(const _FldS& field, bool with_db_form) {
  if (!field.Type().Is(kKindMasked) || field.Value().IsBlank() || field.state & kValChanged) return false;
  return WholeOf(field) || (!with_db_form && field.keeps_db_form && !SaysAll(field));
}

}  // namespace

uint32_t StateToStore(_FldS& field, bool with_states, bool with_db_form) {
  const uint32_t state = field.state & ~kValProposed;
  const bool is_cut = IsCut(field);
  if (is_cut || !(with_db_form || IsToldByScreenForm(field))) return state | kRestIsElsewhere;
  if (!with_states) return kNoState;
  return IsRounded(field, with_db_form) ? state | kRestIsElsewhere : state;
}

void TakeStoredState(_FldS& field, uint32_t state) {
  if (state == kNoState) return Apply(field, kEntered);
  Apply(field, {~0u, state & ~(kRestIsElsewhere | kKeptInBuffer | kRowMarkInBuffer)});
  if (!(state & kRestIsElsewhere)) return;
  if (field.Type().Is(kKindMasked) && !field.Value().IsBlank()) {
    field.row_mark = RowMark::kFetched;
    return;
  }
  if (!field.keeps_db_form) ScreenToDb(FormatOf(field), field.Value(), field.DbValue());
  KeepWhole(field, {});
}
