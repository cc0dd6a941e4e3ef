// What the host does where there is no display: it works in the program ORDERS by itself, and tells each
// step.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <filesystem>

// Before the first data instance: names the user, and has printers write below the folder.
void PrepareTour(const std::filesystem::path& folder);
// Before the program starts: the tour takes back what it saves.
void AllowUndo();
// In the started program. Leaves a picture of the window and a PDF; false when a step has failed.
bool TakeTour(WindowHandle window, const std::filesystem::path& folder);
