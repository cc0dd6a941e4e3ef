#include "order.h"

#include <zqkrnl/zqkrnl.h>

#include <cstdio>

#include "database.h"

namespace {

std::string Column(std::u16string text, size_t width) {
  text.resize(width, u' ');
  return Utf8(text);
}

void Print(_FldS* field, const std::string& remark = "") {
  const char16_t* prompt;
  char16_t* value;
  FldGetPromptTxtF(field, &prompt);
  FldGetValF(field, &value);
  std::printf("  %s%s%s\n", Column(prompt, 14).c_str(), Column(value, 18).c_str(), remark.c_str());
}

// Validation formats the value and runs the field's join, which fills other fields.
void Enter(const char16_t* name, const char16_t* typed) {
  _FldS* field = FldGrpFindFldH(u"ORDER", name);
  char16_t error[200];
  FldChgRawValF(nullptr, field, typed, true, kReasonTyped);
  const bool is_valid = FldExValidValF(nullptr, nullptr, field, error, std::size(error)) == kSuccess;
  Print(field, is_valid ? "" : "refused: " + Utf8(error));
}

}  // namespace

bool EnterAnOrder() {
  // From the repository at the first start, from local files at the next ones.
  if (ModLoadPrgModulesFromVltF(u"SHOP", u"\\SALES", u"ORDERS") != kSuccess) return false;
  std::printf("A new order, with %u of the program's %u fields:\n", FldGrpGetNbOfFldU(u"ORDER"),
              FldGetNbOfFldU());
  Enter(u"CUSTOMER_ID", u"999");
  Enter(u"CUSTOMER_ID", u"100");
  Print(FldGrpFindFldH(u"ORDER", u"CUSTOMER_NAME"));
  Print(FldGrpFindFldH(u"ORDER", u"CITY"));
  Enter(u"ORDERED", u"31/31/2031");
  Enter(u"ORDERED", u"@");
  Enter(u"SHIPPING", u"pigeon");
  return true;
}
