// How large a screen shows what lies in units of 1/96 inch.
#pragma once

#include "platform/desktop/geometry.h"

namespace platform {

// Converts units to pixels. What touches in units does so in pixels, too.
struct Zoom {
  int32_t percent = 100;

  bool IsNone() const { return percent == 100; }
  int32_t Pixels(int32_t units) const {
    return IsNone() ? units : Quotient(int64_t{units} * percent + 50, 100);
  }
  Point Pixels(Point units) const { return {Pixels(units.x), Pixels(units.y)}; }
  Rect Pixels(const Rect& units) const {
    return {Pixels(units.left), Pixels(units.top), Pixels(units.right), Pixels(units.bottom)};
  }
  std::vector<Rect> Pixels(const Region& units) const {
    std::vector<Rect> parts = units.Parts();
    if (!IsNone())
      for (Rect& part : parts) part = Pixels(part);
    return parts;
  }
  // Returns the thickness of a line, which is the same wherever it lies. The rest of its units shows what is
  // below.
  int32_t Thickness(int32_t units) const { return units > 0 ? std::max(1, units * percent / 100) : 0; }
  // Returns the unit in which a pixel lies.
  int32_t Unit(int32_t pixel) const {
    return IsNone() ? pixel : Quotient(int64_t{pixel} * 100 + 49, percent);
  }
  Point Unit(Point pixel) const { return {Unit(pixel.x), Unit(pixel.y)}; }
  bool operator==(const Zoom&) const = default;

 private:
  static int32_t Quotient(int64_t number, int32_t divisor) {  // rounded down, also below 0
    return Bounded(number / divisor - (number % divisor < 0));
  }
};

}  // namespace platform
