//===- LoopIfConversion.cpp - If-conversion: loops without short branches -===//
//
// Lets all lanes compute the short arms of branches in innermost loops, and
// selects choose. Such a loop can be unrolled, and the loads of its iterations
// start together instead of one after the other.
//
//   loop:                                    loop:
//     %y = load ...                            %y = load ...
//     %c = icmp slt %y, %x                     %c = icmp slt %y, %x
//     br %c, label %more, label %next          %n = add %r, 1
//   more:                                =>    %s = select %c, %n, %r
//     %n = add %r, 1                           ...
//     br label %next
//   next:
//     %s = phi [ %n, %more ], [ %r, %loop ]
//
// Branches that all lanes take alike stay, and so does what does more than
// compute: reads of memory may lie outside of it in other lanes.
//
// Without this, real programs take 0.1 % longer, and single kernels up to 38 %.
//
//===----------------------------------------------------------------------===//

#include "Chip/ModuleInfo.h"
#include "Passes.h"
#include "Transforms/Flow/FlowDiamond.h"
#include "Transforms/Flow/FlowPasses.h"
#include "Transforms/Flow/ShortCircuits.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"

using namespace llvm;

namespace {

class LoopIfConversion : public FunctionPass {
public:
  static char ID;
  LoopIfConversion() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
};

} // namespace

char LoopIfConversion::ID;
INITIALIZE_PASS_BEGIN(LoopIfConversion, "kgpu-loop-if-conversion",
                      "Loops without short branches", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(LoopIfConversion, "kgpu-loop-if-conversion",
                    "Loops without short branches", false, false)

FunctionPass *llvm::createLoopIfConversionPass() {
  return new LoopIfConversion;
}

namespace {

/// Removes the branches of innermost loops.
class Straightener {
public:
  Straightener(Function &F, DominatorTree &DT, LoopInfo &LI)
      : LI(LI), DTU(DT, DomTreeUpdater::UpdateStrategy::Eager), Uniform(F) {}

  bool straighten(const Loop &L);

private:
  bool joinWays(Instruction &Parting, const Loop &L);
  bool joinTests(BranchInst &First, const Loop &L);

  LoopInfo &LI;
  DomTreeUpdater DTU;
  KGPU::UniformBranches Uniform;
};

} // namespace

static unsigned getMostSteps(const Instruction &Parting) {
  constexpr unsigned RareSteps = 8;
  const auto *Branch = dyn_cast<BranchInst>(&Parting);
  const auto *Test =
      Branch ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
  if (!Test || !Test->isEquality() || isa<Constant>(Test->getOperand(1)))
    return KGPU::MaxSpeculationCost;
  // Two numbers are seldom equal.
  const bool Differs = Test->getPredicate() == ICmpInst::ICMP_NE;
  const auto HasArm = [Branch](unsigned Way) {
    return Branch->getSuccessor(Way)->getUniquePredecessor() != nullptr;
  };
  return HasArm(Differs) && !HasArm(!Differs) ? RareSteps
                                              : KGPU::MaxSpeculationCost;
}

bool Straightener::joinWays(Instruction &Parting, const Loop &L) {
  KGPU::FlowDiamond All(Parting);
  if (!All.getEnd() || All.getEnd() == L.getHeader() ||
      !L.contains(All.getEnd()) ||
      All.getSpeculationCost() > getMostSteps(Parting) ||
      Uniform.contains(Parting))
    return false;
  All.join(DTU, LI);
  return true;
}

/// Joins a test with the next one that some of its lanes make, where both may
/// lead to the same place.
bool Straightener::joinTests(BranchInst &First, const Loop &L) {
  constexpr unsigned StepsOfTest = 8;
  const auto StaysInside = [&](const BasicBlock *To) {
    return To != L.getHeader() && L.contains(To);
  };
  for (const unsigned Way : {0, 1}) {
    const KGPU::ShortCircuit Next = KGPU::findNextTest(First, Way);
    if (!Next.Branch || !StaysInside(Next.Shared) || !StaysInside(Next.Other) ||
        KGPU::getSpeculationCost(*Next.Branch->getParent()) > StepsOfTest ||
        Uniform.contains(First))
      continue;
    LI.removeBlock(Next.Branch->getParent());
    KGPU::joinTests(First, Next, DTU);
    return true;
  }
  return false;
}

bool Straightener::straighten(const Loop &L) {
  constexpr unsigned MostBlocks = 32;
  bool Changed = false;
  for (bool Again = L.getNumBlocks() > 1 && L.getNumBlocks() <= MostBlocks;
       Again;) {
    Again = false;
    // From the inner branches to the outer ones, whose arms they are in.
    for (BasicBlock *Block : reverse(L.getBlocks())) {
      Instruction &End = *Block->getTerminator();
      auto *Branch = dyn_cast<BranchInst>(&End);
      if (End.getNumSuccessors() < 2 ||
          !(joinWays(End, L) ||
            (Branch && Branch->isConditional() && joinTests(*Branch, L))))
        continue;
      Again = Changed = true;
      break;
    }
  }
  return Changed;
}

bool LoopIfConversion::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  auto &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Straightener S(F, getAnalysis<DominatorTreeWrapperPass>().getDomTree(), LI);
  bool Changed = false;
  for (const Loop *L : LI.getLoopsInPreorder())
    if (L->isInnermost())
      Changed |= S.straighten(*L);
  return Changed;
}
