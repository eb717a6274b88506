//===- WideCounters.cpp - Loop counters of a word -------------------------===//
//
// A counter of fewer bits costs an extension in each iteration, and hides how
// far the loop counts and how far apart its accesses are:
//
//   %next = add i16 %k, 1                 %next = add nsw i32 %k, 1
//   %wide = sext i16 %next to i32    =>   %more = icmp slt i32 %next, %n
//   %more = icmp slt i32 %wide, %n
//
//===----------------------------------------------------------------------===//

#include "Transforms/Unroll/WideCounters.h"
#include "Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/LoopPass.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"
#include "llvm/Transforms/Utils/SimplifyIndVar.h"
#include <array>

using namespace llvm;

static constexpr unsigned WordBits = 32;

namespace {
class WideCounters : public LoopPass {
public:
  static char ID;
  WideCounters() : LoopPass(ID) {}

  bool runOnLoop(Loop *L, LPPassManager &) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    getLoopAnalysisUsage(AU);
  }
};
} // namespace

char WideCounters::ID;
INITIALIZE_PASS(WideCounters, "kgpu-wide-counters", "Loop counters of a word",
                false, false)

Pass *llvm::createWideCountersPass() { return new WideCounters; }

/// \p Counter and what the next iteration finds there.
static std::array<Value *, 2> getValues(const Loop &L, PHINode &Counter) {
  return {&Counter, Counter.getIncomingValueForBlock(L.getLoopLatch())};
}

/// Says how \p Counter is extended, if that is done to it.
static Optional<WideIVInfo> findExtension(const Loop &L, PHINode &Counter) {
  Type *Word = Type::getInt32Ty(Counter.getContext());
  for (const Value *V : getValues(L, Counter))
    for (const User *U : V->users())
      if (isa<SExtInst, ZExtInst>(U) &&
          U->getType()->getIntegerBitWidth() >= WordBits)
        return WideIVInfo{&Counter, Word, isa<SExtInst>(U)};
  return None;
}

/// Lets \p Compare look at \p Extended as it was, if the other side has no more
/// bits. Scalar evolution learns from it how far a loop counts.
static bool narrowCompare(const Loop &L, ICmpInst &Compare,
                          CastInst &Extended) {
  const bool IsSigned = isa<SExtInst>(Extended);
  const DataLayout &DL = Compare.getModule()->getDataLayout();
  const unsigned N = Compare.getOperand(0) == &Extended ? 1 : 0;
  Value *Limit = Compare.getOperand(N);
  Type *Narrow = Extended.getSrcTy();
  const unsigned Lost =
      Limit->getType()->getIntegerBitWidth() - Narrow->getIntegerBitWidth();
  if (IsSigned ? ComputeNumSignBits(Limit, DL) <= Lost
               : computeKnownBits(Limit, DL).countMinLeadingZeros() < Lost)
    return false;
  if (!IsSigned)
    Compare.setPredicate(Compare.getUnsignedPredicate());
  IRBuilder<> B(L.isLoopInvariant(Limit) ? L.getLoopPreheader()->getTerminator()
                                         : &Compare);
  Compare.setOperand(N, B.CreateTrunc(Limit, Narrow));
  Compare.setOperand(1 - N, Extended.getOperand(0));
  return true;
}

static bool narrowCompares(const Loop &L, PHINode &Counter) {
  bool Changed = false;
  for (Value *V : getValues(L, Counter))
    for (User *Extended : V->users())
      if (isa<SExtInst, ZExtInst>(Extended))
        for (User *U : make_early_inc_range(Extended->users()))
          if (auto *Compare = dyn_cast<ICmpInst>(U))
            Changed |= narrowCompare(L, *Compare, *cast<CastInst>(Extended));
  return Changed;
}

bool WideCounters::runOnLoop(Loop *L, LPPassManager &) {
  if (skipLoop(L) || !L->isLoopSimplifyForm())
    return false;
  SmallVector<WideIVInfo, 2> Found;
  for (PHINode &Phi : L->getHeader()->phis())
    if (Phi.getType()->isIntegerTy(8) || Phi.getType()->isIntegerTy(16))
      if (const Optional<WideIVInfo> Extension = findExtension(*L, Phi))
        Found.push_back(*Extension);
  if (Found.empty())
    return false;
  bool Changed = false;
  for (const WideIVInfo &Counter : Found)
    Changed |= narrowCompares(*L, *Counter.NarrowIV);
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  if (Changed)
    SE.forgetLoop(L);
  SCEVExpander Expander(SE, L->getHeader()->getModule()->getDataLayout(),
                        "counter");
  SmallVector<WeakTrackingVH, 16> Dead;
  unsigned NumExtensions = 0, NumWidened = 0;
  for (const WideIVInfo &Counter : Found)
    createWideIV(Counter, &getAnalysis<LoopInfoWrapperPass>().getLoopInfo(),
                 &SE, Expander,
                 &getAnalysis<DominatorTreeWrapperPass>().getDomTree(), Dead,
                 NumExtensions, NumWidened, /*HasGuards=*/false,
                 /*UsePostIncrementRanges=*/true);
  Expander.clear();
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Dead);
  DeleteDeadPHIs(L->getHeader());
  return Changed || NumWidened;
}
