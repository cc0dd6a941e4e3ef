// Numbers of the help dialogs, their controls and their texts.
#pragma once

#include <cstdint>

inline constexpr uint32_t kFullHelpDialog = 307, kStandardHelpDialog = 308;
inline constexpr uint32_t kHelpYesText = 2098, kHelpNoText = 2099;

enum HelpControl : int32_t {
  kHelpName = 100,
  kHelpTable,
  kHelpColumn,
  kHelpType,
  kHelpLeastSize,
  kHelpMostSize,
  kHelpUpdatable,
  kHelpPrimaryKey,
  kHelpRequired,
  kHelpSelectable,
  kHelpHasChoices,
  kHelpTextBox,  // the standard dialog has only this one
};
