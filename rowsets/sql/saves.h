// What a save must be able to take back.
//
// The user still sees what he has saved. When it doesn't last, its lines become again what they were before,
// and he saves them once more. What was typed or written since the save stays.
//
//   first write ------------> reset ------------> end of the transaction
//      _GrpInstS::sent          _GrpInstS::unsettled_saves
//
// Until the reset the lines keep their states, and a save that fails is taken back by ForgetSent. The reset
// makes them unchanged. From then on ReturnToUnsaved makes them modified again, after a rollback, a commit
// that fails, or a database that gives up.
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

// One save of one instance. It names lines by their bookmarks, and the line of a record by 0.
struct Save {
  using Fields = std::vector<uint32_t>;  // unique ids

  // A line that the save has reached.
  struct Line {
    uint32_t state;  // which it had before the save
    // It had a row, but was inserted with its new master. Until the reset its state is kLineInserted.
    bool is_new_with_master = false;
    bool is_written = false;        // its statement has run
    bool has_later_values = false;  // somebody has written into it after that
    const Fields* sent = nullptr;   // the fields that the save has written; known after the reset
    LineKey key = {};         // the key that its row has got, where the list of deleted lines may name it
    LineKey former_key = {};  // the key in whose place the database has given the line a new number
  };
  struct DeletedLine {
    uint64_t bookmark = 0;  // 0 for an entry on the list of deleted lines
    std::vector<uint8_t> data = {};
    std::vector<LineKey::Whole> wholes = {};
  };
  struct Stamp {
    KeptValue replaced;
    std::u16string text;  // what the stamp has put there
  };

  // The transaction, or the part of one since a savepoint, that the save stands or falls with. Null until
  // something is written.
  std::shared_ptr<const siblings::Work> work;
  // What the master's row stands or falls with, where that row was new, and all lines with it. Otherwise
  // null.
  std::shared_ptr<const siblings::Work> work_of_master;

  // ---- What returns when the save is taken back

  std::unordered_map<uint64_t, Line> lines;
  std::map<uint64_t, std::vector<Stamp>> stamps;  // only a save that fails takes them back
  _GrpInstS::NewLines new_lines;             // the lines that got another key than their row was read under
  std::vector<DeletedLine> deleted;          // the lines that the reset drops
  LineKey former_key;                        // of a record
  bool lacked_row = false;                   // whether a record had no row
  std::shared_ptr<const LineLayout> layout;  // of the keys and of the deleted lines
  std::set<Fields> field_sets;               // which Line::sent points to: many lines share one

  // ---- How far the save has come, until the reset. What is not marked here is left to the next save.

  uint32_t deletions = 0;  // how many entries of the list of deleted lines are done
  // The deleted lines that are done, where these stay in their places until the reset.
  std::unordered_set<uint64_t> deleted_lines;
  uint64_t edits = 0;  // _GrpInstS::edits when the instance was written last
};

// ---- Until the reset

// Begins the save of an instance.
void AwaitReset(_GrpInstS& instance);
// Notes in which transaction the save of the instance lies. It is called when statements have run, since the
// first one may have begun it.
void NoteWork(_GrpInstS& instance);
// Notes the current line before the save does anything to it.
void NoteLine(_GrpInstS& instance);
// Notes that the statement of the current line has run.
void NoteWrittenLine(_GrpInstS& instance);
// Returns what the present save knows of a line, or null when it has not reached it.
const Save::Line* FindNotedLine(const _GrpInstS& instance, uint64_t bookmark);
// Makes all lines of an instance new, for the insertion below a new master, whose row has no details yet.
// None is left to delete. Where a handler keeps some from being inserted now, the next save does it.
void CountAsNew(_GrpInstS& instance);
// Takes back what a write that has failed has done to an instance, or to a tree of them.
void ForgetSent(_GrpInstS& instance);
void ForgetSentTree(_GrpInstS& top);

// ---- From the reset on

// Keeps the save of an instance until the transaction ends. The reset calls it before any line counts as
// unchanged, and then NoteSentLine for each line that will, while it is current.
void NoteUnsettledSave(_GrpInstS& instance);
void NoteSentLine(_GrpInstS& instance);
// Makes modified again what saves have written in the tree and the database has taken back since. It costs
// little where nothing was. Handlers may delete the instance meanwhile.
void ReturnToUnsaved(_GrpInstS& top);
// Makes the lines of an instance new again when their rows are taken back while that of their master stays.
void CountLinesAsNew(_GrpInstS& details);

// Gives a copy of an instance the saves of the source, since it stands for the same rows. `counterpart`
// returns the bookmark of the copy of a line, or 0 when there is none.
void CopySaves(const _GrpInstS& source, _GrpInstS& target,
               const std::function<uint64_t(uint64_t bookmark)>& counterpart);

}  // namespace rowsets
