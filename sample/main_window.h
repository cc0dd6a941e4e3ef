// The host's main window: a client window for the program's forms above a status bar.
#pragma once

#include <zqkrnl/zqkrnl.h>

// The window belongs to the current data instance, and must live for as long as that runs its program.
class MainWindow {
 public:
  MainWindow();
  ~MainWindow();
  MainWindow(const MainWindow&) = delete;

  WindowHandle handle() const { return window_; }

 private:
  static int64_t Procedure(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
  void LayOut();

  static inline MainWindow* current_ = nullptr;
  WindowHandle window_ = nullptr, client_ = nullptr, status_bar_ = nullptr;
};
