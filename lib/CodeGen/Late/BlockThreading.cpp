//===- BlockThreading.cpp - Remove needless jumps (branch folding) --------===//
//
// Some blocks are empty after register allocation, since their copies were
// coalesced. This pass removes jumps to the next block. If a conditional branch
// only skips a block with a jump, it usually inverts the condition (here by the
// modifier 17), branches to the target of the jump, and removes the block. The
// block must not have other predecessors:
//
//   BRANCH $p0_0, %bb.3, 1         BRANCH $p0_0, %bb.5, 17
// bb.2:                       =>
//   JUMP %bb.5
// bb.3:                          bb.3:
//
// If a block ends with a branch and a jump, and only the jump starts another
// iteration of the innermost loop, their targets are usually swapped: the more
// frequent path then executes only one of them.
//
// Without this, real programs run 0.2 % longer, and some kernels 4 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "Passes.h"
#include "Support/RegisteredOption.h"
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
INITIALIZE_PASS(BlockThreading, "kgpu-block-threading", "Remove needless jumps",
                false, false)

FunctionPass *llvm::createBlockThreadingPass() { return new BlockThreading; }

/// Whether \p Block falls through to \p Target: only empty blocks are in
/// between.
static bool canFallThrough(const MachineBasicBlock &Block,
                           const MachineBasicBlock *Target) {
  const MachineBasicBlock *Next = Block.getNextNode();
  while (Next && Next != Target && Next->getFirstNonDebugInstr() == Next->end())
    Next = Next->getNextNode();
  return Next == Target;
}

/// Makes \p Block fall through to \p Target. Empty blocks in between become its
/// successors instead.
static void fallThrough(MachineBasicBlock &Block, MachineBasicBlock *Target) {
  if (Block.getNextNode() != Target)
    Block.replaceSuccessor(Target, Block.getNextNode());
}

/// Returns the next block if it only jumps and \p Block is its only
/// predecessor, or null.
static MachineBasicBlock *getJumpBlock(const MachineBasicBlock &Block) {
  MachineBasicBlock *Next =
      const_cast<MachineBasicBlock &>(Block).getNextNode();
  if (!Next || Next->hasAddressTaken() || Next->pred_size() != 1 ||
      *Next->pred_begin() != &Block)
    return nullptr;
  const auto First = Next->getFirstNonDebugInstr();
  return First != Next->end() && First->getOpcode() == KGPU::JUMP ? Next
                                                                  : nullptr;
}

/// Whether \p Block branches to \p Else more often than to \p Then: only \p
/// Else is a loop header, or the header of an inner loop.
static bool isMoreLikely(const MachineBasicBlock &Block,
                         const MachineBasicBlock &Else,
                         const MachineBasicBlock &Then) {
  return Else.getNumber() <= Block.getNumber() &&
         (Then.getNumber() > Block.getNumber() ||
          Then.getNumber() < Else.getNumber());
}

/// Lanes reconverge in the order of the layout. So blocks with other
/// predecessors stay on the path, even if they are empty.
static bool foldBranch(MachineBasicBlock &Block) {
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  MachineBasicBlock *Then = nullptr, *Else = nullptr;
  SmallVector<MachineOperand, 6> Condition;
  if (TII.analyzeBranch(Block, Then, Else, Condition) || !Then)
    return false;
  const DebugLoc DL = Block.findBranchDebugLoc();
  if (Condition.empty()) {
    if (!canFallThrough(Block, Then))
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
  MachineBasicBlock *Jump = Else ? nullptr : getJumpBlock(Block);
  if (!Jump || !canFallThrough(*Jump, Then) ||
      TII.reverseBranchCondition(Condition))
    return false;
  MachineBasicBlock *Target = *Jump->succ_begin();
  TII.removeBranch(Block);
  // Both successors may be the same block.
  if (Target != Then)
    TII.insertBranch(Block, Target, nullptr, Condition, DL);
  Block.replaceSuccessor(Jump, Target);
  Jump->removeSuccessor(Target);
  Jump->eraseFromParent();
  fallThrough(Block, Then);
  return true;
}

bool BlockThreading::runOnMachineFunction(MachineFunction &MF) {
  if (KGPU::getRegisteredOption<bool>("disable-branch-fold"))
    return false;
  MF.RenumberBlocks();
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= foldBranch(Block);
  return Changed;
}
