//===- AccessRange.h - Addresses that a loop accesses -----------*- C++ -*-===//
//
// Computes the range of addresses that an access covers in all iterations of a
// loop nest, and whether a variable is outside of that range:
//
//   for (i = 0; i < n; i++)                  b + 4 * c is the lowest address,
//     ... b[i * m + c] ...                   4 * m * (n - 1) the length
//
// An index in a known range extends the length: h[x & 15] is one of 16
// elements.
//
// The addresses may wrap: a variable is outside if its distance from the lowest
// address, modulo the size of the address space, is larger than the length.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_ACCESSRANGE_H
#define KCLC_TRANSFORMS_UNROLL_ACCESSRANGE_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Loop;
class SCEV;
class SCEVExpander;
class ScalarEvolution;
class Instruction;
class Value;

namespace KGPU {

struct AccessRange {
  /// The lowest address, as an integer, and the distance from there to the
  /// highest one, which can have more bits. Both are invariant in the loop.
  const SCEV *Low, *Length;
  /// The size of a single access in bytes.
  uint64_t Size;

  /// The range of the load or store \p Access in \p L. Returns none if its
  /// address isn't a linear function of induction variables and of values in a
  /// short range.
  static Optional<AccessRange> get(const Instruction &Access, const Loop &L,
                                   ScalarEvolution &SE);

  bool operator==(const AccessRange &Other) const {
    return Low == Other.Low && Length == Other.Length && Size == Other.Size;
  }

  /// Extends the range to \p Other if both have the same length and a constant
  /// distance of a few bytes.
  bool merge(const AccessRange &Other, ScalarEvolution &SE);

  /// Emits a condition that is true if the ranges overlap.
  Value *createOverlap(const AccessRange &Other, SCEVExpander &Expander,
                       Instruction &InsertPt, ScalarEvolution &SE) const;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_ACCESSRANGE_H
