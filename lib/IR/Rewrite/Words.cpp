//===- Words.cpp - Values as words of 32 bits -----------------------------===//

#include "IR/Rewrite/Words.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

SmallVector<Value *, 2> KGPU::splitIntoWords(IRBuilder<> &B, Value *V,
                                             bool KeepHalves) {
  if (auto *Vector = dyn_cast<FixedVectorType>(V->getType())) {
    SmallVector<Value *, 2> Words;
    for (unsigned N = 0; N != Vector->getNumElements(); ++N)
      Words.append(splitIntoWords(B, B.CreateExtractElement(V, N), KeepHalves));
    return Words;
  }
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  V = B.CreateBitCast(V, B.getIntNTy(Bits));
  if (Bits == 16 && KeepHalves)
    return {V};
  Type *Word = B.getInt32Ty();
  if (Bits <= 32)
    return {B.CreateZExt(V, Word)};
  return {B.CreateTrunc(V, Word), B.CreateTrunc(B.CreateLShr(V, 32), Word)};
}

Value *KGPU::joinWords(IRBuilder<> &B, ArrayRef<Value *> Words, Type *T) {
  if (auto *Vector = dyn_cast<FixedVectorType>(T)) {
    const unsigned Count = Words.size() / Vector->getNumElements();
    Value *V = UndefValue::get(T);
    for (unsigned N = 0; N != Vector->getNumElements(); ++N)
      V = B.CreateInsertElement(
          V,
          joinWords(B, Words.slice(N * Count, Count), Vector->getElementType()),
          N);
    return V;
  }
  Type *Integer = B.getIntNTy(T->getPrimitiveSizeInBits());
  Value *V = B.CreateZExtOrTrunc(Words[0], Integer);
  if (Words.size() == 2)
    V = B.CreateOr(V, B.CreateShl(B.CreateZExt(Words[1], Integer), 32));
  return B.CreateBitCast(V, T);
}

//===----------------------------------------------------------------------===//
// Results of functions
//===----------------------------------------------------------------------===//

namespace {
/// A member of a structure or an array that is neither itself.
struct Leaf {
  SmallVector<unsigned, 4> Path;
  Type *T;
  unsigned NumWords;
};
} // namespace

static void addLeaves(Type *T, const DataLayout &DL,
                      SmallVector<unsigned, 4> Path,
                      SmallVectorImpl<Leaf> &Leaves) {
  if (!T->isAggregateType()) {
    const auto *Vector = dyn_cast<FixedVectorType>(T);
    Leaves.push_back({Path, T,
                      (Vector ? Vector->getNumElements() : 1) *
                          unsigned(divideCeil(
                              DL.getTypeSizeInBits(T->getScalarType()), 32))});
    return;
  }
  const unsigned Count =
      isa<StructType>(T) ? T->getStructNumElements() : T->getArrayNumElements();
  for (unsigned N = 0; N != Count; ++N) {
    Path.push_back(N);
    addLeaves(GetElementPtrInst::getTypeAtIndex(T, N), DL, Path, Leaves);
    Path.pop_back();
  }
}

static Value *makeVector(IRBuilder<> &B, Value *Result, ArrayRef<Leaf> Leaves,
                         Type *T, const DataLayout &DL) {
  Value *All = UndefValue::get(T);
  unsigned Next = 0;
  for (const Leaf &L : Leaves) {
    Value *V = B.CreateExtractValue(Result, L.Path);
    if (L.T->isPtrOrPtrVectorTy())
      V = B.CreatePtrToInt(V, DL.getIntPtrType(L.T));
    for (Value *Word : KGPU::splitIntoWords(B, V))
      All = B.CreateInsertElement(All, Word, Next++);
  }
  return All;
}

static Value *makeAggregate(IRBuilder<> &B, Value *Vector,
                            ArrayRef<Leaf> Leaves, Type *T,
                            const DataLayout &DL) {
  Value *Result = UndefValue::get(T);
  unsigned Next = 0;
  for (const Leaf &L : Leaves) {
    SmallVector<Value *, 8> Words;
    for (unsigned N = 0; N != L.NumWords; ++N)
      Words.push_back(B.CreateExtractElement(Vector, Next++));
    const bool IsPointer = L.T->isPtrOrPtrVectorTy();
    Value *V =
        KGPU::joinWords(B, Words, IsPointer ? DL.getIntPtrType(L.T) : L.T);
    Result = B.CreateInsertValue(
        Result, IsPointer ? B.CreateIntToPtr(V, L.T) : V, L.Path);
  }
  return Result;
}

/// Takes members from where they were inserted.
static void removeAggregates(Function &F) {
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (auto *Taken = dyn_cast<ExtractValueInst>(&I))
      if (Value *V = FindInsertedValue(Taken->getAggregateOperand(),
                                       Taken->getIndices(), Taken)) {
        Taken->replaceAllUsesWith(V);
        Taken->eraseFromParent();
      }
  SmallVector<Instruction *, 16> All;
  for (Instruction &I : instructions(F))
    All.push_back(&I);
  for (Instruction *I : reverse(All))
    if (isa<InsertValueInst>(I) && I->use_empty())
      I->eraseFromParent();
}

static void returnWordsOf(Function &Old, ArrayRef<Leaf> Leaves,
                          unsigned NumWords) {
  const DataLayout &DL = Old.getParent()->getDataLayout();
  Type *Result = Old.getReturnType();
  auto *Vector =
      FixedVectorType::get(Type::getInt32Ty(Old.getContext()), NumWords);
  Function *New = Function::Create(
      FunctionType::get(Vector, Old.getFunctionType()->params(), false),
      Old.getLinkage(), Old.getAddressSpace(), "", Old.getParent());
  New->copyAttributesFrom(&Old);
  New->removeRetAttrs(AttributeFuncs::typeIncompatible(Vector));
  New->copyMetadata(&Old, 0);
  New->takeName(&Old);
  New->getBasicBlockList().splice(New->end(), Old.getBasicBlockList());
  for (unsigned N = 0; N != Old.arg_size(); ++N) {
    New->getArg(N)->takeName(Old.getArg(N));
    Old.getArg(N)->replaceAllUsesWith(New->getArg(N));
  }
  for (BasicBlock &Block : *New)
    if (auto *Return = dyn_cast<ReturnInst>(Block.getTerminator())) {
      IRBuilder<> B(Return);
      Return->setOperand(
          0, makeVector(B, Return->getReturnValue(), Leaves, Vector, DL));
    }
  for (User *U : make_early_inc_range(Old.users())) {
    auto &Call = *cast<CallInst>(U);
    IRBuilder<> B(&Call);
    CallInst *Words =
        B.CreateCall(New, SmallVector<Value *, 8>(Call.args()), Call.getName());
    Words->setCallingConv(Call.getCallingConv());
    Call.replaceAllUsesWith(makeAggregate(B, Words, Leaves, Result, DL));
    Call.eraseFromParent();
  }
  Old.eraseFromParent();
}

bool KGPU::returnWords(Module &M) {
  bool Changed = false;
  for (Function &F : make_early_inc_range(M)) {
    const auto IsCall = [&F](const User *U) {
      const auto *Call = dyn_cast<CallInst>(U);
      return Call && Call->getCalledOperand() == &F;
    };
    if (F.isDeclaration() || !F.getReturnType()->isAggregateType() ||
        !all_of(F.users(), IsCall))
      continue;
    SmallVector<Leaf, 8> Leaves;
    addLeaves(F.getReturnType(), M.getDataLayout(), {}, Leaves);
    unsigned NumWords = 0;
    for (const Leaf &L : Leaves)
      NumWords += L.NumWords;
    if (!NumWords)
      continue;
    returnWordsOf(F, Leaves, NumWords);
    Changed = true;
  }
  if (Changed)
    for (Function &F : M)
      removeAggregates(F);
  return Changed;
}
