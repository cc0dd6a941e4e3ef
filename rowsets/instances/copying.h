// Copies of instances, for snapshots and merges. What the edits of lines need of them is in instance.h.
#pragma once

#include "rowsets/instances/instance.h"

namespace rowsets {

enum class Twin { kNone, kSource, kTarget };

struct CopyOptions {
  bool with_children, redraw;
  bool same_rows = false;    // the copy stands for the rows of its source, and not for others that are alike
  Twin ghost = Twin::kNone;  // which of the two holds the snapshot of the other, on every level
  bool distrusts_row_marks = false;  // the copy has the same rows, but these may have changed since
};

// Copies an instance into another one of the same group and type. Their snapshots are left alone. The
// target's line events are frozen meanwhile. Without children its lines get empty ones, which may be left
// active in their groups.
ResultCode CopyInstance(_GrpInstS& source, _GrpInstS& target, CopyOptions options);

// Makes a child in an empty slot of a line: a copy of `original` with all below it, or empty for null.
ResultCode MakeChild(_GrpInstS& father, uint32_t line, uint32_t slot, _GrpInstS* original);

// Returns the ghost that a new snapshot may overwrite, and makes it if need be: one that is part of the
// snapshot of a master is not the instance's own. It may be active then. Returns null after a failure.
_GrpInstS* OwnGhostOf(_GrpInstS& instance);

// A copy of an instance and of all that lies below it, which can be put back as long as the instance lives.
class KeptTree {
 public:
  explicit KeptTree(_GrpInstS& instance);
  ~KeptTree();
  KeptTree(const KeptTree&) = delete;
  ResultCode failure() const { return failure_; }  // unless it is 0, there is nothing to put back
  ResultCode PutBack() const;

 private:
  const InstanceRef instance_;
  InstanceRef copy_;
  ResultCode failure_ = kSuccess;
};

}  // namespace rowsets
