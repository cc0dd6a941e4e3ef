// Database interface: connections, SQL statements with named inputs and typed outputs, transactions, errors.
//
//   connection   _DbConnectS   opened from an entry of the connection catalog; two of them are current, that
//                              of the data and that of the repository (they may be the same)
//   cursor       _FVSqlS       an open SQL statement of a connection
//
//   open -> bind inputs, define outputs -> execute -> fetch until kNotFound -> close
//
// Inputs and outputs are addresses: an execution reads the inputs as they are then, every fetch fills the
// outputs. Buffers are described by field types (_FldTypeE). Texts are UTF-16; dates are packets of 12 bytes.
//
// Handles belong to the data instance of the calling thread. A handle that is null, foreign or closed returns
// kBadHandle, or null, 0, false or an empty text. Closing a connection closes its cursors.
//
// A report code says who tells the user about a failure: 0 nobody, -1 this module, any other value this
// module with that place of an internal error. Opening a cursor and logging on show their own failures; for
// the rest the caller calls DbReportV.
#pragma once

#include "zqkrnl/base.h"

struct _DbConnectS;
struct _FVSqlS;
struct _DbArgS;  // list of named values
struct _CatEntryS;
struct _CardGrpS;
struct _FldS;
class KXGrp;

inline constexpr int32_t kReportNever = 0, kReportAlways = -1;

// Sent to the main window each time the current data connection has no uncommitted changes any more. The host
// answers it with PrgOnCommitStateChangeMsgL.
inline constexpr uint32_t DBM_COMMITSTATE = 1048;

// ---- Connections

ZQ_API _DbConnectS* DbDataConnH();
ZQ_API _DbConnectS* DbVltConnH();  // the repository
ZQ_API void DbSetDataConnV(_DbConnectS* connection);
ZQ_API void DbSetVltConnV(_DbConnectS* connection);

// Opens a connection of the catalog; without a name the user chooses among the types of the mask
// (EnvAskConnectInfoF). After a failure it returns null, with the reason in `status`. The connection still
// has to be logged on.
ZQ_API _DbConnectS* DbConnOpenH(const char16_t* catalog_name, uint32_t type_mask, ResultCode* status);
// Makes a connection from an entry. A password that is given stands in for the entry's. One of type
// kEntryPassword never reaches the database.
ZQ_API _DbConnectS* DbConnMakeH(const _CatEntryS* entry, const char16_t* password);
ZQ_API ResultCode DbConnLogOnF(_DbConnectS* connection);
ZQ_API ResultCode DbConnCloseF(_DbConnectS* connection);   // takes back what is not committed
ZQ_API _DbConnectS* DbConnNextH(_DbConnectS* connection);  // null gives the first; in order of creation
ZQ_API bool DbConnIsValidB(_DbConnectS* connection);       // open and logged on

// These texts live as long as the connection.
ZQ_API const char16_t* DbConnNamePsz(_DbConnectS* connection);
ZQ_API const char16_t* DbConnMVltPathPsz(_DbConnectS* connection);  // micro-repository paths, null when blank
ZQ_API const char16_t* DbConnEnginePsz(_DbConnectS* connection);
ZQ_API const char16_t* DbConnVersionPsz(_DbConnectS* connection);

enum _DbCapsE : uint32_t {
  kDbRowIds = 1,
  kDbKeptCursors = 2,    // cursors may stay open between uses, over commits too
  kDbIndicatorKeys = 8,  // keys that may be empty compare as (C=:C OR (:$C=0 AND C IS NULL))
  kDbNvlKeys = 16,       // ... through NVL; wins over the former
  kDbCommitAtOnce = 0x80,
  kDbNoLocate = 0x400,         // has no ZQ_LOCATE
  kDbAutoIncrement = 0x10000,  // the database fills auto-increment columns, read after the INSERT
  kDbSequences = 0x20000,      // the value can be had before the INSERT
  kDbDefaultWord = 0x40000,    // takes DEFAULT in a list of values
};
ZQ_API uint32_t DbConnCapsU(_DbConnectS* connection);
ZQ_API int32_t DbConnKindI(_DbConnectS* connection);  // number of the kind of DBMS, -1 without a connection

ZQ_API uint32_t DbConnRowIdSizeU(_DbConnectS* connection);
// Gives the row identifier of the last INSERT into that table (null: into any) as a decimal text, with blanks
// up to `size` and no terminator. Returns its length, or 0 when it is unknown.
ZQ_API uint32_t DbConnLastRowIdU(_DbConnectS* connection, const char16_t* table, char16_t* buffer,
                                 uint32_t size);
// Puts the value of an auto-increment column into its field: after the INSERT, or with `before` the next
// value of the sequence. `sequence` is null or empty where the sequence belongs to the column.
ZQ_API void DbConnAutoIncV(_DbConnectS* connection, _FldS* field, bool before, const char16_t* sequence);

// These tell whether the database spells a name differently, how, and how many characters that may add.
ZQ_API bool DbConnIsNameCnvB(_DbConnectS* connection, const char16_t* name);
ZQ_API void DbConnCnvNameF(_DbConnectS* connection, const char16_t* name, char16_t* buffer, uint32_t size);
ZQ_API uint32_t DbConnCnvExtraU(_DbConnectS* connection);

ZQ_API void DbConnFreeCacheV(_DbConnectS* connection);  // prepared statements that nobody uses
ZQ_API void DbConnBeforeErrV(_DbConnectS* connection);  // an error about the connection is about to be shown
ZQ_API bool DbConnIsNoRowOkB(_DbConnectS* connection);  // a join that finds no row counts as done

// ---- Transactions: one begins by itself with the first statement that writes. A null connection is that of
// the repository.

ZQ_API bool DbConnIsWorkB(_DbConnectS* connection);  // uncommitted changes exist
// Commits. After a failure the changes are still pending only while DbConnIsWorkB says so: the engine may
// have taken them back, as on a full disk. A later commit then returns 0 and stores nothing of them. A lost
// connection comes back at its next use; after lost work it writes nothing until a commit, which fails, or a
// rollback.
ZQ_API ResultCode DbConnCommitF(_DbConnectS* connection);
ZQ_API ResultCode DbConnRollbackF(_DbConnectS* connection);
ZQ_API void DbConnEndWorkV(_DbConnectS* connection);  // a unit of work is complete, committed or not

// ---- Parameters of the DBMS in a catalog entry. Names hold 1 to 30 characters and are found without regard
// to case; "$DrvId" is the entry's driver id. Those of kDbmsSqlite:
//
//   DATABASE   the path of the file
//   CREATE     1 makes a file that is missing
//   JOURNAL    DELETE for the plain journal. Else the first write puts the file into WAL mode for good
//   TIMEOUT    milliseconds to wait for the lock of another connection, and then of the next; else 5000
//   DAYS       LONG stores and binds a date as '1990-02-03 00:00:00', a time as '1980-01-01 08:00:00'.
//              Else they are '1990-02-03' and '08:00:00'. Every form is read
//   REFERENCES 0 keeps none between tables. Else the engine refuses to write a table whose reference lacks
//              its parent table, or a unique key there
//
// Those of kDbmsOdbc, a PostgreSQL server:
//
//   DSN        a data source of unixODBC, or
//   DRIVER     the name under which the ODBC driver is registered (no path), with
//   SERVER, PORT, DATABASE, SSLMODE
//   UID        the user, whose password is the entry's, of type kDatabasePassword
//   TIMEOUT    as above

// Makes the parameter block of a new entry. `failed` gets the index of the parameter that was refused, or -1.
ZQ_API ResultCode DbParBuildF(uint8_t* block, uint32_t kind_index, const char16_t* const* names,
                              const char16_t* const* values, uint32_t count, int32_t* failed);
// Reads a parameter into a buffer of `size` characters. Returns kNotFound without such a parameter,
// kBadParameter when the value does not fit.
ZQ_API ResultCode DbParGetF(const _CatEntryS* entry, const char16_t* name, char16_t* buffer, uint32_t size);
// Changes a parameter; an empty value removes it. Returns kBadParameter for a bad name, an unknown driver or
// a full block: nothing is changed.
ZQ_API ResultCode DbParSetF(_CatEntryS* entry, const char16_t* name, const char16_t* value);
// Makes the block of a new entry from the 256 bytes of older catalogs. Returns kBadRecord when another
// program has written them.
ZQ_API ResultCode DbParCnvOldF(const char16_t* driver_id, const uint8_t* old_block, uint8_t* block,
                               uint32_t flag);

// ---- Cursors

inline constexpr int32_t kDbDescribeOnly = 128;
// Opens a cursor. A null connection stands for that of the repository or, without one, that of the data. A
// text that the database cannot run is refused here (kSqlParseError). An option from 0 to 255 may hold
// kDbDescribeOnly: the cursor only describes its columns.
ZQ_API ResultCode DbOpenF(_DbConnectS* connection, const char16_t* text, int32_t option, int32_t count,
                          int32_t report, _FVSqlS** cursor);
// Binds an input by its name, with or without ":". With the length 0 a text ends at its terminator. Returns
// kBadParameter when the text has no such name.
ZQ_API ResultCode DbBindF(_FVSqlS* cursor, const char16_t* name, uint32_t type, const void* buffer,
                          uint32_t length);
// Defines where a column goes; column 1 is the first. A fetch fills `width` units with the value, cut if it
// is longer, and blanks, without a terminator. `length` and the indicator (2 for NULL, else 0) may be null.
// Dates take 12 bytes.
ZQ_API ResultCode DbDefineF(_FVSqlS* cursor, uint32_t column, void* buffer, uint32_t width, uint32_t* length,
                            uint32_t type, uint32_t* indicator);
ZQ_API ResultCode DbExecF(_FVSqlS* cursor);
ZQ_API ResultCode DbFetchF(_FVSqlS* cursor);  // kNotFound after the last row
ZQ_API uint32_t DbRowsU(_FVSqlS* cursor);     // rows changed, or fetched so far
ZQ_API void DbReportV(_FVSqlS* cursor, ResultCode code, int32_t report);
ZQ_API ResultCode DbCloseF(_FVSqlS* cursor);

ZQ_API ResultCode DbEndSeriesF(_FVSqlS* cursor);  // a series of executions is complete
ZQ_API void DbDropSeriesV(_FVSqlS* cursor);       // ... is given up
ZQ_API ResultCode DbNextArrayErrF(_FVSqlS* cursor);
ZQ_API ResultCode DbEndArrayF(_FVSqlS* cursor);
ZQ_API uint32_t DbCacheOptU(uint32_t cache_option, uint32_t* second_option);  // returns the first option

enum : uint32_t { kDbStateUsable = 0, kDbStateNoRow = 1 };
// Returns the state of a cursor, or kBadHandle when it is dead. Only a group's statement tells after its
// execution that no row waits.
ZQ_API uint32_t DbStateU(_FVSqlS* cursor);
ZQ_API _DbConnectS* DbStmtConnH(_FVSqlS* cursor);
ZQ_API bool DbCanFetchB(_FVSqlS* cursor);
// Gives the name (for which there is room for `name_size` characters and the terminator), size and type of a
// column. Returns kBadParameter after the last one.
ZQ_API ResultCode DbDescribeF(_FVSqlS* cursor, uint32_t column, char16_t* name, uint32_t name_size,
                              uint32_t* size, uint32_t* type);
ZQ_API ResultCode DbSetTextF(_FVSqlS* cursor, const char16_t* text);  // keeps the inputs by their names
ZQ_API void DbSetParamV(_FVSqlS* cursor, uint32_t value);
// Tells that this memory is about to go: no cursor reads or writes it any more.
ZQ_API void DbForgetBufV(const void* address, size_t size);
// Returns the stored bytes of a text or of raw data in the current row, for a column that has no output or
// one of raw data. They live until the next call on the cursor.
ZQ_API const void* DbColBytesP(_FVSqlS* cursor, uint32_t column, uint32_t* size);

// ---- Questions about an SQL text and about field types

ZQ_API uint32_t DbSelCountU(const char16_t* text);  // columns of the select list
// Gives the alias, name or expression of a column. The buffer has room for `width` characters and the
// terminator.
ZQ_API void DbSelNameF(const char16_t* text, uint32_t column, char16_t* buffer, uint32_t width);
ZQ_API bool DbIsOwnNameB(const char16_t* name);  // the module itself supplies the value of this input

ZQ_API uint32_t DbTypeStoreU(uint32_t type);  // 0 unknown, 1 characters or bytes, 2 date packet
ZQ_API uint32_t DbTypeClassU(uint32_t type);  // 1 number, 2 date or time, 3 text

// ---- Statements against field groups
//
// An input :GROUP.FIELD is that field; a plain name is looked for in the statement's group, then outside the
// groups of macro-commands, as an attached column before a field's name. Each execution first brings the
// bound fields to db form. Columns go to the fields that INTO names, else to those of the group that have
// their names; each fetch gives these both forms. The first DbDefineF frees all outputs that were found so.
//
// A plain cursor knows only the names GROUP.FIELD of all this, as destinations and as inputs that nobody has
// bound.

// Opens a statement; DbCloseF closes it. A null connection is that of the data. Group and card group may be
// null. With `run` a SELECT runs at once, with the values of that moment, and its failure is one of the
// opening.
ZQ_API ResultCode DbOpenGrpF(_DbConnectS* connection, const char16_t* text, KXGrp* group,
                             _CardGrpS* card_group, uint32_t option, uint32_t second_option, bool run,
                             int32_t report, _FVSqlS** statement);
// Ties free outputs as FldAssociateFVSqlArgOldWayU does. Returns kNotFound when there are columns and none
// reaches a field.
ZQ_API ResultCode DbAssocGrpF(_FVSqlS* statement, const char16_t* group, uint32_t search_mode, bool messages);

// Fetches a row. That writes all db forms, then raises kEventGrpBeforeDbToValue, per field kEventFldDbToValue
// and kEventFldAnswerChanged, and kEventGrpAfterDbToValue. Here the mask says which (kRaiseFldDbToValue ...
// of fldcnv.h); other fetches raise those that a script handles. SQL that a handler runs gets the row's
// values, also of fields whose turn has not come.
ZQ_API ResultCode DbFetchGrpF(_FVSqlS* statement, uint32_t event_mask);
// Fetches a row, and marks the fields as unchanged only with `unchanged`. Other fetches always do.
ZQ_API ResultCode DbFetchFldF(_FVSqlS* statement, bool unchanged);

ZQ_API bool DbInIsOpenB(_FVSqlS* statement);  // an input has no value yet
// Gives the name of an input, which lives as long as the statement. Input 0 is the first; after the last one
// it returns kBadParameter.
ZQ_API ResultCode DbInNameF(_FVSqlS* statement, uint32_t input, const char16_t** name, bool* bound);
ZQ_API ResultCode DbInBindFldF(_FVSqlS* statement, uint32_t input, _FldS* field);
ZQ_API uint32_t DbOutCountU(_FVSqlS* statement);

enum _DbOutKindE : uint32_t { kOutFree = 0, kOutBuffer = 1, kOutIntoField = 2, kOutNamedField = 3 };
// Describes an output. `name` is the destination after INTO, or an empty text. Output 0 is the first; after
// the last one it returns kBadParameter.
ZQ_API ResultCode DbOutNameF(_FVSqlS* statement, uint32_t output, const char16_t** name, uint32_t* kind,
                             _FldS** field);
ZQ_API ResultCode DbOutFldF(_FVSqlS* statement, uint32_t column, _FldS* field);  // column 1 is the first
ZQ_API bool DbOutAllBoundB(_FVSqlS* statement);
ZQ_API int32_t DbIntoCountI(_FVSqlS* statement);  // -1 without INTO
ZQ_API const char16_t* DbIntoNamePsz(_FVSqlS* statement, uint32_t index);
ZQ_API const char16_t* DbTextPsz(_FVSqlS* statement);  // as the caller gave it

// ---- Lists of named values, and queries of one row

// Adds a named value to a list, or to a new one when `list` is null. Returns the list, or null without
// memory. The buffer is read when the text runs.
ZQ_API _DbArgS* DbArgAddH(_DbArgS* list, bool qualified, const char16_t* name, const void* buffer,
                          uint32_t type);
// Adds the db form of a field. When the field is deleted, the list has no such name any more.
ZQ_API _DbArgS* DbArgAddFldH(_DbArgS* list, const char16_t* name, _FldS* field);
ZQ_API ResultCode DbArgEndF(_DbArgS* list, const char16_t* text);
ZQ_API void DbArgFreeV(_DbArgS* list);
// Runs the text and returns the number of rows; names that it does not use are ignored. A failure has been
// shown and is in `code`.
ZQ_API uint32_t DbArgRunL(_DbConnectS* connection, const char16_t* text, _DbArgS* list, ResultCode* code);
// Runs a query for one row. Returns null when the text did not run. The caller asks DbQueryCodeF whether
// there is a row and closes the cursor.
ZQ_API _FVSqlS* DbQueryRowH(_DbConnectS* connection, const char16_t* text, void* buffer, uint32_t width,
                            uint32_t type, uint32_t* length, _DbArgS* list);
ZQ_API ResultCode DbQueryCodeF(_FVSqlS* cursor);  // 0 with the row in the buffer, else kNotFound

// ---- The last error of a connection. It stays until the next one.

ZQ_API void DbConnErrTxtV(_DbConnectS* connection, char16_t* buffer);  // room for 256 characters in all
ZQ_API int32_t DbConnErrCodeI(_DbConnectS* connection);  // the engine's number, 0 without an error
// Gives the place of the error in the caller's text and in the text that the engine got, from 1; 0 when there
// is none.
ZQ_API void DbConnErrPosV(_DbConnectS* connection, uint32_t* given, uint32_t* sent);
