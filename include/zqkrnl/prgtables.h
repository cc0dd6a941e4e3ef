// The columns of the program's tables: the names that the application uses, and those that the database has.
//
// Names are found without regard to case and trailing blanks. Entries and the names that are returned live as
// long as the data instance, or until the entry is emptied; a name that is not known is returned as it came.
#pragma once

#include "zqkrnl/base.h"

struct _TblInfoS;
struct _TblInfoColS;

// Finds a table. Returns null unless it has been read.
ZQ_API _TblInfoS* PrgFindTblInfoP(const char16_t* system, const char16_t* table);
// Reads a table's columns from the repository. Returns null when it has been read before and `refresh` is
// false; a refresh keeps the entry's address. With `current_system` the system is the program's.
ZQ_API _TblInfoS* PrgReadTblInfoFromVltH(const char16_t* system, const char16_t* table, bool refresh,
                                         bool current_system);
ZQ_API _TblInfoS* PrgAddTblInfoP(const char16_t* system, const char16_t* table);  // without columns
ZQ_API ResultCode PrgTblInfoAddColF(_TblInfoS* table, const char16_t* column, const char16_t* physical);
ZQ_API void PrgTblInfoEmptyV(_TblInfoS* table);

ZQ_API _TblInfoColS* PrgTblInfoFindColP(_TblInfoS* table, const char16_t* column);  // or null
ZQ_API _TblInfoColS* PrgTblInfoFindPhysColP(_TblInfoS* table, const char16_t* physical);
ZQ_API bool PrgTblInfoHasColB(_TblInfoS* table, const char16_t* column);

// None of these reads the repository.
ZQ_API const char16_t* PrgTblInfoColToPhysNamePsz(_TblInfoS* table, const char16_t* column);
ZQ_API const char16_t* PrgTblInfoPhysToColNamePsz(_TblInfoS* table, const char16_t* physical);
ZQ_API const char16_t* PrgCnvColToPhysNamePsz(const char16_t* system, const char16_t* table,
                                              const char16_t* column);
ZQ_API const char16_t* PrgCnvPhysToColNamePsz(const char16_t* system, const char16_t* table,
                                              const char16_t* physical);
