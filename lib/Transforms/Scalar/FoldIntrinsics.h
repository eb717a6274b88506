//===- FoldIntrinsics.h - GPU intrinsic calls that are needless -----------===//
//
// LLVM's passes do not know the GPU's intrinsics and so leave them alone even
// when all operands are constants, or when one of them decides.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H
#define KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H

namespace llvm {
class FunctionPass;

FunctionPass *createFoldIntrinsicsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_FOLDINTRINSICS_H
