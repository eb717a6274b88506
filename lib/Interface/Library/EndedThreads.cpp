//===- EndedThreads.cpp - Functions of the C library that a thread leaves -===//
//
// An application's signal handler may end the thread that it interrupts, and
// tells an abort of ours from its own by nothing. The linker sends all calls of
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

/// For __DATE__ and __TIME__. It has a lock, which the application needs, too.
extern "C" tm *__real_localtime(const time_t *Time);
extern "C" tm *__wrap_localtime(const time_t *Time) {
  const sys::SignalsLater Later;
  return __real_localtime(Time);
}
