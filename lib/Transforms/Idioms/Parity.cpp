//===- Parity.cpp - Whether an odd number of bits is set ------------------===//

#include "Transforms/Idioms/Parity.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Bit N is the parity of the bits of N.
static constexpr uint64_t Parities = 0x96696996;

namespace {
/// Goes back from one bit of a number to earlier numbers, of which it is the
/// parity of some bits.
class FoldedNumber {
public:
  explicit FoldedNumber(Value *Last)
      : V(Last), Bits(Last->getType()->getIntegerBitWidth(), 1) {}

  bool goBack();

  Value *V;
  APInt Bits;
  /// How many instructions lie behind the number.
  unsigned Steps = 0;

private:
  /// How many of them read it: one with other readers is there anyway.
  unsigned Readers = 1;
};
} // namespace

/// The bits of a number that decide about \p Bits of the same shifted right.
static APInt unshift(const APInt &Bits, unsigned Places, bool IsSigned) {
  APInt Before = Bits << Places;
  // The highest bit comes into all places that become free.
  if (IsSigned && Bits.getHiBits(Places).countPopulation() % 2)
    Before.flipBit(Bits.getBitWidth() - 1);
  return Before;
}

bool FoldedNumber::goBack() {
  Value *X, *Shifted;
  const APInt *C, *Place;
  if (!V->hasNUses(Readers))
    return false;
  if (match(V, m_c_Xor(m_Value(X),
                       m_CombineAnd(m_OneUse(m_Value(Shifted)),
                                    m_Shr(m_Deferred(X), m_APInt(C))))) &&
      C->ult(Bits.getBitWidth())) {
    Bits ^= unshift(Bits, C->getZExtValue(), isa<AShrOperator>(Shifted));
    Readers = 2;
  } else if (Bits.isOne() &&
             match(V, m_LShr(m_APInt(C),
                             m_OneUse(m_And(m_Value(X), m_APInt(Place))))) &&
             Place->isMask() && Place->ult(32) &&
             *C == (Parities &
                    maskTrailingOnes<uint64_t>(Place->getZExtValue() + 1))) {
    Bits = *Place;
    Readers = 1;
  } else {
    return false;
  }
  V = X;
  Steps += 2;
  return true;
}

Value *KGPU::rewriteParity(Instruction &Mask) {
  Value *Last;
  if (!Mask.getType()->isIntegerTy() ||
      !match(&Mask, m_And(m_Value(Last), m_One())))
    return nullptr;
  match(Last, m_OneUse(m_Trunc(m_Value(Last))));
  FoldedNumber Number(Last);
  while (Number.goBack())
    ;
  constexpr unsigned StepsToCount = 3;
  const unsigned Width = Number.Bits.getBitWidth();
  if (Number.Steps < StepsToCount || Width > 64 || !isPowerOf2_32(Width))
    return nullptr;
  IRBuilder<> B(&Mask);
  Value *Count = B.CreateUnaryIntrinsic(
      Intrinsic::ctpop, B.CreateAnd(Number.V, B.getInt(Number.Bits)));
  return B.CreateAnd(B.CreateTrunc(Count, Mask.getType()), 1);
}
