// Lists of named values, and the texts that run with them.
#include <new>

#include "siblings/database/records.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"

using namespace siblings;

struct _DbArgS {
  struct Value {
    std::u16string name;
    const void* buffer;
    uint32_t type, length = 0;
    _FldS* field = nullptr;  // owns the buffer, unless it is the caller's
    uint32_t field_id = 0;
  };
  std::vector<Value> values;
};

namespace {

// Binds the values of the list. A text may use only some of the names.
void BindAll(_FVSqlS* cursor, const _DbArgS* list) {
  if (!list) return;
  for (const _DbArgS::Value& value : list->values) {
    if (value.field && FldGetUniqueIdU(value.field) != value.field_id) continue;
    DbBindF(cursor, value.name.c_str(), value.type, value.buffer, value.length);
  }
}

}  // namespace

_DbArgS* DbArgAddH(_DbArgS* list, bool, const char16_t* name, const void* buffer, uint32_t type) {
  if (!list) list = new (std::nothrow) _DbArgS;
  if (list) list->values.push_back({name ? name : u"", buffer, type});
  return list;
}

_DbArgS* DbArgAddFldH(_DbArgS* list, const char16_t* name, _FldS* field) {
  char16_t* db_value = nullptr;
  FldGetDbValF(field, &db_value);
  list = DbArgAddH(list, false, name, db_value, FldGetTypeU(field));
  if (!list) return nullptr;
  _DbArgS::Value& value = list->values.back();
  value.length = FldGetDbValSizeU(field);
  value.field = field;
  value.field_id = FldGetUniqueIdU(field);
  return list;
}

ResultCode DbArgEndF(_DbArgS*, const char16_t*) { return kSuccess; }

void DbArgFreeV(_DbArgS* list) { delete list; }

uint32_t DbArgRunL(_DbConnectS* connection, const char16_t* text, _DbArgS* list, ResultCode* code) {
  _FVSqlS* cursor = nullptr;
  ResultCode result = DbOpenF(connection, text, 0, 0, kReportAlways, &cursor);
  uint32_t rows = 0;
  if (!result) {
    BindAll(cursor, list);
    result = DbExecF(cursor);
    while (!result && DbCanFetchB(cursor) && !(result = DbFetchF(cursor))) continue;
    if (result == kNotFound) result = kSuccess;
    rows = DbRowsU(cursor);
    if (result) DbReportV(cursor, result, kReportAlways);
    DbCloseF(cursor);
  }
  if (code) *code = result;
  return rows;
}

_FVSqlS* DbQueryRowH(_DbConnectS* connection, const char16_t* text, void* buffer, uint32_t width,
                     uint32_t type, uint32_t* length, _DbArgS* list) {
  _FVSqlS* cursor = nullptr;
  if (DbOpenF(connection, text, 0, 0, kReportAlways, &cursor)) return nullptr;
  BindAll(cursor, list);
  cursor->cuts_codes = false;
  ResultCode result = DbDefineF(cursor, 1, buffer, width, length, type, nullptr);
  if (!result) result = DbFetchF(cursor);
  cursor->query_code = result;
  if (result && result != kNotFound) DbReportV(cursor, result, kReportAlways);
  return cursor;
}
