// Plain pictures of controls, drawn from what their windows answer to messages.
#include "foundation/errors/internal_error.h"
#include "platform/desktop/controls.h"
#include "platform/desktop/graphics.h"
#include "siblings/blobs.h"
#include "siblings/controls.h"
#include "ui/controls/control.h"
#include "ui/printing/control_messages.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtdraw.h"
#include "zqkrnl/prtprinter.h"

using namespace platform;
using namespace printing;
using namespace siblings;

namespace {

// Draws controls into a context, such as a printer's, from what their windows tell of style, text,
// font, rows and state. A ControlPainter serves one window: its constructor converts the place to
// the target's coordinates, Draw finds the kind by the class name and selects a font, and DrawKind
// leads to the method for that kind. A combo box makes further painters for its children. Icons
// and owner-drawn buttons go through a bitmap of the screen. PrtSetDrawMappingModeV scales a
// context so that coordinates in screen pixels keep their size on paper.
constexpr uint32_t kOwnerDrawnList = Place(Module::PRTFRM, 10), kBadAlignment = Place(Module::PRTFRM, 11);
constexpr uint32_t kAlignmentBits = 3, kComboKindBits = 3;
constexpr uint32_t kUnwrappedLabel = 12;  // the kind of a "STATIC" whose text stays on one line
constexpr int32_t kTickBoxSize = 12;
constexpr uint32_t kBlack = RGB(0, 0, 0), kWhite = RGB(255, 255, 255);

enum class Kind { kOther, kStatic, kEdit, kButton, kList, kCombo, kScrollBar, kPicture };

Kind KindOf(Handle window) {
  constexpr std::pair<const char16_t*, Kind> kClasses[] = {
      {u"static", Kind::kStatic},      {u"edit", Kind::kEdit},           {u"richedit", Kind::kEdit},
      {kMaskedEditClass, Kind::kEdit}, {kDateEditClass, Kind::kEdit},    {u"button", Kind::kButton},
      {u"listbox", Kind::kList},       {u"combobox", Kind::kCombo},      {kCtlrComboBoxClass, Kind::kCombo},
      {kCtlrComboClass, Kind::kCombo}, {u"scrollbar", Kind::kScrollBar}, {kBlobControlClass, Kind::kPicture},
      {u"combolistbox", Kind::kList},
  };
  constexpr std::u16string_view kWrapped = u"ATL:";
  // Zeroed, so that a failed query leaves an empty name, which ends as kOther.
  char16_t buffer[81] = {};
  GetClassNameW(window, buffer, std::size(buffer));
  std::u16string_view name = buffer;
  // A wrapped class counts as the one it wraps: "ATL:Edit" is compared as "Edit".
  if (EqualNoCase(name.substr(0, kWrapped.size()), kWrapped)) name.remove_prefix(kWrapped.size());
  for (const auto& [known, kind] : kClasses)
    if (EqualNoCase(name, known)) return kind;
  return Kind::kOther;
}

// Selects an object into a context until the end of the scope. Null changes nothing.
class Selection {
 public:
  // former_ stays null when there is no object or the selection fails, and the destructor then
  // leaves the context alone.
  Selection(Handle context, Handle object)
      : context_(context), former_(object ? SelectObject(context, object) : nullptr) {}
  ~Selection() {
    if (former_) SelectObject(context_, former_);
  }
  Selection(const Selection&) = delete;

 private:
  const Handle context_, former_;
};

// Works on its own copy of the description, so filling in place, style and brush does not reach
// the caller's. The window has to exist from construction to the end of Draw, since nearly every
// method asks it something.
class ControlPainter {
 public:
  // Fills in the place, style and brush of `drawing`, whatever they are.
  explicit ControlPainter(const _PrtCtlDrawS& drawing, uint32_t text_flags = 0)
      : drawing_(drawing), context_(drawing.context), window_(drawing.window), text_flags_(text_flags) {
    GetWindowRect(window_, place_);
    // GetWindowRect answers in screen coordinates, which the null window stands for in the
    // mapping.
    place_ = OnTarget(nullptr, place_);
    drawing_.place = {place_.left, place_.top, place_.right, place_.bottom};
    drawing_.style = static_cast<uint32_t>(GetWindowLongW(window_, GWL_STYLE));
    // With this brush a background stays untouched, unless TakeColours finds a brush in the
    // control's definition.
    drawing_.brush = GetStockObject(NULL_BRUSH);
  }

  void Draw(bool border) {
    const Kind kind = KindOf(window_);
    // These kinds fill their background with drawing_.brush, so the colours must be known before
    // DrawKind.
    if (kind == Kind::kStatic || kind == Kind::kEdit) TakeColours();
    if (border) Frame(place_);
    // Made just for controls without a font of their own, and owned by this method.
    const Handle system_font = OwnFont() ? nullptr : PrtCreateCompatibleSysFontH(false);
    {
      // The inner scope puts the former font back before system_font is deleted; an object must
      // not be deleted while a context has it selected.
      const Selection font(context_, OwnFont() ? OwnFont() : system_font);
      DrawKind(kind);
    }
    DeleteObject(system_font);
  }

 private:
  void DrawKind(Kind kind) {
    switch (kind) {
      case Kind::kStatic:
        return DrawStatic();
      case Kind::kEdit:
        return DrawEdit();
      case Kind::kButton:
        return DrawButton();
      case Kind::kList:
        return DrawList();
      case Kind::kCombo:
        return DrawCombo();
      case Kind::kScrollBar:
        return Fill(place_, LTGRAY_BRUSH);
      case Kind::kPicture:
        return DrawPicture();
      case Kind::kOther:
        return;
    }
  }

  // ---- Asking

  bool HasAll(uint32_t bits) const { return (drawing_.style & bits) == bits; }
  bool HasAny(uint32_t bits) const { return drawing_.style & bits; }

  Rect OnTarget(Handle from, Rect area) const {
    // The result is relative to the parent, and the offsets then move it to its place on the
    // target.
    MapWindowPoints(from, drawing_.parent, area);
    return area.MovedBy(Bounded(drawing_.x_offset), Bounded(drawing_.y_offset));
  }

  Rect ClientArea() const {
    Rect area;
    GetClientRect(window_, area);
    return OnTarget(window_, area);
  }

  Rect WithScrollBars(const Rect& area) const {
    _RectS grown = {area.left, area.top, area.right, area.bottom};
    PrtAddScrollBarAreasV(&drawing_, &grown);
    return {grown.left, grown.top, grown.right, grown.bottom};
  }

  Handle OwnFont() const {
    const Handle font = AsHandle(static_cast<uint64_t>(Send(window_, WM_GETFONT)));
    // The system font counts as no font: it is made for the screen, and Draw puts a compatible one
    // in its place.
    return font == GetStockObject(SYSTEM_FONT) ? nullptr : font;
  }

  TextMetrics Metrics() const {
    TextMetrics metrics = {};
    GetTextMetricsW(context_, metrics);
    return metrics;
  }

  // Takes the colours of the control's definition. The desktop's are not made for paper.
  void TakeColours() {
    const _CtlInstS* instance = CtlFindCtlH(window_);
    const _CtlS* control = instance ? instance->control : nullptr;
    // Without a definition or a brush in it, the null brush from the constructor stays.
    if (control && control->brush) drawing_.brush = control->brush;
    SetTextColor(context_,
                 control && control->colors.flags & kCtlTextColorSet ? control->colors.text : kBlack);
    // Text must not paint a box of its own over the background that was just filled.
    SetBkMode(context_, TRANSPARENT);
  }

  std::u16string WindowText() const {
    // The announced length may be larger than the text, so the result is cut at the first
    // terminator below. A negative answer counts as 0.
    std::u16string text(static_cast<size_t>(std::max<int64_t>(Send(window_, WM_GETTEXTLENGTH), 0)), 0);
    if (!text.empty()) Send(window_, WM_GETTEXT, std::ssize(text) + 1, text.data());
    return text.c_str();
  }

  // Returns a line of an edit. EM_GETLINE expects the buffer's size in its first character, and writes no
  // terminator.
  std::u16string EditLine(int64_t line) const {
    // EM_LINELENGTH wants the index of a character, not of a line, so the line's first character
    // is asked for.
    const int64_t length = Send(window_, EM_LINELENGTH, Send(window_, EM_LINEINDEX, line));
    // At least one character is needed to hold the size, even for an empty line, and 16 bits can
    // state no more than 65535.
    std::u16string text(static_cast<size_t>(std::clamp<int64_t>(length, 1, UINT16_MAX)), 0);
    text[0] = static_cast<char16_t>(text.size());
    // Shortened to the number of characters copied, which for an empty line also removes the size
    // written above.
    text.resize(static_cast<size_t>(
        std::clamp<int64_t>(Send(window_, EM_GETLINE, line, text.data()), 0, std::ssize(text))));
    return text;
  }

  uint32_t Alignment() const {
    const uint32_t alignment = drawing_.style & kAlignmentBits;
    if (alignment != kAlignmentBits) return alignment;  // the numbers of styles and of drawing are the same
    // Alignments are 0, 1 and 2. With both bits set there is none to choose, so the style is
    // reported and the text goes to the left.
    ReportAndBreak(kBadAlignment, u"Control style=%u", {drawing_.style});
    return DT_LEFT;
  }

  // ---- Drawing

  void Frame(const Rect& area, int32_t brush = BLACK_BRUSH) const {
    FrameRect(context_, area, GetStockObject(brush));
  }
  void Fill(const Rect& area, int32_t brush) const { FillRect(context_, area, GetStockObject(brush)); }

  void FillWithoutOutline(const Rect& area, int32_t stock_brush) const {
    // Without a pen, Rectangle fills one pixel less at the right and at the bottom than it does
    // with an outline.
    const Selection pen(context_, GetStockObject(NULL_PEN)), brush(context_, GetStockObject(stock_brush));
    Rectangle(context_, area.left, area.top, area.right, area.bottom);
  }

  void Text(const std::u16string& text, Rect area, uint32_t flags) const {
    // text_flags_ reaches all texts of this painter; DrawCombo uses it to have tabs expanded in
    // its children.
    if (!text.empty()) DrawTextW(context_, text.c_str(), -1, area, flags | text_flags_);
  }

  // Prints what only the screen can draw: `paint` gets a bitmap's context as large as the client area.
  template <class Paint>
  void DrawThroughBitmap(Paint paint) const {
    // The bitmap has to be stretched to the target's resolution, so a device that cannot do this
    // prints nothing here.
    if (!(GetDeviceCaps(context_, RASTERCAPS) & RC_STRETCHDIB)) return;
    // Moved to the origin because the bitmap starts there, wherever the control stands in its
    // parent.
    const Rect area = ClientArea().AtOrigin();
    const Handle screen = GetDC(nullptr);
    const Handle memory = CreateCompatibleDC(screen);
    const Handle bitmap = CreateCompatibleBitmap(screen, area.right, area.bottom);
    if (memory && bitmap) {
      // The selections end with this block, so the bitmap is free of the memory context before it
      // is drawn and deleted.
      const Selection target(memory, bitmap), font(memory, OwnFont());
      paint(memory, area);
    }
    if (memory && bitmap) BlobDrawBitmapF(context_, place_, bitmap);
    DeleteObject(bitmap);
    DeleteDC(memory);
    ReleaseDC(nullptr, screen);
  }

  // Draws a "STATIC" by its kind. The kinds are numbers, but are tested as bits, so the first one that
  // matches holds.
  void DrawStatic() const {
    // This kind is 7 and contains the bits of 3 to 6, so it would match the icon and the
    // rectangles too if it came later.
    if (HasAll(SS_BLACKFRAME)) return Frame(place_);
    if (HasAll(SS_ICON)) {
      const Handle icon = AsHandle(static_cast<uint64_t>(Send(window_, STM_GETICON)));
      return DrawThroughBitmap([&](Handle memory, const Rect&) { DrawIcon(memory, 0, 0, icon); });
    }
    // 5 and 6 contain the bit of SS_BLACKRECT, which is 4, and so have to be tested before it.
    if (HasAll(SS_GRAYRECT)) return FillWithoutOutline(place_, GRAY_BRUSH);
    if (HasAll(SS_WHITERECT)) return FillWithoutOutline(place_, BLACK_BRUSH);
    if (HasAll(SS_WHITEFRAME)) return Frame(place_);
    // 12 contains the bits of both 4 and 8, so this test stands before SS_BLACKRECT and
    // SS_GRAYFRAME.
    if (HasAll(kUnwrappedLabel)) return DrawLabel();
    if (HasAll(SS_BLACKRECT)) return FillWithoutOutline(place_, BLACK_BRUSH);
    if (HasAll(SS_GRAYFRAME)) return Frame(place_, GRAY_BRUSH);
    DrawLabel();
  }

  void DrawLabel() const {
    // Shrunk by a pixel to spare the border, which Draw has already put there.
    FillRect(context_, place_.Shrunk(1, 1), drawing_.brush);
    Text(WindowText(), ClientArea(), DT_WORDBREAK | Alignment() | (HasAny(SS_NOPREFIX) ? DT_NOPREFIX : 0));
  }

  void DrawEdit() const {
    FillRect(context_, place_.Shrunk(1, 1), drawing_.brush);
    const std::u16string whole = WindowText();
    if (whole.empty()) return;
    const uint32_t flags = Alignment() | DT_NOPREFIX | DT_SINGLELINE;
    Rect area;
    Send(window_, EM_GETRECT, 0, &area);
    // EM_GETRECT answers in client coordinates, so the area is mapped first and then widened by
    // the places of scroll bars that are not drawn.
    area = WithScrollBars(OnTarget(window_, area));

    const bool is_date = HasAny(kFmtWithDate | kFmtWithTime);
    const auto cover = static_cast<char16_t>(is_date ? 0 : Send(window_, EM_GETPASSWORDCHAR));
    const auto shown = [&](const std::u16string& text) {
      // Under ES_PASSWORD each character becomes the cover, so "abc" with an asterisk prints as
      // "***". Without a cover nothing prints, rather than the text itself.
      return HasAny(ES_PASSWORD) ? std::u16string(cover ? text.size() : 0, cover) : text;
    };
    // A date takes this way whatever its ES_MULTILINE bit says.
    if (is_date || !HasAny(ES_MULTILINE)) return Text(shown(whole), area, flags);
    const int32_t height = Metrics().height;
    const int64_t count = Send(window_, EM_GETLINECOUNT);
    // Begins where the edit is scrolled to, so the paper shows the same lines as the screen.
    for (int64_t line = Send(window_, EM_GETFIRSTVISIBLELINE); line < count; ++line) {
      Text(shown(EditLine(line)), area, flags | DT_EXPANDTABS);
      area.top += height;
      // Stops before a line that would be cut, though the first is drawn in any case. At a height
      // of 16, an area of 40 takes two lines, since a third would end at 48.
      if (area.top + height > area.bottom) return;
    }
  }

  void DrawButton() const {
    // Button kinds are numbers too. This one is 11 and contains the bits of 3 and 9, the automatic
    // check box and radio button, so it goes first.
    if (HasAll(BS_OWNERDRAW)) return DrawOwnersButton();
    // 7 contains the bits of 3, 5 and 6, which the next line tests.
    if (HasAll(BS_GROUPBOX)) return DrawGroupBox();
    if (HasAll(BS_3STATE) || HasAll(BS_AUTO3STATE) || HasAll(BS_AUTOCHECKBOX)) return DrawTickBox(false);
    if (HasAll(BS_AUTORADIOBUTTON)) return DrawTickBox(true);
    // What is left here is 2 or 4, and the bit of the check box decides between square and round.
    if (HasAny(BS_CHECKBOX | BS_RADIOBUTTON)) return DrawTickBox(!HasAny(BS_CHECKBOX));
    DrawPushButton();
  }

  void DrawOwnersButton() const {
    // The parent draws such a button, so it gets the same request as on the screen, but with the
    // bitmap's context. Send returns after the parent has answered, so the local item lives long
    // enough.
    DrawThroughBitmap([&](Handle memory, const Rect& area) {
      const auto id = static_cast<uint32_t>(GetDlgCtrlID(window_));
      const uint32_t state =
          (IsWindowEnabled(window_) ? 0 : ODS_DISABLED) | (GetFocus() == window_ ? ODS_FOCUS : 0);
      const DrawItem item = {ODT_BUTTON, id, 0, ODA_DRAWENTIRE, state, window_, memory, area, 0};
      Send(drawing_.parent, WM_DRAWITEM, id, &item);
    });
  }

  void TransparentText(const std::u16string& text, const Rect& area, uint32_t flags) const {
    const int32_t mode = SetBkMode(context_, TRANSPARENT);
    Text(text, area, flags | DT_SINGLELINE);
    // The former mode goes back in, as a caller may go on drawing in this context.
    SetBkMode(context_, mode);
  }

  void DrawPushButton() const {
    const auto [left, top, right, bottom] = place_;
    RoundRect(context_, left, top, right, bottom, 4, 4);
    // The gray area goes first. The lighter one ends two pixels earlier at the right and bottom,
    // so a shaded edge remains there.
    FillWithoutOutline({left + 3, top + 3, right, bottom}, GRAY_BRUSH);
    FillWithoutOutline({left + 3, top + 3, right - 2, bottom - 2}, LTGRAY_BRUSH);
    TransparentText(WindowText(), place_, DT_CENTER | DT_VCENTER);
  }

  void DrawGroupBox() const {
    const auto [left, top, right, bottom] = place_;
    // The frame starts 8 pixels lower, so that its upper line runs behind the title.
    Frame({left, top + 8, right, bottom});
    const std::u16string text = WindowText();
    if (text.empty()) return;
    Point size;
    GetTextExtentPoint32W(context_, text.data(), static_cast<int32_t>(text.size()), size);
    // Wipes out the line behind the title, with two pixels to spare on either side: the text
    // starts at left + 9 and the patch at left + 7.
    Fill({left + 7, top + 3, left + 7 + size.x + 4, top + 3 + size.y + 1}, WHITE_BRUSH);
    TransparentText(text, {left + 9, top + 3, right, bottom}, DT_LEFT);
  }

  void DrawTick(const Rect& box, bool is_round, int64_t state) const {
    if (is_round) {
      const Selection brush(context_, GetStockObject(BLACK_BRUSH));
      Ellipse(context_, box.left + 3, box.top + 3, box.right - 3, box.bottom - 3);
    } else if (state == 1) {
      MoveToEx(context_, box.left, box.top, nullptr);
      // LineTo leaves out its end point, so both diagonals aim one pixel past the box to reach its
      // corners.
      LineTo(context_, box.right, box.bottom);
      MoveToEx(context_, box.right - 1, box.top, nullptr);
      LineTo(context_, box.left - 1, box.bottom);
    } else {
      Fill(box.Shrunk(1, 1), GRAY_BRUSH);
    }
  }

  void DrawTickBox(bool is_round) const {
    const bool text_first = HasAny(BS_LEFTTEXT);
    const int32_t left = text_first ? place_.right - 2 - kTickBoxSize : place_.left + 1;
    // Centres the box: in a control 20 pixels high it begins 4 below the top.
    const int32_t top = place_.top + (place_.Height() - kTickBoxSize) / 2;
    const Rect box = {left, top, left + kTickBoxSize, top + kTickBoxSize};
    (is_round ? Ellipse : Rectangle)(context_, box.left, box.top, box.right, box.bottom);
    if (const int64_t state = Send(window_, BM_GETCHECK)) DrawTick(box, is_round, state);
    // The text is aligned to the bottom of this area, which puts its baseline on the last row of
    // the box. With a descent of 3 the area ends at box.bottom + 2, and the baseline lies at
    // box.bottom - 1.
    const Rect area = {place_.left + (text_first ? 2 : 19), place_.top + 1,
                       place_.right - (text_first ? 16 : 1), box.bottom + Metrics().descent - 1};
    TransparentText(WindowText(), area, DT_BOTTOM);
  }

  void DrawListRow(int64_t row, const Rect& area) const {
    const uint32_t flags = DT_NOPREFIX | (HasAny(LBS_USETABSTOPS) ? DT_EXPANDTABS : 0);
    // An error is negative and counts as not selected.
    if (Send(window_, LB_GETSEL, row) <= 0) return Text(ListRow(window_, row), area, flags);
    Fill(area, BLACK_BRUSH);
    // The former colours are kept, because the next row may not be selected and uses the same
    // context.
    const uint32_t colour = SetTextColor(context_, kWhite), background = SetBkColor(context_, kBlack);
    Text(ListRow(window_, row), area, flags);
    SetTextColor(context_, colour);
    SetBkColor(context_, background);
  }

  void DrawList() const {
    if (HasAny(LBS_OWNERDRAWFIXED | LBS_OWNERDRAWVARIABLE))
      return ReportAndBreak(kNotSupported, kOwnerDrawnList);
    const Rect area = WithScrollBars(ClientArea());
    Rect item;
    // The first row stands for the size of all others.
    Send(window_, LB_GETITEMRECT, 0, &item);
    // An empty row would keep the loops below from advancing.
    if (item.IsEmpty()) return;
    // With a single column the row takes the whole width, so the outer loop runs once.
    const int32_t width = HasAny(LBS_MULTICOLUMN) ? item.Width() : area.Width(), height = item.Height();
    const int64_t count = Send(window_, LB_GETCOUNT);
    int64_t row = Send(window_, LB_GETTOPINDEX);
    // Goes down a column before it moves right, which is the order of rows in a list with several
    // columns. A row that would be cut at the bottom starts the next column.
    for (int32_t x = area.left; x < area.right; x += width)
      for (int32_t y = area.top; y + height <= area.bottom && row < count; y += height)
        DrawListRow(row++, {x, y, std::min(x + width, area.right), y + height});
  }

  void DrawCombo() const {
    const uint32_t kind = drawing_.style & kComboKindBits;
    Frame(place_);  // the edit within has no border of its own
    // This kind has no edit inside, so its text comes from the selected row.
    if (kind == CBS_DROPDOWNLIST) {
      const auto [left, top, right, bottom] = ClientArea();
      return Text(SelectedComboRow(window_), {left + 3, top + 3, right - 4, bottom - 4},
                  DT_SINGLELINE | DT_NOPREFIX | DT_EXPANDTABS);
    }
    for (Handle child = GetWindow(window_, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
      // A simple combo box shows its list all the time, so all its children are drawn; otherwise
      // just the edit is.
      if (kind != CBS_SIMPLE && KindOf(child) != Kind::kEdit) continue;
      // Context, parent and offsets carry over. The new painter works out place, style and brush
      // for the child.
      _PrtCtlDrawS part = drawing_;
      part.window = child;
      ControlPainter painter(part, DT_EXPANDTABS);
      painter.Draw(painter.HasAny(WS_BORDER));
    }
  }

  void DrawPicture() const {
    Frame(place_);
    const Rect area = WithScrollBars(ClientArea());
    const auto blob = reinterpret_cast<BlobHandle>(Send(window_, kBlobControlGet));
    Send(window_, kBlobControlGetDone);
    if (blob) BlobDrawF(context_, area, blob, kBlobDrawFitted);
  }

  _PrtCtlDrawS drawing_;
  const Handle context_, window_;
  const uint32_t text_flags_;
  Rect place_;
};

}  // namespace

// Serves two purposes, depending on scroll_bars. If set, it draws gray strips where the bars are
// and leaves the area as it is. If not, it draws nothing and widens the area over their places, so
// that the content can use them.
void PrtAddScrollBarAreasV(const _PrtCtlDrawS* drawing, _RectS* area) {
  if (!drawing || !area) return;
  const auto [left, top, right, bottom] = drawing->place;
  const auto add = [&](const Rect& bar, int32_t thickness, int32_t& edge) {
    if (drawing->scroll_bars) {
      FillRect(drawing->context, bar, GetStockObject(LTGRAY_BRUSH));
    } else {
      // One pixel less than the bar, to keep the control's border clear: a bar of 17 widens the
      // area by 16.
      edge += thickness - 1;
    }
  };
  const int32_t width = GetSystemMetrics(SM_CXVSCROLL), height = GetSystemMetrics(SM_CYHSCROLL);
  if (drawing->style & WS_VSCROLL) add({right - width, top + 1, right - 1, bottom - 1}, width, area->right);
  if (drawing->style & WS_HSCROLL)
    add({left + 1, bottom - height, right - 1, bottom - 1}, height, area->bottom);
}

void PrtSetDrawMappingModeV(void* context, int32_t origin_x, int32_t origin_y, int32_t x, int32_t y,
                            int32_t width, int32_t height, int32_t right_margin, int32_t bottom_margin) {
  const Handle screen = GetDC(nullptr);
  // Extents have no effect in the modes with fixed units, so the mode is set before them.
  SetMapMode(context, MM_ANISOTROPIC);
  SetWindowExtEx(context, GetDeviceCaps(screen, LOGPIXELSX), GetDeviceCaps(screen, LOGPIXELSY), nullptr);
  ReleaseDC(nullptr, screen);
  // Window extents of the screen's resolution against viewport extents of the target's make one
  // unit a screen pixel. At 96 and 600 dots per inch, 96 units cover 600 dots, an inch on both.
  SetViewportExtEx(context, GetDeviceCaps(context, LOGPIXELSX), GetDeviceCaps(context, LOGPIXELSY), nullptr);
  // Subtracted in 64 bits, so the difference cannot overflow before it is bounded.
  const Point start = {Bounded(int64_t{x} - origin_x), Bounded(int64_t{y} - origin_y)};
  SetViewportOrgEx(context, start.x, start.y, nullptr);

  const auto edge = [&](int32_t resolution, int64_t margin, int64_t from, int32_t length) {
    const int64_t farthest = GetDeviceCaps(context, resolution) - margin;
    // A length of 0 means up to the margin. With 4800 dots and a margin of 100 the limit is 4700:
    // from 500, a length of 1000 ends at 1500, and one of 5000 is cut to 4700.
    return Bounded(length ? std::min(farthest, from + length) : farthest);
  };
  const Handle region = CreateRectRgn(x, y, edge(HORZRES, right_margin, start.x, width),
                                      edge(VERTRES, bottom_margin, start.y, height));
  SelectClipRgn(context, region);
  // The context keeps a copy of the region, so this one can go.
  DeleteObject(region);
}

uint32_t PrtDrawAllGrpCtlV(WindowHandle parent, _CtlS* control, WindowHandle window, void* context,
                           int32_t x_offset, int32_t y_offset, bool scroll_bars) {
  const uint32_t style = CtlGetCtlStyleU(control);
  // The form may hide what its definition shows, such as the button of an action that is not offered.
  const bool is_hidden = IsWindow(window) && !(GetWindowLongW(window, GWL_STYLE) & WS_VISIBLE);
  // Both the definition and, if there is a window, its present style must show the control.
  if (!(style & WS_VISIBLE) || is_hidden) return style;
  PrtSetVPPDirtyV();
  // The painter leaves its text colour and background mode in the context, so they are undone by
  // RestoreDC at the end.
  if (!SaveDC(context)) return false;
  if (IsWindow(window))
    ControlPainter({context, parent, x_offset, y_offset, scroll_bars, window, {}, {}, {}})
        .Draw(style & WS_BORDER);
  return RestoreDC(context, -1);
}

void PrtDrawThisControlV(void* context, WindowHandle parent, WindowHandle window, bool border) {
  // Draws without offsets and with scroll bars. The context is not saved here, so a caller that
  // needs its colours and background mode afterwards has to save them.
  if (IsWindow(window)) ControlPainter({context, parent, 0, 0, true, window, {}, {}, {}}).Draw(border);
}
