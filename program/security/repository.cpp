// The security tables of the repository, and the stamp that tells their version.
#include <cstdio>

#include "fields/loading/repository_query.h"
#include "platform/code_page.h"
#include "platform/desktop/working.h"
#include "program/security/lists.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/prgloop.h"

namespace security {
namespace {

// Loads the security tables into Lists, and reads and writes the stamp of the last change. Reader
// runs a query for each table and visits the record's Members twice: OutputDefiner gives each
// field a column buffer, and RowTaker later fills the fields from those buffers, so the columns in
// the SQL must stand in the order of Members. Tables that others refer to are read first. Reader
// keeps the first failure and skips what follows, so ReadFromRepository asks for the result only
// at its end. ProtChgLastModifDateF reads the former stamp, forms one that differs, and updates
// the row or inserts it.
constexpr uint32_t Here(uint16_t number) { return Place(Module::PROTFILE, number); }

// The order must be that of Assignment::Members, because columns are matched by position. A
// further column can only follow at the end, as ASSIGNENTRYTYPE does.
#define ASSIGNMENT_COLUMNS                                                             \
  u"SELECT ENTRYSYSTID,ENTRYID,ASSIGNPRGTYPE,SYSTID,PRGID,USERCONTEXT,ASSIGNUSRTYPE, " \
  u"USRID,COMPID,STATIONID,DATESTART,DATEEND,TIMESTART,TIMEEND,WEEKDAYSTART, "         \
  u"WEEKDAYEND,LANGUAGE,DBENGINEID,ASSIGNVAL"
// `context` is a literal that is joined into the text: either the user context with its comma, or
// nothing.
#define ASSIGNMENT_ORDER(context) \
  u" FROM PROTASSIGN ORDER BY ENTRYSYSTID,ENTRYID,ASSIGNPRGTYPE,SYSTID,PRGID," context \
  u"ASSIGNUSRTYPE, USRID,COMPID,STATIONID,DATESTART,DATEEND,TIMESTART,TIMEEND,WEEKDAYSTART, WEEKDAYEND,LANGUAGE"
// Names each condition of the one row that carries the stamp. The INSERT in ProtChgLastModifDateF
// must write the same values, or the next UPDATE would not find its row.
#define WHERE_STAMP                                                                                          \
  u"WHERE ENTRYSYSTID = 'TALVIK'  AND  ENTRYID = '$LAST_UPDATE'  AND  ASSIGNPRGTYPE = 1  AND  "              \
  u"SYSTID = '$SYSTEM'  AND  PRGID = '$ALL'  AND  USERCONTEXT = '$DEFAULT'  AND  ASSIGNUSRTYPE = 2  AND  "   \
  u"USRID = '$EVERYBODY'  AND  COMPID = '$ALL'  AND  STATIONID = '$ALL'  AND  DATESTART = :START_DATE  AND " \
  u" "                                                                                                       \
  u"DATEEND = :END_DATE  AND  TIMESTART = :START_TIME  AND  TIMEEND = :END_TIME  AND  WEEKDAYSTART = -1  "   \
  u"AND  "                                                                                                   \
  u"WEEKDAYEND = -1  AND  LANGUAGE = -1  AND  DBENGINEID = -1 "

// The first day also serves as midnight, the start of the time span, and as the stamp of a
// repository that has none.
constexpr _DatePacketS kFirstDay = {1980, 1, 1, 0, 0, 0}, kLastDay = {2499, 12, 31, 0, 0, 0},
                       kLastSecond = {1980, 1, 1, 23, 59, 59};

// Turns kNotFound into kAlreadyShown like any failure, so callers for whom a missing row is normal
// must sort it out first.
ResultCode Reported(_FVSqlS* cursor, ResultCode result, uint32_t place) {
  if (result == kSuccess) return result;
  if (cursor) DbReportV(cursor, result, static_cast<int32_t>(place));  // opening shows its own failure
  return kAlreadyShown;
}

// ---- Rows as records

struct Column {
  // Has one place more than the widest field, for the zero that Trimmed writes. No text field may
  // be defined wider than kMostContext.
  char16_t text[kMostContext + 1] = {};
  _DatePacketS packet = {};
  uint32_t length = 0;

  // Sets the end from the length of this fetch, because the buffer is used again for each row and
  // may hold the rest of a longer text. Limiting the length keeps the zero inside the buffer.
  const char16_t* Trimmed() {
    text[TrimmedLength(text, std::min(length, kMostContext))] = 0;
    return text;
  }
};

struct OutputDefiner {
  void operator()(Text&, uint32_t most) { Define(kFldAlphanumeric, most); }
  // Numbers are fetched as text, for which five characters must do, and RowTaker converts them.
  void operator()(int32_t&) { Define(kFldNumber, 5); }
  void operator()(_DatePacketS&, _FldTypeE type) { Define(type, sizeof(_DatePacketS)); }
  void operator()(_ListHeaderS&) { Define(kFldAlphanumeric, kMostContext); }

  void Define(uint32_t type, uint32_t width) {
    // Added even after a failure, so that the number of columns still matches the fields. The size
    // after adding is the column's position, counted from 1.
    Column& column = columns.emplace_back();
    void* buffer = type == kFldDate || type == kFldTime ? static_cast<void*>(&column.packet) : column.text;
    if (result == kSuccess)
      result = DbDefineF(cursor, static_cast<uint32_t>(columns.size()), buffer, width, &column.length, type,
                         nullptr);
  }

  _FVSqlS* cursor;
  // A deque, because the database is given the addresses of buffers and lengths, and these must
  // not move when further columns are added.
  std::deque<Column>& columns;
  ResultCode result = kSuccess;
};

// Takes one column for each field, so it relies on Members visiting the fields in the same order
// as for OutputDefiner.
struct RowTaker {
  // The lists must keep the text, since the next fetch overwrites the buffer.
  void operator()(Text& text, uint32_t) { text = lists.Keep((next++)->Trimmed()); }
  void operator()(int32_t& number) { number = static_cast<int32_t>(platform::_wtoi64((next++)->Trimmed())); }
  void operator()(_DatePacketS& packet, _FldTypeE type) {
    packet = (next++)->packet;
    // Puts the time on the first day, whatever date came with it, so that comparing two times
    // compares only the clock.
    if (type == kFldTime) packet = {kFirstDay.year, 1, 1, packet.hour, packet.minute, packet.second};
  }
  void operator()(_ListHeaderS& attributes) {
    // The record is new for each row, so its list must be set up before anything is parsed into
    // it.
    AttrInitListV(&attributes);
    Expect(AttrParseListF(&attributes, (next++)->Trimmed()), Here(1));
  }

  Lists& lists;
  std::deque<Column>::iterator next;
};

// These rows have a shape that no list has.
struct Id {
  Text id;
  void Members(auto& visit) { visit(id, kMostId); }
};
struct TypedAssignment : Assignment {
  Text kind;  // empty or 1: the assignment is that of an entry
  // The base fields come first and the kind last, as in the SELECT for this record.
  void Members(auto& visit) {
    Assignment::Members(visit);
    visit(kind, 5);
  }
};

class Reader {
 public:
  Reader(_DbConnectS* connection, Lists& lists) : connection_(connection), lists_(lists) {}

  ResultCode result() const { return result_; }
  // Opens the statement without showing a failure. Only a parse error counts as not understood;
  // after any other failure the answer is true, and the real reading then meets and reports it.
  bool Understands(const char16_t* text) const {
    return siblings::DbCursor().Open(connection_, text, kReportNever) != kSqlParseError;
  }

  // Gives `take` each row as a record. Does nothing after a failure.
  template <class Record>
  void Rows(const char16_t* text, auto take, const char16_t* system = nullptr) {
    if (result_ != kSuccess) return;
    // Declared before the query, so that the buffers outlive the cursor that holds their
    // addresses.
    std::deque<Column> columns;
    RepositoryQuery query(Here(2));
    ResultCode result = query.DbCursor::Open(connection_, text);
    // Starts with the result of opening, so after a failure the visit defines nothing and the
    // failure is kept.
    OutputDefiner definer{query, columns, result};
    // This record is visited only for its shape; its values are not used.
    Record().Members(definer);
    result = definer.result;
    if (!result && system) result = query.Bind(u":APPSYSTNAME", system);
    if (!result) result = DbExecF(query);
    // Ends when a fetch finds no more rows, and also when `take` has itself read something with
    // this reader and failed.
    while (!result && !result_ && !(result = DbFetchF(query))) {
      Record record;
      // Starts at the first column again for each row.
      RowTaker taker{lists_, columns.begin()};
      record.Members(taker);
      take(record);
    }
    // kNotFound is the normal end of the rows. A failure from a reading inside `take` has been
    // reported already and is not replaced.
    if (!result_ && result != kNotFound) result_ = Reported(query, result, Here(3));
  }

  template <class Record>
  void Into(KeyedList<Record>& list, const char16_t* text) {
    Rows<Record>(text, [&](const Record& record) { list.Add(record); });
  }
  template <class Record>
  void Referring(const char16_t* text) {
    Rows<Record>(text, [&](const Record& record) { lists_.Add(record); });
  }

 private:
  _DbConnectS* const connection_;
  Lists& lists_;
  ResultCode result_ = kSuccess;
};

void ReadPrograms(Reader& reader, Lists& lists) {
  reader.Rows<Id>(u"SELECT APPSYSTNAME FROM SYSTSYST ORDER BY APPSYSTNAME", [&](const Id& system) {
    // The entry for the whole system is what FindProgram can fall back on for a program that is
    // not listed.
    lists.programs.Add({system.id, kAll});
    KeyText<kMostId> upper_case;
    upper_case.Set(system.id.data());
    // Runs while the query for the systems is still open, which works because each call of Rows
    // has its own query and buffers.
    reader.Rows<Id>(
        u"SELECT APPNAME FROM SYSTAPP WHERE APPSYSTNAME = :APPSYSTNAME ORDER BY APPNAME",
        [&](const Id& program) {
          lists.programs.Add({system.id, program.id});
        },
        upper_case.text);
  });
}

// Reads the users. Returns false for a repository of an earlier release, which knows neither attributes of
// users nor roles.
bool ReadUsers(Reader& reader, Lists& lists) {
  constexpr const char16_t* kWithAttributes = u"SELECT USRID,ATTRSVAL FROM PROTUSR ORDER BY USRID";
  // Calls PrgMsgLoopB after each user, so what runs there finds the lists only partly filled.
  auto add = [&](const User& user) {
    lists.users.Add(user);
    platform::NoteWorkDone();
    PrgMsgLoopB(0, 1);
  };
  // Tried out first, because a failed reading would stay in the reader and stop the ones that
  // follow.
  if (reader.Understands(kWithAttributes)) {
    reader.Rows<User>(kWithAttributes, add);
    return true;
  }
  reader.Rows<Id>(u"SELECT USRID FROM PROTUSR ORDER BY USRID", [&](const Id& row) {
    User user{{{}, row.id}};
    // RowTaker does this only when the column is read. Here it is missing, but profiles still
    // point to the list.
    AttrInitListV(&user.attributes);
    add(user);
  });
  return false;
}

// ---- The stamp: the value of one assignment, "2024/01/31 08:30:00"

ResultCode OpenOnStamp(RepositoryQuery& query, _DbConnectS* connection, const char16_t* text) {
  // Fills the four places of WHERE_STAMP, which the INSERT has too. The packets are constants of
  // the file, so their addresses are still good when the statement runs.
  ResultCode result = query.DbCursor::Open(connection, text);
  if (!result) result = DbBindF(query, u":START_DATE", kFldDateTime, &kFirstDay, sizeof kFirstDay);
  if (!result) result = DbBindF(query, u":END_DATE", kFldDateTime, &kLastDay, sizeof kLastDay);
  if (!result) result = DbBindF(query, u":START_TIME", kFldDateTime, &kFirstDay, sizeof kFirstDay);
  if (!result) result = DbBindF(query, u":END_TIME", kFldDateTime, &kLastSecond, sizeof kLastSecond);
  return result;
}

// Runs a statement that writes the stamp. Returns kNotFound when no row was written.
ResultCode WriteStamp(_DbConnectS* connection, const char16_t* statement, const char16_t* value) {
  RepositoryQuery query(Here(4));
  ResultCode result = OpenOnStamp(query, connection, statement);
  if (!result) result = query.Bind(u":ASSIGN_VAL", value);
  if (!result) result = DbExecF(query);
  // Since Reported passes no kNotFound on, that result can only mean that the statement ran and
  // touched no row.
  if (result) return Reported(query, result, Here(5));
  return DbRowsU(query) ? kSuccess : kNotFound;
}

}  // namespace

// After a failure the later calls do nothing, so the lists may be incomplete and count only if the
// result is kSuccess.
ResultCode ReadFromRepository(_DbConnectS* connection, Lists& lists) {
  Reader reader(connection, lists);
  reader.Into(lists.entries,
              u"SELECT ENTRYSYSTID,ENTRYID,DATATYPE,DEFAULTVAL,SUPERVAL,CONFLICTRES FROM PROTENTRY ORDER BY "
              u"ENTRYSYSTID,ENTRYID");
  ReadPrograms(reader, lists);
  reader.Into(lists.program_groups, u"SELECT SYSTID,PRGGRPID FROM PROTPRGGRP ORDER BY SYSTID,PRGGRPID");
  reader.Referring<ProgramMembership>(
      u"SELECT SYSTID,PRGGRPID,MBRTYPE,MBRSYSTID,MBRID FROM PROTPRGGRPMBR ORDER BY "
      u"SYSTID,PRGGRPID,MBRTYPE,MBRSYSTID,MBRID");
  const bool knows_roles = ReadUsers(reader, lists);
  reader.Into(lists.user_groups, u"SELECT USRGRPID FROM PROTUSRGRP ORDER BY USRGRPID");
  reader.Referring<UserMembership>(
      u"SELECT USRGRPID,MBRTYPE,MBRID FROM PROTUSRGRPMBR ORDER BY USRGRPID,MBRTYPE,MBRID");
  // Without roles, the tables for functions and roles are not asked for, and each assignment is
  // that of an entry.
  if (!knows_roles) {
    reader.Rows<Assignment>(ASSIGNMENT_COLUMNS ASSIGNMENT_ORDER(u"USERCONTEXT,"),
                            [&](const Assignment& row) { lists.Add(row, false); });
    return reader.result();
  }
  reader.Referring<Function>(
      u"SELECT APPSYSTNAME,FUNCID,ENTRYSYSTID,ENTRYID,FUNCVALUE FROM PROTFUNC ORDER BY APPSYSTNAME,FUNCID");
  reader.Into(lists.roles, u"SELECT APPSYSTNAME,ROLEID FROM PROTROLE ORDER BY APPSYSTNAME,ROLEID");
  reader.Referring<RoleFunction>(
      u"SELECT APPSYSTNAME,ROLEID,FUNCID FROM PROTROLEFUNC ORDER BY APPSYSTNAME,ROLEID,FUNCID");
  reader.Rows<TypedAssignment>(ASSIGNMENT_COLUMNS u",ASSIGNENTRYTYPE" ASSIGNMENT_ORDER(u""),
                               [&](const TypedAssignment& row) {
                                 // An empty kind or "1" gives false, the assignment of an entry;
                                 // "2" gives true.
                                 lists.Add(row, !row.kind.empty() && platform::_wtoi64(row.kind.data()) != 1);
                               });
  return reader.result();
}

// Returns true with the first day if there is no stamp yet. False means that the stamp could not
// be read, or that its text lacks a date or a time.
bool ReadStamp(_DbConnectS* connection, _DatePacketS& stamp) {
  siblings::DbText<kMostValue> value;
  RepositoryQuery query(Here(6));
  ResultCode result = OpenOnStamp(query, connection, u"SELECT ASSIGNVAL FROM PROTASSIGN " WHERE_STAMP);
  if (!result) result = query.Define(1, value);
  if (!result) result = DbExecF(query);
  if (!result) result = DbFetchF(query);
  // Set before the result is looked at, so that the caller has a defined value in each case.
  stamp = kFirstDay;
  if (result == kNotFound) return true;
  // Without its time, two changes of one day would look the same.
  return Reported(query, result, Here(7)) == kSuccess &&
         DatCnvDateStrToDatePacketU(value.Cut(), kYearMonthDay, &stamp) == (kDateFound | kTimeFound);
}

namespace {

// Returns the stamp for a change at that moment. It is never that of the change before, which the same second
// or a clock that is behind would give again.
_DatePacketS NextStamp(_DbConnectS* connection, const _DatePacketS& moment) {
  constexpr int64_t kDay = 24 * 60 * 60;
  _DatePacketS former;
  // Without a readable former stamp there is nothing to differ from.
  if (!ReadStamp(connection, former)) return moment;
  const int64_t ahead = SecondsOf(former) - SecondsOf(moment);
  // With a former stamp of 08:30:00, a change at 08:31:00 is 60 seconds past it and keeps its own
  // time. One at 08:30:00 or 08:29:50 is 0 or 10 seconds behind and gets 08:30:01. If the former
  // stamp is a day or more ahead, the moment is taken, which differs from it anyway.
  if (ahead < 0 || ahead >= kDay) return moment;
  // Works on the total of seconds, so that 23:59:59 goes over to 00:00:00 of the next day. For
  // 08:30:01 `second` is 30601, from which the divisions below give 8, 30 and 1.
  const int64_t next = SecondsOf(former) + 1, second = next % kDay;
  uint32_t year, month, day;
  DatCnvDaysToYMDV(static_cast<int32_t>(next / kDay), &year, &month, &day);
  const auto narrow = [](int64_t number) { return static_cast<uint16_t>(number); };
  return {narrow(year),       narrow(month), narrow(day), narrow(second / 3600), narrow(second / 60 % 60),
          narrow(second % 60)};
}

}  // namespace
}  // namespace security

// Only the day is checked, not the time. The stamp that is written can be later than `date`, so a
// caller that needs the exact one must read it back.
ResultCode ProtChgLastModifDateF(_DbConnectS* connection, const _DatePacketS* date) {
  if (!date || DatValidDateF(date->year, date->month, date->day) != kSuccess) return kBadParameter;
  const _DatePacketS stamp = security::NextStamp(connection, *date);
  // The stamp has fixed separators, because workstations of every locale read it.
  char text[48];
  // Fixed widths with leading zeros give the form that ReadStamp takes apart, with the year first.
  std::snprintf(text, sizeof text, "%04u/%02u/%02u %02u:%02u:%02u", stamp.year, stamp.month, stamp.day,
                stamp.hour, stamp.minute, stamp.second);
  const std::u16string value = platform::Utf16(text);
  const ResultCode result = security::WriteStamp(
      connection, u"UPDATE PROTASSIGN SET ASSIGNVAL = :ASSIGN_VAL " WHERE_STAMP, value.c_str());
  // Only a missing row leads on to the INSERT. Success and a failure already shown both end here.
  if (result != kNotFound) return result;
  return security::WriteStamp(connection,
                              u"INSERT INTO PROTASSIGN (ENTRYSYSTID, ENTRYID,  ASSIGNPRGTYPE, SYSTID, PRGID, "
                              u" USERCONTEXT, ASSIGNUSRTYPE, "
                              u"USRID, COMPID, STATIONID,  DATESTART, DATEEND,  TIMESTART, TIMEEND,  "
                              u"WEEKDAYSTART, WEEKDAYEND,  LANGUAGE, "
                              u"DBENGINEID, ASSIGNVAL) VALUES('TALVIK', '$LAST_UPDATE',        1, '$SYSTEM', "
                              u"'$ALL',        '$DEFAULT', 2, "
                              u"'$EVERYBODY',        '$ALL', '$ALL',        :START_DATE, :END_DATE,        "
                              u":START_TIME, :END_TIME,        "
                              u"-1, -1, -1, -1,        :ASSIGN_VAL)",
                              value.c_str());
}
