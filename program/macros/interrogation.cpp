// The rows of a query as lines of text. One producer makes the lines, and every destination takes them all at
// once: while a cursor stays open, its connection, which the forms use, too, does not see what others change.
// A window keeps them until they come into view.
//
//   NAME       BORN
//   -------------------------------
//   Smith      1990/02/03 00:00:00
#include <cstring>
#include <deque>
#include <list>
#include <vector>

#include "environment/windows/dialog_base.h"
#include "environment/windows/wait_cursor.h"
#include "fields/masks/number_locale.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "platform/runtime_files.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "resources/sql_macros.h"
#include "siblings/database.h"
#include "siblings/value_class.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/err.h"
#include "zqkrnl/macrosql.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vsw.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

struct _MacroIntColS {
  std::u16string name;
  siblings::ValueClass kind = siblings::ValueClass::kText;  // the buffer of a moment gets a date packet
  uint32_t width = 0;
  uint32_t length = 0, indicator = 0;
  std::vector<char16_t> value = {};
};

struct _MacroIntS {
  _FVSqlS* cursor = nullptr;
  std::list<_MacroIntColS> columns;  // the cursor knows their addresses
  uint32_t line_width = 0;           // with a blank after each column
  _VsScrnS* screen = nullptr;
  _VsEdtS* window = nullptr;
  std::deque<std::u16string> waiting;  // lines of the window or the pages
  uint32_t headings_given = 0;
  char16_t point = u'.';      // stands in numbers
  ResultCode end = kSuccess;  // what has ended the rows
  std::u16string line;
};

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::MACINT, number); }
constexpr int32_t ShownAt(uint16_t number) { return static_cast<int32_t>(Here(number)); }

constexpr uint32_t kMostColumnName = 128, kMostColumnWidth = 80, kMomentWidth = 19, kDateWidth = 10,
                   kTimeWidth = 8;
constexpr uint32_t kMostWindowLine = 999, kWindowLines = 27, kMostWindowTitle = 32, kMostWaiting = 100'000;
constexpr uint32_t kMostFileName = 128, kMostFileMessage = 256, kFileBufferLength = 32768;
constexpr uint32_t kNullIndicator = 2, kTimeSeparatorInfo = 1, kPrintPoints = 10;
constexpr ResultCode kNoMoreLines = 0xFFFFFFFF;
constexpr size_t kRule = 1;  // the position of the line of dashes, below the names

enum Destination : int64_t { kToWindow = 1, kToClipboard, kToFile, kToPrinter };

// Hold a query across whatever shows something: its window may close meanwhile.
using Query = std::shared_ptr<_MacroIntS>;

struct _MacroIntTaskS {
  std::vector<Query> queries;
  char16_t path[kMostFileName + 1] = {};  // as the dialog leaves it
};
InstanceTable<_MacroIntTaskS> tasks;

template <class Condition>
Query FindQuery(Condition fits) {
  const _MacroIntTaskS* task = tasks.Current();
  if (!task) return nullptr;
  const auto newest = std::find_if(task->queries.rbegin(), task->queries.rend(), fits);
  return newest == task->queries.rend() ? nullptr : *newest;
}
Query Hold(const _MacroIntS* handle) {
  return FindQuery([=](const Query& query) { return query.get() == handle; });
}
Query QueryOfWindow(const _VsEdtS* window) {
  return FindQuery([=](const Query& query) { return query->window == window; });
}

void Remove(const Query& query) {
  _MacroIntTaskS* task = tasks.Current();
  if (!task || !std::erase(task->queries, query)) return;
  query->end = kNotFound;
  DbCloseF(std::exchange(query->cursor, nullptr));  // it may have gone with its connection
  if (query->screen) VsDelScrnF(std::exchange(query->screen, nullptr));
}

// ---- Lines

void AppendCell(std::u16string& line, std::u16string_view text, size_t width) {
  const size_t start = line.size();
  line.append(width, kBlank);
  std::ranges::transform(text.substr(0, width), line.data() + start,
                         [](char16_t c) { return std::max(c, kBlank); });
}

// Appends a date with its time. A column of times has room for the time alone.
void AppendMoment(std::u16string& line, const char16_t* value, size_t width) {
  _DatePacketS moment;
  std::memcpy(&moment, value, sizeof moment);
  char16_t text[kMomentWidth];
  DatCnvYMDToDateStrV(moment.year, moment.month, moment.day, EnvGetDefDateFormatU(), text, kDateWidth + 1);
  const auto separator = static_cast<char16_t>(EnvGetConfigInfoI(kTimeSeparatorInfo));
  char16_t* next = text + kDateWidth;
  for (uint16_t part : {moment.hour, moment.minute, moment.second}) {
    *next = next == text + kDateWidth ? kBlank : separator;
    next = WriteDigits<10>(part, 2, next + 1);
  }
  line.append(text + kMomentWidth - width, width);
}

void AppendRow(_MacroIntS& query) {
  for (_MacroIntColS& column : query.columns) {
    if (&column != &query.columns.front()) query.line += kBlank;
    const uint32_t length = column.indicator == kNullIndicator ? 0 : std::min(column.length, column.width);
    if (column.kind == siblings::ValueClass::kNumber)
      std::replace(column.value.begin(), column.value.begin() + length, u'.', query.point);
    if (column.kind == siblings::ValueClass::kMoment && length > 0) {
      AppendMoment(query.line, column.value.data(), column.width);
    } else {
      AppendCell(query.line, {column.value.data(), length}, column.width);
    }
  }
}

// Puts the next line into `query.line`. A failure is shown, or else a list that lacks rows would look whole.
ResultCode MakeLine(_MacroIntS& query) {
  if (query.end != kSuccess) return kNoMoreLines;
  query.line.clear();
  if (query.headings_given == 0) {
    for (const _MacroIntColS& column : query.columns) {
      AppendCell(query.line, column.name, column.width);
      query.line += kBlank;
    }
    ++query.headings_given;
  } else if (query.headings_given == 1) {
    query.line.assign(query.line_width, u'-');
    ++query.headings_given;
  } else if (const ResultCode result = DbFetchF(query.cursor)) {
    query.end = result;
    if (result != kNotFound) DbReportV(query.cursor, result, ShownAt(1));
    return result;
  } else {
    AppendRow(query);
  }
  return kSuccess;
}

// Gives `take` each line until it returns false. Returns the failure that ended the rows.
template <class Take>
ResultCode ForEachLine(_MacroIntS& query, std::u16string_view line_end, Take take) {
  while (MakeLine(query) == kSuccess && take(query.line.append(line_end))) continue;
  return query.end == kNotFound ? kSuccess : query.end;
}

// ---- Destinations

// Puts the path in place of the text's "%". The text comes from data, so it is no format.
std::u16string WithFileName(const char16_t* text, const char16_t* path) {
  std::u16string message(TextOrEmpty(text));
  if (const size_t mark = message.find(u'%'); mark != message.npos) {
    message.replace(mark, 1, path);
  } else {
    ReportAndBreak(Here(2), u"Msg=%s", {message.c_str()});
  }
  return message.substr(0, kMostFileMessage);
}

bool MayWrite(const char16_t* path) {
  const int existing = _wsopen(path, _O_WRONLY, _SH_DENYNO);
  if (existing < 0) return true;
  _close(existing);
  const char16_t *question = u"%", *title = u"";
  Expect(AtomGetGTxtF(u"$FXM", &question), Here(3));
  Expect(AtomGetGTxtF(u"$FXH", &title), Here(4));
  return MboxDispMBoxU(title, WithFileName(question, path).c_str(),
                       kButtonsYesNo | kSecondButtonDefault | kIconExclamation) == kAnswerYes;
}

ResultCode WriteFile(_MacroIntS& query, const char16_t* path) {
  const int file = _wsopen(path, _O_RDWR | _O_CREAT | _O_TRUNC, _SH_DENYNO);
  if (file < 0) {
    const char16_t* text = u"%";
    Expect(ErrGetTxtF(u"$FCE", &text), Here(5));
    MboxDispMBoxU(PrgGetFullNamePsz(), WithFileName(text, path).c_str(), kIconExclamation);
    return kAlreadyShown;
  }
  std::u16string waiting;
  bool is_whole = true;
  const auto flush = [&] {
    const auto bytes = static_cast<uint32_t>(waiting.size() * sizeof(char16_t));
    is_whole = is_whole && (bytes == 0 || _write(file, waiting.data(), bytes) == static_cast<int>(bytes));
    waiting.clear();
    return is_whole;
  };
  const ResultCode result = ForEachLine(query, u"\r\n", [&](const std::u16string& line) {
    return waiting.append(line).size() < kFileBufferLength || flush();
  });
  flush();
  if (_close(file) == 0 && is_whole) return result;
  ShowAtomMessage(u"$DIF", {}, kIconExclamation);
  return kDestinationFull;
}

ResultCode CopyToClipboard(_MacroIntS& query) {
  std::u16string text;
  try {
    const ResultCode result = ForEachLine(query, u"\r\n", [&](const std::u16string& line) {
      text += line;
      return true;
    });
    return result ? result : WutCopyTextToClipboardF(text.c_str());
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  }
}

ResultCode Print(_MacroIntS& query, const char16_t* title) {
  const std::u16string former_title(TextOrEmpty(PrtGetReportTitlePsz()));
  PrtSetReportTitleV(title);
  ResultCode result = PrtDirectOpenF(Program().name, u"COURIER", kPrintPoints);
  if (result == kSuccess) {
    result = MacroWriteInterrogF(&query, nullptr, kMacroWritePrintPage);
    const ResultCode closing = PrtCloseVPPF(result ? kPrtAbort : kPrtFinish);
    if (!result && closing != kNotFound)
      result = closing;  // a job that the user has aborted is closed already
  } else {
    WutBeepV();
  }
  PrtSetReportTitleV(former_title.c_str());
  return result;
}

// Narrows each column to its widest cell.
void NarrowColumns(_MacroIntS& query) {
  size_t start = 0;
  for (_MacroIntColS& column : query.columns) {
    uint32_t widest = 1;
    for (size_t i = 0; i < query.waiting.size(); ++i) {
      const std::u16string_view line = query.waiting[i];
      const auto cell = TrimRight(line.substr(std::min(start, line.size()), column.width));
      if (i != kRule) widest = std::max(widest, static_cast<uint32_t>(cell.size()));
    }
    const size_t end = start + widest;
    for (std::u16string& line : query.waiting)
      if (line.size() > end) line.erase(end, column.width - widest);
    column.width = widest;
    start = end + 1;
  }
  query.line_width = static_cast<uint32_t>(start);
}

// Reads the lines for a window or pages, and narrows the columns if they are wider than the room.
ResultCode ReadLines(_MacroIntS& query, size_t most, uint32_t room) {
  const WaitCursor hourglass;
  const ResultCode result = ForEachLine(query, u"", [&](const std::u16string& line) {
    query.waiting.emplace_back(TrimRight(line));
    return query.waiting.size() <= most;
  });
  query.end = kNotFound;
  DbCloseF(std::exchange(query.cursor, nullptr));
  if (!result && query.line_width > room) NarrowColumns(query);
  return result;
}

ResultCode ReadForWindow(_MacroIntS& query) {
  constexpr TwoLanguages kNotAll = {
      u"La fenêtre ne montre pas toutes les lignes. Un fichier les reçoit toutes.",
      u"The window does not show all rows. A file takes them all."};
  Rect client;
  GetClientRect(PrgGetClientWndH(), client);
  int32_t room = 0, lines = 0;
  VsCnvPixToChrPosF(nullptr, client.right, 0, &room, &lines);
  const ResultCode result = ReadLines(query, kMostWaiting, static_cast<uint32_t>(room));
  if (query.waiting.size() > kMostWaiting) {
    query.waiting.back() = u"...";
    SbarDispErrV(kNotAll.Now());
  }
  return result;
}

// Prints a line. One that is wider than the page goes on below with a whole column.
void PrintLine(const _MacroIntS& query, size_t number, uint32_t room) {
  const std::u16string_view line = query.waiting[number];
  const auto print = [&](size_t start, size_t end) {
    PrtPrintStrV(std::u16string(TrimRight(line.substr(std::min(start, line.size()), end - start))).c_str());
    PrtSkipLineV();
  };
  if (number == kRule) return print(0, room);
  size_t start = 0, end = 0;
  for (const _MacroIntColS& column : query.columns) {
    if (end > start && end + column.width > start + room) print(std::exchange(start, end), end);
    end += column.width + 1;
  }
  print(start, end);
}

ResultCode PrintLines(_MacroIntS& query) {
  uint32_t columns = 0, lines = 0;
  PrtGetPageSizeV(&columns, &lines);
  if (ResultCode result = ReadLines(query, SIZE_MAX, columns)) return result;
  for (size_t i = 0; i < query.waiting.size() && PrtIsAbortedB() == kPrtPrinting; ++i)
    PrintLine(query, i, columns);
  return kSuccess;
}

ResultCode ShowInWindow(_MacroIntS& query, const char16_t* title) {
  if (query.line_width > kMostWindowLine) {
    ShowMessage(kMessageLineTooLong, {query.line_width, kMostWindowLine});
    return kSuccess;
  }
  if (ResultCode result = ReadForWindow(query)) return result;
  query.screen = VsCreateScrnH(query.line_width + 1, kWindowLines, kVsOverflows);
  if (!query.screen) return kOutOfMemory;
  const std::u16string caption(TrimRight(TextOrEmpty(title).substr(0, kMostWindowTitle)));
  return VswCreateVsEdtF(PrgGetClientWndH(), query.screen, caption.c_str(), false, query.line_width,
                         kWindowLines, MacroGetNextLineU, nullptr, MacroCloseInterrogV, &query.window);
}

ResultCode Deliver(_MacroIntS& query, const char16_t* statement, const char16_t* title) {
  const int64_t destination = ShowDialog(kDestinationDialog, ProgramMainWindow(), MacroProcessIntDlgBoxMsgB);
  if (destination < kToWindow) return kSuccess;
  const std::u16string path = tasks.Current()->path;
  if (ResultCode result = MacroDescribeColumnsF(statement, &query)) return result;
  if (ResultCode result = DbExecF(query.cursor)) {
    DbReportV(query.cursor, result, ShownAt(6));
    return result;
  }
  // Programs that read a file know no locale.
  if (destination != kToFile) query.point = DecimalSeparator(Here(13));
  switch (destination) {
    case kToWindow:
      return ShowInWindow(query, title);
    case kToClipboard:
      return CopyToClipboard(query);
    case kToFile:
      return MacroWriteInterrogF(&query, path.c_str(), kMacroWriteFileAfterAsking);
    case kToPrinter:
      return Print(query, title);
    default:
      ReportAndBreak(Here(7), u"Display dest=%i", {static_cast<int32_t>(destination)});
      return kSuccess;
  }
}

ResultCode AddColumn(_MacroIntS& query, const char16_t* name, uint32_t type, uint32_t size) {
  _MacroIntColS& column = query.columns.emplace_back(_MacroIntColS{.name = name});
  column.kind = siblings::ClassOf(type);
  const bool is_moment = column.kind == siblings::ValueClass::kMoment;
  column.width = type == kFldTime   ? kTimeWidth
                 : is_moment        ? kMomentWidth
                 : type == kFldMemo ? kMostColumnWidth
                                    : std::min(size, kMostColumnWidth);
  const uint32_t room = is_moment ? kMomentWidth : column.width;
  column.value.resize(room + 1);
  query.line_width += column.width + 1;
  const auto number = static_cast<uint32_t>(query.columns.size());
  const ResultCode result = DbDefineF(query.cursor, number, column.value.data(), room, &column.length,
                                      type == kFldRaw ? kFldAlphanumeric : type, &column.indicator);
  if (result) ReportAndBreak(result, Here(8), u"Code=%i, Index=%i", {result, number});
  return result;
}

}  // namespace

ResultCode MacroIntInitTaskF(uint32_t instance) { return tasks.Make(instance); }

ResultCode MacroOpenInterrogWndF(_FVSqlS* cursor, const char16_t* statement, const char16_t* title) {
  _MacroIntTaskS* task = tasks.Current();
  if (!task || !DbStmtConnH(cursor)) return kBadHandle;
  const Query query = task->queries.emplace_back(std::make_shared<_MacroIntS>());
  query->cursor = cursor;
  siblings::FetchWholeNumbers(cursor);
  const ResultCode result = Deliver(*query, statement, title);
  if (result != kSuccess || !query->window) Remove(query);
  return result;
}

int64_t MacroProcessIntDlgBoxMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  _MacroIntTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG) {
    task->path[0] = 0;
    CheckRadioButton(dialog, kToWindowButton, kToPrinterButton, kToWindowButton);
    SendDlgItemMessageW(dialog, kDestinationPath, EM_LIMITTEXT, kMostFileName, 0);
  }
  if (message != WM_COMMAND) return message == WM_INITDIALOG;
  const int32_t id = wparam & 0xFFFF;
  if (id >= kToWindowButton && id <= kToPrinterButton)
    CheckRadioButton(dialog, kToWindowButton, kToPrinterButton, id);
  if (id == IDCANCEL) EndDialog(dialog, 0);
  if (id != IDOK) return true;
  int32_t button = kToPrinterButton;
  while (button > kToWindowButton && !IsDlgButtonChecked(dialog, button)) --button;
  if (button == kToFileButton) GetDlgItemTextW(dialog, kDestinationPath, task->path, kMostFileName + 1);
  EndDialog(dialog, button - kToWindowButton + kToWindow);
  return true;
}

ResultCode MacroDescribeColumnsF(const char16_t* statement, _MacroIntS* handle) {
  const Query query = Hold(handle);
  if (!query) return kBadHandle;
  siblings::DbCursor description;
  if (description.Open(DbDataConnH(), statement, ShownAt(9), kDbDescribeOnly)) return kSqlParseError;
  query->columns.clear();
  query->line_width = 0;
  char16_t name[kMostColumnName + 1];
  for (uint32_t number = 1, size, type;; ++number) {
    ResultCode result = DbDescribeF(description, number, name, kMostColumnName, &size, &type);
    if (result == kBadParameter) return kSuccess;  // there are no more columns
    if (result) DbReportV(description, result, ShownAt(10));
    if (!result) result = AddColumn(*query, name, type, size);
    if (result) return query->end = result;
  }
}

uint32_t MacroGetNextLineU(_VsEdtS* window) {
  const Query query = QueryOfWindow(window);
  if (!query) return kNoMoreLines;
  if (query->waiting.empty()) return MakeLine(*query);
  query->line = std::move(query->waiting.front());
  query->waiting.pop_front();
  if (query->screen) Expect(VsPrintStrF(query->screen, query->line.c_str()), Here(11));
  return kSuccess;
}

void MacroCloseInterrogV(_VsEdtS* window) {
  if (const Query query = QueryOfWindow(window)) Remove(query);
}

void MacroPutCellV(_MacroIntS* handle, const char16_t* text, uint32_t width) {
  const Query query = Hold(handle);
  if (!query) return;
  const size_t start = query->line.size();
  AppendCell(query->line, TextOrEmpty(text), std::min(width, query->line_width));
  if (query->screen) Expect(VsPrintStrF(query->screen, query->line.c_str() + start), Here(12));
}

ResultCode MacroWriteInterrogF(_MacroIntS* handle, const char16_t* path, uint32_t mode) {
  const Query query = Hold(handle);
  if (!query) return kBadHandle;
  if (mode == kMacroWritePrintPage) return PrintLines(*query);
  if (!path) return kBadParameter;
  return mode == kMacroWriteFileAfterAsking && !MayWrite(path) ? kSuccess : WriteFile(*query, path);
}
