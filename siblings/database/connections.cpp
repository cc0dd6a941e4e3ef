// Connections, their transactions and their errors.
//
// A transaction begins with the first statement that writes. The connection "has work" from the first change
// until commit or rollback; the engine can give a transaction up by itself, which ends the work too. Each
// time the current data connection has no work any more, the host is told.
#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <new>

#include "platform/desktop/desktop.h"
#include "platform/text.h"
#include "siblings/database.h"
#include "siblings/database/records.h"
#include "siblings/database/values.h"
#include "siblings/database/witness.h"
#include "siblings/tasks.h"
#include "zqkrnl/connection.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"

namespace siblings {
namespace {

constexpr size_t kMostIdleStatements = 64;
constexpr uint32_t kErrorTextSize = 256;

std::array<std::unique_ptr<DbInstance>, kMostInstances> instances;

// Returns the connection if it is open. Null stands for the repository.
_DbConnectS* OpenOrRepository(const DbInstance* instance, _DbConnectS* connection) {
  if (!instance) return nullptr;
  if (!connection) return instance->repository;
  return instance->IsOpen(connection) ? connection : nullptr;
}

_DbConnectS* OpenOrNull(_DbConnectS* connection) {
  DbInstance* instance = CurrentDbInstance();
  return instance && instance->IsOpen(connection) ? connection : nullptr;
}
_DbConnectS* LoggedOnOrNull(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  return open && open->logged_on ? open : nullptr;
}

// Ends the parts of the connection's work from `first` on.
void EndParts(_DbConnectS& connection, size_t first, bool is_committed) {
  for (size_t i = first; i < connection.work_parts.size(); ++i) {
    Work* work = connection.work_parts[i].work.get();
    if (!work) continue;
    work->is_committed = is_committed;
    work->is_lost = !is_committed;
  }
  connection.work_parts.resize(std::min(first, connection.work_parts.size()));
}

void EndWork(DbInstance& instance, _DbConnectS& connection, bool is_committed = false) {
  connection.lost_work |= connection.has_work && connection.driver->IsLost();
  const bool is_lost = connection.has_work && !is_committed;
  connection.lost_works += is_lost;
  connection.setbacks += is_lost;
  EndParts(connection, 0, is_committed);
  if (connection.has_work && &connection == instance.data) instance.work_ended = true;
  connection.has_work = false;
}

void CloseCursorsOf(DbInstance& instance, const _DbConnectS& connection) {
  for (auto& [handle, cursor] : instance.cursors) {
    if (cursor->connection == &connection) Abandon(instance, *cursor);
  }
}

void ForgetPassword(_DbConnectS& connection) {
  explicit_bzero(connection.password.data(), connection.password.size() * sizeof(char16_t));
}

void Close(DbInstance& instance, _DbConnectS& connection) {
  ForgetPassword(connection);
  CloseCursorsOf(instance, connection);
  if (const std::shared_ptr<JoinMemory> joins = instance.joins.lock()) joins->Forget();
  if (connection.logged_on && connection.driver->InTransaction()) connection.driver->Rollback();
  EndWork(instance, connection);
  if (instance.data == &connection) instance.data = nullptr;
  if (instance.repository == &connection) instance.repository = nullptr;
  std::erase_if(instance.connections, [&](const auto& known) { return known.get() == &connection; });
}

std::u16string EngineOf(const _DbConnectS& connection) {
  return std::u16string(connection.driver->EngineName()) + u" (" + connection.entry.connection_name + u")";
}

std::u16string_view DriverIdOf(const _CatEntryS& entry) {
  return {entry.driver_id, platform::wcsnlen(entry.driver_id, 8)};
}

// Returns the password for the database. It stands in the entry, unless the caller brings it. An entry's own
// password only guards the entry.
std::u16string_view DatabasePassword(const _CatEntryS& entry, const char16_t* given) {
  if (entry.password_type == kEntryPassword) return {};
  if (given && *given) return given;
  if (entry.password_type != kDatabasePassword) return {};
  return {entry.password, platform::wcsnlen(entry.password, std::size(entry.password))};
}

}  // namespace

std::unique_ptr<Driver> MakeDriver(std::u16string_view driver_id) {
  if (platform::EqualNoCase(driver_id, kDbmsKinds[kDbmsSqlite].driver_id)) return MakeSqliteDriver();
  if (platform::EqualNoCase(driver_id, kDbmsKinds[kDbmsOdbc].driver_id)) return MakeOdbcDriver();
  return nullptr;
}

// ---- Data instances

DbInstance* CurrentDbInstance() {
  uint32_t number = MisGetCurDataInstIdU();
  return number < instances.size() ? instances[number].get() : nullptr;
}

ResultCode DbInitTaskF(uint32_t instance) {
  instances[instance].reset(new (std::nothrow) DbInstance);
  return instances[instance] ? kSuccess : kOutOfMemory;
}

void DbCleanUpTaskV(uint32_t) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return;
  while (!instance->connections.empty()) Close(*instance, *instance->connections.back());
  instance->work_ended = false;
}

bool DbInstance::IsOpen(const _DbConnectS* connection) const {
  return std::ranges::any_of(connections, [=](const auto& known) { return known.get() == connection; });
}

WorkEndNotice::~WorkEndNotice() {
  if (!instance_ || !instance_->work_ended) return;
  instance_->work_ended = false;
  _MasterS* master = MisFindCurMasterP();
  if (master && master->main_window) platform::SendMessageW(master->main_window, DBM_COMMITSTATE, 0, 0);
}

// ---- Failures

DbFailurePointer MakeFailure(const _DbConnectS& connection, const PreparedSql* prepared,
                             const DbError& error) {
  auto failure = std::make_shared<DbFailure>();
  failure->error = error;
  // What became of the user's work stands first: of a long message only the beginning may be seen.
  if (error.is_outcome_unknown) {
    failure->error.text.insert(0, u"The commit was cut off: its outcome is unknown.\n");
  } else if (connection.has_work && !connection.driver->InTransaction()) {
    failure->error.text.insert(0, u"All uncommitted changes were taken back.\n");
  }
  if (connection.driver->IsLost()) failure->error.trouble = DbTrouble::kUnreachable;
  if (DbInstance* instance = CurrentDbInstance()) {
    const bool is_outside = failure->error.trouble != DbTrouble::kNone || error.result == kSqlExecuteError ||
                            error.result == kSqlFetchError;
    instance->last_failure = {.is_outside = is_outside,
                              .is_outcome_unknown = error.is_outcome_unknown,
                              .is_locked = error.trouble == DbTrouble::kLocked};
  }
  failure->engine = EngineOf(connection);
  if (prepared) {
    failure->given = prepared->text.Given();
    failure->sent = prepared->sent;
    if (error.position) {
      failure->given_position = static_cast<uint32_t>(prepared->text.GivenPlace(error.position - 1)) + 1;
    }
  }
  return failure;
}

// Tells the user in plain words. Returns false when the statement and the engine's words are to be shown
// instead, as a host with a function of its own wants them in any case.
static bool TellTrouble(DbTrouble trouble) {
  if (trouble == DbTrouble::kNone) return false;
  struct Text {
    const char16_t *french, *other;
  };
  static constexpr Text kTexts[] = {
      {},
      {u"Quelqu'un d'autre est en train de modifier les mêmes données. Réessayez dans un instant.",
       u"Somebody else is changing the same data. Try again in a moment."},
      {u"Le disque de la base de données est plein : rien ne peut être enregistré. Faites de la place, ou "
       u"demandez à la personne qui s'occupe de l'ordinateur, puis réessayez.",
       u"The disk of the database is full: nothing can be saved. Make room there, or ask whoever looks after "
       u"the computer, and then try again."},
      {u"La base de données n'est pas accessible. Réessayez dans un instant. Si cela dure, demandez à la "
       u"personne qui s'en occupe.",
       u"The database can't be reached. Try again in a moment. If that goes on, ask whoever looks after it."},
      {u"Le fichier de la base de données a été supprimé, déplacé ou remplacé pendant que ce programme "
       u"l'utilisait : rien n'est enregistré. Demandez à la personne qui s'en occupe, et relancez le "
       u"programme.",
       u"The database's file was deleted, moved or replaced while this program used it: nothing is saved. "
       u"Ask "
       u"whoever looks after it, and start the program anew."},
      {u"Le fichier de la base de données est endommagé. Cessez de l'utiliser, et demandez à la personne qui "
       u"s'en occupe de remettre une copie.",
       u"The database's file is damaged. Stop using it, and ask whoever looks after it to put back a copy."},
  };
  PrgDbErrorFunc host_function = nullptr;
  void* context = nullptr;
  PrgGetRedirectFuncV(nullptr, nullptr, nullptr, &host_function, nullptr, &context);
  if (host_function) return false;
  const Text& text = kTexts[static_cast<size_t>(trouble)];
  MboxDispMBoxU(PrgGetFullNamePsz(), EnvGetCurLangU() == 1 ? text.french : text.other, kIconExclamation);
  return true;
}

void ShowFailure(const DbFailure& failure, int32_t report) {
  if (report == kReportNever || failure.error.result == kAlreadyShown) return;
  DbInstance* instance = CurrentDbInstance();
  if (instance) instance->last_failure.is_told = true;
  std::u16string message = failure.error.text;
  if (message.empty()) {
    char16_t text[kErrorTextSize] = u"";  // not every code has one
    ErrGetErrTextFromErrCodeF(failure.error.result, text, kErrorTextSize - 1);
    message = text;
  }
  if (db_witness) {
    db_witness->SeeError({report, failure.error.result, failure.error.code, failure.given_position, message,
                          failure.given, failure.sent});
  }
  if (TellTrouble(failure.error.trouble)) {
    if (instance) instance->last_failure.is_explained = true;
    return;
  }
  ErrOpenDbErrDlgV(report, failure.error.code, failure.given_position, message.data(), failure.given.c_str(),
                   failure.sent.c_str(), failure.engine.c_str());
}

LastFailure LastDatabaseFailure() {
  const DbInstance* instance = CurrentDbInstance();
  return instance ? instance->last_failure : LastFailure();
}

bool HasRowIds(_DbConnectS* connection, const char16_t* table) {
  _DbConnectS* open = LoggedOnOrNull(connection);
  return open && DbConnCapsU(open) & kDbRowIds && open->driver->HasRowIds(table);
}

// ---- Transactions

static const DbError kLostWork = {kSqlExecuteError, 0,
                                  u"An earlier failure has taken back all uncommitted changes"};

std::optional<DbError> BeginWrite(DbInstance& instance, _DbConnectS& connection, bool& began) {
  began = false;
  // What follows lost changes must not be kept without them.
  if (connection.lost_work) return kLostWork;
  if (!ReadAhead(instance, connection)) return connection.failure->error;
  if (connection.driver->InTransaction()) return std::nullopt;

  // Only one connection can change a file. When the other one belongs to this thread, waiting is in vain.
  for (const auto& other : instance.connections) {
    bool blocks = other->logged_on && other.get() != &connection && other->driver->InTransaction() &&
                  other->driver->Database() == connection.driver->Database();
    if (!blocks) continue;
    std::u16string text = std::u16string(u"The connection ") + other->entry.connection_name +
                          u" holds uncommitted changes in the same database";
    return DbError{kSqlExecuteError, 0, text};
  }
  if (connection.driver->Begin()) return connection.driver->error();
  began = true;
  return std::nullopt;
}

ReadBeforeWrite::ReadBeforeWrite(_DbConnectS* connection) : connection_(connection) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance || !instance->IsOpen(connection)) return;
  const std::optional<DbError> refused = BeginWrite(*instance, *connection, began_);
  if (!refused) return;
  connection->failure = MakeFailure(*connection, nullptr, *refused);
  result_ = refused->result;
}

ReadBeforeWrite::~ReadBeforeWrite() {
  DbInstance* instance = CurrentDbInstance();
  if (!began_ || !instance || !instance->IsOpen(connection_) || connection_->has_work) return;
  if (connection_->driver->InTransaction()) EndWrite(*instance, *connection_, {.began = true});
}

bool ComeBack(_DbConnectS& connection) {
  // A silent server holds up each attempt for many seconds, and a save runs many statements: only the first
  // of them waits.
  using Clock = std::chrono::steady_clock;
  constexpr Clock::duration kMostPause = std::chrono::seconds(1);
  const Clock::time_point start = Clock::now();
  if (!connection.driver->IsLost() || connection.has_work || start < connection.next_attempt) return false;
  std::shared_ptr<Driver> driver = MakeDriver(DriverIdOf(connection.entry));
  if (driver->Open(connection.Parameters(), connection.password.c_str())) {
    const Clock::time_point end = Clock::now();
    connection.next_attempt = end + std::min(end - start, kMostPause);
    return false;
  }
  connection.idle.clear();
  connection.driver = std::move(driver);
  return true;
}

void EndWrite(DbInstance& instance, _DbConnectS& connection, const WriteEnd& end) {
  if (!connection.driver->InTransaction()) {
    // The engine gave the transaction up, or the text ended it.
    connection.lost_work |= connection.has_work && end.result != kSuccess && end.result != kNotFound;
    EndWork(instance, connection, end.has_committed);
  } else if (end.has_changed) {
    connection.has_work = true;
  } else if (end.began) {
    connection.driver->Rollback();
  }
}

void FollowSavepoint(_DbConnectS& connection, const SqlText& text) {
  const SqlText::Purpose purpose = text.FindPurpose();
  if (purpose < SqlText::Purpose::kSavepoint || purpose > SqlText::Purpose::kRelease) return;
  const std::u16string name = text.Savepoint();
  std::vector<_DbConnectS::WorkPart>& parts = connection.work_parts;
  if (purpose == SqlText::Purpose::kSavepoint) {
    parts.push_back({name, nullptr});
    return;
  }
  size_t first = parts.size();
  while (first > 0 && !platform::EqualNoCase(parts[first - 1].savepoint, name)) --first;
  if (first == 0) return;
  if (purpose == SqlText::Purpose::kRelease) {
    for (size_t i = first - 1; i < parts.size(); ++i) parts[i].savepoint.clear();
  } else {
    ++connection.setbacks;
    EndParts(connection, first - 1, false);
    parts.push_back({name, nullptr});  // the savepoint stays
  }
}

// Returns whether the driver still holds a transaction that should have ended. What could not be taken back
// must not be committed later.
static bool IsHeldByDriver(const _DbConnectS& connection) {
  return connection.driver->InTransaction() && !connection.driver->IsLost();
}

// Commits or rolls back, as the operation says.
static ResultCode EndTransaction(_DbConnectS* connection, DbOperation operation) {
  DbInstance* instance = CurrentDbInstance();
  WorkEndNotice notice(instance);
  _DbConnectS* open = OpenOrRepository(instance, connection);
  if (!open) return kBadHandle;
  if (open->lost_work && operation == DbOperation::kCommit) {
    open->lost_work = IsHeldByDriver(*open);
    open->failure = MakeFailure(*open, nullptr, kLostWork);
    return kSqlExecuteError;
  }
  if (!open->logged_on || !(open->driver->InTransaction() || open->driver->IsLost())) {
    open->lost_work = false;
    return kSuccess;
  }
  if (!ReadAhead(*instance, *open)) {
    if (operation == DbOperation::kCommit) return open->failure->error.result;
    if (!open->driver->InTransaction()) return kSuccess;
  }
  auto planned = db_witness ? db_witness->TakePlannedFailure(operation) : std::nullopt;
  if (planned && planned->loses_transaction) open->driver->Rollback();
  ResultCode result = planned                             ? planned->error.result
                      : operation == DbOperation::kCommit ? open->driver->Commit()
                                                          : open->driver->Rollback();
  if (result) open->failure = MakeFailure(*open, nullptr, planned ? planned->error : open->driver->error());
  if (!open->driver->InTransaction())
    EndWork(*instance, *open, operation == DbOperation::kCommit && result == kSuccess);
  open->lost_work = operation == DbOperation::kRollback && IsHeldByDriver(*open);
  if (db_witness) db_witness->SeeCall({operation, open, {}, {}, result, 0});
  return result;
}

}  // namespace siblings

using namespace siblings;

constinit DbWitness* siblings::db_witness = nullptr;

DriverParameters _DbConnectS::Parameters() const {
  return [this](const char16_t* name) {
    char16_t value[512];
    return std::u16string(DbParGetF(&entry, name, value, 511) == kSuccess ? value : u"");
  };
}

std::shared_ptr<const Work> siblings::PresentWork(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  if (!open || !open->has_work) return nullptr;
  if (open->work_parts.empty()) open->work_parts.emplace_back();
  std::shared_ptr<Work>& work = open->work_parts.back().work;
  if (!work) work = std::make_shared<Work>();
  return work;
}

uint64_t siblings::CountLostWorks(_DbConnectS* connection) {
  const _DbConnectS* open = OpenOrNull(connection);
  return open ? open->lost_works : 0;
}

uint64_t siblings::CountSetbacks(_DbConnectS* connection) {
  const _DbConnectS* open = OpenOrNull(connection);
  return open ? open->setbacks : 0;
}

// ---- Idle statements

std::unique_ptr<PreparedSql> _DbConnectS::TakeStatement(std::u16string_view text, uint32_t most_rows) {
  auto found = std::find_if(idle.rbegin(), idle.rend(), [=](const auto& prepared) {
    return prepared->text.Given() == text && prepared->most_rows == most_rows;
  });
  if (found == idle.rend()) return nullptr;
  std::unique_ptr<PreparedSql> prepared = std::move(*found);
  idle.erase(std::next(found).base());
  return prepared;
}

void _DbConnectS::KeepStatement(std::unique_ptr<PreparedSql> prepared) {
  if (prepared->lists_all_columns || !IsCurrent(*prepared)) return;
  if (idle.size() == kMostIdleStatements) idle.erase(idle.begin());
  idle.push_back(std::move(prepared));
}

void DbConnFreeCacheV(_DbConnectS* connection) {
  if (_DbConnectS* open = OpenOrNull(connection)) open->idle.clear();
}

// ---- Current connections

_DbConnectS* DbDataConnH() {
  DbInstance* instance = CurrentDbInstance();
  return instance ? instance->data : nullptr;
}

_DbConnectS* DbVltConnH() {
  DbInstance* instance = CurrentDbInstance();
  return instance ? instance->repository : nullptr;
}

void DbSetDataConnV(_DbConnectS* connection) {
  if (DbInstance* instance = CurrentDbInstance()) instance->data = OpenOrNull(connection);
}

void DbSetVltConnV(_DbConnectS* connection) {
  if (DbInstance* instance = CurrentDbInstance()) instance->repository = OpenOrNull(connection);
}

_DbConnectS* DbConnNextH(_DbConnectS* connection) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return nullptr;
  auto next = instance->connections.begin();
  if (connection) {
    next =
        std::ranges::find(instance->connections, connection, [](const auto& known) { return known.get(); });
    if (next != instance->connections.end()) ++next;
  }
  return next == instance->connections.end() ? nullptr : next->get();
}

// ---- Opening and closing

_DbConnectS* DbConnOpenH(const char16_t* catalog_name, uint32_t type_mask, ResultCode* status) {
  _CatEntryS entry{};
  ResultCode result =
      EnvAskConnectInfoF(MisGetFatherWndH(), EnvGetCurLangU(), catalog_name, &entry, nullptr, type_mask);
  if (status) *status = result;
  _DbConnectS* connection = result == kSuccess ? DbConnMakeH(&entry, nullptr) : nullptr;
  explicit_bzero(&entry, sizeof entry);
  return connection;
}

_DbConnectS* DbConnMakeH(const _CatEntryS* entry, const char16_t* password) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance || !entry) return nullptr;
  const std::u16string_view driver_id = DriverIdOf(*entry);
  std::unique_ptr<Driver> driver = MakeDriver(driver_id);
  if (!driver) {
    DbFailure failure;
    failure.error = {kNotSupported, 0, u"There is no database driver \"" + std::u16string(driver_id) + u"\""};
    ShowFailure(failure, kReportAlways);
    return nullptr;
  }
  auto connection = std::make_unique<_DbConnectS>();
  connection->entry = *entry;
  std::ranges::fill(connection->entry.password, u'\0');
  connection->entry.connection_name[16] = 0;
  connection->entry.micro_repository_paths[255] = 0;
  platform::_wcsupr(connection->entry.connection_name, 17);
  connection->password = DatabasePassword(*entry, password);
  connection->driver = std::move(driver);
  connection->idle.reserve(kMostIdleStatements);  // so that closing a cursor needs no memory
  instance->connections.push_back(std::move(connection));
  return instance->connections.back().get();
}

ResultCode DbConnLogOnF(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  if (!open) return kBadHandle;
  if (open->logged_on) return kSuccess;
  ResultCode result = open->driver->Open(open->Parameters(), open->password.c_str());
  open->logged_on = result == kSuccess;
  if (result == kSuccess) return kSuccess;
  DbFailurePointer failure = open->failure = MakeFailure(*open, nullptr, open->driver->error());
  ShowFailure(*failure, kReportAlways);
  return result;
}

ResultCode DbConnCloseF(_DbConnectS* connection) {
  DbInstance* instance = CurrentDbInstance();
  WorkEndNotice notice(instance);
  _DbConnectS* open = OpenOrNull(connection);
  if (!open) return kBadHandle;
  Close(*instance, *open);
  return kSuccess;
}

bool DbConnIsValidB(_DbConnectS* connection) { return LoggedOnOrNull(connection); }

// ---- Facts about a connection

const char16_t* DbConnNamePsz(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  return open ? open->entry.connection_name : u"";
}

const char16_t* DbConnMVltPathPsz(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  if (!open) return nullptr;
  const char16_t* paths = open->entry.micro_repository_paths;
  return std::u16string_view(paths).find_first_not_of(u' ') == std::u16string_view::npos ? nullptr : paths;
}

const char16_t* DbConnEnginePsz(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  return open ? open->driver->EngineName() : u"";
}

const char16_t* DbConnVersionPsz(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  return open ? open->driver->EngineVersion() : u"";
}

uint32_t DbConnCapsU(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  if (!open) return 0;
  const auto planned = db_witness ? db_witness->AnswersOf(open).capabilities : std::nullopt;
  return planned ? *planned : open->driver->Capabilities();
}

int32_t DbConnKindI(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  if (!open) return -1;
  const auto planned = db_witness ? db_witness->AnswersOf(open).kind : std::nullopt;
  return planned ? *planned : open->driver->Kind();
}

uint32_t DbConnRowIdSizeU(_DbConnectS* connection) { return OpenOrNull(connection) ? kRowIdSize : 0; }

uint32_t DbConnLastRowIdU(_DbConnectS* connection, const char16_t* table, char16_t* buffer, uint32_t size) {
  if (!buffer) return 0;
  std::fill_n(buffer, size, u' ');
  _DbConnectS* open = LoggedOnOrNull(connection);
  if (!open || (db_witness && db_witness->AnswersOf(open).hides_row_ids)) return 0;
  int64_t id = open->driver->LastRowId(table);
  char16_t text[24];
  auto length = static_cast<uint32_t>(platform::FormatText(text, 24, u"%I64d", id));
  if (id == 0 || length > size) return 0;
  std::copy_n(text, length, buffer);
  return length;
}

// The engines take every name as it is.
bool DbConnIsNameCnvB(_DbConnectS*, const char16_t*) { return false; }

void DbConnCnvNameF(_DbConnectS*, const char16_t* name, char16_t* buffer, uint32_t size) {
  if (buffer && size > 0) platform::CopyCut(buffer, size, platform::TextOrEmpty(name));
}

uint32_t DbConnCnvExtraU(_DbConnectS*) { return 0; }

void DbConnBeforeErrV(_DbConnectS*) {}

bool DbConnIsNoRowOkB(_DbConnectS*) { return false; }

// ---- Transactions

bool DbConnIsWorkB(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrRepository(CurrentDbInstance(), connection);
  return open && open->has_work;
}

ResultCode DbConnCommitF(_DbConnectS* connection) { return EndTransaction(connection, DbOperation::kCommit); }
ResultCode DbConnRollbackF(_DbConnectS* connection) {
  return EndTransaction(connection, DbOperation::kRollback);
}

// A SELECT is released with its last row, so that nothing is left to end.
void DbConnEndWorkV(_DbConnectS*) {}

// ---- The last error

void DbConnErrTxtV(_DbConnectS* connection, char16_t* buffer) {
  if (!buffer) return;
  _DbConnectS* open = OpenOrNull(connection);
  platform::CopyCut(buffer, kErrorTextSize, open && open->failure ? open->failure->error.text : u"");
}

int32_t DbConnErrCodeI(_DbConnectS* connection) {
  _DbConnectS* open = OpenOrNull(connection);
  return open && open->failure ? open->failure->error.code : 0;
}

void DbConnErrPosV(_DbConnectS* connection, uint32_t* given, uint32_t* sent) {
  _DbConnectS* open = OpenOrNull(connection);
  const DbFailure* failure = open ? open->failure.get() : nullptr;
  if (given) *given = failure ? failure->given_position : 0;
  if (sent) *sent = failure ? failure->error.position : 0;
}
