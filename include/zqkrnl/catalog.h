// Connection catalog: the file that names the database connections of an installation, record by record.
// Connections by name and their dialogs: connection.h.
//
//   magic (8 bytes) | u32 number of records | the records, each scrambled on its own
//
//   kind  magic      record      texts   scrambled with
//   U     UAT30000   1280 bytes  UTF-16  AES-256 and the secret CatalogKey
//   D     DAT30000    656 bytes  ANSI    the same
//   C     CAT30000    648 bytes  ANSI    a byte chain and the secret ScramblerTable
//
// Entries are written in kind U only (kNotSupported for the others), which is what older kinds are converted
// to. Without the secret that it needs an operation returns kBadParameter, and the user is told which setting
// is missing.
//
// A null path is the catalog of the settings (kEnvCatalogPath). Opening for writing makes a missing catalog
// and keeps other writers out.
#pragma once

#include "zqkrnl/base.h"

enum : uint32_t { kNoPassword = 0, kDatabasePassword = 1, kEntryPassword = 2 };
enum : uint8_t { kDataConnection = 1, kRepositoryConnection = 2 };

// One connection, as the catalog file keeps it before it is scrambled. Texts end in a 0 character, gaps are
// zero. The parameter block belongs to the database interface (DbParGetF, DbParSetF).
struct _CatEntryS {
  uint8_t tag;  // '~' in a stored record
  uint8_t gap_1;
  char16_t connection_name[17];  // upper case
  char16_t password[41];
  char16_t dbms_name[17];
  char16_t driver_id[9];
  uint16_t gap_2;
  uint32_t password_type;
  char16_t user_code[17];
  uint8_t connection_type;               // kDataConnection, kRepositoryConnection or both
  uint8_t language;                      // 0 the program's
  char16_t micro_repository_paths[256];  // separated by ";"
  char16_t company_code[17];
  uint8_t parameters[512];
  uint16_t gap_3;
  uint32_t reserved;
  uint8_t sentinel;  // '*' in a stored record
  uint8_t gap_4[3];
};
static_assert(offsetof(_CatEntryS, connection_name) == 2);
static_assert(offsetof(_CatEntryS, password) == 36);
static_assert(offsetof(_CatEntryS, dbms_name) == 118);
static_assert(offsetof(_CatEntryS, driver_id) == 152);
static_assert(offsetof(_CatEntryS, password_type) == 172);
static_assert(offsetof(_CatEntryS, user_code) == 176);
static_assert(offsetof(_CatEntryS, connection_type) == 210);
static_assert(offsetof(_CatEntryS, language) == 211);
static_assert(offsetof(_CatEntryS, micro_repository_paths) == 212);
static_assert(offsetof(_CatEntryS, company_code) == 724);
static_assert(offsetof(_CatEntryS, parameters) == 758);
static_assert(offsetof(_CatEntryS, reserved) == 1272);
static_assert(offsetof(_CatEntryS, sentinel) == 1276);
static_assert(sizeof(_CatEntryS) == 1280);

// The databases that an entry can name; their places in this list are the kind indexes of new connections.
struct _DbmsKindS {
  const char16_t *name, *driver_id;
};
inline constexpr _DbmsKindS kDbmsKinds[] = {
    {u"AS/400", u"ZQAS400"},
    {u"DBM & DB2/2", u"ZQDB2"},
    {u"DEC SQL Services", u"ZQDEC"},
    {u"Informix", u"ZQIFX"},
    {u"Ingres", u"ZQING"},
    {u"Internet", u"ZQRED"},
    {u"ODBC", u"ZQODBC"},
    {u"Oracle NET 8", u"ZQORA8"},
    {u"Oracle V5 & V6", u"ZQORA"},
    {u"Oracle V7", u"ZQOR7"},
    {u"Oracle V7.1", u"ZQOR71"},
    {u"Oracle V7.2", u"ZQOR72"},
    {u"Oracle V7.3", u"ZQOR73"},
    {u"Oracle V7.4", u"ZQOR74"},
    {u"Oracle V7.5", u"ZQOR75"},
    {u"Oracle V8.0", u"ZQOR80"},
    {u"Oracle V8.1", u"ZQOR81"},
    {u"SQL Anywhere", u"ZQWAT"},
    {u"SQL Server/dblib", u"ZQSRV"},
    {u"Watcom", u"ZQWAT"},
    {u"SQL Server 2005", u"ZQSSR"},
    {u"SQLite 3", u"ZQLIT"},
    {u"DB2", u"ZQDB2C"},
};
static_assert(sizeof kDbmsKinds / sizeof *kDbmsKinds == 23);
// Only these can be opened. db.h has their parameters.
enum : uint32_t { kDbmsOdbc = 6, kDbmsSqlite = 21 };

// The start of the file. The caller keeps a copy, which the operations that take it keep current.
struct _CatHeaderS {
  char magic[8];
  uint32_t count;
};
static_assert(sizeof(_CatHeaderS) == 12);

// ---- Opening. A file of no known kind goes to CnvCatConvertFileF first.

// Opens a catalog of kind U. Returns a file descriptor, or -1.
ZQ_API int32_t EnvOpenCatI(const char16_t* path, _CatHeaderS* header, bool read_only);

enum : uint32_t { kCatalogRead = 1, kCatalogConvert = 2 };
// Opens a catalog. kCatalogRead takes kinds U and C as they are. kCatalogConvert opens for writing and
// converts C and D to U. Any other mode opens for writing and converts C to D. Returns kNotFound when it
// cannot be opened; kBadRecord when it is of kind D. A conversion happens as a whole or not at all:
// kNotSupported when the user has been shown the connections that it refuses, kEndOfFile when reading or
// writing failed. A failure leaves the descriptor -1.
ZQ_API ResultCode EnvOpenCatExF(const char16_t* path, _CatHeaderS* header, uint32_t mode,
                                int32_t* descriptor);
ZQ_API void EnvCloseCatalogV(int32_t descriptor);
// Tells the kind: 1, 1 is kind U; 0, 1 is D; 0, 0 is C. Returns kNotFound without a header.
ZQ_API ResultCode EnvGetCatalogInfoF(int32_t descriptor, uint32_t* unicode, uint32_t* aes);

// These convert nothing. They return kBadMode and kAlreadyExists for a catalog of kind U, else kNotFound.
ZQ_API ResultCode EnvCnvCatToUnicodeF(const char16_t* path);
ZQ_API ResultCode EnvCnvCatToAESF(const char16_t* path);

// ---- Entries. Index 0 is the first. kBadRecord means that a record cannot be decoded, kEndOfFile that
// reading or writing failed. A change is made in a new file that replaces the old one: a crash leaves one of
// them whole.

ZQ_API ResultCode EnvReadCatEntryF(int32_t descriptor, const _CatHeaderS* header, _CatEntryS* entry,
                                   uint32_t index);
// Finds an entry by its name, without regard to case and trailing blanks; `entry` and `index` may be null.
// Returns kNotFound when there is none before the end or a damaged record.
ZQ_API ResultCode EnvLocateCatEntryF(int32_t descriptor, const char16_t* name, const _CatHeaderS* header,
                                     _CatEntryS* entry, uint32_t* index);
// Gives the entries up to the first failure, without passwords and parameters, in a block that the caller
// frees. Returns null when there are none.
ZQ_API ResultCode EnvReadAllCatInfoF(int32_t descriptor, _CatEntryS** entries, uint32_t* count);
ZQ_API ResultCode EnvUpdateCatEntryF(int32_t descriptor, const _CatHeaderS* header, const _CatEntryS* entry,
                                     uint32_t index);
ZQ_API ResultCode EnvAppendCatEntryF(int32_t descriptor, _CatHeaderS* header, const _CatEntryS* entry);
// Moves an entry to another place. The records between the two places move by one. Returns kBadParameter for
// a place after the last.
ZQ_API ResultCode EnvMoveCatEntryF(int32_t descriptor, uint32_t from, uint32_t to);
ZQ_API ResultCode EnvRemoveAllCatEntryF(int32_t descriptor, _CatHeaderS* header);
// Deletes an entry. Returns kNotFound when there is none of that name; kBadParameter for one of more than 16
// characters.
ZQ_API ResultCode EnvDeleteCatEntryIntF(int32_t descriptor, const char16_t* name);
// Does the same in the catalog at that path. A blank path is like null. Returns kNotOpened when the catalog
// cannot be opened.
ZQ_API ResultCode EnvDeleteCatEntryF(const char16_t* path, const char16_t* name);

// ---- Records as they are stored

// Copies a record as it is stored. Returns its size, also for a null buffer. Returns 0 when there is none.
ZQ_API uint32_t EnvReadRawCatEntryU(int32_t descriptor, uint32_t index, void* record);
// Replaces a record; the index after the last one appends. Returns kBadParameter for one beyond that, or a
// size that is not the catalog's.
ZQ_API ResultCode EnvSaveRawCatEntryF(int32_t descriptor, uint32_t index, const void* record, uint32_t size);

// ---- Catalogs of the generation before: "CAT20000" | u16 number of records | the records, scrambled like
// those of kind C

struct _OldCatEntryS {
  uint8_t tag;  // '~'
  uint8_t gap_1;
  char16_t connection_name[17];
  char16_t password[17];
  char16_t dbms_name[17];
  char16_t driver_id[9];
  uint16_t password_type;
  char16_t user_code[17];
  uint8_t parameters[256];
  uint8_t gap_2[6];
  uint8_t sentinel;  // '*'
  uint8_t gap_3[3];
};
static_assert(offsetof(_OldCatEntryS, password) == 36);
static_assert(offsetof(_OldCatEntryS, dbms_name) == 70);
static_assert(offsetof(_OldCatEntryS, driver_id) == 104);
static_assert(offsetof(_OldCatEntryS, password_type) == 122);
static_assert(offsetof(_OldCatEntryS, user_code) == 124);
static_assert(offsetof(_OldCatEntryS, parameters) == 158);
static_assert(offsetof(_OldCatEntryS, sentinel) == 420);
static_assert(sizeof(_OldCatEntryS) == 424);

// Asks the user, converts the file to a catalog of kind U, as a whole or not at all, and keeps the old one
// with the extension ".V21". Returns kUserCanceled when the user has declined, kAlreadyShown when the user
// has been told of a failure.
ZQ_API ResultCode CnvCatConvertFileF(const char16_t* path);

// The functions below are the steps of CnvCatConvertFileF.
ZQ_API ResultCode CnvCatAskConvertF(const char16_t* path);  // 0 or kUserCanceled
ZQ_API void CnvCatDispResultV(const char16_t* path, ResultCode result);
// Writes the path of the new file, for which `work_path` has room for kPathSize characters. It is empty when
// the catalog's full path has more than 140.
ZQ_API void CnvCatBuildWorkFileNameV(const char16_t* path, char16_t* work_path);
// Reads a record of the old file. Returns kEndOfFile when the file ends before the record does,
// kInputOutputError when it cannot be read, kBadRecord when the record is damaged.
ZQ_API ResultCode CnvCatReadOldRecordF(int32_t descriptor, uint32_t index, _OldCatEntryS* record);
// Makes an entry from an old record. The parameters keep their old form.
ZQ_API void CnvCatCnvRecordV(const _OldCatEntryS* record, _CatEntryS* entry);
// Gives a driver's present id, for which `id` has room for 9 characters. It is empty for an id that is not
// known.
ZQ_API void CnvCatMapDriverIdV(const char16_t* old_id, char16_t* id);
// Copies all records into an empty file, as far as the old one goes. Returns kNotSupported when the user has
// been shown the connections that it refuses.
ZQ_API ResultCode CnvCatCopyAllRecordsF(int32_t old_descriptor, int32_t work_descriptor, uint32_t count);
// Makes the backup and puts the work file in the catalog's place. Returns kInputOutputError when it has shown
// why it cannot.
ZQ_API ResultCode CnvCatSwapFilesF(const char16_t* path, const char16_t* work_path);
