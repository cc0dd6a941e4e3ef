#include "scripts.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "values.h"

namespace {

constexpr const char16_t *kOrder = u"ORDER", *kLine = u"ORDERLINE";

// Returns a field's value as a number: 0 for an empty field, and for what is no number yet.
double Number(const char16_t* group, const char16_t* field, uint32_t line = 0) {
  const std::string text = GetValue(group, field, line);
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return std::abs(number) < 1e12 ? number : 0;
}

// Writes an amount, but only a new one: looking at an order must not change it.
void SetCents(const char16_t* group, const char16_t* field, int64_t cents, uint32_t line = 0) {
  if (std::llround(100 * Number(group, field, line)) == cents) return;
  SetValue(group, field, std::to_string(cents / 100) + "." + std::to_string(100 + cents % 100).substr(1),
           line);
}

void KeepOrderTotal(uint32_t event, void* subject, void*, uint64_t&) {
  if (event == kEventFldLeft) {
    // Leaving an unchanged line must not change the total, which may count lines that others have added
    // (SumStoredLines).
    if (GinstGetGInstStateU(FldGrpFindGrpH(kLine)->GetActiveGInstH()) == 0) return;
    // Saving leaves the field before it checks the value, which may be refused.
    if (!FldIsValValidB(static_cast<_FldEventInfoS*>(subject)->field)) return;
  }
  int64_t total = 0;
  for (const uint32_t line : LinesOf(kLine)) {
    const double amount = Number(kLine, u"QUANTITY", line) * Number(kLine, u"PRICE", line);
    const int64_t cents = std::llround(100 * std::clamp(amount, 0.0, 1e10));
    SetCents(kLine, u"AMOUNT", cents, line);
    total += cents;
  }
  SetCents(kOrder, u"TOTAL", total);
}

// Prepares a copy of a record. It is a record of its own: what the user has not typed into these fields
// begins as in an empty form.
void BeginCopy(uint32_t, void*, void*, uint64_t&) {
  constexpr const char16_t* kOwn[][2] = {
      {kOrder, u"ORDERED"}, {kOrder, u"DELIVERY"}, {kOrder, u"STATUS"}, {u"PRODUCT", u"BARCODE"}};
  for (const auto& [group, name] : kOwn) {
    _FldS* field = FldGrpFindFldH(group, name);
    if (!field || FldIsValChgB(field)) continue;
    SetValue(group, name, "");
    FldChgValToDefValF(nullptr, field);
  }
}

// Runs when an order and its lines are written, and gives it the sum of the stored lines: others may have
// changed some since it was read. If that fails, the order is not saved.
void SumStoredLines(uint32_t, void*, void*, uint64_t& answer) {
  answer = FldSqlGetDefValF(nullptr,
                            u"SELECT COALESCE(ROUND(SUM(QUANTITY*PRICE),2),0) FROM ORDER_LINES"
                            u" WHERE ORDER_ID=:ORDER.ORDER_ID",
                            nullptr, FldGrpFindFldH(kOrder, u"TOTAL"));
}

// Gives a new line the next number, once it has a product.
void NumberLine(uint32_t, void*, void*, uint64_t&) {
  if (Number(kLine, u"LINE_NO") > 0 || GetValue(kLine, u"PRODUCT_NAME").empty()) return;
  double highest = 0;
  for (const uint32_t line : LinesOf(kLine)) highest = std::max(highest, Number(kLine, u"LINE_NO", line));
  SetValue(kLine, u"LINE_NO", std::to_string(std::llround(highest) + 1));
}

// Runs when a new line is inserted, and gives it another number if somebody has added a line with its own
// since the order was read.
void TakeFreeNumber(uint32_t, void*, void*, uint64_t& answer) {
  answer = FldSqlGetDefValF(nullptr,
                            u"SELECT CASE WHEN COUNT(CASE WHEN LINE_NO=:ORDERLINE.LINE_NO THEN 1 END)=0"
                            u" THEN :ORDERLINE.LINE_NO ELSE MAX(LINE_NO)+1 END"
                            u" FROM ORDER_LINES WHERE ORDER_ID=:ORDER.ORDER_ID",
                            nullptr, FldGrpFindFldH(kLine, u"LINE_NO"));
}

// Gives an empty form its default answers.
void ProposeDefaults(uint32_t, void*, void*, uint64_t&) {
  FldSptGrpResetAnsF(FldGrpFindGrpH(PrgGetStdVGrpNamePsz()));
}

// Runs when a program starts, and proposes the first default answers. Where the record has no list below it,
// the actions that insert and delete lines are disabled.
void StartProgram(uint32_t event, void* argument, void* other, uint64_t& answer) {
  if (!FldGrpFindGrpH(PrgGetStdHGrpNamePsz())) {
    for (const uint32_t id : {kActInsertLine, kActDeleteLine})
      ActDisableActionF(ActFindActionByIdH(0, id), false);
  }
  ProposeDefaults(event, argument, other, answer);
}

// Proposes default answers after "New record", unless the user has stayed with a changed record.
void AfterAction(uint32_t event, void* action, void* argument, uint64_t& answer) {
  if (action == EventNumber(kActNewRecord) && PrgChkIfAnyChgF(nullptr, 0) == 0)
    ProposeDefaults(event, action, argument, answer);
}

}  // namespace

void RegisterScripts() {
  SptSetNativeEngineF();
  SptRegisterNativeF(u"ORDER_TOTAL", KeepOrderTotal);
  SptRegisterNativeF(u"BEGIN_COPY", BeginCopy);
  SptRegisterNativeF(u"STORED_TOTAL", SumStoredLines);
  SptRegisterNativeF(u"LINE_NUMBER", NumberLine);
  SptRegisterNativeF(u"FREE_NUMBER", TakeFreeNumber);
  SptRegisterNativeF(u"START_PROGRAM", StartProgram);
  SptRegisterNativeF(u"AFTER_ACTION", AfterAction);
}
