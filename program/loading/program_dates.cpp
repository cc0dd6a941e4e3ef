// The dates of change of programs in the repository, by which their local files know that they are stale.
// System and program are a program's key; its section is no part of that.
#include "modules/loading/date_change.h"
#include "zqkrnl/prgload.h"

namespace {

// With no key at all, every program is dated. A program name goes before a section, which is then
// ignored. A section alone dates the programs in it. A system alone, or a missing system beside
// another key, is refused as kSqlParseError.
ResultCode DatePrograms(const DateChange& change, const char16_t* system, const char16_t* section,
                        const char16_t* program) {
  if (!system && !section && !program) return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1", {});
  if (!system || (!section && !program)) return kSqlParseError;
  const OptionalKey system_key(system), program_key(program);
  if (program) {
    return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME=:2 AND APPNAME = :3",
                         {{u":2", system_key.Text()}, {u":3", program_key.Text()}});
  }
  // LIKE lets the section be a pattern: A% takes in all section paths that begin with A.
  return change.Update(u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME = :2 AND SECTFULLPATH LIKE :3",
                       {{u":2", system_key.Text()}, {u":3", section}});
}

}  // namespace

ResultCode PrgChgPrgLastModifDateF(_DbConnectS* connection, const char16_t* system, const char16_t* program,
                                   const _DatePacketS* date) {
  if (!system || !program) return kBadParameter;
  const bool all = platform::EqualNoCase(NameOf(program), u"$ALL");
  const OptionalKey system_key(system), program_key(all ? u"%" : program);
  // $ALL, in upper or lower case, has become % by now and thus covers the whole system. LIKE is
  // used for names with a % alone, because it would also read the underscore in A_B as any
  // character.
  const bool is_pattern = TextOrEmpty(program_key.Text()).find(u'%') != std::u16string_view::npos;
  return DateChange(connection, date)
      .Update(is_pattern ? u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME=:2 AND APPNAME LIKE :3"
                         : u"UPDATE SYSTAPP SET APPMODIF=:1 WHERE APPSYSTNAME=:2 AND APPNAME = :3",
              {{u":2", system_key.Text()}, {u":3", program_key.Text()}});
}

// Dates the programs, then their modules, then the section or system, and stops at the first
// failure. It does not commit; the caller must commit or roll back, as MarkAsChanged does.
ResultCode PrgChgPrgLastModifDateExF(_DbConnectS* connection, const char16_t* system, const char16_t* section,
                                     const char16_t* program, bool system_too, bool sections_too,
                                     const _DatePacketS* date) {
  const DateChange change(connection, date);
  // From here on all updates use the connection and date that DateChange settled on, so they share
  // one date even if the caller gave none.
  connection = change.connection;
  date = &change.date;
  if (ResultCode result = DatePrograms(change, system, section, program)) return result;
  if (ResultCode result =
          IfAny(program ? ModChgModuleDateOnlyF(connection, system, program, date)
                        : ModChgAllSectionModuleDateOnlyF(connection, system, section, kModulePrivate, date)))
    return result;
  // The section is dated if system and section are both given or both null; if just one is there,
  // or sections_too is false, the system is dated instead.
  return IfAny(sections_too && !system == !section
                   ? ModChgSectionModifDateF(connection, system, section, system_too, date)
                   : ModChgSystModifDateF(connection, system, date));
}
