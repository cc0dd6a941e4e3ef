#include "fields/values/kept_value.h"

static std::vector<uint8_t> CopyOf(std::span<const uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

KeptValue::KeptValue(_FldS& field)
    : field_(&field),
      value_(CopyOf(field.Value().Bytes())),
      db_value_(CopyOf(field.DbValue().Bytes())),
      state_(field.state),
      stored_(field.stored.Packed()) {
  if (const WholeDbValue* whole = field.stored.whole())
    whole_.emplace(whole->data(), whole->data() + whole->size);
}

void KeptValue::PutBack() const {
  _FldS* field = field_.Get();
  if (!field) return;
  const auto put = [](const std::vector<uint8_t>& bytes, const Slot& slot) {
    slot.Put(bytes.data(), bytes.size() / slot.UnitSize());
  };
  put(value_, field->NewValue());
  put(db_value_, field->DbValue());
  field->state = state_;
  field->stored.Unpack(stored_);
  if (whole_) KeepWhole(*field, *whole_);
}
