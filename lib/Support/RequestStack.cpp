//===- RequestStack.cpp - Room for programs that nest deeply --------------===//

#include "Support/RequestStack.h"
#include "Support/FaultHandler.h"
#include <atomic>
#include <csignal>
#include <cstdint>
#include <limits>
#include <pthread.h>
#include <sys/mman.h>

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

/// Stacks that requests have left behind. Mapping one anew and giving its pages
/// back would take a tenth of a small request. No lock guards them, since a
/// child process could inherit it closed.
static std::atomic<char *> FreeStacks[8];

/// What a stack may keep of its pages while nobody uses it.
static constexpr size_t KeptStack = size_t(1) << 20;

static char *takeStack() {
  for (std::atomic<char *> &Free : FreeStacks)
    if (char *Stack = Free.exchange(nullptr))
      return Stack;
  void *Stack = mmap(nullptr, sys::RequestStackSize, PROT_READ | PROT_WRITE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (Stack == MAP_FAILED)
    return nullptr;
  mprotect(Stack, GuardSize, PROT_NONE);
  return static_cast<char *>(Stack);
}

static void leaveStack(char *Stack) {
  madvise(Stack + GuardSize, sys::RequestStackSize - GuardSize - KeptStack,
          MADV_DONTNEED);
  for (std::atomic<char *> &Free : FreeStacks) {
    char *None = nullptr;
    if (Free.compare_exchange_strong(None, Stack))
      return;
  }
  munmap(Stack, sys::RequestStackSize);
}

void sys::releaseRequestStacks() {
  for (std::atomic<char *> &Free : FreeStacks)
    if (char *Stack = Free.exchange(nullptr))
      munmap(Stack, RequestStackSize);
}

static bool startThread(pthread_t &Thread, char *Stack,
                        function_ref<void()> &Work) {
  pthread_attr_t Attributes;
  pthread_attr_init(&Attributes);
  pthread_attr_setstack(&Attributes, Stack, sys::RequestStackSize);
  const bool Started =
      pthread_create(&Thread, &Attributes, runWork, &Work) == 0;
  pthread_attr_destroy(&Attributes);
  return Started;
}

void sys::runOnRequestStack(function_ref<void()> Work) {
  if (StackEnd)
    return Work();
  CallerState Caller;
  char *Stack = takeStack();
  pthread_t Thread;
  const bool Started = Stack && startThread(Thread, Stack, Work);
  Caller.restoreSignals();
  if (Started)
    pthread_join(Thread, nullptr);
  else
    Work();
  if (Stack)
    leaveStack(Stack);
}
