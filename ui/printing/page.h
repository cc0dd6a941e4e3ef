// The print page of a data instance: its cells and cursor, and the job that they belong to.
//
//   open > header > body, until it is full > footer > destination > header > ... > close
//
// Handlers of events, and whatever a waiting message starts, may close the job at any of these steps. The
// record stays; it is then 0 x 0 cells, and what is written to it is dropped.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/desktop/graphics.h"
#include "zqkrnl/base.h"

struct _VsScrnS;

namespace printing {

inline constexpr char16_t kDash = 0xFF97;  // its low byte is the raw printer's dash

struct Cell {
  char16_t character = u' ';
  uint8_t style = 0;
  bool operator==(const Cell&) const = default;
};

struct Cursor {
  uint32_t column = 0, line = 0;
};

// The part of the page that is being written. Only in the body does a full page start the next one.
enum class Zone { kBody, kHeader, kFooter };

struct Job {
  bool is_open = false, is_closing = false;
  bool has_failed = false;  // the user has been told

  // The destination is one of these three.
  platform::Handle context = nullptr;
  int raw_device = 0;
  _VsScrnS* preview = nullptr;

  std::u16string face;
  uint32_t points = 0;
  bool has_started_sheet = false;

  uint32_t columns = 0, lines = 0, footer_lines = 0;
  std::vector<Cell> cells;
  Cursor cursor;
  Zone zone = Zone::kBody;
  uint8_t style = 0;
  uint32_t number = 0;    // the page's number, from 0
  bool is_dirty = false;  // the page holds more than its header
  bool is_untouched = true;
  bool follows_full_page = false;  // the page has begun because the former one was full
};

struct Page : Job {
  // These outlast a job, or are set before it.
  std::optional<std::u16string> title;
  bool has_column_titles = false;
  std::string table;  // PRINTER.TBL, or empty

  std::span<const Cell> Line(uint32_t line) const { return {cells.data() + size_t{line} * columns, columns}; }
  uint32_t UsableLines() const { return zone == Zone::kFooter ? lines : lines - footer_lines; }
  // Returns whether so many more lines fit, with a free one after them: a full page ends at once, and what a
  // handler then adds up at the end of the row comes too late for the footer. The free line is the page's
  // last one or the footer's first.
  bool Fits(uint64_t more) const { return cursor.line + more + 1 + std::max(footer_lines, 1u) <= lines; }
};

Page* CurrentPage();  // null without a data instance
Page* OpenPage();     // null without a job or a data instance

void Write(std::u16string_view text);  // writes as PrtPrintStrV does
// Ends the page as PrtSkipPageV does, but one that holds only its header stays.
void EndWrittenPage();

// Lets the program write the footer, and sends the page on, unless the job was aborted.
void Flush(Page& page);
bool StartSheet(Page& page);  // starts a sheet on the printer, unless one is started
void EndSheet(Page& page);
void FailJob(Page& page);  // tells the user that printing has failed, and stops the job

}  // namespace printing
