// Measuring and drawing text. Layout happens in pixels of the canvas, where characters have whole widths.
#include "platform/desktop/drawing/drawing.h"
#include "platform/text.h"

namespace platform {
namespace {

// A null text counts as empty whatever the length says, and every negative length, not just -1,
// means up to the terminator.
std::u16string_view View(const char16_t* text, int32_t length) {
  if (!text) return {};
  return {text, length < 0 ? wcslen(text) : static_cast<size_t>(length)};
}

// The lines grow with the font: a height of 40 gives 2 pixels, and a height of 13 would give 0 and
// is raised to 1.
int32_t LineThickness(const SizedFont& font) { return std::max(1, font.Metrics().height / 16); }

// Draws text that needs no tab stops, in the colours and mode of the context. Without a canvas, or
// with cells of no width, it returns before Note, so such a run leaves no record either.
void DrawRun(DeviceContext& dc, Point place, std::u16string_view text, const Region& clip) {
  const SizedFont& font = dc.Font();
  const TextMetrics& metrics = font.Metrics();
  const Rect cells{place.x, place.y, place.x + font.Width(text), place.y + metrics.height};
  if (!dc.canvas || cells.IsEmpty()) return;
  auto fill = [&](const Rect& area, uint32_t color) {
    dc.canvas->Fill({area}, nullptr, {.kind = Brush::kSolid, .color = color}, clip);
  };
  auto draw_line = [&](int32_t y) {
    fill({cells.left, cells.top + y, cells.right, cells.top + y + LineThickness(font)}, dc.state.text_color);
  };
  const bool is_opaque = dc.state.background_mode == OPAQUE;
  // The background must come before the letters, since it covers the whole cells.
  if (is_opaque) fill(cells, dc.state.background_color);
  dc.canvas->DrawText({font, dc.Letters(), text, place, dc.state.text_color}, clip);
  if (metrics.underlined) draw_line(metrics.ascent + LineThickness(font));
  // With an ascent of 12 the line starts 8 pixels below the top of the cell.
  if (metrics.struck_out) draw_line(metrics.ascent * 2 / 3);
  dc.Note(DrawingCall::kText, cells, dc.state.text_color, is_opaque ? dc.state.background_color : kNoColor,
          text);
}

// ---- DrawTextW

struct TextLine {
  std::u16string text;
  // An index into `text` as it is after the marks are gone; npos when nothing is underlined.
  size_t underlined = std::u16string::npos;
};

// Takes the marks out: "&" stands before the character to underline, "&&" is one "&".
TextLine WithoutMarks(std::u16string_view text) {
  TextLine line;
  for (size_t i = 0; i < text.size(); ++i) {
    // The ++i steps over the mark, so the append below takes the character behind it: "&&" adds
    // one "&", and "&File" gives "File" with 0 underlined. A lone "&" at the end has nothing
    // behind it and stays. Of several marks the last one counts.
    if (text[i] == u'&' && i + 1 < text.size() && text[++i] != u'&') line.underlined = line.text.size();
    line.text += text[i];
  }
  return line;
}

// Returns where each unit of a text begins, and last the text's width. Tabs lead to the next stop.
std::vector<int32_t> Positions(const SizedFont& font, std::u16string_view text, int32_t tab) {
  std::vector<int32_t> positions{0};
  positions.reserve(text.size() + 1);
  font.ForEachCharacter(text, [&](char32_t character, int32_t advance) {
    const int32_t x = positions.back();
    // A tab that begins exactly on a stop leads to the next one: with stops every 40 pixels, both
    // 40 and 79 lead to 80. With `tab` 0 it advances like other characters.
    positions.push_back(character == u'\t' && tab > 0 ? (x / tab + 1) * tab : x + advance);
    // Such a character takes two units of UTF-16. The extra entry keeps the list one longer than
    // the text, so callers can index it by unit.
    if (character > 0xFFFF) positions.push_back(positions.back());
  });
  return positions;
}

// Breaks a line at its last blank that fits; a word that is too long stays whole.
void Wrap(const SizedFont& font, const TextLine& line, int32_t tab, int32_t width,
          std::vector<TextLine>& lines) {
  const std::vector<int32_t> positions = Positions(font, line.text, tab);
  size_t start = 0;
  while (true) {
    size_t end = line.text.size();
    // The first blank is taken even when it lies too far right, later ones only while they fit.
    // With characters 10 wide and a width of 50, "ab cd ef" tries the blank at 2, then the one at
    // 5 (50 <= 50), and gives "ab cd" and "ef".
    if (positions[end] - positions[start] > width) {
      size_t blank = line.text.find(u' ', start);
      for (; blank != line.text.npos &&
             (end == line.text.size() || positions[blank] - positions[start] <= width);
           blank = line.text.find(u' ', blank + 1))
        end = blank;
    }
    lines.push_back({line.text.substr(start, end - start)});
    // The index is counted anew from the start of this piece; npos fails the second test.
    if (line.underlined >= start && line.underlined < end) lines.back().underlined = line.underlined - start;
    if (end == line.text.size()) return;
    // The blank itself is dropped. If it was the last character, `start` equals the size and the
    // next pass adds an empty line.
    start = end + 1;
  }
}

// Returns at least one line, even for an empty text, and a break at the very end adds an empty
// line after it.
std::vector<TextLine> BreakLines(const SizedFont& font, std::u16string_view text, int32_t tab, int32_t width,
                                 uint32_t flags) {
  std::vector<TextLine> lines;
  while (true) {
    // With DT_SINGLELINE the line breaks stay in the text as characters.
    const size_t end =
        flags & DT_SINGLELINE ? text.size() : std::min(text.find_first_of(u"\r\n"), text.size());
    const std::u16string_view part = text.substr(0, end);
    const TextLine line = flags & DT_NOPREFIX ? TextLine{std::u16string(part)} : WithoutMarks(part);
    if ((flags & DT_WORDBREAK) && !(flags & DT_SINGLELINE))
      Wrap(font, line, tab, width, lines);
    else
      lines.push_back(line);
    if (end == text.size()) return lines;
    // "\r\n" is one break; any other "\r" or "\n" is a break by itself.
    text.remove_prefix(end + (text.substr(end, 2) == u"\r\n" ? 2 : 1));
  }
}

void DrawLineOfText(DeviceContext& dc, Point place, const TextLine& line, int32_t tab, const Region& clip) {
  const SizedFont& font = dc.Font();
  const std::vector<int32_t> positions = Positions(font, line.text, tab);
  const std::u16string_view text = line.text;
  for (size_t start = 0; start < text.size();) {
    // Without tab stops the whole line is one run, tabs included. With them each run ends before a
    // tab, so an opaque background leaves the gap unpainted.
    const size_t end = tab > 0 ? std::min(text.find(u'\t', start), text.size()) : text.size();
    DrawRun(dc, {place.x + positions[start], place.y}, text.substr(start, end - start), clip);
    start = end + 1;
  }
  // The first test also covers npos. Past it, underlined + 1 is a valid position, because the list
  // has one entry more than the text.
  if (line.underlined >= text.size() || !dc.canvas) return;
  const int32_t y = place.y + font.Metrics().ascent + LineThickness(font);
  dc.canvas->Fill({{place.x + positions[line.underlined], y, place.x + positions[line.underlined + 1],
                    y + LineThickness(font)}},
                  nullptr, {.kind = Brush::kSolid, .color = dc.state.text_color}, clip);
}

}  // namespace

int32_t DrawTextW(Handle context, const char16_t* text, int32_t length, Rect& rectangle, uint32_t flags) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return 0;
  const SizedFont& font = dc->Font();
  const TextMetrics& metrics = font.Metrics();
  uint32_t tab_distance = 8;
  if (flags & DT_TABSTOP) {
    if (flags >> 8 & 0xFF) tab_distance = flags >> 8 & 0xFF;
    // The distance shares its bits with flags: a distance of 4 is 0x400 and would be read as
    // DT_CALCRECT below. So these bits are cleared once the distance is taken.
    flags &= ~0xFF00u;
  }
  const int32_t tab = flags & DT_EXPANDTABS ? static_cast<int32_t>(tab_distance) * metrics.average_width : 0;

  const Rect area = dc->ToCanvas(rectangle);
  // Lines are broken and measured in canvas pixels; only results for the caller go back to logical
  // units.
  const std::vector<TextLine> lines = BreakLines(font, View(text, length), tab, area.Width(), flags);
  const int32_t height = static_cast<int32_t>(lines.size()) * metrics.height;
  const Mapping& mapping = dc->state.mapping;
  if (flags & DT_CALCRECT) {
    int32_t width = 0;
    for (const TextLine& line : lines) width = std::max(width, Positions(font, line.text, tab).back());
    // The left top corner stays, and right and bottom follow from the widest line and the number
    // of lines.
    rectangle.right = rectangle.left + mapping.WidthToLogical(width);
    rectangle.bottom = rectangle.top + mapping.HeightToLogical(height);
    return mapping.HeightToLogical(height);
  }

  Region clip = dc->Drawable();
  clip.Limit(area);
  int32_t y = area.top;
  if (flags & DT_SINGLELINE && flags & DT_VCENTER) y += (area.Height() - height) / 2;
  if (flags & DT_SINGLELINE && flags & DT_BOTTOM) y += area.Height() - height;
  for (const TextLine& line : lines) {
    // Negative when the line is wider than the area. A centred line then sticks out on both sides,
    // a right-aligned one on the left, and the clip cuts it.
    const int32_t room = area.Width() - Positions(font, line.text, tab).back();
    const int32_t x = flags & DT_CENTER ? room / 2 : flags & DT_RIGHT ? room : 0;
    DrawLineOfText(*dc, {area.left + x, y}, line, tab, clip);
    y += metrics.height;
  }
  return mapping.HeightToLogical(height);
}

// ---- The other calls

bool GetTextExtentPoint32W(Handle context, const char16_t* text, int32_t length, Point& size) {
  DeviceContext* dc = FindDeviceContext(context);
  // Null is accepted only with length 0, and a negative length is refused here, unlike in
  // DrawTextW.
  if (!dc || (!text && length != 0) || length < 0) return false;
  const SizedFont& font = dc->Font();
  size = {dc->state.mapping.WidthToLogical(font.Width(View(text, length))),
          dc->state.mapping.HeightToLogical(font.Metrics().height)};
  return true;
}

bool TextOutW(Handle context, int32_t x, int32_t y, const char16_t* text, int32_t length) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc || length < 0) return false;
  // The text goes straight to DrawRun, so "&", tabs and line breaks have no special meaning here.
  DrawRun(*dc, dc->ToCanvas(Point{x, y}), View(text, length), dc->Drawable());
  return true;
}

bool ExtTextOutW(Handle context, int32_t x, int32_t y, uint32_t options, const Rect* rectangle,
                 const char16_t* text, int32_t length, std::nullptr_t) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc || length < 0) return false;
  // The fill does not depend on the text, so a call with length 0 can serve just to paint a
  // rectangle. The text is not clipped to it.
  if (options & ETO_OPAQUE && rectangle)
    dc->Fill({dc->ToCanvas(*rectangle)}, nullptr,
             {.kind = Brush::kSolid, .color = dc->state.background_color});
  return length == 0 || TextOutW(context, x, y, text, length);
}

uint32_t SetTextColor(Handle context, uint32_t color) {
  DeviceContext* dc = FindDeviceContext(context);
  return dc ? std::exchange(dc->state.text_color, color) : kNoColor;
}
uint32_t SetBkColor(Handle context, uint32_t color) {
  DeviceContext* dc = FindDeviceContext(context);
  return dc ? std::exchange(dc->state.background_color, color) : kNoColor;
}
uint32_t GetBkColor(Handle context) {
  const DeviceContext* dc = FindDeviceContext(context);
  return dc ? dc->state.background_color : kNoColor;
}
int32_t SetBkMode(Handle context, int32_t mode) {
  DeviceContext* dc = FindDeviceContext(context);
  // The failure value 0 differs from both TRANSPARENT and OPAQUE.
  return dc ? std::exchange(dc->state.background_mode, mode) : 0;
}

}  // namespace platform
