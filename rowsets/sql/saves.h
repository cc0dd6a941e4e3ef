// A save, from its first write to the end of its transaction. Its lines can become again what they were: the
// user still sees what he has saved, and saves it once more. What was typed or written since stays.
//
//   first write ----------> reset ----------------> end of the transaction
//      _GrpInstS::sent         unsettled_saves
//      ends when it fails      end with a commit that fails, a rollback, a database that gives up
//
// Until the reset the lines keep their states; from there on they count as unchanged.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "fields/values/kept_value.h"
#include "rowsets/instances/instance.h"

namespace siblings {
struct Work;
}

namespace rowsets {

// Of one instance. Lines go by their bookmarks; a record has 0.
struct Save {
  using Fields = std::vector<uint32_t>;  // their unique ids
  struct Line {
    uint32_t state;                   // before
    bool is_new_with_master = false;  // and so kLineInserted until the reset
    bool is_written = false;          // its statement has run
    bool has_later_values = false;    // that somebody has written into it since
    const Fields* sent = nullptr;     // known from the reset on
    LineKey key = {};  // of a new one; else the one that it had before the database numbered it anew
  };
  struct DeletedLine {
    uint64_t bookmark = 0;  // 0 for an entry on the list of deleted lines
    std::vector<uint8_t> data = {};
    std::vector<LineKey::Whole> wholes = {};
  };
  struct Stamp {
    KeptValue replaced;
    std::u16string text;
  };

  std::shared_ptr<const siblings::Work> work;            // null until something is written
  std::shared_ptr<const siblings::Work> work_of_master;  // whose row was new, and all lines with it
  // What returns.
  std::unordered_map<uint64_t, Line> lines;       // that the save has reached
  std::map<uint64_t, std::vector<Stamp>> stamps;  // until the reset
  _GrpInstS::NewLines new_lines;                  // that are rows under the key that was read
  std::vector<DeletedLine> deleted;               // which the reset drops
  LineKey former_key;                             // of a record
  bool lacked_row = false;                        // the same
  std::shared_ptr<const LineLayout> layout;       // of the keys and of the lines' data
  std::set<Fields> field_sets;                    // those of many lines are alike
  // What is done, until the reset. The rest, and all that is not marked as sent, came later.
  uint32_t deletions = 0;                      // from the top of the list of deleted lines
  std::unordered_set<uint64_t> deleted_lines;  // those that stay in their places
  uint64_t edits = 0;                          // of the instance when it was written last
};

// ---- Until the reset

void AwaitReset(_GrpInstS& instance);  // from here on the instance notes it
void NoteWork(_GrpInstS& instance);    // behind its statements: with which work its save will stand or fall
// The current line: before anything is done to it, and when its statement has run.
void NoteLine(_GrpInstS& instance);
void NoteWrittenLine(_GrpInstS& instance);
const Save::Line* FindNotedLine(const _GrpInstS& instance, uint64_t bookmark);  // or null
// Its master is a new row, which has no details yet: all lines are new, and none is left to delete. A handler
// may keep some of them from being inserted now; the next save finds them.
void CountAsNew(_GrpInstS& instance);
// Of a write that has failed.
void ForgetSent(_GrpInstS& instance);
void ForgetSentTree(_GrpInstS& top);

// ---- From there on

// Before the instance's lines count as unchanged; and then for each line that will, while it is current.
void NoteUnsettledSave(_GrpInstS& instance);
void NoteSentLine(_GrpInstS& instance);
// What saves of the tree had written, and a rollback has taken back, counts as modified again, with what the
// lines hold by now.
void ReturnToUnsaved(_GrpInstS& top);
// Of details whose rows are taken back while that of their master stays: all are to be inserted again.
void CountLinesAsNew(_GrpInstS& details);

// Into a copy that stands for the same rows. `counterpart`: of a line of the source, or 0.
void CopySaves(const _GrpInstS& source, _GrpInstS& target,
               const std::function<uint64_t(uint64_t bookmark)>& counterpart);

}  // namespace rowsets
