// Drawing on pixels. Everything is made of spans: pieces of one line that lie in the shape and in the
// clipping.
#include <cmath>

#include "platform/desktop/drawing/drawing.h"
#include "platform/process.h"

namespace platform {
namespace {

// `amount` of 255 parts of a colour over a pixel.
uint32_t Blend(uint32_t pixel, uint32_t color, uint32_t amount) {
  uint32_t blended = 0xFF000000;
  for (int shift = 0; shift < 24; shift += 8) {
    const uint32_t sum = (pixel >> shift & 0xFF) * (255 - amount) + (color >> shift & 0xFF) * amount;
    blended |= (sum + 127) / 255 << shift;
  }
  return blended;
}

// Lines of a hatch are 8 pixels apart and run on from one area to the next.
bool IsHatchLine(int32_t hatch, int32_t x, int32_t y) {
  return (x + y) % 8 == 0 || (hatch == HS_DIAGCROSS && (x - y) % 8 == 0);
}

// Calls visit(x, y, count) for each piece of the shape without the hole that lies in the clipping.
template <class Visitor>
void ForEachSpan(const Shape& shape, const Shape* hole, const Region& clip, Visitor visit) {
  auto visit_piece = [&](int32_t left, int32_t right, int32_t y, const Rect& area) {
    left = std::max(left, area.left);
    right = std::min(right, area.right);
    if (left < right) visit(left, y, right - left);
  };
  for (const Rect& part : clip.Parts()) {
    const Rect area = Intersection(part, shape.box);
    for (int32_t y = area.top; y < area.bottom; ++y) {
      const Rect line = shape.Line(y);
      const Rect gap = hole ? hole->Line(y) : Rect{};
      if (gap.IsEmpty()) {
        visit_piece(line.left, line.right, y, area);
      } else {
        visit_piece(line.left, gap.left, y, area);
        visit_piece(gap.right, line.right, y, area);
      }
    }
  }
}

}  // namespace

Rect Shape::Line(int32_t y) const {
  if (box.IsEmpty() || y < box.top || y >= box.bottom) return {};
  const int32_t from_edge = 2 * std::min(y - box.top, box.bottom - 1 - y) + 1;  // in half pixels
  int32_t inset = 0;
  if (from_edge < corner_height) {
    const double height = 1 - from_edge / static_cast<double>(corner_height);  // 1 at the edge
    inset = static_cast<int32_t>(std::lround(corner_width / 2.0 * (1 - std::sqrt(1 - height * height))));
  }
  return {box.left + inset, y, box.right - inset, y + 1};
}

Surface::Surface(int32_t width, int32_t height)
    : Surface(Picture{width, height,
                      std::vector<uint32_t>(size_t(width) * height, ToPixel(RGB(255, 255, 255)))}) {}

Picture Surface::Read(const Rect& area) const {
  Picture result{area.Width(), area.Height(),
                 std::vector<uint32_t>(size_t(area.Width()) * area.Height(), ToPixel(RGB(255, 255, 255)))};
  const Rect inside = Intersection(area, Bounds());
  std::lock_guard lock(mutex_);
  for (int32_t y = inside.top; y < inside.bottom; ++y)
    std::copy_n(&picture_.pixels[size_t(y) * Width() + inside.left], inside.Width(),
                &result.pixels[size_t(y - area.top) * result.width + (inside.left - area.left)]);
  return result;
}

void Surface::CopyTo(Picture& target, const Rect& area, Point place) const {
  const int32_t dx = place.x - area.left, dy = place.y - area.top;
  const Rect part =
      Intersection(Intersection(area, Bounds()), Rect{0, 0, target.width, target.height}.MovedBy(-dx, -dy));
  std::lock_guard lock(mutex_);
  for (int32_t y = part.top; y < part.bottom; ++y)
    std::copy_n(&picture_.pixels[size_t(y) * Width() + part.left], part.Width(),
                &target.pixels[size_t(y + dy) * target.width + part.left + dx]);
}

// Calls change(pixels, x, y, count) for every span concerned.
template <class Change>
void Surface::ChangeSpans(const Shape& shape, const Shape* hole, const Region& clip, Change change) {
  Region inside = clip;
  inside.Limit(Bounds());
  std::lock_guard lock(mutex_);
  ForEachSpan(shape, hole, inside, [&](int32_t x, int32_t y, int32_t count) {
    change(&picture_.pixels[size_t(y) * Width() + x], x, y, count);
  });
}

// Calls change(pixel, x, y) for every pixel concerned.
template <class Change>
void Surface::ChangePixels(const Shape& shape, const Shape* hole, const Region& clip, Change change) {
  ChangeSpans(shape, hole, clip, [&](uint32_t* pixels, int32_t x, int32_t y, int32_t count) {
    for (int32_t i = 0; i < count; ++i) change(pixels[i], x + i, y);
  });
}

void Surface::Fill(const Shape& shape, const Shape* hole, const Brush& brush, const Region& clip) {
  const uint32_t color = ToPixel(brush.color);
  if (brush.kind == Brush::kSolid) {
    ChangePixels(shape, hole, clip, [&](uint32_t& pixel, int32_t, int32_t) { pixel = color; });
  } else if (brush.kind == Brush::kHatch) {
    const uint32_t background = ToPixel(brush.background);
    ChangePixels(shape, hole, clip, [&](uint32_t& pixel, int32_t x, int32_t y) {
      if (IsHatchLine(brush.hatch, x, y))
        pixel = color;
      else if (brush.background != kNoColor)
        pixel = background;
    });
  }
}

void Surface::DrawLine(Point from, Point to, Point pen, uint32_t color, const Region& clip) {
  constexpr int32_t kLimit = 1 << 15;  // far beyond any screen; keeps a wild line short
  for (int32_t* value : {&from.x, &from.y, &to.x, &to.y}) *value = std::clamp(*value, -kLimit, kLimit);
  const int32_t width = to.x - from.x, height = to.y - from.y,
                steps = std::max(std::abs(width), std::abs(height));
  const Brush brush{.kind = Brush::kSolid, .color = color};
  // Dots in a row or in a column are filled at once.
  Rect dots;
  for (int32_t i = 0; i < steps; ++i) {
    const int32_t x = from.x + MulDiv(width, i, steps), y = from.y + MulDiv(height, i, steps);
    const Rect dot{x, y, x + pen.x, y + pen.y};
    if (i > 0 && (dot.top == dots.top || dot.left == dots.left)) {
      dots = {std::min(dots.left, dot.left), std::min(dots.top, dot.top), std::max(dots.right, dot.right),
              std::max(dots.bottom, dot.bottom)};
      continue;
    }
    Fill({dots}, nullptr, brush, clip);
    dots = dot;
  }
  Fill({dots}, nullptr, brush, clip);
}

void Surface::Invert(const Rect& area, const Region& clip) {
  ChangePixels({area}, nullptr, clip, [](uint32_t& pixel, int32_t, int32_t) { pixel ^= 0xFFFFFF; });
}

void Surface::InvertBorder(const Rect& area, const Region& clip) {
  const Shape inside = Shape{area}.Shrunk(1, 1);
  ChangePixels({area}, &inside, clip, [](uint32_t& pixel, int32_t x, int32_t y) {
    if ((x + y) % 2 == 0) pixel ^= 0xFFFFFF;
  });
}

void Surface::DrawPicture(const Rect& place, const Picture& picture, PictureMode mode, const Region& clip) {
  const Rect shown = Intersection(place, Bounds());
  if (shown.IsEmpty() || picture.pixels.empty()) return;
  std::vector<int32_t> columns(shown.Width());
  for (int32_t x = shown.left; x < shown.right; ++x)
    columns[x - shown.left] = static_cast<int32_t>(int64_t{x - place.left} * picture.width / place.Width());
  ChangeSpans({place}, nullptr, clip, [&](uint32_t* pixels, int32_t x, int32_t y, int32_t count) {
    const int64_t row = int64_t{y - place.top} * picture.height / place.Height();
    const uint32_t* source = &picture.pixels[row * picture.width];
    if (mode == PictureMode::kCopy && picture.width == place.Width()) {
      std::transform(source + (x - place.left), source + (x - place.left) + count, pixels,
                     [](uint32_t pixel) { return pixel | 0xFF000000; });
      return;
    }
    const int32_t* column = &columns[x - shown.left];
    for (int32_t i = 0; i < count; ++i) {
      const uint32_t pixel = source[column[i]];
      if (mode == PictureMode::kCopy)
        pixels[i] = pixel | 0xFF000000;
      else if (mode == PictureMode::kAnd)
        pixels[i] &= pixel | 0xFF000000;
      else
        pixels[i] = Blend(pixels[i], pixel, pixel >> 24);
    }
  });
}

void Surface::CopyFrom(const Surface& other, Point from, const Rect& place, const Region& clip) {
  Region inside = clip;
  inside.Limit(Intersection(place, Bounds()));
  inside.Limit(other.Bounds().MovedBy(place.left - from.x, place.top - from.y));
  std::scoped_lock lock(mutex_, other.mutex_);
  for (const Rect& part : inside.Parts())
    for (int32_t y = part.top; y < part.bottom; ++y) {
      const size_t source =
          size_t(y - place.top + from.y) * other.Width() + (part.left - place.left + from.x);
      std::copy_n(&other.picture_.pixels[source], part.Width(),
                  &picture_.pixels[size_t(y) * Width() + part.left]);
    }
}

void Surface::DrawText(const TextRun& run, const Region& clip) {
  const uint32_t color = ToPixel(run.color);
  Region inside = clip;
  inside.Limit(Bounds());
  int32_t x = run.place.x;
  std::lock_guard lock(mutex_);
  run.font.ForEachCharacter(run.text, [&](char32_t character, int32_t advance) {
    const GlyphImage& image = run.font.Image(character);
    const Rect place = image.place.MovedBy(x, run.place.y);
    x += advance;
    if (place.IsEmpty()) return;
    ForEachSpan({place}, nullptr, inside, [&](int32_t left, int32_t y, int32_t count) {
      const uint8_t* amounts = &image.coverage[size_t(y - place.top) * place.Width() + (left - place.left)];
      uint32_t* pixels = &picture_.pixels[size_t(y) * Width() + left];
      for (int32_t i = 0; i < count; ++i)
        if (amounts[i]) pixels[i] = Blend(pixels[i], color, amounts[i]);
    });
  });
}

}  // namespace platform
