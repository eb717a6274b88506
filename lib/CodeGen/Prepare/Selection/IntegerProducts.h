//===- IntegerProducts.h - Lower 32-bit integer multiplication --*- C++ -*-===//
//
// The GPU multiplies factors of 16 or 24 bits in one instruction, which can
// also add a third operand. A general 32-bit product takes three: one
// multiplies the low halves, the others each high half with the other factor's
// low half.
//
// Known bits show which factors are narrow enough for a single instruction:
//
//   ((x >> 8) & 255) * ((y >> 8) & 255)    =>    llvm.kgpu.umul24
//
// Products with some constants become a shift and an addition. This has to run
// before other rewrites replace operations with intrinsics that LLVM can't
// analyse.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H

namespace llvm {
class Function;

namespace KGPU {

/// Rewrites 32-bit multiplications. Returns true if \p F changed.
bool rewriteProducts(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
