// Editor windows: their life, scrolling, caret, mouse and clipboard.
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/graphics.h"
#include "ui/editors/editor.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace editors;
using namespace platform;
using namespace screens;
using namespace siblings;

namespace {

// Runs the editor windows from creation to release. VswCreateVsEdtF lists a new record, creates
// its window and lets FillAndShow bind the screen and fetch the first lines. After that,
// VswProcessVsEdtMsgL finds the record for a message, offers the message to the form extension,
// then to Receive, and leaves the rest to the default procedure. Scrolling, mouse and clipboard
// work on the cursor and position in the screen record, which the key handling uses too.
// WM_DESTROY leads to Release, which sets is_closing to stop further handling and takes the record
// off the list.
constexpr char16_t kEditorClass[] = u"$QRVLDSPWND";
constexpr uint32_t kNotScrolled = Place(Module::VSWEDT, 15), kNoWindow = Place(Module::VSWEDT, 83),
                   kNoExtension = Place(Module::VSWEDT, 87);

// The list holds a reference to its records, so one lives at least until Unlist. Handles that
// callers pass in are looked up here.
InstanceTable<std::vector<HeldEditor>> editor_lists;

template <class Test>
HeldEditor FindEditor(Test test) {
  const std::vector<HeldEditor>* all = editor_lists.Current();
  if (!all) return nullptr;
  const auto found = std::ranges::find_if(*all, test);
  return found == all->end() ? nullptr : *found;
}

// A window gets messages before CreateWindowExW has returned, when its record has no window handle
// yet. That record is already listed, so an unknown window is taken to be the one under creation
// and is tied to it here. A null handle is turned away first, since it would match such a record.
HeldEditor EditorOfWindow(WindowHandle window) {
  if (!window) return nullptr;
  HeldEditor editor = FindEditor([&](const HeldEditor& one) { return one->window == window; });
  if (!editor) editor = FindEditor([](const HeldEditor& one) { return !one->window; });
  if (editor) editor->window = window;
  return editor;
}

void Unlist(const HeldEditor& editor) {
  if (std::vector<HeldEditor>* all = editor_lists.Current()) std::erase(*all, editor);
}

void TellMainWindowAboutFocus() {
  if (const WindowHandle main = MainWindow()) PostMessageW(main, WM_SETFOCUS, 0, 0);
}

// Tells the host that the state of actions may have changed: it depends on what is in front of the user, and
// buttons follow it.
void TellThatActionsChange() {
  if (const WindowHandle main = MainWindow()) PostMessageW(main, PRGM_INFOCHANGED, 0, 0);
}

// ---- Scrolling

// Returns the highest overflow position at which the known text fills the screen.
uint32_t LastPosition(const _VsScrnS& screen) {
  // The larger number is taken before the subtraction, which is unsigned: 100 lines on a screen of
  // 25 give 75, and 10 lines give 0.
  return std::max(CountLines(screen), screen.lines) - screen.lines;
}

int32_t VisibleColumns(const _VsEdtS& editor) {
  return std::max(CellOfPixel(*editor.screen, {ClientArea(editor.window).right, 0}).x, 1);
}

void ShowPosition(_VsEdtS& editor) {
  const _VsScrnS& screen = *editor.screen;
  const auto position = static_cast<int32_t>(screen.LinesAbove() + 1);
  // The bar counts from 1, so a last position of 75 is shown as 76. While there is a source to
  // fetch from, one more step lets the user scroll past the known text.
  const auto highest = static_cast<int32_t>(LastPosition(screen) + (screen.source.fetch ? 2 : 1));
  ScrollInfo shown;
  // Values that already hold are not set again, which spares the bar a redraw. The range goes
  // before the position, because the system keeps a position within the range.
  GetScrollInfo(editor.window, SB_VERT, shown);
  if (shown.lowest != 1 || shown.highest != highest) SetScrollRange(editor.window, SB_VERT, 1, highest, true);
  if (shown.position != position) SetScrollPos(editor.window, SB_VERT, position, true);
}

void MoveCaret(const _VsEdtS& editor) {
  if (!editor.is_editable || GetFocus() != editor.window) return;
  const _VsScrnS& screen = *editor.screen;
  const Point pixel =
      PixelOfCell(screen, int64_t{screen.cursor.column} - screen.viewport.column, screen.cursor.line - 1);
  SetCaretPos(pixel.x, pixel.y);
}

// Returns the position of a dragged thumb, of which the message carries only 16 bits.
int32_t ThumbPosition(WindowHandle window, int32_t bar, uint64_t wparam) {
  // Position 70000 arrives in the message as 4464. The bar's own 32-bit value is used if its low
  // half agrees with that, and the message's value otherwise.
  ScrollInfo info;
  const bool is_tracked =
      GetScrollInfo(window, bar, info) && LowWord(info.track_position) == HighWord(wparam);
  return is_tracked ? info.track_position : static_cast<int32_t>(HighWord(wparam));
}

void ScrollToColumn(_VsEdtS& editor, int64_t wanted) {
  const auto origin = static_cast<uint32_t>(std::clamp<int64_t>(wanted, 1, editor.last_origin));
  SetScrollPos(editor.window, SB_HORZ, static_cast<int32_t>(origin), true);
  VsScrollVwpOrgF(editor.screen.get(), origin, 1);
  MoveCaret(editor);
}

// Scrolls until so many lines are above the screen, as far as the text goes.
void ScrollToPosition(_VsEdtS& editor, int64_t lines_above) {
  _VsScrnS& screen = *editor.screen;
  if (screen.source.is_writing) return;
  // Going back is a single jump. Going forward takes one step at a time, until the position is
  // reached, the text ends or a step fails.
  if (lines_above < screen.LinesAbove())
    Expect(GoToPosition(screen, static_cast<uint32_t>(std::max<int64_t>(lines_above, 0))), kNotScrolled);
  while (screen.LinesAbove() < lines_above && screen.GoesOn())
    if (!Expect(StepForward(screen), kNotScrolled)) break;
  if (IsInsideCharacter(screen, screen.cursor)) --screen.cursor.column;
  // This completes a Shift move at the edge of the screen: ProcessKey has extended the selection
  // before the posted scroll, and now the cursor is on another line of the text.
  if (editor.selection_follows) SelectUpTo(editor, screen.CursorPlace());
  ShowPosition(editor);
  Commit(screen);
  MoveCaret(editor);
}

// Gives a window that is only for reading as many lines as it has room for.
void FitScreen(_VsEdtS& editor, uint32_t most_lines) {
  _VsScrnS& screen = *editor.screen;
  const Rect client = ClientArea(editor.window);
  const int32_t visible = std::max(CellOfPixel(screen, {0, client.bottom}).y, 1);
  SetHeight(screen, std::min(static_cast<uint32_t>(visible), most_lines));
  // With 80 columns of which 60 are visible, the viewport may begin at column 21 at most. The
  // visible number is capped at the screen's, so that a wider window gives 1.
  editor.last_origin =
      screen.columns + 1 - std::min(static_cast<uint32_t>(VisibleColumns(editor)), screen.columns);
  SetScrollRange(editor.window, SB_HORZ, 1, Bounded(editor.last_origin), true);
}

void OnSize(_VsEdtS& editor) {
  if (editor.is_editable || editor.screen->window != editor.window) return;  // the window is being made
  FitScreen(editor, ~0u);
  // Scrolling to the present column looks idle, but it brings the origin within the new limit. The
  // next line does the same for the position: with 100 lines, growing from 25 to 40 lines moves 75
  // back to 60.
  ScrollToColumn(editor, editor.screen->viewport.column);
  ScrollToPosition(editor, std::min(editor.screen->LinesAbove(), LastPosition(*editor.screen)));
}

void OnScroll(_VsEdtS& editor, int32_t bar, uint64_t wparam) {
  const _VsScrnS& screen = *editor.screen;
  const bool is_vertical = bar == SB_VERT;
  // A sideways page is one column short of the window, so that one column stays in view.
  const int64_t page = is_vertical ? screen.lines : std::max(VisibleColumns(editor) - 1, 1);
  int64_t first = is_vertical ? screen.LinesAbove() + 1 : screen.viewport.column;
  switch (LowWord(wparam)) {
    case SB_LINEUP:
      --first;
      break;
    case SB_LINEDOWN:
      ++first;
      break;
    case SB_PAGEUP:
      first -= is_vertical ? std::max<int64_t>(page - 1, 1) : page;
      break;
    case SB_PAGEDOWN:
      first += page;
      break;
    case SB_THUMBPOSITION:
      first = ThumbPosition(editor.window, bar, wparam);
      break;
    case SB_THUMBTRACK:
      // While the thumb is dragged only the bar moves; the text follows when it is let go.
      SetScrollPos(editor.window, bar, ThumbPosition(editor.window, bar, wparam), true);
      return;
    default:
      return;
  }
  // Line steps, which the cursor keys post, have the two lowest codes and let the selection
  // follow. A page or a dropped thumb ends that.
  if (LowWord(wparam) > SB_LINEDOWN) editor.selection_follows = false;
  is_vertical ? ScrollToPosition(editor, first - 1) : ScrollToColumn(editor, first);
}

// ---- Mouse, keys, clipboard

Position CellUnderMouse(const _VsEdtS& editor, int64_t lparam) {
  const _VsScrnS& screen = *editor.screen;
  const Rect client = ClientArea(editor.window);
  const Point mouse = PointOf(lparam);
  // While the mouse is captured it may report points outside the window, even negative ones, so
  // they are first brought to its edge.
  const Point cell =
      CellOfPixel(screen, {std::clamp(mouse.x, 0, client.right), std::clamp(mouse.y, 0, client.bottom)});
  Position place = {cell.x + screen.viewport.column, cell.y + screen.viewport.line};
  if (IsInsideCharacter(screen, place)) --place.column;
  return place;
}

TextPlace NearestPlace(const _VsScrnS& screen, Position cell) {
  return {screen.LinesAbove(), std::min(cell.column, screen.columns), std::min(cell.line, screen.lines)};
}

void OnMouse(_VsEdtS& editor, uint32_t message, uint64_t wparam, int64_t lparam) {
  _VsScrnS& screen = *editor.screen;
  if (message == WM_LBUTTONDOWN) {
    editor.is_dragging = true;
    editor.selection_follows = false;
    if (GetFocus() != editor.window) SetFocus(editor.window);
    SetCapture(editor.window);
  }
  if (!editor.is_dragging) return;
  const Position cell = CellUnderMouse(editor, lparam);
  // A plain press starts anew at the cell. With Shift and an anchor the press extends the
  // selection instead, and the cursor stays where it is.
  if (message == WM_LBUTTONDOWN && !(wparam & MK_SHIFT && editor.anchor.IsSet())) {
    DropSelection(editor);
    editor.anchor = NearestPlace(screen, cell);
    if (screen.Contains(cell)) screen.cursor = cell;
    return MoveCaret(editor);
  }
  if (message == WM_LBUTTONUP) {
    editor.is_dragging = false;
    ReleaseCapture();
  }
  SelectUpTo(editor, NearestPlace(screen, cell));
}

void OnClipboard(_VsEdtS& editor, uint32_t message) {
  _VsScrnS* screen = editor.screen.get();
  if (screen->source.is_writing || (message != WM_COPY && !editor.is_editable)) return;
  ResultCode result;
  if (message == WM_PASTE) {
    DropSelection(editor);
    result = VsPasteFromClipboardF(screen, editor.inserts);
    editor.is_changed |= result != kNotFound && result != kInUse;
  } else {
    result = VsCopyToClipboardF(screen);
    // The text is deleted only once it is on the clipboard, so a failed copy loses nothing.
    if (message == WM_CUT && result == kSuccess) DeleteSelection(editor);
    DropSelection(editor);
  }
  if (result != kSuccess && result != kNotFound) WutBeepV();
  if (message != WM_COPY) Refresh(editor);
  Commit(*screen);
}

// Returns the message for a key of the clipboard, which may be one that the program's menu names beside its
// commands, or an older one. Returns 0 for any other key.
uint32_t ClipboardMessageOf(uint32_t code) {
  constexpr auto kControl = [](char letter) { return kWithControl | (letter - 'A' + 1); };
  if (code == kControl('C') || code == (kWithControl | kKeyInsert)) return WM_COPY;
  if (code == kControl('X') || code == (kWithShift | kKeyDelete)) return WM_CUT;
  return code == kControl('V') || code == (kWithShift | kKeyInsert) ? WM_PASTE : 0;
}

// Moves the text by keys in a window that is only for reading, and so has no cursor.
void ScrollByKey(_VsEdtS& editor, uint32_t code) {
  constexpr struct {
    uint32_t code;
    int32_t bar;
    uint64_t step;
  } kSteps[] = {{kKeyUp, SB_VERT, SB_LINEUP},     {kKeyDown, SB_VERT, SB_LINEDOWN},
                {kKeyPageUp, SB_VERT, SB_PAGEUP}, {kKeyPageDown, SB_VERT, SB_PAGEDOWN},
                {kKeyLeft, SB_HORZ, SB_LINEUP},   {kKeyRight, SB_HORZ, SB_LINEDOWN}};
  for (const auto& step : kSteps)
    if (step.code == code) return OnScroll(editor, step.bar, step.step);
  const uint32_t edge = code & ~kWithControl;
  // INT32_MAX is beyond any position, so End scrolls on until the source has no more text.
  if (edge == kKeyHome || edge == kKeyEnd) ScrollToPosition(editor, edge == kKeyHome ? 0 : INT32_MAX);
  if (code == kKeyClose || code == kKeyEscape) PostMessageW(editor.window, WM_SYSCOMMAND, SC_CLOSE, 0);
}

void OnKey(const HeldEditor& editor, uint32_t code) {
  if (code == 0) return;
  const uint16_t short_key = code == kKeyPageUp || code == kKeyPageDown ? 0 : FormShortKeyU(code);
  // The program's accelerators come before the clipboard keys and editing, so a menu may claim
  // Ctrl+C for itself. Its command may also close this window, hence the check that follows; the
  // caller's reference keeps the record readable.
  if (short_key && MenuProcessAccKeyF(short_key, true) == kSuccess) return;
  if (editor->is_closing) return;
  if (const uint32_t message = ClipboardMessageOf(code)) return OnClipboard(*editor, message);
  editor->is_editable ? ProcessKey(*editor, code) : ScrollByKey(*editor, code);
}

void ShowNewCaret(_VsEdtS& editor) {
  const Point cell = PixelOfCell(*editor.screen, 1, 1);
  // The offset of cell 1, 1 is the size of one cell: 8 by 16 pixels give a caret of 2 by 14.
  CreateCaret(editor.window, nullptr, std::max(cell.x / 4, 1), cell.y - 2);
  PlaceCaret(editor);
  ShowCaret(editor.window);
}

void Paint(const _VsEdtS& editor) {
  PaintRecord paint;
  if (!BeginPaint(editor.window, paint)) return;
  VsPaintWndF(editor.screen.get(), &paint, 0, kVsOpaque);
  EndPaint(editor.window, paint);
}

// ---- Life

void Release(const HeldEditor& editor) {
  // Set before the callbacks below, so that messages they cause are not handled as if the editor
  // were still in use.
  editor->is_closing = true;
  FormExtDetachF(std::exchange(editor->extension, nullptr));
  // Emptied before the call, so the callback runs once at most. The record is still listed here,
  // and its handle works inside the callback.
  if (const VswDestroyFunc destroy = std::exchange(editor->destroy, nullptr)) destroy(editor.get());
  _VsScrnS& screen = *editor->screen;
  // Others may hold the screen beyond this window, so no pointer to this editor may stay in it. If
  // another editor or window has taken it over, theirs are left alone.
  if (screen.source.editor == editor.get()) screen.source = {};
  if (screen.window == editor->window) screen.window = nullptr;
  Unlist(editor);
  // The parent window has got the focus, and no use for it.
  if (GetFocus() == GetParent(editor->window)) FormRecoverFocusF(FormWithFocusH());
  TellMainWindowAboutFocus();
  TellThatActionsChange();
}

// Handles a message. Returns true when nothing more is to be done; the answer is 0 then.
bool Receive(const HeldEditor& editor, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (editor->is_closing) return message == WM_CLOSE;
  switch (message) {
    case WM_DESTROY:
      Release(editor);
      return false;
    case WM_SETFOCUS:
      if (editor->is_editable) ShowNewCaret(*editor);
      TellThatActionsChange();
      return true;
    case WM_KILLFOCUS:
      if (editor->is_editable) DestroyCaret();
      TellThatActionsChange();
      return true;
    case kFormKeyMessage:
      OnKey(editor, static_cast<uint32_t>(wparam));
      return true;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_MOUSEMOVE:
      OnMouse(*editor, message, wparam, lparam);
      return true;
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
      OnClipboard(*editor, message);
      return true;
    case WM_HSCROLL:
    case WM_VSCROLL:
      OnScroll(*editor, message == WM_VSCROLL ? SB_VERT : SB_HORZ, wparam);
      return true;
    case WM_SYSCOMMAND:
      // The system uses the low four bits of the command itself, so they are masked out. Menu keys
      // go to the main window, because this child window has no menu bar.
      if ((wparam & 0xFFF0) != SC_KEYMENU) return false;
      SendMessageW(MainWindow(), message, wparam, lparam);
      return true;
    case WM_SIZE:
      OnSize(*editor);
      return true;
    case WM_PAINT:
      Paint(*editor);
      return true;
    case WM_CLOSE:
    case WM_QUERYENDSESSION:
      // A refusal is answered with 0, which keeps the window open or the session running.
      // Otherwise the default procedure goes on and, for WM_CLOSE, destroys the window.
      return editor->close_query(editor.get()) != 0;
    default:
      return false;
  }
}

// A child window closes with Ctrl+F4, so the system menu has to say so. A text without "Alt+F4"
// stays as it is.
void NameKeyThatCloses(WindowHandle window) {
  const Handle menu = GetSystemMenu(window, false);
  char16_t buffer[129] = {};
  GetMenuStringW(menu, SC_CLOSE, buffer, std::size(buffer), MF_BYCOMMAND);
  std::u16string text = buffer;
  const size_t key = text.find(u"Alt+F4");
  if (key == text.npos) return;
  text.replace(key, text.npos, u"Ctrl+F4");
  ModifyMenuW(menu, SC_CLOSE, MF_BYCOMMAND, SC_CLOSE, text.c_str());
}

WindowHandle CreateEditorWindow(const _VsEdtS& editor, WindowHandle parent, const char16_t* title) {
  const _VsScrnS& screen = *editor.screen;
  const uint32_t style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CAPTION | WS_SYSMENU | WS_VSCROLL |
                         (editor.is_editable ? 0 : WS_THICKFRAME) |
                         (editor.last_origin > 1 || !editor.is_editable ? WS_HSCROLL : 0);
  // With 80 columns and a highest origin of 21, 60 columns are to be visible, and the window gets
  // room for 62.
  const Point size = PixelOfCell(screen, screen.columns + 1 - editor.last_origin + 2, screen.lines + 2);
  const Point corner = PixelOfCell(screen, 5, 3);
  Rect frame = {0, 0, size.x, size.y};
  AdjustWindowRectEx(frame, style, false, 0);
  if (!parent) parent = PrgGetClientWndH();
  const Rect room = ClientArea(parent);
  // Cuts the window to the room left in its parent: 500 with 300 left gives 300. If the corner
  // lies beyond the parent's edge, the full length stays.
  const auto fitted = [](int32_t length, int32_t rest) { return rest > 0 ? std::min(length, rest) : length; };
  return CreateWindowExW(0, kEditorClass, title ? title : u"", style, corner.x, corner.y,
                         fitted(frame.Width(), room.right - corner.x),
                         fitted(frame.Height(), room.bottom - corner.y), parent, 1, nullptr, nullptr);
}

void FillAndShow(_VsEdtS& editor, VswFetchFunc fetch) {
  _VsScrnS& screen = *editor.screen;
  VsSetWndF(&screen, editor.window);
  // Comes before the fetching, as it settles how many lines the screen has.
  if (!editor.is_editable) FitScreen(editor, screen.lines);
  ClearScreen(screen);
  screen.viewport = {};
  screen.source = {fetch, &editor};
  for (uint32_t line = 1; line <= screen.lines; ++line) FetchLine(screen, line);
  // The fetch function is the caller's and may have closed the window, which leaves nothing to
  // show.
  if (editor.is_closing) return;

  if (editor.last_origin > 1) SetScrollRange(editor.window, SB_HORZ, 1, Bounded(editor.last_origin), true);
  ShowPosition(editor);
  Commit(screen);
  BringWindowToTop(editor.window);
  UpdateWindow(editor.window);
  Expect(FormExtAttachF(editor.window, &screen, editor.is_editable, nullptr, &editor.extension),
         kNoExtension);
  SetFocus(editor.window);  // the keys go to what the user sees
}

}  // namespace

HeldEditor editors::HoldEditor(const void* handle) {
  // Only addresses are compared and the handle is never read, so a pointer to a released record is
  // no danger here.
  return FindEditor([&](const HeldEditor& one) { return one.get() == handle; });
}

void editors::PlaceCaret(_VsEdtS& editor) {
  // The view moves by half its width until it holds the cursor: with 60 visible columns from 1 on,
  // column 61 moves the origin to 31. ScrollToColumn brings an origin below 1 or beyond the limit
  // back into range.
  const int64_t visible = VisibleColumns(editor), step = std::max<int64_t>(visible / 2, 1);
  const int64_t column = editor.screen->cursor.column, before = editor.screen->viewport.column;
  int64_t origin = before;
  while (column < origin) origin -= step;
  while (column >= origin + visible) origin += step;
  origin == before ? MoveCaret(editor) : ScrollToColumn(editor, origin);
}

void editors::Refresh(_VsEdtS& editor) {
  ShowPosition(editor);
  Commit(*editor.screen);
  PlaceCaret(editor);
}

ResultCode VswEdtInitTaskF(uint32_t instance) { return editor_lists.Make(instance); }

void VswRegisterVsEdtClassV(ModuleHandle module) {
  RegisterClassExW({.procedure = VswProcessVsEdtMsgL,
                    .instance = module,
                    .cursor = LoadCursorW(nullptr, IDC_IBEAM),
                    .background = GetStockObject(WHITE_BRUSH),
                    .name = kEditorClass});
}

int64_t VswProcessVsEdtMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  // WM_NCDESTROY follows WM_DESTROY, when the record is already off the list. Looking it up could
  // tie the dying window to another record that still waits for its own.
  const HeldEditor editor = message == WM_NCDESTROY ? nullptr : EditorOfWindow(window);
  int64_t answer = 0;
  if (editor && FormExtPreTranslateB(editor->extension, message, wparam, lparam, &answer)) return answer;
  if (editor && Receive(editor, message, wparam, lparam)) return 0;
  return WutDefWindowProcL(window, message, wparam, lparam);
}

ResultCode VswCreateVsEdtF(WindowHandle parent, _VsScrnS* screen, const char16_t* title, bool editable,
                           uint32_t width, uint32_t, VswFetchFunc fetch, VswCloseQueryFunc close_query,
                           VswDestroyFunc destroy, _VsEdtS** handle) {
  Tell(handle, nullptr);
  if (!screen || !fetch || !destroy) return kBadParameter;
  const auto editor = std::make_shared<_VsEdtS>();
  editor->screen = Hold(screen);
  if (!editor->screen || !editor_lists.Current()) return kBadHandle;
  editor->is_editable = editable;
  editor->close_query = close_query ? close_query : WinDummyf;
  // For 80 columns a width of 60 gives 21. A width of 0 counts as 1, and one beyond the screen
  // gives 1, which means no sideways scrolling.
  editor->last_origin = screen->columns - std::clamp(width, 1u, screen->columns) + 1;
  // Has to come before the window is created, for EditorOfWindow to find the record at the first
  // message.
  editor_lists.Current()->push_back(editor);

  editor->window = CreateEditorWindow(*editor, parent, title);
  if (!editor->window) {
    Unlist(editor);
    ReportAndBreak(kOutOfMemory, kNoWindow);
    return kOutOfMemory;
  }
  Tell(handle, editor.get());
  // Set only now, so that after a failed creation the callback does not run and the caller still
  // has to release its own data.
  editor->destroy = destroy;
  NameKeyThatCloses(editor->window);
  FillAndShow(*editor, fetch);
  return kSuccess;
}

ResultCode VswDelVsEdtF(_VsEdtS* handle) {
  const HeldEditor editor = HoldEditor(handle);
  if (!editor) return kBadHandle;
  if (editor->is_closing) return kSuccess;
  if (editor->close_query(handle) != 0) return kProgrammerRefused;
  // Sends WM_DESTROY before it returns, so Release has run by then and only the local reference
  // keeps the record.
  DestroyWindow(editor->window);
  return kSuccess;
}

uint32_t VswIsVsEdtTxtChgF(_VsEdtS* editor) {
  return HoldEditor(editor) ? uint32_t{editor->is_changed} : kBadHandle;
}
WindowHandle VswGetVsEdtWndH(_VsEdtS* editor) { return HoldEditor(editor) ? editor->window : nullptr; }
_VsScrnS* VswGetVsEdtVsH(_VsEdtS* editor) { return HoldEditor(editor) ? editor->screen.get() : nullptr; }
_VsEdtS* VswValidVsEdtHndH(void* editor) { return HoldEditor(editor).get(); }
// Like a message, this ties an unknown window to a record that has none yet.
_VsEdtS* VswFindVsEdtH(WindowHandle window) { return EditorOfWindow(window).get(); }
uint32_t WinDummyf(_VsEdtS*) { return 0; }

// ---- The viewer of a caller's screen

uint32_t WinFetchDummyf(_VsEdtS*) { return kNotFound; }
// Creation insists on a function for the release, even where there is nothing to release.
void WinCloseDummyv(_VsEdtS*) {}

// FillAndShow clears the screen and the fetch function finds nothing, so the viewer shows what the
// caller writes to the screen afterwards and then brings up with VswUpdateVsViewerF. A width of
// one more than the columns is cut to their number, which makes the highest origin 1.
ResultCode VswCreateVsViewerF(WindowHandle parent, _VsScrnS* screen, const char16_t* title,
                              _VsEdtS** editor) {
  uint32_t columns = 0, lines = 0;
  VsGetVsSizeF(screen, &columns, &lines);
  return VswCreateVsEdtF(parent, screen, title, false, columns + 1, lines + 1, WinFetchDummyf, nullptr,
                         WinCloseDummyv, editor);
}

ResultCode VswUpdateVsViewerF(_VsEdtS* handle) {
  const HeldEditor editor = HoldEditor(handle);
  if (!editor) return kBadHandle;
  ShowPosition(*editor);
  Commit(*editor->screen);
  // Paints at once instead of waiting for the message loop.
  UpdateWindow(editor->window);
  return kSuccess;
}
