// What the kernel's own code may ask of a buffered file beyond zqkrnl/file.h. The handles are valid ones.
#pragma once

#include "foundation/errors/internal_error.h"
#include "zqkrnl/file.h"

// No sequence of buffered reads gets more than this from the handle. Check a count that comes from the file
// against it before allocating or looping.
uint64_t MostBytesLeft(const _BufFileS* file);

bool HasWritingFailed(const _BufFileS* file);
// For a writer that had to leave something out: the handle behaves as after a failed write.
void FailWriting(_BufFileS* file);
// Whether the user still has to be told of a failed write: true for the first who asks after the handle has
// failed, and for every failure that the handle does not remember.
bool TakeDutyToReport(_BufFileS* file);

// The V twin of every F function: (place, function, arguments of the function).
template <class Function, class... Arguments>
void CallAndReport(uint32_t place, Function function, Arguments... arguments) {
  if (ResultCode result = function(arguments...)) [[unlikely]]
    ReportAndBreak(place, u"Code=%u", {result});
}
// The same for a function that writes to the file.
template <class Function, class... Arguments>
void WriteAndReport(_BufFileS* file, uint32_t place, Function function, Arguments... arguments) {
  CallAndReport(place, [&] {
    const ResultCode result = function(arguments...);
    return result && TakeDutyToReport(file) ? result : kSuccess;
  });
}

// The size of the file now, without what waits in the buffer.
uint32_t SizeOnDisk(const _BufFileS* file);
// Reads exactly these bytes, whatever the buffer and the position hold, and changes neither.
bool ReadAt(const _BufFileS* file, uint32_t offset, void* buffer, uint32_t size);
