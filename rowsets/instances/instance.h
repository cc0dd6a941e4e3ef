// The record of a group instance, and what the files of this layer share about it.
//
//   one kernel block:   record | child slots | field instances | user area
//
//   the line is                               its values                  its state, slots, ghost bookmark
//   the current one of the active instance    fields (stored copy is old) record
//   any other line of a list                  rowset                      line header in the rowset
//   none: line 0                              fields, or element 0        none
//   a record (vertical)                       fields, or its shared row   as above; slots in the record
//
// State and slots of the current line are written through to its header, so a line can be left without a
// save.
//
// An empty list is on line 0. One with lines is there while its fields hold something else than one of them:
// a row that is being fetched, a line from a document, a deleted one. Nobody takes that for the current line,
// and whoever needs the fields meanwhile finds and leaves line 0 as he does any other line.
//
// Which row of the database a line is, HasRow and KeyOfRow tell (lines/rows.cpp). They and the saves
// (sql/saves.h) go by these marks:
//
//   mark                  set by                                   ended by
//   state                 tracking, the edits of lines             the reset
//   new_lines, an entry   a new key; the INSERT of a new line      the reset; whatever else ends the new line
//     ... is_own          the DELETE pass, the INSERT, a move      a failed save, a rollback
//   lacks_row             a reading that finds none; an INSERT     the INSERT; a new master
//                         of the master
//   sent                  the first write of a save                the reset or the next save, a failed save,
//                                                                  a rollback
//   unsettled_saves       the reset, which hands `sent` on         the end of the transaction, a reading
//   read_values           what a person types                      the reset, a reading
//   distrusts_row_marks   a copy; a snapshot whose source was      a reading
//                         saved since
//
// Sinks, events, conversions and messages may do anything: delete the instance, select another one, change
// its lines. Whoever goes on after one holds an InstanceRef or a TemporarySelection and asks it, and keeps
// lines as bookmarks. Functions that take a reference want a living instance, and return kBadHandle when it
// has gone.
#pragma once

#include <map>
#include <optional>

#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "rowsets/instances/rowset.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstview.h"

struct _FldInstArrayS;
namespace rowsets {
struct Save;
}

inline constexpr uint32_t kCurrentLine = 0xFFFFFFFF;  // as the line of a line event

struct LineEvent {
  uint32_t event = 0;  // a _LineEventE; 0: none
  uint32_t line = 0;
  FieldRef field = {};
  uint64_t bookmark = 0;
  bool removed = false;
  uint32_t previous_line = 0;  // of a selection
};

struct ViewSink {
  uint64_t key;
  GinstViewSinkFunc callback;
};

struct _GrpInstS {
  static constexpr uint16_t kTag = 297;
  static constexpr size_t kMostSavedPositions = 32;
  // The position of a list that has lines, but is on none of them.
  static constexpr uint64_t kPositionOfLineZero = UINT64_MAX;

  uint16_t tag = kTag;
  _GrpInstS *next = nullptr, *previous = nullptr;  // in the list of its group
  uint64_t unique_id = 0;
  uint32_t type = 0, options = 0;
  KXGrp* group = nullptr;
  _CardInstS* card_instance = nullptr;  // both null for a free instance
  _CardGrpS* card_group = nullptr;

  _GrpInsVS* rowset = nullptr;                // of a list
  uint32_t vertical_row = 0;                  // of a record, in the group's shared rowset
  uint32_t line_count = 0, current_line = 0;  // both stay 0 in a record
  uint64_t added_line = 0;  // the bookmark of the last new line, just after the operation that has added it
  // These are about the current line.
  uint32_t state = kLineUnchanged;
  uint64_t ghost_bookmark = 0;
  _GrpInstS** children = nullptr;
  uint32_t child_count = 0;

  // These counters are changed through CountLines only.
  uint32_t changed_lines = 0, inserted_lines = 0;
  uint32_t deleted_lines = 0;         // in kLineDeleted, or on the list of deleted lines
  uint32_t modified_descendants = 0;  // the sum of these three for all instances below
  uint64_t edits = 0;  // grows whenever one of its lines, or something below, gets anything to save
  bool changed_since_reset = false;
  bool being_released = false;
  bool distrusts_row_marks = false;  // its lines may stand for other rows than their fields say (RowMark)
  // The row of a new line. A new line without an entry has no row.
  struct NewLine {
    LineKey read;  // the key that the row was read under, when the line has got another one; else blank
    LineKey key;   // the key that the row has now
    // The deleted line that still has the key that was read. Also 0 where deleted lines do not stay.
    uint64_t deleted_half = 0;
    bool is_own = false;  // whether the line stands for the row; else the deleted half does
    bool IsRenumbered() const { return !read.db_values.empty(); }
  };
  using NewLines = std::map<uint64_t, NewLine>;  // by bookmark
  NewLines new_lines;
  std::shared_ptr<rowsets::Save> sent;  // the present save, from its first write to its reset
  // The saves from their reset on, the last one at the end.
  std::vector<std::shared_ptr<rowsets::Save>> unsettled_saves;
  // The values that rows held when persons began to type into their lines, by bookmark and field
  // (sql/others_changes.cpp).
  std::map<uint64_t, std::map<uint32_t, ReadValue>> read_values;
  uint64_t known_setbacks = 0;  // how many setbacks of the connection the lines know of
  bool AwaitsReset() const { return sent != nullptr; }

  // These buffers follow the group's fields: reach them through DeletedLinesOf, OldKeyOf and WholeLineOf.
  siblings::DsetHandle deleted_list = nullptr;
  Packing deleted_packing;
  LineKey old_key;
  std::vector<uint8_t> whole_line;
  std::shared_ptr<const LineLayout> layout;  // of the old key and the whole line
  // The whole values in the keys of deleted lines, for the entries of their list that have any, in their
  // order.
  struct DeletedWholes {
    uint32_t entry;
    std::vector<LineKey::Whole> wholes;
  };
  std::vector<DeletedWholes> deleted_wholes;

  _GrpInstS* father = nullptr;
  uint64_t father_bookmark = 0;                        // of the line that owns it; 0 under a record
  _GrpInstS *ghost = nullptr, *ghost_owner = nullptr;  // changed through SetGhost only

  uint32_t cache_size = 0, deleted_cache_size = 0;
  uint32_t max_lines_to_read = 0;
  bool all_lines_read = true;
  bool has_hidden_rows = false;     // a handler has left some out when they were read
  bool lacks_row = false;           // whether a record below another line has no row in the table
  uint8_t allowances = 0;           // _AllowanceE
  std::vector<uint64_t> positions;  // the saved ones: bookmarks, the last on top
  // The number that a line had among the undeleted ones when somebody last asked. It is good while `changes`
  // is that of the rowset.
  struct {
    uint64_t changes = 0;
    uint32_t line = 0, number = 0;
  } last_undeleted;

  std::vector<ViewSink> sinks;
  LineEvent pending;
  bool has_pending_below = false;  // whether an instance in its details has a pending event, or had one
  uint32_t own_freezes = 0, child_freezes = 0, suppressions = 0;

  _FldInstArrayS* field_instances = nullptr;
  void* user_area = nullptr;
  uint32_t user_size = 0;
  void* attached_object = nullptr;
  void* wrappers[3] = {};

  bool IsVertical() const { return type == kVerticalInstance; }
  bool IsHorizontal() const { return type == kHorizontalInstance; }
  bool Has(uint32_t any_of_options) const { return options & any_of_options; }
  bool IsDbBound() const { return Has(kGinstDbBound); }
  bool HasDeletedList() const { return IsHorizontal() && IsDbBound() && !Has(kGinstKeepsDeletedLines); }
  bool KeepsOldKey() const { return !old_key.db_values.empty(); }
  bool IsActive() const { return group->GetActiveGInstH() == this; }
  bool HasCurrentLine() const { return IsVertical() || current_line != 0; }
  bool HasLine(uint32_t line) const { return line >= 1 && line <= line_count; }
  const char16_t* GroupName() const { return group->GetNamePsz(); }
  uint32_t ModifiedLines() const { return changed_lines + inserted_lines + deleted_lines; }
  // These return where lines are stored, and under which number.
  _GrpInsVS& Storage() const { return IsVertical() ? *group->GetVInstH() : *rowset; }
  uint32_t StoredLine(uint32_t line) const { return IsVertical() ? vertical_row : line; }
  uint32_t StoredLine() const { return StoredLine(current_line); }
};

inline uint64_t CurrentBookmark(const _GrpInstS& instance) {  // 0 for line 0 and for a record
  return instance.rowset ? VinstGetLineBookmarkU(*instance.rowset, instance.current_line) : 0;
}

inline bool IsInstance(const void* handle) { return HasTag(handle, &_GrpInstS::tag, _GrpInstS::kTag); }

using InstanceRef = Ref<_GrpInstS>;

// ---- The instances of a data instance

enum class InstanceChannel {
  kConsistency,
  kCreation,
  kDeletion,
  kSelection,
  kLineSelection,
  kDirty,
  kLineEvent,
  kLineEventFreeze,
};
siblings::TraceChannel* ChannelOf(InstanceChannel channel);  // may be null

// ---- Making and deleting (instance.cpp)

struct InstanceSettings {
  _GrpInstS* father = nullptr;
  uint32_t father_line = 0;  // whose slot for the card group it takes
  _CardInstS* card_instance = nullptr;
  _CardGrpS* card_group = nullptr;
  KXGrp* group = nullptr;
  uint32_t type = 0, options = 0;
  bool keep_values = false;
  uint32_t cache_size = 0, deleted_cache_size = 0;
  uint32_t user_size = 0, child_count = 0, max_lines_to_read = 0;
};
// Makes an instance. It is the active one of its group then, and has no children yet. Returns null after a
// failure, and the instance in the father's slot when a handler has asked for that meanwhile.
_GrpInstS* GinstCreateCoreH(const InstanceSettings& settings);
// Deletes an instance with its children, and first its ghost unless that has a father. The slot, the card's
// root or the ghost link that names it is cleared. `clear` blanks the fields when it is active.
ResultCode GinstDeleteTreeF(_GrpInstS& instance, bool delete_lines, bool clear);

// ---- Buffers that follow the group's fields (layout.cpp). Each is good until these change.

siblings::DsetHandle DeletedLinesOf(_GrpInstS& instance);  // they are compact; null unless HasDeletedList
// Repacks the list of deleted lines as DeletedLinesOf does, but returns a failure.
ResultCode FollowLayoutOfDeletedLines(_GrpInstS& instance);
// Returns the key that the current line has in the database: at least 1 byte in a db-bound list and in a
// db-bound record of a card; else empty.
LineKey& OldKeyOf(_GrpInstS& instance);
uint8_t* WholeLineOf(_GrpInstS& instance);  // room for one whole line

// ---- Selection (selection.cpp)

// Reports a failure as an internal error, unless it says that a handler has deleted the instance or its line.
// Returns the result.
ResultCode ExpectUnlessGone(ResultCode result, uint32_t place);

// Makes the instance active, and at the end of the scope the one that was so before, if any.
class TemporarySelection {
 public:
  explicit TemporarySelection(_GrpInstS& instance, bool with_children = false);
  ~TemporarySelection() { End(); }
  TemporarySelection(const TemporarySelection&) = delete;

  // Returns why the instance could not be selected, or 0. After a failure, which has been reported, the
  // fields hold the line of another instance, and must be left alone.
  ResultCode failure() const { return failure_; }
  // Makes the instance active once more, after anything that calls out. Returns kBadHandle when it is gone.
  ResultCode Resume();
  void End();  // before the end of the scope

 private:
  InstanceRef instance_, former_;
  bool with_children_;
  ResultCode failure_;
};

// Keeps the current line of an active instance, which may be line 0, across anything that calls out.
class HeldLine {
 public:
  explicit HeldLine(_GrpInstS& instance) : HeldLine(instance, CurrentBookmark(instance)) {}
  HeldLine(_GrpInstS& instance, uint64_t bookmark) : instance_(instance), bookmark_(bookmark) {}
  uint32_t Number() const;  // 0 when it is gone
  // Makes the instance active and the line current once more, with what the fields held when it was left.
  // Returns kBadHandle or kNotFound when they are gone.
  ResultCode Resume() const;
  bool IsCurrentIn(const _GrpInstS& instance) const {
    return instance_.Get() == &instance && bookmark_ == CurrentBookmark(instance);
  }
  // Returns whether the fields hold the line, or it is gone.
  bool IsInPlace() const {
    const _GrpInstS* instance = instance_.Get();
    return !instance || (instance->IsActive() && bookmark_ == CurrentBookmark(*instance));
  }
  uint64_t bookmark() const { return bookmark_; }

 private:
  InstanceRef instance_;
  uint64_t bookmark_;
};

// Selects line 0 of a list. The line that an active list leaves is saved.
ResultCode SelectLineZero(_GrpInstS& list);

// Holds the fields of an active instance for an operation that changes them one by one, and raises events in
// between. They are lent to each handler: when it returns, they hold the same line once more, wherever it has
// been. That line is not tracked meanwhile, since its key may be neither the old nor the new one.
class FieldsInUse {
 public:
  explicit FieldsInUse(_GrpInstS& instance) : FieldsInUse(instance, CurrentBookmark(instance)) {}
  FieldsInUse(_GrpInstS& instance, uint64_t bookmark);
  ~FieldsInUse();
  FieldsInUse(const FieldsInUse&) = delete;
  ResultCode Resume() const { return line_.Resume(); }

  static bool Hold(const _GrpInstS& instance);  // whether one of these holds its current line
  // These are called around the handlers of an event, and lend them all that outer handlers have not got.
  // Lend returns null when that is nothing.
  static FieldsInUse* Lend();
  static void TakeBack(FieldsInUse* lent_or_null);

 private:
  const HeldLine line_;
  FieldsInUse* outer_ = nullptr;
  bool is_lent_ = false;
  FieldsInUse* lent_before_ = nullptr;  // the innermost that outer handlers have got, when this was lent
};

// Makes the instance active once more, after anything that calls out. Returns kBadHandle when it is gone.
ResultCode Reselect(const InstanceRef& instance);

// Saves the line in the fields before they get that of another instance. Returns kBadHandle when a handler
// has deleted the group.
ResultCode SaveFieldsOfGroup(KXGrp& group);
void TraceSelection(const _GrpInstS& instance, bool with_children, ResultCode result);

void GinstSelChildrenV(_GrpInstS& instance);
ResultCode GinstDeactivateCardGrpTreeF(_CardGrpS* card_group);
void GinstRedrawValV(_GrpInstS& instance);
void RefreshForm(const InstanceRef& list);  // all rows of the form that shows it, if there is one
void GinstRefreshDispV(_GrpInstS& instance, bool whole_card_group);
// Makes the fields blank and unchanged. All of them are so before the first event. The name is a copy:
// handlers may delete the group.
void BlankFields(const std::u16string& group, bool with_events = true);
void GinstClearGrpValV(_GrpInstS& instance, bool redraw);  // blank and unchanged, with its line events frozen

// ---- The rows of lines (lines/rows.cpp). These functions look at one instance only: below a line without a
// row no line has one, whatever they say.

// Returns whether the current line, or the record, has a row in the table now.
bool HasRow(const _GrpInstS& instance);
// Returns whether a value of the current line is to be saved, by its state. A record that lacks its row gets
// none from values that are only proposed.
inline bool IsToBeSaved(const _GrpInstS& instance, uint32_t value_state) {
  return (value_state & (kValChanged | (instance.lacks_row ? kValProposed : 0))) == kValChanged;
}
// Returns the key that the row of the current line, or of the record, has now. Returns nothing where there is
// no row, and while a record has not been read.
std::optional<LineKey> KeyOfRow(_GrpInstS& instance);
// Returns whether the fields hold another key than the row. Returns false for a line without a row.
bool HasOtherKeyThanRow(_GrpInstS& instance);
bool HasLaterKey(_GrpInstS& instance);  // the same, for a row that the present save has written
// These tell which deleted lines have lost their rows in the present save. They wait for its reset, and are
// not deleted again: their keys may be those of other rows by now. The first function counts such entries at
// the top of the list of deleted lines, and the second asks about a line that stays in its place.
uint32_t CountDeletedRows(const _GrpInstS& list);
bool IsRowDeleted(const _GrpInstS& list, uint32_t line);
// Notes that the current line got another key than the row that was read for it.
void NoteNewKey(_GrpInstS& list, uint64_t deleted_half, const LineKey& read);
// Notes that the row of the current line was written, under the old key.
void NoteRow(_GrpInstS& instance);
// Notes that a line gets the content of another, or that its details do. Its row, and those above, are not
// moved any more, but deleted and inserted. Line 0 has no row.
void ForgetMovedRow(_GrpInstS& instance, uint64_t bookmark);

// ---- States, loading and storing (lines/states.cpp, lines/current_line.cpp)

// Adds `lines`, which may be negative, to the counter of that state, and tells all ancestors. Nothing else
// changes counters.
void CountLines(_GrpInstS& instance, uint32_t state, int32_t lines);
// Replaces all three counters, through CountLines.
void SetLineCounters(_GrpInstS& instance, uint32_t changed, uint32_t inserted, uint32_t deleted);
// Changes the state of the current line of an active instance, or of a record, and the counters. Nothing else
// happens.
void ChangeLineState(_GrpInstS& instance, uint32_t state);
void ChangeStateOfLine(_GrpInstS& list, uint32_t line, uint32_t state);  // the same for any line
ResultCode StoreAsDeleted(_GrpInstS& list);  // the current line, which stays in its place
void GinstAddChildModifiedV(_GrpInstS& instance, int32_t lines);  // adds to the counters of its ancestors
void CountEdit(_GrpInstS& instance);  // notes that something in it is to be saved, or once more

// Turns the edits in the fields into the state of their line, as GinstTrackActiveLineF does. After a failure
// the line is a changed one and still has its new key; it must not be left, since its old key would be
// forgotten.
ResultCode TrackLine(_GrpInstS& instance, bool key_events);
// Tracks the line in the fields, whichever instance of the group it belongs to. Whoever walks lines or notes
// their numbers begins with this, since a later save could insert one.
ResultCode SettleLines(_GrpInstS& instance);

// Loads the current line (or element 0, or a record's row) from the storage into the fields and the
// instance's record, and then its old key.
ResultCode LoadCurrentLine(_GrpInstS& instance, bool field_events);
ResultCode LoadCurrentLine(_GrpInstS& instance);  // with the events that scripts want
ResultCode LoadLine(_GrpInstS& instance, uint32_t line, bool field_events);  // it becomes current
// Stores the current line from the fields, without tracking or converting.
ResultCode StoreCurrentLine(_GrpInstS& instance);
// Puts back what a field of the current line held when the line was entered. Nobody is told.
ResultCode RestoreField(_GrpInstS& list, _FldS& field);
// Puts back what the row of the current line holds in a field, as far as that was read: the line may have
// been stored since somebody typed, as before a save that was refused. A key stays as RestoreField leaves it.
ResultCode RestoreRowValue(_GrpInstS& list, _FldS& field);
// Stores line 0 before the fields of an active list are needed for another line. Nothing else does that.
ResultCode StoreLineZero(_GrpInstS& list);
// Copies the db forms of the key fields, as they are, into a key of the size of the old one.
void CopyKeyInFields(_GrpInstS& instance, LineKey& key);
inline LineKey KeyInFields(_GrpInstS& instance) {
  LineKey key = OldKeyOf(instance);
  CopyKeyInFields(instance, key);
  return key;
}
// Makes the key in the fields, once it is converted, the old key. Does nothing where none is kept.
void RememberKey(_GrpInstS& instance, bool key_events = false);
// Notes that the fields stand for another row than the one that their line was read from, but for what was
// fetched just now.
void ForgetRow(KXGrp& group);
void PutKeyIntoFields(_GrpInstS& instance, LineKey key, bool unchanged);  // without line events
// Returns whether the fields of an active instance, once they are converted, hold another key than the given
// one.
bool HoldsOtherKey(_GrpInstS& instance, const LineKey& key, bool key_events = false);

// These bits and those of fldcnv.h stand for the events that scripts handle.
enum : uint32_t {
  kRaiseBeforeAddFetchedLine = 64,
  kRaiseAfterAddFetchedLine = 128,
  kRaiseFldValueToDb = 256
};
uint32_t ScriptEventMask(uint32_t wanted = 0x1FF);
inline bool ScriptsWantKeyEvents() { return ScriptEventMask(kRaiseFldValueToDb); }

// ---- Sinks and events (lines/view_sinks.cpp, lines/events.cpp). FrozenLineEvents is in group.h.

// Returns the first answer of a sink that is not 0, and kBadHandle when a sink has deleted the instance.
ResultCode NotifySinks(_GrpInstS& instance, uint32_t notice, int64_t first = 0, int64_t second = 0);

// Drops the line events of the instance until the end of the scope.
class SuppressedLineEvents {
 public:
  explicit SuppressedLineEvents(_GrpInstS& instance) : instance_(instance) { ++instance.suppressions; }
  ~SuppressedLineEvents();
  SuppressedLineEvents(const SuppressedLineEvents&) = delete;

 private:
  InstanceRef instance_;
};

// Raises a line event, holds it back or drops it. For kEventLineSelected `line` is the line that was current
// before.
void GinstRaiseLineEventV(_GrpInstS& instance, uint32_t event, uint32_t line = kCurrentLine);
void GinstRaiseLineDeletedV(_GrpInstS& instance, uint32_t line, uint64_t bookmark, bool removed);
void GinstFlushLineEventsV(_GrpInstS& instance, bool own, bool recurse);
void* EventObjectOf(_GrpInstS& instance);  // the attached form, else the instance
void RaiseLineEditEvent(_GrpInstS& instance, uint32_t event,
                        uint32_t line);  // with kGinstLineEditEvents only

// ---- Children and ghosts (children.cpp). Line 0 is the current one; slot k is that of the card group with
// id k.

_GrpInstS* GinstGetChildSlotH(_GrpInstS& instance, uint32_t line, uint32_t slot);
// Puts a child, or null, into a slot. The child learns which line owns it.
void GinstSetChildSlotV(_GrpInstS& instance, uint32_t line, uint32_t slot, _GrpInstS* child);
// These return all children that exist, of one line or of all lines (a record has one).
std::vector<InstanceRef> ChildrenOfLine(_GrpInstS& instance, uint32_t line);
std::vector<InstanceRef> ChildrenOfAllLines(_GrpInstS& instance);

// Takes an instance away from its father: the slot that names it is cleared, and its ancestors no longer
// count its lines.
void LeaveFather(_GrpInstS& instance);
// Deletes the children that handlers have asked for while the others were deleted, before their lines go. No
// field events are raised: their handlers would ask again.
void DisownChildren(const std::vector<InstanceRef>& children);

InstanceSettings SettingsOfCardGroup(_GrpInstS* father, _CardInstS* card_instance, _CardGrpS* card_group);
// Makes a child in the slot of that line of the father, which may be null. It is the active instance of its
// group then, and a record has its own children.
_GrpInstS* GinstCreateChildGInstH(_GrpInstS* father, _CardInstS* card_instance, _CardGrpS* card_group,
                                  uint32_t line = 0);
// Makes the children of the current line, but for those that are delayed. When one cannot be made, the user
// is told, and this returns kOutOfMemory, unless the card group is unbound and never has an instance.
ResultCode GinstCreateLineChildrenF(_GrpInstS& instance);
// Makes the instance of a card group; null stands for the root. Returns null when the father's slot is taken.
_GrpInstS* GinstCreateCardRootH(_CardInstS* card_instance, _GrpInstS* father, _CardGrpS* card_group);

// Reads the details of the current line that were delayed. This is done before its key changes or it is
// duplicated.
ResultCode ReadDelayedDetails(_GrpInstS& instance);

// Deletes instances and clears their slots. One that fails to drop its lines is deleted without that.
void DeleteInstances(const std::vector<InstanceRef>& children, bool delete_lines, bool clear);
void GinstDelChildSlotV(_GrpInstS& instance, uint32_t line, uint32_t slot, bool delete_lines);
void GinstDelCurLineChildrenV(_GrpInstS& instance, bool delete_lines);
void GinstDelAllLineChildrenV(_GrpInstS& instance, bool delete_lines, bool clear);  // of a record, too

// Links an instance with its ghost, or with null, both ways. The ghost loses kGinstMayHaveGhost. A former
// ghost without father is deleted.
void SetGhost(_GrpInstS& instance, _GrpInstS* ghost);
// Sets the ghost and the ghost bookmarks of an instance, where the two are copies of a model and of its
// ghost. `with_children` goes on with the details, which must have been copied, too.
ResultCode GinstLinkGhostF(_GrpInstS* instance, _GrpInstS* ghost, bool with_children, _GrpInstS* model,
                           _GrpInstS* model_ghost);

// Validates as GinstValidActiveLineF does, but the error list and a failure that is there already stay.
ResultCode GinstExValidActiveLineF(_GrpInstS& instance, bool with_children, bool stop_at_first, bool events,
                                   _FldS*& field, ResultCode& code);

// The operation that asks for a check of the counters.
enum class CheckSource : uint32_t {
  kTrack = 1,
  kCreate,
  kCreateChild,
  kSelectInstance,
  kDeleteAllChildren,
  kInstanceState,
  kLineState,
  kSetState,
  kSetEmpty,
  kSave,
  kSelectLine,
  kInsert,
  kDuplicate,
  kAppendEmpty,
  kAppend,
  kRemoveDeleted,
  kDeleteCore,
  kDelete,
  kDeleteAll,
  kReset,
  kEmptyTree,
  kAddDeleted,
  kForgetDeleted,
  kResetAllStates,
  kResetLineState,
  kCopySource,
  kCopyTarget,
  kSort,
  kMergeTarget,
  kMergeSource,
  kDeleteTree,
  kDeleteLineChildren,
  kResetStatesBelow,
};
// Checks the counters of a tree, but only while the channel "GroupInstance\Consistency" is on. The instance
// may be null or gone.
void GinstCheckConsistencyV(_GrpInstS* instance, CheckSource source, bool trace = true);

// ---- The cores of the edits (lines/deleting.cpp, lines/adding.cpp)

// Returns the whole values in the key of an entry on the list of deleted lines.
std::span<const LineKey::Whole> WholesOfDeletedKey(const _GrpInstS& instance, uint32_t entry);
// Adds the current line to the list of deleted lines, with its old key. The line stays where it is.
ResultCode ListCurrentLineAsDeleted(_GrpInstS& instance);
// Takes the current line out of an active list, whatever its state, without any event. Its children are gone
// already. `next` (or the last line) is loaded.
ResultCode RemoveCurrentLine(_GrpInstS& instance, uint32_t next);
// Deletes the current line of an active instance. Without `remove` the line stays in the rowset of a list
// that keeps no deleted lines, uncounted, for the caller to drop.
ResultCode GinstDelCurLineV(_GrpInstS& instance, bool remove);
ResultCode GinstDelAllLineCoreF(_GrpInstS& instance, uint32_t mode, bool redraw);
void GinstResetLinesV(_GrpInstS& instance, bool redraw, bool quiet);
void GinstEmptyTreeV(_GrpInstS& instance, bool own_lines, bool redraw, bool quiet);
// Duplicates the current line. With `new_key` this is the second half of a change of key, which no sink can
// refuse.
ResultCode GinstDupCurLineF(_GrpInstS& instance, const LineKey* new_key, bool validate);

// ---- What the edits need of the copying of instances (documents/)

// Copies children into the current line of the target. `same_rows` is that of CopyOptions.
ResultCode GinstCopyLineChildrenF(_GrpInstS* const* source_children, _GrpInstS& target, bool same_rows,
                                  bool redraw);
ResultCode GinstRenewLineChildrenF(_GrpInstS& instance, bool redraw);
