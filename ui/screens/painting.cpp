// A screen in its window: the viewport, painting, and the selection, which is shown by inverting.
#include "platform/desktop/controls/look.h"
#include "ui/screens/screen.h"

using namespace platform;
using namespace screens;

namespace {

// Turns cells into pixels and back through the viewport, and draws them with their colours.
// Changed cells gather in screen.changed until Commit invalidates their pixels; VsPaintWndF then
// draws the text and inverts the selection on top of it. The selection exists on the window only
// as inverted pixels, and inverting twice restores them. So each change to it must start from
// pixels that show the former one completely. An attribute holds two palette numbers, the text's
// in the upper four bits and the ground's in the lower four.
constexpr uint32_t kPalette[] = {
    RGB(0, 0, 0),     RGB(255, 255, 255), RGB(0, 0, 255),   RGB(255, 0, 0),
    RGB(255, 0, 255), RGB(0, 255, 0),     RGB(0, 255, 255), RGB(255, 255, 0),
    RGB(64, 64, 64),  RGB(16, 16, 16),    RGB(0, 0, 128),   RGB(128, 0, 0),
    RGB(128, 0, 128), RGB(0, 128, 0),     RGB(0, 128, 128), RGB(128, 128, 0),
};
constexpr int32_t kLongestRun = 128;

// Returns the pixels of cells that count from 0 on the screen.
Rect PixelsOf(const _VsScrnS& screen, const Rect& cells) {
  // Signed, because cells before the viewport get negative places: with the viewport at column 11,
  // cell 10 is at 0 and cell 0 at -10.
  const int64_t left = screen.viewport.column - 1, top = screen.viewport.line - 1;
  const Point from = PixelOfCell(screen, cells.left - left, cells.top - top);
  const Point to = PixelOfCell(screen, cells.right - left, cells.bottom - top);
  return {from.x, from.y, to.x, to.y};
}

Rect AllCells(const _VsScrnS& screen) { return {0, 0, Bounded(screen.columns), Bounded(screen.lines)}; }

// Returns the cells that the pixels touch.
Rect CellsUnder(const _VsScrnS& screen, const Rect& pixels) {
  if (pixels.IsEmpty()) return {};
  const Point first = CellOfPixel(screen, {Bounded(pixels.left), Bounded(pixels.top)});
  // The right and bottom edges are exclusive. With cells 8 pixels wide, an area from 0 to 16 ends
  // at pixel 15 in cell 1; pixel 16 would wrongly add cell 2.
  const Point last = CellOfPixel(screen, {Bounded(pixels.right - 1), Bounded(pixels.bottom - 1)});
  const Rect cells = {first.x, first.y, last.x + 1, last.y + 1};
  // Cutting to the existing cells is what lets DrawCells index lines and columns without checks.
  return Intersection(cells.MovedBy(Bounded(screen.viewport.column - 1), Bounded(screen.viewport.line - 1)),
                      AllCells(screen));
}

// Returns a run of one colour, from that column on. It ends after a character of two units, whatever width
// the font gives that, so that the next one stands in its cell.
std::u16string RunAt(std::span<const _VsCellS> cells, int32_t column, int32_t end) {
  std::u16string run;
  for (const _VsCellS& cell : cells.subspan(column)) {
    // The second half of a character is taken even beyond the end or the longest run, so that no
    // pair is torn. The first cell always fits if the column is before the end, so a run is never
    // empty and DrawCells moves on.
    const bool is_in_area = column + std::ssize(run) < end && std::ssize(run) < kLongestRun;
    if (cell.attribute != cells[column].attribute || (!is_in_area && !IsSecondHalf(cell.character))) break;
    run += cell.character;
    if (IsSecondHalf(cell.character)) break;
  }
  return run;
}

// Returns the colour of a text that has no ground of its own. The palette is made for white paper, so on a
// dark window its colours move towards that of the window's texts.
uint32_t ColourOnWindow(uint8_t number) {
  constexpr uint32_t kGreenOfGrey = 0x8000;
  if (number == kVsBlack) return GetSysColor(COLOR_WINDOWTEXT);
  // Judges brightness by the green byte alone: a window of 0x202020 gives 0x2000 and is dark,
  // white gives 0xFF00 and is not.
  const bool is_dark = (GetSysColor(COLOR_WINDOW) & 0xFF00) < kGreenOfGrey;
  return look::Mix(kPalette[number], GetSysColor(COLOR_WINDOWTEXT), is_dark ? 50 : 0);
}

// Draws cells. What has no colours of its own stands on the window's ground, in the colour of its texts.
void DrawCells(const _VsScrnS& screen, Handle context, const Rect& area, int32_t y_offset, bool is_opaque) {
  for (int32_t line = area.top; line < area.bottom; ++line) {
    const auto cells = screen.Line(line + 1);
    int32_t column = area.left;
    // An area that starts in the middle of a pair is widened by one cell, since half a pair cannot
    // be drawn.
    if (column > 0 && column < area.right && IsSecondHalf(cells[column].character)) --column;
    while (column < area.right) {
      const Rect place = PixelsOf(screen, {column, line, column, line});
      const uint8_t attribute = cells[column].attribute;
      const std::u16string run = RunAt(cells, column, area.right);
      // White as ground counts as none unless the caller wants it opaque; the window's own
      // background then shows through.
      const bool has_ground = is_opaque || (attribute & 0xF) != kVsWhite;
      SetTextColor(context, has_ground ? kPalette[attribute >> 4] : ColourOnWindow(attribute >> 4));
      SetBkColor(context, kPalette[attribute & 0xF]);
      SetBkMode(context, has_ground ? OPAQUE : TRANSPARENT);
      TextOutW(context, place.left, place.top + y_offset, run.data(), static_cast<int32_t>(run.size()));
      // Each unit of the run fills one cell, so a pair moves on by two.
      column += static_cast<int32_t>(run.size());
    }
  }
}

// Inverts a stretch of text, with a rectangle for each line, so that two stretches that meet look like one.
void Invert(const _VsScrnS& screen, Handle context, Selection stretch, const Rect& limit,
            int32_t y_offset = 0) {
  if (!stretch.start.IsSet() || !stretch.end.IsSet()) return;
  // ShowChange passes its ends in either order.
  if (stretch.end.Order() < stretch.start.Order()) std::swap(stretch.start, stretch.end);
  // Lines of the text become lines of the screen; those above it come out below 1 and are skipped
  // by the loop.
  const int64_t first = stretch.start.TextLine() - screen.LinesAbove();
  const int64_t last = stretch.end.TextLine() - screen.LinesAbove();
  for (int64_t line = std::max<int64_t>(first, 1); line <= std::min<int64_t>(last, screen.lines); ++line) {
    const uint32_t from = line == first ? stretch.start.column : 1;
    const uint32_t to = line == last ? stretch.end.column : screen.columns;
    Rect place = PixelsOf(screen, {Bounded(from - 1), Bounded(line - 1), Bounded(to - 1), Bounded(line)});
    // Unless the full height is wanted, the leading and one more pixel stay free at the bottom of
    // each line.
    if (!screen.selects_full_height) place.bottom -= screen.leading + 1;
    place = Intersection(place.MovedBy(0, y_offset), limit);
    if (!place.IsEmpty()) InvertRect(context, place);
  }
}

void ShowChange(const _VsScrnS& screen, const Selection& before, const Selection& after) {
  const Rect client = ClientArea(screen.window);
  const Handle context = GetDC(screen.window);
  const bool are_both_set = before.start.IsSet() && after.start.IsSet();
  // If one end stays, only the stretch between the old and the new other end is inverted. Going
  // from columns 3 to 10 to columns 3 to 14 touches just 10 to 14. Otherwise the old selection is
  // inverted back and the new one drawn.
  if (are_both_set && before.start.Order() == after.start.Order()) {
    Invert(screen, context, {before.end, after.end}, client);
  } else if (are_both_set && before.end.Order() == after.end.Order()) {
    Invert(screen, context, {before.start, after.start}, client);
  } else {
    Invert(screen, context, before, client);
    Invert(screen, context, after, client);
  }
  ReleaseDC(screen.window, context);
}

}  // namespace

Rect screens::ClientArea(WindowHandle window) {
  Rect client;
  return GetClientRect(window, client) ? client : Rect();
}

// ---- Viewport

ResultCode VsGetViewPortOrgF(_VsScrnS* handle, uint32_t* column, uint32_t* line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    Tell(column, screen.viewport.column);
    Tell(line, screen.viewport.line);
  });
}

ResultCode VsSetViewPortOrgF(_VsScrnS* handle, uint32_t column, uint32_t line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    const Position origin = {column, line};
    if (!screen.Contains(origin)) return kBadHandle;
    // Only marks the cells; the window shows the new origin after the next Commit.
    if (std::exchange(screen.viewport, origin) != origin) screen.MarkAll();
    return kSuccess;
  });
}

ResultCode VsScrollVwpOrgF(_VsScrnS* handle, uint32_t column, uint32_t line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (!screen.Contains({column, line})) return kBadPosition;
    // Where the cells were and where they are now gives the distance to scroll. Going from column
    // 1 to 5 with cells 8 pixels wide moves the picture by -32.
    const Rect before = PixelsOf(screen, AllCells(screen));
    screen.viewport = {column, line};
    const Rect after = PixelsOf(screen, AllCells(screen));
    if (!screen.window || before == after) return kSuccess;
    const int32_t whole_cells = CellOfPixel(screen, {ClientArea(screen.window).right, 0}).x;
    const Point corner = PixelOfCell(screen, std::max<int64_t>(screen.columns, whole_cells), screen.lines);
    const Rect limit = {0, screen.leading, corner.x, corner.y};
    // Moves the pixels at once instead of marking all cells; Windows adds what is uncovered to the
    // area to be painted. Marks not yet committed stay right, as they are kept in cells and not in
    // pixels.
    ScrollWindow(screen.window, after.left - before.left, after.top - before.top, nullptr, &limit);
    return kSuccess;
  });
}

ResultCode VsGetVwpSizeF(_VsScrnS* handle, int32_t* width, int32_t* height) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    const Rect client = ClientArea(screen.window);
    Tell(width, client.Width());
    Tell(height, client.Height());
  });
}

// ---- Painting

void screens::Commit(_VsScrnS& screen) {
  if (!screen.window || screen.changed.IsEmpty()) return;
  Rect pixels = PixelsOf(screen, screen.changed);
  // When the viewport has moved towards the end, cells have been shown where there are none now.
  if (std::exchange(screen.changed, {}) == AllCells(screen) && screen.viewport != Position())
    pixels = ClientArea(screen.window);
  pixels = Intersection(pixels, ClientArea(screen.window));
  // The background must be erased, because text without a ground of its own is drawn transparent
  // and would otherwise stand on top of the old text.
  if (!pixels.IsEmpty()) InvalidateRect(screen.window, &pixels, true);
}

ResultCode VsCommitChgF(_VsScrnS* screen) { return WithScreen(screen, Commit); }

ResultCode VsCancelUpdateF(_VsScrnS* handle) {
  // The cells keep their new content; only the request to paint them is forgotten.
  return WithScreen(handle, [](_VsScrnS& screen) { screen.changed = {}; });
}

ResultCode VsPaintWndF(_VsScrnS* handle, const PaintRecord* paint, int32_t line_offset, int32_t background) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (!paint) return kBadParameter;
    const int32_t y_offset = Bounded(int64_t{screen.Pitch()} * line_offset);
    SaveDC(paint->context);
    SelectObject(paint->context, screen.font);
    DrawCells(screen, paint->context, CellsUnder(screen, paint->area), y_offset,
              background == kVsOpaque || !screen.window);
    // Puts back the font, colours and background mode that the caller's context had.
    RestoreDC(paint->context, -1);
    if (screen.window)
      Invert(screen, paint->context, screen.selection, paint->area.MovedBy(0, y_offset), y_offset);
    return kSuccess;
  });
}

// ---- Selection

void screens::Select(_VsScrnS& screen, TextPlace one_end, TextPlace other_end) {
  Selection wanted;
  // If either end is not set, the selection becomes empty. Otherwise the earlier end is stored
  // first, which reading and deleting the selection rely on.
  if (one_end.IsSet() && other_end.IsSet())
    wanted =
        other_end.Order() < one_end.Order() ? Selection{other_end, one_end} : Selection{one_end, other_end};
  if (wanted == screen.selection) return;
  if (screen.window) {
    // Only pixels that show the former selection in full can be turned into the new one.
    Commit(screen);
    UpdateWindow(screen.window);
  }
  if (screen.window) ShowChange(screen, screen.selection, wanted);
  // Stored last, because the painting that UpdateWindow sets off must still draw the former
  // selection.
  screen.selection = wanted;
}

bool screens::HasSelection(const _VsScrnS& screen) {
  // Two equal ends select nothing, and neither do two that are not set.
  return screen.selection.start.Order() != screen.selection.end.Order();
}

ResultCode VsSetSelectAreaF(_VsScrnS* handle, uint32_t full_height, uint32_t start_position,
                            uint32_t start_column, uint32_t start_line, uint32_t end_position,
                            uint32_t end_column, uint32_t end_line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (full_height != kVsKeepHeight && (full_height != 0) != screen.selects_full_height) {
      const Selection shown = screen.selection;
      // The selection is taken away in the old height and shown again in the new one. With the
      // height changed in between, the second inversion would miss some rows of pixels. A copy is
      // needed, as Select clears the stored one.
      Select(screen, {}, {});
      screen.selects_full_height = full_height != 0;
      Select(screen, shown.start, shown.end);
    }
    if (std::max(start_column, end_column) > screen.columns || std::max(start_line, end_line) > screen.lines)
      return kBadParameter;
    Select(screen, {start_position, start_column, start_line}, {end_position, end_column, end_line});
    return kSuccess;
  });
}

ResultCode VsGetSelectAreaF(_VsScrnS* handle, uint32_t* start_position, uint32_t* start_column,
                            uint32_t* start_line, uint32_t* end_position, uint32_t* end_column,
                            uint32_t* end_line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    // The ends come back in the order of the text, which need not be the order in which they were
    // set.
    const auto& [start, end] = screen.selection;
    Tell(start_position, start.overflow);
    Tell(start_column, start.column);
    Tell(start_line, start.line);
    Tell(end_position, end.overflow);
    Tell(end_column, end.column);
    Tell(end_line, end.line);
  });
}

bool VsIsSelectAreaF(_VsScrnS* handle) {
  const HeldScreen screen = Hold(handle);
  // A handle that gives no screen counts as having no selection.
  return screen && HasSelection(*screen);
}

ResultCode VsResetSelectAreaF(_VsScrnS* handle) {
  return WithScreen(handle, [](_VsScrnS& screen) { Select(screen, {}, {}); });
}
