//===- DivisionByConstant.cpp - Quotients from a product and a shift ------===//

#include "IR/Rewrite/DivisionByConstant.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Support/DivisionByConstantInfo.h"

using namespace llvm;

static Value *multiplyHigh(IRBuilderBase &B, Value *X, const APInt &Factor,
                           bool IsSigned) {
  const auto Multiply = [&](unsigned Signed, unsigned Unsigned) {
    return B.CreateCall(KGPU::getDeclaration(B.GetInsertBlock()->getModule(),
                                             IsSigned ? Signed : Unsigned),
                        {X, ConstantInt::get(X->getType(), Factor)});
  };
  if (Factor.getBitWidth() == 64)
    return Multiply(Intrinsic::kgpu_mulshi64, Intrinsic::kgpu_mulhi64);
  if (Factor.getBitWidth() == 32)
    return Multiply(Intrinsic::kgpu_mulshi, Intrinsic::kgpu_mulhi);
  // Products of 16 bits come whole.
  return B.CreateTrunc(
      B.CreateLShr(Multiply(Intrinsic::kgpu_mul16, Intrinsic::kgpu_umul16), 16),
      X->getType());
}

static Value *divideUnsigned(IRBuilderBase &B, Value *X, const APInt &Divisor) {
  if (Divisor.isPowerOf2())
    return B.CreateLShr(X, Divisor.logBase2());
  const DataLayout &DL = B.GetInsertBlock()->getModule()->getDataLayout();
  const unsigned LeadingZeros = computeKnownBits(X, DL).countMinLeadingZeros();
  auto Info = UnsignedDivisonByConstantInfo::get(Divisor, LeadingZeros);
  unsigned Before = 0;
  // An even divisor leaves a bit for a factor that is too large by one.
  if (Info.IsAdd && !Divisor[0]) {
    Before = Divisor.countTrailingZeros();
    Info = UnsignedDivisonByConstantInfo::get(Divisor.lshr(Before),
                                              LeadingZeros + Before);
  }
  Value *Quotient =
      multiplyHigh(B, Before ? B.CreateLShr(X, Before) : X, Info.Magic, false);
  if (!Info.IsAdd)
    return B.CreateLShr(Quotient, Info.ShiftAmount);
  // The factor's highest bit did not fit: adds X / 2 without an overflow.
  Value *Rest = B.CreateLShr(B.CreateSub(X, Quotient), 1);
  return B.CreateLShr(B.CreateAdd(Rest, Quotient), Info.ShiftAmount - 1);
}

static Value *divideSigned(IRBuilderBase &B, Value *X, const APInt &Divisor) {
  const unsigned Width = Divisor.getBitWidth();
  const APInt Size = Divisor.abs();
  if (Size.isOne())
    return Divisor.isOne() ? X : B.CreateNeg(X);
  if (Size.isPowerOf2()) {
    // Shifts round down, so negative numbers get Size - 1 first.
    const unsigned Shift = Size.logBase2();
    Value *Bias = B.CreateLShr(B.CreateAShr(X, Width - 1), Width - Shift);
    Value *Quotient = B.CreateAShr(B.CreateAdd(X, Bias), Shift);
    return Divisor.isNegative() ? B.CreateNeg(Quotient) : Quotient;
  }
  const auto Info = SignedDivisionByConstantInfo::get(Divisor);
  Value *Quotient = multiplyHigh(B, X, Info.Magic, true);
  // The factor is off by 2^Width where its sign is not that of the divisor.
  if (Divisor.isStrictlyPositive() && Info.Magic.isNegative())
    Quotient = B.CreateAdd(Quotient, X);
  else if (Divisor.isNegative() && Info.Magic.isStrictlyPositive())
    Quotient = B.CreateSub(Quotient, X);
  Quotient = B.CreateAShr(Quotient, Info.ShiftAmount);
  return B.CreateAdd(Quotient, B.CreateLShr(Quotient, Width - 1));
}

Value *KGPU::divideByConstant(IRBuilderBase &B, Value *X, const APInt &Divisor,
                              bool IsSigned) {
  return IsSigned ? divideSigned(B, X, Divisor) : divideUnsigned(B, X, Divisor);
}
