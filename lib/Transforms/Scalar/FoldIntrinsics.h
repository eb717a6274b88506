//===- FoldIntrinsics.h - Constant folding of the GPU's intrinsics --------===//
//
// LLVM's passes do not know the GPU's intrinsics and so leave them alone even
// when all operands are constants, or when one of them decides.
//
// Without this, real programs take about 1 % longer, and single kernels a
// third.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H
#define KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H

namespace llvm {
class FunctionPass;

FunctionPass *createFoldIntrinsicsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H
