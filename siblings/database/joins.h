// Joins of many lines: what a join has found counts for the next line with the same values.
#pragma once

#include <memory>

#include "zqkrnl/db.h"

namespace siblings {

// While one lives, a join that has run takes the row that it found for the next line with the same inputs.
// Whoever fills a list has one; the outermost counts. Whatever may change the answer ends it: anything that
// is written, committed or taken back through the data instance, and SQL that may answer anew each time
// (SqlText::MayAnswerAnew).
class JoinMemory;
class RememberedJoins {
 public:
  RememberedJoins();

 private:
  std::shared_ptr<JoinMemory> memory_;
};

// Runs a join, of which only the first row is fetched.
ResultCode ExecuteJoin(_FVSqlS* statement);

// Its column, which counts from 0, fills nothing any more.
void IgnoreOutput(_FVSqlS* statement, uint32_t output);

}  // namespace siblings
