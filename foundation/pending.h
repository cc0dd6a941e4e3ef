// What the pending functions answer until their rooms are built. Tests fill it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "zqkrnl/prg.h"

struct PendingAnswers {
  const struct _CtlPlaceS* control_place = nullptr;  // of every control instance
  bool components_are_used = false;
  uint32_t control_type = 0;  // of every control
};
PendingAnswers& Pending();
