// What the pending functions answer until their rooms are built. Tests fill it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "zqkrnl/prg.h"

struct PendingAnswers {
  std::map<std::u16string, std::u16string> atoms;    // of every type, by name
  const struct _CtlPlaceS* control_place = nullptr;  // of every control instance
  bool components_are_used = false;
  uint32_t control_type = 0;  // of every control
};
PendingAnswers& Pending();

struct _ModuleS;
// The module of that name in the current data instance, made when it is first asked for.
_ModuleS* PendingModule(const char16_t* system, const char16_t* name);
