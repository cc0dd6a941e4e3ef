// The queue of each thread, sending across threads, timers and loops.
//
// A thread takes, in this order: calls of other threads (run on the spot), posted messages, WM_QUIT, input,
// WM_PAINT, WM_TIMER. The last three are made when they are taken and need no room.
#include <cassert>
#include <filesystem>

#include "platform/clock.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/real_window.h"
#include "platform/desktop/windows/window.h"
#include "platform/desktop/working.h"
#include "platform/reserve.h"
#include "platform/sanitizers.h"
#include "platform/test_hooks.h"

namespace platform {

// ---- Threads

// A call that another thread runs. It lies on the stack of the caller, who waits until it is finished.
struct RemoteCall {
  const std::function<int64_t()>& work;
  Doorbell& caller;
  int64_t answer = 0;
  bool is_finished = false;

  void Finish(int64_t its_answer) {  // under the lock: the caller may be gone right after it
    answer = its_answer;
    is_finished = true;
    caller.Ring();
  }
};

namespace {

[[gnu::tls_model("initial-exec")]] constinit thread_local ThreadState* current_thread = nullptr;

std::vector<ThreadState*>& Threads() {
  static auto& threads = *new std::vector<ThreadState*>;
  return threads;
}

// Runs when a thread ends, not when the process does: then nothing is called back.
void EndThread(void* data) {
  auto thread = static_cast<ThreadState*>(data);
  current_thread = thread;
  thread->is_ending = true;
  DestroyOwnWindows();
  current_thread = nullptr;
  DesktopLock lock;
  for (RemoteCall* call : thread->calls) call->Finish(0);
  std::erase(Threads(), thread);
  delete thread;
}

// The key is deleted with the library, so that no thread that ends later calls code that is gone.
struct EndOfThreads {
  pthread_key_t key;
  EndOfThreads() { pthread_key_create(&key, EndThread); }
  ~EndOfThreads() { pthread_key_delete(key); }
};

}  // namespace

ThreadState* CurrentThreadOrNull() { return current_thread; }

ThreadState& CurrentThread() {
  if (current_thread) return *current_thread;
  auto thread = std::make_unique<ThreadState>();
  thread->id = GetCurrentThreadId();
  static const EndOfThreads end_of_threads;
  pthread_setspecific(end_of_threads.key, thread.get());
  DesktopLock lock;
  Threads().push_back(thread.get());
  return *(current_thread = thread.release());
}

ThreadState* FindThread(uint32_t id) {
  for (ThreadState* thread : Threads())
    if (thread->id == id) return thread;
  return nullptr;
}

void Doorbell::Ring() {
  std::lock_guard lock(mutex_);
  ++rings_;
  rung_.notify_one();
}

bool Doorbell::Wait(uint32_t heard, uint32_t milliseconds) {
  std::unique_lock lock(mutex_);
  const auto is_rung = [this, heard] { return rings_ != heard; };
  if (milliseconds != kNoLimit) return rung_.wait_for(lock, std::chrono::milliseconds(milliseconds), is_rung);
  rung_.wait(lock, is_rung);
  return true;
}

// ---- Calls across threads

namespace {

// Finishes a call even when its thread ends in the middle of it.
class RunningCall {
 public:
  explicit RunningCall(RemoteCall& call) : call_(call) {}
  RunningCall(const RunningCall&) = delete;
  ~RunningCall() {
    DesktopLock lock;
    call_.Finish(answer);
  }
  int64_t answer = 0;

 private:
  RemoteCall& call_;
};

void ServeCalls(ThreadState& thread) {
  for (;;) {
    RemoteCall* call;
    {
      DesktopLock lock;
      if (thread.calls.empty()) return;
      call = thread.calls.front();
      thread.calls.pop_front();
    }
    RunningCall running(*call);
    running.answer = call->work();
  }
}

}  // namespace

int64_t RunOnThreadOf(Handle handle, const std::function<int64_t()>& work) {
  if (FindOwnWindow(handle)) return work();
  ThreadState* const own = CurrentThreadOrNull();
  Doorbell without_queue;
  RemoteCall call{work, own ? own->doorbell : without_queue};
  {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window || !window->thread) return 0;
    window->thread->calls.push_back(&call);
    window->thread->doorbell.Ring();
  }
  for (;;) {
    const uint32_t heard = call.caller.Rings();
    {
      DesktopLock lock;
      if (call.is_finished) return call.answer;
    }
    if (own) ServeCalls(*own);
    call.caller.Wait(heard, Doorbell::kNoLimit);
  }
}

// ---- Sending and posting

static int64_t CallWindow(Window& window, const Message& message, bool is_posted) {
  assert(!DesktopLock::IsHeld());
  WindowPin pin(&window);
  if (witness) [[unlikely]]
    witness->SeeMessage(window, message, is_posted);
  return window.procedure.load(std::memory_order_relaxed)(window.handle, message.message, message.wparam,
                                                          message.lparam);
}

int64_t SendMessageW(Handle handle, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (Window* own = FindOwnWindow(handle)) [[likely]]
    return CallWindow(*own, {handle, message, wparam, lparam, 0, {}}, false);
  return handle ? RunOnThreadOf(handle, [=] { return SendMessageW(handle, message, wparam, lparam); }) : 0;
}

static bool Post(ThreadState* thread, Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (!thread || thread->refuses_posts) return false;
  thread->posted.push_back({window, message, wparam, lparam, GetTickCount(), PointerPlace()});
  thread->doorbell.Ring();
  return true;
}

bool PostMessageW(Handle handle, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (!handle) return false;
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && Post(window->thread, handle, message, wparam, lparam);
}

bool PostThreadMessageW(uint32_t thread, uint32_t message, uint64_t wparam, int64_t lparam) {
  DesktopLock lock;
  return Post(FindThread(thread), nullptr, message, wparam, lparam);
}

void PostQuitMessage(int32_t code) {
  ThreadState& thread = CurrentThread();
  DesktopLock lock;
  thread.Quit(code);
}

// ---- Timers

namespace {

constexpr uint32_t kShortestPeriod = 10;

// Returns the milliseconds until `due`, or 0 when that has come.
uint32_t Until(uint32_t due, uint32_t now) {
  const auto left = static_cast<int32_t>(due - now);
  return left > 0 ? static_cast<uint32_t>(left) : 0;
}

// Returns the wanted timer that is due first.
Timer* FindTimer(ThreadState& thread, const Wanted& wanted) {
  if (!wanted.HasNumber(WM_TIMER)) return nullptr;
  Timer* first = nullptr;
  for (Timer& timer : thread.timers)
    if ((!first || static_cast<int32_t>(timer.due - first->due) < 0) && wanted.HasWindow(timer.window))
      first = &timer;
  return first;
}

bool TakeTimer(ThreadState& thread, const Wanted& wanted, Message& message, bool remove) {
  DesktopLock lock;
  if (thread.timers.empty()) return false;
  const uint32_t now = GetTickCount();
  Timer* timer = FindTimer(thread, wanted);
  if (!timer || Until(timer->due, now) > 0) return false;
  message = {timer->window, WM_TIMER, timer->id, 0, now, PointerPlace()};
  if (remove) {
    timer->due += timer->period;
    if (Until(timer->due, now) == 0)
      timer->due = now + timer->period;  // periods missed meanwhile do not count
  }
  return true;
}

}  // namespace

bool SetTimer(Handle handle, uint64_t id, uint32_t milliseconds) {
  CurrentThread();
  DesktopLock lock;
  KillTimer(handle, id);
  const Window* window = FindWindow(handle);
  if (!window || !window->thread) return false;
  const uint32_t period = std::clamp<uint32_t>(milliseconds, kShortestPeriod, INT32_MAX);
  window->thread->timers.push_back({handle, id, period, GetTickCount() + period});
  window->thread->doorbell.Ring();
  return true;
}

bool KillTimer(Handle handle, uint64_t id) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window || !window->thread) return false;
  return std::erase_if(window->thread->timers,
                       [&](const Timer& timer) { return timer.window == handle && timer.id == id; });
}

// ---- Taking messages

bool Wanted::HasWindow(Handle other) const {
  if (!window) return other || !only_with_window;
  return IsInside(FindWindow(other), FindWindow(window));
}

namespace {

bool TakePosted(ThreadState& thread, const Wanted& wanted, Message& message, bool remove) {
  DesktopLock lock;
  for (auto posted = thread.posted.begin(); posted != thread.posted.end(); ++posted) {
    if (!wanted.HasNumber(posted->message) || !wanted.HasWindow(posted->window)) continue;
    message = *posted;
    if (remove) thread.posted.erase(posted);
    return true;
  }
  if (!thread.quits || !(wanted.always_quits || wanted.HasNumber(WM_QUIT))) return false;
  message = {nullptr, WM_QUIT, static_cast<uint64_t>(thread.quit_code), 0, GetTickCount(), PointerPlace()};
  if (remove) thread.quits = false;
  return true;
}

bool TakeMessage(ThreadState& thread, const Wanted& wanted, Message& message, bool remove) {
  ServeCalls(thread);
  if (IsViewerOpen()) FollowScreen(thread);
  if (!TakePosted(thread, wanted, message, remove) && !TakeInput(thread, wanted, message, remove) &&
      !TakePaint(thread, wanted, message, remove) && !TakeTimer(thread, wanted, message, remove)) {
    return false;
  }
  if (remove) {
    thread.empty_peeks = thread.rests = 0;
    thread.last_place = message.position;
  }
  return true;
}

// ---- Waiting

constexpr uint32_t kPatience = 10'000, kGlance = 20;  // how long tests wait for other threads

#ifdef ZQ_THREAD_SANITIZER
constexpr size_t kSilentThreads = 1;  // the sanitizer's own, from the first other thread on
#else
constexpr size_t kSilentThreads = 0;
#endif

// Returns whether the process has threads that do not wait for a message themselves, or have just been woken.
bool CanOthersPost() {
  DesktopLock lock;  // nobody posts meanwhile
  size_t waiting = kSilentThreads;
  for (const ThreadState* thread : Threads())
    waiting += thread == current_thread || thread->waits_since == thread->doorbell.Rings();
  std::error_code error;
  size_t all = 0;
  for (std::filesystem::directory_iterator task("/proc/self/task", error), end; !error && task != end;
       task.increment(error))
    ++all;
  return all > waiting;
}

void EndStall(ThreadState& thread) {
  if (witness) witness->HearComplaint("a thread would have waited for ever");
  DesktopLock lock;
  thread.Quit(-1);
}

class Waiting {
 public:
  Waiting(ThreadState& thread, uint32_t heard) : thread_(thread) { Set(heard); }
  Waiting(const Waiting&) = delete;
  ~Waiting() { Set(std::nullopt); }

 private:
  void Set(std::optional<uint32_t> heard) {
    DesktopLock lock;
    thread_.waits_since = heard;
  }
  ThreadState& thread_;
};

void WaitForOthers(ThreadState& thread, uint32_t heard) {
  for (uint32_t waited = 0; waited < kPatience && CanOthersPost(); waited += kGlance)
    if (thread.doorbell.Wait(heard, kGlance)) return;
  if (thread.doorbell.Rings() == heard) EndStall(thread);
}

// Returns when something may have come since the doorbell was last heard, after the limit, or when a script
// or the idle hook has ended what the thread waits for (`is_over` may be empty). While a test has stopped the
// clock, the next timer is due at once, and nobody waits for ever.
void WaitForWork(ThreadState& thread, uint32_t heard, const Wanted& wanted, uint32_t limit,
                 const std::function<bool()>& is_over = {}) {
  const bool in_modal_loop = is_over != nullptr;
  if (RunNextStep(in_modal_loop)) return;
  if (witness) witness->ActWhenIdle();
  if (thread.doorbell.Rings() != heard || (is_over && is_over()) || DismissUnanswered(in_modal_loop)) return;
  uint32_t until_timer = Doorbell::kNoLimit;
  {
    DesktopLock lock;
    const uint32_t now = GetTickCount();
    if (const Timer* timer = FindTimer(thread, wanted)) until_timer = Until(timer->due, now);
  }
  const bool is_stopped = IsClockStopped();
  if (is_stopped && until_timer != Doorbell::kNoLimit) return MoveClock(until_timer);
  FinishPicture();
  Waiting waiting(thread, heard);
  if (is_stopped && limit == Doorbell::kNoLimit) return WaitForOthers(thread, heard);
  thread.doorbell.Wait(heard, std::min(limit, until_timer));
}

// A loop that only peeks must not keep a processor busy, and one that works between its peeks must not be
// held up: the thread rests when its peeks follow each other as fast as this.
constexpr uint32_t kPeeksBeforeRest = 1000, kLongestRest = 10, kMostRestsInTests = 300;
constexpr std::chrono::microseconds kFastPeeks{10'000}, kFastPeek{10};

void RestFromPeeking(ThreadState& thread, uint32_t heard, const Wanted& wanted) {
  using Clock = std::chrono::steady_clock;
  // The first peek reads no clock: it is the only one of a loop that notes its work.
  if (++thread.empty_peeks == 2) thread.peeking_since = Clock::now();
  if (thread.empty_peeks < kPeeksBeforeRest) return;
  const auto passed = Clock::now() - thread.peeking_since;
  if (passed > (thread.rests == 0 ? kFastPeeks : kFastPeek)) {
    thread.empty_peeks = thread.rests = 0;
    return;
  }
  const uint32_t rest = std::min(kLongestRest, 1u << std::min(thread.rests, 4u));
  if (++thread.rests > kMostRestsInTests && IsClockStopped() && !CanOthersPost()) EndStall(thread);
  WaitForWork(thread, heard, wanted, rest);
  thread.peeking_since = Clock::now();
}

}  // namespace

void NoteWorkDone() {
  if (ThreadState* thread = CurrentThreadOrNull()) thread->empty_peeks = thread->rests = 0;
}

bool PeekMessageW(Message& message, Handle window, uint32_t first, uint32_t last, uint32_t flags) {
  ThreadState& thread = CurrentThread();
  const Wanted wanted{window, first, last};
  const uint32_t heard = thread.doorbell.Rings();
  const bool remove = flags & PM_REMOVE;
  if (TakeMessage(thread, wanted, message, remove)) return true;
  if (remove) RestFromPeeking(thread, heard, wanted);
  return false;
}

bool GetMessageW(Message& message, Handle window, uint32_t first, uint32_t last) {
  ThreadState& thread = CurrentThread();
  Wanted wanted{window, first, last};
  wanted.always_quits = true;
  for (;;) {
    const uint32_t heard = thread.doorbell.Rings();
    if (TakeMessage(thread, wanted, message, true)) return message.message != WM_QUIT;
    if (window && !FindOwnWindow(window)) {
      message = {};
      return false;
    }
    WaitForWork(thread, heard, wanted, Doorbell::kNoLimit);
  }
}

int64_t DispatchMessageW(const Message& message) {
  KeepMemoryReserve();
  WindowPin window(message.window);
  if (!window) return 0;
  const uint32_t begun = window->paints_begun;
  const int64_t answer = CallWindow(*window, message, true);
  if (message.message == WM_PAINT) FinishPaint(*window, begun);
  return answer;
}

uint32_t GetMessagePos() {
  const ThreadState* thread = CurrentThreadOrNull();
  return thread ? MakeLong(thread->last_place.x, thread->last_place.y) : 0;
}

bool RunModalLoop(const std::function<bool()>& is_over, const std::function<bool(Message&)>& take) {
  ThreadState& thread = CurrentThread();
  Wanted wanted;
  wanted.only_with_window = wanted.always_quits = true;
  while (!is_over()) {
    Message message;
    const uint32_t heard = thread.doorbell.Rings();
    if (!TakeMessage(thread, wanted, message, true)) {
      if (!is_over()) WaitForWork(thread, heard, wanted, Doorbell::kNoLimit, is_over);
    } else if (message.message == WM_QUIT) {
      PostQuitMessage(static_cast<int32_t>(message.wparam));
      return false;
    } else if (!take || !take(message)) {
      TranslateMessage(message);
      DispatchMessageW(message);
    }
  }
  return true;
}

}  // namespace platform
