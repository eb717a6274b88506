//===- CallTiming.cpp - What calls need not wait for ----------------------===//

#include "CodeGen/Late/Latency/CallTiming.h"
#include "CodeGen/Target/KGPUTargetDesc.h"
#include "IR/KernelQueries.h"
#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/IR/Function.h"

using namespace llvm;
using namespace llvm::KGPU;

bool CallTimings::isKnownToCallers(const Function &F) const {
  return !isEntryFunction(F) && !F.hasAddressTaken() &&
         !HaveOldCallers.count(&F);
}

const CallTiming *CallTimings::find(const MachineInstr &Call) {
  if (Call.getOpcode() != CALL || !Call.getOperand(0).isGlobal())
    return nullptr;
  const auto *Callee = dyn_cast<Function>(Call.getOperand(0).getGlobal());
  const auto Found = Finished.find(Callee);
  if (Found != Finished.end())
    return &Found->second;
  if (Callee)
    HaveOldCallers.insert(Callee);
  return nullptr;
}
