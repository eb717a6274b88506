//===- RegisterUsage.cpp - Record preserved registers for callers (IPRA) --===//
//
// Functions are compiled before their callers. So a caller can keep values in
// registers that the finished callee doesn't write, and needn't save these for
// its own callers.
//
// If the wave size or the work-group size of a shader limits its registers,
// also records the highest ones of all functions so far. The following
// functions can use as many without further cost.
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

/// Records the registers in use for the following functions, which share the
/// budget.
static void updateInUse(const MachineFunction &MF, KGPUTargetMachine &TM) {
  const auto Raise = [&](unsigned &Max, const TargetRegisterClass &RC) {
    Max = std::max(Max, KGPURegisterInfo::getGPRFootPrint(MF, &RC));
  };
  Raise(TM.FullInUse, KGPU::FullRCRegClass);
  Raise(TM.HalfInUse, KGPU::HalfRCRegClass);
}

bool KGPURegUsageInfoCollector::runOnMachineFunction(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (TM.CompileOpts.SubGroupWaves == KGPU::Wavesize_Double ||
      KGPU::isLimitedByWorkGroup(MF))
    updateInUse(MF, TM);
  // Inline assembly may use all registers that the calling convention allows,
  // whatever its operands are.
  if (F.use_empty() || MF.hasInlineAsm())
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const bool SinglePool = TM.getRegFileMode() == KGPU::RegFile_SinglePool;
  // The registers that the calling convention preserves, and those that this
  // function doesn't use.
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
      // Clobbers of the function's calls count as uses, too.
      if (none_of(Storage, [&](MCPhysReg R) { return MRI.isPhysRegUsed(R); }))
        Preserved[Reg / 32] |= 1u << Reg % 32;
    }
  TM.PreservedRegisters[&F] = std::move(Preserved);
  return false;
}
