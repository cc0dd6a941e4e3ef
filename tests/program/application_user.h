// Somebody who works in an application that nobody has tried (application.h). Beside its tables stand plain
// ones, in which each deed does what he means by it. Nothing may change that was not typed, proposed or
// joined, nothing may appear that nobody has entered, and the forms show what the tables hold. His deeds are
// in any_application.cpp.
#pragma once

#include <iostream>
#include <map>

#include "fields/definitions/field.h"
#include "platform/test_hooks.h"
#include "sample/values.h"
#include "tests/program/application.h"
#include "tests/program/worker.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/supervisor.h"

namespace made_up {

namespace driver = platform::driver;
using platform::Utf16, platform::Utf8;

class ApplicationUser : public Worker {
 protected:
  ApplicationUser(uint32_t seed, const std::set<string>& without) : app_(seed, without) {
    std::cerr << folder_.string() << std::endl;
  }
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
  // Writes a note into the master and all lines, as a handler does it.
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
    if (!FldGrpFindGrpH(u"REC")) return;  // the other program is open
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
  static constexpr uint32_t kLines = 1;  // the groups after this one in Groups() are shown by no form

  // Rows are seen as others see them, or as he does, with what still waits for its commit.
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
  // Returns the rows in the order of their keys, as a list shows them and as the database numbers new ones.
  static std::vector<Texts> Stored(const Group& group, View view) {
    string row, order;
    for (const Column& column : group.columns) {
      const string text = column.type != kFldRaw ? "CAST(" + column.SqlName() + " AS VARCHAR(2000))"
                          : server::IsInUse()    ? "ENCODE(" + column.SqlName() + ",'hex')"
                                                 : "HEX(" + column.SqlName() + ")";
      row += (row.empty() ? "" : "||'|'||") + (column.IsStored() ? "COALESCE(" + text + ",'')" : "''");
    }
    for (size_t i = 0; i < group.keys; ++i) order += (i ? "," : " ORDER BY ") + group.columns[i].SqlName();
    std::vector<Texts> rows;
    for (const string& one : Look(view, "SELECT " + row + " FROM " + group.SqlName() + order)) {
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
  // Returns the bytes of a field as they are stored: zeros fill the field up.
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
  // Returns the group's instance for the record or line shown.
  static _GrpInstS* InstanceOf(const Group& group) { return GinstGetActiveGInstH(Utf16(group.name).c_str()); }
  static uint32_t StateOf(const Group& group, uint32_t line) {
    return GinstGetThisLineStateU(InstanceOf(group), line);
  }
  // Returns whether a line is marked as deleted. It stays in the list where the card's option says so.
  bool IsDeleted(uint32_t line) const { return StateOf(app_.lines, line) == kLineDeleted; }
  // Returns a row without the master's key, which a new row may lack yet.
  static Texts Own(const Group& group, const Texts& row) {
    return {row.begin() + group.master_keys, row.end()};
  }
  Texts OfLine(const Texts& row) const { return Own(app_.lines, row); }
  // A new line that nobody has touched may look like one in which he has typed just the default answer.
  bool IsUntouched(uint32_t line) const {
    return line == siblings::FormGetCurLineU(Program().list_form) &&
           GinstIsLineEmptyB(InstanceOf(app_.lines));
  }
  // Returns what he knows of a line. New lines may look alike, and only their order tells them apart.
  Row* FindLine(uint32_t line) {
    if (IsUntouched(line)) return nullptr;
    const Texts shown = OfLine(ShownRow(app_.lines, line));
    uint32_t alike_above = 0;
    for (uint32_t above = 1; above < line; ++above)
      if (!IsDeleted(above) && !IsUntouched(above) && OfLine(ShownRow(app_.lines, above)) == shown)
        ++alike_above;
    for (Row& row : record_.lines)
      if (!row.now.empty() && OfLine(row.now) == shown && alike_above-- == 0) return &row;
    return nullptr;
  }

  // Returns what a column gets from the joins of its row's numbers. With `had_lost`, things that were lost
  // since he came to the record count as still there.
  string Joined(const Group& group, const Texts& row, size_t index, bool had_lost = false) const {
    const size_t source = group.columns[index].joined_by;
    const bool is_joined = !group.columns[source].IsStored();
    return JoinedBy(group, group.columns[index],
                    is_joined ? Joined(group, row, source, had_lost) : row[source], had_lost);
  }
  // Returns what a join gives for a number. Empty where somebody has deleted the row with that number.
  string JoinedBy(const Group& group, const Column& column, const string& number,
                  bool had_lost = false) const {
    const bool is_thing = group.columns[column.joined_by].joined_by < 0;
    const bool is_there = things_.contains(number) || (had_lost && lost_things_.contains(number));
    if (number.empty() || (is_thing && !is_there)) return {};
    return column.Plain(Application::Joined(column.joined_column, std::stoi(number)));
  }
  bool IsProposed(const Group& group, const Texts& row, size_t index) const {
    const Column& column = group.columns[index];
    return row[index].empty() || column.is_stepped || row[index] == column.default_value ||
           (column.joined_by >= 0 && row[index] == Joined(group, row, index));
  }
  // Returns whether a row holds only what was proposed.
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
  // Compares the rows of a list, or of a record beside another one, which may hold only what is proposed.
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
  // Checks that names and prices beside a number belong to it.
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
      // The name beside a proposed number comes when its line is checked.
      const bool may_come = shown.empty() && number == source.default_value &&
                            line == siblings::FormGetCurLineU(Program().list_form);
      if (lost_things_.contains(number)) continue;
      if (!source.Is(kAttrJoinAfterValidation) && shown != joined && !may_come)
        Fail(shown.empty() ? "A joined value is missing." : "A joined value is wrong.",
             "  " + column.name + " shows " + shown + " beside " + number);
    }
  }

  // Takes in what is shown after a move: another record, as the tables hold it now, or an empty form.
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
  // replaces only what is joined by the number that he has typed last.
  void TakeProposals(const Group& group, Row& row, const Texts& shown, int typed = -1) const {
    const bool is_new = row.read.empty() || (&group == &app_.record && record_.is_new);
    for (size_t i = 0; i < shown.size(); ++i) {
      if (shown[i] == row.now[i]) continue;
      const Column& column = group.columns[i];
      // A refused save may have left these. Apply says what the tables get.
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
      // The form may still show the sort of a lost thing, and join the rate of that sort.
      const bool is_joined =
          column.joined_by >= 0 &&
          (shown[i] == Joined(group, row.now, i) || shown[i] == Joined(group, row.now, i, true)) &&
          (is_behind || (has_new_source && !is_his));
      // A script may have written this before the database refused the line, or all of them as copies.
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
    std::vector<Texts> lines;
    for (uint32_t line = 1; line <= CountLines(); ++line)
      if (!IsUntouched(line)) lines.push_back(ShownRow(app_.lines, line));
    for (Row& row : record_.lines) {
      const auto is_it = [&](const Texts& shown) { return OfLine(shown) == OfLine(row.now); };
      if (row.now.empty() || std::ranges::any_of(lines, is_it)) continue;
      for (const Texts& shown : lines) {
        Row other = row;
        SeeNews(app_.lines, other, shown);
        TakeProposals(app_.lines, other, shown);
        if (OfLine(other.now) == OfLine(shown)) row = other;
      }
    }
  }

  // Takes over a colleague's change of another column, which the form may show after a save.
  void SeeNews(const Group& group, Row& row, const Texts& shown) const {
    if (row.read.empty() || row.now.empty()) return;
    const auto& rows = meant_.at(group.name);
    const auto stored =
        std::ranges::find_if(rows, [&](const Texts& one) { return HasKey(one, row.read, group.keys); });
    for (size_t i = 0; i < shown.size() && stored != rows.end(); ++i)
      if (row.now[i] == row.read[i] && shown[i] == (*stored)[i]) row.now[i] = row.read[i] = shown[i];
  }
  // Returns whether he has typed over what somebody else has changed meanwhile. He is told so once for each
  // row, unless that gets another key.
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
  // Counts the people in a list of choices. Their numbers can't be read, and a new one can be chosen at once.
  uint32_t CountPeople() {
    return static_cast<uint32_t>(Look(View::kOthers, "SELECT ID FROM PEOPLE WHERE ID LIKE 'U%'").size());
  }
  string AnyValue(const Column& column) {
    // The window of a control lists those who were there when the program began.
    if (column.type == kFldAlphanumericChoice && !column.list_sql.empty())
      return "U" + std::to_string(1 + Below(column.has_control ? Application::kPeople : CountPeople()));
    // The numbers are few, so that he uses those of deleted lines again. A line with a new number takes two.
    if (column.is_number_below)
      return std::to_string(1 + Below(std::max<size_t>(9, 3 * record_.lines.size())));
    if (column.Joins() && column.joined_by < 0) return *std::next(things_.begin(), Below(things_.size()));
    if (column.Joins()) return std::to_string(1 + Below(Application::kSorts));
    return column.AnyValue([&](uint32_t limit) { return Below(limit); });
  }
  // Returns another value for the column, or a blank when there is none.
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
  // Returns any column that he can type into.
  std::optional<size_t> AnyColumn(const Group& group, size_t first) {
    std::vector<size_t> all;
    for (size_t i = first; i < group.columns.size(); ++i)
      if (group.columns[i].IsTyped()) all.push_back(i);
    if (all.empty()) return {};
    return all[Below(all.size())];
  }

  // ---- What he has saved

  // Takes in that the given record was saved, or why it was not. By now the form may show another one.
  bool TakeSaved(const Texts& given, const Record&) override {
    Texts boxes = given;
    size_t told = 0;
    for (; boxes.size() == 1 && boxes[0].starts_with("Somebody else has changed "); ++told) {
      Note("is told " + boxes[0]);
      CompareTables();  // nothing is saved until he saves once more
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
    // The rows that were there come first. Those that nobody knows then are the new ones.
    uint32_t added = 0;
    for (const bool is_new : {false, true})
      for (Row& line : record_.lines)
        if (line.read.empty() == is_new) added += ApplyLine(line);
    CompareTables();
    const uint32_t counted = std::exchange(counted_, 0);
    if (app_.has_scripts && counted != added)
      Fail("A script has counted other lines than were added.",
           "  " + std::to_string(counted) + " instead of " + std::to_string(added));
    if (told > 0) KeepAsRead();  // he has stayed with the record
    return told == 0;
  }
  // Applies a saved line with what lies below it. Returns whether handlers have seen it as a new one.
  bool ApplyLine(Row& line) {
    if (!line.HasChanged()) {
      TakeStamps(app_.lines, line);
      ApplyBelow(app_.lines, line);
      return false;
    }
    const bool is_added = IsAdded(line);
    if (line.read.empty()) TakeGiven(app_.lines, line);
    if (is_added && app_.has_scripts) line.now.back() = Application::kWritten;
    if (!line.now.empty()) {
      std::copy_n(record_.head.now.begin(), app_.lines.master_keys, line.now.begin());
      Settle(app_.lines, line);
    }
    ApplyBelow(app_.lines, line);
    Apply(app_.lines, line);
    return is_added;
  }
  // Applies a change to the rows below a row: they come, move and go with it.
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
  // Takes over the note that a handler has written into all rows.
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
  // Returns whether handlers see a line as a new one, as they do one with another key.
  bool IsAdded(const Row& line) const {
    if (line.read.empty() || line.now.empty()) return line.read.empty();
    const size_t first = app_.lines.master_keys, end = app_.lines.keys;
    return !std::equal(line.read.begin() + first, line.read.begin() + end, line.now.begin() + first);
  }
  // Begins work that can be undone. What was saved earlier no longer can.
  void BeginWork(bool changes_many = false) {
    before_ = meant_;
    changes_many_ = changes_many;
  }
  static void TakeGiven(const Group& group, Row& row) {
    for (size_t i = 0; i < group.columns.size(); ++i)
      if (!group.columns[i].given.empty()) row.now[i] = group.columns[i].given;
  }
  // Takes over the numbers that the database has given a row, and proposals that have come with the save.
  void Settle(const Group& group, Row& row) {
    const std::vector<Texts>& known = meant_[group.name];
    const std::vector<Texts> all = Stored(group, View::kHis);
    for (const bool has_proposals : {false, true}) {
      for (const Texts& stored : all) {
        Row other = row;
        const bool is_new = std::ranges::find(known, stored) == known.end();
        for (size_t i = 0; i < stored.size(); ++i)
          if (group.columns[i].IsStamp() || (i < group.keys && other.now[i].empty() && is_new))
            other.now[i] = stored[i];
        if (has_proposals) TakeProposals(group, other, stored);
        if (other.now != stored) continue;
        row = other;
        return;
      }
    }
  }
  // Writes a row into the plain tables. What he has typed replaces what a colleague has, even where it is
  // what he had read.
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
  // Takes over stamps: what was typed and taken back may have been saved.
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
  // Deletes a row with all that lies below it.
  void TakeAway(const Group& group, const Texts& row) {
    for (const Group* below : app_.Groups())
      for (const Texts& one : std::vector(meant_[below->name]))
        if (below->master == &group && below->HoldsKeyOf(row, one)) TakeAway(*below, one);
    std::erase(meant_[group.name], row);
  }
  static bool HasKey(const Texts& row, const Texts& key, size_t keys) {
    return std::equal(key.begin(), key.begin() + keys, row.begin());
  }

  Application app_;
  uint32_t number_ = 0;
  Tables meant_;
  std::optional<Tables> before_;  // the work that can be undone
  bool changes_many_ = false;
  std::set<string> things_;       // the numbers of the things that exist
  std::set<string> lost_things_;  // things that were deleted while the record was shown
  uint32_t counted_ = 0;          // how often a script has counted
  uint32_t refused_event_ = 0;    // the event that a script refuses
  string note_;                   // the last note of a handler
  bool has_noted_ = false;
  std::optional<ProgramSession> session_;
};

}  // namespace made_up
