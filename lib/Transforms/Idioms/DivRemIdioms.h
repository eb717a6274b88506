//===- DivRemIdioms.h - Places in rows, without a division ------*- C++ -*-===//
//
// Programs count the places of an image or a ring in one number, take that
// apart into a row and a column, and put it together again; they go round at
// the ends of a ring by a remainder. A division takes some twenty instructions,
// and none of these needs one more than the first.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
#define KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H

namespace llvm {
class BinaryOperator;
class Value;

namespace KGPU {

/// What takes the place of a remainder by a power of two that only the running
/// program knows, or of a step around a ring; null for any other.
Value *rewriteRemainder(BinaryOperator &I);

/// The place itself, with the distance to it, where \p Sum puts it together
/// from its row and its column; null for any other sum.
Value *joinRowAndColumn(BinaryOperator &Sum);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_DIVREMIDIOMS_H
