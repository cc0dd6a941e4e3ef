// Data files, the values of database columns in files, and the rows of a query saved and restored.
//
// A medium is a pair of callbacks (FileReadNByteF and the functions of partitions have their form), or for
// the Ex functions a serializer. The two write different bytes: a file is read with the one that has written
// it.
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/kxfileserializer.h"
#include "zqkrnl/list.h"

struct _BufFileS;
struct _PartitionS;
struct _DbConnectS;
struct _FVSqlS;

// ---- Data files: a signature of 8 bytes (the first below 0x80), perhaps a date, then the body of a buffered
// file. The caller closes the handle with FileCloseFileF; after a failure it is null.

// Opens a data file. Returns kNotOpened when that fails, kBadRecord without a header, kBadVersion for another
// signature. `date` may be null; it gets zeros when there is none.
ZQ_API ResultCode FileExOpenF(const char16_t* path, const void* signature, _DatePacketS* date,
                              bool compressed, _BufFileS** file);
ZQ_API ResultCode FileOpenF(const char16_t* path, const void* signature, bool compressed, _BufFileS** file);
// Creates a data file. Returns kNotOpened when it cannot be created, kDestinationFull when its header cannot
// be written. `date` may be null.
ZQ_API ResultCode FileExCreateOutFileF(const char16_t* path, const void* signature, const _DatePacketS* date,
                                       bool compressed, _BufFileS** file);
ZQ_API ResultCode FileCreateOutFileF(const char16_t* path, const void* signature, bool compressed,
                                     _BufFileS** file);
// Sets the date of a file that was created with one. The handle then stands at the start of the body.
ZQ_API ResultCode FileSetDateStampF(_BufFileS* file, const _DatePacketS* date);

// ---- Values. Length 0 is the null value.

enum _FileObjTypeE : uint32_t {
  kStoredNone = 0,
  kStoredByte = 1,  // these three are decimal texts in memory; the file keeps their low 8, 16 and 32 bits
  kStoredWord = 2,
  kStoredLong = 3,
  kStoredDate = 4,  // these three are date packets
  kStoredTime = 5,
  kStoredDateTime = 6,
  kStoredText = 7,
  kStoredNumber = 8,  // a text whose "," is read as "."
  kStoredData = 9,    // the length counts bytes; callbacks move twice as many
};

ZQ_API _FileObjTypeE FileDbTypeToObjTypeE(uint32_t database_type);

// These write a value. They return kOverflow for a length above 65535. An unknown type is an internal error,
// and nothing is written.
ZQ_API ResultCode FilePutObjectF(FileWriteFunc write, void* user, const void* value, uint32_t type,
                                 uint32_t length);
ZQ_API ResultCode FilePutObjectExF(KXFileSerializer* serializer, const void* value, uint32_t type,
                                   uint32_t length);
// These read a value. The buffer has room for maximum + 1 characters, and for a date packet. Texts are padded
// with blanks; a null value is all blanks. They return kUnexpectedEndOfFile when the data ends, kOverflow for
// a value above the maximum, kAlreadyShown for an unknown type.
ZQ_API ResultCode FileGetObjectF(FileReadFunc read, void* user, void* value, uint32_t type, uint32_t* length,
                                 uint32_t maximum);
ZQ_API ResultCode FileGetObjectExF(KXFileSerializer* serializer, void* value, uint32_t type, uint32_t* length,
                                   uint32_t maximum);

// These read and write exactly `length` characters. Only FileGetStrExF adds a terminator. FilePutStrExF first
// fills the buffer with zeros from the text's terminator on.
ZQ_API ResultCode FileGetStrF(FileReadFunc read, void* user, char16_t* buffer, uint32_t length);
ZQ_API ResultCode FilePutStrF(FileWriteFunc write, void* user, const char16_t* text, uint32_t length);
ZQ_API ResultCode FileGetStrExF(KXFileSerializer* serializer, char16_t* buffer, uint32_t length);
ZQ_API ResultCode FilePutStrExF(KXFileSerializer* serializer, char16_t* text, uint32_t length);

// ---- Column lists. The two functions that make one initialise the list, and leave it empty when they fail.
// The caller ends it with ListEmptyListF(list, MemFreeF).

inline constexpr uint32_t kMostColumnSize = 32767;

struct _FileColS {
  char16_t name[31];       // only from a query
  uint32_t size;           // characters; bytes of data. What is longer fails a save.
  uint32_t database_type;  // a field type; 0: the column is in the file, but not in the SQL text
  uint32_t object_type;
  _FileColS* next;
};

// Makes the list from a specification such as "A030LD", with a letter for each column. In lower case it
// stands for database type 0.
//   B W L  integers of 8, 16, 32 bits     Annn  text             X  number of up to 64 characters
//   D T S  date, time, both               Nnnn  number           Rnnn  data. For A and R, 999 is the most.
ZQ_API void FileCnvSpecStrToListV(const char16_t* specification, _ListHeaderS* columns);
// Makes the list from the columns of a query. Numbers get at least the size of X, texts twice their own,
// dates and times the database type of both.
ZQ_API ResultCode FileBuildColListFromTableDescF(_DbConnectS* connection, const char16_t* query,
                                                 _ListHeaderS* columns);

// ---- Rows: each is "S" and its values; a zero byte ends them.
//
// A null connection is that of the data (kBadHandle without one). Failures of the database are shown and
// return kAlreadyShown. Those of the medium, and what a callback returns other than 0, end the work and are
// returned as they are. Each callback, and the place of the count, may be null. The count includes rows that
// were skipped or passed over. Waiting messages are handled once for each row.

// A column's value in the current row, as callbacks get it. It lives as long as their call.
struct _FileColBufS {
  char16_t* value;
  uint32_t object_type, database_type, size, length;
  _FileColBufS* next;
};

enum : uint32_t { kRowsGoingOn = 1, kRowsDone = 2 };

// This is called once before a save's query runs, and before each row of a restore.
using FilePrepareFunc = ResultCode (*)(void* user, _FVSqlS* cursor, const char16_t* sql);
// This is called for each row, which a save numbers from 1 and a restore from 0. Returning kRecordSkipped
// skips the row.
using FileRowFunc = ResultCode (*)(void* user, uint32_t row, _ListHeaderS* values);
using FileProgressFunc = ResultCode (*)(void* user, uint32_t rows, uint32_t phase);
// This is called when a row was refused. What it returns replaces the error; with 0 the work goes on. For a
// row of an array there are no values.
using FileErrorFunc = ResultCode (*)(ResultCode error, void* user, _FVSqlS* cursor, _ListHeaderS* values,
                                     const char16_t* sql);

// These save the rows of a query. A save that fails or is stopped writes no end. It returns kOverflow for a
// text or data longer than its column, and for what is no integer of 0 to 255 in B, of 16 or 32 bits with
// sign in W or L. A number longer than its column is a failure of the database. Real numbers keep all their
// digits where the column has room, else 15. The functions with a specification return kBadParameter for an
// invalid one.
//
// They return kOverflow also for what a file cannot hold: a text that is no UTF-8 or has characters that the
// serializer's code page lacks; in a column of dates what is no date, parts of a second, a time zone, the
// time in D and the day in T; an empty value that isn't null in a column of numbers, dates or data.
ZQ_API ResultCode FileSaveDataF(_DbConnectS* connection, FileWriteFunc write, void* write_user,
                                const char16_t* query, const _ListHeaderS* columns, FilePrepareFunc prepare,
                                FileRowFunc row, FileProgressFunc progress, void* user, uint32_t* rows);
ZQ_API ResultCode FileSaveDataExF(_DbConnectS* connection, KXFileSerializer* serializer,
                                  const char16_t* query, const _ListHeaderS* columns, FilePrepareFunc prepare,
                                  FileRowFunc row, FileProgressFunc progress, void* user, uint32_t* rows);
ZQ_API ResultCode FileFetchDataF(_DbConnectS* connection, _BufFileS* file, const char16_t* query,
                                 const char16_t* specification, FilePrepareFunc prepare, FileRowFunc row,
                                 FileProgressFunc progress, void* user, uint32_t* rows);
ZQ_API ResultCode FileFetchDataFromPartitionF(_DbConnectS* connection, _PartitionS* partition,
                                              const char16_t* query, const char16_t* specification,
                                              FilePrepareFunc prepare, FileRowFunc row,
                                              FileProgressFunc progress, void* user, uint32_t* rows);

// These read saved rows and run the text, whose inputs are :1, :2 ..., for each; without a text the rows are
// only read. They commit after every `commit_interval` rows (0: never), but not at the end. With `go_on` a
// refused row or commit is shown and passed over. When the end of the rows is missing, all are restored, and
// it returns kNotFound, or kUnexpectedEndOfFile when the file ends inside a row.
//
// A failure that takes uncommitted rows along ends the work, whatever `go_on` or the error callback say. A
// text keeps the blanks at its end, unless the row callback has changed it.
ZQ_API ResultCode FileRestoreDataF(_DbConnectS* connection, FileReadFunc read, void* read_user,
                                   const char16_t* sql, const _ListHeaderS* columns, bool go_on,
                                   bool as_array, FilePrepareFunc prepare, FileRowFunc row,
                                   FileProgressFunc progress, FileErrorFunc error, void* user, uint32_t* rows,
                                   uint32_t commit_interval);
ZQ_API ResultCode FileRestoreDataExF(_DbConnectS* connection, KXFileSerializer* serializer,
                                     const char16_t* sql, const _ListHeaderS* columns, bool go_on,
                                     bool as_array, FilePrepareFunc prepare, FileRowFunc row,
                                     FileProgressFunc progress, FileErrorFunc error, void* user,
                                     uint32_t* rows, uint32_t commit_interval);
ZQ_API ResultCode FileInsertDataF(_DbConnectS* connection, _BufFileS* file, const char16_t* sql,
                                  const char16_t* specification, bool go_on, bool as_array,
                                  FilePrepareFunc prepare, FileRowFunc row, FileProgressFunc progress,
                                  FileErrorFunc error, void* user, uint32_t* rows);
ZQ_API ResultCode FileInsertDataFromPartitionF(_DbConnectS* connection, _PartitionS* partition,
                                               const char16_t* sql, const char16_t* specification, bool go_on,
                                               bool as_array, FilePrepareFunc prepare, FileRowFunc row,
                                               FileProgressFunc progress, FileErrorFunc error, void* user,
                                               uint32_t* rows);

// Numbers the values that have a database type from 1, and binds those whose number is an input of the text.
ZQ_API ResultCode FileBindThisListF(_FVSqlS* cursor, const _ListHeaderS* values, const char16_t* sql);
