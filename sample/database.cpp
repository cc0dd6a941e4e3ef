#include "database.h"

#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

// Runs a text that needs no inputs; tells what is wrong with it.
bool RunStatement(_DbConnectS* connection, const std::u16string& text) {
  _FVSqlS* cursor = nullptr;
  ResultCode result = DbOpenF(connection, text.c_str(), 0, 0, kReportNever, &cursor);
  if (result == kSuccess) result = DbExecF(cursor);
  if (cursor) DbCloseF(cursor);
  if (result == kSuccess) return true;

  char16_t error[256];
  uint32_t place = 0, place_in_sent_text = 0;
  DbConnErrTxtV(connection, error);
  DbConnErrPosV(connection, &place, &place_in_sent_text);
  std::fprintf(stderr, "%s (character %u)\n%s\n", Utf8(error).c_str(), place, Utf8(text).c_str());
  return false;
}

// Statements end with a ";" at the end of a line.
bool RunScript(_DbConnectS* connection, const char* path) {
  std::ifstream file(path);
  std::string statement;
  for (std::string line; std::getline(file, line);) {
    statement += line + "\n";
    if (!line.ends_with(';')) continue;
    if (!RunStatement(connection, std::filesystem::path(statement).u16string())) return false;
    statement.clear();
  }
  return file.eof();
}

}  // namespace

std::string Utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }

_DbConnectS* OpenDatabase(const char16_t* name, const std::string& path, bool make_it) {
  _CatEntryS entry{};
  std::u16string_view(name).copy(entry.connection_name, std::size(entry.connection_name) - 1);
  DbParSetF(&entry, u"$DrvId", u"ZQLIT");
  DbParSetF(&entry, u"DATABASE", std::filesystem::absolute(path).u16string().c_str());
  DbParSetF(&entry, u"CREATE", make_it ? u"1" : u"");
  _DbConnectS* connection = DbConnMakeH(&entry, nullptr);
  if (!connection || DbConnLogOnF(connection) == kSuccess) return connection;
  DbConnCloseF(connection);
  return nullptr;
}

bool MakeDatabase(const std::string& path, bool is_repository, int count, char** scripts) {
  const std::string unfinished = path + ".new";
  std::filesystem::remove(unfinished);
  _DbConnectS* connection = OpenDatabase(u"NEW", unfinished, true);
  if (!connection) return false;
  bool done = !is_repository || VltCreateTablesF(connection) == kSuccess;
  for (int i = 0; i < count; ++i) done = done && RunScript(connection, scripts[i]);
  done = done && DbConnCommitF(connection) == kSuccess;
  DbConnCloseF(connection);
  if (done) std::filesystem::rename(unfinished, path);
  return done;
}
