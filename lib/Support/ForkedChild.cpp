//===- ForkedChild.cpp - Children that do a part of the work --------------===//

#include "Support/ForkedChild.h"
#include "Support/CLibrary.h"
#include "Support/FaultHandler.h"
#include "Support/RequestStack.h"
#include "llvm/Support/Errno.h"
#include <atomic>
#include <csignal>
#include <ctime>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace llvm;

extern "C" void __cxa_finalize(void *Library);
extern "C" void *__dso_handle __attribute__((visibility("hidden")));

static sys::ForkHandlers *Latest = nullptr;

static void call(void (*const sys::ForkHandlers::*Handler)()) {
  for (const sys::ForkHandlers *H = Latest; H; H = H->Earlier)
    if (H->*Handler)
      (H->*Handler)();
}

/// Threads in the functions below.
static std::atomic<int> NumForking{0};
static std::atomic<bool> HasForked{false};

static void beginFork() {
  ++NumForking;
  HasForked = true;
  call(&sys::ForkHandlers::Before);
  --NumForking;
}

static void endFork() {
  ++NumForking;
  call(&sys::ForkHandlers::InParent);
  --NumForking;
}

static void endForkInChild() {
  call(&sys::ForkHandlers::InChild);
  NumForking = 0;
  HasForked = false;
}

void sys::addForkHandlers(ForkHandlers &Handlers) {
  if (!Latest)
    pthread_atfork(beginFork, endFork, endForkInChild);
  Handlers.Earlier = Latest;
  Latest = &Handlers;
}

/// Until no thread has been in one for so long.
static void awaitForks(unsigned QuietMilliseconds) {
  constexpr unsigned MostMilliseconds = 1000;
  unsigned Quiet = 0;
  for (unsigned Milliseconds = 0; Milliseconds != MostMilliseconds;
       ++Milliseconds) {
    Quiet = NumForking > 0 ? 0 : Quiet + 1;
    if (Quiet > QuietMilliseconds)
      return;
    ::poll(nullptr, 0, 1);
  }
}

void sys::removeForkHandlers() {
  // Some C libraries end the process if the last handler goes while it runs.
  awaitForks(0);
  __cxa_finalize(&__dso_handle);
  // Threads may still be on their way there, or back.
  if (HasForked)
    awaitForks(60);
}

static void beginChild(pid_t Parent) {
  call(&sys::ForkHandlers::InChild);
  sys::FaultHandler::letFaultsEndProcess();
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  // It may have ended already; 0 is one outside the child's namespace.
  const pid_t Present = ::getppid();
  if (Present && Present != Parent)
    _exit(0);
}

/// No other child gets a copy of this one's end of the pipe, which would hold
/// it open. Requests may still run while the process exits.
[[clang::no_destroy]] static std::mutex Starting;

__attribute__((constructor)) static void renewLockInChildren() {
  sys::renewInChildren<Starting>();
}

sys::ForkedChild sys::ForkedChild::start(const SignalsLater &) {
  std::unique_lock<std::mutex> Lock(Starting);
  int Ends[2];
  if (::pipe2(Ends, O_CLOEXEC))
    return {};
  const pid_t Parent = ::getpid();
  call(&ForkHandlers::Before);
  // Without a signal, wait() of the application is for its own children alone.
  // Some emulators have no such child.
  pid_t Child = copyProcess(0);
  if (Child < 0)
    Child = copyProcess(SIGCHLD);
  if (!Child) {
    beginChild(Parent);
    Lock.release(); // The child has a new one.
    ::close(Ends[0]);
    return {0, Ends[1]};
  }
  call(&ForkHandlers::InParent);
  ::close(Ends[1]);
  return {Child, Ends[0]};
}

/// What it has used of the processor, in nanoseconds.
static uint64_t getTimeOf(pid_t Child) {
  clockid_t Clock;
  timespec Time;
  if (clock_getcpuclockid(Child, &Clock) || clock_gettime(Clock, &Time))
    return 0;
  return uint64_t(Time.tv_sec) * 1000000000 + Time.tv_nsec;
}

sys::ForkedChild::Reply
sys::ForkedChild::awaitReply(Optional<unsigned> Milliseconds) const {
  constexpr unsigned LongestStep = 100, MostIdleSteps = 50;
  uint64_t Time = 0;
  for (unsigned IdleSteps = 0; IdleSteps != MostIdleSteps;) {
    const unsigned Step =
        std::min(Milliseconds.getValueOr(LongestStep), LongestStep);
    pollfd Poll = {Report, POLLIN, 0};
    // Whoever reads sees an error.
    if (RetryAfterSignal(-1, ::poll, &Poll, 1, int(Step)))
      return IsThere;
    // If the request's caller has ended, nobody needs the reply any more.
    if ((Milliseconds && !(*Milliseconds -= Step)) ||
        !PresentStack.hasRoomToAllocate())
      return IsLate;
    const uint64_t Before = std::exchange(Time, getTimeOf(Id));
    IdleSteps = Time == Before ? IdleSteps + 1 : 0;
  }
  return NeverComes;
}

int sys::ForkedChild::awaitEnd() const {
  int Status = 0;
  RetryAfterSignal(-1, ::waitpid, Id, &Status, __WALL);
  return Status;
}

void sys::ForkedChild::end() const {
  ::kill(Id, SIGKILL);
  awaitEnd();
}
