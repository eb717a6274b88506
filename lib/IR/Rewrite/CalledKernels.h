//===- CalledKernels.h - Convert kernels to functions -----------*- C++ -*-===//
//
// Kernels have another calling convention than functions, and contain calls of
// intrinsics that only describe them. Before a kernel can be called or inlined,
// both have to be removed.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_CALLEDKERNELS_H
#define KCLC_IR_REWRITE_CALLEDKERNELS_H

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// Whether \p I only describes the kernel that contains it, such as its
/// required work-group size.
bool isKernelDescription(const Instruction &I);

/// Makes \p Kernel an internal function, and adapts its calls. The caller has
/// to remove the descriptions first.
void convertToFunction(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_CALLEDKERNELS_H
