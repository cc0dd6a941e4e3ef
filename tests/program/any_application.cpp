// Newcomers: each has made an application of his own (application.h), and works in it. Beside its tables
// stand plain ones, in which each deed does what he means by it. Nothing may change that was not typed,
// proposed or joined, nothing may appear that nobody has entered, and the forms show what the tables hold.
//
// APPLICATION_SEED and APPLICATION_COUNT take other applications, and APPLICATION_DEEDS longer days. What
// fails is cut down to the fewest deeds and features, and told with the settings that repeat just that:
// APPLICATION_DAY has the numbers of its deeds, APPLICATION_WITHOUT the features that it can do without. With
// APPLICATION_CUT=0 nothing is cut.
#include <sys/wait.h>

#include <iostream>
#include <map>
#include <sstream>

#include "fields/definitions/field.h"
#include "platform/test_hooks.h"
#include "resources/macros.h"
#include "sample/values.h"
#include "tests/program/application.h"
#include "tests/program/worker.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/supervisor.h"

namespace {

namespace driver = platform::driver;
using namespace made_up;
using platform::Utf16, platform::Utf8;

struct Day {
  uint32_t seed = 0;
  std::vector<uint32_t> deeds = {};  // each begins with dice of its own
  std::set<string> without = {};
};

class Newcomer : public Worker {
 public:
  explicit Newcomer(const Day& day) : day_(day), app_(day.seed, day.without) {
    std::cerr << folder_.string() << std::endl;
  }
  void Work() {
    Make(app_.Definitions(), app_.Data());
    if (app_.has_colleague) colleague_ = Hire([this](int line) { WorkAsColleague(line); });
    Arrive();
    TakeStored();
    for (uint32_t deed : day_.deeds) {
      random_.seed(deed);
      number_ = deed;
      Act(*this, kDeeds);
      const Texts boxes = Boxes();
      if (!boxes.empty())
        Fail("He didn't expect this: " + boxes[0].substr(0, boxes[0].find(" in ")),
             testing::PrintToString(boxes));
      Check();
    }
    if (app_.has_colleague && Dismiss(colleague_)) Fail("His colleague's program does not end well.");
    TearDown();
  }

 private:
  void TestBody() override {}

  void Note(const string& deed) override { std::cerr << "  " << number_ << " " << deed << std::endl; }
  void Expect(bool is_so, const string& what) override {
    if (!is_so) Fail(what);
  }
  [[noreturn]] void Fail(const string& what, const string& detail = {}) {
    std::cerr << "FAILS: " << what << "\n"
              << detail << "\n  status: " << Status() << ", boxes: " << testing::PrintToString(Boxes())
              << "\n";
    for (uint32_t line = 0; line <= CountLines() && record_.IsShown(); ++line)
      std::cerr << (line ? "  line   " : "  record ")
                << testing::PrintToString(ShownRow(line ? app_.lines : app_.record, line)) << "\n";
    server::DropDatabases();
    std::_Exit(1);
  }
  static string Status() {
    return Utf8(driver::StatusText(driver::Find({.window_class = kStatusBarClass}), 0));
  }

  void RegisterScripts() {
    for (uint32_t event : Application::kRowEvents) {
      SptRegisterNativeF(Utf16("ROW" + std::to_string(event)).c_str(),
                         [this, event](uint32_t, void*, void*, uint64_t&) {
                           if (app_.has_scripts && event == 1132) ++counted_;
                           if (app_.has_scripts && event == 1136)
                             SetValue(u"LIN", u"SW", Application::kWritten);
                           if (event == app_.noting_event) TakeNotes();
                         });
    }
    SptRegisterNativeF(u"REFUSE", [this](uint32_t event, void*, void*, uint64_t& answer) {
      if (event == refused_event_) answer = kProgrammerRefused;
    });
  }
  // Into the master and all lines.
  void TakeNotes() {
    has_noted_ = true;
    note_ = std::to_string(number_);
    SetValue(u"REC", u"RE", note_);
    for (uint32_t line = 1; line <= CountLines(); ++line)
      if (!IsDeleted(line) && !IsProposal(app_.lines, ShownRow(app_.lines, line)))
        SetValue(u"LIN", u"LE", note_, line);
  }
  void Arrive() {
    if (app_.has_other_program) {
      session_.emplace(u"", u"SHOP", u"WORK");
      session_->TakeNext();
      NewInstance(session_->window());
    }
    Start([this] { return LogIn(u"WORK", u"ANNA"); });
  }
  void Start(const std::function<ResultCode()>& start) {
    RegisterScripts();
    UseLanguage(2);
    if (app_.has_comma) UseNumberLocale(u"€", u',', u'.');
    UseDateLocale(app_.has_comma ? kDayMonthYear : kMonthDayYear, u'/', u':');
    const ResultCode result = start();
    const Texts boxes = Boxes();
    if (result != kSuccess || !boxes.empty()) Fail("It doesn't start.", testing::PrintToString(boxes));
    CurrentProgram()->commit_delay = app_.has_undo ? 4 : 0;
    if (!FldGrpFindGrpH(u"REC")) return;  // it is the other program
    for (const Group* group : {&app_.record, &app_.lines}) {
      for (const Column& column : group->columns) {
        const auto source = std::ranges::find_if(group->columns, [&](const Column& one) {
          return one.type == column.type && one.size <= column.size && one.name != column.name;
        });
        if (column.is_stepped && source != group->columns.end())
          FldChgDefValMethodF(FieldOf(*group, column), kDefaultFromField, u"", Utf16(source->name).c_str(),
                              kStepAdd, kUnitDigits, u"1", 0);
      }
    }
  }

  // ---- The tables

  using Tables = std::map<string, std::vector<Texts>>;
  static constexpr uint32_t kLines = 1;  // behind it in Groups() stand those that no form shows

  // As somebody else sees them, or as he does, with what still waits for its commit.
  enum class View { kOthers, kHis };
  static Texts Look(View view, const string& query) {
    if (view == View::kOthers) return Rows(query.c_str());
    Texts rows;
    siblings::DbCursor cursor;
    siblings::DbText<2000> row;
    cursor.Open(DbDataConnH(), Utf16(query).c_str());
    cursor.Define(1, row);
    while (DbFetchF(cursor) == kSuccess) rows.push_back(Utf8(row.Trimmed()));
    return rows;
  }
  static std::vector<Texts> Stored(const Group& group, View view) {
    string row;
    for (const Column& column : group.columns) {
      const string text = column.type != kFldRaw ? "CAST(" + column.SqlName() + " AS VARCHAR(2000))"
                          : server::IsInUse()    ? "ENCODE(" + column.SqlName() + ",'hex')"
                                                 : "HEX(" + column.SqlName() + ")";
      row += (row.empty() ? "" : "||'|'||") + (column.IsStored() ? "COALESCE(" + text + ",'')" : "''");
    }
    std::vector<Texts> rows;
    for (const string& one : Look(view, "SELECT " + row + " FROM " + group.SqlName())) {
      rows.push_back(office::Split(one));
      for (size_t i = 0; i < group.columns.size(); ++i)
        rows.back()[i] = group.columns[i].Plain(rows.back()[i]);
    }
    return rows;
  }

  void TakeStored() {
    for (const Group* group : app_.Groups())
      if (group->IsThere()) meant_[group->name] = Stored(*group, View::kOthers);
    const Texts things = Look(View::kOthers, "SELECT THING_ID FROM THINGS");
    things_ = {things.begin(), things.end()};
  }
  void CompareTables() {
    if (!DbConnIsWorkB(DbDataConnH())) before_.reset();
    if (before_) CompareTables(View::kHis, meant_);
    CompareTables(View::kOthers, before_ ? *before_ : meant_);
  }
  void CompareTables(View view, const Tables& tables) {
    for (const Group* group : app_.Groups()) {
      if (!group->IsThere()) continue;
      const auto [wrong, missing] = Differences(Stored(*group, view), tables.at(group->name));
      if (wrong.empty() && missing.empty()) continue;
      Fail((wrong.size() > missing.size()   ? "There is a row too many in "
            : wrong.size() < missing.size() ? "A row is missing in "
                                            : "There are wrong values in ") +
               group->name + ".",
           "  stored: " + testing::PrintToString(wrong) + "\n  meant:  " + testing::PrintToString(missing));
    }
  }
  static std::pair<std::vector<Texts>, std::vector<Texts>> Differences(std::vector<Texts> ones,
                                                                       std::vector<Texts> others) {
    std::ranges::sort(ones);
    std::ranges::sort(others);
    std::pair<std::vector<Texts>, std::vector<Texts>> both;
    std::ranges::set_difference(ones, others, std::back_inserter(both.first));
    std::ranges::set_difference(others, ones, std::back_inserter(both.second));
    return both;
  }

  // ---- What he sees

  static siblings::Form* FormOf(const Group& group) {
    return group.master_keys ? Program().list_form : Program().record_form;
  }
  static _FldS* FieldOf(const Group& group, const Column& column) {
    return FldGrpFindFldH(Utf16(group.name).c_str(), Utf16(column.name).c_str());
  }
  static string ShownValue(const Group& group, const Column& column, uint32_t line) {
    if (column.type == kFldRaw) return ShownBytes(FieldOf(group, column), line);
    return column.Plain(GetValue(Utf16(group.name).c_str(), Utf16(column.name).c_str(), line));
  }
  // As they are stored: zeros fill the field up.
  static string ShownBytes(_FldS* field, uint32_t line) {
    char16_t* value = nullptr;
    bool is_ours = false;
    if (FldSptGetPrgValueF(nullptr, field, line, true, nullptr, 0, &value, &is_ours)) return {};
    string hex;
    for (uint32_t i = 0; i < FldGetMaxValSizeU(field); ++i) {
      char digits[3];
      std::snprintf(digits, sizeof digits, "%02X", reinterpret_cast<const uint8_t*>(value)[i]);
      hex += digits;
    }
    if (is_ours) MemFreeF(value);
    return hex.substr(0, hex.find("00"));
  }
  static Texts ShownRow(const Group& group, uint32_t line) {
    Texts row;
    // A refused save may leave a new line the number that it had for a moment.
    const bool is_new = line && StateOf(group, line) == kLineInserted;
    for (const Column& column : group.columns) {
      const bool is_there = column.IsStored() && !(is_new && column.Is(kAttrAutoIncrement));
      row.push_back(is_there ? ShownValue(group, column, line) : "");
    }
    return row;
  }
  uint32_t CountLines() const {
    return app_.lines.IsThere() ? siblings::FormGetLineCountU(Program().list_form) : 0;
  }
  // That of the record or line shown.
  static _GrpInstS* InstanceOf(const Group& group) { return GinstGetActiveGInstH(Utf16(group.name).c_str()); }
  static uint32_t StateOf(const Group& group, uint32_t line) {
    return GinstGetThisLineStateU(InstanceOf(group), line);
  }
  // It stays in the list, marked, where the card's option says so.
  bool IsDeleted(uint32_t line) const { return StateOf(app_.lines, line) == kLineDeleted; }
  // Without the master's key, which a new row may lack yet.
  static Texts Own(const Group& group, const Texts& row) {
    return {row.begin() + group.master_keys, row.end()};
  }
  Texts OfLine(const Texts& row) const { return Own(app_.lines, row); }
  Row* FindLine(uint32_t line) {
    const Texts shown = OfLine(ShownRow(app_.lines, line));
    const auto known = std::ranges::find_if(
        record_.lines, [&](const Row& row) { return !row.now.empty() && OfLine(row.now) == shown; });
    return known == record_.lines.end() ? nullptr : &*known;
  }

  // What the joins of its numbers give a column.
  string Joined(const Group& group, const Texts& row, size_t index) const {
    const size_t source = group.columns[index].joined_by;
    const bool is_joined = !group.columns[source].IsStored();
    return JoinedBy(group, group.columns[index], is_joined ? Joined(group, row, source) : row[source]);
  }
  // Nothing, where somebody has deleted the row with that number.
  string JoinedBy(const Group& group, const Column& column, const string& number) const {
    const bool is_thing = group.columns[column.joined_by].joined_by < 0;
    if (number.empty() || (is_thing && !things_.contains(number))) return {};
    return column.Plain(Application::Joined(column.joined_column, std::stoi(number)));
  }
  bool IsProposed(const Group& group, const Texts& row, size_t index) const {
    const Column& column = group.columns[index];
    return row[index].empty() || column.is_stepped || row[index] == column.default_value ||
           (column.joined_by >= 0 && row[index] == Joined(group, row, index));
  }
  // Nobody has entered anything.
  bool IsProposal(const Group& group, const Texts& row) const {
    for (size_t i = group.master_keys; i < row.size(); ++i)
      if (!IsProposed(group, row, i)) return false;
    return true;
  }

  void Check() {
    CompareTables();
    if (!record_.IsShown()) return;
    TakeProposals();
    const Texts head = ShownRow(app_.record, 0);
    if (head != record_.head.now)
      Fail("The record form shows something else" + Differing(app_.record, head, record_.head.now),
           "  meant:  " + testing::PrintToString(record_.head.now));
    if (app_.lines.IsThere()) CheckRows(app_.lines, record_.lines);
    CheckRowsBelow(app_.record, record_.head);
    const Row* line_shown = CountLines() ? FindLine(siblings::FormGetCurLineU(Program().list_form)) : nullptr;
    if (line_shown) CheckRowsBelow(app_.lines, *line_shown);
    CheckNames(app_.record, 0);
    for (uint32_t line = 1; line <= CountLines(); ++line)
      if (!IsDeleted(line) && !IsProposal(app_.lines, ShownRow(app_.lines, line)))
        CheckNames(app_.lines, line);
    const bool is_changed = PrgChkIfAnyChgF(nullptr, 0) != 0;
    if (is_changed && !record_.HasChanged() && !record_.is_touched && !record_.is_new)
      Fail("It counts as changed, and nobody has changed it.");
    if (!is_changed && record_.HasChanged() && !record_.is_new) Fail("A change does not count.");
  }
  // A list, or a record beside another one, which may hold only what is proposed.
  void CheckRows(const Group& group, const std::vector<Row>& rows) {
    std::vector<Texts> shown, meant;
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(InstanceOf(group)); ++line)
      if (StateOf(group, line) != kLineDeleted) shown.push_back(Own(group, ShownRow(group, line)));
    for (const Row& row : rows)
      if (!row.now.empty() && (&group == &app_.lines || app_.Groups()[row.table] == &group))
        meant.push_back(Own(group, row.now));
    auto [more, missing] = Differences(shown, meant);
    std::erase_if(more, [&](Texts row) {
      row.insert(row.begin(), group.master_keys, "");
      return IsProposal(group, row);
    });
    if (!more.empty() || !missing.empty())
      Fail("There are other rows on the screen in " + group.name,
           "  shown: " + testing::PrintToString(more) + "\n  meant: " + testing::PrintToString(missing));
  }
  void CheckRowsBelow(const Group& master, const Row& row) {
    for (const Group* group : app_.Groups())
      if (group->master == &master && group != &app_.lines) CheckRows(*group, row.below);
  }
  static string Differing(const Group& group, const Texts& one, const Texts& other) {
    string types = ", types";
    for (size_t i = 0; i < one.size(); ++i)
      if (one[i] != other[i]) types += " " + std::to_string(group.columns[i].type);
    return types;
  }
  // What stands beside a number belongs to it.
  void CheckNames(const Group& group, uint32_t line) {
    for (const Column& column : group.columns) {
      if (column.computed_from >= 0 && !record_.HasChanged()) {
        const string number = ShownValue(group, group.columns[column.computed_from], line);
        const string shown = ShownValue(group, column, line);
        if (shown != (number.empty() ? "" : std::to_string(2 * std::stoi(number))))
          Fail("A computed value is wrong.", "  " + column.name + " shows " + shown + " beside " + number);
      }
      if (column.IsStored() || column.joined_by < 0) continue;
      const Column& source = group.columns[column.joined_by];
      const string number = ShownValue(group, source, line), shown = ShownValue(group, column, line);
      const string joined = JoinedBy(group, column, number);
      // Beside a proposed number it comes when its line is checked.
      const bool may_come = shown.empty() && number == source.default_value &&
                            line == siblings::FormGetCurLineU(Program().list_form);
      if (lost_things_.contains(number)) continue;
      if (!source.Is(kAttrJoinAfterValidation) && shown != joined && !may_come)
        Fail(shown.empty() ? "A joined value is missing." : "A joined value is wrong.",
             "  " + column.name + " shows " + shown + " beside " + number);
    }
  }

  // Another record has come, as the tables hold it now; or an empty form.
  void LookAtRecord() {
    record_ = {};
    lost_things_.clear();
    const Texts head = ShownRow(app_.record, 0);
    const auto is_its = [&](const Texts& row) {
      return std::equal(row.begin(), row.begin() + app_.record.keys, head.begin());
    };
    if (std::all_of(head.begin(), head.begin() + app_.record.keys, std::mem_fn(&string::empty))) return;
    for (const Texts& row : meant_["REC"])
      if (is_its(row)) record_.head = {row, row};
    if (!record_.IsShown()) Fail("A record is shown that is not there.", testing::PrintToString(head));
    ReadBelow(app_.record, record_.head);
    for (const Texts& row : meant_["LIN"]) {
      if (!is_its(row)) continue;
      record_.lines.push_back({row, row});
      ReadBelow(app_.lines, record_.lines.back());
    }
  }
  void ReadBelow(const Group& master, Row& row) {
    for (uint32_t table = kLines + 1; table < app_.Groups().size(); ++table) {
      const Group& group = *app_.Groups()[table];
      for (const Texts& one : meant_[group.name])
        if (group.master == &master && group.HoldsKeyOf(row.now, one))
          row.below.push_back({one, one, {}, {}, table});
    }
  }

  // ---- What comes without his typing it

  // A number brings what its join has, at the latest when its row is checked. Of what he has typed himself it
  // replaces only what stands behind the number that he has typed last.
  void TakeProposals(const Group& group, Row& row, const Texts& shown, int typed = -1) const {
    const bool is_new = row.read.empty() || (&group == &app_.record && record_.is_new);
    for (size_t i = 0; i < shown.size(); ++i) {
      if (shown[i] == row.now[i]) continue;
      const Column& column = group.columns[i];
      // Of a refused save. What the tables get is another matter (Apply).
      if (column.IsStamp() || (column.is_noted && shown[i] == note_)) {
        row.now[i] = shown[i];
        if (column.IsStamp() && !row.read.empty()) row.read[i] = shown[i];
        continue;
      }
      const bool is_his = row.now[i] != (row.read.empty() ? "" : row.read[i]);
      bool has_new_source = false, is_behind = false;
      for (int source = column.joined_by; source >= 0; source = group.columns[source].joined_by) {
        has_new_source |= is_new || row.now[source] != row.read[source];
        is_behind |= source == typed;
      }
      const bool is_joined = column.joined_by >= 0 && shown[i] == Joined(group, row.now, i) &&
                             (is_behind || (has_new_source && !is_his));
      // A script has written before the database refused the line, or all of them as copies.
      const bool is_written = shown[i] == Application::kWritten && (IsAdded(row) || record_.is_touched);
      // What he has left blank gets its default answer.
      if (!is_joined && !is_written && !(is_new && row.now[i].empty() && IsProposed(group, shown, i)))
        continue;
      row.now[i] = shown[i];
      row.typed.erase(i);
    }
  }
  void TakeProposals() {
    SeeNews(app_.record, record_.head, ShownRow(app_.record, 0));
    TakeProposals(app_.record, record_.head, ShownRow(app_.record, 0));
    for (Row& row : record_.lines) {
      for (uint32_t line = 1; line <= CountLines() && !row.now.empty(); ++line) {
        const Texts shown = ShownRow(app_.lines, line);
        Row other = row;
        SeeNews(app_.lines, other, shown);
        TakeProposals(app_.lines, other, shown);
        if (OfLine(other.now) == OfLine(shown)) row = other;
      }
    }
  }

  // Where a colleague has changed another column, the form may show it from a save on.
  void SeeNews(const Group& group, Row& row, const Texts& shown) const {
    if (row.read.empty() || row.now.empty()) return;
    const auto& rows = meant_.at(group.name);
    const auto stored =
        std::ranges::find_if(rows, [&](const Texts& one) { return HasKey(one, row.read, group.keys); });
    for (size_t i = 0; i < shown.size() && stored != rows.end(); ++i)
      if (row.now[i] == row.read[i] && shown[i] == (*stored)[i]) row.now[i] = row.read[i] = shown[i];
  }
  // Where he has typed over what somebody else has changed meanwhile. He is told so once for each row, unless
  // that gets another key.
  bool ReplacesNews(const Group& group, const Row& row) const {
    if (row.read.empty() || row.now.empty() || !HasKey(row.now, row.read, group.keys)) return false;
    return std::ranges::any_of(meant_.at(group.name), [&](const Texts& one) {
      return HasKey(one, row.read, group.keys) && std::ranges::any_of(row.typed, [&](size_t i) {
               return one[i] != row.read[i] && one[i] != row.now[i];
             });
    });
  }
  size_t CountNewsReplaced() const {
    if (record_.is_new) return 0;
    return ReplacesNews(app_.record, record_.head) +
           std::ranges::count_if(record_.lines,
                                 [&](const Row& row) { return ReplacesNews(app_.lines, row); });
  }

  // ---- His hands

  void Type(const Group& group, const Column& column, const string& plain) {
    const string text = column.Typed(plain, app_.has_comma);
    Note(text.empty() ? "empties " + column.name : "types " + text + " into " + column.name);
    TypeInto(FormOf(group), FieldOf(group, column), text);
    if (siblings::FormCurFldH(siblings::FormWithFocusH()) != FieldOf(group, column))
      Fail("He can't get to another field.");
  }
  string AnyValue(const Column& column) {
    // The window of a control lists those who were there when the program began.
    if (column.type == kFldAlphanumericChoice && !column.list_sql.empty())
      return "U" + std::to_string(1 + Below(column.has_control ? Application::kPeople : CountPeople()));
    if (column.is_number_below) return std::to_string(1 + Below(9));
    if (column.Joins() && column.joined_by < 0) return *std::next(things_.begin(), Below(things_.size()));
    if (column.Joins()) return std::to_string(1 + Below(Application::kSorts));
    return column.AnyValue([&](uint32_t limit) { return Below(limit); });
  }
  // Another one for the column. Blank when there is none.
  string NewValue(const Group& group, const Row& row, size_t index) {
    const Column& column = group.columns[index];
    for (int i = 0; i < 100; ++i) {
      const string value = AnyValue(column);
      const auto has_it = [&](const Texts& one) { return !one.empty() && one[index] == value; };
      // Only a deleted line's number is free again in the same save.
      if (column.is_number_below && std::ranges::any_of(record_.lines, [&](const Row& line) {
            const bool is_free = line.now.empty() && app_.may_pass_numbers_on;
            return !is_free && (has_it(line.now) || has_it(line.read));
          }))
        continue;
      if (column.Is(kAttrKey) &&
          (std::ranges::any_of(meant_[group.name], has_it) ||
           (&group == &app_.lines && std::ranges::any_of(record_.lines, has_it, &Row::now))))
        continue;
      if (value != row.now[index] && (row.read.empty() || value != row.read[index])) return value;
    }
    return {};
  }
  // Types a value and leaves the field.
  bool Fill(const Group& group, Row& row, size_t index, const string& value) {
    Type(group, group.columns[index], value);
    const uint32_t line = &group == &app_.lines ? siblings::FormGetCurLineU(Program().list_form) : 0;
    Press(platform::VK_TAB);
    row.now[index] = value;
    row.typed.insert(index);
    TakeProposals(group, row, ShownRow(group, line), static_cast<int>(index));
    return true;
  }
  bool FillAnew(const Group& group, Row& row, size_t index) {
    const string value = NewValue(group, row, index);
    return !value.empty() && Fill(group, row, index, value);
  }
  // That he can type into.
  std::optional<size_t> AnyColumn(const Group& group, size_t first) {
    std::vector<size_t> all;
    for (size_t i = first; i < group.columns.size(); ++i)
      if (group.columns[i].IsTyped()) all.push_back(i);
    if (all.empty()) return {};
    return all[Below(all.size())];
  }

  // ---- What he has saved

  // By now the form may show another record.
  bool TakeSaved(const Texts& given, const Record&) override {
    Texts boxes = given;
    size_t told = 0;
    for (; boxes.size() == 1 && boxes[0].starts_with("Somebody else has changed "); ++told) {
      Note("is told " + boxes[0]);
      CompareTables();  // nothing is saved before he does so once more
      Press('S', {platform::VK_CONTROL});
      boxes = Boxes();
    }
    if (const size_t rows = CountNewsReplaced(); told != rows)
      Fail(told < rows ? "He wipes out what somebody else has typed."
                       : "He is told of changes that nobody made.");
    if (!boxes.empty())
      Fail("Refused: " + boxes[0].substr(0, boxes[0].find(" in ")), testing::PrintToString(boxes));
    if (PrgChkIfAnyChgF(nullptr, 0)) Fail("Refused without a word.");
    BeginWork();
    TakeNoted();
    if (record_.is_new) TakeGiven(app_.record, record_.head);
    Settle(app_.record, record_.head);
    if (record_.is_new) record_.head.read.clear();
    Apply(app_.record, record_.head);
    ApplyBelow(app_.record, record_.head);
    uint32_t added = 0;
    for (Row& line : record_.lines) {
      if (!line.HasChanged()) {
        TakeStamps(app_.lines, line);
        ApplyBelow(app_.lines, line);
        continue;
      }
      const bool is_added = IsAdded(line);
      if (line.read.empty()) TakeGiven(app_.lines, line);
      if (is_added && app_.has_scripts) line.now.back() = Application::kWritten;
      added += is_added;
      if (!line.now.empty()) {
        std::copy_n(record_.head.now.begin(), app_.lines.master_keys, line.now.begin());
        Settle(app_.lines, line);
      }
      ApplyBelow(app_.lines, line);
      Apply(app_.lines, line);
    }
    CompareTables();
    const uint32_t counted = std::exchange(counted_, 0);
    if (app_.has_scripts && counted != added)
      Fail("A script has counted other lines than were added.",
           "  " + std::to_string(counted) + " instead of " + std::to_string(added));
    if (told > 0) KeepAsRead();  // he has stayed
    return told == 0;
  }
  // What lies below a row comes, moves and goes with it.
  void ApplyBelow(const Group& master, Row& row) {
    for (Row& one : row.below) {
      const Group& group = *app_.Groups()[one.table];
      if (row.now.empty()) one.now.clear();
      if (!one.now.empty()) {
        std::copy_n(row.now.begin() + group.first_master_key, group.master_keys, one.now.begin());
        Settle(group, one);
      }
      if (one.HasChanged()) Apply(group, one);
    }
    if (!row.read.empty() || row.now.empty()) return;
    for (uint32_t table = kLines + 1; table < app_.Groups().size(); ++table)
      if (app_.Groups()[table]->master == &master) TakeProposedRecord(table, row);
  }
  // A new row may bring the record beside it along. Then that holds only what was proposed.
  void TakeProposedRecord(uint32_t table, Row& master) {
    const Group& group = *app_.Groups()[table];
    if (!group.is_record || std::ranges::find(master.below, table, &Row::table) != master.below.end()) return;
    for (const Texts& stored : Stored(group, View::kHis)) {
      if (!group.HoldsKeyOf(master.now, stored) || !IsProposal(group, stored)) continue;
      meant_[group.name].push_back(stored);
      master.below.push_back({stored, stored, {}, {}, table});
    }
  }
  // A handler has written into all that is there.
  void TakeNoted() {
    if (!std::exchange(has_noted_, false)) return;
    record_.head.now[IndexOf(app_.record, "RE")] = note_;
    for (Row& line : record_.lines)
      if (!line.now.empty() && !IsProposal(app_.lines, line.now)) line.now[IndexOf(app_.lines, "LE")] = note_;
  }
  static size_t IndexOf(const Group& group, const char* name) {
    return std::ranges::find(group.columns, name, &Column::name) - group.columns.begin();
  }
  static string Now() {
    _DatePacketS now;
    DatSetToDayDateV(&now);
    char text[40];
    std::snprintf(text, sizeof text, "%04d%02d%02d%02d%02d%02d", now.year, now.month, now.day, now.hour,
                  now.minute, now.second);
    return text;
  }
  // To handlers a line with another key is a new one.
  bool IsAdded(const Row& line) const {
    if (line.read.empty() || line.now.empty()) return line.read.empty();
    const size_t first = app_.lines.master_keys, end = app_.lines.keys;
    return !std::equal(line.read.begin() + first, line.read.begin() + end, line.now.begin() + first);
  }
  // What was saved earlier can no longer be undone.
  void BeginWork(bool changes_many = false) {
    before_ = meant_;
    changes_many_ = changes_many;
  }
  static void TakeGiven(const Group& group, Row& row) {
    for (size_t i = 0; i < group.columns.size(); ++i)
      if (!group.columns[i].given.empty()) row.now[i] = group.columns[i].given;
  }
  // Numbers that the database has given it, and proposals that have come with the save.
  void Settle(const Group& group, Row& row) {
    const std::vector<Texts>& known = meant_[group.name];
    for (const Texts& stored : Stored(group, View::kHis)) {
      Row other = row;
      for (size_t i = 0; i < group.keys; ++i)
        if (other.now[i].empty() && std::ranges::find(known, stored) == known.end()) other.now[i] = stored[i];
      TakeProposals(group, other, stored);
      if (other.now != stored) continue;
      row = other;
      return;
    }
  }
  // What he has typed replaces what a colleague has, even where it is what he had read.
  void Apply(const Group& group, const Row& row) {
    std::vector<Texts>& rows = meant_[group.name];
    // A record's stamp tells of its lines, too.
    const bool is_saved = &group == &app_.record && record_.HasChanged();
    if (!row.HasChanged() && !is_saved) TakeStamps(group, row);
    if (!row.HasChanged() && row.typed.empty() && !is_saved) return;
    const auto stamp = [&](Texts& stored, uint32_t occasion) {
      for (size_t i = 0; i < stored.size(); ++i)
        if (group.columns[i].Is(occasion)) stored[i] = Now();
    };
    if (row.read.empty()) {
      rows.push_back(row.now);
      return stamp(rows.back(), kAttrStampOnInsert);
    }
    const auto stored =
        std::ranges::find_if(rows, [&](const Texts& one) { return HasKey(one, row.read, group.keys); });
    if (row.now.empty()) {
      rows.erase(stored);
      return;
    }
    for (size_t i = 0; i < row.now.size(); ++i)
      if (row.now[i] != row.read[i] || row.typed.contains(i)) (*stored)[i] = row.now[i];
    if (row.HasChanged() || is_saved) stamp(*stored, kAttrStampOnUpdate);
  }
  // What was typed and taken back may be saved.
  void TakeStamps(const Group& group, const Row& row) {
    if (row.read.empty() || (row.typed.empty() && !record_.is_touched)) return;
    const auto is_it = [&](const Texts& one) { return HasKey(one, row.read, group.keys); };
    for (const Texts& stored : Stored(group, View::kHis)) {
      if (!is_it(stored)) continue;
      Texts& meant = *std::ranges::find_if(meant_[group.name], is_it);
      for (size_t i = 0; i < meant.size(); ++i)
        if (group.columns[i].Is(kAttrStampOnUpdate) && stored[i] == Now()) meant[i] = stored[i];
    }
  }
  // With all that lies below it.
  void TakeAway(const Group& group, const Texts& row) {
    for (const Group* below : app_.Groups())
      for (const Texts& one : std::vector(meant_[below->name]))
        if (below->master == &group && below->HoldsKeyOf(row, one)) TakeAway(*below, one);
    std::erase(meant_[group.name], row);
  }
  static bool HasKey(const Texts& row, const Texts& key, size_t keys) {
    return std::equal(key.begin(), key.begin() + keys, row.begin());
  }

  // ---- Deeds

  // By what he types into an empty form; nothing finds all.
  bool Search() {
    const std::vector<Texts>& rows = meant_["REC"];
    const size_t index = Below(app_.record.columns.size());
    const Column& column = app_.record.columns[index];
    string value;
    if (Below(2)) {
      if (rows.empty() || !column.IsStored() || column.Is(kAttrHidden | kAttrNotSelectable) ||
          column.type == kFldMemo)
        return false;
      value = rows[Below(rows.size())][index];
    }
    Note(value.empty() ? "goes to find all" : "goes to find " + column.name + " " + value);
    if (!Leave([] { Press('N', {platform::VK_CONTROL}); })) return true;
    record_ = {};
    if (value.empty())
      GoTo(Program().record_form, FieldOf(app_.record, app_.record.columns[0]));
    else
      Type(app_.record, column, value);
    Press(platform::VK_F1 + 2);
    Boxes();
    ExpectFound([&](const Texts& row) { return value.empty() || row[index] == value; }, column);
    return true;
  }
  void ExpectFound(const std::function<bool(const Texts& row)>& is_wanted, const Column& column) {
    const size_t found = SboxGetNbOfCardIdUl(), wanted = std::ranges::count_if(meant_["REC"], is_wanted);
    if (found != wanted)
      Fail("A search finds others, type " + std::to_string(column.type),
           "  " + std::to_string(found) + " instead of " + std::to_string(wanted));
    if (found) LookAtFound();
  }
  void LookAtFound() {
    LookAtRecord();
    if (!record_.IsShown()) Fail("No record is shown.");
  }

  bool Browse() {
    const uint32_t position = SboxGetCurPosUl(), count = SboxGetNbOfCardIdUl();
    const bool is_next = Below(2);
    if (!record_.IsShown() || record_.is_new || (is_next ? position >= count : position <= 1)) return false;
    Note(is_next ? "goes to the next" : "goes to the one before");
    if (!Leave([&] { Press(is_next ? platform::VK_NEXT : platform::VK_PRIOR, {platform::VK_CONTROL}); }))
      return true;
    LookAtFound();
    return true;
  }

  bool ChangeField() {
    const auto index = AnyColumn(app_.record, app_.record.keys);
    return record_.IsShown() && index && FillAnew(app_.record, record_.head, *index);
  }
  bool EmptyField() {
    const auto index = AnyColumn(app_.record, app_.record.keys);
    if (index && app_.record.columns[*index].has_control && !app_.record.columns[*index].choices.empty())
      return false;
    if (!record_.IsShown() || !index || app_.record.columns[*index].Is(kAttrRequired) ||
        record_.head.now[*index].empty())
      return false;
    record_.is_touched = true;
    return Fill(app_.record, record_.head, *index, "");
  }
  bool Restore() {
    for (size_t i = 0; i < record_.head.read.size(); ++i) {
      const Column& column = app_.record.columns[i];
      if (record_.head.now[i] == record_.head.read[i] || column.Joins() || !column.IsTyped()) continue;
      Note("restores " + app_.record.columns[i].name);
      GoTo(Program().record_form, FieldOf(app_.record, app_.record.columns[i]));
      PrgProcessActionL(kActRestoreField, 0);
      record_.head.now[i] = record_.head.read[i];
      record_.head.typed.erase(i);
      return true;
    }
    return false;
  }
  // Looks at everything and types nothing.
  bool TabAround() {
    if (!record_.IsShown()) return false;
    Note("tabs around");
    // Down would choose in a list of choices.
    const bool may_go_down = std::ranges::none_of(app_.record.columns, &Column::has_control);
    siblings::FormSetFocusF(Program().record_form);
    for (uint32_t i = 5 + Below(25); i > 0; --i)
      Press(may_go_down && Below(8) == 0 ? platform::VK_DOWN : platform::VK_TAB);
    GoTo(Program().record_form, FieldOf(app_.record, app_.record.columns[0]));
    return true;
  }
  // It is refused, and he takes it back.
  bool TypeWrong() {
    const auto index = AnyColumn(app_.record, app_.record.keys);
    if (!record_.IsShown() || !index || record_.head.now[*index] != record_.head.read[*index]) return false;
    const Column& column = app_.record.columns[*index];
    const char* text = column.Joins() ? nullptr
                       : column.type == kFldNumber || column.type == kFldPercentage
                           ? app_.has_comma ? "2,5" : "2.5"
                       : column.IsNumber()       ? "1x5"
                       : column.type == kFldDate ? "31/31/2024"
                       : column.type == kFldTime ? "25:61:00"
                       : column.choices.empty()  ? nullptr
                                                 : "XQ";
    if (!text) return false;
    Note("types " + string(text) + " into " + column.name);
    _FldS* field = FieldOf(app_.record, column);
    TypeInto(Program().record_form, field, text);
    Press(platform::VK_TAB);
    if (FldIsValValidB(field) && ShownValue(app_.record, column, 0) != record_.head.now[*index])
      Fail("A wrong value is taken, type " + std::to_string(column.type), ShownValue(app_.record, column, 0));
    GoTo(Program().record_form, field);
    PrgProcessActionL(kActRestoreField, 0);
    Boxes();
    return true;
  }
  void SaveInVain() {
    Note("saves");
    Press('S', {platform::VK_CONTROL});
    Boxes();
    if (!PrgChkIfAnyChgF(nullptr, 0)) Fail("It is saved, and should have been refused.");
    has_noted_ = false;
    counted_ = 0;
    CompareTables();
  }
  // The database refuses what the form takes; then he takes it back.
  bool TypeUnfit() {
    const Group& group = Below(2) ? app_.record : app_.lines;
    const auto column = std::ranges::find_if(
        group.columns, [](const Column& one) { return one.db_limit > 0 && one.IsTyped(); });
    if (!record_.IsShown() || column == group.columns.end() || CountNewsReplaced() > 0) return false;
    Row* row = &group == &app_.record ? &record_.head : AnyLine();
    if (!row) return false;
    const size_t index = column - group.columns.begin();
    Row unfit = *row;
    unfit.now[index] = std::to_string(column->db_limit);
    unfit.typed.insert(index);
    if (ReplacesNews(group, unfit)) return false;  // of which he would be told first
    const string former = row->now[index];
    const uint32_t line = row == &record_.head ? 0 : siblings::FormGetCurLineU(Program().list_form);
    Fill(group, *row, index, unfit.now[index]);
    SaveInVain();
    if (line) GoToLine(line);
    Fill(group, *row, index, former);
    record_.is_touched = true;
    return true;
  }
  bool MeetRefusal() {
    if (!app_.has_scripts || !record_.IsShown() || !record_.HasChanged() || CountNewsReplaced() > 0)
      return false;
    refused_event_ = OneOf({1137u, 1133u});  // before anything is written, or behind all
    SaveInVain();
    refused_event_ = 0;
    return true;
  }
  bool Save() {
    if (!record_.IsShown() || !record_.HasChanged()) return false;
    Note("saves");
    Press('S', {platform::VK_CONTROL});
    TakeSaved(Boxes(), record_);
    KeepAsRead();
    return true;
  }

  // Goes to any line, and answers what he knows of it.
  Row* AnyLine() {
    if (!record_.IsShown() || !AnyColumn(app_.lines, app_.lines.master_keys)) return nullptr;
    const uint32_t line = 1 + Below(CountLines());
    if (CountLines() == 0 || IsDeleted(line)) return nullptr;
    Row* known = FindLine(line);
    if (!known) return nullptr;
    Note("goes to line " + std::to_string(line));
    GoToLine(line);
    return known;
  }
  bool ChangeLine() { return ChangeLine(app_.lines.master_keys); }
  bool ChangeLine(size_t first_column) {
    const auto index = AnyColumn(app_.lines, first_column);
    Row* line = index ? AnyLine() : nullptr;
    return line && FillAnew(app_.lines, *line, *index);
  }
  bool DeleteLine() {
    Row* line = AnyLine();
    if (!line) return false;
    Note("deletes it");
    Press(platform::VK_F1 + 7);
    line->now.clear();
    std::erase_if(record_.lines, [](const Row& row) { return row.read.empty() && row.now.empty(); });
    record_.is_touched = true;
    return true;
  }
  // Another line gets the number of one that goes.
  bool PassNumberOn() {
    const size_t number = IndexOf(app_.lines, "LO");
    if (!app_.may_pass_numbers_on || CountLines() < 2) return false;
    Row* line = AnyLine();
    if (!line || line->read.empty()) return false;
    const string free = line->read[number];
    Note("deletes it");
    Press(platform::VK_F1 + 7);
    line->now.clear();
    record_.is_touched = true;
    const auto has_it = [&](const Row& one) {
      return (!one.now.empty() && one.now[number] == free) ||
             (&one != line && !one.read.empty() && one.read[number] == free);
    };
    if (std::ranges::any_of(record_.lines, has_it)) return true;
    Row* heir = AnyLine();
    return !heir || Fill(app_.lines, *heir, number, free);
  }
  // As a script does it.
  bool ChangePicture() {
    const bool is_of_line = CountLines() && Below(2);
    const Group& group = is_of_line ? app_.lines : app_.record;
    const auto column = std::ranges::find(group.columns, uint32_t{kFldRaw}, &Column::type);
    if (!record_.IsShown() || column == group.columns.end()) return false;
    Row* row = is_of_line ? AnyLine() : &record_.head;
    if (!row) return false;
    const size_t index = column - group.columns.begin();
    std::vector<char16_t> bytes(column->size);
    row->now[index] = row->now[index].empty() || Below(4) ? AnyValue(*column) : "";
    for (size_t i = 0; 2 * i < row->now[index].size(); ++i)
      reinterpret_cast<uint8_t*>(bytes.data())[i] =
          static_cast<uint8_t>(std::stoi(row->now[index].substr(2 * i, 2), nullptr, 16));
    row->typed.insert(index);
    record_.is_touched = true;
    Note("changes " + column->name + " to " + row->now[index]);
    _FldS* field = FieldOf(group, *column);
    if (!row->now[index].empty())
      FldChgRawValF(nullptr, field, bytes.data(), true, kReasonCaller);
    else if (FldClearValF(field) == kSuccess)  // zeros would be data, too
      FldSetValChgStateF(field, true);
    return true;
  }
  // What no form shows, as a script does that asks him: a record beside his or beside a line, and what lies
  // below a line.
  bool ChangeBelow() {
    const bool is_of_line = CountLines() && Below(3);
    Row* master = is_of_line ? AnyLine() : record_.IsShown() ? &record_.head : nullptr;
    std::vector<uint32_t> tables;
    for (uint32_t table = kLines + 1; table < app_.Groups().size() && master; ++table)
      if (app_.Groups()[table]->master == (is_of_line ? &app_.lines : &app_.record)) tables.push_back(table);
    if (tables.empty()) return false;
    const uint32_t table = tables[Below(tables.size())];
    const Group& group = *app_.Groups()[table];
    _GrpInstS* list = InstanceOf(group);
    uint32_t line = group.is_record ? 1 : Below(GinstGetNbOfLineU(list) + 1);
    if (line == 0) {
      GinstAppendEmptyLineF(list, kLineInserted);
      line = GinstGetCurLineU(list);
    }
    if (StateOf(group, line) == kLineDeleted) return false;
    const Texts shown = ShownRow(group, line);
    std::vector<Row>& rows = master->below;
    const auto known = std::ranges::find_if(rows, [&](const Row& row) {
      return row.table == table && !row.now.empty() && Own(group, row.now) == Own(group, shown);
    });
    const bool is_new = known == rows.end();
    if (is_new && !IsProposal(group, shown)) Fail("A row below is not empty.", testing::PrintToString(shown));
    Row& row =
        is_new ? rows.emplace_back(Texts(), shown, std::set<size_t>(), std::vector<Row>(), table) : *known;
    if (!is_new && !group.is_record && Below(3) == 0) {
      Note("deletes a row of " + group.name);
      GinstSelLineF(list, line);
      GinstDelLineF(list);
      row.now.clear();
      std::erase_if(rows, [](const Row& one) { return one.read.empty() && one.now.empty(); });
      record_.is_touched = true;
      return true;
    }
    for (size_t i = group.master_keys; i < group.columns.size(); ++i) {
      const Column& column = group.columns[i];
      const bool is_key = column.Is(kAttrKey);
      if (is_key ? !is_new || column.Is(kAttrAutoIncrement) : !is_new && Below(2)) continue;
      row.now[i] = is_key ? std::to_string(100 + number_ % 1'000'000) : AnyValue(column);
      row.typed.insert(i);
      Note("gives " + group.name + "." + column.name + " the value " + row.now[i]);
      SetValue(Utf16(group.name).c_str(), Utf16(column.name).c_str(), column.ProgramForm(row.now[i]), line);
    }
    return true;
  }
  bool AddLine() {
    siblings::Form* list = Program().list_form;
    if (!record_.IsShown() || !AnyColumn(app_.lines, app_.lines.master_keys)) return false;
    if (CountLines() && IsDeleted(siblings::FormGetCurLineU(list))) return false;
    Note("adds a line");
    siblings::FormSetFocusF(list);
    const Texts shown = CountLines() ? ShownRow(app_.lines, siblings::FormGetCurLineU(list)) : Texts();
    const auto is_shown = [&](const Row& row) {
      return !row.now.empty() && OfLine(row.now) == OfLine(shown);
    };
    if (shown.empty() || !IsProposal(app_.lines, shown) || std::ranges::any_of(record_.lines, is_shown))
      Press(platform::VK_F1 + 6);
    const uint32_t line = siblings::FormGetCurLineU(list);
    Row row = {{}, ShownRow(app_.lines, line)};
    if (!IsProposal(app_.lines, row.now)) Fail("A new line is not empty.", testing::PrintToString(row.now));
    std::copy_n(record_.head.now.begin(), app_.lines.master_keys, row.now.begin());
    record_.is_touched = true;

    // He may stand in a field that must be filled before he can leave it: then he begins there.
    std::vector<size_t> order;
    for (size_t i = app_.lines.master_keys; i < app_.lines.columns.size(); ++i)
      if (app_.lines.columns[i].IsTyped()) order.push_back(i);
    const _FldS* current = siblings::FormCurFldH(list);
    const auto first = std::ranges::find_if(
        order, [&](size_t i) { return FieldOf(app_.lines, app_.lines.columns[i]) == current; });
    const bool is_held = first != order.end() && app_.lines.columns[*first].Is(kAttrRequired);
    if (is_held) std::rotate(order.begin(), first, order.end());
    bool has_typed = false;
    for (size_t i : order) {
      if (!app_.lines.columns[i].Is(kAttrRequired) && has_typed && Below(3) == 0) continue;
      GoToLine(line);  // the last Tab may have led to another one
      has_typed |= FillAnew(app_.lines, row, i);
      if (is_held) Boxes();  // the line isn't complete yet
    }
    if (has_typed) record_.lines.push_back(row);
    return true;
  }

  bool Begin() {
    if (!AnyColumn(app_.record, 0)) return false;
    Note("begins a new record");
    if (!Leave([] { Press('N', {platform::VK_CONTROL}); })) return true;
    const Texts shown = ShownRow(app_.record, 0);
    record_ = {.head = {shown, shown}, .is_new = true};
    if (!IsProposal(app_.record, shown)) Fail("A new record is not empty.", testing::PrintToString(shown));
    bool has_typed = false;
    for (size_t i = 0; i < app_.record.columns.size(); ++i) {
      const Column& column = app_.record.columns[i];
      if (column.IsTyped() && (column.Is(kAttrRequired) || !has_typed || Below(3)))
        has_typed |= FillAnew(app_.record, record_.head, i);
    }
    for (uint32_t lines = Below(3); lines > 0; --lines) AddLine();
    // A file takes a blank one, where neither a card nor lines need it.
    const bool needs_key = app_.may_lack_key && (app_.has_card || app_.lines.IsThere() || server::IsInUse());
    for (size_t i = 0; i < app_.record.keys && needs_key; ++i) {
      if (!record_.head.now[i].empty() || !app_.record.columns[i].IsTyped()) continue;
      if (app_.has_card) SaveInVain();
      FillAnew(app_.record, record_.head, i);
    }
    Note("adds it");
    Below(2) ? Press(platform::VK_F1 + 8) : Press('S', {platform::VK_CONTROL});
    TakeSaved(Boxes(), record_);
    KeepAsRead();
    return true;
  }
  // With all that lies below it, which gets new numbers where the database gives them. Where he numbers the
  // records himself, the copy needs another key.
  bool Copy() {
    if (!record_.IsShown() || record_.HasChanged() || record_.is_touched || app_.HasFixedKeys()) return false;
    if (!IsNumbered(app_.record) && !FillAnew(app_.record, record_.head, 0)) return false;
    Note("copies it");
    boxes_->Answer({kAnswerYes});
    Press(platform::VK_F1 + 8);
    Texts boxes = Boxes();
    std::erase_if(boxes, [](const string& box) {
      return box.ends_with("Add a copy of it?") || box.ends_with("Add the copy?");
    });
    boxes_->Answer({});
    record_.is_new = true;
    CountAsNew(app_.record, record_.head);
    for (Row& line : record_.lines) CountAsNew(app_.lines, line);
    TakeSaved(boxes, record_);
    KeepAsRead();
    return true;
  }
  static bool IsNumbered(const Group& group) {
    return group.columns[group.master_keys].Is(kAttrAutoIncrement);
  }
  void CountAsNew(const Group& group, Row& row) {
    row.read.clear();
    if (IsNumbered(group)) row.now[group.master_keys].clear();
    for (Row& one : row.below) CountAsNew(*app_.Groups()[one.table], one);
  }
  // A copy that a script refuses, or the database, since its key is taken. Then he goes on with the record.
  bool AddInVain() {
    if (!record_.IsShown() || record_.is_new || CountNewsReplaced() > 0) return false;
    const Texts& row = record_.head.now;
    const bool is_taken =
        !app_.record.columns[0].Is(kAttrAutoIncrement) &&
        std::none_of(row.begin(), row.begin() + app_.record.keys, std::mem_fn(&string::empty));
    refused_event_ = app_.has_scripts && (!is_taken || Below(2)) ? OneOf({1135u, 1131u}) : 0;
    if (!is_taken && !refused_event_) return false;
    Note(refused_event_ ? "is refused a copy" : "adds what is there already");
    boxes_->Answer({kAnswerYes});
    Press(platform::VK_F1 + 8);
    Boxes();
    boxes_->Answer({});
    refused_event_ = 0;
    has_noted_ = false;
    counted_ = 0;
    record_.is_touched = true;
    CompareTables();
    return true;
  }
  bool Delete() {
    if (!record_.IsShown()) return false;
    Note("deletes the record");
    boxes_->Answer({kAnswerYes});
    Press('D', {platform::VK_CONTROL});
    const Texts boxes = Boxes();
    if (boxes.size() != 1 || !boxes[0].starts_with("Delete this record?"))
      Fail("A deletion is refused.", testing::PrintToString(boxes));
    has_noted_ = false;
    BeginWork();
    for (const Texts& row : std::vector(meant_["REC"]))
      if (HasKey(row, record_.head.read, app_.record.keys)) TakeAway(app_.record, row);
    CompareTables();
    record_ = {};
    if (SboxGetNbOfCardIdUl()) LookAtRecord();
    return true;
  }
  // ---- Many records at once, and other people

  // By a search that he makes for a field of the record or of its lines.
  bool SearchSimply() {
    const Group& group = app_.lines.IsThere() && Below(3) == 0 ? app_.lines : app_.record;
    // Of lines, or in tables with names of their own.
    if (!app_.has_odd_searches && (&group == &app_.lines || group.table != group.name)) return false;
    const std::vector<Texts>& rows = meant_[group.name];
    const auto index = AnyColumn(group, group.master_keys);
    if (!index || rows.empty() || record_.HasChanged() || record_.is_touched) return false;
    const Column& column = group.columns[*index];
    const string value = rows[Below(rows.size())][*index];
    const bool is_least = column.IsNumber() && Below(2);
    if (value.empty()) return false;
    Note("makes a search for " + column.name + (is_least ? " from " : " ") + value);
    if (MacroCreateSMacroFromFldF(FieldOf(group, column))) Fail("He can't make a simple search.");
    driver::QueueSteps({driver::step::SetText(is_least ? kValueAtLeast : kValueEqual,
                                              Utf16(column.Typed(value, app_.has_comma))),
                        driver::step::Press(platform::IDOK)});
    PrgProcessActionL(MacroFindNextMacroU(0), 0);
    MacroDelMacroF(MacroFindNextMacroU(0));
    const auto is_wanted = [&](const Texts& row) {
      return !row[*index].empty() &&
             (is_least ? std::stod(row[*index]) >= std::stod(value) : row[*index] == value);
    };
    ExpectFound(
        [&](const Texts& record) {
          return std::ranges::any_of(rows, [&](const Texts& row) {
            return HasKey(row, record, app_.record.keys) && is_wanted(row);
          });
        },
        column);
    return true;
  }

  // A column of the records that have one value in another.
  bool ChangeMany() {
    const auto known = AnyColumn(app_.record, 0), changed = AnyColumn(app_.record, app_.record.keys);
    std::vector<Texts>& rows = meant_["REC"];
    if (!known || !changed || rows.empty() || record_.HasChanged() || record_.is_touched) return false;
    const Column &where = app_.record.columns[*known], &column = app_.record.columns[*changed];
    const string value = rows[Below(rows.size())][*known], now = AnyValue(column);
    if (value.empty()) return false;
    const string change = column.SqlName() + "=" + column.Literal(now) + " WHERE " + where.SqlName() + "=" +
                          where.Literal(value);
    Note("changes many: " + change);
    const Texts boxes = RunMacro(kMacroUpdate, " " + change);
    if (boxes != Texts{"Run this macro-command?"})
      Fail("A bulk change is refused.", testing::PrintToString(boxes));
    BeginWork(true);
    for (Texts& row : rows)
      if (row[*known] == value) row[*changed] = now;
    CompareTables();
    if (record_.IsShown()) LookAtRecord();
    return true;
  }

  // Somebody else changes a row with a program of his own.
  bool MeetColleague() {
    const Group& group = app_.lines.IsThere() && Below(2) ? app_.lines : app_.record;
    const auto index = AnyColumn(group, group.keys);
    std::vector<Texts>& rows = meant_[group.name];
    if (!index || rows.empty() || DbConnIsWorkB(DbDataConnH()) || group.columns[*index].Joins() ||
        group.columns[*index].joined_by >= 0 || group.columns[*index].is_number_below)
      return false;
    Texts& row = rows[Below(rows.size())];
    const Row* own = nullptr;  // that he is changing
    if (record_.IsShown() && HasKey(row, record_.head.read, app_.record.keys)) {
      if (&group == &app_.record) own = &record_.head;
      for (const Row& line : record_.lines)
        if (&group == &app_.lines && !line.read.empty() && HasKey(row, line.read, group.keys)) own = &line;
    }
    // What he has typed and taken back may be saved, too.
    if (own && (record_.is_touched || own->now.empty() || own->now[*index] != own->read[*index]))
      return false;
    const Column& column = group.columns[*index];
    row[*index] = AnyValue(column);
    string change =
        "UPDATE " + group.SqlName() + " SET " + column.SqlName() + "=" + column.Literal(row[*index]);
    for (size_t i = 0; i < group.keys; ++i)
      change += (i ? " AND " : " WHERE ") + group.columns[i].SqlName() +
                (row[i].empty() ? " IS NULL" : "=" + group.columns[i].Literal(row[i]));
    Note("meets a colleague: " + change);
    Look(View::kOthers, change);
    return true;
  }

  // Whose number nobody can read, and everybody may choose at once.
  uint32_t CountPeople() {
    return static_cast<uint32_t>(Look(View::kOthers, "SELECT ID FROM PEOPLE").size());
  }
  bool MeetNewcomer() {
    const auto is_person = [](const Column& column) {
      return column.list_sql.find("PEOPLE") != string::npos;
    };
    if (CountPeople() == Application::kMostPeople || DbConnIsWorkB(DbDataConnH()) ||
        (std::ranges::none_of(app_.record.columns, is_person) &&
         std::ranges::none_of(app_.lines.columns, is_person)))
      return false;
    Note("hears of somebody new");
    Look(View::kOthers, Application::NewPerson(CountPeople() + 1));
    return true;
  }

  // Rows go on referring to it.
  bool LoseThing() {
    if (!app_.may_lose_things || things_.size() == 3 || DbConnIsWorkB(DbDataConnH())) return false;
    const string thing = *std::next(things_.begin(), Below(things_.size()));
    const auto proposes_it = [&](const Column& one) { return one.Joins() && one.default_value == thing; };
    if (std::ranges::any_of(app_.record.columns, proposes_it) ||
        std::ranges::any_of(app_.lines.columns, proposes_it))
      return false;
    Note("loses thing " + thing);
    Look(View::kOthers, "DELETE FROM THINGS WHERE THING_ID=" + thing);
    things_.erase(thing);
    lost_things_.insert(thing);
    return true;
  }

  // By the menu of programs, and back. Nobody asks again who he is.
  bool VisitOtherProgram() {
    if (!app_.has_other_program) return false;
    Note("goes to another program");
    if (!Follow(u"THINGS")) return true;
    Press(platform::VK_F1 + 2);
    if (SboxGetNbOfCardIdUl() != things_.size()) Fail("The other program shows other rows.");
    Note("comes back");
    if (!Follow(u"WORK")) Fail("He can't come back.");
    return true;
  }
  bool Follow(const char16_t* program) {
    if (!Close([&] { PrgChainPrgF(program, 0, 0); })) return false;
    if (!session_->TakeNext() || session_->program() != std::u16string(program))
      Fail("The menu leads somewhere else.");
    NewInstance(session_->window());
    Start([&] { return StartProgram(program, "ANNA"); });
    record_ = {};
    return true;
  }

  // Another user of the application changes a record as he does, and saves it. That on his own screen keeps
  // its key and its lines, and once he has begun to change it, the other one leaves it alone.
  struct Turn {
    uint32_t deed, dice;
    char shown[100];
    bool is_changed;
  };
  string KeyOfRecord() const {
    string key;
    for (size_t i = 0; i < app_.record.keys && record_.IsShown(); ++i) key += record_.head.now[i] + "|";
    return key;
  }
  bool WaitForColleague() {
    if (!app_.has_colleague || DbConnIsWorkB(DbDataConnH())) return false;
    Note("waits for a colleague, who");
    Turn turn = {number_, Below(1u << 31), {}, record_.HasChanged() || record_.is_touched};
    KeyOfRecord().copy(turn.shown, sizeof turn.shown - 1);
    Tell(colleague_, {reinterpret_cast<const char*>(&turn), sizeof turn});
    if (!Hear(colleague_)) Fail("A colleague's program has ended.");
    TakeStored();
    return true;
  }
  void WorkAsColleague(int line) {
    bool is_there = false;
    for (Turn turn; read(line, &turn, sizeof turn) == sizeof turn; Answer(line, '+')) {
      if (!std::exchange(is_there, true)) Arrive();
      number_ = turn.deed;
      random_.seed(turn.dice);
      TakeStored();
      TakeTurn(turn);
      driver::AdvanceClock(5000);
      Check();
    }
    TearDown();
    std::_Exit(HasFailure());
  }
  void TakeTurn(const Turn& turn) {
    Press('N', {platform::VK_CONTROL});
    record_ = {};
    if (Below(5) == 0 && Begin()) return;
    GoTo(Program().record_form, FieldOf(app_.record, app_.record.columns[0]));
    Press(platform::VK_F1 + 2);
    Boxes();
    if (SboxGetNbOfCardIdUl() == 0) return;
    PrgProcessActionL(kActSelectRow, int64_t{1 + Below(SboxGetNbOfCardIdUl())} << 16);
    LookAtFound();
    const bool is_shared = KeyOfRecord() == turn.shown;
    if (is_shared && (turn.is_changed || std::ranges::any_of(app_.lines.columns, &Column::is_number_below)))
      return;
    if (Below(2)) {
      ChangeField();
    } else if (is_shared) {
      ChangeLine(app_.lines.keys);
    } else {
      Below(2) ? ChangeLine() : Below(2) ? AddLine() : DeleteLine();
    }
    Save();
  }

  // What is not committed yet.
  bool Undo() {
    if (!before_ || !DbConnIsWorkB(DbDataConnH())) return false;
    Note("undoes the last change");
    if (changes_many_) {  // which has nothing to do with the record shown
      Press('U', {platform::VK_CONTROL});
      meant_ = *std::exchange(before_, {});
      if (record_.IsShown() && !record_.HasChanged() && !record_.is_touched) LookAtRecord();
      return true;
    }
    if (!Leave([] { Press('U', {platform::VK_CONTROL}); })) return true;
    if (answer_ == kAnswerYes) {  // he has changed more, and saved that: he stays with it
      KeepAsRead();
      return true;
    }
    meant_ = *std::exchange(before_, {});
    LookAtRecord();
    return true;
  }
  bool Restart() {
    Note("closes");
    if (!Close()) return true;
    NewInstance();
    Arrive();
    record_ = {};
    return true;
  }

  const Day day_;
  const Application app_;
  uint32_t number_ = 0;
  Tables meant_;
  std::optional<Tables> before_;  // the work that can be undone
  bool changes_many_ = false;
  std::set<string> things_;       // that are there
  std::set<string> lost_things_;  // while the record was shown
  uint32_t counted_ = 0;          // by a script
  uint32_t refused_event_ = 0;    // by a script
  string note_;                   // that a handler has left last
  bool has_noted_ = false;
  User colleague_;
  std::optional<ProgramSession> session_;
  static const std::vector<Deed<Newcomer>> kDeeds;
};

const std::vector<Newcomer::Deed<Newcomer>> Newcomer::kDeeds = {
    {20, &Newcomer::Search},        {15, &Newcomer::Browse},
    {20, &Newcomer::ChangeField},   {4, &Newcomer::EmptyField},
    {4, &Newcomer::Restore},        {5, &Newcomer::TabAround},
    {6, &Newcomer::TypeWrong},      {15, &Newcomer::Save},
    {10, &Newcomer::ChangeLine},    {5, &Newcomer::DeleteLine},
    {8, &Newcomer::AddLine},        {8, &Newcomer::Begin},
    {4, &Newcomer::Copy},           {4, &Newcomer::Delete},
    {6, &Newcomer::Undo},           {2, &Newcomer::Restart},
    {4, &Newcomer::TypeUnfit},      {4, &Newcomer::MeetRefusal},
    {5, &Newcomer::SearchSimply},   {4, &Newcomer::ChangeMany},
    {10, &Newcomer::MeetColleague}, {8, &Newcomer::WaitForColleague},
    {4, &Newcomer::MeetNewcomer},   {5, &Newcomer::AddInVain},
    {5, &Newcomer::PassNumberOn},   {15, &Newcomer::ChangeBelow},
    {4, &Newcomer::LoseThing},      {3, &Newcomer::VisitOtherProgram},
    {5, &Newcomer::ChangePicture}};

// ---- The days, each in a process of its own

struct Report {
  string fault, diary;
};
Report Spend(const Day& day) {
  std::FILE* file = std::tmpfile();
  const pid_t process = fork();
  if (process == 0) {
    dup2(fileno(file), STDOUT_FILENO);
    dup2(fileno(file), STDERR_FILENO);
    std::setbuf(stdout, nullptr);
    alarm(100);  // when it hangs
    Newcomer(day).Work();
    std::_Exit(testing::Test::HasFailure());
  }
  int status = 0;
  waitpid(process, &status, 0);
  Report report;
  std::rewind(file);
  for (char part[4096]; const size_t length = std::fread(part, 1, sizeof part, file);)
    report.diary.append(part, length);
  std::fclose(file);
  const size_t end = report.diary.find('\n');
  std::filesystem::remove_all(report.diary.substr(0, end));  // what a crash has left
  report.diary.erase(0, end + 1);
  if (status == 0) return report;
  const size_t fault = report.diary.find("FAILS: ");
  report.fault = WIFSIGNALED(status) ? "It ends with signal " + std::to_string(WTERMSIG(status))
                                     : "The kernel's own checks complain.";
  if (fault != string::npos)
    report.fault = report.diary.substr(fault + 7, report.diary.find('\n', fault) - fault - 7);
  return report;
}

// Leaves out what the fault does not need.
Day CutDown(Day day, const string& fault) {
  for (size_t size = (day.deeds.size() + 1) / 2; size; size /= 2) {
    for (size_t i = 0; i < day.deeds.size();) {
      Day less = day;
      less.deeds.erase(less.deeds.begin() + i, less.deeds.begin() + std::min(i + size, less.deeds.size()));
      if (Spend(less).fault == fault)
        day = less;
      else
        i += size;
    }
  }
  for (const string& feature : Application(day.seed, day.without).features) {
    Day less = day;
    less.without.insert(feature);
    if (Spend(less).fault == fault) day = less;
  }
  return day;
}

string Setting(const char* name, const string& usual) { return getenv(name) ? getenv(name) : usual; }
template <class T>
string Listed(const T& all) {
  std::ostringstream text;
  for (const auto& one : all) text << (&one == &*all.begin() ? "" : " ") << one;
  return text.str();
}

class AnyApplication : public testing::Test {};

TEST_ON_BOTH(AnyApplication, HoldsWhatItsUserMeans) {
  if (server::IsInUse()) server::TheCluster();  // one for all
  const uint32_t first = std::stoul(Setting("APPLICATION_SEED", "1")),
                 count = std::stoul(Setting("APPLICATION_COUNT", server::IsInUse() ? "8" : "40"));
  std::map<string, uint32_t> faults;
  for (uint32_t seed = first; seed < first + count; ++seed) {
    Day day = {.seed = seed};
    std::istringstream deeds(Setting("APPLICATION_DAY", "")), without(Setting("APPLICATION_WITHOUT", ""));
    for (uint32_t deed; deeds >> deed;) day.deeds.push_back(deed);
    for (string feature; without >> feature;) day.without.insert(feature);
    for (uint32_t i = 0; !getenv("APPLICATION_DAY") && i < std::stoul(Setting("APPLICATION_DEEDS", "40"));
         ++i)
      day.deeds.push_back(seed * 1000 + i);

    Report report = Spend(day);
    if (report.fault.empty()) continue;
    std::cout << "seed " << seed << ": " << report.fault << std::endl;
    const bool is_new = ++faults[report.fault] == 1;
    if (is_new && !getenv("APPLICATION_DAY") && Setting("APPLICATION_CUT", "1") != "0") {
      day = CutDown(day, report.fault);
      report = Spend(day);
    }
    if (is_new)
      std::cout << report.diary << "APPLICATION_SEED=" << seed << " APPLICATION_COUNT=1 APPLICATION_DAY=\""
                << Listed(day.deeds) << "\" APPLICATION_WITHOUT=\"" << Listed(day.without)
                << "\"\nIt has: " << Listed(Application(day.seed, day.without).features) << std::endl;
  }
  for (const auto& [fault, times] : faults) ADD_FAILURE() << times << " x " << fault;
}

}  // namespace
