// Rows that get another key when they are saved (moving.cpp).
#pragma once

#include <map>
#include <optional>
#include <unordered_map>

#include "rowsets/sql/statements.h"
#include "siblings/joint_update.h"

namespace rowsets {

// Moves rows of a card group with all that lies below them. The masters are in their fields, under the keys
// that their own rows have.
class RowMover {
 public:
  explicit RowMover(Write& write) : write_(write) {}

  // False also after a failure; then, and before it was asked, the rest is not for use.
  bool CanMove();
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

  bool FindRow(const Values& key, bool& is_there);
  Values ValuesOf(const LineKey& key) const;

  Write& write_;
  siblings::JointUpdate update_;
  std::u16string find_;            // a SELECT of the row that has the key :O0, :O1 ...
  std::vector<bool> is_own_part_;  // of the key fields: named there
  bool is_open_ = false;
};

// The row of the record, or of a line that was written already: to the key that somebody has given it since.
bool FollowKey(Write& write);
// The details of the line in the fields may show its key in fields of their own.
void ShowNewKeyBelow(_GrpInstS& moved);
// Before it is deleted.
bool ReturnToKeyOfRow(Write& write);

// Of a list that is being written: those of new lines.
class MovedRows {
 public:
  explicit MovedRows(Write& write) : write_(write), mover_(write) {}

  // Whether the row of the deleted line in the fields only goes on under another key. It is that of the new
  // line from then on.
  bool KeepRow();
  bool MoveAll();
  // That of the current line alone, if it has one, and those that have to make room for the line.
  bool MoveForCurrentLine();
  // The row of a line that got another key too late for this save waits for the next one.
  bool MustWait(uint64_t line);

 private:
  enum class Stage { kNotBegun, kWaiting, kMoved };
  struct Row {
    uint64_t line;  // its bookmark
    LineKey now, to = {};
    Stage stage = Stage::kNotBegun;
  };

  bool AreMovable();
  void FollowList();
  bool ReadNewKeys();
  Row* HolderOf(const LineKey& key);
  bool Move(Row& row, const LineKey& to);
  bool MoveWithHolders(Row& first);

  Write& write_;
  RowMover mover_;
  std::optional<bool> are_movable_ = {};
  std::optional<uint64_t> changes_ = {};           // of the list, that are known here
  std::map<uint64_t, Row> rows_;                   // by the bookmarks of their lines
  std::unordered_map<std::string, Row*> holders_;  // by the keys that they have at first
};

}  // namespace rowsets
