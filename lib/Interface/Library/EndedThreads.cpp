//===- EndedThreads.cpp - Functions of the C library that a thread leaves -===//
//
// A signal handler of the application may end a thread in the middle of one.
// Nor can it tell an abort of ours from its own. The linker sends all calls of
// these functions here.
//
//===----------------------------------------------------------------------===//

#include "Support/FaultHandler.h"
#include <ctime>

using namespace llvm;

extern "C" [[noreturn]] void __real_abort();
extern "C" [[noreturn]] void __wrap_abort() {
  sys::FaultHandler::endAbortedRequest();
  __real_abort();
}

/// For __DATE__ and __TIME__. The C library's function has a lock, which a
/// thread that ended in there would leave closed. Nor does the application find
/// its own result changed.
extern "C" tm *__wrap_localtime(const time_t *Time) {
  static __thread tm Result;
  const sys::OnlyStops Later;
  return localtime_r(Time, &Result);
}
