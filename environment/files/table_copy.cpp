// Saves the rows of a query to a medium, and restores them from there into the database.
//
//   "S" value value ... | "S" value value ... | 0
//
// The end is written last and only when all went well: by its absence a restore knows an incomplete save.
#include <algorithm>
#include <string>
#include <vector>

#include "environment/files/data_file.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/working.h"
#include "siblings/database.h"
#include "siblings/database/sql_text.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace {

enum Step : uint16_t {
  kCloseDescription = 11,
  kCloseRestore = 12,
  kCloseSave = 13,
  kDefine = 14,
  kBind = 15,
  kDescribe = 16,
  kInsert = 17,
  kRunQuery = 18,
  kFetch = 19,
  kOpenDescription = 21,
  kOpenRestore = 22,
  kOpenSave = 23,
  kEndArrayAfterFailure = 24,
  kCommit = 29,
};
constexpr uint32_t PlaceOf(Step step) { return Place(Module::FILEZIP, step); }

constexpr uint8_t kRowMark = 'S', kEndMark = 0;
constexpr int32_t kDescribingOption = kDbDescribeOnly | 4, kManyRows = -1;

// Returns 0 for 0, and shows any other result as the cursor's error.
ResultCode Shown(_FVSqlS* cursor, ResultCode result, Step step) {
  if (result == kSuccess) return result;
  DbReportV(cursor, result, static_cast<int32_t>(PlaceOf(step)));
  return kAlreadyShown;
}

// A cursor that reports a failure of its closing.
class Statement : public siblings::DbCursor {
 public:
  Statement(Step opening, Step closing) : opening_(opening), closing_(closing) {}
  ~Statement() { Expect(Close(), PlaceOf(closing_)); }

  ResultCode Open(_DbConnectS* connection, const char16_t* text, int32_t option, int32_t count) {
    if (!text) return kBadParameter;
    if (!connection) connection = DbDataConnH();
    if (!connection) return kBadHandle;  // the cursor would open on the repository
    const auto report = static_cast<int32_t>(PlaceOf(opening_));
    return DbCursor::Open(connection, text, report, option, count) ? kAlreadyShown : kSuccess;
  }

 private:
  Step opening_, closing_;
};

// ---- The values of a row

_FileColBufS* FirstOf(const _ListHeaderS& values) { return static_cast<_FileColBufS*>(values.head); }

// The values of a row. Each column has a record, which its buffer follows.
class RowValues {
 public:
  RowValues() { ListInitHeaderV(&list, offsetof(_FileColBufS, next), kSinglyLinked, nullptr); }
  ~RowValues() { ListEmptyListF(&list, MemFreeF); }
  RowValues(const RowValues&) = delete;

  ResultCode Make(const _ListHeaderS& columns) {
    constexpr uint32_t kPacket = sizeof(_DatePacketS);
    for (auto* column = static_cast<const _FileColS*>(columns.head); column; column = column->next) {
      const uint32_t room = std::max(column->size, kPacket);
      auto* record = static_cast<_FileColBufS*>(MemAllocP(sizeof(_FileColBufS) + 2 * (uint64_t{room} + 1)));
      if (!record) return kOutOfMemory;
      *record = {reinterpret_cast<char16_t*>(record + 1),
                 column->object_type,
                 column->database_type,
                 IsDateObject(column->object_type) ? room : column->size,
                 0,
                 nullptr};
      ListAppendItemV(&list, record);
    }
    return kSuccess;
  }

  _ListHeaderS list;
};

// Knows which texts of a row are still those of the file. These keep the blanks at their ends; a row callback
// that changes a text may leave it padded, and with any length.
class StoredTexts {
 public:
  // Notes the texts of a row before the row callback gets them. Without a callback this is not needed.
  void Note(const _ListHeaderS& values) {
    texts_.resize(values.count);
    auto text = texts_.begin();
    for (const _FileColBufS* column = FirstOf(values); column && text != texts_.end(); column = column->next)
      (text++)->assign(column->value, IsText(*column) ? column->length : 0);
  }

  bool IsAsStored(size_t index, const _FileColBufS& column) const {
    if (texts_.empty() || !IsText(column)) return IsText(column);
    if (index >= texts_.size() || column.length != texts_[index].size()) return false;
    return std::equal(texts_[index].begin(), texts_[index].end(), column.value) &&
           TrimRight(TextOrEmpty(column.value + column.length)).empty();
  }

 private:
  static bool IsText(const _FileColBufS& column) {
    constexpr uint32_t kTextClass = 3;
    return column.object_type == kStoredText && column.database_type != kFldRaw &&
           DbTypeClassU(column.database_type) == kTextClass;
  }

  std::vector<std::u16string> texts_;
};

// Returns the type as which a value is restored. A column of dates or times is saved as one of both, lest it
// lose what else it holds. A value that holds nothing else has the column's own type again.
uint32_t TypeToBind(const _FileColBufS& column) {
  if (column.database_type != kFldDateTime) return column.database_type;
  _DatePacketS packet;
  std::memcpy(&packet, column.value, sizeof packet);
  const bool is_day = packet.hour == 0 && packet.minute == 0 && packet.second == 0;
  const bool is_time = packet.year == 1980 && packet.month == 1 && packet.day == 1;
  if (column.object_type == kStoredDate && is_day) return kFldDate;
  return column.object_type == kStoredTime && is_time ? kFldTime : kFldDateTime;
}

// The placeholder of each numbered value; empty where the text has no such input.
class Placeholders {
 public:
  Placeholders(const char16_t* sql, uint32_t count) : names_(count) {
    const siblings::SqlText text(sql);
    for (uint32_t i = 0; i < count; ++i) {
      char16_t name[12];
      platform::FormatText(name, std::size(name), u":%u", i + 1);
      if (text.FindInput(name)) names_[i] = name;
    }
  }

  // Binds the values of a row. With `only_varying` it binds only those whose length or type may differ from
  // row to row; the others stay bound as they are.
  ResultCode Bind(_FVSqlS* cursor, const _ListHeaderS& values, bool only_varying,
                  const StoredTexts* stored) const {
    auto name = names_.begin();
    size_t index = 0;
    for (const _FileColBufS* column = FirstOf(values); column && name != names_.end();
         column = column->next, ++index) {
      if (column->database_type == 0) continue;
      const std::u16string& placeholder = *name++;
      const bool is_data = column->object_type == kStoredData;
      const bool is_exact = stored && stored->IsAsStored(index, *column);
      const bool varies = is_data || is_exact || IsDateObject(column->object_type);
      if (placeholder.empty() || (only_varying && !varies)) continue;
      const ResultCode result =
          is_exact ? siblings::BindExactly(cursor, placeholder.c_str(), column->value, column->length)
                   : DbBindF(cursor, placeholder.c_str(), TypeToBind(*column), column->value,
                             is_data ? column->length : 0);
      if (result) return Shown(cursor, result, kBind);
    }
    return kSuccess;
  }

 private:
  std::vector<std::u16string> names_;
};

// ---- The caller's part

struct Caller {
  FilePrepareFunc prepare;
  FileRowFunc row;
  FileProgressFunc progress;
  FileErrorFunc error;
  void* user;
  uint32_t* rows_out;
  uint32_t rows = 0;

  ResultCode Prepare(_FVSqlS* cursor, const char16_t* sql) const {
    return prepare ? prepare(user, cursor, sql) : kSuccess;
  }
  ResultCode Judge(uint32_t number, _ListHeaderS& values) const {
    return row ? row(user, number, &values) : kSuccess;
  }
  ResultCode Tell(uint32_t phase) const { return progress ? progress(user, rows, phase) : kSuccess; }
  void SetRows(uint32_t count) {
    rows = count;
    if (rows_out) *rows_out = count;
  }
  ResultCode CountRow() {
    SetRows(rows + 1);
    const ResultCode result = Tell(kRowsGoingOn);
    platform::NoteWorkDone();
    PrgMsgLoopB(0, 1);
    return result;
  }
};

// ---- Saving

ResultCode DefineOutputs(_FVSqlS* cursor, const _ListHeaderS& values) {
  siblings::FetchExactly(cursor);
  uint32_t number = 0;
  for (_FileColBufS* column = FirstOf(values); column; column = column->next) {
    if (column->database_type == 0) continue;
    const ResultCode result = DbDefineF(cursor, ++number, column->value, column->size, &column->length,
                                        column->database_type, nullptr);
    if (result) return Shown(cursor, result, kDefine);
  }
  return kSuccess;
}

ResultCode WriteRow(ValueMedium medium, const _ListHeaderS& values) {
  if (ResultCode result = medium.bytes.WriteValue(kRowMark)) return result;
  for (_FileColBufS* column = FirstOf(values); column; column = column->next) {
    if (column->length > column->size) return kOverflow;
    if (!IsStoredWhole(medium, column->value, column->object_type, column->length)) return kOverflow;
    // Twice the length of such a value may be written, which must hold nothing of an older row.
    if (column->object_type == kStoredData) {
      std::memset(reinterpret_cast<uint8_t*>(column->value) + column->length, 0, column->length);
    }
    if (ResultCode result = PutValue(medium, column->value, column->object_type, column->length))
      return result;
  }
  return kSuccess;
}

ResultCode SaveRow(ValueMedium medium, _ListHeaderS& values, Caller& caller) {
  ResultCode result = caller.Judge(caller.rows + 1, values);
  if (result == kSuccess) {
    result = WriteRow(medium, values);
  } else if (result == kRecordSkipped) {
    result = kSuccess;
  }
  // What the callback has put into a column that no fetch fills is for this row only.
  for (_FileColBufS* column = FirstOf(values); column; column = column->next) column->length = 0;
  return result ? result : caller.CountRow();
}

ResultCode Save(_DbConnectS* connection, ValueMedium medium, const char16_t* query,
                const _ListHeaderS* columns, Caller caller) {
  caller.SetRows(0);
  if (!columns) return kBadParameter;
  RowValues values;
  Statement cursor(kOpenSave, kCloseSave);
  ResultCode result = cursor.Open(connection, query, 0, kManyRows);
  if (!result) result = caller.Prepare(cursor, query);
  if (!result) result = caller.Tell(kRowsGoingOn);
  if (!result) result = values.Make(*columns);
  if (!result) result = DefineOutputs(cursor, values.list);
  if (!result) result = Shown(cursor, DbExecF(cursor), kRunQuery);
  while (!result) {
    const ResultCode fetched = DbFetchF(cursor);
    if (fetched == kNotFound) break;
    result = fetched ? Shown(cursor, fetched, kFetch) : SaveRow(medium, values.list, caller);
  }
  if (!result) result = caller.Tell(kRowsDone);
  return result ? result : medium.bytes.WriteValue(kEndMark);
}

// ---- Restoring

struct RestoreOptions {
  const char16_t* sql;  // null: the rows are only read
  bool goes_on, as_array;
  uint32_t commit_interval;
};

class RowRestorer {
 public:
  RowRestorer(ValueMedium medium, const RestoreOptions& options, Caller& caller)
      : medium_(medium), options_(options), caller_(caller) {}

  // Restores all rows. The mark of the first one has been read already.
  ResultCode Run(_DbConnectS* connection, const _ListHeaderS& columns) {
    if (ResultCode result = Start(connection, columns)) return result;
    ResultCode result = kSuccess, marked = kSuccess;
    for (uint8_t mark = kRowMark; !result && !marked && mark == kRowMark;) {
      result = RestoreRow();
      if (!result) result = caller_.CountRow();
      if (!result) result = CommitWhenDue();
      if (!result) marked = medium_.bytes.ReadValue(mark);
    }
    if (!result) return marked;
    if (IsArray()) Expect(DbEndArrayF(cursor_), PlaceOf(kEndArrayAfterFailure));
    return result;
  }

 private:
  bool IsArray() const { return options_.sql && options_.as_array; }

  ResultCode Start(_DbConnectS* connection, const _ListHeaderS& columns) {
    if (options_.sql) {
      if (ResultCode result = cursor_.Open(connection, options_.sql, 0, IsArray() ? kManyRows : 0))
        return result;
      connection_ = DbStmtConnH(cursor_);
      placeholders_.emplace(options_.sql, columns.count);
    }
    return values_.Make(columns);
  }

  ResultCode RestoreRow() {
    if (ResultCode result = options_.sql ? caller_.Prepare(cursor_, options_.sql) : kSuccess) return result;
    for (_FileColBufS* column = FirstOf(values_.list); column; column = column->next) {
      if (ResultCode result =
              GetValue(medium_, column->value, column->object_type, column->length, column->size))
        return result;
    }
    if (caller_.row && options_.sql) stored_texts_.Note(values_.list);
    const ResultCode verdict = caller_.Judge(caller_.rows, values_.list);
    if (verdict == kRecordSkipped) return kSuccess;
    return verdict || !options_.sql ? verdict : Insert();
  }

  ResultCode Insert() {
    const bool stays_bound = caller_.rows > 0 && !caller_.prepare && !caller_.row && !caller_.error;
    if (ResultCode result = placeholders_->Bind(cursor_, values_.list, stays_bound, &stored_texts_))
      return result;
    const bool had_work = DbConnIsWorkB(connection_);
    const ResultCode error = DbExecF(cursor_);
    if (error == kSuccess) return kSuccess;
    // A callback can pass over a refused row, but not over earlier ones that were rolled back with it.
    const bool lost_rows = had_work && !DbConnIsWorkB(connection_);
    const ResultCode result = Refused(error, IsArray() ? nullptr : &values_.list, kInsert);
    if (result || !lost_rows) return result;
    return caller_.error ? error : kAlreadyShown;
  }

  // Lets the caller judge the error of a row, or shows it. Returns the error that remains, if any.
  ResultCode Refused(ResultCode error, _ListHeaderS* values, Step step) {
    if (caller_.error) return caller_.error(error, caller_.user, cursor_, values, options_.sql);
    const ResultCode result = Shown(cursor_, error, step);
    return options_.goes_on ? kSuccess : result;
  }

  ResultCode CommitWhenDue() {
    const uint32_t interval = options_.commit_interval;
    if (!options_.sql || interval == 0 || caller_.rows % interval != 0) return kSuccess;
    const ResultCode result = DbConnCommitF(connection_);
    const bool can_go_on = options_.goes_on && DbConnIsWorkB(connection_);  // the rows still wait
    return Expect(result, PlaceOf(kCommit)) || can_go_on ? kSuccess : kAlreadyShown;
  }

  ValueMedium medium_;
  RestoreOptions options_;
  Caller& caller_;
  RowValues values_;
  StoredTexts stored_texts_;
  Statement cursor_{kOpenRestore, kCloseRestore};
  _DbConnectS* connection_ = nullptr;
  std::optional<Placeholders> placeholders_;
};

ResultCode Restore(_DbConnectS* connection, ValueMedium medium, const _ListHeaderS* columns,
                   const RestoreOptions& options, Caller caller) {
  caller.SetRows(0);
  if (!columns) return kBadParameter;
  uint8_t mark = kEndMark;
  const ResultCode marked = medium.bytes.ReadValue(mark);
  ResultCode result = caller.Tell(kRowsGoingOn);
  if (marked) return marked;
  if (!result && mark == kRowMark) result = RowRestorer(medium, options, caller).Run(connection, *columns);
  return result ? result : caller.Tell(kRowsDone);
}

// ---- Column lists

class SpecifiedColumns {
 public:
  explicit SpecifiedColumns(const char16_t* specification) : is_empty_(TextOrEmpty(specification).empty()) {
    FileCnvSpecStrToListV(specification, &list_);
  }
  ~SpecifiedColumns() { EmptyColumnList(list_); }
  SpecifiedColumns(const SpecifiedColumns&) = delete;

  // Returns the columns, or null for an invalid specification: rows without their values must not pass for a
  // saved table.
  const _ListHeaderS* list() const { return list_.count > 0 || is_empty_ ? &list_ : nullptr; }

 private:
  bool is_empty_;
  _ListHeaderS list_;
};

// Returns the query from which the columns are described. A condition that holds a query of its own is left
// out, since the columns are the same without it.
std::u16string PartToDescribe(std::u16string_view query) {
  if (query.find(u"IN (SELECT") != query.npos) query = query.substr(0, query.find(u" WHERE "));
  return std::u16string(query);
}

ResultCode DescribeColumns(_FVSqlS* cursor, _ListHeaderS& columns) {
  for (;;) {
    _FileColS column{};
    const ResultCode result = DbDescribeF(cursor, columns.count + 1, column.name, std::size(column.name) - 1,
                                          &column.size, &column.database_type);
    if (result == kBadParameter || result == kNotFound) return kSuccess;
    if (result) return Shown(cursor, result, kDescribe);
    if (column.database_type == kFldLogical) column.database_type = kFldNumber;
    column.object_type = FileDbTypeToObjTypeE(column.database_type);
    // A server counts characters, some of which take two units.
    if (column.object_type == kStoredText) column.size = std::min(column.size, kMostColumnSize) * 2;
    column.size = std::min(column.size, kMostColumnSize);
    // A column of dates may hold times too, and the other way round. The packet has room for both.
    if (IsDateObject(column.object_type)) column.database_type = kFldDateTime;
    // The database holds numbers of any length, whatever their column declares.
    if (column.object_type == kStoredNumber) column.size = std::max(column.size, kAnyNumberSize);
    if (!AppendColumn(columns, column)) return kAlreadyShown;
  }
}

}  // namespace

ResultCode FileBuildColListFromTableDescF(_DbConnectS* connection, const char16_t* query,
                                          _ListHeaderS* columns) {
  if (columns) StartColumnList(*columns);
  if (!columns || !query) return kBadParameter;
  Statement cursor(kOpenDescription, kCloseDescription);
  ResultCode result = cursor.Open(connection, PartToDescribe(query).c_str(), kDescribingOption, 0);
  if (!result) result = DescribeColumns(cursor, *columns);
  if (result) EmptyColumnList(*columns);
  return result;
}

ResultCode FileBindThisListF(_FVSqlS* cursor, const _ListHeaderS* values, const char16_t* sql) {
  return values && sql ? Placeholders(sql, values->count).Bind(cursor, *values, false, nullptr)
                       : kBadParameter;
}

// ---- Saving

ResultCode FileSaveDataF(_DbConnectS* connection, FileWriteFunc write, void* write_user,
                         const char16_t* query, const _ListHeaderS* columns, FilePrepareFunc prepare,
                         FileRowFunc row, FileProgressFunc progress, void* user, uint32_t* rows) {
  CallbackMedium medium(nullptr, write, write_user);
  return Save(connection, {medium}, query, columns, {prepare, row, progress, nullptr, user, rows});
}

ResultCode FileSaveDataExF(_DbConnectS* connection, KXFileSerializer* serializer, const char16_t* query,
                           const _ListHeaderS* columns, FilePrepareFunc prepare, FileRowFunc row,
                           FileProgressFunc progress, void* user, uint32_t* rows) {
  if (!serializer) return kBadParameter;
  SerializerMedium medium(*serializer);
  return Save(connection, {medium, serializer}, query, columns,
              {prepare, row, progress, nullptr, user, rows});
}

ResultCode FileFetchDataF(_DbConnectS* connection, _BufFileS* file, const char16_t* query,
                          const char16_t* specification, FilePrepareFunc prepare, FileRowFunc row,
                          FileProgressFunc progress, void* user, uint32_t* rows) {
  if (!FileValidHndH(file)) return kBadHandle;
  FileMedium medium(file);
  return Save(connection, {medium}, query, SpecifiedColumns(specification).list(),
              {prepare, row, progress, nullptr, user, rows});
}

ResultCode FileFetchDataFromPartitionF(_DbConnectS* connection, _PartitionS* partition, const char16_t* query,
                                       const char16_t* specification, FilePrepareFunc prepare,
                                       FileRowFunc row, FileProgressFunc progress, void* user,
                                       uint32_t* rows) {
  PartitionMedium medium(partition);
  return Save(connection, {medium}, query, SpecifiedColumns(specification).list(),
              {prepare, row, progress, nullptr, user, rows});
}

// ---- Restoring

ResultCode FileRestoreDataF(_DbConnectS* connection, FileReadFunc read, void* read_user, const char16_t* sql,
                            const _ListHeaderS* columns, bool go_on, bool as_array, FilePrepareFunc prepare,
                            FileRowFunc row, FileProgressFunc progress, FileErrorFunc error, void* user,
                            uint32_t* rows, uint32_t commit_interval) {
  CallbackMedium medium(read, nullptr, read_user);
  return Restore(connection, {medium}, columns, {sql, go_on, as_array, commit_interval},
                 {prepare, row, progress, error, user, rows});
}

ResultCode FileRestoreDataExF(_DbConnectS* connection, KXFileSerializer* serializer, const char16_t* sql,
                              const _ListHeaderS* columns, bool go_on, bool as_array, FilePrepareFunc prepare,
                              FileRowFunc row, FileProgressFunc progress, FileErrorFunc error, void* user,
                              uint32_t* rows, uint32_t commit_interval) {
  if (!serializer) return kBadParameter;
  SerializerMedium medium(*serializer);
  return Restore(connection, {medium, serializer}, columns, {sql, go_on, as_array, commit_interval},
                 {prepare, row, progress, error, user, rows});
}

ResultCode FileInsertDataF(_DbConnectS* connection, _BufFileS* file, const char16_t* sql,
                           const char16_t* specification, bool go_on, bool as_array, FilePrepareFunc prepare,
                           FileRowFunc row, FileProgressFunc progress, FileErrorFunc error, void* user,
                           uint32_t* rows) {
  if (!FileValidHndH(file)) return kBadHandle;
  FileMedium medium(file);
  return Restore(connection, {medium}, SpecifiedColumns(specification).list(), {sql, go_on, as_array, 0},
                 {prepare, row, progress, error, user, rows});
}

ResultCode FileInsertDataFromPartitionF(_DbConnectS* connection, _PartitionS* partition, const char16_t* sql,
                                        const char16_t* specification, bool go_on, bool as_array,
                                        FilePrepareFunc prepare, FileRowFunc row, FileProgressFunc progress,
                                        FileErrorFunc error, void* user, uint32_t* rows) {
  PartitionMedium medium(partition);
  return Restore(connection, {medium}, SpecifiedColumns(specification).list(), {sql, go_on, as_array, 0},
                 {prepare, row, progress, error, user, rows});
}
