// A host for the sample's programs: a main window that does the host's part, and a user who logs in
// unattended.
#pragma once

#include <gmock/gmock.h>

#include "platform/desktop/desktop.h"
#include "tests/support/data_instance.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/desktop.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/spt.h"

// Runs a program inside the test's own thread. StartProgram makes the main window when one is
// needed, and MainProcedure passes its messages on to the program. What belongs to a data instance
// is set up by PrepareInstance, once in SetUp and again for each NewInstance, with which TearDown
// also ends.
class WithProgram : public WithSmallShop {
 protected:
  static constexpr uint32_t kOptions = kPrgStandardOptions & ~kPrgExitOnFailure;

  void SetUp() override {
    WithSmallShop::SetUp();
    std::filesystem::create_directory(folder_ / "cache");
    PrepareInstance();
  }

  // Starts a program of the sample. The user BEN may do everything, ANNA may not delete. Errors of the
  // database are shown in message boxes, too.
  ResultCode StartProgram(const char16_t* program, const char* user = "BEN", uint32_t options = kOptions,
                          const char16_t* data = u"SHOP") {
    setenv("ZQ_USER", user, 1);
    // A batch program without interface gets no windows. Otherwise they are made at the first
    // start and kept for later ones, until EndProgram destroys them.
    if (!(PrgGetBatchModeF() & kBatchNoInterface) && !main_window_) MakeWindows();
    const ResultCode result =
        PrgExStartPrgF(1, u"SHOP", program, u"", u"REPOSITORY", options, 0, true, 0, data);
    if (result == kSuccess && main_window_) SetMenu(main_window_, MenuGetBarMenuH());
    // The message loop runs after a failed start, too; the result was taken before it.
    PrgMsgLoopB(0, 0);
    return result;
  }
  // Ends the program and its data instance, and begins a new one on the same files, without open connections.
  void NewInstance(WindowHandle supervisor = nullptr) {
    // The order matters: the program ends while its instance still exists, and the path of the
    // settings is copied before the clean-up because the new instance is started with it.
    EndProgram();
    char16_t settings[kPathSize];
    EnvGetQrvlIniFullPathNameF(settings);
    boxes_.reset();
    MisCleanUpTaskV(0);
    MisInitTaskH(supervisor, settings, nullptr);
    // The locale and the two catalogue entries are set again for the new instance, before
    // PrepareInstance completes it.
    UseDateLocale(1, u'/', u':');
    UseNumberLocale(u"$", u'.', u',');
    for (auto [name, path] : {std::pair(u"REPOSITORY", kRepository), {u"SHOP", kData}}) {
      _CatEntryS entry = Entry(name, path);
      entry.connection_type = path == kRepository ? kRepositoryConnection : kDataConnection;
      EnvCreateMemCatEntryF(&entry);
    }
    PrepareInstance();
  }
  void EndProgram() {
    // The member is already null when DestroyWindow runs, so a second call, such as the one from
    // TearDown after a test has ended the program itself, does not destroy the window again.
    if (main_window_) DestroyWindow(std::exchange(main_window_, nullptr));
    PrgSetGlobWndV(nullptr);
    PrgCleanUpTaskV();
  }
  void TearDown() override { NewInstance(); }  // ends the program while the desktop and the drive still exist

  // Returns what another program sees of the shop's data: "a|b" for each row.
  static std::vector<std::string> Rows(const char* query) { return Look(kData, query); }
  std::vector<std::string> Boxes() { return boxes_->TakeTexts(); }

  // Static, as a window procedure has no object; for that reason it counts in a static member and
  // LayOut finds the child windows by their ids.
  static int64_t MainProcedure(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    switch (message) {
      case WM_COMMAND:
        // The command is in the low 16 bits of wparam, and the high ones hold the kind of
        // notification: 0x10065 gives command 0x65.
        return PrgProcessActionL(wparam & 0xFFFF, lparam);
      case WM_INITMENUPOPUP:
        PrgOnInitMenuPopupV(window, reinterpret_cast<void*>(wparam));
        return 0;
      case WM_MENUCHAR:
        return PrgOnMenuCharL(window, wparam & 0xFFFF, reinterpret_cast<void*>(lparam));
      case WM_MEASUREITEM:
        MenuMeasureChainMenuItemV(window, reinterpret_cast<_MeasureItemS*>(lparam));
        return true;
      case WM_DRAWITEM:
        MenuDrawChainMenuItemV(window, reinterpret_cast<_DrawItemS*>(lparam));
        return true;
      case WM_ACTIVATEAPP:
        return PrgOnActivateAppV(window, wparam != 0, static_cast<uint32_t>(lparam));
      case WM_QUERYENDSESSION:
        return PrgCloseB(window, 0);
      case WM_CLOSE:
        // Not passed to the default procedure, which would normally destroy the window. The count
        // is not set back between tests of one thread, so compare it with its earlier value.
        closes_ += PrgCloseB(window, 0);
        return 0;
      case WM_TIMER:
        return PrgOnTimerV(window, wparam);
      case WM_SIZE:
        LayOut(window);
        return 0;
      case PRGM_INFOCHANGED:
        return PrgOnInfoChgMsgL();
      case DBM_COMMITSTATE:
        return PrgOnCommitStateChangeMsgL(window);
      default:
        return WutDefWindowProcL(window, message, wparam, lparam);
    }
  }

  WindowHandle main_window_ = nullptr;
  std::optional<ShownBoxes> boxes_;
  // Counts the times that the program has agreed to close; the window stays.
  static inline thread_local uint32_t closes_ = 0;

 private:
  void PrepareInstance() {
    boxes_.emplace();
    // Turns an error of the database into a message box with the text "message in statement",
    // which Boxes can then return. Either part may be null and is then left empty.
    CurrentProgram()->redirection.database_error = [](void*, int32_t, int32_t, uint32_t,
                                                      const char16_t* message, const char16_t* statement,
                                                      const char16_t*, const char16_t*) {
      MboxDispTxtV(
          (std::u16string(message ? message : u"") + u" in " + (statement ? statement : u"")).c_str());
    };
    platform::CopyCut(CurrentSettings().micro_repository_paths, u"D:\\cache");
    SptSetNativeEngineF();
    SptRegisterNativeF(u"ORDER_TOTAL", [](uint32_t, void*, void*, uint64_t&) {});
  }

  void MakeWindows() {
    const _WindowClassS main_class = {.procedure = MainProcedure, .name = u"TestHost"};
    const _WindowClassS client_class = {.procedure = WutDefWindowProcL, .name = u"TestHostClient"};
    RegisterClassExW(&main_class);
    RegisterClassExW(&client_class);
    main_window_ = ::CreateWindowExW(0, main_class.name, u"", WS_OVERLAPPEDWINDOW, 0, 0, 1000, 720, nullptr,
                                     0, nullptr, nullptr);
    // Needs main_window_ as the parent, so it can only be called after the main window exists. For
    // a child window the menu argument carries the id. The children begin without a size and get
    // theirs from LayOut.
    auto child = [&](const char16_t* window_class, uint64_t id) {
      return ::CreateWindowExW(0, window_class, u"", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, main_window_, id,
                               nullptr, nullptr);
    };
    PrgSetGlobWndV(main_window_);
    PrgSetClientWndV(child(client_class.name, kClient));
    SbarSetSBarWndV(child(kStatusBarClass, kStatusBar));
    LayOut(main_window_);
    ::ShowWindow(main_window_, SW_SHOWNORMAL);
  }

  enum : int32_t { kClient = 1, kStatusBar };
  // The status bar keeps its height at the bottom and the client window gets the rest: of a height
  // of 700, 678 and 22. The forms are resized last, when the client window has its new size.
  static void LayOut(WindowHandle window) {
    constexpr int32_t kBarHeight = 22;
    _RectS area;
    GetClientRect(window, &area);
    ::MoveWindow(platform::GetDlgItem(window, kClient), 0, 0, area.right, area.bottom - kBarHeight, true);
    ::MoveWindow(platform::GetDlgItem(window, kStatusBar), 0, area.bottom - kBarHeight, area.right,
                 kBarHeight, true);
    PrgResizeAllFormsV(kPrgKeptShare);
  }
};
