//===- KernelCalls.h - Convert arguments of mismatched calls ----*- C++ -*-===//
//
// A call and the function in another source may have different types:
//
// - A source that only declares a kernel passes structures in private memory,
//   and samplers and queues as objects. The kernel reads structures from global
//   memory, where the runtime puts them, and its parameters for the objects are
//   integers.
// - From OpenCL C 2.0 on, a pointer without an address space is generic. In
//   older sources, it points to private memory.
//
// In the linked module, such a call has a cast of the function as operand. The
// code here converts the arguments instead, so that the call becomes direct.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_LINK_KERNELCALLS_H
#define KCLC_DRIVER_LINK_KERNELCALLS_H

namespace llvm {
class Function;

namespace KGPU {

/// Makes all calls of \p F with other types direct calls of \p F, or of a clone
/// for structures in private memory. Returns false if the arguments of a call
/// can't be converted.
bool fixMismatchedCalls(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_DRIVER_LINK_KERNELCALLS_H
