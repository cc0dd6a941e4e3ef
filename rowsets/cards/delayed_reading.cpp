// Details that are read when they are first needed. An empty slot means "not read yet".
//
// A detail's SELECT binds the keys of its masters from their fields. So while it is read, the fields of each
// master hold the line that leads to it with the key that it was read with, and those of a record root the
// key copy. Afterwards the user finds all lines and edits as they were.
#include <list>
#include <ranges>

#include "rowsets/cards/registry.h"
#include "rowsets/documents/documents.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/saves.h"
#include "rowsets/sql/sql.h"
#include "rowsets/sql/statements.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/prg.h"

using namespace cards;

namespace {

constexpr uint32_t kInstanceNotPutBack = Place(Module::cardinst, 20),
                   kLineNotPutBack = Place(Module::cardinst, 21),
                   kChildNotSelected = Place(Module::cardinst, 22);

ResultCode SelectLine(_GrpInstS* list, uint32_t line, uint32_t options = 0) {
  if (!list) return kBadHandle;
  return line == list->current_line ? kSuccess : GinstExSelLineF(list, line, kSelectQuietly | options, 0);
}

// Selects a line of a list again, unless the list or the line is gone.
void PutLineBack(_GrpInstS* list, uint64_t bookmark, uint32_t options = 0) {
  if (const uint32_t line = list && bookmark ? GinstGetLineIndexFromBookmarkU(list, bookmark) : 0)
    Expect(SelectLine(list, line, options), kLineNotPutBack);
}

// Comes back to the current line at the end of the scope, unnoticed by scripts. Details that were read
// meanwhile have become active in their groups, so those of that line are selected with it.
class KeptLine {
 public:
  explicit KeptLine(_GrpInstS& instance)
      : frozen_(&instance, kFreezeBoth), instance_(instance), bookmark_(CurrentBookmark(instance)) {}
  ~KeptLine() { PutLineBack(instance_.Get(), bookmark_, kSelectChildren); }

 private:
  FrozenLineEvents frozen_;
  InstanceRef instance_;
  uint64_t bookmark_;
};

// A key that has been typed into a record, or into the current line of a list and not been tracked yet, may
// be that of another row. Until the end of the scope the old key stands in its place; then it comes back just
// as it was typed.
class OldKeyShown {
 public:
  explicit OldKeyShown(_GrpInstS& list) : list_(list), line_(list) {
    if (!list.IsActive() || !list.HasCurrentLine() || !HasRow(list)) return;
    const LineKey key = KeyOfRow(list).value_or(OldKeyOf(list));  // blank before a record is read
    if (key.db_values.empty() || !HoldsOtherKey(list, key, false) || !list_) return;

    const uint8_t* part = key.db_values.data();
    for (_FldS& field : FieldsOf(list.group, kOnlyKeys)) {
      typed_.emplace_back(field);
      field.DbValue().Put(std::exchange(part, part + field.DbValue().ByteSize()), field.db_size);
      FldSetDbValFetchedV(&field);
    }
    PutWholesOfKey(*list.group, key.wholes);
    const SuppressedLineEvents suppressed(list);
    for (const KeptValue& typed : typed_) FldExCnvDbValToValF(typed.field(), true, kRaiseFldDbToValue);
  }
  ~OldKeyShown() {
    if (typed_.empty() || line_.Resume() != kSuccess) return;
    for (const KeptValue& typed : typed_) typed.PutBack();
  }
  OldKeyShown(const OldKeyShown&) = delete;

 private:
  InstanceRef list_;
  HeldLine line_;
  std::vector<KeptValue> typed_;
};

// ---- What is missing

bool LacksAnything(_GrpInstS& instance);

// Returns whether some details of a line are not read yet. Line 0 is the current one.
bool LineLacks(_GrpInstS& instance, uint32_t line, const _CardGrpS* only, bool first_level) {
  if (!instance.card_group) return false;
  for (const _CardGrpS& card_group : ChildrenOf(*instance.card_group)) {
    if (only && only != &card_group) continue;
    _GrpInstS* child = GinstGetChildSlotH(instance, line, card_group.id);
    if (!child || (!first_level && LacksAnything(*child))) return true;
  }
  return false;
}

bool LacksAnything(_GrpInstS& instance) {
  if (instance.child_count == 0) return false;
  if (instance.IsVertical()) return LineLacks(instance, 0, nullptr, false);
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    if (LineLacks(instance, line, nullptr, false)) return true;
  }
  return false;
}

// Makes each line current that lacks details, and calls `read` for it, up to the first failure.
template <class Read>
ResultCode ForLinesThatLack(_GrpInstS& instance, Read read) {
  if (instance.IsVertical()) return read();
  if (ResultCode result = SettleLines(instance)) return result;
  const InstanceRef living(instance);
  const KeptLine kept(instance);
  for (uint32_t line = 1; living && line <= instance.line_count; ++line) {
    if (!LineLacks(instance, line, nullptr, false)) continue;
    if (ResultCode result = SelectLine(&instance, line)) return result;
    if (ResultCode result = living ? read() : kBadHandle) return result;
  }
  return living.Check();
}

// ---- Reading it

bool HasWholeKey(const _GrpInstS& line) {
  for (const _GrpInstS* master = &line; master; master = master->father) {
    for (_FldS& key : FieldsOf(master->group, kOnlyKeys)) {
      if (FldIsValNullB(&key)) return false;
    }
  }
  return true;
}

// Returns kNotFound when the row of the line in the fields is gone. A new line has none yet, and "=" finds
// none by an empty key part.
ResultCode CheckRowIsThere(const InstanceRef& master) {
  if (!master) return kBadHandle;
  _GrpInstS& line = *master.Get();
  const rowsets::Statements sql(*line.card_group, kSqlCmdDelete);
  if (sql.remove.empty() || sql.given & (kSqlCmdSelect | kSqlCmdDelete)) return kSuccess;
  if (!line.IsDbBound() || !HasRow(line) || !HasWholeKey(line)) return kSuccess;
  constexpr std::u16string_view kVerb = u"DELETE";
  siblings::DbCursor row;
  const ResultCode result =
      rowsets::OpenStatement(row, sql, u"SELECT 1" + sql.remove.substr(kVerb.size()), line, true);
  return result ? result : DbFetchF(row);
}

// Selects the key copy. Since the card was read, its root may have got another record, such as that of a
// document or of another card: the key copy gets that record first, under the key of its row.
ResultCode SelectKeyCopy(_CardInstS& card) {
  const InstanceRef root(card.root), key_copy(card.key_copy);
  if (ResultCode result = GinstSelGInstF(card.key_copy)) return result;
  if (!root || !key_copy) return kBadHandle;
  const LineKey key = KeyOfRow(*root.Get()).value_or(OldKeyOf(*root.Get()));  // blank for a new record
  if (key.db_values.empty() || !HoldsOtherKey(*key_copy.Get(), key)) return kSuccess;
  const SuppressedLineEvents no_line_changes(*key_copy.Get());
  const FieldsInUse held(*key_copy.Get());
  LineHeader ignored;
  if (ResultCode result = VinstExReadLineF(root.Get()->Storage(), root.Get()->StoredLine(), ignored, false)) {
    return result;
  }
  FldGrpSetPrimKeyValFromBufF(root.Get()->GroupName(), key.db_values.data(), true);
  const ResultCode result = held.Resume();
  if (!result) PutWholesOfKey(*root.Get()->group, key.wholes);
  return result;
}

// Makes the instance of one card group below the current line, and reads its lines. When the master's row is
// gone, nobody can tell which details it had: they stay unread, and this returns kNotFound.
ResultCode ReadNewChild(_GrpInstS& father, _CardGrpS& card_group) {
  const InstanceRef master(father);
  const InstanceRef child(GinstCreateCardRootH(father.card_instance, &father, &card_group));
  if (!child) return kOutOfMemory;
  // A line without a row has no details to read. The SELECT might find some all the same, by the key of the
  // line before, which the fields may still hold.
  if (master && father.IsDbBound() && !HasRow(father)) return kSuccess;
  _CardInstS& card = *child.Get()->card_instance;
  ResultCode result = card.key_copy ? SelectKeyCopy(card) : kSuccess;
  if (result == kSuccess) result = child ? rowsets::ReadDelayedChild(child.Get()) : kBadHandle;
  if (result == kSuccess) result = CheckRowIsThere(master);
  if (result != kSuccess && child) GinstDeleteTreeF(*child.Get(), false, true);  // so that it is read anew
  return result;
}

// Reads the details that the current line lacks. The fields of its masters hold the right lines already.
ResultCode ReadBelowCurrentLine(_GrpInstS& instance, const _CardGrpS* only, bool for_copy) {
  const InstanceRef living(instance);
  for (_CardGrpS& card_group : ChildrenOf(*instance.card_group)) {
    if (only && only != &card_group) continue;
    _GrpInstS* child = GinstGetChildSlotH(instance, 0, card_group.id);
    if (child && !LacksAnything(*child)) continue;
    // A record root need not be selected: the key copy stands in for it.
    const bool is_replaced = !instance.father && instance.card_instance->key_copy;
    if (ResultCode result = is_replaced ? kSuccess : GinstSelGInstF(&instance)) return result;
    if (!living || (child && !IsInstance(child))) return kBadHandle;
    ResultCode result =
        child ? ForLinesThatLack(*child, [&] { return ReadBelowCurrentLine(*child, nullptr, for_copy); })
              : ReadNewChild(instance, card_group);
    if (!child && result == kNotFound && !for_copy) result = kSuccess;
    if (result != kSuccess || !living) return result ? result : kBadHandle;
  }
  return kSuccess;
}

// Reads the details of a line in one slot, and returns them, or null after a failure.
_GrpInstS* ReadMissingChild(_GrpInstS& instance, uint32_t id, uint32_t line) {
  const InstanceRef living(instance);
  InstanceRef child;
  {
    const KeptLine kept(instance);
    if (line != 0 && SelectLine(&instance, line) != kSuccess) return nullptr;
    if (!living) return nullptr;
    _CardGrpS* card_group = CardGrpFindChildByIdH(instance.card_group, id);
    if (!card_group || ReadDelayedParts(*instance.card_instance, instance, card_group, true) != kSuccess)
      return nullptr;
    if (living && instance.HasCurrentLine()) child = InstanceRef(GinstGetChildSlotH(instance, 0, id));
  }
  return child.Get();
}

}  // namespace

// ---- The path to an instance

struct PathShown::Moved {
  InstanceRef master, was_active;
  uint64_t former_line;  // its bookmark
};

// A path on which one field group stands twice never comes to rest, so there is a limit.
constexpr int kMostRounds = 8;

PathShown::PathShown(_GrpInstS& instance) {
  const InstanceRef living(instance);
  const bool was_active = instance.IsActive();
  // When a master's line is left with another key, it gets copies of its details, which take over the fields.
  // So the masters are gone through until none of them had to move.
  size_t moved = SIZE_MAX;
  for (int round = 0; moved != moved_.size() && round < kMostRounds; ++round) {
    moved = moved_.size();
    for (_GrpInstS* detail = &instance; detail->father; detail = detail->father) {
      result_ = Show(*detail->father, *detail);
      if (result_ == kSuccess) result_ = living.Check();  // then all its masters live, too
      if (result_ != kSuccess) return;
    }
  }
  if (was_active) result_ = Reselect(living);
}

ResultCode PathShown::Show(_GrpInstS& master, _GrpInstS& detail) {
  const uint64_t current = CurrentBookmark(master);
  if (master.IsActive() && (master.IsVertical() || current == detail.father_bookmark)) return kSuccess;

  const InstanceRef living(detail);
  moved_.push_back({InstanceRef(master), InstanceRef(master.group->GetActiveGInstH()), current});
  GinstFreezeLineEventI(&master, kFreezeOwn);
  if (ResultCode result = GinstSelGInstF(&master)) return result;
  if (!living || master.IsVertical()) return living.Check();
  return SelectLine(&master, GinstGetFatherGInstLineU(&detail));
}

PathShown::~PathShown() {
  for (const Moved& step : moved_ | std::views::reverse) {
    PutLineBack(step.master.Get(), step.former_line);
    if (step.was_active) Expect(GinstSelGInstF(step.was_active.Get()), kInstanceNotPutBack);
    if (step.master) GinstUnfreezeLineEventI(step.master.Get(), kFreezeOwn, true);
  }
}

// ---- The operations

ResultCode cards::ReadDelayedParts(_CardInstS& card, _GrpInstS& instance, _CardGrpS* only, bool first_level,
                                   bool for_copy) {
  if (!instance.HasCurrentLine() || !LineLacks(instance, 0, only, first_level)) return kSuccess;
  if (instance.card_instance != &card) return kBadParameter;
  if (documents::FilledCard::Is(card)) return kSuccess;
  const InstanceRef living(instance);
  const _DelayReadInfoS info = {&instance, only, first_level};
  const uint64_t line = CurrentBookmark(instance);
  if (PrgTriggerEventUl(kEventBeforeDelayedRead, &info, nullptr) != 0) return kSuccess;
  // A rollback may have given the masters' rows their former keys back.
  if (living && card.root) rowsets::ReturnToUnsaved(*card.root);
  PutLineBack(living.Get(), line);
  if (!living || !instance.HasCurrentLine()) return living.Check();

  const FrozenLineEvents frozen(&instance, kFreezeBoth);
  const DelayScope delay(card, first_level);
  const PathShown path(instance);
  if (path.result() != kSuccess) return path.result();
  std::list<OldKeyShown> old_keys;
  for (_GrpInstS* master = &instance; master; master = master->father) {
    old_keys.emplace_back(*master);
    if (!living) return kBadHandle;  // else all its masters live, too
  }
  const rowsets::KeptSelection of_root(GinstGetGrpH(card.key_copy));
  const rowsets::KeptSelection of_instance(instance.group);
  const ResultCode result = ReadBelowCurrentLine(instance, only, for_copy);
  // What the user types next must never go into the key copy.
  if (living && GinstIsCurrentB(card.key_copy) && card.root)
    Expect(GinstSelGInstF(card.root), kInstanceNotPutBack);
  return result;
}

ResultCode cards::ReadDetailsToCopy(_GrpInstS& instance) {
  _CardInstS* card = instance.card_instance;
  if (!instance.father || !card || !card->definition->has_delayed_groups || instance.child_count == 0)
    return kSuccess;
  const rowsets::KeptSelection kept(instance);
  return ForLinesThatLack(instance, [&] { return ReadDelayedParts(*card, instance, nullptr, false); });
}

ResultCode CardInstReadDelayCardF(_CardInstS* card, _GrpInstS* instance, _CardGrpS* card_group,
                                  bool first_level) {
  if (!CardInstIsHndValidB(card)) return kBadHandle;
  PrgClearErrorListV();
  if (!instance) instance = card->root;
  return IsInstance(instance) ? ReadDelayedParts(*card, *instance, card_group, first_level) : kBadHandle;
}

ResultCode CardInstReadDelayCardForAllLinesF(_CardInstS* card) {
  _GrpInstS* root = CardInstGetRootGInstH(card);
  if (!root) return kBadHandle;
  PrgClearErrorListV();
  return ForLinesThatLack(*root, [&] { return ReadDelayedParts(*card, *root, nullptr, false); });
}

_GrpInstS* GinstGetChildGInstH(_GrpInstS* instance, uint32_t id, uint32_t line, bool read_if_missing,
                               bool select) {
  if (!IsInstance(instance) || !instance->HasCurrentLine() || id >= instance->child_count) return nullptr;
  if (instance->IsVertical()) line = 0;
  if (line != 0 && !instance->HasLine(line)) return nullptr;
  _GrpInstS* child = GinstGetChildSlotH(*instance, line, id);
  if (!child && read_if_missing) child = ReadMissingChild(*instance, id, line);
  if (!child || !select) return child;
  const InstanceRef living(child);
  Expect(GinstExSelGInstF(child, true, false), kChildNotSelected);
  return living.Get();
}
