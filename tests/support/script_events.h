// Lets events count as handled by a script where there is no script.
#pragma once

#include "siblings/scripts/state.h"

namespace siblings {

inline void SptEnableEventV(uint32_t event, bool is_handled) {
  ScriptState& state = *CurrentScriptState();
  state.handlers.erase(event);
  if (is_handled) state.handlers[event].emplace(u"", std::weak_ptr<Script>());
  state.enabled.set(event - kFirstScriptEvent, is_handled);
}

}  // namespace siblings
