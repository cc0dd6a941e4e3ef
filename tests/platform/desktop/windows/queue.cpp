// Queues, sending across threads, loops and timers.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <future>
#include <thread>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "platform/threads.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;

// The fixture of the queue tests. Its destructor runs after each test, also when an ASSERT has
// left the body early, so EndWindowTest is called in that case too. Tests that reckon with ticks
// call StopClock before they set a timer.
class Queues : public testing::Test {
 public:
  ~Queues() override { EndWindowTest(); }

 protected:
  // The ticks start at 1000, so an expected tick count is 1000 plus the time that passed: a timer
  // of 70 set right away is due at 1070.
  static void StopClock() { SetClock({}, 1000); }
};

// Takes all messages from the queue and returns them as "message:wparam".
std::string TakeAll(uint32_t first = 0, uint32_t last = 0, Handle window = nullptr) {
  std::string taken;
  Message message;
  // The messages are removed but not dispatched, so taking them does not hand them to a window
  // procedure. A range of 0 to 0 lets every message number through.
  while (PeekMessageW(message, window, first, last, PM_REMOVE)) {
    taken += std::to_string(message.message) + ":" + std::to_string(message.wparam) + " ";
    // A quit ends the round and leaves whatever ranks behind it in the queue. A second call then
    // shows that rest separately.
    if (message.message == WM_QUIT) break;
  }
  return taken;
}

TEST_F(Queues, HandOutPostedMessagesThenQuitInputPaintAndTimers) {
  StopClock();
  const Handle window = CreateTestWindow();
  TakeAll();
  // Timer, paint, key, quit and posts are set up in the reverse of the expected order, so the
  // result can only come from their ranks and not from their arrival.
  SetTimer(window, 5, 100);
  MoveClock(100);
  InvalidateRect(window, nullptr, true);
  driver::HoldKey('A');
  PostQuitMessage(3);
  PostMessageW(window, WM_USER, 1, 0);
  PostMessageW(window, WM_USER, 2, 0);
  // 1024 is WM_USER and 18 is WM_QUIT. The two posts keep their own order and overtake the quit,
  // although it was asked for before them.
  EXPECT_EQ(TakeAll(), "1024:1 1024:2 18:3 ");
  // What the quit held back follows: the key 65, which is 'A', then the paint (15), then timer 5
  // (275).
  EXPECT_EQ(TakeAll(), "256:65 15:0 275:5 ");
}

TEST_F(Queues, ShowWhatWaitsWithoutTakingIt) {
  StopClock();
  const Handle window = CreateTestWindow();
  TakeAll();
  Message message;
  EXPECT_FALSE(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));
  SetTimer(window, 1, 10);
  MoveClock(10);
  // A look with PM_NOREMOVE must not use the timer up, so the same message has to show three times
  // in a row.
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));
    EXPECT_EQ(message.message, WM_TIMER);
  }
  // The timer is still due from here on. The paint, and after it the key, must push in front of it
  // each time.
  InvalidateRect(window, nullptr, false);
  ASSERT_TRUE(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));
  EXPECT_EQ(message.message, WM_PAINT);
  driver::HoldKey('A');
  ASSERT_TRUE(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));
  EXPECT_EQ(message.message, WM_KEYDOWN);
  EXPECT_EQ(GetKeyState('A'), 0);  // the key's message is not taken yet
}

TEST_F(Queues, EmptyTheKeyboardOfOneWindowOnly) {
  const Handle main = CreateTestWindow(), other = CreateTestWindow();
  const Handle child = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = main});
  TakeAll();
  SetFocus(child);
  // The key goes to the child, which has the focus, and counts as input. The messages posted below
  // come later but still rank ahead of it.
  driver::PressKey('A');
  driver::MoveMouse(main, {1, 1});
  PostMessageW(other, WM_KEYDOWN, 1, 0);
  PostMessageW(child, WM_CHAR, 2, 0);
  PostMessageW(main, WM_USER, 3, 0);
  PostQuitMessage(0);
  // The filter for the main window covers its child as well. The posted 258:2 precedes the typed
  // 256:65 and 257:65, while the quit does not pass the range and stays waiting.
  EXPECT_EQ(TakeAll(WM_KEYFIRST, WM_KEYLAST, main), "258:2 256:65 257:65 ");
  // The key message posted to the other window was left alone by the filtered round before.
  EXPECT_EQ(TakeAll(WM_KEYFIRST, WM_KEYLAST), "256:1 ");
  EXPECT_EQ(TakeAll(), "1024:3 18:0 ");
  // The mouse move is input, so it was still behind the quit at which the previous round stopped.
  EXPECT_EQ(TakeAll(), "512:0 ");
}

TEST_F(Queues, ExistFromTheFirstUseOn) {
  std::atomic<uint32_t> id{0};
  // The steps take turns between the threads: 1 means the id is known, 2 that the first post was
  // tried, 3 that the other thread has a queue.
  std::atomic<int> step{0};
  const auto wait = [&](int wanted) {
    while (step < wanted) std::this_thread::yield();
  };
  std::thread thread([&] {
    id = GetCurrentThreadId();
    step = 1;
    wait(2);
    Message message;
    // The peek finds nothing. It is called because the first use of a message function is what
    // gives the thread its queue.
    PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE);
    step = 3;
    EXPECT_TRUE(GetMessageW(message, nullptr, 0, 0));
    EXPECT_EQ(message.window, nullptr);
    EXPECT_EQ(message.message, 1325u);
    // GetMessageW answers false for a quit, and the message then carries the exit code, here the 9
    // given to PostQuit.
    EXPECT_FALSE(GetMessageW(message, nullptr, 0, 0));
    EXPECT_EQ(message.wparam, 9u);
  });
  wait(1);
  // Asking for its id has not given the thread a queue, so there is nothing to post to yet.
  EXPECT_FALSE(PostThreadMessageW(id, 1325, 0, 0));
  step = 2;
  wait(3);
  EXPECT_TRUE(PostThreadMessageW(id, 1325, 0, 0));
  driver::PostQuit(id, 9);
  thread.join();
  EXPECT_FALSE(PostThreadMessageW(id, 1325, 0, 0));
}

TEST_F(Queues, RunSentMessagesOnTheThreadOfTheWindow) {
  const uint32_t own = GetCurrentThreadId();
  std::atomic<Handle> theirs{nullptr};
  // The other thread's window asks back while it answers: both sides serve each other.
  const Handle mine = CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message != WM_USER) return DefWindowProcW(w, message, wparam, lparam);
    EXPECT_EQ(GetCurrentThreadId(), own);
    // Each call passes a number one lower to the other side and adds 1 to the answer. From 9 on,
    // the other window gets the odd numbers and this one the even, down to 0, which answers 1.
    return wparam == 0 ? int64_t{1} : SendMessageW(theirs, WM_USER, wparam - 1, 0) + 1;
  });
  std::thread thread([&] {
    const uint32_t id = GetCurrentThreadId();
    theirs = CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
      if (message == WM_CLOSE) PostQuitMessage(0);
      if (message != WM_USER) return DefWindowProcW(w, message, wparam, lparam);
      EXPECT_EQ(GetCurrentThreadId(), id);
      return wparam == 0 ? int64_t{1} : SendMessageW(mine, WM_USER, wparam - 1, 0) + 1;
    });
    Message message;
    while (GetMessageW(message, nullptr, 0, 0)) DispatchMessageW(message);
  });
  while (!theirs) std::this_thread::yield();
  // Ten calls nest in each round, 9 down to 0, which makes the answer 10. A thread that waits for
  // an answer must serve incoming sends meanwhile, or both would wait for each other.
  for (int i = 0; i < 200; ++i) ASSERT_EQ(SendMessageW(theirs, WM_USER, 9, 0), 10);
  char16_t text[10];
  EXPECT_TRUE(SetWindowTextW(theirs, u"over there"));
  // "over there" has ten characters. The buffer of ten keeps one place for the closing zero, so
  // nine are copied.
  EXPECT_EQ(GetWindowTextW(theirs, text, 10), 9);
  EXPECT_FALSE(DestroyWindow(theirs));  // only its own thread may
  EXPECT_EQ(SetFocus(theirs), nullptr);
  PostMessageW(theirs, WM_CLOSE, 0, 0);
  thread.join();
  // A living window would answer 1 to the number 0. The 0 shows that the window went with its
  // thread.
  EXPECT_EQ(SendMessageW(theirs, WM_USER, 0, 0), 0);
}

TEST_F(Queues, ReleaseWhoSendsToAThreadThatEnds) {
  std::atomic<Handle> theirs{nullptr};
  std::atomic<bool> ends{false};
  std::thread thread([&] {
    theirs = CreateTestWindow();
    while (!ends) std::this_thread::yield();
    // This thread does not take messages. The pause gives the sender time to be waiting already
    // when the thread ends, which is the case to be tested.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  });
  while (!theirs) std::this_thread::yield();
  ends = true;
  EXPECT_EQ(SendMessageW(theirs, WM_GETTEXTLENGTH, 0, 0), 0);
  thread.join();
}

TEST_F(Queues, RepeatTimersUntilTheyAreKilled) {
  StopClock();
  std::string seen;
  const Handle window =
      CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
        // The tick is the one at which the message arrives, which can be later than the time the
        // timer was due.
        if (message == WM_TIMER) seen += std::to_string(wparam) + "@" + std::to_string(GetTickCount()) + " ";
        return DefWindowProcW(w, message, wparam, lparam);
      });
  driver::Pump();
  SetTimer(window, 1, 100);
  SetTimer(window, 2, 70);
  driver::AdvanceClock(250);
  // Up to tick 1250 timer 2 is due at 1070, 1140 and 1210 and timer 1 at 1100 and 1200. Each
  // arrives at its own tick, not at the end of the advance.
  EXPECT_EQ(seen, "2@1070 1@1100 2@1140 1@1200 2@1210 ");
  seen.clear();
  SetTimer(window, 1, 1000);  // replaces the timer with the same number
  MoveClock(500);             // seven periods of the other timer pass, which make one message
  driver::Pump();
  EXPECT_EQ(seen, "2@1750 ");
  MoveClock(1000);
  // Both timers are due by now, at tick 2750. Timer 2 is killed before the pump, so its elapsed
  // periods yield no message.
  KillTimer(window, 2);
  EXPECT_FALSE(KillTimer(window, 2));
  driver::Pump();
  EXPECT_EQ(seen, "2@1750 1@2750 ");
}

TEST_F(Queues, LetTimePassInsteadOfWaiting) {
  StopClock();
  const Handle window = CreateTestWindow();
  driver::Pump();
  SetTimer(window, 1, 3'600'000);
  Message message;
  ASSERT_TRUE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.message, WM_TIMER);
  // With the clock stopped, GetMessageW moves it to the next due timer: 1000 + 3'600'000.
  EXPECT_EQ(GetTickCount(), 3'601'000u);
  // Left alive, the timer would give the calls below something to wait for, and the thread would
  // not run out of work.
  KillTimer(window, 1);

  int calls = 0;
  driver::SetIdleHook([&] {
    // Only the first call provides a message. The second changes nothing, which is what makes the
    // last GetMessageW give up.
    if (++calls == 1) driver::HoldKey('A');
  });
  ASSERT_TRUE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.message, WM_KEYDOWN);

  EXPECT_FALSE(GetMessageW(message, nullptr, 0, 0));  // nobody is left who could post
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(driver::Complaints(), std::vector<std::string>{"a thread would have waited for ever"});
}

TEST_F(Queues, WaitForThreadsThatMayPostWhileTheClockStands) {
  StopClock();
  const Handle window = CreateTestWindow();
  driver::Pump();
  std::thread poster([&] {
    // This pause is real time, while the test clock stands. GetMessageW has no timer to jump to
    // and must wait for the other thread instead of giving up.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    PostMessageW(window, WM_USER, 0, 0);
  });
  Message message;
  EXPECT_TRUE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.message, WM_USER);
  poster.join();
}

TEST_F(Queues, RestFromFastPeeksAndWakeForMessages) {
  using Clock = std::chrono::steady_clock;
  const Handle window = CreateTestWindow();
  driver::Pump();
  Message message;
  // Peeking in a loop is slowed down. A machine that is busy otherwise may peek too slowly for that, so the
  // test tries again.
  const auto rests = [&] {
    const auto start = Clock::now();
    const std::clock_t used = std::clock();
    for (int i = 0; i < 1040; ++i) PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);
    const auto passed = std::chrono::duration<double>(Clock::now() - start).count();
    // Resting means that time passes without processor use: if 0.2 seconds pass, less than 0.1 of
    // them may be spent computing. A merely slow machine does not pass this check.
    return passed > 0.1 && static_cast<double>(std::clock() - used) / CLOCKS_PER_SEC < passed / 2;
  };
  int tries = 0;
  while (!rests() && ++tries < 100) {
  }
  const auto start = Clock::now();
  for (int i = 0; i < 900; ++i) PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);
  // The skip needs both: a hundred tries without a rest, and 900 peeks that take more than 5
  // milliseconds.
  if (tries == 100 && Clock::now() - start > std::chrono::milliseconds(5))
    GTEST_SKIP() << "peeks are slow here";
  EXPECT_LT(tries, 100);
  std::thread poster([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    PostMessageW(window, WM_USER, 0, 0);
  });
  // The range admits only WM_USER, so the loop ends with the posted message and takes no other. A
  // slowed peek must still notice it.
  while (!PeekMessageW(message, nullptr, WM_USER, WM_USER, PM_REMOVE)) {
  }
  poster.join();
  EXPECT_EQ(message.message, WM_USER);
}

TEST_F(Queues, GiveUpPaintsThatNobodyBegins) {
  int paints = 0;
  const Handle window =
      CreateTestWindow({}, [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
        if (message != WM_PAINT) return DefWindowProcW(w, message, wparam, lparam);
        // The paint is answered without BeginPaint, so the window stays in need of painting. The
        // pump must end after one such message and one complaint.
        ++paints;
        return int64_t{0};
      });
  EXPECT_TRUE(driver::Pump());
  EXPECT_EQ(paints, 1);
  EXPECT_EQ(driver::Complaints().size(), 1u);
  // A loop that takes messages without dispatching them ends, too.
  InvalidateRect(window, nullptr, true);
  EXPECT_EQ(TakeAll(), "15:0 ");
}

TEST_F(Queues, TellWhereThePointerWas) {
  const Handle window = CreateTestWindow({.place = {0, 0, 100, 100}});
  driver::MoveMouse(nullptr, {30, 40});
  driver::Pump();
  driver::MoveMouse(nullptr, {50, 60});
  // The pointer is already at 50, 60, but GetMessagePos tells where it was for the last message
  // taken.
  EXPECT_EQ(GetMessagePos(), MakeLong(30, 40));
  PostMessageW(window, WM_USER, 0, 0);
  driver::Pump();
  EXPECT_EQ(GetMessagePos(), MakeLong(50, 60));
}

TEST_F(Queues, AreNotWaitedOnForAWindowThatIsGone) {
  const Handle window = CreateTestWindow();
  DestroyWindow(window);
  Message message;
  // No message can come for a destroyed window, so the call answers false instead of blocking.
  EXPECT_FALSE(GetMessageW(message, window, 0, 0));
}

TEST_F(Queues, LetTheClockAdvanceWhateverTimersDo) {
  StopClock();
  const Handle window = CreateTestWindow({}, [](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_TIMER) wparam == 1 ? MoveClock(500) : PostQuitMessage(0);
    return DefWindowProcW(w, message, wparam, lparam);
  });
  SetTimer(window, 1, 600);
  // The advance aims at 1700. Timer 1 is due at 1600 and moves the clock to 2100 itself, and the
  // advance must not turn it back.
  driver::AdvanceClock(700);
  EXPECT_EQ(GetTickCount(), 2100u);
  SetTimer(window, 2, 10);
  // Timer 2 posts a quit at 2110. The clock must still reach 2150.
  driver::AdvanceClock(50);
  EXPECT_EQ(GetTickCount(), 2150u);
}

TEST_F(Queues, WakeForAFrameThatTheIdleHookChanges) {
  StopClock();
  const Handle window = CreateTestWindow({.style = WS_CAPTION | WS_VISIBLE});
  driver::Pump();
  // A new title makes the caption need painting. GetMessageW has to look again after the hook, or
  // it would miss this paint.
  driver::SetIdleHook([&] { SetWindowTextW(window, u"New"); });
  Message message;
  EXPECT_TRUE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.message, WM_PAINT);
}

// A thread that shows one window and serves it until the object goes.
class WindowThread {
 public:
  explicit WindowThread(const Rect& place, Receiver receiver = DefWindowProcW) {
    // The place and the receiver are captured by copy, because the thread goes on using them after
    // the constructor has returned.
    thread_ = std::thread([=, this] {
      window_ = CreateTestWindow({.style = WS_VISIBLE | WS_CAPTION | WS_VSCROLL, .place = place}, receiver);
      window_.notify_one();
      for (Message message; GetMessageW(message, nullptr, 0, 0); DispatchMessageW(message))
        TranslateMessage(message);
    });
    // Blocks while the handle is null, so whoever has the object can use Window() at once.
    window_.wait(nullptr);
  }
  ~WindowThread() {
    // The quit ends the loop of the thread. The join must follow before the members go, since
    // destroying a joinable std::thread terminates the program.
    driver::PostQuit(GetWindowThreadProcessId(window_, nullptr), 0);
    thread_.join();
  }
  Handle Window() const { return window_; }

 private:
  std::atomic<Handle> window_ = nullptr;
  std::thread thread_;
};

TEST_F(Queues, TakeNoThreadForStalledThatHasJustBeenWoken) {
  const Handle own = CreateTestWindow({.style = WS_POPUP});
  const WindowThread echo({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    // Each message is answered by a post to the first window, so the main thread keeps waiting for
    // a thread that it has only just woken.
    return message == WM_USER ? PostMessageW(own, WM_USER, 0, 0)
                              : DefWindowProcW(window, message, wparam, lparam);
  });
  StopClock();
  Message message;
  for (int i = 0; i < 200; ++i) {
    PostMessageW(echo.Window(), WM_USER, 0, 0);
    // The stopped clock leaves no timer to wait for. Taking the other thread for idle too early
    // would make this call answer false.
    ASSERT_TRUE(GetMessageW(message, nullptr, 0, 0)) << i;
  }
}

TEST_F(Queues, GetKeysAfterAPressAndTheReleasesOfTheirOwnKeys) {
  std::promise<uint64_t> typed;
  const WindowThread other({200, 0, 300, 100},
                           [&](Handle w, uint32_t message, uint64_t wparam, int64_t lparam) {
                             // A promise accepts one value and throws at a second, so exactly one
                             // character may arrive.
                             if (message == WM_CHAR) typed.set_value(wparam);
                             return DefWindowProcW(w, message, wparam, lparam);
                           });
  CreateTestWindow();
  driver::HoldKey(VK_CONTROL);
  driver::Click(other.Window(), {5, 5});
  driver::ReleaseKey(VK_CONTROL);
  driver::TypeText(u"a");
  driver::Pump();
  // The click moved the focus to the other thread, but Ctrl was pressed here. Its release must
  // come here too, or this thread would see the key as held down.
  EXPECT_EQ(GetKeyState(VK_CONTROL) & 0x8000, 0);
  std::future<uint64_t> character = typed.get_future();
  // The limit turns a lost character into a failure instead of a hang.
  ASSERT_EQ(character.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  EXPECT_EQ(character.get(), u'a');
}

// Each thread works on the window of the next one, while a user clicks and looks. This is above all a test
// for the thread sanitizer.
TEST_F(Queues, ServeThreadsThatWorkOnEachOthersWindows) {
  constexpr int kThreads = 4, kRounds = 100;
  std::atomic<Handle> windows[kThreads] = {};
  std::atomic<int> answered = 0, working = kThreads;
  const auto receive = [&](Handle own, uint32_t message, uint64_t index, int64_t round) -> int64_t {
    if (message == WM_USER + 1) return round + 1;
    if (message != WM_USER) return DefWindowProcW(own, message, index, round);
    const Handle next = windows[(index + 1) % kThreads];
    const auto n = static_cast<int32_t>(round);
    // Each round replaces the control with number 1 that the previous round made, an edit field in
    // odd rounds and a combo box in even ones.
    DestroyWindow(GetDlgItem(own, 1));
    SetFocus(CreateWindowExW(0, n % 2 ? u"EDIT" : u"COMBOBOX", u"Text", WS_CHILD | WS_VISIBLE | CBS_DROPDOWN,
                             0, 0, 60, 40, own, 1, nullptr, nullptr));
    // The neighbour is busy with its own round and may be sending as well, so the threads must
    // serve each other while they wait.
    answered += SendMessageW(next, WM_USER + 1, 0, round) == round + 1;
    SetDlgItemTextW(next, 1, u"Other");
    MoveWindow(next, static_cast<int32_t>(index) * 50, n, 100 + n % 3, 100, true);
    EnableWindow(next, n % 5 != 0);
    ShowScrollBar(next, SB_HORZ, n % 2);
    SetScrollRange(next, SB_VERT, 0, n, true);
    ScrollWindow(next, 0, 1, nullptr, nullptr);
    SetTimer(next, 1, 10);
    const Handle context = GetDC(next);
    TextOutW(context, 0, 50, u"Hello", 5);
    ReleaseDC(next, context);
    UpdateWindow(next);
    if (round + 1 == kRounds) return --working;
    // The next round is posted and not run in a loop, so that the thread returns to its message
    // loop in between.
    return PostMessageW(own, WM_USER, index, round + 1);
  };
  // A deque leaves its elements in place when it grows, which matters because each thread keeps a
  // pointer to its object. Declared last, it also joins the threads before the variables they use
  // are gone.
  std::deque<WindowThread> threads;
  for (auto& window : windows) window = threads.emplace_back(Rect{0, 0, 100, 100}, receive).Window();
  // The rounds start only after the array is filled, since each one reads the handle of its
  // neighbour.
  for (int i = 0; i < kThreads; ++i) PostMessageW(windows[i], WM_USER, i, 0);
  for (int i = 0; working > 0; ++i) {
    driver::Click(windows[i % kThreads], {5, 5});
    driver::TypeText(u"a");
    driver::PrintTree();
    driver::TakePicture();
  }
  EXPECT_EQ(answered, kThreads * kRounds);
}

}  // namespace
