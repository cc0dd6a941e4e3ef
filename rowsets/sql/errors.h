// The one place that turns a failure of the database, or a refused event, into an entry of the program's
// error list and a message.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "zqkrnl/db.h"
#include "zqkrnl/fldtypes.h"

namespace rowsets {

// Where a failure happened. Each may be null; the instance may be gone.
struct ErrorSource {
  _DbConnectS* connection = nullptr;
  _GrpInstS* instance = nullptr;
  KXGrp* group = nullptr;
  _FVSqlS* cursor = nullptr;
};

void AddDbError(const ErrorSource& source, ResultCode code, const char16_t* message);
// Adds an entry with the connection's last error as its message. Returns the code.
ResultCode AddConnectionError(const ErrorSource& source, ResultCode code);
// Enters a failure in the error list, and shows it if that is wanted. Returns 0 for the codes that the
// application words itself, else the code.
ResultCode ReportSqlError(const ErrorSource& source, ResultCode code, bool show);
// Enters in the error list that the row of a line is gone, and tells the user if that is wanted.
void ReportMissingRow(_GrpInstS* instance, bool show);
// Stands for a caller who knows which row is gone, and tells the user of it himself.
class OwnReportOfMissingRows {
 public:
  OwnReportOfMissingRows() : outer_(std::exchange(is_wanted_, true)) {}
  ~OwnReportOfMissingRows() { is_wanted_ = outer_; }
  OwnReportOfMissingRows(const OwnReportOfMissingRows&) = delete;
  static bool IsWanted() { return is_wanted_; }

 private:
  static inline thread_local bool is_wanted_ = false;
  const bool outer_;
};
// Returns whether the application has a message of its own for the code, as for a duplicate key.
bool IsWorded(ResultCode code);
// Returns the fields whose columns stand in what the database names in a refusal (siblings::NamesInRefusal).
std::vector<_FldS*> FieldsNamedIn(std::u16string_view names, const KXGrp* group);

}  // namespace rowsets
