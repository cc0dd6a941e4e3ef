#include "order.h"

#include <zqkrnl/zqkrnl.h>

#include <cstdio>

#include "database.h"

namespace {

// The application's SQL commands, and its messages in the user's language.
bool LoadAtoms(_ModuleS* module) {
  constexpr const char16_t* kQuery =
      u"SELECT STRNAME,STRTYPE,STRDESC FROM APPSTR "
      u"WHERE MODNAME='ORDERS' OR (MODNAME='$ALL' AND STRTYPE=2 AND LANGUE=:LANGUAGE)";
  constexpr uint32_t kNameWidth = 80, kTextWidth = 1000;
  char16_t name[kNameWidth + 1] = u"", type[2] = u"", text[kTextWidth + 1] = u"";

  _FVSqlS* atoms;
  if (DbOpenF(DbVltConnH(), kQuery, 0, 0, kReportAlways, &atoms) != kSuccess) return false;
  DbBindF(atoms, u"LANGUAGE", kFldNumber, EnvGetCurLangPsz(), 0);
  DbDefineF(atoms, 1, name, kNameWidth, nullptr, kFldAlphanumeric, nullptr);
  DbDefineF(atoms, 2, type, 1, nullptr, kFldNumber, nullptr);
  DbDefineF(atoms, 3, text, kTextWidth, nullptr, kFldAlphanumeric, nullptr);
  ResultCode result = DbExecF(atoms);
  while (result == kSuccess && (result = DbFetchF(atoms)) == kSuccess) {
    StrTrimStrRightU(name);
    StrTrimStrRightU(text);
    result = AtomAddAtomF(module, name, 0, text, type[0] - u'0', EnvGetCurLangU());
  }
  if (result != kNotFound) DbReportV(atoms, result, kReportAlways);
  DbCloseF(atoms);
  return result == kNotFound;
}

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
  _ModuleS* module =
      ModCreateModuleH(u"SHOP", u"\\SALES", u"ORDERS", kModulePrivate, nullptr, kNewModuleId, nullptr);
  if (!LoadAtoms(module) || KXGrp::ReadGrpFromVltF(module, 0) != kSuccess ||
      FldReadAllFldOfModFromDbF(module, EnvGetCurLangU()) != kSuccess) {
    return false;
  }
  std::printf("A new order, with %u of the module's %u fields:\n", FldGrpGetNbOfFldU(u"ORDER"),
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
