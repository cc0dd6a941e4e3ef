// A host with a window: main window, client window, a list of its own and status bar, served by a loop of its
// own. It writes its picture and ends; with an argument it stays until the user closes it.
#include <zqkrnl/zqkrnl.h>

namespace {

constexpr uint64_t kLookTimer = 2;
constexpr int32_t kStatusHeight = 24, kListWidth = 150;
WindowHandle client, list, status_bar;
bool is_ready = false;

void LayOut(WindowHandle main_window) {
  _RectS area;
  GetClientRect(main_window, &area);
  MoveWindow(client, 0, 0, area.right - kListWidth, area.bottom - kStatusHeight, true);
  MoveWindow(list, area.right - kListWidth, 0, kListWidth, area.bottom - kStatusHeight, true);
  MoveWindow(status_bar, 0, area.bottom - kStatusHeight, area.right, kStatusHeight, true);
  const int32_t edges[] = {area.right - 120, -1};
  SendMessageW(status_bar, SB_SETPARTS, 2, reinterpret_cast<int64_t>(edges));
}

// Shows an order that has come in. Returns whether the list and the status bar have taken it.
bool ShowNews() {
  const int64_t row = SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(u"1004 Ana"));
  char16_t text[9];
  return row == 0 && SendMessageW(list, LB_SETCURSEL, 0, 0) == 0 &&
         SendMessageW(list, LB_GETTEXT, 0, reinterpret_cast<int64_t>(text)) == 8 &&
         SendMessageW(status_bar, SB_SETTEXT, 0, reinterpret_cast<int64_t>(text));
}

int64_t MainProcedure(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_SIZE) LayOut(window);
  if (message == WM_TIMER && wparam == kLookTimer) is_ready = KillTimer(window, kLookTimer) && ShowNews();
  if (message == WM_CLOSE &&
      MboxDispMBoxU(u"Shop", u"Close the shop?", kButtonsYesNo | kIconQuestion) == kAnswerNo)
    return 0;
  if (message == WM_DESTROY) PostQuitMessage(0);
  return WutDefWindowProcL(window, message, wparam, lparam);
}

WindowHandle Create(const char16_t* window_class, const char16_t* text, uint32_t style, WindowHandle parent) {
  return CreateWindowExW(0, window_class, text, style, 0, 0, 640, 400, parent, 0, nullptr, nullptr);
}

}  // namespace

int main(int argc, char**) {
  MisInitTaskH(nullptr, u"shop.ini", nullptr);
  const _WindowClassS main_class{.procedure = MainProcedure, .name = u"SHOP"};
  const _WindowClassS client_class{.procedure = WutDefWindowProcL, .name = u"SHOPCLIENT"};
  RegisterClassExW(&main_class);
  RegisterClassExW(&client_class);
  const WindowHandle window = Create(u"SHOP", u"Shop", WS_OVERLAPPEDWINDOW, nullptr);
  client = Create(u"SHOPCLIENT", u"", WS_CHILD | WS_VISIBLE, window);
  list = Create(u"LISTBOX", u"", WS_CHILD | WS_VISIBLE | WS_VSCROLL | LBS_NOTIFY, window);
  status_bar = Create(kStatusBarClass, u"", WS_CHILD | WS_VISIBLE, window);
  MoveWindow(window, 0, 0, 600, 360, true);
  ShowWindow(window, SW_SHOW);
  SetTimer(window, kLookTimer, 10);

  bool is_good = false;
  for (_MessageS message; WutCheckAndProcessMessageB(&message, nullptr, false, 0);) {
    TranslateMessage(&message);
    DispatchMessageW(&message);
    if (message.message != WM_TIMER) continue;
    _RectS bar;
    is_good = is_ready && GetClientRect(status_bar, &bar) && bar.bottom == kStatusHeight &&
              SaveWindowPicture(window, "window.png");
    if (argc == 1) PostMessageW(window, WM_CLOSE, 0, 0);
  }
  MisCleanUpTaskV(0);
  return !is_good;
}
