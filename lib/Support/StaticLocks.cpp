//===- StaticLocks.cpp - Static variables that a jump leaves --------------===//

#include "Support/StaticLocks.h"
#include "Support/Recovery.h"
#include <cstdlib>

using namespace llvm;

/// The C++ runtimes declare it, each for a type of its own.
extern "C" void __cxa_guard_abort(uint64_t *Lock);

__thread sys::StaticLock *sys::LatestStaticLock = nullptr;

void sys::openStaticLocks() {
  const void *const Frame = Exceptions::get_currthrd_SETJMP_buf();
  while (LatestStaticLock && LatestStaticLock->Frame == Frame) {
    __cxa_guard_abort(LatestStaticLock->Lock);
    std::free(std::exchange(LatestStaticLock, LatestStaticLock->Outer));
  }
}
