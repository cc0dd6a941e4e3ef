// The real window, on a virtual display (Xvfb) and worked by the host's tools (xdotool, xclip). A viewer
// stays until its process ends, so each session runs in a process of its own.
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/windows/real_window.h"
#include "platform/process.h"
#include "platform/sanitizers.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"
#include "zqkrnl/desktop.h"

namespace {

using namespace platform;
using namespace platform::rows;
using namespace std::chrono_literals;

std::string Shell(const std::string& command) {
  std::string output;
  FILE* pipe = popen(command.c_str(), "r");
  for (int c; (c = fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "not so: %s\n%s", what, driver::PrintTree().c_str());
  _exit(1);
}

void Await(const char* what, const std::function<bool()>& holds) {
  const auto end = std::chrono::steady_clock::now() + 20s;
  for (; !holds(); std::this_thread::sleep_for(20ms)) Require(std::chrono::steady_clock::now() < end, what);
}

class Viewer : public testing::Test {
 protected:
  void SetUp() override {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    setenv("ZQ_TEST_CONFIG", (testing::TempDir() + "zq-viewer-" + std::to_string(getpid())).c_str(), 0);
    setenv("XDG_CONFIG_HOME", getenv("ZQ_TEST_CONFIG"), 1);  // sessions inherit it
#if !__has_include(<SDL2/SDL.h>) || defined(ZQ_THREAD_SANITIZER)
    GTEST_SKIP() << "needs SDL2, which the thread sanitizer cannot follow";
#endif
    if (Shell("command -v Xvfb && command -v xdotool && command -v xclip && echo all").find("all\n") ==
        std::string::npos)
      GTEST_SKIP() << "needs Xvfb, xdotool and xclip";
  }

  // Starts a virtual display, which ends with this process. Its screen is so small that the desktop must
  // shrink.
  static void StartDisplay() {
    int ends[2];
    Require(pipe(ends) == 0, "a pipe");
    const std::string descriptor = std::to_string(ends[1]);
    display_ = fork();
    if (display_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-screen", "0", "800x640x24", "-nolisten",
             "tcp", "-noreset", nullptr);
      _exit(1);
    }
    close(ends[1]);
    int number;
    Require(fscanf(fdopen(ends[0], "r"), "%d", &number) == 1, "a display");
    setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
    setenv("SDL_VIDEODRIVER", "x11", 1);
  }

  static void OpenDisplay() {
    StartDisplay();
    setenv("ZQ_VIEWER", "1", 1);
    Require(GetWindowStationFlags() & WSF_VISIBLE, "boxes can be seen");
    Require(GetSystemMetrics(SM_CYSCREEN) == 600, "the desktop fits");
    real_window_ = Shell(std::string("xdotool search --sync --onlyvisible --name ") +
                         program_invocation_short_name + " | tr -d '\\n'");
    Shell("xdotool windowfocus --sync " + real_window_);
  }

  static void Click(Handle window, Point place, const char* how = "click 1") {
    ClientToScreen(window, place);
    Shell("xdotool mousemove --window " + real_window_ + " " + std::to_string(place.x) + " " +
          std::to_string(place.y) + " " + how);
  }

  static inline std::string real_window_;
  static inline pid_t display_;
};

TEST_F(Viewer, APersonFillsADialogWithKeyboardMouseAndClipboard) {
  enum { kName = 101, kTown, kUrgent };
  static constexpr DialogItem kItems[] = {
      Label(kNoId, u"&Name:", {7, 9, 30, 9}),
      EditBox(kName, {40, 7, 113, 12}),
      Label(kNoId, u"&Town:", {7, 25, 30, 9}),
      EditBox(kTown, {40, 23, 113, 12}),
      CheckBox(kUrgent, u"&Urgent", {7, 44, 45, 10}, BS_AUTOCHECKBOX),
      DefaultButton(IDOK, u"OK", {108, 42, 45, 14}),
  };
  const auto person = [] {
    Handle dialog;
    Await("the dialog opens", [&] { return IsWindowVisible(dialog = driver::Find({.text = u"Order"})); });
    const auto text = [&](int32_t id) { return WindowText(GetDlgItem(dialog, id)); };
    Shell("xdotool type 'Ann & co' && xdotool key BackSpace Home Delete shift+e");
    Await("keys arrive", [&] { return text(kName) == u"Enn & c"; });
    Shell("xdotool key ctrl+a ctrl+c");
    Await("a copy reaches the host", [] { return Shell("xclip -o -selection clipboard 2>&1") == "Enn & c"; });
    Shell("printf 'Orléans' | xclip -selection clipboard >/dev/null 2>&1");
    Await("the host has a text", [] { return Shell("xclip -o -selection clipboard 2>&1") == "Orléans"; });
    Shell("xdotool key alt+t ctrl+v");
    Await("it is pasted", [&] { return text(kTown) == u"Orléans"; });
    Click(GetDlgItem(dialog, kName), {12, 8}, "click --repeat 2 --delay 20 1");
    Shell("xdotool type Max");
    Await("a double click takes a word",
          [&] { return text(kName).starts_with(u"Max") && text(kName).ends_with(u"& c"); });
    Click(GetDlgItem(dialog, kUrgent), {5, 10});
    Await("the mouse ticks", [&] { return IsDlgButtonChecked(dialog, kUrgent); });
    Shell("xdotool key Return");
    Await("a box waits", [] { return IsWindowVisible(driver::Find({.id = IDNO})); });
    Click(driver::Find({.id = IDNO}), {10, 10});
  };
  const auto session = [&] {
    OpenDisplay();
    std::thread(person).detach();
    const auto procedure = [](Handle dialog, uint32_t message, uint64_t wparam, int64_t) {
      if (message == WM_COMMAND && wparam == IDOK)
        EndDialog(dialog, MessageBoxW(dialog, u"Sure?", u"Question", 0x24));
      return message == WM_INITDIALOG;
    };
    std::exit(static_cast<int>(RunDialog({.layout = {u"Order", 160, 63, kItems}, .procedure = procedure})));
  };
  EXPECT_EXIT(session(), testing::ExitedWithCode(IDNO), "");
}

TEST_F(Viewer, ClosingOrLeavingWithAltHeldOpensNoMenu) {
  const auto session = [] {
    OpenDisplay();
    static std::atomic<int> presses = 0, releases = 0, menus = 0, closes = 0;
    const Handle main =
        CreateTestWindow({.style = WS_CAPTION | WS_VISIBLE},
                         [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
                           presses += message == WM_SYSKEYDOWN && wparam == VK_MENU;
                           menus += message == WM_SYSCOMMAND && wparam == SC_KEYMENU;
                           if (message == WM_USER) _exit(menus);
                           if (message == WM_CLOSE) return ++closes;
                           const int64_t answer = DefWindowProcW(window, message, wparam, lparam);
                           releases += (message == WM_SYSKEYUP || message == WM_KEYUP) && wparam == VK_MENU;
                           return answer;
                         });
    std::thread([main] {
      Shell("xdotool key alt");
      Await("Alt alone asks for the menu", [] { return menus == 1; });
      Shell("xdotool keydown alt");
      Await("Alt is held", [] { return presses >= 2; });
      PressCloseButton();
      Await("the window is to close", [] { return closes == 1; });
      Shell("xdotool keyup alt");
      Await("Alt is let go", [] { return releases == 2; });
      presses = 0;
      Shell("xdotool keydown alt");
      Await("Alt is held again", [] { return presses >= 1; });
      Shell("xdotool windowfocus $(xdotool search --maxdepth 0 --name '' | head -1)");
      Await("Alt does not stay down", [] { return releases == 3; });
      PostMessageW(main, WM_USER, 0, 0);
    }).detach();
    for (Message message; GetMessageW(message, nullptr, 0, 0);) DispatchMessageW(message);
  };
  EXPECT_EXIT(session(), testing::ExitedWithCode(1), "");
}

TEST_F(Viewer, TheSessionEndsOnlyWhenNoWindowRefuses) {
  const auto session = [](int signal) {
    OpenDisplay();
    static std::atomic<int> questions = 0;
    CreateTestWindow({}, [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
      if (message != platform::WM_QUERYENDSESSION) return DefWindowProcW(window, message, wparam, lparam);
      std::fprintf(stderr, "question %d\n", ++questions);
      return questions == 2;
    });
    std::thread([signal] {
      for (int asked : {0, 1}) {
        Await("the signal is watched", [=] {
          struct sigaction action;
          return sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_DFL &&
                 questions == asked;
        });
        raise(signal);
      }
      Await("the process ends", [] { return false; });
    }).detach();
    for (Message message; GetMessageW(message, nullptr, 0, 0);) DispatchMessageW(message);
  };
  for (int signal : {SIGTERM, SIGHUP})
    EXPECT_EXIT(session(signal), testing::KilledBySignal(signal), "question 2");
}

// When the display ends before the program, nobody can agree to anything any more: neither in the box that is
// open, nor in those that the end of the session brings.
TEST_F(Viewer, TheSessionEndsWithTheDisplayBehindTheBoxThatIsOpen) {
  const auto session = [](bool is_painting) {
    OpenDisplay();
    const Handle window =
        CreateTestWindow({}, [](Handle handle, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
          if (message != platform::WM_QUERYENDSESSION) return DefWindowProcW(handle, message, wparam, lparam);
          std::string answers;
          for (const uint32_t buttons : {kButtonsOk, kButtonsOkCancel, kButtonsAbortRetryIgnore,
                                         kButtonsYesNoCancel, kButtonsYesNo, kButtonsRetryCancel})
            answers += std::to_string(MessageBoxW(handle, u"Save?", u"", buttons));
          std::fprintf(stderr, "answers %s\n", answers.c_str());
          return 0;
        });
    std::thread([] {
      Await("a box opens", [] { return IsWindowVisible(driver::Find({.id = IDNO})); });
      kill(display_, SIGTERM);
    }).detach();
    if (is_painting) SetTimer(window, 1, 10);
    std::fprintf(stderr, "answer %d\n", MessageBoxW(window, u"Save?", u"", kButtonsYesNo));
    for (Message message; GetMessageW(message, nullptr, 0, 0);) {
      DispatchMessageW(message);
      if (is_painting) InvalidateRect(window, nullptr, true);
    }
  };
  for (const bool is_painting : {false, true})
    EXPECT_EXIT(session(is_painting), testing::KilledBySignal(SIGHUP), "answer 7\n.*answers 125772");
}

// A host that asks before it closes, and chains to a second main window on WM_COMMAND.
struct ChainingHost {
  static inline std::atomic<Handle> main = nullptr;
  static inline std::atomic<int64_t> size = 0;

  static void Show(const char16_t* title) {
    main = CreateWindowExW(0, u"HOST", title, WS_OVERLAPPEDWINDOW, 30, 30, 500, 300, nullptr, 0, nullptr,
                           nullptr);
    ShowWindow(main, SW_SHOW);
  }

  static int64_t Receive(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_SIZE) size = lparam;
    if (message == WM_COMMAND) {
      DestroyWindow(window);
      Show(u"Stock");
    }
    if (message != WM_CLOSE) return DefWindowProcW(window, message, wparam, lparam);
    if (MessageBoxW(window, u"Close?", u"Question", kButtonsYesNo) == IDYES) _exit(0);
    return 0;
  }
};

int64_t SleepsOfAllThreads() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_nvcsw;
}

TEST_F(Viewer, AHostsMainWindowIsTheRealWindow) {
  const auto person = [] {
    const auto named = [](const std::string& title) {
      std::string found;
      Await("the title is the main window's", [&] {
        found = Shell("xdotool search --onlyvisible --name '^" + title + "$' | tr -d '\\n'");
        return !found.empty();
      });
      return found;
    };
    real_window_ = named("Orders");
    Await("it has no frame of its own", [] { return ChainingHost::size == MakeLong(500, 300); });
    Require(Shell("xdotool getwindowgeometry " + real_window_).find("500x300") != std::string::npos,
            "its size");

    std::this_thread::sleep_for(500ms);
    const int64_t sleeps = SleepsOfAllThreads();
    std::this_thread::sleep_for(1s);
    Require(SleepsOfAllThreads() - sleeps < 20, "it rests while nothing happens");

    PressCloseButton();
    Handle box;
    Await("the host asks", [&] { return IsWindowVisible(box = driver::Find({.text = u"Question"})); });
    Shell("xdotool windowsize " + real_window_ + " 700 500");
    Await("the host is told", [] { return ChainingHost::size == MakeLong(700, 500); });
    Rect place;
    Await("the box stays in the middle", [&] {
      GetWindowRect(box, place);
      return std::abs(place.left + place.right - 700) <= 2 && std::abs(place.top + place.bottom - 500) <= 2;
    });
    const std::string least = std::to_string(place.Width()) + " by " + std::to_string(place.Height());
    if (!Shell("command -v xprop").empty())
      Require(Shell("xprop -id " + real_window_).find(least) != std::string::npos, "the box stays whole");
    Click(GetDlgItem(box, IDNO), {10, 10});
    Await("the box goes", [&] { return !IsWindow(box); });

    PostMessageW(ChainingHost::main, WM_COMMAND, 0, 0);
    Require(named("Stock") == real_window_, "the real window stays");
    Await("with its size", [] { return ChainingHost::size == MakeLong(700, 500); });
    PressCloseButton();
    Await("the next one asks", [] { return IsWindowVisible(driver::Find({.id = IDYES})); });
    Click(driver::Find({.id = IDYES}), {10, 10});
    Await("the process ends", [] { return false; });
  };
  const auto session = [&] {
    StartDisplay();
    unsetenv("ZQ_VIEWER");
    const _WindowClassS host_class{.procedure = ChainingHost::Receive, .name = u"HOST"};
    ::RegisterClassExW(&host_class);
    ChainingHost::Show(u"Orders");
    const Handle early =
        CreateWindowExW(0, u"STATIC", u"", WS_POPUP, 200, 100, 50, 50, nullptr, 0, nullptr, nullptr);
    driver::Pump();
    Rect place;
    Require(GetWindowRect(early, place) && place.left == 200,
            "what opens before the first message stays in place");
    DestroyWindow(early);
    std::thread(person).detach();
    for (Message message; GetMessageW(message, nullptr, 0, 0);) DispatchMessageW(message);
  };
  EXPECT_EXIT(session(), testing::ExitedWithCode(0), "");
}

TEST_F(Viewer, AMainWindowOpensInTheSizeInWhichItWasClosed) {
  const auto session = [](const char* expected, const char* wanted) {
    StartDisplay();
    unsetenv("ZQ_VIEWER");
    const _WindowClassS host_class{.procedure = ChainingHost::Receive, .name = u"HOST"};
    ::RegisterClassExW(&host_class);
    ChainingHost::Show(u"Orders");
    std::thread([=] {
      const std::string window = Shell("xdotool search --sync --onlyvisible --name Orders | tr -d '\\n'");
      const auto has_size = [&](const char* size) {
        return Shell("xdotool getwindowgeometry " + window).find(size) != std::string::npos;
      };
      Await(expected, [&] { return has_size(expected); });
      std::string size = wanted;
      size[size.find('x')] = ' ';
      Shell("xdotool windowsize --sync " + window + " " + size);
      Await(wanted, [&] { return ChainingHost::size == MakeLong(std::atoi(wanted), 420); });
      PostMessageW(ChainingHost::main, WM_NULL, 0, 0);
    }).detach();
    for (Message message; GetMessageW(message, nullptr, 0, 0) && message.message != WM_NULL;)
      DispatchMessageW(message);
    std::exit(0);
  };
  EXPECT_EXIT(session("500x300", "640x420"), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(session("640x420", "620x420"), testing::ExitedWithCode(0), "");
  std::filesystem::remove_all(getenv("ZQ_TEST_CONFIG"));
}

TEST(ViewerWithoutDisplay, TheProgramRunsUnattended) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto session = [] {
    setenv("ZQ_VIEWER", "1", 1);
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "SDL_VIDEODRIVER"})
      unsetenv(name);
    _exit(MessageBoxW(nullptr, u"Anybody there?", u"", 4));
  };
  EXPECT_EXIT(session(), testing::ExitedWithCode(IDYES), "running without a window");
}

}  // namespace
