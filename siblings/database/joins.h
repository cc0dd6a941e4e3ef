// Joins of many lines: what a join has found counts for the next line with the same values.
#pragma once

#include <functional>
#include <memory>
#include <vector>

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

// Whether who fills a list asks this question for the first time, as long as a join would take what it has
// found. Without a RememberedJoins each time is the first.
bool IsAskedFirst(const void* question);

// Runs a join, of which only the first row is fetched.
ResultCode ExecuteJoin(_FVSqlS* statement);

// Before ExecuteJoin runs a SELECT for one set of inputs after the other: has a server find the rows of the
// next ones with one request. `place_next` puts a set into the buffers of the inputs; false: there is none.
// Answers for how many it has asked, 0 when each is to be asked alone.
uint32_t AskAhead(_FVSqlS* statement, uint32_t most, const std::function<bool()>& place_next);

// The fields that its text names, of a join against that group which could not be opened.
std::vector<_FldS*> FieldsFilledBy(const char16_t* sql, const KXGrp* group);

// Its column, which counts from 0, fills nothing any more.
void IgnoreOutput(_FVSqlS* statement, uint32_t output);

}  // namespace siblings
