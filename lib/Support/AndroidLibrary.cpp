//===- AndroidLibrary.cpp - Android's C library ---------------------------===//

#ifdef __BIONIC__

#include "Support/CLibrary.h"
#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

using namespace llvm;

/// For the first thread, pthread_getattr_np() reads files, and ends the process
/// if it can't open one.
bool sys::canFindStack() {
  if (gettid() != getpid())
    return true;
  const int File = ::open("/proc/self/stat", O_RDONLY | O_CLOEXEC);
  if (File < 0)
    return false;
  ::close(File);
  return true;
}

/// It ends them by itself.
void sys::loadEndOfThreads() {}

/// The library keeps the numbers of process and thread. Behind a bare system
/// call, a child that aborts would end its parent.
pid_t sys::copyProcess(int Signal) {
  return ::clone(nullptr, nullptr, Signal, nullptr);
}

/// Nobody can.
sys::CancellingLater::CancellingLater() = default;
sys::CancellingLater::~CancellingLater() = default;

#endif // __BIONIC__
