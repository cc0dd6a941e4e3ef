// A database that is open, and statements that run there.
#include "database.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "connections.h"
#include "console.h"

std::string Row::operator[](uint32_t column) const {
  uint32_t size = 0;
  const void* text = DbColBytesP(cursor_, column, &size);
  return std::string(static_cast<const char*>(text), size);
}

Database::Database(const char16_t* name) { Open(name); }

Database::Database(const char16_t* name, uint32_t type, const std::string& database) {
  if (DefineConnection(name, type, database, true)) Open(name);
  EnvDeleteMemCatEntryF(name);
}

void Database::Open(const char16_t* name) {
  connection_ = DbConnOpenH(name, 0, nullptr);
  if (connection_ && DbConnLogOnF(connection_) != kSuccess) Close();
}

void Database::Close() {
  if (connection_) DbConnCloseF(std::exchange(connection_, nullptr));
}

bool Database::IsOnServer() const {
  return std::u16string_view(DbConnEnginePsz(connection_)) == kDbmsKinds[kDbmsOdbc].name;
}

ResultCode Database::Execute(const std::u16string& text) {
  _FVSqlS* cursor = nullptr;
  ResultCode result = DbOpenF(connection_, text.c_str(), 0, 0, kReportNever, &cursor);
  if (result == kSuccess) result = DbExecF(cursor);
  if (cursor) DbCloseF(cursor);
  return result;
}

bool Database::Run(const std::string& statement, const std::string& script, long first_line) {
  const auto refuse = [&](long line, const std::string& reason) {
    return Refuse(script + ":" + std::to_string(line) + ":", reason);
  };
  std::u16string text;
  try {
    text = Utf16(statement);
  } catch (const std::filesystem::filesystem_error&) {
    return refuse(first_line, "The text is not UTF-8.");
  }
  if (Execute(text) == kSuccess) return true;

  char16_t error[256];
  uint32_t place = 0, place_in_sent_text = 0;
  DbConnErrTxtV(connection_, error);
  DbConnErrPosV(connection_, &place, &place_in_sent_text);
  return refuse(first_line + std::ranges::count(text.substr(0, place), u'\n'), Utf8(error));
}

bool Database::RunAll(const std::vector<std::string>& statements) {
  return std::ranges::all_of(statements, [this](const std::string& statement) { return Run(statement); });
}

bool Database::Try(const std::string& statement) {
  try {
    return Execute(Utf16(statement)) == kSuccess;
  } catch (const std::filesystem::filesystem_error&) {
    return false;  // The text is not UTF-8.
  }
}

bool Database::ForEachRow(const std::string& query, const std::function<bool(const Row&)>& function) {
  _FVSqlS* cursor = nullptr;
  if (DbOpenF(connection_, Utf16(query).c_str(), 0, 0, kReportAlways, &cursor) != kSuccess) return false;
  ResultCode result = DbExecF(cursor);
  while (result == kSuccess && (result = DbFetchF(cursor)) == kSuccess) {
    if (!function(Row(cursor))) result = kAlreadyShown;
  }
  DbCloseF(cursor);
  return result == kNotFound;
}

bool Database::ReadRows(const std::string& query, std::vector<std::string>& rows) {
  return ForEachRow(query, [&](const Row& row) {
    rows.push_back(row);
    return true;
  });
}

std::string Quoted(std::string text, char quote) {
  for (size_t i = 0; (i = text.find(quote, i)) != text.npos; i += 2) text.insert(i, 1, quote);
  return quote + text + quote;
}
