// Modules and actions for tests.
#pragma once

#include "modules/actions/action.h"

inline _ModuleS* NewModule(const char16_t* name, uint32_t type = kModuleIncluded,
                           const char16_t* system = u"SHOP") {
  return ModCreateModuleH(system, nullptr, name, type, nullptr, kNewModuleId, nullptr);
}

// Defines an action as if it came from the repository. Returns null when it is refused; `result` tells why.
inline _ActionS* DefineAction(_ModuleS* module, const char16_t* name, uint32_t id = kActAutomaticId,
                              const char16_t* tooltip = u"", uint32_t category = kActCategoryGeneral,
                              ResultCode* result = nullptr) {
  _ActionS* action = nullptr;
  const ResultCode code = actions::Create(module, {0, name, category, id, {tooltip}, 0, false, true},
                                          actions::Source::kCaller, &action);
  if (result) *result = code;
  return action;
}

// Adds an action as a host would.
inline _ActionS* AddAction(_ModuleS* module, const char16_t* name, uint32_t id = kActAutomaticId,
                           uint32_t state = 0) {
  _ActionS* action = nullptr;
  ActAddActionF(module, 0, name, kActCategoryGeneral, id, name, u"", u"", u"", state, &action);
  return action;
}
