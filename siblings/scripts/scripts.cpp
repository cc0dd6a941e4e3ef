// Scripts: sources, compiled objects, and the path of an event to them.
#include "siblings/scripts.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/forms.h"
#include "siblings/scripts/events.h"
#include "siblings/scripts/state.h"
#include "siblings/tasks.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxdecimal.h"

namespace siblings {

namespace {

using platform::UpperCase;
using Text = std::u16string_view;

InstanceBlocks<ScriptState> states;

bool IsEvent(uint32_t event) { return event >= kFirstScriptEvent && event <= kLastScriptEvent; }

// Returns the event that a text in upper case names, or 0.
uint32_t EventNamed(Text name) {
  for (const ScriptEvent& event : kScriptEvents) {
    if (event.name && name == event.name) return event.number;
  }
  constexpr Text kNumbered = u"EVENT";
  if (!name.starts_with(kNumbered)) return 0;
  std::u16string digits(name.substr(kNumbered.size()));
  return digits.size() == 4 && std::ranges::all_of(digits, platform::iswdigit)
             ? platform::_wtoi(digits.c_str())
             : 0;
}

// Returns the name of a group or field as it stands in the names of scripts.
std::u16string PlaceName(const char16_t* name) {
  constexpr size_t kLongestName = 30;
  Text text = name ? Text(name, platform::wcsnlen(name, kLongestName)) : Text();
  return UpperCase(platform::TrimRight(text));
}

std::u16string PlaceOf(_FldS* field) {
  const char16_t *group = nullptr, *name = nullptr;
  if (!field || FldGetGrpNameF(field, &group) != kSuccess || FldGetNameF(field, &name) != kSuccess) return {};
  return PlaceName(group) + u'.' + PlaceName(name);
}

std::u16string PlaceOf(_GrpInstS* instance) {
  return GinstValidHndH(instance) ? PlaceName(GinstGetGrpNamePsz(instance)) : u"";
}

// Returns where an event happens: "GROUP.FIELD", "GROUP", or empty when its object does not tell.
std::u16string PlaceOf(uint32_t event, void* object) {
  if (!object) return {};
  switch (FindScriptEvent(event).object) {
    case EventObject::kOther:
      return {};
    case EventObject::kGroupName:
      return PlaceName(static_cast<const char16_t*>(object));
    case EventObject::kDelayedRead:
      return PlaceOf(static_cast<const _DelayReadInfoS*>(object)->instance);
    case EventObject::kField:
      return PlaceOf(static_cast<_FldS*>(object));
    case EventObject::kFieldPair:
      return PlaceOf(static_cast<const _FldEventInfoS*>(object)->field);
    case EventObject::kInstance:
      if (const char16_t* group = FormGetGrpNamePsz(static_cast<Form*>(object))) return PlaceName(group);
      return PlaceOf(static_cast<_GrpInstS*>(object));
    case EventObject::kChangedLine:
      if (GinstValidHndH(object)) return PlaceOf(static_cast<_GrpInstS*>(object));
      return PlaceOf(FldInstGetFldH(static_cast<_FldInstS*>(object)));
  }
  return {};
}

// Returns the scripts that handle an event, from the narrowest place to the widest.
std::vector<std::weak_ptr<Script>> ScriptsFor(const ScriptState& state, uint32_t event, void* subject) {
  std::vector<std::weak_ptr<Script>> scripts;
  auto handlers = state.handlers.find(event);
  if (handlers == state.handlers.end()) return scripts;
  bool has_places = !handlers->second.rbegin()->first.empty();
  std::u16string place = has_places ? PlaceOf(event, subject) : u"";
  while (true) {
    for (auto [next, end] = handlers->second.equal_range(place); next != end; ++next)
      scripts.push_back(next->second);
    if (place.empty()) return scripts;
    size_t point = place.rfind(u'.');
    place.resize(point == place.npos ? 0 : point);
  }
}

// ---- Scripts that fail

std::u16string TextOf(ResultCode code) {
  char16_t text[256] = {};
  ErrGetErrTextFromErrCodeF(code, text, std::size(text) - 1);
  return text;
}

// Runs the work and returns why it has thrown; nothing when it has not.
template <class Work>
std::optional<std::u16string> ReasonOfFailure(Work work) {
  try {
    work();
    return {};
  } catch (const std::bad_alloc&) {
    return TextOf(kOutOfMemory);
  } catch (const std::exception& exception) {
    return platform::Utf16(exception.what());
  } catch (const KXDecError& error) {
    return TextOf(static_cast<ResultCode>(error.code));
  } catch (...) {
    return u"exception";
  }
}

class ShownFailure {
 public:
  explicit ShownFailure(Script& script) : script_(script) { script.shows_failure = true; }
  ~ShownFailure() { script_.shows_failure = false; }
  ShownFailure(const ShownFailure&) = delete;

 private:
  Script& script_;
};

// Tells the user that a script has failed. Events go on while the window is open, and a script may fail for
// each row that is read: the same is told once then. A refusal, which ends such a series, is told each time.
void TellFailure(Script& script, const std::u16string& reason, bool is_refused) {
  constexpr uint32_t kPause = 300;
  const bool goes_on = script.failure == reason && platform::GetTickCount() - script.failed_at < kPause;
  if (!script.shows_failure && (is_refused || !goes_on)) {
    const ShownFailure shown(script);
    const char16_t* title = EnvGetCurLangU() == 1 ? u"Un script a échoué" : u"A Script Has Failed";
    ErrOpenSptErrDlgV(nullptr, title, script.source.text.c_str(),
                      (script.source.name + u": " + reason).c_str(), -1, -1);
  }
  script.failure = reason;
  script.failed_at = platform::GetTickCount();
}

void Run(Script& script, uint32_t event, void* subject, void* argument, uint64_t& answer) {
  const uint64_t standard_answer = answer;
  const std::optional<std::u16string> reason = ReasonOfFailure(
      [&] { script.engine->Run(script.compiled.object.get(), event, subject, argument, answer); });
  if (!reason) return;
  const std::optional<uint64_t> refusal = FindScriptEvent(event).refusal;
  answer = refusal.value_or(standard_answer);
  TellFailure(script, *reason, refusal.has_value());
}

void HandleEvent(uint32_t event, void* subject, void* argument, uint64_t* answer) {
  ScriptState* state = states.Current();
  if (!state) return;
  if (SptIsEventEnabledB(event)) {
    const uint64_t standard_answer = *answer;
    for (const std::weak_ptr<Script>& candidate : ScriptsFor(*state, event, subject)) {
      if (std::shared_ptr<Script> script = candidate.lock(); script && !script->is_forgotten)
        Run(*script, event, subject, argument, *answer);
      state = states.Current();
      if (!state) return;
      if (*answer != standard_answer || state->are_events_disabled) break;
    }
  }
  if (PrgEventHandler former = state->former_handler.value_or(nullptr))
    former(event, subject, argument, answer);
}

void EnableEvents(ScriptState& state) {
  state.enabled.reset();
  if (state.are_events_disabled) return;
  for (const auto& [event, handlers] : state.handlers) state.enabled.set(event - kFirstScriptEvent);
}

// Calls `visit` with each event that a script handles, and the place.
template <class Visit>
void ForEachEvent(Text name, const Script& script, Visit visit) {
  size_t point = std::min(name.find(u'.'), name.size());
  uint32_t named = name.starts_with(u'$') ? EventNamed(name.substr(1, point - 1)) : 0;
  if (IsEvent(named)) visit(named, name.substr(std::min(point + 1, name.size())));
  for (uint32_t event : script.compiled.events) {
    if (IsEvent(event) && event != named) visit(event, Text());
  }
}

// Takes a script out of the state. The caller destroys it last, when the state is in order again: its
// object's end is the engine's code.
std::shared_ptr<Script> Forget(ScriptState& state, Scripts::iterator found) {
  std::shared_ptr<Script> script = std::move(found->second);
  script->is_forgotten = true;
  ForEachEvent(found->first.second, *script, [&](uint32_t event, Text place) {
    auto handlers = state.handlers.find(event);
    if (handlers == state.handlers.end()) return;
    for (auto [next, end] = handlers->second.equal_range(place); next != end;)
      next = next->second.lock() == script ? handlers->second.erase(next) : std::next(next);
    if (handlers->second.empty()) state.handlers.erase(handlers);
  });
  state.scripts.erase(found);
  EnableEvents(state);
  return script;
}

template <class Condition>
std::vector<std::shared_ptr<Script>> ForgetAll(ScriptState& state, Condition condition) {
  std::vector<std::shared_ptr<Script>> forgotten;
  forgotten.reserve(state.scripts.size());
  for (auto next = state.scripts.begin(); next != state.scripts.end();) {
    auto script = next++;
    if (condition(script->first.first, *script->second)) forgotten.push_back(Forget(state, script));
  }
  return forgotten;
}

// Returns why a script of that name could never run; empty when it can.
std::u16string FaultOfPlace(Text name) {
  const size_t point = name.find(u'.');
  const uint32_t event = name.starts_with(u'$') ? EventNamed(name.substr(1, point - 1)) : 0;
  if (!IsEvent(event) || point == name.npos) return {};
  const EventObject object = FindScriptEvent(event).object;
  const bool names_field = name.find(u'.', point + 1) != name.npos;
  if (!IsOfGroup(object)) return u"its event belongs to no group";
  return names_field && !IsOfField(object) ? u"its event belongs to no field" : u"";
}

void TraceCompileError(const std::u16string& name, const std::u16string& error) {
  TraceChannel* channel = nullptr;
  TraceOpenChannelF(u"Script\\Compile", 1, 0, 1, &channel);
  TraceWriteV(channel, 1, u"Script %s was not compiled: %s\n", {name.c_str(), error.c_str()});
}

ResultCode CompileAll(ScriptKind kind, uint32_t* error_count) {
  ScriptState* state = states.Current();
  if (!state) return kSuccess;
  return Attempt([&] {
    AskForMemory();
    uint32_t errors = 0;
    std::shared_ptr<ScriptEngine> engine = state->engine;
    Scripts scripts;
    std::vector<UncompiledScript> uncompiled;
    auto sources = state->sources;  // an engine may change them
    for (auto& [key, source] : sources) {
      if (key.first != kind) continue;
      auto script = std::make_shared<Script>(engine, CompiledScript(), std::move(source));
      std::u16string error = engine ? FaultOfPlace(key.second) : u"no script engine is installed";
      if (error.empty() &&
          engine->Compile(script->source.name, script->source.text, script->compiled, error)) {
        scripts.emplace(key, std::move(script));
      } else {
        errors += 1;
        TraceCompileError(script->source.name, error);
        uncompiled.push_back({script->source.name, script->source.text, std::move(error)});
      }
    }
    if (error_count) *error_count += errors;
    state = states.Current();
    if (state) std::ranges::move(uncompiled, std::back_inserter(state->uncompiled));
    if (state && state->engine == engine) ReplaceScripts(*state, kind, std::move(scripts));
    return kSuccess;
  });
}

ResultCode Delete(ScriptKind kind, const char16_t* name) {
  ScriptState* state = states.Current();
  if (!state || !name) return kSuccess;
  return Attempt([&] {
    auto found = state->scripts.find({kind, UpperCase(name)});
    if (found != state->scripts.end()) Forget(*state, found);
    return kSuccess;
  });
}

ScriptHandle HandleOf(const Script& script) {
  return reinterpret_cast<ScriptHandle>(uintptr_t{script.serial});
}

// The engine of scripts that name a function of the host. Their object is that name, which is also what is
// saved.
class NativeEngine final : public ScriptEngine {
 public:
  Text Name() const override { return u"native"; }

  bool Compile(Text, Text text, CompiledScript& compiled, std::u16string& error) override {
    constexpr Text kKeyword = u"native";
    text = Trimmed(text);
    if (!text.starts_with(kKeyword) || text.size() == kKeyword.size() ||
        !platform::iswspace(text[kKeyword.size()])) {
      error = u"\"native NAME\" expected";
      return false;
    }
    Text name = Trimmed(text.substr(kKeyword.size()));
    if (Bind(UpperCase(name), compiled)) return true;
    error = u"no function is registered as " + std::u16string(name);
    return false;
  }

  void Run(void* object, uint32_t event, void* subject, void* argument, uint64_t& answer) override {
    // A copy: the function may register another one in its place.
    if (NativeScript function = Find(*static_cast<std::u16string*>(object)))
      function(event, subject, argument, answer);
  }

  bool Save(void* object, std::vector<uint8_t>& bytes) override {
    std::string name = platform::Utf8(*static_cast<std::u16string*>(object));
    bytes.assign(name.begin(), name.end());
    return true;
  }

  bool Load(std::span<const uint8_t> bytes, CompiledScript& compiled) override {
    return Bind(platform::Utf16(std::string(bytes.begin(), bytes.end())), compiled);
  }

 private:
  static Text Trimmed(Text text) {
    while (!text.empty() && platform::iswspace(text.front())) text.remove_prefix(1);
    while (!text.empty() && platform::iswspace(text.back())) text.remove_suffix(1);
    return text;
  }
  static NativeScript Find(const std::u16string& name) {
    ScriptState* state = states.Current();
    if (!state) return nullptr;
    auto found = state->natives.find(name);
    return found == state->natives.end() ? nullptr : found->second;
  }
  static bool Bind(std::u16string name, CompiledScript& compiled) {
    if (!Find(name)) return false;
    compiled.object = std::make_shared<std::u16string>(std::move(name));
    return true;
  }
};

}  // namespace

ScriptState* CurrentScriptState() { return states.Current(); }

void ReplaceScripts(ScriptState& state, std::optional<ScriptKind> kind, Scripts scripts) {
  auto forgotten = ForgetAll(state, [kind](ScriptKind own, const Script&) { return !kind || own == *kind; });
  for (const auto& [key, script] : scripts) {
    state.scripts.emplace(key, script);
    ForEachEvent(key.second, *script, [&, &handler = script](uint32_t event, Text place) {
      ScriptState::Handlers one{{std::u16string(place), handler}};  // no event is ever left without handler
      state.handlers[event].merge(one);
    });
  }
  EnableEvents(state);
  if (state.handlers.empty() || state.former_handler) return;
  PrgEventHandler former = PrgRegisterEventHandlerP(HandleEvent);
  state.former_handler = former == HandleEvent ? nullptr : former;
}

// ---- Life of the module

ResultCode SptMetaInitTaskF(uint32_t instance) { return states.Make(instance); }

void SptMetaCleanUpTaskV(uint32_t flag) {
  std::unique_ptr<ScriptState> state = states.Take();
  if (!state) return;
  if (flag != 0) return Abandon(std::move(state));  // the destructors are the engine's code
  if (!state->former_handler) return;
  PrgEventHandler newest = PrgRegisterEventHandlerP(*state->former_handler);
  if (newest != HandleEvent) PrgRegisterEventHandlerP(newest);
}

// ---- Flags that engines read

void SptIgnoreExternDllErrorV() {
  if (ScriptState* state = states.Current()) state->ignores_library_errors = true;
}

void SptResetBreakPointV() {
  if (ScriptState* state = states.Current()) state->is_break_point_set = false;
}

InstalledScripting SptGetInstalled() {
  const InstalledScripting* state = states.Current();
  return state ? *state : InstalledScripting();
}

void SptInstallV(InstalledScripting scripting) {
  if (ScriptState* state = states.Current()) static_cast<InstalledScripting&>(*state) = std::move(scripting);
}

// ---- Compiling

ResultCode SptSetSourceF(ScriptKind kind, const char16_t* name, const char16_t* text, bool is_system) {
  ScriptState* state = states.Current();
  if (!state || !name) return kBadParameter;
  return Attempt([&] {
    ScriptKey key{kind, UpperCase(name)};
    if (text) {
      state->sources.insert_or_assign(key, ScriptSource{name, text, is_system});
    } else {
      state->sources.erase(key);
    }
    return kSuccess;
  });
}

ResultCode SptExCompileAllMetaSptF(uint32_t, uint32_t* errors) {
  return CompileAll(ScriptKind::kMetaScript, errors);
}
ResultCode SptExCompileAllSptF(uint32_t, uint32_t, uint32_t, uint32_t* errors) {
  return CompileAll(ScriptKind::kScript, errors);
}
ResultCode SptCompileAllMetaSptF(uint32_t) { return CompileAll(ScriptKind::kMetaScript, nullptr); }
ResultCode SptCompileAllSptF(uint32_t, uint32_t, uint32_t) {
  return CompileAll(ScriptKind::kScript, nullptr);
}

std::vector<UncompiledScript> SptTakeUncompiled() {
  ScriptState* state = states.Current();
  return state ? std::exchange(state->uncompiled, {}) : std::vector<UncompiledScript>();
}

ResultCode SptDelSptF(const char16_t* name) { return Delete(ScriptKind::kScript, name); }
ResultCode SptDelMetaSptF(const char16_t* name) { return Delete(ScriptKind::kMetaScript, name); }

void SptCleanSystemPrototypeV() {
  if (ScriptState* state = states.Current())
    ForgetAll(*state, [](ScriptKind, const Script& script) { return script.source.is_system; });
}

// ---- Events

bool SptIsEventEnabledB(uint32_t event) {
  ScriptState* state = states.Current();
  return state && IsEvent(event) && state->enabled[event - kFirstScriptEvent];
}

void SptDisableAllEventsV() {
  if (ScriptState* state = states.Current()) {
    state->are_events_disabled = true;
    EnableEvents(*state);
  }
}

bool SptAreOnlyListenersB(PrgEventHandler handler) {
  const ScriptState* state = states.Current();
  return !handler || (handler == HandleEvent && state && !state->former_handler.value_or(nullptr));
}

bool SptIsSptAttachToGrpEventB(const char16_t* group, uint32_t event) {
  if (!SptIsEventEnabledB(event)) return false;
  const ScriptState::Handlers& handlers = states.Current()->handlers.at(event);
  std::u16string place = PlaceName(group);
  if (handlers.contains(Text()) || handlers.contains(place)) return true;
  auto field = handlers.lower_bound(place += u'.');
  return field != handlers.end() && field->first.starts_with(place);
}

TraceChannel* SptGetEventTraceH(uint32_t event) {
  ScriptState* state = states.Current();
  if (!state || !IsEvent(event)) return nullptr;
  state->event_channels.resize(ScriptState::kEvents);
  TraceChannel*& channel = state->event_channels[event - kFirstScriptEvent];
  if (!channel) {
    char16_t name[16];
    platform::FormatText(name, std::size(name), u"Event\\%u", event);
    TraceOpenChannelF(name, 1, 0, 1, &channel);
  }
  return TraceIsEnabled(channel) ? channel : nullptr;
}

ScriptHandle SptFindNextSptH(ScriptHandle script) {
  ScriptState* state = states.Current();
  if (!state) return nullptr;
  auto next = state->scripts.begin(), end = state->scripts.end();
  if (script) {
    next = std::find_if(next, end, [script](const auto& known) { return HandleOf(*known.second) == script; });
    if (next != end) ++next;
  }
  return next == end ? nullptr : HandleOf(*next->second);
}

}  // namespace siblings

// ---- For hosts and their engines

using namespace siblings;

ResultCode SptSetEngineF(std::shared_ptr<ScriptEngine> engine) {
  ScriptState* state = states.Current();
  if (!state) return kBadHandle;
  if (state->engine == engine) return kSuccess;
  return Attempt([&] {
    auto forgotten = ForgetAll(*state, [](ScriptKind, const Script&) { return true; });
    state->engine.swap(engine);
    return kSuccess;
  });
}

ResultCode SptSetNativeEngineF() {
  return Attempt([] {
    static const auto& engine = *new std::shared_ptr<ScriptEngine>(new NativeEngine);
    return SptSetEngineF(engine);
  });
}

ResultCode SptRegisterNativeF(const char16_t* name, NativeScript function) {
  ScriptState* state = states.Current();
  if (!state) return kBadHandle;
  if (!name || !function) return kBadParameter;
  return Attempt([&] {
    state->natives[UpperCase(name)] = std::move(function);
    return kSuccess;
  });
}

bool SptIsExternDllErrorIgnoredB() {
  ScriptState* state = states.Current();
  return state && state->ignores_library_errors;
}

void SptSetBreakPointV() {
  if (ScriptState* state = states.Current()) state->is_break_point_set = true;
}

bool SptIsBreakPointSetB() {
  ScriptState* state = states.Current();
  return state && state->is_break_point_set;
}
