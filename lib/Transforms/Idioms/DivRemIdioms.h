//===- DivRemIdioms.h - Avoid divisions in index arithmetic -----*- C++ -*-===//
//
// A division or remainder can take many instructions. Several patterns of index
// arithmetic need no division, or only one:
//
//   (i / w + 1) * w + i % w   ->   i + w                       rows and columns
//   (i % w + 1) % w           ->   i % w + 1, or 0 if it is w  ring buffers
//   i % (1 << n)              ->   i & ((1 << n) - 1)
//   i / (1 << n)              ->   i >> n
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
#define KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H

namespace llvm {
class BinaryOperator;
class Value;

namespace KGPU {

class InductiveRanges;

/// Simplifies the quotient or remainder \p I if the divisor isn't a constant,
/// but a power of two, and the remainder after a step in a ring buffer. Returns
/// null if that isn't possible.
Value *rewriteDivision(BinaryOperator &I, InductiveRanges &Ranges);

/// Simplifies \p Sum if it is computed from the row and the column of an index,
/// the first pattern above, to the sum of the index and an offset. Returns null
/// otherwise.
Value *foldRowAndColumn(BinaryOperator &Sum);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
