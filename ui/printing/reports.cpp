// The two standard reports over the selection buffer: rows of the print group, and records as the record form
// holds them.
#include "foundation/errors/internal_error.h"
#include "program/actions/handlers.h"
#include "program/actions/record_checks.h"
#include "program/records/found_records.h"
#include "program/runtime/instance.h"
#include "siblings/database/joins.h"
#include "siblings/database/sql_text.h"
#include "siblings/scripts.h"
#include "ui/printing/page.h"
#include "ui/printing/printers.h"
#include "ui/printing/rows.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstview.h"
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

// Returns true for success, and reports other results as internal errors, but for what the user or the
// program has refused, or what has been shown.
bool Succeeds(ResultCode result, uint32_t place) {
  const bool is_known = result == kAlreadyShown || result == kProgrammerRefused || result == kUserRefused;
  return !is_known && Expect(result, place);
}

void TellWhyNot(ResultCode result) {
  if (result == kNotFound) ErrDispVAErrWithAtomV(kNoPrinterAtom, kIconExclamation);
  if (result == kDeviceNotReady) ErrDispVAErrWithAtomV(kNotReadyAtom, kIconExclamation);
  if (result == kAlreadyOpened) ReportAndBreak(result, kRefusedAsOpen);
}

// Handlers of these events may read the record form, or fill the print group from it.
constexpr uint32_t kTellingEvents[] = {
    kEventReportColumn,       kEventBeforeReport,      kEventAfterReport,    kEventBeforePageHeader,
    kEventAfterPageHeader,    kEventBeforePageEnd,     kEventPageFlushed,    kEventBeforePageDrawn,
    kEventBeforeRowChange,    kEventRowChanged,        kEventBeforeCardRead, kEventAfterCardRead,
    kEventFldBeforeJoin,      kEventFldAfterJoin,      kEventFldDbToValue,   kEventFldAnswerChanged,
    kEventGrpBeforeDbToValue, kEventGrpAfterDbToValue, kEventLineSelected};

bool ScriptsCanTell(const char16_t* print_group) {
  if (siblings::SptIsEventEnabledB(kEventBeforeAddFetchedLine) ||
      siblings::SptIsEventEnabledB(kEventAfterAddFetchedLine))
    return true;
  return std::ranges::any_of(kTellingEvents, [&](uint32_t event) {
    return siblings::SptIsSptAttachToGrpEventB(print_group, event) ||
           siblings::SptIsSptAttachToGrpEventB(PrgGetStdVGrpNamePsz(), event);
  });
}

// Returns whether no join of the print group reads a field of another group.
bool JoinsOnlyReadOwnFields(const char16_t* print_group) {
  const KXGrp* group = KXGrp::FindGrpPo(print_group);
  const auto is_own = [&](const std::u16string& input) {
    const _FldS* field = siblings::VarFindFldH(input.c_str());
    return field ? field->group == group
                 : group->FindFldByColNameH(input.c_str()) || group->FindFldH(input.c_str());
  };
  for (_FldS& field : FieldsOf(group)) {
    if (!field.Has(kAttrJoin | kAttrJoinWithGroup)) continue;
    const siblings::SqlText join(TextOrEmpty(FldGetJoinSqlCmdPsz(&field)));
    if (!std::ranges::all_of(join.Inputs(), is_own)) return false;
  }
  return true;
}

// Returns whether the rows can be printed while the record form keeps showing its record.
bool CanLeaveRecordAlone(const char16_t* print_group) {
  return SboxGetCurPosUl() != 0 && Program().dispatch_handler == PrgDefEventHandlerUl &&
         siblings::SptAreOnlyListenersB(Program().event_handler) && !ScriptsCanTell(print_group) &&
         JoinsOnlyReadOwnFields(print_group);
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

  uint32_t copies() const { return copies_; }  // 0 when there is no job

  void StartCopy() const {
    PrtSetPageNoV(1);
    // Without records a page is printed all the same: its header shows that nothing was found.
    if (SboxGetNbOfCardIdUl() == 0) PrtSetVPPDirtyV();
  }

  // Closes the job if it is the report's own. An aborted report leaves no document, even in a job that others
  // will close.
  void Close(uint32_t abort_code) const {
    if (!OpenPage()) return;
    if (abort_code != kPrtFinish) PrtUserAbortV();
    if (is_own_) Succeeds(PrtCloseVPPF(abort_code), kNotClosed);
  }

 private:
  uint32_t copies_ = 0;
  bool is_own_ = false;
};

// Asks the user about the record's changes, before there is a document, and only once: the current action
// keeps the next records from asking again. After No, the report shows what is stored, and a user who does
// not leave the record keeps what he has typed.
bool MayPrint() { return SboxGetNbOfCardIdUl() == 0 || actions::SettleChanges() != actions::Outcome::kStays; }
uint32_t PrintingAction() {
  return PrgGetCurActionIdU() == kActPrintCustomReport ? kActPrintCustomReport : kActPrintReport;
}

// ---- The print group

// Prints a row for each line of the selection buffer. Returns false when it did not get to the end.
bool PrintAllRows(bool leaves_record_alone) {
  const siblings::RememberedJoins joins;
  uint32_t last_asked = 0;
  for (uint32_t line = 1; line <= SboxGetNbOfCardIdUl(); ++line) {
    if (!GoesOn()) return false;
    if (leaves_record_alone) {
      if (line > last_asked) last_asked = records::AskForPrintedRows(line);
      GinstReadLineF(SboxGetMainSBoxGinstHndH(), line);  // doesn't move the selection that the user sees
    }
    const ResultCode result = CardPReadRowFromDbF(line);
    if (result == kNotFound) continue;  // the record was deleted since the search
    if (!Succeeds(result, kRowNotRead)) return false;
    PrgUpdateSBoxTitleV();
    PrtPrintIMPRowV();
  }
  return GoesOn();
}

// Adds column titles to the header of a page that the program has opened. If the program has written a text
// there, titles are its own business, too.
void AddColumnTitles() {
  const Page* page = OpenPage();
  if (!page || page->is_dirty) return;
  PrtClearVPPV();
  PrtPrintStdHeaderF(nullptr);
}

void PrintRowReport(const char16_t* document, const char16_t* group, PageSize least, bool needs_titles,
                    bool leaves_record_alone) {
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
    is_whole = PrintAllRows(leaves_record_alone);
    if (is_whole) PrgTriggerEventUl(kEventStandardReport, group, nullptr);
    PrtTriggerOldPrtEventN(is_whole ? kPrtPhaseFinished : kPrtPhaseAborted);
  }
  job.Close(is_whole ? kPrtFinish : kPrtAbort);
}

// ---- The record form

ResultCode ShowRecord(uint32_t line) {
  if (const ResultCode result = SboxSelLineF(line)) return result;
  if (!SboxGetMainSBoxFormHndH()) return CardReadOnRecChgF();  // only the grid reads the record by itself
  if (!Program().record_is_missing) return kSuccess;
  return records::Groups().last_reading ? records::Groups().last_reading : kNotFound;
}

// Returns the width of a record's longest line, so that the proposed font leaves the values the room that
// they have in the form.
uint32_t ColumnsOfRecord(const char16_t* group) {
  uint32_t columns = kLeastRecordColumns;
  for (const FieldRef& field : VisibleFields(group))
    columns = std::max<uint32_t>(columns, kValueColumn + 1 + field.Get()->display_size);
  return std::min(columns, kMostRecordColumns);
}

// Returns a field's value in full, with the line ends of a memo.
std::u16string WholeValue(_FldS& field) {
  std::u16string text(TrimRight(PrintedValue(field, field.value_size)));
  const std::u16string_view value = field.Value().Text();
  for (size_t at = 0; field.type == kFldMemo && at < std::min(text.size(), value.size()); ++at)
    if (value[at] == u'\r' || value[at] == u'\n') text[at] = value[at];
  return text;
}

// Prints a value. One that is too long goes on below, broken at a blank where there is one. Returns the
// number of lines.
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

// Prints a record, and returns the number of its lines.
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

// Puts a line between two records, or begins a new page when the next record, taken to be as long as the
// last, doesn't fit.
void SeparateRecords(const Page& page, uint32_t lines) {
  if (!page.Fits(uint64_t{1} + lines)) return EndWrittenPage();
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

void ShowAgain(uint32_t line, bool record_is_shown = false) {
  if (line == 0 || line > SboxGetNbOfCardIdUl() || SboxGetCurPosUl() == line) return;
  if (record_is_shown) {
    records::SelectLineQuietly(line);
  } else if (const ResultCode result = ShowRecord(line); result != kNotFound) {
    Succeeds(result, kLineNotRestored);
  }
  PrgUpdateSBoxTitleV();
}

void PrintRecordReport(const char16_t* document, const char16_t* group) {
  const ReportJob job(document, ColumnsOfRecord(group), kLeastLines);
  bool is_whole = true;
  for (uint32_t copy = 0; copy < job.copies() && is_whole; ++copy) {
    job.StartCopy();
    is_whole = PrintAllRecords(*CurrentPage(), group);
    if (!is_whole) break;
    PrgTriggerEventUl(kEventStandardReport, group, nullptr);
    EndWrittenPage();
  }
  job.Close(is_whole ? kPrtFinish : kPrtAbort);
}

}  // namespace

ResultCode PrtStdImInitTaskF(uint32_t instance) { return print_group_layouts.Make(instance); }

uint64_t PrtPrintIMPRowV() {
  const uint32_t* layout = print_group_layouts.Current();
  return layout ? PrtPrintGrpRowV(PrgGetStdPGrpNamePsz(), *layout, true) : 0;
}

void PrtStartStdReportWithImpV(const char16_t* document) {
  uint32_t* layout = print_group_layouts.Current();
  if (!layout || !MayPrint()) return;
  const actions::CurrentAction current(PrintingAction());
  const char16_t* group = PrgGetStdPGrpNamePsz();
  const GroupLayout needed = LayOut(group);
  *layout = needed.kind;
  if (*layout != kPrtColumnLayout && *layout != kPrtFormLayout)
    return ReportAndBreak(kUnknownLayout, u"Report type=%u", {*layout});
  const bool has_columns = *layout == kPrtColumnLayout;
  const bool needs_titles = has_columns && OpenPage() && !OpenPage()->has_column_titles;
  if (has_columns) PrtSetColHeaderModeV(true);

  const uint32_t shown_line = SboxGetCurPosUl();
  const bool leaves_record_alone = CanLeaveRecordAlone(group);
  PrintRowReport(document, group, {needed.columns, needed.lines}, needs_titles, leaves_record_alone);
  PrtSetColHeaderModeV(false);
  ShowAgain(shown_line, leaves_record_alone);
}

void PrtStartStdReportWithQvV(const char16_t* document) {
  if (MayPrint()) {
    const actions::CurrentAction current(PrintingAction());
    const uint32_t shown_line = SboxGetCurPosUl();
    PrintRecordReport(document, PrgGetStdVGrpNamePsz());
    ShowAgain(shown_line);
  }
  if (const WindowHandle main_window = ProgramMainWindow()) SetFocus(main_window);
}
