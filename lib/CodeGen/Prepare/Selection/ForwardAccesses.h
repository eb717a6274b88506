//===- ForwardAccesses.h - Accesses behind their pointer --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_FORWARDACCESSES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_FORWARDACCESSES_H

namespace llvm {
class FunctionPass;

/// Marks the accesses that never lie in front of the place that a kernel's
/// argument leads to. Finds most of them while remainders and conditions are
/// still whole.
FunctionPass *createForwardAccessesPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_FORWARDACCESSES_H
