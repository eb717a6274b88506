//===- LocalAddrAlloc.h - Allocate addresses in local memory ----*- C++ -*-===//
//
// Assigns addresses to the variables in local memory. The variables of
// different kernels may overlap. A variable that several kernels use gets an
// address that is free in all of them.
//
// Some chips have less local memory than OpenCL requires. A kernel that may
// need more has all of its local variables in a buffer in global memory instead
// (scratch memory), and so has each kernel that calls the same functions.
// Instruction selection queries which kernels do, so this pass has to run
// first.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H

namespace llvm {
class Function;
class FunctionPass;

FunctionPass *createKGPULocalAddrAlloc();

namespace KGPU {
/// Whether the local memory of \p F is emulated in scratch memory.
bool hasScratchLocalMemory(const Function &F);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_LOCALADDRALLOC_H
