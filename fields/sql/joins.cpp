// Joins: where a field's SQL texts come from, and the statement that fills other fields once it has a value.
#include <string>
#include <vector>

#include "environment/windows/wait_cursor.h"
#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "siblings/database.h"
#include "siblings/database/joins.h"
#include "siblings/database/names.h"
#include "siblings/database/sql_text.h"
#include "siblings/scripts.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/card.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/vs.h"

namespace {

constexpr int32_t kJoinFailed = Place(Module::FLDDB, 115);
constexpr uint32_t kNoCardGroup = Place(Module::FLDDB, 123);

// ---- Texts

_DbConnectS* FindConnection(std::u16string_view name) {
  _DbConnectS* connection = DbConnNextH(nullptr);
  while (connection && !platform::EqualNoCase(DbConnNamePsz(connection), name))
    connection = DbConnNextH(connection);
  return connection;
}

const char16_t* OwnOrAtomText(_FldS& field, FieldText own, const char16_t* atom, _DbConnectS** connection) {
  const char16_t* sql = field.texts[own];
  if (!sql && *atom) FldGetAtomSqlCmdF(atom, &sql, connection);
  return sql;
}

ResultCode SetSql(_FldS* field, FieldText which, const char16_t* sql) {
  if (!IsField(field)) return kBadHandle;
  if (sql && field->texts[which] && field->Text(which) == sql) return kSuccess;
  return sql ? ReplaceText(*field, which, sql) : (AdoptText(*field, which, nullptr), kSuccess);
}

// ---- Texts that are built from the group's spicing

// A column of the joined table, by its physical name, and the field that has its value.
struct Link {
  const char16_t* column;
  const _FldS* field;
};
using Links = std::vector<Link>;

// SourcesOf returns the columns by which a join finds its row, and DestinationsOf those that it reads. Both
// return nothing when a field is missing.

Links SourcesOf(const KXGrp& group, const _JoinDefS& join) {
  Links links;
  for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns)) {
    const _FldS* field = group.FindFldByColNameH(pair.source_column);
    if (!field) return {};
    links.push_back({group.CnvColNameToPhysPsz(join.join_table, pair.join_column), field});
  }
  return links;
}

Links DestinationsOf(const KXGrp& group, const _JoinDefS& join) {
  Links links;
  for (const _DestFldS& destination : ItemsOf<_DestFldS>(join.destinations)) {
    const _FldS* field = group.FindFldH(destination.name);
    if (!field) return {};
    links.push_back({group.CnvColNameToPhysPsz(join.join_table, field->column), field});
  }
  return links;
}

std::u16string SelectText(const _JoinDefS& join, const Links& wanted, const Links& known) {
  if (wanted.empty() || known.empty()) return {};
  std::u16string text;
  const auto write_list = [&](const char16_t* before, const Links& links, const char16_t* between,
                              auto write) {
    for (const Link& link : links) text += std::exchange(before, between), write(link);
  };
  const auto column = [&](const Link& link) { text += siblings::SqlName(link.column); };
  const auto variable = [&](const Link& link) {
    text.append(u":").append(link.field->GroupName()).append(u".").append(link.field->name);
  };
  write_list(u"SELECT ", wanted, u",", column);
  write_list(u" INTO ", wanted, u",", variable);
  text.append(u" FROM ").append(siblings::SqlName(join.join_table));
  write_list(u" WHERE ", known, u" AND ",
             [&](const Link& link) { column(link), text += u'=', variable(link); });
  return text;
}

// Returns the SQL of the field's join. For a source it reads the destinations, and for a destination the
// sources. It is empty when the field is neither.
std::u16string BuildJoinText(const _FldS& field) {
  const _GrpSqlSpicingInfoS* spicing = field.group ? field.group->GetSqlSpicingInfoPt() : nullptr;
  if (!spicing) return {};
  const KXGrp& group = *field.group;
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing->joins)) {
    for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns)) {
      if (platform::EqualNoCase(pair.source_column, field.column))
        return SelectText(join, DestinationsOf(group, join), SourcesOf(group, join));
    }
  }
  const _JoinDefS* join = FindJoinOf(field);
  return join ? SelectText(*join, SourcesOf(group, *join), DestinationsOf(group, *join)) : u"";
}

// ---- Running

// Joins that run one after the other.
struct JoinRun {
  // Whether all joins of a group run. Otherwise somebody has just filled a field, and its join runs.
  bool is_of_group = false;
  bool only_names = false;  // see FldShowNamesV
  // The fields that these joins may fill and that have a join themselves. It runs, perhaps once more, when
  // they get another value.
  std::vector<FieldRef> followers;
  std::vector<uint32_t> running, filled;  // unique ids of fields
};

bool Contains(const std::vector<uint32_t>& ids, const _FldS& field) {
  return std::ranges::find(ids, field.unique_id) != ids.end();
}

// Returns the fields that a statement fills. For one that could not be opened, they are those that its text
// names.
std::vector<FieldRef> OutputsOf(_FVSqlS* statement_or_null, const char16_t* sql, const KXGrp* group) {
  std::vector<FieldRef> fields;
  _FldS* field;
  for (uint32_t output = 0; DbOutNameF(statement_or_null, output, nullptr, nullptr, &field) == kSuccess;
       ++output)
    if (field) fields.emplace_back(field);
  if (!statement_or_null)
    for (_FldS* named : siblings::FieldsFilledBy(sql, group)) fields.emplace_back(named);
  return fields;
}

// Returns whether somebody has typed the value. Whoever has cleared a field has left it to the joins.
bool IsTyped(const _FldS& field) { return IsChangedByUser(field) && field.state & kValTypedOrLoaded; }

// Returns whether an output keeps its value. What somebody has typed gives way only to a number that was
// typed after it.
bool IsKeptFrom(const _FldS& source, const _FldS& output, const JoinRun& run) {
  return IsTyped(output) && (run.is_of_group || !IsTyped(source));
}

// Returns whether a run that only shows names must leave the output alone: a column of the table, or a name
// that has a join itself, which could fill the table.
bool MustWait(const _FldS& output, const JoinRun& run) {
  return run.only_names &&
         (!output.Has(kAttrNotInMainTable) || output.Has(kAttrJoin | kAttrJoinAfterValidation));
}

// Returns whether the join of a number may fill the output. A row that was read is completed, and not
// changed: the price that it has kept may no longer be the product's. Fields outside the table show what
// belongs to the number.
bool MayFill(_FldS& source, _FldS& output, const JoinRun& run) {
  if (MustWait(output, run)) return false;
  if (!FldIsPartOfMainTblB(&output)) return true;
  const bool is_new = FldIsValChgB(&source) && !source.stored.IsOfRow();
  return !IsKeptFrom(source, output, run) && (is_new || !output.stored.IsOfRow());
}

void IgnoreOthers(_FVSqlS* statement, _FldS& source, const JoinRun& run) {
  _FldS* field;
  for (uint32_t output = 0; DbOutNameF(statement, output, nullptr, nullptr, &field) == kSuccess; ++output)
    if (field && !MayFill(source, *field, run)) siblings::IgnoreOutput(statement, output);
}

// Runs `fill`, which gives the fields other values, and notes that nobody has typed these.
template <class Fill>
ResultCode FillAsProposal(const std::vector<FieldRef>& fields, Fill fill) {
  const ResultCode result = fill();
  for (const FieldRef& field : fields)
    if (field) MarkProposed(*field.Get());
  return result;
}

// Clears the names beside a number that is blank or unknown, or can't be looked up. The columns of the table
// stay.
void BlankNames(std::vector<FieldRef> names, _FldS& source, const JoinRun& run) {
  const bool unchanged = !FldIsValChgB(&source);
  std::erase_if(names, [&](const FieldRef& name) {
    _FldS& field = *name.Get();
    return &field == &source || FldIsPartOfMainTblB(&field) || FldIsValNullB(&field) ||
           IsKeptFrom(source, field, run) || Contains(run.filled, field) || MustWait(field, run);
  });
  FillAsProposal(names, [&] {
    for (const FieldRef& name : names) {
      if (!name) continue;
      name.Get()->DbValue().Clear();
      FldSetDbValFetchedV(name.Get());
      FldExCnvDbValToValF(name.Get(), unchanged, kRaiseFldDbToValue | kRaiseFldAnswerChanged);
    }
    return kSuccess;
  });
}

// Returns the first name after INTO that its group lacks, or an empty text. Modules are shared, so a join may
// also fill a group that only other programs have.
std::u16string UnknownDestination(const _FldS& field, const char16_t* sql) {
  const siblings::SqlText text(sql);
  if (!text.Into()) return {};
  for (const std::u16string& name : *text.Into()) {
    const size_t point = name.find(u'.');
    const bool is_qualified = point != name.npos;
    if (!is_qualified && name.starts_with(u'$')) continue;
    const KXGrp* group = is_qualified ? KXGrp::FindGrpPo(name.substr(0, point).c_str()) : field.group;
    if (group && !group->FindFldH(name.c_str() + (is_qualified ? point + 1 : 0))) return name;
  }
  return {};
}

ResultCode Reported(_FVSqlS* statement, ResultCode result) {
  if (result != kSuccess && result != kNotFound) DbReportV(statement, result, kJoinFailed);
  return result;
}

// Runs the statement of a join. `source`, the field that has the join, may be null.
ResultCode RunStatement(_DbConnectS* connection, _FldS* source, const char16_t* sql, const char16_t* group,
                        _VsScrnS* screen, uint32_t redraw, JoinRun& run) {
  const FieldRef living(source);
  const WaitCursor waiting;
  siblings::DbCursor statement;
  ResultCode result = statement.OpenOnGroup(connection, sql, KXGrp::FindGrpPo(group));
  if (!result && DbInIsOpenB(statement) &&
      FldBindFVSqlVarOldWayU(statement, group, kSearchListedThenAll, true) > 0)
    result = kNotFound;
  if (!result) result = Reported(statement, siblings::ExecuteJoin(statement));

  const uint32_t state = result ? uint32_t{kDbStateNoRow} : DbStateU(statement);
  if (state != kDbStateNoRow && state != kDbStateUsable) return kSuccess;
  const bool has_found = state == kDbStateUsable;
  if (living && has_found) IgnoreOthers(statement, *source, run);
  const std::vector<FieldRef> outputs = OutputsOf(statement, sql, KXGrp::FindGrpPo(group));
  if (has_found) {
    const bool unchanged = living && !FldIsValChgB(source);
    result = Reported(statement, FillAsProposal(outputs, [&] { return DbFetchFldF(statement, unchanged); }));
  } else if (!result) {
    result = kNotFound;
  }
  if (result && living) BlankNames(outputs, *source, run);
  for (const FieldRef& output : outputs) {
    if (!output) continue;
    if (result == kSuccess) run.filled.push_back(output.Get()->unique_id);
    if (redraw == 1) FldDispValF(screen, output.Get());
  }
  return result;
}

// Clears the names beside a number that is blank or refused, and so finds nothing.
void BlankNamesBeside(_DbConnectS* connection, _VsScrnS* screen, _FldS& field, uint32_t redraw,
                      JoinRun& run) {
  bool shows_names = false;
  for (const _FldS& name : FieldsOf(field.group))
    shows_names |=
        name.Has(kAttrNotInMainTable) && !IsBlankValue(name, name.Value()) && !Contains(run.filled, name);
  if (!shows_names) return;
  const FieldRef living(&field);
  const char16_t* sql = FldGetJoinSqlCmdExPsz(&field, &connection);
  if (!sql || !living) return;
  siblings::DbCursor statement;
  statement.OpenOnGroup(connection, sql, field.group, kReportNever);
  const std::vector<FieldRef> outputs = OutputsOf(statement, sql, field.group);
  BlankNames(outputs, field, run);
  if (!redraw) return;
  for (const FieldRef& output : outputs) FldDispValF(screen, output.Get());
  if (screen) VsCommitChgF(screen);
}

// Runs the join of this field alone. Returns what FldExExecJoinF does.
ResultCode RunJoin(_DbConnectS* connection, _VsScrnS* screen, _FldS& field, uint32_t redraw, JoinRun& run) {
  const FieldRef living(&field);
  const uint64_t objection = run.only_names ? 0 : RaiseFieldEvent(kEventFldBeforeJoin, field);
  if (objection == kProgrammerRefused) return kSuccess;
  if (objection == kNotFound) {
    if (living) BlankNamesBeside(connection, screen, field, redraw, run);
    return kNotFound;
  }

  const char16_t* sql = FldGetJoinSqlCmdExPsz(living.Get(), &connection);
  if (!living) return kBadHandle;
  if (!sql) {
    ShowMessage(kMessageNoCommand, {field.join_atom, field.name, field.GroupName()});
    return kSuccess;
  }
  const bool is_known = std::exchange(field.join_is_checked, true);
  const std::u16string unknown = is_known ? u"" : UnknownDestination(field, sql);
  ResultCode result = RunStatement(connection, &field, sql, field.GroupName(), screen, redraw != 0, run);
  if (!living) return kBadHandle;
  if (!run.only_names)
    result = static_cast<ResultCode>(RaiseFieldEvent(kEventFldAfterJoin, field, AsArgument(result)));
  if (result != kSuccess && result != kNotFound && result != kProgrammerRefused) {
    // The user has been told of a database that fails, and that is no error of the application.
    const bool is_told = result == kSqlExecuteError || result == kSqlFetchError;
    if (living && !is_told)
      ShowMessage(kMessageJoinFailed, {result, field.join_atom, field.GroupName(), field.name});
    result = kNotFound;
  }
  if (living && !unknown.empty())
    ShowMessage(kMessageNoDestination, {field.join_atom, field.name, field.GroupName(), unknown.c_str()});
  if (redraw && screen) VsCommitChgF(screen);
  return result;
}

// Runs the field's join, and then the joins of the fields that it has filled.
ResultCode RunJoins(_DbConnectS* connection, _VsScrnS* screen, _FldS& field, uint32_t redraw, JoinRun& run) {
  struct Former {
    std::vector<uint8_t> bytes;
    uint32_t validity;
  };
  const auto look_at = [](const _FldS* one) -> Former {
    if (!one) return {};
    const auto bytes = one->Value().Bytes();
    return {{bytes.begin(), bytes.end()}, one->state & kValValid};
  };
  const std::vector<FieldRef> followers = run.followers;
  std::vector<Former> former;
  for (const FieldRef& follower : followers) former.push_back(look_at(follower.Get()));

  run.running.push_back(field.unique_id);
  ResultCode result = kSuccess;
  if (IsBlankValue(field, field.Value())) {
    BlankNamesBeside(connection, screen, field, redraw, run);
  } else {
    result = RunJoin(connection, screen, field, redraw, run);
  }
  for (size_t i = 0; i < followers.size(); ++i) {
    _FldS* follower = followers[i].Get();
    if (!follower || Contains(run.running, *follower)) continue;
    if (look_at(follower).bytes != former[i].bytes) {
      RunJoins(connection, screen, *follower, redraw, run);
    } else {  // otherwise its next check would run its join, over what was typed since
      follower->state |= former[i].validity;
    }
  }
  run.running.pop_back();
  return result;
}

}  // namespace

// ---- The SQL texts of a field

ResultCode FldGetAtomSqlCmdF(const char16_t* atom, const char16_t** sql, _DbConnectS** connection) {
  constexpr std::u16string_view kConnect = u":$CONNECT=";
  if (!atom || !sql) return kBadParameter;
  *sql = nullptr;
  const char16_t* text;
  if (AtomGetSqlCmdF(atom, &text) != kSuccess) return kNotFound;
  std::u16string_view suffix = atom;
  suffix.remove_prefix(std::min(suffix.find(u':'), suffix.size()));
  if (platform::EqualNoCase(suffix.substr(0, kConnect.size()), kConnect)) {
    const std::u16string name(suffix.substr(kConnect.size()));
    _DbConnectS* named = FindConnection(name);
    if (!named) {
      ShowMessage(kMessageUndefinedConnection, {name.c_str()});
      return kAlreadyShown;
    }
    if (connection) *connection = named;
  }
  *sql = text;
  return kSuccess;
}

_DbConnectS* FldGetGrpConnectionH(_FldS* field) {
  _GrpInstS* instance = IsField(field) ? field->ActiveInstance() : nullptr;
  _DbConnectS* connection = nullptr;
  if (_CardGrpS* card_group = instance ? GinstGetCardGrpH(instance) : nullptr) {
    Expect(CardGrpGetSqlCmdF(card_group, &connection, nullptr, nullptr, nullptr, nullptr, nullptr),
           kNoCardGroup);
  }
  return connection;
}

const char16_t* FldGetChoiceListSqlCmdExPsz(_FldS* field, _DbConnectS** connection) {
  return IsField(field) ? OwnOrAtomText(*field, kChoiceSqlText, field->choice_atom, connection) : nullptr;
}

const char16_t* FldGetChoiceListSqlCmdPsz(_FldS* field) {
  return FldGetChoiceListSqlCmdExPsz(field, nullptr);
}

const char16_t* FldGetJoinSqlCmdExPsz(_FldS* field, _DbConnectS** connection) {
  const FieldRef living(FldValidHndH(field));
  if (!living) return nullptr;
  if (const char16_t* sql = OwnOrAtomText(*field, kJoinSqlText, field->join_atom, connection)) return sql;
  const std::u16string built = living ? BuildJoinText(*field) : u"";
  if (built.empty() || ReplaceText(*field, kJoinSqlText, built) != kSuccess) return nullptr;
  field->join_sql_is_built = true;
  return field->texts[kJoinSqlText];
}

const char16_t* FldGetJoinSqlCmdPsz(_FldS* field) { return FldGetJoinSqlCmdExPsz(field, nullptr); }

ResultCode FldSetChoiceListSqlCmdF(_FldS* field, const char16_t* sql) {
  return SetSql(field, kChoiceSqlText, sql);
}

ResultCode FldSetJoinSqlCmdF(_FldS* field, const char16_t* sql) {
  const ResultCode result = SetSql(field, kJoinSqlText, sql);
  if (result == kSuccess) field->join_sql_is_built = field->join_is_checked = false;
  return result;
}

// ---- Join statements

ResultCode FldFVSqlExExecJoinF(_DbConnectS* connection, _FldS* field, const char16_t* sql, uint32_t,
                               const char16_t* group, _VsScrnS* screen, uint32_t redraw) {
  if (field && !IsField(field)) return kBadHandle;
  JoinRun alone;
  return RunStatement(connection, field, sql, group, screen, redraw, alone);
}

ResultCode FldFVSqlExecJoinF(_FldS* field, const char16_t* sql, uint32_t option, const char16_t* group,
                             _VsScrnS* screen, uint32_t redraw) {
  return FldFVSqlExExecJoinF(nullptr, field, sql, option, group, screen, redraw);
}

ResultCode FldSqlExecJoinF(_DbConnectS* connection, _FldS* field, const char16_t* sql, uint32_t,
                           const char16_t* group, _VsScrnS* screen, uint32_t redraw) {
  return FldFVSqlExExecJoinF(connection, field, sql, 0, group, screen, redraw);
}

// ---- The join of a field

ResultCode FldExExecJoinF(_DbConnectS* connection, _VsScrnS* screen, _FldS* field, uint32_t redraw) {
  if (!IsField(field)) return kBadHandle;
  JoinRun run;
  for (_FldS& follower : FieldsOf(field->group))
    if (follower.Has(kAttrJoin | kAttrJoinAfterValidation)) run.followers.emplace_back(&follower);
  return RunJoins(connection, screen, *field, redraw, run);
}

void FldShowNamesV(_VsScrnS* screen, _FldS* field) {
  if (!IsField(field) || !field->Has(kAttrJoin | kAttrJoinAfterValidation)) return;
  if (siblings::SptIsEventEnabledB(kEventFldBeforeJoin)) return;  // a handler may run another join
  JoinRun run;
  run.only_names = true;
  bool has_names = false;
  for (const _FldS& other : FieldsOf(field->group)) has_names |= other.Has(kAttrNotInMainTable);
  if (!has_names) return;
  // What is no value yet, such as letters in a number, has no names.
  if (FldExCnvValToDbValF(field, false, false) == kSuccess)
    RunJoins(FldGetGrpConnectionH(field), screen, *field, true, run);
  else
    BlankNamesBeside(FldGetGrpConnectionH(field), screen, *field, true, run);
}

void FldGrpShowNamesV(const char16_t* name, _VsScrnS* screen) {
  KXGrp* group = KXGrp::FindGrpPo(name);
  if (!group) return;
  WalkFields(*group, 0, [&](_FldS& field) {
    FldShowNamesV(screen, &field);
    return kSuccess;
  });
}

ResultCode FldExecJoinF(_VsScrnS* screen, _FldS* field, uint32_t redraw) {
  return FldExExecJoinF(nullptr, screen, field, redraw);
}

void FldGrpExExecAllJoinV(_DbConnectS* connection, const char16_t* group_name, _VsScrnS* screen,
                          uint32_t redraw, uint32_t* count) {
  uint32_t joins = 0;
  JoinRun run;
  run.is_of_group = true;
  if (KXGrp* group = KXGrp::FindGrpPo(group_name)) {
    WalkFields(*group, 0, [&](_FldS& field) -> ResultCode {
      if (!field.Has(kAttrJoin | kAttrJoinWithGroup)) return kSuccess;
      ++joins;
      const FieldRef living(&field);
      if (field.state & kValValid) RunJoins(connection, screen, field, redraw, run);
      if (living) run.followers.push_back(living);
      return kSuccess;
    });
  }
  if (count) *count = joins;
}

void FldGrpExecAllJoinV(const char16_t* group, _VsScrnS* screen, uint32_t redraw) {
  FldGrpExExecAllJoinV(nullptr, group, screen, redraw, nullptr);
}
