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

  // Tells whether rows can be moved, and prepares it. Returns false also after a failure. The other functions
  // may be used only after it has returned true.
  bool CanMove();
  bool Move(const LineKey& from, const LineKey& to);  // kBadRecord when there is no such row
  // Finds a key that no row has, to be used for a moment. Fails with kReferentialIntegrity when there is
  // none.
  bool FindFreeKey(const LineKey& taken, LineKey& free);
  // Returns the part of a key that tells the rows of one master apart.
  std::string OwnPartOf(const LineKey& key);

 private:
  struct Value {
    uint32_t type, width;
    std::vector<uint8_t> bytes;
    std::optional<std::vector<uint8_t>> whole = {};  // of a value that was cut (zqkrnl/fldcut.h)
  };
  using Values = std::vector<Value>;  // of the key fields

  bool FindRow(const Values& key, bool& is_there);
  Values ValuesOf(const LineKey& key) const;

  Write& write_;
  siblings::JointUpdate update_;
  std::u16string find_;            // a SELECT of the row that has the key :O0, :O1 ...
  std::vector<bool> is_own_part_;  // for each key field, whether it is named there
  bool is_open_ = false;
};

// Moves the row of the record, or of a line that was written already, to the key that somebody has given it
// since.
bool FollowKey(Write& write);
// Puts the new key of the line in the fields into those fields of its details that show it.
void ShowNewKeyBelow(_GrpInstS& moved);
// Puts the key that its row has back into the fields of a line, before the row is deleted.
bool ReturnToKeyOfRow(Write& write);

// The rows of a list that is being written whose lines have got another key, and are new lines since.
class MovedRows {
 public:
  explicit MovedRows(Write& write) : write_(write), mover_(write) {}

  // Tells whether the row of the deleted line in the fields only goes on under another key. The row is that
  // of the new line from then on.
  bool KeepRow();
  bool MoveAll();
  // Moves the row of the current line alone, if it has one, and those that have to make room for the line.
  bool MoveForCurrentLine();
  // Tells whether a line must wait for the next save, since it got another key too late for this one.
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
  std::optional<uint64_t> changes_ = {};           // the changes of the list that are known here
  std::map<uint64_t, Row> rows_;                   // by the bookmarks of their lines
  std::unordered_map<std::string, Row*> holders_;  // by the keys that they have at first
};

}  // namespace rowsets
