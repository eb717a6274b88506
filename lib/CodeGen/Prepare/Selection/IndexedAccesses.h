//===- IndexedAccesses.h - Fold offsets into addressing modes ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class Argument;
class Function;
class FunctionPass;
class Instruction;
class KGPUTargetMachine;

/// Folds the offsets of accesses to global memory into the addressing mode;
/// without \p WithConstants only those that contain an index. Needs GEPs. Has
/// to run after the decision which constants remain in memory.
FunctionPass *createIndexedAccessesPass(KGPUTargetMachine &TM,
                                        bool WithConstants);

namespace KGPU {
/// Returns the buffers of \p F, a kernel with 64-bit pointers, whose accesses
/// with an index may have a negative offset, and so need a biased base. Ignores
/// the accesses in \p Excluded.
SmallSetVector<Argument *, 4>
findBiasedBuffers(Function &F, const KGPUTargetMachine &TM,
                  const SmallPtrSetImpl<const Instruction *> &Excluded);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H
