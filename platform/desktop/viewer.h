// The viewer: one real window that shows the desktop's picture and gives it keyboard, mouse and clipboard.
//
// It is there when it is asked for (ZQ_VIEWER=1, else Viewer=1 in section Screen of the settings), the host
// has a display and SDL2, and the library was built with SDL2's headers.
#pragma once

namespace platform {

#pragma GCC visibility push(hidden)

// The first call opens it. Not under the desktop's lock.
bool HasViewer();

#pragma GCC visibility pop

}  // namespace platform
