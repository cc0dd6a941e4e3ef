// What the script module keeps per data instance. For its own files only.
#pragma once

#include <bitset>
#include <map>
#include <optional>

#include "siblings/common/module.h"
#include "siblings/scripts.h"
#include "zqkrnl/prg.h"

namespace siblings {

// A script's kind, and its name in upper case.
using ScriptKey = std::pair<ScriptKind, std::u16string>;

struct ScriptSource {
  std::u16string name, text;
  bool is_system;
};

struct Script {
  std::shared_ptr<ScriptEngine> engine;  // outlives its object
  CompiledScript compiled;
  ScriptSource source;
  uint32_t serial = NewHandleSerial();
  bool is_forgotten = false;
  std::u16string failure;  // the last one
  uint32_t failed_at = 0;
  bool shows_failure = false;
};
// Whoever runs a script holds it, so that it may be deleted meanwhile.
using Scripts = std::map<ScriptKey, std::shared_ptr<Script>>;

struct ScriptState : InstalledScripting {
  static constexpr uint32_t kEvents = kLastScriptEvent - kFirstScriptEvent + 1;
  // The scripts of one event by their place: "", "GROUP" or "GROUP.FIELD".
  using Handlers = std::multimap<std::u16string, std::weak_ptr<Script>, std::less<>>;

  std::map<ScriptKey, ScriptSource> sources;
  Scripts scripts;

  std::map<uint32_t, Handlers> handlers;
  std::bitset<kEvents> enabled;
  bool are_events_disabled = false;
  std::optional<PrgEventHandler> former_handler;  // set while the module's own is registered
  std::vector<TraceChannel*> event_channels;      // opened on first use

  bool ignores_library_errors = false, is_break_point_set = false;

  std::vector<UncompiledScript> uncompiled;
};

// Returns null without a data instance. Ask again after every call of an engine.
ScriptState* CurrentScriptState();

// Puts the scripts in the place of all of their kind (of both kinds without one) and enables their events.
void ReplaceScripts(ScriptState& state, std::optional<ScriptKind> kind, Scripts scripts);

}  // namespace siblings
