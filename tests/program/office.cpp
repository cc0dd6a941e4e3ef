// In this office, users of the real shop, each a process of his own, work on one database. What each of them
// has typed and saved, and nothing else, must be there at the end of the day.
//
// Beside the shop's tables stand plain ones (office_tables.h), in which each deed does what its user means by
// it. The users take turns, deed by deed, so that a seed repeats the day; and as soon as nothing waits for
// its commit, both must be the same.
//
// OFFICE_SEED takes other days, and OFFICE_DEEDS longer ones. With OFFICE_FREE=1 nobody waits for his turn:
// each has records of his own, and columns and lines of his own in those that they share.
#include <sys/wait.h>

#include <random>

#include "platform/test_hooks.h"
#include "resources/sql_macros.h"
#include "sample/scripts.h"
#include "sample/values.h"
#include "siblings/forms.h"
#include "tests/program/office_tables.h"
#include "tests/program/worker.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/macro.h"

namespace {

namespace driver = platform::driver;
using namespace office;

struct Person {
  const char* name;  // all that he types begins with its first letter
  const char16_t* login;
  bool is_manager;
};
constexpr Person kStaff[] = {{"Anna", u"ANNA", false}, {"Ben", u"BEN", true}, {"Cleo", u"BEN", true}};
constexpr uint32_t kUsers = std::size(kStaff);

class Office : public Worker, public testing::WithParamInterface<uint32_t> {
 protected:
  // ---- The day

  // Lets the users work in turn. Each gets "t" on his line for a turn, or "o" while others have work pending,
  // "w" to wait and "e" for the end. They answer with "+", or with "p" while their own work is pending.
  void SpendDay() {
    random_.seed(seed_);
    WriteMeantTables();
    std::vector<User> users;
    for (uint32_t number = 0; number < kUsers; ++number) {
      users.push_back(Hire([&](int line) {
        number_ = number;
        SpendSessions(line);
      }));
      Hear(users.back());  // he has started
    }
    if (is_free_) {
      const uint32_t turns = deeds_ / kUsers;
      for (User& user : users) Tell(user, string(turns, 't'));
      for (uint32_t turn = 0; turn < turns; ++turn)
        for (User& user : users) Hear(user);
    }
    size_t at_work = 0;
    string answers(users.size(), '+');
    for (uint32_t deed = 0; !is_free_ && deed < deeds_ && answers[at_work] && !HasFailure(); ++deed) {
      // Who has work pending mostly goes on: he is in the way of the others.
      if (answers[at_work] == '+' || Below(3) == 0) at_work = Below(users.size());
      answers[at_work] = '+';
      Tell(users[at_work], answers.find('p') == string::npos ? "t" : "o");
      answers[at_work] = Hear(users[at_work]);
      // Comparing takes a while on the server.
      if (answers == string(users.size(), '+') && (!server::IsInUse() || deed % 20 == 0)) Compare();
    }
    for (User& user : users) {
      Tell(user, "w");
      Hear(user);
    }
    for (User& user : users) {
      Tell(user, "e");
      EXPECT_EQ(Dismiss(user), 0) << "a user has not come to the end of his day";
    }
    if (!HasFailure()) Compare();
    if (HasFailure()) std::printf("The day of seed %u:\n%s", seed_, Diary().c_str());
  }

  // Runs one session after the other, each in a process of its own. A session may end with SIGTERM, in the
  // middle of the day.
  [[noreturn]] void SpendSessions(int line) {
    for (uint32_t session = 0;; ++session) {
      const pid_t process = Fork();
      if (process == 0) {
        random_.seed((seed_ * 10 + number_ + 1) * 1000 + session);
        texts_ = 1000 * session;
        Arrive();
        Answer(line, '+');  // ends the turn in which the last session has ended
        Work(line);
        std::_Exit(0);
      }
      int status = 0;
      waitpid(process, &status, 0);
      if (!WIFSIGNALED(status) || WTERMSIG(status) != SIGTERM) std::_Exit(status != 0);
    }
  }

  // Looks until the file can be read: another user's deed may lock it.
  static Texts Patiently(const std::function<Texts()>& look) {
    Texts rows;
    do rows = look();
    while (rows == Texts{"database is locked"});
    return rows;
  }
  static Texts Stored(const Table& table, const string& condition = {}) {
    return Patiently([&] { return Rows((SelectionOf(table) + condition).c_str()); });
  }
  // Returns the rows that the user should see, with his own work that may still wait for its commit.
  Texts Meant(const Table& table, const string& condition = {}) {
    const string selection = "SELECT * FROM " + string(table.name) + condition;
    const string query = pending_ ? "BEGIN;" + pending_() + selection + ";ROLLBACK" : selection;
    return Patiently([&] { return siblings::DbLookFromOutside(kMeant, query.c_str()); });
  }

  void WriteMeantTables() {
    string script;
    for (const Table* table : kTables) {
      script += "CREATE TABLE " + string(table->name) + "(";
      for (const Column& column : table->columns)
        script += (&column == &table->columns[0] ? "" : ",") + string(column.name);
      script += ");";
      for (const string& row : Stored(*table)) script += Insertion(*table, Split(row));
    }
    ASSERT_EQ(siblings::DbRunScript(kMeant, script), u"");
  }

  void Compare() {
    for (const Table* table : kTables) {
      Texts stored = Stored(*table), meant = Meant(*table), wrong, missing;
      std::ranges::sort(stored);
      std::ranges::sort(meant);
      std::ranges::set_difference(stored, meant, std::back_inserter(wrong));
      std::ranges::set_difference(meant, stored, std::back_inserter(missing));
      EXPECT_EQ(wrong, missing) << table->name << ": stored, and meant";
    }
    EXPECT_THAT(
        Rows(
            "SELECT ORDER_ID,TOTAL FROM ORDERS O WHERE ABS(COALESCE(TOTAL,0)-"
            "(SELECT COALESCE(SUM(QUANTITY*PRICE),0) FROM ORDER_LINES L WHERE L.ORDER_ID=O.ORDER_ID))>0.006"),
        testing::IsEmpty())
        << "totals that are not those of the lines";
  }

  string Diary() const {
    std::ifstream file(folder_ / "diary");
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // ---- A user at work

  void Note(const string& deed) override {
    std::ofstream(folder_ / "diary", std::ios::app) << "  " << Me().name << " " << deed << std::endl;
  }
  void Expect(bool is_so, const string& what) override {
    if (is_so) return;
    Note("FAILS: " + what + "\n  boxes: " + testing::PrintToString(Boxes()) + "\n  shown: " + Print(Shown()) +
         "\n  known: " + Print(record_));
    std::_Exit(1);
  }
  static string Print(const Record& record) {
    string text = testing::PrintToString(record.head.now);
    for (const Row& line : record.lines) text += testing::PrintToString(line.now);
    return text;
  }

  const Person& Me() const { return kStaff[number_]; }

  void Work(int line) {
    for (char turn; read(line, &turn, 1) == 1;) {
      if (turn == 'e') return GoHome();
      others_have_work_ = turn == 'o';
      turn == 'w' ? driver::AdvanceClock(5000) : Act(*this, kDeeds);
      if (is_free_ && pending_) driver::AdvanceClock(1000);  // others wait for his commit
      Settle();
      const Texts boxes = Boxes();
      Expect(boxes.empty(), "He didn't expect this: " + testing::PrintToString(boxes));
      Expect(!record_.IsShown() || IsSame(Shown(), record_), "The screen doesn't show what he has typed.");
      Expect(!record_.IsShown() || record_.HasChanged() || record_.is_touched ||
                 PrgChkIfAnyChgF(nullptr, 0) == 0,
             "He would be asked to save, and has changed nothing.");
      Answer(line, pending_ ? 'p' : '+');
    }
  }

  void Arrive() {
    program_ = kPrograms[Below(std::size(kPrograms) - !Me().is_manager)];  // only these change suppliers
    if (seed_ % 2) program_ = &kOrders;  // on such a day there is much to sell
    RegisterScripts();
    added_last_.clear();
    Note("starts " + platform::Utf8(program_->name));
    if (!is_free_) {
      _CatEntryS entry = Entry(u"SHOP", kData, u"TIMEOUT=200");
      entry.connection_type = kDataConnection;
      EnvDeleteMemCatEntryF(u"SHOP");
      EnvCreateMemCatEntryF(&entry);
    }
    Expect(LogIn(program_->name, Me().login) == kSuccess, "He cannot start.");
    CurrentProgram()->commit_delay = OneOf({0, 4});
    PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
    Look();
  }
  void GoHome() {
    Note("goes home");
    while (!Close()) continue;
    EndProgram();
    Settle();
  }

  // ---- What he sees

  Texts ShownRow(const Table& table, const string& key, uint32_t line) {
    Texts row;
    for (const Column& column : table.columns)
      row.push_back(column.field ? Plain(column, GetValue(table.group, column.field, line)) : key);
    return row;
  }
  static bool IsBlank(const Texts& line) { return line[1].empty() && line[2].empty(); }
  Record Shown() {
    Record record;
    record.head.now = ShownRow(program_->record, {}, 0);
    for (uint32_t line = 1; program_->lines.group && line <= siblings::FormGetLineCountU(Program().list_form);
         ++line)
      record.lines.push_back({{}, ShownRow(program_->lines, record.head.now[0], line)});
    // An empty line may still wait for what he types.
    std::erase_if(record.lines, [](const Row& line) { return IsBlank(line.now); });
    record.head.read = record.head.now;
    for (Row& row : record.lines) row.read = row.now;
    return record;
  }

  // Returns whether two records look the same on the screen, whatever the order of their lines.
  static bool IsSame(const Record& one, const Record& other) {
    const auto rows = [](const Record& record) {
      std::vector<Texts> all;
      for (const Row& line : record.lines) {
        if (!line.now.empty()) all.push_back(line.now);
      }
      std::ranges::sort(all);
      all.push_back(record.head.now);
      return all;
    };
    return rows(one) == rows(other);
  }

  // Takes in what is shown after a move: another record, as the tables hold it now, or an empty form.
  void Look() {
    Settle();
    is_stale_ = false;
    record_ = Shown();
    const string key = record_.head.now[0];
    if (key.empty()) {
      record_ = {};
      return;
    }
    Record meant = MeantRecord(key);
    // A user who has just added the record writes it into the plain tables a moment later.
    const auto is_awaited = [&] { return IsMine() ? !IsSame(record_, meant) : meant.head.now.empty(); };
    for (int wait = 0; is_free_ && is_awaited() && wait < 100; ++wait) {
      usleep(20'000);
      meant = MeantRecord(key);
    }
    Expect(!IsMine() || IsSame(record_, meant), "The record isn't shown as it is: " + Print(meant));
  }
  Record MeantRecord(const string& key) {
    Record meant;
    for (const string& row : Meant(program_->record, KeyCondition(program_->record, {key})))
      meant.head.now = Split(row);
    if (!HasLines()) return meant;
    for (const string& row : Meant(program_->lines, KeyCondition(program_->lines, {key})))
      meant.lines.push_back({{}, Split(row)});
    return meant;
  }
  // Returns whether nobody else changes the record meanwhile.
  bool IsMine() const { return !is_free_ || record_.is_new || Owner() == number_; }
  // Returns whether nobody else changes that column, or the line with that key.
  bool IsMine(size_t column) const { return IsMine() || (Owner() == kUsers && column % kUsers == number_); }
  bool IsMine(const string& line) const { return IsMine(static_cast<size_t>(line.back())); }
  // Returns the record's owner, or kUsers for one that all share.
  size_t Owner() const { return std::stoul(record_.head.now[0]) % (kUsers + 1); }
  bool HasLines() const { return program_->lines.group; }

  // ---- What it means

  // Returns the statements that the plain tables get once the database has what he has saved.
  string Changes(const Table& table, const Row& row) {
    if (!row.HasChanged()) return {};
    if (row.read.empty()) return Insertion(table, row.now);
    const string condition = KeyCondition(table, {row.read.begin(), row.read.begin() + table.keys});
    if (row.now.empty()) return "DELETE FROM " + string(table.name) + condition + ";";
    string values;
    for (size_t i = 0; i < row.now.size(); ++i) {
      if (row.now[i] != row.read[i])
        values += (values.empty() ? " SET " : ",") + string(table.columns[i].name) + "=" + Quoted(row.now[i]);
    }
    return "UPDATE " + string(table.name) + values + condition + ";";
  }
  bool IsPossible(const Table& table, const Row& row) {
    if (row.read.empty() && (row.now.empty() || IsNumbered(table))) return true;
    const Texts& known = row.read.empty() ? row.now : row.read;
    const bool is_there =
        !Meant(table, KeyCondition(table, {known.begin(), known.begin() + table.keys})).empty();
    return is_there != row.read.empty();
  }

  // Returns whether a new line gets another number where somebody has taken the one on the screen.
  static bool IsNumbered(const Table& lines) { return !lines.columns[1].IsTyped(); }
  // Gives new lines free numbers. They are written after the deletions, from top to bottom.
  void TakeFreeNumbers(Record& record) {
    if (record.is_new || !HasLines() || !IsNumbered(program_->lines)) return;
    std::set<int> taken;
    for (const string& line : Meant(program_->lines, KeyCondition(program_->lines, {record.head.now[0]})))
      taken.insert(std::stoi(Split(line)[1]));
    for (const Row& row : record.lines)
      if (row.now.empty() && !row.read.empty()) taken.erase(std::stoi(row.read[1]));
    for (Row& row : record.lines) {
      if (!row.read.empty() || row.now.empty()) continue;
      if (taken.contains(std::stoi(row.now[1]))) row.now[1] = std::to_string(*taken.rbegin() + 1);
      taken.insert(std::stoi(row.now[1]));
    }
  }

  // Returns whether somebody has deleted a customer, product or supplier that the record names.
  bool NamesMissingOne(const Record& record) {
    const auto does = [&](const Table& table, const Row& row) {
      for (size_t i = 0; i < row.now.size(); ++i) {
        const Column& column = table.columns[i];
        if (column.kind != kReference || row.now[i].empty()) continue;
        const Table& others = ReferredTable(column);
        if (Meant(others, KeyCondition(others, {row.now[i]})).empty()) return true;
      }
      return false;
    };
    return does(program_->record, record.head) ||
           std::ranges::any_of(record.lines, [&](const Row& row) { return does(program_->lines, row); });
  }

  void Settle() {
    if (!DbConnIsWorkB(DbDataConnH())) BookPendingWork();
  }
  void BookPendingWork() {
    changes_many_ = false;
    if (!pending_) return;
    const std::function<string()> statements = std::exchange(pending_, {});
    const string script = statements();
    std::u16string refusal;
    do refusal = siblings::DbRunScript(kMeant, script);
    while (refusal == u"database is locked");
    Expect(refusal.empty(), "The plain tables refuse it: " + platform::Utf8(refusal));
  }

  string Changes(const Record& record) {
    string statements = Changes(program_->record, record.head);
    // A new line may have the number of one that he has deleted.
    for (const bool is_new : {false, true})
      for (const Row& row : record.lines)
        if (row.read.empty() == is_new) statements += Changes(program_->lines, row);
    return statements;
  }
  // Returns the record as a new one, with the number that the database has given it.
  static Record AsNew(Record record, const string& key) {
    record.head.now[0] = key;
    record.head.read.clear();
    std::erase_if(record.lines, [](const Row& row) { return row.now.empty(); });
    for (Row& row : record.lines) {
      row.now[0] = key;
      row.read.clear();
    }
    return record;
  }
  // Finds the number of the record that he has added, by a text that he has typed: somebody else may have
  // copied the record since.
  string KeyOf(const Record& record) {
    for (size_t i = 0; i < record.head.now.size(); ++i) {
      const Column& column = program_->record.columns[i];
      if (column.kind != kText && column.kind != kMemo) continue;
      const Texts found =
          Stored(program_->record, " WHERE " + string(column.name) + "=" + Quoted(record.head.now[i]) +
                                       " ORDER BY " + program_->record.columns[0].name);
      Expect(found.size() == 1 || (is_free_ && !found.empty()), "What was reported as saved isn't there.");
      return Split(found[0])[0];
    }
    return {};
  }

  // Returns whether he has typed over a value that somebody else has changed since he read the row. The
  // program tells him of it once, so `row.read` gets the new value. A row that gets another key is written
  // whole, without that.
  bool ReplacesNews(const Table& table, Row& row) {
    if (row.read.empty() || row.now.empty()) return false;
    const Texts key(row.read.begin(), row.read.begin() + table.keys);
    const Texts rows = std::equal(key.begin(), key.end(), row.now.begin())
                           ? Meant(table, KeyCondition(table, key))
                           : Texts();
    bool has_news = false;
    for (size_t i = 0; i < row.now.size() && !rows.empty(); ++i) {
      const string theirs = Split(rows[0])[i];
      if (!row.typed.contains(i) || row.now[i] == row.read[i]) continue;
      if (theirs == row.read[i] || theirs == row.now[i]) continue;
      has_news = true;
      row.read[i] = theirs;
    }
    return has_news;
  }
  bool ReplacesNews() {
    return ReplacesNews(program_->record, record_.head) ||
           std::ranges::any_of(record_.lines, [&](Row& row) { return ReplacesNews(program_->lines, row); });
  }

  // Returns whether rows are in his way that others have changed, and may still take back.
  bool MustWait(const Texts& boxes) const {
    const string text = testing::PrintToString(boxes);
    return others_have_work_ &&
           (text.find("lock timeout") != string::npos || text.find("database is locked") != string::npos);
  }

  // Takes in that the record is saved, or why it isn't.
  bool TakeSaved(const Texts& boxes, const Record& record) override {
    const Record known = record_;
    const bool has_news = !is_free_ && ReplacesNews();
    if (boxes.size() == 1 && boxes[0].starts_with("Somebody else has changed ")) {
      Note("is told " + boxes[0]);
      Expect(has_news || is_free_, "Nobody else has.");
      return false;
    }
    record_ = known;
    Expect(!has_news || !boxes.empty(), "He has wiped out what somebody else has typed, and isn't told.");
    if (!boxes.empty()) {
      Note("is told " + testing::PrintToString(boxes));
      bool is_possible = record.is_new || IsPossible(program_->record, record.head);
      for (const Row& row : record.lines)
        is_possible = is_possible && (!row.HasChanged() || IsPossible(program_->lines, row));
      Expect(!is_possible || NamesMissingOne(record) || MustWait(boxes) || is_free_,
             "There is no reason to refuse it.");
      return false;
    }
    BookPendingWork();  // the next save commits that work
    TakeFreeNumbers(record_);
    pending_ = [this, record = record_] {
      if (!record.is_new) return Changes(record);
      added_last_ = KeyOf(record);
      return Changes(AsNew(record, added_last_));
    };
    return true;
  }

  // ---- Deeds. Each returns whether there was something to do.

  siblings::Form* FormOf(const Table& table) const {
    return &table == &program_->lines ? Program().list_form : Program().record_form;
  }
  static _FldS* FieldOf(const Table& table, const Column& column) {
    return FldGrpFindFldH(table.group, column.field);
  }
  void Type(const Table& table, const Column& column, const string& text) {
    Note(text.empty() ? string("empties ") + column.name : "types " + text + " into " + column.name);
    TypeInto(FormOf(table), FieldOf(table, column), text);
  }

  // Returns any other value for the column, and in `typed` how the user writes it.
  string AnotherValue(const Column& column, const Row& row, size_t index, string& typed) {
    for (;;) {
      const uint32_t number = 1 + Below(column.limit);
      string value = typed = std::to_string(number);
      if (column.kind == kReference) {
        const Texts rows = Meant(ReferredTable(column));
        value = typed = Split(rows[Below(rows.size())])[0];
      }
      if (column.kind == kMoney)
        typed = std::to_string(number / 100) + "." + std::to_string(100 + number % 100).substr(1);
      if (column.kind == kDate) {
        value = std::to_string(20250101 + Below(28));
        typed = value.substr(0, 4) + "/" + value.substr(4, 2) + "/" + value.substr(6);
      }
      if (column.kind == kText || column.kind == kMemo)
        typed = value = column.IsOptional() && !record_.is_new && Below(8) == 0
                            ? ""
                            : Me().name[0] + std::to_string(++texts_);
      if (column.kind == kChoice) typed = value = column.choices[Below(column.choices.size())];
      if (value != row.now[index] && (row.read.empty() || value != row.read[index])) return value;
    }
  }
  // Changes a value of the row. He doesn't always leave the field, but where that brings other values.
  void Fill(const Table& table, Row& row, size_t index) {
    const Column& column = table.columns[index];
    row.typed.insert(index);
    string typed, value = column.kind == kReference && Below(4) == 0 ? Choose(table, column) : "";
    if (value.empty() || value == row.now[index] || (!row.read.empty() && value == row.read[index])) {
      value = AnotherValue(column, row, index, typed);
      Type(table, column, typed);
    }
    if ((column.kind == kReference && !is_hasty_) || Below(3)) Press(platform::VK_TAB);
    row.now[index] = value;
  }
  // Chooses a value from the list of choices.
  string Choose(const Table& table, const Column& column) {
    const uint32_t steps = 1 + Below(9);
    GoTo(FormOf(table), FieldOf(table, column));
    for (uint32_t step = 0; step < steps; ++step) driver::QueueSteps({driver::step::Key(platform::VK_DOWN)});
    driver::QueueSteps({driver::step::Key(platform::VK_RETURN)});
    Press(platform::VK_F1 + 3);
    const string key = Plain(column, GetValue(table.group, column.field));
    Note("chooses " + key + " for " + column.name);
    const Table& others = ReferredTable(column);
    Expect(is_free_ || !Meant(others, KeyCondition(others, {key})).empty(), "There is no such record.");
    return key;
  }

  bool Search() {
    const Table& table = program_->record;
    const size_t index = Below(2) ? 0 : Below(table.columns.size());
    const Column& column = table.columns[index];
    if (column.kind == kMemo || column.kind == kMoney || column.kind == kChoice || column.kind == kDate)
      return false;
    if (record_.IsShown() && record_.head.read[index] != record_.head.now[index]) return false;
    string text = OneOf<const char*>({"%a%", "%e%", "Zz%"});
    if (column.IsNumber()) {
      const Texts rows = Meant(table);
      text = Split(rows[Below(3)])[index];  // all work on the oldest records, so that they meet there
    }
    if (text.empty()) return false;
    Type(table, column, text);
    Note("searches");
    if (!Leave([&] { Press(platform::VK_F1 + 2); })) {
      PrgProcessActionL(kActRestoreField, 0);
      return true;
    }
    LookAtFound();
    return true;
  }
  // Searches by a value in a line, which finds the records that have it in theirs.
  bool SearchByLine() {
    uint32_t line = 0;
    Row* row = AnyLine(line);
    if (!row || row->HasChanged()) return false;
    const Texts rows = Meant(program_->lines);
    const size_t index = program_->lines.columns[1].IsTyped() ? 1 : 2;
    Type(program_->lines, program_->lines.columns[index], Split(rows[Below(rows.size())])[index]);
    Note("searches");
    if (Leave([&] { Press(platform::VK_F1 + 2); }))
      LookAtFound();
    else
      PrgProcessActionL(kActRestoreField, 0);
    return true;
  }
  void LookAtFound() {
    record_ = {};
    if (SboxGetNbOfCardIdUl() > 0) Look();
  }

  bool Browse() {
    const uint32_t position = SboxGetCurPosUl(), count = SboxGetNbOfCardIdUl();
    const uint32_t row = OneOf({position + 1, position + 1, position - 1, 1 + Below(count)});
    if (row == position || row < 1 || row > count) return false;
    const string next = GetValue(u"$LST", program_->record.columns[0].field, row);
    // Sometimes he has typed the number to search by it, and then goes there in another way.
    if (record_.IsShown() && !record_.is_new && Below(8) == 0)
      Type(program_->record, program_->record.columns[0], next);
    Note("goes to " + next);
    if (!Leave([&] {
          if (row == position + 1) return Press(platform::VK_NEXT, {platform::VK_CONTROL});
          if (row == position - 1) return Press(platform::VK_PRIOR, {platform::VK_CONTROL});
          PrgProcessActionL(kActSelectRow, int64_t{row} << 16);
        }))
      return true;
    Look();
    const bool is_there = !Meant(program_->record, KeyCondition(program_->record, {next})).empty();
    Expect(is_free_ || (is_there ? record_.IsShown() && record_.head.now[0] == next : !record_.IsShown()),
           "Another record is shown.");
    return true;
  }

  bool ChangeField() {
    if (!record_.IsShown()) return false;
    const size_t index = 1 + Below(program_->record.columns.size() - 1);
    if (!IsMine(index)) return false;
    Fill(program_->record, record_.head, index);
    return true;
  }

  bool Restore() {
    for (size_t i = 0; i < record_.head.read.size() && !record_.is_new; ++i) {
      if (record_.head.now[i] == record_.head.read[i]) continue;
      Note(string("restores ") + program_->record.columns[i].name);
      GoTo(Program().record_form, FieldOf(program_->record, program_->record.columns[i]));
      PrgProcessActionL(kActRestoreField, 0);
      record_.head.now[i] = record_.head.read[i];
      record_.head.typed.erase(i);
      return true;
    }
    return false;
  }

  // Empties the second column of the record, which is required in each table.
  bool ForgetRequired() {
    const Row& row = record_.head;
    if (!record_.IsShown() || record_.is_new || !IsMine(1) || row.now[1] != row.read[1]) return false;
    const Column& column = program_->record.columns[1];
    Type(program_->record, column, "");
    Press('S', {platform::VK_CONTROL});
    Boxes();  // or the status bar tells him
    Expect(PrgChkIfAnyChgF(nullptr, 0) != 0, "It was saved.");
    GoTo(FormOf(program_->record), FieldOf(program_->record, column));
    PrgProcessActionL(kActRestoreField, 0);
    return true;
  }

  bool Save() {
    if (!record_.IsShown() || !record_.HasChanged() || record_.is_new) return false;
    Note("saves");
    Press('S', {platform::VK_CONTROL});
    if (TakeSaved(Boxes(), record_)) KeepAsSaved();
    return true;
  }
  // Takes in that the record he has just added is on his screen, with its number.
  void KeepAsAdded() {
    record_ = AsNew(record_, Shown().head.now[0]);
    record_.is_new = false;
    added_last_ = record_.head.now[0];
    pending_ = [this, record = record_] { return Changes(record); };
    KeepAsSaved();
  }
  bool StayWithSaved() {
    record_.is_new ? KeepAsAdded() : KeepAsSaved();
    return true;
  }
  void KeepAsSaved() {
    KeepAsRead();
    if (std::exchange(is_stale_, false) || (is_free_ && !IsMine())) record_ = Shown();
    SeeNews();
  }
  // Takes in what others have made of the rows meanwhile, which a save shows where the database computes
  // something.
  void SeeNews() {
    const Record shown = Shown(), meant = MeantRecord(record_.head.now[0]);
    if (shown.head.now == meant.head.now) record_.head = shown.head;
    for (Row& row : record_.lines) {
      for (const Row& line : shown.lines)
        if (line.now[1] == row.now[1] && std::ranges::count(meant.lines, line.now, &Row::now)) row = line;
    }
  }

  // ---- Lines

  uint32_t CountShownLines() const {
    return HasLines() ? siblings::FormGetLineCountU(Program().list_form) : 0;
  }
  // Goes to any line, and returns what he knows of it.
  Row* AnyLine(uint32_t& line) {
    line = 1 + Below(CountShownLines());
    if (!record_.IsShown() || CountShownLines() == 0) return nullptr;
    const Texts row = ShownRow(program_->lines, {}, line);
    if (IsBlank(row) || !IsMine(row[1])) return nullptr;
    GoToLine(line);
    const Texts shown = ShownRow(program_->lines, record_.head.now[0], line);
    const auto known = std::ranges::find(record_.lines, shown, &Row::now);
    Expect(known != record_.lines.end(), "He does not know this line: " + testing::PrintToString(shown));
    return &*known;
  }
  void FillLine(Row& row, size_t index) {
    Fill(program_->lines, row, index);
    // A product proposes its price.
    if (program_->lines.columns[index].name != string("PRODUCT_ID")) return;
    row.typed.erase(4);
    row.now[4] = is_free_
                     ? Plain(program_->lines.columns[4], GetValue(program_->lines.group, u"PRICE"))
                     : Split(Meant(kProducts.record, KeyCondition(kProducts.record, {row.now[index]}))[0])[4];
  }

  bool ChangeLine() {
    uint32_t line = 0;
    Row* row = AnyLine(line);
    if (!row) return false;
    Note("goes to line " + row->now[1]);
    // The name of a contact is its key.
    const size_t first = program_->lines.columns[1].IsTyped() && !is_free_ ? 1 : 2;
    is_hasty_ = !is_free_ && !record_.is_new && Below(3) == 0;
    FillLine(*row, first + Below(program_->lines.columns.size() - first));
    if (std::exchange(is_hasty_, false)) Save();
    return true;
  }
  bool DeleteLine() {
    uint32_t line = 0;
    Row* row = AnyLine(line);
    if (!row) return false;
    Note("deletes line " + row->now[1]);
    Press(platform::VK_F1 + 7);
    row->now.clear();
    record_.is_touched = true;
    return true;
  }
  bool AddLine() {
    if (!record_.IsShown() || !HasLines() || (!IsMine() && Owner() != kUsers)) return false;
    Note("inserts a line");
    siblings::FormSetFocusF(Program().list_form);
    if (CountShownLines() == 0) {
      Press(platform::VK_F1 + 6);
    } else if (!IsBlank(ShownRow(program_->lines, {}, 0))) {
      const bool goes_below = Below(2);
      if (goes_below) GoToLine(CountShownLines());
      Press(goes_below ? platform::VK_DOWN : platform::VK_F1 + 6);
    }
    const uint32_t line = siblings::FormGetCurLineU(Program().list_form);
    const std::vector<Column>& columns = program_->lines.columns;
    Row row = {{}, Texts(columns.size())};
    for (size_t i = 1; i < columns.size(); ++i) {
      if (columns[i].IsTyped() && columns[i].kind != kMoney) FillLine(row, i);
    }
    row.now[0] = record_.head.now[0];
    if (!columns[1].IsTyped())
      row.now[1] = Plain(columns[1], GetValue(program_->lines.group, columns[1].field));
    const string above = line > 1 ? ShownRow(program_->lines, {}, line - 1)[1] : "";
    const auto is_above = [&](const Row& other) { return !other.now.empty() && other.now[1] == above; };
    const auto place = std::ranges::find_if(record_.lines, is_above);
    record_.lines.insert(place == record_.lines.end() ? record_.lines.begin() : place + 1, row);
    return true;
  }

  // ---- Records

  bool Begin() {
    Note("begins a new record");
    if (!Leave([&] { Press('N', {platform::VK_CONTROL}); })) return true;
    Settle();
    record_ = Shown();
    record_.is_new = true;
    for (size_t i = 0; i < program_->record.columns.size(); ++i) {
      const Kind kind = program_->record.columns[i].kind;
      Expect(i == 0 || kind == kDate || kind == kChoice || record_.head.now[i].empty(),
             "The form isn't empty.");
      if (i > 0) Fill(program_->record, record_.head, i);
    }
    for (uint32_t lines = Below(3); lines > 0 && HasLines(); --lines) AddLine();
    return true;
  }
  bool Insert() {
    if (!record_.IsShown()) return false;
    // A copy of a changed record gets the changes. Many only mean to save them, so he is asked. He is also
    // asked when he has just added the record.
    const bool is_asked = !record_.is_new && (record_.HasChanged() || record_.head.now[0] == added_last_);
    const bool agrees = Below(2);
    Note(record_.is_new ? "adds it" : !is_asked || agrees ? "copies it" : "copies nothing");
    boxes_->Answer({static_cast<int32_t>(agrees ? kAnswerYes : kAnswerNo)});
    record_.is_new&& Below(2) ? Press('S', {platform::VK_CONTROL}) : Press(platform::VK_F1 + 8);
    Texts boxes = Boxes();
    const bool was_asked =
        !boxes.empty() && (boxes[0].ends_with("Add the copy?") || boxes[0].ends_with("Add a copy of it?"));
    Expect(was_asked == is_asked || record_.is_touched,
           was_asked ? "He is asked without having changed anything."
                     : "He isn't asked. " + testing::PrintToString(boxes));
    if (was_asked) {
      boxes.erase(boxes.begin());
      if (!agrees) return true;
    }
    const string key = Shown().head.now[0];
    if (!boxes.empty() && (is_free_ || MustWait(boxes) || NamesMissingOne(record_))) {
      Note("is told " + testing::PrintToString(boxes));
      return true;
    }
    Expect(boxes.empty() && !key.empty() && (record_.is_new || key != record_.head.now[0]),
           "It is not inserted: " + testing::PrintToString(boxes));
    BookPendingWork();
    if (!record_.is_new && program_ == &kOrders) BeginAnew();
    KeepAsAdded();
    return true;
  }
  // Dates the copy of an order as today's, and not sent yet, unless he has typed something else.
  void BeginAnew() {
    Row& order = record_.head;
    constexpr size_t kOrdered = 2, kStatus = 3;
    if (order.now[kOrdered] == order.read[kOrdered])
      order.now[kOrdered] = Plain(kOrders.record.columns[kOrdered], Rows("SELECT DATE('now')")[0]);
    if (order.now[kStatus] == order.read[kStatus]) order.now[kStatus] = "N";
  }
  // Returns the table whose rows name records of this program.
  const Table* Users() const {
    return program_ == &kCustomers   ? &kOrders.record
           : program_ == &kProducts  ? &kOrders.lines
           : program_ == &kSuppliers ? &kProducts.record
                                     : nullptr;
  }
  bool Delete() {
    if (!record_.IsShown() || !IsMine() || record_.is_new || !Me().is_manager) return false;
    const string key = record_.head.now[0];
    Note("deletes " + key);
    boxes_->Answer({kAnswerYes});
    Press('D', {platform::VK_CONTROL});
    Texts boxes = Boxes();
    Expect(!boxes.empty() && boxes[0].starts_with("Delete this record?"),
           "He isn't asked. " + testing::PrintToString(boxes));
    if (boxes.size() > 1) {
      Note("is told " + boxes[1]);
      const bool is_there = !Meant(program_->record, KeyCondition(program_->record, {key})).empty();
      const string is_used = string(" WHERE ") + program_->record.columns[0].name + "=" + Quoted(key);
      const bool is_needed = Users() && !Meant(*Users(), is_used).empty();
      Expect(!is_there || is_needed || MustWait(boxes) || is_free_, "There is no reason to refuse it.");
      return true;
    }
    BookPendingWork();
    pending_ = [=, this] {
      string statements =
          "DELETE FROM " + string(program_->record.name) + KeyCondition(program_->record, {key}) + ";";
      if (HasLines())
        statements +=
            "DELETE FROM " + string(program_->lines.name) + KeyCondition(program_->lines, {key}) + ";";
      return statements;
    };
    Look();
    return true;
  }
  // Takes back what isn't committed yet.
  bool Undo() {
    if (!pending_) return false;
    Note("undoes the last change");
    if (changes_many_) {  // that has nothing to do with the record shown
      Press('U', {platform::VK_CONTROL});
      pending_ = {};
      if (record_.IsShown() && !record_.HasChanged() && !record_.is_touched) Look();
      return true;
    }
    if (!Leave([&] { Press('U', {platform::VK_CONTROL}); })) return true;
    if (answer_ == kAnswerYes) return StayWithSaved();
    pending_ = {};
    Look();
    return true;
  }

  // ---- Many records at once

  bool ChangeOrReport(uint32_t type, const string& sql) {
    const Texts boxes = RunMacro(type, sql);
    Expect(is_free_ || MustWait(boxes) || boxes == Texts{"Run this macro-command?"},
           "He is told something else: " + testing::PrintToString(boxes));
    return boxes.size() == 1;
  }
  bool Select() {
    const string condition =
        string(" WHERE ") + program_->record.columns[0].name + "%9=" + std::to_string(Below(10));
    Note("selects" + condition);
    bool has_left = false;
    WithMacro(kMacroSelection, condition,
              [&](uint32_t id) { has_left = Leave([&] { PrgProcessActionL(id, 0); }); });
    if (has_left) LookAtFound();
    return true;
  }
  // Deletes records of one sort that are not in use.
  bool DeleteMany() {
    if (!Me().is_manager || is_free_ || record_.is_touched) return false;
    const string key = program_->record.columns[0].name, table = program_->record.name;
    string condition = key + "%5=" + std::to_string(Below(5));
    for (const Table* other : {Users(), HasLines() ? &program_->lines : nullptr})
      if (other)
        condition += string(" AND NOT EXISTS(SELECT 1 FROM ") + other->name + " U WHERE U." + key + "=" +
                     table + "." + key + ")";
    Note("deletes many: " + condition);
    return ChangeTable(kMacroDelete, " " + condition, "DELETE FROM " + table + " WHERE " + condition);
  }
  bool ChangeMany() {
    if (!Me().is_manager || is_free_ || record_.is_touched) return false;
    const Column& column = *std::ranges::find_if(
        program_->record.columns, [](const Column& one) { return one.kind == kText || one.kind == kChoice; });
    const string value = column.kind == kText ? Me().name[0] + std::to_string(++texts_)
                                              : string(1, column.choices[Below(column.choices.size())]);
    const string change = string(column.name) + "=" + Quoted(value) + " WHERE " +
                          program_->record.columns[0].name + "%5=" + std::to_string(Below(5));
    Note("changes many: " + change);
    return ChangeTable(kMacroUpdate, " " + change,
                       "UPDATE " + string(program_->record.name) + " SET " + change);
  }
  bool ChangeTable(uint32_t type, const string& sql, const string& statement) {
    const bool is_done = ChangeOrReport(type, sql);
    BookPendingWork();
    // The statement leaves alone what others add before the commit.
    string known;
    for (const string& row : Meant(program_->record))
      known += (known.empty() ? "" : ",") + Quoted(Split(row)[0]);
    changes_many_ = is_done;
    if (is_done)
      pending_ = [=, key = program_->record.columns[0].name] {
        return statement + " AND " + key + " IN(" + known + ");";
      };
    if (record_.IsShown() && !record_.HasChanged()) Look();
    is_stale_ = record_.HasChanged();
    return true;
  }
  bool ToggleList() {
    Note("shows or hides the list of records");
    PrgProcessActionL(kActToggleSelectionBuffer, 0);
    return true;
  }
  // Opens a report, leaves its window open, and returns to the record.
  bool Report() {
    Note("leaves a report open");
    driver::QueueSteps({driver::step::Press(kToWindowButton), driver::step::Press(platform::IDOK)});
    ChangeOrReport(kMacroQuery, " * FROM " + string(program_->record.name));
    siblings::FormSetFocusF(Program().record_form);
    return true;
  }

  // Prints the records. What he does not save is not printed, but he stays with the record: unless a script
  // follows the printed records, his text is still there.
  bool Print() {
    if (!record_.IsShown() || SboxGetNbOfCardIdUl() == 0) return false;
    Note("prints");
    driver::SetModalHook([](auto&) { driver::QueueSteps({driver::step::Press(platform::IDOK)}); });
    const bool goes_on = Leave([&] { Press('P', {platform::VK_CONTROL}); });
    driver::SetModalHook({});
    if (goes_on && answer_ == kAnswerYes) StayWithSaved();
    if (goes_on && !IsSame(Shown(), record_)) Look();
    return true;
  }

  bool Restart() {
    Note("closes");
    if (!Close()) return true;
    NewInstance();
    Settle();
    Arrive();
    return true;
  }
  // Ends as the desktop's session does: nobody cleans up then.
  bool LogOff() {
    Note("logs off");
    bool has_agreed = false;
    const bool has_left = Leave([&] { has_agreed = driver::LogOff(); });
    Expect(has_left == has_agreed, "Logging off does not do what he has answered.");
    if (!has_left) return true;
    Settle();
    Expect(!pending_, "What was reported as saved isn't committed.");
    raise(SIGTERM);
    return true;
  }
  // Ends without warning. What isn't committed yet is lost.
  bool LosePower() {
    Note("loses power");
    raise(SIGTERM);
    return true;
  }

  bool Wait() {
    if (!pending_) return false;
    Note("waits");
    driver::AdvanceClock(5000);
    Expect(!DbConnIsWorkB(DbDataConnH()), "It isn't committed.");
    return true;
  }

  static const std::vector<Deed<Office>> kDeeds;

  static constexpr const char16_t* kMeant = u"D:\\meant.db";
  const uint32_t seed_ = FromEnvironment("OFFICE_SEED", 0) + GetParam(),
                 deeds_ = FromEnvironment("OFFICE_DEEDS", server::IsInUse() ? 50 : 120);
  const bool is_free_ = FromEnvironment("OFFICE_FREE", 0);
  uint32_t number_ = 0, texts_ = 0;
  const ShopProgram* program_ = nullptr;
  string added_last_;  // the record that he has added last since the program's start
  std::function<string()> pending_;
  bool others_have_work_ = false;  // somebody else's work is pending; `pending_` is his own
  bool changes_many_ = false;      // the pending work has changed many records
  bool is_hasty_ = false;          // he saves without leaving the field
  bool is_stale_ = false;          // saving the record shows what a change of many has made of it
};

const std::vector<Office::Deed<Office>> Office::kDeeds = {
    {10, &Office::Search},         // leaves the record; what is typed to search is no data
    {2, &Office::SearchByLine},    // the same
    {2, &Office::Select},          // leaves it, too
    {15, &Office::Browse},         // leaves it for another of those found
    {20, &Office::ChangeField},    // one column of the record
    {3, &Office::Restore},         // the field is as it was
    {1, &Office::ForgetRequired},  // nothing: it cannot be saved
    {10, &Office::ChangeLine},     // one column of a line
    {5, &Office::AddLine},         // one line
    {5, &Office::DeleteLine},      // and one less
    {10, &Office::Save},           // puts all that into the tables, and nothing else
    {5, &Office::Begin},           // leaves the record, and fills an empty form
    {8, &Office::Insert},          // a new record; or a second one like that on the screen
    {5, &Office::Delete},          // the record with its lines
    {8, &Office::Undo},            // the latest of these is as if it had not been
    {5, &Office::Wait},            // until it is committed
    {3, &Office::ChangeMany},      // one column of a fifth of all records
    {1, &Office::DeleteMany},      // some of another fifth
    {1, &Office::Print},           // may leave the record
    {2, &Office::Report},          // nothing
    {2, &Office::ToggleList},      // nothing either
    {3, &Office::Restart},         // leaves the record
    {2, &Office::LogOff},          // leaves it, too
    {1, &Office::LosePower},       // undoes what isn't committed
};

TEST_P(Office, LosesNothing) { SpendDay(); }
INSTANTIATE_TEST_SUITE_P(Days, Office, testing::Range(0u, 4u));

class OfficeOnServer : public Office {};
TEST_P(OfficeOnServer, LosesNothing) { SpendDay(); }
INSTANTIATE_TEST_SUITE_P(Days, OfficeOnServer, testing::Range(0u, 1u));

}  // namespace
