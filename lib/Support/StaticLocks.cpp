//===- StaticLocks.cpp - Static variables that a jump leaves --------------===//

#include "Support/StaticLocks.h"
#include "Support/ForkedChild.h"
#include "Support/Recovery.h"
#include <array>
#include <atomic>
#include <cstdlib>

using namespace llvm;

/// The C++ runtimes declare it, each for a type of its own.
extern "C" void __cxa_guard_abort(uint64_t *Lock);

__thread sys::StaticLock *sys::LatestStaticLock = nullptr;

void sys::openStaticLocks() {
  const void *const Frame = Exceptions::get_currthrd_SETJMP_buf();
  while (LatestStaticLock && LatestStaticLock->Frame == Frame) {
    __cxa_guard_abort(LatestStaticLock->Lock);
    endStaticLock(LatestStaticLock->Lock);
    std::free(std::exchange(LatestStaticLock, LatestStaticLock->Outer));
  }
}

/// Of all threads, once for each. There are never many at a time. Only a forked
/// child looks for those of others: nothing else depends on the order.
static std::array<std::atomic<uint64_t *>, 64> PresentLocks;

static void changePlace(uint64_t *Old, uint64_t *New) {
  for (std::atomic<uint64_t *> &Place : PresentLocks) {
    uint64_t *Found = Old;
    if (Place.compare_exchange_strong(Found, New))
      return;
  }
}

void sys::beginStaticLock(uint64_t *Lock) { changePlace(nullptr, Lock); }

void sys::endStaticLock(uint64_t *Lock) { changePlace(Lock, nullptr); }

static bool isOfThisThread(const uint64_t *Lock) {
  const sys::StaticLock *Own = sys::LatestStaticLock;
  while (Own && Own->Lock != Lock)
    Own = Own->Outer;
  return Own;
}

static void openLocksOfOthers() {
  for (std::atomic<uint64_t *> &Place : PresentLocks) {
    uint64_t *const Lock = Place;
    if (!Lock || isOfThisThread(Lock))
      continue;
    // The first byte says whether the variable has its value.
    if (!*reinterpret_cast<const char *>(Lock))
      __cxa_guard_abort(Lock);
    Place = nullptr;
  }
}

__attribute__((constructor)) static void openLocksInChildren() {
  sys::atFork<openLocksOfOthers>();
}
