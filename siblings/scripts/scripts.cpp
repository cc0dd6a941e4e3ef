// Scripts: sources, compiled objects, and the path of an event to them.
#include "siblings/scripts.h"

#include <algorithm>

#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/forms.h"
#include "siblings/scripts/state.h"
#include "siblings/tasks.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginst.h"

namespace siblings {

namespace {

using platform::UpperCase;
using Text = std::u16string_view;

InstanceBlocks<ScriptState> states;

// What the first argument of an event is.
enum class Subject { kOther, kFieldPair, kGroupName, kInstance };  // the last: or a field instance

struct KnownEvent {
  uint32_t number;
  const char16_t* name;
  Subject subject = Subject::kOther;
};
constexpr KnownEvent kKnownEvents[] = {
    {1125, u"FLDDEFANS", Subject::kFieldPair},
    {1128, u"FLDVALID", Subject::kFieldPair},
    {1136, u"EVENT1136", Subject::kInstance},  // a row is inserted
    {1142, u"FLDCHRCHK", Subject::kFieldPair},
    {1143, u"FLDAFTERJOIN", Subject::kFieldPair},
    {1144, u"FLDBEFOREJOIN", Subject::kFieldPair},
    {1145, u"FLDVALTODB", Subject::kFieldPair},
    {1146, u"FLDDBTOVAL", Subject::kFieldPair},
    {1147, u"GRPAFTERDBTOVAL", Subject::kGroupName},
    {1148, u"GRPAFTERVALTODB", Subject::kGroupName},
    {1149, u"GRPBEFOREDBTOVAL", Subject::kGroupName},
    {1150, u"GRPBEFOREVALTODB", Subject::kGroupName},
    {1151, u"FLDANSCHG", Subject::kFieldPair},
    {1152, u"PROGINIT"},
    {1161, u"EVENT1161", Subject::kInstance},  // a row is updated
    {1170, u"EVENT1170", Subject::kInstance},
    {1171, u"EVENT1171", Subject::kInstance},
    {1172, u"EVENT1172", Subject::kInstance},
    {1175, u"EVENT1175", Subject::kInstance},
    {1176, u"EVENT1176", Subject::kInstance},
    {1177, u"EVENT1177", Subject::kInstance},
    {1178, u"FLDBEFOREVALID", Subject::kFieldPair},
    {1196, u"EVENT1196", Subject::kFieldPair},  // help for a field
    {1205, u"EVENT1205", Subject::kFieldPair},  // a field is entered
    {1211, u"EVENT1211", Subject::kFieldPair},  // and left
    {1215, u"VARINIT"},
    {1216, u"FLDCLICK", Subject::kFieldPair},
    {1230, u"FLDERROR", Subject::kFieldPair},
    {1233, u"FLDDISPCHG", Subject::kFieldPair},
    {1236, u"FLDBEFORECHOICE", Subject::kFieldPair},
    {1237, u"FLDAFTERCHOICE", Subject::kFieldPair},
    {1238, u"PROGSTARTING"},
    {1240, u"LINESELECTED", Subject::kInstance},
    {1241, u"LINECHANGED", Subject::kInstance},
    {1242, u"LINEDELETED", Subject::kInstance},
    {1243, u"LINEINSERTED", Subject::kInstance},
    {1244, u"LINESRESET", Subject::kInstance},
    {1245, u"FLDPROPCHG", Subject::kFieldPair},
};

bool IsEvent(uint32_t event) { return event >= kFirstScriptEvent && event <= kLastScriptEvent; }

// 0 when the text, in upper case, names none.
uint32_t EventNamed(Text name) {
  for (const KnownEvent& known : kKnownEvents) {
    if (name == known.name) return known.number;
  }
  constexpr Text kNumbered = u"EVENT";
  if (!name.starts_with(kNumbered)) return 0;
  std::u16string digits(name.substr(kNumbered.size()));
  return digits.size() == 4 && std::ranges::all_of(digits, platform::iswdigit)
             ? platform::_wtoi(digits.c_str())
             : 0;
}

// As it stands in the names of scripts.
std::u16string PlaceName(const char16_t* name) {
  constexpr size_t kLongestName = 30;
  Text text = name ? Text(name, platform::wcsnlen(name, kLongestName)) : Text();
  return UpperCase(platform::TrimRight(text));
}

// Where an event happens: "GROUP.FIELD", "GROUP", or empty when its subject does not tell.
std::u16string PlaceOf(uint32_t event, void* subject) {
  auto known = std::ranges::find(kKnownEvents, event, &KnownEvent::number);
  if (!subject || known == std::end(kKnownEvents) || known->subject == Subject::kOther) return {};
  if (known->subject == Subject::kGroupName) return PlaceName(static_cast<const char16_t*>(subject));
  const bool is_pair = known->subject == Subject::kFieldPair;
  if (const char16_t* group = is_pair ? nullptr : FormGetGrpNamePsz(static_cast<Form*>(subject)))
    return PlaceName(group);
  if (!is_pair && GinstValidHndH(subject))
    return PlaceName(GinstGetGrpNamePsz(static_cast<_GrpInstS*>(subject)));
  _FldS* field = is_pair ? static_cast<const _FldEventInfoS*>(subject)->field
                         : FldInstGetFldH(static_cast<_FldInstS*>(subject));
  const char16_t *group = nullptr, *name = nullptr;
  if (!field || FldGetGrpNameF(field, &group) != kSuccess || FldGetNameF(field, &name) != kSuccess) return {};
  return PlaceName(group) + u'.' + PlaceName(name);
}

// From the narrowest place to the widest.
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

void HandleEvent(uint32_t event, void* subject, void* argument, uint64_t* answer) {
  ScriptState* state = states.Current();
  if (!state) return;
  if (SptIsEventEnabledB(event)) {
    const uint64_t standard_answer = *answer;
    for (const std::weak_ptr<Script>& candidate : ScriptsFor(*state, event, subject)) {
      if (std::shared_ptr<Script> script = candidate.lock(); script && !script->is_forgotten)
        script->engine->Run(script->compiled.object.get(), event, subject, argument, *answer);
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

// The object is destroyed last, when the state is in order again: that is the engine's code.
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
      std::u16string error = engine ? u"" : u"no script engine is installed";
      if (engine && engine->Compile(script->source.name, script->source.text, script->compiled, error)) {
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

// The object is the function's name, which is also what is saved.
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
