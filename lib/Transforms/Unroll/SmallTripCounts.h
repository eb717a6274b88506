//===- SmallTripCounts.h - Find small trip counts ---------------*- C++ -*-===//
//
// Finds constant trip counts that scalar evolution misses: those that follow
// from the range of a variable, and those of two induction variables that meet:
//
//   for (k = get_local_id(0); k < 256; k += 64)   4 iterations in groups of 64
//   for (i = 0, j = 15; i < j; i++, j--)          8 iterations
//
// Without this, reversals of a private array run up to 5 times as long, since
// it isn't kept in registers.
//
// Also finds maximum trip counts that scalar evolution misses because the limit
// of the loop is a minimum or maximum of several values. Loops over a
// work-item's tile, or over the window around a pixel, often also end at the
// border of the image:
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
class LoopInfo;
class ScalarEvolution;

namespace KGPU {
/// Adds a counter to \p L if its trip count is constant, but unknown to scalar
/// evolution. Returns whether it did.
bool makeTripCountConstant(const Loop &L, ScalarEvolution &SE);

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

/// Whether \p L begins where another loop has ended. It usually executes the
/// few iterations that the other loop has left:
///
///   for (; i + 4 <= n; i += 4) ...
///   for (; i < n; i++) ...
bool isRemainderLoop(const Loop &L, const LoopInfo &Loops, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
