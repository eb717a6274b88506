//===- RedundantEnd.cpp - Sorts that end when nothing changes -------------===//

#include "Transforms/Unroll/Nests/RedundantEnd.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// An inner loop that changes private variables in a single conditional block.
struct Round {
  const Loop &Outer, &Inner;
  ScalarEvolution &SE;
  BasicBlock *Change = nullptr;

  Round(const Loop &Outer, ScalarEvolution &SE)
      : Outer(Outer), Inner(*Outer.getSubLoops()[0]), SE(SE) {}

  bool match();
  bool isRepeatable(Value &V, unsigned Depth = 0) const;
  bool isKnownTrue(Value &Condition) const;
  bool tells(Value &Flag) const;
  bool sorts() const;
};
} // namespace

/// Whether \p V only depends on memory and on the position in the round.
bool Round::isRepeatable(Value &V, unsigned Depth) const {
  constexpr unsigned MaxDepth = 6;
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || !Outer.contains(I))
    return true;
  if (Depth == MaxDepth || !Inner.contains(I))
    return false;
  if (isa<PHINode>(I)) {
    const auto *Position = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(I));
    return Position && Position->getLoop() == &Inner &&
           SE.isLoopInvariant(Position->getStart(), &Outer) &&
           SE.isLoopInvariant(Position->getStepRecurrence(SE), &Outer);
  }
  return all_of(I->operands(), [&](Value *Operand) {
    return isRepeatable(*Operand, Depth + 1);
  });
}

bool Round::match() {
  Change = nullptr;
  BasicBlock *Header = Inner.getHeader();
  if (!Inner.isInnermost() || Inner.getNumBlocks() != 3 ||
      !Inner.getLoopLatch())
    return false;
  for (BasicBlock *Block : Outer.blocks())
    for (Instruction &I : *Block) {
      const Value *Pointer = getLoadStorePointerOperand(&I);
      if (Pointer ? !isa<AllocaInst>(getUnderlyingObject(Pointer)) ||
                        I.isVolatile() || I.isAtomic()
                  : I.mayReadOrWriteMemory())
        return false;
      if (!isa<StoreInst>(I))
        continue;
      if (Change && Change != Block)
        return false;
      Change = Block;
    }
  auto *Branch = dyn_cast<BranchInst>(Header->getTerminator());
  if (!Change || Change->getSinglePredecessor() != Header || !Branch ||
      !Branch->isConditional() || !isRepeatable(*Branch->getCondition()))
    return false;
  // Later rounds are no longer.
  const SCEV *Last = SE.getBackedgeTakenCount(&Inner);
  if (isa<SCEVCouldNotCompute>(Last))
    return false;
  const auto *Shrinking = dyn_cast<SCEVAddRecExpr>(Last);
  return SE.isLoopInvariant(Last, &Outer) ||
         (Shrinking && Shrinking->getLoop() == &Outer &&
          Shrinking->isAffine() &&
          SE.isKnownNegative(Shrinking->getStepRecurrence(SE)) &&
          SE.isKnownNonNegative(Shrinking));
}

/// Whether \p Condition holds in all iterations of the outer loop.
bool Round::isKnownTrue(Value &Condition) const {
  const auto *Compare = dyn_cast<ICmpInst>(&Condition);
  return Compare && SE.isKnownPredicate(Compare->getPredicate(),
                                        SE.getSCEV(Compare->getOperand(0)),
                                        SE.getSCEV(Compare->getOperand(1)));
}

/// Whether \p Flag is only zero if the round has changed nothing.
bool Round::tells(Value &Flag) const {
  auto *Phi = dyn_cast<PHINode>(&Flag);
  // Values after the inner loop, and around it.
  while (Phi && !Inner.contains(Phi)) {
    Value *Next = nullptr;
    for (BasicBlock *From : Phi->blocks()) {
      Value *V = Phi->getIncomingValueForBlock(From);
      const auto *Guard = dyn_cast<BranchInst>(From->getTerminator());
      if (isa<Constant>(V) && Guard && Guard->isConditional() &&
          Guard->getSuccessor(1) == Phi->getParent() &&
          isKnownTrue(*Guard->getCondition()))
        continue; // Never taken.
      if (Next)
        return false;
      Next = V;
    }
    Phi = dyn_cast_or_null<PHINode>(Next);
  }
  if (!Phi || Phi->getParent() != Inner.getLoopLatch() ||
      Phi->getNumIncomingValues() != 2)
    return false;
  const auto *Set =
      dyn_cast<ConstantInt>(Phi->getIncomingValueForBlock(Change));
  const auto *Before =
      dyn_cast<PHINode>(Phi->getIncomingValueForBlock(Inner.getHeader()));
  return Set && !Set->isZero() && Before &&
         Before->getParent() == Inner.getHeader() &&
         Before->getIncomingValueForBlock(Inner.getLoopLatch()) == Phi;
}

/// Whether the round exchanges elements at a constant distance if they are in
/// the wrong order. Each round then moves another element to its place.
bool Round::sorts() const {
  const auto *Branch = cast<BranchInst>(Inner.getHeader()->getTerminator());
  const auto *Compare = dyn_cast<CmpInst>(Branch->getCondition());
  auto *X = Compare ? dyn_cast<LoadInst>(Compare->getOperand(0)) : nullptr,
       *Y = Compare ? dyn_cast<LoadInst>(Compare->getOperand(1)) : nullptr;
  if (!X || !Y || !Inner.contains(X) || !Inner.contains(Y))
    return false;
  // Equal elements would be exchanged forever, or NaN.
  const CmpInst::Predicate Pred = Branch->getSuccessor(0) == Change
                                      ? Compare->getPredicate()
                                      : Compare->getInversePredicate();
  if (!CmpInst::isStrictPredicate(Pred) || CmpInst::isUnordered(Pred))
    return false;
  const Value *Array = getUnderlyingObject(X->getPointerOperand());
  const auto *Distance = dyn_cast<SCEVConstant>(SE.getMinusSCEV(
      SE.getSCEV(X->getPointerOperand()), SE.getSCEV(Y->getPointerOperand())));
  if (Array != getUnderlyingObject(Y->getPointerOperand()) || !Distance ||
      Distance->isZero())
    return false;
  unsigned Stored = 0;
  for (const Instruction &I : *Change) {
    const auto *Store = dyn_cast<StoreInst>(&I);
    if (!Store || getUnderlyingObject(Store->getPointerOperand()) != Array)
      continue;
    const bool IsX = Store->getPointerOperand() == X->getPointerOperand();
    if (Store->getValueOperand() != (IsX ? Y : X) ||
        Store->getPointerOperand() != (IsX ? X : Y)->getPointerOperand())
      return false;
    Stored |= 1u << IsX;
  }
  return Stored == 3;
}

KGPU::RedundantEnd KGPU::findRedundantEnd(const Loop &L, ScalarEvolution &SE) {
  BasicBlock *Latch = L.getExitingBlock();
  const auto *Branch =
      Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  if (!Branch || Latch != L.getLoopLatch() || L.getSubLoops().size() != 1 ||
      !L.getExitBlock() || !L.getExitBlock()->phis().empty())
    return {};
  // The loop continues if all comparisons have this result.
  const bool Continues = Branch->getSuccessor(0) == L.getHeader();
  Value *All = Branch->getCondition(), *X, *Y;
  const bool IsCombined = Continues
                              ? match(All, m_LogicalAnd(m_Value(X), m_Value(Y)))
                              : match(All, m_LogicalOr(m_Value(X), m_Value(Y)));
  if (!IsCombined)
    X = Y = All;
  Round R(L, SE);
  for (Value *Condition : {X, Y}) {
    ICmpInst::Predicate Pred;
    Value *Flag;
    if (!match(Condition, m_ICmp(Pred, m_Value(Flag), m_Zero())) ||
        Pred != (Continues ? ICmpInst::ICMP_NE : ICmpInst::ICMP_EQ) ||
        !Condition->hasOneUse() || !R.match() || !R.tells(*Flag))
      continue;
    const unsigned Exchanges = SE.getSmallConstantTripCount(&R.Inner);
    if (IsCombined || (Exchanges && R.sorts()))
      return {cast<Instruction>(Condition), Continues,
              IsCombined ? 0 : Exchanges};
  }
  return {};
}
