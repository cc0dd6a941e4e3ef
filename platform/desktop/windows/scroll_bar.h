// Where the parts of a scroll bar are. Shared by the bars of window frames and the scroll bar control.
#pragma once

#include <functional>

#include "platform/desktop/desktop.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct ScrollBar {
  Rect place;
  bool is_vertical;
  ScrollInfo info;

  bool CanScroll() const { return info.highest > info.lowest; }
  Rect Arrow(bool at_end) const;
  Rect Thumb() const;  // empty when there is nothing to scroll or no room
  // Returns SB_LINEUP, SB_LINEDOWN, SB_PAGEUP, SB_PAGEDOWN, or SB_THUMBTRACK over the thumb.
  uint32_t PartAt(Point point) const;
  int32_t PositionAt(Point point, Point pressed) const;  // when the thumb is dragged there

 private:
  int32_t Length() const { return is_vertical ? place.Height() : place.Width(); }
  int32_t Along(Point point) const { return is_vertical ? point.y - place.top : point.x - place.left; }
  Rect Between(int32_t from, int32_t to) const;
  int32_t ArrowLength() const;
  int32_t ThumbLength() const;
  int32_t ThumbStart() const;
};

void DrawScrollBar(Handle context, const ScrollBar& bar);

// Sets a bar of a window's frame: from `first` on, `in_view` of all lines can be seen.
void SetScrollLines(Handle window, int32_t bar, int32_t lines, int32_t in_view, int32_t first);
// Notes where the thumb is dragged to, before the code is sent: GetScrollInfo tells it then.
void NoteTrackPosition(Handle window, int32_t bar, uint32_t code, int32_t position);
// Returns the first line that a WM_HSCROLL or WM_VSCROLL from that bar asks for; it may lie beyond the ends.
// An arrow moves by `step`.
int64_t ScrolledPosition(Handle window, uint32_t message, uint64_t wparam, int32_t step);

// Handles a press on a bar until the button is released: `scroll` gets each code and, for the thumb, its
// position. `bar` returns the bar as it is now, in screen coordinates.
void TrackScrollBar(Handle window, Point pressed, const std::function<ScrollBar()>& bar,
                    const std::function<void(uint32_t code, int32_t position)>& scroll);

#pragma GCC visibility pop

}  // namespace platform
