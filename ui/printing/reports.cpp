// The two standard reports over the selection buffer: rows of the print group, and records as the record form
// holds them.
#include "foundation/errors/internal_error.h"
#include "program/runtime/instance.h"
#include "ui/printing/page.h"
#include "ui/printing/printers.h"
#include "ui/printing/rows.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtreport.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kUnknownLayout = Place(Module::PRTSTDIM, 3),
                   kKeyTableNotMarked = Place(Module::PRTSTDIM, 4),
                   kRefusedAsOpen = Place(Module::PRTSTDIM, 5), kRowNotRead = Place(Module::PRTSTDIM, 6),
                   kNotClosed = Place(Module::PRTSTDIM, 7), kLineNotRestored = Place(Module::PRTSTDIM, 8),
                   kRecordNotRead = Place(Module::PRTSTDV, 1);
constexpr uint32_t kKeyTableFlag = 2;
constexpr uint32_t kLeastRecordColumns = 45, kMostRecordColumns = 90, kMostPrompt = 39, kValueColumn = 40;

InstanceTable<uint32_t> print_group_layouts;

// True for success. What the user or the program has refused, or has been told, is no internal error.
bool Succeeds(ResultCode result, uint32_t place) {
  const bool is_known = result == kAlreadyShown || result == kProgrammerRefused || result == kUserRefused;
  return !is_known && Expect(result, place);
}

void TellWhyNot(ResultCode result) {
  if (result == kNotFound) ErrDispVAErrWithAtomV(kNoPrinterAtom, kIconExclamation);
  if (result == kDeviceNotReady) ErrDispVAErrWithAtomV(kNotReadyAtom, kIconExclamation);
  if (result == kAlreadyOpened) ReportAndBreak(result, kRefusedAsOpen);
}

bool GoesOn() { return !PrtIsAbortedB() && OpenPage(); }

// The job of a report: its own, or the one that was open.
class ReportJob {
 public:
  ReportJob(const char16_t* document, uint32_t least_columns, uint32_t least_lines) {
    const ResultCode result = PrtOpenVPPViaUsrF(document, least_columns, least_lines, &copies_);
    is_own_ = result == kSuccess;
    if (result == kAlreadyOpened) {
      copies_ = 1;
    } else {
      TellWhyNot(result);
    }
  }

  uint32_t copies() const { return copies_; }  // 0: there is no job

  void StartCopy() const {
    PrtSetPageNoV(1);
    if (SboxGetNbOfCardIdUl() == 0) PrtSetVPPDirtyV();  // its header shows that nothing was found
  }

  void Close(uint32_t abort_code) const {
    if (is_own_ && OpenPage()) Succeeds(PrtCloseVPPF(abort_code), kNotClosed);
  }

 private:
  uint32_t copies_ = 0;
  bool is_own_ = false;
};

// ---- The print group

// False when it did not get to the end.
bool PrintAllRows() {
  for (uint32_t line = 1; line <= SboxGetNbOfCardIdUl(); ++line) {
    if (!GoesOn()) return false;
    const ResultCode result = CardPReadRowFromDbF(line);
    if (result == kNotFound) continue;  // deleted since the search
    if (!Succeeds(result, kRowNotRead)) return false;
    PrgUpdateSBoxTitleV();
    PrtPrintIMPRowV();
  }
  return GoesOn();
}

// To the header of a page that the program has opened. Below a text of its own, titles are its business, too.
void AddColumnTitles() {
  const Page* page = OpenPage();
  if (!page || page->is_dirty) return;
  PrtClearVPPV();
  PrtPrintStdHeaderF(nullptr);
}

void PrintRowReport(const char16_t* document, const char16_t* group, PageSize least, bool needs_titles) {
  const ReportJob job(document, least.columns, least.lines);
  Succeeds(FldGrpSetFlagOfAllPrimTableFldF(group, kKeyTableFlag), kKeyTableNotMarked);
  if (job.copies() == 0) return;
  if (const int32_t refusal = PrtTriggerOldPrtEventN(kPrtPhaseStart)) {
    job.Close(kPrtAbortSilently);
    return TellWhyNot(static_cast<ResultCode>(refusal));
  }
  bool is_whole = true;
  for (uint32_t copy = 0; copy < job.copies() && is_whole; ++copy) {
    if (copy > 0) EndWrittenPage();
    job.StartCopy();
    if (std::exchange(needs_titles, false)) AddColumnTitles();
    is_whole = PrintAllRows();
    if (is_whole) PrgTriggerEventUl(kEventStandardReport, group, nullptr);
    PrtTriggerOldPrtEventN(is_whole ? kPrtPhaseFinished : kPrtPhaseAborted);
  }
  job.Close(kPrtFinish);
}

// ---- The record form

ResultCode ShowRecord(uint32_t line) {
  if (const ResultCode result = SboxSelLineF(line)) return result;
  if (!SboxGetMainSBoxFormHndH()) return CardReadOnRecChgF();  // only the grid window has it read
  return Program().record_is_missing ? kNotFound : kSuccess;
}

// So that the font that is proposed leaves the values the room that they have in the form.
uint32_t ColumnsOfRecord(const char16_t* group) {
  uint32_t columns = kLeastRecordColumns;
  for (const FieldRef& field : VisibleFields(group))
    columns = std::max<uint32_t>(columns, kValueColumn + 1 + field.Get()->display_size);
  return std::min(columns, kMostRecordColumns);
}

// In full, and with the line ends of a memo.
std::u16string WholeValue(_FldS& field) {
  std::u16string text(TrimRight(PrintedValue(field, field.value_size)));
  const std::u16string_view value = field.Value().Text();
  for (size_t at = 0; field.type == kFldMemo && at < std::min(text.size(), value.size()); ++at)
    if (value[at] == u'\r' || value[at] == u'\n') text[at] = value[at];
  return text;
}

// What is too long goes on below, after a blank where there is one. Answers the number of its lines.
uint32_t PrintValue(Page& page, std::u16string_view value) {
  const size_t room = page.columns - std::min(page.columns, kValueColumn + 1);
  uint32_t lines = 0;
  do {
    std::u16string_view part = value.substr(0, value.find_first_of(u"\r\n"));
    const bool is_too_long = part.size() > room;
    if (is_too_long) {
      const size_t blank = part.rfind(u' ', room);
      part = part.substr(0, blank == part.npos || blank == 0 ? room : blank);
    }
    if (!part.empty()) page.cursor.column = kValueColumn - 1;
    Write(part);
    PrtSkipLineV();
    ++lines;
    value.remove_prefix(part.size());
    if (is_too_long) {
      value = TrimLeft(value);
    } else {
      value.remove_prefix(value.starts_with(u"\r\n") ? 2 : !value.empty());
    }
  } while (!value.empty() && room > 0 && page.is_open);
  return lines;
}

// Answers the number of its lines.
uint32_t PrintRecord(Page& page, const char16_t* group) {
  if (PrgTriggerEventUl(kEventBeforeReport, group, nullptr) != 0) return 0;
  uint32_t lines = 0;
  for (const FieldRef& field : VisibleFields(group)) {
    if (!field) continue;
    const std::u16string prompt(TrimRight(field.Get()->Text(kPromptText).substr(0, kMostPrompt)));
    const std::u16string value = WholeValue(*field.Get());
    Write(prompt);
    lines += PrintValue(page, value);
  }
  PrgTriggerEventUl(kEventAfterReport, group, nullptr);
  return lines;
}

// The next record is taken to be as long as the last.
void SeparateRecords(const Page& page, uint32_t lines) {
  if (uint64_t{page.cursor.line} + 1 + lines + 1 >= page.lines) return EndWrittenPage();
  if (page.is_dirty) PrtPrintDashLineV();
}

bool PrintAllRecords(Page& page, const char16_t* group) {
  uint32_t lines = 0;
  for (uint32_t line = 1; line <= SboxGetNbOfCardIdUl(); ++line) {
    if (!GoesOn()) return false;
    const ResultCode result = ShowRecord(line);
    if (result == kNotFound) continue;
    if (!Succeeds(result, kRecordNotRead)) return false;
    if (lines > 0) SeparateRecords(page, lines);
    if (!GoesOn()) return false;
    lines = PrintRecord(page, group);
  }
  return GoesOn();
}

void ShowAgain(uint32_t line) {
  if (line == 0 || SboxGetCurPosUl() == line) return;
  if (const ResultCode result = ShowRecord(line); result != kNotFound) Succeeds(result, kLineNotRestored);
  PrgUpdateSBoxTitleV();
}

void PrintRecordReport(const char16_t* document, const char16_t* group) {
  const ReportJob job(document, ColumnsOfRecord(group), kLeastLines);
  bool is_whole = true;
  for (uint32_t copy = 0; copy < job.copies() && is_whole; ++copy) {
    job.StartCopy();
    is_whole = PrintAllRecords(*CurrentPage(), group);
    if (is_whole) PrgTriggerEventUl(kEventStandardReport, group, nullptr);
    EndWrittenPage();
  }
  job.Close(kPrtFinish);
}

}  // namespace

ResultCode PrtStdImInitTaskF(uint32_t instance) { return print_group_layouts.Make(instance); }

uint64_t PrtPrintIMPRowV() {
  const uint32_t* layout = print_group_layouts.Current();
  return layout ? PrtPrintGrpRowV(PrgGetStdPGrpNamePsz(), *layout, true) : 0;
}

void PrtStartStdReportWithImpV(const char16_t* document) {
  uint32_t* layout = print_group_layouts.Current();
  if (!layout) return;
  const char16_t* group = PrgGetStdPGrpNamePsz();
  const GroupLayout needed = LayOut(group);
  *layout = needed.kind;
  if (*layout != kPrtColumnLayout && *layout != kPrtFormLayout)
    return ReportAndBreak(kUnknownLayout, u"Report type=%u", {*layout});
  const bool has_columns = *layout == kPrtColumnLayout;
  const bool needs_titles = has_columns && OpenPage() && !OpenPage()->has_column_titles;
  if (has_columns) PrtSetColHeaderModeV(true);

  const uint32_t shown_line = SboxGetCurPosUl();
  PrintRowReport(document, group, {needed.columns, needed.lines}, needs_titles);
  PrtSetColHeaderModeV(false);
  ShowAgain(shown_line);
}

void PrtStartStdReportWithQvV(const char16_t* document) {
  if (SboxGetNbOfCardIdUl() == 0 || PrgChkBeforeCardChgF(nullptr) == kSuccess) {
    const uint32_t shown_line = SboxGetCurPosUl();
    PrintRecordReport(document, PrgGetStdVGrpNamePsz());
    ShowAgain(shown_line);
  }
  if (const WindowHandle main_window = ProgramMainWindow()) SetFocus(main_window);
}
