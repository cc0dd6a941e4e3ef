// The key that the record shown has in the database. Statements about that record bind it, and never the key
// fields: the user may have blanked one, and a blank would find another record. Its other columns are kept,
// too, for the user who takes an entry back.
#include "fields/values/value.h"
#include "program/records/standard_groups.h"
#include "siblings/database.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "zqkrnl/fldcnv.h"

namespace records {

// The db form of each key field, terminated.
using SavedKey = std::vector<Text>;
struct SavedRecord {
  SavedKey key;
  std::vector<ReadValue> columns;
};

namespace {

InstanceTable<SavedRecord> saved_records;

// Returns the saved form of a key field, which is blank until a key is saved.
Slot SavedPart(size_t index, const _FldS& field) {
  SavedKey& parts = CurrentOrUnbuilt(saved_records).key;
  parts.resize(Groups().record.keys.size());
  const bool is_new = parts[index].size() != field.db_size;
  parts[index].resize(field.db_size);
  const Slot part = {parts[index].data(), field.db_size, field.DbValue().content};
  if (is_new) part.Clear();
  return part;
}

// Calls `visit` with each key field and its saved part, until it returns anything but 0.
template <class Visit>
ResultCode WalkKey(Visit visit) {
  const FieldList& keys = Groups().record.keys;
  for (size_t i = 0; i < keys.size(); ++i) {
    _FldS* field = keys.At(i);
    if (ResultCode result = field ? visit(*field, SavedPart(i, *field)) : kSuccess) return result;
  }
  return kSuccess;
}

// Returns whether a key field still has its saved value. The db form of an untouched field need not be what
// was fetched: 12.5 comes back from its mask as 12.50.
bool Holds(const _FldS& field, const Slot& saved) {
  const Slot db_form = field.DbValue();
  if (saved.content != Content::kText && std::ranges::equal(db_form.Bytes(), saved.Bytes())) return true;
  if (saved.content == Content::kText && db_form.Text() == saved.Text()) return true;
  if (field.type == kFldRaw) return false;
  const ValueFormat format = FormatOf(field);
  WorkText shown(field.value_size);
  return DbToScreen(format, saved, shown.AsSlot()) == kSuccess && shown.Text() == field.Value().Text();
}

void SaveColumns() {
  const FieldList& columns = Groups().record.columns;
  auto& saved = CurrentOrUnbuilt(saved_records).columns;
  saved.resize(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) {
    const _FldS* field = columns.At(i);
    if (!field) continue;
    const auto bytes = field->DbValue().Bytes();
    const WholeDbValue* whole = WholeOf(*field);
    saved[i] = {{bytes.begin(), bytes.end()}, field->stored.KeepsDbForm()};
    if (whole) saved[i].whole.emplace(whole->data(), whole->data() + whole->size);
  }
}

ReadValue* FindColumn(const _FldS& field) {
  const FieldList& columns = Groups().record.columns;
  auto& saved = CurrentOrUnbuilt(saved_records).columns;
  for (size_t i = 0; i < std::min(columns.size(), saved.size()); ++i) {
    if (columns.At(i) == &field) return &saved[i];
  }
  return nullptr;
}

// Returns the whole value of a column whose field holds only a part of it, or null.
const std::vector<uint8_t>* FindWhole(const _FldS& field) {
  const ReadValue* column = FindColumn(field);
  return column && column->whole ? &*column->whole : nullptr;
}

}  // namespace

ResultCode MakeSavedKey(uint32_t instance) { return saved_records.Make(instance); }

ResultCode BindSavedKey(_FVSqlS* cursor) {
  return WalkKey([&](_FldS& field, const Slot& saved) {
    const ResultCode result = BindKeyPart(cursor, field, saved);
    if (const std::vector<uint8_t>* whole = result ? nullptr : FindWhole(field))
      siblings::BindWholeValue(cursor, ColumnOf(field).c_str(), *whole);
    return result;
  });
}

void RestoreBlankedKey() {
  WalkKey([](_FldS& field, const Slot& saved) {
    if (saved.IsBlank() || !field.DbValue().IsBlank()) return kSuccess;
    field.DbValue().Put(saved.data, saved.width);
    FldSetDbValFetchedV(&field);
    if (const std::vector<uint8_t>* whole = FindWhole(field)) KeepWhole(field, *whole);
    FldExCnvDbValToValF(&field, true, kRaiseFldDbToValue);
    siblings::FormDispFldF(Program().record_form, &field);
    return kSuccess;
  });
}

void RestoreStoredDbForm(_FldS& field) {
  if (Program().record_is_missing) return;
  ReadValue* column = FindColumn(field);
  // What somebody else has put there meanwhile counts as read, too, once a refused save of the main card has
  // told it.
  const ReadValue* read = column ? rowsets::FindReadValue(field) : nullptr;
  if (read && read->is_told) *column = *read;
  if (column && column->db_form.size() == field.DbValue().ByteSize()) rowsets::PutBackDbForm(field, *column);
}

void RestoreStoredValue(_FldS& field) {
  const FieldRef living(&field);
  if (Program().record_is_missing || !FindColumn(field)) {
    PutClearedValue(field, field.NewValue());
    Apply(field, kCleared);
  } else {
    RestoreStoredDbForm(field);
    const ValueFormat format = FormatOf(field);
    DbToScreen(format, field.DbValue(), field.SameValue());
    RaiseFieldEvent(kEventFldDbToValue, field);  // or what a handler converts would be saved raw
  }
  if (living) Apply(field, kMarkedUnchanged);
}

std::vector<rowsets::TypedColumn> TypedColumnsOf(const FieldList& fields) {
  std::vector<rowsets::TypedColumn> typed;
  fields.Each([&](_FldS& field) {
    const ReadValue* column = field.stored.IsTyped() ? FindColumn(field) : nullptr;
    if (column) typed.push_back({FieldRef(&field), *column});
  });
  return typed;
}

void NoteCutsTold(const std::vector<rowsets::TypedColumn>& texts) {
  for (const rowsets::TypedColumn& text : texts) {
    if (ReadValue* column = FindColumn(*text.field.Get())) column->is_cut_told = true;
  }
}

void TakeAsRead(const std::vector<rowsets::TypedColumn>& changes) {
  for (const rowsets::TypedColumn& change : changes) {
    if (ReadValue* column = FindColumn(*change.field.Get())) *column = change.read;
  }
}

std::shared_ptr<const SavedRecord> CopySavedRecord() {
  return std::make_shared<SavedRecord>(CurrentOrUnbuilt(saved_records));
}

void ReturnToSavedRecord(const SavedRecord& record) {
  CurrentOrUnbuilt(saved_records) = record;
  Groups().record.columns.Each([](_FldS& field) {
    const ReadValue* column = FindColumn(field);
    if (column && !std::ranges::equal(column->db_form, field.DbValue().Bytes()))
      FldSetValChgStateF(&field, true);
  });
}

}  // namespace records

using namespace records;

void CardVSaveKeyV() {
  if (_PrgInstS* program = CurrentProgram()) {
    program->record_is_missing = false;
    program->typing = {};
  }
  SaveColumns();
  WalkKey([](_FldS& field, const Slot& saved) {
    saved.Put(field.db_value, field.db_size);
    return kSuccess;
  });
}

ResultCode CardVChkKeyChgF() {
  const bool with_event = siblings::SptIsEventEnabledB(kEventFldValueToDb);
  return WalkKey([&](_FldS& field, const Slot& saved) {
    const FieldRef living(&field);
    if (FldExCnvValToDbValF(&field, with_event, false) || !living) return kPrimaryKeyChanged;
    return field.DbValue().IsBlank() || Holds(field, saved) ? kSuccess : kPrimaryKeyChanged;
  });
}
