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
#include "llvm/IR/IRBuilder.h"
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

static bool isLatch(const BasicBlock &Block, const LoopInfo &Loops) {
  return any_of(successors(&Block), [&](const BasicBlock *Successor) {
    return Loops.isLoopHeader(Successor) &&
           Loops.getLoopFor(Successor)->contains(&Block);
  });
}

/// Lets a branch on \p Condition, which holds if \p Switch tests one of
/// \p Values, handle these values, all of which lead to \p Target.
static void splitCases(SwitchInst &Switch, ArrayRef<ConstantInt *> Values,
                       BasicBlock &Target, Value &Condition, LoopInfo &Loops,
                       DominatorTree &Tree) {
  BasicBlock *Block = Switch.getParent(),
             *Others = SplitBlock(Block, &Switch, &Tree, &Loops);
  ReplaceInstWithInst(Block->getTerminator(),
                      BranchInst::Create(&Target, Others, &Condition));
  for (PHINode &Phi : Target.phis())
    Phi.addIncoming(Phi.getIncomingValueForBlock(Others), Block);
  Tree.insertEdge(Block, &Target);
  for (ConstantInt *Value : Values)
    if (const auto Case = Switch.findCaseValue(Value);
        Case != Switch.case_default()) {
      Target.removePredecessor(Others, /*KeepOneInputPHIs=*/true);
      Switch.removeCase(Case);
    }
  if (!is_contained(successors(Others), &Target))
    Tree.deleteEdge(Others, &Target);
}

/// The successor of \p Switch for all of \p Values; null if they differ.
static BasicBlock *getCommonTarget(SwitchInst &Switch,
                                   ArrayRef<ConstantInt *> Values) {
  BasicBlock *Target = Switch.findCaseValue(Values.front())->getCaseSuccessor();
  return all_of(Values,
                [&](ConstantInt *Value) {
                  return Switch.findCaseValue(Value)->getCaseSuccessor() ==
                         Target;
                })
             ? Target
             : nullptr;
}

/// Replaces the cases for the first target of \p First with a branch, whose
/// condition is returned. Other switches in \p L that test the same value get a
/// branch on the same condition: they would need copies of their own otherwise,
/// half of which never run.
static Value &splitFirstTarget(SwitchInst &First, const Loop &L,
                               LoopInfo &Loops, DominatorTree &Tree) {
  Value *Tested = First.getCondition();
  IRBuilder<> B(L.getLoopPreheader()->getTerminator());
  SmallVector<ConstantInt *, 4> Values;
  Value *Condition = nullptr;
  for (const auto &Case : First.cases())
    if (Case.getCaseSuccessor() == First.case_begin()->getCaseSuccessor()) {
      Values.push_back(Case.getCaseValue());
      Value *IsCase = B.CreateICmpEQ(Tested, Case.getCaseValue());
      Condition = Condition ? B.CreateOr(Condition, IsCase) : IsCase;
    }
  const SmallVector<BasicBlock *, 16> Blocks(L.blocks());
  for (BasicBlock *Block : Blocks)
    if (auto *Switch = dyn_cast<SwitchInst>(Block->getTerminator());
        Switch && Switch->getCondition() == Tested && !isLatch(*Block, Loops))
      if (BasicBlock *Target = getCommonTarget(*Switch, Values))
        splitCases(*Switch, Values, *Target, *Condition, Loops, Tree);
  return *Condition;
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

/// Whether a branch on a constant, which an earlier condition left, leads past
/// \p Block.
static bool isSkipped(const BasicBlock &Block) {
  const BasicBlock *Before = Block.getSinglePredecessor();
  const auto *Branch =
      Before ? dyn_cast<BranchInst>(Before->getTerminator()) : nullptr;
  const auto *Result = Branch && Branch->isConditional()
                           ? dyn_cast<ConstantInt>(Branch->getCondition())
                           : nullptr;
  return Result && Branch->getSuccessor(Result->isZero()) != &Block;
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
    const bool IsCandidate =
        Loops.getLoopFor(Block)->isInnermost() && !isSkipped(*Block);
    for (Instruction &I : *Block) {
      const auto *Call = dyn_cast<CallBase>(&I);
      if (++Size > MaxSize ||
          (Call && (Call->isConvergent() || Call->cannotDuplicate())))
        return nullptr;
      // Splitting the cases of a latch would give the loop two latches.
      if (!Found && IsCandidate && getTestedValue(I, L) &&
          !(isa<SwitchInst>(I) && isLatch(*Block, Loops)))
        Found = &I;
    }
  }
  if (auto *Switch = dyn_cast_or_null<SwitchInst>(Found))
    return &splitFirstTarget(*Switch, L, Loops, Tree);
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
