// Editing the current classic field of a form. A key changes the field's value, and the cells are drawn from
// that; caret and selection are the form's. The caret stays within the displayed width, but what the value
// holds beyond that is text, too, and moves with the rest.
#include <optional>

#include "fields/masks/number_locale.h"
#include "fields/values/formatted_strings.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/windows/clipboard.h"
#include "siblings/forms.h"
#include "siblings/forms/typing.h"
#include "ui/screens/screen.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/vs.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::FLDCFLD, number); }
constexpr uint32_t kCaretNotSet = At(5), kCaretNotReset = At(11), kControlNotFocused = At(24),
                   kNoHelp = At(38);

constexpr uint32_t Control(char letter) { return kWithControl | (letter - 'A' + 1); }
constexpr uint32_t kKeyPaste = kWithShift | kKeyInsert, kKeyCut = kWithShift | kKeyDelete,
                   kKeyCopy = kWithControl | kKeyInsert, kKeyClearToEnd = Control('E'),
                   kKeySelectAll = Control('A');
constexpr uint32_t kActionsForDefaults = 64;  // one of the program's groups of actions
constexpr uint32_t kTypedKey = 1;

bool IsControlCharacter(char16_t character) { return character < u' ' || character == 127; }

_FldS* ClassicFieldOf(Form* form) {
  _FldS* field = FormCurFldH(form);
  return field && !field->control_bound ? field : nullptr;
}

bool Refuse() {
  WutBeepV();
  return false;
}

// The current field while one key is handled. Positions count from 0 in the value; the caret may stand after
// the last displayed one. A key is refused where false is returned.
class Editor {
 public:
  Editor(Form* form, _FldS& field) : form_(form), field_(field), living_(&field), edit_(field, true) {
    uint32_t column = 0, anchor = 0, end = 0;
    FormGetCaretF(form, &column, nullptr);
    caret_ = anchor_ = end_ = PositionOf(column);
    if (FormGetSelFldH(form) != &field) return;
    FormGetSelF(form, &anchor, nullptr, &end, nullptr);
    anchor_ = PositionOf(anchor);
    end_ = PositionOf(end);
  }

  bool Press(uint32_t code) {
    switch (code) {
      case kKeyBackspace:
        return Backspace();
      case kKeyDelete:
        return Delete();
      case kKeyClearToEnd:
        return ClearToEnd();
      case kKeySelectAll:
        SelectAll();
        return true;
      case kKeyCopy:
        return Copy() && MoveTo(caret_);
      case kKeyCut:
        return Copy() && Delete();
      case kKeyPaste:
        return FldPasteToCFldF(form_) == kSuccess || Refuse();
      case kKeyInsert:
        FormSetInsertModeV(!FormIsInsertModeB());
        return FormShowCaretF(form_, true) == kSuccess;
      default:
        return Move(code) || Leave(code) || Type(static_cast<char16_t>(code));
    }
  }

  void SelectAll() { Select(0, Length(), 0); }
  void StartDrag(uint32_t position, bool extends) {
    position = Forwards(std::min(position, Length()));
    Select(extends ? anchor_ : position, position, position);
  }
  void DragTo(int64_t column) { ExtendTo(std::min(PositionOf(column), Length())); }

 private:
  uint32_t Width() const { return std::min(field_.value_size, field_.display_size); }
  bool HoldsText() const { return field_.Type().ValueContent() == Content::kText; }
  uint32_t Length() const { return HoldsText() ? StrPadFastGetSizeU(field_.value, Width()) : 0; }
  bool IsFormatted() const { return field_.type == kFldFormattedString; }
  bool Inserts() const { return FormIsInsertModeB() && !IsFormatted(); }
  bool HasSelection() const { return anchor_ != end_; }
  uint32_t SelectionStart() const { return std::min(anchor_, end_); }
  uint32_t SelectionEnd() const { return std::max(anchor_, end_); }
  // Returns whether all that is shown is selected. The user then means the whole value, also what lies beyond
  // the displayed width.
  bool HasAllSelected() const {
    return HasSelection() && !IsFormatted() && SelectionStart() == 0 && SelectionEnd() >= Length();
  }
  uint32_t PositionOf(int64_t column) const {
    return static_cast<uint32_t>(std::clamp<int64_t>(column - field_.value_x, 0, Width()));
  }

  // ---- The caret

  bool IsLiteral(uint32_t position) const {
    return IsFormatted() && MaskIsLiteralF(field_.texts[kInputMaskText], position) == 0;
  }
  // Returns whether the position is in the middle of a character of two units, which is one step for the
  // caret.
  bool IsInside(uint32_t position) const {
    return HoldsText() && position > 0 && position < field_.value_size &&
           screens::IsFirstHalf(field_.value[position - 1]) && screens::IsSecondHalf(field_.value[position]);
  }
  // Returns the first position from this one on that holds no literal.
  uint32_t Forwards(uint32_t position) const {
    while (position < Width() && (IsLiteral(position) || IsInside(position))) ++position;
    return position;
  }
  std::optional<uint32_t> Before(uint32_t position) const {
    while (position > 0) {
      if (!IsLiteral(--position) && !IsInside(position)) return position;
    }
    return {};
  }
  uint32_t Behind(uint32_t position) const { return position + 1 + IsInside(position + 1); }
  uint32_t EndOfText() const { return field_.type == kFldMemo ? caret_ : Forwards(Length()); }

  void Select(uint32_t anchor, uint32_t end, uint32_t caret) {
    const uint32_t x = field_.value_x, y = field_.value_y;
    FormSetSelF(form_, &field_, x + anchor, y, x + end, y);
    FldSetCFldCaretPosF(form_, x + caret, y, 0);
  }
  bool MoveTo(uint32_t position) {
    FormClearSelF(form_);
    return FldSetCFldCaretPosF(form_, field_.value_x + position, field_.value_y, 0) == kSuccess;
  }
  // Moves one end of the selection to the position: the end that is not at the caret stays.
  void ExtendTo(uint32_t position) { Select(caret_ == anchor_ ? end_ : anchor_, position, position); }

  // Moves the caret within the value. Returns false for any other key.
  bool Move(uint32_t code) {
    std::optional<uint32_t> target;
    const uint32_t key = code & ~kWithShift;
    if (key == kKeyLeft) target = Before(caret_);
    if (key == kKeyRight && caret_ < Width()) target = Forwards(caret_ + 1);
    if (key == kKeyHome) target = Forwards(0);
    if (key == kKeyEnd) target = EndOfText();
    if (!target) return false;
    if (code & kWithShift) {
      ExtendTo(*target);
    } else {
      MoveTo(*target);
    }
    return true;
  }

  // Leaves for another field or row. Returns false for any other key.
  bool Leave(uint32_t code) {
    if (code == kKeyTab || code == kKeyEnter) {
      FormNextFldF(form_, code == kKeyTab ? kFormStepByTab : kFormStepByEnter);
    } else if (code == (kWithShift | kKeyTab)) {
      FormPrevFldF(form_, kFormStepByTab);
    } else if (code == kKeyLeft || code == kKeyRight) {
      FormClearSelF(form_);
      FormEdgeFldF(form_, &field_, code == kKeyLeft ? -1 : 1);
    } else if (code == kKeyUp || code == kKeyDown) {
      FormClearSelF(form_);
      (code == kKeyUp ? FormLineUpF : FormLineDownF)(form_, &field_, caret_, nullptr);
    } else {
      return false;
    }
    FldResetCFldCaretPosF(form_);
    return true;
  }

  // ---- The value

  bool MayChange() {
    if (!FormCanChangeRowB(form_)) return Refuse();
    FormNoteTypingV(form_);
    return (field_.type != kFldMemo && HoldsText()) || PointToWindow();
  }

  // Points the user to the window of the memo editor.
  bool PointToWindow() {
    SbarDispFldErrByNoF(kNotDirectlyEditable, &field_);
    if (living_) FldTriggerErrV(&field_, kNotDirectlyEditable);
    return false;
  }

  // Refuses a character at the end of the displayed width, after which a text may have more room.
  bool RefuseAtEnd() {
    const bool is_plain_text = !field_.Type().kinds && !IsFormatted();
    return is_plain_text && field_.value_size > Width() ? PointToWindow() : Refuse();
  }

  char16_t* NewText() { return field_.NewValue().Characters(); }

  // Takes characters out. In a formatted string the others don't move up.
  void Remove(uint32_t from, uint32_t to) {
    for (uint32_t position = from; position < to; ++position) {
      if (!IsFormatted()) StrPadRemoveOneChrV(NewText(), field_.value_size, from);
      if (IsFormatted() && !IsLiteral(position)) NewText()[position] = u' ';
    }
  }

  void RemoveUnshown() {
    if (HasAllSelected()) StrPadBlankToEolV(NewText(), field_.value_size, SelectionEnd());
  }

  // Returns the place of a cell's character when a justified formatted string has moved back under its mask.
  uint32_t PlaceOf(uint32_t position) const {
    if (!FormatOf(field_).MovesPlaces()) return position;
    const auto place =
        static_cast<int64_t>(position + FirstPlace(EditableText(field_)) - FirstPlace(field_.Value().Text()));
    return static_cast<uint32_t>(std::clamp<int64_t>(place, 0, Width()));
  }
  void MoveUnderMask() {
    const uint32_t anchor = PlaceOf(anchor_), end = PlaceOf(end_);
    if (IsFormatted()) {
      const std::u16string text = EditableText(field_);
      field_.NewValue().Put(text);
    }
    anchor_ = anchor;
    end_ = end;
  }

  // Ends a change. It is the last step, since handlers run in it.
  bool Changed(uint32_t caret) {
    edit_.Finish(field_);
    ApplyTyped(field_);
    FldDispValExF(FormScreenH(form_), &field_, 0);
    MoveTo(caret);
    if (living_) AnnounceNewValue(field_, kReasonTyped);
    // When a handler has given the field another value, the user types on in that.
    if (living_ && FormCurFldH(form_) == &field_ && FormGetSelFldH(form_) == &field_) MoveTo(caret);
    return true;
  }

  // Returns whether the text ends before the position. There a key finds nothing to take away, and the value
  // stays as it is, with all that it does not show.
  bool IsBehindText(uint32_t position) const {
    return !IsFormatted() && position >= StrPadFastGetSizeU(field_.value, field_.value_size);
  }

  bool Delete() {
    if (!MayChange()) return false;
    const uint32_t from = HasSelection() ? PlaceOf(SelectionStart()) : Forwards(PlaceOf(caret_));
    if (from >= Width() || IsBehindText(from)) return true;
    MoveUnderMask();
    RemoveUnshown();
    Remove(from, HasSelection() ? SelectionEnd() : Behind(from));
    return Changed(Forwards(from));
  }

  bool Backspace() {
    if (HasSelection()) return Delete();
    const std::optional<uint32_t> position = Before(PlaceOf(caret_));
    if (!position) return true;
    if (!MayChange()) return false;
    if (IsBehindText(*position)) return MoveTo(*position);
    MoveUnderMask();
    const uint32_t behind = Behind(*position);
    if (Inserts()) Remove(*position, behind);
    if (!Inserts()) std::fill(NewText() + *position, NewText() + behind, u' ');
    return Changed(*position);
  }

  bool ClearToEnd() {
    if (IsFormatted() || !MayChange()) return false;
    if (IsBehindText(caret_)) return true;
    StrPadBlankToEolV(NewText(), field_.value_size, caret_);
    return Changed(caret_);
  }

  bool Copy() {
    if (field_.Has(kAttrEchoOff) || !HasSelection()) return Refuse();
    const uint32_t width = HasAllSelected() ? field_.value_size : Width();
    std::u16string text(width, u' ');
    FldGetFormattedValF(&field_, text.data(), width);
    const uint32_t end = HasAllSelected() ? StrPadFastGetSizeU(field_.value, width) : SelectionEnd();
    const std::u16string part = text.substr(SelectionStart(), end - SelectionStart());
    return PutClipboardText(FormWindowH(form_), part) || Refuse();
  }

  char16_t WithLocalPoint(char16_t character) const {
    const bool has_decimals = field_.Type().typing == Typing::kDecimal;
    if (character != u'.' || !has_decimals || GetKeyState(VK_DECIMAL) >= 0) return character;
    return CurrentSettings().decimal_separator;
  }

  // Returns the number of blanks before a full value that stands to the right. Typing moves it to the left,
  // where it can grow.
  uint32_t IndentOfFullValue() const {
    const std::u16string_view text = TrimRight({field_.value, field_.value_size});
    return text.empty() || text.size() != Width() ? 0 : static_cast<uint32_t>(text.find_first_not_of(u' '));
  }

  bool Type(char16_t character) {
    if (IsControlCharacter(character)) return Refuse();
    if (!MayChange()) return false;
    const bool inserts = Inserts() && !HasSelection();
    const uint32_t indent = inserts ? IndentOfFullValue() : 0;
    const uint32_t position =
        Forwards(PlaceOf(HasSelection() ? SelectionStart() : caret_ - std::min(caret_, indent)));
    // The halves of a character come one by one: the first needs room for both, and the second only follows
    // it.
    const uint32_t units = screens::IsFirstHalf(character) ? 2 : 1;
    if (position + units > Width()) {
      WutEmptyKbBufV(FormWindowH(form_));
      return RefuseAtEnd();
    }
    const bool is_full = !TrimLeft({field_.value + field_.value_size - units, units}).empty();
    const bool has_lost_its_half = screens::IsSecondHalf(character) &&
                                   (position == 0 || !screens::IsFirstHalf(field_.value[position - 1]));
    if (has_lost_its_half) return Refuse();
    if (inserts && !indent && is_full) return RefuseAtEnd();
    character = WithLocalPoint(character);
    const uint32_t line = FormGetCurLineU(form_);
    const ResultCode refusal = FldValidChrF(FormWindowH(form_), &field_, &character, kTypedKey, position);
    if (refusal != kSuccess && !(living_ && KeepsRefusedCharacter(field_, refusal))) return false;
    // The handler of the check may have put another line or instance into the field.
    if (!living_ || FormCurFldH(form_) != &field_ || FormGetCurLineU(form_) != line ||
        FormGetGInstH(form_) != field_.ActiveInstance() || position >= Width())
      return false;
    Remove(0, indent);
    MoveUnderMask();
    RemoveUnshown();
    if (!inserts && IsInside(position + 1)) Remove(position + 1, position + 2);
    if (inserts) StrPadInsOneChrV(NewText(), field_.value_size, position, character);
    NewText()[position] = character;
    if (HasSelection()) Remove(position + 1, std::min(SelectionEnd(), Width()));
    return Changed(Forwards(position + 1));
  }

  Form* const form_;
  _FldS& field_;
  const FieldRef living_;
  const EditInPlace edit_;
  uint32_t caret_, anchor_, end_;
};

// Begins a row in a list that has no current one, and keeps the user in his column.
ResultCode BeginRow(Form* form) {
  const FieldRef field(FormCurFldH(form));
  const ResultCode result = FormRowStartF(form);
  if (result || !FldIsSelectableB(field.Get()) || FormCurFldH(form) == field.Get()) return result;
  return FormMakeFldCurF(form, field.Get(), 0, kFormSelectAll, 0);
}

bool ProcessKey(Form* form, uint32_t code) {
  FormKeyStartV(form);
  if (FormIsListB(form) && FormGetCurLineU(form) == 0) {
    if (BeginRow(form) != kSuccess) return false;
    if (code == kKeyDown) code = kKeyHome;
  }
  _FldS* field = ClassicFieldOf(form);
  // A form without instance has nowhere to keep what is typed.
  return field && FormGetGInstH(form) && Editor(form, *field).Press(code);
}

// ---- Messages

void OnKey(Form* form, WindowHandle window, uint32_t code) {
  if (code == 0 || (code == kKeyEscape && FormTakeBackTypingB(form))) return;
  if (code == kKeyPageUp || code == kKeyPageDown) {
    SendMessageW(window, kFormPageMessage, code == kKeyPageUp ? kFormPageUp : kFormPageDown, 0);
    return;
  }
  if (const uint16_t key = FormShortKeyU(code); key && MenuProcessAccKeyF(key, true) == kSuccess) return;
  ProcessKey(form, code == Control('C')   ? kKeyCopy
                   : code == Control('X') ? kKeyCut
                   : code == Control('V') ? kKeyPaste
                                          : code);
}

void OnClipboard(Form* form, uint32_t message) {
  if (ClassicFieldOf(form)) {
    ProcessKey(form, message == WM_CUT ? kKeyCut : message == WM_COPY ? kKeyCopy : kKeyPaste);
  } else if (FormCurFldH(form) && FormGetCtlSetH(form) && FormGetCurFldWndH(form) != FormWindowH(form)) {
    SendMessageW(FormGetCurFldWndH(form), message, 0, 0);
  }
}

void OnFocus(Form* form) {
  if (FormGetCtlSetH(form) && CtlGetGrpCtlInstModeU(FormGetCtlSetH(form)) != 0) return;
  if (_CtlInstS* control = FormGetCurCtlInstH(form)) {
    Expect(CtlSetFocusToCtlF(control, false, 0), kControlNotFocused);
  } else if (FormCurFldH(form)) {
    FldSetSelRegionV(form);
    FormShowCaretF(form, true);
  }
}

// A place of the mouse in cells, from 0 at the viewport's origin, and the field there. In a list the line
// doesn't matter for the field.
struct Pointer {
  int32_t column = 0, line = 0;
  uint32_t offset = 0;
  _FldS* field = nullptr;

  Pointer(Form* form, _VsScrnS* screen, int64_t lparam, bool is_list) {
    VsCnvPixToChrPosF(screen, PointOf(lparam).x, PointOf(lparam).y, &column, &line);
    if (column >= 0 && line >= 0)
      field = FldGrpFindFldByValVsPosH(form, column, is_list ? kAnyLine : line, &offset);
  }
};

// Handles a click on a row. Returns whether the row under the pointer is the current one afterwards.
bool ClickRow(Form* form, const Pointer& pointer) {
  const uint32_t row = FormRowAtLineU(form, pointer.line + 1);
  if (row == 0 || row == FormGetCurLineU(form)) return row != 0;
  _FldEventInfoS pair;
  FldInstFillStructV(&pair, FormGetGInstH(form), pointer.field ? pointer.field : FormCurFldH(form), false);
  if (PrgTriggerEventUl(kEventFldClick, &pair, EventNumber(row)) != 0) return false;
  if (FormBeforeRowChgF(form, row) != kSuccess || FormMakeRowCurF(form, row) != kSuccess) return false;
  FormAfterClickV(form);
  return true;
}

void OnClick(Form* form, WindowHandle window, const Pointer& pointer, bool is_list, bool with_shift) {
  const FieldRef clicked(pointer.field);
  const bool extends = with_shift && pointer.field == FormCurFldH(form) && GetFocus() == window;
  const bool is_on_row = !is_list || ClickRow(form, pointer);
  if (!is_on_row || !FldIsSelectableB(clicked.Get())) {
    if (FormOfWndH(GetFocus()) != form) SetFocus(window);
    return;
  }
  if (!extends &&
      FormMakeFldCurF(form, clicked.Get(), pointer.offset, kFormCaretAtPosition, kFormCheckLeftField))
    return;
  if (!clicked || FormCurFldH(form) != clicked.Get()) return;
  Editor(form, *clicked.Get()).StartDrag(pointer.offset, extends);
  SetCapture(window);
  FormSetDragV(form, 1);
}

void OnMouseMove(Form* form, _VsScrnS* screen, const Pointer& pointer, bool is_released) {
  const bool drags = FormGetDragU(form);
  SetCursor(LoadCursorW(nullptr, drags || FldIsSelectableB(pointer.field) ? IDC_IBEAM : IDC_ARROW));
  if (!drags) return;
  uint32_t left = 1;
  VsGetViewPortOrgF(screen, &left, nullptr);
  if (_FldS* field = ClassicFieldOf(form); field && field == FormGetSelFldH(form))
    Editor(form, *field).DragTo(int64_t{pointer.column} + left);
  if (!is_released) return;
  FormSetDragV(form, 0);
  ReleaseCapture();
}

void OnDoubleClick(Form* form, WindowHandle window, const Pointer& pointer, bool is_list) {
  if (is_list) {
    if (pointer.field) Expect(HlpDispFldHlpF(nullptr, pointer.field), kNoHelp);
    return;
  }
  _FldS* field = FldGrpFindFldByPromptVsPosH(form, pointer.column, pointer.line);
  if (field && PrgGetActionGrpL() & kActionsForDefaults) FldOpenDefValDlgV(window, window, field);
}

void OnMouse(Form* form, _VsScrnS* screen, WindowHandle window, uint32_t message, uint64_t wparam,
             int64_t lparam, bool is_list) {
  const Pointer pointer(form, screen, lparam, is_list);
  if (message == WM_LBUTTONDOWN) return OnClick(form, window, pointer, is_list, wparam & MK_SHIFT);
  if (message == WM_LBUTTONDBLCLK) return OnDoubleClick(form, window, pointer, is_list);
  OnMouseMove(form, screen, pointer, message == WM_LBUTTONUP);
}

}  // namespace

void FldProcessCFldChrV(void* form, uint32_t key_code) { ProcessKey(static_cast<Form*>(form), key_code); }

uint32_t FldGetInsertModeU() { return FormIsInsertModeB(); }

ResultCode FldPasteToCFldF(void* handle) {
  Form* form = static_cast<Form*>(handle);
  const WindowHandle window = MisGetFatherWndH();
  if (!OpenClipboard(window)) return kInUse;
  CloseClipboard();
  std::optional<std::u16string> text = GetClipboardText(window);
  if (!text) return kNotFound;
  if (FormIsListB(form) && FormGetCurLineU(form) == 0 && BeginRow(form) != kSuccess) return kValueTruncated;
  const FieldRef field(FormCurFldH(form));
  const uint32_t line = FormGetCurLineU(form);
  text->erase(std::ranges::find_if(*text, IsControlCharacter), text->end());
  if (field) text = AsTyped(FormWindowH(form), *field.Get(), *text);
  if (!text) return kValueTruncated;
  for (const char16_t character : *text) {
    if (FormCurFldH(form) != field.Get() || FormGetCurLineU(form) != line || !ProcessKey(form, character))
      return kValueTruncated;
  }
  return kSuccess;
}

uint32_t FldProcessCFldMsgF(void* handle, const char16_t*, _VsScrnS*, _VsScrnS* screen, WindowHandle window,
                            uint32_t message, uint64_t wparam, int64_t lparam, uint32_t form_mode) {
  Form* form = static_cast<Form*>(handle);
  if (message == kFormKeyMessage) {
    OnKey(form, window, static_cast<uint32_t>(wparam));
  } else if (message == WM_CUT || message == WM_COPY || message == WM_PASTE) {
    OnClipboard(form, message);
  } else if (message == WM_SETFOCUS) {
    OnFocus(form);
  } else if (message == WM_KILLFOCUS) {
    FormShowCaretF(form, false);
  } else if (message >= WM_MOUSEMOVE && message <= WM_LBUTTONDBLCLK) {
    if (form_mode != kFormModeNoMouse && FormUnderMouseH() == form)
      OnMouse(form, screen, window, message, wparam, lparam, form_mode == kFormModeList);
  } else {
    return 1;
  }
  return 0;
}

// ---- The caret

ResultCode FldSetCFldCaretPosF(void* handle, uint32_t column, uint32_t line, uint32_t flag) {
  Form* form = static_cast<Form*>(handle);
  if (column == 0 || line == 0) return kSuccess;
  const ResultCode result = FormSetCaretF(form, column, line, flag);
  if (!Expect(result, kCaretNotSet)) return result;
  if (column != kFormKeepCoordinate && line != kFormKeepCoordinate)
    VsSetCursPosF(FormScreenH(form), column, line);
  return kSuccess;
}

ResultCode FldResetCFldCaretPosF(void* handle) {
  Form* form = static_cast<Form*>(handle);
  uint32_t column = 0, line = 0;
  if (ClassicFieldOf(form) && FormGetCaretF(form, &column, &line) == kSuccess)
    VsSetCursPosF(FormScreenH(form), column, line);
  return kSuccess;
}

ResultCode FldResetCFldCaretPosToFldYPosF(void* form) {
  const _FldS* field = ClassicFieldOf(static_cast<Form*>(form));
  return field ? FldSetCFldCaretPosF(form, kFormKeepCoordinate, field->value_y, 0) : kSuccess;
}

ResultCode FldResetCFldCaretPosToFldPosF(void* form) {
  const _FldS* field = ClassicFieldOf(static_cast<Form*>(form));
  if (!field) return kSuccess;
  const uint32_t x = field->value_x, y = field->value_y;
  const ResultCode result = FldSetCFldCaretPosF(form, x, y, 0);
  if (result != kSuccess) ReportAndBreak(kCaretNotReset, u"X=%d   Y=%d", {x, y});
  return result;
}

void FldSetSelRegionV(void* handle) {
  Form* form = static_cast<Form*>(handle);
  if (_FldS* field = ClassicFieldOf(form); field && field->value_x && field->value_y)
    Editor(form, *field).SelectAll();
}
