// Cursors: open SQL statements with inputs and outputs at addresses of their callers.
//
//   open       the text is prepared, or taken from the connection's idle statements
//   execute    inputs are read; a statement that writes runs to its end, a SELECT up to its first row
//   fetch      hands a row out and moves on at once, so that the last row releases the SELECT
//
// A statement that writes, a commit and a rollback first read the rest of all running SELECTs on the database
// into memory: a list that is being read neither sees what is written meanwhile nor stands in its way.
#include <algorithm>
#include <charconv>
#include <cstring>
#include <new>
#include <utility>

#include "platform/code_page.h"
#include "platform/reserve.h"
#include "platform/text.h"
#include "siblings/database.h"
#include "siblings/database/joins.h"
#include "siblings/database/records.h"
#include "siblings/database/values.h"
#include "siblings/database/witness.h"
#include "zqkrnl/fldcut.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/kxgrp.h"

using namespace siblings;

using Rows = _FVSqlS::Rows;

namespace {

constexpr uint32_t kNullIndicator = 2, kTextClass = 3;
constexpr size_t kMostJoinBytes = 1 << 20;  // some thousand rows

_FVSqlS* LiveOrNull(const DbInstance* instance, _FVSqlS* cursor) {
  if (!instance) return nullptr;
  auto found = instance->cursors.find(cursor);
  return found != instance->cursors.end() && cursor->connection ? cursor : nullptr;
}

// ---- Failures

ResultCode Refuse(_FVSqlS& cursor, const DbError& error) {
  cursor.failure = cursor.connection->failure = MakeFailure(*cursor.connection, cursor.prepared.get(), error);
  return error.result;
}

// Returns the failure to tell when memory has run out; it needs none itself.
DbFailurePointer LackOfMemory() {
  static const DbFailure failure = {{kOutOfMemory, 0, {}}, {}, {}, 0, {}};
  return {DbFailurePointer(), &failure};
}

// Runs a step that may need much memory, since it copies values. Without memory the cursor gets that failure.
ResultCode RefuseWithoutMemory(_FVSqlS& cursor, ResultCode (*step)(_FVSqlS&)) {
  try {
    return step(cursor);
  } catch (const std::bad_alloc&) {
    cursor.failure = cursor.connection->failure = LackOfMemory();
    return kOutOfMemory;
  }
}

std::optional<DbPlannedFailure> Planned(DbOperation operation) {
  return db_witness ? db_witness->TakePlannedFailure(operation) : std::nullopt;
}

void Log(DbOperation operation, const _FVSqlS& cursor, ResultCode result) {
  if (!db_witness) return;
  db_witness->SeeCall({operation, cursor.connection, cursor.prepared->text.Given(), cursor.prepared->sent,
                       result, cursor.row_count});
}

// ---- Opening

// Prepares a text. Returns null when it is refused, with the reason in the connection's last failure.
std::unique_ptr<PreparedSql> Prepare(DbInstance& instance, _DbConnectS& connection, std::u16string_view text,
                                     uint32_t most_rows = 0) {
  auto planned = Planned(DbOperation::kOpen);
  platform::ExpectMemory(64 * 1024);  // for the engine, which takes nothing of the reserve by itself
  ComeBack(connection);
  if (!planned && !connection.driver->IsLost()) {
    if (auto idle = connection.TakeStatement(text, most_rows)) return idle;
  }
  auto prepared = std::make_unique<PreparedSql>(PreparedSql{SqlText(text), {}, {}, {}});
  prepared->most_rows = most_rows;
  if (most_rows) prepared->text.LimitRows(most_rows);
  connection.driver->Adapt(prepared->text, DbConnKindI(&connection));
  prepared->sent = prepared->text.Sent();
  if (!planned) prepared->statement = connection.driver->Prepare(prepared->text);
  if (!planned && !prepared->statement && ComeBack(connection))
    prepared->statement = connection.driver->Prepare(prepared->text);
  prepared->driver = connection.driver;
  if (!prepared->statement) {
    const DbError& error = planned ? planned->error : connection.driver->error();
    connection.failure = MakeFailure(connection, prepared.get(), error);
    EndWrite(instance, connection, {error.result});  // the connection may be lost
    if (db_witness) {
      db_witness->SeeCall(
          {DbOperation::kOpen, &connection, prepared->text.Given(), prepared->sent, error.result, 0});
    }
    return nullptr;
  }
  prepared->lists_all_columns = std::ranges::any_of(prepared->text.Columns(), &SqlText::Column::all);
  return prepared;
}

// ---- Running

ResultCode BindInput(_FVSqlS* cursor, const char16_t* name, uint32_t type, const void* buffer,
                     uint32_t length, bool is_exact) {
  _FVSqlS* live = LiveCursor(cursor);
  if (!live) return kBadHandle;
  if (auto planned = Planned(DbOperation::kBind)) return Refuse(*live, planned->error);
  uint32_t input = name ? live->prepared->text.FindInput(name) : 0;
  if (input == 0 || !buffer) return kBadParameter;
  // A SELECT that is still being read goes on with the value that it has.
  _FVSqlS::Input& bound = live->inputs[input - 1];
  bound.buffer = buffer;
  bound.type = type;
  bound.length = length;
  bound.is_exact = is_exact;
  bound.field = nullptr;
  bound.value_of = nullptr;
  bound.is_invalid = false;
  bound.whole.reset();
  return kSuccess;
}

// Returns the whole value, packed, of an input whose buffer holds only a part, and an empty text when nobody
// knows the rest. It returns nothing when the buffer holds all of it.
std::optional<std::string_view> WholeOf(const _FVSqlS::Input& input) {
  if (input.whole) return *input.whole;
  uint32_t size = 0;
  const void* whole = input.value_of ? FldGetWholeDbValP(input.value_of, &size) : nullptr;
  if (!whole) return std::nullopt;
  return std::string_view(static_cast<const char*>(whole), size);
}

// Returns what a column that takes no NULL gets for an empty value: "", or the zeros that a field without raw
// data holds.
DbValue BlankOf(const _FVSqlS::Input& input) {
  if (input.type != kFldRaw) return DbValue::Text("");
  return DbValue::Bytes({static_cast<const char*>(input.buffer), input.length});
}

// Lets go of a SELECT that the engine is running.
void Release(DbInstance& instance, _FVSqlS& cursor) {
  cursor.prepared->statement->Reset();
  std::erase(instance.reading, &cursor);
}

void StopReading(DbInstance& instance, _FVSqlS& cursor) {
  if (cursor.rows == Rows::kEngine) Release(instance, cursor);
  cursor.buffer.Clear();
  cursor.end_failure = nullptr;
  cursor.rows = Rows::kNone;
}

// Hands the caller's inputs to the engine, as they are now.
ResultCode ReadInputs(_FVSqlS& cursor) {
  DriverStatement& statement = *cursor.prepared->statement;
  for (uint32_t i = 0; i < cursor.inputs.size(); ++i) {
    _FVSqlS::Input& input = cursor.inputs[i];
    const std::u16string& name = cursor.prepared->text.Inputs()[i];
    if (!input.buffer) return Refuse(cursor, {kSqlBindError, 0, u"Nothing is bound to :" + name});
    if (input.is_invalid && statement.Writes())
      return Refuse(cursor, {kAlreadyShown, 0, u"The field of :" + name + u" holds no valid value"});
    DbValue value;
    const std::optional<std::string_view> whole = WholeOf(input);
    if (whole) {
      if (whole->empty()) {
        return Refuse(cursor,
                      {kValueTruncated, 0,
                       u"Not all of the value of :" + name + u" is known here. Enter it, or read it again."});
      }
      input.storage = *whole;
      value = UnpackValue(input.storage);
    } else if (input.is_exact) {
      value = ReadExactText({static_cast<const char16_t*>(input.buffer), input.length}, input.storage);
    } else if (ResultCode result = ReadInput(input.type, input.buffer, input.length, input.storage, value,
                                             cursor.connection->driver->BindsLong(input.type))) {
      return Refuse(cursor, {result, 0, u"Invalid value of :" + name});
    }
    const bool lacks_raw_data =
        input.type == kFldRaw && input.value_of && !whole && statement.Writes() && IsNoData(value.bytes);
    if (lacks_raw_data) value = DbValue::Null();
    input.is_blank = lacks_raw_data || (value.kind == DbValue::Kind::kNull && input.type != kFldRaw &&
                                        DbTypeClassU(input.type) == kTextClass);
    if (input.is_blank && cursor.prepared->inputs_without_null.contains(i)) value = BlankOf(input);
    // A SELECT still reads its inputs when the caller's buffer has other contents already: it gets a copy.
    if (value.kind == DbValue::Kind::kBytes && !statement.Writes() && !whole) {
      input.storage = value.bytes;
      value.bytes = input.storage;
    }
    if (statement.Bind(i + 1, value)) return Refuse(cursor, cursor.prepared->driver->error());
    if (!cursor.join_key) continue;
    const std::string packed = PackValue(value);  // begins with no digit, so that the size ends there
    cursor.join_key->append(std::to_string(packed.size())).append(packed);
  }
  return kSuccess;
}

// Copies the engine's row into the buffer. Without memory the cursor's rows end here, with that failure.
bool BufferRow(_FVSqlS& cursor) {
  if (cursor.end_failure) return false;
  cursor.prepared->statement->ReadRow(cursor.row.data());
  if (!cursor.buffer.Add(cursor.row)) cursor.end_failure = LackOfMemory();
  return !cursor.end_failure;
}

// Runs a statement again that was refused because a column takes no NULL. Blank texts are sent as NULL; here
// one after the other is sent as "" instead. That has helped when the engine no longer complains, or
// complains about another column. Otherwise the input goes back to NULL: a column of UUIDs or days takes no
// "" either. What has helped is remembered with the statement's text, since on a server each try uses up a
// number of the key.
ResultCode StepWithEmptyTexts(_FVSqlS& cursor, DbError& complaint) {
  DriverStatement& statement = *cursor.prepared->statement;
  const Driver& driver = *cursor.connection->driver;
  std::set<uint32_t>& without_null = cursor.prepared->inputs_without_null;
  complaint = driver.error();
  for (uint32_t i = 0; i < cursor.inputs.size(); ++i) {
    if (!cursor.inputs[i].is_blank || without_null.contains(i)) continue;
    statement.Reset();
    if (statement.Bind(i + 1, BlankOf(cursor.inputs[i]))) return kInvalidValue;
    const ResultCode result = statement.Step();
    const DbError& next = driver.error();
    const bool has_helped = result != kInvalidValue || (next.text != complaint.text && !next.names.empty());
    if (has_helped) without_null.insert(i);
    if (result != kInvalidValue) return result;
    if (has_helped) {
      complaint = next;
      continue;
    }
    statement.Reset();
    if (statement.Bind(i + 1, DbValue::Null())) return kInvalidValue;
  }
  return kInvalidValue;
}

ResultCode RunWriting(DbInstance& instance, _FVSqlS& cursor) {
  _DbConnectS& connection = *cursor.connection;
  DriverStatement& statement = *cursor.prepared->statement;
  bool began;
  if (auto refused = BeginWrite(instance, connection, began)) return Refuse(cursor, *refused);
  uint64_t changes_before = connection.driver->TotalChanges();
  ResultCode result = statement.Step();
  DbError complaint;
  if (result == kInvalidValue) result = StepWithEmptyTexts(cursor, complaint);
  for (; result == kSuccess; result = statement.Step()) BufferRow(cursor);
  bool done = result == kNotFound;
  connection.writer = &cursor;
  connection.serial_of_writer = cursor.serial;
  if (!done) {
    cursor.prepared->has_failed = true;
    cursor.buffer.Clear();
    Refuse(cursor, result == complaint.result ? complaint : cursor.prepared->driver->error());
  }
  cursor.row_count = done ? statement.Changes() : 0;
  bool changes_tables = done && !statement.ChangesRows();
  // What the triggers of a failed statement changed is counted, although it was undone.
  bool changed = changes_tables || (done && connection.driver->TotalChanges() != changes_before);
  statement.Reset();
  if (changes_tables) connection.idle.clear();  // the engine must judge known texts anew
  EndWrite(instance, connection, {.result = result, .began = began, .has_changed = changed});
  cursor.rows = Rows::kBuffered;
  return done ? kSuccess : result;
}

// Moves a SELECT to its next row, and releases it after the last one. A failure waits for the fetch that
// reaches it.
ResultCode Advance(DbInstance& instance, _FVSqlS& cursor) {
  ResultCode result = cursor.prepared->statement->Step();
  if (result == kSuccess) return kSuccess;
  _DbConnectS& connection = *cursor.connection;
  if (result != kNotFound) {
    cursor.prepared->has_failed = true;
    cursor.end_failure = MakeFailure(connection, cursor.prepared.get(), cursor.prepared->driver->error());
    if (connection.has_work && !connection.driver->InTransaction()) connection.failure = cursor.end_failure;
  }
  Release(instance, cursor);
  cursor.rows = Rows::kNone;
  // COMMIT and ROLLBACK end the transaction, and so do some failures.
  const bool is_committed = result == kNotFound && cursor.outputs.empty() && cursor.prepared->text.IsCommit();
  EndWrite(instance, connection, {.result = result, .has_committed = is_committed});
  return result;
}

// Moves the rows that a SELECT has left into its buffer. Returns false when memory ended before they did.
bool ReadRest(DbInstance& instance, _FVSqlS& cursor) {
  while (cursor.rows == Rows::kEngine && BufferRow(cursor)) Advance(instance, cursor);
  const bool is_whole = cursor.rows != Rows::kEngine;
  if (!is_whole) Release(instance, cursor);
  cursor.rows = Rows::kBuffered;
  return is_whole;
}

ResultCode RunReading(DbInstance& instance, _FVSqlS& cursor) {
  // Without columns it is COMMIT, ROLLBACK or the like.
  if (cursor.outputs.empty()) ReadAhead(instance, *cursor.connection);
  cursor.rows = Rows::kEngine;
  instance.reading.push_back(&cursor);
  if (std::exchange(instance.reader, cursor.connection) != cursor.connection) ++instance.reader_changes;
  ResultCode result = Advance(instance, cursor);
  if (!cursor.end_failure) return kSuccess;
  cursor.failure = cursor.connection->failure = cursor.end_failure;
  return result;
}

// Runs a join, unless its row is remembered. Nobody fetches more than the first row.
ResultCode RunRemembered(DbInstance& instance, _FVSqlS& cursor, JoinMemory& memory) {
  if (const RowBuffer* found = memory.Find(*cursor.join_key)) {
    cursor.buffer = *found;
    cursor.rows = Rows::kBuffered;
    return kSuccess;
  }
  if (ResultCode result = RunReading(instance, cursor)) return result;
  if (cursor.rows == Rows::kEngine) {
    BufferRow(cursor);
    Release(instance, cursor);
    cursor.rows = Rows::kBuffered;
  }
  if (!cursor.end_failure) memory.Keep(*cursor.join_key, cursor.buffer);
  return kSuccess;
}

// Gives the cursor another statement of its text, in which a "*" may stand for other columns by now. Returns
// the former one.
std::unique_ptr<PreparedSql> Exchange(_FVSqlS& cursor, std::unique_ptr<PreparedSql> prepared) {
  std::swap(cursor.prepared, prepared);
  cursor.outputs.resize(cursor.prepared->statement->ColumnCount());
  cursor.row.resize(cursor.outputs.size());
  cursor.column_bytes.clear();
  return prepared;
}

// Prepares the text anew when its statement is out of date.
ResultCode Renew(DbInstance& instance, _FVSqlS& cursor) {
  ComeBack(*cursor.connection);
  if (cursor.connection->IsCurrent(*cursor.prepared)) return kSuccess;
  std::unique_ptr<PreparedSql> prepared =
      Prepare(instance, *cursor.connection, cursor.prepared->text.Given(), cursor.prepared->most_rows);
  if (!prepared) {
    cursor.failure = cursor.connection->failure;
    return cursor.failure->error.result;
  }
  Exchange(cursor, std::move(prepared));
  return kSuccess;
}

ResultCode Run(DbInstance& instance, _FVSqlS& cursor) {
  if (cursor.only_describes)
    return Refuse(cursor, {kBadParameter, 0, u"The cursor only describes its columns"});
  StopReading(instance, cursor);
  cursor.row_count = 0;
  if (ResultCode result = Renew(instance, cursor)) return result;
  if (ResultCode result = RefuseWithoutMemory(cursor, ReadInputs)) return result;
  if (auto planned = Planned(DbOperation::kExecute)) {
    if (planned->loses_transaction) cursor.connection->driver->Rollback();
    Refuse(cursor, planned->error);
    EndWrite(instance, *cursor.connection, {planned->error.result});
    return planned->error.result;
  }
  const std::shared_ptr<JoinMemory> joins = instance.joins.lock();
  if (joins && cursor.join_key) return RunRemembered(instance, cursor, *joins);
  const DriverStatement& statement = *cursor.prepared->statement;
  const ResultCode result = statement.Writes() ? RunWriting(instance, cursor) : RunReading(instance, cursor);
  if (!result && cursor.outputs.empty() && !statement.ChangesRows())
    FollowSavepoint(*cursor.connection, cursor.prepared->text);
  return result;
}

ResultCode Execute(DbInstance& instance, _FVSqlS& cursor) {
  const bool had_work = cursor.connection->has_work;
  ResultCode result = Run(instance, cursor);
  // Only now is it known that the server has gone meanwhile.
  if (result && !had_work && ComeBack(*cursor.connection)) result = Run(instance, cursor);
  // A statement that has failed is prepared anew. The idle ones may be out of date, too.
  if (result && cursor.failure && cursor.failure->error.is_out_of_date) {
    cursor.connection->idle.clear();
    result = Run(instance, cursor);
  }
  if (result) cursor.end_failure = cursor.failure;  // or the next fetch would tell of an end of the rows
  return result;
}

// ---- Fetching

// Keeps the bytes of a value that no buffer takes as text: DbColBytesP may be asked for them.
void KeepBytes(_FVSqlS& cursor, uint32_t column, const DbValue& value) {
  if (cursor.column_bytes.empty()) cursor.column_bytes.resize(cursor.outputs.size());
  cursor.column_bytes[column] = value.bytes;
}

// Returns what the select list says about a column. Since a "*" stands for any number of columns, places are
// known only before the first "*" and after the last one; elsewhere the answer is empty.
std::u16string_view ExpressionOf(const _FVSqlS& cursor, size_t column) {
  std::vector<SqlText::Column> list = cursor.prepared->text.Columns();
  auto plain_ones = [](auto first, auto end) {
    return static_cast<size_t>(std::ranges::find_if(first, end, &SqlText::Column::all) - first);
  };
  if (column < plain_ones(list.begin(), list.end())) return list[column].expression;
  size_t from_end = cursor.outputs.size() - 1 - column;
  return from_end < plain_ones(list.rbegin(), list.rend()) ? list.rbegin()[from_end].expression : u"";
}

bool IsComputedNumber(const _FVSqlS& cursor, size_t column) {
  const _FVSqlS::Output& output = cursor.outputs[column];
  if (output.type > kFldCurrency) return false;
  if (!output.is_computed_number) {
    SqlText::Column described;
    described.expression = ExpressionOf(cursor, column);
    output.is_computed_number = described.IsNumber();
  }
  return *output.is_computed_number;
}

// Writes the row into the outputs. All are filled, also when a value doesn't fit.
ResultCode HandOut(_FVSqlS& cursor) {
  ResultCode worst = kSuccess;
  for (uint32_t column = 0; column < cursor.outputs.size(); ++column) {
    _FVSqlS::Output& output = cursor.outputs[column];
    const DbValue& value = cursor.row[column];
    if (!output.buffer || output.type == kFldRaw) KeepBytes(cursor, column, value);
    if (!output.buffer) continue;
    uint32_t length = 0;
    ResultCode result = cursor.is_exact
                            ? WriteExactOutput(value, output.type, output.buffer, output.width, length)
                            : WriteOutput(value, output.type, output.buffer, output.width, length,
                                          output.field || !cursor.cuts_codes);
    const bool comes_back =
        ComesBack(value, output.type, output.buffer, output.width) || IsComputedNumber(cursor, column);
    output.whole = comes_back ? std::string() : PackValue(value);
    if (output.field && cursor.keeps_wholes && !output.whole.empty()) result = kSuccess;
    if (output.length) *output.length = length;
    if (output.indicator) *output.indicator = value.kind == DbValue::Kind::kNull ? kNullIndicator : 0;
    if (result) {
      std::u16string name = platform::Utf16(cursor.prepared->statement->ColumnName(column));
      worst = Refuse(cursor, {result, 0, u"The value of column " + name + u" does not fit its buffer"});
    }
  }
  return worst;
}

ResultCode AnswerEnd(_FVSqlS& cursor) {
  if (!cursor.end_failure) return kNotFound;
  cursor.failure = cursor.connection->failure = std::exchange(cursor.end_failure, nullptr);
  ResultCode result = cursor.failure->error.result;
  return result == kSqlExecuteError ? kSqlFetchError : result;
}

ResultCode Fetch(DbInstance& instance, _FVSqlS& cursor) {
  if (cursor.rows == Rows::kNotRun) {
    if (ResultCode result = Execute(instance, cursor)) return result;
  }
  if (auto planned = Planned(DbOperation::kFetch)) return Refuse(cursor, planned->error);
  if (cursor.rows == Rows::kBuffered && !cursor.buffer.Next(cursor.row)) cursor.rows = Rows::kNone;
  if (cursor.rows == Rows::kNone) return AnswerEnd(cursor);
  if (cursor.rows == Rows::kEngine) cursor.prepared->statement->ReadRow(cursor.row.data());
  ResultCode result = RefuseWithoutMemory(cursor, HandOut);
  if (!cursor.prepared->statement->Writes()) ++cursor.row_count;
  if (cursor.rows != Rows::kEngine) return result;
  // Lost work is told at once: the caller may want this row only, and would go on writing.
  bool had_work = cursor.connection->has_work;
  Advance(instance, cursor);
  return cursor.end_failure && had_work && !cursor.connection->has_work ? AnswerEnd(cursor) : result;
}

// Runs an operation that may end a unit of work, and delivers the row of a fetch to the fields.
ResultCode Operate(_FVSqlS* cursor, DbOperation operation, ResultCode (*run)(DbInstance&, _FVSqlS&),
                   const RowDelivery* delivery = nullptr) {
  DbInstance* instance = CurrentDbInstance();
  WorkEndNotice notice(instance);
  _FVSqlS* live = LiveOrNull(instance, cursor);
  if (!live) return kBadHandle;
  const bool executes = operation == DbOperation::kExecute || live->rows == Rows::kNotRun;
  if (executes && !ConvertInputFields(*live)) return kBadHandle;
  if (delivery) live->keeps_wholes = delivery->unchanged;
  ResultCode result = run(*instance, *live);
  Log(operation, *live, result);
  if (delivery && result == kSuccess && live->fills_fields) ConvertOutputFields(*live, *delivery);
  return result;
}

}  // namespace

// ---- Rows in memory

bool RowBuffer::Add(const std::vector<DbValue>& row) {
  const size_t size_before = bytes_.size();
  try {
    for (const DbValue& value : row) AddValue(value);
    return true;
  } catch (const std::bad_alloc&) {
    bytes_.resize(size_before);
    return false;
  }
}

void RowBuffer::AddValue(const DbValue& value) {
  bytes_.push_back(static_cast<char>(value.kind));
  switch (value.kind) {
    case DbValue::Kind::kNull:
      break;
    case DbValue::Kind::kInteger:
    case DbValue::Kind::kReal:
      AddNumber(value.integer);
      break;
    case DbValue::Kind::kText:
    case DbValue::Kind::kBytes:
      AddNumber(static_cast<int64_t>(value.bytes.size()));
      bytes_.append(value.bytes);
      break;
  }
}

bool RowBuffer::Next(std::vector<DbValue>& row) {
  if (AtEnd()) return false;
  for (DbValue& value : row) {
    value = DbValue::Null();
    value.kind = static_cast<DbValue::Kind>(bytes_[place_++]);
    if (value.kind == DbValue::Kind::kNull) continue;
    value.integer = TakeNumber();
    if (value.kind == DbValue::Kind::kInteger || value.kind == DbValue::Kind::kReal) continue;
    auto size = static_cast<size_t>(value.integer);
    value.bytes = std::string_view(bytes_).substr(place_, size);
    place_ += size;
  }
  return true;
}

void RowBuffer::AddNumber(int64_t number) {
  bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
}

int64_t RowBuffer::TakeNumber() {
  int64_t number;
  std::memcpy(&number, bytes_.data() + place_, sizeof number);
  place_ += sizeof number;
  return number;
}

void RowBuffer::Clear() {
  bytes_.clear();
  place_ = 0;
}

namespace siblings {

// ---- Joins

const RowBuffer* JoinMemory::Find(const std::string& key) const {
  const auto found = found_.find(key);
  return found == found_.end() ? nullptr : &found->second;
}

void JoinMemory::Keep(const std::string& key, const RowBuffer& first_row) {
  size_ += key.size() + first_row.Bytes().size();
  if (size_ > kMostJoinBytes) return Forget();
  try {
    found_.emplace(key, first_row);
  } catch (const std::bad_alloc&) {
    Forget();
  }
}

void JoinMemory::MakeRoom() {
  if (size_ > kMostJoinBytes / 2) Forget();
}

void JoinMemory::Forget() {
  found_.clear();
  size_ = 0;
}

RememberedJoins::RememberedJoins() {
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return;
  memory_ = instance->joins.lock();
  if (!memory_) instance->joins = memory_ = std::make_shared<JoinMemory>();
}

bool IsAskedFirst(const void* question) {
  const DbInstance* instance = CurrentDbInstance();
  const std::shared_ptr<JoinMemory> joins = instance ? instance->joins.lock() : nullptr;
  const std::string key(reinterpret_cast<const char*>(&question), sizeof question);  // joins have longer keys
  if (joins && joins->Find(key)) return false;
  if (joins) joins->Keep(key, {});
  return true;
}

// Begins the key by which a join's row is remembered: its connection and text. ReadInputs adds the inputs.
// Returns where these begin; 0, without a key, when the join may find another row each time.
static size_t BeginJoinKey(_FVSqlS& cursor) {
  PreparedSql& prepared = *cursor.prepared;
  if (!prepared.may_answer_anew)
    prepared.may_answer_anew = prepared.statement->Writes() || prepared.text.MayAnswerAnew();
  if (*prepared.may_answer_anew) return 0;
  cursor.join_key.emplace(reinterpret_cast<const char*>(&cursor.connection), sizeof cursor.connection);
  cursor.join_key->append(reinterpret_cast<const char*>(prepared.sent.c_str()),
                          (prepared.sent.size() + 1) * sizeof(char16_t));
  return cursor.join_key->size();
}

ResultCode ExecuteJoin(_FVSqlS* statement) {
  const DbInstance* instance = CurrentDbInstance();
  _FVSqlS* live = LiveOrNull(instance, statement);
  if (live && !instance->joins.expired()) BeginJoinKey(*live);
  const ResultCode result = DbExecF(statement);
  // A server refuses to compare some values: on a file these just find nothing.
  return result == kInvalidValue ? kNotFound : result;
}

namespace {

struct Ahead {
  std::string key;
  RowBuffer first_row;  // empty when the join finds none
};

// Binds the inputs of all sets to the statement that serves them all. They are taken from the key of each
// set, where they follow `inputs_begin`.
void BindInputsOf(const std::vector<Ahead>& asked, size_t inputs_begin, _FVSqlS& all) {
  auto input = all.inputs.begin();
  for (const Ahead& one : asked) {
    for (const char *next = one.key.data() + inputs_begin, *end = one.key.data() + one.key.size();
         next < end;) {
      size_t size = 0;
      next = std::from_chars(next, end, size).ptr;
      input->buffer = one.key.data();
      (input++)->whole.emplace(next, size);
      next += size;
    }
  }
}

ResultCode FindFirstRows(DbInstance& instance, _FVSqlS& all, std::vector<Ahead>& asked) {
  if (ResultCode result = DbExecF(&all)) return result;
  if (!ReadRest(instance, all)) return kOutOfMemory;
  while (all.buffer.Next(all.row)) {
    RowBuffer& first_row = asked[all.row[0].integer].first_row;
    if (first_row.Bytes().empty() && !first_row.Add({all.row.begin() + 1, all.row.end()}))
      return kOutOfMemory;
  }
  return all.end_failure ? kSqlFetchError : kSuccess;
}

}  // namespace

uint32_t AskAhead(_FVSqlS* statement, uint32_t most, const std::function<bool()>& place_next) {
  DbInstance* instance = CurrentDbInstance();
  const WorkEndNotice notice(instance);
  const std::shared_ptr<JoinMemory> joins = instance ? instance->joins.lock() : nullptr;
  _FVSqlS* live = LiveOrNull(instance, statement);
  if (!joins || !live || !live->connection->driver->IsServer()) return 0;
  std::vector<Ahead> asked;
  size_t inputs_begin = 0;
  while (asked.size() < most && place_next()) {
    live = LiveOrNull(instance, statement);  // a handler may have closed it
    if (!live) return 0;
    StopReading(*instance, *live);
    inputs_begin = BeginJoinKey(*live);
    if (inputs_begin == 0 || ReadInputs(*live)) break;
    asked.emplace_back().key = std::move(*live->join_key);
    live->join_key.reset();
  }
  live = LiveOrNull(instance, statement);
  if (asked.size() < 2 || !live) return 0;
  DbCursor cursor;
  const std::u16string text = live->prepared->text.ForManySets(static_cast<uint32_t>(asked.size()));
  if (cursor.Open(live->connection, text.c_str(), kReportNever)) return 0;
  BindInputsOf(asked, inputs_begin, *LiveCursor(cursor));
  if (FindFirstRows(*instance, *LiveCursor(cursor), asked)) return 0;
  joins->MakeRoom();
  for (const Ahead& one : asked) joins->Keep(one.key, one.first_row);
  return static_cast<uint32_t>(asked.size());
}

// Returns the state in which the last SELECT found the database. The result is empty when that was one of
// another connection.
static std::optional<DbState> StateOf(const DbInstance& instance, const _DbConnectS& connection) {
  const std::optional<uint32_t> version = connection.driver->Version();
  if (!version || instance.reader != &connection) return std::nullopt;
  return DbState{*version, connection.driver->TotalChanges(), connection.setbacks, instance.reader_changes};
}

std::string RowToFetch(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  if (live) live->state_of_row.reset();
  if (!live || live->rows != Rows::kEngine) return {};
  live->state_of_row = StateOf(*CurrentDbInstance(), *live->connection);
  RowBuffer row;
  live->prepared->statement->ReadRow(live->row.data());
  row.Add(live->row);
  return row.Bytes();
}

bool FindsSameRow(_FVSqlS* cursor, std::string& row) {
  DbInstance* instance = CurrentDbInstance();
  const WorkEndNotice notice(instance);
  _FVSqlS* live = LiveOrNull(instance, cursor);
  if (!live || !live->connection->IsCurrent(*live->prepared)) return true;
  StopReading(*instance, *live);
  if (live->state_of_row && live->state_of_row == StateOf(*instance, *live->connection)) return true;
  const bool has_failed = RunReading(*instance, *live) != kSuccess;
  const std::string former = std::exchange(row, RowToFetch(live));
  if (!has_failed && row != former) return false;
  StopReading(*instance, *live);
  return true;
}

std::atomic<uint64_t> withdrawals{0};

_FVSqlS* LiveCursor(_FVSqlS* cursor) { return LiveOrNull(CurrentDbInstance(), cursor); }

std::u16string NamesInRefusal(_FVSqlS* cursor, ResultCode code) {
  const _FVSqlS* live = LiveCursor(cursor);
  const bool is_refused = live && live->failure && live->failure->error.result == code;
  return is_refused ? live->failure->error.names : u"";
}

bool LimitRows(_FVSqlS* cursor, uint32_t most) {
  DbInstance* instance = CurrentDbInstance();
  const WorkEndNotice notice(instance);
  _FVSqlS* live = LiveOrNull(instance, cursor);
  if (!live || !live->prepared->text.TakesLimit()) return false;
  if (live->prepared->most_rows == most) return true;
  std::unique_ptr<PreparedSql> limited =
      Prepare(*instance, *live->connection, live->prepared->text.Given(), most);
  if (!limited) return false;
  StopReading(*instance, *live);
  live->rows = Rows::kNotRun;
  live->connection->KeepStatement(Exchange(*live, std::move(limited)));
  return true;
}

void FetchExactly(_FVSqlS* cursor) {
  if (_FVSqlS* live = LiveCursor(cursor)) live->is_exact = true;
}

void FetchWholeNumbers(_FVSqlS* cursor) {
  if (_FVSqlS* live = LiveCursor(cursor)) live->cuts_codes = false;
}

void KeepCutValue(_FVSqlS* cursor, uint32_t position, _FldS* field) {
  const _FVSqlS* live = LiveCursor(cursor);
  if (live && position - 1 < live->outputs.size()) KeepCutColumn(*live, position - 1, field);
}

std::string PackDbForm(uint32_t type, const void* db_value, uint32_t width) {
  std::string storage;
  DbValue value;
  const ResultCode result = ReadInput(type, db_value, width, storage, value);
  return result == kSuccess && value.kind != DbValue::Kind::kNull ? PackValue(value) : std::string();
}

bool IsPackedDbValue(std::string_view packed) {
  using Kind = DbValue::Kind;
  if (packed.empty()) return false;
  const auto kind = static_cast<Kind>(packed[0]);
  if (kind == Kind::kNull) return packed.size() == 1;
  if (kind == Kind::kInteger || kind == Kind::kReal) return packed.size() == 1 + sizeof(int64_t);
  return kind == Kind::kText || kind == Kind::kBytes;
}

void UnpackDbForm(std::string_view packed, uint32_t type, void* db_value, uint32_t width) {
  uint32_t length;
  WriteOutput(UnpackValue(packed), type, db_value, width, length, true);
}

void KeepCutColumn(const _FVSqlS& cursor, size_t column, _FldS* field) {
  const std::string& whole = cursor.outputs[column].whole;
  if (!whole.empty()) FldKeepWholeDbValV(field, whole.data(), static_cast<uint32_t>(whole.size()));
}

void RoundToField(const _FVSqlS& cursor, size_t column, _FldS* field, bool is_new_value) {
  const _FVSqlS::Output& output = cursor.outputs[column];
  if (output.type > kFldCurrency || !HasMoreDecimals(output.buffer, output.width, 0)) return;
  const uint32_t decimals = FldGetValMaxNbOfDecU(field);
  if (HasMoreDecimals(output.buffer, output.width, decimals) &&
      (is_new_value || IsComputedNumber(cursor, column)))
    RoundDecimals(output.buffer, output.width, decimals);
}

void BindWholeValue(_FVSqlS* cursor, const char16_t* name, const _FldS* field) {
  _FVSqlS* live = LiveCursor(cursor);
  if (const uint32_t input = live ? live->prepared->text.FindInput(name) : 0)
    live->inputs[input - 1].value_of = field;
}

void BindWholeValue(_FVSqlS* cursor, const char16_t* name, std::span<const uint8_t> whole) {
  _FVSqlS* live = LiveCursor(cursor);
  if (const uint32_t input = live ? live->prepared->text.FindInput(name) : 0)
    live->inputs[input - 1].whole.emplace(whole.begin(), whole.end());
}

ResultCode BindExactly(_FVSqlS* cursor, const char16_t* name, const char16_t* text, uint32_t length) {
  return BindInput(cursor, name, kFldAlphanumeric, text, length, true);
}

ResultCode RefuseOpening(DbInstance& instance, DbFailurePointer failure, int32_t report) {
  instance.refused_opening = failure;
  ShowFailure(*failure, report);
  return failure->error.result;
}

ResultCode OpenCursor(_DbConnectS* connection, const char16_t* text, int32_t report, _FVSqlS*& cursor) {
  cursor = nullptr;
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return kBadHandle;
  if (!text) return kBadParameter;
  if (!instance->IsOpen(connection) || !connection->logged_on) {
    auto failure = std::make_shared<DbFailure>();
    failure->error.result = kBadHandle;
    failure->given = text;
    return RefuseOpening(*instance, failure, report);
  }
  std::unique_ptr<PreparedSql> prepared = Prepare(*instance, *connection, text);
  if (!prepared) {
    const WorkEndNotice notice(instance);
    return RefuseOpening(*instance, connection->failure, report);
  }

  auto record = std::make_unique<_FVSqlS>();
  record->connection = connection;
  record->serial = ++instance->last_serial;
  record->cuts_codes = connection == instance->repository;
  record->inputs.resize(prepared->text.Inputs().size());
  record->outputs.resize(prepared->statement->ColumnCount());
  record->row.resize(prepared->statement->ColumnCount());
  record->prepared = std::move(prepared);
  cursor = record.get();
  instance->cursors.emplace(cursor, std::move(record));
  Log(DbOperation::kOpen, *cursor, kSuccess);
  return kSuccess;
}

ResultCode FetchRow(_FVSqlS* cursor, const RowDelivery& delivery) {
  return Operate(cursor, DbOperation::kFetch, Fetch, &delivery);
}

bool ReadAhead(DbInstance& instance, _DbConnectS& connection) {
  if (const std::shared_ptr<JoinMemory> joins = instance.joins.lock()) joins->Forget();
  if (instance.reading.empty()) return true;
  const std::string& database = connection.driver->Database();
  const bool had_work = connection.has_work;
  bool had_memory = true;
  auto reads_it = [&](_FVSqlS* cursor) { return cursor->connection->driver->Database() == database; };
  for (;;) {
    auto found = std::ranges::find_if(instance.reading, reads_it);
    if (found == instance.reading.end()) return had_memory && connection.has_work == had_work;
    if (ReadRest(instance, **found)) continue;
    had_memory = false;
    connection.failure = LackOfMemory();
  }
}

void Abandon(DbInstance& instance, _FVSqlS& cursor) {
  ++withdrawals;
  StopReading(instance, cursor);
  cursor.connection->KeepStatement(std::move(cursor.prepared));
  cursor = {};
}

}  // namespace siblings

// ---- Cursors

ResultCode DbOpenF(_DbConnectS* connection, const char16_t* text, int32_t option, int32_t, int32_t report,
                   _FVSqlS** cursor) {
  if (!cursor) return kBadParameter;
  if (!connection) connection = DbVltConnH();
  if (!connection) connection = DbDataConnH();
  if (ResultCode result = OpenCursor(connection, text, report, *cursor)) return result;
  _FVSqlS& open = **cursor;
  open.only_describes = option >= 0 && option <= 255 && (option & kDbDescribeOnly);
  TieNamesToFields(open, nullptr);
  return kSuccess;
}

ResultCode DbBindF(_FVSqlS* cursor, const char16_t* name, uint32_t type, const void* buffer,
                   uint32_t length) {
  return BindInput(cursor, name, type, buffer, length, false);
}

ResultCode DbDefineF(_FVSqlS* cursor, uint32_t column, void* buffer, uint32_t width, uint32_t* length,
                     uint32_t type, uint32_t* indicator) {
  _FVSqlS* live = LiveCursor(cursor);
  if (!live) return kBadHandle;
  if (column == 0 || column > live->outputs.size()) return kBadParameter;
  if (DbTypeStoreU(type) == 2 && width < sizeof(_DatePacketS)) return kBadParameter;
  // A caller who defines outputs himself wants the others to fill nothing, so fields that only the text has
  // chosen are let go.
  for (size_t i = 0; live->fills_fields && i < live->outputs.size(); ++i) {
    if (live->outputs[i].tie != _FVSqlS::Tie::kByCaller) live->outputs[i] = {};
  }
  live->outputs[column - 1] = {buffer, type, width, length, indicator};
  return kSuccess;
}

ResultCode DbExecF(_FVSqlS* cursor) { return Operate(cursor, DbOperation::kExecute, Execute); }
ResultCode DbFetchF(_FVSqlS* cursor) { return FetchRow(cursor, {}); }

uint32_t DbRowsU(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  return live ? live->row_count : 0;
}

void DbReportV(_FVSqlS* cursor, ResultCode code, int32_t report) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return;
  _FVSqlS* live = LiveOrNull(instance, cursor);
  DbFailurePointer failure = live ? live->failure : instance->refused_opening;
  // Otherwise the connection's last failure tells more. A missing row is none, and an old failure must not be
  // shown for it.
  if (live && !failure && code != kNotFound) failure = live->connection->failure;
  if (!failure) {
    auto plain = std::make_shared<DbFailure>();
    plain->error.result = code;
    failure = plain;
  }
  ShowFailure(*failure, report);
}

ResultCode DbCloseF(_FVSqlS* cursor) {
  DbInstance* instance = CurrentDbInstance();
  if (!instance || !instance->cursors.contains(cursor)) return kBadHandle;
  auto planned = Planned(DbOperation::kClose);
  ResultCode result = planned ? planned->error.result : kSuccess;
  if (cursor->connection) {
    Log(DbOperation::kClose, *cursor, result);
    Abandon(*instance, *cursor);
  }
  instance->cursors.erase(cursor);
  return result;
}

// ---- Series and arrays of executions: every row is written at once, so that nothing is left to do

ResultCode DbEndSeriesF(_FVSqlS* cursor) { return LiveCursor(cursor) ? kSuccess : kBadHandle; }
void DbDropSeriesV(_FVSqlS*) {}

ResultCode DbNextArrayErrF(_FVSqlS* cursor) { return LiveCursor(cursor) ? kSuccess : kBadHandle; }
ResultCode DbEndArrayF(_FVSqlS* cursor) { return LiveCursor(cursor) ? kSuccess : kBadHandle; }

uint32_t DbCacheOptU(uint32_t cache_option, uint32_t* second_option) {
  if (second_option) *second_option = 0;
  return cache_option;
}

// ---- Questions and changes

uint32_t DbStateU(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  if (!live) return kBadHandle;
  const bool is_at_end = live->rows == Rows::kNone || (live->rows == Rows::kBuffered && live->buffer.AtEnd());
  return live->is_of_group && is_at_end && !live->end_failure ? kDbStateNoRow : kDbStateUsable;
}

_DbConnectS* DbStmtConnH(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  return live ? live->connection : nullptr;
}

bool DbCanFetchB(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  return live && !live->outputs.empty() && !live->prepared->statement->Writes();
}

ResultCode DbDescribeF(_FVSqlS* cursor, uint32_t column, char16_t* name, uint32_t name_size, uint32_t* size,
                       uint32_t* type) {
  _FVSqlS* live = LiveCursor(cursor);
  if (!live) return kBadHandle;
  if (column == 0 || column > live->outputs.size()) return kBadParameter;
  const DriverStatement& statement = *live->prepared->statement;
  if (name) platform::CopyCut(name, size_t{name_size} + 1, platform::Utf16(statement.ColumnName(column - 1)));
  if (!size && !type) return kSuccess;
  ColumnShape shape = ShapeOfColumn(statement.ColumnType(column - 1), ExpressionOf(*live, column - 1));
  if (size) *size = shape.size;
  if (type) *type = shape.type;
  return kSuccess;
}

ResultCode DbSetTextF(_FVSqlS* cursor, const char16_t* text) {
  DbInstance* instance = CurrentDbInstance();
  _FVSqlS* live = LiveOrNull(instance, cursor);
  if (!live) return kBadHandle;
  if (!text) return kBadParameter;
  if (live->prepared->text.Given() == text) return kSuccess;
  std::unique_ptr<PreparedSql> prepared = Prepare(*instance, *live->connection, text);
  if (!prepared) {
    const WorkEndNotice notice(instance);
    live->failure = live->connection->failure;
    return live->failure->error.result;
  }
  StopReading(*instance, *live);
  std::vector<_FVSqlS::Input> inputs;
  for (const std::u16string& name : prepared->text.Inputs()) {
    uint32_t former = live->prepared->text.FindInput(name);
    inputs.push_back(former ? live->inputs[former - 1] : _FVSqlS::Input{});
  }
  live->inputs = std::move(inputs);
  live->outputs.assign(prepared->statement->ColumnCount(), {});
  live->row.assign(prepared->statement->ColumnCount(), {});
  live->column_bytes.clear();
  live->rows = Rows::kNotRun;
  std::swap(live->prepared, prepared);
  live->connection->KeepStatement(std::move(prepared));
  TieNamesToFields(*live, live->group_name[0] ? KXGrp::FindGrpPo(live->group_name.data()) : nullptr);
  return kSuccess;
}

void DbSetParamV(_FVSqlS*, uint32_t) {}

void DbForgetBufV(const void* address, size_t size) {
  ++withdrawals;
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return;
  auto is_inside = [=](const void* place) {
    return std::greater_equal<>()(place, address) &&
           std::less<>()(place, static_cast<const char*>(address) + size);
  };
  for (auto& [handle, cursor] : instance->cursors) {
    for (_FVSqlS::Input& input : cursor->inputs) {
      if (!is_inside(input.buffer)) continue;
      input.buffer = input.field = nullptr;
      input.value_of = nullptr;
      input.whole.reset();
    }
    for (_FVSqlS::Output& output : cursor->outputs) {
      if (is_inside(output.buffer)) output.buffer = output.field = nullptr;
      if (is_inside(output.length)) output.length = nullptr;
      if (is_inside(output.indicator)) output.indicator = nullptr;
    }
  }
}

const void* DbColBytesP(_FVSqlS* cursor, uint32_t column, uint32_t* size) {
  if (size) *size = 0;
  _FVSqlS* live = LiveCursor(cursor);
  if (!live || column == 0 || column > live->column_bytes.size()) return nullptr;
  const std::string& bytes = live->column_bytes[column - 1];
  if (size) *size = static_cast<uint32_t>(bytes.size());
  return bytes.data();
}

ResultCode DbQueryCodeF(_FVSqlS* cursor) {
  _FVSqlS* live = LiveCursor(cursor);
  return live ? live->query_code : kBadHandle;
}
