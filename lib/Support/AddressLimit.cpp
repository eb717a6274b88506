//===- AddressLimit.cpp - Processes with limited address space ------------===//

#include "Support/AddressLimit.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <sys/mman.h>
#include <sys/resource.h>

using namespace llvm;

size_t sys::getAddressLimit() {
  rlimit Limit;
  return getrlimit(RLIMIT_AS, &Limit) ? SIZE_MAX : Limit.rlim_cur;
}

size_t sys::getReservationSize(size_t Wanted) {
  constexpr size_t Parts = 64;
  return std::min(Wanted, size_t(PowerOf2Floor(getAddressLimit() / Parts)));
}

char *sys::reserve(size_t Size, uintptr_t Hint) {
  void *const Place = mmap(reinterpret_cast<void *>(Hint), Size, PROT_NONE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return Place == MAP_FAILED ? nullptr : static_cast<char *>(Place);
}

bool sys::provide(char *Place, size_t Size) {
  // A locked mapping would get all of its pages at once.
  munlock(Place, Size);
  return !mprotect(Place, Size, PROT_READ | PROT_WRITE);
}
