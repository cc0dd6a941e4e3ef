// An open menu: a stack of levels, the bar or a tracked popup first, then the popups opened from it. They are
// no windows but overlays of the screen. The owner holds the mouse meanwhile, and all input ends here.
//
// The owner may change or destroy menus and windows in any message. A level therefore works on a copy, which
// is made anew when the menu has changed.
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/menus/menu.h"
#include "platform/desktop/windows/frame.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr uint32_t kSystemMenuKind = 0x2000;  // high word of WM_MENUCHAR, beside MF_POPUP

struct Level {
  Level(Handle owner, Handle menu, bool is_bar, const Rect& an_anchor, bool an_is_beside)
      : view(owner, menu, is_bar), overlay(owner), anchor(an_anchor), is_beside(an_is_beside) {}

  MenuView view;
  Overlay overlay;
  const Rect anchor;     // on the screen: where a bar lies, or what a popup hangs on
  const bool is_beside;  // whether the popup hangs beside the anchor, and not below it
  Rect place;
  int32_t selected = -1;

  int32_t Count() const { return static_cast<int32_t>(view.Entries().size()); }
  const MenuEntry& Entry(int32_t position) const { return view.Entries()[position]; }
  Handle SelectedPopup() const { return selected >= 0 ? Entry(selected).popup : nullptr; }

  void LayOut() {
    const Rect screen = MonitorAround(anchor), room = view.IsBar() ? anchor : screen;
    view.LayOut({room.Width(), room.Height()});
    if (selected >= Count()) selected = -1;
    const Point size = view.Size();
    // Returns where a popup begins that grows forwards where there is room, else backwards, else as far as
    // the monitor allows.
    const auto fit = [](int32_t forwards, int32_t backwards, int32_t length, int32_t least, int32_t most) {
      const int32_t start =
          forwards + length <= most || backwards - length < least ? forwards : backwards - length;
      return std::max(least, std::min(start, most - length));
    };
    const Point forwards = is_beside ? Point{anchor.right, anchor.top} : Point{anchor.left, anchor.bottom};
    const Point backwards = is_beside ? Point{anchor.left, anchor.bottom} : Point{anchor.right, anchor.top};
    place = view.IsBar()
                ? anchor
                : AreaAt(fit(forwards.x, backwards.x, size.x, screen.left, screen.right),
                         fit(forwards.y, backwards.y, size.y, screen.top, screen.bottom), size.x, size.y);
  }

  void Draw() {
    if (!IsPictureSize(place.Width(), place.Height())) return;
    const auto picture = std::make_shared<Surface>(place.Width(), place.Height());
    DeviceContext drawing;
    drawing.canvas = picture;
    drawing.visible = Region(place.AtOrigin());
    const Handle context = AddDeviceContext(std::move(drawing));
    view.Draw(context, {}, selected);
    DeleteDC(context);
    overlay.Show(picture, place);
  }
};

class OpenMenu final : public Modal {
 public:
  // Takes the mouse and tells the owner. `flags`: those of TrackPopupMenu.
  OpenMenu(Handle owner, Handle menu, bool is_system, uint32_t flags = 0)
      : owner_(owner), menu_(menu), is_system_(is_system), takes_right_button_(flags & TPM_RIGHTBUTTON) {
    SetCapture(owner_);
    SetCursor(LoadCursorW(nullptr, IDC_ARROW));
    SendMessageW(owner_, WM_INITMENU, AsNumber(menu_), 0);
  }
  OpenMenu(const OpenMenu&) = delete;

  void ShowBar(const Rect& place) { Show(menu_, true, place, false); }
  void ShowPopup(const Rect& anchor) { OpenPopup(menu_, 0, anchor, false); }
  void Press(Point place);
  void Type(char16_t character);
  void Step(int32_t direction);
  bool HasSelection() const { return !levels_.empty() && levels_.back().selected >= 0; }
  bool HasPopup() const { return levels_.size() > 1; }
  // Runs until it is closed, then posts the choice. Returns false when nothing was shown.
  bool Track();

  void Dismiss() override { is_closed_ = true; }
  Handle InnermostMenu() const override {
    return levels_.empty() ? nullptr : levels_.back().view.MenuHandle();
  }

 private:
  struct Spot {
    size_t depth;
    int32_t position;  // -1: between the entries
  };

  bool IsOver() const;
  size_t Innermost() const { return levels_.size() - 1; }
  void Show(Handle menu, bool is_bar, const Rect& anchor, bool is_beside);
  void OpenPopup(Handle menu, int32_t position, const Rect& anchor, bool is_beside);
  void CloseBelow(size_t depth);
  void FollowChanges();
  void Select(size_t depth, int32_t position);
  bool OpenSelected(size_t depth);
  void Fire(size_t depth, int32_t position);
  void Step(size_t depth, int32_t direction);
  void StepInBar(int32_t direction);
  std::optional<Spot> SpotAt(Point place) const;
  void PointAt(Spot spot);
  void TakeMouse(const Message& message);
  void TakeKey(const Message& message);
  bool Take(const Message& message);

  const Handle owner_, menu_;
  const bool is_system_, takes_right_button_;
  std::deque<Level> levels_;
  std::vector<std::u16string> shown_;
  std::optional<uint32_t> choice_;
  bool is_closed_ = false;
  bool is_armed_ = false;  // the mouse has acted since: a release is no longer that of the opening press
};

// ---- Levels

bool OpenMenu::IsOver() const {
  return is_closed_ || CurrentThread().capture != owner_ || !IsWindow(owner_) || !MenuVersion(menu_);
}

void OpenMenu::Show(Handle menu, bool is_bar, const Rect& anchor, bool is_beside) {
  if (IsOver() || !MenuVersion(menu)) return;
  Level& level = levels_.emplace_back(owner_, menu, is_bar, anchor, is_beside);
  level.LayOut();
  level.Draw();
  for (const MenuEntry& entry : level.view.Entries()) {
    std::u16string label = entry.PlainLabel();
    if (!label.empty() && std::ranges::find(shown_, label) == shown_.end())
      shown_.push_back(std::move(label));
  }
}

void OpenMenu::OpenPopup(Handle menu, int32_t position, const Rect& anchor, bool is_beside) {
  if (IsOver()) return;
  SendMessageW(owner_, WM_INITMENUPOPUP, AsNumber(menu), MakeLong(position, is_system_ && menu == menu_));
  Show(menu, false, anchor, is_beside);
}

void OpenMenu::CloseBelow(size_t depth) {
  while (levels_.size() > depth + 1) levels_.pop_back();
}

void OpenMenu::FollowChanges() {
  for (size_t depth = 0; depth < levels_.size(); ++depth) {
    Level& level = levels_[depth];
    if (level.view.IsCurrent()) continue;
    level.LayOut();
    level.Draw();
    if (depth < Innermost() && level.SelectedPopup() != levels_[depth + 1].view.MenuHandle())
      CloseBelow(depth);
  }
}

void OpenMenu::Select(size_t depth, int32_t position) {
  Level& level = levels_[depth];
  if (std::exchange(level.selected, position) == position) return;
  CloseBelow(depth);
  level.Draw();
}

// Opens the popup of the selected entry, and returns whether it is open afterwards.
bool OpenMenu::OpenSelected(size_t depth) {
  const Level& level = levels_[depth];
  if (depth == Innermost() && level.SelectedPopup() && level.Entry(level.selected).IsEnabled()) {
    const Rect entry = level.view.PlaceOf(level.selected).MovedBy(level.place.left, level.place.top);
    const bool is_bar = level.view.IsBar();
    OpenPopup(level.SelectedPopup(), level.selected, is_bar ? entry : entry.Shrunk(0, -3), !is_bar);
  }
  return depth < Innermost();
}

// Does to an entry what Enter does.
void OpenMenu::Fire(size_t depth, int32_t position) {
  const Level& level = levels_[depth];
  if (position < 0 || position >= level.Count() || level.Entry(position).IsSeparator()) return;
  Select(depth, position);
  const MenuEntry& entry = level.Entry(position);
  if (!entry.IsEnabled() || IsOver()) return;
  if (!entry.popup) {
    choice_ = entry.command;
    is_closed_ = true;
  } else if (OpenSelected(depth) && levels_[depth + 1].selected < 0) {
    Step(depth + 1, 1);
  }
}

// ---- Keys

void OpenMenu::Step(size_t depth, int32_t direction) {
  const Level& level = levels_[depth];
  int32_t position = level.selected < 0 && direction < 0 ? 0 : level.selected;
  for (int32_t tried = 0; tried < level.Count(); ++tried) {
    position = (position + direction + level.Count()) % level.Count();
    if (!level.Entry(position).IsSeparator()) return Select(depth, position);
  }
}

void OpenMenu::Step(int32_t direction) {
  if (!levels_.empty()) Step(Innermost(), direction);
}

// Selects the next entry of the bar. An open popup gives way to the one of that entry.
void OpenMenu::StepInBar(int32_t direction) {
  if (!levels_[0].view.IsBar()) return;
  const bool had_popup = HasPopup();
  Step(0, direction);
  if (had_popup && levels_[0].SelectedPopup()) Fire(0, levels_[0].selected);
}

// Fires the entry with a mnemonic. When several have it, the next one is only selected.
void OpenMenu::Type(char16_t character) {
  if (levels_.empty()) return;
  const size_t depth = Innermost();
  const Level& level = levels_[depth];
  std::vector<int32_t> fitting;
  for (int32_t position = 0; position < level.Count(); ++position)
    if (character && level.Entry(position).Mnemonic() == towupper(character)) fitting.push_back(position);
  if (fitting.size() == 1) return Fire(depth, fitting[0]);
  if (!fitting.empty()) {
    const auto next = std::ranges::upper_bound(fitting, level.selected);
    return Select(depth, next == fitting.end() ? fitting[0] : *next);
  }
  const uint32_t kind = (level.view.IsBar() ? 0 : MF_POPUP) | (is_system_ ? kSystemMenuKind : 0);
  const int64_t answer =
      SendMessageW(owner_, WM_MENUCHAR, MakeLong(character, kind), AsNumber(level.view.MenuHandle()));
  FollowChanges();
  if (HighWord(answer) != MNC_EXECUTE) {
    MessageBeep(0);
  } else if (depth <= Innermost()) {
    Fire(depth, static_cast<int32_t>(LowWord(answer)));
  }
}

void OpenMenu::TakeKey(const Message& message) {
  const size_t depth = Innermost();
  const Level& level = levels_[depth];
  const bool in_bar = level.view.IsBar();
  switch (message.wparam) {
    case VK_MENU:
    case VK_F10:
      CurrentThread().alt_alone = false;  // else its release would open the bar again
      return Dismiss();
    case VK_ESCAPE:
      return depth > 0 ? CloseBelow(depth - 1) : Dismiss();
    case VK_RETURN:
      return Fire(depth, level.selected);
    case VK_UP:
    case VK_DOWN:
      if (!in_bar) return Step(depth, message.wparam == VK_UP ? -1 : 1);
      return level.SelectedPopup() ? Fire(depth, level.selected) : void();
    case VK_HOME:
    case VK_END:
      levels_[depth].selected = -1;
      return Step(depth, message.wparam == VK_END ? -1 : 1);
    case VK_RIGHT:
      if (in_bar || !level.SelectedPopup() || !level.Entry(level.selected).IsEnabled()) return StepInBar(1);
      return Fire(depth, level.selected);
    case VK_LEFT:
      return depth > 0 && !levels_[depth - 1].view.IsBar() ? CloseBelow(depth - 1) : StepInBar(-1);
    default:
      TranslateMessage(message);
  }
}

// ---- Mouse

std::optional<OpenMenu::Spot> OpenMenu::SpotAt(Point place) const {
  for (size_t depth = levels_.size(); depth-- > 0;) {
    const Level& level = levels_[depth];
    if (!level.place.Contains(place)) continue;
    const int32_t position = level.view.EntryAt({place.x - level.place.left, place.y - level.place.top});
    return Spot{depth, position >= 0 && level.Entry(position).IsSeparator() ? -1 : position};
  }
  return {};
}

void OpenMenu::PointAt(Spot spot) {
  if (spot.position < 0) return;
  Select(spot.depth, spot.position);
  OpenSelected(spot.depth);
}

// Handles a press of a mouse button. The menu closes when the press is outside of it, beside the entries of
// the bar, or on the bar's entry that is open.
void OpenMenu::Press(Point place) {
  is_armed_ = true;
  const std::optional<Spot> spot = SpotAt(place);
  if (!spot) return Dismiss();
  const Level& level = levels_[spot->depth];
  if (level.view.IsBar() && (spot->position < 0 || (spot->position == level.selected && HasPopup())))
    return Dismiss();
  PointAt(*spot);
}

void OpenMenu::TakeMouse(const Message& message) {
  const std::optional<Spot> spot = SpotAt(message.position);
  switch (message.message) {
    case WM_MOUSEMOVE:
      is_armed_ = true;
      if (spot) return PointAt(*spot);
      if (!levels_.back().view.IsBar()) Select(Innermost(), -1);
      return;
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
      if (!is_armed_ || !spot || spot->position < 0 ||
          (message.message == WM_RBUTTONUP && !takes_right_button_))
        return;
      if (!levels_[spot->depth].Entry(spot->position).popup) Fire(spot->depth, spot->position);
      return;
    case WM_MBUTTONUP:
    case WM_MOUSEWHEEL:
      return;
    default:
      Press(message.position);
  }
}

// ---- The loop

bool OpenMenu::Take(const Message& message) {
  FollowChanges();
  const bool is_mouse = message.message >= WM_MOUSEFIRST && message.message <= WM_MOUSELAST;
  if (is_mouse) TakeMouse(message);
  if (message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN) TakeKey(message);
  if (message.message == WM_CHAR || message.message == WM_SYSCHAR)
    Type(static_cast<char16_t>(message.wparam));
  return is_mouse || (message.message >= WM_KEYFIRST && message.message <= WM_KEYLAST);
}

bool OpenMenu::Track() {
  const bool is_shown = !levels_.empty();
  if (is_shown && !IsOver()) {
    Run(
        {.kind = driver::ModalKind::kMenu, .window = owner_, .menu = menu_}, [this] { return IsOver(); },
        [this](Message& message) { return Take(message); });
  }
  levels_.clear();
  if (CurrentThread().capture == owner_) ReleaseCapture();
  if (is_shown && witness) witness->SeeMenu({std::move(shown_), choice_.value_or(0)});
  if (choice_)
    PostMessageW(owner_, is_system_ ? WM_SYSCOMMAND : WM_COMMAND, is_system_ ? *choice_ : LowWord(*choice_),
                 0);
  return is_shown;
}

// ---- The menus of a frame

// Returns the place on the screen of a part of a window's frame.
Rect FramePart(Handle handle, Rect Frame::*part) {
  DesktopLock lock;
  const Window* window = FindOwnWindow(handle);
  if (!window) return {};
  const Rect place = PlaceOnScreen(*window);
  return (FrameOf(*window).*part).MovedBy(place.left, place.top);
}

void OpenSystemMenu(Handle window) {
  const Rect icon = FramePart(window, &Frame::icon);
  if (icon.IsEmpty()) return;
  const Handle menu = GetSystemMenu(window, false);
  const int32_t style = GetWindowLongW(window, GWL_STYLE);
  const bool is_zoomed = IsZoomed(window);
  const std::pair<uint32_t, bool> offers[] = {{SC_RESTORE, is_zoomed},
                                              {SC_MOVE, !is_zoomed},
                                              {SC_SIZE, !is_zoomed && style & WS_THICKFRAME},
                                              // There is no place for minimised windows.
                                              {SC_MINIMIZE, false},
                                              {SC_MAXIMIZE, !is_zoomed && style & WS_MAXIMIZEBOX}};
  for (const auto& [command, is_offered] : offers)
    EnableMenuItem(menu, command, is_offered ? MF_ENABLED : MF_GRAYED);
  OpenMenu open(window, menu, true);
  open.ShowPopup(icon);
  open.Track();
}

}  // namespace

void OpenMenuBar(Handle window, char16_t mnemonic) {
  if (mnemonic == u' ') return OpenSystemMenu(window);
  if (FramePart(window, &Frame::menu).IsEmpty()) return;
  OpenMenu open(window, GetMenu(window), false);
  open.ShowBar(FramePart(window, &Frame::menu));
  mnemonic ? open.Type(mnemonic) : open.Step(1);
  if (!open.HasSelection() && !open.HasPopup()) open.Dismiss();
  open.Track();
}

void OpenMenuAt(Handle window, int32_t part, Point pressed) {
  if (part == HTSYSMENU) return OpenSystemMenu(window);
  if (FramePart(window, &Frame::menu).IsEmpty()) return;
  OpenMenu open(window, GetMenu(window), false);
  open.ShowBar(FramePart(window, &Frame::menu));
  open.Press(pressed);
  open.Track();
}

bool TrackPopupMenu(Handle menu, uint32_t flags, int32_t x, int32_t y, int32_t, Handle window, const Rect*) {
  if (!FindOwnWindow(window) || !MenuVersion(menu)) return false;
  OpenMenu open(window, menu, false, flags);
  open.ShowPopup(BoundedPlace(x, y, 0, 0));
  return open.Track();
}

}  // namespace platform
