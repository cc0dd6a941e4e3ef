// Macro-commands in the repository: a row of APPMACRO for each, and a row of APPMACROQUEST for each question.
// The key of both is system, program, language and unique name.
#include <memory>
#include <set>

#include "fields/loading/repository_query.h"
#include "platform/code_page.h"
#include "program/macros/macro.h"
#include "program/runtime/transactions.h"
#include "program/settings/saved_settings.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgload.h"

using namespace macros;
using siblings::DbText;

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::MACREP, number); }

constexpr char16_t kReadAll[] =
    u"SELECT MACROUNIQUENAME,MACRONAME,MACROTYPE,MACROACCESS,MACRORELNAME,MACROSQLCMD,MACRODESC,MACROACCKEY,"
    u"CARDNAME FROM APPMACRO WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND MACROACCESS > 0 "
    u"ORDER BY MACROACCESS";
constexpr char16_t kReadQuestions[] =
    u"SELECT QUNAME,QUINDEX,QUTABLE,QUDESC,QUDEFANS,QUSUBST,QUSTATE FROM APPMACROQUEST WHERE APPSYSTNAME=:1 "
    u"AND APPNAME=:2 AND LANGUE=:3 AND MACROUNIQUENAME=:4 ORDER BY QUINDEX";
constexpr char16_t kReadNames[] =
    u"SELECT MACROUNIQUENAME FROM APPMACRO WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3";
constexpr char16_t kInsertMacro[] =
    u"INSERT INTO APPMACRO(APPSYSTNAME,SECTFULLPATH,APPNAME,LANGUE,MACROUNIQUENAME,MACRONAME,MACROTYPE,"
    u"MACROACCESS,MACRORELNAME,MACROSQLCMD,MACRODESC,MACROACCKEY,CARDNAME) "
    u"VALUES  (:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11,:12,:13)";
constexpr char16_t kInsertQuestion[] =
    u"INSERT INTO APPMACROQUEST (APPSYSTNAME,SECTFULLPATH,APPNAME,LANGUE,MACROUNIQUENAME,QUNAME,QUINDEX,"
    u"QUTABLE,QUDESC,QUDEFANS,QUSUBST,QUSTATE) VALUES (:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11,:12)";
constexpr int32_t kOption = 4, kQuestionOption = 6;

// The program whose macro-commands are meant; without names the running one.
struct Owner {
  explicit Owner(const char16_t* program_name = nullptr, const char16_t* system_name = nullptr) {
    system.Set(system_name ? system_name : PrgGetSysNamePsz());
    program.Set(program_name ? program_name : PrgGetNamePsz());
  }
  KeyText<kMostModuleName> system, program;
  NumberText language{EnvGetCurLangU()};
};

struct ScopeText {
  explicit ScopeText(int32_t scope) { platform::FormatText(text, std::size(text), u"%d", scope); }
  char16_t text[12];
};

ResultCode FindAtom(const char16_t* atom, const char16_t** sql) {
  const ResultCode result = AtomGetSqlCmdF(atom, sql);
  if (result) ReportAndBreak(result, Here(0), u"Code=%i, Sql name=%s", {result, atom});
  return result;
}

ResultCode OpenAndBind(RepositoryQuery& query, const char16_t* sql, int32_t option,
                       std::initializer_list<RepositoryQuery::Input> inputs) {
  if (query.Open(sql, option)) return kSqlParseError;
  return query.Check(query.BindAll(inputs), OnFailure::kShow, Here(1));
}

template <class TakeRow, class... Outputs>
ResultCode ReadRows(RepositoryQuery& query, TakeRow take_row, Outputs&... outputs) {
  if (ResultCode result = query.Check(query.DefineAll(outputs...), OnFailure::kShow, Here(2))) return result;
  if (ResultCode result = query.Execute(Here(3))) return result;
  return query.ForEachRow(OnFailure::kShow, Here(4), take_row);
}

template <uint32_t N>
const char16_t* AsStored(DbText<N>& output) {
  output.text[std::min(output.length, N)] = 0;
  return output.text;
}

// ---- Reading

ResultCode ReadQuestions(const Owner& owner, uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const std::u16string unique_name = macro->unique_name;
  DbText<kMostQuestionName> name, table;
  DbText<kMostPrompt> prompt, default_answer;
  DbText<kMostArgumentName> argument;
  DbNumber<12> position, attributes;
  RepositoryQuery query(Here(5));
  if (ResultCode result = OpenAndBind(query, kReadQuestions, kQuestionOption,
                                      {{u":1", owner.system.text},
                                       {u":2", owner.program.text},
                                       {u":3", owner.language.text, kFldNumber},
                                       {u":4", unique_name.c_str()}}))
    return result;
  const auto add = [&]() -> ResultCode {
    const ResultCode result = MacroCreateMacroFldF(menu_id, name.Cut(), position.Value(), table.Cut(),
                                                   AsStored(prompt), AsStored(default_answer), argument.Cut(),
                                                   attributes.ValueOr(kAttrRequired), false);
    if (_MacroS* asking = result == kNotFound ? Find(menu_id) : nullptr) {
      // The dictionary has lost the field. The question stays without one, and its macro-command cannot run.
      AppendQuestion(*asking, name.text, argument.text);
      return kSuccess;
    }
    if (result) ReportAndBreak(Here(6), u"Status=%i, Field=%s", {result, name.text});
    return result;
  };
  return ReadRows(query, add, name, position, table, prompt, default_answer, argument, attributes);
}

struct MacroRow {
  DbText<kMostName> unique_name, name, scope_id;
  DbNumber<3> type, scope;
  DbText<kMostSql> sql;
  DbText<kMostDescription> description;
  DbNumber<12> accelerator;
  DbText<kMostCardName> card;

  // Makes the macro-command of the row, and reads its questions. Returns kAlreadyShown, and reads none, when
  // its menu is missing.
  ResultCode Create(const Owner& owner, int32_t its_scope, const char16_t* its_scope_id) {
    uint32_t menu_id = 0;
    ResultCode result =
        MacroCreateMacroF(unique_name.Cut(), name.Cut(), type.Value(), its_scope, its_scope_id, AsStored(sql),
                          AsStored(description), accelerator.Value(), card.Cut(), kMacroStored, &menu_id);
    lacks_menu = result == kAlreadyShown;
    if (result && !lacks_menu)
      ReportAndBreak(result, Here(7), u"Code=%i, Macro=%s", {result, unique_name.text});
    if (result) return result;
    result = ReadQuestions(owner, menu_id);
    if (result) ReportAndBreak(result, Here(8), u"Code=%i, Menu=%u", {result, menu_id});
    return result;
  }
  bool lacks_menu = false;
};

// ---- Writing

// Gives a new macro-command a unique name. Another user may keep one of the same name, of which this program
// knows nothing: "$City" becomes "$City 2".
ResultCode TakeFreeName(const Owner& owner, uint32_t menu_id) {
  DbText<kMostName> name;
  std::set<std::u16string> taken;
  RepositoryQuery query(Here(15));
  ResultCode result = OpenAndBind(
      query, kReadNames, kOption,
      {{u":1", owner.system.text}, {u":2", owner.program.text}, {u":3", owner.language.text, kFldNumber}});
  const auto add = [&]() -> ResultCode {
    taken.insert(platform::UpperCase(name.Cut()));
    return kSuccess;
  };
  if (!result) result = ReadRows(query, add, name);
  _MacroS* macro = Find(menu_id);
  if (result || !macro) return result ? result : kNotFound;
  const std::u16string wanted = macro->unique_name;
  for (uint32_t number = 2; taken.contains(platform::UpperCase(macro->unique_name)); ++number) {
    const std::u16string ending = u' ' + platform::Utf16(std::to_string(number));
    macro->unique_name = wanted.substr(0, kMostName - ending.size()) + ending;
  }
  return kSuccess;
}

ResultCode InsertMacro(const Owner& owner, uint32_t menu_id, int32_t scope, const std::u16string& scope_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  // No start reads a macro-command that belongs to nobody.
  if (scope < kMacroScopeOption || scope > kMacroScopeSystem) return kBadParameter;
  // A longer text would come back without the end of its condition.
  if (macro->sql.size() > kMostSql) return kValueTruncated;
  const std::u16string description = macro->description.substr(0, kMostDescription);
  const NumberText type(macro->type), accelerator(macro->accelerator);
  const ScopeText access(scope);
  RepositoryQuery query(Here(10));
  const ResultCode result = OpenAndBind(query, kInsertMacro, kOption,
                                        {{u":1", owner.system.text},
                                         {u":2", PrgGetSectFullPathPsz()},
                                         {u":3", owner.program.text},
                                         {u":4", owner.language.text, kFldNumber},
                                         {u":5", macro->unique_name.c_str()},
                                         {u":6", macro->name.c_str()},
                                         {u":7", type.text, kFldNumber},
                                         {u":8", access.text, kFldNumber},
                                         {u":9", scope_id.c_str()},
                                         {u":10", macro->sql.c_str()},
                                         {u":11", description.c_str()},
                                         {u":12", accelerator.text, kFldNumber},
                                         {u":13", macro->card_name.c_str()}});
  return result ? result : query.Execute(Here(11));
}

// Gets a field's default answer as it is stored: numbers, dates and times in program form, whatever the
// locale of the workstation that will read them.
ResultCode DefaultAnswerOf(_FldS* field, std::u16string& answer) {
  if (!field) return kBadHandle;
  answer.assign(field->value_size + 1, 0);
  if (ResultCode result = FldGetDefValF(nullptr, field, answer.data())) return result;
  if (field->Type().Is(kKindMasked | kKindDate | kKindTime))
    answer = saved::ToSavedConstant(field, answer.c_str());
  answer = NameOf(answer.c_str(), kMostPrompt);
  return kSuccess;
}

ResultCode InsertQuestion(const Owner& owner, _MacroQuestS& question) {
  const std::u16string unique_name = question.owner->unique_name, argument = question.argument_name,
                       name = platform::UpperCase(question.name);
  _FldS* field = MacroArgGetFldH(&question);
  std::u16string default_answer;
  if (ResultCode result = DefaultAnswerOf(field, default_answer)) {
    ReportAndBreak(result, Here(12), u"Code=%i");
    return result;
  }
  const std::u16string prompt(field->Text(kPromptText).substr(0, kMostPrompt));
  const NumberText position(field->position), attributes(field->attributes);
  RepositoryQuery query(Here(13));
  const ResultCode result = OpenAndBind(query, kInsertQuestion, kOption,
                                        {{u":1", owner.system.text},
                                         {u":2", PrgGetSectFullPathPsz()},
                                         {u":3", owner.program.text},
                                         {u":4", owner.language.text, kFldNumber},
                                         {u":5", unique_name.c_str()},
                                         {u":6", name.c_str()},
                                         {u":7", position.text, kFldNumber},
                                         {u":8", field->table},
                                         {u":9", prompt.c_str()},
                                         {u":10", default_answer.c_str()},
                                         {u":11", argument.c_str()},
                                         {u":12", attributes.text, kFldNumber}});
  return result ? result : query.Execute(Here(14));
}

ResultCode InsertQuestions(const Owner& owner, uint32_t menu_id) {
  for (uint32_t index = 0; _MacroQuestS* question = MacroArgGetNArgH(menu_id, index); ++index) {
    if (ResultCode result = InsertQuestion(owner, *question)) return result;
  }
  return Find(menu_id) ? kSuccess : kNotFound;
}

ResultCode DeleteRows(uint32_t menu_id) {
  if (ResultCode result = MacroExecVltAtomF(u"$MADELMACRO", menu_id)) return result;
  // The atom is looked up first: running a missing one gives the same result as finding no question.
  const char16_t* sql;
  if (ResultCode result = FindAtom(u"$MADELMACROQU", &sql)) return result;
  const ResultCode result = MacroExecVltAtomF(u"$MADELMACROQU", menu_id);
  return result == kNotFound ? kSuccess : result;
}

// Commits the work if it has gone well so far, else rolls it back.
ResultCode Conclude(ResultCode result, const Owner& owner, bool makes_files_stale) {
  if (!result && makes_files_stale)
    result = PrgChgPrgLastModifDateF(DbVltConnH(), owner.system.text, owner.program.text, nullptr);
  if (!result) result = CommitOrReport(DbVltConnH());
  if (result) DbConnRollbackF(DbVltConnH());
  return result;
}

bool IsInProgramFiles(const _MacroS& macro) { return macro.stored_scope > kMacroScopeOption; }

void GiveScope(_MacroS& macro, int32_t scope, const std::u16string& scope_id) {
  macro.scope = macro.stored_scope = scope;
  macro.scope_id = scope_id;
}

enum class OldRows { kNone, kReplace };

ResultCode Save(const Owner& owner, uint32_t menu_id, int32_t scope, const char16_t* given_scope_id,
                OldRows old_rows) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const std::u16string scope_id(NameOf(given_scope_id, kMostName));
  const bool replaces = old_rows == OldRows::kReplace;
  const bool makes_files_stale = scope != kMacroScopeOption || (replaces && IsInProgramFiles(*macro));
  const std::u16string former_name = macro->unique_name;
  const bool is_new = macro->state == kMacroNew;
  ResultCode result = replaces ? DeleteRows(menu_id) : is_new ? TakeFreeName(owner, menu_id) : kSuccess;
  if (!result) result = InsertMacro(owner, menu_id, scope, scope_id);
  if (!result) result = InsertQuestions(owner, menu_id);
  result = Conclude(result, owner, makes_files_stale);
  _MacroS* saved = Find(menu_id);
  if (saved && result) saved->unique_name = former_name;
  if (saved && !result) {
    GiveScope(*saved, scope, scope_id);
    saved->state = kMacroStored;
  }
  return result;
}

}  // namespace

ResultCode MacroReadAllFromVltF(const char16_t* system, const char16_t* program) {
  const Owner owner(program, system);
  MacroRow row;
  RepositoryQuery query(Here(20));
  if (ResultCode result = OpenAndBind(query, kReadAll, kOption,
                                      {{u":1", owner.system.text},
                                       {u":2", owner.program.text},
                                       {u":3", owner.language.text, kFldNumber}}))
    return result;
  const auto create = [&] {
    const ResultCode result = row.Create(owner, static_cast<int32_t>(row.scope.Value()), row.scope_id.Cut());
    return row.lacks_menu ? kSuccess : result;
  };
  return ReadRows(query, create, row.unique_name, row.name, row.type, row.scope, row.scope_id, row.sql,
                  row.description, row.accelerator, row.card);
}

ResultCode MacroReadScopeMacrosFromVltF(const char16_t* system, const char16_t* program, int32_t scope,
                                        const char16_t* scope_id) {
  const char16_t* sql;
  if (FindAtom(u"$MAREADTHISMACRO", &sql)) return kSqlCommandNotFound;
  const Owner owner(program, system);
  const ScopeText access(scope);
  const std::u16string id(NameOf(scope_id, kMostName));
  MacroRow row;
  RepositoryQuery query(Here(21));
  if (ResultCode result = OpenAndBind(query, sql, kOption,
                                      {{u":1", owner.system.text},
                                       {u":2", owner.program.text},
                                       {u":3", owner.language.text, kFldNumber},
                                       {u":4", access.text, kFldNumber},
                                       {u":5", id.c_str()}}))
    return result;
  const auto create = [&] { return row.Create(owner, scope, id.c_str()); };
  return ReadRows(query, create, row.unique_name, row.name, row.type, row.sql, row.description,
                  row.accelerator, row.card);
}

ResultCode MacroReadQuestionsFromVltF(uint32_t menu_id) { return ReadQuestions(Owner(), menu_id); }

ResultCode MacroSaveAMacroInVltF(uint32_t menu_id, const char16_t* program, int32_t scope,
                                 const char16_t* scope_id) {
  const Owner owner(program);
  const _MacroS* macro = Find(menu_id);
  const bool is_there = macro && macro->state != kMacroNew && macro->stored_scope == scope &&
                        macro->scope_id == NameOf(scope_id, kMostName) &&
                        platform::wcscmp(owner.program.text, Owner().program.text) == 0;
  return Save(owner, menu_id, scope, scope_id, is_there ? OldRows::kReplace : OldRows::kNone);
}

ResultCode MacroUpdateMacroInVltF(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  if (macro->state != kMacroChanged && macro->state != kMacroNew) return kSuccess;
  return Save(Owner(), menu_id, macro->scope, macro->scope_id.c_str(),
              macro->state == kMacroChanged ? OldRows::kReplace : OldRows::kNone);
}

ResultCode MacroDelMacroFromVltF(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const bool makes_files_stale = macro->scope != kMacroScopeOption || IsInProgramFiles(*macro);
  return Conclude(DeleteRows(menu_id), Owner(), makes_files_stale);
}

ResultCode MacroInsertMacroInVltF(uint32_t menu_id, const char16_t* program, int32_t scope,
                                  const char16_t* scope_id) {
  const std::u16string id(NameOf(scope_id, kMostName));
  const ResultCode result = InsertMacro(Owner(program), menu_id, scope, id);
  if (_MacroS* inserted = result ? nullptr : Find(menu_id)) GiveScope(*inserted, scope, id);
  return result;
}

ResultCode MacroSaveQuestionsToVltF(uint32_t menu_id) { return InsertQuestions(Owner(), menu_id); }

ResultCode MacroExecVltAtomF(const char16_t* atom, uint32_t menu_id) {
  const char16_t* sql;
  if (ResultCode result = FindAtom(atom, &sql)) return result;
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const Owner owner;
  const RepositoryQuery::Input inputs[] = {
      {u":MACROUNIQUENAME", macro->unique_name.c_str(), kFldUpperAlphanumeric},
      {u":APPSYSTNAME", owner.system.text},
      {u":APPNAME", owner.program.text},
      {u":LANGUE", owner.language.text, kFldNumber}};
  std::unique_ptr<_DbArgS, decltype(&DbArgFreeV)> list(nullptr, DbArgFreeV);
  for (const auto& input : inputs) {
    _DbArgS* longer = DbArgAddH(list.get(), false, input.name, input.buffer, input.type);
    if (!longer) return kOutOfMemory;
    if (!list) list.reset(longer);
  }
  ResultCode result = kSuccess;
  const uint32_t rows = DbArgRunL(DbVltConnH(), sql, list.get(), &result);
  return result || rows > 0 ? result : kNotFound;
}
