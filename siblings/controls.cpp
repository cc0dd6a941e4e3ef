#include "siblings/controls.h"

#include <cstring>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/measure.h"
#include "platform/text.h"
#include "siblings/common/module.h"
#include "zqkrnl/act.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/wut.h"

namespace siblings {
namespace {

using namespace platform;

// ---- Combo boxes

WindowClass ComboBoxClass() {
  WindowClass found;
  GetClassInfoExW(nullptr, u"COMBOBOX", found);
  return found;
}

template <bool kShowsItself>
int64_t ComboProcedure(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  static const WindowProcedure combo_box = ComboBoxClass().procedure;
  const int64_t answer =
      combo_box(window, message == kCtlrSetTabStop ? LB_SETTABSTOPS : message, wparam, lparam);
  if (message != WM_CREATE || answer == -1) return answer;
  const Handle font = reinterpret_cast<const CreateRecord*>(lparam)->data;
  if (LogFont description; GetObjectW(font, description)) combo_box(window, WM_SETFONT, AsNumber(font), 0);
  if (kShowsItself) ShowWindow(window, SW_SHOWNA);
  return answer;
}

// ---- Progress bars

class ProgressBar : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message == kCtlrSetSteps) return Show(lparam, position_);
    if (message == kCtlrSetPosition) return Show(steps_, static_cast<int32_t>(wparam));
    return ReceiveUsual(message, wparam, lparam);
  }

  void Paint(Handle context) override {
    const Rect client = Client();
    look::Fill(context, client, GetSysColor(COLOR_WINDOW));
    Rect bar = client.Shrunk(1, 1);
    bar.right = bar.left + static_cast<int32_t>(int64_t{bar.Width()} * position_ / std::max(steps_, 1u));
    look::Fill(context, bar, GetSysColor(COLOR_HIGHLIGHT));
  }

 private:
  // Shows a new position, and paints it at once, since the work whose progress this is may take no messages.
  int64_t Show(int64_t steps, int64_t position) {
    steps_ = static_cast<uint32_t>(std::clamp<int64_t>(steps, 0, INT32_MAX));
    position_ = static_cast<uint32_t>(std::clamp<int64_t>(position, 0, steps_));
    RedrawWindow(window_, nullptr, nullptr, RDW_INVALIDATE | RDW_UPDATENOW);
    return 0;
  }

  uint32_t steps_ = 0, position_ = 0;
};

// ---- Tips

constexpr char16_t kTipClass[] = u"ZQTIP";
constexpr uint32_t kTipDelay = 500, kTipWatch = 100, kMostWatches = 50;
constexpr int32_t kTipMargin = 4;

// The text over a button. Its window exists while the pointer is over the button, hidden at first. Nobody
// tells when the pointer leaves, so it looks for itself.
class Tip : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message == WM_NCHITTEST) return HTTRANSPARENT;
    if (message == WM_TIMER) Watch();
    return ReceiveUsual(message, wparam, lparam);
  }

  void Paint(Handle context) override {
    const Rect client = Client();
    look::Fill(context, client, GetSysColor(COLOR_WINDOW));
    look::Frame(context, client, look::Outline());
    SetTextColor(context, GetSysColor(COLOR_WINDOWTEXT));
    look::Text(context, WindowText(window_), client, DT_SINGLELINE | DT_CENTER | DT_VCENTER | DT_NOPREFIX);
  }

  // Hides the tip for the rest of this visit of the pointer.
  void Hide() {
    has_been_seen_ = true;
    ShowWindow(window_, SW_HIDE);
    SetTimer(window_, 1, kTipWatch);
  }

  Handle button = nullptr;
  uint32_t id = 0;

 private:
  void Watch() {
    Rect place;
    const Point pointer = PointOf(GetMessagePos());
    const bool is_pressed =
        GetKeyState(VK_LBUTTON) < 0 || GetKeyState(VK_RBUTTON) < 0 || GetKeyState(VK_MBUTTON) < 0;
    if (!IsWindowVisible(button) || !GetWindowRect(button, place) || !place.Contains(pointer)) {
      DestroyWindow(window_);
    } else if (is_pressed || ++watches_ == kMostWatches) {
      Hide();
    } else if (!has_been_seen_ && !IsWindowVisible(window_)) {
      Appear(pointer.x, place);
    }
  }

  // Shows the tip below the button, or above it where the monitor ends.
  void Appear(int32_t x, const Rect& beside) {
    const _ActionS* action = ActFindActionByIdH(0, id);
    const char16_t* tooltip = action ? ActGetToolTipTextPsz(action) : nullptr;
    if (!tooltip || !*tooltip) return;
    SetWindowTextW(window_, tooltip);
    const TextMeasure measure(nullptr);
    const int32_t width = measure.Width(tooltip) + 3 * kTipMargin,
                  height = measure.Metrics().height + kTipMargin + 2;
    int32_t y = beside.bottom + kTipMargin;
    if (MonitorInfo monitor; GetMonitorInfoW(MonitorFromRect(beside, MONITOR_DEFAULTTONEAREST), monitor)) {
      x = std::max(monitor.full.left, std::min(x, monitor.full.right - width));
      if (y + height > monitor.full.bottom) y = beside.top - kTipMargin - height;
    }
    MoveWindow(window_, x, y, width, height, true);
    ShowWindow(window_, SW_SHOWNA);
    SetTimer(window_, 1, kTipWatch);
  }

  bool has_been_seen_ = false;
  uint32_t watches_ = 0;
};

struct Block {
  bool has_tips = false;
  std::vector<Handle> buttons;
  Handle tip = nullptr;  // may have ended by itself

  bool IsTipOf(Handle button) const {
    const Tip* found = FindControl<Tip>(tip);
    return found && found->button == button;
  }
};
constinit InstanceBlocks<Block> blocks;

// ---- Picture buttons

uint32_t GroundOf(uint32_t style) {
  if (style == kCtlrMarked) return GetSysColor(COLOR_BTNHIGHLIGHT);
  if (style == kCtlrDisabled) return look::DisabledFace();
  return style == kCtlrPushed ? look::IdleSelection() : look::LightFace();
}

// Turns a pixel of a picture into a colour, and a colour into a pixel.
uint32_t Swapped(uint32_t value) { return RGB(value >> 16 & 0xFF, value >> 8 & 0xFF, value & 0xFF); }

// Pictures are painted on silver or on the system's button colour, which becomes the ground of this button.
// In a greyed one the ground shines through the more, the lighter a pixel was.
void SetOnGround(Picture& picture, uint32_t ground, bool is_greyed) {
  const uint32_t face = GetSysColor(COLOR_BTNFACE), grey = GetSysColor(COLOR_GRAYTEXT);
  for (uint32_t& pixel : picture.pixels) {
    const int32_t light = ((pixel >> 16 & 0xFF) * 30 + (pixel >> 8 & 0xFF) * 59 + (pixel & 0xFF) * 11) / 255;
    const uint32_t color = Swapped(pixel);
    const bool is_ground = color == face || color == RGB(192, 192, 192);
    pixel = 0xFF000000 | Swapped(is_ground ? ground : is_greyed ? look::Mix(grey, ground, light) : color);
  }
}

ResultCode DrawButton(Handle context, const Rect& place, Handle bitmap, Point size, uint32_t style) {
  Picture picture = GetBitmapPicture(bitmap);
  if (picture.pixels.empty()) return kBadParameter;
  const bool is_sunken = style == kCtlrPushed || style == kCtlrMarked;
  size = {std::clamp(size.x, 0, picture.width), std::clamp(size.y, 0, picture.height)};
  const look::State state{.is_enabled = style != kCtlrDisabled, .is_pressed = is_sunken};
  look::ButtonFace(context, place, state);
  const Rect inside = place.Shrunk(1, 1);
  look::Fill(context, inside, GroundOf(style));
  SetOnGround(picture, GroundOf(style), !state.is_enabled);

  const Handle copy = CreateBitmapFromPicture(picture);
  const Handle source = CreateCompatibleDC(context);
  const bool is_ready = SelectObject(source, copy);
  SaveDC(context);
  IntersectClipRect(context, inside.left, inside.top, inside.right, inside.bottom);
  if (is_ready) {
    BitBlt(context, place.left + (place.Width() - size.x) / 2 + is_sunken,
           place.top + (place.Height() - size.y) / 2 + is_sunken, size.x, size.y, source, 0, 0, SRCCOPY);
  }
  RestoreDC(context, -1);
  DeleteDC(source);
  DeleteObject(copy);
  return is_ready ? kSuccess : kOutOfMemory;
}

// ---- Property rows

template <class T>
T ValueAt(const void* place) {
  T value;
  std::memcpy(&value, place, sizeof value);
  return value;
}

void WriteValue(void* object, const CtlrPropertyRow& row, char16_t* value, uint32_t size) {
  if (row.kind == CtlrPropertyRow::kDecoded) {
    if (row.decode) row.decode(row.place, object, value, size);
    value[size - 1] = 0;
    return;
  }
  if (!object) return;
  const void* place = static_cast<const uint8_t*>(object) + row.place;
  char16_t number[160] = {};
  const char16_t* text = number;
  if (row.kind == CtlrPropertyRow::kTextPointer) {
    text = ValueAt<const char16_t*>(place);
  } else if (row.kind == CtlrPropertyRow::kText) {
    text = static_cast<const char16_t*>(place);
  } else if (row.kind == CtlrPropertyRow::kNumber) {
    FormatText(number, std::size(number), u"%u", ValueAt<uint32_t>(place));
  } else if (row.kind == CtlrPropertyRow::kDecimal) {
    const auto decimal = ValueAt<const Bcd*>(place);
    if (!decimal || BcdCnvBcdToStrF(decimal, number, std::size(number)) != kSuccess || number[0] == u' ')
      return;
  }
  if (text) CopyCut(value, size, {text, wcsnlen(text, size)});
}

}  // namespace

ResultCode CtlrInitTaskF(uint32_t instance) { return blocks.Make(instance); }

void CtlrCleanUpTaskV(uint32_t flag) {
  const std::unique_ptr<Block> block = blocks.Take();
  if (block && flag == 0) DestroyWindow(block->tip);
}

void CtlrRegisterClassesV(ModuleHandle module) {
  const auto add = [=](WindowClass data, const char16_t* name, WindowProcedure procedure) {
    data.instance = module;
    data.name = name;
    data.procedure = procedure;
    RegisterClassExW(data);
  };
  const WindowClass combo_box = ComboBoxClass(), plain{.cursor = combo_box.cursor};
  add(combo_box, kCtlrComboBoxClass, ComboProcedure<false>);
  add(combo_box, kCtlrComboClass, ComboProcedure<true>);
  add(plain, kCtlrProgressClass, ControlProcedure<ProgressBar>);
  add(plain, kTipClass, ControlProcedure<Tip>);
}

void CtlrEnableTooltipsV() {
  if (Block* block = blocks.Current()) block->has_tips = true;
}

// Gives a button its tip. The main window isn't needed: a tip belongs to the window that its button stands
// in.
void CtlrAddButtonV(WindowHandle button, WindowHandle) {
  Attempt([&] {
    AskForMemory();
    if (Block* block = blocks.Current()) block->buttons.push_back(button);
    return kSuccess;
  });
}

void CtlrDelButtonV(WindowHandle button) {
  if (Block* block = blocks.Current()) {
    std::erase(block->buttons, button);
    if (block->IsTipOf(button)) DestroyWindow(block->tip);
  }
}

void CtlrPointerMovedV(WindowHandle button, uint32_t id, int32_t x, int32_t y) {
  Block* block = blocks.Current();
  if (block && block->has_tips && std::ranges::count(block->buttons, button)) {
    Rect client;
    const bool is_over = GetClientRect(button, client) && client.Contains({x, y});
    if (!is_over || !block->IsTipOf(button)) DestroyWindow(std::exchange(block->tip, nullptr));
    if (is_over && !block->tip) {
      block->tip = CreateWindowExW(0, kTipClass, u"", WS_POPUP, 0, 0, 0, 0, button, 0, nullptr, nullptr);
      if (Tip* tip = FindControl<Tip>(block->tip)) {
        tip->button = button;
        tip->id = id;
        SetTimer(block->tip, 1, kTipDelay);
      }
    }
  }
}

void CtlrHideTipV(const void*) {
  if (Block* block = blocks.Current())
    if (Tip* tip = FindControl<Tip>(block->tip)) tip->Hide();
}

ResultCode CtlrDrawButtonF(void* context, const Rect& place, void* bitmap, int32_t width, int32_t height,
                           uint32_t, uint32_t style) {
  return Attempt([&] { return DrawButton(context, place, bitmap, {width, height}, style); });
}

ResultCode CtlrGetPropInfoF(uint32_t, void* object, const CtlrPropertyRow& row, char16_t* name,
                            uint32_t name_size, char16_t* value, uint32_t value_size) {
  if (name && name_size > 0) {
    char16_t label[1025] = {};
    WutGetTxtFromInstResF(nullptr, row.label, label, std::size(label) - 1);
    CopyCut(name, name_size, label);
  }
  if (value && value_size > 0) {
    value[0] = 0;
    WriteValue(object, row, value, value_size);
  }
  return kSuccess;
}

}  // namespace siblings
