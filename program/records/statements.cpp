// The pieces that the statements of the standard forms are made of: words, bindings and cursors.
#include <cstdarg>

#include "program/records/standard_groups.h"
#include "siblings/database.h"
#include "siblings/database/names.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/stringbuilder.h"
#include "zqkrnl/strquote.h"

namespace records {

namespace {

constexpr uint32_t kRowIdNotConverted = Place(Module::CARDMAIN, 20);

bool DataConnectionHas(uint32_t any_of_capabilities) {
  return DbConnCapsU(DbDataConnH()) & any_of_capabilities;
}

// How a key is compared, so that an empty value finds NULL.
enum class Comparison { kPlain, kSubstitute, kIndicator };

Comparison ComparisonOf(_FldS& field) {
  if (!CanBeNull(field)) return Comparison::kPlain;
  if (DataConnectionHas(kDbNvlKeys)) return Comparison::kSubstitute;
  return DataConnectionHas(kDbIndicatorKeys) ? Comparison::kIndicator : Comparison::kPlain;
}

const char16_t* SubstituteOf(const _FldS& field) {
  if (field.Type().Is(kKindDbNumber)) return u",0)";
  return field.Type().db_content == Content::kPacket ? u",'01-JAN-80')" : u",' ')";
}

ResultCode BindValue(_FVSqlS* cursor, const _FldS& field, const Slot& db_form) {
  const Text column = ColumnOf(field);
  const ResultCode result = DbBindF(cursor, column.c_str(), field.type, db_form.data, db_form.width);
  if (!result && db_form.data == field.db_value) siblings::BindWholeValue(cursor, column.c_str(), &field);
  return result;
}

const char16_t* IndicatorOf(const Slot& db_form) { return db_form.IsBlank() ? u"0" : u"1"; }

ResultCode BindIndicator(_FVSqlS* cursor, const _FldS& field, const char16_t* indicator) {
  return DbBindF(cursor, (u'$' + ColumnOf(field)).c_str(), kFldNumber, indicator, 1);
}

ResultCode Reported(_FVSqlS* cursor, ResultCode result) {
  if (result) DbReportV(cursor, result, kReportAlways);
  return result;
}

}  // namespace

// ---- Words

Text ColumnOf(const _FldS& field) { return Text(NameOf(field.column)); }
Text InputOf(const _FldS& field) { return u':' + ColumnOf(field); }

Text PhysicalColumnOf(_FldS& field) {
  const char16_t* column = field.column;
  FldGetAttachedColPhysNameF(&field, &column);
  return siblings::SqlName(TextOrEmpty(column));
}

bool CanBeNull(_FldS& key) { return !FldIsValRequiredB(&key) && !key.Has(kAttrAutoIncrement); }

Text KeyCondition(_FldS& field, const Text& column, const Text& input) {
  const Comparison comparison = ComparisonOf(field);
  if (comparison == Comparison::kPlain) return column + u"=" + input;
  if (comparison == Comparison::kSubstitute)
    return u"NVL(" + column + SubstituteOf(field) + u"=NVL(" + input + SubstituteOf(field);
  return u"(" + column + u"=" + input + u" OR (:$" + input.substr(1) + u"=0 AND " + column + u" IS NULL))";
}

Text KeyConditionOf(_FldS& field) { return KeyCondition(field, PhysicalColumnOf(field), InputOf(field)); }

FieldList InsertedOf(const FieldList& fields) {
  const bool database_counts = CardIsDbmsAutoIncB();
  return fields.Where([&](_FldS& field) { return !database_counts || !field.Has(kAttrAutoIncrement); });
}

Text ReturningNumbers(const FieldList& fields) {
  if (!CardIsDbmsAutoIncB() || DataConnectionHas(kDbRowIds)) return {};
  const FieldList numbered = fields.Where([](_FldS& field) { return field.Has(kAttrAutoIncrement); });
  return numbered.empty() ? Text() : u" RETURNING " + ColumnList(numbered);
}

Text Assignments(const FieldList& fields, const Text& equals) {
  return Listed(fields, u",",
                [&](_FldS& field) { return PhysicalColumnOf(field) + equals + InputOf(field); });
}

size_t FindKeyword(const Text& text, const char16_t* keyword) {
  constexpr uint32_t kAsWord = kKeywordIgnoreCase | kSkipDoubleQuoted | kSkipSingleQuoted | kSkipParentheses |
                               kAfterWhiteSpace | kBeforeWhiteSpace;
  const char16_t* found = StrFindKeywordPsz(text.c_str(), false, keyword, kAsWord);
  return found ? found - text.c_str() : Text::npos;
}

Text TakeText(char16_t* block) {
  Text text(TextOrEmpty(block));
  if (block) MemFreeF(block);
  return text;
}

Text SelectionOf(const char16_t* group, uint32_t place) {
  char16_t* block = nullptr;
  Expect(
      CardBuildSqlCmdOfGrpF(nullptr, group, nullptr, true, false, false, &block, nullptr, nullptr, nullptr),
      place);
  const Text text = TakeText(block);
  const size_t order = FindKeyword(text, u"ORDER BY");
  return order == Text::npos ? text : text.substr(0, order - 1);
}

// ---- Inputs and outputs

ResultCode BindValues(_FVSqlS* cursor, const FieldList& fields) {
  ResultCode result = kSuccess;
  fields.Each([&](_FldS& field) { result |= BindValue(cursor, field, field.DbValue()); });
  return result;
}

// Binds a key field and, where the text has one, its indicator. The text decides that, since the field may
// have become required after the text was built.
ResultCode BindKeyPart(_FVSqlS* cursor, const _FldS& field, const Slot& db_form) {
  const ResultCode result = BindValue(cursor, field, db_form);
  if (!field.Has(kAttrKey)) return result;
  const ResultCode indicated = BindIndicator(cursor, field, IndicatorOf(db_form));
  return indicated == kBadParameter ? result : result | indicated;
}

void BindIndicator(_FVSqlS* cursor, const _FldS& field) {
  BindIndicator(cursor, field, IndicatorOf(field.DbValue()));
}

ResultCode BindKey(_FVSqlS* cursor, const FieldList& fields) {
  ResultCode result = kSuccess;
  fields.Each([&](_FldS& field) { result |= BindKeyPart(cursor, field, field.DbValue()); });
  return result;
}

ResultCode BindSelectedRowId(_FVSqlS* cursor) {
  ActivateSelectionBuffer();
  const FieldRef row_id(FldGrpFindFldH(PrgGetStdLstGrpNamePsz(), kRowIdField));
  if (row_id) Expect(FldCnvValToDbValF(row_id.Get()), kRowIdNotConverted);
  const _FldS* field = row_id.Get();
  return field ? DbBindF(cursor, u":RID", kFldAlphanumeric, field->db_value, field->db_size) : kBadHandle;
}

ResultCode DefineOutputs(_FVSqlS* cursor, const FieldList& fields) {
  siblings::FetchWholeNumbers(cursor);
  for (uint32_t i = 0; i < fields.size(); ++i) {
    const _FldS* field = fields.At(i);
    if (!field) continue;
    if (ResultCode result =
            DbDefineF(cursor, i + 1, field->db_value, field->db_size, nullptr, field->type, nullptr))
      return result;
  }
  return kSuccess;
}

void MarkAsFetched(_FVSqlS* cursor, const FieldList& outputs) {
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    _FldS* field = outputs.At(i);
    FldSetDbValFetchedV(field);
    siblings::KeepCutValue(cursor, i + 1, field);
  }
}

ResultCode Checked(ResultCode result, uint32_t place) {
  if (result) ReportAndBreak(result, place, u"Code=%i");
  return result;
}

// ---- Cursors

ResultCode OpenOnData(const Text& text, _FVSqlS*& cursor) {
  _DbConnectS* connection = DbDataConnH();  // null would stand for the repository
  return connection && !DbOpenF(connection, text.c_str(), 0, 0, kReportAlways, &cursor) ? kSuccess
                                                                                        : kSqlParseError;
}

WritingStatement::~WritingStatement() {
  if (cursor_) Checked(DbCloseF(cursor_), place_);
}

ResultCode WritingStatement::Open(const Text& text) { return cursor_ ? kSuccess : OpenOnData(text, cursor_); }

ResultCode WritingStatement::Write() {
  const ResultCode result = DbExecF(cursor_);
  return result == kAlreadyExists || result == kReferentialIntegrity ? result : Reported(cursor_, result);
}

ResultCode WritingStatement::Delete() {
  const ResultCode result = DbExecF(cursor_);
  return result == kReferentialIntegrity ? result : Reported(cursor_, result);
}

ResultCode KeptCursor::Open(const Text& text, bool& is_new) {
  is_new = !cursor_ || DbStateU(cursor_) == kBadHandle || DbStmtConnH(cursor_) != DbDataConnH();
  if (!is_new) return kSuccess;
  Close();
  return OpenOnData(text, cursor_);
}

ResultCode KeptCursor::Execute() { return Reported(cursor_, DbExecF(cursor_)); }

void KeptCursor::EndUse(ResultCode outcome) {
  if (outcome || !DataConnectionHas(kDbKeptCursors)) Close();
}

void KeptCursor::Close() {
  if (!cursor_) return;
  const bool is_open = DbStateU(cursor_) != kBadHandle;  // a cursor is closed with its connection
  const ResultCode result = FldCloseSqlHndF(std::exchange(cursor_, nullptr));
  if (is_open) Checked(result, place_);
}

}  // namespace records

using namespace records;

bool CardIsDbmsAutoIncB() { return DataConnectionHas(kDbAutoIncrement | kDbDefaultWord); }

void CardAddKeyCondV(_FldS* field, const char16_t* column, const char16_t* bind_name, bool builders,
                     uint32_t count, ...) {
  if (!IsField(field)) return;
  const Text name(column ? NameOf(column) : NameOf(field->column));
  Text input = bind_name && *bind_name ? Text(TrimRight(TextOrEmpty(bind_name))) : name;
  if (!input.starts_with(u':')) input.insert(0, 1, u':');
  const Text condition = KeyCondition(*field, name, input);

  va_list targets;
  va_start(targets, count);
  for (; count > 0; --count) {
    void* target = va_arg(targets, void*);
    if (!target) continue;
    if (builders) {
      static_cast<StringBuilder*>(target)->Append(condition.c_str());
    } else {
      auto* buffer = static_cast<char16_t*>(target);
      std::copy_n(condition.c_str(), condition.size() + 1, buffer + platform::wcslen(buffer));
    }
  }
  va_end(targets);
}

ResultCode CardBindKeyValF(_FVSqlS* cursor, const ListHnd* fields, char16_t* indicators, bool convert) {
  const FieldList list(fields);
  if (convert) list.Each([](_FldS& field) { FldCnvValToDbValF(&field); });
  ResultCode result = kSuccess;
  list.Each([&](_FldS& field) {
    result |= BindValue(cursor, field, field.DbValue());
    if (!field.Has(kAttrKey) || ComparisonOf(field) != Comparison::kIndicator) return;
    const char16_t* indicator = IndicatorOf(field.DbValue());
    if (indicators) indicator = std::exchange(indicators, std::copy_n(indicator, 2, indicators));
    result |= BindIndicator(cursor, field, indicator);
  });
  return result;
}
