// Somebody who presses keys, clicks and chooses commands at random in the sample's programs. He must meet no
// internal error, and the tables must hold what his forms show as saved. He reads some questions for longer
// than a commit waits, keeps searches beside a colleague who has one for each field, and may lose his rights
// while he types.
//
// For longer runs set RANDOM_USER_STEPS and RANDOM_USER_SEED. With RANDOM_USER_FAILURES=12 the database fails
// in one deed of twelve, and with RANDOM_USER_SHORTAGES=12 there is no more memory for one.
#include <optional>
#include <random>
#include <set>
#include <sstream>

#include "platform/test_hooks.h"
#include "sample/scripts.cpp"
#include "siblings/forms.h"
#include "tests/program/office_tables.h"
#include "tests/program/with_shop.h"
#include "tests/support/database_witness.h"
#include "tests/support/used_up_heap.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/macro.h"

namespace {

namespace driver = platform::driver;
using platform::Handle, platform::Utf8;
using namespace office;

// ---- What is shown, and what is stored

// Returns the same text for a value in program form and as the database gives it.
std::string Comparable(const Column& column, std::string value) {
  value.erase(value.find_last_not_of(" \t\r\n") + 1);
  if (!value.empty() && (column.IsNumber() || column.kind == kMoney || column.kind == kSum))
    return std::to_string(std::llround(100 * std::stod(value)));
  if (column.kind != kDate) return value;
  std::erase_if(value, [](char c) { return !isdigit(c); });
  return value.substr(0, 8);
}

std::string ShownRow(const Table& table, uint32_t line) {
  std::string row;
  for (const Column& column : table.ColumnsOnScreen())
    row += Comparable(column, GetValue(table.group, column.field, line)) + "|";
  return row;
}

// Returns the record as it is shown, then its lines.
Texts Shown(const ShopProgram& program) {
  Texts rows = {ShownRow(program.record, 0)};
  for (uint32_t line = 1; line <= siblings::FormGetLineCountU(Program().list_form); ++line) {
    const std::string row = ShownRow(program.lines, line);
    if (row.find_first_not_of('|') != row.npos) rows.push_back(row);
  }
  std::sort(rows.begin() + 1, rows.end());
  return rows;
}

void CollectUsable(Handle window, std::vector<Handle>& all) {
  if (!platform::IsWindowVisible(window) || !platform::IsWindowEnabled(window)) return;
  all.push_back(window);
  for (Handle child = platform::GetWindow(window, platform::GW_CHILD); child;
       child = platform::GetWindow(child, platform::GW_HWNDNEXT))
    CollectUsable(child, all);
}

std::u16string ClassOf(Handle window) {
  char16_t name[40] = {};
  platform::GetClassNameW(window, name, std::size(name));
  return name;
}

class RandomUser : public WithShop, public testing::WithParamInterface<uint32_t> {
 protected:
  // Each seed has its own mixture of program, language, kind of form and commit delay.
  void Start() {
    const bool is_french = seed_ % 2;
    UseLanguage(is_french ? 1 : 2);
    if (is_french) {
      UseNumberLocale(u"€", u',', u' ');
      UseDateLocale(2, u'/', u':');
    }
    if (seed_ % 5 == 4) {
      ASSERT_EQ(siblings::DbRunScript(
                    kRepository,
                    "DELETE FROM APPCTL; UPDATE APPQUEST SET QUPOSX=2,ANSPOSX=18,"
                    "QUPOSY=1+ROWID%12,ANSPOSY=1+ROWID%12 WHERE GRPNAME IN(SELECT APPDEFQV FROM SYSTAPP)"),
                u"");
    }
    // The right to save ends soon after the day has begun, which is at 02:40.
    if (seed_ % 4 == 1) {
      ASSERT_EQ(siblings::DbRunScript(kRepository,
                                      "UPDATE PROTASSIGN SET TIMEEND='1980-01-01 02:42:00' WHERE "
                                      "ENTRYID IN('CLERK','MANAGER')"),
                u"");
    }
    ASSERT_EQ(siblings::DbRunScript(
                  kRepository,
                  "INSERT OR IGNORE INTO APPMACRO SELECT 'SHOP','',A.APPNAME,T.LANGUE,'$'||T.QUDESC,T.QUDESC,"
                  "5,2,'CLEO','','',0,'' FROM SYSTQUESTTXT T,SYSTAPP A WHERE T.QUDESC IS NOT NULL"),
              u"");
    RegisterScripts();
    ASSERT_EQ(LogIn(program_.name, user_), kSuccess);
    ASSERT_THAT(Boxes(), testing::IsEmpty());
    boxes_.reset();
    CurrentProgram()->commit_delay = seed_ % 3 == 2 ? 4 : 0;
    SboxShowWndF(seed_ % 8 < 4);
  }

  void Work() {
    driver::SetModalHook([&](const driver::ModalInfo& modal) {
      no_memory_.reset();
      ++modals_;
      if (Below(4) == 0) platform::MoveClock(5000);
      Note("opens " + Utf8(modal.title) + ": " + Utf8(modal.text));
      if (modal.text.find(u"\nModule = ") != modal.text.npos) Fail("an internal error");
    });
    driver::SetIdleHook([&] {
      const bool was_short = no_memory_.has_value();  // the program must get its reserve back
      no_memory_.reset();
      Act();
      if (!shortages_ || was_short || Below(shortages_)) return;
      Note("memory is used up");
      no_memory_.emplace();
    });
    driver::PressKey(platform::VK_F1 + 4);  // every program's first search
    while (steps_ < last_step_ && PrgMsgLoopB(true, true)) {
      platform::Message waiting;
      if (platform::PeekMessageW(waiting, nullptr, 0, 0, platform::PM_NOREMOVE)) continue;
      no_memory_.reset();
      CheckTypedWork();
      CheckRecord();
    }
    no_memory_.reset();
    driver::SetIdleHook({});
    driver::SetModalHook({});
  }

 private:
  uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % std::max<size_t>(limit, 1)); }
  int32_t Between(int32_t least, int32_t limit) { return least + static_cast<int32_t>(Below(limit - least)); }
  template <class T>
  T OneOf(const std::vector<T>& all) {
    return all[Below(all.size())];
  }

  void Note(const std::string& deed) { diary_ += "\n  " + deed; }
  void Fail(const std::string& what) {
    if (!HasFailure()) {
      ADD_FAILURE() << "seed " << seed_ << ", step " << steps_ << ": " << what << "\n  ..."
                    << diary_.substr(diary_.size() - std::min<size_t>(diary_.size(), 700));
    }
    last_step_ = std::min(last_step_, steps_);
  }

  Texts StoredRows(const Table& table, const std::string& key) {
    Texts rows;
    for (const Column& column : table.ColumnsOnScreen()) {
      const std::string query = std::string("SELECT IFNULL(") + column.name + ",'') FROM " + table.name +
                                " WHERE " + program_.record.columns[0].name + "='" + key + "' ORDER BY ROWID";
      const Texts values = Rows(query.c_str());
      rows.resize(values.size());
      for (size_t i = 0; i < values.size(); ++i) rows[i] += Comparable(column, values[i]) + "|";
    }
    std::ranges::sort(rows);
    return rows;
  }

  // Compares a record that counts as unchanged with its table: it has just been read, saved or restored.
  void CheckRecord() {
    if (DbConnIsWorkB(DbDataConnH()) || SboxGetNbOfCardIdUl() == 0 || Program().record_is_missing ||
        PrgChkIfAnyChgF(nullptr, 0))
      return;
    const Texts shown = Shown(program_);
    if (shown == std::exchange(checked_, shown)) return;
    const std::string key = GetValue(program_.record.group, program_.record.columns[0].field);
    Texts stored = StoredRows(program_.record, key);
    std::ranges::copy(StoredRows(program_.lines, key), std::back_inserter(stored));
    if (shown != stored)
      Fail(testing::PrintToString(shown) + " is stored as " + testing::PrintToString(stored));
  }

  // Checks that he is asked before a record goes with what he has typed and could have saved.
  void CheckTypedWork() {
    struct Place {
      uint32_t row, rows;
      bool is_missing;
      bool operator==(const Place&) const = default;
    };
    static Place former;
    const Place now = {SboxGetCurPosUl(), SboxGetNbOfCardIdUl(), Program().record_is_missing};
    const bool is_disturbed = failures_ || shortages_;
    if (owes_question_ && !is_disturbed && now != former && now.rows != former.rows + 1 &&
        modals_ == modals_before_)
      Fail("typed work was lost without a question: from row " + std::to_string(former.row) + " of " +
           std::to_string(former.rows) + " to row " + std::to_string(now.row) + " of " +
           std::to_string(now.rows));
    former = now;
    modals_before_ = modals_;
    // The field that he is in, and a number that the database gives, may be typed to search by them.
    _FldS* key = FldGrpGetNPrimKeyFldH(program_.record.group, 1);
    owes_question_ = !now.is_missing && Program().typing.could_be_saved && !FldIsValChgB(key) &&
                     PrgChkIfAnyChgF(siblings::FormCurFldH(siblings::FormWithFocusH()), 0);
  }

  // ---- Deeds. Each leaves a message in the queue.

  void Press(uint32_t key, uint32_t with = 0) {
    Note("key " + std::to_string(key) + " with " + std::to_string(with));
    with ? driver::PressKey(key, {with}) : driver::PressKey(key);
  }

  void PressAnyKey() {
    using namespace platform;
    if (Below(8) == 0)
      return Press(OneOf<uint32_t>({'C', 'V', 'X', 'Z', 'S', 'N', VK_END, VK_NEXT}), VK_CONTROL);
    if (Below(30) == 0) return Press('A' + Below(26), VK_MENU);
    if (Below(5) == 0) return Press(VK_F1 + Below(10));
    const auto key =
        OneOf<uint32_t>({VK_TAB, VK_TAB, VK_TAB, VK_RETURN, VK_UP, VK_DOWN, VK_LEFT, VK_RIGHT, VK_HOME,
                         VK_END, VK_PRIOR, VK_NEXT, VK_DELETE, VK_BACK, VK_INSERT, VK_ESCAPE, VK_SPACE});
    Press(key, Below(6) ? 0u : VK_SHIFT);
  }

  void Type() {
    std::u16string text = platform::Utf16(std::to_string(Below(2) ? Between(1, 10) : Between(100, 140)));
    if (Below(2)) {
      text = OneOf<std::u16string>({u"1.5", u"2,25", u"-1", u"0", u"%a%", u"é'\"", u"P", u"2024/02/29",
                                    u"31/12/2023", u"99999999999999999", u"%s%n:X", u"€漢", u"NAME", u"1=1",
                                    std::u16string(70, u'w')});
    }
    if (Below(2)) {
      Press(platform::VK_HOME);
      Press(platform::VK_END, platform::VK_SHIFT);
    }
    Note("type " + Utf8(text));
    driver::TypeText(text);
    if (Below(2)) Press(platform::VK_TAB);
  }

  void UseMouse(Handle top, bool on_button) {
    std::vector<Handle> all;
    CollectUsable(top, all);
    if (on_button)
      std::erase_if(all, [](Handle one) { return !platform::EqualNoCase(ClassOf(one), u"BUTTON"); });
    if (all.empty()) return Press(platform::VK_ESCAPE);
    const Handle window = OneOf(all);
    platform::Rect area;
    platform::GetClientRect(window, area);
    const platform::Point place = {Between(0, area.right), Between(0, std::min(area.bottom, 150))};
    const uint32_t how = Below(10);
    Note("mouse " + std::to_string(how) + " on " + Utf8(ClassOf(window)));
    if (how > 2 || on_button) return driver::Click(window, place);
    if (how == 2) return driver::DoubleClick(window, place);
    driver::MoveMouse(window, place);
    if (how == 1) return driver::TurnWheel(Below(2) ? 2 : -2);
    driver::HoldButton();
    driver::MoveMouse(window, {place.x + Between(-100, 100), place.y + Between(-100, 100)});
    driver::ReleaseButton();
  }

  // Chooses a command that is not grey; those of the daily work come more often.
  void ChooseCommand() {
    const Handle bar = platform::GetMenu(main_window_);
    for (int32_t i = 0; i < platform::GetMenuItemCount(bar); ++i)
      PrgOnInitMenuPopupV(main_window_, platform::GetSubMenu(bar, i));
    const std::set<uint32_t> daily = {kActInsertRecord, kActUpdateRecord, kActDeleteRecord, kActUndoRecord,
                                      kActNewRecord,    kActDeleteLine,   kActInsertLine,   kActRestoreField,
                                      kActDirectSearch, kActNextRow};
    std::vector<uint32_t> commands;
    std::istringstream entries(driver::PrintMenu(bar));
    for (std::string entry; std::getline(entries, entry);) {
      if (entry.ends_with(" checked")) entry.erase(entry.rfind(' '));
      const uint32_t id = atoi(entry.c_str() + entry.rfind(' ') + 1);
      if (id >= kActAbout)
        commands.insert(commands.end(), id == kActUpdateRecord ? 30 : daily.contains(id) ? 8 : 1, id);
    }
    const uint32_t id = OneOf(commands);
    Note("command " + std::to_string(id));
    ::PostMessageW(main_window_, WM_COMMAND, id, 0);
  }

  void KeepSearch() {
    const Column& column = OneOf(program_.record.ColumnsOnScreen());
    Note("keeps a search by " + Utf8(column.field));
    _FldS* field = FldGrpFindFldH(program_.record.group, column.field);
    ResultCode result = MacroCreateSMacroFromFldF(field);
    if (!result)
      result = MacroSaveAMacroInVltF(MacroFindNextMacroU(0), program_.name, kMacroScopeUser, user_);
    if (result && !failures_ && !shortages_) Fail("the search is not kept");
  }

  // Makes the next database call of one kind fail, or one soon after it.
  void PlanFailure() {
    using siblings::DbOperation;
    const auto operation =
        OneOf<DbOperation>({DbOperation::kExecute, DbOperation::kFetch, DbOperation::kCommit});
    const bool loses = operation != DbOperation::kFetch && Below(2);
    Note("the database fails: " + std::to_string(static_cast<int>(operation)) +
         (loses ? ", losing all" : ""));
    siblings::DbTest().failures = {{operation, Below(4), {kSqlExecuteError, 13, u"disk full"}, loses}};
  }

  // Does something at random. This is called whenever the program would wait, also in dialogs, menus and
  // memos.
  void Act() {
    if (++steps_ == last_step_ + 2000) {
      Fail("no way out of\n" + driver::PrintTree());
      platform::PostQuitMessage(1);
    }
    if (failures_ && Below(failures_) == 0) PlanFailure();
    const Handle active = driver::ActiveWindow();
    if (!platform::IsWindowEnabled(active)) Fail("no window takes the keys");
    const bool is_free = platform::IsWindowEnabled(main_window_);
    const uint32_t dice = Below(100);
    if (!is_free && dice < 35) return UseMouse(active, true);
    if (active != main_window_ && dice < 45) {
      Note("close");
      ::PostMessageW(active, WM_SYSCOMMAND, platform::SC_CLOSE, 0);
      return;
    }
    if (dice < 22) return ChooseCommand();
    if (dice < 50) return Type();
    if (dice < 65) return UseMouse(active, false);
    if (dice == 65 && is_free) ::MoveWindow(main_window_, 0, 0, Between(200, 1024), Between(150, 768), true);
    if (dice == 66) platform::MoveClock(5000);
    if (dice == 68 && is_free) KeepSearch();
    if (dice == 67) {
      driver::ActivateProcess(false);
      driver::ActivateProcess(true);
    }
    PressAnyKey();
  }

  const uint32_t seed_ = FromEnvironment("RANDOM_USER_SEED", 0) + GetParam();
  const ShopProgram& program_ = *std::array{&kOrders, &kOrders, &kSuppliers, &kProducts}[seed_ / 2 % 4];
  const char16_t* const user_ = seed_ % 7 == 6 ? u"ANNA" : u"BEN";
  std::mt19937 random_{seed_};
  uint32_t steps_ = 0, last_step_ = FromEnvironment("RANDOM_USER_STEPS", 400);
  const uint32_t failures_ = FromEnvironment("RANDOM_USER_FAILURES", 0),
                 shortages_ = FromEnvironment("RANDOM_USER_SHORTAGES", 0);
  std::optional<UsedUpHeap> no_memory_;  // lasts until the next deed
  std::string diary_;
  Texts checked_;
  uint32_t modals_ = 0, modals_before_ = 0;
  bool owes_question_ = false;
};

TEST_P(RandomUser, MeetsNoInternalErrorAndLosesNothing) {
  ASSERT_NO_FATAL_FAILURE(Start());
  Work();
  EXPECT_THAT(driver::Complaints(), testing::IsEmpty());
  EXPECT_THAT(Rows("PRAGMA foreign_key_check"), testing::IsEmpty());
  EXPECT_THAT(Rows("SELECT ORDER_ID FROM ORDERS O WHERE ABS(IFNULL(TOTAL,0)-"
                   "(SELECT TOTAL(QUANTITY*PRICE) FROM ORDER_LINES WHERE ORDER_ID=O.ORDER_ID))>0.006"),
              testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomUser, testing::Range(0u, 8u));

}  // namespace
