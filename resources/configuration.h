// The dialogs that ask for the level and the name of a saved setting. zqkrnl/prgcfg.h numbers two more.
#pragma once

#include <cstdint>

inline constexpr uint32_t kSaveMacroDialog = 274, kSelectMacroDialog = 275;

inline constexpr int32_t kCfgFirstLevelButton = 125;  // the button of a level has this number plus the level
enum : int32_t {
  kCfgCancelButton = 5,
  kCfgSaveMacroButton = 11,
  kCfgNameBox = 15,
  kCfgMacroList = 91,
  kCfgLevelGroup = 101,
  kCfgNameLabel = 121,
  kCfgWorkstationNote = 1008,  // formats of one text; those of the user and the company follow
  kCfgUserNote,
  kCfgCompanyNote,
  kCfgCompanyGroupNote,
  kCfgPromptLabel,
};
