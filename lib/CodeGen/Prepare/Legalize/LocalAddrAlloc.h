//===- LocalAddrAlloc.h - Where local variables are -------------*- C++ -*-===//
//
// Kernels never run together on one processor's local memory, so their
// variables may share addresses. A variable that several kernels reach lies
// behind what any of them has so far.
//
// Some chips have less local memory than OpenCL grants. Kernels that may need
// more keep it in scratch memory, which is global. Selection asks which ones
// these are, so the pass runs in front of it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H

namespace llvm {
class Function;
class FunctionPass;

FunctionPass *createKGPULocalAddrAlloc();

namespace KGPU {
/// Whether the local memory of \p F lies in scratch memory.
bool hasScratchLocalMemory(const Function &F);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H
