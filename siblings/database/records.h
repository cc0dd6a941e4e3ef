// Records behind the handles of the database interface, kept per data instance.
//
//   data instance --- connections --- driver, idle statements, last failure
//                 \-- cursors ------- prepared text, inputs, outputs, rows
//
// A cursor whose connection was closed stays as an empty shell until its owner closes it, so that its address
// belongs to nobody else meanwhile.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "siblings/database/driver.h"
#include "siblings/database/last_failure.h"
#include "siblings/database/sql_text.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

namespace siblings {

struct Work;

// What went wrong, as the user reads it and as the getters of a connection return it.
struct DbFailure {
  DbError error;  // its position counts in `sent`
  std::u16string given, sent;
  uint32_t given_position = 0;
  std::u16string engine;  // "SQLite 3 (NAME)"
};
using DbFailurePointer = std::shared_ptr<const DbFailure>;

// A text that a connection has prepared. Idle ones wait in the connection for the next cursor with that text.
struct PreparedSql {
  SqlText text;
  std::u16string sent;
  std::shared_ptr<Driver> driver;  // of the statement; a connection that was lost has got another one
  std::unique_ptr<DriverStatement> statement;
  uint32_t most_rows = 0;                         // see LimitRows
  bool has_failed = false;                        // its plan may be out of date
  bool lists_all_columns = false;                 // "*": as many as the table had when the text was prepared
  std::optional<bool> may_answer_anew = {};       // found out when it matters
  std::vector<std::u16string> column_names = {};  // filled at their first use
  std::set<uint32_t> inputs_without_null = {};    // their columns take BlankOf(input) instead
};

// The state of a database. As long as it is the same, all SELECTs were those of one connection, and found the
// same rows.
struct DbState {
  uint32_t version;
  uint64_t own_changes, setbacks, reader_changes;
  bool operator==(const DbState&) const = default;
};

// Rows that were read ahead. One value follows the other: its kind, then a number, or a length and bytes.
class RowBuffer {
 public:
  // Returns false without memory, and keeps nothing of the row then.
  bool Add(const std::vector<DbValue>& row);
  // Gives the next row, whose texts lie in this buffer. Returns false after the last one.
  bool Next(std::vector<DbValue>& row);
  bool AtEnd() const { return place_ == bytes_.size(); }
  const std::string& Bytes() const { return bytes_; }
  void Clear();

 private:
  void AddValue(const DbValue& value);
  void AddNumber(int64_t number);
  int64_t TakeNumber();

  std::string bytes_;
  size_t place_ = 0;
};

}  // namespace siblings

struct _DbConnectS {
  _CatEntryS entry;
  std::u16string password;
  std::shared_ptr<siblings::Driver> driver;
  bool logged_on = false;
  bool has_work = false;   // uncommitted changes
  bool lost_work = false;  // changes were lost, and no commit or rollback has followed yet
  std::chrono::steady_clock::time_point next_attempt;  // to reach a server that has not answered
  struct WorkPart {
    std::u16string savepoint;  // with which it begins; empty for the first part, and once released
    std::shared_ptr<siblings::Work> work;  // made for those who ask for it
  };
  std::vector<WorkPart> work_parts;
  uint64_t lost_works = 0;                                   // units that ended without a known commit
  uint64_t setbacks = 0;                                     // lost works, and each ROLLBACK TO
  std::vector<std::unique_ptr<siblings::PreparedSql>> idle;  // the one used last is at the end
  siblings::DbFailurePointer failure;
  // The cursor that wrote last, whose INSERT may have returned its row. It may be closed.
  _FVSqlS* writer = nullptr;
  uint64_t serial_of_writer = 0;

  siblings::DriverParameters Parameters() const;  // valid while the connection lives
  bool IsCurrent(const siblings::PreparedSql& prepared) const {
    return prepared.driver == driver && !prepared.has_failed;
  }
  std::unique_ptr<siblings::PreparedSql> TakeStatement(std::u16string_view text, uint32_t most_rows);
  void KeepStatement(std::unique_ptr<siblings::PreparedSql> prepared);
};

struct _FVSqlS {
  struct Input {
    const void* buffer = nullptr;  // null: not bound
    uint32_t type = 0, length = 0;
    bool is_exact = false;            // see BindExactly
    _FldS* field = nullptr;           // the buffer is its db form, which is made anew before it is read
    const _FldS* value_of = nullptr;  // the buffer is its db form; what the fetch has cut is written whole
    std::optional<std::string> whole = {};  // the whole value, of which the buffer holds a part
    std::string storage;                    // the value while the statement runs
    bool is_blank = false;                  // a text or raw data without content, and so NULL
    bool is_invalid = false;                // the field's value has no db form, which the user was told
  };
  // Who has tied an output to a column: the caller, or the text, by a destination (INTO) or by the column's
  // name.
  enum class Tie : uint8_t { kByCaller, kByInto, kByName };
  struct Output {
    void* buffer = nullptr;  // null: free
    uint32_t type = 0, width = 0;
    uint32_t* length = nullptr;
    uint32_t* indicator = nullptr;
    _FldS* field = nullptr;  // the buffer is its db form
    uint32_t field_id = 0;
    Tie tie = Tie::kByCaller;
    std::string whole = {};  // the value that the last fetch had to cut, as PackValue gives it; else empty
    mutable std::optional<bool> is_computed_number = {};  // by the text; found out when it matters
  };
  // Where the next row comes from.
  enum class Rows : uint8_t {
    kNotRun,
    kEngine,    // the engine's statement stands on it
    kBuffered,  // read ahead, because something was written meanwhile
    kNone,
  };

  _DbConnectS* connection = nullptr;  // null: the connection was closed, only DbCloseF works
  std::unique_ptr<siblings::PreparedSql> prepared;
  std::vector<Input> inputs;
  std::vector<Output> outputs;
  uint64_t serial = 0;  // never given twice in a data instance
  bool only_describes = false;
  bool is_exact = false;                     // see FetchExactly
  bool cuts_codes = false;                   // on the repository, until FetchWholeNumbers
  bool is_of_group = false;                  // opened by DbOpenGrpF, with a group or without
  bool fills_fields = false;                 // an output is a field, or was one
  std::optional<std::string> join_key = {};  // what a join's row depends on: JoinMemory finds it by that
  bool keeps_wholes = true;                  // its fields keep what does not fit them
  std::array<char16_t, 31> group_name = {};

  Rows rows = Rows::kNotRun;
  siblings::RowBuffer buffer;
  std::optional<siblings::DbState> state_of_row;  // when RowToFetch found its row, if the engine tells it
  std::vector<siblings::DbValue> row;             // the one that is being handed out or read ahead
  std::vector<std::string> column_bytes;          // of the row fetched last
  siblings::DbFailurePointer end_failure;         // is reported after the last row
  uint32_t row_count = 0;
  siblings::DbFailurePointer failure;

  ResultCode query_code = kSuccess;  // what DbQueryCodeF returns
};

namespace siblings {

// What joins have found since somebody began to fill a list (RememberedJoins).
class JoinMemory {
 public:
  const RowBuffer* Find(const std::string& key) const;  // null when unknown; empty when the join finds no row
  void Keep(const std::string& key, const RowBuffer& first_row);
  void MakeRoom();  // for some hundred rows, which are kept or forgotten together
  void Forget();

 private:
  std::unordered_map<std::string, RowBuffer> found_;
  size_t size_ = 0;  // bytes
};

struct DbInstance {
  std::vector<std::unique_ptr<_DbConnectS>> connections;  // in order of creation
  _DbConnectS* data = nullptr;
  _DbConnectS* repository = nullptr;
  std::unordered_map<const _FVSqlS*, std::unique_ptr<_FVSqlS>> cursors;
  uint64_t last_serial = 0;
  std::vector<_FVSqlS*> reading;        // cursors whose next row is the engine's
  const _DbConnectS* reader = nullptr;  // of the last SELECT
  uint64_t reader_changes = 0;
  std::weak_ptr<JoinMemory> joins;   // of those who are filling lists
  DbFailurePointer refused_opening;  // why a cursor could not be opened last
  LastFailure last_failure;
  bool work_ended = false;  // the host has to be told

  bool IsOpen(const _DbConnectS* connection) const;  // safe for any address
};
// Returns null when the calling thread has no data instance.
DbInstance* CurrentDbInstance();

// Stands at the top of every operation that may end a unit of work. When that is over and all records are
// settled, its destructor tells the host, which may call anything here in turn.
class WorkEndNotice {
 public:
  explicit WorkEndNotice(DbInstance* instance) : instance_(instance) {}
  ~WorkEndNotice();

 private:
  DbInstance* instance_;
};

// ---- Failures

// Describes an error. Call it before the end of the work is noted: the text tells when the engine has given
// the transaction up.
DbFailurePointer MakeFailure(const _DbConnectS& connection, const PreparedSql* prepared,
                             const DbError& error);
void ShowFailure(const DbFailure& failure, int32_t report);
// Keeps the failure for DbReportV, shows it and returns its code.
ResultCode RefuseOpening(DbInstance& instance, DbFailurePointer failure, int32_t report);

// ---- Cursors

// Changes whenever a cursor is closed or a buffer withdrawn, in any data instance. As long as it is the same,
// nobody who has raised an event needs to look for his cursor and buffers again.
extern __attribute__((visibility("hidden"))) std::atomic<uint64_t> withdrawals;

// Returns the cursor, or null when it isn't open or its connection is closed.
_FVSqlS* LiveCursor(_FVSqlS* cursor);
// Opens a cursor with nothing bound. A null connection is refused.
ResultCode OpenCursor(_DbConnectS* connection, const char16_t* text, int32_t report, _FVSqlS*& cursor);

// How a row reaches the screen form of fields.
struct RowDelivery {
  std::optional<uint32_t> events = {};  // a mask of those to raise; none: those that scripts handle
  bool unchanged = true;
};
ResultCode FetchRow(_FVSqlS* cursor, const RowDelivery& delivery);

// ---- Fields

// Binds the fields that a freshly prepared text names. The group may be null.
void TieNamesToFields(_FVSqlS& cursor, const KXGrp* group);
// Makes the db forms of the fields that are inputs, before an execution. Returns false when a handler has
// closed the cursor.
bool ConvertInputFields(_FVSqlS& cursor);
// Does what KeepCutValue does, for a column counted from 0.
void KeepCutColumn(const _FVSqlS& cursor, size_t column, _FldS* field);
// Rounds a column's number to the decimals of its field, when it becomes a new value of that, or was computed
// and so stands in no column.
void RoundToField(const _FVSqlS& cursor, size_t column, _FldS* field, bool is_new_value);
// Brings the values of a fetch into the fields that are outputs. The cursor may be closed afterwards.
void ConvertOutputFields(_FVSqlS& cursor, const RowDelivery& delivery);

// ---- Transactions

// Prepares for a statement that writes: buffers what SELECTs on the same database still have to read, and
// makes sure that there is a transaction. Returns why that failed.
std::optional<DbError> BeginWrite(DbInstance& instance, _DbConnectS& connection, bool& began);
struct WriteEnd {
  ResultCode result = kSuccess;  // of the last step
  bool began = false;            // as BeginWrite tells
  bool has_changed = false;
  bool has_committed = false;  // the statement was itself a commit
};
// Notes whether the connection has uncommitted changes. Call this after a statement that has written or may
// have ended the transaction. A transaction that holds no change ends at once.
void EndWrite(DbInstance& instance, _DbConnectS& connection, const WriteEnd& end);

// Keeps the parts of the connection's work in step with a SAVEPOINT, RELEASE or ROLLBACK TO that has run.
// Other texts change nothing.
void FollowSavepoint(_DbConnectS& connection, const SqlText& text);

// Connects anew when the server has gone while no change was pending. Returns false when there was one, or
// the server can't be reached.
bool ComeBack(_DbConnectS& connection);

// Call this before anything is written, committed or taken back. It forgets what joins have found, and reads
// the rest of every running SELECT on the connection's database into memory. Returns false when that cost the
// connection its work, or a SELECT its rest for want of memory; the connection's last failure tells why.
bool ReadAhead(DbInstance& instance, _DbConnectS& connection);
// Gives the statement back to the connection and leaves an empty shell.
void Abandon(DbInstance& instance, _FVSqlS& cursor);

}  // namespace siblings
