//===- IntrinsicOperands.h - What constant operands mean --------*- C++ -*-===//
//
// Codes that the front end writes into calls of GPU intrinsics and that code
// generation reads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICOPERANDS_H
#define KCLC_IR_INTRINSICOPERANDS_H

namespace llvm {
namespace KGPU {

/// How a dot product of bytes reads its operands.
enum DotMode : unsigned {
  DotSignedX = 1,
  DotSignedY = 2,
  /// The sum is a signed number.
  DotSigned = 4,
  DotSaturate = 8,
  /// The addend is taken away from the products.
  DotSubtract = 16
};

/// What reductions and scans do with the values of a sub-group.
enum SubGroupOperation : unsigned {
  OpAdd,
  OpMul,
  OpSignedMin,
  OpMin,
  OpSignedMax,
  OpMax,
  OpAnd,
  OpOr,
  OpXor,
  OpLogicalAnd,
  OpLogicalOr,
  OpLogicalXor
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICOPERANDS_H
