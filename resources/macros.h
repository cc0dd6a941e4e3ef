// Numbers of the dialogs that delete macro-commands, and that make and run simple selections.
#pragma once

#include <cstdint>

inline constexpr uint32_t kDeleteMacroDialog = 259, kNewSelectionDialog = 260, kRunSelectionDialog = 270;

enum : int32_t {
  kMacroDialogList = 91,
  kDeleteMacroErase = 6,
  kNewSelectionCancel = 5,
  kNewSelectionCreate = 9,
};

// The buttons of the comparisons, and their edits.
enum : int32_t {
  kCompareAtLeast = 131,
  kCompareAtMost = 132,
  kCompareEqual = 133,
  kCompareDifferent = 134,
  kCompareBetween = 135,
  kCompareLike = 136,
  kSourceSelectionBox = 144,
  kSourceDatabase = 145,
  kValueAtLeast = 161,
  kValueAtMost = 162,
  kValueEqual = 163,
  kValueDifferent = 164,
  kValueFrom = 165,
  kValueTo = 166,
  kValueLike = 167,
};
