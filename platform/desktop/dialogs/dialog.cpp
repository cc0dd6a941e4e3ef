// Dialogs: a window of the dialog class, its controls from a template, and a procedure that sees each message
// before the class does.
//
//   owner disabled -> window (hidden) -> WM_SETFONT -> controls -> WM_INITDIALOG -> focus -> shown
//     -> loop until EndDialog -> owner enabled -> focus back -> destroyed
#include "platform/desktop/dialogs/dialog.h"

#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"
#include "platform/process.h"
#include "platform/text.h"

namespace platform {
namespace {

// Builds dialogs from templates and runs them, either modally or beside the caller's own message
// loop. Both ways go through CreateDialogWindow, Dialog::Fill and Dialog::Initialize, in this
// order; the modal one then stays in RunModal until End has set is_ended_ or the window is gone,
// while ModalTime keeps the owner disabled. Since nearly any message sent on the way may end or
// destroy the dialog, its state is tested again after such steps and a WindowPin is held around
// them. The functions at the end work on single controls, found by their id.
constexpr char16_t kDialogClass[] = u"#32770";
constexpr int64_t kNoAnswer = -1;
constexpr int64_t kHasDefault = 0x534B;  // high word of the answer to DM_GETDEFID

class Dialog final : public Control, public Modal {
 public:
  using Control::Control;
  // Fill gives this one font to all the controls, so it is freed only with the dialog object.
  ~Dialog() override { DeleteObject(font_); }

  // Makes the controls. Returns false when one cannot be made or the dialog was destroyed meanwhile.
  bool Fill(const DialogRecipe& recipe);
  void Initialize(int64_t argument);
  int64_t RunModal(const DialogRecipe& recipe);
  void End(int64_t value);
  bool IsEnded() const { return is_ended_; }

  // An answer of 0 from the procedure means that the usual handling follows, unless the procedure
  // has destroyed the window. Until Fill sets procedure_, messages go straight to the usual
  // handling.
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    const int64_t answer = procedure_ ? procedure_(window_, message, wparam, lparam) : 0;
    return answer || !IsWindow(window_) ? answer : ReceiveUnhandled(message, wparam, lparam);
  }

 private:
  int64_t ReceiveUnhandled(uint32_t message, uint64_t wparam, int64_t lparam);
  void SetDefault(int32_t id);
  void Dismiss() override;

  decltype(DialogRecipe::procedure) procedure_;
  int32_t default_id_ = 0;  // as set by message; 0: the template tells
  bool is_modal_ = false, is_ended_ = false, may_cancel_ = true;
  int64_t value_ = kNoAnswer;
};

const StandardClass dialog_class{kDialogClass, ControlProcedure<Dialog>, CS_DBLCLKS};

// Template units are quarters of the base width and eighths of the base height. With base units of
// 8 by 16, a button of 50 by 14 becomes 100 by 28 pixels.
Rect InPixels(ItemPlace place) {
  const uint32_t units = GetDialogBaseUnits();
  const auto across = [&](int32_t length) { return MulDiv(length, static_cast<int32_t>(LowWord(units)), 4); };
  const auto down = [&](int32_t length) { return MulDiv(length, static_cast<int32_t>(HighWord(units)), 8); };
  return Rect{0, 0, across(place.width), down(place.height)}.MovedBy(across(place.x), down(place.y));
}

// Returns the place of a dialog: in the middle of its owner, as far as the monitor allows. The caption stays
// within reach.
Rect PlaceOfDialog(const DialogTemplate& layout, Handle owner) {
  Rect place = InPixels({0, 0, layout.width, layout.height});
  AdjustWindowRectEx(place, layout.style, false, 0);
  MonitorInfo monitor{};
  if (!GetMonitorInfoW(MonitorFromWindow(owner, MONITOR_DEFAULTTONEAREST), monitor))
    GetClientRect(GetDesktopWindow(), monitor.work);
  Rect around = monitor.work;
  // With a hidden owner, or none, the dialog is centred in the monitor's work area.
  if (IsWindowVisible(owner)) GetWindowRect(owner, around);
  // The lower bound is applied last, so a dialog too large for the monitor loses its far end and
  // not its caption. In a work area from 0 to 1000, a length of 400 around 900 starts at 600; a
  // length of 1200 around 500 would start at -200 and starts at 0.
  const auto start = [](int32_t middle, int32_t length, int32_t least, int32_t most) {
    return std::max(least, std::min(middle - length / 2, most - length));
  };
  return place.AtOrigin().MovedBy(
      start(around.left + around.Width() / 2, place.Width(), monitor.work.left, monitor.work.right),
      start(around.top + around.Height() / 2, place.Height(), monitor.work.top, monitor.work.bottom));
}

Handle CreateDialogWindow(const DialogRecipe& recipe) {
  const DialogTemplate& layout = recipe.layout;
  const char16_t* caption = layout.caption.In(recipe.language);
  if ((recipe.owner && !IsWindow(recipe.owner)) || Planned(Operation::kCreateDialog, caption).fails)
    return nullptr;
  HasViewer();  // opening the viewer may make the screen smaller
  const Rect place = PlaceOfDialog(layout, TopLevelHandle(recipe.owner));
  // Created hidden whatever the template says, so that nobody sees it before its controls are made
  // and WM_INITDIALOG is done.
  return CreateWindowExW(0, kDialogClass, caption, layout.style & ~WS_VISIBLE, place.left, place.top,
                         place.Width(), place.Height(), recipe.owner, 0, recipe.module, nullptr);
}

bool Dialog::Fill(const DialogRecipe& recipe) {
  // Set before anything is sent, so the procedure sees WM_SETFONT and whatever the controls send
  // while they are made.
  procedure_ = recipe.procedure;
  font_ = CreateDialogFont();
  SendMessageW(window_, WM_SETFONT, AsNumber(font_), 0);
  for (const DialogItem& item : recipe.layout.items) {
    const Rect place = InPixels(item.place);
    const Handle control = CreateWindowExW(
        item.extended_style, item.window_class, item.text.In(recipe.language), item.style | WS_CHILD,
        place.left, place.top, place.Width(), place.Height(), window_, item.id, recipe.module, nullptr);
    if (!control) return false;
    SendMessageW(control, WM_SETFONT, AsNumber(font_), 0);
  }
  // The handler of the last WM_SETFONT may have destroyed the dialog after the last control was
  // made.
  return IsWindow(window_);
}

void Dialog::Initialize(int64_t argument) {
  const bool wants_focus =
      SendMessageW(window_, WM_INITDIALOG, AsNumber(NextTabStop(window_, nullptr)), argument);
  // Focus already on a control inside the dialog was put there during WM_INITDIALOG, and it stays
  // even if the procedure asks for the default.
  const bool has_chosen = GetFocus() != window_ && TopLevelHandle(GetFocus()) == window_;
  // The first control is looked for again, since the procedure may have disabled or hidden it.
  if (wants_focus && !has_chosen && !is_ended_) FocusControl(NextTabStop(window_, nullptr));
}

int64_t Dialog::RunModal(const DialogRecipe& recipe) {
  is_modal_ = true;
  may_cancel_ = recipe.kind != driver::ModalKind::kMessageBox;
  Initialize(recipe.argument);
  // Asked after each step that runs handlers: a dialog ended in WM_INITDIALOG is never shown, and
  // its value is returned at once.
  const auto is_over = [this] { return is_ended_ || !IsWindow(window_); };
  if (is_over()) return value_;
  ShowWindow(window_, SW_SHOW);
  UpdateWindow(window_);
  if (is_over()) return value_;
  Run({recipe.kind, window_, recipe.number, WindowText(window_), std::u16string(recipe.text)}, is_over,
      [this](Message& message) { return IsDialogMessageW(window_, message); });
  is_ended_ = true;
  return value_;
}

// Only notes the end. A modal dialog stays until its loop sees is_ended_ and ModalTime destroys
// it; a modeless one is hidden and left for its creator to destroy. A second call before that
// replaces the value.
void Dialog::End(int64_t value) {
  is_ended_ = true;
  value_ = value;
  if (!is_modal_) ShowWindow(window_, SW_HIDE);
}

// The first call acts like the Cancel button, which the procedure may ignore; the second ends the
// dialog with -1. For a message box may_cancel_ is false from the start, so the first call ends
// it.
void Dialog::Dismiss() {
  ReleaseCapture();  // ends a drag that nobody finishes
  if (!std::exchange(may_cancel_, false)) return End(kNoAnswer);
  PostMessageW(window_, WM_COMMAND, IDCANCEL, AsNumber(GetDlgItem(window_, IDCANCEL)));
}

void Dialog::SetDefault(int32_t id) {
  default_id_ = id;
  // The old default button is found by its style, so it must lose that style before another gets
  // it; otherwise two buttons would look like the default.
  SendMessageW(FindDefaultButton(window_), BM_SETSTYLE, BS_PUSHBUTTON, 1);
  // Only a push button that is not the default answers with this flag. Another control, or a
  // missing one, keeps its style although its id is remembered.
  if (SendDlgItemMessageW(window_, id, WM_GETDLGCODE, 0, 0) & DLGC_UNDEFPUSHBUTTON)
    SendDlgItemMessageW(window_, id, BM_SETSTYLE, BS_DEFPUSHBUTTON, 1);
}

int64_t Dialog::ReceiveUnhandled(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_ERASEBKGND:
      // Asks for the brush by message, so the procedure can choose the background.
      return FillRect(AsHandle(wparam), Client(),
                      AsHandle(SendMessageW(window_, WM_CTLCOLORDLG, wparam, AsNumber(window_))));
    case WM_CLOSE:
      // Closing is only a request: the window stays unless the procedure ends the dialog on
      // IDCANCEL.
      SendCommand(window_, IDCANCEL);
      return 0;
    case WM_SETFOCUS:  // keys are of no use to the dialog itself
      if (!is_ended_) FocusControl(NextTabStop(window_, nullptr));
      return 0;
    case WM_GETFONT:
      return AsNumber(font_);
    case DM_GETDEFID: {
      const int32_t id = default_id_ ? default_id_ : GetDlgCtrlID(FindDefaultButton(window_));
      // The high word tells a found id from none: id 1 gives 0x534B0001.
      return id ? MakeLong(id, kHasDefault) : 0;
    }
    case DM_SETDEFID:
      SetDefault(static_cast<int32_t>(wparam));
      return 1;
    default:
      return DefWindowProcW(window_, message, wparam, lparam);
  }
}

// Disables the owner of a modal dialog. At the end it is as before, and the dialog is gone.
class ModalTime {
 public:
  // Members are initialised in the order of their declaration, so focus_ is read before the owner
  // is disabled, which may take the focus away.
  explicit ModalTime(Handle owner)
      : owner_(TopLevelHandle(owner)), focus_(GetFocus()), was_disabled_(EnableWindow(owner_, false)) {
    ReleaseCapture();
  }
  ModalTime(const ModalTime&) = delete;
  ~ModalTime() {
    try {
      // The owner is enabled first, since a disabled window cannot take the focus back. An owner
      // that was already disabled, as by an outer dialog, stays so.
      if (!was_disabled_) EnableWindow(owner_, true);
      if (focus_) SetFocus(focus_);
      DestroyWindow(dialog);
    } catch (const std::bad_alloc&) {  // a box that tells of missing memory must not end the process
    }
  }
  Handle dialog = nullptr;

 private:
  const ModalSpan span_;
  const Handle owner_, focus_;
  const bool was_disabled_;
};

}  // namespace

Handle CreateDialogFont() { return CreateFontIndirectW({.height = -13, .face = u"MS Sans Serif"}); }

bool IsDialog(Handle window) { return FindControl<Dialog>(window); }

// One unit more than the length leaves room for the terminator. The text may change between the
// two calls, so the second length counts, cut to the buffer. A dead window gives an empty text.
std::u16string WindowText(Handle window) {
  std::u16string text(static_cast<size_t>(std::max(0, GetWindowTextLengthW(window))) + 1, u'\0');
  const int32_t length = GetWindowTextW(window, text.data(), static_cast<int32_t>(text.size()));
  text.resize(std::min(static_cast<size_t>(std::max(0, length)), text.size() - 1));
  return text;
}

int64_t RunDialog(const DialogRecipe& recipe) {
  // Declared first and so destroyed last: the owner is restored on every way out, even when no
  // dialog could be made, and the pin is released before the window is destroyed.
  ModalTime modal_time(recipe.owner);
  modal_time.dialog = CreateDialogWindow(recipe);
  const WindowPin pin(modal_time.dialog);
  Dialog* dialog = FindControl<Dialog>(modal_time.dialog);
  return dialog && dialog->Fill(recipe) ? dialog->RunModal(recipe) : kNoAnswer;
}

int64_t DialogBoxParamW(Handle module, uint32_t number, Handle owner, DialogProcedure procedure,
                        int64_t argument) {
  const auto [layout, language] = FindDialogTemplate(module, number);
  const int64_t value = layout ? RunDialog({*layout, language, owner, procedure, argument, module,
                                            driver::ModalKind::kDialog, number})
                               : kNoAnswer;
  // Told of a missing template as well, with the value -1.
  if (witness) witness->SeeDialog({number, value});
  return value;
}

Handle CreateDialogParamW(Handle module, uint32_t number, Handle owner, DialogProcedure procedure,
                          int64_t argument) {
  const auto [layout, language] = FindDialogTemplate(module, number);
  if (!layout) return nullptr;
  const DialogRecipe recipe{*layout, language, owner, procedure, argument, module};
  const WindowPin window(CreateDialogWindow(recipe));
  if (!window) return nullptr;
  Dialog* dialog = FindControl<Dialog>(window->handle);
  if (!dialog || !dialog->Fill(recipe)) {
    DestroyWindow(window->handle);
    return nullptr;
  }
  dialog->Initialize(argument);
  // A dialog ended during WM_INITDIALOG was hidden by End and must not reappear.
  if (layout->style & WS_VISIBLE && !dialog->IsEnded()) ShowWindow(window->handle, SW_SHOW);
  // Handlers may have destroyed the window by now, and then the caller gets null instead of a dead
  // handle.
  return window->exists ? window->handle : nullptr;
}

bool EndDialog(Handle handle, int64_t value) {
  // Runs where the dialog's loop reads is_ended_ and value_, so these need no lock.
  return RunOnThreadOf(handle, [=] {
    const WindowPin pin(handle);
    Dialog* dialog = FindControl<Dialog>(handle);
    if (dialog) dialog->End(value);
    return dialog != nullptr;
  });
}

// ---- Controls by their id

int64_t SendDlgItemMessageW(Handle dialog, int32_t id, uint32_t message, uint64_t wparam, int64_t lparam) {
  return SendMessageW(GetDlgItem(dialog, id), message, wparam, lparam);
}

bool SetDlgItemTextW(Handle dialog, int32_t id, const char16_t* text) {
  return SetWindowTextW(GetDlgItem(dialog, id), text);
}

int32_t GetDlgItemTextW(Handle dialog, int32_t id, char16_t* buffer, int32_t size) {
  return GetWindowTextW(GetDlgItem(dialog, id), buffer, size);
}

uint32_t GetDlgItemInt(Handle dialog, int32_t id, bool* is_number, bool is_signed) {
  // Set early because 0 is a valid number, too: only this flag tells it from a failure.
  if (is_number) *is_number = false;
  std::u16string digits = WindowText(GetDlgItem(dialog, id));
  digits = std::u16string(TrimLeft(TrimRight(digits)));
  const bool is_negative = is_signed && digits.starts_with(u'-');
  if (is_negative) digits.erase(0, 1);
  // A negative number may reach 2147483648, one more than a positive one.
  const uint64_t most = is_signed ? uint64_t{INT32_MAX} + is_negative : UINT32_MAX;
  uint64_t number = 0;
  for (char16_t digit : digits) {
    number = number * 10 + static_cast<char16_t>(digit - u'0');
    // Tested at each digit, so the 64-bit number cannot overflow however long the text is. One
    // wrong character spoils the whole: "12a" gives 0, not 12.
    if (!iswdigit(digit) || number > most) return 0;
  }
  if (is_number) *is_number = !digits.empty();
  // Negating wraps, and the low 32 bits are those of the signed number: "-5" gives 4294967291.
  return static_cast<uint32_t>(is_negative ? -number : number);
}

bool CheckDlgButton(Handle dialog, int32_t id, uint32_t state) {
  const Handle button = GetDlgItem(dialog, id);
  SendMessageW(button, BM_SETCHECK, state, 0);
  return button;
}

uint32_t IsDlgButtonChecked(Handle dialog, int32_t id) {
  return static_cast<uint32_t>(SendDlgItemMessageW(dialog, id, BM_GETCHECK, 0, 0));
}

bool CheckRadioButton(Handle dialog, int32_t first, int32_t last, int32_t id) {
  // Goes through all the children, as their ids need not be in order. With 10 to 12 and the id 11,
  // buttons 10 and 12 are cleared and 11 is checked; an id outside the range clears them all.
  for (Handle child : ChildrenOf(dialog))
    if (const int32_t own = GetDlgCtrlID(child); own >= first && own <= last)
      SendMessageW(child, BM_SETCHECK, own == id, 0);
  return IsWindow(dialog);
}

}  // namespace platform
