//===- MatchMerging.cpp - Searches for lanes with the same values ---------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Transforms/Shaders/Patterns.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

static constexpr unsigned NumWords = 4;

namespace {
/// A search whose words of lanes each take part in one "and" and nothing else.
struct Search {
  CallInst *Call;
  Instruction *Ands[NumWords] = {};
};
} // namespace

static Optional<Search> readSearch(CallInst &Call) {
  Search S{&Call};
  for (const User *U : Call.users()) {
    const auto *Word = dyn_cast<ExtractElementInst>(U);
    const auto *Number =
        Word ? dyn_cast<ConstantInt>(Word->getIndexOperand()) : nullptr;
    if (!Number || Number->getZExtValue() >= NumWords || !Word->hasOneUse())
      return None;
    auto *And =
        const_cast<Instruction *>(dyn_cast<Instruction>(*Word->user_begin()));
    Instruction *&Mine = S.Ands[Number->getZExtValue()];
    if (Mine || !And || And->getOpcode() != Instruction::And)
      return None;
    Mine = And;
  }
  return Call.use_empty() ? None : Optional<Search>(S);
}

static unsigned getWidth(const CallInst &Call) {
  const auto *T = dyn_cast<FixedVectorType>(Call.getArgOperand(0)->getType());
  return T ? T->getNumElements() : 1;
}

static bool belongTogether(const Search &A, const Search &B) {
  constexpr unsigned MostKeys = 4;
  return A.Call->getParent() == B.Call->getParent() &&
         A.Call->getArgOperand(0)->getType()->getScalarType() ==
             B.Call->getArgOperand(0)->getType()->getScalarType() &&
         getWidth(*A.Call) + getWidth(*B.Call) <= MostKeys &&
         std::equal(std::begin(A.Ands), std::end(A.Ands), std::begin(B.Ands));
}

/// One search for the keys of both, in place of the later one, \p B.
static CallInst *merge(const Search &A, const Search &B) {
  IRBuilder<> Builder(B.Call);
  SmallVector<Value *, 4> Keys;
  for (CallInst *Call : {A.Call, B.Call}) {
    Value *Key = Call->getArgOperand(0);
    if (!Key->getType()->isVectorTy())
      Keys.push_back(Key);
    else
      for (unsigned N = 0; N != getWidth(*Call); ++N)
        Keys.push_back(Builder.CreateExtractElement(Key, N));
  }
  Type *T = FixedVectorType::get(Keys[0]->getType(), Keys.size());
  Value *All = UndefValue::get(T);
  for (unsigned N = 0; N != Keys.size(); ++N)
    All = Builder.CreateInsertElement(All, Keys[N], N);
  CallInst *Merged =
      Builder.CreateCall(KGPU::getDeclaration(B.Call->getModule(),
                                              KGPU::getIntrinsicID(*B.Call), T),
                         All);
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
      const Optional<Search> A = readSearch(*Calls[Earlier]),
                             B = readSearch(*Calls[Later]);
      if (!A || !B || !belongTogether(*A, *B))
        continue;
      Calls[Later] = merge(*A, *B);
      Calls[Earlier] = nullptr;
      Changed = true;
    }
  return Changed;
}
