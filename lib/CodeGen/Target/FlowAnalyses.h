//===- FlowAnalyses.h - Preserve dominators and loops -----------*- C++ -*-===//
//
// Passes that may change the CFG don't change it in most functions. If they
// didn't preserve the dominator tree and the loops, LLVM would recompute these
// after each pass. So such a pass declares them as preserved, and updates them
// if it has changed the CFG.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_FLOWANALYSES_H
#define KCLC_CODEGEN_TARGET_FLOWANALYSES_H

namespace llvm {
class AnalysisUsage;
class MachineFunction;
class Pass;

namespace KGPU {
/// Has to be called by getAnalysisUsage() of the pass.
void preserveFlowAnalyses(AnalysisUsage &AU);
/// Recomputes the dominator tree and the loops, if they are available, after
/// \p P has changed the CFG of \p MF.
void updateFlowAnalyses(const Pass &P, MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_FLOWANALYSES_H
