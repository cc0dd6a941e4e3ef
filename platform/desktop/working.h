// Help for loops that look for messages between short steps of work.
#pragma once

namespace platform {

// A thread whose peeks follow each other within microseconds is taken for idle, and made to rest for some
// milliseconds at each peek. A loop that works between its peeks calls this after each step, and is not held
// up.
void NoteWorkDone();

}  // namespace platform
