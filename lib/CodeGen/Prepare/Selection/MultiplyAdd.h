//===- MultiplyAdd.h - Additions joined with multiplications ----*- C++ -*-===//
//
// The GPU multiplies and adds in one instruction, at the price of an addition.
// It rounds after each step, so results stay the same, whatever the program
// says about contraction.
//
// Every function returns what to use in place of the instruction, or null. The
// instruction itself is left to the caller; \p B stands before it and has its
// fast-math flags.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H
#define KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H

namespace llvm {
class BinaryOperator;
class IRBuilderBase;
class Value;

namespace KGPU {

/// With \p AllowChain, products may be added up in another order if their
/// instructions allow that.
Value *optimizeFAddToMad(BinaryOperator &I, IRBuilderBase &B, bool AllowChain);
Value *optimizeFSubToMad(BinaryOperator &I, IRBuilderBase &B, bool AllowChain);
/// Also (x + k) * c as x * c + k * c, where reassociation is allowed.
Value *optimizeFMulToMad(BinaryOperator &I, IRBuilderBase &B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_MULTIPLYADD_H
