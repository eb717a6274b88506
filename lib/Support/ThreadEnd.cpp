//===- ThreadEnd.cpp - Threads that end inside the library ----------------===//

#include "Support/ThreadEnd.h"
#include <pthread.h>

using namespace llvm;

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
