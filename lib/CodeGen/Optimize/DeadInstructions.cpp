//===- DeadInstructions.cpp - Dead code elimination before allocation -----===//
//
// Deletes instructions and PHIs whose results are unused, or only used by dead
// instructions or by themselves. Instructions that use each other in a cycle
// remain. LLVM's DeadMachineInstructionElim also tracks the liveness of all
// physical registers, of which there are thousands, although hardly any
// instruction uses one before allocation.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/PeepholeOptimizer.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char DeadInstructions::ID;
INITIALIZE_PASS(DeadInstructions, "kgpu-dead-instructions",
                "Dead code elimination before allocation", false, false)

FunctionPass *llvm::createDeadInstructionsPass() {
  return new DeadInstructions;
}

static bool isDead(const MachineInstr &MI, const MachineRegisterInfo &MRI) {
  const auto IsUnused = [&](const MachineOperand &MO) {
    return !MO.isReg() || !MO.isDef() ||
           (MO.getReg().isVirtual() &&
            all_of(MRI.use_nodbg_instructions(MO.getReg()),
                   [&MI](const MachineInstr &User) { return &User == &MI; }));
  };
  bool SawStore = false;
  return all_of(MI.operands(), IsUnused) && !MI.isInlineAsm() &&
         (MI.isPHI() || MI.isSafeToMove(/*AA=*/nullptr, SawStore));
}

bool DeadInstructions::runOnMachineFunction(MachineFunction &MF) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  bool Changed = false, ChangedNow;
  // A block may precede the defs of its operands in the layout.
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
