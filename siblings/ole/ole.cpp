// Hosted controls and the classes that they are made of.
#include "siblings/ole.h"

#include <algorithm>
#include <list>
#include <mutex>

#include "platform/com.h"
#include "platform/desktop/graphics.h"
#include "platform/modules.h"
#include "siblings/tasks.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace siblings {

namespace {

using namespace platform;

constexpr const char16_t* kWindowClass = u"ZQHOSTEDCTL";
constexpr uint32_t kAllowedStyles = WS_VISIBLE | WS_TABSTOP | 1;
constexpr size_t kMostCalls = 256;

struct Hosted : TestControl {
  _CtlInstS* instance;
  Handle window = nullptr;
};

struct OleState {
  LiveObjects<Hosted, OleControl> controls;
  std::function<bool(const Message&)> key_hook;
  uint32_t creations_to_failure = 0;
  ResultCode planned_failure = kSuccess;
};
InstanceBlocks<OleState> states;

struct Classes {
  using Entry = std::pair<ClassId, TestControl>;
  Entry* Find(const char16_t* text) {
    ClassId id;
    if (VarCnvStrToGuidF(text, &id) != kSuccess) return nullptr;
    auto found = std::ranges::find(entries, id, &Entry::first);
    return found == entries.end() ? nullptr : &*found;
  }
  std::mutex lock;
  std::list<Entry> entries;
};
Classes& TheClasses() {
  static auto& classes = *new Classes;
  return classes;
}

Hosted* Find(OleControl control) {
  OleState* state = states.Current();
  return state ? state->controls.Find(control) : nullptr;
}

// What the work answers for the control, which is the first argument; without one kBadHandle as a result code
// and nothing as anything else. Calls for its window may delete the control, so the work reads it before
// them.
template <class Answer, class Work>
Answer Ask(Answer when_stale, CallArguments arguments, Work work, const char* name = __builtin_FUNCTION()) {
  const auto handle = reinterpret_cast<OleControl>(arguments.begin()->number);
  Hosted* control = Find(handle);
  const Answer answer = control ? work(*control) : handle ? when_stale : Answer();
  if ((control = Find(handle))) {
    Attempt([&] {
      if (control->calls.size() == kMostCalls) control->calls.erase(control->calls.begin());
      control->calls.push_back(DescribeCall(name, arguments, CallArgument(answer).number));
      return kSuccess;
    });
  }
  return answer;
}

template <class Work>
ResultCode Do(CallArguments arguments, Work work, const char* name = __builtin_FUNCTION()) {
  return Ask<ResultCode>(kBadHandle, arguments, work, name);
}

ResultCode Done(bool is_done) { return is_done ? kSuccess : kBadHandle; }

std::optional<Rect> PlaceOf(Handle window) {
  Rect place;
  if (!GetWindowRect(window, place) || !MapWindowPoints(nullptr, GetParent(window), place)) return {};
  return place;
}

void Paint(Handle window) {
  PaintRecord paint;
  const Handle context = BeginPaint(window, paint);
  if (!context) return;
  Rect area;
  GetClientRect(window, area);
  FillRect(context, area, GetSysColorBrush(COLOR_BTNFACE));
  FrameRect(context, area, GetSysColorBrush(COLOR_BTNSHADOW));
  char16_t text[256];
  const int32_t length = GetWindowTextW(window, text, std::size(text));
  area = area.Shrunk(3, 3);
  SetBkMode(context, TRANSPARENT);
  DrawTextW(context, text, length, area, DT_WORDBREAK | DT_NOPREFIX);
  EndPaint(window, paint);
}

int64_t Receive(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_SETTEXT) InvalidateRect(window, nullptr, false);
  if (message != WM_PAINT) return DefWindowProcW(window, message, wparam, lparam);
  Paint(window);
  return 0;
}

std::optional<TestControl> ModelOf(const char16_t* class_id) {
  std::lock_guard guard(TheClasses().lock);
  const Classes::Entry* entry = TheClasses().Find(class_id);
  return entry ? std::optional(entry->second) : std::nullopt;
}

ResultCode Create(const char16_t* class_id, uint32_t style, _CtlInstS* instance,
                  std::span<const uint8_t> stored, OleControl& made) {
  OleState* state = states.Current();
  if (!state) return kBadHandle;
  if (state->creations_to_failure > 0 && --state->creations_to_failure == 0) return state->planned_failure;
  AskForMemory();
  std::optional<TestControl> model = ModelOf(class_id);
  if (!model) return kNotFound;
  if (stored.data()) model->state.assign(stored.begin(), stored.end());
  _CtlPlaceS place;
  if (ResultCode result = CtlGetWantedPlaceF(instance, &place)) return result;

  const OleControl handle = state->controls.Add(std::make_unique<Hosted>(std::move(*model), instance));
  RegisterClassExW({.procedure = Receive,
                    .instance = KernelModule(),
                    .cursor = LoadCursorW(nullptr, IDC_ARROW),
                    .name = kWindowClass});
  const Handle window =
      CreateWindowExW(0, kWindowClass, u"", WS_CHILD | (style & kAllowedStyles), place.x, place.y,
                      place.width, place.height, place.form_window, 0, KernelModule(), nullptr);
  Hosted* control = Find(handle);
  if (control && window) {
    control->window = window;
    made = handle;
    return kSuccess;
  }
  if (control) states.Current()->controls.Remove(handle);
  DestroyWindow(window);
  return kNoFreeHandle;
}

}  // namespace

// ---- The module

ResultCode OleInitTaskF(uint32_t instance) {
  OleRegisterErrorIndicatorV();
  return states.Make(instance);
}

void OleCleanUpTaskV(uint32_t flag) {
  std::unique_ptr<OleState> state = states.Take();
  if (!state) return;
  if (flag != 0) return Abandon(std::move(state));
  RemoveRunningObject(MisGetCurDataInstIdU());
  for (OleControl control : state->controls.Handles()) DestroyWindow(state->controls.Find(control)->window);
}

void OleRegisterInROTV() {
  const char16_t *system = PrgGetSysNamePsz(), *program = PrgGetNamePsz();
  if (states.Current())
    AddRunningObject({MisGetCurDataInstIdU(), system ? system : u"", program ? program : u""});
}

void OleRemoveFromROTV() { RemoveRunningObject(MisGetCurDataInstIdU()); }

bool OleTranslateAccB(const Message& message) {
  OleState* state = states.Current();
  auto hook = state ? state->key_hook : nullptr;  // a copy: it may replace itself
  return hook && hook(message);
}

// ---- Controls

ResultCode OleCreateControlF(const char16_t* class_id, uint32_t style, Form*, _CtlInstS* instance, uint32_t,
                             const void* state, uint32_t size, OleControl* control) {
  if (!control) return kBadParameter;
  *control = nullptr;
  const std::span stored(static_cast<const uint8_t*>(state), state ? size : 0);
  return Attempt([&] { return Create(class_id, style, instance, stored, *control); });
}

ResultCode OleDeleteControlF(OleControl handle) {
  if (!states.Current()) return kSuccess;  // the clean-up has deleted it
  return Do({handle}, [&](Hosted&) {
    DestroyWindow(states.Current()->controls.Remove(handle)->window);
    return kSuccess;
  });
}

WindowHandle OleGetOCXWndH(OleControl handle) {
  return Ask<WindowHandle>(nullptr, {handle}, [](Hosted& control) { return control.window; });
}

ResultCode OleResetControlPosF(OleControl handle) {
  return Do({handle}, [](Hosted& control) {
    const Handle window = control.window;
    _CtlPlaceS place;
    if (ResultCode result = CtlGetWantedPlaceF(control.instance, &place)) return result;
    return Done(SetWindowPos(window, nullptr, place.x, place.y, place.width, place.height,
                             SWP_NOZORDER | SWP_NOACTIVATE));
  });
}

ResultCode OleGetRealPixPosF(OleControl handle, int32_t* x, int32_t* y, int32_t* width, int32_t* height) {
  return Do({handle}, [&](Hosted& control) {
    const std::optional<Rect> place = PlaceOf(control.window);
    if (!place) return kBadHandle;
    if (x) *x = place->left;
    if (y) *y = place->top;
    if (width) *width = place->Width();
    if (height) *height = place->Height();
    return kSuccess;
  });
}

uint32_t OleQueryHitPointU(OleControl handle, int32_t x, int32_t y, uint32_t) {
  return Ask(0u, {handle, x, y}, [&](Hosted& control) {
    return control.hit.value_or(PlaceOf(control.window).value_or(Rect()).Contains({x, y}));
  });
}

bool OleSetWindowTextB(OleControl handle, const char16_t* text) {
  return Ask(false, {handle, text}, [&](Hosted& control) { return SetWindowTextW(control.window, text); });
}

ResultCode OleSetVisibleStateF(OleControl handle, bool visible) {
  return Do({handle, visible}, [&](Hosted& control) {
    const bool has_window = IsWindow(control.window);
    ShowWindow(control.window, visible ? SW_SHOWNA : SW_HIDE);
    return Done(has_window);
  });
}

bool OleIsVisibleB(OleControl handle) {
  return Ask(false, {handle}, [](Hosted& control) { return IsWindowVisible(control.window); });
}

bool OleIsSelectableB(OleControl handle) {
  return Ask(false, {handle},
             [](Hosted& control) { return control.is_selectable && IsWindowEnabled(control.window); });
}

ResultCode OleInvalidateRectF(OleControl handle, const Rect* area, bool erase) {
  return Do({handle, erase},
            [&](Hosted& control) { return Done(InvalidateRect(control.window, area, erase)); });
}

ResultCode OleUpdateWindowF(OleControl handle) {
  return Do({handle}, [](Hosted& control) { return Done(UpdateWindow(control.window)); });
}

ResultCode OleSetFocusToControlF(OleControl handle, bool select_all, bool caret) {
  return Do({handle, select_all, caret}, [](Hosted& control) {
    if (!IsWindow(control.window)) return kBadHandle;
    SetFocus(control.window);
    return kSuccess;
  });
}

ResultCode OleKillFocusFromControlF(OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Do({handle, a, b, c}, [](Hosted& control) {
    if (GetFocus() == control.window) SetFocus(GetParent(control.window));
    return kSuccess;
  });
}

ResultCode OleNotifyAmbPropertyChangedF(OleControl handle, int32_t property) {
  return Do({handle, property}, [](Hosted&) { return kSuccess; });
}

ResultCode OleShowPropertyPagesF(WindowHandle parent, OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Do({handle, parent, a, b, c}, [](Hosted& control) { return control.property_pages; });
}

ResultCode OleGetVerbsF(OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Do({handle, a, b, c}, [](Hosted& control) { return control.verbs; });
}

ResultCode OleDoVerbF(OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Do({handle, a, b, c}, [](Hosted& control) { return control.do_verb; });
}

void* OleGetAutoObjPo(OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Ask<void*>(nullptr, {handle, a, b, c}, [](Hosted& control) { return control.automation_object; });
}

bool OleIsPersistenceDirtyB(OleControl handle, uint64_t a, uint64_t b, uint64_t c) {
  return Ask(false, {handle, a, b, c}, [](Hosted& control) { return control.is_dirty; });
}

ResultCode OleValidateSizeF(OleControl handle, uint64_t argument, int32_t* width, int32_t* height) {
  return Do({handle, argument}, [&](Hosted& control) {
    if (control.size && width) *width = control.size->x;
    if (control.size && height) *height = control.size->y;
    return control.size_answer;
  });
}

ResultCode OleSavePersistenceInMemF(OleControl handle, void** data, uint32_t* size, uint32_t option) {
  if (!data || !size) return kBadParameter;
  *data = nullptr;
  *size = 0;
  return Do({handle, option}, [&](Hosted& control) {
    if (control.state.empty()) return kSuccess;
    if (!(*data = MemAllocP(control.state.size()))) return kOutOfMemory;
    std::ranges::copy(control.state, static_cast<uint8_t*>(*data));
    *size = static_cast<uint32_t>(control.state.size());
    return kSuccess;
  });
}

// ---- Test controls

ResultCode OleRegisterTestClassF(const char16_t* class_id, TestControl model) {
  ClassId id;
  if (ResultCode result = VarCnvStrToGuidF(class_id, &id)) return result;
  Classes& classes = TheClasses();
  std::lock_guard guard(classes.lock);
  Classes::Entry* entry = classes.Find(class_id);
  (entry ? *entry : classes.entries.emplace_back()) = Classes::Entry(id, std::move(model));
  return kSuccess;
}

const void* OleFindTestClassH(const char16_t* class_id) {
  std::lock_guard guard(TheClasses().lock);
  return TheClasses().Find(class_id);
}

TestControl* OleTestControlP(OleControl control) { return Find(control); }

void OlePlanCreationFailureV(uint32_t n, ResultCode code) {
  OleState* state = states.Current();
  if (!state) return;
  state->creations_to_failure = n;
  state->planned_failure = code;
}

void OleSetAccHookV(std::function<bool(const Message&)> hook) {
  if (OleState* state = states.Current()) state->key_hook = std::move(hook);
}

}  // namespace siblings
