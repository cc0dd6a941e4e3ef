// Measures texts in a font, as the screen would show them. Null stands for the system font.
#pragma once

#include "platform/desktop/graphics.h"

namespace platform {

class TextMeasure {
 public:
  explicit TextMeasure(Handle font) : context_(GetDC(nullptr)) { SelectObject(context_, font); }
  TextMeasure(const TextMeasure&) = delete;
  ~TextMeasure() { ReleaseDC(nullptr, context_); }

  TextMetrics Metrics() const {
    TextMetrics metrics{};
    GetTextMetricsW(context_, metrics);
    return metrics;
  }

  // `flags` are those of DrawTextW.
  int32_t Width(std::u16string_view text, uint32_t flags = DT_NOPREFIX) const {
    Rect area;
    DrawTextW(context_, text.data(), static_cast<int32_t>(text.size()), area,
              flags | DT_SINGLELINE | DT_CALCRECT);
    return Bounded(area.right);
  }

 private:
  const Handle context_;
};

}  // namespace platform
