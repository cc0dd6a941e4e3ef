// Icons: small pictures that let through what is behind them. Those of message boxes are drawn here.
#include <algorithm>
#include <cmath>

#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

// Draws icons as pictures and hands them out as handles. A picture from a caller or from the
// built-in drawings is moved into the table under the desktop lock, and its handle later leads
// back to it. The drawing functions look up picture and context, then blend the picture by its
// alpha into the context's canvas. Lookups return bare pointers that are used after the lock is
// released, which works only because entries stay in the table for good.
constinit HandleTable<Picture> icons{HandleKind::kIcon};  // none is ever removed

// ---- System icons: a white sign on a coloured disc or triangle, on a square of 32 units

struct Spot {
  double x, y;
};

// Finds the nearest point of the line between its two ends: `at` is how far along it lies, limited
// to 0..1. `length` is the squared length. With a at (16, 14), b at (16, 23) and p at (18, 25), 11
// * 9 / 81 is cut to 1, so the distance is taken from b: about 2.83. Equal ends would divide by
// zero and count as one point.
double DistanceToLine(Spot p, Spot a, Spot b) {
  const double width = b.x - a.x, height = b.y - a.y, length = width * width + height * height;
  const double at =
      length == 0 ? 0 : std::clamp(((p.x - a.x) * width + (p.y - a.y) * height) / length, 0.0, 1.0);
  return std::hypot(a.x + at * width - p.x, a.y + at * height - p.y);
}

bool IsInDisc(Spot p) { return std::hypot(p.x - 16, p.y - 16) <= 15; }

bool IsInTriangle(Spot p) {  // with round corners
  constexpr Spot kTop{16, 4}, kLeft{3, 27.5}, kRight{29, 27.5};
  // Grows evenly from 0 at the top to 13 at the base; halfway down, at y = 15.75, it is 6.5.
  const double half_width = (p.y - kTop.y) / (kLeft.y - kTop.y) * (kRight.x - kTop.x);
  if (p.y >= kTop.y && p.y <= kLeft.y && std::abs(p.x - kTop.x) <= half_width) return true;
  // Being within 2 units of a side also counts, which widens the triangle and rounds its corners.
  return std::min({DistanceToLine(p, kTop, kLeft), DistanceToLine(p, kTop, kRight),
                   DistanceToLine(p, kLeft, kRight)}) <= 2;
}

struct SystemIcon {
  uint32_t number;
  uint32_t color;  // as a pixel
  bool (*contains)(Spot);
  std::vector<std::vector<Spot>> sign;  // lines; a single spot is a dot
};

const std::vector<SystemIcon>& SystemIcons() {
  // Allocated once and never destroyed, so references to the rows hold until the process ends.
  static const auto& rows = *new std::vector<SystemIcon>{
      {IDI_HAND, 0xC93C37, IsInDisc, {{{11, 11}, {21, 21}}, {{21, 11}, {11, 21}}}},
      {IDI_QUESTION,
       0x2F6FB5,
       IsInDisc,
       {{{11.6, 12},
         {12.6, 9.4},
         {14.8, 8.1},
         {17.2, 8.1},
         {19.4, 9.4},
         {20.3, 12},
         {19.2, 14.4},
         {16.8, 16.3},
         {16, 18.7}},
        {{16, 23.6}}}},
      {IDI_EXCLAMATION, 0xE0A526, IsInTriangle, {{{16, 11.5}, {16, 19}}, {{16, 24.2}}}},
      {IDI_ASTERISK, 0x2F6FB5, IsInDisc, {{{16, 8.7}}, {{16, 14}, {16, 23}}}},
  };
  return rows;
}

bool IsInSign(const SystemIcon& icon, Spot p) {
  constexpr double kHalfLine = 1.7;
  for (const std::vector<Spot>& line : icon.sign)
    for (size_t i = 0; i < line.size(); ++i)
      if (DistanceToLine(p, line[i], line[std::min(i + 1, line.size() - 1)]) <= kHalfLine) return true;
  return false;
}

Picture DrawSystemIcon(const SystemIcon& icon) {
  constexpr int32_t kSize = 32, kSamples = 4;  // each pixel is looked at in 4 x 4 places
  constexpr uint32_t kAll = kSamples * kSamples;
  Picture picture{kSize, kSize, std::vector<uint32_t>(kSize * kSize)};
  for (int32_t i = 0; i < kSize * kSize; ++i) {
    uint32_t covered = 0, white = 0;
    for (int32_t sample = 0; sample < static_cast<int32_t>(kAll); ++sample) {
      // Samples lie in the middle of their sixteenth of the pixel, at 0.125, 0.375, 0.625 and
      // 0.875.
      const Spot p{i % kSize + (sample % kSamples + 0.5) / kSamples,
                   i / kSize + (sample / kSamples + 0.5) / kSamples};
      covered += icon.contains(p);
      white += IsInSign(icon, p);
    }
    // Only alpha tells how much of the pixel is covered: 8 of 16 samples give 127. The colour is
    // not scaled by it, because blending applies alpha later. With 4 white samples, a channel of
    // 55 becomes (55 * 12 + 255 * 4) / 16 = 105.
    uint32_t pixel = covered * 255 / kAll << 24;
    for (int shift = 0; shift < 24; shift += 8)
      pixel |= ((icon.color >> shift & 0xFF) * (kAll - white) + 255 * white) / kAll << shift;
    picture.pixels[i] = pixel;
  }
  return picture;
}

}  // namespace

Picture DrawProgramIcon() {
  constexpr int32_t kSize = 64;
  const Region all(Rect{0, 0, kSize, kSize});
  Surface icon(Picture{kSize, kSize, std::vector<uint32_t>(kSize * kSize)});
  const auto fill = [&](const Rect& area, uint32_t color, int32_t corner = 0) {
    icon.Fill({area, corner, corner}, nullptr, {.kind = Brush::kSolid, .color = color}, all);
  };
  // Later fills cover earlier ones, so the order runs from the plate to the sheet to the bars.
  fill({4, 6, 60, 58}, RGB(45, 55, 72), 14);
  fill({7, 19, 57, 55}, RGB(255, 255, 255), 8);
  for (int32_t top : {25, 35, 45}) {
    fill({12, top, 24, top + 5}, RGB(150, 156, 166));
    fill({28, top, 52, top + 5}, top == 25 ? RGB(37, 99, 235) : RGB(210, 216, 226));
  }
  return icon.Read(icon.Bounds());
}

Handle CreateIconFromPicture(Picture picture) {
  if (picture.pixels.empty()) return nullptr;
  auto icon = std::make_unique<Picture>(std::move(picture));
  DesktopLock lock;
  return icons.Add(std::move(icon));
}

Handle LoadSystemIcon(uint32_t number) {
  // The first call draws and registers all system icons; later calls return the same handles.
  static const auto& loaded = []() -> auto& {
    auto& made = *new std::map<uint32_t, Handle>;
    for (const SystemIcon& icon : SystemIcons())
      made[icon.number] = CreateIconFromPicture(DrawSystemIcon(icon));
    return made;
  }
  ();
  const auto found = loaded.find(number);
  return found == loaded.end() ? nullptr : found->second;
}

bool BlendPicture(Handle context, Point at, const Picture& picture) {
  const DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  const Rect place = dc->ToCanvas(Rect{at.x, at.y, at.x + picture.width, at.y + picture.height});
  // Nothing to draw on or nothing to draw still counts as success; only an unknown context gives
  // false.
  if (!dc->canvas || place.IsEmpty()) return true;
  dc->canvas->DrawPicture(place, picture, PictureMode::kBlend, dc->Drawable());
  dc->Note(DrawingCall::kCopy, place, kNoColor);
  return true;
}

const Picture* FindIcon(Handle icon) {
  DesktopLock lock;
  return icons.Find(icon);
}

bool DrawIcon(Handle context, int32_t x, int32_t y, Handle icon) {
  const Picture* picture = FindIcon(icon);
  return picture && BlendPicture(context, {x, y}, *picture);
}

void DrawSmallIcon(Handle context, Point at, Handle icon) {
  const Picture* picture = FindIcon(icon);
  const DeviceContext* dc = FindDeviceContext(context);
  if (!picture || !dc || !dc->canvas) return;
  // Stretches or shrinks the picture to the small square, whatever its own size.
  dc->canvas->DrawPicture(dc->ToCanvas(AreaAt(at.x, at.y, kSmallIcon, kSmallIcon)), *picture,
                          PictureMode::kBlend, dc->Drawable());
}

}  // namespace platform
