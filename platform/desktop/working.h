// Help for loops that look for messages between short steps of work.
#pragma once

namespace platform {

// A thread whose peeks follow each other within microseconds is taken for idle, and made to rest for some
// milliseconds at each peek. This tells that it has done a step of work since the last one.
void NoteWorkDone();

}  // namespace platform
