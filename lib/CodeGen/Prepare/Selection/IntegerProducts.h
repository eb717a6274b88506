//===- IntegerProducts.h - Products of 32 bits in few steps -----*- C++ -*-===//
//
// The GPU multiplies 16 bits by 16, or 24 by 24, in one instruction, and may
// add a number to it. A product of 32 bits takes three: that of the low halves,
// and one for each high half with the other factor's low half.
//
// LLVM knows how short a factor is from the operations that it comes from:
//
//   ((x >> 8) & 255) * ((y >> 8) & 255)    =>    llvm.kgpu.umul24
//
// So this comes before the GPU's own take their places.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H

namespace llvm {
class Function;

namespace KGPU {

/// True if \p F changed.
bool rewriteProducts(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INTEGERPRODUCTS_H
