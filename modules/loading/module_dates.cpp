// Dates of change in the repository. A local file is trusted while it carries the date of its module or
// program, so a change of a module is passed on to every program that loads it, and to their sections and
// systems. Those are, as module_list.cpp loads them:
//
//   every program         for a common module
//   the programs below    for a module of a section
//   the program itself    that has the module's name
//   the programs          that list the module
#include "modules/loading/date_change.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/prgload.h"

namespace {

using siblings::DbText;

constexpr uint32_t kNoConnection = ModulePlace(100), kNotBound = ModulePlace(101),
                   kNotDefined = ModulePlace(102), kNotExecuted = ModulePlace(103),
                   kNotClosed = ModulePlace(104), kNoSuchModule = ModulePlace(105);

using Inputs = std::initializer_list<RepositoryQuery::Input>;

template <class... Outputs>
ResultCode Run(RepositoryQuery& query, Inputs inputs, Outputs&... outputs) {
  if (ResultCode result = query.Check(query.BindAll(inputs), OnFailure::kShow, kNotBound)) return result;
  if constexpr (sizeof...(outputs) > 0) {
    if (ResultCode result = query.Check(query.DefineAll(outputs...), OnFailure::kShow, kNotDefined))
      return result;
  }
  return query.Execute(kNotExecuted);
}

struct ModulePlacement {
  DbText<kMostSectionPath> section;
  DbNumber<12> type;
};

ResultCode ReadPlacement(_DbConnectS* connection, const char16_t* system, const char16_t* module,
                         ModulePlacement& row) {
  const OptionalKey system_key(system), module_key(module);
  RepositoryQuery query(kNotClosed);
  if (query.OpenOn(
          connection,
          u"SELECT SECTFULLPATH,MODTYPE FROM SYSTMODULE WHERE APPSYSTNAME=:SYSNAME AND MODNAME=:MODNAME"))
    return kSqlParseError;
  if (ResultCode result = Run(query, {{u":SYSNAME", system_key.Text()}, {u":MODNAME", module_key.Text()}},
                              row.section, row.type))
    return result;
  const ResultCode fetched = DbFetchF(query);
  if (fetched == kNotFound) ReportAndBreak(fetched, kNoSuchModule);
  return fetched;
}

ResultCode DateProgram(const DateChange& change, const char16_t* system, const char16_t* section,
                       const char16_t* program) {
  return IfAny(
      PrgChgPrgLastModifDateExF(change.connection, system, section, program, true, true, &change.date));
}

ResultCode DateProgramsBelow(const DateChange& change, const char16_t* system, const char16_t* section) {
  struct Program {
    std::u16string name, section;
  };
  std::vector<Program> programs;
  const OptionalKey system_key(system);
  DbText<kMostModuleName> name;
  DbText<kMostSectionPath> its_section;
  RepositoryQuery query(kNotClosed);
  if (query.OpenOn(change.connection, u"SELECT APPNAME,SECTFULLPATH FROM SYSTAPP WHERE APPSYSTNAME = :1"))
    return kSqlParseError;
  ResultCode result = Run(query, {{u":1", system_key.Text()}}, name, its_section);
  if (!result) {
    result = query.ForEachRow(OnFailure::kShow, kNotExecuted, [&] {
      if (LiesInSection(its_section.Trimmed(), section))
        programs.push_back({std::u16string(name.Trimmed()), std::u16string(its_section.Trimmed())});
      return kSuccess;
    });
  }
  for (const Program& program : programs) {
    if (!result) result = DateProgram(change, system, program.section.c_str(), program.name.c_str());
  }
  return result;
}

ResultCode PassOn(const DateChange& change, const char16_t* system, const char16_t* module,
                  const char16_t* section, uint32_t type) {
  if (type == kModuleCommon) return DateProgram(change, nullptr, nullptr, nullptr);
  ResultCode result = DateProgram(change, system, section, module);
  if (!result && type == kModuleOfSection) result = DateProgramsBelow(change, system, section);
  if (!result) result = ModChgExtPrgLastModifDateF(change.connection, system, section, module, &change.date);
  if (result) return result;
  return IfAny(ModChgSectionModifDateF(change.connection, system, section, true, &change.date));
}

}  // namespace

DateChange::DateChange(_DbConnectS* given_connection, const _DatePacketS* given_date)
    : connection(given_connection ? given_connection : DbVltConnH()) {
  if (!connection) ReportMissing(kNoConnection);
  if (given_date) {
    date = *given_date;
  } else {
    DatSetToDayDateV(&date);
  }
}

ResultCode DateChange::Update(const char16_t* text, Inputs inputs) const {
  RepositoryQuery update(kNotClosed);
  if (!connection || update.OpenOn(connection, text) != kSuccess) return kSqlParseError;
  const ResultCode bound = DbBindF(update, u":1", kFldDateTime, &date, sizeof date);
  if (update.Check(bound, OnFailure::kShow, kNotBound)) return bound;
  const ResultCode result = Run(update, inputs);
  return result || DbRowsU(update) > 0 ? result : kNotFound;
}

ResultCode ModChgModuleDateOnlyF(_DbConnectS* connection, const char16_t* system, const char16_t* module,
                                 const _DatePacketS* date) {
  return DateChange(connection, date)
      .Update(u"UPDATE SYSTMODULE SET LASTMODIFDATE = :1 WHERE APPSYSTNAME = :SYS AND MODNAME = :MOD",
              {{u":SYS", OptionalKey(system).Text()}, {u":MOD", OptionalKey(module).Text()}});
}

ResultCode ModChgAllSectionModuleDateOnlyF(_DbConnectS* connection, const char16_t* system,
                                           const char16_t* section, uint32_t type, const _DatePacketS* date) {
  const bool any_type = type == kModuleTypeUnknown;
  std::u16string text = u"UPDATE SYSTMODULE SET LASTMODIFDATE = :1 WHERE ";
  if (system) text += u"APPSYSTNAME = :SYS AND SECTFULLPATH LIKE :SEC";
  if (system && !any_type) text += u" AND ";
  if (!system || !any_type) text += u"MODTYPE = :MODTYPE";
  const NumberText type_text(type);
  return DateChange(connection, date)
      .Update(text.c_str(), {{u":SYS", OptionalKey(system).Text()},
                             {u":SEC", system ? section : nullptr},
                             {u":MODTYPE", any_type ? nullptr : type_text.text, kFldNumber}});
}

ResultCode ModChgSystModifDateF(_DbConnectS* connection, const char16_t* system, const _DatePacketS* date) {
  return DateChange(connection, date)
      .Update(system ? u"UPDATE SYSTSYST SET SYSTMODIF = :1 WHERE APPSYSTNAME = :2"
                     : u"UPDATE SYSTSYST SET SYSTMODIF = :1",
              {{u":2", OptionalKey(system).Text()}});
}

ResultCode ModChgSectionModifDateF(_DbConnectS* connection, const char16_t* system, const char16_t* section,
                                   bool system_too, const _DatePacketS* date) {
  if (!system != !section) return kBadParameter;
  const DateChange change(connection, date);
  const ResultCode result = change.Update(
      system ? u"UPDATE SYSTSECTION SET LASTMODIFDATE = :1 WHERE APPSYSTNAME = :2 AND SECTFULLPATH LIKE  :3"
             : u"UPDATE SYSTSECTION SET LASTMODIFDATE = :1",
      {{u":2", OptionalKey(system).Text()}, {u":3", section}});
  if (!system_too || IfAny(result)) return result;
  const ResultCode of_system = ModChgSystModifDateF(change.connection, system, &change.date);
  return of_system == kNotFound ? result : of_system;
}

ResultCode ModChgExtPrgLastModifDateF(_DbConnectS* connection, const char16_t* system,
                                      const char16_t* section, const char16_t* module,
                                      const _DatePacketS* date) {
  const DateChange change(connection, date);
  const OptionalKey system_key(system), module_key(module);
  std::u16string text =
      u"SELECT APPSYSTNAME, SECTFULLPATH, MODNAME FROM SYSTMODULELST WHERE INCSYSTNAME = :1 AND ";
  text += module ? u"INCMODNAME  = :3" : u"INCSECTFULLPATH LIKE :2 AND APPSYSTNAME <> :1";
  DbText<kMostModuleName> its_system, program;
  DbText<kMostSectionPath> its_section;
  RepositoryQuery query(kNotClosed);
  if (!change.connection || query.OpenOn(change.connection, text.c_str()) != kSuccess) return kSqlParseError;
  if (ResultCode result =
          Run(query,
              {{u":1", system_key.Text()}, {u":2", module ? nullptr : section}, {u":3", module_key.Text()}},
              its_system, its_section, program))
    return result;
  return query.ForEachRow(OnFailure::kSayNothing, 0, [&] {
    const bool other_system = its_system.Trimmed() != TextOrEmpty(system);
    const bool other_section = other_system || its_section.Trimmed() != TextOrEmpty(section);
    return IfAny(PrgChgPrgLastModifDateExF(change.connection, its_system.Cut(), its_section.Cut(),
                                           program.Cut(), other_system, other_section, &change.date));
  });
}

ResultCode ModChgModuleLastModifDateF(_DbConnectS* connection, const char16_t* system, const char16_t* module,
                                      const char16_t* section, uint32_t type, const _DatePacketS* date) {
  const DateChange change(connection, date);
  if (!change.connection) return kSqlParseError;
  ModulePlacement stored;
  if (!section) {
    if (ResultCode result = ReadPlacement(change.connection, system, module, stored)) return result;
    section = stored.section.Cut();
    type = stored.type.Value();
  }
  if (ResultCode result = PassOn(change, system, module, section, type)) return result;
  return ModChgModuleDateOnlyF(change.connection, system, module, &change.date);
}

ResultCode ModChgLastModifDateF(_DbConnectS* connection, const char16_t* system, const char16_t* section,
                                const char16_t* module, const _DatePacketS* date) {
  if (!system) return kBadParameter;
  if (module)
    return ModChgModuleLastModifDateF(connection, system, module, nullptr, kModuleTypeUnknown, date);
  if (section) return ModChgSectionModifDateF(connection, system, section, true, date);
  return ModChgSystModifDateF(connection, system, date);
}
