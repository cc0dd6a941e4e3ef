// A PDF file that grows page by page: the canvas of a printer. Text stays text, in outlines of the installed
// fonts.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "platform/desktop/drawing/drawing.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct PageLayout {  // in dots, which are the pixels of the canvas
  int32_t dots_per_inch;
  int32_t width, height;  // of the paper
  int32_t left, top;      // where the canvas begins on it
};

class PdfDocument : public Canvas {
 public:
  virtual bool EndPage() = 0;  // these two return false when something could not be written
  virtual bool End() = 0;
};

// Writes the next bytes of the file. The document has failed when this returns false.
using PdfWriter = std::function<bool(std::span<const uint8_t> bytes)>;

// Begins a document. Returns null where the host cannot make PDF files.
std::shared_ptr<PdfDocument> BeginPdf(std::u16string_view title, const PageLayout& layout, PdfWriter writer);

#pragma GCC visibility pop

}  // namespace platform
