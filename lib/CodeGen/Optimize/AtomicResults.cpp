//===- AtomicResults.cpp - Atomic operations without a result -------------===//

#include "CodeGen/Optimize/AtomicResults.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

/// A bit for each kind of result; loads have the first one.
static cl::opt<int> DeadComponents("enable-dche", cl::init(15), cl::Hidden,
                                   cl::desc("Enable dead channel elimination"));

/// Memory that other devices see at once always answers, and an access that may
/// be out of bounds finds its data behind the register of the result.
static bool mayDiscardResult(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  return KGPUInstrInfo::isAtomicInstruction(MI) &&
         !KGPUInstrInfo::isLDSTWithOOB(MI) &&
         (KGPUInstrInfo::getModifierVal(MI) & Mod::GPUMemoryLayer) &&
         MI.getNumExplicitDefs() &&
         all_of(MI.defs(), [&](const MachineOperand &Result) {
           return Result.getReg().isVirtual() &&
                  MRI.use_nodbg_empty(Result.getReg());
         });
}

bool KGPU::discardAtomicResults(MachineFunction &MF) {
  if (!(DeadComponents & 14) || !getTargetFeatureFlag(KF_HAS_MK5_ISA))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!mayDiscardResult(MI))
        continue;
      for (MachineOperand &Result : MI.defs()) {
        MF.getRegInfo().markUsesInDebugValueAsUndef(Result.getReg());
        Result.setReg(HW_R63);
        Result.setIsDead();
      }
      Changed = true;
    }
  return Changed;
}
