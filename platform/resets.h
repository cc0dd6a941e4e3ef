// Steps of ResetAll (test_hooks.h) that need what a file keeps to itself. Nothing in the library calls them.
#pragma once

#include <string>
#include <vector>

namespace platform {

void ResetDrawing(std::vector<std::string>& left_open);
void ResetMenus(std::vector<std::string>& left_open);
void ResetPrinting(std::vector<std::string>& left_open);
void ResetFonts();
void ResetModules();
void ResetPlaces();
void ResetReplacedAnswers();

}  // namespace platform
