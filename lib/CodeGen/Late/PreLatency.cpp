//===- PreLatency.cpp - Mark where lanes reconverge (join points) ---------===//
//
// Marks the instructions at which diverged lanes reconverge: the targets of
// forward branches, the instructions after backward branches and yields, and
// the end of kernels that yield.
//
// A write to the address register locks it. Also marks the last use of each
// value of that register, which unlocks it.
//
// Also legalises branches: most can't be the first instruction of the block to
// which they lead, and a jump after a conditional branch moves to a new block.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Late/Nops.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class PreLatency : public MachineFunctionPass {
public:
  static char ID;
  PreLatency() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char PreLatency::ID = 0;
INITIALIZE_PASS(PreLatency, "kgpu-pre-latency", "KGPU Pre Latency Pass", false,
                false)

FunctionPass *llvm::createKGPUPreLatencyPass() { return new PreLatency; }

//===----------------------------------------------------------------------===//
// Branches
//===----------------------------------------------------------------------===//

static void legalizeSelfBranch(MachineBasicBlock &MBB) {
  if (MBB.empty())
    return;
  MachineInstr &First = MBB.front();
  auto Second = std::next(First.getIterator());
  if ((Second != MBB.end() && Second->getOpcode() != KGPU::JUMP) ||
      FLOWInstrInfo::isGetLast(First) ||
      FLOWInstrInfo::getBranchAddress(First) != &MBB)
    return;
  KGPU::moveJoinPoint(First, KGPU::insertNop(MBB, First, First.getDebugLoc(),
                                             /*Repeat=*/0, 1));
}

static void splitOffJump(MachineBasicBlock &MBB) {
  if (MBB.size() < 2)
    return;
  MachineInstr &Jump = MBB.back();
  if (Jump.getOpcode() != KGPU::JUMP ||
      !FLOWInstrInfo::isBranch(*std::prev(Jump.getIterator())))
    return;
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock *New = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), New);
  MachineBasicBlock *Target = FLOWInstrInfo::getBranchAddress(Jump);
  New->splice(New->end(), &MBB, Jump);
  for (const auto &LiveIn : Target->liveins())
    New->addLiveIn(LiveIn);
  // The conditional branch may have the same target.
  if (FLOWInstrInfo::getBranchAddress(MBB.back()) != Target)
    MBB.removeSuccessor(Target);
  MBB.addSuccessor(New);
  New->addSuccessor(Target);
}

//===----------------------------------------------------------------------===//
// Join points
//===----------------------------------------------------------------------===//

static void addJoinPointAtStart(MachineBasicBlock &MBB) {
  if (!MBB.empty())
    return KGPUInstrInfo::attachJoinPoint(MBB.front());
  for (MachineBasicBlock *Next : MBB.successors()) {
    if (Next->empty())
      KCLC_UNREACHABLE("false && \" Jump to an empty block is not expected \"");
    KGPUInstrInfo::attachJoinPoint(Next->front());
  }
}

/// Lanes that leave a loop wait after its last branch for the others.
static void addJoinPointAfter(MachineInstr &Branch) {
  MachineBasicBlock &MBB = *Branch.getParent();
  auto Next = std::next(Branch.getIterator());
  if (Next != MBB.end())
    return KGPUInstrInfo::attachJoinPoint(*Next);
  for (auto Block = std::next(MBB.getIterator());
       Block != MBB.getParent()->end(); ++Block)
    if (!Block->empty())
      return KGPUInstrInfo::attachJoinPoint(Block->front());
  // A block can't continue after its jump.
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock *End = MF.CreateMachineBasicBlock();
  MF.push_back(End);
  KGPU::insertNop(*End, End->end(), Branch.getDebugLoc(), /*Repeat=*/0,
                  Mod::JoinPoint);
}

/// Maps empty blocks with one successor to the end of their chain. A chain may
/// have thousands of blocks, with a branch to each of them.
using EmptyChains = DenseMap<MachineBasicBlock *, MachineBasicBlock *>;

static MachineBasicBlock *skipEmptyBlocks(MachineBasicBlock *Target,
                                          EmptyChains &Ends) {
  SmallVector<MachineBasicBlock *, 8> Skipped;
  while (Target->empty() && Target->succ_size() == 1) {
    Skipped.push_back(Target);
    MachineBasicBlock *const End = Ends.lookup(Target);
    Target = End ? End : *Target->succ_begin();
  }
  for (MachineBasicBlock *Block : Skipped)
    Ends[Block] = Target;
  return Target;
}

static void addJoinPointFor(MachineInstr &Branch, bool IsBackward,
                            EmptyChains &Ends) {
  if (IsBackward)
    return addJoinPointAfter(Branch);
  MachineBasicBlock *Target =
      skipEmptyBlocks(FLOWInstrInfo::getBranchAddress(Branch), Ends);
  if (!Target->empty())
    return addJoinPointAtStart(*Target);
  for (MachineBasicBlock *Next : Target->successors())
    addJoinPointAtStart(*Next);
}

static void placeJoinPoints(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  bool Yields = KGPU::isOpenclKernelFunction(F) &&
                KGPUTargetMachine::get(MF).Functions.get_function_attribute(
                    &F, KGPU::FuncHasYield);
  SmallPtrSet<const MachineBasicBlock *, 16> Visited;
  EmptyChains Ends;
  for (MachineBasicBlock &MBB : MF) {
    Visited.insert(&MBB);
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (FLOWInstrInfo::isBranch(MI)) {
        addJoinPointFor(MI, Visited.count(FLOWInstrInfo::getBranchAddress(MI)),
                        Ends);
      } else if (MI.getOpcode() == KGPU::END && Yields) {
        KGPUInstrInfo::attachJoinPoint(MI);
      } else if (MI.getOpcode() == KGPU::YIELD) {
        auto NextMI = std::next(MI.getIterator());
        KCLC_ASSERT(NextMI != MBB.end() &&
                    "An instruction is expected after yield");
        KGPUInstrInfo::attachJoinPoint(*NextMI);
      }
    }
  }
}

//===----------------------------------------------------------------------===//
// The address register
//===----------------------------------------------------------------------===//

static void unlockAddressRegister(MachineFunction &MF) {
  MachineInstr *LastReader = nullptr;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB) {
      if (MOVCVTInstrInfo::isMOVA0Instr(MI)) {
        if (LastReader)
          KGPUInstrInfo::setUnlockBit(*LastReader);
        LastReader = nullptr;
      } else if (MI.readsRegister(KGPU::HW_A0)) {
        LastReader = &MI;
      }
    }
  if (LastReader)
    KGPUInstrInfo::setUnlockBit(*LastReader);
}

bool PreLatency::runOnMachineFunction(MachineFunction &MF) {
  for (MachineBasicBlock &MBB : MF)
    legalizeSelfBranch(MBB);
  placeJoinPoints(MF);
  unlockAddressRegister(MF);
  for (MachineBasicBlock &MBB : MF)
    splitOffJump(MBB);
  return true;
}
