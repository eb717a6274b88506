//===- RegisterUsage.cpp - What a call of this function changes -----------===//
//
// Callees are compiled before their callers. A caller that knows which
// registers the finished code uses can keep its values in the others.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class KGPURegUsageInfoCollector : public MachineFunctionPass {
public:
  static char ID;
  KGPURegUsageInfoCollector() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override {
    return "KGPU Register Usage Information Collector Pass";
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char KGPURegUsageInfoCollector::ID = 0;
INITIALIZE_PASS(KGPURegUsageInfoCollector, "kgpu-reg-usage-collector",
                "KGPU Register Usage Information Collector Pass", false, false)

FunctionPass *llvm::createKGPURegUsageInfoCollector() {
  return new KGPURegUsageInfoCollector;
}

bool KGPURegUsageInfoCollector::runOnMachineFunction(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  if (F.use_empty())
    return false;
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const bool SinglePool = TM.getRegFileMode() == KGPU::RegFile_SinglePool;
  std::vector<uint32_t> Preserved(
      MachineOperand::getRegMaskSize(TM.getRegisterInfo()->getNumRegs()), ~0u);
  for (const TargetRegisterClass *RC :
       {&KGPU::FullRCRegClass, &KGPU::HalfRCRegClass, &KGPU::PredRCRegClass})
    for (MCPhysReg Reg : *RC) {
      // What the function's own calls change counts as used, too.
      if (!MRI.isPhysRegUsed(Reg))
        continue;
      SmallVector<MCPhysReg, 3> Changed{Reg};
      KGPURegisterInfo::getGPRAliasRegisters(Changed, Reg, SinglePool);
      for (MCPhysReg R : Changed)
        Preserved[R / 32] &= ~(1u << R % 32);
    }
  TM.PreservedRegisters[&F] = std::move(Preserved);
  return false;
}
