// Rows that get another key when they are saved (moving.cpp).
#pragma once

#include <map>
#include <optional>

#include "rowsets/sql/statements.h"
#include "siblings/joint_update.h"

namespace rowsets {

// Moves rows of a card group with all that lies below them. The masters are in their fields, under the keys
// that their own rows have.
class RowMover {
 public:
  explicit RowMover(Write& write) : write_(write) {}

  bool Move(const LineKey& from, const LineKey& to);  // kBadRecord when there is no such row
  // One that no row has, to be used for a moment. kReferentialIntegrity when none is found.
  bool FindFreeKey(const LineKey& taken, LineKey& free);
  // What tells the rows of one master apart.
  std::string OwnPartOf(const LineKey& key);

 private:
  struct Value {
    uint32_t type, width;
    std::vector<uint8_t> bytes;
    std::optional<std::vector<uint8_t>> whole = {};  // of a cut one (zqkrnl/fldcut.h)
  };
  using Values = std::vector<Value>;  // of the key fields

  bool Open();
  bool FindRow(const Values& key, bool& is_there);
  Values ValuesOf(const LineKey& key) const;

  Write& write_;
  siblings::JointUpdate update_;
  std::u16string find_;  // a SELECT of the row that has the key :O0, :O1 ...
  bool is_open_ = false;
};

// The row of a record, before it is written: to the key that was typed. Afterwards that is its old key.
bool MoveRecord(Write& write);
// Before it is deleted: the user may have typed another key.
bool ReturnToKeyOfRow(Write& write);

LineKey KeyInFields(_GrpInstS& instance);  // the db forms as they are

// Of a list that is being written.
class MovedRows {
 public:
  explicit MovedRows(Write& write);

  bool IsEmpty() const { return rows_.empty(); }
  bool Contains(uint64_t line) const { return rows_.contains(line); }  // by its bookmark
  // Whether it is the row of a deleted line that only goes on under another key.
  bool Holds(const LineKey& key) { return HolderOf(key); }
  bool MoveAll();
  // That of the current line alone, if it has one, and those that have to make room for the line. NoteMoved
  // tells the list which.
  bool MoveForCurrentLine();
  void NoteMoved();
  // Behind a handler, who may have given the current line yet another key.
  bool Follow(uint64_t line);

 private:
  enum class Stage { kNotBegun, kWaiting, kMoved };
  struct Row {
    LineKey now, to;
    Stage stage = Stage::kNotBegun;
  };

  bool ReadNewKeys();
  bool NoteNewKeys();
  Row* HolderOf(const LineKey& key);
  bool Move(Row& row, const LineKey& to);
  bool MoveWithHolders(Row& first);

  Write& write_;
  RowMover mover_;
  std::map<uint64_t, Row> rows_;         // by the bookmarks of their lines
  std::map<std::string, Row*> holders_;  // by the keys that they have at first
};

}  // namespace rowsets
