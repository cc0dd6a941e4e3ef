// Two users work on one order, each with a card of his own, beside a plain model of the tables. Their saves
// are committed, taken back as a whole or up to a savepoint, or fail in the end, while they go on working.
//
//   ORDERS_SEED=7 ORDERS_GAMES=1000 plays other games
#include <array>
#include <cstdlib>
#include <map>
#include <optional>
#include <random>

#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/cardsql.h"

namespace {

using Cells = std::array<std::string, 2>;

struct Row {
  Cells cells;
  std::map<int, Row> below = {};
  bool operator==(const Row&) const = default;
};
using Table = std::map<int, Row>;

// A line as a user sees it.
struct Line {
  int id, key;
  int row_key;  // 0 without a row
  Cells cells;
  std::array<bool, 2> is_written = {};
  bool is_deleted = false;
  std::vector<Line> below = {};
};
using View = std::vector<Line>;

struct State {
  Table rows;
  std::array<View, 2> views;
};

class SharedOrders : public WithTrees {
 protected:
  static constexpr std::array<std::array<const char16_t*, 3>, 2> kFields = {
      {{u"POS", u"ITEM", u"EXTRA"}, {u"SEQ", u"QTY", u"EXTRA"}}};
  static constexpr const char16_t* kGroups[] = {u"LINE", u"SHIP"};

  uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
  bool Chance(uint32_t one_in) { return Below(one_in) == 0; }
  void Note(const std::string& what) { log_ += what + "; "; }

  // ---- The model

  static View Read(const Table& rows, int& id) {
    View view;
    for (const auto& [key, row] : rows)
      view.push_back({++id, key, key, row.cells, {}, false, Read(row.below, id)});
    return view;
  }
  // Returns what a save makes of the rows, or nothing when it must fail.
  std::optional<Table> Saved(Table rows, const View& view, bool is_top) {
    Table moved;
    const auto write = [&](const Line& line, Row& row) {
      for (size_t i = 0; i < 2; ++i) {
        if (line.is_written[i] || line.row_key == 0) row.cells[i] = line.cells[i];
      }
      std::optional<Table> below = Saved(row.below, line.below, false);
      if (below) row.below = *below;
      return below.has_value();
    };
    const auto is_touched = [](const Line& line) {
      return line.is_written[0] || line.is_written[1] || line.key != line.row_key;
    };
    for (const Line& line : view) {
      if (!line.is_deleted || !rows.contains(line.row_key)) continue;
      if (is_top && optimization_ == kDeleteLineByLine) {
        for (const auto& [key, row] : rows[line.row_key].below) {
          may_fail_ |= std::ranges::find(line.below, key, &Line::row_key) == line.below.end();
        }
      }
      rows.erase(line.row_key);
    }
    for (const Line& line : view) {
      if (line.is_deleted || line.row_key == 0 || line.key == line.row_key) continue;
      const auto row = rows.extract(line.row_key);
      if (!row) return std::nullopt;
      moved[line.key] = row.mapped();
    }
    for (auto& [key, row] : moved) {
      if (!rows.emplace(key, row).second) return std::nullopt;
    }
    for (const Line& line : view) {
      if (line.is_deleted) continue;
      if (line.row_key == 0 && !rows.emplace(line.key, Row{}).second) return std::nullopt;
      const auto row = rows.find(line.key);
      if (row == rows.end()) {
        if (is_touched(line)) return std::nullopt;
        Row none;
        if (!write(line, none) || !none.below.empty()) return std::nullopt;
      } else if (!write(line, row->second)) {
        return std::nullopt;
      }
    }
    return rows;
  }
  static void CountAsSaved(View& view) {
    std::erase_if(view, [](const Line& line) { return line.is_deleted; });
    for (Line& line : view) {
      line.row_key = line.key;
      line.is_written = {};
      CountAsSaved(line.below);
    }
  }
  State& Now() { return states_.back(); }

  // ---- Edits, in the card and in all states that may come back

  _GrpInstS* List(size_t user, const Line* master) {
    _GrpInstS* lines = LinesOf(cards_[user]);
    if (!master) return lines;
    Select(lines, LineOf(lines, 0, master->key));  // while a deletion is told, no line is current
    return Child(lines, ship_);
  }
  static std::string Shown(_GrpInstS* list, uint32_t line, size_t level, size_t field) {
    _FldS* shown = Field(kGroups[level], kFields[level][field]);
    char16_t text[64] = {}, *buffer = text;
    EXPECT_EQ(GinstExLoadFldValF(list, line, 1, &shown, &buffer, nullptr), kSuccess);
    std::u16string_view value = TrimRight(text);
    return platform::Utf8(TrimLeft(value));
  }
  static uint32_t LineOf(_GrpInstS* list, size_t level, int key) {
    GinstGetGInstStateU(list);  // tracks
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(list); ++line) {
      if (GinstGetThisLineStateU(list, line) != kLineDeleted &&
          Shown(list, line, level, 0) == std::to_string(key))
        return line;
    }
    ADD_FAILURE() << "no line " << key;
    return 0;
  }
  void Put(size_t level, size_t field, const std::string& text) {
    ASSERT_EQ(FldChgValF(nullptr, Field(kGroups[level], kFields[level][field]), platform::Utf16(text).c_str(),
                         true),
              kSuccess);
  }
  template <class Change>
  void InEachState(size_t user, const Line* master, Change change) {
    const int master_id = master ? master->id : 0;  // the line may go with a change
    for (State& state : states_) {
      View& view = state.views[user];
      if (!master_id) {
        change(view);
      } else if (const auto at = std::ranges::find(view, master_id, &Line::id); at != view.end()) {
        change(at->below);
      }
    }
  }
  int FreeKey(const View& view, const Table* rows) {
    for (;;) {
      const int key = 1 + static_cast<int>(Below(30));
      const bool is_used =
          std::ranges::any_of(view, [&](const Line& line) { return line.key == key || line.row_key == key; });
      if (!is_used && !(rows && rows->contains(key))) return key;
    }
  }
  std::string NewText() { return Chance(6) ? "" : "t" + std::to_string(Below(1000)); }

  void Work(size_t user) {
    View& lines = Now().views[user];
    std::vector<Line*> present;
    for (Line& line : lines) {
      if (!line.is_deleted) present.push_back(&line);
    }
    const Line* master = !present.empty() && Chance(2) ? present[Below(present.size())] : nullptr;
    const size_t level = master ? 1 : 0;
    const View& view = master ? master->below : lines;
    const Table* rows = &Now().rows;
    if (master) rows = rows->contains(master->key) ? &rows->at(master->key).below : nullptr;
    std::vector<const Line*> own;
    for (const Line& line : view) {
      if (!line.is_deleted) own.push_back(&line);
    }
    _GrpInstS* list = List(user, master);
    ASSERT_TRUE(list);
    const std::string name =
        std::string(1, static_cast<char>('A' + user)) + (master ? std::to_string(master->key) + "." : "");
    uint32_t action = Below(8);
    if (own.empty() || action == 0) {
      const Line added = {++last_id_, FreeKey(view, rows), 0, {NewText(), NewText()}};
      Note(name + "+" + std::to_string(added.key));
      InEachState(user, master, [&](View& each) { each.push_back(added); });
      ASSERT_EQ(GinstSelGInstF(list), kSuccess);
      ASSERT_EQ(GinstAppendEmptyLineF(list, kLineInserted), kSuccess);
      Put(level, 0, std::to_string(added.key));
      Put(level, 1, added.cells[0]);
      Put(level, 2, added.cells[1]);
      return;
    }
    const Line& line = *own[Below(own.size())];
    const int id = line.id, key = line.key, new_key = FreeKey(view, rows);
    const auto change = [&](auto what) {
      InEachState(user, master, [&](View& each) {
        const auto at = std::ranges::find(each, id, &Line::id);
        if (at != each.end()) what(each, at);
      });
    };
    Select(list, LineOf(list, level, key));
    if (action == 1) {
      Note(name + "-" + std::to_string(key));
      change([](View& each, View::iterator at) {
        if (at->row_key == 0) return void(each.erase(at));
        at->is_deleted = true;
      });
      ASSERT_EQ(GinstDelLineF(list), kSuccess);
    } else if (action == 2) {
      Note(name + std::to_string(key) + ">" + std::to_string(new_key));
      change([&](View&, View::iterator at) { at->key = new_key; });
      Put(level, 0, std::to_string(new_key));
    } else {
      const size_t cell = Below(2);
      const std::string text = NewText();
      Note(name + std::to_string(key) + (cell ? "b=" : "a=") + text);
      change([&](View&, View::iterator at) {
        at->cells[cell] = text;
        at->is_written[cell] = true;
      });
      Put(level, cell + 1, text);
    }
  }

  // ---- What comes of it

  static void Add(const Table& rows, const std::string& path, Lines& all) {
    for (const auto& [key, row] : rows) {
      all.push_back(path + std::to_string(key) + "|" + row.cells[0] + "|" + row.cells[1]);
      Add(row.below, path + std::to_string(key) + "|", all);
    }
  }
  void CompareTables() {
    Lines expected, found = Look(kPath, "SELECT POS,ITEM,EXTRA FROM LINES WHERE ORDNO=1");
    for (const std::string& row : Look(kPath, "SELECT POS,SEQ,QTY,EXTRA FROM SHIPMENTS WHERE ORDNO=1"))
      found.push_back(row);
    Add(Now().rows, "", expected);
    std::ranges::sort(expected);
    std::ranges::sort(found);
    ASSERT_EQ(found, expected);
  }
  void CompareList(_GrpInstS* list, size_t level, const View& view) {
    for (const Line& line : view) {
      if (line.is_deleted) continue;
      const uint32_t at = LineOf(list, level, line.key);
      ASSERT_NE(at, 0u);
      for (size_t i = 0; i < 2; ++i) ASSERT_EQ(Shown(list, at, level, i + 1), line.cells[i]) << line.key;
      if (level == 0) CompareList(Child(list, ship_, at), 1, line.below);
    }
  }

  void ReadAgain(size_t user) {
    ASSERT_EQ(ReadByKey(cards_[user], u"1"), kSuccess);
    Now().views[user] = Read(Now().rows, last_id_);
  }
  void TakeBack() {
    states_.resize(1);
    CompareTables();
  }
  void Save(size_t user) {
    const std::string name(1, static_cast<char>('A' + user));
    may_fail_ = false;
    const std::optional<Table> rows = Saved(Now().rows, Now().views[user], true);
    const ResultCode result = CardInstUpdateCardToDbF(cards_[user], false);
    Note(name + " saves:" + std::to_string(result));
    ASSERT_TRUE(may_fail_ || (result == kSuccess) == rows.has_value());
    if (result != kSuccess) {
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
      TakeBack();
      return ReadAgain(user);
    }
    ASSERT_FALSE(CardInstIsModifiedB(cards_[user])) << Describe(cards_[user]);
    if (states_.size() == 1) states_.push_back(Now());
    Now().rows = *rows;
    CountAsSaved(Now().views[user]);
  }
  // Saves an order while handlers of the save go on working. What they do is written, too, or waits for the
  // next one.
  void SaveUnderWork(size_t user) {
    const auto is_asked = [](uint32_t event) {
      return event == kEventBeforeCardUpdate || event == kEventAfterCardUpdate ||
             event == kEventBeforeRowUpdate || event == kEventAfterRowUpdate ||
             event == kEventBeforeRowInsert || event == kEventAfterRowInsert ||
             event == kEventBeforeRowDelete || event == kEventAfterRowDelete;
    };
    bool is_working = false;
    is_saving_ = true;
    on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
      if (is_working || !is_asked(event) || !Chance(6) || HasFailure()) return 0;
      is_working = true;
      Note("[" + std::to_string(event));
      Work(user);
      Note("]");
      is_working = false;
      return 0;
    };
    const ResultCode result = CardInstUpdateCardToDbF(cards_[user], false);
    on_event_ = nullptr;
    is_saving_ = false;
    Note("saves:" + std::to_string(result));
    if (result != kSuccess) {  // the line that was being written is gone, say
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
      TakeBack();
    } else if (!CardInstIsModifiedB(cards_[user])) {
      Note("whole");
      if (states_.size() == 1) states_.push_back(Now());
      const std::optional<Table> rows = Saved(Now().rows, Now().views[user], true);
      ASSERT_TRUE(rows);
      Now().rows = *rows;
      return CountAsSaved(Now().views[user]);
    }
    Save(user);
  }
  void EndTransaction() {
    const uint32_t way = Below(5);
    if (way == 0) {
      Note("ROLLBACK");
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
      return TakeBack();
    }
    if (way == 1) {
      const bool loses = Chance(2);
      Note(loses ? "COMMIT fails and loses" : "COMMIT fails");
      siblings::DbTest().failures = {
          {siblings::DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, loses}};
      const bool has_work = DbConnIsWorkB(connection_);
      ASSERT_EQ(DbConnCommitF(connection_) != kSuccess, has_work);
      siblings::DbTest().failures.clear();
      if (!loses) DbConnRollbackF(connection_);
      return TakeBack();
    }
    Commit();
  }
  void Commit() {
    Note("COMMIT");
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    states_.erase(states_.begin(), states_.end() - 1);
    CompareTables();
  }
  void UseSavepoint() {
    // The server's driver gives up at once a savepoint that was set by a statement.
    if (!DbConnIsWorkB(connection_) || server::IsInUse()) return;
    if (states_.size() == 2) {
      Note("SAVEPOINT");
      ASSERT_EQ(Run(u"SAVEPOINT S"), kSuccess);
      states_.push_back(Now());
    } else {
      Note("ROLLBACK TO");
      ASSERT_EQ(Run(u"ROLLBACK TO S"), kSuccess);
      states_.back() = states_[states_.size() - 2];
    }
  }

  void Play(uint32_t seed, size_t users) {
    random_.seed(seed);
    log_.clear();
    optimization_ = Below(3);
    last_id_ = 0;
    ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, optimization_), kSuccess);
    for (const char16_t* text :
         {u"DELETE FROM SHIPMENTS WHERE ORDNO=1", u"DELETE FROM LINES WHERE ORDNO=1",
          u"INSERT INTO LINES VALUES(1,1,'a','b'),(1,2,'c','d'),(1,3,'e','f')",
          u"INSERT INTO SHIPMENTS VALUES(1,1,1,'g','h'),(1,1,2,'i','j'),(1,2,1,'k','l')"})
      ASSERT_EQ(Run(text), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    states_ = {{.rows = {{1, {{"a", "b"}, {{1, {{"g", "h"}}}, {2, {{"i", "j"}}}}}},
                         {2, {{"c", "d"}, {{1, {{"k", "l"}}}}}},
                         {3, {{"e", "f"}}}},
                .views = {}}};
    for (size_t user = 0; user < 2; ++user) {
      cards_[user] = CardInstCreateH(card_);
      ReadAgain(user);
    }
    for (int step = 0; step < 80 && !HasFailure(); ++step) {
      const size_t user = Below(users);
      const uint32_t action = Below(12);
      if (action < 8) Work(user);
      if (action == 8 || action == 9) users == 1 ? SaveUnderWork(user) : Save(user);
      if (action == 10) EndTransaction();
      if (action == 11) UseSavepoint();
      if (!HasFailure()) CompareList(LinesOf(cards_[user]), 0, Now().views[user]);
    }
    for (size_t user = 0; user < 2 && !HasFailure(); ++user) {
      Save(user);
      if (!HasFailure()) Commit();
    }
    if (HasFailure()) std::cout << "ORDERS_SEED=" << seed << ": " << log_ << "\n";
    for (_CardInstS* card : cards_) CardInstDelCardInstF(card);
  }

  void PlayAll(size_t users) {
    StartOrders();
    for (size_t level = 0; level < 2; ++level) {
      const std::u16string table = level ? u"SHIPMENTS" : u"LINES";
      ASSERT_EQ(Run((u"ALTER TABLE " + table + u" ADD EXTRA VARCHAR(10)").c_str()), kSuccess);
      AddField({.group = kGroups[level], .name = u"EXTRA", .position = 11, .table = table.c_str()});
    }
    ASSERT_EQ(Run(u"DELETE FROM NOTES"), kSuccess);
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
    const uint32_t first = Setting("ORDERS_SEED", 1),
                   games = Setting("ORDERS_GAMES", server::IsInUse() ? 2 : 10);
    for (uint32_t seed = first; seed < first + games && !HasFailure(); ++seed) Play(seed, users);
  }

  static uint32_t Setting(const char* name, uint32_t otherwise) {
    const char* text = getenv(name);
    return text ? static_cast<uint32_t>(atoi(text)) : otherwise;
  }

  std::mt19937 random_;
  std::string log_;
  bool is_saving_ = false;
  uint32_t optimization_ = 0;
  bool may_fail_ = false;  // a detail that the user has not seen is in the way of a deletion, or is not
  int last_id_ = 0;
  std::vector<State> states_;  // the present one comes last, after those that a rollback brings back
  std::array<_CardInstS*, 2> cards_ = {};
};

TEST_ON_BOTH(SharedOrders, HoldWhatEachUserHasSavedAndNothingElseOfHis) { PlayAll(2); }

TEST_ON_BOTH(SharedOrders, HoldWhatHandlersOfTheSaveHaveChanged) { PlayAll(1); }

}  // namespace
