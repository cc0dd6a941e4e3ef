// The selection buffer: its lines, its grid window and the dialog that goes to a line. With the window its
// form edits the lines, without it the group instance; both end in the same state.
#include "resources/selection_buffer.h"

#include "environment/windows/dialog_base.h"
#include "foundation/errors/messages.h"
#include "program/records/found_records.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "rowsets/lines/visiting.h"
#include "siblings/forms.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/act.h"
#include "zqkrnl/db.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace siblings;
using records::SelectLineQuietly;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::SBOXMAIN, number); }
constexpr uint32_t kNotActive = At(1), kNotAppended = At(2), kWrongCount = At(3), kNotEmptied = At(5),
                   kNotDeleted = At(6), kNotInserted = At(7), kNotSaved = At(8), kNoWindow = At(9),
                   kNotReloaded = At(10);
constexpr int32_t kGridLeft = 266, kGridTop = 270, kGridWidth = 280, kGridHeight = 75;  // dialog units

struct SelectionBuffer {
  InstanceRef lines;
  Form* grid = nullptr;
};
InstanceTable<SelectionBuffer> buffers;

_GrpInstS* Lines() { return SboxGetMainSBoxGinstHndH(); }
Form* Grid() { return SboxGetMainSBoxFormHndH(); }
const char16_t* GroupName() { return PrgGetStdLstGrpNamePsz(); }
KXGrp* Group() { return KXGrp::FindGrpPo(GroupName()); }
bool HasLine(uint32_t line) { return line >= 1 && line <= SboxGetNbOfCardIdUl(); }

// Makes the buffer's lines those of the fields. Returns false when it has none.
bool Activate() { return Lines() && Expect(Reselect(InstanceRef(Lines())), kNotActive); }

// ---- Filling

// Appends a line for each record found. Returns kDestinationFull when there are more than the limit.
ResultCode AppendRows(_FVSqlS* cursor, uint32_t most_rows, uint32_t& count) {
  const InstanceRef lines(Lines());
  records::FoundRows rows(cursor, most_rows);
  records::FoundRecords found(cursor);
  ResultCode result = rows.Execute();
  while (!result) {
    result = rows.Fetch();
    if (result == kNotFound) return kSuccess;
    if (result) break;
    if (!found.Take()) continue;
    if (most_rows && count == most_rows) return kDestinationFull;
    if ((result = rows.RunJoins())) return result;
    if (!Expect(result = GinstAppendLineF(lines.Get(), kLineUnchanged), kNotAppended)) return result;
    ++count;
  }
  DbReportV(cursor, result, kReportAlways);
  return result;
}

// Brings the current line back into the fields, which hold a row that is no line.
void DropFetchedRow() {
  if (Activate()) Expect(rowsets::ReturnToLine(*Lines(), SboxGetNbOfCardIdUl()), kNotReloaded);
}

// ---- Packed rows

// Puts a packed row into the fields. In a new line all values count as entered, also those that equal a
// default answer: the record is read by them.
void UnpackIntoFields(const char16_t* row, bool is_new_line) {
  for (_FldS& field : FieldsOf(Group())) {
    const char16_t* part = std::exchange(row, row + field.value_size);
    if (!FldIsPartOfMainTblB(&field)) continue;
    const SlotView value = field.Value();
    if (!is_new_line && memcmp(value.data, part, value.ByteSize()) == 0) continue;
    field.NewValue().Put(part, value.width);
    Apply(field, kEntered);
    // The copy of a key is always required, although the record may leave that part empty.
    if (field.Has(kAttrKey) && IsBlankValue(field, value)) field.state |= kValValid;
  }
}

void PackField(const _FldS& field, char16_t* part) {
  std::fill_n(part, field.value_size, u'\0');  // raw data takes only half of it
  memcpy(part, field.value, field.Value().ByteSize());
}

// Stores a packed row in the current line, also when the grid refuses it: the line must name its record.
void WriteCurrentLine(const char16_t* row, bool is_new_line) {
  if (!Activate() || SboxGetCurPosUl() == 0) return;
  UnpackIntoFields(row, is_new_line);
  if (Grid() && FormStoreLineF(Grid()) == kSuccess) return;
  if (!Activate()) return;
  FldGrpSetAllValidFlagF(GroupName(), true);
  FldGrpExecAllJoinV(GroupName(), nullptr, false);
  WalkFields(*Group(), 0, [](_FldS& field) {
    if (field.Has(kAttrJoinAfterValidation) && FldIsValChgB(&field)) FldExecJoinF(nullptr, &field, false);
    return kSuccess;
  });
  Expect(GinstSaveLineF(Lines(), SboxGetCurPosUl()), kNotSaved);
  if (Grid()) ShowMessage(kMessageInvalidLine, {});
}

// ---- The window and the dialog

_RectS PlaceOfGrid(WindowHandle parent) {
  const uint32_t units = GetDialogBaseUnits();
  const auto across = [&](int32_t length) { return length * static_cast<int32_t>(units & 0xFFFF) / 4; };
  const auto down = [&](int32_t length) { return length * static_cast<int32_t>(units >> 16) / 8; };
  _RectS place = {across(kGridLeft), down(kGridTop), across(kGridLeft) + across(kGridWidth),
                  down(kGridTop) + down(kGridHeight)};
  WutEnsureRectVisibleB(parent, &place, true);
  return place;
}

void CheckToggleAction(bool checked) {
  _ActionS* action = ActFindActionByIdH(0, kActToggleSelectionBuffer);
  if (action) checked ? ActCheckMarkActionF(action) : ActUncheckMarkActionF(action);
}

void FillDialog(WindowHandle dialog) {
  char16_t format[81], text[101];
  GetDlgItemTextW(dialog, kGoToLabel, format, std::size(format));
  FormatText(text, std::size(text), format, SboxGetNbOfCardIdUl());
  SetDlgItemTextW(dialog, kGoToLabel, text);
  FormatText(text, std::size(text), u"%lu", SboxGetCurPosUl());
  WndUtilAttachUpDown(GetDlgItem(dialog, kGoToNumber), kGoToArrows, 1, SboxGetNbOfCardIdUl() & 0xFFFF);
  SetDlgItemTextW(dialog, kGoToNumber, text);
}

// Returns the line whose number the user has typed; 0 when there is none.
uint32_t TypedLine(WindowHandle dialog) {
  char16_t text[12] = {};
  GetDlgItemTextW(dialog, kGoToNumber, text, std::size(text));
  uint64_t line = 0;
  for (char16_t digit : TrimLeft(TrimRight(TextOrEmpty(text)))) {
    if (digit < u'0' || digit > u'9') return 0;
    line = line * 10 + (digit - u'0');
  }
  return line <= SboxGetNbOfCardIdUl() ? static_cast<uint32_t>(line) : 0;
}

void RunDialogCommand(WindowHandle dialog, int32_t command) {
  if (command == IDCANCEL) EndDialog(dialog, 0);
  if (command != IDOK && command != kGoToApply) return;
  const uint32_t line = TypedLine(dialog);
  if (line == 0) return WutBeepV();
  SboxSelLineF(line);
  if (command == IDOK) EndDialog(dialog, 1);
}

}  // namespace

ResultCode SboxInitTaskF(uint32_t instance) { return buffers.Make(instance); }
void SboxCleanUpTaskV(uint32_t) {}

// ---- The lines

ResultCode SboxCreateGInstF() {
  SelectionBuffer* buffer = buffers.Current();
  if (!buffer) return kBadHandle;
  if (buffer->lines) return kAlreadyExists;
  buffer->lines = InstanceRef(GinstExCreateGInstH(GroupName(), kHorizontalInstance, 0, false,
                                                  kDefaultCacheSize, kDefaultCacheSize, 0));
  if (buffer->lines) return kSuccess;
  return Group() ? kOutOfMemory : kNotFound;
}

_GrpInstS* SboxGetMainSBoxGinstHndH() { return buffers.Current() ? buffers.Current()->lines.Get() : nullptr; }
uint32_t SboxGetNbOfCardIdUl() { return GinstGetNbOfLineU(Lines()); }
uint32_t SboxGetCurPosUl() { return GinstGetCurLineU(Lines()); }

ResultCode SboxFillFromCursorF(_FVSqlS* cursor, uint32_t most_rows, uint32_t* count) {
  if (count) *count = 0;
  if (DbStateU(cursor) == kBadHandle || !Activate()) return kBadHandle;
  if (_FldS* row_id = FldGrpFindFldH(GroupName(), u"$ROWID")) {
    FldChgValToDefValF(nullptr, row_id);
    FldSetValidFlagF(row_id, true);
  }
  uint32_t loaded = 0;
  const ResultCode result = AppendRows(cursor, most_rows, loaded);
  DropFetchedRow();
  FormLinesLoadedV(Grid());
  const bool is_at_limit = result == kDestinationFull && most_rows && loaded == most_rows;
  if (result && !is_at_limit) return result;
  if (SboxGetNbOfCardIdUl() != loaded) ReportAndBreak(kBadPosition, kWrongCount);
  if (is_at_limit) ShowAtomMessage(u"$SBO", {}, kIconInformation);
  if (count) *count = loaded;
  return kSuccess;
}

ResultCode SboxSelLineF(uint32_t line) {
  if (!HasLine(line)) return kNotFound;
  if (!Grid()) {
    if (Activate()) SelectLineQuietly(line);
    return kSuccess;
  }
  const ResultCode result = FormSelLineF(Grid(), line, kFormWithEvents);
  if (result == kOutOfMemory) {
    ErrDispOOMV();
  } else if (result && result != kProgrammerRefused) {
    ShowMessage(kMessageInvalidLine, {});
  }
  return result ? kProgrammerRefused : kSuccess;
}

void SboxEmptyV() {
  if (!Activate()) return;
  Expect(
      Grid() ? FormDelAllLinesF(Grid(), kDropLinesSilently) : GinstDelAllLineF(Lines(), kDropLinesSilently),
      kNotEmptied);
}

ResultCode SboxDelLineF(uint32_t line) {
  if (!HasLine(line) || !Activate()) return kNotFound;
  const uint32_t current = SboxGetCurPosUl();
  if (current != line) SelectLineQuietly(line);
  if (SboxGetCurPosUl() == line)
    Expect(Grid() ? FormDelCurLineF(Grid()) : GinstDelLineF(Lines()), kNotDeleted);
  if (current != line && HasLine(current)) SelectLineQuietly(current);
  return kSuccess;
}

// ---- Packed rows

uint32_t SboxGetLineSizeU() {
  uint32_t size = 0;
  for (const _FldS& field : FieldsOf(Group())) size += field.value_size;
  return size;
}

ResultCode SboxInsLineF(const char16_t* row) {
  if (!row) return kBadParameter;
  if (!Activate()) return kBadHandle;
  ResultCode result;
  if (SboxGetCurPosUl() == 0) {
    result = Grid() ? FormAppendLineF(Grid()) : GinstAppendEmptyLineF(Lines(), kLineUnchanged);
  } else {
    result = Grid() ? FormInsLineF(Grid()) : GinstInsEmptyLineF(Lines(), kLineUnchanged);
  }
  if (Expect(result, kNotInserted)) WriteCurrentLine(row, true);
  return result;
}

ResultCode SboxChgCurLineF(const char16_t* row) {
  if (!row) return kBadParameter;
  WriteCurrentLine(row, false);
  return kSuccess;
}

ResultCode SboxGetCurLineF(char16_t* row) {
  if (!row) return kBadParameter;
  Activate();
  for (const _FldS& field : FieldsOf(Group())) PackField(field, std::exchange(row, row + field.value_size));
  return kSuccess;
}

ResultCode SboxGetCurCardIdF(char16_t* identifier) {
  if (!identifier) return kBadParameter;
  Activate();
  const _FldS* first = FldGrpFindNFldH(GroupName(), 1);
  if (!first) return kBadHandle;
  PackField(*first, identifier);
  return kSuccess;
}

// ---- The grid window

ResultCode SboxCreateWndF(WindowHandle parent) {
  if (!Lines()) return kNotFound;
  if (Grid()) return kAlreadyExists;
  const _RectS place = PlaceOfGrid(parent);
  const FormCreation grid = {.parent = parent,
                             .x = place.left,
                             .y = place.top,
                             .width = place.right - place.left,
                             .height = place.bottom - place.top,
                             .kind = kListGrid,
                             .style = kFormSelectionBufferStyle,
                             .docking = PrgIsStdWindowUseDockingB() ? kFormDockedGrid : kFormFree,
                             .instance = Lines(),
                             .callback = SboxNotifyOnEventB};
  Expect(FormCreateF(grid, &buffers.Current()->grid), kNoWindow);
  return kSuccess;
}

Form* SboxGetMainSBoxFormHndH() { return buffers.Current() ? buffers.Current()->grid : nullptr; }

ResultCode SboxShowWndF(bool show) {
  if (!Grid()) return kNotFound;
  if (show && SboxGetCurPosUl() != 0) SelectLineQuietly(SboxGetCurPosUl());  // nobody leaves the record
  CheckToggleAction(show);
  FormShowF(Grid(), show);
  return kSuccess;
}

bool SboxIsWndVisibleB() { return FormIsShownB(Grid()); }

void SboxRefreshWndV() {
  if (WindowHandle window = FormWindowH(Grid(), kFormGridWindow))
    RedrawWindow(window, nullptr, {}, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME);
}

void SboxSetTitleV(const char16_t* title) {
  if (WindowHandle frame = FormWindowH(Grid(), kFormFrameWindow)) SetWindowTextW(frame, title ? title : u"");
}

bool SboxNotifyOnEventB(uint32_t event, uint64_t first, uint64_t second, uint32_t* answer) {
  if (event == kFormDestroyed && buffers.Current()) buffers.Current()->grid = nullptr;
  if (event != kFormClosing) return true;
  if (PrgTriggerEventUl(kEventSelectionBuffer, EventNumber(first), EventNumber(second)) == 0)
    Expect(SboxShowWndF(false), kNoWindow);
  if (answer) *answer = kProgrammerRefused;
  return false;
}

void SboxGoToLineDlgV() { ShowDialog(kGoToLineDialog, ProgramMainWindow(), SboxDlgBoxProcB); }

int64_t SboxDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) FillDialog(dialog);
  if (message == WM_COMMAND) RunDialogCommand(dialog, static_cast<int32_t>(wparam & 0xFFFF));
  return message == WM_INITDIALOG || message == WM_COMMAND;
}
