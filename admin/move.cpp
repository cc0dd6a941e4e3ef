// Brings the tables and rows of a SQLite file to another database.
#include "move.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "console.h"
#include "definitions.h"
#include "rows.h"

namespace {

using Names = std::vector<std::string>;

constexpr char kServersTables[] =
    "SELECT tablename FROM pg_tables WHERE schemaname=ANY(current_schemas(false))";

// Makes the tables that the server lacks, with those indexes that it takes.
bool MakeTables(Database& file, Database& server, ServersNames& names) {
  names.needs_quotes = [&](const std::string& name) {
    const std::string use = "WITH " + name + " AS (SELECT 1) SELECT 1 FROM " + name;
    return !file.Try(use) || !server.Try(use);
  };
  std::vector<std::string> tables, indexes;
  const auto add = [&](const Row& row) {
    const std::string type = row[1], table = row[2], statement = row[3], numbered_key = row[4];
    if (NameAmong(names.tables, table, "").empty())
      (type == "table" ? tables : indexes).push_back(ForServer(statement, numbered_key, names));
    return true;
  };
  if (!server.ReadRows(kServersTables, names.tables) ||
      !file.ForEachRow("SELECT type,tbl_name,sql,"
                       "(SELECT MAX(name) FROM pragma_table_info(tbl_name) WHERE pk GROUP BY pk>0"
                       " HAVING COUNT(*)=1 AND MAX(UPPER(type))='INTEGER') "
                       "FROM sqlite_schema WHERE type IN ('table','index') AND sql>'' "
                       "AND name NOT LIKE 'sqlite%'",
                       add))
    return false;

  // In the file a table may stand before one to which it refers, which may need its index for that.
  const auto make = [&](const std::string& statement) { return server.Try(statement); };
  while (std::erase_if(tables, make) + std::erase_if(indexes, make) > 0) continue;
  return server.RunAll(tables);
}

// Tells of names that have changed, and of triggers, views and indexes that the server lacks.
bool TellOfChanges(const std::set<std::string>& changes, Database& file, Database& server) {
  for (const std::string& change : changes) std::fprintf(stderr, "%s on the server.\n", change.c_str());
  Names indexes;
  const auto tell = [&](const std::string& item) {
    const bool is_there = item.starts_with("index ") && !NameAmong(indexes, item.substr(6), "").empty();
    if (!is_there) Refuse("The " + item, "stays behind: write it anew for the server.");
    return true;
  };
  return server.ReadRows("SELECT indexname FROM pg_indexes WHERE schemaname=ANY(current_schemas(false))",
                         indexes) &&
         file.ForEachRow("SELECT type||' '||name FROM sqlite_schema WHERE type<>'table' AND sql>''", tell);
}

// Lets the server check a table's references when all rows are there: they may refer to later ones. Where it
// refuses that, as for a table of another user, it goes on to check each row at once.
bool DeferReferences(Database& server, const std::string& table) {
  std::vector<std::string> changes;
  const bool done = server.ReadRows(
      "SELECT format('ALTER TABLE %s ALTER CONSTRAINT %I DEFERRABLE',"
      "CAST(conrelid AS REGCLASS),conname) FROM pg_constraint "
      "WHERE contype='f' AND NOT condeferrable AND conrelid=to_regclass(" +
          Quoted(table, '\'') + ")",
      changes);
  for (const std::string& change : changes) server.Try(change);
  return done;
}

// For each of the server's types, what tells the values that are none of it: the server would change them and
// say nothing, or refuse them without the name of their column. C is the value, and S and D are the numbers
// behind the type, such as the size and the decimals of numeric(8,2), or NULL.
const std::map<std::string, std::string> kMisfits = {
    {"smallint", "C||''<>CAST(C AS INTEGER)||'' OR C+0 NOT BETWEEN -32768 AND 32767"},
    {"integer", "C||''<>CAST(C AS INTEGER)||'' OR C+0 NOT BETWEEN -2147483648 AND 2147483647"},
    {"bigint", "C||''<>CAST(C AS INTEGER)||''"},
    // A sum of numbers such as 0.1 is off in its last digits: a paid account may hold 1e-9 in place of 0.
    {"numeric",
     "round(C,D)||''<>round(C,D+2)||'' OR abs(round(C,D)-C)>max(abs(C+0.0)*1e-12,1e-7)"
     " OR abs(round(C,D))>=CAST('1e'||(S-D) AS REAL)"},
    {"money", "typeof(C)='text' OR round(C,2)<>C"},
    {"real", "printf('%.6g',C)+0<>C+0"},
    {"double precision", "CAST(C AS REAL)<>C+0"},
    {"date", "C NOT LIKE '____-__-__%' OR substr(C,11) GLOB '*[^0:. TZ]*'"},
    // Earlier kernels wrote the day 1980-01-01 before a time.
    {"time without time zone",
     "C NOT LIKE '%_:__%' OR replace(C,'1980-01-01 ','') GLOB '*[^0-9:.]*'"
     " OR length(rtrim(substr(C,instr(C||'.','.')+1),'0'))>ifnull(S,6)"},
    {"timestamp without time zone",
     "C NOT LIKE '____-__-__%' OR substr(C,11) GLOB '*[^0-9:. TZ]*'"
     " OR length(rtrim(substr(C,instr(C||'.','.')+1),'0Z'))>ifnull(S,6)"},
    {"timestamp with time zone", "C NOT LIKE '____-__-__%'"},
    {"text", "typeof(C)='blob'"},
    {"character varying", "typeof(C)='blob' OR length(C)>S"},
    {"character", "typeof(C)='blob' OR length(C)>S"},
    {"bytea", "typeof(C)='text' AND instr(C,'\\')"},
};

// Tells the first value of each column that does not fit the server's. A text with a character 0 fits none.
bool Fits(Database& file, const std::string& table, Database& server, const std::string& target_table) {
  Names columns;
  bool fits = file.ReadRows("SELECT name FROM pragma_table_info(" + Quoted(table, '\'') + ")", columns);
  const auto check = [&](const Row& row) {
    const std::string name = row[1], type = row[2], size = row[4], decimals = row[5];
    const auto column =
        std::ranges::find_if(columns, [&](const std::string& other) { return IsSameName(other, name); });
    if (column == columns.end()) return true;
    const auto misfit = kMisfits.find(row[3]);
    const auto refuse = [&](const std::string& value) {
      return Refuse(table + "." + *column, "holds " + value + ", which is no " + type + " on the server.");
    };
    fits &= file.ForEachRow("SELECT substr(quote(C),1,100) FROM (SELECT " + Quoted(*column, '"') + " AS C," +
                                size + " AS S," + decimals + " AS D FROM " + Quoted(table, '"') +
                                ") WHERE typeof(C)='text' AND instr(C,char(0)) OR " +
                                (misfit == kMisfits.end() ? "0" : misfit->second) + " LIMIT 1",
                            refuse);
    return true;
  };
  return server.ForEachRow(
             "SELECT attname,TYPE,format_type(ID,NULL),"
             "COALESCE(substring(TYPE FROM '[(]([0-9]+)'),'NULL'),"
             "COALESCE(substring(TYPE FROM ',([0-9]+)'),'NULL') "
             // A domain stands for another type.
             "FROM pg_attribute JOIN pg_type ON pg_type.oid=atttypid,"
             "COALESCE(NULLIF(typbasetype,0),atttypid) AS ID,"
             "format_type(ID,GREATEST(atttypmod,typtypmod)) AS TYPE "
             "WHERE attnum>0 AND attrelid=to_regclass(" +
                 Quoted(target_table, '\'') + ") ORDER BY attnum",
             check) &&
         fits;
}

// Moves the server's counter of a table behind the last number that the file has given, also to a row that is
// gone.
bool CountOn(Database& file, const std::string& table, Database& server, const std::string& target_table) {
  const std::string target = Quoted(target_table, '\'');
  return file.ForEachRow(
      "SELECT seq||'' FROM sqlite_sequence WHERE name=" + Quoted(table, '\''),
      [&](const std::string& number) {
        return server.Run(
            "SELECT setval(COUNTER," + number + ") FROM (SELECT CAST(pg_get_serial_sequence(" + target +
            ",attname) AS REGCLASS) AS COUNTER FROM pg_attribute WHERE attrelid=to_regclass(" + target +
            ") AND attnum>0 AND NOT attisdropped) AS COUNTERS "
            "WHERE COALESCE(pg_sequence_last_value(COUNTER),0)<" +
            number);
      });
}

// Brings all tables to a server, which gets those that it lacks.
bool MoveToServer(Database& file, const Names& tables, Database& server) {
  Names known;
  ServersNames names;
  if (!MakeTables(file, server, names) || !server.ReadRows(kServersTables, known)) return false;
  // Returns how the server's SQL writes the name of a table.
  const auto target = [&](const std::string& table) { return NameAmong(known, table, Quoted(table, '"')); };

  bool done = true;
  for (const std::string& table : tables)
    done = Fits(file, table, server, target(table)) && DeferReferences(server, target(table)) && done;
  done = done && server.Run("SET CONSTRAINTS ALL DEFERRED");
  const bool has_counters = file.Try("SELECT seq FROM sqlite_sequence");
  // They are filled in the file's order: a trigger on the server may need the rows of an earlier one.
  for (const std::string& table : tables) {
    done = done && InsertRows(file, table, server, target(table)) &&
           (!has_counters || CountOn(file, table, server, target(table)));
  }
  return done && server.Run("SET CONSTRAINTS ALL IMMEDIATE") && TellOfChanges(names.changes, file, server);
}

}  // namespace

bool MoveFile(const std::string& path, Database& target) {
  Database file(u"ROWS", kDataConnection, path);
  Names tables;
  if (!file.IsOpen() || !file.ReadRows(kFilesTables, tables)) return false;
  if (target.IsOnServer()) return MoveToServer(file, tables, target);
  return std::ranges::all_of(
      tables, [&](const std::string& table) { return InsertRows(file, table, target, Quoted(table, '"')); });
}
