//===- IntegerProducts.h - Find cheaper 32-bit multiplications --*- C++ -*-===//
//
// The GPU multiplies factors of 16 or 24 bits in one instruction, which can
// also add a third operand. For a 32-bit product, instruction selection emits
// three such instructions:
//
//   x * y  =  x.lo * y.lo + (x.hi * y.lo << 16) + (x.lo * y.hi << 16)
//
// The function below replaces products that need fewer instructions. A single
// one is enough if only the low 24 bits of the product are used. Known bits can
// show that factors are narrow enough for a single instruction, or for two:
//
//   ((x >> 8) & 255) * ((y >> 8) & 255)    =>    llvm.kgpu.umul24
//
// Products with some constants become a shift and an addition.
//
// This has to run before rewriteOperation, which replaces operations with
// intrinsics whose known bits LLVM can't compute.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H

namespace llvm {
class Function;

namespace KGPU {

/// Replaces the 32-bit multiplications of \p F that need fewer than three
/// instructions. Returns true if \p F may have changed.
bool rewriteProducts(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
