// Which of the rows that a search fetches become lines of the selection buffer, and how these are read again:
// many with one SELECT, by the keys that they hold.
#include "program/records/found_records.h"

#include <span>

#include "environment/windows/wait_cursor.h"
#include "platform/code_page.h"
#include "program/macros/search.h"
#include "program/runtime/transactions.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/sql.h"
#include "rowsets/sql/statements.h"
#include "siblings/database.h"
#include "siblings/database/sql_text.h"
#include "siblings/forms.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"

using namespace siblings;

namespace records {

namespace {

constexpr uint32_t kNotSelected = Place(Module::CARDMAIN, 40);

std::vector<FieldRef> JoinedFields(_FVSqlS* cursor) {
  std::vector<_FldS*> fetched(DbOutCountU(cursor));
  for (uint32_t i = 0; i < fetched.size(); ++i) DbOutNameF(cursor, i, nullptr, nullptr, &fetched[i]);
  std::vector<FieldRef> joined;
  for (_FldS& field : FieldsOf(KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz()), kSkipOutOfLine)) {
    if (!FldIsPartOfMainTblB(&field) && std::ranges::find(fetched, &field) == fetched.end())
      joined.emplace_back(&field);
  }
  return joined;
}

ResultCode TieOutputs(_FVSqlS* cursor) {
  if (DbIntoCountI(cursor) > 0 || DbOutAllBoundB(cursor)) return kSuccess;
  uint32_t column = 0;
  for (_FldS& field : FieldsOf(KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz()))) {
    if (++column > DbOutCountU(cursor)) break;
    if (ResultCode result = DbOutFldF(cursor, column, &field)) return result;
  }
  return kSuccess;
}

// ---- Which record it is

FieldList IdentifyingFields() {
  const char16_t* group = PrgGetStdLstGrpNamePsz();
  FieldList fields;
  if (_FldS* row_id = Groups().uses_row_ids ? FldGrpFindFldH(group, kRowIdField) : nullptr) {
    fields.Add(*row_id);
  } else {
    for (_FldS& key : FieldsOf(KXGrp::FindGrpPo(group), kOnlyKeys)) fields.Add(key);
  }
  return fields;
}

// Returns what identifies the record whose row or line the fields hold. A line may keep more of its key than
// it shows.
std::string IdentityIn(const FieldList& fields) {
  std::string identity;
  const auto add = [&](const void* data, size_t size) {
    identity.append(reinterpret_cast<const char*>(&size), sizeof size);
    identity.append(static_cast<const char*>(data), size);
  };
  fields.Each([&](_FldS& field) {
    KeepHiddenDbForm(field);
    if (const WholeDbValue* whole = WholeOf(field)) return add(whole->data(), whole->size);
    field.stored.Write();
    FldExCnvValToDbValF(&field, false, false);
    const Slot db = field.DbValue();
    add(db.data, db.content == Content::kText ? db.Text().size() * sizeof(char16_t) : db.ByteSize());
  });
  return identity;
}

// ---- Reading lines again

// One SELECT for some lines of the selection buffer, which is active.
class LinesAgain {
 public:
  LinesAgain(_GrpInstS& list, bool removes) : list_(list), removes_(removes) {}

  // Reads the lines with these bookmarks again. With `removes`, lines whose rows are gone are deleted.
  ResultCode Read(std::span<const uint64_t> bookmarks) {
    for (uint64_t bookmark : bookmarks) {
      if (ResultCode result = AddLine(bookmark)) return result;
    }
    DbCursor cursor;
    if (ResultCode result = Open(cursor)) return result;
    ResultCode result = TakeRows(cursor);
    if (result != kNotFound) {
      DbReportV(cursor, result, kReportAlways);
      return result;
    }
    result = kSuccess;
    for (size_t i = 0; removes_ && !result && i < missing_.size(); ++i) {
      result =
          has_strange_rows_ ? LinesAgain(list_, true).Read({&missing_[i].bookmark, 1}) : Remove(missing_[i]);
    }
    return result;
  }

 private:
  struct Line {
    uint64_t bookmark;
    std::string identity;
  };

  ResultCode AddLine(uint64_t bookmark) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list_, bookmark);
    if (line == 0) return kSuccess;
    if (ResultCode result = GinstReadLineF(&list_, line)) return result;
    missing_.push_back({bookmark, IdentityIn(identifying_)});
    keys_.Add(identifying_);
    return kSuccess;
  }

  ResultCode Open(DbCursor& cursor) const {
    const Text select = search::WithCondition(CardVGetSelectInSBufPsz(), keys_.Condition());
    const ResultCode result = cursor.Open(DbDataConnH(), select.c_str());
    return result ? result : keys_.Bind(cursor);
  }

  // Puts each row into its line. Returns kNotFound after the last one.
  ResultCode TakeRows(_FVSqlS* cursor) {
    FoundRows rows(cursor);
    const bool is_alone = missing_.size() == 1;
    ResultCode result = rows.Execute();
    while (!result && !(result = rows.Fetch())) {
      const std::string identity = IdentityIn(identifying_);
      const auto is_of_row = [&](const Line& line) { return is_alone || line.identity == identity; };
      const auto found = std::ranges::partition(missing_, std::not_fn(is_of_row));
      // A key may be spelled differently in a line that was typed.
      has_strange_rows_ |= found.empty();
      if (!found.empty()) result = rows.RunJoins();
      for (const Line& line : found) {
        if (!result) result = Store(line);
      }
      missing_.erase(found.begin(), found.end());
    }
    return result;
  }

  ResultCode Store(const Line& line) {
    const uint32_t number = GinstGetLineIndexFromBookmarkU(&list_, line.bookmark);
    const ResultCode result = number ? rowsets::TakeFieldsAsLine(list_, number) : kSuccess;
    return result || !number ? result : StoreCurrentLine(list_);
  }

  ResultCode Remove(const Line& line) {
    const uint32_t number = GinstGetLineIndexFromBookmarkU(&list_, line.bookmark);
    const ResultCode result = number ? GinstReadLineF(&list_, number) : kSuccess;
    if (result || !number) return result;
    NoteForUndo(number);
    return GinstDelLineF(&list_);
  }

  // Keeps a line that is about to be deleted, for an undo. The fields hold it.
  static void NoteForUndo(uint32_t number) {
    _PrgInstS* program = CurrentProgram();
    if (!program || !IsDataWorkPending() || program->pending_change.operation != RecordOperation::kNone)
      return;
    Text row(SboxGetLineSizeU() + 1, u' ');
    if (SboxGetCurLineF(row.data()) == kSuccess)
      program->pending_change.deleted_rows.push_back({number, std::move(row)});
  }

  _GrpInstS& list_;
  const bool removes_;
  const FieldList identifying_ = IdentifyingFields();
  std::vector<Line> missing_;
  KeysOfRecords keys_;
  bool has_strange_rows_ = false;
};

// Reads the lines with the bookmarks `left` again. With `removes`, lines whose records are gone are deleted.
void ReadAgain(const InstanceRef& list, std::span<const uint64_t> left, bool removes) {
  const uint32_t current = SboxGetCurPosUl();
  const WaitCursor hourglass;
  const HeldLine shown(*list.Get());
  while (!left.empty()) {
    const auto next = left.first(std::min(left.size(), kLinesPerRequest));
    left = left.subspan(next.size());
    if (Reselect(list) || LinesAgain(*list.Get(), removes).Read(next)) break;
  }
  const uint32_t line = shown.Number() ? shown.Number() : std::min(current, SboxGetNbOfCardIdUl());
  if (line) SelectLineQuietly(line);
  FormRefreshLinesF(SboxGetMainSBoxFormHndH());
}

}  // namespace

// ---- Keys in a condition

void KeysOfRecords::Add(const FieldList& identifying) {
  condition_ += condition_.empty() ? u"(" : u" OR (";
  condition_ += Listed(identifying, u" AND ", [this](_FldS& field) { return ComparisonWith(field); });
  condition_ += u")";
}

Text KeysOfRecords::ComparisonWith(_FldS& field) {
  const Slot value = field.DbValue();
  const WholeDbValue* whole = WholeOf(field);
  Input& input = inputs_.emplace_back(Input{u":K" + platform::Utf16(std::to_string(inputs_.size())),
                                            field.type,
                                            value.width,
                                            {value.Bytes().begin(), value.Bytes().end()}});
  if (whole) input.whole.assign(whole->data(), whole->data() + whole->size);
  const Text column = Groups().record.name + u"." + PhysicalColumnOf(field);
  const Text equal = column + u"=" + input.name;
  return value.IsBlank() ? u"(" + equal + u" OR " + column + u" IS NULL)" : equal;
}

ResultCode KeysOfRecords::Bind(_FVSqlS* cursor) const {
  for (const Input& input : inputs_) {
    if (ResultCode result =
            DbBindF(cursor, input.name.c_str(), input.type, input.db_form.data(), input.width))
      return result;
    if (!input.whole.empty()) BindWholeValue(cursor, input.name.c_str(), input.whole);
  }
  return kSuccess;
}

// ---- The rows of a cursor

ResultCode FoundRows::Execute() {
  if (ResultCode result = lines_ ? rowsets::SaveAndLeaveLine(*lines_.Get()) : kBadHandle) return result;
  if (ResultCode result = TieOutputs(cursor_)) return result;
  joined_ = JoinedFields(cursor_);
  if (most_rows_ && !LimitRows(cursor_, most_rows_)) most_rows_ = 0;
  return DbExecF(cursor_);
}

// Fetches the next row. When the rows end at the limit, FoundRecords has left out some of them, and others
// may be missing: the statement runs again with a higher limit. FoundRecords knows the rows that come again.
ResultCode FoundRows::FetchNext() {
  ResultCode result = DbFetchF(cursor_);
  while (result == kNotFound && most_rows_ && DbRowsU(cursor_) == most_rows_) {
    constexpr uint32_t kGrowth = 16;
    most_rows_ = most_rows_ < UINT32_MAX / kGrowth ? most_rows_ * kGrowth : 0;
    if (!LimitRows(cursor_, most_rows_)) return kSqlFetchError;
    result = DbExecF(cursor_);
    if (!result) result = DbFetchF(cursor_);
  }
  return result;
}

ResultCode FoundRows::Fetch() {
  if (ResultCode result = Reselect(lines_)) return result;
  rowsets::LeaveLine(*lines_.Get());
  const FieldsInUse row(*lines_.Get());
  // When a join finds nothing, its fields must not show the line before.
  for (const FieldRef& field : joined_) FldClearValF(field.Get());
  const ResultCode result = FetchNext();
  return result ? result : row.Resume();
}

ResultCode FoundRows::RunJoins() {
  const FieldsInUse row(*lines_.Get());
  rowsets::TakeFetchedRow(*lines_.Get()->group);
  FldGrpExecAllJoinV(PrgGetStdLstGrpNamePsz(), nullptr, false);
  return row.Resume();
}

// ---- The records that are listed

FoundRecords::FoundRecords(_FVSqlS* cursor)
    : fields_(Groups().search_within || !SqlText(TextOrEmpty(DbTextPsz(cursor))).ReadsOneTable()
                  ? IdentifyingFields()
                  : FieldList()) {}

bool FoundRecords::Take() {
  if (fields_.empty()) return true;
  const std::string identity = IdentityIn(fields_);
  const SearchWithinList* list = Groups().search_within;
  return (!list || list->Has(identity)) && taken_.insert(identity).second;
}

SearchWithinList::SearchWithinList() {
  constexpr uint32_t kMostNamed = 500;
  Groups().search_within = this;
  _GrpInstS* lines = SboxGetMainSBoxGinstHndH();
  const uint32_t current = GinstGetCurLineU(lines), count = GinstGetNbOfLineU(lines);
  const FieldList fields = IdentifyingFields();
  ActivateSelectionBuffer();
  for (uint32_t line = 1; line <= count; ++line) {
    if (GinstReadLineF(lines, line)) continue;
    listed_.insert(IdentityIn(fields));
    if (count <= kMostNamed) keys_.Add(fields);
  }
  if (current != 0) GinstReadLineF(lines, current);
}

Text SearchWithinList::Narrowed(const Text& text) const {
  if (keys_.Condition().empty()) return text;
  const size_t order = std::min(SqlText(text).FindOuterWord(u"ORDER"), text.size());
  return search::WithCondition(text.substr(0, order), keys_.Condition()) + u" " + text.substr(order);
}

SearchWithinList::~SearchWithinList() { Groups().search_within = nullptr; }

void RefreshSelection() {
  ActivateSelectionBuffer();
  const InstanceRef list(SboxGetMainSBoxGinstHndH());
  std::vector<uint64_t> bookmarks;
  for (uint32_t line = 1; line <= SboxGetNbOfCardIdUl(); ++line)
    bookmarks.push_back(GinstGetLineBookmarkP(list.Get(), line));
  if (!bookmarks.empty() && CardVGetSelectInSBufPsz()) ReadAgain(list, bookmarks, true);
}

void RefreshCurrentLine() {
  ActivateSelectionBuffer();
  const InstanceRef list(SboxGetMainSBoxGinstHndH());
  if (SboxGetCurPosUl() == 0 || !CardVGetSelectInSBufPsz()) return;
  const uint64_t bookmark = GinstGetLineBookmarkP(list.Get(), SboxGetCurPosUl());
  ReadAgain(list, {&bookmark, 1}, false);
}

void ReadComputedColumns() {
  const KXGrp* columns = KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz());
  if (columns && rowsets::HasGivenValues(*columns)) RefreshCurrentLine();
}

void SelectLineQuietly(uint32_t line) {
  Form* grid = SboxGetMainSBoxFormHndH();
  Expect(
      grid ? FormSelLineF(grid, line, kFormWithoutEvents) : GinstSelLineF(SboxGetMainSBoxGinstHndH(), line),
      kNotSelected);
}

}  // namespace records
