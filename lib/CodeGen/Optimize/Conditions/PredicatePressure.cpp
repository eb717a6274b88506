//===- PredicatePressure.cpp - Conditions that wait for their branches ----===//

#include "CodeGen/Optimize/Conditions/PredicatePressure.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

using Blocks = SmallPtrSet<const MachineBasicBlock *, 16>;

/// Adds to \p Life the blocks in which \p Condition waits for a reader, if it
/// comes from \p Start.
static void addLife(Register Condition, const MachineBasicBlock &Start,
                    Blocks &Life) {
  const MachineRegisterInfo &MRI = Start.getParent()->getRegInfo();
  SmallVector<const MachineBasicBlock *, 16> Ends;
  for (const MachineInstr &Reader : MRI.use_nodbg_instructions(Condition))
    Ends.push_back(Reader.getParent());
  Life.insert(&Start);
  while (!Ends.empty()) {
    const MachineBasicBlock *Block = Ends.pop_back_val();
    if (Life.insert(Block).second)
      Ends.append(Block->pred_begin(), Block->pred_end());
  }
}

bool KGPU::canShareCondition(const MachineInstr &Earlier,
                             const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Kept = Earlier.getOperand(0).getReg(),
                 Shared = MI.getOperand(0).getReg();
  Blocks Life;
  addLife(Kept, *Earlier.getParent(), Life);
  addLife(Shared, *Earlier.getParent(), Life);
  DenseMap<const MachineBasicBlock *, unsigned> Others;
  for (unsigned N = 0; N != MRI.getNumVirtRegs(); ++N) {
    const Register Reg = Register::index2VirtReg(N);
    const MachineInstr *Definition =
        Reg != Kept && Reg != Shared && MRI.getRegClass(Reg) == &PredRCRegClass
            ? MRI.getUniqueVRegDef(Reg)
            : nullptr;
    if (!Definition)
      continue;
    Blocks Other;
    addLife(Reg, *Definition->getParent(), Other);
    for (const MachineBasicBlock *Block : Other)
      if (Life.count(Block) && ++Others[Block] == PredRCRegClass.getNumRegs())
        return false;
  }
  return true;
}
