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
  if (message == WM_SIZE) current_->LayOut();
  return PrgMainWindowProcL(window, message, wparam, lparam);
}
