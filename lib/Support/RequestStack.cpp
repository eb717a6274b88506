//===- RequestStack.cpp - Room for programs that nest deeply --------------===//

#include "Support/RequestStack.h"
#include "Support/FaultHandler.h"
#include <csignal>
#include <cstdint>
#include <limits>
#include <pthread.h>

using namespace llvm;

/// No function of the compiler steps over it unseen.
static constexpr size_t GuardSize = size_t(1) << 20;

/// The end of this thread's stack; 0 when it is not a request's.
static thread_local uintptr_t StackEnd = 0;

static uintptr_t getStackPointer() {
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
}

static void *runWork(void *Work) {
  StackEnd = getStackPointer() - (sys::RequestStackSize - GuardSize);
  sys::FaultHandler Handler;
  (*static_cast<function_ref<void()> *>(Work))();
  return nullptr;
}

size_t sys::getFreeRequestStack() {
  const uintptr_t Now = getStackPointer();
  return !StackEnd        ? std::numeric_limits<size_t>::max()
         : Now > StackEnd ? Now - StackEnd
                          : 0;
}

namespace {
/// What the new thread must inherit and the caller must not notice.
class CallerState {
public:
  CallerState() {
    // The application's handlers run on its own threads, but for faults.
    sigset_t Handled;
    sigfillset(&Handled);
    for (int Signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP})
      sigdelset(&Handled, Signal);
    pthread_sigmask(SIG_BLOCK, &Handled, &Signals);
#ifdef PTHREAD_CANCEL_DISABLE
    // The request uses the caller's memory until it ends.
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &Cancelling);
#endif
  }
  void restoreSignals() { pthread_sigmask(SIG_SETMASK, &Signals, nullptr); }
  ~CallerState() {
#ifdef PTHREAD_CANCEL_DISABLE
    pthread_setcancelstate(Cancelling, nullptr);
#endif
  }

private:
  sigset_t Signals;
  int Cancelling = 0;
};
} // namespace

void sys::runOnRequestStack(function_ref<void()> Work) {
  if (StackEnd)
    return Work();
  CallerState Caller;
  pthread_attr_t Attributes;
  pthread_attr_init(&Attributes);
  pthread_attr_setstacksize(&Attributes, RequestStackSize);
  pthread_attr_setguardsize(&Attributes, GuardSize);
  pthread_t Thread;
  const bool Started =
      pthread_create(&Thread, &Attributes, runWork, &Work) == 0;
  pthread_attr_destroy(&Attributes);
  Caller.restoreSignals();
  if (Started)
    pthread_join(Thread, nullptr);
  else
    Work();
}
