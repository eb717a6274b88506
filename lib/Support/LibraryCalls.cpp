//===- LibraryCalls.cpp - Who is inside the library -----------------------===//

#include "Support/LibraryCalls.h"
#include <dlfcn.h>
#include <poll.h>
#include <pthread.h>

using namespace llvm;

std::atomic<int> sys::LibraryCall::NumPresent{0};

/// In milliseconds. Not for ever: somebody may have ended a thread inside its
/// call.
static constexpr unsigned LongestWait = 10000;

/// What a thread needs for its last instructions in here, behind the count.
static constexpr unsigned TimeToReturn = 5;

/// A child has none of its parent's other threads.
void sys::LibraryCall::forgetAll() { NumPresent = 0; }

__attribute__((constructor)) static void forgetCallsInChildren() {
  pthread_atfork(nullptr, nullptr, sys::LibraryCall::forgetAll);
}

bool sys::LibraryCall::awaitAll() {
  unsigned Milliseconds = 0;
  for (; NumPresent > 0 && Milliseconds < LongestWait; ++Milliseconds)
    poll(nullptr, 0, 1);
  if (Milliseconds)
    poll(nullptr, 0, TimeToReturn);
  return Milliseconds;
}

void sys::stayLoaded() {
  Dl_info Library;
  if (dladdr(&LongestWait, &Library))
    dlopen(Library.dli_fname, RTLD_NOW | RTLD_NOLOAD);
}
