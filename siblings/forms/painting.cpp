// What forms look like. The ground and the form's own marks are painted first; the cells of the screen lie
// over them. A list reads the rows that it paints from its instance each time.
#include "platform/desktop/controls/look.h"
#include "platform/text.h"
#include "siblings/forms/form.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/vs.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

// Draws forms in two layers. Text is kept as cells in form.screen and form.heading, while grounds,
// boxes, lines and the selection are painted in pixels straight onto the window, before
// VsPaintWndF lays the cells over them. DrawFields fills the cells of a record form or the heading
// of a list beforehand; the rows of a list are filled by DrawRows within the paint itself.
// ShowMarks keeps the last frame and selection in form.framed and form.tinted and invalidates the
// old and the new place, and Paint draws from those two.
constexpr uint8_t kBlackOnGround = kVsBlack << 4 | kVsWhite;
constexpr int32_t kBoxPadding = 2, kHeadingTextTop = 2, kBarCaretWidth = 2;  // pixels
constexpr uint32_t kListBrush = 1, kRecordBrush = 0, kListColour = 0;

// ---- Cells

void PutCells(_VsScrnS* screen, Point start, std::u16string_view text, uint8_t attribute) {
  std::vector<_VsCellS> cells;
  cells.reserve(text.size());
  for (const char16_t character : text) cells.push_back({character, attribute, 0});
  // The length is in bytes, so five characters count as five times the size of a cell.
  VsCopyBufToVsF(screen, start.x, start.y, cells.data(),
                 static_cast<uint32_t>(cells.size() * sizeof(_VsCellS)));
}

// Reads the values of some fields from any line of an instance, as they are shown.
class LineReader {
 public:
  // The pointers in values_ stay valid while rooms_ grows, because moving an inner vector keeps
  // its buffer. The extra character is room for the terminator.
  void Add(_FldS* field) {
    fields_.push_back(field);
    values_.push_back(rooms_.emplace_back(FldGetMaxValSizeU(field) + 1).data());
  }
  // Without any field the answer is false and the instance is not asked.
  bool Read(_GrpInstS* instance, uint32_t line) {
    const auto count = static_cast<uint32_t>(fields_.size());
    return count && !GinstExLoadFldValF(instance, line, count, fields_.data(), values_.data(), nullptr);
  }
  // The view points into text_, which the next call overwrites, so use it up before asking for
  // another field. A choice may fill the whole given width; other values stop at their display
  // size.
  std::u16string_view Text(size_t index, uint32_t width) {
    _FldS* field = fields_[index];
    if (!FldIsChoiceTypeB(field)) width = std::min(width, FldGetValDispSizeU(field));
    text_.resize(width + 1);
    FldFmtValTxtF(field, values_[index], text_.data(), width);
    return text_.data();
  }

 private:
  std::vector<_FldS*> fields_;
  std::vector<std::vector<char16_t>> rooms_;
  std::vector<char16_t*> values_;
  std::vector<char16_t> text_;
};

// Returns the attribute of the field's value. The standard colours, white on black, are drawn as FldDispValF
// draws them.
uint8_t AttributeOf(_FldS* field) {
  uint32_t colour = 0;
  FldGetValColorF(field, &colour);
  if (colour == (kVsWhite << 8 | kVsBlack)) return kBlackOnGround;
  // Bits 8 to 11 move into the upper half of the attribute and bits 0 to 3 stay in the lower:
  // 0x0A03 becomes 0xA3.
  return static_cast<uint8_t>((colour >> 4 & 0xF0) | (colour & 0xF));
}

// Draws a value from the form's instance, while the fields hold the values of another one.
void DrawStoredValue(FormRecord& form, _FldS* field, const Span& span) {
  LineReader reader;
  reader.Add(field);
  if (!reader.Read(form.instance, GinstGetCurLineU(form.instance))) return;
  // The text may run to the edge of the content: with 80 columns, a value at column 70 gets 10. A
  // value beyond the edge gets a width of 0.
  PutCells(form.screen, {span.column, span.line}, reader.Text(0, std::max(form.content.x - span.column, 0)),
           AttributeOf(field));
}

void DrawHeading(FormRecord& form) {
  VsClsF(form.heading);
  for (const ValuePlace& place : form.places) {
    const char16_t* prompt = nullptr;
    FldGetPromptTxtF(place.field.Get(), &prompt);
    if (!prompt) continue;
    const std::u16string_view title = std::u16string_view(prompt).substr(0, place.span.width);
    // Puts the title flush with the end of right-aligned values: an edge of 10 and a title of 6
    // characters give an indent of 4. A longer title, or an edge of 0, starts at the column
    // itself.
    const int32_t indent = std::max(Bounded(FormValueEdgeU(place.field.Get())) - Bounded(title.size()), 0);
    PutCells(form.heading, {place.span.column + indent, 1}, title, kBlackOnGround);
  }
}

// Draws the lines of the screen from `first` to `last`, as far as their columns are in view.
void DrawRows(FormRecord& form, int32_t first, int32_t last) {
  LineReader reader;
  std::vector<Span> spans;
  for (const auto& [field, span, is_selectable] : form.places) {
    if (!field.Get() || span.column + span.width < form.origin.x) continue;
    // Stopping here relies on the places being in ascending order of their columns.
    if (span.column > form.origin.x + form.view.x) break;
    reader.Add(field.Get());
    // Spans and reader grow together, so one index names the same field in both.
    spans.push_back(span);
  }
  std::u16string text;
  for (int32_t line = first; line <= last; ++line) {
    // Each line starts out blank, so a line below the last row, or one that cannot be read, wipes
    // what stood there.
    text.assign(form.content.x, u' ');
    // Screen lines count from 1 and form.rows from 0; its entries are line numbers of the
    // instance.
    if (line <= std::ssize(form.rows) && reader.Read(form.instance, form.rows[line - 1])) {
      for (size_t index = 0; index < spans.size(); ++index)
        std::ranges::copy(reader.Text(index, spans[index].width), text.begin() + spans[index].column - 1);
    }
    PutCells(form.screen, {1, line}, text, kBlackOnGround);
  }
  VsCancelUpdateF(form.screen);
}

// ---- Pixels

Point PixelOf(const FormRecord& form, int32_t column, int32_t line) {
  Point pixel;
  // In a list the line is one of the screen, already scrolled; in a record form it is one of the
  // content, from which the origin is taken off.
  VsCnvChrPosToPixF(form.screen, column - form.origin.x, line - (form.IsList() ? 1 : form.origin.y), &pixel.x,
                    &pixel.y);
  return pixel;
}

Rect BandOf(const FormRecord& form, int32_t screen_line) {
  const int32_t height = CellSize(form).y;
  return {0, (screen_line - 1) * height, ClientArea(form.surface).right, screen_line * height};
}

// Returns the box around a value. Neighbours share their edges, which in a list are the lines between the
// columns.
Rect BoxOf(const FormRecord& form, const Span& span) {
  const Point from = PixelOf(form, span.column, span.line);
  // This is the corner just behind the value, one column and one line further, as the right and
  // bottom edges of a Rect need it.
  const Point to = PixelOf(form, span.column + span.width, span.line + 1);
  if (!form.IsList()) return {from.x - kBoxPadding, std::max(from.y - 1, 0), to.x + kBoxPadding, to.y};
  const Rect band = BandOf(form, span.line);
  const int32_t cell = CellSize(form).x;
  // The edges lie in the middle of the blank cell between two columns. With cells 8 wide the box
  // ends at to.x + 5, and the box of a column one cell further begins at to.x + 4, so both cover
  // that one pixel. Writing `- cell + cell / 2` keeps this true for odd widths too.
  return {from.x - cell + cell / 2, band.top, to.x + cell / 2 + 1, band.bottom};
}

void InvalidateBox(const FormRecord& form, const Span& span) {
  if (span.line == 0) return;
  const Rect box = BoxOf(form, span);
  InvalidateRect(form.surface, &box, false);
}

void PaintFocusFrame(const FormRecord& form, Handle context) {
  if (form.framed.line == 0) return;
  const Rect box = BoxOf(form, form.framed);
  look::Fill(context, box, GetSysColor(COLOR_WINDOW));
  look::Frame(context, box, GetSysColor(COLOR_HIGHLIGHT));
  const Rect mark = ChoiceMarkOf(form);
  if (!mark.IsEmpty()) look::Arrow(context, mark, look::Direction::kDown, look::Ink(true));
}

void PaintColumnLines(const FormRecord& form, Handle context, int32_t top, int32_t bottom, uint32_t colour) {
  const int32_t half = CellSize(form).x / 2;
  for (const ValuePlace& place : form.places) {
    // This is the pixel that neighbouring boxes share in BoxOf, so a frame covers the column lines
    // exactly.
    const int32_t x = PixelOf(form, place.span.column + place.span.width, 1).x + half;
    look::Fill(context, {x, top, x + 1, bottom}, colour);
  }
}

// Paints the ground of the selection, over which the text is drawn.
void PaintSelection(const FormRecord& form, Handle context) {
  if (form.tinted.line == 0) return;
  const Rect box = BoxOf(form, form.tinted);
  const int32_t left = PixelOf(form, form.tinted.column, 1).x;
  const int32_t right = PixelOf(form, form.tinted.column + form.tinted.width, 1).x;
  // One pixel is left out above and below, so that the frame of the field stays visible around the
  // selection.
  look::Fill(context, {left, box.top + 1, right, box.bottom - 1},
             look::Mix(GetSysColor(COLOR_WINDOW), GetSysColor(COLOR_HIGHLIGHT), 45));
}

void PaintRecordForm(FormRecord& form, const PaintRecord& paint) {
  FillRect(paint.context, paint.area, PrgGetBGndBrushH(kRecordBrush));
  const int32_t height = CellSize(form).y;
  const int32_t first = form.origin.y + paint.area.top / height - 1;
  const int32_t last = form.origin.y + paint.area.bottom / height + 1;
  for (const ValuePlace& place : form.places) {
    if (place.span.line < first || place.span.line > last || place.span.line < form.origin.y - 1) continue;
    const Rect box = BoxOf(form, place.span);
    if (place.is_selectable) look::Fill(paint.context, box, GetSysColor(COLOR_WINDOW));
    look::Frame(paint.context, box, place.is_selectable ? look::Outline() : look::Separator());
  }
  // The frame fills its whole box, so it must come before the selection, and the cells come last.
  PaintFocusFrame(form, paint.context);
  PaintSelection(form, paint.context);
  VsPaintWndF(form.screen, &paint, 0, 0);
}

void PaintRows(FormRecord& form, const PaintRecord& paint) {
  const uint32_t ground = PrgGetMainBGndRGBColorT(kListColour);
  FillRect(paint.context, paint.area, PrgGetBGndBrushH(kListBrush));
  if (form.caret.y) {
    const uint32_t tint = look::Mix(ground, GetSysColor(COLOR_HIGHLIGHT), form.has_focus ? 36 : 20);
    look::Fill(paint.context, BandOf(form, form.caret.y), tint);
  }
  PaintColumnLines(form, paint.context, 0, BandOf(form, Bounded(form.rows.size())).bottom,
                   look::Mix(ground, PrgGetMainGridRGBColorT(), 35));
  PaintFocusFrame(form, paint.context);
  PaintSelection(form, paint.context);
  const int32_t height = CellSize(form).y;
  DrawRows(form, std::max(paint.area.top / height, 1), paint.area.bottom / height + 1);
  VsPaintWndF(form.screen, &paint, 0, 0);
}

void PaintHeading(FormRecord& form, PaintRecord paint) {
  Rect band;
  GetWindowRect(form.surface, band);
  MapWindowPoints(nullptr, form.inner, band);
  // The heading takes the part of the inner window above the surface, whose upper edge is its
  // lower one.
  band = {0, 0, band.right, band.top};
  look::Fill(paint.context, band, GetSysColor(COLOR_BTNFACE));
  PaintColumnLines(form, paint.context, 0, band.bottom, look::Separator());
  look::Fill(paint.context, {0, band.bottom - 1, band.right, band.bottom}, look::Outline());
  paint.area = band;
  // The origin is shifted only while the text is painted, and set back for whatever uses the
  // context next.
  SetViewportOrgEx(paint.context, 0, kHeadingTextTop, nullptr);
  VsPaintWndF(form.heading, &paint, 0, 0);
  SetViewportOrgEx(paint.context, 0, 0, nullptr);
}

void PaintFrame(const FormRecord& form, const PaintRecord& paint) {
  if (!form.IsList()) {
    FillRect(paint.context, paint.area, PrgGetBGndBrushH(kRecordBrush));
    return;
  }
  look::Fill(paint.context, paint.area, look::Outline());
  // The first and last pixel rows of the strip keep the outline colour painted just before.
  if (form.HasSplit())
    look::Fill(paint.context, {0, 1, paint.area.right, kSplitHeight - 1}, look::LightFace());
}

// ---- Marks

void ShowFormCaret(FormRecord& form, bool is_shown) {
  // The caret is destroyed only if this form had made it, since a thread's windows share one and
  // another window may own it by now.
  if (std::exchange(form.owns_caret, is_shown) && !is_shown) DestroyCaret();
  if (!is_shown) return;
  const Point cell = CellSize(form), place = PixelOf(form, form.caret.x, form.caret.y);
  CreateCaret(form.surface, nullptr, FormIsInsertModeB() ? kBarCaretWidth : cell.x, cell.y - 2);
  SetCaretPos(place.x, place.y);
  ShowCaret(form.surface);
}

void TintSelection(FormRecord& form, bool is_shown) {
  // The user may select backwards: anchor 9 and end 4 give column 4 with a width of 5.
  const auto [from, to] = std::minmax(form.anchor.x, form.selection_end.x);
  const Span selection = is_shown ? Span{from, form.caret.y, to - from} : Span();
  if (selection == form.tinted) return;
  InvalidateBox(form, std::exchange(form.tinted, selection));
  InvalidateBox(form, selection);
}

// Shows the selection by its ground. Where a field has a ground of its own, the screen inverts that.
void ShowSelection(FormRecord& form, bool is_shown) {
  // A list always uses the tint. Elsewhere the lower half of the field's attribute decides, which
  // must equal that of kBlackOnGround.
  const bool lets_ground_through =
      form.IsList() || (AttributeOf(form.selected.Get()) & 0xF) == (kBlackOnGround & 0xF);
  TintSelection(form, is_shown && lets_ground_through);
  if (form.IsList()) return;
  if (!is_shown || lets_ground_through) {
    // An inverted selection left from before has to go, or it would stand beside the tint.
    if (VsIsSelectAreaF(form.screen)) VsResetSelectAreaF(form.screen);
    return;
  }
  uint32_t columns = 0;
  VsGetVsSizeF(form.screen, &columns, nullptr);
  VsSetSelectAreaF(form.screen, 0, 0, std::min<uint32_t>(form.anchor.x, columns), form.anchor.y, 0,
                   std::min<uint32_t>(form.selection_end.x, columns), form.selection_end.y);
}

}  // namespace

uint32_t FormValueEdgeU(_FldS* field) {
  constexpr uint32_t kRight = 2;
  const uint32_t width = FldGetMaxValSizeU(field), shown_width = std::min(width, FldGetValDispSizeU(field));
  uint32_t flags = 0;
  FldGetDispFlagF(field, &flags);
  // An explicit justification wins over the number mask.
  if (flags & kDispJustification) return (flags & kDispJustification) == kRight ? shown_width : 0;
  const char16_t* mask = nullptr;
  FldGetNumMaskF(field, &mask);
  if (TrimRight(TextOrEmpty(mask)).empty()) return 0;
  std::u16string number(width + 1, 0);
  // Formats a zero to see where numbers end under this mask. If it comes out as five blanks and
  // 0.00, the edge is 9, unless the shown width is smaller.
  if (MaskCnvNumToExtF(u"0", number.data(), mask, width) != kSuccess) return 0;
  return std::min(static_cast<uint32_t>(TrimRight(number.c_str()).size()), shown_width);
}

Rect forms::ChoiceMarkOf(const FormRecord& form) {
  constexpr int32_t kWidth = 15;
  _FldS* field = form.current.Get();
  if (form.framed.line == 0 || !FldIsChoiceAvailableB(field)) return {};
  const Rect box = BoxOf(form, form.framed);
  // The mark may take up at most half the box, so a box under 30 pixels has none. PaintFocusFrame
  // and OnMouse both ask here, which keeps the arrow and the place to click the same.
  if (box.Width() < 2 * kWidth) return {};
  const int32_t left = FormValueEdgeU(field) ? box.left : box.right - kWidth;  // where its text does not end
  return {left, box.top, left + kWidth, box.bottom};
}

void forms::DrawFields(FormRecord& form) {
  InvalidateRect(form.inner, nullptr, false);
  InvalidateRect(form.surface, nullptr, false);
  if (form.IsList()) return DrawHeading(form);
  FldGrpDispAllPromptF(form.group_name.c_str(), form.screen);
  for (const ValuePlace& place : form.places) {
    // The fields hold the values of the current instance only; for another one the values are read
    // from the form's own.
    if (GinstIsCurrentB(form.instance)) {
      FldDispValExF(form.screen, place.field.Get(), 0);
    } else {
      DrawStoredValue(form, place.field.Get(), place.span);
    }
  }
  VsCommitChgF(form.screen);
}

void forms::InvalidateRows(FormRecord& form) {
  // While a list is being filled, requests are dropped. The end of WM_SETREDRAW clears the flag
  // first and then invalidates the whole surface.
  if (form.IsList() && !form.is_filling) InvalidateRect(form.surface, nullptr, false);
}

void forms::InvalidateRow(FormRecord& form, uint32_t line) {
  if (!form.IsList() || form.is_filling) return;
  // `line` belongs to the instance; its index in form.rows, plus 1, is the screen line. A row out
  // of view needs no painting.
  const auto found = std::ranges::find(form.rows, line);
  if (found == form.rows.end()) return;
  const Rect band = BandOf(form, Bounded(found - form.rows.begin()) + 1);
  InvalidateRect(form.surface, &band, false);
}

void forms::ShowMarks(FormRecord& form) {
  // An extension without instance leaves caret and selection to its window.
  if (!form.group || form.is_ending || form.is_filling) return;
  const bool is_edited = form.has_focus && !form.IsReadOnlyGrid();
  const Span value = is_edited ? ValueSpanOf(form, form.current.Get()) : Span();
  // An extension gets no frame, but its caret and selection are still kept up below.
  if (value != form.framed && !form.IsExtension()) {
    InvalidateBox(form, std::exchange(form.framed, value));
    InvalidateBox(form, value);
  }
  ShowFormCaret(form, value.line && form.wants_caret);
  // The screen has the window painted before it changes its selection, and that comes here again.
  if (std::exchange(form.is_selecting, true)) return;
  ShowSelection(form, value.line && form.selected.Get());
  form.is_selecting = false;
}

void FormExtPaintSelV(Form* extension, Handle context) {
  if (const HeldForm form = Hold(extension)) PaintSelection(*form, context);
}

void forms::Paint(FormRecord& form, WindowHandle window) {
  // Follow comes before BeginPaint, so that anything it invalidates is still part of this paint.
  if (form.IsList() && window == form.surface) Follow(form);
  PaintRecord paint;
  if (!BeginPaint(window, paint)) return;
  if (window == form.frame) {
    PaintFrame(form, paint);
  } else if (!form.screen || paint.area.IsEmpty()) {
    // There is nothing to show yet.
  } else if (!form.IsList()) {
    PaintRecordForm(form, paint);
  } else if (window == form.inner) {
    // In a list the inner window and the surface are two windows; the inner one shows the heading.
    PaintHeading(form, paint);
  } else if (!form.is_filling) {
    PaintRows(form, paint);
  }
  // Branches that draw nothing still end here: the area counts as painted, and Windows does not
  // send WM_PAINT for it over and over.
  EndPaint(window, paint);
}

}  // namespace siblings
