// Values that a fetch had to cut (zqkrnl/fldcut.h).
#include <cmath>

#include "fields/values/value.h"
#include "siblings/database.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strnum.h"

namespace {

constexpr uint32_t kLongestNumber = 400;  // the characters of a double with all its zeros

WholeDbValue no_memory = {0, 0};  // stands for a whole value that found no memory

uint32_t SumOfDbForm(const _FldS& field) {
  const auto bytes = field.DbValue().Bytes();
  return static_cast<uint32_t>(
      std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

}  // namespace

void StoredValue::AdoptWhole(WholeDbValue* block) {
  WholeDbValue* former = std::exchange(whole_, block);
  if (former && former != &no_memory) MemFreeF(former);
}
void StoredValue::DropWhole() { AdoptWhole(nullptr); }

void KeepWhole(_FldS& field, std::span<const uint8_t> bytes) {
  field.stored.DropWhole();
  field.stored.KeepDbForm();
  auto* whole = static_cast<WholeDbValue*>(MemAllocP(sizeof(WholeDbValue) + bytes.size()));
  if (!whole) return field.stored.AdoptWhole(&no_memory);
  *whole = {static_cast<uint32_t>(bytes.size()), SumOfDbForm(field)};
  if (!bytes.empty()) memcpy(whole + 1, bytes.data(), bytes.size());
  field.stored.AdoptWhole(whole);
}

bool LoadWhole(_FldS& field, std::span<const uint8_t> bytes) {
  const std::string_view packed(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (packed.empty()) {
    ScreenToDb(FormatOf(field), field.Value(), field.DbValue());
  } else if (siblings::IsPackedDbValue(packed)) {
    siblings::UnpackDbForm(packed, field.type, field.db_value, field.db_size);
  } else {
    return false;
  }
  KeepWhole(field, bytes);
  return true;
}

const WholeDbValue* WholeOf(const _FldS& field) {
  const WholeDbValue* whole = field.stored.whole();
  return !whole || whole == &no_memory || whole->db_form == SumOfDbForm(field) ? whole : nullptr;
}

void FldKeepWholeDbValV(_FldS* field, const void* whole, uint32_t size) {
  if (IsField(field)) KeepWhole(*field, {static_cast<const uint8_t*>(whole), size});
}

const void* FldGetWholeDbValP(const _FldS* field, uint32_t* size) {
  const WholeDbValue* whole = IsField(field) ? WholeOf(*field) : nullptr;
  if (whole && size) *size = whole->size;
  return whole ? whole->data() : nullptr;
}

std::u16string NumberOfRow(const _FldS& field) {
  const WholeDbValue* whole = WholeOf(field);
  if (!whole || whole->size == 0) return std::u16string(field.DbValue().Text());
  WorkText number(std::max(whole->size, kLongestNumber));
  const std::string_view packed(reinterpret_cast<const char*>(whole->data()), whole->size);
  siblings::UnpackDbForm(packed, field.type, number.data(), number.length());
  return std::u16string(number.Text());
}

ResultCode ShowDbForm(const _FldS& field, const Slot& screen) {
  const ValueFormat format = FormatOf(field);
  if (!field.Type().Is(kKindMasked) || !WholeOf(field)) return DbToScreen(format, field.DbValue(), screen);
  const std::u16string number = NumberOfRow(field);
  const bool is_masked = !TrimRight(field.Text(kDisplayMaskText)).empty();
  if (is_masked || number.size() <= screen.width)
    return DbToScreen(format, SourceSlot(number.c_str()), screen);

  // Decimals beyond those of the field may go.
  const std::u16string rounded(field.DbValue().Text());
  const double lost = StrCnvAsciiToDblD(number.c_str()) - StrCnvAsciiToDblD(rounded.c_str());
  if (!rounded.empty() && std::abs(lost) * std::pow(10, field.decimals) < 0.501)
    return DbToScreen(format, field.DbValue(), screen);
  screen.Clear();
  return kInvalidValue;
}

void KeepHiddenDbForm(_FldS& field) {
  if (field.stored.KeepsDbForm() && !field.stored.whole() && !SaysAll(field)) KeepAsWhole(field);
}

void KeepAsWhole(_FldS& field) {
  const std::string bytes = siblings::PackDbForm(field.type, field.db_value, field.db_size);
  if (!bytes.empty()) KeepWhole(field, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}
