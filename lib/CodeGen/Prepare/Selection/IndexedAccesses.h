//===- IndexedAccesses.h - Addresses that accesses add up -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H

namespace llvm {
class FunctionPass;

/// Lets accesses of a kernel's buffers add the index to the address. Needs GEPs.
FunctionPass *createIndexedAccessesPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H
