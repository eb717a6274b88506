//===- FlowAnalyses.cpp - Preserve dominators and loops -------------------===//

#include "CodeGen/Target/FlowAnalyses.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

void KGPU::preserveFlowAnalyses(AnalysisUsage &AU) {
  AU.addPreserved<MachineDominatorTree>();
  AU.addPreserved<MachineLoopInfo>();
}

void KGPU::updateFlowAnalyses(const Pass &P, MachineFunction &MF) {
  auto *Dominators = P.getAnalysisIfAvailable<MachineDominatorTree>();
  if (!Dominators)
    return;
  Dominators->calculate(MF);
  if (auto *Loops = P.getAnalysisIfAvailable<MachineLoopInfo>())
    Loops->calculate(*Dominators);
}
