// Notes whether anything has failed in a whole load, from the rights to the program's file. A local copy is
// trusted until its date changes, so one that lacks something would keep the gap for all later starts.
#pragma once

#include "zqkrnl/fldtypes.h"

// Returns the seconds since some fixed day. Only their differences tell something.
int64_t SecondsOf(const _DatePacketS& moment);

class WholeLoad {
 public:
  WholeLoad() {
    if (depth_++ == 0) has_failed_ = false;
  }
  ~WholeLoad() { --depth_; }
  WholeLoad(const WholeLoad&) = delete;

  static void Fail() { has_failed_ = true; }
  // Tells the user that a copy could not be written. No further one is tried, so he hears of it once.
  static void TellNotWritten(const char16_t* path);
  // Returns whether a copy may be written under this date, which no later change may get as well. So it must
  // be a valid date, and some seconds old: the clock of whoever makes a change may be behind, and his commit
  // may wait.
  static bool AllowsCopyOf(const _DatePacketS& date);
  // Calls FilePropagateMVltThroughMPathF, unless something has failed in this load.
  static int32_t CopyToOtherFolders(const char16_t* name, const char16_t* folders, uint32_t from,
                                    uint32_t direction);

 private:
  static inline thread_local uint32_t depth_ = 0;
  static inline thread_local bool has_failed_ = false;
};
