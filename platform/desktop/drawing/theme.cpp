// The theme of edit controls, a plain border of one pixel, and the version that comes with it.
#include "platform/desktop/drawing/theme.h"

#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr const char16_t* kStyles = u"uxtheme.dll";
constexpr const char16_t* kControls = u"comctl32.dll";
constexpr int32_t kDone = 0, kFailed = -1;

constexpr int32_t kBorderSize = 1;

// Holds nothing: a theme is only a handle that can be open or closed.
struct Theme {};
constinit HandleTable<Theme> themes{HandleKind::kTheme};

// The common gate of the calls below. The lock covers the lookup alone and is released before the
// caller draws.
bool IsEditText(Handle theme, int32_t part, int32_t state) {
  DesktopLock lock;
  return themes.Find(theme) && part == EP_EDITTEXT && state == ETS_NORMAL;
}

Handle OpenTheme(Handle window, const char16_t* window_class) {
  if (!IsWindow(window) || !window_class || !EqualNoCase(window_class, u"EDIT")) return nullptr;
  DesktopLock lock;
  return themes.Add(std::make_unique<Theme>());
}

int32_t CloseTheme(Handle theme) {
  DesktopLock lock;
  return themes.Remove(theme) ? kDone : kFailed;
}

int32_t GetNumber(Handle theme, Handle, int32_t part, int32_t state, int32_t property, int32_t* value) {
  // The planned failure is asked for last, so a call that is refused for its arguments never gets
  // that far.
  if (!IsEditText(theme, part, state) || property != TMT_BORDERSIZE || !value ||
      Planned(Operation::kThemeBorderSize).fails)
    return kFailed;
  *value = kBorderSize;
  return kDone;
}

int32_t DrawBackground(Handle theme, Handle context, int32_t part, int32_t state, const Rect* area,
                       const Rect* clip) {
  // SaveDC stands last in the test: a call refused for its arguments has saved nothing, and each
  // call that gets past it reaches RestoreDC.
  if (!IsEditText(theme, part, state) || !area || !SaveDC(context)) return kFailed;
  // Narrows the clipping the context already has; RestoreDC brings the old one back.
  if (clip) IntersectClipRect(context, clip->left, clip->top, clip->right, clip->bottom);
  FillRect(context, *area, GetSysColorBrush(COLOR_WINDOW));
  // The first test keeps a missing focus from matching a context that has no window.
  const bool has_focus = GetFocus() && FindDeviceContext(context)->window == GetFocus();
  FrameRect(context, *area, GetSysColorBrush(has_focus ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW));
  RestoreDC(context, -1);
  return kDone;
}

int32_t DrawThemedText(Handle theme, Handle context, int32_t part, int32_t state, const char16_t* text,
                       int32_t length, uint32_t flags, uint32_t, const Rect* area) {
  if (!IsEditText(theme, part, state) || !text || !area || !SaveDC(context)) return kFailed;
  SetBkMode(context, TRANSPARENT);
  SetTextColor(context, GetSysColor(COLOR_WINDOWTEXT));
  // DrawTextW takes a rectangle it may change, as it does with DT_CALCRECT, so it gets a copy and
  // the caller's area stays.
  Rect place = *area;
  DrawTextW(context, text, length, place, flags);
  RestoreDC(context, -1);
  return kDone;
}

int32_t GetVersion(LibraryVersion* version) {
  // The caller must set `size` before the call. A larger structure is accepted too, and its size
  // is handed back unchanged.
  if (!version || version->size < sizeof *version) return kFailed;
  *version = {.size = version->size, .major = 6, .minor = 0, .build = 0, .platform = 2};
  return kDone;
}

template <class Entry>
Function AsEntry(Entry entry) {
  // The pointer loses its type here, so whoever loads the entry must cast it back to the same type
  // before calling. Naming that type at each use makes the compiler check the function against
  // theme.h.
  return reinterpret_cast<Function>(entry);
}

// Goes depth first, so a window comes before its children.
void ListWindows(Handle parent, std::vector<Handle>& windows) {
  for (Handle child : ChildrenOf(parent)) {
    windows.push_back(child);
    ListWindows(child, windows);
  }
}

// The order matters: windows may close their themes while they are destroyed, and only what is
// open after that is reported as left open.
const ResetStep reset{[](std::vector<std::string>& left_open) {
  DestroyOwnWindows();  // they close what they hold
  DesktopLock lock;
  themes.CloseLeftOpen("theme", left_open);
}};

}  // namespace

RegisteredLibrary MakePresentLibrary(std::u16string name) {
  RegisteredLibrary library{std::move(name), {}, {}};
  if (EqualNoCase(library.path, kStyles)) {
    library.named = {{"OpenThemeData", AsEntry<OpenThemeDataFunction>(OpenTheme)},
                     {"CloseThemeData", AsEntry<CloseThemeDataFunction>(CloseTheme)},
                     {"GetThemeInt", AsEntry<GetThemeIntFunction>(GetNumber)},
                     {"DrawThemeBackground", AsEntry<DrawThemeBackgroundFunction>(DrawBackground)},
                     {"DrawThemeText", AsEntry<DrawThemeTextFunction>(DrawThemedText)}};
  } else if (EqualNoCase(library.path, kControls)) {
    library.named = {{"DllGetVersion", AsEntry<DllGetVersionFunction>(GetVersion)}};
  }
  return library;
}

void SwitchVisualStyles(bool present) {
  // The libraries change before any window is told, so a handler of WM_THEMECHANGED that loads
  // them finds the new state.
  for (const char16_t* name : {kStyles, kControls})
    present ? static_cast<void>(RegisterLibrary(MakePresentLibrary(name))) : UnregisterLibrary(name);
  // The handles are gathered first, because handlers may create or destroy windows while the
  // messages go out.
  std::vector<Handle> windows;
  ListWindows(GetDesktopWindow(), windows);
  for (Handle window : windows) SendMessageW(window, WM_THEMECHANGED, 0, 0);
}

}  // namespace platform
