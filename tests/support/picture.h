// Compares a window with a picture that somebody has looked at and found right. It needs fixed metrics.
#pragma once

#include <gtest/gtest.h>

#include "platform/desktop/driver.h"

// Fails and saves the picture when the window shows another one. Look at it, and take its number into the
// test if it is right.
inline void ExpectPicture(platform::Handle window, uint32_t fingerprint) {
  const platform::Handle cursor = platform::SetCursor(nullptr);  // it would hide a part of the desktop
  const platform::Picture picture = platform::driver::TakePicture(window);
  platform::SetCursor(cursor);
  uint32_t found = 2166136261u ^ static_cast<uint32_t>(picture.width);
  for (uint32_t pixel : picture.pixels)
    for (int shift : {0, 8, 16}) found = (found ^ (pixel >> shift & 0xFF)) * 16777619u;
  if (found == fingerprint) return;
  const std::string path = testing::TempDir() + "picture-" + std::to_string(found) + ".png";
  platform::driver::SavePicture(path.c_str(), window);
  ADD_FAILURE() << "the picture is " << found << ", not " << fingerprint << ": see " << path;
}
