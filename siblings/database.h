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

// A buffer for a text output of at most N characters. The character after them stays 0.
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
  // Cuts the blanks at the end, and returns the text.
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
  // Opens a statement on a group, which may be null. It runs at once only if it is a SELECT and `run` is
  // true.
  ResultCode OpenOnGroup(_DbConnectS* connection, const char16_t* text, KXGrp* group,
                         int32_t report = kReportAlways, uint32_t option = 0, uint32_t second_option = 0,
                         _CardGrpS* card_group = nullptr, bool run = false) {
    Close();
    return DbOpenGrpF(connection, text, group, card_group, option, second_option, run, report, &cursor_);
  }
  ResultCode Close() { return cursor_ ? DbCloseF(std::exchange(cursor_, nullptr)) : kSuccess; }

  // Binds a text, which must live as long as the cursor runs.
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

// Returns whether the rows of this table have identifiers (kDbRowIds).
bool HasRowIds(_DbConnectS* connection, const char16_t* table);
// A unit of uncommitted changes of a connection, and how it has ended. A savepoint begins another one.
struct Work {
  bool is_committed = false;
  bool is_lost = false;  // taken back, or nobody knows whether it was committed
};
std::shared_ptr<const Work> PresentWork(_DbConnectS* connection);  // null when nothing is uncommitted
// CountLostWorks counts the transactions that ended without a known commit, CountSetbacks each ROLLBACK TO,
// too.
uint64_t CountLostWorks(_DbConnectS* connection);
uint64_t CountSetbacks(_DbConnectS* connection);

// Keeps others from changing a row between the SELECT that reads it and the UPDATE that depends on it. Make
// one before the SELECT, and let it live until after the UPDATE. On a file nobody else writes meanwhile. On a
// server FOR UPDATE keeps the row until the end of the transaction, which this begins.
class ReadBeforeWrite {
 public:
  explicit ReadBeforeWrite(_DbConnectS* connection);
  ~ReadBeforeWrite();  // ends the transaction if nothing was changed
  ReadBeforeWrite(const ReadBeforeWrite&) = delete;
  ResultCode result() const { return result_; }  // after a failure nothing may be written

 private:
  _DbConnectS* const connection_;
  ResultCode result_ = kSuccess;
  bool began_ = false;
};

// A record's details are read by further statements, while others may change or delete it all. Unless the
// engine knows of no change, FindsSameRow runs its SELECT again afterwards. When that finds another row, or
// none, the next fetch gets it, and all is read again: nobody sees, prints or copies a record that has never
// been.
std::string RowToFetch(_FVSqlS* cursor);               // the one that the next fetch gives, packed
bool FindsSameRow(_FVSqlS* cursor, std::string& row);  // if not, `row` becomes the other one
inline constexpr int kMostReadings = 5;  // some SELECTs never find the same, such as one of the time

// Limits the rows that the cursor's SELECT finds from its next execution on (0: all). A server would else
// send all of them before the first is fetched. Returns false, and changes nothing, for a text that takes no
// limit.
bool LimitRows(_FVSqlS* cursor, uint32_t most);

// Returns the columns, as "T.NAME, T.CITY", or the constraint that the engine named when it refused the
// cursor's statement with that code. The text is empty where it named nothing.
std::u16string NamesInRefusal(_FVSqlS* cursor, ResultCode code);

// From now on the cursor's fetches round and cut nothing unseen (WriteExactOutput). Copies of rows need that.
void FetchExactly(_FVSqlS* cursor);
// Binds a text with all its characters, also the blanks at its end, which DbBindF drops. Length 0 is null.
ResultCode BindExactly(_FVSqlS* cursor, const char16_t* name, const char16_t* text, uint32_t length);
// From now on the cursor's fetches cut no number, as they may do with a code of the repository (WriteOutput).
// Buffers of users' values need that.
void FetchWholeNumbers(_FVSqlS* cursor);
// Has the field keep what the last fetch had to cut of that column, which counts from 1 (zqkrnl/fldcut.h).
// Who fetches into a db form by its buffer calls this after FldSetDbValFetchedV; statements on groups need
// neither this nor BindWholeValue.
void KeepCutValue(_FVSqlS* cursor, uint32_t position, _FldS* field);
// Packs the value of a db form that holds it whole, for FldKeepWholeDbValV. The result is empty when the db
// form holds none.
std::string PackDbForm(uint32_t type, const void* db_value, uint32_t width);
// Returns whether bytes that come from outside are such a packed value.
bool IsPackedDbValue(std::string_view packed);
// Fills a db form of that width as a fetch of the packed value would.
void UnpackDbForm(std::string_view packed, uint32_t type, void* db_value, uint32_t width);
// Tells an input, after its binding, that the buffer is the field's db form. When that holds only a part of
// the value, the whole value is written.
void BindWholeValue(_FVSqlS* cursor, const char16_t* name, const _FldS* field);
// Does the same for a copy of a db form; `whole` is a copy of what the field kept beside it.
void BindWholeValue(_FVSqlS* cursor, const char16_t* name, std::span<const uint8_t> whole);

}  // namespace siblings
