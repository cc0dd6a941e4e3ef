// Dates of change in the repository. A local file is trusted while it carries the date of its module or
// program, so a change of a module is passed on to every program that loads it, and to their sections and
// systems.
#include "modules/loading/date_change.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prgload.h"

namespace {

using siblings::DbText;

constexpr uint32_t kNoConnection = ModulePlace(100), kNotBound = ModulePlace(101),
                   kNotDefined = ModulePlace(102), kNotExecuted = ModulePlace(103),
                   kNotClosed = ModulePlace(104), kNoSuchModule = ModulePlace(105);
constexpr uint32_t kAsDatePacket = 0xFFFFFFFF;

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

ResultCode PassOn(const DateChange& change, const char16_t* system, const char16_t* module,
                  const char16_t* section, uint32_t type) {
  const auto date_programs = [&](const char16_t* of_system, const char16_t* of_section,
                                 const char16_t* program) {
    return PrgChgPrgLastModifDateExF(change.connection, of_system, of_section, program, true, true,
                                     &change.date);
  };
  switch (type) {
    case kModuleCommon:
      return date_programs(nullptr, nullptr, nullptr);
    case kModuleOfSection:
      return date_programs(system, (std::u16string(section) + u'%').c_str(), nullptr);
    case kModuleIncluded:
      if (ResultCode result =
              ModChgExtPrgLastModifDateF(change.connection, system, section, module, &change.date))
        return result;
      return ModChgSectionModifDateF(change.connection, system, section, true, &change.date);
    case kModulePrivate:
      return date_programs(system, section, module);
    default:
      return kSuccess;
  }
}

}  // namespace

DateChange::DateChange(_DbConnectS* given_connection, const _DatePacketS* given_date)
    : connection(given_connection ? given_connection : DbVltConnH()) {
  if (!connection) ReportMissing(kNoConnection);
  if (given_date) {
    date = *given_date;
  } else {
    EnvGetCurDateV(kAsDatePacket, &date);
  }
}

ResultCode DateChange::Update(const char16_t* text, Inputs inputs) const {
  RepositoryQuery update(kNotClosed);
  if (!connection || update.OpenOn(connection, text) != kSuccess) return kSqlParseError;
  const ResultCode bound = DbBindF(update, u":1", kFldDateTime, &date, sizeof date);
  return update.Check(bound, OnFailure::kShow, kNotBound) ? bound : Run(update, inputs);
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
  return result || !system_too ? result : ModChgSystModifDateF(change.connection, system, &change.date);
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
    return PrgChgPrgLastModifDateExF(change.connection, its_system.Cut(), its_section.Cut(), program.Cut(),
                                     other_system, other_section, &change.date);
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
