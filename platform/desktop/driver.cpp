/*
 * Plays the user of the desktop. Keys, mouse and wheel become input events that are posted to the
 * queue, so these calls return before a window has reacted. Logging off sends its message directly
 * and waits for each answer, and pictures show the desktop as it is at the call.
 */
#include "platform/desktop/driver.h"

#include <fstream>

#include "platform/desktop/windows/window.h"

namespace platform::driver {

// ---- A user

void HoldKey(uint32_t key) { PostInput({.kind = InputEvent::kKey, .down = true, .key = key}); }
void ReleaseKey(uint32_t key) { PostInput({.kind = InputEvent::kKey, .key = key}); }

void PressKey(uint32_t key, std::initializer_list<uint32_t> with) {
  // The held keys go down first and come up last, so they are down for the whole stroke.
  for (uint32_t held : with) HoldKey(held);
  HoldKey(key);
  ReleaseKey(key);
  for (uint32_t held : with) ReleaseKey(held);
}

void PressDeadKey(char16_t accent) {
  PostInput({.kind = InputEvent::kKey, .down = true, .key = VK_PACKET, .character = accent, .is_dead = true});
  ReleaseKey(VK_PACKET);
}

void MoveMouse(Handle window, Point place) {
  if (window) ClientToScreen(window, place);
  PostInput({.kind = InputEvent::kMove, .place = place});
}

void HoldButton(uint32_t button) { PostInput({.kind = InputEvent::kButton, .down = true, .key = button}); }
void ReleaseButton(uint32_t button) { PostInput({.kind = InputEvent::kButton, .key = button}); }

void TurnWheel(int32_t notches) { PostInput({.kind = InputEvent::kWheel, .turn = 120 * notches}); }

bool LogOff() {
  // A window that is gone after the question does not count as a refusal, though its answer was 0.
  for (Handle window : TopLevelWindows())
    if (!SendMessageW(window, WM_QUERYENDSESSION, 0, 0) && IsWindow(window)) return false;
  return true;
}

// ---- Looking

Picture TakePicture(Handle window) {
  if (window) return ReadWindow(window);
  Picture picture = ComposeDesktop();
  AddCursor(picture);
  return picture;
}

bool SavePicture(const char* path, Handle window) {
  const std::vector<uint8_t> bytes = WritePng(TakePicture(window));
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  // Flushing before the result is formed lets a failed write show up in it, as a failed open does.
  return !bytes.empty() && file.flush();
}

}  // namespace platform::driver
