// "COMBOBOX": a list box and, but for a drop-down list, an edit. The list keeps the items and the current
// index.
//
// The list of the drop-down kinds is a hidden child. While it is dropped it hangs among the top-level windows
// and holds the mouse; the focus stays where it is, and keys are handed on. Pointing moves only the list's
// caret, so the current index changes when the list closes with a choice and not before. Keys count as a
// choice also when the user or the program then closes the list in passing.
//
// An item may have columns, which tabs part. The edit takes the first one.
#include "platform/desktop/controls/list_box.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/measure.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr int32_t kListId = 1000, kEditId = 1001;
constexpr int32_t kTextPadding = 2;       // above and below the text, which makes the box as high as an edit
constexpr int32_t kUsualDroppedRows = 8;  // when the height that was asked for has room for none

class ComboList;

class ComboBox : public Control {
 public:
  using Control::Control;
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override;
  int64_t ReceiveForEdit(Handle edit, uint32_t message, uint64_t wparam, int64_t lparam);

  Handle ListWindow() const { return list_; }
  void CloseUp(bool chooses);
  void TellChoice();
  void TellDoubleClick() const { Notify(CBN_DBLCLK); }

 private:
  uint32_t Kind() const { return Style() & 3; }
  bool IsSimple() const { return Kind() <= CBS_SIMPLE; }
  ComboList* List() const;
  std::u16string CurrentText() const;
  int32_t ClosedHeight() const {
    return TextMeasure(font_).Metrics().height + 4 * GetSystemMetrics(SM_CYBORDER) + 2 * kTextPadding;
  }
  Rect Face() const;
  Rect Button() const;

  bool Create(const CreateRecord& creation);
  void LayOut();
  void Paint(Handle context) override;
  void DropDown();
  Rect DroppedPlace(int32_t rows) const;
  void ShowCurrent();
  int64_t SetEditText(const char16_t* text);
  void EditChanged();
  void FocusChanged(bool comes, Handle other);
  void Press();
  bool TakeKey(uint32_t message, uint64_t wparam, int64_t lparam);
  int64_t WantedKeys(uint64_t key) const;

  Handle list_ = nullptr, edit_ = nullptr;
  WindowProcedure edit_procedure_ = nullptr;
  int32_t closed_height_ = 0, dropped_height_ = 0;
  int32_t own_changes_ = 0;  // changes of the edit's text by the box itself that run now
  bool is_dropped_ = false, has_focus_ = false, moved_by_key_ = false;
};

// ---- The list

class ComboList : public ListBox {
 public:
  explicit ComboList(Handle window) : ListBox(window), combo_(GetParent(window)) {}
  using ListBox::SelectOnly;
  int32_t Pointed() const { return is_pointed_ && IsRow(caret_) ? caret_ : -1; }
  void PointAtCurrent() {
    is_pointed_ = Current() >= 0;
    caret_ = std::max(0, Current());
  }

  // Moves the window among the top-level ones, or back.
  void SetDropped(bool dropped) {
    ShowWindow(window_, SW_HIDE);
    PointAtCurrent();
    DesktopLock lock;
    Window *list = FindWindow(window_), *combo = FindWindow(combo_);
    if (!list || !combo) return;
    Window* first = combo->first_child == list ? nullptr : combo->first_child;
    list->style = (list->style & ~(WS_CHILD | WS_POPUP)) | (dropped ? WS_POPUP : WS_CHILD);
    list->owner = dropped ? TopLevelOf(combo) : nullptr;
    list->picture = nullptr;
    LinkBehind(*list, dropped ? DesktopWindow() : *combo, dropped ? nullptr : first);
  }

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message == WM_NCPAINT) return DrawBorder(wparam);
    if (!IsDropped() || message < WM_MOUSEFIRST || message >= WM_MOUSEWHEEL)
      return ListBox::Receive(message, wparam, lparam);
    FollowMouse(message, PointOf(lparam));
    return 0;
  }

 private:
  bool IsDropped() const { return Style() & WS_POPUP; }
  Choice Choices() const override { return IsDropped() ? Choice::kNone : Choice::kOne; }
  bool IsLit(int32_t row) const override { return IsDropped() ? row == Pointed() : IsSelected(row); }
  bool IsDimmed() const override { return !IsDropped() && GetParent(GetFocus()) != combo_; }
  void TakeFocus() override { SetFocus(combo_); }

  void MoveCaret(int32_t row) override {
    is_pointed_ = true;
    ListBox::MoveCaret(row);
  }

  // Draws the list's border in the colour of the box's.
  int64_t DrawBorder(uint64_t limit) const {
    DefWindowProcW(window_, WM_NCPAINT, limit, 0);
    Rect place;
    GetWindowRect(window_, place);
    const Handle context = GetWindowDC(window_);
    look::Frame(context, place.AtOrigin(), look::Outline());
    ReleaseDC(window_, context);
    return 0;
  }

  Handle AskBackground(Handle context) const override {
    const int64_t usual = DefWindowProcW(window_, WM_CTLCOLORLISTBOX, AsNumber(context), 0);
    const int64_t wished = SendMessageW(combo_, WM_CTLCOLORLISTBOX, AsNumber(context), AsNumber(window_));
    return AsHandle(wished ? wished : usual);
  }

  bool Tell(Event event) override {
    const WindowPin pin(combo_);
    ComboBox* combo = FindControl<ComboBox>(combo_);
    if (combo && event == Event::kSelected) combo->TellChoice();
    if (combo && event == Event::kDoubleClick) combo->TellDoubleClick();
    return IsWindow(window_);
  }

  void CloseUp(bool chooses) const {
    const WindowPin pin(combo_);
    if (ComboBox* combo = FindControl<ComboBox>(combo_)) combo->CloseUp(chooses);
  }

  // Handles the mouse while the list is dropped. The press that has dropped it may go on into the list and
  // choose with its release.
  void FollowMouse(uint32_t message, Point place) {
    const bool is_on_row = client_.Contains(place) && IsRow(RowAt(place));
    if (is_on_row) {
      is_pointed_ = true;
      caret_ = RowAt(place);
      Repaint();
    }
    if (message == WM_MOUSEMOVE || message == WM_RBUTTONUP || message == WM_MBUTTONUP) return;
    if (message == WM_LBUTTONUP) {
      if (is_on_row) CloseUp(true);
      return;
    }
    ClientToScreen(window_, place);
    const int64_t part = SendMessageW(window_, WM_NCHITTEST, 0, MakeLong(place.x, place.y));
    if (part == HTNOWHERE) return CloseUp(false);
    if (part != HTVSCROLL) return;
    SendMessageW(window_, WM_NCLBUTTONDOWN, HTVSCROLL, MakeLong(place.x, place.y));
    if (IsDropped()) SetCapture(window_);
  }

  const Handle combo_;
  bool is_pointed_ = false;
};

ComboList* ComboBox::List() const { return FindControl<ComboList>(list_); }

std::u16string ComboBox::CurrentText() const {
  const ComboList* list = List();
  return std::u16string(list && list->Current() >= 0 ? list->CellText(list->Current(), 0) : u"");
}

// ---- Creating and placing

int64_t EditProcedure(Handle edit, uint32_t message, uint64_t wparam, int64_t lparam) {
  const Handle parent = GetParent(edit);
  const WindowPin pin(parent);
  ComboBox* combo = FindControl<ComboBox>(parent);
  return combo ? combo->ReceiveForEdit(edit, message, wparam, lparam) : 0;
}

bool ComboBox::Create(const CreateRecord& creation) {
  const uint32_t shared = WS_CHILD | (creation.style & WS_DISABLED);
  const uint32_t list_style = shared | WS_BORDER | LBS_USETABSTOPS |
                              (creation.style & CBS_SORT ? LBS_SORT : 0) |
                              (IsSimple() ? WS_VISIBLE | (creation.style & WS_VSCROLL) : 0);
  const auto add = [&](const char16_t* name, uint32_t style, int32_t id) {
    return CreateWindowExW(0, name, u"", style, 0, 0, 0, 0, window_, id, creation.instance, nullptr);
  };
  if (IsSimple()) list_ = add(u"COMBOLISTBOX", list_style, kListId);
  if (Kind() != CBS_DROPDOWNLIST) {
    edit_ = add(u"EDIT", shared | WS_VISIBLE | ES_AUTOHSCROLL, kEditId);
    if (!edit_) return false;
    edit_procedure_ = reinterpret_cast<WindowProcedure>(
        SetWindowLongPtrW(edit_, GWLP_WNDPROC, reinterpret_cast<int64_t>(EditProcedure)));
  }
  if (!IsSimple()) list_ = add(u"COMBOLISTBOX", list_style, kListId);
  return list_;
}

Rect ComboBox::Face() const { return {0, 0, Client().right, closed_height_}; }

Rect ComboBox::Button() const {
  const Rect inside = Face().Shrunk(1, 1);
  return {inside.right - (IsSimple() ? 0 : GetSystemMetrics(SM_CXVSCROLL)), inside.top, inside.right,
          inside.bottom};
}

// Places the parts. A new height, unless it is that of the closed box, is meant for the dropped state.
void ComboBox::LayOut() {
  const Rect client = Client();
  if (client.bottom != closed_height_) dropped_height_ = client.bottom;
  closed_height_ = ClosedHeight();
  const Rect text = Face().Shrunk(2 + kTextPadding, 2 * GetSystemMetrics(SM_CYBORDER) + kTextPadding);
  Repaint();
  MoveWindow(edit_, text.left, text.top, Button().left - 1 - text.left, text.Height(), true);
  if (IsSimple()) {
    MoveWindow(list_, 0, closed_height_ - 1, client.right, client.bottom - closed_height_ + 1, true);
  } else if (client.bottom != closed_height_) {
    Rect place;
    GetWindowRect(window_, place);
    SetWindowPos(window_, nullptr, 0, 0, place.Width(), place.Height() - client.bottom + closed_height_,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
  }
}

void ComboBox::Paint(Handle context) {
  const bool is_enabled = IsEnabled();
  const Rect face = Face(), button = Button();
  const Rect text{2, 2, button.left - 1, face.bottom - 2};
  FillRect(context, face,
           look::AskBackground(window_, context, is_enabled ? WM_CTLCOLOREDIT : WM_CTLCOLORSTATIC));
  if (!IsSimple()) {
    look::ButtonFace(context, button.Shrunk(-1, -1), {.is_enabled = is_enabled, .is_pressed = is_dropped_});
    look::Arrow(context, button, look::Direction::kDown, look::Ink(is_enabled));
  }
  look::Frame(context, face, has_focus_ ? GetSysColor(COLOR_HIGHLIGHT) : look::Outline());
  if (const ComboList* list = List(); list && !edit_) {
    if (has_focus_ && !is_dropped_) {
      FillRect(context, text, GetSysColorBrush(COLOR_HIGHLIGHT));
      SetTextColor(context, GetSysColor(COLOR_HIGHLIGHTTEXT));
    }
    if (!is_enabled) SetTextColor(context, GetSysColor(COLOR_GRAYTEXT));
    SetBkMode(context, TRANSPARENT);
    IntersectClipRect(context, text.left, text.top, text.right, text.bottom);
    if (list->Current() >= 0) list->DrawRow(context, list->Current(), text);
  }
}

// ---- Dropping

// Returns the place of the dropped list: below the box, or above it where the monitor ends.
Rect ComboBox::DroppedPlace(int32_t rows) const {
  Rect box;
  GetWindowRect(window_, box);
  const int32_t height = rows * List()->RowHeight() + 2 * GetSystemMetrics(SM_CXBORDER);
  const Rect screen = MonitorAround(box);
  const bool is_above = box.bottom + height > screen.bottom && box.top - height >= screen.top;
  const int32_t top = is_above ? box.top + 1 - height : box.bottom - 1;
  return {box.left, top, box.right, top + height};
}

void ComboBox::DropDown() {
  if (is_dropped_ || IsSimple() || !IsWindowVisible(window_) || !IsEnabled()) return;
  if (!Notify(CBN_DROPDOWN) || is_dropped_) return;
  const WindowPin pin(list_);
  ComboList* list = List();
  if (!list) return;
  const int32_t room = (dropped_height_ - closed_height_ - 1) / list->RowHeight();
  const int32_t rows = std::clamp(list->Count(), 1, room > 0 ? room : kUsualDroppedRows);
  const Rect place = DroppedPlace(rows);
  is_dropped_ = true;
  moved_by_key_ = false;
  Repaint();
  list->SetDropped(true);
  ShowScrollBar(list_, SB_VERT, list->Count() > rows);
  MoveWindow(list_, place.left, place.top, place.Width(), place.Height(), true);
  SendMessageW(list_, LB_SETTOPINDEX, 0, 0);
  list->Reveal(std::max(0, list->Current()));
  if (is_dropped_) ShowWindow(list_, SW_SHOWNA);
  if (is_dropped_) SetCapture(list_);
}

void ComboBox::CloseUp(bool chooses) {
  if (!std::exchange(is_dropped_, false)) return;
  const WindowPin pin(list_);
  ComboList* list = List();
  const int32_t row = list && chooses ? list->Pointed() : -1;
  if (row >= 0) list->SelectOnly(row);
  if (list) list->SetDropped(false);
  Repaint();
  if (IsWindow(window_) && Notify(CBN_CLOSEUP) && row >= 0) TellChoice();
}

// ---- The text

int64_t ComboBox::SetEditText(const char16_t* text) {
  ++own_changes_;
  const int64_t answer = SendMessageW(edit_, WM_SETTEXT, 0, reinterpret_cast<int64_t>(text));
  --own_changes_;
  return answer;
}

// Shows the current item in the edit. An equal text stays, with its caret, its selection and its steps to
// undo.
void ComboBox::ShowCurrent() {
  Repaint();
  std::u16string text = CurrentText();
  text.resize(std::min(text.find(u'\t'), text.size()));
  std::u16string shown(SendMessageW(edit_, WM_GETTEXTLENGTH, 0, 0), 0);
  SendMessageW(edit_, WM_GETTEXT, shown.size() + 1, reinterpret_cast<int64_t>(shown.data()));
  if (shown == text) return;
  SetEditText(text.c_str());
  if (has_focus_) SendMessageW(edit_, EM_SETSEL, 0, -1);
}

// Tells the parent about a choice before the edit shows it. The parent may choose another item, or put a text
// of its own there.
void ComboBox::TellChoice() {
  if (Notify(CBN_SELCHANGE) && SendMessageW(list_, LB_GETCURSEL, 0, 0) >= 0) ShowCurrent();
}

void ComboBox::EditChanged() {
  if (own_changes_ > 0) return;
  SendMessageW(list_, LB_SETCURSEL, -1, 0);
  if (ComboList* list = List()) list->PointAtCurrent();
  Notify(CBN_EDITCHANGE);
}

// ---- Input

// Tells the parent when the focus comes or goes. It hears nothing when the focus moves between the box and
// its edit, which are one window to it.
void ComboBox::FocusChanged(bool comes, Handle other) {
  if (has_focus_ == comes || (!comes && other && (other == window_ || other == edit_))) return;
  has_focus_ = comes;
  InvalidateRect(list_, nullptr, false);
  Repaint();
  if (comes) {
    SendMessageW(edit_, EM_SETSEL, 0, -1);
  } else {
    CloseUp(moved_by_key_);
  }
  if (IsWindow(window_) && has_focus_ == comes) Notify(comes ? CBN_SETFOCUS : CBN_KILLFOCUS);
}

void ComboBox::Press() {
  if (is_dropped_) return CloseUp(false);
  if (!has_focus_) SetFocus(window_);
  if (has_focus_) DropDown();
}

// Handles a key if it is meant for the list, and returns whether it was.
bool ComboBox::TakeKey(uint32_t message, uint64_t wparam, int64_t lparam) {
  const bool is_arrow = wparam == VK_UP || wparam == VK_DOWN, is_down = message == WM_KEYDOWN;
  if (!IsSimple() && ((is_down && wparam == VK_F4) || (message == WM_SYSKEYDOWN && is_arrow))) {
    is_dropped_ ? CloseUp(true) : DropDown();
    return true;
  }
  if (is_down && is_dropped_ && (wparam == VK_RETURN || wparam == VK_ESCAPE)) {
    CloseUp(wparam == VK_RETURN);
    return true;
  }
  // The parent hears of the choice first: it may check the value when the focus leaves.
  if (is_down && wparam == VK_TAB) CloseUp(moved_by_key_);
  if (message == WM_CHAR && (wparam == VK_RETURN || wparam == VK_ESCAPE)) return true;
  const bool moves = is_down && (is_arrow || (wparam >= VK_PRIOR && wparam <= (edit_ ? VK_NEXT : VK_DOWN)));
  if (!moves && (message != WM_CHAR || edit_)) return false;
  moved_by_key_ = true;
  SendMessageW(list_, message, wparam, lparam);
  return true;
}

int64_t ComboBox::WantedKeys(uint64_t key) const {
  return DLGC_WANTARROWS | DLGC_WANTCHARS | (is_dropped_ && key != VK_TAB ? DLGC_WANTALLKEYS : 0);
}

int64_t ComboBox::ReceiveForEdit(Handle edit, uint32_t message, uint64_t wparam, int64_t lparam) {
  if ((message == WM_KEYDOWN || message == WM_SYSKEYDOWN || message == WM_CHAR) &&
      TakeKey(message, wparam, lparam))
    return 0;
  const int64_t answer = CallWindowProcW(edit_procedure_, edit, message, wparam, lparam);
  if (message == WM_GETDLGCODE) return answer | WantedKeys(wparam);
  if (message == WM_KILLFOCUS || (message == WM_SETFOCUS && GetFocus() == edit))
    FocusChanged(message == WM_SETFOCUS, AsHandle(wparam));
  return answer;
}

// ---- Messages

struct Forward {
  uint32_t message, to_list;
};
constexpr Forward kForwards[] = {{CB_ADDSTRING, LB_ADDSTRING},     {CB_INSERTSTRING, LB_INSERTSTRING},
                                 {CB_GETCOUNT, LB_GETCOUNT},       {CB_GETCURSEL, LB_GETCURSEL},
                                 {CB_GETLBTEXT, LB_GETTEXT},       {CB_GETLBTEXTLEN, LB_GETTEXTLEN},
                                 {CB_FINDSTRING, LB_FINDSTRING},   {CB_FINDSTRINGEXACT, LB_FINDSTRINGEXACT},
                                 {LB_SETTABSTOPS, LB_SETTABSTOPS}, {CB_DELETESTRING, LB_DELETESTRING}};

int64_t ComboBox::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == CB_DELETESTRING || message == LB_SETTABSTOPS) Repaint();
  for (const Forward& forward : kForwards)
    if (forward.message == message) return SendMessageW(list_, forward.to_list, wparam, lparam);
  switch (message) {
    case WM_CREATE: {
      // The parts have the border and the scroll bar, and not the box.
      const CreateRecord& creation = *reinterpret_cast<const CreateRecord*>(lparam);
      if (!Create(creation)) return -1;
      SetWindowLongW(window_, GWL_STYLE, Style() & ~(WS_BORDER | WS_VSCROLL | WS_HSCROLL));
      SetWindowLongW(window_, GWL_EXSTYLE, creation.extended_style & ~(WS_EX_CLIENTEDGE | WS_EX_STATICEDGE));
      UpdateFrame(window_);
      SetEditText(creation.text);
      return 0;
    }
    case WM_SETFONT:
      font_ = AsHandle(wparam);
      SendMessageW(list_, message, wparam, lparam);
      SendMessageW(edit_, message, wparam, lparam);
      [[fallthrough]];
    case WM_SIZE:
      LayOut();
      [[fallthrough]];
    case WM_MOVE:
    case WM_SHOWWINDOW:
    case WM_DESTROY:
      CloseUp(false);
      return 0;
    case WM_ENABLE:
      CloseUp(false);
      EnableWindow(edit_, wparam != 0);
      EnableWindow(list_, wparam != 0);
      Repaint();
      return 0;
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORSTATIC:
      return SendMessageW(GetParent(window_), message, wparam, lparam);
    case WM_COMMAND:
      if (edit_ && AsHandle(lparam) == edit_ && HighWord(wparam) == EN_CHANGE) EditChanged();
      return 0;
    case WM_GETDLGCODE:
      return WantedKeys(wparam);
    case WM_SETFOCUS:
      edit_ ? void(SetFocus(edit_)) : FocusChanged(true, AsHandle(wparam));
      return 0;
    case WM_KILLFOCUS:
      FocusChanged(false, AsHandle(wparam));
      return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      Press();
      return 0;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
    case WM_CHAR:
      if (TakeKey(message, wparam, lparam)) return 0;
      break;
    case CB_SHOWDROPDOWN:
      wparam ? DropDown() : CloseUp(moved_by_key_);
      return 1;
    case CB_RESETCONTENT:  // the edit keeps its text, which somebody may be typing
      SendMessageW(list_, LB_RESETCONTENT, 0, 0);
      Repaint();
      return 0;
    case CB_SETCURSEL: {
      const int64_t row = SendMessageW(list_, LB_SETCURSEL, wparam, 0);
      if (row < 0) SendMessageW(list_, LB_SETCURSEL, -1, 0);
      if (ComboList* list = List()) list->PointAtCurrent();
      ShowCurrent();
      return row;
    }
    case CB_LIMITTEXT:
      SendMessageW(edit_, EM_LIMITTEXT, wparam, 0);
      return 1;
    case CB_SETEDITSEL: {
      const auto place = [](uint32_t word) { return word == 0xFFFF ? -1 : int64_t{word}; };
      SendMessageW(edit_, EM_SETSEL, place(LowWord(lparam)), place(HighWord(lparam)));
      return edit_ ? 1 : CB_ERR;
    }
    case WM_SETTEXT:
      return edit_ ? SetEditText(reinterpret_cast<const char16_t*>(lparam)) : CB_ERR;
    case WM_GETTEXT:
      if (edit_) return SendMessageW(edit_, message, wparam, lparam);
      return lparam ? CopyCut(reinterpret_cast<char16_t*>(lparam), wparam, CurrentText()) : 0;
    case WM_GETTEXTLENGTH:
      return edit_ ? SendMessageW(edit_, message, 0, 0) : static_cast<int64_t>(CurrentText().size());
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
    case WM_CLEAR:
    case WM_UNDO:
      return SendMessageW(edit_, message, wparam, lparam);
    default:
      break;
  }
  return ReceiveUsual(message, wparam, lparam);
}

const StandardClass list_class{u"COMBOLISTBOX", ControlProcedure<ComboList>, CS_DBLCLKS};
const StandardClass combo_box_class{u"COMBOBOX", ControlProcedure<ComboBox>, CS_DBLCLKS};

}  // namespace

Handle ListOfComboBox(Handle window) {
  const ComboBox* combo = FindControl<ComboBox>(window);
  return combo ? combo->ListWindow() : nullptr;
}

}  // namespace platform
