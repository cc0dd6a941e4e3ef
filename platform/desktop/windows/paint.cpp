// What must be painted, and what may be painted on.
//
// Invalid areas add up in the record of each window. The queue makes one WM_PAINT of them, parents before
// children; BeginPaint takes the area and clips the device context to it. Painting never touches children or
// sibling windows above, whatever the clip styles say.
#include "platform/clock.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"
#include "platform/desktop/witness.h"

namespace platform {

// ---- Invalid areas

namespace {

// Marks the way from the outermost window down to this one, so that FindPaint can skip branches
// without work. The doorbell rings only for the first paint, until TakePaint has found nothing
// left.
void WantPaint(Window& window) {
  window.paint_is_due = true;
  for (Window* around = window.parent; around; around = around->parent) around->due_inside = true;
  if (window.thread && !window.thread->has_paints.exchange(true)) window.thread->doorbell.Ring();
}

// Returns the client area of a child, in the client coordinates of its parent.
Rect ClientInParent(const Window& child) { return child.client.MovedBy(child.place.left, child.place.top); }

}  // namespace

void Invalidate(Window& window, const Rect& client_area, bool erase) {
  const Rect added = Intersection(client_area, window.client.AtOrigin());
  // Areas outside the client area are ignored without a message.
  if (added.IsEmpty()) return;
  window.invalid.Add(added);
  // Once asked for, erasing stays due for the whole invalid area, even if a later call does not
  // want it, until BeginPaint or FinishPaint resets it.
  window.erase |= erase;
  WantPaint(window);
}

void InvalidateFrame(Window& window) {
  DesktopLock lock;
  // The client area fills the whole window, so there is no frame to paint.
  if (window.client == window.place.AtOrigin()) return;
  window.frame_invalid = true;
  WantPaint(window);
}

void InvalidateWithChildren(Window& window) {
  Invalidate(window, window.client.AtOrigin(), true);
  InvalidateFrame(window);
  for (Window* child = window.first_child; child; child = child->next)
    if (child->style & WS_VISIBLE) InvalidateWithChildren(*child);
}

// Shares an area out among a window and its visible children, so that each pixel is invalidated in
// the window that shows it.
void Uncover(Window& window, const Rect& client_area) {
  const Rect area = Intersection(client_area, window.client.AtOrigin());
  if (area.IsEmpty()) return;
  Region own(area);
  for (Window* child = window.first_child; child; child = child->next) {
    if (!(child->style & WS_VISIBLE) || Intersection(child->place, area).IsEmpty()) continue;
    own.Remove(child->place);
    InvalidateFrame(*child);
    // A child at 10, 20 whose client area begins at 2, 2 has its client origin at 12, 22 here. The
    // area is moved back by that much for the call below.
    const Rect client = ClientInParent(*child);
    Uncover(*child, area.MovedBy(-client.left, -client.top));
  }
  if (own.IsEmpty()) return;
  window.invalid.Add(own);
  window.erase = true;
  WantPaint(window);
}

bool InvalidateRect(Handle handle, const Rect* rectangle, bool erase) {
  return RedrawWindow(handle, rectangle, nullptr, RDW_INVALIDATE | (erase ? RDW_ERASE : 0));
}

bool RedrawWindow(Handle handle, const Rect* rectangle, Handle region, uint32_t flags) {
  // A region handle that is not found fails the whole call instead of falling back to the
  // rectangle or the full client area.
  const std::optional<Region> parts = region ? FindDrawingObject<Region>(region) : std::nullopt;
  if (region && !parts) return false;
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || !window->thread) return false;
    if (flags & RDW_INVALIDATE) {
      if (parts) {
        for (const Rect& part : parts->Parts()) Invalidate(*window, part, flags & RDW_ERASE);
      } else {
        Invalidate(*window, rectangle ? *rectangle : window->client.AtOrigin(), flags & RDW_ERASE);
      }
      if (flags & RDW_FRAME) InvalidateFrame(*window);
      // WantPaint is silent when paints were already due, so the thread is woken here in any case.
      window->thread->doorbell.Ring();
    }
  }
  // Outside the lock, since this sends WM_PAINT. It happens even if nothing was invalidated by
  // this call.
  if (flags & RDW_UPDATENOW) UpdateWindow(handle);
  return true;
}

// ---- WM_PAINT

namespace {

bool MustPaint(const Window& window) { return window.frame_invalid || !window.invalid.IsEmpty(); }

// Returns the window, or the first one inside it, that waits for a paint message.
Window* FindPaint(Window& window, const Wanted& wanted) {
  // The marks inside a hidden window, or one with drawing off, are left as they are, so its paints
  // can be found later.
  if (!(window.style & WS_VISIBLE) || window.redraw_off) return nullptr;
  if (window.paint_is_due && MustPaint(window) && wanted.HasWindow(window.handle)) return &window;
  if (!window.due_inside) return nullptr;
  bool some_is_left = false;  // hidden, or not wanted now
  for (Window* child = window.first_child; child; child = child->next) {
    if (!child->paint_is_due && !child->due_inside) continue;
    if (Window* found = FindPaint(*child, wanted)) return found;
    some_is_left |= child->paint_is_due || child->due_inside;
  }
  // The mark goes only when no child is waiting any more. A search that finds a window returns
  // earlier and leaves it set for the next one.
  window.due_inside = some_is_left;
  return nullptr;
}

bool IsRedrawOff(const Window* window) {  // for it or for one around it
  while (window && !window->redraw_off) window = window->parent;
  return window;
}

void PaintNow(Handle handle) {
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || !MustPaint(*window) || !IsShown(*window) || IsRedrawOff(window)) return;
    // Keeps the queue from making a second WM_PAINT for the same area.
    window->paint_is_due = false;
  }
  WindowPin window(handle);
  // BeginPaint raises this number. FinishPaint can tell by it whether the procedure has begun to
  // paint at all.
  const uint32_t begun = window->paints_begun;
  SendMessageW(handle, WM_PAINT, 0, 0);
  FinishPaint(*window, begun);
}

}  // namespace

bool TakePaint(ThreadState& thread, const Wanted& wanted, Message& message, bool remove) {
  if (!thread.has_paints || !wanted.HasNumber(WM_PAINT)) return false;
  DesktopLock lock;
  Window* found = nullptr;
  for (Window* window = DesktopWindow().first_child; window && !found; window = window->next)
    if (window->thread == &thread) found = FindPaint(*window, wanted);
  if (!found) {
    // A search for a single window proves nothing about the others, so only a search over all may
    // clear the flag.
    if (!wanted.window) thread.has_paints = false;
    return false;
  }
  // A window is asked once for what has become invalid so far, so that a loop which takes messages without
  // dispatching them comes to an end.
  if (remove) found->paint_is_due = false;
  message = {found->handle, WM_PAINT, 0, 0, GetTickCount(), PointerPlace()};
  return true;
}

bool UpdateWindow(Handle handle) {
  WindowPin window(handle);
  // Procedures run in the thread of their window, so for a window of another thread the whole call
  // is passed on.
  if (!window) return RunOnThreadOf(handle, [=] { return UpdateWindow(handle); });
  PaintNow(handle);
  // Works on a list of handles, because painting may destroy or create children; each is looked up
  // again before its turn.
  for (Handle child : ChildrenOf(handle))
    if (FindOwnWindow(child)) UpdateWindow(child);
  return true;
}

// ---- Visible areas

// Backdrops lie below all their other sibling windows, and a larger one below a smaller one.
static void RemoveBrothersAbove(const Window& window, Region& visible) {
  // A smaller depth lies higher; ordinary windows have 0 and so lie above every backdrop that has
  // an area. The product is taken in 64 bits so that large sizes do not overflow.
  const auto depth = [](const Window& one) {
    return one.is_backdrop ? int64_t{one.place.Width()} * one.place.Height() : 0;
  };
  bool is_before = true;
  for (const Window* sibling = window.parent->first_child; sibling; sibling = sibling->next) {
    // Siblings after an ordinary window are all below it. A backdrop has to see the whole list,
    // since ordinary windows further on still cover it.
    if (sibling == &window && !window.is_backdrop) return;
    is_before &= sibling != &window;
    if (Intersection(sibling->place, window.place).IsEmpty()) continue;
    // A backdrop of 100 by 50 covers one of 200 by 100 wherever they stand in the list, as 5000 is
    // less than 20000. Only equal depths are settled by the order.
    const bool is_above = depth(*sibling) == depth(window) ? is_before : depth(*sibling) < depth(window);
    if (is_above && sibling->style & WS_VISIBLE) visible.Remove(sibling->place);
  }
}

// The result is in the coordinates of the top-level window, and empty when the window is not
// shown. Other top-level windows are not subtracted.
Region VisibleRegion(const Window& window, bool whole) {
  if (!IsShown(window)) return {};
  // The region counts in the coordinates of `at`, which goes outwards from the window.
  Region visible(whole ? window.place.AtOrigin() : window.client);
  for (const Window* child = window.first_child; child; child = child->next)
    if (child->style & WS_VISIBLE)
      visible.Remove(
          Intersection(child->place.MovedBy(window.client.left, window.client.top), window.client));
  // Each step goes into the client area of the parent, removes what covers it there, cuts at its
  // edge and then adds the offset of that area. With a child at 10, 20 and an offset of 4, 24, its
  // corner ends at 14, 44.
  for (const Window* at = &window; !IsTopLevel(*at); at = at->parent) {
    visible.Move(at->place.left, at->place.top);
    RemoveBrothersAbove(*at, visible);
    visible.Limit(at->parent->client.AtOrigin());
    visible.Move(at->parent->client.left, at->parent->client.top);
  }
  return visible;
}

// ---- Device contexts of windows

std::shared_ptr<Surface> PictureOf(Window& top_level) {
  const int32_t width = top_level.place.Width(), height = top_level.place.Height();
  std::shared_ptr<Surface>& picture = top_level.picture;
  if (!IsPictureSize(width, height)) return picture = nullptr;
  // A change of size or zoom replaces the picture, and the new one does not take over the old
  // pixels.
  if (!picture || picture->Bounds() != top_level.place.AtOrigin() || picture->PixelsPerUnit() != ScreenZoom())
    picture = std::make_shared<Surface>(width, height);
  return picture;
}

namespace {

// Opens a device context on a window or its client area. `limit` (client coordinates) restricts it further,
// and may be null.
Handle OpenContext(Handle handle, bool whole, const Region* limit) {
  DeviceContext context;
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || !window->thread) return nullptr;
    const Point place = PlaceInTopLevel(*window);
    const Point client{place.x + window->client.left, place.y + window->client.top};
    context.window = handle;
    context.canvas = PictureOf(*TopLevelOf(window));
    context.origin = whole ? place : client;
    context.visible = VisibleRegion(*window, whole);
    // A limit that is empty, unlike a null one, leaves nothing to draw on.
    if (limit) {
      Region moved = *limit;
      moved.Move(client.x, client.y);
      context.visible.Limit(moved);
    }
  }
  return AddDeviceContext(std::move(context));
}

}  // namespace

Handle GetDC(Handle window) { return window ? OpenContext(window, false, nullptr) : AddDeviceContext({}); }
Handle GetWindowDC(Handle window) {
  return window ? OpenContext(window, true, nullptr) : AddDeviceContext({});
}

bool ReleaseDC(Handle handle, Handle context) {
  const DeviceContext* found = FindDeviceContext(context);
  // Only a context that was opened for this very window is released; those of memory and printers
  // are refused.
  if (!found || found->window != handle || found->is_memory || found->printer) return false;
  {
    DesktopLock lock;
    // Reports all that could have been drawn on, converted from the coordinates of the top-level
    // window to those of the screen.
    if (const Window* window = TopLevelOf(FindWindow(handle)))
      ScreenChanged(found->visible.Bounds().MovedBy(window->place.left, window->place.top));
  }
  return DeleteDC(context);
}

Handle BeginPaint(Handle handle, PaintRecord& paint) {
  paint = {};
  WindowPin window(handle);
  if (!window) return nullptr;
  ++window->paints_begun;
  bool draws_frame;
  {
    DesktopLock lock;
    // Cleared before the frame is drawn, so that a frame invalidated meanwhile stays due.
    draws_frame = std::exchange(window->frame_invalid, false);
  }
  if (draws_frame) SendMessageW(handle, WM_NCPAINT, 1, 0);
  Region invalid;
  bool erase;
  {
    DesktopLock lock;
    // Taken after WM_NCPAINT, so it includes what that procedure has invalidated. Whatever becomes
    // invalid from here on makes a new WM_PAINT.
    invalid = std::exchange(window->invalid, {});
    erase = std::exchange(window->erase, false);
    window->paint_is_due = false;
  }
  // The procedure may have destroyed the window while it drew the frame.
  if (!window->exists) return nullptr;
  // These are only the bounds; the context is clipped to the exact region.
  paint.area = invalid.Bounds();
  paint.context = OpenContext(handle, false, &invalid);
  // True only if erasing is due and the procedure answered 0, which leaves the background to the
  // painter.
  paint.erase = erase && !SendMessageW(handle, WM_ERASEBKGND, AsNumber(paint.context), 0);
  return paint.context;
}

bool EndPaint(Handle window, const PaintRecord& paint) { return ReleaseDC(window, paint.context); }

void FinishPaint(Window& window, uint32_t begun_before) {
  // Equal numbers mean that BeginPaint was not called. The areas are then cleared, or the window
  // would go on counting as unpainted.
  if (window.paints_begun != begun_before || !window.exists) return;
  {
    DesktopLock lock;
    window.invalid = {};
    window.erase = window.frame_invalid = false;
  }
  if (witness) witness->HearComplaint("a window did not begin to paint");
}

// ---- Scrolling

namespace {

// Moves the pixels of `area` that can be seen, are valid, and stay inside `limit` (client coordinates).
// Returns the pixels that are valid by that.
Region MovePixels(Window& window, const Rect& area, const Rect& limit, Point by) {
  const std::shared_ptr<Surface> picture = PictureOf(*TopLevelOf(&window));
  // Without a picture, or when the shift does not come out in whole pixels at the present zoom,
  // nothing is moved and ScrollWindow invalidates the entire area.
  if (!picture || !picture->MovesInWholePixels(by)) return {};
  const Point place = PlaceInTopLevel(window);
  const Point client{place.x + window.client.left, place.y + window.client.top};
  Region visible = VisibleRegion(window, false);
  visible.Move(-client.x, -client.y);

  Region moved = visible;
  moved.Limit(area);
  // Invalid pixels are not worth moving. Their targets stay out of the result and are painted
  // anew.
  moved.Remove(window.invalid);
  moved.Move(by.x, by.y);
  // With a client area 100 high and a shift of -10, rows 0 to 100 become -10 to 90, and this
  // leaves 0 to 90.
  moved.Limit(visible);
  moved.Limit(limit);
  if (moved.IsEmpty()) return moved;
  const Rect target = moved.Bounds().MovedBy(client.x, client.y);
  Region clip = moved;
  clip.Move(client.x, client.y);
  // The source is read in full before anything is drawn, so the two may overlap. The clip protects
  // the gaps inside the bounds.
  picture->DrawPicture(target, picture->Read(target.MovedBy(-by.x, -by.y)), PictureMode::kCopy, clip);
  const Rect& screen = TopLevelOf(&window)->place;
  ScreenChanged(target.MovedBy(screen.left, screen.top));
  return moved;
}

}  // namespace

bool ScrollWindow(Handle handle, int32_t dx, int32_t dy, const Rect* rectangle, const Rect* clip) {
  std::vector<Handle> moved_children;
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || !window->thread) return false;
    const Rect client = window->client.AtOrigin();
    const Rect area = Intersection(rectangle ? *rectangle : client, client);
    const Rect limit = Intersection(clip ? *clip : client, client);
    // A shift beyond the size of the client area uncovers no more than one of that size, and the
    // bound keeps the sums below small.
    const Point by{std::clamp(dx, -client.right, client.right),
                   std::clamp(dy, -client.bottom, client.bottom)};

    const Region moved = MovePixels(*window, area, limit, by);
    Region uncovered(area);
    uncovered.Add(area.MovedBy(by.x, by.y));
    uncovered.Limit(limit);
    // In the example of rows 0 to 100 moved by -10, rows 90 to 100 are left to be painted.
    uncovered.Remove(moved);
    window->invalid.Remove(moved);
    for (const Rect& part : uncovered.Parts()) Invalidate(*window, part, true);

    const Rect shift = BoundedPlace(dx, dy, 0, 0);
    if (!rectangle) ScreenChanged(*window);  // once for all children
    // Children move along only when the whole client area scrolls. MovePixels leaves their pixels
    // out, so each visible one is painted again in full.
    for (Window* child = rectangle ? nullptr : window->first_child; child; child = child->next) {
      const Rect now = child->place;
      child->place = BoundedPlace(now.left + shift.left, now.top + shift.top, now.Width(), now.Height());
      // A maximized child keeps its normal place, to which it can return later.
      if (!(child->style & WS_MAXIMIZE)) child->normal = child->place;
      if (child->style & WS_VISIBLE) InvalidateWithChildren(*child);
      moved_children.push_back(child->handle);
    }
  }
  // Told after the lock is released and by handle, when every child already has its new place.
  for (Handle child : moved_children) TellPlace(child);
  return true;
}

}  // namespace platform
