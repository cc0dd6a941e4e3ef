// The driver for a PostgreSQL server, through ODBC.
//
//   autocommit --Begin--> in a transaction --Commit, Rollback, also a failed one--> autocommit
//        \--------------------\--- any failure that finds the connection dead ----> lost, for good
//
// Outside a transaction a SELECT keeps no locks. Inside, a statement that fails undoes only itself: before
// anything is sent, a savepoint is set after all that was written. Values travel as texts or bytes: the
// server types an input by its place. All rows of a SELECT are in this process once it has run.
#include <locale.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "platform/code_page.h"
#include "platform/text.h"
#include "platform/time_zone.h"
#include "siblings/database/driver.h"
#include "siblings/database/names.h"
#include "siblings/database/odbc.h"
#include "siblings/database/sql_text.h"
#include "siblings/database/values.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fld.h"

namespace siblings {
namespace {

using Purpose = SqlText::Purpose;

// Gives the thread the plain locale for a scope, since the ODBC driver writes numbers with the decimal point
// of that.
class PlainLocale {
 public:
  PlainLocale() : former_(uselocale(Plain())) {}
  PlainLocale(const PlainLocale&) = delete;
  ~PlainLocale() { uselocale(former_); }

 private:
  static locale_t Plain() {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return plain;
  }
  locale_t former_;
};

template <SQLSMALLINT type>
struct HandleEnd {
  void operator()(void* handle) const {
    if (type == SQL_HANDLE_DBC) Odbc().SQLDisconnect(handle);
    Odbc().SQLFreeHandle(type, handle);
  }
};
template <SQLSMALLINT type>
using Handle = std::unique_ptr<void, HandleEnd<type>>;

template <SQLSMALLINT type>
Handle<type> NewHandle(void* parent) {
  SQLHANDLE handle = nullptr;
  return Handle<type>(SQL_SUCCEEDED(Odbc().SQLAllocHandle(type, parent, &handle)) ? handle : nullptr);
}

// ---- Errors

// What the states of errors mean to callers, by their first characters.
struct KnownState {
  std::u16string_view state;
  ResultCode result;
  DbTrouble trouble = DbTrouble::kNone;
};
constexpr std::u16string_view kBadData = u"22";
constexpr KnownState kKnownStates[] = {
    {u"23505", kAlreadyExists},
    {u"23503", kReferentialIntegrity},
    {u"23502", kInvalidValue},
    {u"23514", kInvalidValue},
    {kBadData, kInvalidValue},
    {u"55P03", kSqlExecuteError, DbTrouble::kLocked},
    {u"40", kSqlExecuteError, DbTrouble::kLocked},  // given up for another transaction
    {u"53100", kSqlExecuteError, DbTrouble::kDiskFull},
    {u"08", kSqlExecuteError, DbTrouble::kUnreachable},
    {u"57P", kSqlExecuteError, DbTrouble::kUnreachable},  // the server is being stopped or started
};

// Finds the names of columns, or of a constraint, in messages such as these:
//   null value in column "city" of relation "customers" violates not-null constraint
//   new row for relation "customers" violates check constraint "customers_discount_check"
//   duplicate key value violates unique constraint "customers_name" | DETAIL:  Key (name, city)=(Ada, Lyon)
//   ...
std::u16string NamesIn(std::u16string_view message, std::u16string_view state) {
  const size_t values = message.find(u")=("), end_of_line = message.find(u'\n');
  if (values != message.npos && end_of_line < values) {
    const size_t start = message.find(u'(', end_of_line) + 1;
    return std::u16string(message.substr(start, values - start));
  }
  const bool is_first = state == u"23502";
  const std::u16string_view line = message.substr(0, end_of_line);
  const size_t end = is_first ? line.find(u'"', line.find(u'"') + 1) : line.rfind(u'"');
  const size_t start = end == line.npos || end == 0 ? line.npos : line.rfind(u'"', end - 1);
  return std::u16string(start == line.npos ? u"" : line.substr(start + 1, end - start - 1));
}

// Returns the last error of a handle. The server quotes values after the first line of its texts, and in all
// that it says about bad data: none of that is told.
DbError LastError(SQLSMALLINT type, void* handle) {
  char16_t state_room[6] = u"HY000", message[1024] = u"The ODBC driver tells no reason";
  SQLINTEGER native;
  SQLSMALLINT length;
  Odbc().SQLGetDiagRecW(type, handle, 1, OdbcText(state_room), &native, OdbcText(message),
                        std::size(message) - 1, &length);
  const std::u16string_view state = state_room;
  std::u16string_view line = message;
  line = line.substr(0, line.find(u'\n'));
  if (line.ends_with(u';')) line.remove_suffix(1);
  if (state.starts_with(kBadData)) line = u"A value does not suit its column or its operation";

  DbError error{kSqlExecuteError, 0, std::u16string(line) + u" (state " + state_room + u")"};
  if (state.starts_with(u"23")) error.names = NamesIn(message, state);
  error.is_out_of_date = state == u"0A000";
  for (const KnownState& known : kKnownStates) {
    if (!state.starts_with(known.state)) continue;
    error.result = known.result;
    error.trouble = known.trouble;
  }
  return error;
}

// ---- The driver

class OdbcDriver final : public Driver {
 public:
  ResultCode Open(const DriverParameters& parameters, const char16_t* password) override;
  const std::string& Database() const override { return own_name_; }
  bool IsLost() const override { return is_lost_; }
  bool IsServer() const override { return true; }

  void Adapt(SqlText& text, int32_t kind) const override;
  // A time is sent with a day, since its field may stand for a column of moments, which takes no time alone.
  bool BindsLong(uint32_t type) const override { return type == kFldTime; }
  std::unique_ptr<DriverStatement> Prepare(const SqlText& text) override;

  bool JoinsUpdates() const override { return true; }
  ResultCode Begin() override;
  ResultCode Commit() override { return End(SQL_COMMIT); }
  ResultCode Rollback() override;
  bool InTransaction() const override { return in_transaction_; }
  uint64_t TotalChanges() const override { return changes_; }

  bool HasRowIds(const char16_t*) const override { return false; }
  int64_t LastRowId(const char16_t*) const override { return 0; }
  // The server's function reads the name of the table as SQL does, but that of the column as it stands.
  DriverQuery InsertedValueQuery(const char16_t* table, const char16_t* column,
                                 const char16_t* sequence) const override {
    if (sequence && *sequence) return {u"SELECT currval(:1)", {sequence}};
    const std::u16string name = SqlName(column);
    const bool is_exact = name.starts_with(u'"');
    return {is_exact ? u"SELECT currval(pg_get_serial_sequence(:1,:2))"
                     : u"SELECT currval(pg_get_serial_sequence(:1,lower(:2)))",
            {SqlName(table), NameWithoutQuotes(name)}};
  }
  ResultCode NextSequenceValue(const char16_t*, const char16_t*, const char16_t*, int64_t&) override {
    return Fail(kNotSupported, u"The server numbers a row only when it is inserted");
  }

  const DbError& error() const override { return error_; }
  uint32_t Capabilities() const override {
    return kDbKeptCursors | kDbIndicatorKeys | kDbNoLocate | kDbAutoIncrement;
  }
  int32_t Kind() const override { return kKind; }
  const char16_t* EngineName() const override { return u"ODBC"; }
  const char16_t* EngineVersion() const override { return version_; }

  // Keeps the last error of a handle and returns what it means.
  ResultCode Refuse(SQLSMALLINT type, void* handle);
  ResultCode Fail(ResultCode result, std::u16string_view text);
  ResultCode FailAsLost() { return Fail(kSqlExecuteError, kLostText); }
  ResultCode CountChanges(uint64_t rows);

  // Sets a savepoint before anything that the server may refuse: after a refusal it takes nothing but the way
  // back to one.
  ResultCode SecureWork() {
    return in_transaction_ && !is_work_secured_ ? SetSavepoint(u"RELEASE ZQ;SAVEPOINT ZQ") : kSuccess;
  }
  void NoteWork() { is_work_secured_ = false; }

 private:
  enum class Health : uint8_t { kGood, kWorkGivenUp, kLost };

  static constexpr int32_t kKind = 1006;
  static constexpr uintptr_t kLogOnSeconds = 15;
  static constexpr std::u16string_view kLostText = u"The connection to the server is lost";

  bool IsRegistered(std::u16string_view driver_name) const;
  ResultCode Connect(const std::u16string& text);
  void UseLocalTime();
  std::unique_ptr<DriverStatement> Parse(const SqlText& text);
  std::unique_ptr<DriverStatement> ParseWithCasts(const SqlText& text);
  bool SetAutocommit(bool on);
  ResultCode SetSavepoint(const char16_t* text);
  ResultCode End(SQLSMALLINT how);
  void Lose();
  bool IsDead() const;
  Health Examine() const;

  Handle<SQL_HANDLE_ENV> environment_;
  Handle<SQL_HANDLE_DBC> connection_;
  std::string own_name_;
  char16_t version_[32] = {};
  bool in_transaction_ = false, is_lost_ = false;
  bool is_work_secured_ = false;  // in a transaction, and nothing was written after its savepoint
  uint64_t changes_ = 0, changes_at_begin_ = 0;
  DbError error_;
};

class OdbcStatement final : public DriverStatement {
 public:
  OdbcStatement(OdbcDriver& driver, Handle<SQL_HANDLE_STMT> handle, const SqlText& text);
  ResultCode Prepare(const std::u16string& text);

  bool Writes() const override { return ChangesRows() || purpose_ >= Purpose::kSavepoint; }
  bool ChangesRows() const override { return purpose_ == Purpose::kChangeRows; }
  uint32_t ColumnCount() const override { return static_cast<uint32_t>(columns_.size()); }
  std::string_view ColumnName(uint32_t column) const override { return columns_[column].name; }
  std::string_view ColumnType(uint32_t column) const override { return columns_[column].declared_type; }

  ResultCode Bind(uint32_t input, const DbValue& value) override;
  ResultCode Step() override;
  void ReadRow(DbValue* values) override {
    for (const Column& column : columns_) *values++ = column.value;
  }
  uint32_t Changes() const override { return changes_; }
  void Reset() override;

 private:
  struct Input {
    std::u16string text;
    const void* data = nullptr;
    SQLSMALLINT type = SQL_C_WCHAR;
    SQLLEN size = SQL_NULL_DATA;  // in bytes
  };
  // A "?" of the text, and what ODBC was last told about it.
  struct Place {
    uint32_t input;
    const void* data = nullptr;
    SQLSMALLINT type = 0;
  };
  enum class Form : uint8_t { kText, kUuid, kNumber, kBytes };
  struct Column {
    std::string name, declared_type;
    Form form = Form::kText;
    char16_t fetched[256];  // a longer value is asked for once more
    SQLLEN size = 0;        // of the whole value in bytes
    std::u16string long_value;
    std::string storage;
    DbValue value;

    SQLSMALLINT BufferType() const { return form == Form::kBytes ? SQL_C_BINARY : SQL_C_WCHAR; }
    void Declare(SQLLEN type, SQLLEN precision, SQLLEN places);
    void Take(const char16_t* data);
  };

  ResultCode Refuse() { return driver_.Refuse(SQL_HANDLE_STMT, handle_.get()); }
  ResultCode Describe(SQLUSMALLINT number, Column& column);
  ResultCode BindPlaces();
  ResultCode Execute();
  ResultCode Fetch();
  ResultCode FetchLongValue(Column& column);

  OdbcDriver& driver_;
  const Purpose purpose_;
  const bool only_reads_;  // and locks nothing
  // ODBC holds addresses inside these: none grows after Prepare.
  std::vector<Input> inputs_;
  std::vector<Place> places_;
  std::vector<Column> columns_;
  Handle<SQL_HANDLE_STMT> handle_;
  bool is_running_ = false;
  uint32_t changes_ = 0;
};

bool OdbcDriver::IsDead() const {
  SQLUINTEGER dead = SQL_CD_TRUE;
  Odbc().SQLGetConnectAttrW(connection_.get(), SQL_ATTR_CONNECTION_DEAD, &dead, 0, nullptr);
  return dead != SQL_CD_FALSE;
}

bool Runs(void* handle, const char16_t* text) {
  return SQL_SUCCEEDED(Odbc().SQLExecDirectW(handle, OdbcText(text), SQL_NTS));
}

// Asks the server for a sign of life after a failure, if possible by the way back to the savepoint. The ODBC
// driver can find a connection dead long after it has told of its end, and calls the commit of a transaction
// that the server has given up a success.
OdbcDriver::Health OdbcDriver::Examine() const {
  if (IsDead()) return Health::kLost;
  const auto handle = NewHandle<SQL_HANDLE_STMT>(connection_.get());
  if (Runs(handle.get(), is_work_secured_ ? u"ROLLBACK TO ZQ" : u"SELECT 1")) return Health::kGood;
  const bool is_refused = LastError(SQL_HANDLE_STMT, handle.get()).text.ends_with(u"(state 25P02)");
  return is_refused ? Health::kWorkGivenUp : Health::kLost;
}

ResultCode OdbcDriver::Refuse(SQLSMALLINT type, void* handle) {
  const DbError error = LastError(type, handle);
  const Health health = Examine();
  if (health == Health::kLost) {
    Lose();
    return Fail(kSqlExecuteError, std::u16string(kLostText) + u": " + error.text);
  }
  if (health == Health::kWorkGivenUp) End(SQL_ROLLBACK);
  error_ = error;
  return error.result;
}

ResultCode OdbcDriver::Fail(ResultCode result, std::u16string_view text) {
  error_ = {result, 0, std::u16string(text)};
  return result;
}

// Gives the connection up. From here on ODBC is not asked any more, since it would answer a commit with
// success.
void OdbcDriver::Lose() {
  is_lost_ = true;
  in_transaction_ = is_work_secured_ = false;
}

// ---- Logging on

constexpr int32_t kUsualTimeout = 5000;
constexpr int32_t kUsualSilence = 60;

// The ODBC driver would take braces around these for part of their values.
constexpr const char16_t* kPlainParameters[] = {u"DSN", u"SERVER", u"PORT", u"DATABASE", u"SSLMODE", u"UID"};

void AddInBraces(std::u16string& text, std::u16string_view name, std::u16string_view value) {
  if (value.empty()) return;
  text.append(name).append(u"={");
  for (char16_t c : value) text.append(c == u'}' ? 2 : 1, c);
  text.append(u"};");
}

bool ChoosesEncryption(const DriverParameters& parameters) {
  if (!parameters(u"SSLMODE").empty()) return true;
  const std::string source = platform::Utf8(parameters(u"DSN"));
  if (source.empty()) return false;
  const OdbcInstaller installer;
  char mode[16] = {};
  return installer && installer.SQLGetPrivateProfileString(source.c_str(), "SSLmode", "", mode, sizeof mode,
                                                           "odbc.ini") > 0;
}

// Returns a setting of the connection, as one more column of the SELECT that makes them all: the ODBC driver
// waits for the answer to each SET.
std::u16string Setting(std::u16string_view name, std::u16string_view value) {
  std::u16string column(u",set_config('");
  return column.append(name).append(u"','").append(value).append(u"',FALSE)");
}

// Settings by which both ends ask a silent one for signs of life, and give it up when it doesn't confirm what
// they have sent. Returns ours; `for_server` gets the server's. Without them a lost network holds a window
// for a quarter of an hour, and the locks of a lost workstation for two hours. A slow statement is no
// silence.
std::u16string SignsOfLife(const DriverParameters& parameters, std::u16string& for_server) {
  const std::u16string given = parameters(u"SILENCE");
  const int32_t silence = given.empty() ? kUsualSilence : platform::_wtoi(given.c_str());
  if (silence <= 0) return {};
  const auto text = [](int32_t seconds) { return platform::Utf16(std::to_string(std::max(seconds, 1))); };
  const std::u16string idle = text(silence / 2), interval = text(silence / 6);
  for_server = Setting(u"tcp_keepalives_idle", idle) + Setting(u"tcp_keepalives_interval", interval) +
               Setting(u"tcp_keepalives_count", u"3") + Setting(u"tcp_user_timeout", text(silence * 1000));
  return u"keepalives_idle=" + idle + u" keepalives_interval=" + interval +
         u" keepalives_count=3 tcp_user_timeout=" + text(silence * 1000);
}

std::u16string ConnectionText(const DriverParameters& parameters, std::u16string_view password) {
  std::u16string text;
  if (parameters(u"DSN").empty()) AddInBraces(text, u"DRIVER", parameters(u"DRIVER"));
  for (const char16_t* name : kPlainParameters) {
    const std::u16string value = parameters(name);
    if (!value.empty()) text.append(name).append(u"=").append(value).append(u";");
  }
  text += kOdbcSettings;
  if (!ChoosesEncryption(parameters)) text += u"SSLMODE=prefer;";
  std::u16string for_server;
  AddInBraces(text, u"pqopt", SignsOfLife(parameters, for_server));
  const std::u16string timeout = parameters(u"TIMEOUT");
  // To the server a timeout of 0 means for ever. SqlText knows no backslash inside quotes, so the server must
  // know none.
  const int32_t wait = timeout.empty() ? kUsualTimeout : std::max(platform::_wtoi(timeout.c_str()), 1);
  AddInBraces(text, u"ConnSettings",
              std::u16string(u"SELECT 1") + Setting(u"standard_conforming_strings", u"on") +
                  Setting(u"lock_timeout", platform::Utf16(std::to_string(wait))) + for_server);
  text.reserve(text.size() + 2 * password.size() + std::size(u"PWD={};"));  // so that no copy stays behind
  AddInBraces(text, u"PWD", password);
  return text;
}

// Returns whether an ODBC driver has that name. unixODBC would take any other name for a file, and load it.
bool OdbcDriver::IsRegistered(std::u16string_view driver_name) const {
  char16_t name[256] = {};
  SQLSMALLINT length;
  for (SQLUSMALLINT which = SQL_FETCH_FIRST;; which = SQL_FETCH_NEXT) {
    const SQLRETURN answer = Odbc().SQLDriversW(environment_.get(), which, OdbcText(name),
                                                std::size(name) - 1, &length, nullptr, 0, nullptr);
    if (!SQL_SUCCEEDED(answer)) return false;
    if (platform::EqualNoCase(name, driver_name)) return true;
  }
}

ResultCode OdbcDriver::Open(const DriverParameters& parameters, const char16_t* password) {
  if (!Odbc()) return Fail(kSqlExecuteError, u"unixODBC is not installed");
  for (const char16_t* name : kPlainParameters) {
    if (parameters(name).find_first_of(u";{}") != std::u16string::npos)
      return Fail(kSqlExecuteError, std::u16string(name) + u" must hold no semicolon and no brace");
  }
  const PlainLocale locale;
  connection_.reset();
  environment_ = NewHandle<SQL_HANDLE_ENV>(nullptr);
  if (!environment_) return Fail(kSqlExecuteError, u"unixODBC cannot be started");
  Odbc().SQLSetEnvAttr(environment_.get(), SQL_ATTR_ODBC_VERSION, OdbcNumber(SQL_OV_ODBC3), 0);
  if (parameters(u"DSN").empty()) {
    const std::u16string name = parameters(u"DRIVER");
    if (name.empty()) return Fail(kSqlExecuteError, u"The connection names neither a DSN nor a DRIVER");
    if (!IsRegistered(name)) return Fail(kSqlExecuteError, u"No ODBC driver is registered as " + name);
  }
  std::u16string text = ConnectionText(parameters, password);
  const ResultCode result = Connect(text);
  explicit_bzero(text.data(), text.size() * sizeof(char16_t));
  return result;
}

ResultCode OdbcDriver::Connect(const std::u16string& text) {
  connection_ = NewHandle<SQL_HANDLE_DBC>(environment_.get());
  void* connection = connection_.get();
  if (!connection) return Fail(kOutOfMemory, {});
  Odbc().SQLSetConnectAttrW(connection, SQL_ATTR_LOGIN_TIMEOUT, OdbcNumber(kLogOnSeconds), 0);
  if (!SQL_SUCCEEDED(Odbc().SQLDriverConnectW(connection, nullptr, OdbcText(text.c_str()), SQL_NTS, nullptr,
                                              0, nullptr, SQL_DRIVER_NOPROMPT))) {
    return Fail(kSqlExecuteError, LastError(SQL_HANDLE_DBC, connection).text);
  }
  Odbc().SQLGetInfoW(connection, SQL_DBMS_VER, version_, sizeof version_ - sizeof *version_, nullptr);
  own_name_ = "connection " + std::to_string(reinterpret_cast<uintptr_t>(this));
  UseLocalTime();
  return kSuccess;
}

// Has the server use the local time zone, since users type, and the kernel stamps, local times. When it does
// not know that zone, it keeps its own.
void OdbcDriver::UseLocalTime() {
  const std::string zone = platform::GetTimeZoneName();
  if (zone.empty() || zone.find_first_of("'\\") != zone.npos) return;
  const auto setting =
      Prepare(SqlText(u"SELECT set_config('TimeZone','" + platform::Utf16(zone) + u"',FALSE)"));
  if (setting) setting->Step();
}

// ---- Transactions

bool OdbcDriver::SetAutocommit(bool on) {
  SQLPOINTER value = OdbcNumber(on ? SQL_AUTOCOMMIT_ON : SQL_AUTOCOMMIT_OFF);
  return SQL_SUCCEEDED(Odbc().SQLSetConnectAttrW(connection_.get(), SQL_ATTR_AUTOCOMMIT, value, 0));
}

ResultCode OdbcDriver::Begin() {
  if (is_lost_) return FailAsLost();
  if (in_transaction_) return Fail(kSqlExecuteError, u"A transaction has begun already");
  if (!SetAutocommit(false)) return Refuse(SQL_HANDLE_DBC, connection_.get());
  in_transaction_ = true;
  changes_at_begin_ = changes_;
  const ResultCode result = SetSavepoint(u"SAVEPOINT ZQ");
  if (result) End(SQL_ROLLBACK);
  return result;
}

ResultCode OdbcDriver::SetSavepoint(const char16_t* text) {
  const auto handle = NewHandle<SQL_HANDLE_STMT>(connection_.get());
  is_work_secured_ = Runs(handle.get(), text);
  return is_work_secured_ ? kSuccess : Refuse(SQL_HANDLE_STMT, handle.get());
}

ResultCode OdbcDriver::End(SQLSMALLINT how) {
  if (is_lost_) return FailAsLost();
  if (!std::exchange(in_transaction_, false)) return kSuccess;
  is_work_secured_ = false;
  // The ODBC driver returns success for a commit during which the connection died.
  const auto end = [&](SQLSMALLINT way) {
    return SQL_SUCCEEDED(Odbc().SQLEndTran(SQL_HANDLE_DBC, connection_.get(), way)) && !IsDead();
  };
  const ResultCode result = end(how) ? kSuccess : Refuse(SQL_HANDLE_DBC, connection_.get());
  if (is_lost_) {
    error_.is_outcome_unknown = how == SQL_COMMIT;
    return result;
  }
  // Going back to autocommit would commit what a failure has left.
  const bool has_ended = result == kSuccess || end(SQL_ROLLBACK);
  if (!has_ended || !SetAutocommit(true)) Lose();
  return result;
}

// Succeeds on a lost connection, too: the server takes back the work of one that it has lost.
ResultCode OdbcDriver::Rollback() {
  const ResultCode result = End(SQL_ROLLBACK);
  return is_lost_ ? kSuccess : result;
}

// Counts the rows that a statement has changed. One that tells of none may still have written through a
// trigger, and a transaction without changes is taken back: so the server is asked.
ResultCode OdbcDriver::CountChanges(uint64_t rows) {
  changes_ += rows;
  if (changes_ != changes_at_begin_) return kSuccess;
  const auto query = Prepare(SqlText(u"SELECT 1 WHERE txid_current_if_assigned() IS NOT NULL"));
  const ResultCode result = query ? query->Step() : kSqlExecuteError;
  if (result == kSuccess) ++changes_;
  return result == kNotFound ? kSuccess : result;
}

// ---- Preparing

void OdbcDriver::Adapt(SqlText& text, int32_t) const {
  text.DropInputNumbers();
  text.StoreToDateCalls();
  text.ByteaForBlob();
  text.EscapeNothingInLike();
}

// Returns why a text must not reach the server, which would run all the statements that it finds in it; or
// null.
const char16_t* ObjectionTo(const SqlText& text) {
  if (text.IsEmpty()) return u"The text holds no statement";
  if (text.HasUnknownQuoting()) return u"The text holds $$ or E' quotes, or a comment whose end is unclear";
  if (text.HasSecondStatement()) return u"The text holds more than one statement";
  const Purpose purpose = text.FindPurpose();  // one set after the driver's own would go with it
  const bool is_savepoint = purpose >= Purpose::kSavepoint && purpose <= Purpose::kRelease;
  return is_savepoint ? u"A server's connection has no savepoints" : nullptr;
}

std::unique_ptr<DriverStatement> OdbcDriver::Prepare(const SqlText& text) {
  if (const char16_t* objection = is_lost_ ? kLostText.data() : ObjectionTo(text)) {
    Fail(is_lost_ ? kSqlExecuteError : kSqlParseError, objection);
    return nullptr;
  }
  auto statement = Parse(text);
  return statement || is_lost_ ? std::move(statement) : ParseWithCasts(text);
}

// Prepares a refused text with casts of columns before LIKE. A UUID or the code of an enumeration has no
// LIKE, but its text does. A type that has one keeps it, such as one in which capitals don't count: a cast is
// taken off where the server takes the text without it.
std::unique_ptr<DriverStatement> OdbcDriver::ParseWithCasts(const SqlText& text) {
  std::vector<size_t> names = text.NamesBeforeLike();
  if (names.empty()) return nullptr;
  const auto parse = [&] {
    SqlText with_casts = text;
    for (size_t name : names) with_casts.CastToText(name);
    return Parse(with_casts);
  };
  const DbError refusal = error_;
  auto statement = parse();
  for (size_t i = names.size(); statement && names.size() > 1 && i-- > 0;) {
    const size_t name = names[i];
    names.erase(names.begin() + i);
    if (auto without = parse())
      statement = std::move(without);
    else
      names.insert(names.begin() + i, name);
  }
  if (is_lost_) return nullptr;
  if (!statement) error_ = refusal;
  return statement;
}

std::unique_ptr<DriverStatement> OdbcDriver::Parse(const SqlText& text) {
  const PlainLocale locale;
  if (SecureWork()) return nullptr;
  auto handle = NewHandle<SQL_HANDLE_STMT>(connection_.get());
  if (!handle) {
    Refuse(SQL_HANDLE_DBC, connection_.get());
    return nullptr;
  }
  auto statement = std::make_unique<OdbcStatement>(*this, std::move(handle), text);
  if (statement->Prepare(text.Sent()) == kSuccess) return statement;
  if (!is_lost_) error_.result = kSqlParseError;
  return nullptr;
}

OdbcStatement::OdbcStatement(OdbcDriver& driver, Handle<SQL_HANDLE_STMT> handle, const SqlText& text)
    : driver_(driver),
      purpose_(text.FindPurpose()),
      only_reads_(purpose_ == Purpose::kRead && !text.MayWrite()),
      inputs_(text.Inputs().size()),
      handle_(std::move(handle)) {
  for (uint32_t input : text.InputOfEachPlace()) places_.push_back({input});
}

// Prepares the text and describes its columns. Only the question for these makes the server look at the text.
ResultCode OdbcStatement::Prepare(const std::u16string& text) {
  SQLSMALLINT count = 0;
  if (!SQL_SUCCEEDED(Odbc().SQLPrepareW(handle_.get(), OdbcText(text.c_str()), SQL_NTS)) ||
      !SQL_SUCCEEDED(Odbc().SQLNumResultCols(handle_.get(), &count))) {
    return Refuse();
  }
  columns_.resize(count);
  SQLUSMALLINT number = 0;
  for (Column& column : columns_) {
    if (ResultCode result = Describe(++number, column)) return result;
  }
  return kSuccess;
}

// Asks for what is known of a column, one property after the other: SQLDescribeCol would make the server look
// up the definition of each table, and so would SQL_DESC_CONCISE_TYPE.
ResultCode OdbcStatement::Describe(SQLUSMALLINT number, Column& column) {
  constexpr SQLLEN kDayLength = 10, kMomentLength = 19;  // as texts
  char16_t name[128] = {};
  bool is_told = true;
  const auto ask = [&](SQLUSMALLINT what) {
    SQLSMALLINT length;
    SQLLEN number_told = 0;
    is_told &= SQL_SUCCEEDED(Odbc().SQLColAttributeW(handle_.get(), number, what, name,
                                                     sizeof name - sizeof *name, &length, &number_told));
    return number_told;
  };
  SQLLEN type = ask(SQL_DESC_TYPE), size = ask(SQL_DESC_LENGTH);
  if (type == SQL_DATETIME)
    type = size == kDayLength ? SQL_TYPE_DATE : size < kMomentLength ? SQL_TYPE_TIME : SQL_TYPE_TIMESTAMP;
  if (type == SQL_NUMERIC || type == SQL_DECIMAL) size = ask(SQL_DESC_PRECISION);
  const SQLLEN places = ask(SQL_DESC_SCALE);
  ask(SQL_DESC_NAME);
  if (!is_told) return Refuse();
  column.name = platform::Utf8(platform::UpperCase(name));  // the server has made it lower case
  column.Declare(type, size, places);
  const SQLRETURN answer = Odbc().SQLBindCol(handle_.get(), number, column.BufferType(), column.fetched,
                                             sizeof column.fetched, &column.size);
  return SQL_SUCCEEDED(answer) ? kSuccess : Refuse();
}

// Spells the type as ShapeOfColumn reads it.
void OdbcStatement::Column::Declare(SQLLEN type, SQLLEN precision, SQLLEN places) {
  static constexpr struct {
    SQLLEN type;
    const char* name;
    Form form;
  } kPlainTypes[] = {
      {SQL_BIT, "INTEGER", Form::kNumber},
      {SQL_TINYINT, "INTEGER", Form::kNumber},
      {SQL_SMALLINT, "INTEGER", Form::kNumber},
      {SQL_INTEGER, "INTEGER", Form::kNumber},
      {SQL_BIGINT, "BIGINT", Form::kNumber},
      {SQL_REAL, "REAL", Form::kNumber},
      {SQL_FLOAT, "REAL", Form::kNumber},
      {SQL_DOUBLE, "REAL", Form::kNumber},
      {SQL_TYPE_DATE, "DATE", Form::kText},
      {SQL_TYPE_TIME, "TIME", Form::kText},
      {SQL_TYPE_TIMESTAMP, "TIMESTAMP", Form::kText},
      {SQL_GUID, "VARCHAR(36)", Form::kUuid},
      {SQL_BINARY, "BLOB", Form::kBytes},
      {SQL_VARBINARY, "BLOB", Form::kBytes},
      {SQL_LONGVARBINARY, "BLOB", Form::kBytes},
  };
  for (const auto& plain : kPlainTypes) {
    if (plain.type != type) continue;
    declared_type = plain.name;
    form = plain.form;
    return;
  }
  form = type == SQL_NUMERIC || type == SQL_DECIMAL ? Form::kNumber : Form::kText;
  declared_type = (form == Form::kNumber ? "NUMERIC(" : "VARCHAR(") + std::to_string(precision);
  if (form == Form::kNumber && places > 0) declared_type.append(",").append(std::to_string(places));
  declared_type += ')';
}

// ---- Running

ResultCode OdbcStatement::Bind(uint32_t input, const DbValue& value) {
  Input& bound = inputs_[input - 1];
  bound.size = SQL_NULL_DATA;
  if (value.kind == DbValue::Kind::kBytes) {
    bound.data = value.bytes.data();
    bound.type = SQL_C_BINARY;
    bound.size = std::ssize(value.bytes);
    return kSuccess;
  }
  if (value.kind == DbValue::Kind::kText && value.bytes.find('\0') != value.bytes.npos)
    return driver_.Fail(kInvalidValue, u"The server cannot keep a text with a 0 character");
  if (value.kind != DbValue::Kind::kNull) {
    bound.text = platform::Utf16(value.kind == DbValue::Kind::kText ? value.bytes : NumberText(value));
    bound.size = static_cast<SQLLEN>(bound.text.size() * sizeof(char16_t));
  }
  bound.data = bound.text.data();
  bound.type = SQL_C_WCHAR;
  return kSuccess;
}

ResultCode OdbcStatement::BindPlaces() {
  SQLUSMALLINT number = 0;
  for (Place& place : places_) {
    ++number;
    Input& input = inputs_[place.input - 1];
    if (place.data == input.data && place.type == input.type) continue;
    const SQLRETURN answer =
        Odbc().SQLBindParameter(handle_.get(), number, SQL_PARAM_INPUT, input.type,
                                input.type == SQL_C_BINARY ? SQL_VARBINARY : SQL_WVARCHAR, 0, 0,
                                const_cast<void*>(input.data), 0, &input.size);
    if (!SQL_SUCCEEDED(answer)) return Refuse();
    place.data = input.data;
    place.type = input.type;
  }
  return kSuccess;
}

ResultCode OdbcStatement::Step() {
  if (driver_.IsLost()) return driver_.FailAsLost();
  const PlainLocale locale;
  try {
    if (ResultCode result = is_running_ ? kSuccess : Execute()) return result;
    return columns_.empty() ? kNotFound : Fetch();
  } catch (const std::bad_alloc&) {
    return driver_.Fail(kOutOfMemory, {});
  }
}

ResultCode OdbcStatement::Execute() {
  // The driver runs these itself, since it has to know of them.
  if (purpose_ == Purpose::kBegin) return driver_.Begin();
  if (purpose_ == Purpose::kCommit) return driver_.Commit();
  if (purpose_ == Purpose::kRollback) return driver_.Rollback();

  changes_ = 0;
  if (ResultCode result = BindPlaces()) return result;
  if (ResultCode result = driver_.SecureWork()) return result;
  const SQLRETURN answer = Odbc().SQLExecute(handle_.get());
  if (!SQL_SUCCEEDED(answer) && answer != SQL_NO_DATA) return Refuse();
  if (!only_reads_) driver_.NoteWork();
  is_running_ = !columns_.empty();
  if (!ChangesRows()) return kSuccess;
  SQLLEN rows = 0;
  if (answer != SQL_NO_DATA) Odbc().SQLRowCount(handle_.get(), &rows);
  changes_ = static_cast<uint32_t>(std::max<SQLLEN>(rows, 0));
  if (ResultCode result = driver_.CountChanges(changes_)) return result;
  return answer == SQL_NO_DATA ? kNotFound : kSuccess;
}

ResultCode OdbcStatement::Fetch() {
  const SQLRETURN answer = Odbc().SQLFetch(handle_.get());
  if (answer == SQL_NO_DATA) return kNotFound;
  if (!SQL_SUCCEEDED(answer)) return Refuse();
  for (Column& column : columns_) {
    if (column.size == SQL_NULL_DATA) {
      column.value = DbValue::Null();
    } else if (static_cast<size_t>(column.size) < sizeof column.fetched) {
      column.Take(column.fetched);
    } else if (ResultCode result = FetchLongValue(column)) {
      return result;
    }
  }
  return kSuccess;
}

ResultCode OdbcStatement::FetchLongValue(Column& column) {
  if (column.size < 0) return driver_.Fail(kSqlFetchError, u"The ODBC driver does not tell a value's length");
  const auto number = static_cast<SQLUSMALLINT>(&column - columns_.data() + 1);
  const SQLLEN units = column.size / 2 + 1;
  column.long_value.resize(units);
  if (Odbc().SQLGetData(handle_.get(), number, column.BufferType(), column.long_value.data(), units * 2,
                        &column.size) != SQL_SUCCESS) {
    return Refuse();
  }
  column.Take(column.long_value.data());
  return kSuccess;
}

// Takes over a fetched value. Numbers get the form that they have in a file.
void OdbcStatement::Column::Take(const char16_t* data) {
  const auto bytes = static_cast<size_t>(size);
  const auto length = static_cast<uint32_t>(bytes / sizeof(char16_t));
  if (form == Form::kBytes) {
    value = DbValue::Bytes({reinterpret_cast<const char*>(data), bytes});
    return;
  }
  if (form == Form::kNumber) {
    ReadInput(kFldDecimal, data, length, storage, value);
    return;
  }
  ReadExactText({data, length}, storage);
  // The ODBC driver writes UUIDs in capitals, the server doesn't: a text that refers to one would differ.
  if (form == Form::kUuid) std::ranges::transform(storage, storage.begin(), [](char c) { return c | 0x20; });
  value = DbValue::Text(storage);
}

void OdbcStatement::Reset() {
  if (std::exchange(is_running_, false)) Odbc().SQLFreeStmt(handle_.get(), SQL_CLOSE);
}

}  // namespace

std::unique_ptr<Driver> MakeOdbcDriver() { return std::make_unique<OdbcDriver>(); }

}  // namespace siblings
