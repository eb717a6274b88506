//===- LoopCasts.cpp - Remove bitcasts of loop-carried vectors ------------===//
//
// If a loop only uses a vector PHI after a bitcast, and casts the next value
// back, the PHI can have the type in which the loop computes. The bitcasts can
// then move out of the loop:
//
//   loop:
//     %v = phi [ %first, %entry ], [ %words, %loop ]
//     %p = bitcast <4 x i32> %v to <2 x i64>
//     %next = add %p, %step
//     %words = bitcast <2 x i64> %next to <4 x i32>
//
// becomes
//
//     %w = bitcast <4 x i32> %first to <2 x i64>
//   loop:
//     %v = phi [ %w, %entry ], [ %next, %loop ]
//     %next = add %v, %step
//
//===----------------------------------------------------------------------===//

#include "Support/CFGAnalyses.h"
#include "Testing/Passes/TestingPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> Disable("disableCCM", cl::Hidden,
                             cl::desc("Disable Conjugate Code Motion"));

namespace {
class ConjugateCodeMotion : public FunctionPass {
public:
  static char ID;
  ConjugateCodeMotion() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char ConjugateCodeMotion::ID;
INITIALIZE_PASS(ConjugateCodeMotion, "ConjugateCodeMotion",
                "Conjugate Elimination", false, false)

/// Moves \p Cast to its users after the loop.
static void sinkCast(const Loop &L, BitCastInst &Cast) {
  for (Use &U : make_early_inc_range(Cast.uses())) {
    auto *InsertPt = cast<Instruction>(U.getUser());
    if (const auto *Phi = dyn_cast<PHINode>(InsertPt))
      InsertPt = Phi->getIncomingBlock(U)->getTerminator();
    if (!L.contains(InsertPt))
      U = IRBuilder<>(InsertPt).CreateBitCast(Cast.getOperand(0),
                                              Cast.getType());
  }
  if (Cast.use_empty())
    Cast.eraseFromParent();
}

static bool changePhiType(const Loop &L, PHINode &OldPhi) {
  BasicBlock *Predecessor = L.getLoopPredecessor(), *Latch = L.getLoopLatch();
  if (!Predecessor || !Latch || OldPhi.getNumIncomingValues() != 2 ||
      !OldPhi.hasOneUse())
    return false;
  auto *PhiCast = dyn_cast<BitCastInst>(OldPhi.user_back()),
       *LatchCast =
           dyn_cast<BitCastInst>(OldPhi.getIncomingValueForBlock(Latch));
  if (!PhiCast || !LatchCast || !OldPhi.getType()->isVectorTy() ||
      !PhiCast->getType()->isVectorTy() ||
      PhiCast->getType() != LatchCast->getSrcTy())
    return false;
  auto *NewPhi =
      PHINode::Create(PhiCast->getType(), 2, OldPhi.getName(), &OldPhi);
  PhiCast->replaceAllUsesWith(NewPhi);
  NewPhi->addIncoming(
      IRBuilder<>(Predecessor->getTerminator())
          .CreateBitCast(OldPhi.getIncomingValueForBlock(Predecessor),
                         NewPhi->getType()),
      Predecessor);
  NewPhi->addIncoming(LatchCast->getOperand(0), Latch);
  PhiCast->eraseFromParent();
  OldPhi.eraseFromParent();
  sinkCast(L, *LatchCast);
  return true;
}

bool ConjugateCodeMotion::runOnFunction(Function &F) {
  if (Disable)
    return false;
  const DominatorTree Tree(F);
  const LoopInfo Loops(Tree);
  bool Changed = false;
  for (const Loop *L : Loops.getLoopsInPreorder())
    for (PHINode &OldPhi : make_early_inc_range(L->getHeader()->phis()))
      Changed |= changePhiType(*L, OldPhi);
  return Changed;
}
