#include "program/loading/table_info.h"

#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "siblings/database/names.h"

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGINFO, number); }

InstanceTable<std::deque<_TblInfoS>> known_tables;

template <uint32_t N>
KeyText<N> Key(const char16_t* name) {
  KeyText<N> key;
  key.Set(siblings::NameWithoutQuotes(platform::TextOrEmpty(name)).c_str());
  return key;
}

template <class Predicate>
_TblInfoColS* FindColumn(_TblInfoS* table, Predicate is_wanted) {
  if (!table) return nullptr;
  const auto found = std::ranges::find_if(table->columns, is_wanted);
  return found == table->columns.end() ? nullptr : &*found;
}

void ReadColumns(_TblInfoS& entry) {
  RepositoryQuery query(Here(10));
  if (query.Open(u"SELECT COLNAME,COLPHYSNAME FROM SYSTTABLECOL WHERE APPSYSTNAME=:APPSYSTNAME AND "
                 u"UPPER(REPLACE(TABLENAME,'\"',''))=REPLACE(:TABLENAME,'\"','') ORDER BY COLPOS") !=
      kSuccess) {
    ShowMessage(kMessageNoRepository, {});
    return;
  }
  siblings::DbText<_TblInfoS::kMostName> name;
  siblings::DbText<_TblInfoS::kMostPhysicalName> physical;
  ResultCode result = query.DefineAll(name, physical);
  if (!result)
    result = query.BindAll({{u":APPSYSTNAME", entry.system.c_str()}, {u":TABLENAME", entry.table.c_str()}});
  if (query.Check(result, OnFailure::kShow, Here(11)) || query.Execute(Here(11))) return;
  query.ForEachRow(OnFailure::kShow, Here(11),
                   [&] { return PrgTblInfoAddColF(&entry, name.Cut(), physical.Cut()); });
}

}  // namespace

std::deque<_TblInfoS>* KnownTables() {
  if (!known_tables.Current() && CurrentProgram()) known_tables.Make(MisGetCurDataInstIdU());
  return known_tables.Current();
}

_TblInfoS* PrgAddTblInfoP(const char16_t* system, const char16_t* table) {
  std::deque<_TblInfoS>* tables = KnownTables();
  if (!tables) return nullptr;
  return &tables->emplace_back(
      _TblInfoS{Key<_TblInfoS::kMostSystem>(system).text, Key<_TblInfoS::kMostName>(table).text, {}});
}

_TblInfoS* PrgFindTblInfoP(const char16_t* system, const char16_t* table) {
  std::deque<_TblInfoS>* tables = known_tables.Current();
  if (!tables) return nullptr;
  const auto system_key = Key<_TblInfoS::kMostSystem>(system);
  const auto table_key = Key<_TblInfoS::kMostName>(table);
  const std::u16string_view table_name = table_key.text;
  for (_TblInfoS& entry : *tables) {
    if (entry.table == table_name && entry.system == system_key.text) return &entry;
  }
  return nullptr;
}

_TblInfoS* PrgReadTblInfoFromVltH(const char16_t* system, const char16_t* table, bool refresh,
                                  bool current_system) {
  if (current_system) system = PrgGetSysNamePsz();
  _TblInfoS* entry = PrgFindTblInfoP(system, table);
  if (entry && !refresh) return nullptr;
  if (!entry) entry = PrgAddTblInfoP(system, table);
  PrgTblInfoEmptyV(entry);
  if (entry && !entry->table.empty()) ReadColumns(*entry);
  return entry;
}

ResultCode PrgTblInfoAddColF(_TblInfoS* table, const char16_t* column, const char16_t* physical) {
  if (!table) return kBadHandle;
  table->columns.push_back({Key<_TblInfoS::kMostName>(column).text,
                            std::u16string(NameOf(physical, _TblInfoS::kMostPhysicalName))});
  return kSuccess;
}

void PrgTblInfoEmptyV(_TblInfoS* table) {
  if (table) table->columns.clear();
}

_TblInfoColS* PrgTblInfoFindColP(_TblInfoS* table, const char16_t* column) {
  const auto key = Key<_TblInfoS::kMostName>(column);
  return FindColumn(table, [&](const _TblInfoColS& pair) { return pair.name == key.text; });
}

_TblInfoColS* PrgTblInfoFindPhysColP(_TblInfoS* table, const char16_t* physical) {
  const std::u16string wanted = siblings::NameWithoutQuotes(NameOf(physical));
  return FindColumn(table, [&](const _TblInfoColS& pair) {
    return platform::EqualNoCase(siblings::NameWithoutQuotes(pair.physical), wanted);
  });
}

bool PrgTblInfoHasColB(_TblInfoS* table, const char16_t* column) { return PrgTblInfoFindColP(table, column); }

const char16_t* PrgTblInfoColToPhysNamePsz(_TblInfoS* table, const char16_t* column) {
  const _TblInfoColS* pair = PrgTblInfoFindColP(table, column);
  return pair && !pair->physical.empty() ? pair->physical.c_str() : column;
}

const char16_t* PrgTblInfoPhysToColNamePsz(_TblInfoS* table, const char16_t* physical) {
  // An empty name would find the first column that has no physical name of its own.
  const _TblInfoColS* pair = PrgTblInfoFindPhysColP(table, physical);
  return pair && !pair->physical.empty() ? pair->name.c_str() : physical;
}

const char16_t* PrgCnvColToPhysNamePsz(const char16_t* system, const char16_t* table,
                                       const char16_t* column) {
  return PrgTblInfoColToPhysNamePsz(PrgFindTblInfoP(system, table), column);
}

const char16_t* PrgCnvPhysToColNamePsz(const char16_t* system, const char16_t* table,
                                       const char16_t* physical) {
  return PrgTblInfoPhysToColNamePsz(PrgFindTblInfoP(system, table), physical);
}
