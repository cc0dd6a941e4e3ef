// Numbers of the dialogs and controls with which the user chooses default answers.
#pragma once

#include <cstdint>

inline constexpr uint32_t kDefaultListDialog = 262;
enum : int32_t { kDefaultModify = 8, kDefaultFields = 91 };

// The editors differ in the units of the step: three buttons with ids that follow each other, or none.
inline constexpr uint32_t kDefaultNumberDialog = 263, kDefaultDateDialog = 264, kDefaultTimeDialog = 265,
                          kDefaultTextDialog = 266;
enum : int32_t {
  kOriginConstant = 15,
  kOriginField = 16,
  kOriginConstantText = 20,
  kOriginFields = 21,
  kOperationAdd = 30,
  kOperationSubtract = 31,
  kFirstDateUnit = 40,
  kFirstTimeUnit = 50,
  kFirstTextUnit = 60,
  kOperationStep = 70,
  kSettingHidden = 80,
  kSettingCaretAtEnd = 82,
};
