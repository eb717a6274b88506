//===- Preamble.h - Work that a dispatch does only once ---------*- C++ -*-===//
//
// What depends on the arguments and the range only, every work-item would
// compute again. A kernel where that is worth it gets a preamble: blocks in
// front of the others that one work-item of the dispatch runs, and that leave
// their results in constant registers.
//
// Without this, real programs take 1 % longer, with 64-bit pointers 5 %, and
// single kernels half as long again.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H

namespace llvm {
class Function;
class KGPUTargetMachine;
class ModulePass;

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in.
ModulePass *createKGPUPreamblePreload(KGPUTargetMachine *TM = nullptr);

namespace KGPU {
/// Whether \p F can leave work to a preamble. Calls that fill constant
/// registers need one: elsewhere nobody waits for them.
bool canHavePreamble(const Function &F, const KGPUTargetMachine &TM);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
