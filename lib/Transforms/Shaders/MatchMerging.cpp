//===- MatchMerging.cpp - Combine two matches of lanes into one -----------===//
//
// A wave match is an operation that returns which lanes of the wave have the
// same key as the current lane, as a mask with one bit for each lane. If a
// shader combines the masks for two keys by AND, a single match of both keys is
// enough:
//
//   match(a) & match(b)  ->  match((a, b))
//
// A match compares at most four keys, all of the same type. The masks are
// vectors of four words; the ANDs have to be the only users of these words.
// Both matches have to be in the same block, where the same lanes are active.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Transforms/Shaders/Patterns.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

static constexpr unsigned NumWords = 4;

namespace {
/// A match, and for each word of its mask the `and` that is its only user.
struct Match {
  CallInst *Call;
  Instruction *Ands[NumWords] = {};
};
} // namespace

static Optional<Match> parseMatch(CallInst &Call) {
  Match S{&Call};
  for (const User *U : Call.users()) {
    const auto *Word = dyn_cast<ExtractElementInst>(U);
    const auto *Index =
        Word ? dyn_cast<ConstantInt>(Word->getIndexOperand()) : nullptr;
    if (!Index || Index->getZExtValue() >= NumWords || !Word->hasOneUse())
      return None;
    auto *And =
        const_cast<Instruction *>(dyn_cast<Instruction>(*Word->user_begin()));
    Instruction *&Slot = S.Ands[Index->getZExtValue()];
    if (Slot || !And || And->getOpcode() != Instruction::And)
      return None;
    Slot = And;
  }
  return Call.use_empty() ? None : Optional<Match>(S);
}

static unsigned getNumKeys(const CallInst &Call) {
  const auto *T = dyn_cast<FixedVectorType>(Call.getArgOperand(0)->getType());
  return T ? T->getNumElements() : 1;
}

static bool canMerge(const Match &A, const Match &B) {
  constexpr unsigned MaxKeys = 4;
  return A.Call->getParent() == B.Call->getParent() &&
         A.Call->getArgOperand(0)->getType()->getScalarType() ==
             B.Call->getArgOperand(0)->getType()->getScalarType() &&
         getNumKeys(*A.Call) + getNumKeys(*B.Call) <= MaxKeys &&
         std::equal(std::begin(A.Ands), std::end(A.Ands), std::begin(B.Ands));
}

/// Replaces \p A and \p B, the later one, with a match of the keys of both.
static CallInst *merge(const Match &A, const Match &B) {
  IRBuilder<> Builder(B.Call);
  SmallVector<Value *, 4> Keys;
  for (CallInst *Call : {A.Call, B.Call}) {
    Value *Key = Call->getArgOperand(0);
    if (!Key->getType()->isVectorTy())
      Keys.push_back(Key);
    else
      for (unsigned N = 0; N != getNumKeys(*Call); ++N)
        Keys.push_back(Builder.CreateExtractElement(Key, N));
  }
  Type *T = FixedVectorType::get(Keys[0]->getType(), Keys.size());
  Value *KeyVector = UndefValue::get(T);
  for (unsigned N = 0; N != Keys.size(); ++N)
    KeyVector = Builder.CreateInsertElement(KeyVector, Keys[N], N);
  CallInst *Merged =
      Builder.CreateCall(KGPU::getDeclaration(B.Call->getModule(),
                                              KGPU::getIntrinsicID(*B.Call), T),
                         KeyVector);
  for (unsigned N = 0; N != NumWords; ++N)
    if (A.Ands[N]) {
      A.Ands[N]->replaceAllUsesWith(Builder.CreateExtractElement(Merged, N));
      A.Ands[N]->eraseFromParent();
    }
  for (CallInst *Call : {A.Call, B.Call}) {
    while (!Call->use_empty())
      cast<Instruction>(*Call->user_begin())->eraseFromParent();
    Call->eraseFromParent();
  }
  return Merged;
}

bool KGPU::mergeMatches(Function &F) {
  SmallVector<CallInst *, 4> Calls;
  for (Instruction &I : instructions(F))
    switch (getIntrinsicID(I)) {
    case Intrinsic::kgpu_subgroup_wavematch_float:
    case Intrinsic::kgpu_subgroup_wavematch_int:
      Calls.push_back(cast<CallInst>(&I));
    }
  bool Changed = false;
  for (unsigned Later = 1; Later < Calls.size(); ++Later)
    for (unsigned Earlier = 0; Earlier != Later; ++Earlier) {
      if (!Calls[Earlier])
        continue;
      const Optional<Match> A = parseMatch(*Calls[Earlier]),
                            B = parseMatch(*Calls[Later]);
      if (!A || !B || !canMerge(*A, *B))
        continue;
      Calls[Later] = merge(*A, *B);
      Calls[Earlier] = nullptr;
      Changed = true;
    }
  return Changed;
}
