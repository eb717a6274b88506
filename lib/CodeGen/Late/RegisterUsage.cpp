//===- RegisterUsage.cpp - What a call of this function changes -----------===//
//
// Callees are compiled before their callers. A caller that knows which
// registers the finished code uses can keep its values in the others, and need
// not save those for its own callers. All functions together need registers up
// to the highest in use, which decides what waves there can be.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class KGPURegUsageInfoCollector : public MachineFunctionPass {
public:
  static char ID;
  KGPURegUsageInfoCollector() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char KGPURegUsageInfoCollector::ID = 0;
INITIALIZE_PASS(KGPURegUsageInfoCollector, "kgpu-reg-usage-collector",
                "KGPU Register Usage Information Collector Pass", false, false)

FunctionPass *llvm::createKGPURegUsageInfoCollector() {
  return new KGPURegUsageInfoCollector;
}

/// For the functions that follow, which share the registers.
static void noteInUse(const MachineFunction &MF, KGPUTargetMachine &TM) {
  const auto Raise = [&](unsigned &Most, const TargetRegisterClass &RC) {
    Most = std::max(Most, KGPURegisterInfo::getGPRFootPrint(MF, &RC));
  };
  Raise(TM.FullInUse, KGPU::FullRCRegClass);
  Raise(TM.HalfInUse, KGPU::HalfRCRegClass);
}

bool KGPURegUsageInfoCollector::runOnMachineFunction(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (TM.CompileOpts.SubGroupWaves == KGPU::Wavesize_Double ||
      KGPU::isLimitedByGroup(MF))
    noteInUse(MF, TM);
  // Assembly may use more than its operands say, within the convention.
  if (F.use_empty() || MF.hasInlineAsm())
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const bool SinglePool = TM.getRegFileMode() == KGPU::RegFile_SinglePool;
  // What every function preserves, and what this one does not use.
  const uint32_t *Convention =
      TM.getRegisterInfo()->getCallPreservedMask(F, TM);
  std::vector<uint32_t> Preserved(
      Convention, Convention + MachineOperand::getRegMaskSize(
                                   TM.getRegisterInfo()->getNumRegs()));
  for (const TargetRegisterClass *RC :
       {&KGPU::FullRCRegClass, &KGPU::HalfRCRegClass, &KGPU::PredRCRegClass,
        &KGPU::UGPRCRegClass, &KGPU::HUGPRCRegClass})
    for (MCPhysReg Reg : *RC) {
      SmallVector<MCPhysReg, 3> Storage{Reg};
      KGPURegisterInfo::getGPRAliasRegisters(Storage, Reg, SinglePool);
      // What the function's own calls change counts as used, too.
      if (none_of(Storage, [&](MCPhysReg R) { return MRI.isPhysRegUsed(R); }))
        Preserved[Reg / 32] |= 1u << Reg % 32;
    }
  TM.PreservedRegisters[&F] = std::move(Preserved);
  return false;
}
