#include "main_window.h"

namespace {

constexpr const char16_t *kMainClass = u"ShopMain", *kClientClass = u"ShopClient";
constexpr int32_t kWidth = 1024, kHeight = 768, kStatusBarHeight = 24, kCounterWidth = 200;

WindowHandle NewChild(const char16_t* window_class, WindowHandle parent) {
  return CreateWindowExW(0, window_class, u"", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, parent, 0, nullptr,
                         nullptr);
}

}  // namespace

MainWindow::MainWindow() {
  const _WindowClassS main_class = {.procedure = Procedure, .name = kMainClass};
  const _WindowClassS client_class = {.procedure = WutDefWindowProcL, .name = kClientClass};
  RegisterClassExW(&main_class);
  RegisterClassExW(&client_class);

  window_ = CreateWindowExW(0, kMainClass, u"Quill & Quire", WS_OVERLAPPEDWINDOW, 0, 0, kWidth, kHeight,
                            nullptr, 0, nullptr, nullptr);
  client_ = NewChild(kClientClass, window_);
  status_bar_ = NewChild(kStatusBarClass, window_);
  current_ = this;
  PrgSetGlobWndV(window_);
  PrgSetClientWndV(client_);
  SbarSetSBarWndV(status_bar_);
  LayOut();
  ShowWindow(window_, SW_SHOWNORMAL);
}

MainWindow::~MainWindow() {
  current_ = nullptr;
  DestroyWindow(window_);
  PrgSetGlobWndV(nullptr);
}

// Not up to a WM_QUIT: the kernel's loop would never forget that, and another program may follow.
void MainWindow::Run() {
  while (!is_closed_ && PrgMsgLoopB(true, true)) {
  }
}

void MainWindow::LayOut() {
  _RectS area;
  GetClientRect(window_, &area);
  const int32_t split = area.bottom - kStatusBarHeight, parts[] = {area.right - kCounterWidth, -1};
  MoveWindow(client_, 0, 0, area.right, split, true);
  MoveWindow(status_bar_, 0, split, area.right, kStatusBarHeight, true);
  SendMessageW(status_bar_, SB_SETPARTS, std::size(parts), reinterpret_cast<int64_t>(parts));
  PrgResizeAllFormsV(kPrgKeptShare);
}

int64_t MainWindow::Procedure(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (!current_) return WutDefWindowProcL(window, message, wparam, lparam);
  const auto low_word = static_cast<uint16_t>(wparam);
  switch (message) {
    case WM_COMMAND:
      return PrgProcessActionL(low_word, lparam);
    case WM_SYSCOMMAND:
      if (wparam == kAboutCommand) return PrgProcessActionL(low_word, lparam);
      break;
    case WM_INITMENUPOPUP:
      PrgOnInitMenuPopupV(window, reinterpret_cast<void*>(wparam));
      return 0;
    case WM_MENUCHAR:
      return PrgOnMenuCharL(window, low_word, reinterpret_cast<void*>(lparam));
    case WM_MEASUREITEM:
      if (auto* item = reinterpret_cast<_MeasureItemS*>(lparam); item->type == ODT_MENU)
        MenuMeasureChainMenuItemV(window, item);
      return true;
    case WM_DRAWITEM:
      if (auto* item = reinterpret_cast<_DrawItemS*>(lparam); item->type == ODT_MENU)
        MenuDrawChainMenuItemV(window, item);
      return true;
    case WM_TIMER:
      return PrgOnTimerV(window, wparam);
    case WM_ACTIVATEAPP:
      return PrgOnActivateAppV(window, wparam != 0, static_cast<uint32_t>(lparam));
    case WM_SYSCOLORCHANGE:
      PrgOnSysColorChangeV();
      return 0;
    case WM_SIZE:
      current_->LayOut();
      return 0;
    case PRGM_INFOCHANGED:
      return PrgOnInfoChgMsgL();
    case DBM_COMMITSTATE:
      return PrgOnCommitStateChangeMsgL(window);
    case kCommMessage:
      return PrgOnLocalCommMsgL(window, wparam, lparam);
    case WM_CLOSE:
      if (!current_->is_closed_) current_->is_closed_ = PrgCloseB(window, 0);
      PostMessageW(window, 0, 0, 0);  // wakes the loop
      return 0;
  }
  return WutDefWindowProcL(window, message, wparam, lparam);
}
