// Drawing on pixels. Everything is made of spans: pieces of one line that lie in the shape and in the
// clipping.
#include <cmath>

#include "platform/desktop/drawing/drawing.h"
#include "platform/process.h"

namespace platform {
namespace {

// Puts `amount` of 255 parts of a colour over a pixel.
uint32_t Blend(uint32_t pixel, uint32_t color, uint32_t amount) {
  // The result is opaque whatever alpha the pixel or the colour had.
  uint32_t blended = 0xFF000000;
  for (int shift = 0; shift < 24; shift += 8) {
    const uint32_t sum = (pixel >> shift & 0xFF) * (255 - amount) + (color >> shift & 0xFF) * amount;
    // Adding 127 rounds to the nearest. A channel of 100 under 200 with amount 64 gives (19100 +
    // 12800 + 127) / 255 = 125.
    blended |= (sum + 127) / 255 << shift;
  }
  return blended;
}

// The two lines or columns of a smaller picture between which one of a larger picture lies, and how near that
// is to the second.
struct Between {
  int32_t first, second;
  uint32_t share;  // out of 256; 0 is at the first

  Between(int32_t at, int32_t size, int32_t smaller) {
    // Compares the middles of pixels, in 256ths of a small pixel. Going from 2 to 4 pixels, the
    // places are -64, 64, 192 and 320, limited to 0..256. So pixel 1 takes a quarter of the second
    // one, and the outer two are plain copies of the ends.
    const int64_t place = std::clamp<int64_t>((2 * at + 1) * int64_t{smaller} * 128 / size - 128, 0,
                                              int64_t{256} * (smaller - 1));
    first = static_cast<int32_t>(place / 256);
    // At the far edge both are the last pixel, so nothing is read past it.
    second = std::min(first + 1, smaller - 1);
    share = static_cast<uint32_t>(place % 256);
  }
};

// Enlarges a picture smoothly. Pixels that cannot be seen give no colour. `alpha_bits` are added to each
// pixel.
Picture Enlarged(const Picture& picture, int32_t width, int32_t height, uint32_t alpha_bits) {
  Picture enlarged{width, height, std::vector<uint32_t>(size_t(width) * height)};
  for (int32_t y = 0; y < height; ++y) {
    const Between rows(y, height, picture.height);
    for (int32_t x = 0; x < width; ++x) {
      const Between columns(x, width, picture.width);
      uint32_t alpha = 0, colors[3] = {};
      const auto add = [&](int32_t row, int32_t column, uint32_t share) {
        const uint32_t pixel = picture.pixels[size_t(row) * picture.width + column] | alpha_bits;
        // Weighting by alpha keeps the colour of transparent pixels out of the mix. The four
        // shares add up to 65536, so a colour sum is at most 255 * 255 * 65536, which just fits in
        // 32 bits; larger shares would overflow.
        const uint32_t amount = (pixel >> 24) * share;
        alpha += amount;
        for (int i = 0; i < 3; ++i) colors[i] += (pixel >> 8 * i & 0xFF) * amount;
      };
      add(rows.first, columns.first, (256 - rows.share) * (256 - columns.share));
      add(rows.first, columns.second, (256 - rows.share) * columns.share);
      add(rows.second, columns.first, rows.share * (256 - columns.share));
      add(rows.second, columns.second, rows.share * columns.share);
      uint32_t& pixel = enlarged.pixels[size_t(y) * width + x];
      // Alpha is the weighted mean; dividing the colours by the alpha sum undoes their weights.
      // One opaque red pixel among three transparent ones, in equal shares, gives alpha 63 but
      // still full red. If all four are transparent, the loop is skipped and no division by zero
      // occurs.
      pixel = alpha >> 16 << 24;
      for (int i = 0; i < 3 && alpha > 0; ++i) pixel |= colors[i] / alpha << 8 * i;
    }
  }
  return enlarged;
}

// Lines of a hatch are 8 pixels apart and run on from one area to the next.
bool IsHatchLine(int32_t hatch, int32_t x, int32_t y) {
  // Uses positions on the surface, not in the area, which is what lets neighbouring areas join up.
  return (x + y) % 8 == 0 || (hatch == HS_DIAGCROSS && (x - y) % 8 == 0);
}

// Calls visit(x, y, count) for each piece of the shape without the hole that lies in one of the parts.
template <class Visitor>
void ForEachSpan(const Shape& shape, const Shape* hole, const std::vector<Rect>& parts, Visitor visit) {
  // Cuts a piece to the part being painted and drops it if nothing is left.
  auto visit_piece = [&](int32_t left, int32_t right, int32_t y, const Rect& area) {
    left = std::max(left, area.left);
    right = std::min(right, area.right);
    if (left < right) visit(left, y, right - left);
  };
  for (const Rect& part : parts) {
    // A pixel that lies in two parts would be visited twice. Inverting depends on parts that do
    // not overlap, as a second change would undo the first.
    const Rect area = Intersection(part, shape.box);
    for (int32_t y = area.top; y < area.bottom; ++y) {
      const Rect line = shape.Line(y);
      const Rect gap = hole ? hole->Line(y) : Rect{};
      // Without a hole on this line there is one piece, otherwise one on each side of it.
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
  // Measures from the middle of the line to the nearer of top and bottom. `corner_height` is the
  // full height of the corner's ellipse, so in half pixels it equals the radius. With corners of 8
  // x 8 the first three lines are inset by 2, 1 and 0.
  const int32_t from_edge = 2 * std::min(y - box.top, box.bottom - 1 - y) + 1;  // in half pixels
  int32_t inset = 0;
  // A corner height of 0 never gets in here, so the division below is never by zero.
  if (from_edge < corner_height) {
    const double height = 1 - from_edge / static_cast<double>(corner_height);  // 1 at the edge
    inset = static_cast<int32_t>(std::lround(corner_width / 2.0 * (1 - std::sqrt(1 - height * height))));
  }
  return {box.left + inset, y, box.right - inset, y + 1};
}

static Picture WhitePicture(Point size) {
  return {size.x, size.y, std::vector<uint32_t>(size_t(size.x) * size.y, ToPixel(RGB(255, 255, 255)))};
}

// `bounds_` counts in units while `picture_` holds pixels. The zoom has to be initialized before
// the picture, whose size depends on it.
Surface::Surface(int32_t width, int32_t height)
    : zoom_(ScreenZoom()),
      bounds_{0, 0, width, height},
      picture_(WhitePicture(zoom_.Pixels(Point{width, height}))) {}

std::vector<Rect> Surface::InPixels(const Region& clip) const {
  Region inside = clip;
  // Limiting the clip to the surface first is what allows the span functions to index the pixels
  // without checks of their own.
  inside.Limit(bounds_);
  return zoom_.Pixels(inside);
}

// Converts a shape to pixels. One that is a unit wide and longer than any sign is a line, which has the same
// thickness everywhere.
Shape Surface::InPixels(const Shape& shape) const {
  constexpr int32_t kShortestLine = 16;
  const int32_t width = shape.box.Width(), height = shape.box.Height();
  Shape enlarged{zoom_.Pixels(shape.box), zoom_.Pixels(shape.corner_width),
                 zoom_.Pixels(shape.corner_height)};
  // The far edge is set anew from the near one, so that rounding at different positions cannot
  // make equal lines differ in thickness.
  if (width == 1 && height >= kShortestLine) enlarged.box.right = enlarged.box.left + zoom_.Thickness(1);
  if (height == 1 && width >= kShortestLine) enlarged.box.bottom = enlarged.box.top + zoom_.Thickness(1);
  return enlarged;
}

Picture Surface::Read(const Rect& area) const {
  const Rect pixels = zoom_.Pixels(area);
  // Parts of the area that lie outside the surface stay white.
  Picture result = WhitePicture({pixels.Width(), pixels.Height()});
  CopyTo(result, pixels, {});
  return result;
}

void Surface::CopyTo(Picture& target, const Rect& area, Point place) const {
  // Adding (dx, dy) leads from the surface to the target. With area.left = 10 and place.x = 3, dx
  // is -7 and column 10 goes to column 3. The target's bounds are moved the other way, so that all
  // three rectangles are intersected in the surface's pixels.
  const int32_t dx = place.x - area.left, dy = place.y - area.top;
  const Rect part = Intersection(Intersection(area, PixelBounds()),
                                 Rect{0, 0, target.width, target.height}.MovedBy(-dx, -dy));
  std::lock_guard lock(mutex_);
  for (int32_t y = part.top; y < part.bottom; ++y)
    std::copy_n(&picture_.pixels[size_t(y) * picture_.width + part.left], part.Width(),
                &target.pixels[size_t(y + dy) * target.width + part.left + dx]);
}

// Calls change(pixels, x, y, count) for every span concerned. The shapes count in pixels already.
template <class Change>
void Surface::ChangeSpans(const Shape& shape, const Shape* hole, const Region& clip, Change change) {
  const std::vector<Rect> inside = InPixels(clip);
  // The lock is held through all spans, so other threads that take it see the shape either
  // untouched or complete; `change` runs under it.
  std::lock_guard lock(mutex_);
  ForEachSpan(shape, hole, inside, [&](int32_t x, int32_t y, int32_t count) {
    change(&picture_.pixels[size_t(y) * picture_.width + x], x, y, count);
  });
}

// Calls change(pixel, x, y) for every pixel concerned.
template <class Change>
void Surface::ChangePixels(const Shape& shape, const Shape* hole, const Region& clip, Change change) {
  ChangeSpans(shape, hole, clip, [&](uint32_t* pixels, int32_t x, int32_t y, int32_t count) {
    for (int32_t i = 0; i < count; ++i) change(pixels[i], x + i, y);
  });
}

void Surface::Fill(const Shape& area, const Shape* area_left_out, const Brush& brush, const Region& clip) {
  const Shape shape = InPixels(area);
  // Declared out here because `hole` points to it during the drawing below.
  Shape inside;  // as far from the shape's edge as a line is thick
  const Shape* hole = area_left_out ? &inside : nullptr;
  // Only the left and top distances of the shape left out are used, not its size. Scaling both
  // shapes separately could round the border to different widths on opposite sides.
  if (hole)
    inside = shape.Shrunk(zoom_.Thickness(area_left_out->box.left - area.box.left),
                          zoom_.Thickness(area_left_out->box.top - area.box.top));
  const uint32_t color = ToPixel(brush.color);
  // A brush of any other kind paints nothing.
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
  // Also keeps the differences below within 65536, and with them the number of steps.
  for (int32_t* value : {&from.x, &from.y, &to.x, &to.y}) *value = std::clamp(*value, -kLimit, kLimit);
  const int32_t width = to.x - from.x, height = to.y - from.y,
                steps = std::max(std::abs(width), std::abs(height));
  const Brush brush{.kind = Brush::kSolid, .color = color};
  // Dots in a row or in a column are filled at once.
  Rect dots;
  // Steps along the longer side and stops before `to`, which is not drawn itself. A line of no
  // length takes no step and leaves `dots` empty, so the last fill paints nothing.
  for (int32_t i = 0; i < steps; ++i) {
    const int32_t x = from.x + MulDiv(width, i, steps), y = from.y + MulDiv(height, i, steps);
    const Rect dot{x, y, x + pen.x, y + pen.y};
    // A dot in the same row or column as the group extends it; any other one fills the group and
    // starts a new one. From (0, 0) to (100, 0) with a pen of 1 x 1 there are 100 dots but a
    // single fill, 100 units wide.
    if (i > 0 && (dot.top == dots.top || dot.left == dots.left)) {
      dots = {std::min(dots.left, dot.left), std::min(dots.top, dot.top), std::max(dots.right, dot.right),
              std::max(dots.bottom, dot.bottom)};
      continue;
    }
    Fill({dots}, nullptr, brush, clip);
    dots = dot;
  }
  // The last group has not been filled inside the loop.
  Fill({dots}, nullptr, brush, clip);
}

void Surface::Invert(const Rect& area, const Region& clip) {
  ChangePixels({zoom_.Pixels(area)}, nullptr, clip,
               [](uint32_t& pixel, int32_t, int32_t) { pixel ^= 0xFFFFFF; });
}

void Surface::InvertBorder(const Rect& area, const Region& clip) {
  const int32_t dot = zoom_.Thickness(1);
  const Shape outside{zoom_.Pixels(area)}, inside = outside.Shrunk(dot, dot);
  ChangePixels(outside, &inside, clip, [=](uint32_t& pixel, int32_t x, int32_t y) {
    // Makes a chequered border of squares as large as a thin line is thick. With a thickness of 2,
    // pixels 0 and 1 of row 0 are flipped, 2 and 3 are not. The pattern hangs on surface
    // positions, so a second call with the same area and clip removes it.
    if ((x / dot + y / dot) % 2 == 0) pixel ^= 0xFFFFFF;
  });
}

void Surface::DrawPicture(const Rect& area, const Picture& original, PictureMode mode, const Region& clip) {
  const Rect place = zoom_.Pixels(area), shown = Intersection(place, PixelBounds());
  if (shown.IsEmpty() || original.pixels.empty()) return;
  Picture enlarged;
  // Smooth enlargement is for zoomed screens only. Masks for kAnd are left out, since mixed values
  // would no longer be a clean mask.
  if (!zoom_.IsNone() && mode != PictureMode::kAnd && place.Width() > original.width &&
      IsPictureSize(place.Width(), place.Height()))
    enlarged = Enlarged(original, place.Width(), place.Height(), mode == PictureMode::kCopy ? 0xFF000000 : 0);
  const Picture& picture = enlarged.pixels.empty() ? original : enlarged;
  // The source column for each visible column, worked out once for all rows. With a picture 32
  // wide on a place 64 wide, the fourth column takes 3 * 32 / 64 = 1. The table covers just the
  // visible part, as the place itself may be far larger.
  std::vector<int32_t> columns(shown.Width());
  for (int32_t x = shown.left; x < shown.right; ++x)
    columns[x - shown.left] = static_cast<int32_t>(int64_t{x - place.left} * picture.width / place.Width());
  ChangeSpans({place}, nullptr, clip, [&](uint32_t* pixels, int32_t x, int32_t y, int32_t count) {
    const int64_t row = int64_t{y - place.top} * picture.height / place.Height();
    const uint32_t* source = &picture.pixels[row * picture.width];
    // At equal width the columns match one to one, so a row is copied without the table.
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
  // The clip is cut to the place first; from there on only whole pixels are moved, without
  // scaling.
  inside.Limit(place);
  const Point source = zoom_.Pixels(from), target = zoom_.Pixels(Point{place.left, place.top});
  const int32_t dx = target.x - source.x, dy = target.y - source.y;
  // The other surface's bounds as seen from this one, so that no pixel is read outside it.
  const Rect there = other.PixelBounds().MovedBy(dx, dy);
  // Takes both locks without a deadlock when two threads copy in opposite directions. `other` has
  // to be a different surface, as one lock cannot be taken twice here.
  std::scoped_lock lock(mutex_, other.mutex_);
  for (const Rect& shown : InPixels(inside)) {
    const Rect part = Intersection(shown, there);
    for (int32_t y = part.top; y < part.bottom; ++y)
      std::copy_n(&other.picture_.pixels[size_t(y - dy) * other.picture_.width + (part.left - dx)],
                  part.Width(), &picture_.pixels[size_t(y) * picture_.width + part.left]);
  }
}

namespace {

// Returns where the letters of a run begin, in pixels from its left. Words begin where they do in units;
// inside them the letters follow each other as the finer pixels allow.
std::vector<int32_t> LetterPlaces(const TextRun& run, Zoom zoom) {
  // `units` comes from the font that measures in units, `fine` from the one whose letters are
  // drawn. Both walk the same text, so their indexes match.
  std::vector<int32_t> units, fine;
  int32_t unit = 0, pixel = 0;
  run.font.ForEachCharacter(run.text, [&](char32_t, int32_t advance) {
    units.push_back(unit);
    unit += advance;
  });
  // One entry more than there are characters, so that the end of the last word can be looked up
  // too.
  units.push_back(unit);
  std::vector<bool> ends_word;
  run.letters.ForEachCharacter(run.text, [&](char32_t character, int32_t advance) {
    fine.push_back(pixel);
    ends_word.push_back(character == u' ');
    pixel += advance;
  });
  fine.push_back(pixel);
  std::vector<int32_t> places(fine.size());
  for (size_t start = 0, end; start < ends_word.size(); start = end) {
    // A word takes its closing space along: "ab cd" splits into 0..3 and 3..5.
    for (end = start + 1; end < ends_word.size() && !ends_word[end - 1];) ++end;
    const int32_t left = zoom.Pixels(units[start]), width = zoom.Pixels(units[end]) - left;
    // At least 1, because a word whose letters have no width would divide by zero.
    const int32_t wanted = std::max(1, fine[end] - fine[start]);
    // Squeezes or stretches the word into its room. With left = 30, a room of 40 and letters 50
    // wide in all, the letter at 25 goes to 30 + 25 * 40 / 50 = 50.
    for (size_t i = start; i < end; ++i) places[i] = left + MulDiv(fine[i] - fine[start], width, wanted);
  }
  return places;
}

}  // namespace

void Surface::DrawText(const TextRun& run, const Region& clip) {
  const uint32_t color = ToPixel(run.color);
  const std::vector<Rect> inside = InPixels(clip);
  // Without zoom the list stays empty, and the letters follow each other by their own advances.
  const std::vector<int32_t> places = zoom_.IsNone() ? std::vector<int32_t>() : LetterPlaces(run, zoom_);
  const Point start = zoom_.Pixels(run.place);
  const int32_t base_line = zoom_.Pixels(run.place.y + run.font.Metrics().ascent);
  // Aligns the letters by the base line, as the two fonts may differ in ascent. With the base line
  // at pixel 44 and an ascent of 25, the images hang from row 19.
  const int32_t top = base_line - run.letters.Metrics().ascent;
  int32_t x = start.x;
  size_t index = 0;
  std::lock_guard lock(mutex_);
  run.letters.ForEachCharacter(run.text, [&](char32_t character, int32_t advance) {
    // Counts on before the early return below, so characters without an image still use up their
    // place.
    if (!places.empty()) x = start.x + places[index++];
    const GlyphImage& image = run.letters.Image(character);
    const Rect place = image.place.MovedBy(x, top);
    x += advance;
    if (place.IsEmpty()) return;
    ForEachSpan({place}, nullptr, inside, [&](int32_t left, int32_t y, int32_t count) {
      // Coverage holds one byte a pixel in rows as wide as the image. The offset skips what the
      // clip cuts off at the top and left.
      const uint8_t* amounts = &image.coverage[size_t(y - place.top) * place.Width() + (left - place.left)];
      uint32_t* pixels = &picture_.pixels[size_t(y) * picture_.width + left];
      for (int32_t i = 0; i < count; ++i)
        if (amounts[i]) pixels[i] = Blend(pixels[i], color, amounts[i]);
    });
  });
}

}  // namespace platform
