//===- CallTiming.cpp - Track pending registers across calls --------------===//

#include "CodeGen/Late/Latency/CallTiming.h"
#include "CodeGen/Target/InlineAssembly.h"
#include "CodeGen/Target/KGPUTargetDesc.h"
#include "IR/KernelQueries.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/Function.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether \p MF has inline assembly with its own waits, which the compiler
/// doesn't analyse.
static bool hasUnknownWaits(const MachineFunction &MF) {
  return any_of(MF, [](const MachineBasicBlock &MBB) {
    return any_of(MBB, hasManualWaits);
  });
}

bool CallTimings::isKnownToCallers(const MachineFunction &MF) const {
  const Function &F = MF.getFunction();
  return !isEntryFunction(F) && !F.hasAddressTaken() &&
         !CalledBefore.count(&F) && !hasUnknownWaits(MF);
}

const CallTiming *CallTimings::find(const MachineInstr &Call) {
  if (Call.getOpcode() != CALL || !Call.getOperand(0).isGlobal())
    return nullptr;
  const auto *Callee = dyn_cast<Function>(Call.getOperand(0).getGlobal());
  const auto Found = Finished.find(Callee);
  if (Found != Finished.end())
    return &Found->second;
  if (Callee)
    CalledBefore.insert(Callee);
  return nullptr;
}
