//===- PredicatePressure.cpp - Conditions that wait for their branches ----===//

#include "CodeGen/Optimize/Conditions/PredicatePressure.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Adds to \p Life the blocks from \p Start to the readers of \p Condition;
/// false if there are too many.
bool PredicatePressure::addLife(const MachineInstr &Condition,
                                const MachineBasicBlock &Start, Blocks &Life) {
  const MachineRegisterInfo &MRI = Start.getParent()->getRegInfo();
  SmallVector<const MachineBasicBlock *, 16> Ends;
  for (const MachineInstr &Reader :
       MRI.use_nodbg_instructions(Condition.getOperand(0).getReg()))
    Ends.push_back(Reader.getParent());
  Life.insert(&Start);
  // Conditions are often moved to where the code before waits for its own.
  Life.insert(Start.pred_begin(), Start.pred_end());
  while (!Ends.empty()) {
    const MachineBasicBlock *Block = Ends.pop_back_val();
    if (!Life.insert(Block).second)
      continue;
    if (Life.size() > LongestLife)
      return false;
    Ends.append(Block->pred_begin(), Block->pred_end());
  }
  return true;
}

void PredicatePressure::count(const Blocks &Life, int Change) {
  for (const MachineBasicBlock *Block : Life)
    Counts[Block->getNumber()] += Change;
}

PredicatePressure::PredicatePressure(const MachineFunction &MF)
    : Counts(MF.getNumBlockIDs()) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned N = 0; N != MRI.getNumVirtRegs(); ++N) {
    const Register Reg = Register::index2VirtReg(N);
    const MachineInstr *Condition = MRI.getRegClass(Reg) == &PredRCRegClass
                                        ? MRI.getUniqueVRegDef(Reg)
                                        : nullptr;
    if (!Condition)
      continue;
    Blocks Life;
    addLife(*Condition, *Condition->getParent(), Life);
    count(Life, 1);
  }
}

bool PredicatePressure::share(const MachineInstr &Earlier,
                              const MachineInstr &MI) {
  Blocks Before, Own, Both;
  addLife(Earlier, *Earlier.getParent(), Before);
  addLife(MI, *MI.getParent(), Own);
  if (!addLife(Earlier, *Earlier.getParent(), Both) ||
      !addLife(MI, *Earlier.getParent(), Both) ||
      any_of(Both, [&](const MachineBasicBlock *Block) {
        return Counts[Block->getNumber()] - Before.count(Block) -
                   Own.count(Block) >=
               PredRCRegClass.getNumRegs();
      }))
    return false;
  count(Before, -1);
  count(Own, -1);
  count(Both, 1);
  return true;
}
