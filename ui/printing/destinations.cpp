// Sending a finished page to a printer, the raw device or the preview.
#include <algorithm>

#include "foundation/errors/messages.h"
#include "platform/runtime_files.h"
#include "resources/printing.h"
#include "ui/printing/page.h"
#include "ui/printing/printers.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/vsw.h"

using namespace platform;
using namespace printing;

namespace {

template <class IsEmpty>
std::span<const Cell> WithoutEnd(std::span<const Cell> cells, IsEmpty is_empty) {
  size_t length = cells.size();
  while (length > 0 && is_empty(cells[length - 1])) --length;
  return cells.first(length);
}

bool IsBlank(Cell cell) { return cell.character == u' '; }

// Returns the byte for the raw printer. Control characters pass, since programs print them on purpose; the
// low byte of a higher code could be one by accident.
char RawByte(char16_t character) {
  return character <= 0xFF || character == kDash ? static_cast<char>(character) : '?';
}

void SendToRawDevice(Page& page) {
  std::string bytes;
  for (uint32_t line = 0; line < page.lines; ++line) {
    for (const Cell cell : WithoutEnd(page.Line(line), IsBlank)) bytes += RawByte(cell.character);
    bytes += "\r\n";
  }
  bytes += '\f';
  if (_write(page.raw_device, bytes.data(), static_cast<uint32_t>(bytes.size())) != std::ssize(bytes))
    FailJob(page);
}

char16_t PreviewCharacter(char16_t character) {
  if (character == kDash || character == (kDash & 0xFF)) return u'-';
  return character < u' ' ? u' ' : character;
}

void ShowPreview(const Page& page) {
  // The colour stands for bold and italic.
  constexpr uint32_t kColours[] = {kVsBlack, kVsBlue, kVsRed, kVsCyan};
  VsClsF(page.preview);
  for (uint32_t line = 0; line < page.lines; ++line) {
    VsSetCursPosF(page.preview, 1, line + 1);
    for (const Cell cell : WithoutEnd(page.Line(line), IsBlank)) {
      VsSetFGndColorF(page.preview, kColours[cell.style & (kPrtBold | kPrtItalic)]);
      VsPrintChrF(page.preview, PreviewCharacter(cell.character));
    }
  }
  VsCommitChgF(page.preview);
  EnableWindow(Printers()->abort_dialog, false);  // the preview has its own Cancel
  const uint32_t answer = VswCreateVsFormF(PrgGetClientWndH(), nullptr, kVswNoIcon, nullptr, kVswOkCancel,
                                           page.preview, PrtGetReportTitlePsz());
  if (Printers()) EnableWindow(Printers()->abort_dialog, true);
  if (answer != kAnswerOk) PrtUserAbortV();
}

// Draws a page's cells in runs of one style. It leaves the context with the print font, black on transparent
// white.
class SheetPainter {
 public:
  SheetPainter(const Page& page, const TextMetrics& metrics) : page_(page), metrics_(metrics) {
    TakeStyle(0);
  }
  ~SheetPainter() { TakeStyle(0); }
  SheetPainter(const SheetPainter&) = delete;

  void Paint(uint32_t line) {
    const auto cells = WithoutEnd(page_.Line(line), [](Cell cell) { return cell == Cell(); });
    const int32_t y =
        (metrics_.height + metrics_.external_leading) * Bounded(line) + metrics_.external_leading;
    for (size_t at = 0; at < cells.size();) {
      const int32_t x = metrics_.average_width * static_cast<int32_t>(at);
      if (cells[at].style != style_) TakeStyle(cells[at].style);
      run_.clear();
      for (; at < cells.size() && cells[at].style == style_; ++at)
        run_ += cells[at].character == kDash ? u'\u2014' : cells[at].character;
      TextOutW(page_.context, x, y, run_.data(), static_cast<int32_t>(run_.size()));
    }
  }

 private:
  void TakeStyle(uint8_t style) {
    constexpr uint32_t kBlack = RGB(0, 0, 0), kWhite = RGB(255, 255, 255);
    const Handle context = page_.context;
    style_ = style;
    PrtReselectPrintFontV(context);
    if (font_) DeleteObject(font_);
    font_ = style
                ? PrtCreateDrawFontH(context, page_.face.c_str(), page_.points, metrics_.average_width, style)
                : nullptr;
    if (font_) SelectObject(context, font_);
    SetTextColor(context, style & kPrtInverse ? kWhite : kBlack);
    SetBkColor(context, style & kPrtInverse ? kBlack : kWhite);
    SetBkMode(context, style & kPrtOpaque ? OPAQUE : TRANSPARENT);
  }

  const Page& page_;
  const TextMetrics metrics_;
  uint8_t style_ = 0;
  Handle font_ = nullptr;  // the font for a style other than 0
  std::u16string run_;
};

// Makes the context count in pixels again: whoever has drawn a picture may have left units, an origin and an
// area of his own.
void ReturnToPixels(Handle context) {
  SetMapMode(context, MM_TEXT);
  SetViewportOrgEx(context, 0, 0, nullptr);
  SelectClipRgn(context, nullptr);
}

void SendToPrinter(Page& page) {
  if (!StartSheet(page)) return;
  ReturnToPixels(page.context);
  PrtReselectPrintFontV(page.context);
  TextMetrics metrics = {};
  GetTextMetricsW(page.context, metrics);
  PrgTriggerEventUl(kEventBeforePageDrawn, page.context, nullptr);
  if (!page.context) return;
  ReturnToPixels(page.context);
  {
    SheetPainter painter(page, metrics);
    for (uint32_t line = 0; line < page.lines; ++line) painter.Paint(line);
  }
  PrgTriggerEventUl(kEventBeforePageEnd, page.context, nullptr);
  EndSheet(page);
}

}  // namespace

namespace printing {

void FailJob(Page& page) {
  constexpr TwoLanguages kDiskIsFull = {u"Le disque est plein. Rien n'a été imprimé.",
                                        u"The disk is full. Nothing has been printed."};
  page.has_failed = true;
  StopJob();
  if (Printers()->disk_is_full) {
    ShowText(kDiskIsFull.Now(), nullptr, kIconExclamation, {});
  } else {
    ShowMessage(kPrinterFailedMessage, {});
  }
}

bool StartSheet(Page& page) {
  if (page.has_started_sheet) return true;
  if (StartPage(page.context) <= 0) {
    FailJob(page);
    return false;
  }
  page.has_started_sheet = true;
  PrtReselectPrintFontV(page.context);
  return true;
}

void EndSheet(Page& page) {
  if (!std::exchange(page.has_started_sheet, false)) return;
  if (EndPage(page.context) <= 0) FailJob(page);
  if (page.context) PrtReselectPrintFontV(page.context);
}

void Flush(Page& page) {
  if (page.zone == Zone::kFooter || PrtIsAbortedB() || !page.is_open) return;
  page.zone = Zone::kFooter;  // stays so until the page is sent, so that no handler ends it a second time
  if (page.footer_lines > 0) {
    page.cursor = {0, page.lines - page.footer_lines};
    PrgTriggerEventUl(kEventPageFlushed, EventNumber(page.footer_lines), nullptr);
  }
  if (page.raw_device) {
    SendToRawDevice(page);
  } else if (page.preview) {
    ShowPreview(page);
  } else if (page.context) {
    SendToPrinter(page);
  }
  page.zone = Zone::kBody;
  page.cursor = {};
}

}  // namespace printing
