// What the host does where there is no display: it works in the program ORDERS by itself, and tells each
// step.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <filesystem>

// Names the user, and has printers write below the folder. Call it before the first data instance is made.
void PrepareTour(const std::filesystem::path& folder);
// Lets the tour take back what it saves. Call it before the program starts.
void AllowUndo();
// Works in the started program. Leaves a picture of the window and a PDF, and returns false when a step has
// failed.
bool TakeTour(WindowHandle window, const std::filesystem::path& folder);
