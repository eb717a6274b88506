//===- LoopCasts.cpp - Values that a loop keeps as another type -----------===//
//
// A loop may take a vector apart in another way than it carries it to its next
// iteration, and cast there and back in each. The value can stay as what the
// loop computes with.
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
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char ConjugateCodeMotion::ID;
INITIALIZE_PASS(ConjugateCodeMotion, "ConjugateCodeMotion",
                "Conjugate Elimination", false, false)

/// Gives users of \p Cast behind the loop casts of their own.
static void castBehind(const Loop &L, BitCastInst &Cast) {
  for (Use &U : make_early_inc_range(Cast.uses())) {
    auto *Place = cast<Instruction>(U.getUser());
    if (const auto *Phi = dyn_cast<PHINode>(Place))
      Place = Phi->getIncomingBlock(U)->getTerminator();
    if (!L.contains(Place))
      U = IRBuilder<>(Place).CreateBitCast(Cast.getOperand(0), Cast.getType());
  }
  if (Cast.use_empty())
    Cast.eraseFromParent();
}

static bool keepAsCast(const Loop &L, PHINode &Carried) {
  BasicBlock *Before = L.getLoopPredecessor(), *Latch = L.getLoopLatch();
  if (!Before || !Latch || !Carried.hasOneUse())
    return false;
  auto *There = dyn_cast<BitCastInst>(Carried.user_back()),
       *Back = dyn_cast<BitCastInst>(Carried.getIncomingValueForBlock(Latch));
  if (!There || !Back || !Carried.getType()->isVectorTy() ||
      !There->getType()->isVectorTy() || There->getType() != Back->getSrcTy())
    return false;
  auto *Kept =
      PHINode::Create(There->getType(), 2, Carried.getName(), &Carried);
  There->replaceAllUsesWith(Kept);
  Kept->addIncoming(IRBuilder<>(Before->getTerminator())
                        .CreateBitCast(Carried.getIncomingValueForBlock(Before),
                                       Kept->getType()),
                    Before);
  Kept->addIncoming(Back->getOperand(0), Latch);
  There->eraseFromParent();
  Carried.eraseFromParent();
  castBehind(L, *Back);
  return true;
}

bool ConjugateCodeMotion::runOnFunction(Function &F) {
  if (Disable)
    return false;
  const DominatorTree Tree(F);
  const LoopInfo Loops(Tree);
  bool Changed = false;
  for (const Loop *L : Loops.getLoopsInPreorder())
    for (PHINode &Carried : make_early_inc_range(L->getHeader()->phis()))
      Changed |= keepAsCast(*L, Carried);
  return Changed;
}
