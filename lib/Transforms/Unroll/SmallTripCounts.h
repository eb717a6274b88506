//===- SmallTripCounts.h - Loops that end soon (small trip counts) --------===//
//
// A work-item's piece of a picture, or the window around a point, ends at the
// picture's edge as well: at the smaller one of several limits. Such loops have
// few iterations, often a single one, and shall not pay for longer loops.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
#define KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H

namespace llvm {
class Loop;
class ScalarEvolution;

namespace KGPU {
/// The most iterations of \p L: four where it ends at min(rows, first + 4).
/// 0 if unknown.
unsigned getMostIterations(const Loop &L, ScalarEvolution &SE);

/// Whether \p L ends at the first one of several limits.
bool hasSeveralLimits(const Loop &L, ScalarEvolution &SE);

/// Whether \p L does a piece that begins where the work-item stands, as from
/// first to min(rows, first + size), and not a window around it.
bool iteratesOverTile(const Loop &L, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SMALLTRIPCOUNTS_H
