// The database interface as the kernel's own layers use it: the operations of zqkrnl/db.h, a buffer for texts
// and a cursor that closes itself.
//
//   DbText<30> name;
//   DbCursor users;
//   ResultCode code = users.Open(nullptr, u"SELECT USRID FROM PROTUSR WHERE USRID>:1");
//   if (!code) code = users.Bind(u":1", first_user);
//   if (!code) code = users.Define(1, name);
//   if (!code) code = DbExecF(users);
//   while (!code && !(code = DbFetchF(users))) Use(name.Trimmed());
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "platform/text.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fld.h"

namespace siblings {

// Buffer of a text output of at most N characters. The character behind it stays 0.
template <uint32_t N>
struct DbText {
  char16_t text[N + 1] = {};
  uint32_t length = 0;  // of the value as it is stored

  std::u16string_view Stored() const { return {text, length}; }
  std::u16string_view Trimmed() const {
    std::u16string_view value = Stored();
    return platform::TrimRight(value);
  }
  bool IsBlank() const { return Trimmed().empty(); }
  // Ends the text behind its last character that is no blank.
  const char16_t* Cut() {
    text[Trimmed().size()] = 0;
    return text;
  }
};

class DbCursor {
 public:
  DbCursor() = default;
  DbCursor(DbCursor&& other) noexcept : cursor_(std::exchange(other.cursor_, nullptr)) {}
  DbCursor& operator=(DbCursor&& other) noexcept {
    std::swap(cursor_, other.cursor_);
    return *this;
  }
  ~DbCursor() { Close(); }

  ResultCode Open(_DbConnectS* connection, const char16_t* text, int32_t report = kReportAlways,
                  int32_t option = 0, int32_t count = 0) {
    Close();
    return DbOpenF(connection, text, option, count, report, &cursor_);
  }
  // A statement against a group, which may be null. Only a SELECT with `run` runs at once.
  ResultCode OpenOnGroup(_DbConnectS* connection, const char16_t* text, KXGrp* group,
                         int32_t report = kReportAlways, uint32_t option = 0, uint32_t second_option = 0,
                         _CardGrpS* card_group = nullptr, bool run = false) {
    Close();
    return DbOpenGrpF(connection, text, group, card_group, option, second_option, run, report, &cursor_);
  }
  ResultCode Close() { return cursor_ ? DbCloseF(std::exchange(cursor_, nullptr)) : kSuccess; }

  // The text must live as long as the cursor runs.
  ResultCode Bind(const char16_t* name, const char16_t* text, uint32_t type = kFldAlphanumeric) {
    return DbBindF(cursor_, name, type, text, 0);
  }
  template <uint32_t N>
  ResultCode Define(uint32_t column, DbText<N>& output, uint32_t type = kFldAlphanumeric) {
    return DbDefineF(cursor_, column, output.text, N, &output.length, type, nullptr);
  }

  operator _FVSqlS*() const { return cursor_; }

 private:
  _FVSqlS* cursor_ = nullptr;
};

// Whether the rows of this table have identifiers (kDbRowIds).
bool HasRowIds(_DbConnectS* connection, const char16_t* table);
// Uncommitted changes of a connection, up to the end that they come to. A savepoint begins others.
struct Work {
  bool is_committed = false;
  bool is_lost = false;  // taken back, or perhaps
};
std::shared_ptr<const Work> PresentWork(_DbConnectS* connection);  // null when nothing is uncommitted
// Transactions that ended without a known commit; and the same with what ROLLBACK TO has taken back.
uint64_t CountLostWorks(_DbConnectS* connection);
uint64_t CountSetbacks(_DbConnectS* connection);

// Lives from before a SELECT to behind the UPDATE that depends on its row. On a file nobody else writes
// meanwhile. On a server FOR UPDATE keeps the row until the end of the transaction, which this begins.
class ReadBeforeWrite {
 public:
  explicit ReadBeforeWrite(_DbConnectS* connection);
  ~ReadBeforeWrite();  // without any change since, the transaction ends
  ReadBeforeWrite(const ReadBeforeWrite&) = delete;
  ResultCode result() const { return result_; }  // else nothing may be written after what was read

 private:
  _DbConnectS* const connection_;
  ResultCode result_ = kSuccess;
  bool began_ = false;
};

// A record's details are read by further statements, while others may change or delete it all. Unless the
// engine knows of no change, its SELECT is run again afterwards. When that finds another row, or none, the
// next fetch gets it, and all is read again: nobody sees, prints or copies a record that has never been.
std::string RowToFetch(_FVSqlS* cursor);               // packed
bool FindsSameRow(_FVSqlS* cursor, std::string& row);  // or `row` becomes the other one
inline constexpr int kMostReadings = 5;  // some SELECTs never find the same, such as one of the time

// From its next execution on, the cursor's SELECT finds that many rows at most (0: all). A server would else
// send all that there are before the first is fetched. False for a text that takes no limit: all goes on as
// before.
bool LimitRows(_FVSqlS* cursor, uint32_t most);

// What the engine names in the refusal of a statement with that code: columns, as "T.NAME, T.CITY", or a
// constraint. Empty where it names nothing.
std::u16string NamesInRefusal(_FVSqlS* cursor, ResultCode code);

// For copies of rows: from now on the cursor's fetches round and cut nothing unseen (WriteExactOutput).
void FetchExactly(_FVSqlS* cursor);
// As DbBindF for a text, but all its characters count, also blanks at the end. Length 0 is null.
ResultCode BindExactly(_FVSqlS* cursor, const char16_t* name, const char16_t* text, uint32_t length);
// For buffers of users' values: from now on no number is cut as a code of the repository may be
// (WriteOutput).
void FetchWholeNumbers(_FVSqlS* cursor);
// For who fetches into db forms and binds them by their buffers; statements on groups need neither.
// Behind FldSetDbValFetchedV: has the field keep what the last fetch had to cut of its column, counted from 1
// (zqkrnl/fldcut.h).
void KeepCutValue(_FVSqlS* cursor, uint32_t position, _FldS* field);
// What FldKeepWholeDbValV takes, of a value that is whole in its db form; empty when that holds none.
std::string PackDbForm(uint32_t type, const void* db_value, uint32_t width);
// Whether bytes from outside are such a value.
bool IsPackedDbValue(std::string_view packed);
// Fills a db form of that width as a fetch of the value would.
void UnpackDbForm(std::string_view packed, uint32_t type, void* db_value, uint32_t width);
// Behind the binding: the buffer is the field's db form, and what that is only a part of is written whole.
void BindWholeValue(_FVSqlS* cursor, const char16_t* name, const _FldS* field);
// The same for a copy of a db form, with a copy of what the field kept beside it.
void BindWholeValue(_FVSqlS* cursor, const char16_t* name, std::span<const uint8_t> whole);

}  // namespace siblings
