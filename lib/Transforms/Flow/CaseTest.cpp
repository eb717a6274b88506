//===- CaseTest.cpp - Test whether a switch takes some of its cases -------===//
//
// Replaces many comparisons with a shift of a bit mask, which has a one for
// each case:
//
//   c == 'a' || c == 'e' || c == 'i' || c == 'o'   =>   0x4111 >> (c - 'a') & 1
//
// Without this, counting the vowels of a text takes 1.4 times as long.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Flow/CaseTest.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// SimplifyCFG makes the \p Cases of a switch dense for a jump table: it
/// rotates the difference of \p X and the first case. Returns the original
/// value.
static Value *undoDenseCases(Value *X, MutableArrayRef<APInt> Cases) {
  Value *Y;
  const APInt *C;
  if (match(X, m_FShl(m_Value(Y), m_Deferred(Y), m_APInt(C)))) {
    for (APInt &Case : Cases)
      Case = Case.rotr(*C);
    X = Y;
  }
  if (match(X, m_Add(m_Value(Y), m_APInt(C)))) {
    for (APInt &Case : Cases)
      Case -= *C;
    X = Y;
  }
  return X;
}

/// Sets a bit of \p X that makes no difference, such as that between upper and
/// lower case, and removes the \p Cases without it.
static Value *removeCommonBit(IRBuilder<> &B, Value *X,
                              SmallVectorImpl<APInt> &Cases) {
  const unsigned Width = Cases[0].getBitWidth();
  for (unsigned Bit = 0; Bit != Width; ++Bit) {
    const APInt Mask = APInt::getOneBitSet(Width, Bit);
    if (!all_of(Cases, [&](const APInt &Case) {
          return is_contained(Cases, Case ^ Mask);
        }))
      continue;
    erase_if(Cases, [&](const APInt &Case) { return !Case[Bit]; });
    return B.CreateOr(X, Mask);
  }
  return X;
}

static unsigned countRanges(ArrayRef<APInt> Sorted) {
  unsigned Ranges = 1;
  for (unsigned N = 1; N != Sorted.size(); ++N)
    Ranges += Sorted[N] != Sorted[N - 1] + 1;
  return Ranges;
}

/// Tests whether \p X is one of \p Sorted, whose range has at most 32 values.
static Value *createMaskTest(IRBuilder<> &B, Value *X, ArrayRef<APInt> Sorted) {
  constexpr unsigned Word = 32;
  const APInt &First = Sorted.front();
  uint32_t Mask = 0;
  for (const APInt &Case : Sorted)
    Mask |= 1u << (Case - First).getZExtValue();
  const unsigned Width = std::max(First.getBitWidth(), Word);
  Type *Ty = B.getIntNTy(Width);
  Value *Index =
      B.CreateSub(B.CreateZExt(X, Ty), B.getInt(First.zextOrSelf(Width)));
  Value *Members =
      B.CreateSelect(B.CreateICmpULT(Index, ConstantInt::get(Ty, Word)),
                     B.getInt32(Mask), B.getInt32(0));
  Value *Amount = B.CreateAnd(B.CreateTrunc(Index, B.getInt32Ty()), Word - 1);
  return B.CreateTrunc(B.CreateLShr(Members, Amount), B.getInt1Ty());
}

static Value *createRangeTests(IRBuilder<> &B, Value *X,
                               ArrayRef<APInt> Sorted) {
  Value *Any = nullptr;
  for (const APInt *First = Sorted.begin(); First != Sorted.end();) {
    const APInt *Last = First;
    while (Last + 1 != Sorted.end() && Last[1] == *Last + 1)
      ++Last;
    Value *Is = First == Last
                    ? B.CreateICmpEQ(X, B.getInt(*First))
                    : B.CreateICmpULE(B.CreateSub(X, B.getInt(*First)),
                                      B.getInt(*Last - *First));
    Any = Any ? B.CreateOr(Any, Is) : Is;
    First = Last + 1;
  }
  return Any;
}

Value *KGPU::createCaseTest(IRBuilder<> &B, Value *X, ArrayRef<APInt> Cases) {
  constexpr unsigned ManyRanges = 4, Word = 32;
  const auto IsLess = [](const APInt &X, const APInt &Y) { return X.ult(Y); };
  SmallVector<APInt, 8> Sorted(Cases.begin(), Cases.end());
  if (Sorted.size() < ManyRanges) {
    llvm::sort(Sorted, IsLess);
    return createRangeTests(B, X, Sorted);
  }
  X = undoDenseCases(X, Sorted);
  if (Sorted.size() > ManyRanges)
    X = removeCommonBit(B, X, Sorted);
  llvm::sort(Sorted, IsLess);
  return countRanges(Sorted) >= ManyRanges &&
                 (Sorted.back() - Sorted.front()).ult(Word)
             ? createMaskTest(B, X, Sorted)
             : createRangeTests(B, X, Sorted);
}
