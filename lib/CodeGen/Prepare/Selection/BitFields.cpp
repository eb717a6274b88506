//===- BitFields.cpp - Shifts of some bits of a number --------------------===//
//
// Indexes of tables are often some bits of a number, and skip elements of
// several bytes. One shift does both.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/SelectionRewrites.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// Some bits of a value, moved to the left or, with a negative distance, to the
/// right.
struct BitField {
  Value *From;
  int Distance;
  APInt Mask;
};
} // namespace

static Optional<BitField> matchField(Value *V) {
  const APInt *Amount, *Mask;
  Value *X;
  auto *Call = dyn_cast<CallInst>(V);
  const unsigned Id = Call ? KGPU::getIntrinsicID(*Call) : 0;
  if (Id == Intrinsic::kgpu_shlm || Id == Intrinsic::kgpu_shrm) {
    if (!match(Call->getArgOperand(0), m_APInt(Amount)) ||
        !match(Call->getArgOperand(2), m_APInt(Mask)))
      return None;
    const int Distance = Amount->getLimitedValue(31);
    return BitField{Call->getArgOperand(1),
                    Id == Intrinsic::kgpu_shlm ? Distance : -Distance, *Mask};
  }
  if (match(V, m_And(m_Value(X), m_APInt(Mask))))
    return BitField{X, 0, *Mask};
  if (match(V, m_LShr(m_Value(X), m_APInt(Amount))) &&
      Amount->ult(V->getType()->getScalarSizeInBits()))
    return BitField{X, -int(Amount->getZExtValue()),
                    APInt::getAllOnes(Amount->getBitWidth()).lshr(*Amount)};
  return None;
}

/// Null if one shift can't move the bits.
static Value *shiftLeft(Value *V, unsigned Amount, IRBuilderBase &B) {
  const Optional<BitField> Field = V->hasOneUse() ? matchField(V) : None;
  if (!Field)
    return nullptr;
  const int Distance = Field->Distance + int(Amount);
  const APInt Mask = Field->Mask.shl(Amount);
  if ((Distance && !Mask.isIntN(KGPU::ShiftImmBits)) ||
      Distance >= int(Mask.getBitWidth()))
    return nullptr;
  Value *Moved = Distance < 0 ? B.CreateLShr(Field->From, -Distance)
                              : B.CreateShl(Field->From, Distance);
  return B.CreateAnd(Moved, Mask);
}

Value *KGPU::rewriteScaledField(Instruction &I, IRBuilderBase &B) {
  const APInt *Amount;
  Value *V = I.getOperand(0), *Narrow;
  if (!V->hasOneUse() || !match(I.getOperand(1), m_APInt(Amount)) ||
      Amount->uge(I.getType()->getScalarSizeInBits()))
    return nullptr;
  const unsigned Size = Amount->getZExtValue();
  if (!match(V, m_ZExt(m_Value(Narrow))))
    return shiftLeft(V, Size, B);
  // Bits that have come from the left have room there.
  if (!match(Narrow, m_LShr(m_Value(), m_APInt(Amount))) || Amount->ult(Size))
    return nullptr;
  Value *Shifted = shiftLeft(Narrow, Size, B);
  return Shifted ? B.CreateZExt(Shifted, I.getType()) : nullptr;
}
