/*
 * Decides whether what a load has read may be kept as a local copy and passed on to other folders,
 * and turns both down once a failure has been noted.
 */
#include "fields/loading/whole_load.h"

#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/filevlt.h"

void WholeLoad::TellNotWritten(const char16_t* path) {
  Fail();
  ShowMessage(kMessageFileNotWritten, {path});
}

int64_t SecondsOf(const _DatePacketS& moment) {
  // One day and 01:01:05 give ((24 + 1) * 60 + 1) * 60 + 5 = 90065.
  const int64_t days = DatCnvYMDToDaysL(moment.year, moment.month, moment.day);
  return ((days * 24 + moment.hour) * 60 + moment.minute) * 60 + moment.second;
}

bool WholeLoad::AllowsCopyOf(const _DatePacketS& date) {
  constexpr uint32_t kAsDatePacket = 0xFFFFFFFF;
  constexpr int64_t kSecondsToSettle = 10;
  _DatePacketS now;
  EnvGetCurDateV(kAsDatePacket, &now);
  // An age of 10 seconds is still refused, 11 is enough. A date ahead of this clock gives a
  // negative age and is refused too.
  return !has_failed_ && DatValidDateF(date.year, date.month, date.day) == kSuccess &&
         SecondsOf(now) - SecondsOf(date) > kSecondsToSettle;
}

int32_t WholeLoad::CopyToOtherFolders(const char16_t* name, const char16_t* folders, uint32_t from,
                                      uint32_t direction) {
  if (has_failed_) return 0;
  const int32_t result = FilePropagateMVltThroughMPathF(name, folders, from, direction);
  if (result != 0) Fail();
  return result;
}
