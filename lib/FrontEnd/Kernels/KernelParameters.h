//===- KernelParameters.h - Parameters as the runtime passes them ---------===//
//
// Clang gives a kernel's structures in private memory, which no runtime can
// fill, and its samplers and queues as pointers to opaque objects. The runtime
// writes structures to global memory, and a sampler or queue as one number.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H
#define KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H

namespace llvm {
class Function;

namespace KGPU {

/// Gives \p Kernel such parameters. The result takes its name and place; where
/// other functions call the kernel, the old function stays behind for them.
Function *lowerKernelParameters(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H
