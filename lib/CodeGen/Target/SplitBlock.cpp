//===- SplitBlock.cpp - Split basic blocks and CFG edges ------------------===//

#include "CodeGen/Target/SplitBlock.h"
#include "llvm/CodeGen/LivePhysRegs.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetInstrInfo.h"

using namespace llvm;

// Both functions put the new block directly after the old one in the layout, then move CFG edges
// and PHI operands over to it. Only splitBefore() computes live-ins for physical registers.
MachineBasicBlock &KGPU::splitBefore(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock &Rest = *MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), &Rest);
  Rest.splice(Rest.end(), &MBB, MI.getIterator(), MBB.end());
  // This has to precede addSuccessor(), or Rest would become its own successor.
  Rest.transferSuccessorsAndUpdatePHIs(&MBB);
  MBB.addSuccessor(&Rest);
  LivePhysRegs Live;
  computeAndAddLiveIns(Live, Rest);
  return Rest;
}

MachineBasicBlock *KGPU::splitEdge(MachineBasicBlock &From,
                                   MachineBasicBlock &To) {
  MachineFunction &MF = *From.getParent();
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  MachineBasicBlock *Then = nullptr, *Else = nullptr;
  SmallVector<MachineOperand, 4> Condition;
  // analyzeBranch() returns true on failure. If From just falls through, both targets stay null
  // and thus equal, so that edge isn't split, either.
  if (From.hasAddressTaken() || To.hasAddressTaken() ||
      TII.analyzeBranch(From, Then, Else, Condition) || Then == Else)
    return nullptr;
  MachineBasicBlock *Next = From.getNextNode();
  MachineBasicBlock &New = *MF.CreateMachineBasicBlock(From.getBasicBlock());
  MF.insert(std::next(From.getIterator()), &New);
  From.ReplaceUsesOfBlockWith(&To, &New);
  // If To was the fall-through, New takes its place. Otherwise From may need a branch to Next,
  // which is now behind New.
  From.updateTerminator(Next == &To ? &New : Next);
  New.addSuccessor(&To);
  To.replacePhiUsesWith(&From, &New);
  if (!New.isLayoutSuccessor(&To))
    TII.insertBranch(New, &To, nullptr, {}, DebugLoc());
  return &New;
}
