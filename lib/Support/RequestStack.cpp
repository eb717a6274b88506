//===- RequestStack.cpp - Room for programs that nest deeply --------------===//

#include "Support/RequestStack.h"
#include "Support/FaultHandler.h"
#include "Support/RequestHeap.h"
#include "Support/Spares.h"
#include <csignal>
#include <pthread.h>
#include <sys/mman.h>

using namespace llvm;

/// No function of the compiler steps over it unseen.
static constexpr size_t GuardSize = size_t(1) << 20;

__thread uintptr_t sys::RequestStackEnd = 0;

static void *runWork(void *Work) {
  const sys::RequestHeapScope Heap;
  sys::RequestStackEnd =
      reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) -
      (sys::RequestStackSize - GuardSize);
  sys::FaultHandler Handler;
  (*static_cast<function_ref<void()> *>(Work))();
  return nullptr;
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

namespace {
class Stack {
public:
  Stack()
      : Start(mmap(nullptr, sys::RequestStackSize, PROT_READ | PROT_WRITE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)) {
    if (exists())
      mprotect(Start, GuardSize, PROT_NONE);
  }
  ~Stack() {
    if (exists())
      munmap(Start, sys::RequestStackSize);
  }
  Stack(const Stack &) = delete;
  Stack &operator=(const Stack &) = delete;

  bool exists() const { return Start != MAP_FAILED; }
  bool startThread(pthread_t &Thread, function_ref<void()> &Work) const;
  /// Gives back what only a deep program has used.
  void shrink() const {
    madvise(static_cast<char *>(Start) + GuardSize,
            sys::RequestStackSize - GuardSize - KeptSize, MADV_DONTNEED);
  }

private:
  static constexpr size_t KeptSize = size_t(1) << 20;
  void *const Start;
};
} // namespace

bool Stack::startThread(pthread_t &Thread, function_ref<void()> &Work) const {
  pthread_attr_t Attributes;
  pthread_attr_init(&Attributes);
  pthread_attr_setstack(&Attributes, Start, sys::RequestStackSize);
  const bool Started =
      pthread_create(&Thread, &Attributes, runWork, &Work) == 0;
  pthread_attr_destroy(&Attributes);
  return Started;
}

/// Mapping a stack anew and giving back its pages, of which every processor
/// must be told, would take a quarter of a small request.
static Spares<Stack, 8> FreeStacks;

void sys::releaseRequestStacks() { FreeStacks.clear(); }

void sys::runOnRequestStack(function_ref<void()> Work) {
  if (sys::RequestStackEnd)
    return Work();
  CallerState Caller;
  std::unique_ptr<Stack> Room = FreeStacks.take();
  if (!Room)
    Room = std::make_unique<Stack>();
  pthread_t Thread;
  const bool Started = Room->exists() && Room->startThread(Thread, Work);
  Caller.restoreSignals();
  if (!Started)
    return Work();
  pthread_join(Thread, nullptr);
  Room->shrink();
  FreeStacks.keep(std::move(Room));
}
