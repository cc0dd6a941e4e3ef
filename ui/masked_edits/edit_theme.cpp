// Calls into the visual-styles library, which is held for as long as a theme is open.
#include "ui/masked_edits/edit_theme.h"

#include "foundation/instances/process.h"

using namespace platform;

namespace {

constexpr uint32_t kFirstThemedVersion = 6;

// -1, a failure, when the library lacks the entry.
template <class Entry, class... Arguments>
int32_t CallEntry(Handle library, const char* name, Arguments... arguments) {
  const auto entry = reinterpret_cast<Entry>(GetProcAddress(library, name));
  return entry ? entry(arguments...) : -1;
}

bool ControlsAreThemed() {
  const Handle controls = LoadLibraryW(u"comctl32.dll");
  if (!controls) return false;
  LibraryVersion version = {sizeof version, 0, 0, 0, 0};
  const bool is_known = CallEntry<DllGetVersionFunction>(controls, "DllGetVersion", &version) == 0;
  FreeLibrary(controls);
  return is_known && version.major >= kFirstThemedVersion;
}

}  // namespace

void EditTheme::Open(Handle window) {
  Close();
  if (!ThemedLookIsThere() || !ControlsAreThemed()) return;
  library_ = LoadLibraryW(u"uxtheme.dll");
  if (!library_) return;
  const auto open = reinterpret_cast<OpenThemeDataFunction>(GetProcAddress(library_, "OpenThemeData"));
  if (open) theme_ = open(window, u"EDIT");
  close_ = reinterpret_cast<CloseThemeDataFunction>(GetProcAddress(library_, "CloseThemeData"));
}

void EditTheme::Close() {
  if (theme_ && close_) close_(theme_);
  if (library_) FreeLibrary(library_);
  library_ = theme_ = nullptr;
}

void EditTheme::DrawText(Handle context, std::u16string_view text, uint32_t flags, const Rect& area) const {
  CallEntry<DrawThemeTextFunction>(library_, "DrawThemeText", theme_, context, EP_EDITTEXT, ETS_NORMAL,
                                   text.data(), static_cast<int32_t>(text.size()), flags, 0u, &area);
}

// The theme's background fills what its border leaves of the edge.
void EditTheme::DrawBorder(Handle window) const {
  Rect whole;
  if (!GetWindowRect(window, whole)) return;
  whole = whole.AtOrigin();
  const Rect inside = whole.Shrunk(GetSystemMetrics(SM_CXEDGE), GetSystemMetrics(SM_CYEDGE));
  const Handle context = GetWindowDC(window);
  ExcludeClipRect(context, inside.left, inside.top, inside.right, inside.bottom);
  CallEntry<DrawThemeBackgroundFunction>(library_, "DrawThemeBackground", theme_, context, EP_EDITTEXT,
                                         ETS_NORMAL, &whole, nullptr);
  ReleaseDC(window, context);
}
