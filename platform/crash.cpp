// A fault arrives as a signal on the failing thread:
//
//   first fault      the filter runs, then the former actions are back and the fault is repeated
//   fault inside it  the former actions at once
//   time is up       the timer sends the same signal again, which counts as a fault inside the filter
//   other threads    wait for the end of the first, at most as long as the filter may take
//
// A failing instruction fails again by itself when the handler returns. What was sent (an abort, the timer)
// is raised again.
#include "platform/crash.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <time.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

#include "platform/test_hooks.h"
#include "platform/threads.h"

namespace platform {
namespace {

struct FaultSignal {
  int number;
  struct sigaction former;
};
FaultSignal fault_signals[] = {{SIGSEGV, {}}, {SIGBUS, {}}, {SIGFPE, {}}, {SIGILL, {}}, {SIGABRT, {}}};

constexpr uint32_t kTimeLimit = 10'000;

std::mutex install_lock;
std::atomic<ExceptionFilter> installed_filter = nullptr;
std::atomic<uint32_t> failing_thread = 0;
std::atomic<uint32_t> time_limit = kTimeLimit;

void HandleFault(int signal, siginfo_t* information, void* context);

bool IsOurs(const struct sigaction& action) {
  return action.sa_flags & SA_SIGINFO && action.sa_sigaction == HandleFault;
}

// Puts the former actions back, each only once: one of them may be a host's handler that calls ours again. A
// signal that was sent is raised again for them.
void HandOn(int signal, bool was_sent) {
  for (FaultSignal& fault : fault_signals) {
    sigaction(fault.number, &fault.former, nullptr);
    fault.former = {};
  }
  if (was_sent) raise(signal);
}

// Sends the signal to this thread when the time is up. It is made by system calls, since the C library's
// functions may allocate.
class Alarm {
 public:
  Alarm(int signal, uint32_t thread) {
    struct sigevent event {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = signal;
    event._sigev_un._tid = static_cast<pid_t>(thread);
    is_set_ = syscall(SYS_timer_create, CLOCK_MONOTONIC, &event, &timer_) == 0;
    uint32_t limit = time_limit;
    struct itimerspec when {};
    when.it_value = {limit / 1000, limit % 1000 * 1'000'000};
    if (is_set_) syscall(SYS_timer_settime, timer_, 0, &when, nullptr);
  }
  ~Alarm() {
    if (is_set_) syscall(SYS_timer_delete, timer_);
  }

 private:
  int timer_ = 0;
  bool is_set_;
};

// Waits for the thread that failed first, and returns whether it has handed its fault on.
bool HasOtherThreadEnded() {
  constexpr timespec kStep = {0, 10'000'000};
  for (uint32_t waited = 0; waited < time_limit && failing_thread; waited += 10) nanosleep(&kStep, nullptr);
  return !failing_thread;
}

void HandleFault(int signal, siginfo_t* information, void* context) {
  const bool was_sent = information->si_code <= 0;
  const auto thread = static_cast<uint32_t>(gettid());
  uint32_t first = 0;
  if (failing_thread.compare_exchange_strong(first, thread)) {
    Alarm alarm(signal, thread);
    ExceptionFilter filter = installed_filter;
    if (filter)
      filter({static_cast<uint32_t>(signal), was_sent ? nullptr : information->si_addr, GetCurrentThreadId(),
              context});
  } else if (first != thread && HasOtherThreadEnded()) {
    if (was_sent) raise(signal);  // the former actions are back already
    return;
  }
  HandOn(signal, was_sent);
  if (first == thread && was_sent) {
    // The host's handler has returned. Going on would resume a filter that never ends, so the process ends
    // here.
    ::signal(signal, SIG_DFL);
    raise(signal);
  }
  failing_thread = 0;
}

// A stack for signals, from the first call of PrepareFaultStack to the end of the thread.
class FaultStack {
 public:
  FaultStack() {
    sigaltstack(nullptr, &former_);
    if (!(former_.ss_flags & SS_DISABLE) && former_.ss_size >= kSize) return;
    void* memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return;
    stack_t own{memory, 0, kSize};
    if (sigaltstack(&own, nullptr) == 0)
      memory_ = memory;
    else
      munmap(memory, kSize);
  }
  ~FaultStack() {
    if (!memory_) return;
    sigaltstack(&former_, nullptr);
    munmap(memory_, kSize);
  }

 private:
  static constexpr size_t kSize = 256 * 1024;
  stack_t former_{};
  void* memory_ = nullptr;
};

}  // namespace

ExceptionFilter SetUnhandledExceptionFilter(ExceptionFilter filter) {
  if (filter) PrepareFaultStack();
  std::lock_guard guard(install_lock);
  for (FaultSignal& fault : fault_signals) {
    struct sigaction now, ours{};
    sigaction(fault.number, nullptr, &now);
    if (filter && !IsOurs(now)) {
      ours.sa_sigaction = HandleFault;
      ours.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;  // a fault inside the handler comes here, too
      fault.former = now;
      sigaction(fault.number, &ours, nullptr);
    } else if (!filter && IsOurs(now)) {  // a handler that the host has set since stays
      sigaction(fault.number, &fault.former, nullptr);
    }
  }
  return installed_filter.exchange(filter);
}

void PrepareFaultStack() { thread_local FaultStack stack; }

void WithFaultInformation(const std::function<void(const ExceptionInformation&)>& function) {
  ucontext_t context;
  getcontext(&context);
  function({SIGSEGV, nullptr, GetCurrentThreadId(), &context});
}

ExceptionFilter InstalledExceptionFilter() { return installed_filter; }

void SetFilterTimeLimit(uint32_t milliseconds) { time_limit = milliseconds; }

}  // namespace platform
