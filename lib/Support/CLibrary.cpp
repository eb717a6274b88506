//===- CLibrary.cpp - C libraries other than Android's --------------------===//

#ifndef __BIONIC__

#include "Support/CLibrary.h"
#include <execinfo.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace llvm;

bool sys::canFindStack() { return true; }

/// The C library loads the one that unwinds stacks when it first needs it,
/// which is also here.
void sys::loadEndOfThreads() {
  void *Place;
  ::backtrace(&Place, 1);
}

pid_t sys::copyProcess(int Signal) {
  return ::syscall(SYS_clone, Signal, nullptr, nullptr, nullptr, nullptr);
}

sys::CancellingLater::CancellingLater() {
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &Previous);
}
sys::CancellingLater::~CancellingLater() {
  pthread_setcancelstate(Previous, nullptr);
}

#endif // __BIONIC__
