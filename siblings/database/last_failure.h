// What the last failure of a database in this data instance was, for those who only know that something is
// missing.
#pragma once

namespace siblings {

struct LastFailure {
  bool is_outside = false;  // of the program, such as a lost server, and not a text that the database refuses
  bool is_told = false;     // to the user
  bool is_explained = false;        // the same, in words that need no others: nothing is done, and why
  bool is_outcome_unknown = false;  // of a commit that was cut off
  bool is_locked = false;           // somebody else is writing there, and was waited for in vain
};
LastFailure LastDatabaseFailure();

}  // namespace siblings
