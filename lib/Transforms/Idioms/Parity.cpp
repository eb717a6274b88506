//===- Parity.cpp - Recognise parity computations -------------------------===//

#include "Transforms/Idioms/Parity.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Bit N is the parity of the integer N.
static constexpr uint64_t Parities = 0x96696996;

namespace {
/// Follows a computation back from one bit of an integer. In each step, that
/// bit is the parity of some bits of the integer V.
class ParityMatcher {
public:
  explicit ParityMatcher(Value *Last)
      : V(Last), Bits(Last->getType()->getIntegerBitWidth(), 1) {}

  bool matchStep();

  Value *V;
  APInt Bits;
  /// The number of instructions between V and the bit.
  unsigned NumReplaced = 0;

private:
  /// The number of these that use V. If it has other uses, it remains in any
  /// case.
  unsigned NumUses = 1;
};
} // namespace

/// The bits of an integer that have the same parity as \p Bits of the integer
/// shifted right.
static APInt getBitsBeforeShift(const APInt &Bits, unsigned Amount,
                                bool IsSigned) {
  APInt Before = Bits << Amount;
  // An arithmetic shift inserts copies of the sign bit.
  if (IsSigned && Bits.getHiBits(Amount).countPopulation() % 2)
    Before.flipBit(Bits.getBitWidth() - 1);
  return Before;
}

bool ParityMatcher::matchStep() {
  Value *X, *Shifted;
  const APInt *C, *TableMask;
  if (!V->hasNUses(NumUses))
    return false;
  if (match(V, m_c_Xor(m_Value(X),
                       m_CombineAnd(m_OneUse(m_Value(Shifted)),
                                    m_Shr(m_Deferred(X), m_APInt(C))))) &&
      C->ult(Bits.getBitWidth())) {
    Bits ^=
        getBitsBeforeShift(Bits, C->getZExtValue(), isa<AShrOperator>(Shifted));
    NumUses = 2;
  } else if (Bits.isOne() &&
             match(V,
                   m_LShr(m_APInt(C),
                          m_OneUse(m_And(m_Value(X), m_APInt(TableMask))))) &&
             TableMask->isMask() && TableMask->ult(32) &&
             *C == (Parities & maskTrailingOnes<uint64_t>(
                                   TableMask->getZExtValue() + 1))) {
    Bits = *TableMask;
    NumUses = 1;
  } else {
    return false;
  }
  V = X;
  NumReplaced += 2;
  return true;
}

Value *KGPU::rewriteParity(Instruction &Mask) {
  Value *Last;
  if (!Mask.getType()->isIntegerTy() ||
      !match(&Mask, m_And(m_Value(Last), m_One())))
    return nullptr;
  match(Last, m_OneUse(m_Trunc(m_Value(Last))));
  ParityMatcher Number(Last);
  while (Number.matchStep())
    ;
  constexpr unsigned CostOfCount = 3;
  const unsigned Width = Number.Bits.getBitWidth();
  if (Number.NumReplaced < CostOfCount || Width > 64 || !isPowerOf2_32(Width))
    return nullptr;
  IRBuilder<> B(&Mask);
  Value *Count = B.CreateUnaryIntrinsic(
      Intrinsic::ctpop, B.CreateAnd(Number.V, B.getInt(Number.Bits)));
  return B.CreateAnd(B.CreateTrunc(Count, Mask.getType()), 1);
}
