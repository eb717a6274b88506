//===- UnrollPragmaLimit.cpp - How far an unroll pragma goes --------------===//

#include "Transforms/Scalar/UnrollPragmaLimit.h"
#include "Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace {
class UnrollPragmaLimit : public FunctionPass {
public:
  static char ID;
  explicit UnrollPragmaLimit(uint64_t Threshold = 0)
      : FunctionPass(ID), Threshold(Threshold) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
  }

private:
  const uint64_t Threshold;
};
} // namespace

char UnrollPragmaLimit::ID;
INITIALIZE_PASS(UnrollPragmaLimit, "kgpu-unroll-pragma-limit",
                "Limit of unroll pragmas", false, false)

FunctionPass *llvm::createUnrollPragmaLimitPass(int Threshold) {
  return Threshold == -1 ? nullptr
                         : new UnrollPragmaLimit(std::max(Threshold, 0));
}

/// How many copies of its body the pragma asks for; 0 without one.
static uint64_t getNumCopies(const Loop &L, ScalarEvolution &SE) {
  if (Optional<int> Count =
          getOptionalIntLoopAttribute(&L, "llvm.loop.unroll.count"))
    return *Count;
  return getBooleanLoopAttribute(&L, "llvm.loop.unroll.enable") ||
                 getBooleanLoopAttribute(&L, "llvm.loop.unroll.full")
             ? SE.getSmallConstantTripCount(&L)
             : 0;
}

bool UnrollPragmaLimit::runOnFunction(Function &F) {
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (Loop *L : Loops.getLoopsInPreorder()) {
    uint64_t Size = 0;
    for (const BasicBlock *Block : L->blocks())
      Size += Block->sizeWithoutDebug();
    if (Size * getNumCopies(*L, SE) <= Threshold)
      continue;
    L->setLoopID(makePostTransformationMetadata(F.getContext(), L->getLoopID(),
                                                {"llvm.loop.unroll."}, {}));
    Changed = true;
  }
  return Changed;
}
