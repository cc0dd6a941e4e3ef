// The Wut module's state, and the window services but for placement: cursor, messages, clipboard, texts,
// brushes, fonts.
#include <bit>
#include <cstdio>
#include <cstring>

#include "environment/error_places.h"
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "foundation/memory/lack_of_memory.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/graphics.h"
#include "platform/memory.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "platform/runtime_files.h"
#include "siblings/local_communication.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

InstanceTable<WindowServiceState> window_service_states;

namespace {

constexpr uint32_t kLanguageStep = 10000;
constexpr size_t kMostResourceTextLength = 1024;
constexpr int32_t kPointsOfAnInch = 72;
constexpr uint32_t kCursors[] = {IDC_ARROW, IDC_IBEAM, IDC_WAIT};  // by kCursorArrow and its like
constexpr Point kDesignScreens[] = {{640, 480}, {800, 600}, {1024, 768}, {1280, 1024}};  // numbered from 1

WindowServiceState* State() { return window_service_states.Current(); }

void DeleteBrushes(WindowServiceState& state) {
  for (Handle& brush : state.brushes) {
    if (brush) DeleteObject(std::exchange(brush, nullptr));
  }
}

// Reports an unknown cursor, but not once more while the report's own box asks for the cursor.
void ReportUnknownCursor(WindowServiceState& state) {
  if (std::exchange(state.is_reporting_cursor, true)) return;
  ReportAndBreak(Place(WutError::kUnknownCursor), u"%u", {state.normal_cursor});
  if (WindowServiceState* still = State()) still->is_reporting_cursor = false;
}

// Makes a new global block of zeros, and returns the result code of `fill`, which writes into it.
template <class Fill>
ResultCode MakeGlobal(size_t size, Handle& block, Fill fill) {
  block = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, size);
  if (!block) return kOutOfMemory;
  void* bytes = GlobalLock(block);
  ResultCode result = bytes ? fill(bytes) : kOutOfMemory;
  if (bytes) GlobalUnlock(block);
  if (result != kSuccess) GlobalFree(std::exchange(block, nullptr));
  return result;
}

// Returns null without memory.
Handle GlobalCopyOf(const void* data, size_t size) {
  Handle block;
  MakeGlobal(size, block, [&](void* bytes) {
    std::memcpy(bytes, data, size);
    return kSuccess;
  });
  return block;
}

// Hands a block to the clipboard. It no longer belongs to the caller afterwards, in any case.
ResultCode GiveToClipboard(uint32_t format, Handle block) {
  bool is_given = false;
  if (OpenClipboard(MainWindow())) {
    is_given = EmptyClipboard() && SetClipboardData(format, block);
    CloseClipboard();
  }
  if (is_given) return kSuccess;
  GlobalFree(block);
  return kInUse;
}

const char16_t* FindResourceText(ModuleHandle module, uint32_t id) {
  const char16_t* text = FindString(module, id + (EnvGetCurLangU() - 1) * kLanguageStep);
  return text ? text : FindString(module, id + kLanguageStep);
}

// The caller's device context, or the screen's for a while.
class ContextOrScreen {
 public:
  explicit ContextOrScreen(Handle given) : given_(given), screen_(given ? nullptr : GetDC(nullptr)) {}
  ~ContextOrScreen() {
    if (screen_) ReleaseDC(nullptr, screen_);
  }
  ContextOrScreen(const ContextOrScreen&) = delete;
  operator Handle() const { return given_ ? given_ : screen_; }

 private:
  Handle given_, screen_;
};

TextMetrics MetricsOf(Handle context, Handle font) {
  TextMetrics metrics = {};
  Handle former = SelectObject(context, font);
  GetTextMetricsW(context, metrics);
  SelectObject(context, former);
  return metrics;
}

int32_t AverageWidth(Handle context, const LogFont& description) {
  Handle font = CreateFontIndirectW(description);
  int32_t width = MetricsOf(context, font).average_width;
  DeleteObject(font);
  return width;
}

int32_t Grown(int32_t length) { return Bounded(static_cast<int64_t>(length * WutGetResizeXRatioD())); }

}  // namespace

ResultCode WutInitTaskF(uint32_t instance) { return window_service_states.Make(instance); }

void WutCleanUpTaskV(uint32_t) {
  WindowServiceState* state = State();
  if (!state) return;
  DeleteBrushes(*state);
  if (state->adjusted_font) DeleteObject(state->adjusted_font);
  Handle channel = state->channel;
  window_service_states.Clear(MisGetCurDataInstIdU());
  if (channel) Expect(siblings::CommCloseChannel(channel), Place(WutError::kChannelNotClosed));
}

// ---- Cursor and focus

void WutSelWaitCursV() {
  if (WindowServiceState* state = State()) WutForceCursorI(state->waits + 1);
}

void WutSelNormCursV() {
  WindowServiceState* state = State();
  if (!state) return;
  state->waits = std::max(state->waits, 1) - 1;
  if (state->waits == 0) WutResetCurCursV();
}

int32_t WutForceCursorI(int32_t waits) {
  WindowServiceState* state = State();
  if (!state) return 0;
  int32_t former = std::exchange(state->waits, waits);
  if ((former == 0) != (waits == 0)) WutResetCurCursV();
  return former;
}

bool WutIsWaitCursorOnB() {
  WindowServiceState* state = State();
  return state && state->waits > 0;
}

void WutSetNormCursKindV(uint32_t kind) {
  WindowServiceState* state = State();
  if (!state) return;
  state->normal_cursor = kind;
  if (state->waits <= 0) WutResetCurCursV();
}

void WutResetCurCursV() {
  WindowServiceState* state = State();
  if (!state) return;
  uint32_t kind = state->waits > 0 ? kCursorHourglass : state->normal_cursor;
  if (kind >= std::size(kCursors)) return ReportUnknownCursor(*state);
  AsFarAsMemoryGoes([&] { SetCursor(LoadCursorW(nullptr, kCursors[kind])); });
}

uint32_t WutGetFocusCountU() { return State() ? State()->focus_count : 0; }
uint32_t WutIncFocusCountU() { return State() ? ++State()->focus_count : 0; }
uint32_t WutDecFocusCountU() { return State() ? --State()->focus_count : 0; }

bool WutIsProcessInteractiveB() {
  static const bool is_interactive = GetWindowStationFlags() & WSF_VISIBLE;
  return is_interactive;
}

void WutSetDefIconV(void* icon) {
  if (WindowServiceState* state = State()) state->default_icon = icon;
}

void* WutGetDefIconH() { return State() ? State()->default_icon : nullptr; }

// ---- Messages

bool WutCheckAndProcessMessageB(_MessageS* message, WindowHandle, bool peek, uint32_t removal) {
  if (!message) return false;
  Message next = {};
  bool answer = peek ? PeekMessageW(next, nullptr, 0, 0, removal) : GetMessageW(next, nullptr, 0, 0);
  *message = std::bit_cast<_MessageS>(next);
  return answer;
}

void WutEmptyKbBufV(WindowHandle window) {
  Message key;
  // The message to quit passes every filter, and must not get lost.
  while (PeekMessageW(key, window, WM_KEYFIRST, WM_KEYLAST, PM_REMOVE)) {
    if (key.message == WM_QUIT) return PostQuitMessage(static_cast<int32_t>(key.wparam));
  }
}

int64_t WutDefWindowProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return IsWindow(window) ? DefWindowProcW(window, message, wparam, lparam) : 0;
}

void WutBeepV() { MessageBeep(0); }
void WutExBeepV(uint32_t type) { MessageBeep(type); }

// ---- Dialogs and drawing

uint32_t WutFindListBoxStrU(WindowHandle dialog, int32_t id, const char16_t* text) {
  if (!text) return 0;
  Handle list = GetDlgItem(dialog, id);
  std::u16string item(wcslen(text), u'\0');
  for (int64_t place = SendMessageW(list, LB_GETCOUNT, 0, 0); place > 0; --place) {
    if (SendMessageW(list, LB_GETTEXTLEN, place - 1, 0) != std::ssize(item)) continue;
    SendMessageW(list, LB_GETTEXT, place - 1, reinterpret_cast<int64_t>(item.data()));
    if (item == text) return static_cast<uint32_t>(place);
  }
  return 0;
}

void WutSetCtlBkgColorV(WindowHandle dialog, int32_t id, uint32_t kind) {
  Handle control = GetDlgItem(dialog, id);
  if (!control) return;
  // The kinds are in the order of their messages.
  uint32_t message =
      kind <= WM_CTLCOLORSTATIC - WM_CTLCOLORMSGBOX ? WM_CTLCOLORMSGBOX + kind : WM_CTLCOLOREDIT;
  Handle context = GetDC(control);
  SendMessageW(control, message, AsNumber(context), static_cast<int64_t>(AsNumber(control)));
  ReleaseDC(control, context);
}

void WutDrawFastRectV(void* context, const _RectS* rectangle) {
  if (!rectangle) return;
  auto area = std::bit_cast<Rect>(*rectangle);
  uint32_t colour = GetBkColor(context);
  if (GetNearestColor(context, colour) == colour) {
    ExtTextOutW(context, area.left, area.top, ETO_OPAQUE, &area, u"", 0, nullptr);
    return;
  }
  Handle brush = CreateSolidBrush(colour), former = SelectObject(context, brush);
  PatBlt(context, area.left, area.top, area.Width(), area.Height(), PATCOPY);
  SelectObject(context, former);
  DeleteObject(brush);
}

// ---- Clipboard

ResultCode WutCopyTextToClipboardF(const char16_t* text) {
  if (!text) text = u"";
  Handle block = GlobalCopyOf(text, (wcslen(text) + 1) * sizeof(char16_t));
  return block ? GiveToClipboard(CF_UNICODETEXT, block) : kOutOfMemory;
}

ResultCode WutCopyFileToClipboardF(int descriptor) {
  int64_t size = _lseek(descriptor, 0, SEEK_END);
  if (size < 0 || _lseek(descriptor, 0, SEEK_SET) != 0) return kInputOutputError;
  if (size >= INT32_MAX) return kOutOfMemory;
  Handle block;
  ResultCode result = MakeGlobal(static_cast<size_t>(size) + 1, block, [&](void* bytes) {
    return _read(descriptor, bytes, static_cast<uint32_t>(size)) == size ? kSuccess : kInputOutputError;
  });
  return result == kSuccess ? GiveToClipboard(CF_TEXT, block) : result;
}

void* WutCopyHandleH(void* global_memory) {
  const void* data = GlobalLock(global_memory);
  if (!data) return nullptr;
  Handle copy = GlobalCopyOf(data, GlobalSize(global_memory));
  GlobalUnlock(global_memory);
  return copy;
}

// ---- Texts

ResultCode WutGetTxtFromInstResF(ModuleHandle module, uint32_t id, char16_t* buffer, uint32_t length) {
  if (!buffer) return kBadParameter;
  const char16_t* text = FindResourceText(module, id);
  CopyCut(buffer, size_t{length} + 1, TextOrEmpty(text));
  return text ? kSuccess : kNotFound;
}

char16_t* WutAllocTxtFromInstResPsz(ModuleHandle module, uint32_t id) {
  const char16_t* text = FindResourceText(module, id);
  if (!text) return nullptr;
  char16_t* copy = NewText(TextOrEmpty(text).substr(0, kMostResourceTextLength));
  if (!copy) ReportAndBreak(kOutOfMemory, Place(WutError::kTextNotCopied));
  return copy;
}

// ---- Colours, units, fonts

void* WutGetSysColorBrushH(uint32_t index) {
  if (index >= std::extent_v<decltype(WindowServiceState::brushes)>) {
    ReportAndBreak(Place(WutError::kUnknownColour), u"%u", {index});
    return nullptr;
  }
  WindowServiceState* state = State();
  if (!state) return GetSysColorBrush(static_cast<int32_t>(index));
  Handle& kept = state->brushes[index];
  if (!kept) kept = CreateSolidBrush(GetSysColor(static_cast<int32_t>(index)));
  if (kept) return kept;
  ReportAndBreak(kOutOfMemory, Place(WutError::kBrushNotMade));
  return nullptr;
}

void WutSysColorChangeV() {
  WindowServiceState* state = State();
  if (state) DeleteBrushes(*state);
}

uint32_t WutCnvPixToPtU(void* context, int32_t pixels) {
  int32_t resolution = GetDeviceCaps(ContextOrScreen(context), LOGPIXELSY);
  return resolution > 0 ? static_cast<uint32_t>(MulDiv(pixels, kPointsOfAnInch, resolution)) : 0;
}

int32_t WutCnvPtToPixX(void* context, int32_t points) {
  return MulDiv(points, GetDeviceCaps(ContextOrScreen(context), LOGPIXELSX), kPointsOfAnInch);
}

int32_t WutGetExtraSpaceHeightX(void* context, void* font) {
  ContextOrScreen device(context);
  int32_t height =
      std::min(MetricsOf(device, GetStockObject(SYSTEM_FONT)).height, MetricsOf(device, font).height);
  return height / 2 - 2 * GetSystemMetrics(SM_CYBORDER);
}

void WutComputeResizeRatiosV() {
  int32_t design = ProtGetAssignValNumL(nullptr, u"$SYSTEM", u"$PRGORIGINALSIZE");
  WindowServiceState* state = State();
  if (!state || design < 1 || design > std::ssize(kDesignScreens)) return;
  Point screen = kDesignScreens[design - 1];
  double across = static_cast<double>(GetSystemMetrics(SM_CXSCREEN)) / screen.x;
  double down = static_cast<double>(GetSystemMetrics(SM_CYSCREEN)) / screen.y;
  state->resize_ratio = std::max(1.0, std::min(across, down));
}

double WutGetResizeXRatioD() { return State() ? State()->resize_ratio : 1.0; }
double WutGetResizeYRatioD() { return WutGetResizeXRatioD(); }
double WutGetFontRatioD() { return WutGetResizeXRatioD(); }

int32_t WutFindNewFontSizeI(const void* logical_font) {
  if (!logical_font) return 0;
  LogFont font = *static_cast<const LogFont*>(logical_font);
  ContextOrScreen screen(nullptr);
  int32_t widest = Grown(AverageWidth(screen, font));
  font.height = Grown(font.height);
  // Height 0 would be the default height, not the least one.
  while (std::abs(font.height) > 1 && AverageWidth(screen, font) > widest)
    font.height += font.height < 0 ? 1 : -1;
  return font.height;
}

void* WutGetAdjustedSystemFontH() {
  Handle system_font = GetStockObject(SYSTEM_FONT);
  WindowServiceState* state = State();
  if (!state) return system_font;
  if (LogFont font; !state->adjusted_font && state->resize_ratio != 1.0 && GetObjectW(system_font, font)) {
    CopyCut(font.face, u"Tahoma");
    font.height = WutFindNewFontSizeI(&font);
    state->adjusted_font = CreateFontIndirectW(font);
  }
  if (!state->adjusted_font) state->adjusted_font = system_font;
  return state->adjusted_font;
}
