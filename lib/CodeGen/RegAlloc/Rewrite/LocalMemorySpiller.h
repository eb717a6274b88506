//===- LocalMemorySpiller.h - Spill slots in local memory -------*- C++ -*-===//
//
// Compute shaders mostly leave some local memory free, which is nearer than
// private memory. Either all slots of a shader move there, each work-item's
// side by side, or it stays as it is.
//
// Wants finished code, in which a stack slot is only loaded and stored, and a
// frame that nobody has laid out yet.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_LOCALMEMORYSPILLER_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_LOCALMEMORYSPILLER_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPULMSpillerPass();

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_LOCALMEMORYSPILLER_H
