//===- PredicatePressure.cpp - Pressure on predicate registers ------------===//

#include "CodeGen/Optimize/Conditions/PredicatePressure.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Adds the blocks from \p Start to the uses of \p Condition to \p Live.
/// Returns false if there are more than MaxLiveBlocks.
bool PredicatePressure::addLiveBlocks(const MachineInstr &Condition,
                                      const MachineBasicBlock &Start,
                                      Blocks &Live) {
  const MachineRegisterInfo &MRI = Start.getParent()->getRegInfo();
  SmallVector<const MachineBasicBlock *, 16> Ends;
  for (const MachineInstr &User :
       MRI.use_nodbg_instructions(Condition.getOperand(0).getReg()))
    Ends.push_back(User.getParent());
  Live.insert(&Start);
  // The scheduler often hoists a condition into the predecessors, to fill the
  // idle slots before their branches.
  Live.insert(Start.pred_begin(), Start.pred_end());
  while (!Ends.empty()) {
    const MachineBasicBlock *Block = Ends.pop_back_val();
    if (!Live.insert(Block).second)
      continue;
    if (Live.size() > MaxLiveBlocks)
      return false;
    Ends.append(Block->pred_begin(), Block->pred_end());
  }
  return true;
}

void PredicatePressure::addPressure(const Blocks &Live, int Change) {
  for (const MachineBasicBlock *Block : Live)
    NumLive[Block->getNumber()] += Change;
}

PredicatePressure::PredicatePressure(const MachineFunction &MF)
    : NumLive(MF.getNumBlockIDs()) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned N = 0; N != MRI.getNumVirtRegs(); ++N) {
    const Register Reg = Register::index2VirtReg(N);
    const MachineInstr *Condition = MRI.getRegClass(Reg) == &PredRCRegClass
                                        ? MRI.getUniqueVRegDef(Reg)
                                        : nullptr;
    if (!Condition)
      continue;
    Blocks Live;
    addLiveBlocks(*Condition, *Condition->getParent(), Live);
    addPressure(Live, 1);
  }
}

bool PredicatePressure::tryShare(const MachineInstr &Earlier,
                                 const MachineInstr &MI) {
  Blocks Before, Own, Both;
  addLiveBlocks(Earlier, *Earlier.getParent(), Before);
  addLiveBlocks(MI, *MI.getParent(), Own);
  if (!addLiveBlocks(Earlier, *Earlier.getParent(), Both) ||
      !addLiveBlocks(MI, *Earlier.getParent(), Both) ||
      any_of(Both, [&](const MachineBasicBlock *Block) {
        return NumLive[Block->getNumber()] - Before.count(Block) -
                   Own.count(Block) >=
               PredRCRegClass.getNumRegs();
      }))
    return false;
  addPressure(Before, -1);
  addPressure(Own, -1);
  addPressure(Both, 1);
  return true;
}
