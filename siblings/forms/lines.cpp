// The lines of a list: selecting, adding, deleting, validating and refilling them. They are the instance's;
// the form adds the events of the change of record, the rules for the user's empty row, and the drawing.
#include "platform/desktop/windows/clipboard.h"
#include "siblings/database/joins.h"
#include "siblings/forms/form.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/prgevent.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/wutwindow.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

constexpr uint32_t kSavingSelection = kSelectChildren | kSelectReloading;

enum class Selector { kProgram, kProgramWithEvents, kUser };

uint32_t Count(const FormRecord& form) { return GinstGetNbOfLineU(form.instance); }
uint32_t CurrentLine(const FormRecord& form) { return GinstGetCurLineU(form.instance); }

// Returns whether a line is deleted. This does not track the active line, since that may add one.
bool IsDeleted(const FormRecord& form, uint32_t line) {
  const bool is_in_fields = line == CurrentLine(form) && GinstIsCurrentB(form.instance);
  return (is_in_fields ? GinstExGetLineStateU(form.instance, false)
                       : GinstGetThisLineStateU(form.instance, line)) == kLineDeleted;
}

bool IsPending(const FormRecord& form) {
  return !form.IsReadOnlyGrid() && CurrentLine(form) && GinstIsLineEmptyB(form.instance);
}

// Refers to a line, and stays with it while others come and go.
class KeptLine {
 public:
  KeptLine(const FormRecord& form, uint32_t line)
      : form_(form), line_(line), bookmark_(line ? GinstGetLineBookmarkP(form.instance, line) : 0) {}
  uint32_t Number() const {  // 0 when it is gone
    if (!bookmark_) return 0;
    if (GinstGetLineBookmarkP(form_.instance, line_) == bookmark_) return line_;
    return GinstGetLineIndexFromBookmarkU(form_.instance, bookmark_);
  }

 private:
  const FormRecord& form_;
  uint32_t line_;
  uint64_t bookmark_;
};

// Runs an operation on the lines of a list. Its instance becomes the active one, and the lines are drawn
// again.
template <class Work>
ResultCode EditLines(Form* handle, Work work) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (!form.IsList() || !form.instance) return kBadParameter;
    if (const ResultCode result = Activate(form)) return result;
    const ResultCode result = work(form);
    InvalidateRows(form);
    Follow(form);
    return result;
  });
}

void ShowCurrentLine(FormRecord& form) {
  if (form.is_filling) return;
  EndDrag(form);
  PlaceCaret(form, 0, kFormSelectAll);
}

void GoToInvalidField(FormRecord& form) {
  for (const ValuePlace& place : form.places) {
    _FldS* field = place.field.Get();
    if (!FldIsSelectableB(field) || FldIsValValidB(field)) continue;
    MakeCurrent(form, field, 0, kFormSelectAll, OwnMoveFlags(form));
    return;
  }
}

// Reads a line without saving the former one: the fields of a read-only grid may hold a foreign row.
ResultCode ReadIntoGrid(FormRecord& form, uint32_t line) {
  if (const ResultCode result = GinstReadLineF(form.instance, line)) return result;
  return GinstExSelLineF(form.instance, line, kSelectChildren | kSelectGivenEvents, 0);
}

ResultCode ChangeLine(FormRecord& form, uint32_t line, Selector selector) {
  if (form.IsReadOnlyGrid()) return ReadIntoGrid(form, line);
  uint32_t options = kSavingSelection | (selector == Selector::kProgram ? 0u : kSelectAndValidate);
  if (selector == Selector::kUser && line != CurrentLine(form) && IsPending(form)) {
    const KeptLine target(form, line);
    if (const ResultCode result = GinstExDelLineF(form.instance, AsNumber(form.handle), 0)) return result;
    line = target.Number();
    options = kSavingSelection;  // the line that has taken its place is not one that the user leaves
  }
  const ResultCode result = GinstExSelLineF(form.instance, line, options, 0);
  if (result == kInvalidValue) GoToInvalidField(form);
  return result;
}

ResultCode SelectLine(FormRecord& form, uint32_t line, Selector selector) {
  if (line == 0 || line > Count(form)) return kNotFound;
  EndFill(form);
  const KeptLine target(form, line);  // handlers save records, which may add rows
  const bool with_events = selector != Selector::kProgram;
  if (with_events &&
      PrgTriggerEventUl(kEventBeforeRowChange, form.handle, EventNumber(line)) == kProgrammerRefused)
    return kProgrammerRefused;
  if (const ResultCode result = Activate(form)) return result;
  line = target.Number();
  if (line == 0) return kNotFound;
  InvalidateRow(form, form.shown_line);
  if (const ResultCode result = ChangeLine(form, line, selector)) return result;
  ShowCurrentLine(form);
  if (with_events && form.handle)
    PrgTriggerEventUl(kEventRowChanged, form.handle, EventNumber(CurrentLine(form)));
  return kSuccess;
}

ResultCode CheckBeforeLeavingRow(FormRecord& form) {
  if (const ResultCode result = Activate(form)) return result;
  return IsPending(form) ? kSuccess : CheckCurrentField(form, OwnMoveFlags(form));
}

ResultCode AddLine(Form* handle, bool appends) {
  return EditLines(handle, [&](FormRecord& form) -> ResultCode {
    const bool is_editable = !form.IsReadOnlyGrid();
    if (is_editable && !GinstAllowInsertLineB(form.instance)) return kProgrammerRefused;
    const uint32_t state = is_editable ? kLineInserted : kLineUnchanged;
    const ResultCode result =
        appends || !CurrentLine(form)
            ? GinstExAppendEmptyLineF(form.instance, state, true, is_editable, AsNumber(handle), true)
            : GinstExInsEmptyLineF(form.instance, state, true, is_editable, AsNumber(handle));
    if (result == kInvalidValue) GoToInvalidField(form);
    if (result != kSuccess) return result;
    if (is_editable) FldGrpShowNamesV(std::u16string(form.group_name).c_str(), form.screen);
    if (_FldS* first = is_editable ? FirstStop(form) : nullptr)
      MakeCurrent(form, first, 0, kFormSelectAll, OwnMoveFlags(form));
    ShowCurrentLine(form);
    return kSuccess;
  });
}

ResultCode ValidateFields(FormRecord& form, _FldS** failed) {
  const std::u16string group = form.group_name;
  return FldGrpValidAllValF(group.c_str(), true, true, form.screen, form.inner, failed, nullptr);
}

// Validates the fields, and goes to the one that is wrong, wherever the user is.
ResultCode ValidateCurrentLine(FormRecord& form) {
  _FldS* failed = nullptr;
  const ResultCode result = ValidateFields(form, &failed);
  if (result) {
    EndFill(form);
    MakeCurrent(form, failed, 0, kFormSelectAll, 0);
    ShowCurrentLine(form);
  }
  return result;
}

ResultCode ValidateLines(FormRecord& form) {
  // The current line comes first, and is checked as the fields hold it: what is wrong there cannot be stored.
  if (const ResultCode result = Activate(form)) return result;
  const bool is_edited = CurrentLine(form) && !IsPending(form) && FldGrpIsAnyValChgB(form.group_name.c_str());
  if (const ResultCode result = is_edited ? ValidateCurrentLine(form) : kSuccess) return result;

  GinstTrackActiveLineF(form.instance, false);
  const KeptLine former(form, CurrentLine(form)), pending(form, IsPending(form) ? CurrentLine(form) : 0);
  bool has_selected = is_edited;
  for (uint32_t line = 1; line <= Count(form); ++line) {
    const uint32_t state = GinstGetThisLineStateU(form.instance, line);
    if ((state != kLineChanged && state != kLineInserted) || line == pending.Number()) continue;
    if (is_edited && line == former.Number()) continue;
    has_selected = true;
    if (const ResultCode result = Activate(form)) return result;
    if (const ResultCode result = GinstExSelLineF(form.instance, line, kSavingSelection, 0)) return result;
    if (const ResultCode result = ValidateCurrentLine(form)) return result;
  }
  if (!form.instance) return kBadHandle;
  const uint32_t line = former.Number() ? former.Number() : CurrentLine(form);
  if (!has_selected || !line) return kSuccess;
  const ResultCode result = GinstExSelLineF(form.instance, line, kSavingSelection, 0);
  ShowCurrentLine(form);  // the value may have got its mask under the caret
  return result;
}

// Returns the columns of the current row, with tabs between them.
std::u16string TextOfCurrentRow(const FormRecord& form) {
  std::u16string row;
  for (const ValuePlace& place : form.places) {
    _FldS* field = place.field.Get();
    const uint32_t size = FldGetMaxValSizeU(field);
    std::u16string value(size + 1, 0), text(size + 1, 0);
    char16_t* room = value.data();
    if (field && GinstExLoadFldValF(form.instance, CurrentLine(form), 1, &field, &room, nullptr) == kSuccess)
      FldFmtValTxtF(field, room, text.data(), size);
    StrTrimStrV(text.data());
    if (&place != form.places.data()) row += u'\t';
    row += text.c_str();
  }
  return row;
}

}  // namespace

uint32_t forms::LineFrom(const FormRecord& form, uint32_t line, int32_t rows) {
  const int64_t count = Count(form), step = rows < 0 ? -1 : 1;
  if (GinstGetNbOfUndelLineU(form.instance) == count) {
    const int64_t reached = std::max<int64_t>(std::min(int64_t{line} + rows, count), count ? 1 : 0);
    return (reached - line) * step > 0 ? static_cast<uint32_t>(reached) : 0;
  }
  uint32_t found = 0;
  for (int64_t next = line + step; rows != 0 && next >= 1 && next <= count; next += step) {
    if (IsDeleted(form, static_cast<uint32_t>(next))) continue;
    found = static_cast<uint32_t>(next);
    rows -= static_cast<int32_t>(step);
  }
  return found;
}

ResultCode forms::MoveToRow(FormRecord& form, uint32_t line) {
  const KeptLine target(form, line);
  if (const ResultCode refusal = CheckBeforeLeavingRow(form)) return refusal;
  return SelectLine(form, target.Number(), Selector::kUser);
}

void forms::EndFill(FormRecord& form) {
  if (std::exchange(form.is_filling, false)) InvalidateRows(form);
}

// ---- Questions

uint32_t FormGetLineCountU(Form* form) { return GinstGetNbOfLineU(FormGetGInstH(form)); }

uint32_t FormGetCurLineU(Form* handle) {
  return Ask(handle, [](const FormRecord& form) {
    const uint32_t line = CurrentLine(form);
    return form.IsList() && line && IsDeleted(form, line) ? 0 : line;
  });
}

uint32_t FormGetListStateU(Form* handle) {
  return Ask(handle, [](const FormRecord& form) -> uint32_t {
    if (!form.IsList() || !form.instance) return 0;
    const bool allows = GinstAllowChangeLineB(form.instance) || GinstAllowInsertLineB(form.instance) ||
                        GinstAllowDeleteLineB(form.instance);
    return (form.IsReadOnlyGrid() || !allows ? kFormListReadOnly : 0u) |
           (IsPending(form) ? kFormLinePending : 0u);
  });
}

bool FormCanChangeRowB(Form* handle) {
  return Ask(handle, [](const FormRecord& form) {
    if (!form.IsList()) return true;
    if (form.IsReadOnlyGrid() || !CurrentLine(form)) return false;
    const uint32_t state = GinstExGetLineStateU(form.instance, false);
    return state == kLineInserted || (state != kLineDeleted && GinstAllowChangeLineB(form.instance));
  });
}

uint32_t FormRowAtLineU(Form* handle, uint32_t screen_line) {
  return Ask(handle, [&](const FormRecord& form) -> uint32_t {
    if (!form.IsList() || screen_line == 0 || screen_line > form.rows.size() + 1) return 0;
    if (screen_line <= form.rows.size()) return form.rows[screen_line - 1];
    return form.rows.empty() || !LineFrom(form, form.rows.back(), 1) ? Count(form) + 1 : 0;
  });
}

// ---- Selecting

ResultCode FormSelLineF(Form* handle, uint32_t line, uint32_t events) {
  return WithForm(handle, [&](FormRecord& form) {
    return SelectLine(form, line, events ? Selector::kProgramWithEvents : Selector::kProgram);
  });
}

ResultCode FormReloadLineF(Form* handle, uint32_t line) {
  return EditLines(handle, [&](FormRecord& form) -> ResultCode {
    EndFill(form);
    if (line > Count(form)) return kNotFound;
    if (const ResultCode result = line ? GinstReadLineF(form.instance, line) : kSuccess) return result;
    ShowCurrentLine(form);
    return kSuccess;
  });
}

ResultCode FormBeforeRowChgF(Form* form, uint32_t) { return WithForm(form, CheckBeforeLeavingRow); }

ResultCode FormMakeRowCurF(Form* handle, uint32_t row) {
  return WithForm(handle, [&](FormRecord& form) {
    return row == Count(form) + 1 ? FormNewRowF(handle) : SelectLine(form, row, Selector::kUser);
  });
}

void FormAfterClickV(Form* handle) {
  if (const HeldForm form = Hold(handle)) SetFocus(form->surface);
}

ResultCode FormRowStartF(Form* handle) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (FormGetCurLineU(handle)) return kSuccess;
    const uint32_t first = LineFrom(form, 0, 1);
    return first ? SelectLine(form, first, Selector::kUser) : FormNewRowF(handle);
  });
}

// ---- Adding and deleting

ResultCode FormAppendLineF(Form* form) { return AddLine(form, true); }
ResultCode FormInsLineF(Form* form) { return AddLine(form, false); }

ResultCode FormNewRowF(Form* handle) {
  if (FldCloseMemoF() != kSuccess) return kProgrammerRefused;  // its text belongs to the row that is left
  return EditLines(handle, [&](FormRecord& form) -> ResultCode {
    const bool is_pending = IsPending(form);
    if (form.IsReadOnlyGrid() || !GinstAllowInsertLineB(form.instance) ||
        (is_pending && CurrentLine(form) == LineFrom(form, Count(form) + 1, -1))) {
      WutBeepV();
      return kProgrammerRefused;
    }
    const ResultCode left = is_pending ? GinstExDelLineF(form.instance, AsNumber(handle), 0)
                                       : CheckCurrentField(form, OwnMoveFlags(form));
    return left ? left : FormAppendLineF(handle);
  });
}

ResultCode FormDelCurLineF(Form* handle) {
  return EditLines(handle, [&](FormRecord& form) -> ResultCode {
    if (!form.IsReadOnlyGrid() && !GinstAllowDeleteLineB(form.instance)) return kProgrammerRefused;
    if (const ResultCode result = GinstExDelLineF(form.instance, AsNumber(handle), 0)) return result;
    // A deleted line that is kept in its place is still the current one, but is not drawn.
    if (const uint32_t line = CurrentLine(form); line && IsDeleted(form, line)) {
      const uint32_t next = LineFrom(form, line, 1) ? LineFrom(form, line, 1) : LineFrom(form, line, -1);
      if (next) GinstExSelLineF(form.instance, next, 0, 0);
    }
    GinstExSelGInstF(form.instance, true, false);  // another line is current now, with details of its own
    ShowCurrentLine(form);
    return kSuccess;
  });
}

ResultCode FormDelAllLinesF(Form* handle, uint32_t mode) {
  return EditLines(handle, [&](FormRecord& form) {
    form.selected = nullptr;
    return GinstDelAllLineF(form.instance, mode);
  });
}

// ---- Saving

ResultCode FormStoreLineF(Form* handle) {
  const RememberedJoins joins;  // validating runs some of them, too
  return EditLines(handle, [](FormRecord& form) -> ResultCode {
    if (const ResultCode result = ValidateFields(form, nullptr)) return result;
    FldGrpExecAllJoinV(std::u16string(form.group_name).c_str(), nullptr, 0);
    return GinstSaveLineF(form.instance, CurrentLine(form));
  });
}

ResultCode FormValidLinesF(Form* form) { return EditLines(form, ValidateLines); }

ResultCode FormLinesSavedF(Form* handle) {
  return EditLines(handle, [](FormRecord& form) { return GinstResetStateOfAllLineF(form.instance); });
}

// ---- Refilling

ResultCode FormBeginFillF(Form* handle) {
  return EditLines(handle, [](FormRecord& form) {
    FormClearSelF(form.handle);
    form.is_filling = true;
    return GinstEmptyDelLineListF(form.instance);
  });
}

ResultCode FormEndFillF(Form* form) { return FormRefreshLinesF(form); }

ResultCode FormRefreshLinesF(Form* handle) {
  return WithForm(handle, [](FormRecord& form) {
    EndFill(form);
    InvalidateRows(form);
    // Where the value was selected, all of it is selected anew: it may have got longer, and what is typed
    // next takes its place.
    form.selected.Get() ? ShowCurrentLine(form) : ScrollToCurrent(form);
  });
}

void FormLinesLoadedV(Form* handle) {
  WithForm(handle, [](FormRecord& form) {
    if (!form.IsList()) return;
    form.origin.y = 1;
    InvalidateRows(form);
    Follow(form);
    if (form.has_focus) ShowCurrentLine(form);  // the caret would stay in the middle of another value
  });
}

void FormListEmptyV(Form* form) { FormLinesLoadedV(form); }

ResultCode FormClipboardF(Form* handle, uint32_t action) {
  return WithForm(handle, [&](FormRecord& form) -> ResultCode {
    if (action < kFormCopy || action > kFormPaste) return kBadParameter;
    const bool has_selection =
        !form.IsReadOnlyGrid() && form.selected.Get() && form.anchor != form.selection_end;
    if (form.IsList() && action == kFormCopy && !has_selection) {
      if (!CurrentLine(form)) return kNotFound;
      return PutClipboardText(form.surface, TextOfCurrentRow(form)) ? kSuccess : kInUse;
    }
    _FldS* field = form.current.Get();
    if (!field || form.IsReadOnlyGrid()) return kNotFound;
    if (FldIsClassicFldB(field) && action == kFormPaste) return FldPasteToCFldF(handle);
    if (FldIsClassicFldB(field) && !has_selection) return kNotFound;
    SendMessageW(form.surface, action == kFormCopy ? WM_COPY : action == kFormCut ? WM_CUT : WM_PASTE, 0, 0);
    return kSuccess;
  });
}

}  // namespace siblings
