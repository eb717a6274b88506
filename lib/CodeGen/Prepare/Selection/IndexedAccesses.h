//===- IndexedAccesses.h - Addressing modes that add up addresses ---------===//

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

/// Lets accesses of a kernel's buffers, and of tables in memory, add the index
/// to the address; \p WithConstants also those at constant distances. Needs
/// GEPs, and to know which constants stay in memory.
FunctionPass *createIndexedAccessesPass(KGPUTargetMachine &TM,
                                        bool WithConstants);

namespace KGPU {
/// The buffers of \p F, a kernel with 64-bit pointers, whose accesses count
/// from far in front of them, but for those \p Leaving it.
SmallSetVector<Argument *, 4>
findFarBuffers(Function &F, const KGPUTargetMachine &TM,
               const SmallPtrSetImpl<const Instruction *> &Leaving);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_INDEXEDACCESSES_H
