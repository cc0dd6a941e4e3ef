// What the screen shows: the pictures of all top-level windows in their order, the caret, open menus.
//
// Whoever changes something that can be seen tells where. A picture that is kept is brought up to date by
// composing only those parts again. Places count in units; what is composed counts in the screen's pixels.
#include <algorithm>

#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

// The state of the blinking caret, which stays visible while it moves.
enum class Blink { kMoved, kOn, kOff };
// One state for the carets of all threads. CaretChanged sets kMoved, which the next tick turns
// into kOn, so a caret that has just moved stays visible for one tick more.
constinit Blink blink = Blink::kOn;  // under the lock
// After some seconds in one place a caret no longer blinks, so that a program that waits takes no processor
// time.
constexpr uint32_t kMostBlinks = 20;
// Ticks since a caret last changed.
constinit uint32_t blinks = 0;

// Atomic because ScreenZoom reads it without the lock.
std::atomic<int32_t> zoom_percent{100};

// What must be composed again, in units of the screen. ScreenChanged adds to it and RefreshDesktop
// empties it.
Region& Changes() {
  static auto& changes = *new Region;
  return changes;
}

struct ShownOverlay {
  const Overlay* overlay;
  Handle holder;
  std::shared_ptr<Surface> picture;
  Rect place;
};

std::vector<ShownOverlay>& Overlays() {  // the topmost first
  static auto& overlays = *new std::vector<ShownOverlay>;
  return overlays;
}

// Cuts the caret to its window's client area. The result is empty when the window is gone or not
// shown, but windows lying above are not considered.
Rect CaretOnScreen(const Caret& caret) {
  const Window* holder = FindWindow(caret.window);
  if (!holder || !IsShown(*holder)) return {};
  const Point origin = ClientOrigin(*holder);
  return Intersection(caret.place, holder->client.AtOrigin()).MovedBy(origin.x, origin.y);
}

// Converts the place of a picture to pixels. The picture has the same size wherever it lies.
Rect InPixels(const Rect& place) {
  const Zoom zoom = ScreenZoom();
  // Scaling both edges would let the size vary: at 150 per cent and rounding down, 3 units from 0
  // reach from 0 to 4, but from 1 they reach from 1 to 6.
  return zoom.Pixels(place.AtOrigin()).MovedBy(zoom.Pixels(place.left), zoom.Pixels(place.top));
}

// Inverts the caret's pixels. That needs pixels which CopyShown has just written, as inverting the
// same ones twice would make the caret vanish.
void ShowCaret(const Window& top_level, const Region& shown, const Rect& screen, Picture& composed) {
  const Caret& caret = top_level.thread->caret;
  if (!caret.is_shown || blink == Blink::kOff || TopLevelOf(FindWindow(caret.window)) != &top_level) return;
  const Rect window = InPixels(top_level.place);
  Region area = VisibleRegion(*FindWindow(caret.window), false);
  // The area counts from the top-level window's corner. It is zoomed there and then moved by the
  // window's place in pixels, as the window's picture is.
  area.Limit(CaretOnScreen(caret).MovedBy(-top_level.place.left, -top_level.place.top));
  for (const Rect& piece : ScreenZoom().Pixels(area)) {
    Region seen = shown;
    // `shown` is what this window has covered in the part being composed. The limit keeps the
    // caret off windows and overlays above it, and off pixels that are not being renewed.
    seen.Limit(piece.MovedBy(window.left, window.top));
    for (const Rect& part : seen.Parts())
      for (int32_t y = part.top - screen.top; y < part.bottom - screen.top; ++y)
        for (int32_t x = part.left - screen.left; x < part.right - screen.left; ++x)
          composed.pixels[size_t(y) * composed.width + x] ^= 0xFFFFFF;
  }
}

// The pixels start as 0; Compose fills those of the part it is given.
Picture MakePicture(const Rect& screen) {
  return {screen.Width(), screen.Height(), std::vector<uint32_t>(size_t(screen.Width()) * screen.Height())};
}

// Copies a picture into a part of the screen, and returns what it has covered of that part.
Region CopyShown(const Surface& picture, const Rect& place, Region part, const Rect& screen,
                 Picture& composed) {
  // `part` is a copy, so the caller's region stays whole until it removes what is returned.
  part.Limit(place);
  for (const Rect& piece : part.Parts())
    picture.CopyTo(composed, piece.MovedBy(-place.left, -place.top),
                   {piece.left - screen.left, piece.top - screen.top});
  return part;
}

// Composes a part of the screen from the top down, so that every pixel is written once.
void Compose(Region part, const Rect& screen, Picture& composed) {
  // Overlays lie above all windows. What they cover leaves `part`, so nothing below writes there.
  for (const ShownOverlay& overlay : Overlays())
    part.Remove(CopyShown(*overlay.picture, InPixels(overlay.place), part, screen, composed));
  for (Window* window = DesktopWindow().first_child; window && !part.IsEmpty(); window = window->next) {
    if (!(window->style & WS_VISIBLE)) continue;
    const std::shared_ptr<Surface> picture = PictureOf(*window);
    if (!picture) continue;
    const Region shown = CopyShown(*picture, InPixels(window->place), part, screen, composed);
    // The caret goes in before the window's pixels leave `part`, so the windows below cannot
    // overwrite it.
    ShowCaret(*window, shown, screen, composed);
    part.Remove(shown);
  }
  // What is left belongs to no window or overlay.
  const uint32_t background = ToPixel(GetSysColor(COLOR_BACKGROUND));
  for (const Rect& piece : part.Parts())
    for (int32_t y = piece.top - screen.top; y < piece.bottom - screen.top; ++y)
      std::fill_n(&composed.pixels[size_t(y) * composed.width + piece.left - screen.left], piece.Width(),
                  background);
}

// The tip is the dot that lies on the pointer's place. Spaces, and what a row lacks on the right,
// let the screen show through.
struct CursorPicture {
  Point tip;
  std::string_view rows[16];  // '#' black, 'o' white
};
// The cursors, in the order of kCursorShapes.
// clang-format off
constexpr CursorPicture kCursors[] = {
    {{0, 0},
     {"#", "##", "#o#", "#oo#", "#ooo#", "#oooo#", "#ooooo#", "#oooooo#", "#ooooooo#", "#oooooooo#",
      "#ooooo#####", "#oo#oo#", "#o# #oo#", "##  #oo#", "     #oo#", "     ###"}},
    {{3, 8},
     {"ooooooo", "o##o##o", "ooo#ooo", "  o#o", "  o#o", "  o#o", "  o#o", "  o#o", "  o#o", "  o#o",
      "  o#o", "  o#o", "  o#o", "ooo#ooo", "o##o##o", "ooooooo"}},
    {{5, 8},
     {"###########", "#ooooooooo#", "###########", " #ooooooo#", " #o#o#o#o#", "  #o#o#o#", "   #o#o#",
      "    #o#", "    #o#", "   #ooo#", "  #oo#oo#", " #oo#o#oo#", " #o#o#o#o#", "###########", "#ooooooooo#",
      "###########"}},
    {{4, 8},
     {"    o", "   o#o", "  o###o", " o#####o", "o#######o", "oooo#oooo", "   o#o", "   o#o", "   o#o",
      "   o#o", "oooo#oooo", "o#######o", " o#####o", "  o###o", "   o#o", "    o"}},
};
// clang-format on

}  // namespace

Zoom ScreenZoom() { return {zoom_percent}; }

void SetScreenZoom(Zoom zoom) {
  DesktopLock lock;
  // Setting the same zoom again costs no repainting. Otherwise the windows must paint anew, as
  // their pictures were made for the old scale.
  if (zoom_percent.exchange(zoom.percent) == zoom.percent) return;
  for (Window* window = DesktopWindow().first_child; window; window = window->next)
    InvalidateWithChildren(*window);
}

void ScreenChanged(const Rect& area) {
  DesktopLock lock;
  const Rect shown = Intersection(area, ScreenBounds());
  // An area that lies within one noted part is not added again, which keeps the region simple when
  // the same place changes often.
  const auto holds_it = [&](const Rect& part) { return Intersection(part, shown) == shown; };
  if (std::ranges::none_of(Changes().Parts(), holds_it)) Changes().Add(shown);
  if (!area.IsEmpty()) WakeViewer();
}

void ScreenChanged(const Window& window) {
  // Notes nothing once WS_VISIBLE is gone, and knows only the present place. Whoever hides or
  // moves a window must therefore tell the old place beforehand.
  if (window.style & WS_VISIBLE) ScreenChanged(PlaceOnScreen(window));
}

// Notes only where the given caret is now, so a move needs one call for the old place and one for
// the new.
void CaretChanged(const Caret& caret) {
  DesktopLock lock;
  blink = Blink::kMoved;
  blinks = 0;
  if (caret.window) ScreenChanged(CaretOnScreen(caret));
}

// The topmost window whose thread shows a caret decides. Blinking does not matter: a caret in its
// dark phase is found as well.
Rect ShownCaret() {
  DesktopLock lock;
  for (const Window* window = DesktopWindow().first_child; window; window = window->next)
    if (const Rect caret = CaretOnScreen(window->thread->caret);
        window->thread->caret.is_shown && !caret.IsEmpty())
      return caret;
  return {};
}

bool HasBlinkingCaret() {
  DesktopLock lock;
  // Ends only in the state kOn, so a resting caret stays visible. After a move, odd ticks give kOn
  // and even ones kOff: tick 20 hides the caret, tick 21 shows it and is the last.
  return (blinks < kMostBlinks || blink != Blink::kOn) && !ShownCaret().IsEmpty();
}

// The furthest right and bottom edges may come from different overlays: places that end at 200, 50
// and at 120, 90 give 200, 90.
Point OverlayExtent() {
  DesktopLock lock;
  Point extent;
  for (const ShownOverlay& overlay : Overlays())
    extent = {std::max(extent.x, overlay.place.right), std::max(extent.y, overlay.place.bottom)};
  return extent;
}

void BlinkCarets() {
  DesktopLock lock;
  ++blinks;
  blink = blink == Blink::kOn ? Blink::kOff : Blink::kOn;
  // Windows of one thread share its caret, so its place may be told several times; ScreenChanged
  // adds it once.
  for (const Window* window = DesktopWindow().first_child; window; window = window->next)
    if (window->thread->caret.is_shown) ScreenChanged(CaretOnScreen(window->thread->caret));
}

void Overlay::Show(std::shared_ptr<Surface> picture, const Rect& place) {
  DesktopLock lock;
  auto at = std::ranges::find(Overlays(), this, &ShownOverlay::overlay);
  if (at == Overlays().end()) {
    // A new overlay goes on top, while one shown before keeps its rank: erase returns the position
    // that insert then uses.
    at = Overlays().begin();
  } else {
    ScreenChanged(at->place);
    at = Overlays().erase(at);
  }
  const Window* holder = FindWindow(holder_);
  // The old entry is already gone, so a null picture hides the overlay. So does a holder that has
  // lost the capture or is no longer a window.
  if (!picture || !holder || holder->thread->capture != holder_) return;
  Overlays().insert(at, {this, holder_, std::move(picture), place});
  ScreenChanged(place);
}

void HideOverlays(Handle holder) {
  DesktopLock lock;
  // The places must be told before the entries that hold them are erased.
  for (const ShownOverlay& overlay : Overlays())
    if (overlay.holder == holder) ScreenChanged(overlay.place);
  std::erase_if(Overlays(), [=](const ShownOverlay& overlay) { return overlay.holder == holder; });
}

// Brings a kept picture up to date and returns what has changed in it, counted from its top left.
// The changes are used up, so one picture must be passed each time: a second one would miss what
// the first has taken.
Region RefreshDesktop(Picture& composed) {
  DesktopLock lock;
  const Rect screen = ScreenZoom().Pixels(ScreenBounds());
  Region changes = std::exchange(Changes(), {});
  if (!ScreenZoom().IsNone()) {
    const std::vector<Rect> parts = ScreenZoom().Pixels(std::exchange(changes, {}));
    // Grows each part by a pixel on every side, 10 to 20 becoming 9 to 21, so that rounding leaves
    // no stale edge.
    for (const Rect& part : parts) changes.Add(part.Shrunk(-1, -1));  // places of pictures are rounded
  }
  if (composed.width != screen.Width() || composed.height != screen.Height()) {
    composed = MakePicture(screen);
    // A new picture has no old contents to keep, so the whole screen is composed.
    changes = Region(screen);
  }
  changes.Limit(screen);  // the screen may have been larger meanwhile
  Compose(changes, screen, composed);
  changes.Move(-screen.left, -screen.top);
  return changes;
}

// Leaves the noted changes alone, so it takes nothing away from RefreshDesktop.
Picture ComposeDesktop() {
  DesktopLock lock;
  const Rect screen = ScreenZoom().Pixels(ScreenBounds());
  Picture composed = MakePicture(screen);
  Compose(Region(screen), screen, composed);
  return composed;
}

// Draws into the picture without noting a change. In a picture that is kept, the cursor stays
// until those places are composed again.
void AddCursor(Picture& composed) {
  DesktopLock lock;
  const uint32_t shape = driver::CursorShape();
  if (shape == 0) return;
  const CursorPicture& cursor = kCursors[CursorIndex(shape)];
  const Rect screen = ScreenBounds(), all{0, 0, composed.width, composed.height};
  // Only the pointer's place is zoomed; the cursor itself is drawn dot for pixel.
  const Point tip = ScreenZoom().Pixels(Point{PointerPlace().x - screen.left, PointerPlace().y - screen.top});
  const int32_t left = tip.x - cursor.tip.x;
  Point at{left, tip.y - cursor.tip.y};
  for (std::string_view row : cursor.rows) {
    for (char dot : row) {
      // Dots beyond the picture's edge are left out, as the cursor may hang over it.
      if (dot != ' ' && all.Contains(at))
        composed.pixels[size_t(at.y) * composed.width + at.x] = dot == '#' ? 0xFF000000 : 0xFFFFFFFF;
      ++at.x;
    }
    at = {left, at.y + 1};
  }
}

Picture ReadWindow(Handle handle) {
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window || !window->thread) return {};
  // A child has no picture of its own here: its part is cut out of its top-level window's. Carets,
  // overlays and covering windows are missing from it, because they are added when the screen is
  // composed.
  const std::shared_ptr<Surface> picture = PictureOf(*TopLevelOf(window));
  const Point place = PlaceInTopLevel(*window);
  return picture ? picture->Read(window->place.AtOrigin().MovedBy(place.x, place.y)) : Picture{};
}

}  // namespace platform
