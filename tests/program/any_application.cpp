// Each newcomer here has made an application of his own (application.h), and spends a day with it. What he
// does stands here, and what must come of it in application_user.h.
//
// APPLICATION_SEED and APPLICATION_COUNT take other applications, and APPLICATION_DEEDS longer days. What
// fails is cut down to the fewest deeds and features, and told with the settings that repeat just that:
// APPLICATION_DAY has the numbers of its deeds, APPLICATION_WITHOUT the features that it can do without. With
// APPLICATION_CUT=0 nothing is cut.
#include <sys/wait.h>

#include <sstream>

#include "resources/macros.h"
#include "tests/program/application_user.h"

namespace {

using namespace made_up;

struct Day {
  uint32_t seed = 0;
  std::vector<uint32_t> deeds = {};  // each deed begins with dice of its own
  std::set<string> without = {};
};

class Newcomer : public ApplicationUser {
 public:
  explicit Newcomer(const Day& day) : ApplicationUser(day.seed, day.without), day_(day) {}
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
  // ---- Deeds

  // Searches by what he types into an empty form. An empty field finds all records.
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
    Row* line = Below(2) ? AnyLine() : nullptr;
    const Group& group = line ? app_.lines : app_.record;
    Row& row = line ? *line : record_.head;
    for (size_t i = 0; i < row.read.size(); ++i) {
      const Column& column = group.columns[i];
      if (row.now[i] == row.read[i] || column.Joins() || !column.IsTyped()) continue;
      if (line && column.Is(kAttrKey)) continue;
      Note("restores " + column.name);
      GoTo(FormOf(group), FieldOf(group, column));
      PrgProcessActionL(kActRestoreField, 0);
      row.now[i] = row.read[i];
      row.typed.erase(i);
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
  // Types a value that the form refuses, and takes it back.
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
  // Types a value that the form accepts and the database refuses, and takes it back.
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
    if (ReplacesNews(group, unfit)) return false;  // he would be told of the others' changes first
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
    refused_event_ = OneOf({1137u, 1133u});  // the event before anything is written, or the one after all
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

  // Goes to any line, and returns what he knows of it.
  Row* AnyLine() {
    if (!record_.IsShown() || !AnyColumn(app_.lines, app_.lines.master_keys)) return nullptr;
    const uint32_t line = 1 + Below(CountLines());
    if (CountLines() == 0 || IsDeleted(line)) return nullptr;
    Row* known = FindLine(line);
    if (!known) return nullptr;
    Note("goes to line " + std::to_string(line));
    GoToLine(line);
    return IsUntouched(line) ? nullptr : known;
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
  // Deletes a line, and gives its number to another one.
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
  // Changes a picture, as a script does it.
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
    else if (FldClearValF(field) == kSuccess)  // a picture of zeros would be data, too
      FldSetValChgStateF(field, true);
    return true;
  }
  // Changes what no form shows, as a script does that asks him: a record beside his or beside a line, and
  // what lies below a line.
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
      // A script changes a field also when it writes what the field holds already.
      record_.is_touched |= !row.read.empty() && row.now[i] == row.read[i];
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
    // A new line stands above the current one. The database numbers lines in the order of the list.
    size_t place = record_.lines.size();
    for (uint32_t below = CountLines(); below > line; --below)
      if (const Row* next = FindLine(below)) place = next - record_.lines.data();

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
    if (has_typed) record_.lines.insert(record_.lines.begin() + place, row);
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
    // A file accepts a blank key, where neither a card nor lines need it.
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
  // Copies the record with all that lies below it, which gets new numbers where the database gives them.
  // Where he numbers the records himself, the copy needs another key.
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
  // Asks for a copy that a script refuses, or the database, since its key is taken. Then he goes on with the
  // record.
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

  // Searches by a simple selection that he makes for a field of the record or of its lines.
  bool SearchSimply() {
    const Group& group = app_.lines.IsThere() && Below(3) == 0 ? app_.lines : app_.record;
    // Searches by lines, or in tables with names of their own, are odd ones.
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

  // Changes a column of all records that have a certain value in another column.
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
    const Row* own = nullptr;  // the row that he himself is changing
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

  // Somebody new gets the code of another one, and a script reads the lists again.
  bool MeetNamesake() {
    const string number = std::to_string(1 + Below(Application::kPeople)), code = "P" + number;
    std::vector<std::pair<_FldS*, string*>> lists;
    for (Group* group : {&app_.record, &app_.lines})
      for (Column& column : group->columns)
        if (column.choices.find("=" + code + ",") != string::npos)
          lists.emplace_back(FieldOf(*group, column), &column.choices);
    if (lists.empty() || app_.has_colleague || DbConnIsWorkB(DbDataConnH())) return false;
    Note("hears that " + code + " is somebody new, and the former one R" + number);
    Look(View::kOthers, "UPDATE PEOPLE SET CODE='R" + number + "' WHERE ID='U" + number + "'");
    Look(View::kOthers, "INSERT INTO PEOPLE VALUES('V" + number + "','" + code + "')");
    for (const auto& [field, choices] : lists) {
      (*choices)[choices->find("=" + code) + 1] = 'R';
      FldRefreshChoiceListF(field);
    }
    return true;
  }

  // Somebody deletes a thing to which rows go on referring.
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

  // Goes to the other program by the menu of programs, and back. Nobody asks again who he is.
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

  // Another user of the application changes a record as he does, and saves it. The record on this user's
  // screen keeps its key and its lines, and once he has begun to change it, the other one leaves it alone.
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

  // Takes back what is not committed yet.
  bool Undo() {
    if (!before_ || !DbConnIsWorkB(DbDataConnH())) return false;
    Note("undoes the last change");
    if (changes_many_) {  // a change of many has nothing to do with the record shown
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
  User colleague_;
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
    {5, &Newcomer::ChangePicture},  {4, &Newcomer::MeetNamesake}};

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
    alarm(100);  // ends a day that hangs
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
  std::filesystem::remove_all(report.diary.substr(0, end));  // the folder that a crash has left
  report.diary.erase(0, end + 1);
  if (status == 0) return report;
  const size_t fault = report.diary.find("FAILS: ");
  report.fault = WIFSIGNALED(status) ? "It ends with signal " + std::to_string(WTERMSIG(status))
                                     : "The kernel's own checks complain.";
  if (fault != string::npos)
    report.fault = report.diary.substr(fault + 7, report.diary.find('\n', fault) - fault - 7);
  return report;
}

// Returns the day without the deeds and features that the fault does not need.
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
  if (server::IsInUse()) server::TheCluster();  // one server for all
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
