// The functions of unixODBC, which is loaded when the first connection to a server logs on, and the
// settings that every such connection gets.
#pragma once

#include <odbcinst.h>
#include <sql.h>
#include <sqlext.h>

#include <cstdint>
#include <string_view>

#include "platform/host_library.h"

namespace siblings {

// The library's wide calls only: the narrow ones follow the encoding of the locale.
struct OdbcLibrary : platform::HostLibrary {
  OdbcLibrary() : HostLibrary("odbc") {}
  ZQ_HOST_FUNCTION(SQLAllocHandle);
  ZQ_HOST_FUNCTION(SQLBindCol);
  ZQ_HOST_FUNCTION(SQLBindParameter);
  ZQ_HOST_FUNCTION(SQLColAttributeW);
  ZQ_HOST_FUNCTION(SQLDisconnect);
  ZQ_HOST_FUNCTION(SQLDriverConnectW);
  ZQ_HOST_FUNCTION(SQLDriversW);
  ZQ_HOST_FUNCTION(SQLEndTran);
  ZQ_HOST_FUNCTION(SQLExecDirectW);
  ZQ_HOST_FUNCTION(SQLExecute);
  ZQ_HOST_FUNCTION(SQLFetch);
  ZQ_HOST_FUNCTION(SQLFreeHandle);
  ZQ_HOST_FUNCTION(SQLFreeStmt);
  ZQ_HOST_FUNCTION(SQLGetConnectAttrW);
  ZQ_HOST_FUNCTION(SQLGetData);
  ZQ_HOST_FUNCTION(SQLGetDiagRecW);
  ZQ_HOST_FUNCTION(SQLGetInfoW);
  ZQ_HOST_FUNCTION(SQLNumResultCols);
  ZQ_HOST_FUNCTION(SQLPrepareW);
  ZQ_HOST_FUNCTION(SQLRowCount);
  ZQ_HOST_FUNCTION(SQLSetConnectAttrW);
  ZQ_HOST_FUNCTION(SQLSetEnvAttr);
};

// The library that reads the settings of data sources.
struct OdbcInstaller : platform::HostLibrary {
  OdbcInstaller() : HostLibrary("odbcinst") {}
  ZQ_HOST_FUNCTION(SQLGetPrivateProfileString);
};

inline const OdbcLibrary& Odbc() {
  static const OdbcLibrary library;
  return library;
}

// These settings hold whatever a data source says. In turn they mean: savepoints are left to us; a rollback
// breaks no running SELECT; the server judges a text when it is prepared; values come as they are stored, and
// go into no log.
inline constexpr std::u16string_view kOdbcSettings =
    u"Protocol=7.4-0;UseDeclareFetch=0;UseServerSidePrepare=1;"
    u"LFConversion=0;BoolsAsChar=0;TrueIsMinus1=0;MaxLongVarcharSize=32767;Debug=0;CommLog=0;";

// Passes a constant text to a call of ODBC. These ask for texts that they may change, but change none.
inline SQLWCHAR* OdbcText(const char16_t* text) {
  static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
  return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}

inline SQLPOINTER OdbcNumber(uintptr_t value) { return reinterpret_cast<SQLPOINTER>(value); }

}  // namespace siblings
