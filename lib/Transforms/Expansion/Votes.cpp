//===- Votes.cpp - Lower votes and elections among lanes ------------------===//
//
// A vote returns whether a condition is true in all or in any of the active
// lanes. An election returns true in one of the active lanes, and false in all
// others. The hardware can only branch on them. If a program needs the result
// as a value, this file emits such a branch, and a PHI after it that is true if
// the branch was taken.
//
// Also lowers the query whether a value is equal in all active lanes: compares
// it with the value of the first one, and votes on the result.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Returns whether the lane takes a branch with the condition \p Branch. That
/// branch leads to the join: the block before it needs no jump.
static Value *getPathTaken(ExpandedCall &E, Value *Branch) {
  BasicBlock *Before = E.Call.getParent(), *NotTaken = nullptr;
  E.emitIf(Branch, [&] { NotTaken = E.B.GetInsertBlock(); });
  cast<BranchInst>(Before->getTerminator())->swapSuccessors();
  IRBuilder<> B(&E.Call.getParent()->front());
  PHINode *IsTaken = B.CreatePHI(B.getInt1Ty(), 2);
  IsTaken->addIncoming(B.getFalse(), NotTaken);
  IsTaken->addIncoming(B.getTrue(), Before);
  return IsTaken;
}

/// Whether the only user of \p Call is the branch at the end of its block. In
/// another block, other lanes would be active.
static bool isOnlyBranchCondition(const Instruction &Call) {
  const auto *Branch =
      Call.hasOneUse() ? dyn_cast<BranchInst>(Call.user_back()) : nullptr;
  return Branch && Branch->getParent() == Call.getParent();
}

/// Returns the result of \p Vote. Moves it to the branch if that is the only
/// user, since other lowerings may split the block between them.
static Value *getResult(ExpandedCall &E, CallInst *Vote) {
  if (!isOnlyBranchCondition(E.Call))
    return getPathTaken(E, Vote);
  Vote->moveBefore(cast<Instruction>(E.Call.user_back()));
  return Vote;
}

static Value *lowerElection(ExpandedCall &E) {
  return getResult(E, E.call(Intrinsic::kgpu_getone));
}

static Value *vote(ExpandedCall &E, unsigned Branch, Value *Condition) {
  return getResult(E,
                   E.call(Branch, E.B.CreateZExt(Condition, E.B.getInt32Ty())));
}

template <unsigned Branch> static Value *lowerVote(ExpandedCall &E) {
  return vote(E, Branch, E.arg(0));
}

/// For votes that drivers emit, with an integer as condition.
template <unsigned Branch> static Value *lowerVoteValue(ExpandedCall &E) {
  return getResult(E, E.call(Branch, E.arg(0)));
}

/// Compares with the value of the first active lane.
static Value *lowerAllEqual(ExpandedCall &E) {
  Value *Mine = E.arg(0), *First = broadcastFirst(E, Mine);
  Value *IsEqual = Mine->getType()->isFPOrFPVectorTy()
                       ? E.B.CreateFCmpOEQ(Mine, First)
                       : E.B.CreateICmpEQ(Mine, First);
  Value *AreEqual = E.B.getTrue();
  if (const auto *T = dyn_cast<FixedVectorType>(IsEqual->getType()))
    for (unsigned N = 0; N != T->getNumElements(); ++N)
      AreEqual = E.B.CreateAnd(AreEqual, E.B.CreateExtractElement(IsEqual, N));
  else
    AreEqual = IsEqual;
  return vote(E, Intrinsic::kgpu_ball, AreEqual);
}

ArrayRef<LoweringRow> KGPU::getVoteLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_subgroup_getone, lowerElection},
      {Intrinsic::kgpu_getone, lowerElection},
      {Intrinsic::kgpu_subgroup_ball, lowerVote<Intrinsic::kgpu_ball>},
      {Intrinsic::kgpu_subgroup_bany, lowerVote<Intrinsic::kgpu_bany>},
      {Intrinsic::kgpu_ball, lowerVoteValue<Intrinsic::kgpu_ball>},
      {Intrinsic::kgpu_bany, lowerVoteValue<Intrinsic::kgpu_bany>},
      {Intrinsic::kgpu_subgroup_iallequal, lowerAllEqual},
      {Intrinsic::kgpu_subgroup_fallequal, lowerAllEqual},
  };
  return Rows;
}
