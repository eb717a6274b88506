//===- SmallTripCounts.h - Find small maximum trip counts -------*- C++ -*-===//
//
// Finds maximum trip counts that scalar evolution misses because the limit of
// the loop is a minimum or maximum of several values. Loops over a work-item's
// tile, or over the window around a pixel, often also end at the border of the
// image:
//
//   for (i = x; i < min(x + 4, width); i++)      at most 4 iterations
//
// With so few iterations, a high unroll factor would cost more than it saves.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
#define KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H

namespace llvm {
class Loop;
class ScalarEvolution;

namespace KGPU {
/// Returns the maximum trip count of \p L, for example 4 if \p L ends at
/// min(rows, first + 4); 0 if unknown.
unsigned getMaxTripCount(const Loop &L, ScalarEvolution &SE);

/// Whether \p L ends at the first of several limits: its exit condition
/// compares the induction variable with their minimum, or maximum if it counts
/// down.
bool hasSeveralLimits(const Loop &L, ScalarEvolution &SE);

/// Whether \p L seems to iterate over a tile, for example from first to
/// min(rows, first + size). Returns false for a window whose start is limited
/// as well, for example to max(0, x - size).
bool iteratesOverTile(const Loop &L, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
