// A hurried, clumsy clerk works in the shop: wrong keys, half dates, corrections in the middle, pasted texts
// with line ends and blanks. Whatever his form shows at the moment of saving must be what the table holds
// then, by the reading of somebody who only sees the window; else nothing may be saved.
//
// For longer runs set TYPIST_STEPS and TYPIST_SEED.
#include <map>
#include <random>

#include "fields/definitions/field.h"
#include "platform/desktop/test_hooks.h"
#include "resources/choice_dialog.h"
#include "resources/macros.h"
#include "resources/sql_macros.h"
#include "sample/scripts.h"
#include "siblings/forms.h"
#include "tests/program/office_tables.h"
#include "tests/program/with_shop.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/sbox.h"

namespace {

namespace driver = platform::driver;
using namespace platform;
using std::string, std::u16string;
using namespace std::literals;

using namespace office;

struct Form {
  const char16_t *program, *group, *report;
  const char* table;
  std::vector<Column> columns;  // the key comes first
};
Form FormOf(const ShopProgram& program, const Table& table, const char16_t* report = nullptr) {
  Form form = {program.name, table.group, report, table.name, table.ColumnsOnScreen()};
  std::erase_if(form.columns, [](const Column& column) { return column.kind == kSum; });
  for (Column& column : form.columns) {
    if (column.IsNumber() || column.kind == kMoney) column.kind = kNumber;
    if (column.kind == kMemo) column.kind = kText;
  }
  return form;
}
const Form kForms[] = {FormOf(kProducts, kProducts.record, u"BEST_SELLERS"),
                       FormOf(kCustomers, kCustomers.record, u"BY_CITY"),
                       FormOf(kOrders, kOrders.record, u"BEST_CUSTOMERS")};
const Form kLines = FormOf(kOrders, kOrders.lines);

class Typist : public WithShop, public testing::WithParamInterface<uint32_t> {
 protected:
  void Start() {
    UseLanguage(is_french_ ? 1 : 2);
    UseDateLocale(is_french_ ? kDayMonthYear : kMonthDayYear, u'/', u':');
    if (is_french_) UseNumberLocale(u"€", u',', u' ');
    RegisterScripts();
    ASSERT_EQ(LogIn(form_.program, u"BEN"), kSuccess);
    CurrentProgram()->commit_delay = 0;
    PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
    SboxShowWndF(false);
    ASSERT_EQ(MacroCreateMacroF(u"ALL", u"All", kMacroUpdate, kMacroUnsaved, u"", u"NOTE=:TEXT", u"", 0, u"",
                                kMacroNew, &change_of_all_),
              kSuccess);
    ASSERT_EQ(MacroCreateMacroFldF(change_of_all_, u"NOTE", 10, u" ", u"Note", u"", u"TEXT", 0, true),
              kSuccess);
    PrgMsgLoopB(false, false);
    Boxes();
  }

  void Work() {
    Remember();
    for (uint32_t step = 0; step < last_step_ && !HasFailure(); ++step) {
      const uint32_t dice = Below(100);
      if (dice < 12) {
        Leave();
      } else if (dice < 16) {
        Save();
      } else if (dice == 16) {
        Press(OneOf({VK_NEXT, VK_PRIOR}), {VK_CONTROL});
        Boxes();
        Remember();
      } else if (dice == 17) {
        (this->*OneOf({&Typist::ReadReport, &Typist::ThinkBetterOfIt, &Typist::AddByDoubleClick}))();
      } else {
        Type();
      }
    }
  }

 private:
  using Record = std::map<string, string>;

  uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }
  template <class T>
  T OneOf(std::initializer_list<T> all) {
    return all.begin()[Below(all.size())];
  }

  // ---- His hands

  void Press(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    diary_ += " " + std::to_string(key) + (with.size() ? "+" + std::to_string(*with.begin()) : "");
    driver::PressKey(key, with);
    PrgMsgLoopB(false, false);
  }
  void Write(const u16string& text) {
    diary_ += " \"" + Utf8(text) + "\"";
    driver::TypeText(text);
    PrgMsgLoopB(false, false);
  }
  void Paste() {
    const u16string text = OneOf<u16string>({u"12.50",
                                             u"12,50",
                                             u" 12.5 ",
                                             u"1,234.50",
                                             u"1 234,50",
                                             u"1\u202F234,50 €",
                                             u"$12.50",
                                             u"-3",
                                             u"7 pieces",
                                             u"Zoe",
                                             u"  Zoe Müller \r\n",
                                             u"a\tb",
                                             u"one\r\ntwo\r\n",
                                             u"one\ntwo",
                                             u"(555) 123-4567",
                                             u"31/12/2024",
                                             u"12/31/2024",
                                             u"2024-12-31",
                                             u"31.12.24\r\n",
                                             u"5/6/24",
                                             u"4006381333931",
                                             u"4 006381 333931\n",
                                             u"😀",
                                             u"naïve 😀 façade",
                                             u"R&D",
                                             u"50%",
                                             u"5,5 %",
                                             u"0",
                                             u"",
                                             u"00012",
                                             u"1e3",
                                             u"0x10",
                                             u"½"});
    driver::SetClipboardText(text);
    diary_ += " paste \"" + Utf8(text) + "\"";
    Press('V', {VK_CONTROL});
  }
  void Type() {
    const uint32_t dice = Below(20);
    if (dice < 6) return Write(u16string(1, u"0123456789"[Below(10)]));
    if (dice < 8) return Write(u16string(1, u"/.,-: "[Below(6)]));
    if (dice < 10)
      return Write(OneOf<u16string>(
          {u"a", u"É", u"ß", u"&", u"%", u"😀", u"€", u"Zoe", u"x;\"", u"12.5", u"3/4/25", u"1,5", u"'"}));
    if (dice < 12) return Paste();
    if (dice < 15) return Press(OneOf({VK_BACK, VK_BACK, VK_DELETE}));
    if (dice < 17) return Press(OneOf({VK_LEFT, VK_LEFT, VK_RIGHT, VK_HOME, VK_END}));
    if (dice == 17) return Press(OneOf({VK_LEFT, VK_HOME, VK_END, VK_DELETE, VK_INSERT}), {VK_SHIFT});
    if (dice == 18) return Press(OneOf<uint32_t>({'A', 'A', 'Z', 'X', 'C', VK_LEFT, VK_RIGHT}), {VK_CONTROL});
    Press(OneOf({VK_ESCAPE, VK_DOWN, VK_UP, VK_INSERT, VK_SPACE}));
  }
  // Opens a report and presses keys there, which must not change the record.
  void ReadReport() {
    const _FldS* left = siblings::FormCurFldH(siblings::FormWithFocusH());
    Press(VK_TAB);
    if (left == siblings::FormCurFldH(siblings::FormWithFocusH())) return;  // the field's value is refused
    const Record shown = ShownRecord();
    diary_ += "\n  report";
    const Handle focus = GetFocus();
    boxes_->Answer({});
    driver::QueueSteps({driver::step::Press(kToWindowButton), driver::step::Press(IDOK)});
    PrgProcessActionL(MacroFindMacroByNameU(form_.report), 0);
    const auto window = [] { return driver::Find({.window_class = u"$QRVLDSPWND"}); };
    if (Below(2)) driver::Click(window(), {20, 20});
    for (int presses = 0; presses < 5 && window(); ++presses)
      Press(OneOf<uint32_t>({VK_DOWN, VK_UP, VK_NEXT, VK_END, VK_DELETE, VK_TAB, VK_ESCAPE, 'X', '1'}));
    if (window()) Press(VK_F1 + 3, {VK_CONTROL});
    Boxes();
    EXPECT_EQ(ShownRecord(), shown) << diary_;
    EXPECT_EQ(GetFocus(), focus) << diary_;
  }
  // Begins to change all records at once, and cancels that.
  void ThinkBetterOfIt() {
    using namespace driver::step;
    diary_ += "\n  cancels";
    driver::QueueSteps({driver::step::Type(u"x"), Key(VK_TAB), Key(VK_TAB), Key(VK_RETURN)});
    PrgProcessActionL(change_of_all_, 0);
    EXPECT_EQ(StoredRecord(), known_) << diary_;
  }
  void AddByDoubleClick() {
    if (PrgChkIfAnyChgF(nullptr, 0)) return;
    diary_ += "\n  adds";
    const string count = "SELECT COUNT(*) FROM "s + form_.table;
    const int before = stoi(Rows(count.c_str())[0]);
    boxes_->Answer({kAnswerNo});
    driver::DoubleClick(driver::Find({.id = kActInsertRecord}), {5, 5});
    PrgMsgLoopB(false, false);
    Boxes();
    EXPECT_LE(stoi(Rows(count.c_str())[0]), before + 1) << diary_;
    Remember();
  }
  // Leaves the field. He sees when his value is refused, and then takes it back or goes on typing.
  void Leave() {
    const _FldS* field = siblings::FormCurFldH(Program().record_form);
    Move();
    if (field && field == siblings::FormCurFldH(Program().record_form) &&
        !FldIsValValidB(const_cast<_FldS*>(field)) && Below(3))
      Press(VK_ESCAPE);
  }
  void Move() {
    const uint32_t dice = Below(10);
    if (dice < 4) return Press(VK_TAB);
    if (dice == 4) return Press(VK_TAB, {VK_SHIFT});
    if (dice == 5 && &form_ == &kForms[2]) return Press(VK_F1 + 5);
    const Column& column = form_.columns[1 + Below(form_.columns.size() - 1)];
    const Handle window = WindowsOf(column)[0];
    Rect area;
    GetClientRect(window, area);
    diary_ += "\n  click " + string(column.name);
    driver::Click(window, {static_cast<int32_t>(Below(area.right)), std::min(area.bottom / 2, 8)});
    PrgMsgLoopB(false, false);
  }

  // ---- His eyes

  std::vector<Handle> WindowsOf(const Column& column) {
    std::vector<Handle> windows;
    _FldS* field = FldGrpFindFldH(form_.group, column.field);
    for (uint32_t n = 1; _CtlS* control = CtlGetFldCtlByPosH(field, n); ++n) {
      _CtlInstS* instance = CtlGetCtlInstH(siblings::FormGetCtlSetH(Program().record_form), control);
      if (CtlGetCtlTypeInternalE(instance) != kCtlLabel) windows.push_back(CtlGetCtlWndH(instance, 0));
    }
    return windows;
  }
  static string TextOf(Handle window) {
    u16string text(GetWindowTextLengthW(window) + 1, u'\0');
    text.resize(GetWindowTextW(window, text.data(), static_cast<int32_t>(text.size())));
    return Utf8(text);
  }
  static bool IsChecked(Handle button) { return SendMessageW(button, BM_GETCHECK, 0, 0) != 0; }

  string ShownIn(const Column& column) {
    const std::vector<Handle> windows = WindowsOf(column);
    if (column.kind == kTick) return IsChecked(windows[0]) ? "1" : "";
    if (column.kind == kRadio) return IsChecked(windows[0]) ? "F" : IsChecked(windows[1]) ? "E" : "";
    return TextOf(windows[0]);
  }

  // Returns what the text means to somebody who reads it: a whole number of hundredths, YYYYMMDD, a code, or
  // the text itself. "?" for what is neither number nor date.
  string Meaning(Kind kind, string text) const {
    if (kind == kRadio || kind == kTick) return text;
    text.erase(text.find_last_not_of(" \r\n") + 1);
    if (kind == kNumber) return Number(text);
    if (kind == kDate) return Date(text);
    if (kind == kChoice) return CodeOf(text);
    if (kind == kCode) std::erase(text, ' ');
    for (size_t end; (end = text.find("\r\n")) != text.npos;) text.erase(end, 1);
    std::ranges::replace(text, '\r', '\n');
    return text;
  }
  string Number(const string& text) const {
    string digits, decimals;
    bool is_negative = false, has_point = false, is_misgrouped = false;
    int since_group = -1;
    for (size_t i = 0; i < text.size(); ++i) {
      const char c = text[i];
      const bool has_digits = !digits.empty();
      if (isdigit(static_cast<unsigned char>(c))) {
        (has_point ? decimals : digits) += c;
        since_group += since_group >= 0 && !has_point;
      } else if (c == '-' && !has_digits) {
        is_negative = true;
      } else if (!has_point && (c == (is_french_ ? ',' : '.') || (is_french_ && c == '.'))) {
        is_misgrouped |= since_group >= 0 && since_group != 3;
        has_point = true;
      } else if (has_digits && !has_point && c == (is_french_ ? ' ' : ',')) {
        is_misgrouped |= since_group >= 0 && since_group != 3;
        since_group = 0;
      } else if (c != ' ' && c != '%' && c != '$' && static_cast<unsigned char>(c) < 0x80) {
        return "?";
      }
    }
    if (digits.empty() && decimals.empty()) return "";
    is_misgrouped |= !has_point && since_group >= 0 && since_group != 3;
    if (is_misgrouped && decimals.empty()) return "?";  // decimals tell that it is no decimal sign
    const double number = atof(("0" + digits + "." + decimals).c_str());
    return std::to_string(std::llround(100 * (is_negative ? -number : number)));
  }
  string Date(const string& text) const {
    std::vector<string> parts = {""};
    for (char c : text) {
      if (isdigit(static_cast<unsigned char>(c))) {
        parts.back() += c;
      } else if (c == '/') {
        parts.emplace_back();
      } else if (c != ' ') {
        return "?";
      }
    }
    if (text.find_first_not_of(" /") == text.npos) return "";
    if (parts.size() != 3) return "?";
    if (!is_french_) std::swap(parts[0], parts[1]);
    if (parts[2].size() == 2) parts[2].insert(0, "20");
    for (const string& part : parts)
      if (part.empty()) return "?";
    char date[40];
    snprintf(date, sizeof date, "%04d%02d%02d", atoi(parts[2].c_str()), atoi(parts[1].c_str()),
             atoi(parts[0].c_str()));
    return date;
  }
  static string CodeOf(const string& text) {
    static const std::map<string, string> kCountries = {
        {"BELGIUM", "BE"},     {"CANADA", "CA"},         {"FRANCE", "FR"},   {"ITALY", "IT"},
        {"SWITZERLAND", "CH"}, {"UNITED KINGDOM", "GB"}, {"BELGIQUE", "BE"}, {"ITALIE", "IT"},
        {"SUISSE", "CH"},      {"ROYAUME-UNI", "GB"}};
    static const std::map<string, string> kFrench = {{"NOUVELLE", "N"}, {"EN COURS", "P"}, {"EXPÉDIÉE", "S"},
                                                     {"POSTE", "P"},    {"EXPRESS", "E"},  {"RETRAIT", "C"},
                                                     {"CARNETS", "N"},  {"ÉCRITURE", "W"}, {"ENCRES", "I"},
                                                     {"PAPIER", "P"},   {"BUREAU", "D"}};
    for (const auto* codes : {&kCountries, &kFrench})
      if (const auto found = codes->find(text); found != codes->end()) return found->second;
    return text.substr(0, 1);
  }

  // ---- The table

  string Stored(const Column& column, const string& table, const string& condition) {
    const string name = column.name, query = "SELECT IFNULL(" + name + ",'') FROM " + table + condition;
    const std::vector<string> rows = Rows(query.c_str());
    if (rows.size() != 1) return "(" + std::to_string(rows.size()) + " rows)";
    string value = rows[0];
    if (column.kind == kNumber && !value.empty())
      return std::to_string(std::llround(100 * atof(value.c_str())));
    if (column.kind == kDate)
      std::erase_if(value, [](char c) { return !isdigit(static_cast<unsigned char>(c)); });
    if (column.kind == kDate) return value.substr(0, 8);
    if (column.kind == kTick) return value == "0" ? "" : value;
    return column.kind == kText ? Meaning(kText, value) : value;
  }
  string Condition() const { return " WHERE " + string(form_.columns[0].name) + "=" + key_; }

  Record ShownRecord() {
    Record record;
    for (const Column& column : form_.columns) record[column.name] = ShownIn(column);
    return record;
  }
  Record StoredRecord() {
    Record record;
    for (const Column& column : form_.columns) record[column.name] = Stored(column, form_.table, Condition());
    return record;
  }
  static string Trimmed(string text) {
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
  }
  void Remember() {
    if (PrgChkIfAnyChgF(nullptr, 0)) return;  // he is still where he was
    key_ = Trimmed(ShownIn(form_.columns[0]));
    if (key_.empty()) key_ = "0";
    diary_ = diary_.substr(diary_.size() - std::min<size_t>(diary_.size(), 600)) + "\nrecord " + key_ + ":";
    known_ = StoredRecord();
  }

  // Returns whether the table holds what was meant. A number is rounded to the places that its field has, and
  // shown so.
  static bool IsSame(const Column& column, const string& stored, const string& meant) {
    return stored == meant || (column.kind == kNumber && stored != "" && meant != "?" &&
                               std::abs(atoll(stored.c_str()) - atoll(meant.c_str())) <= 5);
  }

  string LineCondition() {
    return Condition() + " AND LINE_NO=" + Utf8(FldGrpFindFldH(kLines.group, u"LINE_NO")->value);
  }

  void Save() {
    for (const Column& column : form_.columns)  // what the keys have reached in an open list counts
      SendMessageW(WindowsOf(column)[0], CB_SHOWDROPDOWN, false, 0);
    Record line, shown = ShownRecord();
    const bool has_line = &form_ == &kForms[2] && siblings::FormWithFocusH() == Program().list_form &&
                          !FldIsValNullB(FldGrpFindFldH(kLines.group, u"LINE_NO"));
    const string condition = has_line ? LineCondition() : "";
    if (has_line) {
      for (const Column& column : kLines.columns)
        line[column.name] = Utf8(FldGrpFindFldH(kLines.group, column.field)->value);
    }
    const string product = has_line ? Stored(kLines.columns[1], kLines.table, condition) : "";
    Press('S', {VK_CONTROL});
    const std::vector<string> boxes = Boxes();
    const bool is_saved = boxes.empty() && PrgChkIfAnyChgF(nullptr, 0) == 0;
    if (!is_saved) {
      EXPECT_EQ(StoredRecord(), known_)
          << "refused, and yet saved: " << testing::PrintToString(boxes) << diary_;
      ++refused_;
      ++reasons_[boxes.empty() ? Utf8(driver::StatusText(driver::Find({.window_class = kStatusBarClass}), 0))
                               : boxes[0]];
      Press(VK_ESCAPE);
      if (Below(3) == 0) {
        boxes_->Answer({kAnswerNo});
        Press(VK_NEXT, {VK_CONTROL});
        Boxes();
        Remember();
      }
      return;
    }
    ++saved_;
    key_ = Trimmed(ShownIn(form_.columns[0]));  // it may be another key, or the first one
    for (const Column& column : form_.columns) {
      if (column.field == form_.columns[0].field) continue;
      EXPECT_PRED3(IsSame, column, Stored(column, form_.table, Condition()),
                   Meaning(column.kind, shown[column.name]))
          << column.name << " showed \"" << shown[column.name] << "\", now \"" << ShownIn(column) << "\" "
          << diary_;
    }
    for (const Column& column : has_line ? kLines.columns : std::vector<Column>()) {
      // Another product has proposed its price meanwhile.
      if (column.field == u"PRICE"sv && Meaning(kNumber, line["PRODUCT_ID"]) != product) continue;
      EXPECT_PRED3(IsSame, column, Stored(column, kLines.table, condition),
                   Meaning(column.kind, line[column.name]))
          << column.name << " showed \"" << line[column.name] << "\" " << diary_;
    }
    known_ = StoredRecord();
    diary_ = diary_.substr(diary_.size() - std::min<size_t>(diary_.size(), 600)) + "\nrecord " + key_ + ":";
  }

  const uint32_t seed_ = FromEnvironment("TYPIST_SEED", 0) + GetParam();
  const bool is_french_ = seed_ % 2;
  const Form& form_ = kForms[seed_ / 2 % 3];
  std::mt19937 random_{seed_};
  const uint32_t last_step_ = FromEnvironment("TYPIST_STEPS", 1000);
  string key_, diary_;
  Record known_;
  uint32_t change_of_all_ = 0;

 protected:
  uint32_t saved_ = 0, refused_ = 0;
  std::map<string, int> reasons_;
};

TEST_P(Typist, StoresWhatHeSees) {
  ASSERT_NO_FATAL_FAILURE(Start());
  Work();
  if (getenv("TYPIST_STEPS"))
    std::printf("%u saved, %u refused %s\n", saved_, refused_, testing::PrintToString(reasons_).c_str());
}

using ShopKeys = WithShop;

TEST_F(ShopKeys, EscapeTakesBackWhatIsRefused) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  _FldS* price = FldGrpFindFldH(u"ORDERLINE", u"PRICE");
  siblings::FormSetFocusF(Program().list_form);
  siblings::FormMakeFldCurF(Program().list_form, price, 0, siblings::kFormSelectAll, 0);
  driver::TypeText(u"1.23");
  driver::PressKey('S', {VK_CONTROL});
  PrgMsgLoopB(false, false);
  const struct {
    const char16_t *group, *field, *typed;
  } kCases[] = {{u"ORDER", u"CUSTOMER_ID", u"Zoe"},
                {u"ORDER", u"DELIVERY", u"13/13/2024"},
                {u"ORDERLINE", u"PRODUCT_ID", u"9x1"},
                {u"ORDERLINE", u"PRODUCT_ID", u"5"},
                {u"ORDERLINE", u"QUANTITY", u"1000000"}};
  for (const auto& c : kCases) {
    _FldS* field = FldGrpFindFldH(c.group, c.field);
    siblings::Form* form = c.group == u"ORDER"sv ? Program().record_form : Program().list_form;
    const u16string former = field->value;
    siblings::FormSetFocusF(form);
    siblings::FormMakeFldCurF(form, field, 0, siblings::kFormSelectAll, 0);
    driver::TypeText(u"5");
    PrgMsgLoopB(false, false);
    EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u) << Utf8(c.field);
    driver::PressKey(VK_ESCAPE);
    PrgMsgLoopB(false, false);
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u) << Utf8(c.field);
    for (const uint32_t key : {uint32_t{VK_TAB}, uint32_t{'S'}}) {  // both keys find the value refused
      siblings::FormSetFocusF(form);
      siblings::FormMakeFldCurF(form, field, 0, siblings::kFormSelectAll, 0);
      driver::TypeText(c.typed);
      key == VK_TAB ? driver::PressKey(key) : driver::PressKey(key, {VK_CONTROL});
      PrgMsgLoopB(false, false);
      EXPECT_EQ(siblings::FormCurFldH(form), field) << Utf8(c.field);
      EXPECT_NE(field->value, former);
      driver::PressKey(VK_ESCAPE);
      PrgMsgLoopB(false, false);
      EXPECT_EQ(field->value, former) << Utf8(c.field);
      PrgProcessActionL(kActRestoreField, 0);
      EXPECT_EQ(field->value, former) << Utf8(c.field);
      driver::PressKey(VK_TAB);
      PrgMsgLoopB(false, false);
      EXPECT_NE(siblings::FormCurFldH(form), field);
      EXPECT_THAT(Boxes(), testing::IsEmpty());
    }
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u) << Utf8(c.field);
  }
  EXPECT_EQ(Utf8(TrimLeft(TrimRight(price->value))), "1.23") << "not that of the product";
}

// The scripts that compute the amount a second time are not registered here.
TEST_ON_BOTH(ShopKeys, ASaveShowsTheNewAmountAndTheUserTypesOnInItsLine) {
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  siblings::Form* list = Program().list_form;
  const auto value = [](const char16_t* name) {
    return platform::Utf8(TrimLeft(FldGrpFindFldH(u"ORDERLINE", name)->Value().Text()));
  };
  siblings::FormSetFocusF(list);
  ASSERT_EQ(siblings::FormSelLineF(list, 2, siblings::kFormWithEvents), kSuccess);
  for (const auto& [name, typed] : {std::pair{u"PRICE", u"40"}, std::pair{u"QUANTITY", u"3"}}) {
    siblings::FormMakeFldCurF(list, FldGrpFindFldH(u"ORDERLINE", name), 0, siblings::kFormSelectAll, 0);
    driver::TypeText(typed);
    PrgMsgLoopB(false, false);
  }
  driver::PressKey('S', {VK_CONTROL});
  PrgMsgLoopB(false, false);
  EXPECT_THAT(Boxes(), testing::IsEmpty());
  EXPECT_EQ(value(u"AMOUNT"), "120.00");
  EXPECT_EQ(siblings::FormGetCurLineU(list), 2u);
  driver::TypeText(u"5");
  PrgMsgLoopB(false, false);
  EXPECT_EQ(value(u"QUANTITY"), "5");
}

TEST_F(ShopKeys, EscapeAfterAChoiceOrAScriptsValueGivesNothingOfTheRecordBefore) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  _FldS* customer = FldGrpFindFldH(u"ORDER", u"CUSTOMER_ID");
  siblings::FormMakeFldCurF(Program().record_form, customer, 0, siblings::kFormSelectAll, 0);
  const auto press_escape = [] {
    driver::PressKey(VK_ESCAPE);
    PrgMsgLoopB(false, false);
  };
  driver::TypeText(u"5");
  press_escape();
  PrgProcessActionL(kActNextRow, 0);
  const _FldS* name = FldGrpFindFldH(u"ORDER", u"CUSTOMER_NAME");
  const u16string former = customer->value, former_name = name->value;
  driver::QueueSteps({driver::step::Key(VK_DOWN), driver::step::Key(VK_RETURN)});
  PrgProcessActionL(kActOpenChoices, 0);
  EXPECT_NE(customer->value, former);
  EXPECT_NE(name->value, former_name);
  press_escape();
  EXPECT_EQ(customer->value, former);
  EXPECT_EQ(name->value, former_name);
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);

  PrgProcessActionL(kActNextRow, 0);
  const u16string next = customer->value;
  ASSERT_NE(next, former);
  FldChgRawValF(nullptr, customer, u"1020", true, kReasonCaller);
  const u16string of_script = customer->value;
  driver::TypeText(u"7");
  press_escape();
  EXPECT_EQ(customer->value, of_script);
}

TEST_F(ShopKeys, AnErrorGoesWithTheKeyThatMendsIt) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  const auto status_after = [](uint32_t key) {
    driver::PressKey(key);
    PrgMsgLoopB(false, false);
    return Utf8(driver::StatusText(driver::Find({.window_class = kStatusBarClass}), 0));
  };
  for (siblings::Form* form : {Program().record_form, Program().list_form}) {
    siblings::FormSetFocusF(form);
    const char16_t* name = form == Program().list_form ? u"QUANTITY" : u"CUSTOMER_ID";
    _FldS* field = FldGrpFindFldH(siblings::FormGetGrpNamePsz(form), name);
    siblings::FormMakeFldCurF(form, field, 0, siblings::kFormSelectAll, 0);
    EXPECT_THAT(status_after('X'), testing::StartsWith("Error"));
    EXPECT_EQ(status_after(VK_BACK), "");
  }
}

// Ben works on the lines of an order while others change the same table.
class ShopLines : public WithShop {
 protected:
  void Open() {
    RegisterScripts();
    ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
    CurrentProgram()->commit_delay = 0;
    PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
    order_ = Utf8(TrimLeft(TrimRight(FldGrpFindFldH(u"ORDER", u"ORDER_ID")->value)));
    list_ = Program().list_form;
    siblings::FormSetFocusF(list_);
    Boxes();
  }
  void Others(const string& statement) {
    ASSERT_EQ(siblings::DbRunScript(kData, statement + " WHERE ORDER_ID=" + order_), u"");
  }
  void Press(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    driver::PressKey(key, with);
    PrgMsgLoopB(false, false);
  }
  void Type(const char16_t* field, std::u16string_view text) {
    siblings::FormMakeFldCurF(list_, FldGrpFindFldH(u"ORDERLINE", field), 0, siblings::kFormSelectAll, 0);
    driver::TypeText(text);
    PrgMsgLoopB(false, false);
  }
  std::vector<string> Save() {
    Press('S', {VK_CONTROL});
    return Boxes();
  }
  std::vector<string> Lines() {
    return Rows(("SELECT LINE_NO,PRODUCT_ID FROM ORDER_LINES WHERE ORDER_ID=" + order_).c_str());
  }

  string order_;
  siblings::Form* list_ = nullptr;
};

TEST_F(ShopLines, TwoPeopleAddOneEach) {
  ASSERT_NO_FATAL_FAILURE(Open());
  const size_t before = Lines().size();
  PrgProcessActionL(kActInsertLine, 0);
  Type(u"PRODUCT_ID", u"124");
  Type(u"QUANTITY", u"2");
  Others("INSERT INTO ORDER_LINES SELECT ORDER_ID,MAX(LINE_NO)+1,101,1,1 FROM ORDER_LINES");
  EXPECT_THAT(Save(), testing::IsEmpty());
  const std::vector<string> lines = Lines();
  ASSERT_EQ(lines.size(), before + 2);
  EXPECT_THAT(lines.end()[-2], testing::EndsWith("|101"));
  EXPECT_THAT(lines.back(), testing::EndsWith("|124"));
}

TEST_F(ShopLines, OneThatSomebodyHasDeletedIsToldOf) {
  ASSERT_NO_FATAL_FAILURE(Open());
  Type(u"QUANTITY", u"77");
  Others("DELETE FROM ORDER_LINES");
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_THAT(Save(), testing::ElementsAre(testing::HasSubstr("one of the lines is not found")));
  EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u);
}

TEST_F(ShopLines, AnUnfinishedOneHoldsNobodyUp) {
  ASSERT_NO_FATAL_FAILURE(Open());
  const uint32_t lines = siblings::FormGetLineCountU(list_);
  siblings::FormAppendLineF(list_);
  Type(u"PRODUCT_ID", u"999");
  for (const uint32_t key : {VK_TAB, VK_ESCAPE, VK_UP}) Press(key);
  EXPECT_EQ(siblings::FormGetCurLineU(list_), lines) << "it was empty again";

  siblings::FormAppendLineF(list_);
  Type(u"PRODUCT_ID", u"124");
  siblings::FormSetFocusF(Program().record_form);
  Save();
  EXPECT_EQ(siblings::FormWithFocusH(), list_);
  EXPECT_EQ(siblings::FormCurFldH(list_), FldGrpFindFldH(u"ORDERLINE", u"QUANTITY")) << "it is required";
}

TEST_F(ShopKeys, EscapeOnAPictureLeavesTheFieldThatWasTypedInAsItIs) {
  ASSERT_EQ(LogIn(u"PRODUCTS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  _FldS* price = FldGrpFindFldH(u"PRODUCT", u"PRICE");
  siblings::FormMakeFldCurF(Program().record_form, price, 0, siblings::kFormSelectAll, 0);
  driver::TypeText(u"9");
  driver::Click(driver::Find({.window_class = u"BLOBCTL"}), {5, 5});
  driver::PressKey(VK_ESCAPE);
  PrgMsgLoopB(false, false);
  EXPECT_EQ(Utf8(TrimLeft(TrimRight(price->value))), "9");
  EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u);
}

// Escape must not bring back the price that stood there before, be it the line's own or that of the line
// above.
TEST_F(ShopKeys, EscapeGivesALineThePriceBackThatItsProductHasProposed) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  siblings::Form* list = Program().list_form;
  _FldS* price = FldGrpFindFldH(u"ORDERLINE", u"PRICE");
  const auto type = [&](const char16_t* name, const char16_t* text, uint32_t key) {
    siblings::FormMakeFldCurF(list, FldGrpFindFldH(u"ORDERLINE", name), 0, siblings::kFormSelectAll, 0);
    driver::TypeText(text);
    driver::PressKey(key);
    PrgMsgLoopB(false, false);
  };
  siblings::FormSetFocusF(list);
  for (uint32_t line : {1, 2}) {
    const u16string former = price->value;
    type(u"PRODUCT_ID", line == 1 ? u"124" : u"125", VK_TAB);
    const u16string proposed = price->value;
    ASSERT_NE(proposed, former);
    type(u"PRICE", u"5", VK_ESCAPE);
    EXPECT_EQ(Utf8(price->value), Utf8(proposed));
    type(u"PRICE", u"1.23", VK_TAB);  // goes on to the next line
    ASSERT_EQ(siblings::FormGetCurLineU(list), line + 1);
  }
}

// Today's date is put into the order when it is saved.
TEST_F(ShopKeys, ASearchByAnEmptyFieldDoesNotHideWhatTheSaveHasPutThere) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  const auto enter = [](const char16_t* name) {
    siblings::FormMakeFldCurF(Program().record_form, FldGrpFindFldH(u"ORDER", name), 0,
                              siblings::kFormSelectAll, 0);
  };
  enter(u"ORDER_ID");
  driver::TypeText(u"9");
  driver::PressKey(VK_F1 + 2);
  PrgMsgLoopB(false, false);
  enter(u"CUSTOMER_ID");
  driver::TypeText(u"1020");
  PrgMsgLoopB(false, false);
  enter(u"ORDERED");
  boxes_->Answer({kAnswerYes});
  PrgProcessActionL(kActDirectSearch, 0);
  EXPECT_EQ(Boxes().size(), 1u);
  EXPECT_NE(Utf8(TrimLeft(TrimRight(FldGrpFindFldH(u"ORDER", u"ORDERED")->value))), "");
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
}

// The button belongs to the record's form. There the field that the user has left is still the current one.
TEST_F(ShopKeys, TheFindButtonAsksAboutAFieldThatWasLeftForTheList) {
  ASSERT_EQ(LogIn(u"SUPPLIERS", u"BEN"), kSuccess);
  const auto type = [](const char16_t* name, const char16_t* text) {
    siblings::FormMakeFldCurF(Program().record_form, FldGrpFindFldH(u"SUPPLIER", name), 0,
                              siblings::kFormSelectAll, 0);
    driver::TypeText(text);
    PrgMsgLoopB(false, false);
  };
  const struct {
    bool is_new;
    const char16_t *name, *field, *typed;
    int32_t answer;     // 0: there is no question
    const char* found;  // the only one that is stored with what was typed
  } kCases[] = {{false, u"", u"CITY", u"Roma", kAnswerYes, "4"},
                {false, u"", u"CITY", u"Leeds", kAnswerNo, "2"},
                {false, u"", u"SUPPLIER_ID", u"3", 0, "3"},
                {true, u"Carta Nova", u"CITY", u"Lund", kAnswerYes, "7"},
                {true, u"Carta Nova", u"CITY", u"Lyon", kAnswerNo, "1"},
                {true, u"", u"CITY", u"Firenze", 0, "3"}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(Utf8(c.typed));
    PrgProcessActionL(c.is_new ? kActNewRecord : MacroFindMacroByNameU(u"OPENING"), 0);
    if (*c.name) type(u"SUPPLIER_NAME", c.name);
    type(c.field, c.typed);
    driver::PressKey(VK_F1 + 5);
    PrgMsgLoopB(false, false);
    ASSERT_EQ(siblings::FormWithFocusH(), Program().list_form);
    if (c.answer) boxes_->Answer({c.answer});
    driver::Click(driver::Find({.window_class = u"BUTTON", .id = kActDirectSearch}), {5, 5});
    PrgMsgLoopB(false, false);
    EXPECT_EQ(Boxes().size(), c.answer ? 1u : 0u);
    const string condition = Utf8(c.field) + "='" + Utf8(c.typed) + "'";
    EXPECT_THAT(Rows(("SELECT SUPPLIER_ID FROM SUPPLIERS WHERE " + condition).c_str()),
                testing::ElementsAre(c.found));
    EXPECT_EQ(Utf8(TrimLeft(FldGrpFindFldH(u"SUPPLIER", u"SUPPLIER_ID")->Value().Text())), c.found);
  }
}

// What is typed after an action replaces the value, in the column where the user stands.
TEST_F(ShopKeys, AnActionLeavesTheFieldReadyForANewAnswer) {
  RegisterScripts();
  ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  _FldS* quantity = FldGrpFindFldH(u"ORDERLINE", u"QUANTITY");
  const auto type = [&](std::u16string_view text) {
    driver::TypeText(text);
    PrgMsgLoopB(false, false);
    return Utf8(TrimLeft(TrimRight(quantity->value)));
  };
  const auto enter_list = [&] {
    siblings::FormSetFocusF(Program().list_form);
    siblings::FormMakeFldCurF(Program().list_form, quantity, 0, siblings::kFormSelectAll, 0);
  };
  enter_list();
  type(u"1");
  FldChgChoiceListF(quantity, u"21,22");
  driver::QueueSteps({driver::step::SelectRow(kChoiceRows, 1), driver::step::Press(IDOK)});
  PrgProcessActionL(kActOpenChoices, 0);
  EXPECT_EQ(Utf8(TrimLeft(TrimRight(quantity->value))), "22");
  EXPECT_EQ(type(u"3"), "3");
  FldChgChoiceListF(quantity, u"");
  driver::PressKey('S', {VK_CONTROL});
  PrgMsgLoopB(false, false);

  PrgProcessActionL(kActNewRecord, 0);
  enter_list();
  ASSERT_EQ(siblings::FormGetLineCountU(Program().list_form), 0u);
  EXPECT_EQ(type(u"45"), "45");

  boxes_->Answer({kAnswerNo});
  PrgProcessActionL(kActNewRecord, 0);
  Boxes();
  _FldS* customer = FldGrpFindFldH(u"ORDER", u"CUSTOMER_ID");
  ASSERT_EQ(MacroCreateSMacroFromFldF(customer), kSuccess);
  siblings::FormMakeFldCurF(Program().record_form, customer, 0, siblings::kFormSelectAll, 0);
  driver::QueueSteps({driver::step::SetText(kValueAtLeast, u"1"), driver::step::Press(IDOK)});
  PrgProcessActionL(MacroFindNextMacroU(0), 0);
  ASSERT_GT(SboxGetNbOfCardIdUl(), 0u);
  EXPECT_FALSE(FldIsValNullB(customer));
  type(u"7");
  EXPECT_EQ(Utf8(TrimLeft(TrimRight(customer->value))), "7");
}

TEST_F(ShopKeys, EnterBeginsALineInAMemo) {
  ASSERT_EQ(LogIn(u"CUSTOMERS", u"BEN"), kSuccess);
  _FldS* note = FldGrpFindFldH(u"CUSTOMER", u"NOTE");
  siblings::FormMakeFldCurF(Program().record_form, note, 0, siblings::kFormSelectAll, 0);
  driver::TypeText(u"one");
  driver::PressKey(VK_RETURN);
  driver::TypeText(u"two");
  PrgMsgLoopB(false, false);
  EXPECT_EQ(siblings::FormCurFldH(Program().record_form), note);
  EXPECT_EQ(Utf8(TrimRight(note->value)), "one\rtwo");
}

TEST_F(ShopKeys, ATextStaysWhereNobodyCanSearchByIt) {
  ASSERT_EQ(LogIn(u"CUSTOMERS", u"BEN"), kSuccess);
  PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
  _FldS* note = FldGrpFindFldH(u"CUSTOMER", u"NOTE");
  siblings::FormMakeFldCurF(Program().record_form, note, 0, siblings::kFormSelectAll, 0);
  driver::TypeText(u"pays late");
  driver::PressKey(VK_F1 + 2);
  PrgMsgLoopB(false, false);
  EXPECT_THAT(Boxes(), testing::ElementsAre(testing::HasSubstr("The search can't be made.")));
  EXPECT_EQ(Utf8(TrimRight(note->value)), "pays late");
  EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u);
}

INSTANTIATE_TEST_SUITE_P(Seeds, Typist, testing::Range(0u, 6u));

}  // namespace
