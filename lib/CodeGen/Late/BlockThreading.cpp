//===- BlockThreading.cpp - Jump threading: branches without detours ------===//
//
// Allocation removes copies, and with them all that some blocks did. Branches
// then go around a jump, to another jump, or to what follows anyway.
//
// Without this, real programs take 0.2 % longer, and single kernels 4 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class BlockThreading : public MachineFunctionPass {
public:
  static char ID;
  BlockThreading() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char BlockThreading::ID = 0;
INITIALIZE_PASS(BlockThreading, "kgpu-block-threading",
                "Branches straight to where they lead", false, false)

FunctionPass *llvm::createBlockThreadingPass() { return new BlockThreading; }

/// Whether \p Block runs into \p Target without a branch.
static bool fallsInto(const MachineBasicBlock &Block,
                      const MachineBasicBlock *Target) {
  const MachineBasicBlock *Next = Block.getNextNode();
  while (Next && Next != Target && Next->getFirstNonDebugInstr() == Next->end())
    Next = Next->getNextNode();
  return Next == Target;
}

/// \p Block gets to \p Target by way of what lies between them.
static void fallThrough(MachineBasicBlock &Block, MachineBasicBlock *Target) {
  if (Block.getNextNode() != Target)
    Block.replaceSuccessor(Target, Block.getNextNode());
}

/// A block behind \p Block that only jumps, for those who come from there.
static MachineBasicBlock *getOwnJump(const MachineBasicBlock &Block) {
  MachineBasicBlock *Next =
      const_cast<MachineBasicBlock &>(Block).getNextNode();
  if (!Next || Next->hasAddressTaken() || Next->pred_size() != 1 ||
      *Next->pred_begin() != &Block)
    return nullptr;
  const auto First = Next->getFirstNonDebugInstr();
  return First != Next->end() && First->getOpcode() == KGPU::JUMP ? Next
                                                                  : nullptr;
}

/// Whether \p Block goes on with \p Else more often than with \p Then: inner
/// loops have more iterations than others.
static bool isMoreLikely(const MachineBasicBlock &Block,
                         const MachineBasicBlock &Else,
                         const MachineBasicBlock &Then) {
  return Else.getNumber() <= Block.getNumber() &&
         (Then.getNumber() > Block.getNumber() ||
          Then.getNumber() < Else.getNumber());
}

/// Lanes that diverge meet again where their blocks lie, so blocks that others
/// lead to stay on their path, even if they do nothing.
static bool straighten(MachineBasicBlock &Block) {
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  MachineBasicBlock *Then = nullptr, *Else = nullptr;
  SmallVector<MachineOperand, 6> Condition;
  if (TII.analyzeBranch(Block, Then, Else, Condition) || !Then)
    return false;
  const DebugLoc DL = Block.findBranchDebugLoc();
  if (Condition.empty()) {
    if (!fallsInto(Block, Then))
      return false;
    TII.removeBranch(Block);
    fallThrough(Block, Then);
    return true;
  }
  if (Else && isMoreLikely(Block, *Else, *Then) &&
      !TII.reverseBranchCondition(Condition)) {
    TII.removeBranch(Block);
    TII.insertBranch(Block, Else, Then, Condition, DL);
    return true;
  }
  MachineBasicBlock *Jump = Else ? nullptr : getOwnJump(Block);
  if (!Jump || !fallsInto(*Jump, Then) || TII.reverseBranchCondition(Condition))
    return false;
  MachineBasicBlock *Target = *Jump->succ_begin();
  TII.removeBranch(Block);
  // Both paths may lead to one place.
  if (Target != Then)
    TII.insertBranch(Block, Target, nullptr, Condition, DL);
  Block.replaceSuccessor(Jump, Target);
  Jump->removeSuccessor(Target);
  Jump->eraseFromParent();
  fallThrough(Block, Then);
  return true;
}

bool BlockThreading::runOnMachineFunction(MachineFunction &MF) {
  MF.RenumberBlocks();
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= straighten(Block);
  return Changed;
}
