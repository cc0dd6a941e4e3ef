// What the screen shows: the pictures of all top-level windows in their order, and the caret.
//
// Whoever changes something that can be seen tells where. A picture that is kept is brought up to date by
// composing only those parts again.
#include "platform/desktop/drawing.h"
#include "platform/desktop/window.h"

namespace platform {
namespace {

// A caret stays to be seen while it moves.
enum class Blink { kMoved, kOn, kOff };
// kMoved looks the same as kOn, since ShowCaret tests only for kOff. BlinkCarets turns it into kOn
// first, so a caret that has just moved stays lit for one more beat.
constinit Blink blink = Blink::kOn;  // under the lock

// Holds screen coordinates, cut to the screen and gathered under the lock until RefreshDesktop
// takes them.
Region& Changes() {
  static auto& changes = *new Region;
  return changes;
}

Rect CaretOnScreen(const Caret& caret) {
  const Window* holder = FindWindow(caret.window);
  if (!holder || !IsShown(*holder)) return {};
  const Point origin = ClientOrigin(*holder);
  return Intersection(caret.place, holder->client.AtOrigin()).MovedBy(origin.x, origin.y);
}

// Inverts colours by XOR, so a pixel must be met once per composition, after the window's picture
// was copied there; a second pass would wipe the caret out. The limit to `shown` keeps it off
// higher windows and off parts that are not composed anew.
void ShowCaret(const Window& top_level, const Region& shown, const Rect& screen, Picture& composed) {
  const Caret& caret = top_level.thread->caret;
  if (caret.hides > 0 || blink == Blink::kOff || TopLevelOf(FindWindow(caret.window)) != &top_level) return;
  Region area(CaretOnScreen(caret));
  area.Limit(shown);
  for (const Rect& part : area.Parts())
    for (int32_t y = part.top - screen.top; y < part.bottom - screen.top; ++y)
      for (int32_t x = part.left - screen.left; x < part.right - screen.left; ++x)
        composed.pixels[size_t(y) * composed.width + x] ^= 0xFFFFFF;
}

Picture MakePicture(const Rect& screen) {
  return {screen.Width(), screen.Height(), std::vector<uint32_t>(size_t(screen.Width()) * screen.Height())};
}

// From the top down, so that every pixel is written once.
void Compose(Region part, const Rect& screen, Picture& composed) {
  for (Window* window = DesktopWindow().first_child; window && !part.IsEmpty(); window = window->next) {
    if (!(window->style & WS_VISIBLE)) continue;
    const std::shared_ptr<Surface> picture = PictureOf(*window);
    // A window without a picture takes nothing out of `part`, so what lies below it shows through.
    if (!picture) continue;
    Region shown = part;
    shown.Limit(window->place);
    for (const Rect& piece : shown.Parts())
      picture->CopyTo(composed, piece.MovedBy(-window->place.left, -window->place.top),
                      {piece.left - screen.left, piece.top - screen.top});
    ShowCaret(*window, shown, screen, composed);
    part.Remove(shown);
  }
  const uint32_t background = ToPixel(GetSysColor(COLOR_BACKGROUND));
  for (const Rect& piece : part.Parts())
    for (int32_t y = piece.top - screen.top; y < piece.bottom - screen.top; ++y)
      std::fill_n(&composed.pixels[size_t(y) * composed.width + piece.left - screen.left], piece.Width(),
                  background);
}

}  // namespace

// CaretChanged and BlinkCarets call this while they hold the lock, so the lock must allow nesting.
void ScreenChanged(const Rect& area) {
  DesktopLock lock;
  Changes().Add(Intersection(area, ScreenBounds()));
}

// A window that has already lost WS_VISIBLE reports nothing here; its former area has to be told
// as a rectangle.
void ScreenChanged(const Window& window) {
  if (window.style & WS_VISIBLE) ScreenChanged(PlaceOnScreen(window));
}

// Tells only of the caret's present place, so a move needs one call before the change and one
// after it.
void CaretChanged(const Caret& caret) {
  DesktopLock lock;
  blink = Blink::kMoved;
  if (caret.window) ScreenChanged(CaretOnScreen(caret));
}

void BlinkCarets() {
  DesktopLock lock;
  blink = blink == Blink::kOn ? Blink::kOff : Blink::kOn;
  for (const Window* window = DesktopWindow().first_child; window; window = window->next)
    if (window->thread->caret.hides == 0) ScreenChanged(CaretOnScreen(window->thread->caret));
}

// Takes the gathered changes away, so only one kept picture can be refreshed this way. A new
// screen size gives a blank picture, composed in full. The result is in the picture's coordinates:
// with screen.left at -1920, a part at x = -1900 comes back at 20.
Region RefreshDesktop(Picture& composed) {
  DesktopLock lock;
  const Rect screen = ScreenBounds();
  Region changes = std::exchange(Changes(), {});
  if (composed.width != screen.Width() || composed.height != screen.Height()) {
    composed = MakePicture(screen);
    changes = Region(screen);
  }
  Compose(changes, screen, composed);
  changes.Move(-screen.left, -screen.top);
  return changes;
}

Picture ComposeDesktop() {
  DesktopLock lock;
  const Rect screen = ScreenBounds();
  Picture composed = MakePicture(screen);
  Compose(Region(screen), screen, composed);
  return composed;
}

// Reads the top-level window's own picture, so neither the caret nor other top-level windows that
// cover it on the screen appear.
Picture ReadWindow(Handle handle) {
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window || !window->thread) return {};
  const std::shared_ptr<Surface> picture = PictureOf(*TopLevelOf(window));
  const Point place = PlaceInTopLevel(*window);
  return picture ? picture->Read(window->place.AtOrigin().MovedBy(place.x, place.y)) : Picture{};
}

}  // namespace platform
