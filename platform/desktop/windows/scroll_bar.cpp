/*
 * Works out where the arrows, the track and the thumb of a scroll bar lie, draws them, and turns
 * mouse presses into scroll codes. Lengths are measured along the bar from its start and Between
 * turns them back into rectangles, so both directions share one set of formulas. A press goes from
 * TrackScrollBar through PartAt to the scroll callback, with PositionAt for a dragged thumb.
 * ScrolledPosition serves the receiving side and turns a scroll message into a position.
 */
#include "platform/desktop/windows/scroll_bar.h"

#include <utility>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/controls/look.h"

namespace platform {
namespace {

constexpr int32_t kShortestThumb = 8;

}  // namespace

// ---- Geometry

Rect ScrollBar::Between(int32_t from, int32_t to) const {
  return is_vertical ? Rect{place.left, place.top + from, place.right, place.top + to}
                     : Rect{place.left + from, place.top, place.left + to, place.bottom};
}

int32_t ScrollBar::ArrowLength() const {
  const int32_t width = is_vertical ? place.Width() : place.Height();
  // Half the length is the limit, so that the arrows of a short bar don't overlap: 20 long and 16
  // wide gives two of 10.
  return std::min(width, Length() / 2);
}

Rect ScrollBar::Arrow(bool at_end) const {
  const int32_t length = ArrowLength();
  return at_end ? Between(Length() - length, Length()) : Between(0, length);
}

int32_t ScrollBar::ThumbLength() const {
  const int32_t track = Length() - 2 * ArrowLength();
  if (!CanScroll() || track < kShortestThumb) return 0;
  const int64_t steps = int64_t{info.highest} - info.lowest + 1;
  const int64_t by_page = info.page > 0 ? track * std::min<int64_t>(info.page, steps) / steps : ArrowLength();
  return static_cast<int32_t>(std::clamp<int64_t>(by_page, kShortestThumb, track));
}

int32_t ScrollBar::ThumbStart() const {
  const int64_t room = Length() - 2 * ArrowLength() - ThumbLength();
  // The last position still shows a full page: 99 - 24 = 75. In a room of 150, position 30 then
  // lies 150 * 30 / 75 = 60 past the arrow.
  const int64_t range =
      std::max<int64_t>(1, int64_t{info.highest} - std::max(0, info.page - 1) - info.lowest);
  const int64_t passed = std::clamp<int64_t>(int64_t{info.position} - info.lowest, 0, range);
  return ArrowLength() + static_cast<int32_t>(room * passed / range);
}

Rect ScrollBar::Thumb() const {
  const int32_t length = ThumbLength();
  return length > 0 ? Between(ThumbStart(), ThumbStart() + length) : Rect{};
}

uint32_t ScrollBar::PartAt(Point point) const {
  const int32_t along = Along(point), arrow = ArrowLength();
  if (along < arrow) return SB_LINEUP;
  if (along >= Length() - arrow) return SB_LINEDOWN;
  if (Thumb().Contains(point)) return SB_THUMBTRACK;
  return along < ThumbStart() ? SB_PAGEUP : SB_PAGEDOWN;
}

int32_t ScrollBar::PositionAt(Point point, Point pressed) const {
  const int64_t room = Length() - 2 * ArrowLength() - ThumbLength();
  if (room <= 0) return info.position;
  const int64_t range =
      std::max<int64_t>(0, int64_t{info.highest} - std::max(0, info.page - 1) - info.lowest);
  // Only the way from the pressed point counts, so the thumb doesn't jump to the pointer. Below,
  // room / 2 rounds to the nearest: 61 of 150 in a range of 75 is 30.5 and gives 31.
  const int64_t start = ThumbStart() - ArrowLength() + Along(point) - Along(pressed);
  return static_cast<int32_t>(info.lowest + (std::clamp<int64_t>(start, 0, room) * range + room / 2) / room);
}

// ---- Looks

void DrawScrollBar(Handle context, const ScrollBar& bar) {
  using enum look::Direction;
  const uint32_t ink = look::Ink(bar.CanScroll());
  look::Fill(context, bar.place, look::Mix(GetSysColor(COLOR_BTNFACE), look::Outline(), 20));
  look::Arrow(context, bar.Arrow(false), bar.is_vertical ? kUp : kLeft, ink);
  look::Arrow(context, bar.Arrow(true), bar.is_vertical ? kDown : kRight, ink);
  const Rect thumb = bar.Thumb();
  if (!thumb.IsEmpty())
    FillRect(context, bar.is_vertical ? thumb.Shrunk(4, 0) : thumb.Shrunk(0, 4),
             GetSysColorBrush(COLOR_WINDOWFRAME));
}

// ---- Presses

int64_t ScrolledPosition(Handle window, uint32_t message, uint64_t wparam, int32_t step) {
  ScrollInfo info;
  // A track position of 70000 arrives as 4464. As its low word is the same, the full number is
  // taken.
  GetScrollInfo(window, message == WM_VSCROLL ? SB_VERT : SB_HORZ, info);
  // The message has room for 16 bits only.
  const int64_t thumb =
      LowWord(info.track_position) == HighWord(wparam) ? info.track_position : HighWord(wparam);
  const int64_t now = info.position, page = std::max(1, info.page);
  // The order is that of the codes from SB_LINEUP, 0, to SB_BOTTOM, 7. SB_ENDSCROLL, 8, lies
  // beyond and changes nothing.
  const int64_t by_code[] = {now - step, now + step, now - page,  now + page,
                             thumb,      thumb,      info.lowest, info.highest};
  return LowWord(wparam) < std::size(by_code) ? by_code[LowWord(wparam)] : now;
}

void TrackScrollBar(Handle window, Point pressed, const std::function<ScrollBar()>& bar,
                    const std::function<void(uint32_t, int32_t)>& scroll) {
  const ScrollBar at_first = bar();
  if (!at_first.CanScroll()) return;
  const uint32_t part = at_first.PartAt(pressed);
  if (part == SB_THUMBTRACK) {
    int32_t position = at_first.info.position;
    const auto drag = [&](Point place) {
      const int32_t wanted = at_first.PositionAt(place, pressed);
      if (wanted != std::exchange(position, wanted)) scroll(SB_THUMBTRACK, wanted);
    };
    if (TrackMouse(window, drag)) {
      scroll(SB_THUMBPOSITION, position);
    } else if (IsWindow(window)) {
      // The drag was not completed, so the thumb goes back to where it was at the press.
      scroll(SB_THUMBPOSITION, at_first.info.position);
    }
  } else {
    Point place = pressed;
    const auto step = [&] {
      // The bar is asked for anew each time: paging stops once the thumb has come under the
      // pointer.
      if (bar().PartAt(place) == part) scroll(part, 0);
    };
    step();
    TrackMouse(
        window, [&](Point moved_to) { place = moved_to; }, step);
  }
  if (IsWindow(window)) scroll(SB_ENDSCROLL, 0);
}

}  // namespace platform
