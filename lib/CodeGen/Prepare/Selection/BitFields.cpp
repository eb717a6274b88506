//===- BitFields.cpp - Fold shifts into the extraction of bit fields ------===//
//
// Merges a left shift with the right shift that extracts a bit field. The index
// of a table is often a bit field, and then multiplied by the size of an
// element:
//
//   ((x >> 8) & 15) << 2   =>   (x >> 6) & 60
//
// FusedOperations.cpp can combine that shift with the mask.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/SelectionRewrites.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// The value (From << Shift) & Mask. A negative Shift is to the right.
struct BitField {
  Value *From;
  int Shift;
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
    const int Shift = Amount->getLimitedValue(31);
    return BitField{Call->getArgOperand(1),
                    Id == Intrinsic::kgpu_shlm ? Shift : -Shift, *Mask};
  }
  if (match(V, m_And(m_Value(X), m_APInt(Mask))))
    return BitField{X, 0, *Mask};
  if (match(V, m_LShr(m_Value(X), m_APInt(Amount))) &&
      Amount->ult(V->getType()->getScalarSizeInBits()))
    return BitField{X, -int(Amount->getZExtValue()),
                    APInt::getAllOnes(Amount->getBitWidth()).lshr(*Amount)};
  return None;
}

/// Shifts the bit field \p V left. Returns null if that takes more than one
/// masked shift, or \p V is no bit field.
static Value *shiftLeft(Value *V, unsigned Amount, IRBuilderBase &B) {
  const Optional<BitField> Field = V->hasOneUse() ? matchField(V) : None;
  if (!Field)
    return nullptr;
  const int Shift = Field->Shift + int(Amount);
  const APInt Mask = Field->Mask.shl(Amount);
  if ((Shift && !Mask.isIntN(KGPU::ShiftImmBits)) ||
      Shift >= int(Mask.getBitWidth()))
    return nullptr;
  Value *Shifted = Shift < 0 ? B.CreateLShr(Field->From, -Shift)
                             : B.CreateShl(Field->From, Shift);
  return B.CreateAnd(Shifted, Mask);
}

Value *KGPU::rewriteScaledField(Instruction &I, IRBuilderBase &B) {
  const APInt *Amount;
  Value *V = I.getOperand(0), *Narrow;
  if (!V->hasOneUse() || !match(I.getOperand(1), m_APInt(Amount)) ||
      Amount->uge(I.getType()->getScalarSizeInBits()))
    return nullptr;
  const unsigned ShiftAmt = Amount->getZExtValue();
  if (!match(V, m_ZExt(m_Value(Narrow))))
    return shiftLeft(V, ShiftAmt, B);
  // No bits are lost in the narrow type if they were shifted right as far
  // before.
  if (!match(Narrow, m_LShr(m_Value(), m_APInt(Amount))) ||
      Amount->ult(ShiftAmt))
    return nullptr;
  Value *Shifted = shiftLeft(Narrow, ShiftAmt, B);
  return Shifted ? B.CreateZExt(Shifted, I.getType()) : nullptr;
}
