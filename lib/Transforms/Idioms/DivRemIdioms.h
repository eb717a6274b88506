//===- DivRemIdioms.h - Avoid divisions in index arithmetic -----*- C++ -*-===//
//
// A division or remainder takes some twenty instructions. Several patterns of
// index arithmetic need no division, or only one:
//
//   (i / w + 1) * w + i % w   ->   i + w                       rows and columns
//   (i % w + 1) % w           ->   i % w + 1, or 0 if it is w  ring buffers
//   i % (1 << n)              ->   i & ((1 << n) - 1)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
#define KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H

namespace llvm {
class BinaryOperator;
class Value;

namespace KGPU {

/// Replaces a remainder by a power of two that isn't constant, or the remainder
/// after a step in a ring buffer. Returns null for any other.
Value *rewriteRemainder(BinaryOperator &I);

/// If \p Sum is computed from the row and the column of an index, returns the
/// index, with the offset that is added to it. Returns null otherwise.
Value *foldRowAndColumn(BinaryOperator &Sum);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
