// The print font, its variants, and the grid of characters that a font lays over a device.
#include "foundation/errors/internal_error.h"
#include "ui/printing/printers.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kFontWithoutSize = Place(Module::PRTSTDIM, 1);

TextMetrics MetricsOf(Handle context) {
  TextMetrics metrics = {};
  GetTextMetricsW(context, metrics);
  return metrics;
}

}  // namespace

void* PrtCreateDrawFontH(void* context, const char16_t* face, uint32_t points, int32_t width,
                         uint32_t style) {
  const int32_t height = WutCnvPtToPixX(context, Bounded(points));
  return CreateFontW(-height, width, 0, 0, style & kPrtBold ? FW_BOLD : FW_NORMAL, style & kPrtItalic,
                     style & kPrtUnderline, false, ANSI_CHARSET, 0, 0, 0, FIXED_PITCH, face ? face : u"");
}

void* PrtCreatePrintFontH(void* context, const char16_t* face, uint32_t points) {
  _PrtDlgS* block = Printers();
  if (!block) return nullptr;
  PrtReleasePrintFontV(context);
  block->print_font = PrtCreateDrawFontH(context, face, points, 0, 0);
  if (block->print_font) block->replaced_font = SelectObject(context, block->print_font);
  return block->print_font;
}

void PrtReleasePrintFontV(void* context) {
  _PrtDlgS* block = Printers();
  if (!block || !block->print_font) return;
  SelectObject(context, std::exchange(block->replaced_font, nullptr));
  DeleteObject(std::exchange(block->print_font, nullptr));
}

void PrtReselectPrintFontV(void* context) {
  if (const _PrtDlgS* block = Printers(); block && block->print_font)
    SelectObject(context, block->print_font);
}

void* PrtCreateCompatibleSysFontH(bool fixed_pitch) {
  const Handle screen = GetDC(nullptr);
  const Handle former = SelectObject(screen, GetStockObject(fixed_pitch ? SYSTEM_FIXED_FONT : SYSTEM_FONT));
  const TextMetrics metrics = MetricsOf(screen);
  SelectObject(screen, former);
  ReleaseDC(nullptr, screen);
  const uint32_t family = metrics.pitch_and_family & 0xF0u;
  return CreateFontW(metrics.height, fixed_pitch ? metrics.average_width : 0, 0, 0, metrics.weight,
                     metrics.italic, metrics.underlined, metrics.struck_out, metrics.character_set, 0, 0, 0,
                     (fixed_pitch ? FIXED_PITCH : VARIABLE_PITCH) | family | TMPF_TRUETYPE, u"MS Sans Serif");
}

void PrtCnvPixToChrV(void* context, int32_t x, int32_t y, uint32_t* column, uint32_t* line) {
  const TextMetrics metrics = MetricsOf(context);
  Point cell = {metrics.average_width, metrics.height + metrics.external_leading};
  if (cell.x == 0 || cell.y == 0) {
    ReportAndBreak(kFontWithoutSize, u"Chr extX=%i, Chr extY=%i", {cell.x, cell.y});
    cell = {1, 1};
  }
  Fill(column, std::max(x, 0) / cell.x);
  Fill(line, y > metrics.external_leading ? (y - metrics.external_leading) / cell.y : 0);
}

int32_t PrtCnvChrToPixV(void* context, uint32_t column, uint32_t line, int32_t* x, int32_t* y) {
  const TextMetrics metrics = MetricsOf(context);
  const int32_t left = Bounded(int64_t{metrics.average_width} * column);
  Fill(x, left);
  Fill(y, Bounded(int64_t{metrics.height + metrics.external_leading} * line + metrics.external_leading));
  return left;
}

void PrtGetVPPSizeV(void* context, uint32_t* columns, uint32_t* lines) {
  PrtCnvPixToChrV(context, GetDeviceCaps(context, HORZRES), GetDeviceCaps(context, VERTRES), columns, lines);
}

PageSize printing::PageSizeWith(Handle context, const std::u16string& face, uint32_t points) {
  PageSize size;
  if (PrtCreatePrintFontH(context, face.c_str(), points)) PrtGetVPPSizeV(context, &size.columns, &size.lines);
  PrtReleasePrintFontV(context);
  return size;
}
