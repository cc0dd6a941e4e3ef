// The dates of change of programs in the repository, by which their local files know that they are stale.
#include "modules/loading/date_change.h"
#include "zqkrnl/prgload.h"

namespace {

ResultCode DatePrograms(const DateChange& change, const char16_t* system, const char16_t* section,
                        const char16_t* program) {
  if (!system && !section && !program) return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1", {});
  if (!system || (!section && !program)) return kSqlParseError;
  const OptionalKey system_key(system), program_key(program);
  if (!program) {
    return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME = :2 AND SECTFULLPATH LIKE :3",
                         {{u":2", system_key.Text()}, {u":3", section}});
  }
  if (!section) {
    return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME=:2 AND APPNAME = :3",
                         {{u":2", system_key.Text()}, {u":3", program_key.Text()}});
  }
  return change.Update(
      u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME = :2 AND SECTFULLPATH = :3 AND APPNAME = :4",
      {{u":2", system_key.Text()}, {u":3", section}, {u":4", program_key.Text()}});
}

}  // namespace

ResultCode PrgChgPrgLastModifDateExF(_DbConnectS* connection, const char16_t* system, const char16_t* section,
                                     const char16_t* program, bool system_too, bool sections_too,
                                     const _DatePacketS* date) {
  const DateChange change(connection, date);
  connection = change.connection;
  date = &change.date;
  if (ResultCode result = DatePrograms(change, system, section, program)) return result;
  if (ResultCode result =
          program ? ModChgModuleDateOnlyF(connection, system, program, date)
                  : ModChgAllSectionModuleDateOnlyF(connection, system, section, kModulePrivate, date))
    return result;
  return sections_too ? ModChgSectionModifDateF(connection, system, section, system_too, date)
                      : ModChgSystModifDateF(connection, system, date);
}
