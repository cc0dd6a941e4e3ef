// Lets tests see the trace and change it, until ResetAll (tests/support/reset_all.h). Nobody else does so.
// For the database interface, database/witness.h does the same.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace siblings {

void TraceSetLevel(std::u16string_view channel, uint16_t level);  // before the channel exists, or at run time

struct TraceLine {
  std::u16string channel, text;
};
void TraceCollectLines(std::vector<TraceLine>* lines);  // instead of the output, until null is given

void ResetTrace();

}  // namespace siblings
