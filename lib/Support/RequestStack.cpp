//===- RequestStack.cpp - Room for programs that nest deeply --------------===//

#include "Support/RequestStack.h"
#include "Support/FaultHandler.h"
#include "Support/RequestHeap.h"
#include "Support/Spares.h"
#include <pthread.h>
#include <sys/mman.h>
#include <ucontext.h>
#if __has_feature(address_sanitizer)
#include <sanitizer/common_interface_defs.h>
#endif

using namespace llvm;

/// No function of the compiler steps over it unseen.
static constexpr size_t GuardSize = size_t(1) << 20;

__thread uintptr_t sys::RequestStackEnd = 0;

namespace {
/// A cancelled thread would leave a request that nobody ends.
class CancellingLater {
#ifdef PTHREAD_CANCEL_DISABLE
public:
  CancellingLater() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &Previous);
  }
  ~CancellingLater() { pthread_setcancelstate(Previous, nullptr); }

private:
  int Previous = 0;
#endif
};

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
  void run(function_ref<void()> Work) const;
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

/// The first function on a request's stack. It gets the address of the work in
/// two parts.
static void runWork(unsigned High, unsigned Low) {
#if __has_feature(address_sanitizer)
  const void *CallersStack;
  size_t CallersSize;
  __sanitizer_finish_switch_fiber(nullptr, &CallersStack, &CallersSize);
#endif
  {
    const sys::RequestHeapScope Heap;
    const sys::FaultHandler Handler;
    (*reinterpret_cast<function_ref<void()> *>(
        uintptr_t(uint64_t(High) << 32 | Low)))();
  }
#if __has_feature(address_sanitizer)
  __sanitizer_start_switch_fiber(nullptr, CallersStack, CallersSize);
#endif
}

void Stack::run(function_ref<void()> Work) const {
  ucontext_t Caller, Request;
  getcontext(&Request);
  Request.uc_stack.ss_sp = Start;
  Request.uc_stack.ss_size = sys::RequestStackSize;
  Request.uc_link = &Caller;
  const uint64_t Address = reinterpret_cast<uintptr_t>(&Work);
  makecontext(&Request, reinterpret_cast<void (*)()>(runWork), 2,
              unsigned(Address >> 32), unsigned(Address));
  sys::RequestStackEnd = reinterpret_cast<uintptr_t>(Start) + GuardSize;
#if __has_feature(address_sanitizer)
  void *CallersFrames;
  __sanitizer_start_switch_fiber(&CallersFrames, Start, sys::RequestStackSize);
#endif
  swapcontext(&Caller, &Request);
#if __has_feature(address_sanitizer)
  __sanitizer_finish_switch_fiber(CallersFrames, nullptr, nullptr);
#endif
  sys::RequestStackEnd = 0;
}

/// Mapping a stack anew and giving back its pages, of which every processor
/// must be told, would take a quarter of a small request.
static Spares<Stack, 8> FreeStacks;

void sys::releaseRequestStacks() { FreeStacks.clear(); }

void sys::runOnRequestStack(function_ref<void()> Work) {
  if (sys::RequestStackEnd)
    return Work();
  const CancellingLater Uncancelled;
  std::unique_ptr<Stack> Room = FreeStacks.take();
  if (!Room)
    Room = std::make_unique<Stack>();
  if (!Room->exists()) {
    const sys::RequestHeapScope Heap;
    return Work();
  }
  Room->run(Work);
  Room->shrink();
  FreeStacks.keep(std::move(Room));
}
