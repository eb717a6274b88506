//===- AddressDistance.h - Addresses that differ by a constant --*- C++ -*-===//
//
// Computes the distance between two addresses whose indexes have the same
// terms:
//
//   a + 4 * (3 * i + j)   and   a + 4 * (j + 3 * (i + 1))   are 12 bytes apart
//
// No term has to be free of overflow, since both addresses contain it. SCEVs
// would have to be computed for each access, and BasicAA decomposes no sums of
// several variables.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ADDRESSDISTANCE_H
#define KCLC_ANALYSIS_ADDRESSDISTANCE_H

#include "llvm/ADT/APInt.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// The distance from \p From to \p To in bytes, if it is constant. Both have to
/// be computed in the same iteration of all loops.
Optional<APInt> getAddressDistance(const Value &From, const Value &To,
                                   const DataLayout &Layout);

/// The distance between two addresses as that of their bases plus a constant.
struct BaseDistance {
  const Value *From, *To;
  APInt Constant; ///< In bytes.
};

/// The same for addresses with different bases, if their indexes have the same
/// terms.
Optional<BaseDistance> getBaseDistance(const Value &From, const Value &To,
                                       const DataLayout &Layout);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ADDRESSDISTANCE_H
