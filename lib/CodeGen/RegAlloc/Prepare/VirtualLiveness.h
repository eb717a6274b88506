//===- VirtualLiveness.h - Last uses of virtual registers -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_PREPARE_VIRTUALLIVENESS_H
#define KCLC_CODEGEN_REGALLOC_PREPARE_VIRTUALLIVENESS_H

namespace llvm {
class FunctionPass;

/// Stands in for LLVM's `LiveVariables`.
FunctionPass *createVirtualLivenessPass();

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PREPARE_VIRTUALLIVENESS_H
