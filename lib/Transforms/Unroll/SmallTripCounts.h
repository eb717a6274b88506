//===- SmallTripCounts.h - Find small maximum trip counts -------*- C++ -*-===//
//
// Finds maximum trip counts that scalar evolution misses, as the limit of the
// loop is a minimum of several values. Loops over a work-item's tile, or over
// the window around a pixel, also end at the border of the image:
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

/// Whether the limit of \p L is a minimum or maximum of several values.
bool hasSeveralLimits(const Loop &L, ScalarEvolution &SE);

/// Whether \p L iterates over a tile that starts at the work-item's position,
/// as from first to min(rows, first + size), and not over a window around it.
bool iteratesOverTile(const Loop &L, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
