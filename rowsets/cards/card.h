// The records of cards, and what the kernel's own code needs of them. All three are kernel blocks.
//
//   _CardDefS -- root --> _CardGrpS -- children --> _CardGrpS ...      the description
//       | instances
//   _CardInstS -- root --> _GrpInstS -- slots of each line --> ...     a loaded copy
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "fields/definitions/group.h"
#include "foundation/memory/live_records.h"
#include "zqkrnl/cardinst.h"

inline constexpr uint32_t kMostCardName = 30;  // the limit for field groups and sequences, too
inline constexpr uint32_t kMostCardClassName = 80, kMostCardGroupClassName = 1024;

struct _CardDefS {
  static constexpr uint16_t kTag = 2321;

  uint16_t tag;
  _ModuleS* module;
  char16_t name[kMostCardName + 1], class_name[kMostCardClassName + 1];
  _CardGrpS* root;
  bool has_delayed_groups;       // never cleared
  bool sql_is_built;             // or emptied on request
  uint8_t restriction;           // one bit of each pair is set
  uint32_t delete_optimization;  // as it was set; CardDefGetDeleteOptimizationU tells what holds
  uint32_t bulk_loads;
  _ListHeaderS instances;
  _ListHeaderS attributes;
  void* wrappers[3];
  _CardDefS* next;
};

// What a card group is made with, and what local files keep of it.
struct CardGroupSettings {
  uint32_t type, options;  // of its group instances
  uint32_t sql_cache_option, cache_size, deleted_cache_size;
  uint32_t keep_values, delayed, key_broken;
  char16_t group_name[kMostCardName + 1], sequence_name[kMostCardName + 1];
  char16_t class_name[kMostCardGroupClassName + 1];
  uint32_t auto_increment_mode, most_lines;
};

struct _CardGrpS {
  static constexpr uint16_t kTag = 2322;

  uint16_t tag;
  CardGroupSettings settings;
  _CardDefS* card;
  _CardGrpS* father;
  _CardGrpS* next;        // sibling
  _ListHeaderS children;  // walk them with cards::ChildrenOf
  uint32_t id;            // its position among its siblings, and so its slot in the father's lines
  KXGrp* group;           // null while it is unbound
  _DbConnectS* connection;
  char16_t* statements[4];    // kernel blocks or null, by kSpicingSelect to kSpicingDelete
  uint32_t given_statements;  // kSqlCmdSelect ...: from the host or the repository. They run as they are
  _CardGrpSqlSpicingS* spicing;
  uint8_t restriction;
  uint32_t repository_id;  // of its row, by which the rows of its children find it
  _ListHeaderS attributes;
  void* wrappers[3];
  _CardGrpS *next_listed, *previous_listed;  // among all of the data instance
};

struct _CardInstS {
  static constexpr uint16_t kTag = 2323;

  uint16_t tag;
  _CardDefS* definition;
  _GrpInstS* root;  // which clears this when it is deleted
  // The root's record as the database has it: delayed details are read under this key, whatever the user has
  // typed since. Only a record root of a card with delayed card groups has one.
  _GrpInstS* key_copy;  // which clears this, too
  bool is_delaying;     // in force right now: new lines get no child for a delayed card group
  bool delays_reads;    // the mode: what is in force while the card is read
  bool resets_itself;
  bool is_being_deleted;
  void* wrappers[3];
  _CardDefS* listed_by;  // its definition, unless a host has taken it off the list
  _CardInstS *next, *previous;
};

namespace cards {

// ---- Trees

// Lets a loop walk the children, as in "for (_CardGrpS& child : ChildrenOf(card_group))".
inline ItemsOf<_CardGrpS> ChildrenOf(const _CardGrpS& card_group) {
  return ItemsOf<_CardGrpS>(card_group.children);
}

// Walks a card group and all below it, fathers first, as in "for (_CardGrpS& card_group : TreeOf(top))". For
// null it walks nothing.
class TreeOf {
 public:
  explicit TreeOf(_CardGrpS* top) : top_(top), current_(top) {}
  TreeOf begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return !current_; }
  _CardGrpS& operator*() const { return *current_; }
  void operator++() {
    if (current_->children.head) {
      current_ = static_cast<_CardGrpS*>(current_->children.head);
      return;
    }
    while (current_ != top_ && !current_->next) current_ = current_->father;
    current_ = current_ == top_ ? nullptr : current_->next;
  }

 private:
  _CardGrpS *top_, *current_;
};

// Returns the name of a card group's field group, or the stored one while the card group is unbound.
inline const char16_t* GroupNameOf(const _CardGrpS& card_group) {
  return card_group.group ? card_group.group->GetNamePsz() : card_group.settings.group_name;
}

// These return the class name of a card or card group. Without one of its own, a card goes by its name, and a
// card group by the class name of its field group.
inline const char16_t* ClassNameOf(const _CardDefS& card) {
  return *card.class_name ? card.class_name : card.name;
}
inline const char16_t* ClassNameOf(const _CardGrpS& card_group) {
  if (*card_group.settings.class_name) return card_group.settings.class_name;
  return card_group.group ? card_group.group->GetClassNamePsz() : card_group.settings.group_name;
}

// Returns the names of the masters whose keys the card group's table holds, as the statement builders take
// them ("ORD,LINE"): from the nearest ancestor with a broken key, or from the root, down to its father.
std::u16string AncestorList(const _CardGrpS& card_group);

// ---- Restriction bytes, of cards, card groups and group instances

// Each value is the bit that allows the operation; the next higher one refuses it.
enum class LineOperation : uint8_t {
  kChange = kRestrictionAllowChange,
  kDelete = kRestrictionAllowDelete,
  kInsert = kRestrictionAllowInsert,
};

// Returns what the byte says about an operation, or nothing when it leaves that to the next level.
inline std::optional<bool> AllowanceIn(uint8_t restriction, LineOperation operation) {
  const auto allows = static_cast<uint8_t>(operation);
  if (restriction & allows) return true;
  if (restriction & allows << 1) return false;
  return std::nullopt;
}

// Sets what the byte says about an operation. Null leaves that to the next level.
inline void SetAllowance(uint8_t& restriction, LineOperation operation, const uint32_t* allowed) {
  const auto allows = static_cast<uint8_t>(operation);
  restriction = static_cast<uint8_t>(restriction & ~(allows | allows << 1));
  if (allowed) restriction |= static_cast<uint8_t>(*allowed ? allows : allows << 1);
}

inline bool Allows(const _CardGrpS& card_group, LineOperation operation) {
  return AllowanceIn(card_group.restriction, operation)
      .value_or(AllowanceIn(card_group.card->restriction, operation) == true);
}

// ---- Modifications

// Returns whether a value of a record is changed: in the fields while it is active, else in its row.
bool IsRecordChanged(_GrpInstS& record);
// Returns whether a save leaves out an active record below another one, since nobody has put anything into it
// and a required answer is missing. It gets no row then, and its master can be saved without it.
bool IsLeftOut(const _GrpInstS& record);
// Tracks the active instances of all groups below, after which the counters know what was typed. Returns
// kBadHandle when the instance is gone.
ResultCode TrackDescendants(_GrpInstS& instance);

// ---- Delayed reading

// Puts delayed reading in force, or out of it, until the end of the scope. The card may be deleted meanwhile.
class DelayScope {
 public:
  DelayScope(_CardInstS& card, bool is_delaying)
      : card_(&card), before_(std::exchange(card.is_delaying, is_delaying)) {}
  ~DelayScope() {
    if (LiveOrNull<_CardInstS>(card_)) card_->is_delaying = before_;
  }
  DelayScope(const DelayScope&) = delete;

 private:
  _CardInstS* card_;
  bool before_;
};

// Reads delayed details as CardInstReadDelayCardF does, but from inside other operations: the error list
// stays as it is. Details of a row that is gone stay unread; only `for_copy` is that a failure, kNotFound.
ResultCode ReadDelayedParts(_CardInstS& card, _GrpInstS& instance, _CardGrpS* only, bool first_level,
                            bool for_copy = false);
// Reads all that the lines of an instance lack, before they are copied to another master. A root has none.
ResultCode ReadDetailsToCopy(_GrpInstS& instance);

// Makes the fields of all masters of an instance hold the lines that lead to it until the end of the scope,
// so that statements bind the right keys. No script notices. It costs next to nothing when they hold them
// already.
class PathShown {
 public:
  explicit PathShown(_GrpInstS& instance);
  ~PathShown();
  PathShown(const PathShown&) = delete;

  // After a failure some master shows another line: nothing may be read or written then.
  ResultCode result() const { return result_; }

 private:
  struct Moved;
  ResultCode Show(_GrpInstS& master, _GrpInstS& detail);

  std::vector<Moved> moved_;
  ResultCode result_ = kSuccess;
};

// ---- XML names

// Chooses the prefixes of the elements' names: the given ones, where null becomes empty. With the option for
// the fewest prefixes those that are not needed become empty, too. Returns kBadParameter when the names
// cannot be kept apart.
ResultCode SelectXmlPrefixes(_CardDefS* card, _CardGrpS* card_group, KXGrp* group, uint32_t options,
                             const _XMLPrefixS& given, _XMLPrefixS& chosen);

// Elements are named by a prefix and at most so many characters of a name.
inline constexpr uint32_t kMostXmlName = 110;
inline constexpr char16_t kXmlSequencePrefix[] = u"seq";  // before the name of the line element

// These return the names of elements with their prefixes, not encoded. Without a card group the field group
// stands for itself.
std::u16string CardElementName(const _CardDefS& card, bool class_names, const _XMLPrefixS& prefixes);
std::u16string LineElementName(const _CardGrpS* card_group, const KXGrp& group, bool class_names,
                               const _XMLPrefixS& prefixes);
std::u16string FieldElementName(const _FldS& field, bool class_names, const _XMLPrefixS& prefixes);

}  // namespace cards
