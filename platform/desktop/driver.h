// The other side of the desktop: the input of a user, which waits in the queue until the program takes it,
// and what he sees. The viewer drives it with a real screen, and tests from a script
// (tests/support/desktop_driver.h).
#pragma once

#include <initializer_list>
#include <vector>

#include "platform/desktop/graphics.h"

namespace platform::driver {

void HoldKey(uint32_t key);
void ReleaseKey(uint32_t key);
void PressKey(uint32_t key, std::initializer_list<uint32_t> with = {});  // `with`: VK_SHIFT, VK_CONTROL ...
void PressDeadKey(char16_t accent);  // gives WM_DEADCHAR; the accented letter is typed afterwards

void MoveMouse(Handle window, Point place);  // in client coordinates; null: on the screen
void HoldButton(uint32_t button = VK_LBUTTON);
void ReleaseButton(uint32_t button = VK_LBUTTON);
void TurnWheel(int32_t notches);  // above 0: away from the user

bool LogOff();  // false when a window refuses

void SetMonitors(const std::vector<MonitorInfo>& monitors);

uint32_t CursorShape();  // IDC_ number, 0: none

// Takes a picture of what a window shows, with its frame and children, or for null of the whole desktop and
// the cursor.
Picture TakePicture(Handle window = nullptr);
bool SavePicture(const char* path, Handle window = nullptr);  // a PNG file; the host's path

}  // namespace platform::driver
