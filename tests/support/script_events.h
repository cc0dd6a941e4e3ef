// Events count as handled by a script, without a script.
#pragma once

#include "siblings/scripts/state.h"

inline void EnableScriptEvent(uint32_t event) {
  siblings::ScriptState& state = *siblings::CurrentScriptState();
  state.handlers[event].emplace(u"", std::weak_ptr<siblings::Script>());
  state.enabled.set(event - siblings::kFirstScriptEvent);
}
