//===- FastLiveVariables.cpp - Kill flags of values within a block --------===//
//
// The combiner of shaders wants to know where short-lived values end, long
// before live intervals exist. Kernels have no use for it.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class FastLiveVariables : public MachineFunctionPass {
public:
  static char ID;
  FastLiveVariables() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override {
    return "fast live variables analysis for KGPU";
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char FastLiveVariables::ID = 0;
INITIALIZE_PASS(FastLiveVariables, "kgpu-fast-live-variables",
                "fast live variables analysis for KGPU", false, false)

FunctionPass *llvm::createKGPUFastLiveVariables() {
  return new FastLiveVariables;
}

static bool markKills(MachineFunction &MF) {
  const KGPU::CompileOptions &Opts = KGPUTargetMachine::get(MF).CompileOpts;
  if (KGPUModuleInfo::isModuleCLKernel(Opts.Language, Opts.ShaderType))
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (MachineBasicBlock &MBB : MF) {
    // From the end, so that the first use met is the last one.
    DenseSet<Register> UsedBelow;
    for (MachineInstr &MI : reverse(MBB)) {
      KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
      bool MayKill = Class == KIC_ALU2 || Class == KIC_ALU3 || Class == KIC_EFU;
      SmallVector<MachineOperand *, 4> Uses;
      for (MachineOperand &MO : MI.operands())
        if (MO.isReg() && MO.isUse() && !MO.isDebug() &&
            MO.getReg().isVirtual() && UsedBelow.insert(MO.getReg()).second)
          Uses.push_back(&MO);
      // A PHI at the start of the block reads the value after its end.
      for (MachineOperand *MO : Uses)
        if (MayKill && all_of(MRI.reg_nodbg_operands(MO->getReg()),
                              [&](const MachineOperand &Other) {
                                const MachineInstr &User = *Other.getParent();
                                return User.getParent() == &MBB &&
                                       !(User.isPHI() && Other.isUse());
                              }))
          MO->setIsKill();
    }
  }
  return true;
}

bool FastLiveVariables::runOnMachineFunction(MachineFunction &MF) {
  return markKills(MF);
}
