//===- AddressLimit.cpp - Processes with limited address space ------------===//

#include "Support/AddressLimit.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <sys/mman.h>
#include <sys/resource.h>

using namespace llvm;

size_t sys::getAddressLimit() {
  size_t Lowest = SIZE_MAX;
  rlimit Limit;
  for (const auto Kind : {RLIMIT_AS, RLIMIT_DATA})
    if (!getrlimit(Kind, &Limit))
      Lowest = std::min(Lowest, size_t(Limit.rlim_cur));
  return Lowest;
}

size_t sys::getReservationSize(size_t Wanted, unsigned NumOthers) {
  const size_t Share = getAddressLimit() / 64 / (NumOthers + 1);
  return std::min(Wanted, size_t(PowerOf2Floor(Share)));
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
