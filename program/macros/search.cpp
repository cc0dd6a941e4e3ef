// The pieces of which the statement of a search is put together.
#include "program/macros/search.h"

#include "fields/definitions/field.h"
#include "foundation/written_moments.h"
#include "platform/live_blocks.h"
#include "platform/text.h"
#include "siblings/database/names.h"
#include "siblings/database/sql_text.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prgevent.h"
#include "zqkrnl/safe.h"

namespace search {
namespace {

// Returns the condition in parentheses if it holds an OR, and without a comment at its end, which would
// swallow what follows.
std::u16string AsOperandOfAnd(std::u16string_view condition) {
  const siblings::SqlText text(platform::TrimLeft(condition));
  const std::u16string bare = text.Given().substr(0, text.End());
  return text.FindOuterWord(u"OR") == bare.npos ? bare : u"(" + bare + u")";
}

// Returns the day of a moment whose time is empty, though its separators may stand there. Empty for other
// values.
std::u16string DayWithoutTime(const _FldS& field) {
  if (field.type != kFldDateTime) return {};
  const std::u16string_view text = field.Value().Text(), date = text.substr(0, text.find(kBlank));
  if (std::ranges::any_of(text.substr(date.size()), platform::iswdigit)) return {};
  const uint32_t order = EnvGetDefDateFormatU();
  const std::u16string day = CompleteMoment(date, order, true, false);
  return DatValidDateStrF(day.c_str(), order) == kSuccess ? day : u"";
}

}  // namespace

bool IsSecret(const _FldS& field) {
  return field.Has(kAttrEchoOff) || field.Has(kAttrNeverSearchable) ||
         (field.Has(kAttrHidden) && !field.Has(kAttrAlwaysSearchable));
}

bool IsOffered(_FldS* field) {
  constexpr uint32_t kMostSize = 240;
  return field && !IsSecret(*field) && !FldIsMemoTypeB(field) && FldGetMaxValSizeU(field) <= kMostSize &&
         FldIsPartOfMainTblB(field);
}

std::u16string TableOf(_FldS* field) {
  const char16_t* table = nullptr;
  if (field) FldGetAttachedTblNameF(field, &table);
  return siblings::SqlName(platform::TextOrEmpty(table));
}

std::u16string KeyTableOf(const char16_t* group) { return TableOf(FldGrpGetNPrimKeyFldH(group, 1)); }

std::u16string ColumnOf(_FldS* field) {
  const char16_t* column = nullptr;
  FldGetAttachedColPhysNameF(field, &column);
  return TableOf(field) + u"." + siblings::SqlName(platform::TextOrEmpty(column));
}

std::u16string WithCondition(std::u16string_view selection, std::u16string_view condition) {
  constexpr std::u16string_view kWhere = u"WHERE";
  const siblings::SqlText text(selection);
  const size_t where = text.FindOuterWord(kWhere);
  if (where == selection.npos) return text.Given().substr(0, text.End()).append(u" WHERE ").append(condition);
  const size_t behind = where + kWhere.size();
  return text.Given().substr(0, behind) + u" " + AsOperandOfAnd(selection.substr(behind)) + u" AND " +
         AsOperandOfAnd(condition);
}

bool IsDay(const _FldS& field) { return field.type == kFldDate || !DayWithoutTime(field).empty(); }

bool CompleteDay(_FldS& field) {
  const std::u16string day = DayWithoutTime(field);
  return !day.empty() && field.NewValue().Put(day);
}

bool IsSpan(const _FldS& field) {
  return IsDay(field) || (field.type == kFldDateTime && !FldGetWholeDbValP(&field, nullptr));
}

std::optional<_DatePacketS> EndOfSpan(const _FldS& field) {
  constexpr uint32_t kDay = 24 * 60 * 60, kLastYear = 9999;
  _DatePacketS from;
  memcpy(&from, field.db_value, sizeof from);
  const uint32_t second = IsDay(field) ? kDay : from.hour * 3600u + from.minute * 60u + from.second + 1;
  const auto days = static_cast<int32_t>(second / kDay);
  uint32_t year, month, day;
  DatCnvDaysToYMDV(DatCnvYMDToDaysL(from.year, from.month, from.day) + days, &year, &month, &day);
  if (year > kLastYear) return {};
  const auto part = [](uint32_t number) { return static_cast<uint16_t>(number); };
  return _DatePacketS{
      part(year),       part(month), part(day), part(second / 3600 % 24), part(second / 60 % 60),
      part(second % 60)};
}

std::u16string ConditionOnSpan(std::u16string_view sign, const std::u16string& begins,
                               const std::u16string& ends) {
  if (sign == u">=") return begins;
  if (sign == u"<=") return ends;
  return (sign == u"<>" ? u"NOT (" : u"(") + begins + u" AND " + ends + u")";
}

std::u16string AskForOrder(_FldS* field) {
  _FldEventInfoS pair;
  FldInstFillStructV(&pair, nullptr, field, true);
  const char16_t* given = CardVGetOrderByPsz();
  auto* answer = reinterpret_cast<char16_t*>(PrgTriggerEventUl(kEventDirectSearch, &pair, given));
  if (!answer || SafeChkStrF(answer) != kSuccess) return {};
  std::u16string order = answer;
  if (answer != given && platform::FindBlock(answer).state == platform::BlockState::kInUse) MemFreeF(answer);
  return order;
}

}  // namespace search
