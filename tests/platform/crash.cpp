/*
 * Tests how a process ends when it fails while an exception filter is set. Nearly every crash
 * happens in a forked child, which writes letters into a pipe as its filter and handlers run. The
 * parent reads them until the pipe closes and then takes the exit status, so a test can compare
 * both the order of events and the way the process ended.
 */
#include "platform/crash.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "platform/sanitizers.h"
#include "platform/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/reset_all.h"
#include "zqkrnl/wutcrash.h"

namespace platform {
namespace {

// Reading end first, then the writing end. They are global because filters and signal handlers
// can't capture anything, and EndingOf opens a new pipe for each child.
int pipe_ends[2];

// Sends a letter to the test, by which the crash filter and a host's handler tell in which order they ran.
void Say(char letter) { (void)!write(pipe_ends[1], &letter, 1); }

struct Ending {
  std::string said;
  int signal = 0;  // the signal that ended the process, or 0
  int exit_code = -1;
  std::chrono::milliseconds time;
};

// Runs a failing function in a process of its own. A process that hangs is ended after 20 seconds.
Ending EndingOf(void (*function)()) {
  if (pipe(pipe_ends) != 0) std::abort();
  auto start = std::chrono::steady_clock::now();
  pid_t child = fork();
  if (child == 0) {
    // Keeps the intended crashes from leaving core files.
    rlimit no_core{0, 0};
    setrlimit(RLIMIT_CORE, &no_core);
    // A sanitizer may have set handlers of its own.
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) signal(fault, SIG_DFL);
    alarm(20);
    function();
    // The child must not return into the test program, whose remaining tests it would otherwise
    // run a second time.
    _exit(0);
  }
  // The parent has to close its own writing end, or read would wait forever after the child has
  // ended.
  close(pipe_ends[1]);
  Ending ending;
  for (char letter; read(pipe_ends[0], &letter, 1) == 1;) ending.said += letter;
  close(pipe_ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  if (WIFSIGNALED(status)) ending.signal = WTERMSIG(status);
  if (WIFEXITED(status)) ending.exit_code = WEXITSTATUS(status);
  ending.time =
      std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
  return ending;
}

// Volatile, so that the compiler can't see that the address is invalid and drop the write.
volatile uintptr_t nowhere = 16;

[[gnu::noinline]] void Fail() { *reinterpret_cast<volatile int*>(nowhere) = 1; }

int32_t SayFilter(const ExceptionInformation& information) {
  // The letter 'a' also proves that the filter got the right address. Any other failure gives 'f'.
  Say(information.code == SIGSEGV && information.address == reinterpret_cast<void*>(nowhere) ? 'a' : 'f');
  return 0;
}

void HostHandler(int) {
  Say('h');
  _exit(7);
}

// Each level takes at least 4000 bytes. The volatile array and the addition after the call keep
// the compiler from making a loop of it.
[[gnu::noinline]] int FillStack(int levels) {
  volatile int here[1000];
  here[0] = levels;
  return levels == 0 ? 0 : FillStack(levels - 1) + here[0];
}

TEST(Crash, TheFilterRunsAndTheProcessThenEndsAsWithoutIt) {
  struct {
    void (*fail)();
    int signal;
    const char* said;
  } rows[] = {
      {Fail, SIGSEGV, "a"},
      {[] { std::abort(); }, SIGABRT, "f"},
      {[] { raise(SIGFPE); }, SIGFPE, "f"},
      {[] { __builtin_trap(); }, SIGILL, "f"},
  };
  // Static, because only a lambda without captures converts to the plain function pointer that
  // EndingOf takes. The child inherits the value through fork.
  static void (*fail)();
  for (const auto& row : rows) {
    fail = row.fail;
    Ending ending = EndingOf([] {
      SetUnhandledExceptionFilter(SayFilter);
      fail();
    });
    EXPECT_EQ(ending.said, row.said);
    EXPECT_EQ(ending.signal, row.signal);
  }
}

TEST(Crash, AHostsOwnHandlerGetsTheFaultAfterTheFilter) {
  Ending ending = EndingOf([] {
    signal(SIGSEGV, HostHandler);
    SetUnhandledExceptionFilter(SayFilter);
    Fail();
  });
  EXPECT_EQ(ending.said, "ah");
  EXPECT_EQ(ending.exit_code, 7);
}

TEST(Crash, ACrashInsideTheFilterStillEndsTheProcess) {
  Ending ending = EndingOf([] {
    SetUnhandledExceptionFilter([](const ExceptionInformation&) {
      Say('f');
      Fail();
      Say('x');
      return 0;
    });
    Fail();
  });
  // A second 'f' would mean that the filter was entered again, and an 'x' that it went on after
  // its own fault.
  EXPECT_EQ(ending.said, "f");
  EXPECT_EQ(ending.signal, SIGSEGV);
}

TEST(Crash, AnAbortInsideTheFilterStillEndsTheProcess) {
  Ending ending = EndingOf([] {
    SetUnhandledExceptionFilter([](const ExceptionInformation&) -> int32_t { std::abort(); });
    Fail();
  });
  EXPECT_EQ(ending.signal, SIGABRT);
}

TEST(Crash, AFilterThatComesToNoEndIsStopped) {
#ifdef ZQ_THREAD_SANITIZER
  GTEST_SKIP() << "this sanitizer keeps the timer's signal back until the handler ends";
#endif
  for (bool host_goes_on : {false, true}) {
    static bool with_handler;
    with_handler = host_goes_on;
    Ending ending = EndingOf([] {
      if (with_handler) signal(SIGSEGV, [](int) { Say('h'); });
      SetFilterTimeLimit(100);
      SetUnhandledExceptionFilter([](const ExceptionInformation&) -> int32_t {
        for (;;) pause();
      });
      Fail();
    });
    // A host's handler still gets its turn after the filter was stopped. It returns here, and the
    // fault must end the process all the same.
    EXPECT_EQ(ending.said, with_handler ? "h" : "");
    EXPECT_EQ(ending.signal, SIGSEGV);
    EXPECT_GE(ending.time.count(), 100);
    EXPECT_LT(ending.time.count(), 5000);
  }
}

TEST(Crash, TheFilterRunsAfterAStackOverflowOfAThreadThatStartedADataInstance) {
  Ending ending = EndingOf([] {
    WutSetMiniDumpModeV(0);  // so that the start leaves the test's filter in place
    SetUnhandledExceptionFilter(SayFilter);
    std::thread([] {
      DataInstance instance;
      // No handler can run on a stack that is full, so the letter arrives only if this thread has
      // a separate signal stack.
      FillStack(1'000'000'000);
    }).join();
  });
  // The fault lies at an address in the stack, not at nowhere, hence 'f'.
  EXPECT_EQ(ending.said, "f");
  EXPECT_EQ(ending.signal, SIGSEGV);
}

TEST(Crash, WhenTwoThreadsFailOneFilterRunsToItsEnd) {
  static std::atomic<bool> is_in_filter;
  Ending ending = EndingOf([] {
    SetUnhandledExceptionFilter([](const ExceptionInformation&) {
      Say('f');
      is_in_filter = true;
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      Say('e');
      return 0;
    });
    // Waits until the first thread is inside the filter, whose sleep leaves time for the second
    // fault. "fe" then shows that this fault neither ran the filter again nor ended the process
    // early.
    std::thread second([] {
      while (!is_in_filter) std::this_thread::yield();
      Fail();
    });
    Fail();
    second.join();
  });
  EXPECT_EQ(ending.said, "fe");
  EXPECT_EQ(ending.signal, SIGSEGV);
}

TEST(Crash, RemovingTheFilterBringsTheFormerActionBackUnlessTheHostHasSetAnother) {
  Ending ending = EndingOf([] {
    signal(SIGSEGV, HostHandler);
    SetUnhandledExceptionFilter(SayFilter);
    SetUnhandledExceptionFilter(nullptr);
    Fail();
  });
  EXPECT_EQ(ending.said, "h");

  ending = EndingOf([] {
    SetUnhandledExceptionFilter(SayFilter);
    // Set after the filter, so removing the filter must leave this handler alone and not put back
    // the action from before.
    signal(SIGSEGV, HostHandler);
    SetUnhandledExceptionFilter(nullptr);
    Fail();
  });
  EXPECT_EQ(ending.said, "h");
}

// Runs in the test process itself, so ResetAll has to take the filter away again.
TEST(Crash, FaultInformationIsThereWithoutAFault) {
  EXPECT_EQ(SetUnhandledExceptionFilter(SayFilter), nullptr);
  EXPECT_EQ(InstalledExceptionFilter(), SayFilter);
  uint32_t code = 0;
  WithFaultInformation([&](const ExceptionInformation& information) {
    code = information.code;
    EXPECT_NE(information.context, nullptr);
  });
  EXPECT_EQ(code, SIGSEGV);
  ResetAll();
  EXPECT_EQ(InstalledExceptionFilter(), nullptr);
}

}  // namespace
}  // namespace platform
