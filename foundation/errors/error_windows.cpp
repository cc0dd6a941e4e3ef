// Errors of SQL statements and of scripts: who gets to handle them, and the windows and texts that a user
// reads.
#include <algorithm>

#include "foundation/errors/held_messages.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/dialogs/unseen.h"
#include "platform/desktop/graphics.h"
#include "platform/modules.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "siblings/editor.h"
#include "siblings/forms.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/wut.h"

using namespace platform;
using namespace siblings;

namespace {

constexpr char16_t kDatabaseTitle[] = u"SQL Error";
constexpr int32_t kNoCode = -1;
constexpr uint32_t kMostHeadLength = 511;
constexpr uint32_t kMostLiteralLength = 1023;

constexpr TwoLanguages kDatabaseCaption = {u"Erreur SQL", u"SQL Error"};
constexpr TwoLanguages kEngineLine = {u"Controleur: %s\r", u"DB Engine: %s\r"};
constexpr TwoLanguages kPlaceLine = {u"Référence d'Erreur Interne: Module %s. Code %d\r",
                                     u"Internal Error Reference: Module %s. Code %d\r"};
constexpr TwoLanguages kCodeLine = {u"Code d'Erreur: %i\r", u"Error Code: %i\r"};

// A text of at most `most` characters that grows piece by piece.
template <uint32_t most>
struct GrowingText {
  char16_t text[most + 1] = {};
  uint32_t length = 0;

  void Add(const char16_t* format, FormatArguments arguments) {
    length += FormatInto(text + length, most + 1 - length, format, arguments);
  }
};

bool SomebodyTakesIt(const char16_t* title, const char16_t* text) {
  uint32_t answer;
  return !MboxCallRedirectFuncB(title, text, kIconExclamation, &answer);
}

void LoneLineFeedsToReturns(char16_t* text) {
  for (char16_t previous = 0; *text; ++text) {
    bool is_lone = *text == u'\n' && previous != u'\r';
    previous = *text;
    if (is_lone) *text = u'\r';
  }
}

const char16_t* OrEmpty(const char16_t* text) { return text ? text : u""; }

// Returns the text above the statement: engine, place, code and message.
std::u16string DatabaseErrorHead(int32_t place, int32_t engine_code, const char16_t* message,
                                 const char16_t* engine) {
  GrowingText<kMostHeadLength> head;
  head.Add(kEngineLine.Now(), {engine});
  if (place != kNoCode) {
    const char16_t* module = SafeGetModNamePsz(static_cast<uint16_t>(place >> 16));
    head.Add(kPlaceLine.Now(), {module, place & 0xFFFF});
  }
  if (engine_code != 0) head.Add(kCodeLine.Now(), {engine_code});
  std::u16string text = std::u16string(head.text) + OrEmpty(message);
  LoneLineFeedsToReturns(text.data());
  return text;
}

}  // namespace

void ErrOpenDbErrDlgV(int32_t place, int32_t engine_code, uint32_t position, char16_t* message,
                      const char16_t* statement, const char16_t* sent_statement, const char16_t* engine) {
  if (message) LoneLineFeedsToReturns(message);
  const auto make_message = [&] {
    return
        [=, message = std::u16string(OrEmpty(message)), statement = std::u16string(OrEmpty(statement)),
         sent = std::u16string(OrEmpty(sent_statement)), engine = std::u16string(OrEmpty(engine))]() mutable {
          ErrOpenDbErrDlgV(place, engine_code, position, message.data(), statement.c_str(), sent.c_str(),
                           engine.c_str());
        };
  };
  if (HeldMessages::Hold(make_message)) return;
  std::u16string text = message ? std::u16string(message) + u"\r\n" + OrEmpty(statement) : OrEmpty(statement);
  if (SomebodyTakesIt(kDatabaseTitle, text.c_str())) return;

  PrgDbErrorFunc host_function;
  void* context;
  PrgGetRedirectFuncV(nullptr, nullptr, nullptr, &host_function, nullptr, &context);
  if (host_function)
    host_function(context, place, engine_code, position, message, statement, sent_statement, engine);
  else
    ErrOpenDbErrWndV(place, engine_code, position, message, statement, sent_statement, engine);
}

void ErrOpenSptErrDlgV(void*, const char16_t* title, const char16_t* script, const char16_t* message,
                       int32_t start, int32_t end) {
  const auto make_message = [&] {
    return [=, title = std::u16string(OrEmpty(title)), script = std::u16string(OrEmpty(script)),
            message = std::u16string(OrEmpty(message))] {
      ErrOpenSptErrDlgV(nullptr, title.c_str(), script.c_str(), message.c_str(), start, end);
    };
  };
  if (HeldMessages::Hold(make_message)) return;
  if (SomebodyTakesIt(title, message)) return;
  PrgScriptErrorFunc host_function;
  void* context;
  PrgGetRedirectFuncV(nullptr, nullptr, nullptr, nullptr, &host_function, &context);
  if (host_function)
    host_function(context, title, script, message, start, end);
  else
    ErrOpenSptErrWndV(title, script, message, start, end);
}

// ---- The windows

namespace {

constexpr char16_t kWindowClass[] = u"QRVLDISPERRCLASS";
constexpr uint16_t kRecordTag = 284, kFreedTag = 0x2020;
constexpr uint32_t kMostPanes = 3, kMostCaptionLength = 64;
constexpr int32_t kMargin = 10, kGap = 5;
// In this font, five lines fit the first pane as it opens: engine, place, code, and two of the message.
constexpr LogFont kPaneFont{.height = 14, .pitch_and_family = FIXED_PITCH, .face = u"Courier New"};
constexpr uint8_t kFaultAttribute = 4;
constexpr uint32_t kDisableAllOfThread = 4;

constexpr uint32_t Here(uint16_t number) { return Place(Module::ERRDISP, number); }

struct Pane {
  const char16_t* text = nullptr;  // belongs to the caller that opens the window
  bool is_message = true;          // its lines are wrapped, and it has no scroll bars
  int64_t first = -1, last = -1;   // offsets of the faulty part in the pane; -1: there is none
  Handle window = nullptr;
  int64_t first_place = 0, last_place = 0;  // line and column of `first` and `last`, as shown now
};

// What belongs to an open window. From WM_NCCREATE to WM_DESTROY it lies in a kernel block, which is a copy
// of the record that ShowModal was given.
struct ErrorWindow {
  uint16_t tag = kRecordTag;
  const char16_t* section;
  uint32_t pane_count;
  Pane panes[kMostPanes];
  Handle former_focus = GetFocus();
  void* disabled_windows = nullptr;
  Handle font = nullptr;
};

// Returns null when the window's record is gone. Any message that was sent may have closed the window, so the
// record is asked for anew after each.
ErrorWindow* RecordOf(Handle window) {
  auto* record = reinterpret_cast<ErrorWindow*>(GetWindowLongPtrW(window, 0));
  return record && MemCheckStatusF(record) == kSuccess && record->tag == kRecordTag ? record : nullptr;
}

// Makes a pane whose text has a faulty part. The caller's offsets count both characters of CR LF, those of a
// pane count one. A part that begins outside the text is not marked.
Pane MarkedPane(const char16_t* text, bool is_message, int64_t first, int64_t last) {
  const std::u16string_view whole = OrEmpty(text);
  if (first < 0 || first >= std::ssize(whole)) return {text, is_message};
  const auto in_pane = [&](int64_t offset) {
    int64_t pairs = 0;
    for (size_t at = whole.find(u"\r\n"); at < static_cast<size_t>(offset); at = whole.find(u"\r\n", at + 2))
      ++pairs;
    return offset - pairs;
  };
  return {text, is_message, in_pane(first), in_pane(std::min(last, std::ssize(whole) - 1))};
}

// Makes the pane of a statement. Its faulty part is the name that begins at the position, which counts from
// 1, or else the one character there.
Pane StatementPane(const char16_t* statement, uint32_t position) {
  const std::u16string_view text = OrEmpty(statement);
  const int64_t first = int64_t{position} - 1;
  auto end = static_cast<size_t>(first);
  while (end < text.size() && (iswalnum(text[end]) || text[end] == u'_' || text[end] == u'.')) ++end;
  return MarkedPane(statement, true, first, std::max(first, static_cast<int64_t>(end) - 1));
}

Rect PlaceOfPane(Handle window, uint32_t index, uint32_t count) {
  Rect area;
  GetClientRect(window, area);
  area = area.Shrunk(kMargin, kMargin);
  const int32_t first = area.Height() / 4, middle = (area.Height() - first) / static_cast<int32_t>(count - 1);
  const int32_t top = area.top + (index == 0 ? 0 : first + static_cast<int32_t>(index - 1) * middle);
  const int32_t bottom = index + 1 == count ? area.bottom : top + (index == 0 ? first : middle);
  return {area.left, top, std::max(area.left, area.right), std::max(top, bottom - kGap)};
}

bool CreatePanes(Handle window) {
  EdwInitV(KernelModule());
  const Handle font = RecordOf(window)->font = CreateFontIndirectW(kPaneFont);
  for (uint32_t index = 0; RecordOf(window) && index < RecordOf(window)->pane_count; ++index) {
    const Pane pane = RecordOf(window)->panes[index];
    const Rect place = PlaceOfPane(window, index, RecordOf(window)->pane_count);
    const Handle child = CreateWindowExW(
        0, kEdwPaneClass, nullptr, WS_CHILD | WS_VISIBLE | (pane.is_message ? 0 : WS_HSCROLL | WS_VSCROLL),
        place.left, place.top, place.Width(), place.Height(), window, index + 1, KernelModule(), nullptr);
    if (!child) return false;
    RecordOf(window)->panes[index].window = child;
    SendMessageW(child, WM_SETFONT, AsNumber(font), false);
    SendMessageW(child, EM_SETREADONLY, true, 0);
    if (pane.is_message) SendMessageW(child, kEdwSetWrap, true, 0);
    SetWindowTextW(child, pane.text);
    if (pane.first < 0) continue;
    SendMessageW(child, kEdwSetTextColor, kFaultAttribute, RGB(255, 255, 255));
    SendMessageW(child, kEdwSetBackColor, kFaultAttribute, RGB(255, 0, 0));
    SendMessageW(child, EM_SETSEL, static_cast<uint64_t>(pane.first), pane.first);
  }
  return true;
}

// Fits the panes to the size of the window. Lines change with the width, and with them the places of the
// faulty part. It is scrolled into view, since the caret begins there.
void ArrangePanes(Handle window) {
  for (uint32_t index = 0; RecordOf(window) && index < RecordOf(window)->pane_count; ++index) {
    Pane pane = RecordOf(window)->panes[index];
    const Rect place = PlaceOfPane(window, index, RecordOf(window)->pane_count);
    MoveWindow(pane.window, place.left, place.top, place.Width(), place.Height(), true);
    if (pane.first < 0) continue;
    pane.first_place = SendMessageW(pane.window, kEdwGetPlace, static_cast<uint64_t>(pane.first), 0);
    pane.last_place = SendMessageW(pane.window, kEdwGetPlace, static_cast<uint64_t>(pane.last), 0);
    if (ErrorWindow* record = RecordOf(window)) record->panes[index] = pane;
    SendMessageW(pane.window, EM_SCROLLCARET, 0, 0);
    SendMessageW(pane.window, kEdwRedraw, 0, 0);
  }
}

void MarkFault(const ErrorWindow& record, int64_t number, const EdwLine& line) {
  for (const Pane& pane : record.panes) {
    const int64_t first_line = pane.first_place >> 16, last_line = pane.last_place >> 16;
    if (pane.window != line.pane || pane.first < 0 || number < first_line || number > last_line) continue;
    const uint32_t start = number == first_line ? LowWord(pane.first_place) : 0;
    const uint32_t end = number == last_line ? LowWord(pane.last_place) + 1 : line.length;
    for (uint32_t column = start; column < std::min(end, line.length); ++column)
      line.attributes[column] = kFaultAttribute;
  }
}

// Handles a key: Esc and Enter close the window, and Tab leads from pane to pane, so that a long text can be
// read and copied without a mouse.
void PressKey(Handle window, const ErrorWindow& record, uint32_t key) {
  if (key == kKeyEscape || key == kKeyEnter) SendMessageW(window, WM_CLOSE, 0, 0);
  if (key != kKeyTab && key != (kKeyTab | kWithShift)) return;
  const uint32_t count = record.pane_count;
  uint32_t index = 0;
  while (index < count && record.panes[index].window != GetFocus()) ++index;
  const uint32_t next = index + 1 < count ? index + 1 : 0, previous = index > 0 ? index - 1 : count - 1;
  SetFocus(record.panes[key == kKeyTab ? next : previous].window);
}

void Hatch(Handle window, Handle context) {
  Rect client;
  GetClientRect(window, client);
  const Handle brush = CreateHatchBrush(HS_BDIAGONAL, GetSysColor(COLOR_BACKGROUND));
  const uint32_t former = SetBkColor(context, GetSysColor(COLOR_BTNFACE));
  FillRect(context, client, brush ? brush : GetSysColorBrush(COLOR_BTNFACE));
  SetBkColor(context, former);
  DeleteObject(brush);
}

bool AttachRecord(Handle window, const CreateRecord& creation) {
  if (!creation.data) return false;
  void* block = MemAllocP(sizeof(ErrorWindow));
  if (!block) {
    ReportAndBreak(Here(1), u"Code=%u", {kOutOfMemory});
    return false;
  }
  new (block) ErrorWindow(*static_cast<const ErrorWindow*>(creation.data));
  SetWindowLongPtrW(window, 0, reinterpret_cast<int64_t>(block));
  return true;
}

void Close(Handle window, ErrorWindow& record) {
  const ErrorWindow was = record;
  record.disabled_windows = nullptr;
  if (was.disabled_windows) WutEnableWndAfterModalV(was.disabled_windows);
  if (was.former_focus) SetFocus(was.former_focus);
  ErrSaveWndPlacementV(window, was.section);
  DestroyWindow(window);
}

// Frees the record of a window that is being destroyed, and enables the windows that it has disabled: nobody
// need have closed it before.
void FreeRecord(Handle window, ErrorWindow& record) {
  void* disabled_windows = record.disabled_windows;
  DeleteObject(record.font);
  record.tag = kFreedTag;
  SetWindowLongPtrW(window, 0, 0);
  Expect(MemFreeF(&record), Here(3));
  if (disabled_windows) WutEnableWndAfterModalV(disabled_windows);
  PostThreadMessageW(GetCurrentThreadId(), WM_NULL, 0, 0);  // ShowModal may be waiting for one
}

// Returns false when the thread is to quit. The program's own loop can't be used here: it serves one thread
// only, and dispatches nothing without a main window.
bool HandleOneMessage() {
  Message message;
  if (!GetMessageW(message, nullptr, 0, 0)) {
    PostQuitMessage(static_cast<int32_t>(message.wparam));
    return false;
  }
  TranslateMessage(message);
  DispatchMessageW(message);
  return true;
}

void ShowModal(const char16_t* caption, ErrorWindow wanted) {
  if (!CanBeAnswered()) TellUnseen(caption, {wanted.panes[0].text, wanted.panes[1].text}, 0);
  RegisterClassExW({.procedure = ErrProcessDispMsgL,
                    .window_extra = sizeof(ErrorWindow*),
                    .instance = KernelModule(),
                    .cursor = LoadCursorW(nullptr, IDC_ARROW),
                    .background = static_cast<Handle>(WutGetSysColorBrushH(COLOR_BTNFACE)),
                    .name = kWindowClass});
  int32_t x, y, width, height;
  bool maximized;
  ErrLoadWndPlacementV(wanted.section, &x, &y, &width, &height, &maximized);
  constexpr uint32_t kStyle =
      WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MAXIMIZEBOX;
  const Handle window = CreateWindowExW(0, kWindowClass, caption, kStyle | (maximized ? WS_MAXIMIZE : 0), x,
                                        y, width, height, MisGetFatherWndH(), 0, KernelModule(), &wanted);
  if (!window) return ReportAndBreak(kBadHandle, Here(9));
  WutSetWndIconToTopLevelOneV(window);
  void* disabled_windows = WutDisableWndForModalPh(window, kDisableAllOfThread);
  if (ErrorWindow* record = RecordOf(window)) {
    record->disabled_windows = disabled_windows;
  } else if (disabled_windows) {
    WutEnableWndAfterModalV(disabled_windows);
  }
  SetFocus(window);
  while (IsWindow(window) && HandleOneMessage()) {
  }
  SendMessageW(window, WM_CLOSE, 0, 0);  // the window is still open when the thread is to quit
}

}  // namespace

int64_t ErrProcessDispMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_NCCREATE && !(lparam && AttachRecord(window, *reinterpret_cast<CreateRecord*>(lparam))))
    return 0;
  ErrorWindow* record = RecordOf(window);
  switch (record ? message : WM_NULL) {
    case WM_CREATE:
      return CreatePanes(window) ? 0 : -1;
    case WM_SIZE:
      ArrangePanes(window);
      return 0;
    case kEdwDrawsLine:
      if (lparam) MarkFault(*record, static_cast<int64_t>(wparam), *reinterpret_cast<EdwLine*>(lparam));
      return 0;
    case WM_KEYDOWN:
    case WM_CHAR:
      PressKey(window, *record, FormKeyCodeU(message, wparam, lparam, nullptr));
      return 0;
    case WM_ERASEBKGND:
      Hatch(window, AsHandle(wparam));
      return 1;
    case WM_CLOSE:
      Close(window, *record);
      return 0;
    case WM_DESTROY:
      FreeRecord(window, *record);
      return 0;
    default:
      return DefWindowProcW(window, message, wparam, lparam);
  }
}

void ErrOpenDbErrWndV(int32_t place, int32_t engine_code, uint32_t position, const char16_t* message,
                      const char16_t* statement, const char16_t* sent_statement, const char16_t* engine) {
  const std::u16string head = DatabaseErrorHead(place, engine_code, message, engine);
  ShowModal(kDatabaseCaption.Now(),
            {.section = u"DISPDBERROR",
             .pane_count = 3,
             .panes = {{head.c_str()}, StatementPane(statement, position), {sent_statement}}});
}

void ErrOpenSptErrWndV(const char16_t* caption, const char16_t* script, const char16_t* message,
                       int32_t start, int32_t end) {
  if (end < start) ReportAndBreak(Here(20), u"%d > %d", {start, end});
  char16_t title[kMostCaptionLength + 1];
  CopyCut(title, OrEmpty(caption));
  ShowModal(title,
            {.section = u"DISPSPTERROR",
             .pane_count = 2,
             .panes = {{message}, MarkedPane(script, false, start, end > start ? end - 1 : start), {}}});
}

// ---- One text in a message box

void ErrDispIntDbErrV(int32_t place, int32_t engine_code, const char16_t* statement) {
  _DbConnectS* connection = DbDataConnH();
  char16_t engine_text[256] = u"";
  DbConnErrTxtV(connection, engine_text);
  uint32_t position = 0, sent_position = 0;
  DbConnErrPosV(connection, &position, &sent_position);

  GrowingText<kMostLiteralLength> report;
  if (place != kNoCode || engine_code != kNoCode) report.Add(u"Err Int ", {});
  if (place != kNoCode) report.Add(u"%d: ", {place});
  if (engine_code != kNoCode) report.Add(u"%d: ", {engine_code});
  report.Add(u"%s : %u", {engine_text, position});
  if (statement) {
    report.Add(u" - ", {});
    uint32_t start = report.length;
    report.Add(u"%s", {statement});
    if (position > 0 && position <= report.length - start) report.text[start + position - 1] = u'>';
  }
  ShowText(u"%s", nullptr, kIconExclamation, {report.text});
}

void ErrDispDbErrV(int32_t engine_code, const char16_t* statement) {
  ErrDispIntDbErrV(kNoCode, engine_code, statement);
}

// ---- Placement

void ErrSaveWndPlacementV(WindowHandle window, const char16_t* section) {
  WindowPlacement placement;
  if (!GetWindowPlacement(window, placement)) return;
  const Rect& place = placement.normal;
  WutSelWaitCursV();
  const struct {
    const char16_t* key;
    int32_t value;
  } settings[] = {
      {u"Maximized", placement.maximized},
      {u"PosX", place.left},
      {u"PosY", place.top},
      {u"Width", place.right - place.left},
      {u"Height", place.bottom - place.top},
  };
  for (const auto& setting : settings) {
    char16_t text[12];
    FormatInto(text, u"%d", {setting.value});
    IniWritePrivateProfileStrI(section, setting.key, text);
  }
  WutSelNormCursV();
}

void ErrLoadWndPlacementV(const char16_t* section, int32_t* x, int32_t* y, int32_t* width, int32_t* height,
                          bool* maximized) {
  auto read = [&](const char16_t* key, const char16_t* default_text) {
    char16_t text[12];
    IniReadPrivateProfileStrI(section, key, default_text, text, 11);
    return _wtoi(text);
  };
  if (x) *x = read(u"PosX", u"10");
  if (y) *y = read(u"PosY", u"10");
  if (width) *width = read(u"Width", u"500");
  if (height) *height = read(u"Height", u"350");
  if (maximized) *maximized = read(u"Maximized", u"0") != 0;
}
