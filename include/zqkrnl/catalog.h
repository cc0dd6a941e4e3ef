// Connection catalog: the database connections that a program can use, by name.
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

// Finds the entry of a name, or lets the user choose when the name is null or empty, and asks for the entry's
// password. Mask 2 takes entries of pure repository connections only, 0 any. 0, 89 cancelled, 254 the user
// has seen a message, 30.
ZQ_API ResultCode EnvAskConnectInfoF(WindowHandle owner, uint32_t language, const char16_t* name,
                                     _CatEntryS* entry, const char16_t* password, uint32_t type_mask);
