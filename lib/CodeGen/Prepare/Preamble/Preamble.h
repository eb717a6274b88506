//===- Preamble.h - Hoist uniform code to the preamble ----------*- C++ -*-===//
//
// Values that only depend on arguments and the size of the dispatch are the
// same for all work-items. The pass moves their computation to a preamble if
// that is profitable: blocks before the body of the kernel that one lane
// executes for the whole dispatch. The body reads the results from constant
// registers, which are free operands:
//
//   %s = fdiv %a, %b            preamble:  %s = fdiv %a, %b
//   %y = fmul %s, %x      =>               store %s, @preamble
//                               body:      %c = read @preamble
//                                          %y = fmul %c, %x
//
// Uniform loads, texture samples and the reciprocals of uniform divisors are
// hoisted, too, and so are all calls that fill constant registers from memory.
//
// Without this, real programs run 1 % longer, with 64-bit pointers 5 %, and
// single kernels 50 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H

namespace llvm {
class Function;
class KGPUTargetMachine;
class ModulePass;

/// If \p TM is null, as in passes that the registry creates, the pass uses the
/// target machine of its pipeline.
ModulePass *createKGPUPreamblePreload(KGPUTargetMachine *TM = nullptr);

namespace KGPU {
/// Whether code of \p F can be hoisted to a preamble. Calls that fill constant
/// registers have to be: other code doesn't wait for these registers.
bool canHavePreamble(const Function &F, const KGPUTargetMachine &TM);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
