// A group with a field of each type, filled as a program does it, and printed in its three forms: for a user
// who writes 1,234.50 and for one who writes 1.234,50. It needs neither a repository nor a database.
#include <zqkrnl/zqkrnl.h>

#include <cstdio>
#include <string>

struct Example {
  const char16_t* name;
  uint32_t type, size, decimals;
  const char16_t *value, *display_mask = nullptr, *choices = nullptr, *input_mask = nullptr;
};
const Example kExamples[] = {
    {u"COUNT", kFldNumber, 7, 0, u"-12000", u"###,###"},
    {u"WEIGHT", kFldDecimal, 8, 3, u"2.5", u"####.###"},
    {u"SHARE", kFldPercentage, 3, 0, u"75", u"###%"},
    {u"RATE", kFldDecimalPercentage, 6, 2, u"8.25", u"##.##%"},
    {u"PRICE", kFldCurrency, 12, 2, u"1234.5", u"#,###,###.##$"},
    {u"DAY", kFldDate, 10, 0, u"2019/12/25"},
    {u"TIME", kFldTime, 8, 0, u"08:30:00"},
    {u"SIZE", kFldNumericChoice, 6, 0, u"2", nullptr, u"SMALL,MEDIUM,LARGE"},
    {u"NAME", kFldAlphanumeric, 20, 0, u"Élodie"},
    {u"COUNTRY", kFldUpperAlphanumeric, 2, 0, u"FR"},
    {u"COLOUR", kFldAlphanumericChoice, 5, 0, u"G", nullptr, u"R=RED,G=GREEN"},
    {u"TEXT12", kFldText12, 8, 0, u"twelve"},
    {u"POSTCODE", kFldFormattedString, 6, 0, u"H2X1Y4", nullptr, nullptr, u">L#>L_ #>L#"},
    {u"GIFT", kFldLogical, 3, 0, u"1", nullptr, u"0=NO,1=YES"},
    {u"TEXT15", kFldText15, 8, 0, u"fifteen"},
    {u"HANDLE", kFldRaw, 4, 0, u"\x1234\x0000"},
    {u"SPICES", kFldMultipleChoice, 14, 0, u"S,P", nullptr, u"S=SALT,C=CHILI,P=PEPPER"},
    {u"CODE", kFldHexadecimal, 4, 0, u"C0DE"},
    {u"DAYS", kFldNumericMultipleChoice, 8, 0, u"5", nullptr, u"MO,TU,WE"},
    {u"NOTE", kFldMemo, 2000, 0, u"Rings twice."},
    {u"SENT", kFldDateTime, 19, 0, u"2019/12/24 17:05:00"},
};

// Prints a text in a column of 22 characters, without the blanks before it.
void Print(std::u16string text) {
  text.resize(22, u' ');
  StrJustifyStrV(text.data(), kJustifyLeft);
  char* utf8 = StrCnvUTF16ToUTF8Psz(text.c_str(), kToTerminator, nullptr);
  std::fputs(utf8, stdout);
  MemFreeF(utf8);
}

bool PrintForms(_FldS* field, const Example& example) {
  char16_t *shown, *stored, *given, buffer[2001], date[20];
  bool is_new_block;
  if (FldChgValF(nullptr, field, example.value, true) != kSuccess) return false;
  FldCnvValToDbValF(field);
  FldGetValF(field, &shown);
  FldGetDbValF(field, &stored);
  FldCnvTxtToPrgValF(field, shown, buffer, std::size(buffer), &given, &is_new_block);

  if (example.type == kFldDate || example.type == kFldTime || example.type == kFldDateTime) {
    DatCnvDatePacketToXmlDateV(reinterpret_cast<_DatePacketS*>(stored), kFldDateTime, date, std::size(date));
    stored = date;
  }
  const bool is_text = example.type != kFldRaw;
  Print(example.name);
  Print(is_text ? shown : u"(bytes)");
  Print(is_text ? stored : u"(bytes)");
  Print(given);
  std::puts("");
  return true;
}

// Makes the fields for one locale and prints them. They are made anew for each, because a field gets the room
// that its mask needs with the currency symbol of that moment.
bool ShowAll(char decimal, char thousands, const char16_t* currency, char date_order, char date_separator) {
  EnvSetEntryValF(nullptr, kEnvDecimalSeparator, &decimal);
  EnvSetEntryValF(nullptr, kEnvThousandsSeparator, &thousands);
  EnvSetEntryValF(nullptr, kEnvCurrency, currency);
  EnvSetEntryValF(nullptr, kEnvDateOrder, &date_order);
  EnvSetEntryValF(nullptr, kEnvDateSeparator, &date_separator);

  _ModuleS* module =
      ModCreateModuleH(u"EXAMPLES", nullptr, u"TYPES", kModulePrivate, nullptr, kNewModuleId, nullptr);
  KXGrp* group = KXGrp::AddGrpPo(module, u"EXAMPLES");
  std::puts("\nfield                 screen form           db form               program form");
  for (uint32_t position = 0; const Example& e : kExamples) {
    FldAddFldF(module, group, e.name, position += 10, u"", u"", u"", e.type, 0, 0, 0, 0, 0, 0, 0, 0, e.size,
               0, nullptr, nullptr, e.decimals, 0, e.choices, u"", e.input_mask, e.display_mask, u"", u"",
               u"", u"");
    if (!PrintForms(group->FindFldH(e.name), e)) return false;
  }
  return FldGrpDelAllFldF(u"EXAMPLES") == kSuccess && KXGrp::DelGrpF(group) == kSuccess;
}

int main() {
  MisInitTaskH(nullptr, nullptr, nullptr);
  const bool done =
      ShowAll('.', ',', u"$", kMonthDayYear, '/') && ShowAll(',', '.', u"kr", kDayMonthYear, '-');
  MisCleanUpTaskV(0);
  return done ? 0 : 1;
}
