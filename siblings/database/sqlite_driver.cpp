// The SQLite driver.
//
// Many files belong to another program as well. Opening one changes nothing in it, and what its schema says
// keeps the engine's meaning. In the texts that come through here LIKE, UPPER and others mean more, and a
// name in double quotes is only a name: Adapt puts words of the driver's own in their places.
//
// A file keeps references between tables, and stays the only one of its connection: ATTACH would go round the
// translation of paths, so it is refused.
#include <sqlite3.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <new>
#include <utility>
#include <vector>

#include "platform/code_page.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "siblings/database/driver.h"
#include "siblings/database/names.h"
#include "siblings/database/sql_text.h"
#include "siblings/database/sqlite_functions.h"
#include "siblings/database/values.h"
#include "zqkrnl/db.h"

namespace siblings {
namespace {

// What SQLite's numbers mean to callers. The extended number is looked up first, then the plain one.
struct KnownResult {
  int code;
  ResultCode result;
};
constexpr KnownResult kKnownResults[] = {
    {SQLITE_NOMEM, kOutOfMemory},
    {SQLITE_CONSTRAINT_UNIQUE, kAlreadyExists},
    {SQLITE_CONSTRAINT_PRIMARYKEY, kAlreadyExists},
    {SQLITE_CONSTRAINT_ROWID, kAlreadyExists},
    {SQLITE_CONSTRAINT_FOREIGNKEY, kReferentialIntegrity},
    {SQLITE_CONSTRAINT_NOTNULL, kInvalidValue},
    {SQLITE_CONSTRAINT_CHECK, kInvalidValue},
    {SQLITE_CONSTRAINT_DATATYPE, kInvalidValue},
    {SQLITE_MISMATCH, kInvalidValue},
    {SQLITE_TOOBIG, kInvalidValue},
};

ResultCode ResultOf(int extended_code, std::string_view message, ResultCode otherwise) {
  // A reference declared with RESTRICT is kept by a trigger of the engine's own.
  if (extended_code == SQLITE_CONSTRAINT_TRIGGER && message == "FOREIGN KEY constraint failed") {
    return kReferentialIntegrity;
  }
  for (int code : {extended_code, extended_code & 0xFF}) {
    auto known = std::ranges::find(kKnownResults, code, &KnownResult::code);
    if (known != std::end(kKnownResults)) return known->result;
  }
  return otherwise;
}

struct StatementEnd {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using StatementHandle = std::unique_ptr<sqlite3_stmt, StatementEnd>;

struct DatabaseEnd {
  void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
};

// Returns the place of a byte of a UTF-8 text in its UTF-16 form, counted from 1.
uint32_t PlaceOf(std::string_view utf8, size_t offset) {
  return static_cast<uint32_t>(Utf16Length(utf8.substr(0, offset)) + 1);
}

// ---- The driver

class SqliteDriver final : public Driver {
 public:
  ResultCode Open(const DriverParameters& parameters, const char16_t* password) override;
  const std::string& Database() const override { return path_; }

  void Adapt(SqlText& text, int32_t kind) const override;
  bool BindsLong(uint32_t) const override { return has_long_days_; }
  std::unique_ptr<DriverStatement> Prepare(const SqlText& text) override;

  ResultCode Begin() override;
  ResultCode Commit() override;
  ResultCode Rollback() override { return Run("ROLLBACK"); }
  bool InTransaction() const override { return database_ && !sqlite3_get_autocommit(database_.get()); }
  bool IsServer() const override { return false; }
  bool JoinsUpdates() const override { return false; }
  ResultCode BeginJointUpdate() override;
  ResultCode EndJointUpdate(bool done) override;
  uint64_t TotalChanges() const override {
    return static_cast<uint64_t>(sqlite3_total_changes64(database_.get()));
  }
  std::optional<uint32_t> Version() const override {
    uint32_t version = 0;
    const int result = sqlite3_file_control(database_.get(), "main", SQLITE_FCNTL_DATA_VERSION, &version);
    return result == SQLITE_OK ? std::optional(version) : std::nullopt;
  }

  bool HasRowIds(const char16_t* table) const override;
  int64_t LastRowId(const char16_t* table) const override;
  DriverQuery InsertedValueQuery(const char16_t* table, const char16_t* column,
                                 const char16_t* sequence) const override;
  ResultCode NextSequenceValue(const char16_t* name, const char16_t* table, const char16_t* column,
                               int64_t& value) override;

  const DbError& error() const override { return error_; }
  uint32_t Capabilities() const override { return capabilities_; }
  int32_t Kind() const override { return kind_; }
  const char16_t* EngineName() const override { return u"SQLite 3"; }
  const char16_t* EngineVersion() const override {
    static const auto& version = *new std::u16string(platform::Utf16(sqlite3_libversion()));
    return version.c_str();
  }

  // Keeps the engine's last error and returns what it means, or `otherwise` where it means nothing special.
  ResultCode Refuse(ResultCode otherwise = kSqlExecuteError);
  // Is called when a statement has run that writes, with the table of an INSERT. Its triggers may have
  // inserted other rows there.
  void KeepOwnRow(const std::string& insert_table);

 private:
  static constexpr uint32_t kCapabilities = kDbRowIds | kDbKeptCursors | kDbIndicatorKeys | kDbAutoIncrement;
  static constexpr int32_t kKind = 1021;

  struct LastRow {
    std::string table;
    int64_t id;
    int new_rows = 0;  // that the statement which runs has inserted
  };

  static int Wait(void* driver, int tries);
  static int Authorize(void* driver, int action, const char*, const char*, const char*, const char*);
  static void RowChanged(void* driver, int operation, const char*, const char* table, sqlite3_int64 id);

  bool HasOpenReferences() const;
  bool MakeRoomForLastRow(const char* table, bool is_own);
  ResultCode SetUp(const DriverParameters& parameters);
  ResultCode SecureCommits();
  ResultCode RefuseMovedFile();
  ResultCode Run(const char* text);
  ResultCode Fail(ResultCode result, std::u16string_view text);

  std::unique_ptr<sqlite3, DatabaseEnd> database_;
  std::string path_;
  std::vector<LastRow> last_rows_;  // the table that changed last stands in front
  std::string insert_table_;        // of the statement that is being prepared
  std::chrono::milliseconds most_wait_{};
  std::chrono::steady_clock::time_point wait_end_;
  int64_t last_commit_ = 0;            // the time of the last one that Wait has seen
  const char* new_journal_ = nullptr;  // the text that chooses it, until the first write
  bool has_long_days_ = false;
  bool had_open_references_ = false;  // before a joint update, of constraints that are deferred by themselves
  DbError error_;
  uint32_t capabilities_ = kCapabilities;
  int32_t kind_ = kKind;
};

// Returns the expressions that name columns of a select list, up to its first "*"; an empty text for any
// other column.
std::vector<std::string> ExpressionsIn(const SqlText& text) {
  std::vector<std::string> expressions;
  for (const SqlText::Column& column : text.Columns()) {
    if (column.all) break;
    const bool is_expression = column.alias.empty() && column.Name() == column.expression &&
                               column.expression.find(u'(') != column.expression.npos;
    expressions.push_back(is_expression ? platform::Utf8(column.expression) : "");
  }
  return expressions;
}

class SqliteStatement final : public DriverStatement {
 public:
  SqliteStatement(SqliteDriver& driver, StatementHandle statement, const SqlText& text,
                  std::string insert_table)
      : driver_(driver),
        statement_(std::move(statement)),
        insert_table_(std::move(insert_table)),
        patterns_(text.Patterns()),
        expressions_(ExpressionsIn(text)),
        columns_(static_cast<uint32_t>(sqlite3_column_count(statement_.get()))),
        writes_(!sqlite3_stmt_readonly(statement_.get())),
        changes_rows_(writes_ && text.FindPurpose() == SqlText::Purpose::kChangeRows) {}

  bool Writes() const override { return writes_; }
  bool ChangesRows() const override { return changes_rows_; }
  uint32_t ColumnCount() const override { return columns_; }
  std::string_view ColumnName(uint32_t column) const override {
    if (column < expressions_.size() && !expressions_[column].empty()) return expressions_[column];
    const char* name = sqlite3_column_name(statement_.get(), static_cast<int>(column));
    return name ? name : "";
  }
  std::string_view ColumnType(uint32_t column) const override {
    const char* type = sqlite3_column_decltype(statement_.get(), static_cast<int>(column));
    return type ? type : "";
  }

  ResultCode Bind(uint32_t input, const DbValue& value) override;
  ResultCode Step() override;
  void ReadRow(DbValue* values) override;
  uint32_t Changes() const override {
    return changes_rows_ ? static_cast<uint32_t>(sqlite3_changes64(sqlite3_db_handle(statement_.get()))) : 0;
  }
  void Reset() override { sqlite3_reset(statement_.get()); }

 private:
  SqliteDriver& driver_;
  StatementHandle statement_;
  const std::string insert_table_;              // empty unless it is an INSERT
  const std::vector<uint32_t> patterns_;        // inputs that LIKE was given
  const std::vector<std::string> expressions_;  // each names its column; empty where another name does
  uint32_t columns_;
  bool writes_, changes_rows_;
};

// ---- Errors

static DbTrouble TroubleOf(int32_t extended_code) {
  switch (extended_code & 0xFF) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return DbTrouble::kLocked;
    case SQLITE_FULL:
      return DbTrouble::kDiskFull;
    case SQLITE_IOERR:
    case SQLITE_CANTOPEN:
      return DbTrouble::kUnreachable;
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
      return DbTrouble::kDamaged;
    default:
      return DbTrouble::kNone;
  }
}

// Finds the names in a message such as "UNIQUE constraint failed: CUSTOMERS.NAME, CUSTOMERS.CITY".
static std::u16string NamesIn(std::u16string_view message) {
  constexpr std::u16string_view kBefore = u" constraint failed: ";
  const size_t start = message.find(kBefore);
  return std::u16string(start == message.npos ? u"" : message.substr(start + kBefore.size()));
}

ResultCode SqliteDriver::Refuse(ResultCode otherwise) {
  sqlite3* database = database_.get();
  const char* message = sqlite3_errmsg(database);
  error_.code = sqlite3_extended_errcode(database);
  error_.result = ResultOf(error_.code, message, otherwise);
  error_.text = platform::Utf16(message);
  error_.names = NamesIn(error_.text);
  error_.position = 0;
  error_.trouble = TroubleOf(error_.code);
  return error_.result;
}

ResultCode SqliteDriver::Fail(ResultCode result, std::u16string_view text) {
  error_ = {result, 0, std::u16string(text)};
  return result;
}

ResultCode SqliteDriver::Run(const char* text) {
  return sqlite3_exec(database_.get(), text, nullptr, nullptr, nullptr) == SQLITE_OK ? kSuccess : Refuse();
}

// ---- Joint updates

bool SqliteDriver::HasOpenReferences() const {
  int open = 0, unused = 0;
  sqlite3_db_status(database_.get(), SQLITE_DBSTATUS_DEFERRED_FKS, &open, &unused, 0);
  return open != 0;
}

ResultCode SqliteDriver::BeginJointUpdate() {
  had_open_references_ = HasOpenReferences();
  return Run("SAVEPOINT JOINT_UPDATE; PRAGMA defer_foreign_keys=ON");
}

// Ends a joint update, or takes it back. Switching the deferral off would make the engine forget which
// references are open: when some were open before, it stays on, and the commit judges them all.
ResultCode SqliteDriver::EndJointUpdate(bool done) {
  if (done && had_open_references_) return Run("RELEASE JOINT_UPDATE");
  const bool is_broken = done && HasOpenReferences();
  if (done && !is_broken) return Run("PRAGMA defer_foreign_keys=OFF; RELEASE JOINT_UPDATE");
  Run("ROLLBACK TO JOINT_UPDATE; RELEASE JOINT_UPDATE");
  if (!had_open_references_) Run("PRAGMA defer_foreign_keys=OFF");
  return is_broken ? Fail(kReferentialIntegrity, u"FOREIGN KEY constraint failed") : kSuccess;
}

// ---- Texts of other engines

// Returns whether the kernel writes dates as plain quoted texts for a DBMS of that kind.
bool HasPlainDates(int32_t kind) { return kind == 1007 || kind == 1014; }

void SqliteDriver::Adapt(SqlText& text, int32_t kind) const {
  if (text.IsSchema()) return;
  text.DropForUpdate();
  text.NullForDefault();
  text.CompareKeysWithIs();
  if (HasPlainDates(kind)) text.StoreQuotedDates(has_long_days_);
  text.CallOwnFunctions();
  text.AskForLocalTime();
  text.MarkNames();
  text.GlobForLike();
}

// ---- Opening

ResultCode SqliteDriver::Open(const DriverParameters& parameters, const char16_t*) {
  auto number = [&](const char16_t* name, int32_t default_value) {
    std::u16string text = parameters(name);
    return text.empty() ? default_value : platform::_wtoi(text.c_str());
  };
  capabilities_ = static_cast<uint32_t>(number(u"CAPS", kCapabilities));
  kind_ = number(u"KIND", kKind);
  has_long_days_ = platform::EqualNoCase(parameters(u"DAYS"), u"LONG");

  bool create = number(u"CREATE", 0) == 1;
  std::u16string path = parameters(u"DATABASE");
  if (path.empty()) return Fail(kSqlExecuteError, u"The connection names no database (DATABASE)");
  auto host = platform::ToHostPath(path, create ? platform::PathUse::kNew : platform::PathUse::kExisting);
  if (!host) return Fail(kSqlExecuteError, u"Database file not found: " + path);

  sqlite3* database = nullptr;
  int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | (create ? SQLITE_OPEN_CREATE : 0);
  int result = sqlite3_open_v2(host.path.c_str(), &database, flags, nullptr);
  database_.reset(database);
  if (!database) return Fail(kOutOfMemory, u"out of memory");
  sqlite3_extended_result_codes(database, 1);
  if (result != SQLITE_OK) return Refuse();
  path_ = sqlite3_db_filename(database, "main");
  most_wait_ = std::chrono::milliseconds(number(u"TIMEOUT", 5000));
  sqlite3_busy_handler(database, Wait, this);
  return SetUp(parameters);
}

ResultCode SqliteDriver::SetUp(const DriverParameters& parameters) {
  sqlite3* database = database_.get();
  const bool keeps_references = parameters(u"REFERENCES") != u"0";
  int references_kept = 0;
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_FKEY, keeps_references, &references_kept);
  if (keeps_references && !references_kept)
    return Fail(kSqlExecuteError, u"The engine cannot keep references between tables");
  // No text brings code into the process, by a file or by an address.
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 0, nullptr);
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
  if (RegisterSqliteFunctions(database, has_long_days_) != SQLITE_OK) return Refuse();

  // Repositories and shops soon outgrow the 2 MB that the engine keeps by itself. The first page tells
  // whether this is a database that the user may read.
  if (ResultCode refused = Run("PRAGMA cache_size=-16384; SELECT 1 FROM sqlite_schema LIMIT 1"))
    return refused;
  new_journal_ = platform::EqualNoCase(parameters(u"JOURNAL"), u"DELETE") ? "PRAGMA journal_mode=DELETE"
                                                                          : "PRAGMA journal_mode=WAL";
  if (ResultCode refused = SecureCommits()) return refused;

  sqlite3_set_authorizer(database, Authorize, this);
  sqlite3_update_hook(database, RowChanged, this);
  return kSuccess;
}

// The engine asks this while another connection holds the lock, and goes on waiting when it gets 1. A saved
// record keeps the lock until its user can no longer undo it. Where several save at once, each waits for all
// who came first, and only the time of one is limited.
int SqliteDriver::Wait(void* driver, int tries) {
  constexpr int kMostTries = 2000, kPause = 25;  // milliseconds
  auto& self = *static_cast<SqliteDriver*>(driver);
  int64_t commit = 0;
  const char* file = sqlite3_db_filename(self.database_.get(), "main");
  for (const char* changed : {file, sqlite3_filename_wal(file)}) {
    if (struct stat status; stat(changed, &status) == 0)
      commit += status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
  }
  const auto now = std::chrono::steady_clock::now();
  if (tries == 0 || commit != self.last_commit_) self.wait_end_ = now + self.most_wait_;
  self.last_commit_ = commit;
  if (now >= self.wait_end_ || tries == kMostTries) return 0;
  sqlite3_sleep(tries < 5 ? 1 : kPause);
  return 1;
}

// Has the engine write each commit through to the disk: no power cut may take back one that was reported as
// done. Deleting a plain journal is the commit, so its folder is written through as well.
ResultCode SqliteDriver::SecureCommits() {
  const auto note_mode = [](void* has_log, int, char** values, char**) {
    *static_cast<bool*>(has_log) = values[0] && std::string_view(values[0]) == "wal";
    return SQLITE_OK;
  };
  bool has_log = false;
  sqlite3_exec(database_.get(), "PRAGMA journal_mode", note_mode, &has_log, nullptr);
  return Run(has_log ? "PRAGMA synchronous=FULL" : "PRAGMA synchronous=EXTRA");
}

// Refuses to write when the file has gone from its place: the engine would go on writing into a file, and its
// log, that nobody opens any more.
ResultCode SqliteDriver::RefuseMovedFile() {
  int has_moved = 0;
  sqlite3_file_control(database_.get(), "main", SQLITE_FCNTL_HAS_MOVED, &has_moved);
  if (!has_moved) return kSuccess;
  Fail(kSqlExecuteError, u"The database's file was deleted, moved or replaced");
  error_.trouble = DbTrouble::kFileMoved;
  return kSqlExecuteError;
}

ResultCode SqliteDriver::Commit() {
  if (ResultCode refused = RefuseMovedFile()) {
    const DbError reason = error_;
    Run("ROLLBACK");
    error_ = reason;
    return refused;
  }
  return Run("COMMIT");
}

ResultCode SqliteDriver::Begin() {
  if (ResultCode refused = RefuseMovedFile()) return refused;
  if (new_journal_) {
    // While others use the file it keeps its journal, and the next write tries again.
    sqlite3_busy_handler(database_.get(), nullptr, nullptr);
    const int result = sqlite3_exec(database_.get(), new_journal_, nullptr, nullptr, nullptr);
    sqlite3_busy_handler(database_.get(), Wait, this);
    if ((result & 0xFF) != SQLITE_BUSY) new_journal_ = nullptr;
    if (ResultCode refused = SecureCommits()) return refused;
  }
  return Run("BEGIN IMMEDIATE");
}

// Allows or refuses what a statement does: the engine asks for each such thing while it prepares the
// statement. ATTACH is refused.
int SqliteDriver::Authorize(void* driver, int action, const char* table, const char*, const char*,
                            const char* trigger) {
  if (action == SQLITE_ATTACH) return SQLITE_DENY;
  if (action != SQLITE_INSERT) return SQLITE_OK;
  return static_cast<SqliteDriver*>(driver)->MakeRoomForLastRow(table, !trigger) ? SQLITE_OK : SQLITE_DENY;
}

// ---- Statements

std::unique_ptr<DriverStatement> SqliteDriver::Prepare(const SqlText& text) {
  std::string utf8 = platform::Utf8(text.Sent());
  sqlite3_stmt* prepared = nullptr;
  const char* rest = nullptr;
  insert_table_.clear();
  int result = sqlite3_prepare_v3(database_.get(), utf8.c_str(), static_cast<int>(utf8.size()) + 1,
                                  SQLITE_PREPARE_PERSISTENT, &prepared, &rest);
  StatementHandle statement(prepared);
  if (result != SQLITE_OK) {
    int offset = sqlite3_error_offset(database_.get());
    Refuse(kSqlParseError);
    if (offset >= 0) error_.position = PlaceOf(utf8, static_cast<size_t>(offset));
    return nullptr;
  }
  if (!statement) {
    Fail(kSqlParseError, u"The text holds no statement");
    return nullptr;
  }

  // The engine must not see what follows: some statements take effect when they are prepared.
  if (*rest && !SqlText(platform::Utf16(rest)).IsEmpty()) {
    Fail(kSqlParseError, u"The text holds more than one statement");
    error_.position = PlaceOf(utf8, static_cast<size_t>(rest - utf8.c_str()));
    return nullptr;
  }
  return std::make_unique<SqliteStatement>(*this, std::move(statement), text, insert_table_);
}

ResultCode SqliteStatement::Bind(uint32_t input, const DbValue& value) {
  sqlite3_stmt* statement = statement_.get();
  auto number = static_cast<int>(input);
  const char* bytes = value.bytes.data() ? value.bytes.data() : "";
  int result = SQLITE_OK;
  switch (value.kind) {
    case DbValue::Kind::kNull:
      result = sqlite3_bind_null(statement, number);
      break;
    case DbValue::Kind::kInteger:
      result = sqlite3_bind_int64(statement, number, value.integer);
      break;
    case DbValue::Kind::kReal:
      result = sqlite3_bind_double(statement, number, value.real);
      break;
    case DbValue::Kind::kText:
      if (std::ranges::find(patterns_, input) != patterns_.end()) {
        const std::string glob = GlobOfLike(value.bytes);
        result =
            sqlite3_bind_text64(statement, number, glob.data(), glob.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
        break;
      }
      result = sqlite3_bind_text64(statement, number, bytes, value.bytes.size(), SQLITE_STATIC, SQLITE_UTF8);
      break;
    case DbValue::Kind::kBytes:
      result = sqlite3_bind_blob64(statement, number, bytes, value.bytes.size(), SQLITE_STATIC);
      break;
  }
  if (result == SQLITE_OK) [[likely]]
    return kSuccess;
  return driver_.Refuse(kSqlBindError);
}

ResultCode SqliteStatement::Step() {
  int result = sqlite3_step(statement_.get());
  if (writes_ && result != SQLITE_ROW) driver_.KeepOwnRow(insert_table_);
  if (result == SQLITE_ROW) return kSuccess;
  if (result == SQLITE_DONE) return kNotFound;
  return driver_.Refuse();
}

// Reads the values themselves instead of asking for columns, which is safe and faster on a connection that is
// opened without a mutex.
void SqliteStatement::ReadRow(DbValue* values) {
  for (uint32_t column = 0; column < columns_; ++column) {
    sqlite3_value* value = sqlite3_column_value(statement_.get(), static_cast<int>(column));
    switch (sqlite3_value_type(value)) {
      case SQLITE_INTEGER:
        values[column] = DbValue::Integer(sqlite3_value_int64(value));
        break;
      case SQLITE_FLOAT:
        values[column] = DbValue::Real(sqlite3_value_double(value));
        break;
      case SQLITE_TEXT: {
        auto text = reinterpret_cast<const char*>(sqlite3_value_text(value));
        values[column] = DbValue::Text({text, static_cast<size_t>(sqlite3_value_bytes(value))});
        break;
      }
      case SQLITE_BLOB: {
        auto bytes = static_cast<const char*>(sqlite3_value_blob(value));
        values[column] = DbValue::Bytes({bytes, static_cast<size_t>(sqlite3_value_bytes(value))});
        break;
      }
      default:
        values[column] = DbValue::Null();
    }
  }
}

// ---- Row identifiers and counters

// Makes room when an INSERT is prepared, which can still be refused: RowChanged has no way to fail.
bool SqliteDriver::MakeRoomForLastRow(const char* table, bool is_own) {
  try {
    // A spatial index that a trigger fills prepares statements of its own meanwhile.
    if (is_own && insert_table_.empty()) insert_table_ = table;
    if (std::ranges::find(last_rows_, table, &LastRow::table) == last_rows_.end())
      last_rows_.push_back({table, 0});
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void SqliteDriver::RowChanged(void* driver, int operation, const char*, const char* table, sqlite3_int64 id) {
  if (operation != SQLITE_INSERT) return;
  std::vector<LastRow>& rows = static_cast<SqliteDriver*>(driver)->last_rows_;
  auto known = std::ranges::find(rows, table, &LastRow::table);
  if (known == rows.end()) return;
  if (known != rows.begin()) std::iter_swap(rows.begin(), known);
  rows.front().id = id;
  ++rows.front().new_rows;
}

void SqliteDriver::KeepOwnRow(const std::string& insert_table) {
  const bool has_own_row = sqlite3_changes64(database_.get()) > 0;
  for (LastRow& row : last_rows_) {
    const int new_rows = std::exchange(row.new_rows, 0);
    if (row.table != insert_table) continue;
    if (has_own_row && new_rows > 0) {
      row.id = sqlite3_last_insert_rowid(database_.get());
    } else if (new_rows != 1) {  // a trigger may have put one row in the place of the statement's own
      row.id = 0;
    }
  }
}

// Views have no row identifiers, nor have tables that are made WITHOUT ROWID. A column of that name doesn't
// count, since it may hold anything.
bool SqliteDriver::HasRowIds(const char16_t* table) const {
  // Only a statement that runs makes the engine notice a table that another program has changed.
  sqlite3_exec(database_.get(), "SELECT 1 FROM sqlite_schema LIMIT 1", nullptr, nullptr, nullptr);
  int is_key = 0;
  const int result = sqlite3_table_column_metadata(database_.get(), nullptr,
                                                   platform::Utf8(NameWithoutSchema(table)).c_str(), "ROWID",
                                                   nullptr, nullptr, nullptr, &is_key, nullptr);
  return result == SQLITE_OK && is_key;
}

int64_t SqliteDriver::LastRowId(const char16_t* table) const {
  if (!table) return sqlite3_last_insert_rowid(database_.get());
  const std::u16string name = NameWithoutSchema(table);
  for (const LastRow& row : last_rows_) {
    if (platform::EqualNoCase(platform::Utf16(row.table), name)) return row.id;
  }
  return 0;
}

DriverQuery SqliteDriver::InsertedValueQuery(const char16_t* table, const char16_t* column,
                                             const char16_t*) const {
  const int64_t row = LastRowId(table);
  if (row == 0) return {};
  return {u"SELECT " + QuotedName(column) + u" FROM " + SqlName(table) + u" WHERE ROWID=:1",
          {platform::Utf16(std::to_string(row))}};
}

ResultCode SqliteDriver::NextSequenceValue(const char16_t* name, const char16_t* table,
                                           const char16_t* column, int64_t& value) {
  bool own_counter = !name || !*name;
  std::u16string highest =
      own_counter ? u"(SELECT MAX(" + QuotedName(column) + u") FROM " + QuotedName(table) + u")" : u"0";
  std::u16string counter = own_counter ? std::u16string(table) + u"." + column : name;
  std::string counter_name = platform::Utf8(platform::UpperCase(counter));

  ResultCode result = Run(
      "CREATE TABLE IF NOT EXISTS ZQSEQ(SEQNAME VARCHAR(61) NOT NULL PRIMARY KEY, LASTVAL INTEGER NOT NULL)");
  if (result) return result;
  SqlText text(
      u"INSERT INTO ZQSEQ VALUES(:1, 1+MAX(0, IFNULL(" + highest +
      u",0)))"
      u" ON CONFLICT(SEQNAME) DO UPDATE SET LASTVAL=MAX(LASTVAL+1, excluded.LASTVAL) RETURNING LASTVAL");
  Adapt(text, kKind);
  auto statement = Prepare(text);
  if (!statement) return error_.result;
  statement->Bind(1, DbValue::Text(counter_name));
  result = statement->Step();
  if (result) return result;
  DbValue row;
  statement->ReadRow(&row);
  value = row.integer;
  return kSuccess;
}

}  // namespace

std::unique_ptr<Driver> MakeSqliteDriver() { return std::make_unique<SqliteDriver>(); }

}  // namespace siblings
