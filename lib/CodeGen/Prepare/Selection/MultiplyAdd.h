//===- MultiplyAdd.h - Fuse multiplications and additions -------*- C++ -*-===//
//
// Fuses floating-point multiplications and additions. The GPU's multiply-add
// costs as much as an addition. It rounds after each step, so results don't
// change, and programs needn't allow contraction:
//
//   x * y + z    =>    llvm.kgpu.mad(x, y, z)
//   z - x * y    =>    llvm.kgpu.mad(-x, y, z)
//
// If a program allows reassociation, sums and products can also be reordered,
// so that more of them can be fused.
//
// Each function returns the replacement of \p I, or null. \p I itself remains,
// for the caller to erase. \p B inserts before \p I, with its fast-math flags.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H
#define KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H

namespace llvm {
class BinaryOperator;
class IRBuilderBase;
class Value;

namespace KGPU {

/// Fuses an addition or subtraction with one of its operands. With
/// \p AllowChain, also reorders sums of several products, if their instructions
/// allow reassociation.
Value *optimizeFAddToMad(BinaryOperator &I, IRBuilderBase &B, bool AllowChain);
Value *optimizeFSubToMad(BinaryOperator &I, IRBuilderBase &B, bool AllowChain);
/// Simplifies multiplications by constants. With reassociation, (x + k) * c can
/// become x * c + k * c.
Value *optimizeFMulToMad(BinaryOperator &I, IRBuilderBase &B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H
