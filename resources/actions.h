// Numbers of the About dialog, its controls, and the message of the record actions.
#pragma once

#include <cstdint>

inline constexpr uint32_t kAboutDialog = 256;
inline constexpr uint32_t kNothingToUndoMessage = 164;

enum AboutControl : int32_t {
  kAboutProduct = 101,
  kAboutFullName = 161,
  kAboutProgram,
  kAboutAuthor,
  kAboutVersion,
  kAboutCreated,
  kAboutChanged,
  kAboutUser,
  kAboutCompany,
  kAboutConnection,
  kAboutDatabase,
  kAboutSystemVersion,
  kAboutModules = 202,
};
