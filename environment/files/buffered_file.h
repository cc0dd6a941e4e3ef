// What the kernel's own code may ask of a buffered file beyond zqkrnl/file.h. The handles are valid ones.
#pragma once

#include "foundation/errors/internal_error.h"
#include "zqkrnl/file.h"

// Returns how many bytes buffered reads can still get from the handle at most. Check a count that comes from
// the file against it before allocating or looping.
uint64_t MostBytesLeft(const _BufFileS* file);

bool HasWritingFailed(const _BufFileS* file);
// Makes the handle behave as after a failed write. A writer calls this when it had to leave something out.
void FailWriting(_BufFileS* file);
// Returns whether the user still has to be told of a failed write: true for the first who asks after the
// handle has failed, and for every failure that the handle does not remember.
bool TakeDutyToReport(_BufFileS* file);

// Calls a function with these arguments, and reports its failure at `place`. This makes a V function of an F
// function.
template <class Function, class... Arguments>
void CallAndReport(uint32_t place, Function function, Arguments... arguments) {
  if (ResultCode result = function(arguments...)) [[unlikely]]
    ReportAndBreak(place, u"Code=%u", {result});
}
// Does the same for a function that writes to the file, of whose failed writes only the first is reported.
template <class Function, class... Arguments>
void WriteAndReport(_BufFileS* file, uint32_t place, Function function, Arguments... arguments) {
  CallAndReport(place, [&] {
    const ResultCode result = function(arguments...);
    return result && TakeDutyToReport(file) ? result : kSuccess;
  });
}

// Returns the size of the file now, without what waits in the buffer.
uint32_t SizeOnDisk(const _BufFileS* file);
// Reads exactly these bytes, whatever the buffer and the position hold, and changes neither.
bool ReadAt(const _BufFileS* file, uint32_t offset, void* buffer, uint32_t size);
