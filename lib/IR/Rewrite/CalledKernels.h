//===- CalledKernels.h - Kernels that become functions ----------*- C++ -*-===//
//
// A kernel takes its arguments and leaves in another way than a function, and
// says things about itself that must not reach its callers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_CALLEDKERNELS_H
#define KCLC_IR_REWRITE_CALLEDKERNELS_H

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// Whether \p I is a call at a kernel's start that only says something about
/// the kernel.
bool isKernelNote(const Instruction &I);

/// Makes an internal function of \p Kernel, which its notes have left. Calls
/// and functions have to agree on how arguments are passed: those of today do.
void makeOrdinary(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_CALLEDKERNELS_H
