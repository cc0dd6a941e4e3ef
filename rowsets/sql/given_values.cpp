// What the database gives beside the columns that a save has written: computed fields, generated columns,
// what triggers put in. The lines stay the same ones, and still know what is to be saved again should the
// save be taken back. What somebody else has changed in their rows comes along, since a computed value
// belongs to it.
#include <map>

#include "rowsets/sql/statements.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/spicing.h"

using namespace siblings;

namespace rowsets {

namespace {

// Returns whether the database gives the field its value, and neither the user nor the program does.
bool IsGiven(const KXGrp& group, const _FldS& field) {
  if (field.Has(kAttrKey)) return false;
  if (field.Has(kAttrNotUpdated) && !field.Has(kAttrNotInMainTable)) return true;
  const _GrpSqlSpicingInfoS* spicing = group.GetSqlSpicingInfoPt();
  if (!spicing) return false;
  for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(spicing->computed_fields)) {
    if (platform::EqualNoCase(computed.destination, field.name)) return true;
  }
  return false;
}

bool HasGivenValuesBelow(const _CardGrpS& top) {
  for (const _CardGrpS& child : cards::ChildrenOf(top)) {
    if ((child.group && HasGivenValues(*child.group)) || HasGivenValuesBelow(child)) return true;
  }
  return false;
}

// Reads the rows of an active instance once more, whose lines are saved. Its fields are used for that.
class RowsAgain {
 public:
  explicit RowsAgain(_GrpInstS& instance)
      : instance_(instance), rows_(VinstCreateH(*instance.group, 0, true, 0), VinstFreeF) {}

  void Fetch() {
    const Statements sql(*instance_.card_group, kSqlCmdSelect);
    connection_ = sql.connection;
    DbCursor cursor;
    if (!rows_ || OpenStatement(cursor, sql, sql.select, instance_, false) || !cursor ||
        DbAssocGrpF(cursor, instance_.GroupName(), kSearchListedThenAll, false))
      return;
    for (uint32_t i = 0; i < DbOutCountU(cursor); ++i) {
      _FldS* field = nullptr;
      DbOutNameF(cursor, i, nullptr, nullptr, &field);
      if (field) (IsGiven(*instance_.group, *field) ? given_ : others_).push_back(field);
    }
    const SuppressedLineEvents no_line_changes(instance_);
    if (instance_.IsHorizontal()) LeaveLine(instance_);
    const FieldsInUse row(instance_);
    const uint32_t most = instance_.max_lines_to_read ? instance_.line_count : ~0u;
    const uint32_t events = ScriptEventMask(kRaiseFldDbToValue);  // or what handlers convert would come raw
    while (rows_->count < most) {
      ExpectRow(*instance_.group);
      if (DbFetchGrpF(cursor, events) || row.Resume()) return;
      TakeFetchedRow(*instance_.group);
      FldGrpSetAllStateToOldStateV(instance_.GroupName());
      if (VinstSaveGrpValF(*rows_, rows_->count + 1, {})) return;
      NoteKey(KeyInFields());
    }
  }

  // Puts the new values of its row into a line. Returns kBadHandle when a handler has deleted the instance.
  ResultCode PutInto(uint32_t line) {
    if (LoadLine(instance_, line, false) || instance_.state != kLineUnchanged) return kSuccess;
    Key key = KeyInFields();
    for (size_t i = 0; i < std::min(key.size(), shared_key_.size()); ++i) {
      if (key[i].empty()) key[i] = shared_key_[i];
    }
    const auto row = numbers_.find(key);
    if (row == numbers_.end() || row->second == 0) return kSuccess;
    for (_FldS* field : given_) VinstReadFieldF(*rows_, row->second, *field);
    bool has_news = false;
    for (_FldS* field : others_)
      has_news |= field->stored.mark() == RowMark::kInRow && TakeNews(row->second, *field);
    const HeldLine held(instance_);
    if (has_news) FldGrpExExecAllJoinV(connection_, instance_.GroupName(), nullptr, false, nullptr);
    const ResultCode result = held.Resume();
    return result ? result : StoreCurrentLine(instance_);
  }

 private:
  // Gives a field the value that its row has now. Returns whether it is another one.
  bool TakeNews(uint32_t row, _FldS& field) {
    const std::span<const uint8_t> bytes = field.Value().Bytes();
    const std::vector<uint8_t> former(bytes.begin(), bytes.end());
    VinstReadFieldF(*rows_, row, field);
    return !std::ranges::equal(field.Value().Bytes(), former);
  }

  using Key = std::vector<std::u16string>;
  Key KeyInFields() const {
    Key key;
    for (const _FldS& field : FieldsOf(instance_.group, kOnlyKeys))
      key.emplace_back(TrimLeft(TrimRight(field.Value().Text())));
    return key;
  }
  void NoteKey(const Key& key) {
    if (rows_->count == 1) shared_key_ = key;
    for (size_t i = 0; i < key.size(); ++i) {
      if (key[i] != shared_key_[i]) shared_key_[i].clear();
    }
    const auto [row, is_new] = numbers_.emplace(key, rows_->count);
    if (!is_new) row->second = 0;  // two rows with one key can't be told apart
  }

  _GrpInstS& instance_;
  const std::unique_ptr<_GrpInsVS, void (*)(_GrpInsVS*)> rows_;
  _DbConnectS* connection_ = nullptr;
  std::map<Key, uint32_t> numbers_;
  // The parts that are the same in all rows. New lines may leave out the key of their master.
  Key shared_key_;
  std::vector<_FldS*> given_, others_;
};

}  // namespace

bool HasGivenValues(const KXGrp& group) {
  for (const _FldS& field : FieldsOf(&group)) {
    if (IsGiven(group, field)) return true;
  }
  return false;
}

void ReadGivenValues(_GrpInstS& top) {
  const bool has_values = HasGivenValues(*top.group),
             has_more_below = top.card_group && HasGivenValuesBelow(*top.card_group);
  if (!top.card_group || (!has_values && !has_more_below)) return;
  const InstanceRef living(top);
  const TemporarySelection selection(top);
  if (selection.failure() || GinstSaveActiveLineF(&top) || Reselect(living)) return;
  const FrozenLineEvents frozen(&top, kFreezeBoth);
  const uint32_t current = top.current_line, first = top.IsVertical() ? current : 1,
                 last = top.IsVertical() ? current : top.line_count;
  if (has_values) {
    RowsAgain rows(top);
    rows.Fetch();
    if (!living) return;
    for (uint32_t line = first; line <= last; ++line) {
      if (rows.PutInto(line) == kBadHandle) return;
    }
  }
  for (uint32_t line = first; has_more_below && line <= last; ++line) {
    if (LoadLine(top, line, false)) break;
    for (const InstanceRef& child : ChildrenOfLine(top, 0)) {
      if (child) ReadGivenValues(*child.Get());
      if (Reselect(living)) return;
    }
  }
  LoadLine(top, current, false);
  top.IsVertical() ? GinstRedrawValV(top) : RefreshForm(living);
}

}  // namespace rowsets
