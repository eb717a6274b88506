//===- ThreadEnd.h - Threads that end inside the library --------*- C++ -*-===//
//
// A signal handler of the application may end the thread that it interrupts:
// Android has no pthread_cancel(), so that timeouts call pthread_exit() there.
// What such a thread has taken in here, others would wait for in vain.
//
// So signals wait while a thread has a lock, or is about to take or to leave
// something. Where they may come, somebody gives back what the thread has,
// should it end.
//
// That must be short: collectors of garbage stop threads by signals, and wait
// for each. Meanwhile nobody waits for another thread. Only the C library has
// locks, such as that of the process's allocator, which a stopped thread may
// have. Who needs one lets a collector's signals come.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_THREADEND_H
#define KCLC_SUPPORT_THREADEND_H

#include "llvm/ADT/STLExtras.h"
#include <csignal>

namespace llvm {
namespace sys {

/// What crashes raise. Where such a signal is blocked, a crash ends the
/// process.
constexpr int FaultSignals[] = {SIGSEGV, SIGBUS,  SIGILL,
                                SIGFPE,  SIGABRT, SIGTRAP};

/// While one lives, no signal interrupts the calling thread, nor those threads
/// and processes that it starts: but for faults of its own, and the one in
/// whose handler a sandbox answers the thread's own system calls.
class SignalsLater {
public:
  SignalsLater();
  ~SignalsLater() { pthread_sigmask(SIG_SETMASK, &Before, nullptr); }
  SignalsLater(const SignalsLater &) = delete;
  SignalsLater &operator=(const SignalsLater &) = delete;

  /// Lets all signals come but for those in \p Blocked. If one of them ends the
  /// thread, \p GiveBack runs in place of all that would follow.
  void allowDuring(const sigset_t &Blocked, function_ref<void()> Work,
                   function_ref<void()> GiveBack) const;

  const sigset_t &getBlockedBefore() const { return Before; }

private:
  sigset_t Before;
};

/// While one lives, the signals by which a collector stops threads may come in
/// here, unless the application has blocked them.
class PossibleStops {
public:
  /// Looks which ones the process has, which is slower, if \p IsNew.
  explicit PossibleStops(bool IsNew);
  ~PossibleStops();
  PossibleStops(const PossibleStops &) = delete;
  PossibleStops &operator=(const PossibleStops &) = delete;

private:
  const uint64_t Outer;
};

/// Around calls of the C library that may need a lock of its own: only such
/// signals come.
class OnlyStops : SignalsLater {
public:
  OnlyStops();
  ~OnlyStops();
};

/// Looks which signals the process has for that. The application may change it.
void lookForStops();
/// Whether the calling thread lets \p Signal come as one of them.
bool isStop(int Signal);

/// If a signal handler ends the thread in \p Work, \p GiveBack runs in place of
/// all that would follow: without signals, and while the callers' stack frames
/// are whole. Those of \p Work may be gone.
void runUntilThreadEnds(function_ref<void()> Work,
                        function_ref<void()> GiveBack);

/// Whether the calling thread runs such a function. It may have been about to
/// free anything, and must not do that twice.
bool isThreadEnding();

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_THREADEND_H
