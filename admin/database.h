// A database that is open, and statements that run there. Rows and values are texts in UTF-8.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <functional>
#include <string>
#include <vector>

// A row that a query has found.
class Row {
 public:
  explicit Row(_FVSqlS* cursor) : cursor_(cursor) {}
  std::string operator[](uint32_t column) const;  // of a text; the first column is 1
  operator std::string() const { return (*this)[1]; }

 private:
  _FVSqlS* cursor_;
};

class Database {
 public:
  // Opens a connection of the catalog. Why that fails has been shown.
  explicit Database(const char16_t* name);
  // Opens the database, or makes its file, under a name that no catalog keeps.
  Database(const char16_t* name, uint32_t type, const std::string& database);
  ~Database() { Close(); }
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  void Close();
  bool IsOpen() const { return connection_; }
  bool IsOnServer() const;
  _DbConnectS* connection() const { return connection_; }

  // Runs a statement. An error is told with its line in the script or, without one, with the beginning of the
  // statement.
  bool Run(const std::string& statement) { return Run(statement, statement.substr(0, 100), 1); }
  bool Run(const std::string& statement, const std::string& script, long first_line);
  bool RunAll(const std::vector<std::string>& statements);
  // The same, but nothing is told.
  bool Try(const std::string& statement);

  // Calls the function with each row, until it returns false.
  bool ForEachRow(const std::string& query, const std::function<bool(const Row&)>& function);
  // Adds the first column of each row.
  bool ReadRows(const std::string& query, std::vector<std::string>& rows);

  bool Commit() { return DbConnCommitF(connection_) == kSuccess; }

 private:
  void Open(const char16_t* name);
  ResultCode Execute(const std::u16string& text);

  _DbConnectS* connection_ = nullptr;
};

// Returns a text between quotes, with those in it doubled.
std::string Quoted(std::string text, char quote);
