//===- Votes.cpp - What the lanes of a wave decide together ---------------===//
//
// The hardware votes and elects with branches only: the answer is the path that
// the lanes took.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether the lane took the branch that \p Branch is the condition of.
static Value *getPathTaken(ExpandedCall &E, Value *Branch) {
  BasicBlock *Before = E.Call.getParent(), *Taken = nullptr;
  E.runWhere(Branch, [&] { Taken = E.B.GetInsertBlock(); });
  IRBuilder<> B(&E.Call.getParent()->front());
  PHINode *Way = B.CreatePHI(B.getInt1Ty(), 2);
  Way->addIncoming(B.getTrue(), Taken);
  Way->addIncoming(B.getFalse(), Before);
  return Way;
}

/// Whether \p Call decides one branch and nothing else. In another block, other
/// lanes would vote.
static bool isForBranch(const Instruction &Call) {
  const auto *Branch =
      Call.hasOneUse() ? dyn_cast<BranchInst>(Call.user_back()) : nullptr;
  return Branch && Branch->getParent() == Call.getParent();
}

/// What the lanes of \p E.Call get by \p Vote, which only branches can read.
/// What lies between the two may become several blocks.
static Value *getAnswer(ExpandedCall &E, CallInst *Vote) {
  if (!isForBranch(E.Call))
    return getPathTaken(E, Vote);
  Vote->moveBefore(cast<Instruction>(E.Call.user_back()));
  return Vote;
}

static Value *lowerElection(ExpandedCall &E) {
  return getAnswer(E, E.call(Intrinsic::kgpu_getone));
}

static Value *vote(ExpandedCall &E, unsigned Branch, Value *Condition) {
  return getAnswer(E,
                   E.call(Branch, E.B.CreateZExt(Condition, E.B.getInt32Ty())));
}

template <unsigned Branch> static Value *lowerVote(ExpandedCall &E) {
  return vote(E, Branch, E.arg(0));
}

/// A driver's own votes.
template <unsigned Branch> static Value *lowerVoteValue(ExpandedCall &E) {
  return getAnswer(E, E.call(Branch, E.arg(0)));
}

/// Equal to the value of the first lane, that is.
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
