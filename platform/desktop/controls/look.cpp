/*
 * Colours, areas and small signs from which the controls are drawn. The colour functions ask
 * GetSysColor at each call and keep nothing, so a changed system colour shows at the next drawing.
 * Fill and Text put back the context state they change. ButtonFace lays a Frame over the edge of a
 * Fill, while arrows and bit signs are built as pictures and blended into the middle of their
 * area.
 */
#include "platform/desktop/controls/look.h"

#include "platform/desktop/drawing/drawing.h"

namespace platform::look {

// Mixes the three colour bytes one by one and leaves the top byte zero. The percentage must lie in
// 0 to 100, as the sum is unsigned. With 55 percent, bytes 240 and 160 give (240 * 45 + 160 * 55)
// / 100 = 196.
uint32_t Mix(uint32_t color, uint32_t other, int32_t percent_of_other) {
  uint32_t mixed = 0;
  for (int shift = 0; shift < 24; shift += 8) {
    const uint32_t from = color >> shift & 0xFF, to = other >> shift & 0xFF;
    mixed |= (from * (100 - percent_of_other) + to * percent_of_other) / 100 << shift;
  }
  return mixed;
}

uint32_t Outline() { return GetSysColor(COLOR_BTNSHADOW); }
uint32_t Separator() { return Mix(GetSysColor(COLOR_BTNFACE), Outline(), 55); }
uint32_t LightFace() { return Mix(GetSysColor(COLOR_BTNFACE), GetSysColor(COLOR_BTNHIGHLIGHT), 70); }
// LightFace() is itself 70 percent highlight, so about 21 percent of the highlight arrives here.
uint32_t DisabledFace() { return Mix(GetSysColor(COLOR_BTNFACE), LightFace(), 30); }
uint32_t IdleSelection() { return Mix(GetSysColor(COLOR_WINDOW), GetSysColor(COLOR_HIGHLIGHT), 18); }

Handle AskBackground(Handle control, Handle context, uint32_t message) {
  // The default answer comes first, so that colours the parent sets in the context are the last
  // and stay. Its brush serves when the parent returns 0.
  const int64_t usual = DefWindowProcW(control, message, AsNumber(context), AsNumber(control));
  const int64_t wished = SendMessageW(GetParent(control), message, AsNumber(context), AsNumber(control));
  return AsHandle(wished ? wished : usual);
}

void Fill(Handle context, const Rect& area, uint32_t color) {
  const uint32_t former = SetBkColor(context, color);
  // Without any characters, ETO_OPAQUE just paints the rectangle in the background colour, so no
  // brush has to be made.
  ExtTextOutW(context, 0, 0, ETO_OPAQUE, &area, nullptr, 0, nullptr);
  SetBkColor(context, former);
}

void Frame(Handle context, const Rect& area, uint32_t color, int32_t thickness) {
  const DeviceContext* dc = FindDeviceContext(context);
  if (!dc || area.IsEmpty()) return;
  // Only the ring between the two shapes is filled; what the area already shows inside it stays.
  const Shape outside{dc->ToCanvas(area)}, inside = outside.Shrunk(thickness, thickness);
  dc->Fill(outside, &inside, {.kind = Brush::kSolid, .color = color});
}

void ButtonFace(Handle context, const Rect& area, State state) {
  const uint32_t accent = GetSysColor(COLOR_HIGHLIGHT);
  if (!state.is_enabled) {
    Fill(context, area, DisabledFace());
    Frame(context, area, Separator());
    return;
  }
  Fill(context, area, state.is_pressed ? Mix(LightFace(), accent, 20) : LightFace());
  // A pressed button takes the accent too, but only the default one gets the thicker frame.
  Frame(context, area, state.is_default || state.is_pressed ? accent : Outline(), state.is_default ? 2 : 1);
}

void Text(Handle context, std::u16string_view text, Rect area, uint32_t flags, bool is_enabled) {
  const int32_t former_mode = SetBkMode(context, TRANSPARENT);
  const uint32_t former_color = is_enabled ? 0 : SetTextColor(context, Ink(false));
  DrawTextW(context, text.data(), static_cast<int32_t>(text.size()), area, flags);
  if (!is_enabled) SetTextColor(context, former_color);
  SetBkMode(context, former_mode);
}

void Arrow(Handle context, const Rect& area, Direction direction, uint32_t color) {
  constexpr int32_t kHeight = 4, kWidth = 2 * kHeight - 1;
  const bool is_vertical = direction == Direction::kUp || direction == Direction::kDown;
  const bool to_end = direction == Direction::kDown || direction == Direction::kRight;
  const Point size = is_vertical ? Point{kWidth, kHeight} : Point{kHeight, kWidth};
  Picture picture{size.x, size.y, std::vector<uint32_t>(kWidth * kHeight)};
  for (int32_t y = 0; y < size.y; ++y)
    for (int32_t x = 0; x < size.x; ++x) {
      const int32_t along = is_vertical ? y : x, across = (is_vertical ? x : y) - kWidth / 2;
      // Pointing down, the rows have 7, 5, 3 and 1 pixels, as abs(across) may reach 3 - along;
      // pointing up, the limit is along itself and the order turns round.
      if (std::abs(across) <= (to_end ? kHeight - 1 - along : along))
        picture.pixels[y * size.x + x] = ToPixel(color);
    }
  BlendPicture(context,
               {area.left + area.Width() / 2 - size.x / 2, area.top + area.Height() / 2 - size.y / 2},
               picture);
}

void CheckMark(Handle context, const Rect& area, uint32_t color) {
  static constexpr uint16_t kRows[] = {0b000000000, 0b000000011, 0b000000111, 0b000001110, 0b110011100,
                                       0b111111000, 0b011110000, 0b001100000, 0b000000000};
  Sign(context, area, kRows, color);
}

// The number of rows is also the width, and the highest of that many bits is the leftmost pixel:
// of 9 rows, 0b000000011 sets x = 7 and 8. The 16-bit rows limit a sign to 16 x 16.
void Sign(Handle context, const Rect& area, std::span<const uint16_t> rows, uint32_t color) {
  const auto size = static_cast<int32_t>(rows.size());
  const int32_t left = area.left + (area.Width() - size) / 2, top = area.top + (area.Height() - size) / 2;
  Picture picture{size, size, std::vector<uint32_t>(rows.size() * rows.size())};
  for (int32_t y = 0; y < size; ++y)
    for (int32_t x = 0; x < size; ++x)
      if (rows[y] >> (size - 1 - x) & 1) picture.pixels[y * size + x] = ToPixel(color);
  BlendPicture(context, {left, top}, picture);
}

}  // namespace platform::look
