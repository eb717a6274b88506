//===- AddressLimit.cpp - Processes with few addresses --------------------===//

#include "Support/AddressLimit.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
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
