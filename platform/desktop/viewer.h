// The viewer: one real window that shows the desktop's picture and gives it keyboard, mouse and clipboard.
//
// It opens when it is asked for (ZQ_VIEWER=1, else Viewer=1 in section Screen of the settings), or when a
// host shows its main window, unless a 0 in the same places forbids that. It needs a display, SDL2, and a
// library that was built with SDL2's headers. It stays until the process ends.
#pragma once

namespace platform {

#pragma GCC visibility push(hidden)

// Both return whether the viewer is open. They are not called under the desktop's lock.
bool HasViewer();  // opens one that is asked for
bool OpenViewerForHost();

// Returns whether the colours are dark: by the user's settings, else as the host's desktop says. Without a
// display they are light.
bool IsDesktopDark();
bool IsViewerOpen();
bool IsViewerLost();  // the display has ended: nobody can be asked any more, and the process ends, too
// Tells the viewer, which sleeps, that there is something new to show or to hand on. Any thread may call
// this, under any lock.
void WakeViewer();
// A thread calls this when it is about to sleep, so that what it has changed is shown at once.
void FinishPicture();

#pragma GCC visibility pop

}  // namespace platform
