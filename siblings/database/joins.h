// Joins of many lines: what a join has found for one line is taken for the next one with the same values.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zqkrnl/db.h"

namespace siblings {

class JoinMemory;
// While an object of this class lives, a join takes the row that it has found before for the same inputs,
// instead of running again. Whoever fills a list has one; the outermost counts. All is forgotten when
// anything is written, committed or taken back through the data instance. SQL that may answer anew each time
// (SqlText::MayAnswerAnew) always runs.
class RememberedJoins {
 public:
  RememberedJoins();

 private:
  std::shared_ptr<JoinMemory> memory_;
};

// Returns whether this question is asked for the first time since the rows of joins were last forgotten:
// whoever fills a list needs to ask it only once. Without a RememberedJoins each time is the first.
bool IsAskedFirst(const void* question);

// Runs a join, of which only the first row is fetched.
ResultCode ExecuteJoin(_FVSqlS* statement);

// Has a server find with one request the rows for the next sets of inputs, for each of which ExecuteJoin will
// run the SELECT. `place_next` puts the next set into the buffers of the inputs, and returns false when there
// is none. Returns for how many sets the server was asked, 0 when each is to be asked alone.
uint32_t AskAhead(_FVSqlS* statement, uint32_t most, const std::function<bool()>& place_next);

// Returns the fields that a join against the group fills, by its text alone. This is for a join that could
// not be opened.
std::vector<_FldS*> FieldsFilledBy(const char16_t* sql, const KXGrp* group);

// Lets that column, which counts from 0, fill nothing from now on.
void IgnoreOutput(_FVSqlS* statement, uint32_t output);

}  // namespace siblings
