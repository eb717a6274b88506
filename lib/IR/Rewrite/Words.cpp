//===- Words.cpp - Split values into 32-bit words -------------------------===//

#include "IR/Rewrite/Words.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Returns the integer type with the size of \p T.
static Type *getInteger(IRBuilder<> &B, Type *T) {
  const DataLayout &Layout = B.GetInsertBlock()->getModule()->getDataLayout();
  return B.getIntNTy(Layout.getTypeSizeInBits(T));
}

unsigned KGPU::countWords(const DataLayout &Layout, Type *T) {
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  return (Vector ? Vector->getNumElements() : 1) *
         divideCeil(Layout.getTypeSizeInBits(T->getScalarType()), 32);
}

SmallVector<Value *, 2> KGPU::splitIntoWords(IRBuilder<> &B, Value *V,
                                             bool KeepHalves) {
  if (auto *Vector = dyn_cast<FixedVectorType>(V->getType())) {
    SmallVector<Value *, 2> Words;
    for (unsigned N = 0; N != Vector->getNumElements(); ++N)
      Words.append(splitIntoWords(B, B.CreateExtractElement(V, N), KeepHalves));
    return Words;
  }
  V = B.CreateBitOrPointerCast(V, getInteger(B, V->getType()));
  const unsigned Bits = V->getType()->getIntegerBitWidth();
  if (Bits == 16 && KeepHalves)
    return {V};
  SmallVector<Value *, 2> Words;
  for (unsigned First = 0; First < Bits; First += 32)
    Words.push_back(B.CreateZExtOrTrunc(First ? B.CreateLShr(V, First) : V,
                                        B.getInt32Ty()));
  return Words;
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
  Type *Integer = getInteger(B, T);
  Value *V = B.CreateZExtOrTrunc(Words[0], Integer);
  for (unsigned N = 1; N != Words.size(); ++N)
    V = B.CreateOr(V, B.CreateShl(B.CreateZExt(Words[N], Integer), 32 * N));
  return B.CreateBitOrPointerCast(V, T);
}
