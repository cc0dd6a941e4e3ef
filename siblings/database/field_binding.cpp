// Statements against field groups: inputs and outputs that are fields.
//
//   open      names of the text are looked up; what is found is bound to the field's db form
//   execute   the bound fields go from screen form to db form, then the inputs are read
//   fetch     the row is written into the db forms, then the fields go to screen form
//
// A field's db form never moves, and the field's end withdraws it from all cursors: a `field` that an input
// or output still has is alive. Conversions raise events, whose handlers may close the cursor, give it
// another text or delete fields.
#include <algorithm>

#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/database.h"
#include "siblings/database/joins.h"
#include "siblings/database/names.h"
#include "siblings/database/records.h"
#include "siblings/database/values.h"
#include "siblings/scripts.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/prg.h"

using namespace siblings;

namespace {

// Tells whether a cursor is still open, also when another one has taken its address.
class CursorRef {
 public:
  explicit CursorRef(_FVSqlS& cursor) : cursor_(&cursor), serial_(cursor.serial) {}
  explicit operator bool() const {
    return withdrawals == withdrawals_ || (LiveCursor(cursor_) && cursor_->serial == serial_);
  }

 private:
  _FVSqlS* cursor_;
  uint64_t serial_, withdrawals_ = withdrawals;
};

struct DbForm {
  explicit DbForm(_FldS* field) : type(FldGetTypeU(field)), size(FldGetDbValSizeU(field)) {
    FldGetDbValF(field, &buffer);
  }
  char16_t* buffer = nullptr;  // null for a bad handle
  uint32_t type, size;
};

// ---- From names to fields

bool IsQualified(const std::u16string& name) { return name.find(u'.') != name.npos; }

_FldS* FindInGroup(const KXGrp* group, const std::u16string& name) {
  if (!group || name.empty()) return nullptr;
  _FldS* field = group->FindFldByColNameH(name.c_str());
  return field ? field : group->FindFldH(name.c_str());
}

_FldS* FieldOfInput(const KXGrp* group, const std::u16string& name) {
  if (name.empty()) return nullptr;
  if (IsQualified(name)) return VarFindFldH(name.c_str());
  _FldS* field = FindInGroup(group, name);
  if (!field) field = FldFindFldNotInMacroGrpByColNameH(name.c_str());
  return field ? field : FldFindFldNotInMacroGrpH(name.c_str());
}

_FldS* FieldOfDestination(const KXGrp* group, const std::u16string& name) {
  if (IsQualified(name)) return VarFindFldH(name.c_str());
  return group && !name.empty() && name[0] != u'$' ? group->FindFldH(name.c_str()) : nullptr;
}

const std::vector<std::u16string>& ColumnNames(PreparedSql& prepared) {
  for (auto column = static_cast<uint32_t>(prepared.column_names.size());
       column < prepared.statement->ColumnCount(); ++column) {
    prepared.column_names.push_back(platform::Utf16(prepared.statement->ColumnName(column)));
  }
  return prepared.column_names;
}

void Bind(_FVSqlS::Input& input, _FldS* field) {
  if (!field) return;
  const DbForm form(field);
  input.buffer = form.buffer;
  input.type = form.type;
  input.length = form.size;
  input.is_exact = false;
  input.field = field;
  input.value_of = field;
  input.whole.reset();
}

void Tie(_FVSqlS& cursor, size_t column, _FldS* field, _FVSqlS::Tie tie) {
  if (!field) return;
  const DbForm form(field);
  cursor.outputs[column] = {.buffer = form.buffer,
                            .type = form.type,
                            .width = form.size,
                            .field = field,
                            .field_id = FldGetUniqueIdU(field),
                            .tie = tie};
  cursor.fills_fields = true;
}

// ---- Events

uint32_t EventsThatScriptsHandle() {
  const auto bit = [](uint32_t event, uint32_t mask) { return SptIsEventEnabledB(event) ? mask : 0; };
  return bit(kEventFldDbToValue, kRaiseFldDbToValue) | bit(kEventFldAnswerChanged, kRaiseFldAnswerChanged) |
         bit(kEventGrpBeforeDbToValue, kRaiseGrpBeforeDbToValue) |
         bit(kEventGrpAfterDbToValue, kRaiseGrpAfterDbToValue);
}

// ---- Auto-increment columns

constexpr uint32_t kEventsOfNumber = kRaiseFldDbToValue | kRaiseFldAnswerChanged;

// Takes the new value from the row that the last INSERT has returned. The counter itself won't always do: a
// server may keep it from who may insert, and that of a view's table is unknown.
bool TakeReturnedValue(const _DbConnectS& connection, const char16_t* column, _FldS* field) {
  _FVSqlS* insert = LiveCursor(connection.writer);
  if (!insert || insert->serial != connection.serial_of_writer) return false;
  const std::vector<std::u16string>& names = ColumnNames(*insert->prepared);
  for (uint32_t i = 0; i < names.size(); ++i) {
    if (platform::EqualNoCase(names[i], NameWithoutQuotes(column)))
      return !DbOutFldF(insert, i + 1, field) && !DbFetchGrpF(insert, kEventsOfNumber);
  }
  return false;
}

// Tells whether the last INSERT has taken its value from the field.
bool WasSent(const _DbConnectS& connection, const _FldS* field) {
  const _FVSqlS* insert = LiveCursor(connection.writer);
  return insert && insert->serial == connection.serial_of_writer &&
         std::ranges::find(insert->inputs, field, &_FVSqlS::Input::value_of) != insert->inputs.end();
}

// These two give a field its number: the one of the last INSERT, or the next one of a sequence. They fill
// both of its forms, and show their failures.

void ReadInsertedValue(_DbConnectS& connection, const char16_t* sequence, const char16_t* table,
                       const char16_t* column, _FldS* field) {
  if (TakeReturnedValue(connection, column, field)) return;
  const DriverQuery query = connection.driver->InsertedValueQuery(table, column, sequence);
  DbCursor cursor;
  ResultCode result =
      query.text.empty() ? kNotFound : cursor.Open(&connection, query.text.c_str(), kReportNever);
  for (size_t i = 0; !result && i < query.inputs.size(); ++i)
    result = cursor.Bind(platform::Utf16(std::to_string(i + 1)).c_str(), query.inputs[i].c_str());
  if (!result) result = DbOutFldF(cursor, 1, field);
  if (!result) result = DbFetchGrpF(cursor, kEventsOfNumber);
  if (!result || (result == kNotFound && WasSent(connection, field))) return;
  if (result != kNotFound) DbReportV(cursor, result, kReportAlways);
  FldClearValF(field);  // of a copied record it still holds the original's number, which must get no details
}

void DrawNextValue(DbInstance& instance, _DbConnectS& connection, const char16_t* sequence,
                   const char16_t* table, const char16_t* column, _FldS* field) {
  const DbForm form(field);
  bool began;
  int64_t value = 0;
  std::optional<DbError> error = BeginWrite(instance, connection, began);
  const bool may_write = !error;
  if (may_write && connection.driver->NextSequenceValue(sequence, table, column, value)) {
    error = connection.driver->error();
  }
  const bool has_counted = !error;
  uint32_t length;
  if (has_counted && WriteOutput(DbValue::Integer(value), form.type, form.buffer, form.size, length, true)) {
    error = {kSqlFetchError, 0, u"The next value of column " + std::u16string(column) + u" does not fit"};
  }
  const DbFailurePointer failure = error ? MakeFailure(connection, nullptr, *error) : nullptr;
  const ResultCode result = error ? error->result : kSuccess;
  if (may_write)
    EndWrite(instance, connection, {.result = result, .began = began, .has_changed = has_counted});
  if (failure) {
    connection.failure = failure;
    return ShowFailure(*failure, kReportAlways);
  }
  FldSetDbValValidStateF(field);
  FldCnvDbValToValF(field, true);
}

}  // namespace

namespace siblings {

void TieNamesToFields(_FVSqlS& cursor, const KXGrp* group) {
  const SqlText& text = cursor.prepared->text;
  for (size_t i = 0; cursor.is_of_group && i < cursor.inputs.size(); ++i) {
    if (!cursor.inputs[i].buffer) Bind(cursor.inputs[i], FieldOfInput(group, text.Inputs()[i]));
  }
  if (const auto& into = text.Into()) {
    for (size_t i = 0; i < std::min(into->size(), cursor.outputs.size()); ++i) {
      Tie(cursor, i, FieldOfDestination(group, (*into)[i]), _FVSqlS::Tie::kByInto);
    }
  } else if (group) {
    const std::vector<std::u16string>& names = ColumnNames(*cursor.prepared);
    for (size_t i = 0; i < cursor.outputs.size(); ++i) {
      Tie(cursor, i, FindInGroup(group, names[i]), _FVSqlS::Tie::kByName);
    }
  }
}

std::vector<_FldS*> FieldsFilledBy(const char16_t* sql, const KXGrp* group) {
  const SqlText text(sql);
  std::vector<_FldS*> fields;
  if (const auto& into = text.Into()) {
    for (const std::u16string& name : *into) fields.push_back(FieldOfDestination(group, name));
  } else {
    for (const SqlText::Column& column : text.Columns()) fields.push_back(FindInGroup(group, column.Name()));
  }
  std::erase(fields, nullptr);
  return fields;
}

void IgnoreOutput(_FVSqlS* statement, uint32_t output) {
  _FVSqlS* live = LiveCursor(statement);
  if (live && output < live->outputs.size()) live->outputs[output] = {};
}

bool ConvertInputFields(_FVSqlS& cursor) {
  const CursorRef open(cursor);
  for (size_t i = 0; i < cursor.inputs.size(); ++i) {
    _FVSqlS::Input& input = cursor.inputs[i];
    if (!input.buffer && !cursor.is_of_group)
      Bind(input, VarFindFldH(cursor.prepared->text.Inputs()[i].c_str()));
    if (!input.field) continue;
    _FldS* field = input.field;
    const bool with_event = SptIsEventEnabledB(kEventFldValueToDb);
    const bool is_invalid = FldExCnvValToDbValF(field, with_event, false) != kSuccess;
    if (!open) return false;
    if (i >= cursor.inputs.size() || cursor.inputs[i].field != field) continue;
    cursor.inputs[i].is_invalid = is_invalid;
    if (is_invalid) FldExCnvValToDbValF(field, false, true);  // tells the user
    if (!open) return false;
  }
  return true;
}

void ConvertOutputFields(_FVSqlS& cursor, const RowDelivery& delivery) {
  const uint32_t events = delivery.events ? *delivery.events : EventsThatScriptsHandle();
  const auto group = cursor.group_name;
  const auto raise = [&](uint32_t mask, uint32_t event) {
    if (events & mask && group[0]) PrgTriggerEventUl(event, group.data(), nullptr);
  };

  // The fields that have got a value. They are noted here, since they are converted even if a handler closes
  // the cursor meanwhile.
  struct Filled {
    _FldS* field;
    uint32_t id;
  };
  constexpr size_t kUsualColumns = 64;
  Filled few[kUsualColumns];
  std::vector<Filled> many(cursor.outputs.size() > kUsualColumns ? cursor.outputs.size() : 0);
  Filled *const first = many.empty() ? few : many.data(), *end = first;
  for (size_t column = 0; column < cursor.outputs.size(); ++column) {
    const _FVSqlS::Output& output = cursor.outputs[column];
    if (!output.field) continue;
    FldSetDbValFetchedV(output.field);
    // What the field has no room for is kept only for a value that stays the row's. A new value has the
    // length and the decimals of its field.
    if (delivery.unchanged) KeepCutColumn(cursor, column, output.field);
    RoundToField(cursor, column, output.field, !delivery.unchanged);
    *end++ = {output.field, output.field_id};
  }

  const uint64_t withdrawals_before = withdrawals;
  raise(kRaiseGrpBeforeDbToValue, kEventGrpBeforeDbToValue);
  for (const Filled& filled : std::span(first, end)) {
    if (withdrawals != withdrawals_before && FldGetUniqueIdU(filled.field) != filled.id) continue;
    FldExCnvDbValToValF(filled.field, delivery.unchanged,
                        events & (kRaiseFldDbToValue | kRaiseFldAnswerChanged));
  }
  raise(kRaiseGrpAfterDbToValue, kEventGrpAfterDbToValue);
}

}  // namespace siblings

// ---- Opening and fetching

ResultCode DbOpenGrpF(_DbConnectS* connection, const char16_t* text, KXGrp* group, _CardGrpS*, uint32_t,
                      uint32_t, bool run, int32_t report, _FVSqlS** statement) {
  if (!statement) return kBadParameter;
  *statement = nullptr;
  if (group && !KXGrp::IsGrpValidB(group)) return kBadHandle;
  _FVSqlS* cursor;
  if (ResultCode result = OpenCursor(connection ? connection : DbDataConnH(), text, report, cursor))
    return result;
  cursor->is_of_group = true;
  if (group) platform::CopyCut(cursor->group_name.data(), cursor->group_name.size(), group->GetNamePsz());
  TieNamesToFields(*cursor, group);

  if (ResultCode result = run && DbCanFetchB(cursor) ? DbExecF(cursor) : kSuccess) {
    const DbFailurePointer failure = LiveCursor(cursor) ? cursor->failure : nullptr;
    DbCloseF(cursor);
    return failure ? RefuseOpening(*CurrentDbInstance(), failure, report) : result;
  }
  *statement = cursor;
  return kSuccess;
}

ResultCode DbAssocGrpF(_FVSqlS* statement, const char16_t* group, uint32_t search_mode, bool messages) {
  if (!LiveCursor(statement)) return kBadHandle;
  const CursorRef open(*statement);
  FldAssociateFVSqlArgOldWayU(statement, group, search_mode, messages);
  if (!open) return kBadHandle;
  const bool reaches_field = std::ranges::any_of(statement->outputs, &_FVSqlS::Output::field);
  return reaches_field || statement->outputs.empty() ? kSuccess : kNotFound;
}

ResultCode DbFetchGrpF(_FVSqlS* statement, uint32_t event_mask) {
  return FetchRow(statement, {.events = event_mask});
}

ResultCode DbFetchFldF(_FVSqlS* statement, bool unchanged) {
  return FetchRow(statement, {.unchanged = unchanged});
}

// ---- Inputs

bool DbInIsOpenB(_FVSqlS* statement) {
  return LiveCursor(statement) && !std::ranges::all_of(statement->inputs, &_FVSqlS::Input::buffer);
}

ResultCode DbInNameF(_FVSqlS* statement, uint32_t input, const char16_t** name, bool* bound) {
  if (!LiveCursor(statement)) return kBadHandle;
  if (input >= statement->inputs.size()) return kBadParameter;
  if (name) *name = statement->prepared->text.Inputs()[input].c_str();
  if (bound) *bound = statement->inputs[input].buffer;
  return kSuccess;
}

ResultCode DbInBindFldF(_FVSqlS* statement, uint32_t input, _FldS* field) {
  if (!LiveCursor(statement) || !FldValidHndH(field)) return kBadHandle;
  if (input >= statement->inputs.size()) return kBadParameter;
  Bind(statement->inputs[input], field);
  return kSuccess;
}

// ---- Outputs

uint32_t DbOutCountU(_FVSqlS* statement) {
  return LiveCursor(statement) ? static_cast<uint32_t>(statement->outputs.size()) : 0;
}

ResultCode DbOutNameF(_FVSqlS* statement, uint32_t output, const char16_t** name, uint32_t* kind,
                      _FldS** field) {
  if (!LiveCursor(statement)) return kBadHandle;
  if (output >= statement->outputs.size()) return kBadParameter;
  const _FVSqlS::Output& described = statement->outputs[output];
  if (name) *name = DbIntoNamePsz(statement, output);
  if (field) *field = described.field;
  if (!kind) return kSuccess;
  if (described.field) {
    *kind = described.tie == _FVSqlS::Tie::kByInto ? kOutIntoField : kOutNamedField;
  } else {
    *kind = described.buffer ? kOutBuffer : kOutFree;
  }
  return kSuccess;
}

ResultCode DbOutFldF(_FVSqlS* statement, uint32_t column, _FldS* field) {
  if (!LiveCursor(statement) || !FldValidHndH(field)) return kBadHandle;
  if (column == 0 || column > statement->outputs.size()) return kBadParameter;
  Tie(*statement, column - 1, field, _FVSqlS::Tie::kByCaller);
  return kSuccess;
}

bool DbOutAllBoundB(_FVSqlS* statement) {
  return LiveCursor(statement) && std::ranges::all_of(statement->outputs, &_FVSqlS::Output::buffer);
}

// ---- The text

int32_t DbIntoCountI(_FVSqlS* statement) {
  if (!LiveCursor(statement)) return -1;
  const auto& into = statement->prepared->text.Into();
  return into ? static_cast<int32_t>(into->size()) : -1;
}

const char16_t* DbIntoNamePsz(_FVSqlS* statement, uint32_t index) {
  if (int64_t{index} >= DbIntoCountI(statement)) return u"";
  return (*statement->prepared->text.Into())[index].c_str();
}

const char16_t* DbTextPsz(_FVSqlS* statement) {
  return LiveCursor(statement) ? statement->prepared->text.Given().c_str() : u"";
}

// ---- Auto-increment columns

void DbConnAutoIncV(_DbConnectS* connection, _FldS* field, bool before, const char16_t* sequence) {
  if (!connection) connection = DbDataConnH();
  const char16_t *table, *column;
  if (!DbConnIsValidB(connection) || FldGetAttachedTblNameF(field, &table) ||
      FldGetAttachedColPhysNameF(field, &column)) {
    return;
  }
  if (const KXGrp* group = FldGetGrpH(field); group && !*table) table = group->GetPrimTablePsz();

  DbInstance* instance = CurrentDbInstance();
  WorkEndNotice notice(instance);
  if (before) return DrawNextValue(*instance, *connection, sequence, table, column, field);
  ReadInsertedValue(*connection, sequence, table, column, field);
}
