// Tells what the last failure of a database in this data instance was, for those who only know that something
// is missing.
#pragma once

namespace siblings {

struct LastFailure {
  bool is_outside = false;          // a lost server or the like, and not a text that the database refuses
  bool is_told = false;             // the user was told
  bool is_explained = false;        // he was told that nothing is done, and why: no other message is needed
  bool is_outcome_unknown = false;  // a commit was cut off
  bool is_locked = false;           // somebody else is writing there, and was waited for in vain
};
LastFailure LastDatabaseFailure();

}  // namespace siblings
