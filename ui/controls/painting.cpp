// What controls ask of their form when they paint: their colours, and the pictures of owner-drawn buttons.
#include "platform/desktop/controls.h"
#include "platform/desktop/controls/look.h"
#include "siblings/controls.h"
#include "ui/controls/control.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/prg.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

// Answers the painting requests that reach a form on behalf of its controls: drawing owner-drawn
// buttons, choosing text and background colours, and drawing the arrow on edit fields that offer a
// choice. The window's instance is looked up first, and its definition supplies the bitmaps,
// colours and brush. A button's look, set through CtlSetOwnerDrawButtonStateF, either follows the
// state of its window or overrides it, and takes effect with the next repaint.
constexpr uint32_t kButtonNotDrawn = Place(Module::CTLCLASS, 10);

// A fixed look wins over the window: a marked button shows the pushed picture even while its
// window is disabled. When the look follows the window, disabled is tested before selected.
std::pair<CtlrButtonStyle, Bitmap> LookOf(const _CtlInstS& button, const DrawItem& item) {
  if (button.look == kCtlLookMarked) return {kCtlrMarked, kPushedBitmap};
  const bool follows_window = button.look == kCtlLookOfWindow;
  if (button.look == kCtlLookDisabled || (follows_window && !IsWindowEnabled(item.window)))
    return {kCtlrDisabled, kDisabledBitmap};
  if (follows_window && item.state & ODS_SELECTED) return {kCtlrPushed, kPushedBitmap};
  return {kCtlrNormal, kNormalBitmap};
}

// Draws a button. One that has a picture of its own for the pushed state shows only its pictures; any other
// gets a frame around one.
void DrawButton(const _CtlInstS& button, const DrawItem& item) {
  const auto [style, which] = LookOf(button, item);
  const Handle* bitmaps = button.control->bitmaps;
  // With only a normal picture, every state is framed. With a normal and a pushed one, those two
  // states show bare pictures, while the disabled state, lacking its own, falls back to the normal
  // picture in a frame.
  const bool is_framed = (!bitmaps[kPushedBitmap] || !bitmaps[which]) && bitmaps[kNormalBitmap];
  const Handle bitmap = bitmaps[is_framed ? kNormalBitmap : which];
  BitmapInfo size;
  if (!GetObjectW(bitmap, size)) return;
  if (is_framed) {
    Expect(CtlrDrawButtonF(item.context, item.rectangle, bitmap, size.width, size.height, 0, style),
           kButtonNotDrawn);
    return;
  }
  const Handle memory = CreateCompatibleDC(item.context);
  SelectObject(memory, bitmap);
  // Centres the picture: 60 wide on a button of 100 starts at 20, and one of 120 starts at -10, so
  // that both sides are clipped alike.
  BitBlt(item.context, (item.rectangle.Width() - size.width) / 2, (item.rectangle.Height() - size.height) / 2,
         size.width, size.height, memory, 0, 0, SRCCOPY);
  DeleteDC(memory);
}

bool StandsOnFormGround(Handle window, uint32_t message) {
  // Edit fields that are disabled or read-only send WM_CTLCOLORSTATIC, so they stand on the form's
  // ground as well.
  if (message == WM_CTLCOLORLISTBOX) return WindowStyle(window) & LBS_NOSEL || !IsWindowEnabled(window);
  return message == WM_CTLCOLORBTN || message == WM_CTLCOLORSTATIC;
}

}  // namespace

Rect controls::ChoiceMarkOf(const _CtlInstS& instance) {
  constexpr int32_t kWidth = 15, kMostHeight = 20;
  const _CtlS& control = *instance.control;
  const bool is_marked = control.Is(kEdit) && !control.IsMasked() && FldIsChoiceAvailableB(control.field) &&
                         !(WindowStyle(instance.window) & ES_READONLY);
  Rect area;
  if (!is_marked || !GetClientRect(instance.window, area)) return {};
  // In a client area of 200 by 24 the mark is 185 to 200 across and 0 to 20 down; in one only 18
  // high it ends at 18. The empty rectangle above means that there is no mark.
  return {area.right - kWidth, area.top, area.right, std::min(area.bottom, area.top + kMostHeight)};
}

void controls::PaintChoiceMark(const _CtlInstS& instance) {
  const Rect mark = ChoiceMarkOf(instance);
  if (mark.IsEmpty()) return;
  // Draws straight onto the window, outside its own painting, so it has to come after the window
  // has painted itself.
  const Handle context = GetDC(instance.window);
  look::Arrow(context, mark, look::Direction::kDown, look::Ink(true));
  ReleaseDC(instance.window, context);
}

ResultCode CtlPaintOwnerDrawButtonF(const void* draw_item) {
  const auto* item = static_cast<const DrawItem*>(draw_item);
  const _CtlInstS* button = item ? CtlFindCtlH(item->window) : nullptr;
  if (!button) return kCtlNotAControl;
  if (item->action & (ODA_DRAWENTIRE | ODA_SELECT)) {
    DrawButton(*button, *item);
  } else if (!(item->state & ODS_FOCUS)) {
    InvalidateRect(item->window, nullptr, false);  // the mark of the focus goes with the next picture
  }
  // DrawFocusRect inverts pixels, and a second call at the same place would remove the frame. It
  // therefore comes after the picture, and a lost focus is handled by a repaint.
  if (item->state & ODS_FOCUS) DrawFocusRect(item->context, item->rectangle);
  return kSuccess;
}

ResultCode CtlSetOwnerDrawButtonStateF(_CtlInstS* instance, uint32_t look) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  // Bits outside kCtlLookDisabled are dropped. An instance without a window just keeps the look
  // for later.
  instance->look = look & kCtlLookDisabled;
  if (instance->window) InvalidateRect(instance->window, nullptr, true);
  return kSuccess;
}

void* CtlProcessCtlColorMsgV(WindowHandle window, void* context, bool set_background, uint32_t message) {
  constexpr uint32_t kRecordColor = 1, kRecordBrush = 0;
  Handle brush = nullptr;
  if (StandsOnFormGround(window, message)) {
    SetBkColor(context, PrgGetMainBGndRGBColorT(kRecordColor));
    brush = PrgGetBGndBrushH(kRecordBrush);
  }
  const _CtlInstS* instance = CtlFindCtlH(window);
  // A window that is no control still gets the form's ground if its message calls for it;
  // otherwise null leaves the colours to the caller.
  if (!instance) return brush;
  const _CtlS& control = *instance->control;
  const bool has_text_color = control.colors.flags & kCtlTextColorSet;
  if (has_text_color) SetTextColor(context, control.colors.text);
  // A control's own brush takes precedence over the form's ground chosen above.
  if (control.brush) {
    if (set_background) SetBkColor(context, control.colors.background);
    SetBkMode(context, WindowStyle(window) & ES_MULTILINE ? OPAQUE : TRANSPARENT);
    return control.brush;
  }
  SetBkMode(context, OPAQUE);
  if (brush || !has_text_color) return brush;
  SetBkColor(context, GetSysColor(COLOR_WINDOW));  // the default would take the text's colour away again
  return GetSysColorBrush(COLOR_WINDOW);
}
