//===- ThreadEnd.cpp - Threads that end inside the library ----------------===//

#include "Support/ThreadEnd.h"
#include "llvm/Support/MathExtras.h"
#include <atomic>
#include <pthread.h>

using namespace llvm;

/// A bit for each signal.
static std::atomic<uint64_t> Stops{0};

/// Of these, what the calling thread had not blocked.
static __thread uint64_t Possible = 0;

/// Whether the handler for \p Signal stops threads. Nothing may interrupt it
/// meanwhile, and it returns: none that ends threads bothers to hold all other
/// signals back.
static bool stopsThreads(int Signal) {
  struct sigaction Action;
  return !sigaction(Signal, nullptr, &Action) && Action.sa_handler != SIG_DFL &&
         Action.sa_handler != SIG_IGN &&
         sigismember(&Action.sa_mask, SIGALRM) == 1 &&
         sigismember(&Action.sa_mask, SIGCHLD) == 1;
}

void sys::lookForStops() {
  uint64_t Found = 0;
  const auto Look = [&](int Signal) {
    Found |= uint64_t(stopsThreads(Signal)) << Signal;
  };
  // Collectors leave the others to the application.
  for (const int Signal : {SIGUSR1, SIGUSR2, SIGXCPU, SIGPWR})
    Look(Signal);
  for (int Signal = SIGRTMIN; Signal != SIGRTMIN + 8; ++Signal)
    Look(Signal);
  Stops = Found;
}

static uint64_t findPossible() {
  if (!Stops)
    return 0;
  sigset_t Blocked;
  pthread_sigmask(SIG_SETMASK, nullptr, &Blocked);
  uint64_t Found = Stops;
  for (uint64_t Rest = Found; Rest; Rest &= Rest - 1)
    if (sigismember(&Blocked, int(countTrailingZeros(Rest))))
      Found &= ~(Rest & -Rest);
  return Found;
}

/// The loader's thread needs memory for static variables.
__attribute__((constructor(101))) static void lookBeforeOthers() {
  sys::lookForStops();
  Possible = findPossible();
}

sys::PossibleStops::PossibleStops(bool IsNew) : Outer(Possible) {
  if (IsNew)
    lookForStops();
  Possible = findPossible();
}

sys::PossibleStops::~PossibleStops() { Possible = Outer; }

static __thread bool HasOnlyStops = false;

bool sys::isStop(int Signal) {
  return HasOnlyStops && Signal < 64 && Possible >> Signal & 1;
}

/// Whoever calls abort() opens SIGABRT by that.
static sigset_t getOthers() {
  sigset_t Signals;
  sigfillset(&Signals);
  sigdelset(&Signals, SIGSYS);
  for (const int Fault : sys::FaultSignals)
    if (Fault != SIGABRT)
      sigdelset(&Signals, Fault);
  return Signals;
}

sys::SignalsLater::SignalsLater() {
  const sigset_t Signals = getOthers();
  pthread_sigmask(SIG_BLOCK, &Signals, &Before);
}

sys::OnlyStops::OnlyStops() {
  if (!Possible)
    return;
  sigset_t Signals;
  sigemptyset(&Signals);
  for (uint64_t Rest = Possible; Rest; Rest &= Rest - 1)
    sigaddset(&Signals, int(countTrailingZeros(Rest)));
  pthread_sigmask(SIG_UNBLOCK, &Signals, nullptr);
  HasOnlyStops = true;
}

sys::OnlyStops::~OnlyStops() { HasOnlyStops = false; }

void sys::SignalsLater::allowDuring(const sigset_t &Blocked,
                                    function_ref<void()> Work,
                                    function_ref<void()> GiveBack) const {
  const auto Allow = [&] {
    sigset_t Later;
    pthread_sigmask(SIG_SETMASK, &Blocked, &Later);
    Work();
    pthread_sigmask(SIG_SETMASK, &Later, nullptr);
  };
  runUntilThreadEnds(Allow, GiveBack);
}

static __thread bool IsEnding = false;

bool sys::isThreadEnding() { return IsEnding; }

static void giveBack(void *Function) {
  const sys::SignalsLater Later;
  IsEnding = true;
  (*static_cast<function_ref<void()> *>(Function))();
  IsEnding = false;
}

void sys::runUntilThreadEnds(function_ref<void()> Work,
                             function_ref<void()> GiveBack) {
  pthread_cleanup_push(giveBack, &GiveBack);
  Work();
  pthread_cleanup_pop(/*execute=*/false);
}
