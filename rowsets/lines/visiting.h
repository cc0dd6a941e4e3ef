// For operations that lead many lines through the fields, while handlers may select others in between.
#pragma once

#include "rowsets/instances/instance.h"

namespace rowsets {

// Of a line from 1 to the count, as far as it has been tracked.
inline uint32_t StateOfLine(_GrpInstS& list, uint32_t line) {
  return line == list.current_line && list.IsActive() ? list.state : VinstGetStateU(*list.rowset, line);
}

// An active list lets go of its current line, which must have been saved. The fields are then free for values
// that belong to no line: whoever tracks or saves them meanwhile reaches element 0 only.
void LeaveLine(_GrpInstS& list);
// Loads that line into an active list, without saving what the fields hold. Line 0 blanks them.
ResultCode ReturnToLine(_GrpInstS& list, uint32_t line);

// Saves the current line of an active list, whose fields were just loaded in both forms, without tracking.
// Unless it is `edited`, or a handler of the conversion's events edits it, nothing is converted once more.
ResultCode StoreLoadedLine(_GrpInstS& list, bool edited);

// For who makes details, each of which becomes the active instance of its group. At the end of the scope the
// groups of a tree of card groups (or of none) have their former instances again, where these still live.
class KeptTreeSelection {
 public:
  explicit KeptTreeSelection(_CardGrpS* top);
  // Those below the instance; and if it is active then, they show the details of its current line.
  explicit KeptTreeSelection(_GrpInstS& master);
  ~KeptTreeSelection();
  KeptTreeSelection(const KeptTreeSelection&) = delete;

 private:
  void Remember(_CardGrpS* top);

  InstanceRef master_;
  std::vector<InstanceRef> former_;
};

}  // namespace rowsets
