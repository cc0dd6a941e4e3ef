// Helpers for operations that lead many lines through the fields, while handlers may select others in
// between.
#pragma once

#include "rowsets/instances/instance.h"

namespace rowsets {

// Returns the state of a line from 1 to the count, as far as it has been tracked.
inline uint32_t StateOfLine(_GrpInstS& list, uint32_t line) {
  return line == list.current_line && list.IsActive() ? list.state : VinstGetStateU(*list.rowset, line);
}

// A line that is named before a save, which may insert another one. The current line stands for whichever is
// current afterwards.
class NamedLine {
 public:
  NamedLine(_GrpInstS& list, uint32_t line)
      : line_(line),
        changes_(list.rowset->changes),
        bookmark_(line == list.current_line ? 0 : VinstGetLineBookmarkU(*list.rowset, line)) {}
  uint32_t In(_GrpInstS& list) const {  // 0 when it is gone
    if (!bookmark_) return list.current_line;
    return list.rowset->changes == changes_ ? line_ : GinstGetLineIndexFromBookmarkU(&list, bookmark_);
  }

 private:
  uint32_t line_;
  uint64_t changes_, bookmark_;
};

// Takes an active list to line 0 without loading that. Its current line must have been saved. The fields are
// then free for values that belong to no line, until they become one: a new one by GinstExAppendLineF, or an
// old one.
void LeaveLine(_GrpInstS& list);
ResultCode SaveAndLeaveLine(_GrpInstS& list);  // which is active then
// Makes the fields of an active list on line 0 the values of that line, which is the current one then. It
// keeps its details, and has yet to be stored.
ResultCode TakeFieldsAsLine(_GrpInstS& list, uint32_t line);
// Loads that line into an active list, without saving what the fields hold; the first one when it is gone.
// The fields of an empty list are blanked.
ResultCode ReturnToLine(_GrpInstS& list, uint32_t line);

// Saves the current line of an active list, whose fields were just loaded in both forms, without tracking.
// Unless it is `edited`, or a handler of the conversion's events edits it, nothing is converted once more.
ResultCode StoreLoadedLine(_GrpInstS& list, bool edited);

// Remembers which instances are active in some groups, while others are made and become active. At the end of
// the scope the groups have their former instances again, where these still live.
class KeptSelection {
 public:
  explicit KeptSelection(const KXGrp* group_or_null);
  explicit KeptSelection(_CardGrpS* top);  // the groups of its tree
  // Remembers those of the groups below the instance. If it is active at the end, these show the details of
  // its current line instead.
  explicit KeptSelection(_GrpInstS& master);
  ~KeptSelection();
  KeptSelection(const KeptSelection&) = delete;

 private:
  void Remember(const KXGrp* group);
  void Remember(_CardGrpS* top);

  InstanceRef master_;
  std::vector<InstanceRef> former_;
};

}  // namespace rowsets
