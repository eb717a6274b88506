//===- Preamble.h - Hoist uniform code to the preamble ----------*- C++ -*-===//
//
// Values that only depend on arguments and the size of the dispatch are the
// same for all work-items. If that is profitable, this pass computes them in a
// preamble: one lane executes it for the whole dispatch, before the body of the
// kernel starts. The body reads the results from constant registers, which are
// free operands:
//
//   %s = udiv %a, %b            preamble:  %s = udiv %a, %b
//   %y = mul %s, %x       =>               store %s, @preamble
//                               body:      %c = read @preamble
//                                          %y = mul %c, %x
//
// Uniform loads, texture samples and the reciprocals of uniform divisors can be
// hoisted, too. Calls that fill constant registers from memory for the whole
// dispatch are hoisted even if no other code is, since the body expects the
// data there when it starts.
//
// Without this, real programs run 1 % longer, or 5 % with 64-bit pointers, and
// some kernels run 50 % longer.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H

namespace llvm {
class Function;
class KGPUTargetMachine;
class ModulePass;

/// If \p TM is null, as for passes that LLVM's PassRegistry creates by name,
/// the pass uses the target machine of its pipeline.
ModulePass *createKGPUPreamblePreload(KGPUTargetMachine *TM = nullptr);

namespace KGPU {
/// Whether code of \p F can be hoisted to a preamble. Calls that fill constant
/// registers are hoisted in any case.
bool canHavePreamble(const Function &F, const KGPUTargetMachine &TM);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLE_H
