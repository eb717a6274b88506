//===- DeadInstructions.cpp - Dead code: results that nobody reads --------===//
//
// LLVM's pass for this also follows the registers of the hardware, of which
// there are thousands. Hardly any instruction names one before allocation.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/PeepholeOptimizer.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace llvm {
class DeadInstructions : public MachineFunctionPass {
public:
  static char ID;
  DeadInstructions() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char DeadInstructions::ID;
INITIALIZE_PASS(DeadInstructions, "kgpu-dead-instructions",
                "Instructions whose results nobody reads", false, false)

FunctionPass *llvm::createDeadInstructionsPass() {
  return new DeadInstructions;
}

static bool isDead(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  const auto IsUnread = [&](const MachineOperand &MO) {
    return !MO.isReg() || !MO.isDef() ||
           (MO.getReg().isVirtual() &&
            all_of(MRI.use_nodbg_instructions(MO.getReg()),
                   [&MI](const MachineInstr &User) { return &User == &MI; }));
  };
  bool SawStore = false;
  return all_of(MI.operands(), IsUnread) && !MI.isInlineAsm() &&
         (MI.isPHI() || MI.isSafeToMove(/*AA=*/nullptr, SawStore));
}

bool DeadInstructions::runOnMachineFunction(MachineFunction &MF) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  bool Changed = false, ChangedNow;
  // Blocks may stand in front of those whose results they read.
  do {
    ChangedNow = false;
    for (MachineBasicBlock &Block : reverse(MF))
      for (MachineInstr &MI : make_early_inc_range(reverse(Block)))
        if (isDead(MI, MRI)) {
          MI.eraseFromParent();
          ChangedNow = true;
        }
    Changed |= ChangedNow;
  } while (ChangedNow);
  return Changed;
}
