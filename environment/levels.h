// The levels for which layouts, default answers and macro-commands are saved.
#pragma once

#include "platform/text.h"
#include "zqkrnl/env.h"

// Returns the name under which this run's settings are saved: at the levels 1 to 3 that of the workstation,
// user or company, at those for everybody the program's.
inline const char16_t* NameAtLevel(uint32_t level, const char16_t* program = nullptr) {
  constexpr const char16_t* (*kOwnName[])() = {EnvGetConsoleNamePsz, EnvGetLoginUsrCodePsz,
                                               EnvGetLoginCompanyCodePsz};
  return level >= 1 && level <= std::size(kOwnName) ? kOwnName[level - 1]() : program;
}

// Returns whether what is saved at a level under a name is meant for this run. Workstation (1), user (2) and
// company (3) must have that name, with its case, in the first `most` characters; what is saved for the
// company group (4) or the system (5) is meant for everybody. An option (0) never applies by itself.
inline bool LevelApplies(uint32_t level, const char16_t* name, uint32_t most) {
  if (level == 0 || level > 3) return level == 4 || level == 5;
  const auto cut = [=](const char16_t* text) {
    return platform::TrimRight(platform::TextOrEmpty(text).substr(0, most));
  };
  return cut(name) == cut(NameAtLevel(level));
}
