//===- KernelCalls.h - Calls of kernels that other sources define ---------===//
//
// A source that only declares a kernel calls it with what a function takes:
// structures in private memory, and samplers and queues as objects. The kernel
// itself reads structures from global memory, where the runtime puts them, and
// takes numbers for the objects.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_LINK_KERNELCALLS_H
#define KCLC_DRIVER_LINK_KERNELCALLS_H

namespace llvm {
class Function;

namespace KGPU {

/// Gives \p F, or a copy of it, to all calls from modules that declare it with
/// other types. False if it can't take what a call gives it.
bool fitCalls(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_DRIVER_LINK_KERNELCALLS_H
