// Driver interface: what a database engine offers to the layer above it.
//
// It is kept narrow on purpose, so that engines are alike: names of inputs, INTO lists, fields, buffers,
// statement caches and the order of reads and writes are the same for every engine, and belong to the layer
// above. Texts of values are UTF-8. A driver and its statements are used by one thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

class SqlText;

// One value on its way into or out of a statement. Texts and bytes are borrowed: going in, until the
// statement is reset; coming out, until its next step.
struct DbValue {
  enum class Kind : uint8_t { kNull, kInteger, kReal, kText, kBytes };

  Kind kind = Kind::kNull;
  union {
    int64_t integer = 0;
    double real;
  };
  std::string_view bytes;  // of kText (UTF-8) and kBytes

  static DbValue Null() { return {}; }
  static DbValue Integer(int64_t value) {
    DbValue result;
    result.kind = Kind::kInteger;
    result.integer = value;
    return result;
  }
  static DbValue Real(double value) {
    DbValue result;
    result.kind = Kind::kReal;
    result.real = value;
    return result;
  }
  static DbValue Text(std::string_view utf8) { return Of(Kind::kText, utf8); }
  static DbValue Bytes(std::string_view bytes) { return Of(Kind::kBytes, bytes); }

 private:
  static DbValue Of(Kind kind, std::string_view bytes) {
    DbValue result;
    result.kind = kind;
    result.bytes = bytes;
    return result;
  }
};

// Troubles that no statement is to blame for. The user is told of them in plain words, without the statement.
enum class DbTrouble : uint8_t { kNone, kLocked, kDiskFull, kUnreachable, kFileMoved, kDamaged };

struct DbError {
  ResultCode result = kSuccess;  // what callers of the layer see
  int32_t code = 0;              // the engine's own number, 0 when the error isn't the engine's
  std::u16string text;
  uint32_t position = 0;            // in the text that was sent, counted from 1; 0: none
  bool is_outcome_unknown = false;  // a commit was cut off
  bool is_out_of_date = false;      // nothing but the plan, whose columns have got other types since
  DbTrouble trouble = DbTrouble::kNone;
  std::u16string names = {};  // of columns, or of a constraint, where the engine names what is refused
};

// A prepared statement. A refused call returns only a result code; the driver's `error` tells more.
class DriverStatement {
 public:
  virtual ~DriverStatement() = default;

  virtual bool Writes() const = 0;       // whether it may change the database
  virtual bool ChangesRows() const = 0;  // whether it writes, and only rows: INSERT, UPDATE, DELETE
  virtual uint32_t ColumnCount() const = 0;
  // Columns count from 0. The declared type is empty for an expression.
  virtual std::string_view ColumnName(uint32_t column) const = 0;
  virtual std::string_view ColumnType(uint32_t column) const = 0;

  // Inputs are numbered from 1 and keep their values over a reset.
  virtual ResultCode Bind(uint32_t input, const DbValue& value) = 0;
  virtual ResultCode Step() = 0;              // returns 0 for a row, kNotFound at the end
  virtual void ReadRow(DbValue* values) = 0;  // into one value per column
  virtual uint32_t Changes() const = 0;       // rows that the finished statement changed, without cascades
  virtual void Reset() = 0;
};

// The parameters of a connection by name; an empty text where there is none.
using DriverParameters = std::function<std::u16string(const char16_t* name)>;

// A SELECT of one value, with the texts of its inputs :1, :2 ...
struct DriverQuery {
  std::u16string text;
  std::vector<std::u16string> inputs;
};

class Driver {
 public:
  virtual ~Driver() = default;

  virtual ResultCode Open(const DriverParameters& parameters, const char16_t* password) = 0;
  // Returns a name that connections share when they stand in each other's way, as all those to one file do.
  // Each connection to a server has a name of its own. The name is empty before the connection is open.
  virtual const std::string& Database() const = 0;
  virtual bool IsLost() const { return false; }  // the engine is out of reach: only Rollback succeeds
  virtual bool IsServer() const = 0;             // each request may take its way over a network

  // Turns a text that was written for a kind of DBMS into the engine's own words.
  virtual void Adapt(SqlText& text, int32_t kind) const = 0;
  // Returns whether inputs of a field type get their long form: 2024-05-07 00:00:00, 1980-01-01 08:00:00.
  virtual bool BindsLong(uint32_t type) const = 0;
  // Prepares an adapted text. Returns null when the engine refuses it.
  virtual std::unique_ptr<DriverStatement> Prepare(const SqlText& text) = 0;

  virtual ResultCode Begin() = 0;  // takes the right to write a file at once
  virtual ResultCode Commit() = 0;
  virtual ResultCode Rollback() = 0;
  virtual bool InTransaction() const = 0;
  // Where UPDATEs can't be joined in one text, BeginJointUpdate lets references stay open until
  // EndJointUpdate, inside a transaction. All that was written in between is undone unless it is `done` and
  // leaves none open.
  virtual bool JoinsUpdates() const = 0;  // whether it takes WITH ... AS (UPDATE ...) UPDATE ...
  virtual ResultCode BeginJointUpdate() { return kSuccess; }
  virtual ResultCode EndJointUpdate(bool /*done*/) { return kSuccess; }
  // Returns a count that grows with every changed row and never shrinks.
  virtual uint64_t TotalChanges() const = 0;
  // Returns the version of the database that the last statement found: there is another one after each
  // commit, of whomever. The result is empty where the engine does not tell.
  virtual std::optional<uint32_t> Version() const { return std::nullopt; }

  virtual bool HasRowIds(const char16_t* table) const = 0;
  // Returns the row identifier of the last INSERT into a table, or of the last one at all; 0: unknown.
  virtual int64_t LastRowId(const char16_t* table_or_null) const = 0;
  // Returns the query for the value that the last INSERT gave to a column; without text when that is unknown.
  // A sequence that fills the column has to be named (else null or empty), unless it belongs to the column.
  virtual DriverQuery InsertedValueQuery(const char16_t* table, const char16_t* column,
                                         const char16_t* sequence) const = 0;
  // Takes the next number of a counter that the database keeps. Without a name it is the column's own
  // counter, which never falls behind the column's highest value.
  virtual ResultCode NextSequenceValue(const char16_t* name, const char16_t* table, const char16_t* column,
                                       int64_t& value) = 0;

  virtual const DbError& error() const = 0;  // of the last refused call
  virtual uint32_t Capabilities() const = 0;
  virtual int32_t Kind() const = 0;
  virtual const char16_t* EngineName() const = 0;
  virtual const char16_t* EngineVersion() const = 0;
};

// Returns the driver with that id, or null.
std::unique_ptr<Driver> MakeDriver(std::u16string_view driver_id);
std::unique_ptr<Driver> MakeSqliteDriver();
std::unique_ptr<Driver> MakeOdbcDriver();

}  // namespace siblings
