//===- LibraryCalls.cpp - Who is inside the library -----------------------===//

#include "Support/LibraryCalls.h"
#include "Support/ForkedChild.h"
#include <cstdlib>
#include <dlfcn.h>
#include <poll.h>

using namespace llvm;

std::atomic<int> sys::LibraryCall::NumPresent{0};
std::atomic<bool> sys::LibraryCall::MustStay{false};

/// In milliseconds. Not for ever: somebody may have ended a thread inside its
/// call.
static constexpr unsigned LongestWait = 10000;

/// What a thread needs for its last instructions in here, behind the count.
static constexpr unsigned TimeToReturn = 5;

/// A child has none of its parent's other threads.
void sys::LibraryCall::forgetAll() { NumPresent = 0; }

__attribute__((constructor)) static void forgetCallsInChildren() {
  sys::atFork<sys::LibraryCall::forgetAll>();
}

sys::LibraryCall::LibraryCall() {
  ++NumPresent;
  // The library hears of the process's end from now on, which may come during
  // the first call (Interface/Library/ExitFunctions.cpp).
  static std::atomic<bool> HasBegun{false};
  if (!HasBegun.exchange(true))
    std::atexit([] {});
}

bool sys::LibraryCall::awaitAll() {
  unsigned Milliseconds = 0;
  for (; NumPresent > 0; ++Milliseconds) {
    if (Milliseconds == LongestWait)
      return false;
    poll(nullptr, 0, 1);
  }
  if (Milliseconds)
    poll(nullptr, 0, TimeToReturn);
  return true;
}

namespace {
enum LibraryState { IsLoaded, Stays, IsUnloaded };
} // namespace

/// Whoever changes it first decides whether the code may go. No other memory
/// depends on it.
static std::atomic<LibraryState> Library{IsLoaded};

bool sys::stayLoaded() {
  LibraryState Before = IsLoaded;
  // Only once: the loader may be locked for long, by a plug-in that compiles
  // while it is loaded, and in exit() it would initialise the library anew.
  if (!Library.compare_exchange_strong(Before, Stays))
    return Before == Stays;
  Dl_info Info;
  if (dladdr(&LongestWait, &Info))
    dlopen(Info.dli_fname, RTLD_NOW | RTLD_NOLOAD);
  return true;
}

bool sys::beginUnload() { return Library.exchange(IsUnloaded) == IsLoaded; }
