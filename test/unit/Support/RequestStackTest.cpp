#include "Support/RequestStack.h"
#include "Support/Recovery.h"
#include "Support/RequestThread.h"
#include "gtest/gtest.h"
#include <atomic>
#include <csignal>
#include <filesystem>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace llvm;

TEST(RequestStack, WorkThatOutgrowsTheCallersBeginsAnew) {
  unsigned NumRuns = 0;
  std::string Ends;
  EXPECT_TRUE(sys::runOnSmallRequestStack([&] {
    ++NumRuns;
    Ends += sys::runRecoverable(sys::leaveSmallStack) ? "good " : "outgrown ";
  }));
  EXPECT_EQ(NumRuns, 2u);
  EXPECT_EQ(Ends, "outgrown good ");
}

/// A process may have as many threads as it is allowed, or no memory for more.
TEST(RequestStack, WorkNeedsNoOtherThread) {
  const auto Run = [] {
    const rlimit None{0, 0};
    setrlimit(RLIMIT_AS, &None);
    bool HasRun = false;
    const bool Result = sys::runOnRequestStack([&] { HasRun = true; });
    _exit(Result && HasRun ? 0 : 1);
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// They have no thread but one, and the C library calls no handlers for them.
TEST(RequestStack, WorkRunsInChildrenOfTheBareSystemCall) {
  EXPECT_TRUE(sys::runOnRequestStack([] {}));
  const pid_t Child = syscall(SYS_clone, SIGCHLD, 0, 0, 0, 0);
  if (!Child) {
    alarm(60);
    const bool HasRun = sys::runOnRequestStack([] {});
    sys::releaseRequestStacks();
    _exit(HasRun ? 0 : 1);
  }
  int Status = -1;
  waitpid(Child, &Status, 0);
  EXPECT_EQ(Status, 0);
}

/// A signal handler may begin a request in the middle of another one, and fork.
/// The child doesn't have the thread that it waited for.
TEST(RequestStack, HandlersMayInterruptWork) {
  static std::atomic<bool> IsInterrupted{false};
  static pid_t Child;
  const auto Before = std::signal(SIGUSR1, [](int) {
    EXPECT_TRUE(sys::runOnRequestStack([] {}));
    Child = fork();
    if (!Child)
      alarm(60);
    IsInterrupted = true;
  });
  EXPECT_TRUE(sys::runOnRequestStack([Self = pthread_self()] {
    pthread_kill(Self, SIGUSR1);
    while (!IsInterrupted)
      usleep(100);
  }));
  if (!Child)
    _exit(0);
  int Status = -1;
  waitpid(Child, &Status, 0);
  EXPECT_EQ(Status, 0);
  std::signal(SIGUSR1, Before);
}

/// A process lives until its last thread has ended, and main() may end by
/// pthread_exit().
TEST(RequestStack, WorkLeavesNoThreadBehind) {
  const auto CountThreads = [] {
    const std::filesystem::directory_iterator Threads("/proc/self/task");
    return std::distance(begin(Threads), end(Threads));
  };
  const auto Before = CountThreads();
  EXPECT_TRUE(sys::runOnRequestStack([] {}));
  // The system takes a moment.
  for (int Tries = 0; Tries != 1000 && CountThreads() != Before; ++Tries)
    usleep(1000);
  EXPECT_EQ(CountThreads(), Before);
}

/// A sandbox answers system calls in the handler of a signal. Where that is
/// blocked, the system ends the process.
TEST(RequestStack, SandboxesReachWork) {
  bool IsOpen = false;
  EXPECT_TRUE(sys::runOnRequestStack([&] {
    sigset_t Blocked;
    pthread_sigmask(SIG_SETMASK, nullptr, &Blocked);
    IsOpen = !sigismember(&Blocked, SIGSYS);
  }));
  EXPECT_TRUE(IsOpen);
}

/// Those for sound do, or they would wait for the disk.
TEST(RequestStack, ApplicationsMayLockTheirMemory) {
  const auto Run = [] {
    // Without the right to lock much, there is none.
    if (!mlockall(MCL_FUTURE))
      EXPECT_TRUE(sys::runOnRequestStack([] {}));
    rusage Usage;
    getrusage(RUSAGE_SELF, &Usage);
    _exit(Usage.ru_maxrss > 100 << 10);
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// On phones it decides which processors a thread gets.
TEST(RequestStack, WorkHasThePriorityOfItsCaller) {
  const auto GetDuringWork = [] {
    int Niceness = -1;
    EXPECT_TRUE(sys::runOnRequestStack(
        [&] { Niceness = getpriority(PRIO_PROCESS, 0); }));
    return Niceness;
  };
  const int Own = getpriority(PRIO_PROCESS, 0);
  EXPECT_EQ(GetDuringWork(), Own);
  std::thread([&] {
    setpriority(PRIO_PROCESS, 0, 19);
    EXPECT_EQ(GetDuringWork(), 19);
  }).join();
  EXPECT_EQ(GetDuringWork(), Own);
}
