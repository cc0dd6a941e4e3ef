// The direct search: the value of one field, bound as an input, finds the records for the selection buffer.
//
//   SELECT ... FROM CUSTOMERS WHERE CUSTOMERS.CITY LIKE :1  ORDER BY CUSTOMERS.CUSTOMER_ID
#include <optional>

#include "environment/windows/wait_cursor.h"
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "program/macros/search.h"
#include "program/records/standard_groups.h"
#include "siblings/database.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/sbar.h"

namespace {

// Makes the db form of the sought value. A wrong date, time or choice has none, nor has a text in the field
// of a number. Numbers that a new value could not have may be sought, and so may whatever a row holds.
ResultCode MakeDbForm(const FieldRef& field) {
  if (!field) return kBadHandle;
  const bool is_number = FldIsNumTypeB(field.Get());
  const bool has_form =
      is_number || FldIsChoiceTypeB(field.Get()) || field.Get()->Type().Is(kKindDate | kKindTime);
  // Where nothing was typed there is nothing to check, required or not.
  const bool is_checked = has_form && !FldIsValNullB(field.Get()) && !field.Get()->stored.KeepsDbForm();
  if (is_checked && !search::CompleteDay(*field.Get())) {
    const ResultCode result = FldCheckCurValF(nullptr, nullptr, field.Get());
    if (result == kInvalidCharacter || (result != kSuccess && !is_number)) {
      if (field) SbarDispFldErrByNoF(result, field.Get());
      if (field) FldTriggerErrV(field.Get(), result);
      return kAlreadyShown;
    }
  }
  const ResultCode result = FldCnvValToDbValF(field.Get());
  return field ? result : kBadHandle;
}

// Returns the condition on the sought field. Where nothing was typed, all records are meant.
std::u16string ConditionOn(_FldS* field) {
  if (FldIsValNullB(field)) return u"1=1";
  char16_t* value = nullptr;
  FldGetDbValF(field, &value);
  const bool is_text = field->Type().db_content == Content::kText;
  const bool is_pattern =
      is_text && platform::TextOrEmpty(value).find_first_of(u"%_") != std::u16string::npos;
  const std::u16string place = search::ColumnOf(field);
  if (search::IsSpan(*field))
    return search::ConditionOnSpan(u"=", place + u" >= :1",
                                   place + (search::EndOfSpan(*field) ? u" < :2" : u" IS NOT NULL"));
  return place + (is_pattern ? u" LIKE :1" : u" = :1");
}

// Returns the SELECT for the records that meet the condition; empty for a group of neither standard form.
std::u16string SelectionWith(const std::u16string& condition, std::u16string_view group) {
  const char16_t* of_record = CardVGetSelectInSBufPsz();
  if (of_record && platform::EqualNoCase(group, NameOf(PrgGetStdVGrpNamePsz())))
    return search::WithCondition(of_record, condition);
  const char16_t* of_lines = CardHGetJoinSqlPsz();
  if (of_lines && platform::EqualNoCase(group, NameOf(PrgGetStdHGrpNamePsz())))
    return of_lines + (u" " + condition);
  return {};
}

// Returns whether "%" could stand in the value, and does not.
bool LacksPattern(_FldS& field) {
  char16_t percent = u'%';
  return field.Type().db_content == Content::kText && !field.Type().Is(kKindMasked | kKindChoice) &&
         !FldIsValNullB(&field) && field.Value().Text().find(percent) == std::u16string_view::npos &&
         FldCheckChrByTypeF(nullptr, &field, &percent, 0, 0, false, false, false) == kSuccess;
}

ResultCode Run(const std::u16string& statement, const FieldRef& field) {
  PrgTriggerEventUl(kEventBeforeSelection, statement.c_str(), nullptr);
  const WaitCursor wait;
  char16_t* value = nullptr;
  if (!field || FldGetDbValF(field.Get(), &value) != kSuccess) return kBadHandle;
  const bool has_value = !FldIsValNullB(field.Get()), is_span = has_value && search::IsSpan(*field.Get());
  const uint32_t type = is_span && search::IsDay(*field.Get()) ? kFldDate : FldGetTypeU(field.Get());
  const uint32_t length = type == kFldRaw ? FldGetDbValSizeU(field.Get()) : 0;
  std::optional<_DatePacketS> end;
  if (is_span) end = search::EndOfSpan(*field.Get());

  siblings::DbCursor cursor;
  ResultCode result =
      cursor.Open(DbDataConnH(), statement.c_str(), static_cast<int32_t>(Place(Module::MACSIMPL, 50)), 5, 2);
  if (!result && has_value) result = DbBindF(cursor, u":1", type, value, length);
  if (!result && has_value && !is_span) siblings::BindWholeValue(cursor, u":1", field.Get());
  if (!result && end) result = DbBindF(cursor, u":2", type, &*end, 0);
  if (!result) records::ShowFoundRecords(cursor, LacksPattern(*field.Get()));  // it tells the outcome itself
  Expect(cursor.Close(), Place(Module::MACSIMPL, 51));
  return result;
}

ResultCode Search(_FldS* handle) {
  const FieldRef field(FldValidHndH(handle));
  if (!field) return ReportMissing(Place(Module::MACSIMPL, 52), kBadHandle);
  if (!search::IsOffered(handle) || !CardVGetOrderByPsz()) return kBadParameter;
  const char16_t* name = nullptr;
  FldGetGrpNameF(handle, &name);
  const std::u16string group(NameOf(name));
  const std::u16string table = search::TableOf(handle);
  if (table.empty() || !platform::EqualNoCase(table, search::KeyTableOf(group.c_str()))) return kBadParameter;

  const std::u16string order = search::AskForOrder(handle);
  if (ResultCode result = MakeDbForm(field)) return result;
  const std::u16string selection = SelectionWith(ConditionOn(handle), group);
  return selection.empty() ? kBadParameter : Run(selection + u" " + order, field);
}

// Returns why users can't search by the field. Empty where they can, and for a secret field.
const char16_t* WhyNotBy(_FldS* field) {
  constexpr TwoLanguages kTooLong = {
      u"\rCe champ contient des textes longs, que seule une recherche en SQL trouve.",
      u"\rThis field holds long texts, which only a search in SQL finds."};
  constexpr TwoLanguages kElsewhere = {
      u"\rCette valeur ne fait pas partie de la table des fiches : seule une recherche en SQL la trouve.",
      u"\rThis value is not in the table of the records: only a search in SQL finds it."};
  if (!IsField(field) || search::IsOffered(field) || search::IsSecret(*field)) return u"";
  return FldIsPartOfMainTblB(field) ? kTooLong.Now() : kElsewhere.Now();
}

}  // namespace

void MacroExecDirectSearchV(_FldS* field) {
  const ResultCode result = Search(field);
  if (result == kOutOfMemory) return ErrDispOOMV();
  if (result == kSuccess || result == kAlreadyShown) return;
  if (const char16_t* text = FindAtomMessage(u"$SNE"))
    ShowText(u"%s%s", nullptr, kIconExclamation, {text, WhyNotBy(field)});
}
