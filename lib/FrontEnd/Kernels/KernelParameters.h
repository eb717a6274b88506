//===- KernelParameters.h - Lower kernel parameters -------------*- C++ -*-===//
//
// Clang passes structures to kernels in private memory, which a runtime can't
// write, and samplers and queues as pointers to opaque types. The runtime
// passes structures in global memory, samplers as 32-bit and queues as 16-bit
// integers:
//
//   void @k(%struct.S* byval(%struct.S) %s, %opencl.sampler_t addrspace(2)* %t)
//   void @k(%struct.S addrspace(1)* %s, i32 %t)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H
#define KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H

namespace llvm {
class Function;

namespace KGPU {

/// Returns the kernel with lowered parameters, which replaces \p Kernel. If
/// other functions call \p Kernel, it remains as an internal function, which
/// the new kernel calls.
Function *lowerKernelParameters(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_KERNELPARAMETERS_H
