//===- UniformUnswitching.cpp - Unswitch loops with uniform conditions ----===//
//
// Moves conditions out of loops if they are the same in all work-items, such as
// those that compare arguments. Each result gets a copy of the loop:
//
//   for (int i = 0; i < n; i++)           if (squares)
//     s += squares ? x[i] * x[i]            for (int i = 0; i < n; i++)
//                  : x[i];          =>        s += x[i] * x[i];
//                                         else
//                                           for (int i = 0; i < n; i++)
//                                             s += x[i];
//
// Loops without branches can be unrolled, which merges their loads. LLVM's loop
// unswitching, which only runs at -O3, also copies loops for conditions that
// differ between lanes: a wave would execute both copies.
//
// Without this, loops that test an argument run up to 3.8 times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformitySources.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "Transforms/Flow/LoopUnswitching.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {
class UniformUnswitching : public FunctionPass {
public:
  static char ID;
  UniformUnswitching() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequiredID(LoopSimplifyID);
    AU.addRequiredID(LCSSAID);
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
    AU.addPreservedID(LoopSimplifyID);
    AU.addPreservedID(LCSSAID);
  }
};
} // namespace

char UniformUnswitching::ID;
INITIALIZE_PASS(UniformUnswitching, "kgpu-uniform-unswitching",
                "Unswitch loops with uniform conditions", false, false)

FunctionPass *llvm::createUniformUnswitchingPass() {
  return new UniformUnswitching;
}

/// Replaces the first case of \p Switch with a branch, whose condition is
/// returned.
static Value &splitFirstCase(SwitchInst &Switch, const Loop &L, LoopInfo &Loops,
                             DominatorTree &Tree) {
  BasicBlock *Block = Switch.getParent(),
             *Others = SplitBlock(Block, &Switch, &Tree, &Loops);
  const auto Case = Switch.case_begin();
  BasicBlock *Target = Case->getCaseSuccessor();
  auto &Condition =
      *new ICmpInst(L.getLoopPreheader()->getTerminator(), ICmpInst::ICMP_EQ,
                    Switch.getCondition(), Case->getCaseValue());
  ReplaceInstWithInst(Block->getTerminator(),
                      BranchInst::Create(Target, Others, &Condition));
  for (PHINode &Phi : Target->phis())
    Phi.addIncoming(Phi.getIncomingValueForBlock(Others), Block);
  Tree.insertEdge(Block, Target);
  Target->removePredecessor(Others, /*KeepOneInputPHIs=*/true);
  Switch.removeCase(Case);
  if (!is_contained(successors(Others), Target))
    Tree.deleteEdge(Others, Target);
  return Condition;
}

/// The loop-invariant uniform value that \p I tests; null if it isn't a branch,
/// switch or select, or tests another one.
static const Value *getTestedValue(const Instruction &I, const Loop &L) {
  const Value *Tested = nullptr;
  if (const auto *Branch = dyn_cast<BranchInst>(&I))
    Tested = Branch->isConditional() ? Branch->getCondition() : nullptr;
  else if (const auto *Switch = dyn_cast<SwitchInst>(&I))
    Tested = Switch->getNumCases() ? Switch->getCondition() : nullptr;
  else if (const auto *Select = dyn_cast<SelectInst>(&I))
    Tested = Select->getCondition();
  return Tested && !isa<Constant>(Tested) && L.isLoopInvariant(Tested) &&
                 !Tested->getType()->isVectorTy() &&
                 KGPU::isUniformInWave(*Tested)
             ? Tested
             : nullptr;
}

/// Returns a condition to unswitch \p L for; null if there is none, or if
/// copies of the loop would be too long. Only considers tests in innermost
/// loops, since others execute less often.
static Value *findCondition(const Loop &L, LoopInfo &Loops,
                            DominatorTree &Tree) {
  constexpr unsigned MaxSize = 100;
  unsigned Size = 0;
  Instruction *Found = nullptr;
  for (BasicBlock *Block : L.blocks()) {
    const bool IsInnermost = Loops.getLoopFor(Block)->isInnermost();
    for (Instruction &I : *Block) {
      const auto *Call = dyn_cast<CallBase>(&I);
      if (++Size > MaxSize ||
          (Call && (Call->isConvergent() || Call->cannotDuplicate())))
        return nullptr;
      if (!Found && IsInnermost && getTestedValue(I, L))
        Found = &I;
    }
  }
  if (auto *Switch = dyn_cast_or_null<SwitchInst>(Found))
    return &splitFirstCase(*Switch, L, Loops, Tree);
  return Found ? const_cast<Value *>(getTestedValue(*Found, L)) : nullptr;
}

bool UniformUnswitching::runOnFunction(Function &F) {
  // A loop may test several conditions.
  constexpr unsigned MaxCopies = 8;
  if (skipFunction(F) || !KGPU::isOpenclKernelFunction(F))
    return false;
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  SmallVector<Loop *, 8> Left = Loops.getLoopsInPreorder();
  unsigned NumCopies = 0;
  for (unsigned N = 0; N != Left.size() && NumCopies != MaxCopies; ++N)
    while (Value *Condition =
               Left[N]->isLoopSimplifyForm() && NumCopies != MaxCopies
                   ? findCondition(*Left[N], Loops, Tree)
                   : nullptr) {
      Loop &Copy = KGPU::unswitchLoop(*Left[N], *Condition, Loops, Tree);
      KGPU::replaceInLoop(*Condition, true, *Left[N]);
      KGPU::replaceInLoop(*Condition, false, Copy);
      for (Loop *New : Copy.getLoopsInPreorder())
        Left.push_back(New);
      ++NumCopies;
    }
  return NumCopies;
}
