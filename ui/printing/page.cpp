// Writing on the print page: cursor, lines, pages, and the standard header.
#include "ui/printing/page.h"

#include "fields/definitions/field.h"
#include "foundation/errors/messages.h"
#include "program/runtime/instance.h"
#include "resources/printing.h"
#include "ui/printing/control_messages.h"
#include "ui/printing/printers.h"
#include "zqkrnl/env.h"
#include "zqkrnl/envblock.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtreport.h"
#include "zqkrnl/tasks.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint8_t kAllStyles = 0x1F;
constexpr uint32_t kMostCompany = 40, kMostSystem = 16;

InstanceTable<Page> pages;

void StartAfresh() {
  PrtClearVPPV();
  PrtPrintStdHeaderF(nullptr);
}

void EndPage(Page& page) {
  if (page.zone != Zone::kBody) return;
  Flush(page);
  if (!page.is_open) return;
  ++page.number;
  page.follows_full_page = false;
  StartAfresh();
}

void AdvanceLine(Page& page) {
  page.cursor = {0, page.cursor.line + 1};
  if (page.cursor.line < page.UsableLines() || page.zone != Zone::kBody) return;
  EndPage(page);
  page.follows_full_page = page.is_open;
}

void Put(Page& page, char16_t character) {
  page.is_dirty = true;
  if (page.cursor.column >= page.columns) AdvanceLine(page);
  Cursor& cursor = page.cursor;
  if (character == u'\b') {
    if (cursor.column > 0) --cursor.column;
  } else if (character == u'\r') {
    AdvanceLine(page);
  } else if (character != u'\n' && cursor.line < page.lines && cursor.column < page.columns) {
    page.cells[size_t{cursor.line} * page.columns + cursor.column++] = {character, page.style};
    page.is_dirty = true;  // the wrap may have begun a new page
  }
  page.is_untouched = false;
}

// ---- The standard header

void WriteAt(Page& page, int64_t column, std::u16string_view text) {
  page.cursor.column = static_cast<uint32_t>(std::max<int64_t>(column, 0));
  Write(text);
}

void WriteCentredLine(Page& page, std::u16string_view text) {
  text = TrimRight(text);  // trailing blanks could wrap
  page.style = kPrtBold;
  WriteAt(page, (int64_t{page.columns} - std::ssize(text)) / 2 - 1, text);
  page.style = 0;
  AdvanceLine(page);
}

void WriteLineOfTwo(Page& page, std::u16string_view left, std::u16string_view right) {
  Write(left);
  WriteAt(page, int64_t{page.columns} - std::ssize(right) - 2, right);
  AdvanceLine(page);
}

void WriteStandardHeader(Page& page, const std::u16string& title) {
  char16_t date[32] = {}, time[32] = {};
  EnvGetCurDateV(EnvGetDefDateFormatU(), date);
  EnvGetCurTimeV(time);
  WriteCentredLine(page, NameOf(EnvGetLoginCompanyNamePsz(), kMostCompany));
  WriteLineOfTwo(page, date, u"Page - " + Decimal(page.number + 1));
  WriteCentredLine(page, title);
  WriteLineOfTwo(page, time, NameOf(PrgGetSysNamePsz(), kMostSystem));
  if (page.has_column_titles) {
    PrtPrintBarV();
  } else {
    PrtPrintDashLineV();
  }
}

bool ProgramDeclinesHeader() {
  return PrgTriggerEventUl(kEventBeforePageHeader, nullptr, nullptr) != 0 ||
         PrgTriggerEventUl(kEventReportColumn, nullptr, EventNumber(kPrtPhaseHeader)) != 0;
}

// Writes a header, and takes it back when it leaves no line for the body. How many lines it needs is known
// only then, since texts wrap and handlers add their own.
bool WriteHeader(Page& page, const char16_t* given_title) {
  const std::u16string title = given_title ? given_title : PrtGetReportTitlePsz();
  const Job before = page;
  const bool is_from_handler = page.zone == Zone::kHeader;
  if (page.zone == Zone::kBody) page.zone = Zone::kHeader;
  page.is_dirty = true;
  page.style = 0;

  const bool is_wanted = is_from_handler || !ProgramDeclinesHeader();
  if (is_wanted && page.is_open) WriteStandardHeader(page, title);
  page.style = before.style;
  const auto leaves_room = [&] { return page.cursor.line < page.UsableLines(); };
  if (is_wanted && !is_from_handler && leaves_room())
    PrgTriggerEventUl(kEventAfterPageHeader, nullptr, nullptr);

  page.zone = page.is_open ? before.zone : Zone::kBody;
  page.style = before.style;
  page.is_dirty = before.is_dirty;
  if (leaves_room()) return is_wanted;
  if (page.cells.size() == before.cells.size()) {
    page.cells = before.cells;
    page.cursor = before.cursor;
    page.is_untouched = before.is_untouched;
  }
  return false;
}

}  // namespace

ResultCode PrtVppInitTaskF(uint32_t instance) { return pages.Make(instance); }

namespace printing {

Page* CurrentPage() { return pages.Current(); }

Page* OpenPage() {
  Page* page = pages.Current();
  return page && !page->cells.empty() ? page : nullptr;
}

void Write(std::u16string_view text) {
  Page* page = OpenPage();
  for (size_t at = 0; at < text.size() && page && page->is_open; ++at) Put(*page, text[at]);
}

void EndWrittenPage() {
  if (Page* page = OpenPage(); page && page->is_dirty) EndPage(*page);
}

}  // namespace printing

// ---- Writing

void PrtPrintChrV(char16_t character) { Write({&character, 1}); }

// Prints a text. It is copied, since it may be a value that a handler changes at the end of the page.
void PrtPrintStrV(const char16_t* text) { Write(std::u16string(TextOrEmpty(text))); }

void PrtNPrintV(const char16_t* text, uint32_t most) {
  if (text) Write(std::u16string(text, wcsnlen(text, most)));
}

void PrtSkipLineV() {
  if (Page* page = OpenPage()) AdvanceLine(*page);
}

void PrtSkipPageV() {
  Page* page = OpenPage();
  if (!page || page->zone != Zone::kBody) return;
  // The line that filled the former page has ended it already, so no second page is skipped. What follows may
  // want another header.
  if (std::exchange(page->follows_full_page, false) && !page->is_dirty) return StartAfresh();
  EndPage(*page);
}

void PrtPrintDashLineV() {
  Page* page = OpenPage();
  if (!page) return;
  WriteAt(*page, 0, std::u16string(page->columns, kDash));
  AdvanceLine(*page);
}

uint32_t PrtPrintStdHeaderF(const char16_t* title) {
  Page* page = OpenPage();
  return page && WriteHeader(*page, title) ? 0 : 1;
}

void PrtPrintStdHeaderV(const char16_t* title) { PrtPrintStdHeaderF(title); }

void PrtClearVPPV() {
  Page* page = OpenPage();
  if (!page) return;
  std::ranges::fill(page->cells, Cell());
  page->cursor = {};
  page->is_dirty = false;
  page->is_untouched = true;
}

void PrtSetVPPDirtyV() {
  Page* page = OpenPage();
  if (!page) return;
  page->is_dirty = true;
  // The caller is about to draw, which has no effect between two sheets.
  if (page->context && Printers()->abort_state == kPrtPrinting) StartSheet(*page);
}

// ---- The page's state

void PrtGetCurPosV(uint32_t* column, uint32_t* line) {
  const Cursor cursor = OpenPage() ? OpenPage()->cursor : Cursor();
  Fill(column, cursor.column + 1);
  Fill(line, cursor.line + 1);
}

void PrtSetCurPosV(uint32_t column, uint32_t line) {
  Page* page = OpenPage();
  if (!page) return;
  const Cursor wanted = {column ? column - 1 : page->cursor.column, line ? line - 1 : page->cursor.line};
  const bool is_inside = wanted.column < page->columns && wanted.line < page->UsableLines();
  page->cursor = is_inside ? wanted : Cursor();
  if (!is_inside) ShowMessage(kBadPrintCursorMessage, {wanted.column, wanted.line});
}

void PrtGetPageSizeV(uint32_t* columns, uint32_t* lines) {
  const Page* page = OpenPage();
  Fill(columns, page ? page->columns : 0);
  Fill(lines, page ? page->lines : 0);
}

int32_t PrtGetPageNoI() { return static_cast<int32_t>(OpenPage() ? OpenPage()->number + 1 : 1); }

void PrtSetPageNoV(uint32_t number) {
  Page* page = OpenPage();
  if (!page) return;
  const uint32_t former = std::exchange(page->number, number ? number - 1 : 0);
  if (page->number != former && !page->is_dirty && page->zone == Zone::kBody) StartAfresh();
}

uint8_t PrtSetStyleC(uint8_t style) {
  Page* page = CurrentPage();
  return page ? std::exchange(page->style, static_cast<uint8_t>(style & kAllStyles)) : 0;
}

uint8_t PrtGetStyleC() { return CurrentPage() ? CurrentPage()->style : 0; }

void PrtSetFooterSizeV(uint32_t lines) {
  Page* page = OpenPage();
  if (!page) return;
  page->footer_lines = std::min(lines, page->lines - 1);
  const bool header_is_in_the_way = !page->is_dirty && page->cursor.line >= page->UsableLines();
  if (header_is_in_the_way && page->zone == Zone::kBody) PrtClearVPPV();
}

uint32_t PrtGetFooterSizeU() { return OpenPage() ? OpenPage()->footer_lines : 0; }

void PrtSetReportTitleV(const char16_t* title) {
  if (Page* page = CurrentPage()) page->title = title ? std::optional<std::u16string>(title) : std::nullopt;
}

const char16_t* PrtGetReportTitlePsz() {
  const Page* page = CurrentPage();
  const char16_t* title = page && page->title ? page->title->c_str() : PrgGetFullNamePsz();
  return title ? title : u"";
}

bool PrtIsBeginOfVPPB() { return !CurrentPage() || CurrentPage()->is_untouched; }

void* PrtGetDCH() { return CurrentPage() ? CurrentPage()->context : nullptr; }

void PrtSetColHeaderModeV(bool on) {
  if (Page* page = CurrentPage()) page->has_column_titles = on;
}
