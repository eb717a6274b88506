//===- EndedThreads.cpp - Functions of the C library that a thread leaves -===//
//
// An application's signal handler may end the thread that it interrupts, and
// tells an abort of ours from its own by nothing. The linker sends all calls of
// these functions here.
//
//===----------------------------------------------------------------------===//

#include "Support/FaultHandler.h"
#include "Support/ForkedChild.h"
#include <ctime>
#include <mutex>

using namespace llvm;

extern "C" [[noreturn]] void __real_abort();
extern "C" [[noreturn]] void __wrap_abort() {
  sys::FaultHandler::endAbortedRequest();
  __real_abort();
}

namespace {
/// A quarter of an hour: only minutes and seconds change in it, wherever the
/// application runs.
struct Quarter {
  static constexpr time_t Length = 900;

  std::mutex Lock; ///< no signal comes while a thread has it
  time_t Start = -1;
  tm Local = {};
};
} // namespace

[[clang::no_destroy]] static Quarter Present;

__attribute__((constructor)) static void renewQuarterInChildren() {
  sys::renewInChildren<Present>();
}

/// For __DATE__ and __TIME__. The C library's function has a lock. A thread
/// that ended in there would leave it closed; and without signals, one could
/// wait for another that a collector of garbage has stopped. So it's rarely
/// called. Nor does the application find its own result changed.
extern "C" tm *__wrap_localtime(const time_t *Time) {
  static __thread tm Result;
  const time_t Behind = *Time % Quarter::Length, Start = *Time - Behind;
  const sys::SignalsLater Later;
  const std::lock_guard<std::mutex> Guard(Present.Lock);
  if (std::exchange(Present.Start, Start) != Start)
    localtime_r(&Start, &Present.Local);
  Result = Present.Local;
  Result.tm_min += Behind / 60;
  Result.tm_sec += Behind % 60;
  return &Result;
}
